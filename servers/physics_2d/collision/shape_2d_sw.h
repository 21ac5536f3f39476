// Collision shapes of the 2D physics engine.
//
// The server makes a shape for each shape `RID`, fills it with `set_data` and deletes it when the `RID` is freed. Bodies and areas
// register as its owners, once for each use, and hear of every change. Between two `set_data` calls a shape is only read, by the
// one thread that steps and queries the physics.
//
// All coordinates are the shape's own. Capsules and rays lie along the y axis. A capsule's height is the distance of the centres
// of its two end circles.
#pragma once

#include "core/containers/map.h"
#include "core/containers/rid.h"
#include "core/containers/vector.h"
#include "core/math/transform_2d.h"
#include "core/variant/variant.h"
#include "servers/physics_2d/physics_2d_server.h"

class Shape2DSW;

class ShapeOwner2DSW : public RID_Data {
public:
	// One of the owner's shapes was given new data.
	virtual void _shape_changed() = 0;
	// Drops every use of the shape, which is about to be deleted.
	virtual void remove_shape(Shape2DSW *p_shape) = 0;
};

class Shape2DSW : public RID_Data {
	// By creation, so that owners are told in the same order on every run.
	struct OwnerOrder {
		bool operator()(const ShapeOwner2DSW *p_a, const ShapeOwner2DSW *p_b) const {
			return p_a->get_id() != p_b->get_id() ? p_a->get_id() < p_b->get_id() : p_a < p_b;
		}
	};

	RID self;
	Rect2 aabb;
	bool configured = false;
	real_t custom_bias = 0;
	// With the number of times that each uses the shape.
	Map<ShapeOwner2DSW *, int, OwnerOrder> owners;

protected:
	// Ends every successful `set_data`.
	void configure(const Rect2 &p_aabb);

public:
	void set_self(const RID &p_self) { self = p_self; }
	RID get_self() const { return self; }
	const Rect2 &get_aabb() const { return aabb; }
	bool is_configured() const { return configured; }
	// Position correction of contacts with this shape; 0 leaves it to the solver.
	void set_custom_bias(real_t p_bias) { custom_bias = p_bias; }
	real_t get_custom_bias() const { return custom_bias; }

	void add_owner(ShapeOwner2DSW *p_owner);
	void remove_owner(ShapeOwner2DSW *p_owner);
	const Map<ShapeOwner2DSW *, int, OwnerOrder> &get_owners() const { return owners; }

	Shape2DSW() = default;
	Shape2DSW(const Shape2DSW &) = delete;
	Shape2DSW &operator=(const Shape2DSW &) = delete;
	~Shape2DSW() override;

	virtual Physics2DServer::ShapeType get_type() const = 0;
	virtual bool is_concave() const { return false; }
	virtual bool contains_point(const Vector2 &p_point) const = 0;

	// The stretch of the axis that the placed shape covers. The cast form covers the way from there to p_cast further on, too.
	virtual void project_onto_axis(const Vector2 &p_axis, const Transform2D &p_xform, real_t &r_min, real_t &r_max) const = 0;
	virtual void project_cast_onto_axis(
			const Vector2 &p_cast, const Vector2 &p_axis, const Transform2D &p_xform, real_t &r_min, real_t &r_max) const = 0;

	// The point, or the two ends of the edge, that lies furthest along a direction of length 1.
	virtual void get_supports(const Vector2 &p_direction, Vector2 *r_supports, int &r_amount) const = 0;
	Vector2 get_support(const Vector2 &p_direction) const {
		Vector2 supports[2];
		int amount = 0;
		get_supports(p_direction, supports, amount);
		return supports[0];
	}

	virtual bool intersect_segment(const Vector2 &p_begin, const Vector2 &p_end, Vector2 &r_point, Vector2 &r_normal) const = 0;
	virtual real_t get_moment_of_inertia(real_t p_mass, const Vector2 &p_scale) const = 0;

	// Data of the wrong kind is reported and leaves the shape as it was.
	virtual void set_data(const Variant &p_data) = 0;
	virtual Variant get_data() const = 0;
};

