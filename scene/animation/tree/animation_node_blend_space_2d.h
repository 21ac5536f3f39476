// Nodes on a plane. Those at the corners of the triangle around the parameter "blend_position" are blended, or the nearest one plays.
#pragma once

#include "core/containers/pool_vector.h"
#include "scene/animation/tree/animation_node.h"

class AnimationNodeBlendSpace2D : public AnimationRootNode {
	OBJECT_CLASS(AnimationNodeBlendSpace2D, AnimationRootNode);

public:
	enum BlendMode : int {
		BLEND_MODE_INTERPOLATED,
		// The nearest node starts anew when it is another one.
		BLEND_MODE_DISCRETE,
		// The nearest node goes on at the position where the last one was.
		BLEND_MODE_DISCRETE_CARRY,
	};

private:
	static constexpr int MAX_BLEND_POINTS = 64;

	struct BlendPointSlot {
		Ref<AnimationRootNode> node;
		Vector2 position;
	};
	// Indices of points, ascending.
	struct BlendTriangle {
		int points[3] = {};
	};
	LocalVector<BlendPointSlot> blend_points;
	// Point i is the child called i. There are at least as many names as points.
	LocalVector<StringName> point_names;
	LocalVector<BlendTriangle> triangles;
	bool auto_triangles = true;
	bool triangles_pending = false;
	BlendMode blend_mode = BLEND_MODE_INTERPOLATED;
	// For those who draw the plane.
	Vector2 max_space{ 1, 1 };
	Vector2 min_space{ -1, -1 };
	Vector2 snap{ 0.1f, 0.1f };
	String x_label = "x";
	String y_label = "y";
	const StringName blend_position = "blend_position";
	const StringName closest = "closest";
	const StringName length_internal = "length_internal";

	void _add_blend_point(int p_index, const Ref<AnimationRootNode> &p_node);
	void _set_triangles(const PoolIntArray &p_triangles);
	PoolIntArray _get_triangles() const;
	void _queue_auto_triangles();
	void _update_triangles();
	// The triangle that holds the place or is next to it.
	int _find_triangle(const Vector2 &p_place, float (&r_weights)[3]) const;
	static void _blend_triangle(const Vector2 &p_place, const Vector2 (&p_points)[3], float (&r_weights)[3]);
	float _blend_point(int p_point, float p_time, bool p_seek, float p_weight);
	float _process_interpolated(const Vector2 &p_place, float p_time, bool p_seek);
	float _process_discrete(const Vector2 &p_place, float p_time, bool p_seek);

protected:
	static void _bind_methods();
	void validate_property_info(PropertyInfo &r_property) const override;

public:
	void add_blend_point(const Ref<AnimationRootNode> &p_node, const Vector2 &p_position, int p_at_index = -1);
	void set_blend_point_position(int p_point, const Vector2 &p_position);
	Vector2 get_blend_point_position(int p_point) const;
	void set_blend_point_node(int p_point, const Ref<AnimationRootNode> &p_node);
	Ref<AnimationRootNode> get_blend_point_node(int p_point) const;
	void remove_blend_point(int p_point);
	int get_blend_point_count() const { return int(blend_points.size()); }

	void add_triangle(int p_x, int p_y, int p_z, int p_at_index = -1);
	int get_triangle_point(int p_triangle, int p_point);
	void remove_triangle(int p_triangle);
	int get_triangle_count() const { return int(triangles.size()); }
	void set_auto_triangles(bool p_enable);
	bool get_auto_triangles() const { return auto_triangles; }
	void set_blend_mode(BlendMode p_mode) { blend_mode = p_mode; }
	BlendMode get_blend_mode() const { return blend_mode; }

	void set_min_space(const Vector2 &p_min);
	Vector2 get_min_space() const { return min_space; }
	void set_max_space(const Vector2 &p_max);
	Vector2 get_max_space() const { return max_space; }
	void set_snap(const Vector2 &p_snap) { snap = p_snap; }
	Vector2 get_snap() const { return snap; }
	void set_x_label(const String &p_label) { x_label = p_label; }
	String get_x_label() const { return x_label; }
	void set_y_label(const String &p_label) { y_label = p_label; }
	String get_y_label() const { return y_label; }

	void get_parameter_list(List<PropertyInfo> *r_list) const override;
	Variant get_parameter_default_value(const StringName &p_name) const override;
	void get_child_nodes(List<ChildNode> *r_child_nodes) const override;
	float process(float p_time, bool p_seek) override;
	String get_caption() const override { return "BlendSpace2D"; }
	Ref<AnimationNode> get_child_by_name(const StringName &p_name) const override;
};
