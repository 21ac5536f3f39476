// A path through space: points with handles, and cubic pieces between them. Each point has a tilt about the path's direction, and the
// baked path an up vector that is carried along without twisting.
//
// "Baked" is what `BakedPath` makes of it when it is first asked for after a change. Threads may read a curve at once, as long as none
// changes it.
#pragma once

#include "core/base/first_use.h"
#include "core/math/vector3.h"
#include "core/object/resource.h"
#include "scene/curves/baked_path.h"

#include <memory>

class Curve3D : public Resource {
	OBJECT_CLASS(Curve3D, Resource);

	using Path = BakedPath<Vector3>;
	using Point = Path::Point;

	struct TurnedPath : Path {
		// One for each baked point, or none.
		LocalVector<Vector3> baked_up_vectors;

		void bake_up_vectors();
	};

	Vector<Point> points;
	float bake_interval = 0.2f;
	bool up_vector_enabled = true;
	mutable FirstUse<std::shared_ptr<const TurnedPath>> path;

	void _changed();
	std::shared_ptr<const TurnedPath> _get_path() const;
	void _set_data(const Dictionary &p_data);
	Dictionary _get_data() const;

protected:
	static void _bind_methods();

public:
	int get_point_count() const { return points.size(); }
	// At the end, unless there is a point at the position. The handles are relative to the point.
	void add_point(const Vector3 &p_position, const Vector3 &p_in = Vector3(), const Vector3 &p_out = Vector3(), int p_at_position = -1);
	// In place of all points: each has two handles in the second list.
	void hvk_add_points(const PoolVector3Array &p_positions, const PoolVector3Array &p_handles);
	// Removes all of them.
	void hvk_remove_points(const PoolVector3Array &) { clear_points(); }
	void set_point_position(int p_index, const Vector3 &p_position);
	Vector3 get_point_position(int p_index) const;
	void set_point_tilt(int p_index, float p_tilt);
	float get_point_tilt(int p_index) const;
	void set_point_in(int p_index, const Vector3 &p_in);
	Vector3 get_point_in(int p_index) const;
	void set_point_out(int p_index, const Vector3 &p_out);
	Vector3 get_point_out(int p_index) const;
	void remove_point(int p_index);
	void clear_points();

	Vector3 interpolate(int p_index, float p_t) const;
	// By the index of the point with what is beyond it as a fraction.
	Vector3 interpolatef(float p_index) const;

	// How far baked points lie from each other.
	void set_bake_interval(float p_distance);
	float get_bake_interval() const { return bake_interval; }
	void set_up_vector_enabled(bool p_enable);
	bool is_up_vector_enabled() const { return up_vector_enabled; }
	float get_baked_length() const { return _get_path()->baked_length; }
	Vector3 interpolate_baked(float p_offset, bool p_cubic = false) const;
	float interpolate_baked_tilt(float p_offset) const;
	Vector3 interpolate_baked_up_vector(float p_offset, bool p_apply_tilt = false) const;
	PoolVector3Array get_baked_points() const { return Path::to_pool(_get_path()->baked_points); }
	PoolRealArray get_baked_tilts() const { return Path::to_pool(_get_path()->baked_tilts); }
	PoolVector3Array get_baked_up_vectors() const { return Path::to_pool(_get_path()->baked_up_vectors); }
	Vector3 get_closest_point(const Vector3 &p_to_point) const;
	float get_closest_offset(const Vector3 &p_to_point) const;
	// To draw the path: more points where it bends more than the tolerance, in degrees.
	PoolVector3Array tessellate(int p_max_stages = 5, float p_tolerance_degrees = 4) const {
		return Path::tessellate(points, p_max_stages, p_tolerance_degrees);
	}
};
