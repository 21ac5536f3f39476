// A mesh is stored as properties: the names of its blend shapes, then each surface as a dictionary with the server's packed data.
#include "core/object/class_db.h"
#include "scene/materials/material.h"
#include "scene/meshes/array_mesh.h"

// For editing, "surface_1/name" and "surface_1/material" name parts of "surfaces/0".
static int get_edited_surface(const String &p_name) { return p_name.substr(8, p_name.find("/") - 8).to_int() - 1; }

// Takes the parts in the order in which `_get_property_list` gives them: the names of the blend
// shapes first, as they belong before the first surface, then the surfaces by number. False means
// that the property isn't known or its data is no good.
bool ArrayMesh::_set(const StringName &p_name, const Variant &p_value) {
	const String name = p_name;
	if (name == "blend_shape/names") {
		const PoolVector<String> names = p_value;
		for (const String &blend_shape : names.read()) {
			add_blend_shape(blend_shape);
		}
		return true;
	}
	if (name == "blend_shape/mode") {
		set_blend_shape_mode(BlendShapeMode(int(p_value)));
		return true;
	}
	// The surface's number stands between the underscore and the slash, and counts from 1:
	// "surface_12/name" is surface 11. The stored "surfaces/0" has an "s" in place of the
	// underscore, and goes on below.
	if (name.begins_with("surface_")) {
		if (name.find("/") < 0) {
			return false;
		}
		const String what = name.get_slicec('/', 1);
		if (what == "material") {
			surface_set_material(get_edited_surface(name), p_value);
		} else if (what == "name") {
			surface_set_name(get_edited_surface(name), p_value);
		}
		return true;
	}
	// One after the other.
	const int idx = surfaces.size();
	// Only the next surface is taken: with two here, just "surfaces/2". So a surface can't be
	// replaced this way, and one that fails keeps out those after it.
	if (!name.begins_with("surfaces") || name.get_slicec('/', 1).to_int() != idx) {
		return false;
	}

	Dictionary d = p_value;
	FAIL_IF_V(!d.has("primitive"), false);
	const int64_t primitive = d["primitive"];
	FAIL_INDEX_V(primitive, VisualServer::PRIMITIVE_MAX, false);
	if (d.has("arrays")) {
		// A form from long ago.
		FAIL_IF_V(!d.has("morph_arrays"), false);
		add_surface_from_arrays(PrimitiveType(primitive), d["arrays"], d["morph_arrays"]);
		// `add_surface_from_arrays` returns nothing, so the count tells whether it worked.
		// Otherwise the material and name below would go to a surface that isn't there.
		if (surfaces.size() == idx) {
			return false;
		}
	} else if (d.has("array_data")) {
		const PoolVector<uint8_t> array_data = d["array_data"];
		const PoolVector<uint8_t> array_index_data = d.get("array_index_data", PoolVector<uint8_t>());
		FAIL_IF_V(!d.has("format"), false);
		const uint32_t format = int64_t(d["format"]);
		FAIL_IF_V(!d.has("vertex_count"), false);
		const int64_t vertex_count = d["vertex_count"];
		const int64_t index_count = d.get("index_count", 0);
		// A vertex or an index takes at least a byte, so a count above the number of bytes is
		// surely wrong. This also keeps both within an int; the server judges the rest below.
		FAIL_IF_V(vertex_count < 1 || vertex_count > array_data.size(), false);
		FAIL_IF_V(index_count < 0 || index_count > array_index_data.size(), false);

		Vector<PoolVector<uint8_t>> shapes;
		for (const Variant &shape : Array(d.get("blend_shape_data", Array()))) {
			shapes.push_back(shape);
		}
		FAIL_IF_V(!d.has("aabb"), false);
		Vector<AABB> bone_aabb;
		for (const Variant &box : Array(d.get("skeleton_aabb", Array()))) {
			bone_aabb.push_back(box);
		}

		VisualServer *server = VisualServer::get_singleton();
		const VisualServer::PrimitiveType server_primitive = VisualServer::PrimitiveType(primitive);
		// A mesh without blend shapes passes with no `blend_shape_data`, as 0 equals 0.
		FAIL_IF_V(shapes.size() != blend_shapes.size(), false, "A surface has arrays for each blend shape of its mesh.");
		if (!server->mesh_is_surface_valid(format, server_primitive, array_data, vertex_count, array_index_data, index_count, shapes)) {
			return false;
		}
		// The server's list and `surfaces` must grow together, since one index serves for both.
		server->mesh_add_surface(mesh, format, server_primitive, Array(), array_data, vertex_count, array_index_data, index_count,
				d["aabb"], shapes, bone_aabb);
		_record_surface(d["aabb"], format & ARRAY_FLAG_USE_2D_VERTICES);
	} else {
		FAIL_NOW_V(false);
	}

	// `idx` was the count before the surface was added, so now it is the number of the new one.
	if (d.has("material")) {
		surface_set_material(idx, d["material"]);
	}
	if (d.has("name")) {
		surface_set_name(idx, d["name"]);
	}
	return true;
}

