/*
 * Plays one of several inputs and cross-fades when another one is chosen. The settings of the
 * inputs stand in `slots`, while the state of a fade lies in parameters that `process` reads at
 * its beginning and writes back. A switch is noticed by comparing `current` with `prev_current`,
 * so setting `current` is enough to cause one, and auto advance does just that.
 */
#include "scene/animation/tree/animation_node_transition.h"

#include "core/object/class_db.h"

AnimationNodeTransition::AnimationNodeTransition() {
	for (int i = 0; i < MAX_INPUTS; ++i) {
		slots[i].caption = "state " + itos(i);
	}
}

// Adds or removes inputs at the end until the count fits; 0 to 32 are allowed. The slots aren't
// touched, so an input that comes back has its caption and auto advance again.
void AnimationNodeTransition::set_enabled_inputs(int p_inputs) {
	FAIL_INDEX(p_inputs, MAX_INPUTS + 1);
	enabled_inputs = p_inputs;
	while (get_input_count() < p_inputs) {
		const int index = get_input_count();
		const String &caption = slots[index].caption;
		// No input can be called like that.
		const bool is_refused = caption.find(".") != -1 || caption.find("/") != -1;
		add_input(is_refused ? "state " + itos(index) : caption);
	}
	while (get_input_count() > p_inputs) {
		remove_input(get_input_count() - 1);
	}
	emit_signal("node_property_changed");
}

void AnimationNodeTransition::set_input_as_auto_advance(int p_input, bool p_enable) {
	// Checked against `MAX_INPUTS` and not `enabled_inputs`, so an input can be set up before it
	// is enabled.
	FAIL_INDEX(p_input, MAX_INPUTS);
	slots[p_input].auto_advance = p_enable;
}

bool AnimationNodeTransition::is_input_set_as_auto_advance(int p_input) const {
	FAIL_INDEX_V(p_input, MAX_INPUTS, false);
	return slots[p_input].auto_advance;
}

void AnimationNodeTransition::set_input_caption(int p_input, const String &p_caption) {
	FAIL_INDEX(p_input, MAX_INPUTS);
	slots[p_input].caption = p_caption;
	set_input_name(p_input, p_caption);
}

String AnimationNodeTransition::get_input_caption(int p_input) const {
	FAIL_INDEX_V(p_input, MAX_INPUTS, String());
	return slots[p_input].caption;
}

void AnimationNodeTransition::get_parameter_list(List<PropertyInfo> *r_list) const {
	Vector<String> captions;
	for (int i = 0; i < enabled_inputs; ++i) {
		captions.push_back(slots[i].caption);
	}
	r_list->push_back(PropertyInfo(Variant::INT, current, PROPERTY_HINT_ENUM, String(",").join(captions)));
	// These four carry the fade from pass to pass. Usage 0 keeps them out of what is shown and
	// stored.
	r_list->push_back(PropertyInfo(Variant::INT, prev_current, PROPERTY_HINT_NONE, "", 0));
	r_list->push_back(PropertyInfo(Variant::INT, prev, PROPERTY_HINT_NONE, "", 0));
	r_list->push_back(PropertyInfo(Variant::REAL, time, PROPERTY_HINT_NONE, "", 0));
	r_list->push_back(PropertyInfo(Variant::REAL, prev_xfading, PROPERTY_HINT_NONE, "", 0));
}

Variant AnimationNodeTransition::get_parameter_default_value(const StringName &p_name) const {
	if (p_name == time || p_name == prev_xfading) {
		return 0.0;
	}
	// With `current` 0 and `prev_current` -1 the first pass counts as a switch, but one from input
	// -1, so input 0 plays at full weight without a fade.
	return p_name == prev || p_name == prev_current ? -1 : 0;
}

