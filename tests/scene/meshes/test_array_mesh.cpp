/*
 * Tests that an ArrayMesh and the visual server's copy of it agree while surfaces and blend shapes
 * are added, removed, stored and loaded. The fixture builds a headless server, then a mesh, and
 * counts the mesh's "changed" signals; take() hands over the count and starts again from zero. The
 * tests feed make_triangle() arrays to the mesh and read the outcome from the mesh, from the
 * server by RID, or from both. Storage goes through properties: "surfaces/N" dictionaries are read
 * from one mesh, altered and set on fresh ones, and the last test goes through a saved resource.
 */
#include "core/resources/resource_saver.h"
#include "scene/materials/material.h"
#include "scene/meshes/array_mesh.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/reports.h"
#include "tests/scene/scene_types.h"
#include "tests/scene/signal_counter.h"

#include <filesystem>

struct PlainMaterial : Material {
	VisualServer::ShaderMode get_shading_mode() const override { return VisualServer::SHADER_SPATIAL; }
};

class ArrayMeshes : public testing::Test {
	// Members are initialised in the order of their declaration, so this stands first: the comma
	// expression runs make_current() before the server below is constructed, and true is merely
	// something to store.
	const bool made_current = (RasterizerHeadless::make_current(), true);

protected:
	VisualServerRaster server;
	Ref<ArrayMesh> mesh{ memnew(ArrayMesh) };
	SignalCounter *const changes = memnew(SignalCounter);

	void SetUp() override { mesh->connect("changed", changes, "count"); }
	// The counter is freed by hand here. The mesh goes later, in the fixture's destructor, and
	// still before the server, which is declared ahead of it.
	void TearDown() override { memdelete(changes); }

	// The corners span a cube of side 1 that starts at (p_at, p_at, p_at), which makes bounds easy
	// to tell: 2 gives a box from (2, 2, 2) to (3, 3, 3).
	static Array make_triangle(real_t p_at = 0) {
		Array arrays;
		arrays.resize(Mesh::ARRAY_MAX);
		arrays[Mesh::ARRAY_VERTEX] =
				PoolVector<Vector3>{ Vector3(p_at, p_at, p_at), Vector3(p_at + 1, p_at, p_at), Vector3(p_at, p_at + 1, p_at + 1) };
		return arrays;
	}
	// push_back() puts the whole array in as one element. Blend shapes are passed in this nested
	// form, with one set of arrays per shape.
	static Array make_array(const Variant &p_a) {
		Array array;
		array.push_back(p_a);
		return array;
	}
	Vector<String> get_dynamic_properties() const {
		List<PropertyInfo> properties;
		mesh->get_property_list(&properties);
		Vector<String> names;
		for (const PropertyInfo &property : properties) {
			// find() gives -1 where there is no slash, so properties with plain names drop out and
			// those made for surfaces and blend shapes remain.
			if (String(property.name).find("/") > 0) {
				names.push_back(property.name);
			}
		}
		return names;
	}
};

TEST_F(ArrayMeshes, KeepSurfacesInTheServer) {
	mesh->add_surface_from_arrays(Mesh::PRIMITIVE_TRIANGLES, make_triangle());
	mesh->add_surface_from_arrays(Mesh::PRIMITIVE_LINE_LOOP, make_triangle(2));
	EXPECT_EQ(changes->take(), 2);
	// The boxes 0..1 and 2..3 on each axis merge into one that starts at 0 and has size 3.
	EXPECT_EQ(mesh->get_aabb(), AABB(Vector3(), Vector3(3, 3, 3)));
	EXPECT_EQ(mesh->surface_get_array_len(1), 3);
	EXPECT_EQ(mesh->surface_get_primitive_type(1), Mesh::PRIMITIVE_LINE_LOOP);
	EXPECT_EQ(PoolVector<Vector3>(mesh->surface_get_arrays(1)[0])[0], Vector3(2, 2, 2));

	const Ref<Material> material(memnew(PlainMaterial));
	mesh->surface_set_material(1, material);
	mesh->surface_set_material(1, material);
	mesh->surface_set_name(1, "roof");
	// Three calls but two signals: setting the same material again changes nothing and so stays
	// silent.
	EXPECT_EQ(changes->take(), 2);
	EXPECT_EQ(server.mesh_surface_get_material(mesh->get_rid(), 1), material->get_rid());
	EXPECT_EQ(mesh->surface_find_by_name("roof"), 1);
	EXPECT_EQ(mesh->surface_find_by_name("Roof"), -1);

	// Surfaces behind the removed one move down, so "roof" goes from 1 to 0, and the bounds shrink
	// to what is left.
	mesh->surface_remove(0);
	EXPECT_EQ(mesh->get_aabb(), AABB(Vector3(2, 2, 2), Vector3(1, 1, 1)));
	EXPECT_EQ(mesh->surface_get_name(0), "roof");
	mesh->surface_remove(0);
	EXPECT_EQ(mesh->get_aabb(), AABB());
	EXPECT_EQ(changes->take(), 2);
}

