#include "modules/native/adapters.h"
#include "modules/native/interface.h"

void fill_native_scripts(NativeInterface &r_interface, NativeTwin p_twin) {}
