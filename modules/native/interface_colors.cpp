#include "modules/native/adapters.h"
#include "modules/native/interface.h"

void fill_colors(NativeInterface &r_interface) {}
