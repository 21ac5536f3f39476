// Nodes along an axis. The two next to the parameter "blend_position" are blended by how near they are.
#pragma once

#include "scene/animation/tree/animation_node.h"

class AnimationNodeBlendSpace1D : public AnimationRootNode {
	OBJECT_CLASS(AnimationNodeBlendSpace1D, AnimationRootNode);

	static constexpr int MAX_BLEND_POINTS = 64;

	struct BlendPointSlot {
		Ref<AnimationRootNode> node;
		float position = 0;
	};
	LocalVector<BlendPointSlot> blend_points;
	// Point i is the child called i. There are at least as many names as points.
	LocalVector<StringName> point_names;
	// For those who draw the axis.
	float max_space = 1;
	float min_space = -1;
	float snap = 0.1f;
	String value_label = "value";
	const StringName blend_position = "blend_position";

	void _add_blend_point(int p_index, const Ref<AnimationRootNode> &p_node);

protected:
	static void _bind_methods();
	void validate_property_info(PropertyInfo &r_property) const override;

public:
	void add_blend_point(const Ref<AnimationRootNode> &p_node, float p_position, int p_at_index = -1);
	void set_blend_point_position(int p_point, float p_position);
	float get_blend_point_position(int p_point) const;
	void set_blend_point_node(int p_point, const Ref<AnimationRootNode> &p_node);
	Ref<AnimationRootNode> get_blend_point_node(int p_point) const;
	void remove_blend_point(int p_point);
	int get_blend_point_count() const { return int(blend_points.size()); }

	void set_min_space(float p_min);
	float get_min_space() const { return min_space; }
	void set_max_space(float p_max);
	float get_max_space() const { return max_space; }
	void set_snap(float p_snap) { snap = p_snap; }
	float get_snap() const { return snap; }
	void set_value_label(const String &p_label) { value_label = p_label; }
	String get_value_label() const { return value_label; }

	void get_parameter_list(List<PropertyInfo> *r_list) const override;
	Variant get_parameter_default_value(const StringName &) const override { return 0; }
	void get_child_nodes(List<ChildNode> *r_child_nodes) const override;
	float process(float p_time, bool p_seek) override;
	String get_caption() const override { return "BlendSpace1D"; }
	Ref<AnimationNode> get_child_by_name(const StringName &p_name) const override;
};
