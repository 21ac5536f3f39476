/*
 * Imports small glTF documents and compares the meshes that come out with numbers worked out by
 * hand. A test fills a GltfDocument and hands it to a GltfStage, which writes it to a file,
 * imports that and keeps the nodes in its tree; the surfaces are then read from the first child of
 * the root. The first tests cover number types, primitive modes, missing normals and blend shapes.
 * The last two cover what is turned down: a single surface, a whole document, or a demand for too
 * much memory.
 */
#include "scene/3d/drawing/mesh_instance.h"
#include "scene/materials/spatial_material.h"
#include "tests/scene/gltf/gltf_stage.h"

// Needs a root whose first child is the MeshInstance.
template <typename T>
static PoolVector<T> get_array(const Node *p_root, int p_array, int p_surface = 0) {
	return Object::cast_to<MeshInstance>(p_root->get_child(0))->get_mesh()->surface_get_arrays(p_surface)[p_array];
}

// ASSERT leaves just this function, so the calling test goes on. It keeps the loop from reading
// past the shorter list.
template <typename T>
static void expect_elements(const PoolVector<T> &p_array, const std::vector<T> &p_expected) {
	ASSERT_EQ(p_array.size(), int(p_expected.size()));
	for (int i = 0; i < p_array.size(); ++i) {
		EXPECT_EQ(p_array[i], p_expected[i]) << i;
	}
}

TEST(GltfMeshes, ReadNumbersOfAllTypes) {
	GltfStage stage;
	static const struct {
		int component_type;
		bool is_normalized;
		// Two bytes make a vertex, and two more fill it up to four. The 9s are such filling and
		// must not show up; nothing follows the last vertex.
		std::vector<uint8_t> bytes;
		// Normalized numbers are divided by 255 or 65535 without a sign and by 128 or 32768 with
		// one: 51 / 255 = 0.2, and byte 192 is -64, so -64 / 128 = -0.5. The short 0, 128 is read
		// low byte first as -32768, which gives -1.
		std::vector<Vector2> expected;
	} CASES[] = {
		// Vertices begin at multiples of four bytes.
		{ 5121, true, { 0, 128, 9, 9, 255, 51, 9, 9, 0, 0 }, { { 0, 128 / 255.0f }, { 1, 0.2f }, {} } },
		{ 5120, true, { 128, 127, 9, 9, 64, 192, 9, 9, 0, 0 }, { { -1, 127 / 128.0f }, { 0.5f, -0.5f }, {} } },
		{ 5121, false, { 0, 128, 9, 9, 255, 51, 9, 9, 0, 0 }, { { 0, 128 }, { 255, 51 }, {} } },
		{ 5122, true, { 0, 128, 0, 64, 0, 0, 0, 0, 0, 0, 0, 0 }, { { -1, 0.5f }, {}, {} } },
		{ 5123, true, { 255, 255, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0 }, { { 1, 0 }, {}, {} } },
	};
	for (const auto &test : CASES) {
		GltfDocument document;
		const std::string uvs =
				document.add_accessor("VEC2", test.component_type, 3, test.bytes, test.is_normalized ? R"(, "normalized": true)" : "");
		document.add("nodes", R"({"mesh": )" + document.add_triangle(R"(, "TEXCOORD_0": )" + uvs) + "}");
		expect_elements(get_array<Vector2>(stage.import(document), Mesh::ARRAY_TEX_UV), test.expected);
	}

	// Zeros, but for what is listed; later entries count.
	GltfDocument document;
	// Adds a view without an accessor and without padding. The floats have to go in first, at
	// offset 0; behind the two index bytes they would start at 2.
	const auto add_view = [&document](const std::string &p_bytes) {
		const size_t from = document.bytes.size();
		document.bytes += p_bytes;
		return document.add("bufferViews",
				R"({"buffer": 0, "byteOffset": )" + std::to_string(from) + R"(, "byteLength": )" + std::to_string(p_bytes.size()) + "}");
	};
	const float values[] = { 1, 2, 3, 4, 5, 6 };
	const std::string value_view = add_view(std::string(reinterpret_cast<const char *>(values), sizeof(values)));
	// The accessor has no bufferView of its own, so both vertices start as zeros. Both indices are
	// 1: vertex 1 gets (1, 2, 3) and then (4, 5, 6).
	const std::string sparse = document.add("accessors",
			R"({"componentType": 5126, "count": 2, "type": "VEC3", "sparse": {"count": 2, "indices": {"componentType": 5121, "bufferView": )" +
					add_view("\1\1") + R"(}, "values": {"bufferView": )" + value_view + "}}}");
	document.add("nodes", R"({"mesh": 0})");
	document.add("meshes", R"({"primitives": [{"mode": 0, "attributes": {"POSITION": )" + sparse + "}}]}");
	expect_elements<Vector3>(get_array<Vector3>(stage.import(document), Mesh::ARRAY_VERTEX), { Vector3(), Vector3(4, 5, 6) });
}

