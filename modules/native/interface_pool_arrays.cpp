#include "modules/native/adapters.h"
#include "modules/native/interface.h"

void fill_pool_arrays(NativeInterface &r_interface) {}
