#include "modules/native/adapters.h"
#include "modules/native/interface.h"

void fill_arrays(NativeInterface &r_interface) {}