// Each class gives `project_onto_axis_inline`; the rest of its projections follows from that. The narrow phase, which knows the
// classes of a pair, calls the inline forms.
template <typename S>
class ProjectedShape2DSW : public Shape2DSW {
public:
	ALWAYS_INLINE void project_cast_onto_axis_inline(
			const Vector2 &p_cast, const Vector2 &p_axis, const Transform2D &p_xform, real_t &r_min, real_t &r_max) const {
		const S *shape = static_cast<const S *>(this);
		real_t min = 0, max = 0;
		shape->project_onto_axis_inline(p_axis, p_xform, r_min, r_max);
		shape->project_onto_axis_inline(p_axis, Transform2D(p_xform[0], p_xform[1], p_xform[2] + p_cast), min, max);
		r_min = MIN(r_min, min);
		r_max = MAX(r_max, max);
	}

	void project_onto_axis(const Vector2 &p_axis, const Transform2D &p_xform, real_t &r_min, real_t &r_max) const final {
		static_cast<const S *>(this)->project_onto_axis_inline(p_axis, p_xform, r_min, r_max);
	}
	void project_cast_onto_axis(
			const Vector2 &p_cast, const Vector2 &p_axis, const Transform2D &p_xform, real_t &r_min, real_t &r_max) const final {
		project_cast_onto_axis_inline(p_cast, p_axis, p_xform, r_min, r_max);
	}
};

// Everything below a line without end: the points with normal · p < distance.
class LineShape2DSW final : public ProjectedShape2DSW<LineShape2DSW> {
public:
	Vector2 normal;
	real_t distance = 0;

	ALWAYS_INLINE void project_onto_axis_inline(const Vector2 &, const Transform2D &, real_t &r_min, real_t &r_max) const {
		r_min = -1e10;
		r_max = 1e10;
	}

	Physics2DServer::ShapeType get_type() const override { return Physics2DServer::SHAPE_LINE; }
	bool contains_point(const Vector2 &p_point) const override { return normal.dot(p_point) < distance; }
	void get_supports(const Vector2 &, Vector2 *, int &r_amount) const override { r_amount = 0; }
	bool intersect_segment(const Vector2 &p_begin, const Vector2 &p_end, Vector2 &r_point, Vector2 &r_normal) const override;
	real_t get_moment_of_inertia(real_t, const Vector2 &) const override { return 0; }
	void set_data(const Variant &p_data) override;
	Variant get_data() const override;
};

// A feeler from the origin to (0, length), which pushes its body out of what its end reaches.
class RayShape2DSW final : public ProjectedShape2DSW<RayShape2DSW> {
public:
	real_t length = 0;
	bool slips_on_slope = false;

	ALWAYS_INLINE void project_onto_axis_inline(const Vector2 &p_axis, const Transform2D &p_xform, real_t &r_min, real_t &r_max) const {
		r_max = p_axis.dot(p_xform[2]);
		r_min = p_axis.dot(p_xform.xform(Vector2(0, length)));
		if (r_max < r_min) {
			SWAP(r_max, r_min);
		}
	}

	Physics2DServer::ShapeType get_type() const override { return Physics2DServer::SHAPE_RAY; }
	bool contains_point(const Vector2 &) const override { return false; }
	void get_supports(const Vector2 &p_direction, Vector2 *r_supports, int &r_amount) const override;
	bool intersect_segment(const Vector2 &, const Vector2 &, Vector2 &, Vector2 &) const override { return false; }
	real_t get_moment_of_inertia(real_t, const Vector2 &) const override { return 0; }
	void set_data(const Variant &p_data) override;
	Variant get_data() const override;
};

class SegmentShape2DSW final : public ProjectedShape2DSW<SegmentShape2DSW> {
public:
	Vector2 a;
	Vector2 b;
	// b - a turned a quarter, of length 1; (0, 0) when both ends are one point.
	Vector2 normal;

	SegmentShape2DSW() = default;
	SegmentShape2DSW(const Vector2 &p_a, const Vector2 &p_b, const Vector2 &p_normal) : a(p_a), b(p_b), normal(p_normal) {}

	static Vector2 normal_of(const Vector2 &p_a, const Vector2 &p_b) { return (p_b - p_a).tangent().normalized(); }

	ALWAYS_INLINE void project_onto_axis_inline(const Vector2 &p_axis, const Transform2D &p_xform, real_t &r_min, real_t &r_max) const {
		r_max = p_axis.dot(p_xform.xform(a));
		r_min = p_axis.dot(p_xform.xform(b));
		if (r_max < r_min) {
			SWAP(r_max, r_min);
		}
	}

