// Plays one animation of the tree's player.
#pragma once

#include "scene/animation/tree/animation_node.h"

// The position isn't a member but a parameter in the tree, so that one node can play at several
// places without sharing it.
class AnimationNodeAnimation : public AnimationRootNode {
	OBJECT_CLASS(AnimationNodeAnimation, AnimationRootNode);

	StringName animation;
	// The name of that parameter, not a time itself.
	const StringName time = "time";

protected:
	static void _bind_methods();
	// Files have its filters, too.
	void validate_property_info(PropertyInfo &r_property) const override {}

public:
	void set_animation(const StringName &p_name);
	StringName get_animation() const { return animation; }

	void get_parameter_list(List<PropertyInfo> *r_list) const override;
	float process(float p_time, bool p_seek) override;
	String get_caption() const override { return "Animation"; }
};
