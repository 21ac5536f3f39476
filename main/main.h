// The life of the program: `setup` makes the engine's objects and finds the project, `start` chooses the main loop and loads
// the main scene into it, `iteration` runs one frame, `cleanup` takes everything down again.
//
// The process entry calls them, in this order and from the main thread; `cleanup` also when one of them failed.
#pragma once

#include "core/base/error_list.h"

class MainLoop;

class Main {
	// The steps of `setup`.
	static bool _read_command_line(const char *p_execpath, int p_argc, char **p_argv);
	static void _configure_engine();
	static Error _initialize_platform();
	static Error _setup2();
	// The steps of `iteration`.
	static bool _step_physics(MainLoop *p_main_loop, int p_steps, float p_delta, uint64_t &r_longest);
	static void _count_frame();

public:
	// Fails after a message, or when the command line asked for nothing but help.
	static Error setup(const char *p_execpath, int p_argc, char **p_argv);
	// On success the `OS` owns the main loop.
	static bool start();
	// True when it was the last frame.
	static bool iteration();
	static bool is_iterating();
	// The window's content is lost: the next frame draws even if nothing has changed.
	static void force_redraw();
	static void cleanup();
	// Notes on what machine the player runs.
	static void hvk_cache_device_info();
};