TEST(GltfMeshes, BecomeSurfaces) {
	GltfStage stage;
	GltfDocument document;
	const std::string positions = document.add_floats("VEC3", 4, { 0, 0, 0, 1, 0, 0, 0, 1, 0, 1, 1, 0 });
	const std::string attributes = R"("attributes": {"POSITION": )" + positions;
	const std::string normals = document.add_floats("VEC3", 4, { 0, 0, 1, 0, 0, 1, 0, 0, 1, 0, 0, 1 });
	const std::string uvs = document.add_floats("VEC2", 4, { 0, 1, 1, 1, 0, 0, 1, 0 });
	const std::string joints = document.add_accessor("VEC4", 5121, 4, std::vector<uint8_t>(16, 0));
	// Weights are divided by their sum: 2, 2 becomes 0.5, 0.5 and 3, 1 becomes 0.75, 0.25. The
	// second vertex has a sum of zero and stays as it is.
	const std::string weights = document.add_floats("VEC4", 4, { 2, 2, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 3, 1, 0, 0 });
	const std::string colors = document.add_floats("VEC3", 4, { 1, 0, 0, 0, 1, 0, 0, 0, 1, 1, 1, 1 });
	const std::string red = document.add("materials", R"({"name": "red", "pbrMetallicRoughness": {"baseColorFactor": [1, 0, 0, 1]}})");
	// Five primitives from the same four corners: triangles with indices, triangles without them
	// but with all other attributes, a line strip, a triangle strip and a fan.
	document.add("meshes",
			R"({"primitives": [{)" + attributes + R"(}, "indices": )" + document.add_indices({ 0, 1, 2, 2, 1, 3 }) + R"(, "material": )" +
					red + R"(}, {)" + attributes + R"(, "NORMAL": )" + normals + R"(, "TEXCOORD_0": )" + uvs + R"(, "JOINTS_0": )" +
					joints + R"(, "WEIGHTS_0": )" + weights + R"(, "COLOR_0": )" + colors + R"(}}, {"mode": 3, )" + attributes +
					R"(}}, {"mode": 5, )" + attributes + R"(}}, {"mode": 6, )" + attributes + R"(}, "indices": )" +
					document.add_indices({ 0, 1, 3, 2 }) + R"(}]})");
	document.add("nodes", R"({"mesh": 0, "name": "Thing"})");
	const Spatial *root = stage.import(document);
	ASSERT_NE(root, nullptr);
	const MeshInstance *instance = Object::cast_to<MeshInstance>(root->get_child(0));
	const Ref<ArrayMesh> mesh = instance->get_mesh();
	EXPECT_EQ(mesh->get_name(), "Thing");
	ASSERT_EQ(mesh->get_surface_count(), 5);

	// Front faces run the other way round. The last vertex is no triangle.
	expect_elements<int>(get_array<int>(root, Mesh::ARRAY_INDEX), { 0, 2, 1, 2, 3, 1 });
	expect_elements<int>(get_array<int>(root, Mesh::ARRAY_INDEX, 1), { 0, 2, 1 });
	EXPECT_EQ(get_array<int>(root, Mesh::ARRAY_INDEX, 2).size(), 0);
	// A strip is turned round by doubling its first corner, which gives an empty triangle and
	// shifts the turn of those behind it.
	expect_elements<int>(get_array<int>(root, Mesh::ARRAY_INDEX, 3), { 0, 0, 1, 2, 3 });
	// A fan keeps its hub and runs through the others backwards: 0, 1, 3, 2 becomes 0, 2, 3, 1.
	expect_elements<int>(get_array<int>(root, Mesh::ARRAY_INDEX, 4), { 0, 2, 3, 1 });
	EXPECT_EQ(mesh->surface_get_primitive_type(2), Mesh::PRIMITIVE_LINE_STRIP);
	expect_elements<float>(
			get_array<float>(root, Mesh::ARRAY_WEIGHTS, 1), { 0.5f, 0.5f, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0.75f, 0.25f, 0, 0 });
	EXPECT_EQ(get_array<Color>(root, Mesh::ARRAY_COLOR, 1)[2], Color(0, 0, 1));
	// The file has no tangents; they are worked out from normals and texture coordinates, four
	// numbers for each of four vertices. u grows with x, so the first points along x.
	const PoolVector<float> tangents = get_array<float>(root, Mesh::ARRAY_TANGENT, 1);
	ASSERT_EQ(tangents.size(), 16);
	EXPECT_EQ(Vector3(tangents[0], tangents[1], tangents[2]), Vector3(1, 0, 0));
	EXPECT_EQ(Ref<SpatialMaterial>(instance->get_surface_material(0))->get_albedo(), Color(1, 0, 0));
	EXPECT_EQ(Ref<SpatialMaterial>(mesh->surface_get_material(0))->get_name(), "red");
	// The document gives this surface no material, yet it gets one that shows vertex colours.
	EXPECT_TRUE(Ref<SpatialMaterial>(mesh->surface_get_material(2))->get_flag(SpatialMaterial::FLAG_ALBEDO_FROM_VERTEX_COLOR));
	EXPECT_EQ(mesh->surface_get_format(1) & Mesh::ARRAY_COMPRESS_DEFAULT, 0u);
	// The flag 2048 asks for packed vertex data, which the default flags of 1 leave out.
	const Ref<ArrayMesh> packed = Object::cast_to<MeshInstance>(stage.import(document, 1, 2048)->get_child(0))->get_mesh();
	EXPECT_EQ(packed->surface_get_format(1) & Mesh::ARRAY_COMPRESS_NORMAL, uint32_t(Mesh::ARRAY_COMPRESS_NORMAL));
}

