// The named actions of the game ("jump", "ui_accept") and the input events that trigger each.
//
// One instance, made by start-up after the project's settings; `load_from_globals` fills it from those under "input/". Any thread may use
// it.
#pragma once

#include "core/base/mutex.h"
#include "core/containers/list.h"
#include "core/containers/map.h"
#include "core/input/input_event.h"

class InputMap : public Object {
	OBJECT_CLASS(InputMap, Object);

public:
	// The device of a mapped event that stands for all of them.
	static constexpr int ANY_DEVICE = -1;

	struct Action {
		int id = 0;
		// How far an axis must be moved to count.
		float deadzone = 0;
		// The very objects that were added. The first that matches decides.
		List<Ref<InputEvent>> events;
	};

private:
	static InputMap *singleton;
	static int next_action_id;

	Mutex lock;
	Map<StringName, Action> input_map;

	static const List<Ref<InputEvent>>::Element *_find_event(
			const Action &p_action, const Ref<InputEvent> &p_event, bool *r_pressed = nullptr, float *r_strength = nullptr);
	String missing_action_message(const StringName &p_action) const;

	Array _get_actions() const;
	Array _get_action_list(const StringName &p_action) const;

protected:
	static void _bind_methods();

public:
	static InputMap *get_singleton() { return singleton; }

	InputMap();
	~InputMap() override;

	bool has_action(const StringName &p_action) const;
	List<StringName> get_actions() const;
	// Held by whoever looks at the entries.
	const Mutex &get_lock() const { return lock; }
	const Map<StringName, Action> &get_action_entries() const { return input_map; }
	void add_action(const StringName &p_action, float p_deadzone = 0.5f);
	void erase_action(const StringName &p_action);

	void action_set_deadzone(const StringName &p_action, float p_deadzone);
	// An event that a mapped one matches is not added again.
	void action_add_event(const StringName &p_action, const Ref<InputEvent> &p_event);
	bool action_has_event(const StringName &p_action, const Ref<InputEvent> &p_event) const;
	// Releases the action if it is pressed.
	void action_erase_event(const StringName &p_action, const Ref<InputEvent> &p_event);
	void action_erase_events(const StringName &p_action);

	bool event_is_action(const Ref<InputEvent> &p_event, const StringName &p_action) const;
	// The outputs may be null; the strength is 0 unless `r_pressed` is asked for too.
	bool event_get_action_status(
			const Ref<InputEvent> &p_event, const StringName &p_action, bool *r_pressed = nullptr, float *r_strength = nullptr) const;

	// Replaces all actions by the project's.
	void load_from_globals();
	// Adds the actions that the user interface needs.
	void load_builtin_actions();
};
