/*
 * Turns a root's finished brush into what is seen and what collides. _update_shape gathers the
 * brush, sends the collision faces, counts the faces of each material, makes a ShapeUpdateSurface
 * of just that size and fills it corner by corner, with smooth normals from NormalSums. Each
 * surface then works out its tangents and hands over its arrays, which become one surface of the
 * mesh. The mesh is made the instance's base last, when it is complete.
 */
#include "core/containers/local_vector.h"
#include "core/containers/oa_hash_map.h"
#include "libraries/misc/tangent_space/tangent_space.h"
#include "modules/csg/csg_shape.h"

// The faces with one material, three vertices each.
class ShapeUpdateSurface : public TangentSpaceInterface {
	PoolVector<Vector3> vertices;
	PoolVector<Vector3> normals;
	PoolVector<Vector2> uvs;
	// Four for each vertex.
	PoolVector<float> tangents;
	// The writers are declared after the arrays, because members are initialized in this order and
	// _open resizes an array before it opens it.
	PoolVector<Vector3>::Write vertex_writer;
	PoolVector<Vector3>::Write normal_writer;
	PoolVector<Vector2>::Write uv_writer;
	PoolVector<float>::Write tangent_writer;
	int filled_count = 0;

	template <typename T>
	static typename PoolVector<T>::Write _open(PoolVector<T> &r_array, int p_size) {
		r_array.resize(p_size);
		return r_array.write();
	}

public:
	ShapeUpdateSurface(int p_face_count, bool p_has_tangents) :
			vertex_writer(_open(vertices, p_face_count * 3)), normal_writer(_open(normals, p_face_count * 3)),
			uv_writer(_open(uvs, p_face_count * 3)), tangent_writer(_open(tangents, p_has_tangents ? p_face_count * 12 : 0)) {}

	void add(const Vector3 &p_vertex, const Vector3 &p_normal, const Vector2 &p_uv) {
		vertex_writer[filled_count] = p_vertex;
		normal_writer[filled_count] = p_normal;
		uv_writer[filled_count++] = p_uv;
	}

	int get_num_faces() const override { return filled_count / 3; }
	int get_num_vertices_of_face(int p_face) const override { return 3; }
	void get_position(float r_position[3], int p_face, int p_corner) const override {
		const Vector3 vertex = vertex_writer[p_face * 3 + p_corner];
		r_position[0] = vertex.x;
		r_position[1] = vertex.y;
		r_position[2] = vertex.z;
	}
	void get_normal(float r_normal[3], int p_face, int p_corner) const override {
		const Vector3 normal = normal_writer[p_face * 3 + p_corner];
		r_normal[0] = normal.x;
		r_normal[1] = normal.y;
		r_normal[2] = normal.z;
	}
	void get_tex_coord(float r_tex_coord[2], int p_face, int p_corner) const override {
		r_tex_coord[0] = uv_writer[p_face * 3 + p_corner].x;
		r_tex_coord[1] = uv_writer[p_face * 3 + p_corner].y;
	}
	void set_tangent(const float p_tangent[3], const float p_bitangent[3], float, float, bool, int p_face, int p_corner) override {
		const int index = p_face * 3 + p_corner;
		// Normal (0, 0, 1) and tangent (1, 0, 0) have the cross product (0, 1, 0), so a bitangent
		// of (0, 1, 0) gives the sign -1 below.
		const Vector3 tangent(p_tangent[0], p_tangent[1], p_tangent[2]), bitangent(p_bitangent[0], p_bitangent[1], p_bitangent[2]);
		std::copy_n(p_tangent, 3, &tangent_writer[index * 4]);
		// Pictures have their origin at the top, so that the bitangent points the other way.
		tangent_writer[index * 4 + 3] = bitangent.dot(normal_writer[index].cross(tangent)) > 0 ? -1 : 1;
	}

	Array finish() {
		// The generator reads the corners back and stores tangents through the overrides above, so
		// the writers must still be open. When it fails, the surface goes without tangents.
		const bool has_tangents = !tangents.empty() && generate_tangent_space(*this);
		vertex_writer.release();
		normal_writer.release();
		uv_writer.release();
		tangent_writer.release();
		Array arrays;
		arrays.resize(Mesh::ARRAY_MAX);
		arrays[Mesh::ARRAY_VERTEX] = vertices;
		arrays[Mesh::ARRAY_NORMAL] = normals;
		arrays[Mesh::ARRAY_TEX_UV] = uvs;
		if (has_tangents) {
			arrays[Mesh::ARRAY_TANGENT] = tangents;
		}
		return arrays;
	}
};

// Sums of the normals of all faces around a point.
class NormalSums {
	struct Hasher {
		// Works on the exact coordinates, so corners that are to be shaded as one have to be
		// equal, not just near.
		static uint32_t hash(const Vector3 &p_point) {
			return hash_djb2_one_float(p_point.z, hash_djb2_one_float(p_point.y, hash_djb2_one_float(p_point.x)));
		}
	};