// Packs what `_set` needs to add the surface again. The bytes, counts and boxes come from the
// server, the material and name from this object.
Dictionary ArrayMesh::_get_stored_surface(int p_idx) const {
	VisualServer *server = VisualServer::get_singleton();
	Dictionary d;
	d["array_data"] = server->mesh_surface_get_array(mesh, p_idx);
	d["hvk_array"] = server->hvk_mesh_surface_get_array(mesh, p_idx);
	d["vertex_count"] = server->mesh_surface_get_array_len(mesh, p_idx);
	d["array_index_data"] = server->mesh_surface_get_index_array(mesh, p_idx);
	d["index_count"] = server->mesh_surface_get_array_index_len(mesh, p_idx);
	d["primitive"] = server->mesh_surface_get_primitive_type(mesh, p_idx);
	d["format"] = server->mesh_surface_get_format(mesh, p_idx);
	d["aabb"] = server->mesh_surface_get_aabb(mesh, p_idx);

	Array skeleton_aabb;
	for (const AABB &box : server->mesh_surface_get_skeleton_aabb(mesh, p_idx)) {
		skeleton_aabb.push_back(box);
	}
	d["skeleton_aabb"] = skeleton_aabb;
	Array blend_shape_data;
	for (const PoolVector<uint8_t> &shape : server->mesh_surface_get_blend_shapes(mesh, p_idx)) {
		blend_shape_data.push_back(shape);
	}
	d["blend_shape_data"] = blend_shape_data;

	// Material and name are left out when unset; `_set` then leaves the new surface without them.
	if (surfaces[p_idx].material.is_valid()) {
		d["material"] = surfaces[p_idx].material;
	}
	if (!surfaces[p_idx].name.empty()) {
		d["name"] = surfaces[p_idx].name;
	}
	return d;
}

bool ArrayMesh::_get(const StringName &p_name, Variant &r_value) const {
	// `_get_property_list` lists nothing in this case either, so the surfaces aren't saved.
	if (hides_stored_form()) {
		return false;
	}
	const String name = p_name;
	if (name == "blend_shape/names") {
		PoolVector<String> names;
		for (const StringName &blend_shape : blend_shapes) {
			names.push_back(blend_shape);
		}
		r_value = names;
		return true;
	}
	if (name == "blend_shape/mode") {
		// In force; this object's own may never have been told to the server.
		r_value = VisualServer::get_singleton()->mesh_get_blend_shape_mode(mesh);
		return true;
	}
	if (name.begins_with("surface_")) {
		if (name.find("/") < 0) {
			return false;
		}
		const String what = name.get_slicec('/', 1);
		if (what == "material") {
			r_value = surface_get_material(get_edited_surface(name));
		} else if (what == "name") {
			r_value = surface_get_name(get_edited_surface(name));
		}
		return true;
	}
	if (!name.begins_with("surfaces")) {
		return false;
	}
	// Unlike in `_set`, each surface that exists can be asked for, in whatever order.
	const int idx = name.get_slicec('/', 1).to_int();
	FAIL_INDEX_V(idx, surfaces.size(), false);
	r_value = _get_stored_surface(idx);
	return true;
}

void ArrayMesh::_get_property_list(List<PropertyInfo> *p_list) const {
	if (hides_stored_form()) {
		return;
	}
	if (!blend_shapes.empty()) {
		p_list->push_back(PropertyInfo(Variant::POOL_STRING_ARRAY, "blend_shape/names", PROPERTY_HINT_NONE, "",
				PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL));
		// The order in the hint gives the values, so Normalized is 0 and Relative 1.
		p_list->push_back(PropertyInfo(Variant::INT, "blend_shape/mode", PROPERTY_HINT_ENUM, "Normalized,Relative"));
	}
	// Each surface appears twice: whole as "surfaces/0" for storage, hidden from the editor, and
	// in parts as "surface_1/name" and "surface_1/material" for the editor alone, as the stored
	// dictionary already has both. The numbers must rise, since `_set` takes only the next.
	for (int i = 0; i < surfaces.size(); ++i) {
		const String edited = "surface_" + itos(i + 1);
		p_list->push_back(PropertyInfo(Variant::DICTIONARY, "surfaces/" + itos(i), PROPERTY_HINT_NONE, "",
				PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL | PROPERTY_USAGE_BIT_27));
		p_list->push_back(
				PropertyInfo(Variant::STRING, edited + "/name", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_EDITOR | PROPERTY_USAGE_BIT_27));
		p_list->push_back(PropertyInfo(Variant::OBJECT, edited + "/material", PROPERTY_HINT_RESOURCE_TYPE,
				surfaces[i].is_2d ? "ShaderMaterial,CanvasItemMaterial" : "ShaderMaterial,SpatialMaterial",
				PROPERTY_USAGE_EDITOR | PROPERTY_USAGE_BIT_27));
	}
}
