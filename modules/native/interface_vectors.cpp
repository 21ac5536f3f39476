#include "modules/native/adapters.h"
#include "modules/native/interface.h"

void fill_vectors(NativeInterface &r_interface) {}
