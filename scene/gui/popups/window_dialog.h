// A popup like a small window, with a title bar that it is moved by, and borders that may change its size.
//
// The title bar lies above the control's rectangle, which holds the content alone.
#pragma once

#include "scene/gui/buttons/texture_button.h"
#include "scene/gui/controls/child_part.h"
#include "scene/gui/popups/popup.h"

class InputEventMouseButton;

class WindowDialog : public Popup {
	OBJECT_CLASS(WindowDialog, Popup);

	// A corner is two edges.
	enum DragKind : int {
		DRAG_KIND_NONE = 0,
		DRAG_KIND_MOVE = 1,
		DRAG_KIND_TOP = 2,
		DRAG_KIND_RIGHT = 4,
		DRAG_KIND_BOTTOM = 8,
		DRAG_KIND_LEFT = 16,
	};

	ChildPart<TextureButton> close_button;
	String title;
	String translated_title;
	// What is being dragged, and from where: the pointer as seen from the position, and the far corner as seen from the pointer.
	int drag_kind = DRAG_KIND_NONE;
	Vector2 drag_offset;
	Vector2 drag_offset_far;
	bool resizable = false;

	int _drag_area_at(const Point2 &p_point) const;
	void _press(const InputEventMouseButton &p_event);
	void _drag();
	void _show_cursor(const Point2 &p_position);
	void _translate_title();
	void _apply_theme();
	void _draw();
	// The window that the dialog lies in may have become smaller.
	void _on_viewport_resized();

protected:
	static void _bind_methods();
	void _notification(int p_what);
	void _gui_input(const Ref<InputEvent> &p_event);

	void _after_popup() override { drag_kind = DRAG_KIND_NONE; }
	void _clamp_to_viewport() override;
	// Before the dialog is closed without an answer.
	virtual void _on_close() {}
	void _closed();
	// How wide the dialog must be for its title to be seen.
	int _get_title_width() const;
	bool _is_close_button(const Node *p_child) const { return p_child == close_button.get(); }

public:
	WindowDialog();

	Size2 get_minimum_size() const override { return Size2(_get_title_width(), 1); }
	bool has_point(const Point2 &p_point) const override;
	void _close_request() override { _closed(); }

	void set_title(const String &p_title);
	String get_title() const { return title; }
	void set_resizable(bool p_resizable) { resizable = p_resizable; }
	bool get_resizable() const { return resizable; }
	TextureButton *get_close_button() const { return close_button.get(); }
};

// A panel for anything.
class PopupDialog : public Popup {
	OBJECT_CLASS(PopupDialog, Popup);

protected:
	void _notification(int p_what);
};
