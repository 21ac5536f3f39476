/*
 * Lets tests drive a viewport's GUI by hand and read back what its controls were told. GUIStage
 * builds events from its pointer and held buttons and gives them to the root viewport's GUI; the
 * controls made by add_told() pass what reaches them through _tell(), which writes an entry into
 * the stage's log and then runs the test's handler. take_log() returns the entries since its last
 * call. The controls point into the stage's log, so they must not be told anything once the stage
 * is gone.
 */
#pragma once

#include "core/engine/engine.h"
#include "core/input/input_codes.h"
#include "core/input/input_event.h"
#include "scene/gui/controls/control.h"
#include "scene/gui/viewport_gui.h"
#include "tests/scene/scene_stage.h"

#include <functional>

// Writes down what it is told, and does what a test wants to happen then.
class ToldControl : public Control {
	OBJECT_CLASS(ToldControl, Control);

	void _gui_input(const Ref<InputEvent> &p_event) {
		// Whatever isn't a mouse button counts as a move, a touch included. Events that don't come
		// from a mouse leave last_position as it was, since the second cast gives null.
		const InputEventMouseButton *button = cast_to<InputEventMouseButton>(p_event.ptr());
		_tell(!button ? "move" : button->is_pressed() ? "press" : "release", cast_to<InputEventMouse>(p_event.ptr()));
	}
	void _tell(const std::string &p_what, const InputEventMouse *p_mouse = nullptr) {
		std::string entry = label + " " + p_what;
		if (p_mouse) {
			last_position = p_mouse->get_position();
		}
		log->push_back(entry);
		if (on_told) {
			// The handler may free this control.
			const std::function<void(const std::string &)> call = on_told;
			// The local copy lives on when the handler frees the control or replaces on_told.
			// Nothing of this object may be used after the call.
			call(p_what);
		}
	}

protected:
	static void _bind_methods() { ClassDB::bind_method({ "_gui_input" }, &ToldControl::_gui_input); }
	void _notification(int p_what) {
		switch (p_what) {
			case NOTIFICATION_MOUSE_ENTER: _tell("enter"); break;
			case NOTIFICATION_MOUSE_EXIT: _tell("exit"); break;
			case NOTIFICATION_FOCUS_ENTER: _tell("focus"); break;
			case NOTIFICATION_FOCUS_EXIT: _tell("unfocus"); break;
			case NOTIFICATION_MODAL_CLOSE: _tell("close"); break;
			case NOTIFICATION_DRAG_END: _tell("drag end"); break;
		}
	}

public:
	std::string label;
	std::vector<std::string> *log = nullptr;
	std::function<void(const std::string &)> on_told;
	Vector2 last_position;
	Variant dragged;
	Variant dropped;
	bool takes_drops = false;

	Variant get_drag_data(const Point2 &p_position) override {
		last_position = p_position;
		// Copied before the handler runs, which may free this control and dragged with it.
		const Variant answer = dragged;
		_tell("drag");
		return answer;
	}
	bool can_drop_data(const Point2 &, const Variant &) const override { return takes_drops; }
	void drop_data(const Point2 &p_position, const Variant &p_data) override {
		last_position = p_position;
		dropped = p_data;
		_tell("drop");
	}
};

// In place of the main loop, which alone counts frames.
class Main {
public:
	// Gets a test past the frame in which a popup was opened.
	static void draw_frame() { ++Engine::get_singleton()->frames_drawn; }
};

// A GUI in the root viewport, and a mouse.
struct GUIStage : public SceneStage {
	std::vector<std::string> log;
	// Bit n - 1 is set while button n is down.
	uint32_t held = 0;
	Vector2 pointer;

	GUIStage() { tree->get_root()->set_size(Vector2(400, 300)); }

	ToldControl *add_told(const char *p_label, const Rect2 &p_rect, Node *p_parent = nullptr, bool p_toplevel = false) {
		ToldControl *control = memnew(ToldControl);
		// Label and log have to be there before the control enters the tree, as _tell() doesn't
		// check the log for null.
		control->label = p_label;
		control->log = &log;
		control->set_as_toplevel(p_toplevel);
		control->set_position(p_rect.position);
		control->set_size(p_rect.size);
		(p_parent ? p_parent : tree->get_root())->add_child(control);
		return control;
	}
	ViewportGUI &gui() { return tree->get_root()->get_gui(); }
	void button(int p_index, bool p_pressed, bool p_double = false) {
		const Ref<InputEventMouseButton> event(memnew(InputEventMouseButton));
		event->set_button_index(p_index);
		event->set_pressed(p_pressed);
		event->set_doubleclick(p_double);
		event->set_position(pointer);
		// Button 2 gives 1 << 1 = 2. Indices outside 1 to 32 get no bit, since shifting by a
		// negative count or by 32 and more is undefined.
		const uint32_t bit = p_index > 0 && p_index <= 32 ? 1 << (p_index - 1) : 0;
		held = p_pressed ? held | bit : held & ~bit;
		gui()._gui_input_event(event);
	}
	void click(const Vector2 &p_at, int p_index = BUTTON_LEFT) {
		pointer = p_at;
		button(p_index, true);
		button(p_index, false);
	}
	void move(const Vector2 &p_to) {
		const Ref<InputEventMouseMotion> event(memnew(InputEventMouseMotion));
		event->set_position(p_to);
		// Measured from the old pointer, which is why pointer changes only afterwards.
		event->set_relative(p_to - pointer);
		event->set_button_mask(held);
		pointer = p_to;
		gui()._gui_input_event(event);
	}
	std::string take_log() {
		std::string text;
		for (const std::string &entry : log) {
			text += (text.empty() ? "" : ", ") + entry;
		}
		log.clear();
		return text;
	}
};
