/*
 * Declares the calls that register and unregister the JSON-RPC class.
 */
#pragma once

void register_jsonrpc_types();
void unregister_jsonrpc_types();
