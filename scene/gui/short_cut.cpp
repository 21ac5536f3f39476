/*
 * Holds one input event that others are matched against, and tells the users of the resource when
 * it is replaced.
 */
#include "scene/gui/short_cut.h"

#include "core/object/class_db.h"

void ShortCut::set_shortcut(const Ref<InputEvent> &p_event) {
	shortcut = p_event;
	emit_changed();
}

bool ShortCut::is_shortcut(const Ref<InputEvent> &p_event) const {
	// The null tests come first: an empty shortcut matches nothing, not even an empty event.
	return shortcut.is_valid() && p_event.is_valid() && shortcut->shortcut_match(p_event);
}

// Without an event there is still a text to show.
String ShortCut::get_as_text() const { return shortcut.is_valid() ? shortcut->as_text() : "None"; }

void ShortCut::_bind_methods() {
	ClassDB::bind_method({ "set_shortcut", "event" }, &ShortCut::set_shortcut);
	ClassDB::bind_method({ "get_shortcut" }, &ShortCut::get_shortcut);
	ClassDB::bind_method({ "is_valid" }, &ShortCut::is_valid);
	ClassDB::bind_method({ "is_shortcut", "event" }, &ShortCut::is_shortcut);
	ClassDB::bind_method({ "get_as_text" }, &ShortCut::get_as_text);
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "shortcut", PROPERTY_HINT_RESOURCE_TYPE, "InputEvent"), "set_shortcut", "get_shortcut");
}
