/*
 * Keeps a table of named actions, each with a dead zone and a list of triggering events, and tells
 * whether an incoming event triggers a given action. The table is filled from the project settings
 * or from a fixed set of keys, in both cases by `add_action` and then `action_add_event`. Queries,
 * the duplicate check and the removal of a single event all go through `_find_event`, so they
 * share one notion of a match. One lock guards the table; `_find_event` and
 * `missing_action_message` don't take it and rely on their callers holding it.
 */
#include "core/input/input_map.h"

#include "core/engine/project_settings.h"
#include "core/input/input.h"
#include "core/input/keyboard.h"
#include "core/object/class_db.h"

InputMap *InputMap::singleton = nullptr;
// Not reset when `load_from_globals` clears the table, so an action created again under its old
// name gets a new id.
int InputMap::next_action_id = 1;

InputMap::InputMap() {
	FAIL_IF(singleton, "Singleton in InputMap already exist.");
	singleton = this;
}

InputMap::~InputMap() {
	// A second instance fails in the constructor without taking the pointer, so its destruction
	// must leave the first one registered.
	if (singleton == this) {
		singleton = nullptr;
	}
}

// The search for a similar name only runs for a report.
String InputMap::missing_action_message(const StringName &p_action) const {
	StringName best;
	float best_score = 0;
	for (const auto &[name, action] : input_map) {
		const float score = String(name).similarity(p_action);
		// Of equal scores the first in table order wins. A score of 0 leaves `best` empty, and the
		// threshold below keeps that out of the message.
		if (score > best_score) {
			best = name;
			best_score = score;
		}
	}
	String message = vformat("The InputMap action \"%s\" doesn't exist.", p_action);
	if (double(best_score) >= 0.4) {
		message += vformat(" Did you mean \"%s\"?", best);
	}
	return message;
}

bool InputMap::has_action(const StringName &p_action) const {
	const MutexLock guard(lock);
	return input_map.has(p_action);
}

List<StringName> InputMap::get_actions() const {
	const MutexLock guard(lock);
	List<StringName> names;
	for (const auto &[name, action] : input_map) {
		names.push_back(name);
	}
	return names;
}

Array InputMap::_get_actions() const {
	const MutexLock guard(lock);
	Array names;
	for (const auto &[name, action] : input_map) {
		names.push_back(String(name));
	}
	return names;
}

// An unknown action gives an empty array without a report. The array refers to the stored events
// themselves, so changing one changes what triggers the action.
Array InputMap::_get_action_list(const StringName &p_action) const {
	const MutexLock guard(lock);
	Array events;
	if (const Map<StringName, Action>::Element *E = input_map.find(p_action)) {
		for (const Ref<InputEvent> &event : E->value().events) {
			events.push_back(event);
		}
	}
	return events;
}

void InputMap::add_action(const StringName &p_action, float p_deadzone) {
	const MutexLock guard(lock);
	// An existing action keeps its id, dead zone and events.
	FAIL_IF(input_map.has(p_action), "InputMap already has action \"" + p_action + "\".");
	Action &action = input_map[p_action];
	action.id = next_action_id++;
	action.deadzone = p_deadzone;
}

void InputMap::erase_action(const StringName &p_action) {
	const MutexLock guard(lock);
	FAIL_IF(!input_map.has(p_action), missing_action_message(p_action));
	input_map.erase(p_action);
}

void InputMap::action_set_deadzone(const StringName &p_action, float p_deadzone) {
	const MutexLock guard(lock);
	// Has to come before `[]`, which creates a missing entry, as `add_action` relies on; a
	// misspelt name would otherwise become an action without an id of its own.
	FAIL_IF(!input_map.has(p_action), missing_action_message(p_action));
	input_map[p_action].deadzone = p_deadzone;
}

