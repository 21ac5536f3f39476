// The optional features that this program has: what they add to the registries, and the order in which they do.
#pragma once

void register_module_types();
void unregister_module_types();
