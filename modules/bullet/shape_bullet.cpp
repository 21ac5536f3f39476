/*
 * Turns what scripts set into Bullet collision shapes. Data are read and checked first, then
 * exchanged under `data_lock` through `_change_data`, which tells the owners once the lock is
 * free. Owners then call `build_bullet_shape`, which takes the same lock, lets the kind of shape
 * build itself at the owner's scale, and adds the pointer back and the margin. Clouds, meshes and
 * heights are held by the Bullet shapes too, so those already made go on reading the old data
 * after an exchange.
 */
#include "modules/bullet/shape_bullet.h"

#include "core/engine/project_settings.h"
#include "core/image/image.h"
#include "modules/bullet/bt_ray_shape.h"

#include <BulletCollision/CollisionDispatch/btInternalEdgeUtility.h>
#include <BulletCollision/CollisionShapes/btConvexPointCloudShape.h>
#include <BulletCollision/CollisionShapes/btHeightfieldTerrainShape.h>
#include <LinearMath/btConvexHullComputer.h>
#include <btBulletCollisionCommon.h>

// Owners.

void ShapeBullet::attach_owner(ShapeOwnerBullet *p_owner) {
	// An owner may use one shape in several entries, so uses are counted. It needs one
	// `detach_owner` for each call of this.
	const MutexLock lock(owners_lock);
	++owners[p_owner];
}

void ShapeBullet::detach_owner(ShapeOwnerBullet *p_owner) {
	const MutexLock lock(owners_lock);
	// An owner that isn't known is ignored. One with uses left stays, and is still told of
	// changes.
	int *count = owners.getptr(p_owner);
	if (count && --*count <= 0) {
		owners.erase(p_owner);
	}
}

// Owners are picked under the lock but told after it, so that `shape_updated` may attach or detach
// without waiting for a lock that its own thread holds.
void ShapeBullet::notify_owners() {
	LocalVector<ShapeOwnerBullet *> told;
	{
		const MutexLock lock(owners_lock);
		for (const auto &[owner, count] : owners) {
			if (!owner->put_off_update()) {
				told.push_back(owner);
			}
		}
	}
	for (ShapeOwnerBullet *owner : told) {
		owner->shape_updated(this);
	}
}

// Bullet shapes that are already made keep their old margin until their owners build them anew.
// The lock ends before the owners are told, because building takes it again.
void ShapeBullet::set_margin(real_t p_margin) {
	{
		const MutexLock lock(data_lock);
		margin = p_margin;
	}
	notify_owners();
}

// For the symmetric kinds a mirrored shape is the same shape, so the sign of the scale is dropped:
// a radius of 1 at scale -2 becomes 2, not -2. Which kinds these are depends on the order of the
// enum from ray to cylinder. The other kinds get the signed scale and mirror themselves.
btCollisionShape *ShapeBullet::build_bullet_shape(const btVector3 &p_scale, real_t p_extra_edge) const {
	const PhysicsServer::ShapeType type = get_type();
	const bool is_symmetric = type >= PhysicsServer::SHAPE_RAY && type <= PhysicsServer::SHAPE_CYLINDER;
	const MutexLock lock(data_lock);
	// Without data the result is an empty shape and not null, so an owner can put it in its place
	// like any other.
	btCollisionShape *shape = has_data ? _build(is_symmetric ? p_scale.absolute() : p_scale, p_extra_edge) : create_empty_bullet_shape();
	shape->setUserPointer(const_cast<ShapeBullet *>(this));
	// Triangles have none.
	shape->setMargin(type == PhysicsServer::SHAPE_CONCAVE_POLYGON ? 0 : margin);
	return shape;
}

btCollisionShape *ShapeBullet::create_empty_bullet_shape() { return new btEmptyShape; }

// Shapes that are a few numbers.