// Returns the first stored event that matches, or null. The outputs are left alone when none does.
const List<Ref<InputEvent>>::Element *InputMap::_find_event(
		const Action &p_action, const Ref<InputEvent> &p_event, bool *r_pressed, float *r_strength) {
	FAIL_IF_V(!p_event.is_valid(), 0);
	for (const List<Ref<InputEvent>>::Element *E = p_action.events.front(); E; E = E->next()) {
		const int device = E->get()->get_device();
		// The wildcard counts only on the stored side. With ANY_DEVICE stored, the same key from
		// device 0 is found; with device 0 stored, a key for ANY_DEVICE is not, so
		// `action_add_event` appends it as a second entry.
		if ((device == ANY_DEVICE || device == p_event->get_device()) &&
				E->get()->action_match(p_event, r_pressed, r_strength, p_action.deadzone)) {
			return E;
		}
	}
	return nullptr;
}

void InputMap::action_add_event(const StringName &p_action, const Ref<InputEvent> &p_event) {
	const MutexLock guard(lock);
	FAIL_IF(p_event.is_null(), "It's not a reference to a valid InputEvent object.");
	FAIL_IF(!input_map.has(p_action), missing_action_message(p_action));
	Action &action = input_map[p_action];
	if (!_find_event(action, p_event)) {
		action.events.push_back(p_event);
	}
}

bool InputMap::action_has_event(const StringName &p_action, const Ref<InputEvent> &p_event) const {
	const MutexLock guard(lock);
	FAIL_IF_V(!input_map.has(p_action), false, missing_action_message(p_action));
	return _find_event(input_map[p_action], p_event) != nullptr;
}

void InputMap::action_erase_event(const StringName &p_action, const Ref<InputEvent> &p_event) {
	{
		const MutexLock guard(lock);
		FAIL_IF(!input_map.has(p_action), missing_action_message(p_action));
		Action &action = input_map[p_action];
		// Found by matching, not by identity: the entry removed may be another object than
		// `p_event`, such as one stored for every device.
		const List<Ref<InputEvent>>::Element *found = _find_event(action, p_event);
		if (!found) {
			return;
		}
		action.events.erase(found);
	}
	// Whoever gives events to the input holds its lock before this one.
	Input *input = Input::get_singleton();
	// With its event gone from the list, the action might never see the release that ends the
	// press, so it is released here.
	if (input && input->is_action_pressed(p_action)) {
		input->action_release(p_action);
	}
}

void InputMap::action_erase_events(const StringName &p_action) {
	const MutexLock guard(lock);
	FAIL_IF(!input_map.has(p_action), missing_action_message(p_action));
	input_map[p_action].events.clear();
}

bool InputMap::event_is_action(const Ref<InputEvent> &p_event, const StringName &p_action) const {
	return event_get_action_status(p_event, p_action);
}

bool InputMap::event_get_action_status(
		const Ref<InputEvent> &p_event, const StringName &p_action, bool *r_pressed, float *r_strength) const {
	const MutexLock guard(lock);
	// The lookup comes first, so even an action event that names `p_action` fails when the map has
	// no such action.
	const Map<StringName, Action>::Element *E = input_map.find(p_action);
	FAIL_IF_V(!E, false, missing_action_message(p_action));

	// Action events name their action themselves.
	const Ref<InputEventAction> named = p_event;
	if (named.is_valid()) {
		if (r_pressed) {
			*r_pressed = named->is_pressed();
		}
		if (r_strength) {
			*r_strength = r_pressed && *r_pressed ? named->get_strength() : 0;
		}
		return named->get_action() == p_action;
	}

	// Locals are passed for both because `action_match` gives a strength of 0 when the pressed
	// state isn't asked for. A caller that wants only the strength still gets the real one, and
	// without a match its variables stay untouched.
	bool is_pressed = false;
	float strength = 0;
	if (!_find_event(E->value(), p_event, &is_pressed, &strength)) {
		return false;
	}
	if (r_pressed) {
		*r_pressed = is_pressed;
	}
	if (r_strength) {
		*r_strength = strength;
	}
	return true;
}