	Physics2DServer::ShapeType get_type() const override { return Physics2DServer::SHAPE_SEGMENT; }
	bool contains_point(const Vector2 &) const override { return false; }
	void get_supports(const Vector2 &p_direction, Vector2 *r_supports, int &r_amount) const override;
	bool intersect_segment(const Vector2 &p_begin, const Vector2 &p_end, Vector2 &r_point, Vector2 &r_normal) const override;
	real_t get_moment_of_inertia(real_t p_mass, const Vector2 &p_scale) const override;
	void set_data(const Variant &p_data) override;
	Variant get_data() const override;
};

class CircleShape2DSW final : public ProjectedShape2DSW<CircleShape2DSW> {
public:
	real_t radius = 0;

	ALWAYS_INLINE void project_onto_axis_inline(const Vector2 &p_axis, const Transform2D &p_xform, real_t &r_min, real_t &r_max) const {
		const real_t middle = p_axis.dot(p_xform[2]);
		const real_t reach = radius * p_xform.basis_xform_inv(p_axis).length();
		r_min = middle - reach;
		r_max = middle + reach;
	}

	Physics2DServer::ShapeType get_type() const override { return Physics2DServer::SHAPE_CIRCLE; }
	bool contains_point(const Vector2 &p_point) const override { return p_point.length_squared() < radius * radius; }
	void get_supports(const Vector2 &p_direction, Vector2 *r_supports, int &r_amount) const override;
	bool intersect_segment(const Vector2 &p_begin, const Vector2 &p_end, Vector2 &r_point, Vector2 &r_normal) const override;
	real_t get_moment_of_inertia(real_t p_mass, const Vector2 &p_scale) const override;
	void set_data(const Variant &p_data) override;
	Variant get_data() const override;
};

class RectangleShape2DSW final : public ProjectedShape2DSW<RectangleShape2DSW> {
public:
	Vector2 half_extents;

	// Corners 0 to 3: (-, -), (+, -), (-, +), (+, +).
	ALWAYS_INLINE Vector2 get_corner(int p_index) const {
		return Vector2(p_index & 1 ? half_extents.x : -half_extents.x, p_index & 2 ? half_extents.y : -half_extents.y);
	}

	ALWAYS_INLINE void project_onto_axis_inline(const Vector2 &p_axis, const Transform2D &p_xform, real_t &r_min, real_t &r_max) const {
		r_max = -1e20;
		r_min = 1e20;
		for (int i = 0; i < 4; ++i) {
			const real_t d = p_axis.dot(p_xform.xform(get_corner(i)));
			r_max = MAX(r_max, d);
			r_min = MIN(r_min, d);
		}
	}

	Physics2DServer::ShapeType get_type() const override { return Physics2DServer::SHAPE_RECTANGLE; }
	bool contains_point(const Vector2 &p_point) const override;
	void get_supports(const Vector2 &p_direction, Vector2 *r_supports, int &r_amount) const override;
	bool intersect_segment(const Vector2 &p_begin, const Vector2 &p_end, Vector2 &r_point, Vector2 &r_normal) const override;
	real_t get_moment_of_inertia(real_t p_mass, const Vector2 &p_scale) const override;
	void set_data(const Variant &p_data) override;
	Variant get_data() const override;
};

class CapsuleShape2DSW final : public ProjectedShape2DSW<CapsuleShape2DSW> {
public:
	real_t radius = 0;
	real_t height = 0;

	ALWAYS_INLINE void project_onto_axis_inline(const Vector2 &p_axis, const Transform2D &p_xform, real_t &r_min, real_t &r_max) const {
		const Vector2 n = p_xform.basis_xform_inv(p_axis).normalized();
		const real_t h = n.y > 0 ? height : -height;
		const Vector2 extreme(n.x * radius, n.y * radius + h * real_t(0.5));
		r_max = p_axis.dot(p_xform.xform(extreme));
		r_min = p_axis.dot(p_xform.xform(-extreme));
		if (r_max < r_min) {
			SWAP(r_max, r_min);
		}
	}