// Where triangles face different ways they need corners of their own, in strips and fans, too.
TEST(GltfMeshes, AreFlatWithoutNormals) {
	GltfStage stage;
	// The same two triangles, 0 1 2 and 0 3 1, in each mode. The second one of a strip turns
	// round, so its 0, 1, 3 is read as 1, 0, 3.
	static const struct {
		const char *mode;
		std::vector<uint16_t> indices;
	} CASES[] = { { "4", { 0, 1, 2, 0, 3, 1 } }, { "5", { 2, 0, 1, 3 } }, { "6", { 0, 3, 1, 2 } } };
	for (const auto &test : CASES) {
		GltfDocument document;
		const std::string positions = document.add_floats("VEC3", 4, { 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 1 });
		const std::string colors = document.add_floats("VEC3", 4, { 1, 0, 0, 0, 1, 0, 0, 0, 1, 1, 1, 1 });
		// Moves corner 1 by 5 along x. Its copy has to move along, or the faces would tear apart.
		const std::string target = document.add_floats("VEC3", 4, { 0, 0, 0, 5, 0, 0, 0, 0, 0, 0, 0, 0 });
		document.add("meshes",
				R"({"primitives": [{"attributes": {"POSITION": )" + positions + R"(, "COLOR_0": )" + colors + R"(}, "mode": )" + test.mode +
						R"(, "indices": )" + document.add_indices(test.indices) + R"(, "targets": [{"POSITION": )" + target + "}]}]}");
		document.add("nodes", R"({"mesh": 0})");
		const Spatial *root = stage.import(document);
		ASSERT_NE(root, nullptr);
		const Vector3 up(0, 1, 0), front(0, 0, 1);
		// Corners 0 and 1 belong to both faces and get copies at 4 and 5, while 2 and 3 have one
		// face each. Colours and shapes follow the same order.
		expect_elements<Vector3>(get_array<Vector3>(root, Mesh::ARRAY_NORMAL), { front, front, front, up, up, up });
		expect_elements<Color>(get_array<Color>(root, Mesh::ARRAY_COLOR),
				{ Color(1, 0, 0), Color(0, 1, 0), Color(0, 0, 1), Color(1, 1, 1), Color(1, 0, 0), Color(0, 1, 0) });
		const Ref<ArrayMesh> mesh = Object::cast_to<MeshInstance>(root->get_child(0))->get_mesh();
		const Array shape = mesh->surface_get_blend_shape_arrays(0)[0];
		expect_elements<Vector3>(shape[Mesh::ARRAY_VERTEX], { Vector3(), Vector3(6, 0, 0), up, front, Vector3(), Vector3(6, 0, 0) });
	}
}

