#include "modules/native/adapters.h"
#include "modules/native/interface.h"

void fill_dictionaries(NativeInterface &r_interface) {}
