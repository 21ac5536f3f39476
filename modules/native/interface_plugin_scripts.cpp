#include "modules/native/adapters.h"
#include "modules/native/interface.h"

void fill_plugin_scripts(NativeInterface &r_interface, NativeTwin p_twin) {}
