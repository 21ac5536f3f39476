// A native thread that runs one function. Its owner alone starts it and waits for it.
#pragma once

#include "core/base/error_list.h"
#include "core/base/typedefs.h"

#include <thread>

class String;

class Thread {
public:
	// The hash of a serial number that every thread gets when it starts.
	using ID = uint64_t;
	using Callback = void (*)(void *p_userdata);

	struct Settings {
		int priority = 0;
	};

	static const ID UNASSIGNED_ID;

private:
	ID id = UNASSIGNED_ID;
	std::thread thread;

	static constinit thread_local bool on_main_thread;
	// Initialised before `main`, on the thread that will run it.
	static const bool is_main_thread_marked;

	static Error (*set_name_func)(const String &p_name);
	static void (*set_priority_func)(int p_priority);
	static void (*init_func)();
	static void (*term_func)();

	static void _run(ID p_id, const Settings &p_settings, Callback p_callback, void *p_userdata);

public:
	Thread() = default;
	~Thread();
	Thread(const Thread &) = delete;
	Thread &operator=(const Thread &) = delete;

	// What a platform wants done on each new thread; any of them may be null.
	static void _set_platform_funcs(
			Error (*p_set_name)(const String &), void (*p_set_priority)(int), void (*p_init)() = nullptr, void (*p_term)() = nullptr);

	void start(Callback p_callback, void *p_userdata, const Settings &p_settings);
	void start(Callback p_callback, void *p_userdata) { start(p_callback, p_userdata, Settings()); }
	void wait_to_finish();
	bool is_started() const { return id != UNASSIGNED_ID; }
	ID get_id() const { return id; }
	static ID get_caller_id();
	// Whether the caller is the thread that the program began with.
	static bool is_main_thread() { return on_main_thread; }
	// Held while the main thread waits for another one; on other threads it does nothing.
	class MainThreadWait {
	public:
		MainThreadWait();
		~MainThreadWait();
	};
	// For how many microseconds the main thread has been waiting for another one; 0 while it runs.
	static uint64_t get_main_thread_wait_usec();
	// Names the calling thread for debuggers.
	static Error set_name(const String &p_name);
};
