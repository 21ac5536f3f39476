// What draws into extra windows sees of them, whatever the platform.
#pragma once

#include "core/engine/os.h"
#include "core/math/vector2.h"

class HVKDisplayServer {
public:
	static HVKDisplayServer *get_singleton();

	// With a GL surface of its own.
	virtual RID create_window(const OS::VideoMode &p_mode) = 0;
	// On the thread that draws. The main window is always ready: for it both do nothing.
	virtual void make_current(const RID &p_window) = 0;
	virtual void swap_buffers(const RID &p_window) = 0;
	virtual Vector2 get_window_size(const RID &p_window) = 0;

protected:
	~HVKDisplayServer() = default;
};

// Passes everything on to the `OS`.
class HVKDisplayServerWindows final : public HVKDisplayServer {
public:
	RID create_window(const OS::VideoMode &p_mode) override { return OS::get_singleton()->create_window(p_mode); }
	void make_current(const RID &p_window) override { OS::get_singleton()->window_make_current(p_window); }
	void swap_buffers(const RID &p_window) override { OS::get_singleton()->window_swap_buffers(p_window); }
	Vector2 get_window_size(const RID &p_window) override { return OS::get_singleton()->window_get_size(p_window); }
};