	OAHashMap<Vector3, Vector3, Hasher> sums;

public:
	// Flat faces are added too, so a smooth face next to a flat one bends its normals toward it.
	explicit NormalSums(const Vector<CSGBrush::Face> &p_faces) {
		for (const CSGBrush::Face &face : p_faces) {
			const Vector3 normal = face.get_normal();
			for (const Vector3 &vertex : face.vertices) {
				if (Vector3 *sum = sums.lookup_ptr(vertex)) {
					*sum += normal;
				} else {
					sums.insert(vertex, normal);
				}
			}
		}
	}
	Vector3 get_normal(const Vector3 &p_point) const {
		const Vector3 *sum = sums.lookup_ptr(p_point);
		return sum ? sum->normalized() : Vector3();
	}
};

void CSGShape::_update_shape() {
	// Cleared even if the shape has got a parent meanwhile, or it could never queue an update
	// again as a root.
	is_update_queued = false;
	if (parent) {
		return;
	}
	set_base(RID());
	root_mesh.unref();
	const CSGBrush *n = _gather_brush();
	FAIL_IF(!n, "Cannot get CSGBrush.");
	if (root_collision_shape.is_valid()) {
		_send_collision_faces();
	}

	// One for each material, and one for the faces without any.
	LocalVector<int> face_count;
	face_count.resize(n->materials.size() + 1);
	// Faces without a material get the last place: with 2 materials, -1 becomes 2.
	const auto get_surface = [&](const CSGBrush::Face &p_face) { return p_face.material < 0 ? n->materials.size() : p_face.material; };
	for (const CSGBrush::Face &face : n->faces) {
		++face_count[get_surface(face)];
	}
	LocalVector<std::unique_ptr<ShapeUpdateSurface>> surfaces;
	for (const int count : face_count) {
		surfaces.push_back(count ? std::make_unique<ShapeUpdateSurface>(count, calculate_tangents) : nullptr);
	}
	const NormalSums normal_sums(n->faces);
	for (const CSGBrush::Face &face : n->faces) {
		const Vector3 flat_normal = face.get_normal();
		for (int i = 0; i < 3; ++i) {
			// An inverted face takes its corners as 0, 2, 1, which turns its winding around. The
			// normal is negated to match, and the texture coordinate stays with its corner.
			const int corner = face.invert ? (3 - i) % 3 : i;
			const Vector3 vertex = face.vertices[corner], normal = face.smooth ? normal_sums.get_normal(vertex) : flat_normal;
			surfaces[get_surface(face)]->add(vertex, face.invert ? -normal : normal, face.uvs[corner]);
		}
	}

	root_mesh.instance();
	for (int i = 0; i < int(surfaces.size()); ++i) {
		if (surfaces[i]) {
			// Materials without faces get no surface, so the mesh's numbers can fall behind i: if
			// material 0 is unused, material 1 is on surface 0.
			const int surface = root_mesh->get_surface_count();
			root_mesh->add_surface_from_arrays(Mesh::PRIMITIVE_TRIANGLES, surfaces[i]->finish());
			root_mesh->surface_set_material(surface, i < n->materials.size() ? n->materials[i] : Ref<Material>());
		}
	}
	set_base(root_mesh->get_rid());
}

void CSGShape::_send_collision_faces() {
	PoolVector<Vector3> collision_faces;
	collision_faces.resize(brush->faces.size() * 3);
	Vector3 *corner = collision_faces.write().ptr();
	for (const CSGBrush::Face &face : brush->faces) {
		*corner++ = face.vertices[0];
		*corner++ = face.vertices[face.invert ? 2 : 1];
		*corner++ = face.vertices[face.invert ? 1 : 2];
	}
	root_collision_shape->set_faces(collision_faces);
}

Array CSGShape::get_meshes() const {
	Array meshes;
	if (root_mesh.is_valid()) {
		meshes.push_back(Transform());
		meshes.push_back(root_mesh);
	}
	return meshes;
}

PoolVector<Vector3> CSGShape::get_brush_faces() {
	// Outside the tree changes aren't marked, so the kept brush could be old.
	FAIL_IF_V(!is_inside_tree(), PoolVector<Vector3>());
	PoolVector<Vector3> corners;
	// Brings the brush up to date at once. An update that is already queued still runs and renews
	// the mesh.
	const CSGBrush *n = _gather_brush();
	if (!n) {
		return corners;
	}
	corners.resize(n->faces.size() * 3);
	Vector3 *corner = corners.write().ptr();
	for (const CSGBrush::Face &face : n->faces) {
		corner = std::copy_n(face.vertices, 3, corner);
	}
	return corners;
}
