// Collision shapes of the 3D physics engine.
//
// The server makes a shape by its type, configures it with `set_data` and frees it. A shape has no place of its own: everything works
// in its local frame, and whoever uses it brings the transform. Collision objects share shapes; each is an owner, counted once for
// every slot that holds the shape, and hears when its data change.
//
// Any threads may read a shape while nobody changes it, and own it at the same time.
//
// Sources: shape_sw.cpp (what all have in common), primitive_shapes_sw.cpp, convex_polygon_shape_sw.cpp (the face too),
// concave_polygon_shape_sw.cpp, height_map_shape_sw.cpp.
#pragma once

#include "core/containers/local_vector.h"
#include "core/containers/map.h"
#include "core/containers/rid.h"
#include "core/geometry/convex_mesh.h"
#include "core/math/transform.h"
#include "servers/physics_3d/collision/vector3x4.h"
#include "servers/physics_3d/physics_server.h"

class ShapeSW;
class Variant;

class ShapeOwnerSW : public RID_Data {
public:
	virtual void _shape_changed() = 0;
	// Empties every slot that holds the shape.
	virtual void remove_shape(ShapeSW *p_shape) = 0;
};

class ShapeSW : public RID_Data {
public:
	// What lies farthest along a direction. A face's corners run around it; a circle is its center, then that plus each of two radius
	// vectors at right angles.
	enum FeatureType : int {
		FEATURE_POINT,
		FEATURE_EDGE,
		FEATURE_FACE,
		FEATURE_CIRCLE,
	};
	// Room for a whole feature.
	static constexpr int MAX_SUPPORTS = 16;

	// Owners by the order in which they were registered, so that they are told in the same order on every run.
	struct OwnerOrder {
		bool operator()(const ShapeOwnerSW *p_a, const ShapeOwnerSW *p_b) const {
			return p_a->get_id() != p_b->get_id() ? p_a->get_id() < p_b->get_id() : p_a < p_b;
		}
	};
	// With the number of slots that hold the shape.
	using OwnerMap = Map<ShapeOwnerSW *, int, OwnerOrder>;

private:
	RID self;
	AABB aabb;
	bool configured = false;
	real_t custom_bias = 0;
	OwnerMap owners;

protected:
	// A hull without corners.
	bool empty = false;

	// Ends every change of a shape's data.
	void configure(const AABB &p_aabb);
	// For shapes that have a `get_range`: what they cover along a direction of their own frame, or along four at once.
	template <typename T>
	static void _project_range(const T &p_shape, const Vector3 &p_normal, const Transform &p_transform, real_t &r_min, real_t &r_max) {
		const real_t center = p_normal.dot(p_transform.origin);
		p_shape.get_range(p_transform.basis.xform_inv(p_normal), r_min, r_max);
		r_min += center;
		r_max += center;
	}
	// The moments of a box of the shape's size.
	Vector3 _get_box_moment_of_inertia(real_t p_mass) const;

public:
	ShapeSW() = default;
	~ShapeSW() override;
	ShapeSW(const ShapeSW &) = delete;
	ShapeSW &operator=(const ShapeSW &) = delete;

	// The size that a body's mass is shared out by: the volume, or a measure near it.
	virtual real_t get_area() const { return aabb.get_area(); }
	virtual PhysicsServer::ShapeType get_type() const = 0;
	virtual bool is_concave() const { return false; }
	// The interval that the placed shape covers along a direction in the world; both ends count in lengths of the direction.
	virtual void project_range(const Vector3 &p_normal, const Transform &p_transform, real_t &r_min, real_t &r_max) const = 0;
	// A point that lies farthest along the direction; zero for a shape without such points.
	virtual Vector3 get_support(const Vector3 &p_direction) const;
	// The whole feature that lies farthest along a direction of length 1. Only the corners of a hull's face are cut to the maximum:
	// the array holds at least 4 points. Planes and concave shapes have none.
	virtual void get_supports(const Vector3 &p_direction, int p_max, Vector3 *r_points, int &r_amount, FeatureType &r_type) const = 0;
	// A point inside a solid is its own closest one.
	virtual Vector3 get_closest_point_to(const Vector3 &p_point) const = 0;
	virtual bool intersect_segment(const Vector3 &p_begin, const Vector3 &p_end, Vector3 &r_point, Vector3 &r_normal) const = 0;
	// The surface is outside.
	virtual bool intersect_point(const Vector3 &p_point) const = 0;
	virtual Vector3 get_moment_of_inertia(real_t p_mass) const = 0;
	// Data that a shape refuses are reported and change nothing.
	virtual void set_data(const Variant &p_data) = 0;
	virtual Variant get_data() const = 0;

