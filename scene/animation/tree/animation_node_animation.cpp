/*
 * Plays one animation: process reads the last position from the tree, moves it on or jumps, notes
 * the step for the pass and stores the new position for the next one.
 */
#include "scene/animation/tree/animation_node_animation.h"

#include "core/object/class_db.h"
#include "scene/animation/animation_player.h"
#include "scene/animation/tree/animation_node_blend_tree.h"

void AnimationNodeAnimation::set_animation(const StringName &p_name) {
	animation = p_name;
	emit_signal("node_property_changed");
}

void AnimationNodeAnimation::get_parameter_list(List<PropertyInfo> *r_list) const {
	// With no usage flags the position is neither shown in the editor nor saved.
	r_list->push_back(PropertyInfo(Variant::REAL, time, PROPERTY_HINT_NONE, "", 0));
}

float AnimationNodeAnimation::process(float p_time, bool p_seek) {
	const AnimationPlayer *ap = get_state() ? get_state()->get_player() : nullptr;
	FAIL_IF_V(!ap, 0);
	if (!ap->has_animation(animation)) {
		if (const AnimationNodeBlendTree *tree = cast_to<AnimationNodeBlendTree>(get_parent())) {
			make_invalid(vformat(
					tr("On BlendTree node '%s', animation not found: '%s'"), tree->get_node_name(Ref<AnimationNode>(this)), animation));
		} else {
			make_invalid(vformat(tr("Animation not found: '%s'"), animation));
		}
		return 0;
	}
	const Ref<Animation> played = ap->get_animation(animation);
	const float length = played->get_length();
	const float from = get_parameter(time);
	float position = p_seek ? p_time : MAX(from + p_time, 0.0f);
	if (!played->has_loop()) {
		position = MIN(position, length);
	}
	// Taken before a loop wraps the position. With a length of 2, a step of 0.5 from 1.8 ends at
	// 0.3 with a delta of 0.5; without a loop it ends at 2 with a delta of 0.2.
	const float delta = p_seek ? 0 : position - from;
	if (played->has_loop() && length != 0) {
		position = Math::fposmod(position, length);
	}
	// After a jump the step begins where it ends, with a delta of 0.
	_blend_step(animation, p_seek ? position : from, position, delta, p_seek, 1);
	set_parameter(time, position);
	return length - position;
}

void AnimationNodeAnimation::_bind_methods() {
	ClassDB::bind_method({ "set_animation", "name" }, &AnimationNodeAnimation::set_animation);
	ClassDB::bind_method({ "get_animation" }, &AnimationNodeAnimation::get_animation);

	BIND_PROPERTY(PropertyInfo(Variant::STRING, "animation"), "set_animation", "get_animation");
}
