#include "modules/native/adapters.h"
#include "modules/native/interface.h"

void fill_objects(NativeInterface &r_interface, NativeTwin p_twin) {}
