/*
 * Declares the module's pair of registration hooks, free functions without arguments.
 */
#pragma once

void register_zspace_types();
void unregister_zspace_types();