btCollisionShape *PlaneShapeBullet::_build(const btVector3 &p_scale, real_t) const {
	// Of a plane that is stretched, the normal is squeezed.
	const btVector3 squeeze(p_scale.y() * p_scale.z(), p_scale.z() * p_scale.x(), p_scale.x() * p_scale.y());
	// Products instead of divisions keep this finite when an axis is flat. At scale (2, 1, 1) the
	// squeeze is (1, 2, 2), so a normal along (1, 1, 0) turns towards (1, 2, 0).
	const btVector3 normal = to_bullet(plane.normal) * (p_scale.x() < 0 ? -squeeze : squeeze);
	// Bullet normalizes the normal but takes the distance as it is, so the distance is corrected
	// here. The plane y = 2 at scale (1, 3, 1) has squeeze (3, 1, 3), length 1 and volume 3, which
	// moves it to y = 6.
	const btScalar length = normal.length(), volume = btFabs(squeeze.x() * p_scale.x());
	// A plane without a direction has no sides.
	return length > 0 ? new btStaticPlaneShape(normal, plane.d * (plane.normal.length() * volume / length)) : create_empty_bullet_shape();
}

void PlaneShapeBullet::set_data(const Variant &p_data) {
	_change_data([&] { plane = p_data; });
}

btCollisionShape *RayShapeBullet::_build(const btVector3 &p_scale, real_t p_extra_edge) const {
	// The ray runs along z, so only that scale counts. The edge is added before the limit, so it
	// can't push the ray beyond it.
	btRayShape *shape = new btRayShape(std::fmin(length * p_scale.z() + p_extra_edge, BULLET_MAX_RAY_LENGTH));
	shape->setSlopeSlipping(slips_on_slope);
	return shape;
}

void RayShapeBullet::set_data(const Variant &p_data) {
	// Missing keys aren't refused here, unlike for round shapes: an empty Variant takes their
	// place.
	const Dictionary d = p_data;
	_change_data([&] {
		length = d.get("length", Variant());
		slips_on_slope = d.get("slips_on_slope", Variant());
	});
}

Variant RayShapeBullet::get_data() const {
	Dictionary d;
	d["length"] = length;
	d["slips_on_slope"] = slips_on_slope;
	return d;
}

btCollisionShape *SphereShapeBullet::_build(const btVector3 &p_scale, real_t p_extra_edge) const {
	// A sphere stays round: only the x scale is used, and (2, 1, 1) doubles the whole radius.
	return new btSphereShape(radius * p_scale.x() + p_extra_edge);
}

void SphereShapeBullet::set_data(const Variant &p_data) {
	_change_data([&] { radius = p_data; });
}

btCollisionShape *BoxShapeBullet::_build(const btVector3 &p_scale, real_t p_extra_edge) const {
	// The edge is added after scaling, so its width doesn't depend on the scale: half a side of 1
	// at scale 2 with an edge of 0.1 gives 2.1.
	return new btBoxShape(to_bullet(half_extents) * p_scale + btVector3(p_extra_edge, p_extra_edge, p_extra_edge));
}

// Finds the faces once for boxes of equal size and copies them to the others. The size is the only
// key, so changed extents or another scale simply don't match, and nothing has to be cleared in
// `set_data`. The first size of -1 matches no real box. The lock is held during the search, so
// that a second thread waits for the result.
void BoxShapeBullet::add_faces(btBoxShape &r_box) const {
	const MutexLock lock(faces_lock);
	const btVector3 size = r_box.getHalfExtentsWithMargin();
	if (size == faces_size) {
		r_box.setPolyhedralFeatures(faces);
	} else if (r_box.initializePolyhedralFeatures()) {
		// Bullet's arrays don't free what their elements hold when others are copied over them.
		faces.m_faces.clear();
		faces = *r_box.getConvexPolyhedron();
		faces_size = size;
	}
}

void BoxShapeBullet::set_data(const Variant &p_data) {
	_change_data([&] { half_extents = p_data; });
}

void RoundShapeBullet::set_data(const Variant &p_data) {
	const Dictionary d = p_data;
	// Both keys are checked before anything changes: a dictionary that is refused leaves the old
	// shape in use.
	FAIL_IF(!d.has("radius"));
	FAIL_IF(!d.has("height"));
	_change_data([&] {
		radius = d.get_valid("radius");
		height = d.get_valid("height");
	});
}

