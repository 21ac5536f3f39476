// A path in the plane: points with handles, and cubic pieces between them.
//
// "Baked" is what `BakedPath` makes of it when it is first asked for after a change. Threads may read a curve at once, as long as none
// changes it.
#pragma once

#include "core/base/first_use.h"
#include "core/math/vector2.h"
#include "core/object/resource.h"
#include "scene/curves/baked_path.h"

#include <memory>

class Curve2D : public Resource {
	OBJECT_CLASS(Curve2D, Resource);

	using Path = BakedPath<Vector2>;
	using Point = Path::Point;

	Vector<Point> points;
	float bake_interval = 5;
	mutable FirstUse<std::shared_ptr<const Path>> path;

	void _changed();
	std::shared_ptr<const Path> _get_path() const;
	void _set_data(const Dictionary &p_data);
	Dictionary _get_data() const;

protected:
	static void _bind_methods();

public:
	int get_point_count() const { return points.size(); }
	// At the end, unless there is a point at the position. The handles are relative to the point.
	void add_point(const Vector2 &p_position, const Vector2 &p_in = Vector2(), const Vector2 &p_out = Vector2(), int p_at_position = -1);
	void set_point_position(int p_index, const Vector2 &p_position);
	Vector2 get_point_position(int p_index) const;
	void set_point_in(int p_index, const Vector2 &p_in);
	Vector2 get_point_in(int p_index) const;
	void set_point_out(int p_index, const Vector2 &p_out);
	Vector2 get_point_out(int p_index) const;
	void remove_point(int p_index);
	void clear_points();

	Vector2 interpolate(int p_index, float p_t) const;
	// By the index of the point with what is beyond it as a fraction.
	Vector2 interpolatef(float p_index) const;

	// How far baked points lie from each other.
	void set_bake_interval(float p_distance);
	float get_bake_interval() const { return bake_interval; }
	float get_baked_length() const { return _get_path()->baked_length; }
	Vector2 interpolate_baked(float p_offset, bool p_cubic = false) const;
	PoolVector2Array get_baked_points() const { return Path::to_pool(_get_path()->baked_points); }
	Vector2 get_closest_point(const Vector2 &p_to_point) const;
	float get_closest_offset(const Vector2 &p_to_point) const;
	// To draw the path: more points where it bends more than the tolerance, in degrees.
	PoolVector2Array tessellate(int p_max_stages = 5, float p_tolerance_degrees = 4) const {
		return Path::tessellate(points, p_max_stages, p_tolerance_degrees);
	}
};