	void set_self(const RID &p_self) { self = p_self; }
	RID get_self() const { return self; }
	AABB get_aabb() const { return aabb; }
	bool is_configured() const { return configured; }
	// Whether there is nothing that could touch anything.
	bool is_empty() const { return empty; }
	void set_custom_bias(real_t p_bias) { custom_bias = p_bias; }
	real_t get_custom_bias() const { return custom_bias; }

	void add_owner(ShapeOwnerSW *p_owner);
	void remove_owner(ShapeOwnerSW *p_owner);
	const OwnerMap &get_owners() const { return owners; }
};

// The half-space under a plane.
class PlaneShapeSW final : public ShapeSW {
	Plane plane;

public:
	const Plane &get_plane() const { return plane; }

	real_t get_area() const override { return INFINITY; }
	PhysicsServer::ShapeType get_type() const override { return PhysicsServer::SHAPE_PLANE; }
	void project_range(const Vector3 &p_normal, const Transform &p_transform, real_t &r_min, real_t &r_max) const override;
	Vector3 get_support(const Vector3 &p_direction) const override;
	void get_supports(const Vector3 &p_direction, int p_max, Vector3 *r_points, int &r_amount, FeatureType &r_type) const override;
	Vector3 get_closest_point_to(const Vector3 &p_point) const override;
	bool intersect_segment(const Vector3 &p_begin, const Vector3 &p_end, Vector3 &r_point, Vector3 &r_normal) const override;
	bool intersect_point(const Vector3 &p_point) const override;
	Vector3 get_moment_of_inertia(real_t p_mass) const override;
	void set_data(const Variant &p_data) override;
	Variant get_data() const override;
};

// Pushes its body away from what it reaches: from the origin along z.
class RayShapeSW final : public ShapeSW {
	real_t length = 1;
	bool slips_on_slope = false;

public:
	real_t get_length() const { return length; }
	// Whether it pushes along the normal of the surface.
	bool get_slips_on_slope() const { return slips_on_slope; }

	real_t get_area() const override { return 0; }
	PhysicsServer::ShapeType get_type() const override { return PhysicsServer::SHAPE_RAY; }
	void project_range(const Vector3 &p_normal, const Transform &p_transform, real_t &r_min, real_t &r_max) const override;
	Vector3 get_support(const Vector3 &p_direction) const override;
	void get_supports(const Vector3 &p_direction, int p_max, Vector3 *r_points, int &r_amount, FeatureType &r_type) const override;
	Vector3 get_closest_point_to(const Vector3 &p_point) const override;
	bool intersect_segment(const Vector3 &p_begin, const Vector3 &p_end, Vector3 &r_point, Vector3 &r_normal) const override;
	bool intersect_point(const Vector3 &p_point) const override;
	Vector3 get_moment_of_inertia(real_t p_mass) const override;
	void set_data(const Variant &p_data) override;
	Variant get_data() const override;
};

class SphereShapeSW final : public ShapeSW {
	real_t radius = 0;

public:
	real_t get_radius() const { return radius; }

	real_t get_area() const override;
	PhysicsServer::ShapeType get_type() const override { return PhysicsServer::SHAPE_SPHERE; }
	void get_range(const auto &p_direction, auto &r_min, auto &r_max) const {
		r_max = square_root(p_direction.dot(p_direction)) * radius;
		r_min = -r_max;
	}
	void project_range(const Vector3 &p_normal, const Transform &p_transform, real_t &r_min, real_t &r_max) const override {
		_project_range(*this, p_normal, p_transform, r_min, r_max);
	}
	Vector3 get_support(const Vector3 &p_direction) const override { return p_direction * radius; }
	void get_supports(const Vector3 &p_direction, int p_max, Vector3 *r_points, int &r_amount, FeatureType &r_type) const override;
	Vector3 get_closest_point_to(const Vector3 &p_point) const override;
	bool intersect_segment(const Vector3 &p_begin, const Vector3 &p_end, Vector3 &r_point, Vector3 &r_normal) const override;
	bool intersect_point(const Vector3 &p_point) const override;
	Vector3 get_moment_of_inertia(real_t p_mass) const override;
	void set_data(const Variant &p_data) override;
	Variant get_data() const override;
};