Variant RoundShapeBullet::get_data() const {
	Dictionary d;
	d["radius"] = radius;
	d["height"] = height;
	return d;
}

btCollisionShape *CapsuleShapeBullet::_build(const btVector3 &p_scale, real_t p_extra_edge) const {
	// Bullet's height is the distance between the centres of the caps: radius 1 and height 2 make
	// a capsule that is 4 long.
	return new btCapsuleShapeZ(radius * p_scale.x() + p_extra_edge, height * p_scale.z() + p_extra_edge);
}

btCollisionShape *CylinderShapeBullet::_build(const btVector3 &p_scale, real_t p_extra_edge) const {
	const real_t scaled_radius = radius * p_scale.x() + p_extra_edge;
	// Bullet wants half extents: radius 0.5 and height 2 become (0.5, 1, 0.5). The z scale isn't
	// used, so the cylinder stays round.
	return new btCylinderShape(btVector3(scaled_radius, (height * p_scale.y() + p_extra_edge) * 0.5f, scaled_radius));
}

// Shapes that are lists.

// What a Bullet shape reads as long as it lives. A base, so that it is there first.
template <typename T>
struct ShapeDataHolder {
	// Bases are built in the order in which they are listed and destroyed in reverse. This one has
	// to be listed before the Bullet shape, which keeps bare pointers into the data.
	T data;
};

// Bullet reads the points straight from the shared cloud. The scale is kept in the shape and not
// in the points, so bodies of different scales can share one cloud.
class ScaledCloudShape : public ShapeDataHolder<std::shared_ptr<const ConvexPolygonShapeBullet::Cloud>>, public btConvexPointCloudShape {
public:
	explicit ScaledCloudShape(const std::shared_ptr<const ConvexPolygonShapeBullet::Cloud> &p_cloud) :
			ShapeDataHolder{ p_cloud },
			btConvexPointCloudShape(const_cast<btVector3 *>(p_cloud->points.ptr()), int(p_cloud->points.size()), btVector3(1, 1, 1)) {}

	// Bullet forgets the scale here, so that its rays miss what is stretched or mirrored.
	btVector3 localGetSupportingVertexWithoutMargin(const btVector3 &vec) const override {
		// Scaling the direction finds the same point as scaling all points would. With points (1,
		// 0, 0) and (0, 1.5, 0), scale (2, 1, 1) and direction (1, 1, 0), the products are 2 and
		// 1.5, so the first wins and (2, 0, 0) is returned. Unscaled, the second would win. The
		// index is -1 when no product compares greater, hence the limit at 0.
		btScalar dot;
		return getScaledPoint(btMax(0, int((vec * m_localScaling).maxDot(getUnscaledPoints(), getNumPoints(), dot))));
	}
};

btCollisionShape *ConvexPolygonShapeBullet::_build(const btVector3 &p_scale, real_t) const {
	// The cloud isn't null here: building gets this far only after `set_data`.
	if (cloud->points.empty()) {
		return create_empty_bullet_shape();
	}
	btCollisionShape *shape = new ScaledCloudShape(cloud);
	shape->setLocalScaling(p_scale);
	return shape;
}

void ConvexPolygonShapeBullet::set_data(const Variant &p_data) {
	const Vector<Vector3> points = p_data;
	// The new cloud is filled before the lock is taken, which keeps the exchange short. Planes
	// belong to a cloud, so they can't be left over from older points.
	const auto made = std::make_shared<Cloud>();
	made->points.reserve(points.size());
	for (const Vector3 &point : points) {
		made->points.push_back(to_bullet(point));
	}
	_change_data([&] { cloud = made; });
}

