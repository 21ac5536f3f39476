/*
 * Registers `JSONRPC` with `ClassDB`; unregistering does nothing.
 */
#include "modules/jsonrpc/register_types.h"

#include "core/object/class_db.h"
#include "modules/jsonrpc/jsonrpc.h"

void register_jsonrpc_types() { ClassDB::register_class<JSONRPC>(); }

void unregister_jsonrpc_types() {}
