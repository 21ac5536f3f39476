// Plays one of its inputs, and fades from one to the next when the parameter "current" changes.
#pragma once

#include "scene/animation/tree/animation_node.h"

class AnimationNodeTransition : public AnimationNode {
	OBJECT_CLASS(AnimationNodeTransition, AnimationNode);

	static constexpr int MAX_INPUTS = 32;

	// An input. Those beyond `enabled_inputs` keep their settings.
	struct Slot {
		String caption;
		bool auto_advance = false;
	};
	Slot slots[MAX_INPUTS];
	int enabled_inputs = 0;
	float xfade_time = 0;

	const StringName prev_xfading = "prev_xfading";
	const StringName prev = "prev";
	const StringName time = "time";
	const StringName current = "current";
	const StringName prev_current = "prev_current";

protected:
	static void _bind_methods();
	void validate_property_info(PropertyInfo &r_property) const override;

public:
	void set_enabled_inputs(int p_inputs);
	int get_enabled_inputs() { return enabled_inputs; }
	// Goes on to the next input when this one ends.
	void set_input_as_auto_advance(int p_input, bool p_enable);
	bool is_input_set_as_auto_advance(int p_input) const;
	void set_input_caption(int p_input, const String &p_caption);
	String get_input_caption(int p_input) const;
	void set_cross_fade_time(float p_time) { xfade_time = p_time; }
	float get_cross_fade_time() const { return xfade_time; }

	void get_parameter_list(List<PropertyInfo> *r_list) const override;
	Variant get_parameter_default_value(const StringName &p_name) const override;
	float process(float p_time, bool p_seek) override;
	String get_caption() const override { return "Transition"; }

	AnimationNodeTransition();
};
