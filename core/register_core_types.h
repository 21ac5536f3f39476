// Brings the core into being and takes it down again, each once, on the main thread.
//
//	register_core_types();         first of all, as soon as the platform runs
//	register_core_settings();      once `ProjectSettings` exists
//	register_core_singletons();    once the objects exist that scripts reach by name, and before the scene's types
//	unregister_core_types();       after everything else has gone
#pragma once

void register_core_types();
void register_core_settings();
void register_core_singletons();
void unregister_core_types();
