// What opens over the rest of the GUI for a while: menus, dialogs, panels. It lies in the tree below its owner, but is placed on the
// canvas.
//
// All ways of opening it go through `_show_popup`. A click outside closes it, unless it is exclusive.
#pragma once

#include "scene/gui/controls/control.h"

class Popup : public Control {
	OBJECT_CLASS(Popup, Control);

	bool exclusive = false;
	// From the end of an opening until it is hidden or leaves the tree.
	bool popped_up = false;

	void _tell_hidden();
	Rect2 _get_centered(const Size2 &p_size) const;

protected:
	static void _bind_methods();
	void _notification(int p_what);

	// A rectangle without area leaves the popup where and as large as it is. A centred one grows to both sides when the content needs
	// more.
	virtual void _show_popup(const Rect2 &p_bounds, bool p_centered);
	// Once the popup is shown and has the focus.
	virtual void _after_popup() {}
	virtual void _clamp_to_viewport();

public:
	enum {
		NOTIFICATION_POST_POPUP = 80,
		NOTIFICATION_POPUP_HIDE = 81,
	};

	Popup();

	virtual void popup(const Rect2 &p_bounds = Rect2()) { _show_popup(p_bounds, false); }
	// At its present size when there is none.
	void popup_centered(const Size2 &p_size = Size2());
	void popup_centered_ratio(float p_ratio = 0.75f);
	void popup_centered_minsize(const Size2 &p_minsize = Size2());
	void popup_centered_clamped(const Size2 &p_size = Size2(), float p_fallback_ratio = 0.75f);
	// As large as its children need.
	void set_as_minsize();
	// From the next opening on.
	void set_exclusive(bool p_enable) { exclusive = p_enable; }
	bool is_exclusive() const { return exclusive; }

	String get_configuration_warning() const override { return String(); }
};

// A frame around one child, or several on top of each other.
class PopupPanel : public Popup {
	OBJECT_CLASS(PopupPanel, Popup);

	void _place_children();

protected:
	void _notification(int p_what);

public:
	Size2 get_minimum_size() const override;
};
