// Built-in textures and meshes, and calls that only combine others.
#include "core/geometry/geometry.h"
#include "servers/visual/visual_server.h"

void VisualServer::immediate_vertex_2d(const RID &p_immediate, const Vector2 &p_vertex) {
	immediate_vertex(p_immediate, Vector3(p_vertex.x, p_vertex.y, 0));
}

RID VisualServer::instance_create2(const RID &p_base, const RID &p_scenario) {
	const RID instance = instance_create();
	instance_set_base(instance, p_base);
	instance_set_scenario(instance, p_scenario);
	return instance;
}

RID VisualServer::texture_create_from_image(const Ref<Image> &p_image, uint32_t p_flags) {
	FAIL_IF_V(!p_image.is_valid(), RID());
	const RID texture = texture_create();
	texture_allocate(texture, p_image->get_width(), p_image->get_height(), 0, p_image->get_format(), TEXTURE_TYPE_2D, p_flags);
	FAIL_IF_V(!texture.is_valid(), texture);
	texture_set_data(texture, p_image);
	return texture;
}

// Colours that tell where a pixel is, under a grid of lines.
RID VisualServer::get_test_texture() {
	// Made at the first call and kept, so later calls hand out the same RID.
	if (test_texture.is_valid()) {
		return test_texture;
	}
	constexpr int SIZE = 256;
	constexpr int LINE_DISTANCE = 32;
	constexpr int LINE_WIDTH = 2;
	PoolVector<uint8_t> pixels;
	pixels.resize(SIZE * SIZE * 3);
	{
		const PoolVector<uint8_t>::Write w = pixels.write();
		uint8_t *pixel = w.ptr();
		for (int y = 0; y < SIZE; ++y) {
			for (int x = 0; x < SIZE; ++x, pixel += 3) {
				// x + y goes up to 510, so half of it fits a byte: this falls from 255 at the
				// first pixel to 0 at the last.
				const uint8_t r = 255 - (x + y) / 2;
				const bool is_line = x % LINE_DISTANCE < LINE_WIDTH || y % LINE_DISTANCE < LINE_WIDTH;
				// Lines carry the same three numbers, moved on by one channel: x 10 and y 20 give
				// 240, 10, 20, and on a line they would give 20, 240, 10.
				pixel[0] = is_line ? y : r;
				pixel[1] = is_line ? r : x;
				pixel[2] = is_line ? x : y;
			}
		}
	}
	test_texture = texture_create_from_image(Ref<Image>(memnew(Image(SIZE, SIZE, false, Image::FORMAT_RGB8, pixels))));
	return test_texture;
}

RID VisualServer::get_white_texture() {
	if (white_texture.is_valid()) {
		return white_texture;
	}
	Ref<Image> image(memnew(Image(4, 4, false, Image::FORMAT_RGB8)));
	image->fill(Color(1, 1, 1));
	white_texture = texture_create();
	texture_allocate(white_texture, 4, 4, 0, Image::FORMAT_RGB8, TEXTURE_TYPE_2D, TEXTURE_FLAGS_DEFAULT);
	texture_set_data(white_texture, image);
	return white_texture;
}

RID VisualServer::make_sphere_mesh(int p_latitudes, int p_longitudes, float p_radius) {
	PoolVector<Vector3> vertices;
	PoolVector<Vector3> normals;
	// Counted in 64 bits, as the product of two ints can overflow 32. Negative counts become 0,
	// and the loops below don't run for them either.
	const int64_t quad_count = int64_t(MAX(p_latitudes, 0)) * MAX(p_longitudes, 0);
	// Bounds the bytes of one array at six corners to a quad: with 12-byte vectors that is 72
	// bytes each, so at most 29826161 quads.
	FAIL_IF_V(quad_count > INT32_MAX / int(6 * sizeof(Vector3)), RID());
	const int vertex_count = int(quad_count) * 6;
	vertices.resize(vertex_count);
	normals.resize(vertex_count);
	{
		const PoolVector<Vector3>::Write vertex_w = vertices.write();
		const PoolVector<Vector3>::Write normal_w = normals.write();
		int vertex = 0;
		for (int i = 1; i <= p_latitudes; ++i) {
			const double lat0 = Math_PI * (double(i - 1) / p_latitudes - 0.5);
			const double lat1 = Math_PI * (double(i) / p_latitudes - 0.5);
			const double z0 = std::sin(lat0), zr0 = std::cos(lat0);
			const double z1 = std::sin(lat1), zr1 = std::cos(lat1);
			for (int j = p_longitudes; j >= 1; --j) {
				const double lng0 = 2 * Math_PI * (j - 1) / p_longitudes;
				const double lng1 = 2 * Math_PI * j / p_longitudes;
				const double x0 = std::cos(lng0), y0 = std::sin(lng0);
				const double x1 = std::cos(lng1), y1 = std::sin(lng1);
				// z0 and z1 are heights and go into y, so the poles lie on that axis. The corners
				// are on a unit sphere, which makes each its own normal; the radius scales just
				// the position.
				const Vector3 a(x1 * zr0, z0, y1 * zr0);
				const Vector3 b(x1 * zr1, z1, y1 * zr1);
				const Vector3 c(x0 * zr1, z1, y0 * zr1);
				const Vector3 d(x0 * zr0, z0, y0 * zr0);
				// The two triangles share the edge from a to c. At a pole two corners fall
				// together, which leaves one of the triangles without area.
				for (const Vector3 &corner : { a, b, c, c, d, a }) {
					normal_w[vertex] = corner;
					vertex_w[vertex++] = corner * p_radius;
				}
			}
		}
	}
	Array arrays;
	arrays.resize(ARRAY_MAX);
	arrays[ARRAY_VERTEX] = vertices;
	arrays[ARRAY_NORMAL] = normals;
	const RID mesh = mesh_create();
	mesh_add_surface_from_arrays(mesh, PRIMITIVE_TRIANGLES, arrays);
	return mesh;
}