// The planes around a cloud of points; none when it is flat.
static Vector<Plane> _find_planes(const btVector3 *p_points, int p_count) {
	btConvexHullComputer hull;
	// Needs at least one point. The last two arguments are 0, so the hull isn't shrunk.
	hull.compute(&p_points[0].x(), sizeof(btVector3), p_count, 0, 0);
	Vector<Plane> found;
	// The smallest solid, a tetrahedron, has four sides.
	if (hull.faces.size() <= 3) {
		return found;
	}
	// The hull was made of rounded points: no plane may cut off any of them.
	const auto add_plane = [&](const btVector3 &p_normal) {
		// The plane is put at the farthest corner along the normal. So an extra plane, whatever
		// its direction, costs time but cuts nothing off.
		btScalar height = -BT_LARGE_FLOAT;
		for (int i = 0; i < hull.original_vertex_index.size(); ++i) {
			height = btMax(height, p_points[hull.original_vertex_index[i]].dot(p_normal));
		}
		found.push_back(Plane(from_bullet(p_normal), height));
	};

	// Of the side that each edge belongs to, and the sums of those around each corner.
	const btVector3 none(0, 0, 0);
	std::vector<btVector3> normals(hull.edges.size(), none), corners(hull.vertices.size(), none);
	for (int i = 0; i < hull.faces.size(); ++i) {
		// Adds up the cross products of a fan of triangles from the first corner. For a square
		// with side 1 they are 0, 1, 1 and 0 along the normal: twice its area. The sum is steadier
		// than the product of two edges, which may lie almost in line.
		const btConvexHullComputer::Edge *first = &hull.edges[hull.faces[i]], *edge = first;
		const btVector3 origin = p_points[hull.original_vertex_index[first->getSourceVertex()]];
		btVector3 normal(0, 0, 0);
		do {
			const btVector3 from = p_points[hull.original_vertex_index[edge->getSourceVertex()]] - origin;
			normal += from.cross(p_points[hull.original_vertex_index[edge->getTargetVertex()]] - origin);
			edge = edge->getNextEdgeOfFace();
		} while (edge != first);
		// Written this way round, it also skips a sum that isn't a number. The edges of a skipped
		// side keep a normal of 0.
		if (!(normal.length2() > 0)) {
			continue;
		}
		normal.normalize();
		add_plane(normal);
		// A second walk, because the sums need normals of length 1: otherwise large sides would
		// outweigh small ones.
		do {
			normals[edge - &hull.edges[0]] = normal;
			corners[edge->getSourceVertex()] += normal;
			edge = edge->getNextEdgeOfFace();
		} while (edge != first);
	}

	// Where sides meet at less than 60 degrees, their margins would end in a long spike. A plane across cuts it off.
	const auto blunt = [&](const btVector3 &p_side, btVector3 &r_sum) {
		// For two sides, this compares the cosine of half the angle between their normals with
		// 0.5. At a cube's edge the normals are 90 degrees apart, which gives 0.71 and no cut. At
		// a sharp edge with normals 150 degrees apart it is 0.26, and a plane is added. The sum is
		// then set to 0, for which the test fails, so a corner is cut once at most.
		if (r_sum.dot(p_side) < r_sum.length() * 0.5f) {
			add_plane(r_sum.normalized());
			r_sum.setZero();
		}
	};
	for (int i = 0; i < hull.edges.size(); ++i) {
		const btConvexHullComputer::Edge &edge = hull.edges[i];
		blunt(normals[i], corners[edge.getSourceVertex()]);
		// An edge is listed once in each direction; this takes one of the two. Testing one side is
		// enough, as two normals of equal length are equally far from their sum.
		if (edge.getSourceVertex() < edge.getTargetVertex()) {
			btVector3 sum = normals[i] + normals[edge.getReverseEdge() - &hull.edges[0]];
			blunt(normals[i], sum);
		}
	}
	return found;
}

Vector<Plane> ConvexPolygonShapeBullet::get_planes(const btConvexPointCloudShape &p_shape) {
	// Only for shapes that `_build` made of a cloud: the cast isn't checked. The planes are kept
	// with the cloud and leave out the shape's scale, so all shapes of that cloud can share them.
	const Cloud &cloud = *static_cast<const ScaledCloudShape &>(p_shape).data;
	return cloud.planes.get([&cloud] {
		const btVector3 *points = cloud.points.ptr();
		const int count = int(cloud.points.size());
		// For more, Bullet's cast is quicker. The search for the hull of points that aren't finite may never end.
		constexpr int MAX_POINTS = 1000;
		const bool can_search = count <= MAX_POINTS &&
				std::all_of(points, points + count, [](const btVector3 &p_point) { return is_finite(from_bullet(p_point)); });
		return can_search ? _find_planes(points, count) : Vector<Plane>();
	});
}

