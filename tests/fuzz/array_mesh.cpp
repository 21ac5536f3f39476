// Stored surfaces of meshes, and whoever reads their vertices.
#include "core/formats/marshalls.h"
#include "core/object/class_db.h"
#include "scene/meshes/mesh_data_tool.h"
#include "scene/meshes/surface_tool.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/fuzz/fuzz.h"

// Sets up the server on the first call and keeps it for all later inputs, until the process exits.
// The rasterizer has to be chosen before the server is created.
static void start_server() {
	if (!VisualServer::get_singleton()) {
		ClassDB::register_virtual_class<Mesh>();
		ClassDB::register_class<ArrayMesh>();
		RasterizerHeadless::make_current();
		memnew(VisualServerRaster);
		std::atexit([] { memdelete(VisualServer::get_singleton()); });
	}
}

void make_seeds() {
	start_server();
	Array arrays;
	arrays.resize(Mesh::ARRAY_MAX);
	arrays[Mesh::ARRAY_VERTEX] = PoolVector<Vector3>{ Vector3(), Vector3(1, 0, 0), Vector3(0, 1, 0), Vector3(1, 1, 1) };
	// The arrays carry over from round to round: bare vertices, then indices, normals and
	// coordinates, then bones, weights and tangents as well, and at last flat vertices in place of
	// the spatial ones.
	for (int i = 0; i < 4; ++i) {
		const Ref<ArrayMesh> mesh(memnew(ArrayMesh));
		if (i == 1) {
			arrays[Mesh::ARRAY_INDEX] = PoolVector<int>{ 0, 1, 2, 2, 1, 3 };
			arrays[Mesh::ARRAY_NORMAL] = arrays[Mesh::ARRAY_VERTEX];
			arrays[Mesh::ARRAY_TEX_UV] = PoolVector<Vector2>{ Vector2(), Vector2(1, 0), Vector2(0, 1), Vector2(1, 1) };
		} else if (i == 2) {
			// Sixteen numbers are four for each of the four vertices, which suits bones, weights
			// and tangents alike.
			const PoolVector<int> numbers{ 0, 1, 2, 3, 0, 0, 0, 0, 1, 1, 1, 1, 3, 2, 1, 0 };
			arrays[Mesh::ARRAY_BONES] = numbers;
			arrays[Mesh::ARRAY_WEIGHTS] = PoolVector<real_t>(Variant(numbers));
			arrays[Mesh::ARRAY_TANGENT] = PoolVector<real_t>(Variant(numbers));
		} else if (i == 3) {
			arrays[Mesh::ARRAY_VERTEX] = arrays[Mesh::ARRAY_TEX_UV];
		}
		mesh->add_surface_from_arrays(Mesh::PRIMITIVE_TRIANGLES, arrays, Array(), i == 1 ? 0 : 0xFFFFFFFF);
		Vector<uint8_t> bytes;
		// The seed is the stored form of the surface, which read_input() decodes and sets under
		// the same name.
		encode_variant(mesh->get("surfaces/0"), bytes);
		add_seed(bytes);
	}
}

void read_input(const uint8_t *p_data, int p_size) {
	start_server();
	Variant stored;
	if (decode_variant(stored, p_data, p_size) != OK) {
		return;
	}
	const Ref<ArrayMesh> mesh(memnew(ArrayMesh));
	mesh->set("surfaces/0", stored);
	// Whether the surface was taken or refused, the mesh and the server must agree on it.
	expect(mesh->get_surface_count() == VisualServer::get_singleton()->mesh_get_surface_count(mesh->get_rid()));
	if (mesh->get_surface_count() == 0) {
		return;
	}
	mesh->get_faces();
	mesh->create_outline(1);
	const Ref<MeshDataTool> data(memnew(MeshDataTool));
	data->create_from_surface(mesh, 0);
	data->commit_to_surface(mesh);
	const Ref<SurfaceTool> tool(memnew(SurfaceTool));
	tool->create_from(mesh, 0);
	tool->index();
	tool->generate_normals();
	tool->generate_tangents();
	tool->append_from(mesh, 0, Transform());
	tool->commit(mesh);

	// What was taken is stored again as it was.
	const Ref<ArrayMesh> copy(memnew(ArrayMesh));
	// What a mesh hands out must be acceptable to another mesh, even if it came from odd input.
	copy->set("surfaces/0", mesh->get("surfaces/0"));
	expect(copy->get_surface_count() == 1);
}