	Physics2DServer::ShapeType get_type() const override { return Physics2DServer::SHAPE_CAPSULE; }
	bool contains_point(const Vector2 &p_point) const override;
	void get_supports(const Vector2 &p_direction, Vector2 *r_supports, int &r_amount) const override;
	bool intersect_segment(const Vector2 &p_begin, const Vector2 &p_end, Vector2 &r_point, Vector2 &r_normal) const override;
	real_t get_moment_of_inertia(real_t p_mass, const Vector2 &p_scale) const override;
	// An array is [height, radius], a `Vector2` (radius, height).
	void set_data(const Variant &p_data) override;
	// (height, radius).
	Variant get_data() const override;
};

// Runs so that (dy, -dx) of an edge points outwards: contacts depend on it, the other queries don't.
class ConvexPolygonShape2DSW final : public ProjectedShape2DSW<ConvexPolygonShape2DSW> {
public:
	struct Point {
		Vector2 position;
		// Of the edge from here to the next point.
		Vector2 normal;
	};

	Vector<Point> points;

	ALWAYS_INLINE void project_onto_axis_inline(const Vector2 &p_axis, const Transform2D &p_xform, real_t &r_min, real_t &r_max) const {
		if (points.empty()) {
			r_min = r_max = 0;
			return;
		}
		r_min = r_max = p_axis.dot(p_xform.xform(points.ptr()->position));
		for (const Point &point : points) {
			const real_t d = p_axis.dot(p_xform.xform(point.position));
			r_max = MAX(r_max, d);
			r_min = MIN(r_min, d);
		}
	}

	Physics2DServer::ShapeType get_type() const override { return Physics2DServer::SHAPE_CONVEX_POLYGON; }
	bool contains_point(const Vector2 &p_point) const override;
	void get_supports(const Vector2 &p_direction, Vector2 *r_supports, int &r_amount) const override;
	bool intersect_segment(const Vector2 &p_begin, const Vector2 &p_end, Vector2 &r_point, Vector2 &r_normal) const override;
	real_t get_moment_of_inertia(real_t p_mass, const Vector2 &p_scale) const override;
	// The points, or numbers in groups of four: point, then normal.
	void set_data(const Variant &p_data) override;
	Variant get_data() const override;
};

// Collided piece by piece: the narrow phase asks for the convex pieces near the other shape.
class ConcaveShape2DSW : public Shape2DSW {
public:
	// The piece lives only as long as the call.
	using Callback = void (*)(void *p_userdata, const Shape2DSW *p_convex);

	bool is_concave() const final { return true; }
	virtual void cull(const Rect2 &p_local_aabb, Callback p_callback, void *p_userdata) const = 0;
};

// Any set of segments, found through a tree of rectangles.
class ConcavePolygonShape2DSW final : public ConcaveShape2DSW {
public:
	struct Segment {
		int points[2];
	};

	struct BVH {
		Rect2 aabb;
		// Nodes; of a leaf, -1 and its segment.
		int left;
		int right;
	};

	Vector<Segment> segments;
	Vector<Vector2> points;
	// The root first, each node before what lies below it.
	Vector<BVH> bvh;

	Physics2DServer::ShapeType get_type() const override { return Physics2DServer::SHAPE_CONCAVE_POLYGON; }
	bool contains_point(const Vector2 &) const override { return false; }
	void project_onto_axis(const Vector2 &, const Transform2D &, real_t &r_min, real_t &r_max) const override { r_min = r_max = 0; }
	void project_cast_onto_axis(const Vector2 &, const Vector2 &, const Transform2D &, real_t &r_min, real_t &r_max) const override {
		r_min = r_max = 0;
	}
	void get_supports(const Vector2 &p_direction, Vector2 *r_supports, int &r_amount) const override;
	bool intersect_segment(const Vector2 &p_begin, const Vector2 &p_end, Vector2 &r_point, Vector2 &r_normal) const override;
	real_t get_moment_of_inertia(real_t, const Vector2 &) const override { return 0; }
	void cull(const Rect2 &p_local_aabb, Callback p_callback, void *p_userdata) const override;
	// The ends of the segments, two by two.
	void set_data(const Variant &p_data) override;
	Variant get_data() const override;

private:
	int _build_bvh(BVH *p_nodes, int p_count);
	template <typename Test, typename Visit>
	void _walk(Test p_test, Visit p_visit) const;
};