Variant ConvexPolygonShapeBullet::get_data() const {
	PoolVector<Vector3> points;
	// Before the first `set_data` there is no cloud, and the list is empty.
	if (cloud) {
		const LocalVector<btVector3> &own = cloud->points;
		FAIL_IF_V(points.resize(int(own.size())) != OK, Variant());
		std::transform(own.begin(), own.end(), points.write().begin(), [](const btVector3 &p_point) { return from_bullet(p_point); });
	}
	return points;
}

// Each needs those before it.
struct ConcavePolygonShapeBullet::Mesh {
	btTriangleMesh triangles{ true, true };
	btTriangleInfoMap edge_info;
	// It keeps the addresses of the two members above, so a mesh may not be copied or moved once
	// this is made.
	std::unique_ptr<btBvhTriangleMeshShape> shape;
};

class ScaledMeshShape : public ShapeDataHolder<std::shared_ptr<const ConcavePolygonShapeBullet::Mesh>>,
						public btScaledBvhTriangleMeshShape {
public:
	// Bullet's scaled shape only points to the one with the tree and doesn't own it. The holder
	// keeps the mesh alive after the server's shape has got another.
	ScaledMeshShape(const std::shared_ptr<const ConcavePolygonShapeBullet::Mesh> &p_mesh, const btVector3 &p_scale) :
			ShapeDataHolder{ p_mesh }, btScaledBvhTriangleMeshShape(p_mesh->shape.get(), p_scale) {}
};

btCollisionShape *ConcavePolygonShapeBullet::_build(const btVector3 &p_scale, real_t) const {
	return mesh ? new ScaledMeshShape(mesh, p_scale) : create_empty_bullet_shape();
}

void ConcavePolygonShapeBullet::setup(const PoolVector<Vector3> &p_faces) {
	// Counts corners, three to a triangle. With 0 or, say, 7 of them no mesh is made, but the data
	// are still exchanged: owners get an empty shape instead of keeping the old one.
	const int src_face_count = p_faces.size();
	std::shared_ptr<Mesh> made;
	if (src_face_count == 0) {
		PRINT_ERROR("The faces count are 0, the mesh shape cannot be created");
	} else if (src_face_count % 3 == 0) {
		made = std::make_shared<Mesh>();
		made->triangles.preallocateVertices(src_face_count);
		made->triangles.preallocateIndices(src_face_count);
		const PoolVector<Vector3>::Read corners = p_faces.read();
		for (int i = 0; i < src_face_count; i += 3) {
			// Bullet's front is the other side.
			made->triangles.addTriangle(to_bullet(corners[i + 2]), to_bullet(corners[i + 1]), to_bullet(corners[i]));
		}
		// Only after the last triangle, because the tree is built right here from those that are
		// there.
		made->shape = std::make_unique<btBvhTriangleMeshShape>(&made->triangles, true);
		// Read when the mesh is made: changing the setting later leaves this mesh as it is. The
		// shape keeps a pointer to the edge information, which therefore lives in the mesh as
		// well.
		if (global_def("physics/3d/smooth_trimesh_collision", false)) {
			btGenerateInternalEdgeInfo(made->shape.get(), &made->edge_info);
		}
	}
	_change_data([&] {
		faces = p_faces;
		mesh = made;
	});
	// Reported last, so that the exchange above has happened and the owners know of it.
	FAIL_IF(src_face_count % 3);
}

class TerrainShape : public ShapeDataHolder<PoolVector<real_t>>, public btHeightfieldTerrainShape {
public:
	// Bullet doesn't copy the heights but reads them through this pointer, so `data` may not be
	// written to afterwards. The last argument turns the diagonal of the cells, which a mirrored
	// map needs to keep its surface.
	TerrainShape(const PoolVector<real_t> &p_heights, int p_width, int p_depth, real_t p_min, real_t p_max, bool p_is_mirrored) :
			ShapeDataHolder{ p_heights },
			btHeightfieldTerrainShape(p_width, p_depth, data.read().ptr(), 1, p_min, p_max, 1, PHY_FLOAT, p_is_mirrored) {}
};