// Whatever the server refuses isn't there on this side either.
TEST_F(ArrayMeshes, AddNothingWrong) {
	const Silence silence;
	Array short_arrays = make_triangle();
	short_arrays.resize(8);
	Array no_vertices = make_triangle();
	no_vertices[Mesh::ARRAY_VERTEX] = PoolVector<Vector3>();
	Array few_normals = make_triangle();
	few_normals[Mesh::ARRAY_NORMAL] = PoolVector<Vector3>{ Vector3() };
	Array far_index = make_triangle();
	// Three vertices allow the indices 0 to 2, so 3 is the first one out of range.
	far_index[Mesh::ARRAY_INDEX] = PoolVector<int>{ 0, 1, 3 };
	Array bones_alone = make_triangle();
	// Four bones for each of three vertices is the right length, so the missing weights are the
	// one thing wrong here.
	bones_alone[Mesh::ARRAY_BONES] = PoolVector<int>{ 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0 };
	for (const Array &arrays : { Array(), short_arrays, no_vertices, few_normals, far_index, bones_alone }) {
		// Made anew for each case, so that a report from an earlier one can't stand in for a
		// missing one.
		Reports reports;
		mesh->add_surface_from_arrays(Mesh::PRIMITIVE_TRIANGLES, arrays);
		EXPECT_FALSE(reports.empty());
	}
	mesh->add_surface_from_arrays(Mesh::PrimitiveType(7), make_triangle());
	// One set of blend shape arrays is given although the mesh has no blend shape, so the counts
	// don't match.
	mesh->add_surface_from_arrays(Mesh::PRIMITIVE_TRIANGLES, make_triangle(), make_array(make_triangle()));
	EXPECT_EQ(mesh->get_surface_count(), 0);
	EXPECT_EQ(server.mesh_get_surface_count(mesh->get_rid()), 0);
	EXPECT_EQ(changes->take(), 0);
}

TEST_F(ArrayMeshes, BlendShapes) {
	for (int i = 0; i < 3; ++i) {
		mesh->add_blend_shape("smile");
	}
	EXPECT_EQ(mesh->get_blend_shape_name(2), "smile 3");
	// A surface needs one set of arrays per blend shape. The three names have to go first, or the
	// single set below would not fit.
	mesh->clear_blend_shapes();
	mesh->add_blend_shape("frown");
	mesh->add_surface_from_arrays(Mesh::PRIMITIVE_TRIANGLES, make_triangle(), make_array(make_triangle(1)));
	ASSERT_EQ(mesh->get_surface_count(), 1);
	// The indices pick the shape, then its vertex array, then the first vertex.
	EXPECT_EQ(PoolVector<Vector3>(Array(mesh->surface_get_blend_shape_arrays(0)[0])[0])[0], Vector3(1, 1, 1));
	const Silence silence;
	mesh->add_blend_shape("late");
	mesh->clear_blend_shapes();
	// The list of blend shapes is fixed once there is a surface. Only if both calls are refused
	// does 1 remain: an accepted add would leave 2, an accepted clear 0.
	EXPECT_EQ(mesh->get_blend_shape_count(), 1);
}

