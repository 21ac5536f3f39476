#include "modules/native/adapters.h"
#include "modules/native/interface.h"

void fill_bases(NativeInterface &r_interface) {}
