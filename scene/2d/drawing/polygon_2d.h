// Fills an outline with a colour, colours of its points, or a texture. The outline may be filled in parts that share its points, cut
// out of a rectangle around it, or bent by the bones of a `Skeleton2D` with which it was painted.
#pragma once

#include "scene/2d/node_2d.h"

class Skeleton2D;

class Polygon2D : public Node2D {
	OBJECT_CLASS(Polygon2D, Node2D);

	// Points that are not on the outline come last; only parts use them.
	PoolVector2Array polygon;
	int internal_vertex_count = 0;
	// Both count only when they have as many entries as there are points.
	PoolVector2Array uv;
	PoolColorArray vertex_colors;
	// Lists of indices of points, one for each part.
	Array polygons;

	struct Bone {
		// From the skeleton.
		NodePath path;
		// Of each point; 0 where the bone has no hold.
		PoolRealArray weights;
	};
	Vector<Bone> bone_weights;
	NodePath skeleton;
	// The skeleton whose changes the polygon hears of: the one that it was last drawn with.
	ObjectID current_skeleton_id = 0;

	Color color = Color(1, 1, 1);
	Ref<Texture> texture;
	Vector2 texture_scale = Vector2(1, 1);
	Vector2 texture_offset;
	float texture_rotation = 0;
	bool invert = false;
	float invert_border = 100;
	bool antialiased = false;
	Vector2 offset;

	void _draw_polygon();
	Skeleton2D *_attach_skeleton();
	bool _invert_outline(Vector<Vector2> &r_points) const;
	Vector<int> _triangulate_parts(const Vector<Vector2> &p_points) const;
	Vector<Color> _get_colors(int p_point_count) const;
	Vector<Vector2> _get_uvs(const Vector<Vector2> &p_points) const;
	// Four bones for each point and their weights, the strongest first.
	void _collect_weights(Skeleton2D *p_skeleton, int p_point_count, Vector<int> &r_bones, Vector<float> &r_weights) const;

	void _set_bones(const Array &p_bones);
	Array _get_bones() const;
	void _skeleton_bone_setup_changed() { update(); }

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	void set_polygon(const PoolVector2Array &p_polygon);
	PoolVector2Array get_polygon() const { return polygon; }
	// Shows with the next redraw.
	void set_internal_vertex_count(int p_count) { internal_vertex_count = p_count; }
	int get_internal_vertex_count() const { return internal_vertex_count; }
	void set_uv(const PoolVector2Array &p_uv);
	PoolVector2Array get_uv() const { return uv; }
	void set_polygons(const Array &p_polygons);
	Array get_polygons() const { return polygons; }
	void set_color(const Color &p_color);
	Color get_color() const { return color; }
	void set_vertex_colors(const PoolColorArray &p_colors);
	PoolColorArray get_vertex_colors() const { return vertex_colors; }
	void set_texture(const Ref<Texture> &p_texture);
	Ref<Texture> get_texture() const { return texture; }
	void set_texture_offset(const Vector2 &p_offset);
	Vector2 get_texture_offset() const { return texture_offset; }
	void set_texture_rotation(float p_radians);
	float get_texture_rotation() const { return texture_rotation; }
	void set_texture_rotation_degrees(float p_degrees) { set_texture_rotation(float(Math::deg2rad(double(p_degrees)))); }
	float get_texture_rotation_degrees() const { return float(Math::rad2deg(double(texture_rotation))); }
	void set_texture_scale(const Vector2 &p_scale);
	Vector2 get_texture_scale() const { return texture_scale; }
	void set_invert(bool p_invert);
	bool get_invert() const { return invert; }
	// How far the rectangle reaches beyond the outline.
	void set_invert_border(float p_border);
	float get_invert_border() const { return invert_border; }
	void set_antialiased(bool p_antialiased);
	bool get_antialiased() const { return antialiased; }
	void set_offset(const Vector2 &p_offset);
	Vector2 get_offset() const { return offset; }

	// Bones show with the next redraw, and at once when an entry is replaced.
	void add_bone(const NodePath &p_path, const PoolRealArray &p_weights) { bone_weights.push_back({ p_path, p_weights }); }
	int get_bone_count() const { return bone_weights.size(); }
	NodePath get_bone_path(int p_index) const;
	PoolRealArray get_bone_weights(int p_index) const;
	void erase_bone(int p_idx);
	void clear_bones() { bone_weights.clear(); }
	void set_bone_path(int p_index, const NodePath &p_path);
	void set_bone_weights(int p_index, const PoolRealArray &p_weights);
	void set_skeleton(const NodePath &p_skeleton);
	NodePath get_skeleton() const { return skeleton; }
};
