#include "modules/native/adapters.h"
#include "modules/native/interface.h"

void fill_paths(NativeInterface &r_interface) {}
