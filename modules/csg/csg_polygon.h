// A polygon that is given depth, spun around the y axis, or swept along a path.
#pragma once

#include "modules/csg/csg_primitive.h"

class Path;

class CSGPolygon : public CSGPrimitive {
	OBJECT_CLASS(CSGPolygon, CSGPrimitive);

public:
	enum Mode : int {
		MODE_DEPTH,
		MODE_SPIN,
		MODE_PATH,
	};

	// Where the polygon looks on its way along the path.
	enum PathRotation : int {
		// Where the node itself looks.
		PATH_ROTATION_POLYGON,
		// In the direction in which the path begins.
		PATH_ROTATION_PATH,
		// Along the path.
		PATH_ROTATION_PATH_FOLLOW,
	};

private:
	Vector<Vector2> polygon;
	Mode mode = MODE_DEPTH;
	float depth = 1;
	float spin_degrees = 360;
	int spin_sides = 8;
	NodePath path_node;
	// Between two cross-sections.
	float path_interval = 1;
	PathRotation path_rotation = PATH_ROTATION_PATH;
	bool path_local = false;
	bool path_continuous_u = false;
	bool path_joined = false;
	bool smooth_faces = false;
	// The path whose signals are heard; 0 for none.
	ObjectID connected_path = 0;

	// The polygon in the order that all modes want, cut into triangles.
	struct Outline {
		Vector<Vector2> points;
		Vector<int> triangles;
		Vector2 min;
		Vector2 size;

		explicit Outline(const Vector<Vector2> &p_polygon);
		int64_t get_cap_face_count() const { return triangles.size() / 3; }
		int64_t get_side_face_count() const { return int64_t(points.size()) * 2; }
	};

	template <typename Place>
	static void _add_cap(BrushBuilder &r_builder, const Outline &p_outline, bool p_is_flipped, bool p_is_u_flipped, const Place &p_place);
	std::unique_ptr<CSGBrush> _build_depth(const Outline &p_outline) const;
	std::unique_ptr<CSGBrush> _build_spin(const Outline &p_outline) const;
	std::unique_ptr<CSGBrush> _build_path(const Outline &p_outline);

	void _listen_to_path(Path *p_path, bool p_enable);
	void _path_exited() { connected_path = 0; }
	void _path_changed() { _mark_dirty(); }

	// For tools.
	bool _is_editable_3d_polygon() const { return true; }
	bool _has_editable_3d_polygon_no_depth() const { return true; }

protected:
	static void _bind_methods();
	void _notification(int p_what);
	void validate_property_info(PropertyInfo &r_property) const override;
	std::unique_ptr<CSGBrush> _build_brush() override;

public:
	CSGPolygon();

	void set_polygon(const Vector<Vector2> &p_polygon);
	Vector<Vector2> get_polygon() const { return polygon; }
	void set_mode(Mode p_mode);
	Mode get_mode() const { return mode; }
	void set_depth(float p_depth);
	float get_depth() const { return depth; }

	void set_spin_degrees(float p_spin_degrees);
	float get_spin_degrees() const { return spin_degrees; }
	void set_spin_sides(int p_spin_sides);
	int get_spin_sides() const { return spin_sides; }

	void set_path_node(const NodePath &p_path);
	NodePath get_path_node() const { return path_node; }
	void set_path_interval(float p_interval);
	float get_path_interval() const { return path_interval; }
	void set_path_rotation(PathRotation p_rotation);
	PathRotation get_path_rotation() const { return path_rotation; }
	// Whether the curve counts from this node instead of from the path's.
	void set_path_local(bool p_enable);
	bool is_path_local() const { return path_local; }
	// Whether pictures go on from one cross-section to the next instead of beginning anew.
	void set_path_continuous_u(bool p_enable);
	bool is_path_continuous_u() const { return path_continuous_u; }
	// Whether the end leads back to the start.
	void set_path_joined(bool p_enable);
	bool is_path_joined() const { return path_joined; }

	// Caps are always flat.
	void set_smooth_faces(bool p_smooth_faces);
	bool get_smooth_faces() const { return smooth_faces; }
};