class BoxShapeSW final : public ShapeSW {
	Vector3 half_extents;

public:
	const Vector3 &get_half_extents() const { return half_extents; }

	real_t get_area() const override { return half_extents.x * 8 * half_extents.y * half_extents.z; }
	PhysicsServer::ShapeType get_type() const override { return PhysicsServer::SHAPE_BOX; }
	void get_range(const auto &p_direction, auto &r_min, auto &r_max) const {
		r_max = magnitude(p_direction.x) * half_extents.x + magnitude(p_direction.y) * half_extents.y +
				magnitude(p_direction.z) * half_extents.z;
		r_min = -r_max;
	}
	void project_range(const Vector3 &p_normal, const Transform &p_transform, real_t &r_min, real_t &r_max) const override {
		_project_range(*this, p_normal, p_transform, r_min, r_max);
	}
	Vector3 get_support(const Vector3 &p_direction) const override {
		return Vector3(p_direction.x < 0 ? -half_extents.x : half_extents.x, p_direction.y < 0 ? -half_extents.y : half_extents.y,
				p_direction.z < 0 ? -half_extents.z : half_extents.z);
	}
	void get_supports(const Vector3 &p_direction, int p_max, Vector3 *r_points, int &r_amount, FeatureType &r_type) const override;
	Vector3 get_closest_point_to(const Vector3 &p_point) const override;
	bool intersect_segment(const Vector3 &p_begin, const Vector3 &p_end, Vector3 &r_point, Vector3 &r_normal) const override;
	bool intersect_point(const Vector3 &p_point) const override;
	Vector3 get_moment_of_inertia(real_t p_mass) const override;
	void set_data(const Variant &p_data) override;
	Variant get_data() const override;
};

// Along z. The height is the distance between the centers of its round ends.
class CapsuleShapeSW final : public ShapeSW {
	real_t height = 0;
	real_t radius = 0;

public:
	real_t get_height() const { return height; }
	real_t get_radius() const { return radius; }

	real_t get_area() const override;
	PhysicsServer::ShapeType get_type() const override { return PhysicsServer::SHAPE_CAPSULE; }
	void get_range(const auto &p_direction, auto &r_min, auto &r_max) const {
		r_max = square_root(p_direction.dot(p_direction)) * radius + magnitude(p_direction.z) * (height * real_t(0.5));
		r_min = -r_max;
	}
	void project_range(const Vector3 &p_normal, const Transform &p_transform, real_t &r_min, real_t &r_max) const override {
		_project_range(*this, p_normal, p_transform, r_min, r_max);
	}
	Vector3 get_support(const Vector3 &p_direction) const override {
		return Vector3(p_direction.x * radius, p_direction.y * radius,
				p_direction.z * radius + (p_direction.z > 0 ? height : -height) * real_t(0.5));
	}
	void get_supports(const Vector3 &p_direction, int p_max, Vector3 *r_points, int &r_amount, FeatureType &r_type) const override;
	Vector3 get_closest_point_to(const Vector3 &p_point) const override;
	bool intersect_segment(const Vector3 &p_begin, const Vector3 &p_end, Vector3 &r_point, Vector3 &r_normal) const override;
	bool intersect_point(const Vector3 &p_point) const override;
	Vector3 get_moment_of_inertia(real_t p_mass) const override { return _get_box_moment_of_inertia(p_mass); }
	void set_data(const Variant &p_data) override;
	Variant get_data() const override;
};

// Along y, with its caps at half the height.
class CylinderShapeSW final : public ShapeSW {
	real_t height = 0;
	real_t radius = 0;

public:
	real_t get_height() const { return height; }
	real_t get_radius() const { return radius; }

