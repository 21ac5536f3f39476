#pragma once

// Before the scene's types, which stand on the servers; the engines of the physics servers register here too.
void register_server_types();
void unregister_server_types();

// Once all servers exist: scripts reach them by name.
void register_server_singletons();
