#include "modules/native/adapters.h"
#include "modules/native/interface.h"

void fill_transforms(NativeInterface &r_interface) {}