TEST(GltfMeshes, HaveBlendShapes) {
	GltfStage stage;
	GltfDocument document;
	const std::string normals = document.add_floats("VEC3", 3, { 0, 0, 1, 0, 0, 1, 0, 0, 1 });
	const std::string uvs = document.add_floats("VEC2", 3, { 0, 1, 1, 1, 0, 0 });
	// Moves fewer vertices than there are.
	const std::string target = document.add_floats("VEC3", 2, { 0, 0, 5, 0, 0, 7 });
	// The second target is empty and has no name in targetNames, so it becomes morph_1. The
	// weights turn into the values that the instance starts with.
	document.add("nodes",
			R"({"mesh": )" +
					document.add_triangle(R"(, "NORMAL": )" + normals + R"(, "TEXCOORD_0": )" + uvs,
							R"(, "targets": [{"POSITION": )" + target + R"(}, {}])",
							R"(, "extras": {"targetNames": ["smile"]}, "weights": [0.25, 1])") +
					"}");
	const Spatial *root = stage.import(document);
	ASSERT_NE(root, nullptr);
	const MeshInstance *instance = Object::cast_to<MeshInstance>(root->get_child(0));
	const Ref<ArrayMesh> mesh = instance->get_mesh();
	ASSERT_EQ(mesh->get_surface_count(), 1);
	EXPECT_EQ(mesh->get_blend_shape_mode(), Mesh::BLEND_SHAPE_MODE_NORMALIZED);
	EXPECT_EQ(instance->get("blend_shapes/smile"), Variant(0.25f));
	EXPECT_EQ(instance->get("blend_shapes/morph_1"), Variant(1.0f));
	const Array smile = mesh->surface_get_blend_shape_arrays(0)[0];
	// In normalized mode a shape holds whole positions, not moves: (1, 0, 0) + (0, 0, 7) = (1, 0,
	// 7). The third vertex has no entry and stays.
	expect_elements<Vector3>(smile[Mesh::ARRAY_VERTEX], { Vector3(0, 0, 5), Vector3(1, 0, 7), Vector3(0, 1, 0) });
	// The texture still runs along the face, which lies askew now.
	const PoolVector<float> tangents = smile[Mesh::ARRAY_TANGENT];
	EXPECT_EQ(tangents.size(), 12);
}