// A fan of triangles for each face.
void VisualServer::mesh_add_convex_surface_from_mesh_data(const RID &p_mesh, const ConvexMesh &p_mesh_data) {
	PoolVector<Vector3> vertices;
	PoolVector<Vector3> normals;
	for (const ConvexMesh::Face &face : p_mesh_data.faces) {
		// Each triangle starts at corner 0: four indices give 0, 1, 2 and 0, 2, 3, while fewer
		// than three give none.
		for (int j = 2; j < face.indices.size(); ++j) {
			for (const int corner : { 0, j - 1, j }) {
				// A bad index ends the method before a surface is added.
				FAIL_INDEX(face.indices[corner], p_mesh_data.vertices.size());
				vertices.push_back(p_mesh_data.vertices[face.indices[corner]]);
				normals.push_back(face.plane.normal);
			}
		}
	}
	Array arrays;
	arrays.resize(ARRAY_MAX);
	arrays[ARRAY_VERTEX] = vertices;
	arrays[ARRAY_NORMAL] = normals;
	mesh_add_surface_from_arrays(p_mesh, PRIMITIVE_TRIANGLES, arrays);
}

void VisualServer::mesh_add_convex_surface_from_planes(const RID &p_mesh, const PoolVector<Plane> &p_planes) {
	mesh_add_convex_surface_from_mesh_data(p_mesh, Geometry::convex_mesh_from_planes(p_planes));
}

RID VisualServer::make_test_cube_mesh() {
	PoolVector<Vector3> vertices;
	PoolVector<Vector3> normals;
	PoolVector<real_t> tangents;
	PoolVector<Vector2> uvs;
	PoolVector<int> indices;
	static constexpr Vector2 CORNER_UVS[4] = { { 0, 0 }, { 0, 1 }, { 1, 1 }, { 1, 0 } };

	for (int face = 0; face < 6; ++face) {
		// The first three are on the positive sides.
		const real_t side = face < 3 ? 1 : -1;
		Vector3 normal;
		normal[face % 3] = side;
		Vector3 corners[4];
		for (int j = 0; j < 4; ++j) {
			const real_t s1 = j < 2 ? 1 : -1;
			const real_t s2 = j % 2 == 0 ? 1 : -1;
			// The first number lies along the normal. The product makes the other two go round the
			// square: (1, 1), (1, -1), (-1, -1), (-1, 1).
			const real_t v[3] = { 1, s1, s1 * s2 };
			for (int k = 0; k < 3; ++k) {
				// Negating all three numbers for a negative side reverses the order of the corners
				// as seen from outside. Filling them from 3 down to 0 reverses it again, so the
				// triangles of all faces wind the same way.
				corners[face < 3 ? j : 3 - j][(face + k) % 3] = side * v[k];
			}
		}
		for (const int corner : { 0, 1, 2, 2, 3, 0 }) {
			// Vertices aren't shared between triangles, so the indices just count from 0 to 35.
			indices.push_back(vertices.size());
			vertices.push_back(corners[corner]);
			normals.push_back(normal);
			// The tangent is the normal with its components moved on by one. As just one of them
			// isn't 0, the two are at right angles: (1, 0, 0) gives (0, 0, 1).
			for (const real_t number : { normal.y, normal.z, normal.x, real_t(1) }) {
				tangents.push_back(number);
			}
			uvs.push_back(CORNER_UVS[corner]);
		}
	}

	Array arrays;
	arrays.resize(ARRAY_MAX);
	arrays[ARRAY_VERTEX] = vertices;
	arrays[ARRAY_NORMAL] = normals;
	arrays[ARRAY_TANGENT] = tangents;
	arrays[ARRAY_TEX_UV] = uvs;
	arrays[ARRAY_INDEX] = indices;
	const RID mesh = mesh_create();
	mesh_add_surface_from_arrays(mesh, PRIMITIVE_TRIANGLES, arrays);
	mesh_surface_set_material(mesh, 0, cube_material);
	return mesh;
}
