// Shapes as the server keeps them: what scripts set, and who uses it.
//
// Each user asks for a Bullet shape of its own, with its scale in it, and deletes it. Some of those read the points or heights that
// are kept here, so users make theirs anew, all at once, whenever the data change.
#pragma once

#include "core/base/first_use.h"
#include "core/base/mutex.h"
#include "core/base/spin_lock.h"
#include "core/containers/hash_map.h"
#include "core/containers/local_vector.h"
#include "core/containers/pool_vector.h"
#include "modules/bullet/bullet_conversions.h"
#include "modules/bullet/rid_bullet.h"
#include "servers/physics_3d/physics_server.h"

#include <BulletCollision/CollisionShapes/btConvexPolyhedron.h>
#include <memory>

class ShapeBullet;
class btBoxShape;
class btBvhTriangleMeshShape;
class btCollisionShape;
class btConvexPointCloudShape;
class btTriangleMesh;
struct btTriangleInfoMap;

// Whoever uses shapes: areas and bodies.
class ShapeOwnerBullet {
public:
	virtual ~ShapeOwnerBullet() = default;
	// Every entry with this shape has to be made anew; its old data are gone already.
	virtual void shape_updated(const ShapeBullet *p_shape) = 0;
	// Takes out every entry with this shape.
	virtual void remove_shape_full(ShapeBullet *p_shape) = 0;
};

class ShapeBullet : public RIDBullet {
	// With how often each uses the shape, in the order in which they came.
	HashMap<ShapeOwnerBullet *, int> owners;
	// Scenes that several threads put together at once share their shapes.
	SpinLock owners_lock;
	real_t margin = 0.001;

protected:
	// Without data there is nothing to collide with.
	bool has_data = false;

	void notify_owners();
	void _data_changed() {
		has_data = true;
		notify_owners();
	}
	virtual btCollisionShape *_build(const btVector3 &p_scale, real_t p_extra_edge) const = 0;

public:
	// The caller owns the result. The edge is added on every side, where the kind of shape allows it. A negative scale mirrors the shape
	// through its origin, but height maps along x, and not rays.
	btCollisionShape *build_bullet_shape(const btVector3 &p_scale, real_t p_extra_edge = 0) const;
	static btCollisionShape *create_empty_bullet_shape();

	virtual void set_data(const Variant &p_data) = 0;
	virtual Variant get_data() const = 0;
	virtual PhysicsServer::ShapeType get_type() const = 0;

	void attach_owner(ShapeOwnerBullet *p_owner);
	void detach_owner(ShapeOwnerBullet *p_owner);
	const HashMap<ShapeOwnerBullet *, int> &get_owners() const { return owners; }

	void set_margin(real_t p_margin);
	real_t get_margin() const { return margin; }
};

// A `Plane`.
class PlaneShapeBullet : public ShapeBullet {
	Plane plane = Plane(0, 0, 0, 0);

	btCollisionShape *_build(const btVector3 &p_scale, real_t p_extra_edge) const override;

public:
	void set_data(const Variant &p_data) override;
	Variant get_data() const override { return plane; }
	PhysicsServer::ShapeType get_type() const override { return PhysicsServer::SHAPE_PLANE; }
};

// A dictionary: "length", "slips_on_slope".
class RayShapeBullet : public ShapeBullet {
	real_t length = 1;
	bool slips_on_slope = false;

	btCollisionShape *_build(const btVector3 &p_scale, real_t p_extra_edge) const override;

public:
	RayShapeBullet() { has_data = true; }
	void set_data(const Variant &p_data) override;
	Variant get_data() const override;
	PhysicsServer::ShapeType get_type() const override { return PhysicsServer::SHAPE_RAY; }
};

// The radius.
class SphereShapeBullet : public ShapeBullet {
	real_t radius = 0;

	btCollisionShape *_build(const btVector3 &p_scale, real_t p_extra_edge) const override;

public:
	void set_data(const Variant &p_data) override;
	Variant get_data() const override { return radius; }
	PhysicsServer::ShapeType get_type() const override { return PhysicsServer::SHAPE_SPHERE; }
};

