// The formats that the engine can't do without, whatever modules there are. Registered right after the core's types.
#pragma once

void register_core_driver_types();
void unregister_core_driver_types();
