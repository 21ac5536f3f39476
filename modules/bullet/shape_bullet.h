// Shapes as the server keeps them: what scripts set, and who uses it.
//
// Each user asks for a Bullet shape of its own, with its scale in it, and deletes it. Whenever the data change, users make theirs anew:
// those in a space at once, all others when they enter one. Points, meshes and heights are never changed in place, and a Bullet shape
// holds those that it was made of.
//
// Scenes share their shapes, and threads may put several together while the main thread changes one.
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
#include <atomic>
#include <memory>

class ShapeBullet;
class btBoxShape;
class btCollisionShape;
class btConvexPointCloudShape;

// Whoever uses shapes: areas and bodies.
class ShapeOwnerBullet {
public:
	virtual ~ShapeOwnerBullet() = default;
	// Every entry with this shape has to be made anew.
	virtual void shape_updated(const ShapeBullet *p_shape) = 0;
	// Whether it does that by itself, when it enters a space. Until then it may belong to another thread, so this only takes a note.
	virtual bool put_off_update() = 0;
	// Takes out every entry with this shape.
	virtual void remove_shape_full(ShapeBullet *p_shape) = 0;
};

class ShapeBullet : public RIDBullet {
	// With how often each uses the shape, in the order in which they came.
	HashMap<ShapeOwnerBullet *, int> owners;
	SpinLock owners_lock;
	real_t margin = 0.001;

	void notify_owners();

protected:
	// For what Bullet shapes are made of. Not held while the owners are told.
	Mutex data_lock;
	// Without data there is nothing to collide with.
	bool has_data = false;

	// Calls the function, which exchanges the data, and tells the owners.
	template <typename F>
	void _change_data(const F &p_exchange) {
		{
			const MutexLock lock(data_lock);
			p_exchange();
			has_data = true;
		}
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
public:
	struct Cloud {
		LocalVector<btVector3> points;
		mutable FirstUse<Vector<Plane>> planes;
	};

private:
	std::shared_ptr<const Cloud> cloud;

	btCollisionShape *_build(const btVector3 &p_scale, real_t p_extra_edge) const override;

public:
	void set_data(const Variant &p_data) override;
	Variant get_data() const override;
	PhysicsServer::ShapeType get_type() const override { return PhysicsServer::SHAPE_CONVEX_POLYGON; }
	// Around the points of a shape that was made here, without scale, for rays; none when they lie in a plane, or are too many.
	static Vector<Plane> get_planes(const btConvexPointCloudShape &p_shape);
};

// The corners of triangles. Their tree is shared by all who use the shape.
class ConcavePolygonShapeBullet : public ShapeBullet {
public:
	struct Mesh;

private:
	PoolVector<Vector3> faces;
	// Null without faces.
	std::shared_ptr<const Mesh> mesh;

	void setup(const PoolVector<Vector3> &p_faces);
	btCollisionShape *_build(const btVector3 &p_scale, real_t p_extra_edge) const override;

public:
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
	// Queries ask for it, and may not wait while a thread makes something of a large map.
	std::atomic<real_t> middle_height = 0;

	btCollisionShape *_build(const btVector3 &p_scale, real_t p_extra_edge) const override;

public:
	void set_data(const Variant &p_data) override;
	Variant get_data() const override;
	PhysicsServer::ShapeType get_type() const override { return PhysicsServer::SHAPE_HEIGHTMAP; }
	// Bullet puts the origin here.
	real_t get_middle_height() const { return middle_height; }
};
