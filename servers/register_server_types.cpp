#include "servers/register_server_types.h"

void register_server_types() {}

void unregister_server_types() {}

void register_server_singletons() {}