TEST_F(ArrayMeshes, AreStoredAsProperties) {
	EXPECT_TRUE(get_dynamic_properties().empty());
	mesh->add_blend_shape("frown");
	mesh->add_surface_from_arrays(Mesh::PRIMITIVE_TRIANGLES, make_triangle(), make_array(make_triangle(1)));
	Array flat = make_triangle();
	flat[Mesh::ARRAY_VERTEX] = PoolVector<Vector2>{ Vector2(1, 2), Vector2(3, 4) };
	mesh->add_surface_from_arrays(Mesh::PRIMITIVE_LINES, flat, make_array(flat));
	const Ref<Material> material(memnew(PlainMaterial));
	// These names count from 1 while "surfaces/N" counts from 0, so "surface_2" is the surface at
	// index 1.
	mesh->set("surface_2/material", material);
	mesh->set("surface_2/name", "line");
	// The order matters to whoever sets the properties one by one: blend shapes come before the
	// surfaces that fix their list, and each surface before its own name and material.
	EXPECT_TRUE(get_dynamic_properties() ==
			Vector<String>({ "blend_shape/names", "blend_shape/mode", "surfaces/0", "surface_1/name", "surface_1/material", "surfaces/1",
					"surface_2/name", "surface_2/material" }));
	const Dictionary stored = mesh->get("surfaces/0");
	EXPECT_EQ(String(Variant(stored.keys())),
			"[array_data, hvk_array, vertex_count, array_index_data, index_count, primitive, format, aabb, skeleton_aabb, "
			"blend_shape_data]");

	const Ref<ArrayMesh> copy = mesh->duplicate();
	ASSERT_EQ(copy->get_surface_count(), 2);
	EXPECT_EQ(copy->get_blend_shape_name(0), "frown");
	// Copies blend as their original is drawn.
	EXPECT_EQ(mesh->get_blend_shape_mode(), Mesh::BLEND_SHAPE_MODE_RELATIVE);
	// The server's values are compared, because they decide how a mesh is drawn. Further down, a
	// mode that was set explicitly has to come back from the getter too.
	EXPECT_EQ(server.mesh_get_blend_shape_mode(copy->get_rid()), server.mesh_get_blend_shape_mode(mesh->get_rid()));
	mesh->set_blend_shape_mode(Mesh::BLEND_SHAPE_MODE_RELATIVE);
	EXPECT_EQ(Ref<ArrayMesh>(mesh->duplicate())->get_blend_shape_mode(), Mesh::BLEND_SHAPE_MODE_RELATIVE);
	EXPECT_EQ(copy->surface_get_name(1), "line");
	EXPECT_EQ(copy->surface_get_material(1), material);
	for (int i = 0; i < 2; ++i) {
		// Text is compared, so the contents of the nested arrays count, and a failure shows both
		// sides.
		EXPECT_EQ(String(Variant(copy->surface_get_arrays(i))), String(Variant(mesh->surface_get_arrays(i))));
		EXPECT_EQ(String(Variant(copy->surface_get_blend_shape_arrays(i))), String(Variant(mesh->surface_get_blend_shape_arrays(i))));
	}

	// As it was stored long ago.
	const Ref<ArrayMesh> old_mesh(memnew(ArrayMesh));
	Dictionary old_form;
	old_form["primitive"] = Mesh::PRIMITIVE_TRIANGLES;
	old_form["arrays"] = make_triangle();
	old_form["morph_arrays"] = Array();
	old_form["name"] = "old";
	// A surface can only be stored at the index that comes next. With none there, 1 is refused and
	// 0 is taken.
	old_mesh->set("surfaces/1", old_form);
	EXPECT_EQ(old_mesh->get_surface_count(), 0);
	old_mesh->set("surfaces/0", old_form);
	EXPECT_EQ(old_mesh->surface_get_name(0), "old");
}

