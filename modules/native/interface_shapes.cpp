#include "modules/native/adapters.h"
#include "modules/native/interface.h"

void fill_shapes(NativeInterface &r_interface) {}