btCollisionShape *HeightMapShapeBullet::_build(const btVector3 &p_scale, real_t) const {
	// Bullet follows rays in the map's own coordinates, which have no end when an axis is flat.
	constexpr btScalar MIN_SCALE = 0.001f;
	btVector3 scale = p_scale.absolute();
	scale.setMax(btVector3(MIN_SCALE, MIN_SCALE, MIN_SCALE));
	const bool is_mirrored = p_scale.x() < 0;
	PoolVector<real_t> used = heights;
	// The scale has lost its sign, so the mirroring is done in the heights: a row of 1, 2, 5
	// becomes 5, 2, 1. This happens in `used`, and `heights` stays as it was set. The steps end
	// exactly at the end of the array because `set_data` accepts only width times depth heights.
	if (is_mirrored) {
		const PoolVector<real_t>::Write write = used.write();
		for (real_t *row = write.begin(); row != write.end(); row += width) {
			std::reverse(row, row + width);
		}
	}
	btHeightfieldTerrainShape *shape = new TerrainShape(used, width, depth, min_height, max_height, is_mirrored);
	// Keeps the lowest and highest points of blocks of cells, so that rays can pass over blocks
	// that they can't hit.
	shape->buildAccelerator(16);
	shape->setLocalScaling(scale);
	return shape;
}

// Everything is checked and put together in local variables first. A failure on the way leaves the
// old map untouched, and no owner is told.
void HeightMapShapeBullet::set_data(const Variant &p_data) {
	FAIL_IF(p_data.get_type() != Variant::DICTIONARY);
	const Dictionary d = p_data;
	FAIL_IF(!d.has("width"));
	FAIL_IF(!d.has("depth"));
	FAIL_IF(!d.has("heights"));
	real_t l_min_height = d.get("min_height", 0);
	real_t l_max_height = d.get("max_height", 0);
	FAIL_IF(l_min_height > l_max_height);
	// With 64 bits the product below can't overflow. In 32 bits, 65536 by 65536 would wrap to 0
	// and match an empty array.
	const int64_t l_width = int(d.get_valid("width"));
	const int64_t l_depth = int(d.get_valid("depth"));
	FAIL_IF(l_width < 2, "Map width must be at least 2.");
	FAIL_IF(l_depth < 2, "Map depth must be at least 2.");

	PoolRealArray l_heights;
	const Variant source = d.get_valid("heights");
	if (source.get_type() == Variant::POOL_REAL_ARRAY) {
		l_heights = source;
	} else if (source.get_type() == Variant::OBJECT) {
		const Ref<Image> l_image = source;
		FAIL_IF(l_image.is_null());
		FAIL_IF(l_image->get_format() != Image::FORMAT_RF);
		const PoolVector<uint8_t> pixels = l_image->get_data();
		// Counted in pixels, not bytes: in this format each holds one float.
		FAIL_IF(l_heights.load(pixels.read().ptr(), l_image->get_width() * l_image->get_height()) != OK);
	} else {
		FAIL_NOW("Expected PoolRealArray or float Image.");
	}
	FAIL_IF(l_heights.size() != (l_width * l_depth));
	// Searched only when neither limit is given; if one is, the other stays at 0 unless it is
	// given too. The search starts from 0, so 0 is part of the range: heights from 3 to 5 give 0
	// to 5, and the middle is 2.5.
	if (!d.has("min_height") && !d.has("max_height")) {
		for (const real_t h : l_heights.read()) {
			if (h < l_min_height) {
				l_min_height = h;
			} else if (h > l_max_height) {
				l_max_height = h;
			}
		}
	}

	_change_data([&] {
		heights = l_heights;
		width = int(l_width);
		depth = int(l_depth);
		min_height = l_min_height;
		max_height = l_max_height;
		middle_height = min_height + (max_height - min_height) * 0.5f;
	});
}

// The map can't be read back: this reports a failure and returns an empty Variant.
Variant HeightMapShapeBullet::get_data() const { FAIL_NOW_V(Variant()); }