// What a surface can't have costs the surface; what the document can't mean costs the document.
TEST(GltfMeshes, BearBrokenOnes) {
	GltfStage stage;
	{
		const Silence silence;
		GltfDocument document;
		const std::string short_normals = document.add_floats("VEC3", 1, { 0, 0, 1 });
		const std::string positions = document.add_floats("VEC3", 3, { 0, 0, 0, 1, 0, 0, 0, 1, 0 });
		document.add("materials", R"({"name": "right"})");
		// The first has one normal for three vertices, the second an index of 7 where 2 is the
		// last. The third is right and has to keep its material, though it becomes surface 0.
		document.add("meshes",
				R"({"primitives": [{"attributes": {"POSITION": )" + positions + R"(, "NORMAL": )" + short_normals +
						R"(}}, {"attributes": {"POSITION": )" + positions + R"(}, "indices": )" + document.add_indices({ 0, 1, 7 }) +
						R"(}, {"attributes": {"POSITION": )" + positions + R"(}, "material": 0}]})");
		document.add("nodes", R"({"mesh": 0})");
		const Ref<Mesh> mesh = Object::cast_to<MeshInstance>(stage.import(document)->get_child(0))->get_mesh();
		ASSERT_EQ(mesh->get_surface_count(), 1);
		EXPECT_EQ(Ref<Resource>(mesh->surface_get_material(0))->get_name(), "right");
	}
	static const struct {
		const char *mesh;
		// Part of the failed condition as the importer words it, so a change of wording there
		// shows up here.
		const char *report;
	} CASES[] = {
		{ R"({})", "!d.has(\"primitives\")" },
		{ R"({"primitives": [{}]})", "!p.has(\"attributes\")" },
		{ R"({"primitives": [{"attributes": {}}]})", "!a.has(\"POSITION\")" },
		{ R"({"primitives": [{"attributes": {"POSITION": 0}, "mode": 7}]})", "mode" },
		{ R"({"primitives": [{"attributes": {"POSITION": 0}, "material": 5}]})", "material" },
		{ R"({"primitives": [{"attributes": {"POSITION": 0}, "targets": [{}]}], "weights": [1, 2]})", "mesh.blend_weights.size()" },
	};
	for (const auto &test : CASES) {
		GltfDocument document;
		// Gives the cases a valid accessor 0, so that they fail for their own reasons.
		document.add_floats("VEC3", 3, { 0, 0, 0, 1, 0, 0, 0, 1, 0 });
		document.add("meshes", test.mesh);
		// No node uses the mesh; the document is refused all the same.
		document.add("nodes", "{}");
		stage.expect_refused(document, test.report);
	}
}

// Numbers that would lead out of the file, or ask for more than anybody has.
TEST(GltfMeshes, TakeOnlyWhatIsThere) {
	GltfStage stage;
	// Three vertices of 12 bytes fill the 36 bytes exactly. Two cases come to a multiple of 2^32,
	// which 32 bits would take for 0: two offsets of -2^31 added up, and the fifth vertex at 4 *
	// 2^30.
	static const struct {
		const char *view;
		const char *accessor;
	} CASES[] = {
		{ R"("byteLength": 36)", R"("count": 4)" },
		{ R"("byteLength": 36)", R"("count": -1)" },
		{ R"("byteLength": 36)", R"("count": 3, "byteOffset": -8)" },
		{ R"("byteLength": 36, "byteOffset": 4)", R"("count": 3)" },
		{ R"("byteLength": 36, "byteOffset": -2147483648)", R"("count": 3, "byteOffset": -2147483648)" },
		{ R"("byteLength": 36, "byteStride": -12)", R"("count": 3)" },
		{ R"("byteLength": 2000000000, "byteStride": 1073741824)", R"("count": 5)" },
		{ R"("byteLength": 36, "buffer": 9)", R"("count": 3)" },
	};
	for (const auto &test : CASES) {
		const Silence silence;
		GltfDocument document;
		document.bytes.resize(36);
		// In the last case buffer stands twice, and the later 9 has to be the one that counts.
		document.add("bufferViews", std::string(R"({"buffer": 0, )") + test.view + "}");
		document.add("accessors", std::string(R"({"bufferView": 0, "componentType": 5126, "type": "VEC3", )") + test.accessor + "}");
		document.add("meshes", R"({"primitives": [{"attributes": {"POSITION": 0}}]})");
		document.add("nodes", R"({"mesh": 0})");
		const Spatial *root = stage.import(document);
		// The document still comes in with its node; just the surface is missing.
		ASSERT_NE(root, nullptr) << test.accessor;
		EXPECT_EQ(Object::cast_to<MeshInstance>(root->get_child(0))->get_mesh()->get_surface_count(), 0) << test.view << test.accessor;
	}
	// Nothing in the file stands against these but good sense.
	GltfDocument document;
	// Without a bufferView the file has to hold nothing for it, but 120000000 matrices of 64 bytes
	// would be 7.68 GB of zeros.
	document.add("accessors", R"({"componentType": 5126, "count": 120000000, "type": "MAT4"})");
	document.add("meshes", R"({"primitives": [{"attributes": {"POSITION": 0}}]})");
	document.add("nodes", R"({"mesh": 0})");
	const Silence silence;
	Reports reports;
	stage.import(document);
	EXPECT_TRUE(reports.has("The file asks for too much."));
}
