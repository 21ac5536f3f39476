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
	const MutexLock lock(owners_lock);
	++owners[p_owner];
}

void ShapeBullet::detach_owner(ShapeOwnerBullet *p_owner) {
	const MutexLock lock(owners_lock);
	int *count = owners.getptr(p_owner);
	if (count && --*count <= 0) {
		owners.erase(p_owner);
	}
}

void ShapeBullet::notify_owners() {
	HashMap<ShapeOwnerBullet *, int> told;
	{
		const MutexLock lock(owners_lock);
		told = owners;
	}
	for (const auto &[owner, count] : told) {
		owner->shape_updated(this);
	}
}

void ShapeBullet::set_margin(real_t p_margin) {
	margin = p_margin;
	notify_owners();
}

btCollisionShape *ShapeBullet::build_bullet_shape(const btVector3 &p_scale, real_t p_extra_edge) const {
	const PhysicsServer::ShapeType type = get_type();
	const bool is_symmetric = type >= PhysicsServer::SHAPE_RAY && type <= PhysicsServer::SHAPE_CYLINDER;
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
	const btVector3 normal = to_bullet(plane.normal) * (p_scale.x() < 0 ? -squeeze : squeeze);
	const btScalar length = normal.length(), volume = btFabs(squeeze.x() * p_scale.x());
	// A plane without a direction has no sides.
	return length > 0 ? new btStaticPlaneShape(normal, plane.d * (plane.normal.length() * volume / length)) : create_empty_bullet_shape();
}

void PlaneShapeBullet::set_data(const Variant &p_data) {
	plane = p_data;
	_data_changed();
}

btCollisionShape *RayShapeBullet::_build(const btVector3 &p_scale, real_t p_extra_edge) const {
	btRayShape *shape = new btRayShape(std::fmin(length * p_scale.z() + p_extra_edge, BULLET_MAX_RAY_LENGTH));
	shape->setSlopeSlipping(slips_on_slope);
	return shape;
}

void RayShapeBullet::set_data(const Variant &p_data) {
	const Dictionary d = p_data;
	length = d.get("length", Variant());
	slips_on_slope = d.get("slips_on_slope", Variant());
	_data_changed();
}

Variant RayShapeBullet::get_data() const {
	Dictionary d;
	d["length"] = length;
	d["slips_on_slope"] = slips_on_slope;
	return d;
}

btCollisionShape *SphereShapeBullet::_build(const btVector3 &p_scale, real_t p_extra_edge) const {
	return new btSphereShape(radius * p_scale.x() + p_extra_edge);
}

void SphereShapeBullet::set_data(const Variant &p_data) {
	radius = p_data;
	_data_changed();
}

btCollisionShape *BoxShapeBullet::_build(const btVector3 &p_scale, real_t p_extra_edge) const {
	return new btBoxShape(to_bullet(half_extents) * p_scale + btVector3(p_extra_edge, p_extra_edge, p_extra_edge));
}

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
	half_extents = p_data;
	_data_changed();
}

void RoundShapeBullet::set_data(const Variant &p_data) {
	const Dictionary d = p_data;
	FAIL_IF(!d.has("radius"));
	FAIL_IF(!d.has("height"));
	radius = d.get_valid("radius");
	height = d.get_valid("height");
	_data_changed();
}

Variant RoundShapeBullet::get_data() const {
	Dictionary d;
	d["radius"] = radius;
	d["height"] = height;
	return d;
}

btCollisionShape *CapsuleShapeBullet::_build(const btVector3 &p_scale, real_t p_extra_edge) const {
	return new btCapsuleShapeZ(radius * p_scale.x() + p_extra_edge, height * p_scale.z() + p_extra_edge);
}

btCollisionShape *CylinderShapeBullet::_build(const btVector3 &p_scale, real_t p_extra_edge) const {
	const real_t scaled_radius = radius * p_scale.x() + p_extra_edge;
	return new btCylinderShape(btVector3(scaled_radius, (height * p_scale.y() + p_extra_edge) * 0.5f, scaled_radius));
}

// Shapes that are lists.

// Bullet forgets the scale here, so that its rays miss what is stretched or mirrored.
class ScaledCloudShape : public btConvexPointCloudShape {
public:
	using btConvexPointCloudShape::btConvexPointCloudShape;

	btVector3 localGetSupportingVertexWithoutMargin(const btVector3 &vec) const override {
		btScalar dot;
		return getScaledPoint(btMax(0, int((vec * m_localScaling).maxDot(getUnscaledPoints(), getNumPoints(), dot))));
	}
};