// Half the sides.
class BoxShapeBullet : public ShapeBullet {
	Vector3 half_extents;
	// Of the last box that asked, by its size. Bodies have thousands that are alike, and to find these takes longer than all else.
	mutable Mutex faces_lock;
	mutable btConvexPolyhedron faces;
	mutable btVector3 faces_size{ -1, -1, -1 };

	btCollisionShape *_build(const btVector3 &p_scale, real_t p_extra_edge) const override;

public:
	void set_data(const Variant &p_data) override;
	Variant get_data() const override { return half_extents; }
	// To a box of this shape.
	void add_faces(btBoxShape &r_box) const;
	PhysicsServer::ShapeType get_type() const override { return PhysicsServer::SHAPE_BOX; }
};

// Dictionaries: "radius", "height".
class RoundShapeBullet : public ShapeBullet {
protected:
	real_t radius = 0;
	real_t height = 0;

public:
	void set_data(const Variant &p_data) override;
	Variant get_data() const override;
};

// Along z.
class CapsuleShapeBullet : public RoundShapeBullet {
	btCollisionShape *_build(const btVector3 &p_scale, real_t p_extra_edge) const override;

public:
	PhysicsServer::ShapeType get_type() const override { return PhysicsServer::SHAPE_CAPSULE; }
};

// Along y.
class CylinderShapeBullet : public RoundShapeBullet {
	btCollisionShape *_build(const btVector3 &p_scale, real_t p_extra_edge) const override;

public:
	PhysicsServer::ShapeType get_type() const override { return PhysicsServer::SHAPE_CYLINDER; }
};

// The points.
class ConvexPolygonShapeBullet : public ShapeBullet {
	LocalVector<btVector3> vertices;
	mutable FirstUse<Vector<Plane>> planes;

	btCollisionShape *_build(const btVector3 &p_scale, real_t p_extra_edge) const override;

public:
	void set_data(const Variant &p_data) override;
	Variant get_data() const override;
	PhysicsServer::ShapeType get_type() const override { return PhysicsServer::SHAPE_CONVEX_POLYGON; }
	// Around the points, without scale, for rays; none when the points lie in a plane, or are too many. Takes a user's shape, which has
	// its points as long as its space is locked.
	Vector<Plane> get_planes(const btConvexPointCloudShape &p_cloud) const;
};

// The corners of triangles. Their tree is shared by all who use the shape.
class ConcavePolygonShapeBullet : public ShapeBullet {
	PoolVector<Vector3> faces;
	// Each needs those before it.
	std::unique_ptr<btTriangleMesh> mesh;
	std::unique_ptr<btTriangleInfoMap> edge_info;
	std::unique_ptr<btBvhTriangleMeshShape> mesh_shape;

	void setup(const PoolVector<Vector3> &p_faces);
	btCollisionShape *_build(const btVector3 &p_scale, real_t p_extra_edge) const override;

public:
	ConcavePolygonShapeBullet();
	~ConcavePolygonShapeBullet() override;
	void set_data(const Variant &p_data) override { setup(p_data); }
	Variant get_data() const override { return faces; }
	PhysicsServer::ShapeType get_type() const override { return PhysicsServer::SHAPE_CONCAVE_POLYGON; }
};

// A dictionary: "width", "depth", "heights" as numbers or as an image of them, and the range, which is else found.
class HeightMapShapeBullet : public ShapeBullet {
	PoolVector<real_t> heights;
	int width = 0;
	int depth = 0;
	real_t min_height = 0;
	real_t max_height = 0;

	btCollisionShape *_build(const btVector3 &p_scale, real_t p_extra_edge) const override;

public:
	void set_data(const Variant &p_data) override;
	Variant get_data() const override;
	PhysicsServer::ShapeType get_type() const override { return PhysicsServer::SHAPE_HEIGHTMAP; }
	// Bullet puts the origin here.
	real_t get_middle_height() const { return min_height + (max_height - min_height) * 0.5f; }
};
