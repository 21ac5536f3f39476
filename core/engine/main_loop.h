// What the platform's run loop drives: `init` once, then per frame any number of physics iterations and one idle step, input
// as it arrives, and `finish` once. The class itself only passes each step on to a script; the scene tree derives from it.
#pragma once

#include "core/script/script.h"

class InputEvent;

class MainLoop : public Object {
	OBJECT_CLASS(MainLoop, Object);

	Ref<Script> init_script;

protected:
	static void _bind_methods();

public:
	enum {
		NOTIFICATION_WM_MOUSE_ENTER = 1002,
		NOTIFICATION_WM_MOUSE_EXIT = 1003,
		NOTIFICATION_WM_FOCUS_IN = 1004,
		NOTIFICATION_WM_FOCUS_OUT = 1005,
		NOTIFICATION_WM_QUIT_REQUEST = 1006,
		NOTIFICATION_WM_GO_BACK_REQUEST = 1007,
		NOTIFICATION_WM_UNFOCUS_REQUEST = 1008,
		NOTIFICATION_OS_MEMORY_WARNING = 1009,
		NOTIFICATION_TRANSLATION_CHANGED = 1010,
		NOTIFICATION_WM_ABOUT = 1011,
		NOTIFICATION_CRASH = 1012,
		NOTIFICATION_OS_IME_UPDATE = 1013,
		NOTIFICATION_APP_RESUMED = 1014,
		NOTIFICATION_APP_PAUSED = 1015,
	};

	// Attached by `init`.
	void set_init_script(const Ref<Script> &p_init_script) { init_script = p_init_script; }

	virtual void input_event(const Ref<InputEvent> &p_event);
	virtual void input_text(const String &p_text);

	virtual void init();
	// Times in seconds. True ends the program.
	virtual bool iteration(float p_time);
	virtual bool idle(float p_time);
	// Scripts add things first and place them afterwards. Called before bodies move: what has come since must be in its place by then.
	virtual void place_newcomers() {}
	virtual void finish();

	virtual void drop_files(const Vector<String> &p_files, int p_from_screen = 0);
	virtual void global_menu_action(const Variant &p_id, const Variant &p_meta);
};