// A file may say anything.
TEST_F(ArrayMeshes, RefuseWrongStoredSurfaces) {
	Array arrays = make_triangle();
	arrays[Mesh::ARRAY_INDEX] = PoolVector<int>{ 0, 1, 2 };
	mesh->add_surface_from_arrays(Mesh::PRIMITIVE_TRIANGLES, arrays);
	const Dictionary stored = mesh->get("surfaces/0");
	// Each case spoils one key of a valid dictionary. The large numbers catch narrowing before
	// checking: (1 << 32) + 3 cut to 32 bits is 3, the right vertex count. The index bytes are
	// 16-bit numbers, low byte first, so they read 0, 1, 3, and 3 is beyond the three vertices.
	const struct {
		const char *key;
		// Nil takes the key away.
		Variant value;
	} cases[] = {
		{ "primitive", Variant() },
		{ "primitive", 7 },
		{ "primitive", int64_t(1) << 32 },
		{ "format", Variant() },
		{ "format", 2 },
		{ "format", Mesh::ARRAY_FORMAT_VERTEX | Mesh::ARRAY_FORMAT_NORMAL },
		{ "vertex_count", Variant() },
		{ "vertex_count", 4 },
		{ "vertex_count", 0 },
		{ "vertex_count", -3 },
		{ "vertex_count", (int64_t(1) << 32) + 3 },
		{ "vertex_count", INT32_MAX },
		{ "index_count", INT32_MAX },
		{ "index_count", 4 },
		{ "array_index_data", PoolVector<uint8_t>{ 0, 0, 1, 0, 3, 0 } },
		{ "array_data", PoolVector<uint8_t>() },
		{ "array_data", Variant() },
		{ "blend_shape_data", make_array(PoolVector<uint8_t>()) },
		{ "aabb", Variant() },
	};
	const Silence silence;
	for (const auto &c : cases) {
		SCOPED_TRACE(c.key);
		// A Dictionary shares its contents when it is assigned, so without duplicate() the faults
		// would pile up in stored from case to case.
		Dictionary wrong = stored.duplicate();
		if (c.value.get_type() == Variant::NIL) {
			wrong.erase(c.key);
		} else {
			wrong[c.key] = c.value;
		}
		const Ref<ArrayMesh> loaded(memnew(ArrayMesh));
		Reports reports;
		loaded->set("surfaces/0", wrong);
		EXPECT_FALSE(reports.empty());
		EXPECT_EQ(loaded->get_surface_count(), 0);
		EXPECT_EQ(server.mesh_get_surface_count(loaded->get_rid()), 0);
	}
}

TEST_F(ArrayMeshes, ComeBackFromTheirFile) {
	const String path = "res://test_array_mesh.mesh";
	mesh->add_blend_shape("frown");
	mesh->add_surface_from_arrays(Mesh::PRIMITIVE_TRIANGLES, make_triangle(), make_array(make_triangle(1)));
	ASSERT_EQ(ResourceSaver::save(path, mesh), OK);
	// reload_from_path() reads from the path of the resource, so the mesh has to be given the one
	// it was saved under.
	mesh->set_path(path);
	// The mesh is made to differ in everything checked below. The surface goes first, since blend
	// shapes can't be cleared while there is one. Two line surfaces then make sure that reloading
	// replaces and doesn't add.
	mesh->surface_remove(0);
	mesh->clear_blend_shapes();
	mesh->add_surface_from_arrays(Mesh::PRIMITIVE_LINES, make_triangle(5));
	mesh->add_surface_from_arrays(Mesh::PRIMITIVE_LINES, make_triangle(5));
	mesh->reload_from_path();
	EXPECT_EQ(mesh->get_surface_count(), 1);
	EXPECT_EQ(mesh->get_blend_shape_count(), 1);
	EXPECT_EQ(mesh->surface_get_primitive_type(0), Mesh::PRIMITIVE_TRIANGLES);
	EXPECT_EQ(mesh->get_faces().size(), 1);
	std::filesystem::remove("test_array_mesh.mesh");
	const Silence silence;
	mesh->reload_from_path();
	EXPECT_EQ(mesh->get_surface_count(), 1);
}