btCollisionShape *ConvexPolygonShapeBullet::_build(const btVector3 &p_scale, real_t) const {
	if (vertices.empty()) {
		return create_empty_bullet_shape();
	}
	btConvexPointCloudShape *shape = new ScaledCloudShape(const_cast<btVector3 *>(&vertices[0]), int(vertices.size()), btVector3(1, 1, 1));
	shape->setLocalScaling(p_scale);
	return shape;
}

void ConvexPolygonShapeBullet::set_data(const Variant &p_data) {
	const Vector<Vector3> points = p_data;
	// Bullet reads the old ones until the owners have made new shapes.
	const LocalVector<btVector3> old_vertices = std::move(vertices);
	vertices = LocalVector<btVector3>();
	vertices.reserve(points.size());
	for (const Vector3 &point : points) {
		vertices.push_back(to_bullet(point));
	}
	_data_changed();
	planes.drop();
}

// The planes around a cloud of points; none when it is flat.
static Vector<Plane> _find_planes(const btVector3 *p_points, int p_count) {
	btConvexHullComputer hull;
	hull.compute(&p_points[0].x(), sizeof(btVector3), p_count, 0, 0);
	Vector<Plane> found;
	if (hull.faces.size() <= 3) {
		return found;
	}
	// The hull was made of rounded points: no plane may cut off any of them.
	const auto add_plane = [&](const btVector3 &p_normal) {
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
		const btConvexHullComputer::Edge *first = &hull.edges[hull.faces[i]], *edge = first;
		const btVector3 origin = p_points[hull.original_vertex_index[first->getSourceVertex()]];
		btVector3 normal(0, 0, 0);
		do {
			const btVector3 from = p_points[hull.original_vertex_index[edge->getSourceVertex()]] - origin;
			normal += from.cross(p_points[hull.original_vertex_index[edge->getTargetVertex()]] - origin);
			edge = edge->getNextEdgeOfFace();
		} while (edge != first);
		if (!(normal.length2() > 0)) {
			continue;
		}
		normal.normalize();
		add_plane(normal);
		do {
			normals[edge - &hull.edges[0]] = normal;
			corners[edge->getSourceVertex()] += normal;
			edge = edge->getNextEdgeOfFace();
		} while (edge != first);
	}

	// Where sides meet at less than 60 degrees, their margins would end in a long spike. A plane across cuts it off.
	const auto blunt = [&](const btVector3 &p_side, btVector3 &r_sum) {
		if (r_sum.dot(p_side) < r_sum.length() * 0.5f) {
			add_plane(r_sum.normalized());
			r_sum.setZero();
		}
	};
	for (int i = 0; i < hull.edges.size(); ++i) {
		const btConvexHullComputer::Edge &edge = hull.edges[i];
		blunt(normals[i], corners[edge.getSourceVertex()]);
		if (edge.getSourceVertex() < edge.getTargetVertex()) {
			btVector3 sum = normals[i] + normals[edge.getReverseEdge() - &hull.edges[0]];
			blunt(normals[i], sum);
		}
	}
	return found;
}

Vector<Plane> ConvexPolygonShapeBullet::get_planes(const btConvexPointCloudShape &p_cloud) const {
	return planes.get([&p_cloud] {
		const btVector3 *points = p_cloud.getUnscaledPoints();
		const int count = p_cloud.getNumPoints();
		// For more, Bullet's cast is quicker. The search for the hull of points that aren't finite may never end.
		constexpr int MAX_POINTS = 1000;
		const bool can_search = count <= MAX_POINTS &&
				std::all_of(points, points + count, [](const btVector3 &p_point) { return is_finite(from_bullet(p_point)); });
		return can_search ? _find_planes(points, count) : Vector<Plane>();
	});
}

Variant ConvexPolygonShapeBullet::get_data() const {
	PoolVector<Vector3> points;
	FAIL_IF_V(points.resize(int(vertices.size())) != OK, Variant());
	std::transform(vertices.begin(), vertices.end(), points.write().begin(), [](const btVector3 &p_point) { return from_bullet(p_point); });
	return points;
}

ConcavePolygonShapeBullet::ConcavePolygonShapeBullet() = default;
ConcavePolygonShapeBullet::~ConcavePolygonShapeBullet() = default;

btCollisionShape *ConcavePolygonShapeBullet::_build(const btVector3 &p_scale, real_t) const {
	return mesh_shape ? new btScaledBvhTriangleMeshShape(mesh_shape.get(), p_scale) : create_empty_bullet_shape();
}