	// Counts round ends that it doesn't have: the mass of old scenes is shared out by this.
	real_t get_area() const override;
	PhysicsServer::ShapeType get_type() const override { return PhysicsServer::SHAPE_CYLINDER; }
	void get_range(const auto &p_direction, auto &r_min, auto &r_max) const {
		r_max = square_root(p_direction.x * p_direction.x + p_direction.z * p_direction.z) * radius +
				magnitude(p_direction.y) * (height * real_t(0.5));
		r_min = -r_max;
	}
	void project_range(const Vector3 &p_normal, const Transform &p_transform, real_t &r_min, real_t &r_max) const override {
		_project_range(*this, p_normal, p_transform, r_min, r_max);
	}
	Vector3 get_support(const Vector3 &p_direction) const override;
	void get_supports(const Vector3 &p_direction, int p_max, Vector3 *r_points, int &r_amount, FeatureType &r_type) const override;
	Vector3 get_closest_point_to(const Vector3 &p_point) const override;
	bool intersect_segment(const Vector3 &p_begin, const Vector3 &p_end, Vector3 &r_point, Vector3 &r_normal) const override;
	bool intersect_point(const Vector3 &p_point) const override;
	Vector3 get_moment_of_inertia(real_t p_mass) const override { return _get_box_moment_of_inertia(p_mass); }
	void set_data(const Variant &p_data) override;
	Variant get_data() const override;
};

// The convex hull of the points it is given. A hull without corners touches nothing.
class ConvexPolygonShapeSW final : public ShapeSW {
public:
	// Four edges for the narrow phase: where they run, with length 1, and the normals of the two faces that meet there. The first normal
	// lies to the right of the second, seen from outside along the edge.
	struct Edges {
		Vector3x4 direction;
		Vector3x4 normals[2];
		// The most that a direction between the two normals can gain on them, as a factor.
		Real4 reach;
	};

private:
	// The vertices of `mesh` are the corners only.
	ConvexMesh mesh;
	// The same four at a time, filled up with the last one.
	LocalVector<Vector3x4> vertices;
	// The last ones may be zero.
	LocalVector<Edges> edges;
	// Of a ball inside the hull, a large one.
	Vector3 inner_center;
	real_t inner_radius = 0;

	int _get_support_index(const Vector3 &p_direction) const;
	void _setup_edges();
	void _setup(const Vector<Vector3> &p_points);

public:
	ConvexPolygonShapeSW() { empty = true; }

	const ConvexMesh &get_mesh() const { return mesh; }
	const LocalVector<Edges> &get_edges() const { return edges; }
	const Vector3 &get_inner_center() const { return inner_center; }
	real_t get_inner_radius() const { return inner_radius; }

	PhysicsServer::ShapeType get_type() const override { return PhysicsServer::SHAPE_CONVEX_POLYGON; }
	// Of a hull that has corners.
	void get_range(const Vector3 &p_direction, real_t &r_min, real_t &r_max) const;
	void get_range(const Vector3x4 &p_direction, Real4 &r_min, Real4 &r_max) const {
		const Vector3 *corners = mesh.vertices.ptr();
		r_min = r_max = p_direction.dot(corners[0]);
		for (int i = 1; i < mesh.vertices.size(); ++i) {
			const Real4 d = p_direction.dot(corners[i]);
			r_min = lesser(r_min, d);
			r_max = greater(r_max, d);
		}
	}
	void project_range(const Vector3 &p_normal, const Transform &p_transform, real_t &r_min, real_t &r_max) const override;
	Vector3 get_support(const Vector3 &p_direction) const override;
	void get_supports(const Vector3 &p_direction, int p_max, Vector3 *r_points, int &r_amount, FeatureType &r_type) const override;
	Vector3 get_closest_point_to(const Vector3 &p_point) const override;
	bool intersect_segment(const Vector3 &p_begin, const Vector3 &p_end, Vector3 &r_point, Vector3 &r_normal) const override;
	bool intersect_point(const Vector3 &p_point) const override;
	Vector3 get_moment_of_inertia(real_t p_mass) const override { return _get_box_moment_of_inertia(p_mass); }
	void set_data(const Variant &p_data) override;
	Variant get_data() const override;
};

// One triangle of a concave shape, which fills it in and hands it out during `cull`.
class FaceShapeSW final : public ShapeSW {
public:
	Vector3 normal;
	Vector3 vertex[3];

	FaceShapeSW() { configure(AABB()); }