float AnimationNodeTransition::process(float p_time, bool p_seek) {
	const int shown = get_parameter(current);
	int leaving = get_parameter(prev);
	const int last = get_parameter(prev_current);
	float elapsed = get_parameter(time);
	float fade_left = get_parameter(prev_xfading);
	const bool is_switched = shown != last;
	if (is_switched) {
		set_parameter(prev_current, shown);
		set_parameter(prev, last);
		leaving = last;
		fade_left = xfade_time;
		elapsed = 0;
	}
	// A parameter may still name an input that was disabled since; then nothing is blended.
	if (shown < 0 || shown >= enabled_inputs || leaving >= enabled_inputs) {
		return 0;
	}

	float left = 0;
	if (leaving < 0) {
		left = blend_input(shown, p_time, p_seek, 1, FILTER_IGNORE, false);
		elapsed = p_seek ? p_time : elapsed + p_time;
		// The next pass notices the new value and begins the fade, while this input still has
		// about `xfade_time` to play. After the last input comes the first: of three, (2 + 1) % 3
		// is 0.
		if (slots[shown].auto_advance && left <= xfade_time) {
			set_parameter(current, (shown + 1) % enabled_inputs);
		}
	} else {
		// The share of the leaving input: with 0.2 of 0.5 seconds left it gets 0.4, and the shown
		// one 0.6.
		const float blend = xfade_time != 0 ? fade_left / xfade_time : 1;
		// The first pass after a switch seeks the shown input to 0, so that it plays from its
		// beginning and not from where it once stopped.
		const bool begins = is_switched && !p_seek;
		left = blend_input(shown, begins ? 0 : p_time, begins || p_seek, 1 - blend, FILTER_IGNORE, false);
		// A seek is meant for the shown input alone: the leaving one stands still, and the fade
		// keeps its remaining time.
		blend_input(leaving, p_seek ? 0 : p_time, false, blend, FILTER_IGNORE, false);
		if (p_seek) {
			elapsed = p_time;
		} else {
			elapsed += p_time;
			fade_left -= p_time;
			if (fade_left < 0) {
				// From the next pass on the shown input plays alone.
				set_parameter(prev, -1);
			}
		}
	}
	set_parameter(time, elapsed);
	set_parameter(prev_xfading, fade_left);
	return left;
}

void AnimationNodeTransition::validate_property_info(PropertyInfo &r_property) const {
	const String slot = r_property.name.get_slicec('/', 0);
	// For "input_3/name" the slot is "input_3" and its number 3, which is hidden while no more
	// than 3 inputs are enabled. "input_count" has the same prefix but no number.
	if (slot.begins_with("input_") && slot != "input_count" && slot.get_slicec('_', 1).to_int() >= enabled_inputs) {
		r_property.usage = 0;
	}
	AnimationNode::validate_property_info(r_property);
}

void AnimationNodeTransition::_bind_methods() {
	ClassDB::bind_method({ "set_enabled_inputs", "amount" }, &AnimationNodeTransition::set_enabled_inputs);
	ClassDB::bind_method({ "get_enabled_inputs" }, &AnimationNodeTransition::get_enabled_inputs);
	ClassDB::bind_method({ "set_input_as_auto_advance", "input", "enable" }, &AnimationNodeTransition::set_input_as_auto_advance);
	ClassDB::bind_method({ "is_input_set_as_auto_advance", "input" }, &AnimationNodeTransition::is_input_set_as_auto_advance);
	ClassDB::bind_method({ "set_input_caption", "input", "caption" }, &AnimationNodeTransition::set_input_caption);
	ClassDB::bind_method({ "get_input_caption", "input" }, &AnimationNodeTransition::get_input_caption);
	ClassDB::bind_method({ "set_cross_fade_time", "time" }, &AnimationNodeTransition::set_cross_fade_time);
	ClassDB::bind_method({ "get_cross_fade_time" }, &AnimationNodeTransition::get_cross_fade_time);

	BIND_PROPERTY(PropertyInfo(Variant::INT, "input_count", PROPERTY_HINT_RANGE, "0,64,1", PROPERTY_USAGE_DEFAULT | 1 << 16),
			"set_enabled_inputs", "get_enabled_inputs");
	BIND_PROPERTY(
			PropertyInfo(Variant::REAL, "xfade_time", PROPERTY_HINT_RANGE, "0,120,0.01"), "set_cross_fade_time", "get_cross_fade_time");
	// Properties are bound once for the class, so all slots get theirs, and
	// `validate_property_info` hides the surplus for each node.
	for (int i = 0; i < MAX_INPUTS; ++i) {
		const String prefix = "input_" + itos(i) + "/";
		const uint32_t usage = PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_ENGINE_INTERNAL;
		BIND_PROPERTY(
				PropertyInfo(Variant::STRING, prefix + "name", PROPERTY_HINT_NONE, "", usage), "set_input_caption", "get_input_caption", i);
		BIND_PROPERTY(PropertyInfo(Variant::BOOL, prefix + "auto_advance", PROPERTY_HINT_NONE, "", usage), "set_input_as_auto_advance",
				"is_input_set_as_auto_advance", i);
	}
}