void ConcavePolygonShapeBullet::setup(const PoolVector<Vector3> &p_faces) {
	faces = p_faces;
	// Kept to the end of the call: whoever uses the shape still has something made of these, which they only delete.
	const std::unique_ptr<btTriangleMesh> old_mesh = std::move(mesh);
	const std::unique_ptr<btTriangleInfoMap> old_edge_info = std::move(edge_info);
	const std::unique_ptr<btBvhTriangleMeshShape> old_mesh_shape = std::move(mesh_shape);
	const int src_face_count = faces.size();
	if (src_face_count == 0) {
		PRINT_ERROR("The faces count are 0, the mesh shape cannot be created");
	} else if (src_face_count % 3 == 0) {
		mesh = std::make_unique<btTriangleMesh>(true, true);
		mesh->preallocateVertices(src_face_count);
		mesh->preallocateIndices(src_face_count);
		const PoolVector<Vector3>::Read corners = faces.read();
		for (int i = 0; i < src_face_count; i += 3) {
			// Bullet's front is the other side.
			mesh->addTriangle(to_bullet(corners[i + 2]), to_bullet(corners[i + 1]), to_bullet(corners[i]));
		}
		mesh_shape = std::make_unique<btBvhTriangleMeshShape>(mesh.get(), true);
		if (global_def("physics/3d/smooth_trimesh_collision", false)) {
			edge_info = std::make_unique<btTriangleInfoMap>();
			btGenerateInternalEdgeInfo(mesh_shape.get(), edge_info.get());
		}
	}
	_data_changed();
	FAIL_IF(src_face_count % 3);
}

// Bullet reads the heights where they are.
struct MirroredHeights {
	std::vector<real_t> heights;
};
class MirroredTerrainShape : MirroredHeights, public btHeightfieldTerrainShape {
public:
	MirroredTerrainShape(std::vector<real_t> p_heights, int p_width, int p_depth, real_t p_min, real_t p_max) :
			MirroredHeights{ std::move(p_heights) },
			btHeightfieldTerrainShape(p_width, p_depth, heights.data(), 1, p_min, p_max, 1, PHY_FLOAT, true) {}
};

btCollisionShape *HeightMapShapeBullet::_build(const btVector3 &p_scale, real_t) const {
	// Bullet follows rays in the map's own coordinates, which have no end when an axis is flat.
	constexpr btScalar MIN_SCALE = 0.001f;
	btVector3 scale = p_scale.absolute();
	scale.setMax(btVector3(MIN_SCALE, MIN_SCALE, MIN_SCALE));
	const PoolVector<real_t>::Read read = heights.read();
	btHeightfieldTerrainShape *shape;
	if (p_scale.x() < 0) {
		std::vector<real_t> mirrored(read.begin(), read.end());
		for (auto row = mirrored.begin(); row != mirrored.end(); row += width) {
			std::reverse(row, row + width);
		}
		shape = new MirroredTerrainShape(std::move(mirrored), width, depth, min_height, max_height);
	} else {
		shape = new btHeightfieldTerrainShape(width, depth, read.ptr(), 1, min_height, max_height, 1, PHY_FLOAT, false);
	}
	shape->buildAccelerator(16);
	shape->setLocalScaling(scale);
	return shape;
}

void HeightMapShapeBullet::set_data(const Variant &p_data) {
	FAIL_IF(p_data.get_type() != Variant::DICTIONARY);
	const Dictionary d = p_data;
	FAIL_IF(!d.has("width"));
	FAIL_IF(!d.has("depth"));
	FAIL_IF(!d.has("heights"));
	real_t l_min_height = d.get("min_height", 0);
	real_t l_max_height = d.get("max_height", 0);
	FAIL_IF(l_min_height > l_max_height);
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
		FAIL_IF(l_heights.load(pixels.read().ptr(), l_image->get_width() * l_image->get_height()) != OK);
	} else {
		FAIL_NOW("Expected PoolRealArray or float Image.");
	}
	FAIL_IF(l_heights.size() != (l_width * l_depth));
	if (!d.has("min_height") && !d.has("max_height")) {
		for (const real_t h : l_heights.read()) {
			if (h < l_min_height) {
				l_min_height = h;
			} else if (h > l_max_height) {
				l_max_height = h;
			}
		}
	}

	const PoolRealArray old_heights = heights;
	heights = l_heights;
	width = int(l_width);
	depth = int(l_depth);
	min_height = l_min_height;
	max_height = l_max_height;
	_data_changed();
}

Variant HeightMapShapeBullet::get_data() const { FAIL_NOW_V(Variant()); }