// Replaces the whole table, built-in actions included. The lock is held throughout, so other
// threads don't see it half filled; `add_action` and `action_add_event` take it again, so it must
// allow that within one thread.
void InputMap::load_from_globals() {
	const MutexLock guard(lock);
	input_map.clear();
	const ProjectSettings *settings = ProjectSettings::get_singleton();
	List<PropertyInfo> properties;
	settings->get_property_list(&properties);
	for (const PropertyInfo &property : properties) {
		if (!property.name.begins_with("input/")) {
			continue;
		}
		// For "input/jump" the slash is at 5 and the name starts at 6: "jump".
		const StringName name = property.name.right(property.name.find("/") + 1);
		const Dictionary setting = settings->get(property.name);
		const Array events = setting.get("events", Array());
		add_action(name, setting.get("deadzone", 0.5f));
		for (int i = 0; i < events.size(); ++i) {
			const Ref<InputEvent> event = events[i];
			// An entry that isn't an input event becomes a null reference and is skipped quietly,
			// where `action_add_event` would report it.
			if (event.is_valid()) {
				action_add_event(name, event);
			}
		}
	}
}

void InputMap::load_builtin_actions() {
	static constexpr struct {
		const char *name;
		// An action with a single key leaves the second slot 0, which the loop below skips.
		KeyList keys[2];
		bool with_shift = false;
	} ACTIONS[] = {
		{ "ui_accept", { KEY_ENTER, KEY_KP_ENTER } },
		{ "ui_select", { KEY_SPACE } },
		{ "ui_cancel", { KEY_ESCAPE } },
		{ "ui_focus_next", { KEY_TAB } },
		{ "ui_focus_prev", { KEY_TAB }, true },
		{ "ui_left", { KEY_LEFT } },
		{ "ui_right", { KEY_RIGHT } },
		{ "ui_up", { KEY_UP } },
		{ "ui_down", { KEY_DOWN } },
		{ "ui_page_up", { KEY_PAGEUP } },
		{ "ui_page_down", { KEY_PAGEDOWN } },
		{ "ui_home", { KEY_HOME } },
		{ "ui_end", { KEY_END } },
	};
	for (const auto &action : ACTIONS) {
		add_action(action.name);
		for (const KeyList code : action.keys) {
			if (code != 0) {
				const Ref<InputEventKey> key(memnew(InputEventKey));
				key->set_scancode(code);
				// Both focus actions use Tab; this flag is all that sets their events apart. The
				// device stays at its default of 0.
				key->set_shift(action.with_shift);
				action_add_event(action.name, key);
			}
		}
	}
}

void InputMap::_bind_methods() {
	ClassDB::bind_method({ "has_action", "action" }, &InputMap::has_action);
	// Scripts get the `Array` forms of this and of `get_action_list`, not the `List` that C++
	// callers use.
	ClassDB::bind_method({ "get_actions" }, &InputMap::_get_actions);
	ClassDB::bind_method({ "add_action", "action", "deadzone" }, &InputMap::add_action, 0.5f);
	ClassDB::bind_method({ "erase_action", "action" }, &InputMap::erase_action);
	ClassDB::bind_method({ "action_set_deadzone", "action", "deadzone" }, &InputMap::action_set_deadzone);
	ClassDB::bind_method({ "action_add_event", "action", "event" }, &InputMap::action_add_event);
	ClassDB::bind_method({ "action_has_event", "action", "event" }, &InputMap::action_has_event);
	ClassDB::bind_method({ "action_erase_event", "action", "event" }, &InputMap::action_erase_event);
	ClassDB::bind_method({ "action_erase_events", "action" }, &InputMap::action_erase_events);
	ClassDB::bind_method({ "get_action_list", "action" }, &InputMap::_get_action_list);
	ClassDB::bind_method({ "event_is_action", "event", "action" }, &InputMap::event_is_action);
	ClassDB::bind_method({ "load_from_globals" }, &InputMap::load_from_globals);
}