	PhysicsServer::ShapeType get_type() const override { return PhysicsServer::SHAPE_CONCAVE_POLYGON; }
	void get_range(const auto &p_direction, auto &r_min, auto &r_max) const {
		const auto a = p_direction.dot(vertex[0]), b = p_direction.dot(vertex[1]), c = p_direction.dot(vertex[2]);
		r_min = lesser(lesser(a, b), c);
		r_max = greater(greater(a, b), c);
	}
	void project_range(const Vector3 &p_normal, const Transform &p_transform, real_t &r_min, real_t &r_max) const override {
		_project_range(*this, p_normal, p_transform, r_min, r_max);
	}
	Vector3 get_support(const Vector3 &p_direction) const override { return vertex[_get_support_index(p_direction)]; }
	void get_supports(const Vector3 &p_direction, int p_max, Vector3 *r_points, int &r_amount, FeatureType &r_type) const override;
	Vector3 get_closest_point_to(const Vector3 &p_point) const override;
	bool intersect_segment(const Vector3 &p_begin, const Vector3 &p_end, Vector3 &r_point, Vector3 &r_normal) const override;
	bool intersect_point(const Vector3 &p_point) const override { return false; }
	Vector3 get_moment_of_inertia(real_t p_mass) const override { return Vector3(); }
	void set_data(const Variant &p_data) override {}
	Variant get_data() const override;

private:
	int _get_support_index(const Vector3 &p_direction) const;
};

// Made of triangles that are tested one by one.
class ConcaveShapeSW : public ShapeSW {
public:
	// The face is good during the call only.
	using Callback = void (*)(void *p_userdata, ShapeSW *p_face);

	bool is_concave() const override { return true; }
	void get_supports(const Vector3 &p_direction, int p_max, Vector3 *r_points, int &r_amount, FeatureType &r_type) const override;
	Vector3 get_closest_point_to(const Vector3 &p_point) const override { return Vector3(); }
	bool intersect_point(const Vector3 &p_point) const override { return false; }
	Vector3 get_moment_of_inertia(real_t p_mass) const override { return _get_box_moment_of_inertia(p_mass); }

	// Every triangle whose box overlaps the one given.
	virtual void cull(const AABB &p_local_aabb, Callback p_callback, void *p_userdata) const = 0;
};

// Any triangles, as level geometry has them.
class ConcavePolygonShapeSW final : public ConcaveShapeSW {
public:
	struct Face {
		Vector3 normal;
		int indices[3];
	};
	// A node with up to four branches, whose boxes are tested at once.
	struct BVH {
		// Not a number where there is no branch.
		Vector3x4 min;
		Vector3x4 max;
		// Another node, or ~n for triangle n.
		int children[4];
	};

private:
	PoolVector<Face> faces;
	// Three for each face.
	PoolVector<Vector3> vertices;
	LocalVector<BVH> bvh;

	void _setup(const PoolVector<Vector3> &p_points);

public:
	PhysicsServer::ShapeType get_type() const override { return PhysicsServer::SHAPE_CONCAVE_POLYGON; }
	void project_range(const Vector3 &p_normal, const Transform &p_transform, real_t &r_min, real_t &r_max) const override;
	Vector3 get_support(const Vector3 &p_direction) const override;
	bool intersect_segment(const Vector3 &p_begin, const Vector3 &p_end, Vector3 &r_point, Vector3 &r_normal) const override;
	void cull(const AABB &p_local_aabb, Callback p_callback, void *p_userdata) const override;
	// Three points for each triangle.
	PoolVector<Vector3> get_faces() const;
	void set_data(const Variant &p_data) override;
	Variant get_data() const override;
};

// A grid of heights along y, centered on the origin, with two triangles for each cell.
class HeightMapShapeSW final : public ConcaveShapeSW {
	// Row after row; the rows run along x and follow each other along z.
	PoolVector<real_t> heights;
	int width = 0;
	int depth = 0;
	real_t cell_size = 0;

	void _setup(const PoolVector<real_t> &p_heights, int p_width, int p_depth, real_t p_cell_size);

public:
	PhysicsServer::ShapeType get_type() const override { return PhysicsServer::SHAPE_HEIGHTMAP; }
	void project_range(const Vector3 &p_normal, const Transform &p_transform, real_t &r_min, real_t &r_max) const override;
	Vector3 get_support(const Vector3 &p_direction) const override;
	bool intersect_segment(const Vector3 &p_begin, const Vector3 &p_end, Vector3 &r_point, Vector3 &r_normal) const override;
	void cull(const AABB &p_local_aabb, Callback p_callback, void *p_userdata) const override;
	void set_data(const Variant &p_data) override;
	Variant get_data() const override;
};
