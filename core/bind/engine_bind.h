// The run state of the engine, as scripts reach it under the name "Engine".
#pragma once

#include "core/bind/forwarder.h"
#include "core/engine/engine.h"

class MainLoop;

class _Engine : public Forwarder<_Engine, Engine> {
	OBJECT_CLASS(_Engine, Object);

protected:
	static void _bind_methods();

public:
	// Scripts see 32 bits.
	int get_frames_drawn() { return int(Engine::get_singleton()->get_frames_drawn()); }
	// Null until the program has one.
	MainLoop *get_main_loop() const;
};
