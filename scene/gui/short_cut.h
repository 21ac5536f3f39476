// The event that triggers a button or a menu item, kept as a resource so that several can share it.
#pragma once

#include "core/input/input_event.h"

class ShortCut : public Resource {
	OBJECT_CLASS(ShortCut, Resource);

	Ref<InputEvent> shortcut;

protected:
	static void _bind_methods();

public:
	void set_shortcut(const Ref<InputEvent> &p_event);
	Ref<InputEvent> get_shortcut() const { return shortcut; }
	bool is_valid() const { return shortcut.is_valid(); }
	// Whether the event triggers it. A release does so, too.
	bool is_shortcut(const Ref<InputEvent> &p_event) const;
	String get_as_text() const;
};
