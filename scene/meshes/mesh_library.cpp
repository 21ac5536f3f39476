/*
 * Keeps numbered items in a sorted map and tells others when they change. Setters check the
 * number, store the value and send a notice: mesh, shapes and navigation data go through
 * _notify_all, which reaches the owners too, while name and preview only emit the changed signal.
 * For files and the editor, _set and _get take property names apart and call the same setters and
 * getters, and _get_property_list names the properties that exist. Shapes have two forms, a list
 * of ShapeData in C++ and a flat array for scripts and files.
 */
#include "scene/meshes/mesh_library.h"

#include "core/object/class_db.h"
#include "scene/materials/material.h"

static String tell_missing(int p_item) { return "Requested for nonexistent MeshLibrary item '" + itos(p_item) + "'."; }

// Grid maps first: they make their cells anew.
void MeshLibrary::_notify_all() {
	notify_change_to_owners();
	emit_changed();
}

// Sends no notice; the first one comes from the setter that fills the item.
void MeshLibrary::create_item(int p_item) {
	FAIL_IF(p_item < 0);
	FAIL_IF(item_map.has(p_item));
	// Here operator[] adds the entry. The setters below therefore ask has first: a wrong number
	// would otherwise make a new item.
	item_map[p_item] = Item();
}

void MeshLibrary::remove_item(int p_item) {
	FAIL_IF(!item_map.has(p_item), tell_missing(p_item));
	item_map.erase(p_item);
	_notify_all();
}

// One notice for the whole library, not one for each item.
void MeshLibrary::clear() {
	item_map.clear();
	_notify_all();
}

// The list is built anew for each call, so a caller may remove items while going through it.
Vector<int> MeshLibrary::get_item_list() const {
	Vector<int> items;
	for (const auto *E = item_map.front(); E; E = E->next()) {
		items.push_back(E->key());
	}
	return items;
}

// Looks at the items one after another. Names need not be unique, as set_item_name doesn't compare
// them.
int MeshLibrary::find_item_by_name(const String &p_name) const {
	for (const auto *E = item_map.front(); E; E = E->next()) {
		if (E->get().name == p_name) {
			return E->key();
		}
	}
	return -1;
}

// One above the highest number, so gaps stay: 0, 1 and 5 give 6. An empty library gives 0. After
// INT32_MAX there is no next number, and the -1 is one that create_item refuses.
int MeshLibrary::get_last_unused_item_id() const {
	const int last = item_map.empty() ? -1 : item_map.back()->key();
	return last == INT32_MAX ? -1 : last + 1;
}

void MeshLibrary::set_item_name(int p_item, const String &p_name) {
	FAIL_IF(!item_map.has(p_item), tell_missing(p_item));
	item_map[p_item].name = p_name;
	// Owners are not told, so a new name doesn't make grid maps build their cells again.
	emit_changed();
}

String MeshLibrary::get_item_name(int p_item) const {
	FAIL_IF_V(!item_map.has(p_item), "", tell_missing(p_item));
	return item_map[p_item].name;
}

// A null reference is stored like any other and takes the mesh off the item.
void MeshLibrary::set_item_mesh(int p_item, const Ref<Mesh> &p_mesh) {
	FAIL_IF(!item_map.has(p_item), tell_missing(p_item));
	item_map[p_item].mesh = p_mesh;
	_notify_all();
}

Ref<Mesh> MeshLibrary::get_item_mesh(int p_item) const {
	FAIL_IF_V(!item_map.has(p_item), Ref<Mesh>(), tell_missing(p_item));
	return item_map[p_item].mesh;
}

// Replaces the whole list. Null shapes are left out earlier, in _set_item_shapes, not here.
void MeshLibrary::set_item_shapes(int p_item, const Vector<ShapeData> &p_shapes) {
	FAIL_IF(!item_map.has(p_item), tell_missing(p_item));
	item_map[p_item].shapes = p_shapes;
	_notify_all();
}

// Changing the returned list does not change the item. That takes a call of set_item_shapes, which
// also sends the notices.
Vector<MeshLibrary::ShapeData> MeshLibrary::get_item_shapes(int p_item) const {
	FAIL_IF_V(!item_map.has(p_item), Vector<ShapeData>(), tell_missing(p_item));
	return item_map[p_item].shapes;
}

// Like a name, a preview only emits the changed signal.
void MeshLibrary::set_item_preview(int p_item, const Ref<Texture> &p_preview) {
	FAIL_IF(!item_map.has(p_item), tell_missing(p_item));
	item_map[p_item].preview = p_preview;
	emit_changed();
}

Ref<Texture> MeshLibrary::get_item_preview(int p_item) const {
	FAIL_IF_V(!item_map.has(p_item), Ref<Texture>(), tell_missing(p_item));
	return item_map[p_item].preview;
}

// Sends its own notices even if the navigation mesh is set right after. Mesh, shapes, navigation
// mesh and this transform set one by one make four rounds for the owners.
void MeshLibrary::set_item_navmesh_transform(int p_item, const Transform &p_transform) {
	FAIL_IF(!item_map.has(p_item), tell_missing(p_item));
	item_map[p_item].navmesh_transform = p_transform;
	_notify_all();
}

// An unknown number gives the default transform, the same as an item that was never given one. Ask
// has_item to tell them apart.
Transform MeshLibrary::get_item_navmesh_transform(int p_item) const {
	FAIL_IF_V(!item_map.has(p_item), Transform(), tell_missing(p_item));
	return item_map[p_item].navmesh_transform;
}

void MeshLibrary::set_item_navmesh(int p_item, const Ref<NavigationMesh> &p_navmesh) {
	FAIL_IF(!item_map.has(p_item), tell_missing(p_item));
	item_map[p_item].navmesh = p_navmesh;
	_notify_all();
}

Ref<NavigationMesh> MeshLibrary::get_item_navmesh(int p_item) const {
	FAIL_IF_V(!item_map.has(p_item), Ref<NavigationMesh>(), tell_missing(p_item));
	return item_map[p_item].navmesh;
}

// Two entries make one shape: an array of 4 gives 2 shapes. An odd length is refused as a whole,
// and the item keeps the shapes it had.
void MeshLibrary::_set_item_shapes(int p_item, const Array &p_shapes) {
	FAIL_IF(p_shapes.size() & 1);
	Vector<ShapeData> shapes;
	for (int i = 0; i < p_shapes.size(); i += 2) {
		// An entry that holds no shape is skipped together with its transform, so the pairs after
		// it stay matched.
		if (const Ref<Shape> shape = p_shapes[i]; shape.is_valid()) {
			shapes.push_back({ shape, p_shapes[i + 1] });
		}
	}
	set_item_shapes(p_item, shapes);
}

// Writes the pairs in the order in which _set_item_shapes reads them, so the result can be handed
// back unchanged.
Array MeshLibrary::_get_item_shapes(int p_item) const {
	Array shapes;
	for (const ShapeData &shape : get_item_shapes(p_item)) {
		shapes.push_back(shape.shape);
		shapes.push_back(shape.local_transform);
	}
	return shapes;
}

// "item/3/mesh"
bool MeshLibrary::_set(const StringName &p_name, const Variant &p_value) {
	const String name = p_name;
	// False tells the caller that the property is not one of these.
	if (!name.begins_with("item/")) {
		return false;
	}
	const int idx = name.get_slicec('/', 1).to_int();
	const String what = name.get_slicec('/', 2);
	// An item comes into being with the first of its properties, whichever that is. A file
	// therefore needs no separate list of numbers.
	if (!item_map.has(idx)) {
		create_item(idx);
	}
	if (what == "name") {
		set_item_name(idx, p_value);
	} else if (what == "mesh") {
		set_item_mesh(idx, p_value);
	} else if (what == "shape") {
		// A form from long ago.
		set_item_shapes(idx, { ShapeData{ p_value, Transform() } });
	} else if (what == "shapes") {
		_set_item_shapes(idx, p_value);
	} else if (what == "preview") {
		set_item_preview(idx, p_value);
	} else if (what == "navmesh") {
		set_item_navmesh(idx, p_value);
	} else if (what == "navmesh_transform") {
		set_item_navmesh_transform(idx, p_value);
	} else {
		return false;
	}
	return true;
}

bool MeshLibrary::_get(const StringName &p_name, Variant &r_value) const {
	const String name = p_name;
	const int idx = name.get_slicec('/', 1).to_int();
	const String what = name.get_slicec('/', 2);
	if (!item_map.has(idx) && !name.begins_with("item/")) {
		return false;
	}
	// Reading, unlike _set, does not create the item.
	FAIL_IF_V(!item_map.has(idx), false);
	if (what == "name") {
		r_value = get_item_name(idx);
	} else if (what == "mesh") {
		r_value = get_item_mesh(idx);
	} else if (what == "shapes") {
		// The single "shape" that _set still takes has no counterpart here; what came in that way
		// goes out as "shapes".
		r_value = _get_item_shapes(idx);
	} else if (what == "navmesh") {
		r_value = get_item_navmesh(idx);
	} else if (what == "navmesh_transform") {
		r_value = get_item_navmesh_transform(idx);
	} else if (what == "preview") {
		r_value = get_item_preview(idx);
	} else {
		return false;
	}
	return true;
}

// Each item lists six properties, so two items give twelve. The names must match those in _set and
// _get, or a value would be listed but not read back.
void MeshLibrary::_get_property_list(List<PropertyInfo> *p_list) const {
	for (int item : get_item_list()) {
		const String prefix = "item/" + itos(item) + "/";
		p_list->push_back(PropertyInfo(Variant::STRING, prefix + "name"));
		p_list->push_back(PropertyInfo(Variant::OBJECT, prefix + "mesh", PROPERTY_HINT_RESOURCE_TYPE, "Mesh"));
		p_list->push_back(PropertyInfo(Variant::ARRAY, prefix + "shapes"));
		p_list->push_back(PropertyInfo(Variant::OBJECT, prefix + "navmesh", PROPERTY_HINT_RESOURCE_TYPE, "NavigationMesh"));
		p_list->push_back(PropertyInfo(Variant::TRANSFORM, prefix + "navmesh_transform"));
		p_list->push_back(PropertyInfo(Variant::OBJECT, prefix + "preview", PROPERTY_HINT_RESOURCE_TYPE, "Texture",
				PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_EDITOR_HELPER));
	}
}

void MeshLibrary::_bind_methods() {
	ClassDB::bind_method({ "create_item", "id" }, &MeshLibrary::create_item);
	ClassDB::bind_method({ "set_item_name", "id", "name" }, &MeshLibrary::set_item_name);
	ClassDB::bind_method({ "set_item_mesh", "id", "mesh" }, &MeshLibrary::set_item_mesh);
	ClassDB::bind_method({ "set_item_navmesh", "id", "navmesh" }, &MeshLibrary::set_item_navmesh);
	ClassDB::bind_method({ "set_item_navmesh_transform", "id", "navmesh" }, &MeshLibrary::set_item_navmesh_transform);
	// Scripts get the flat array, because ShapeData is a plain C++ struct that they have no type
	// for. The getter is bound in the same way.
	ClassDB::bind_method({ "set_item_shapes", "id", "shapes" }, &MeshLibrary::_set_item_shapes);
	ClassDB::bind_method({ "set_item_preview", "id", "texture" }, &MeshLibrary::set_item_preview);
	ClassDB::bind_method({ "get_item_name", "id" }, &MeshLibrary::get_item_name);
	ClassDB::bind_method({ "get_item_mesh", "id" }, &MeshLibrary::get_item_mesh);
	ClassDB::bind_method({ "get_item_navmesh", "id" }, &MeshLibrary::get_item_navmesh);
	ClassDB::bind_method({ "get_item_navmesh_transform", "id" }, &MeshLibrary::get_item_navmesh_transform);
	ClassDB::bind_method({ "get_item_shapes", "id" }, &MeshLibrary::_get_item_shapes);
	ClassDB::bind_method({ "get_item_preview", "id" }, &MeshLibrary::get_item_preview);
	ClassDB::bind_method({ "remove_item", "id" }, &MeshLibrary::remove_item);
	ClassDB::bind_method({ "find_item_by_name", "name" }, &MeshLibrary::find_item_by_name);
	ClassDB::bind_method({ "clear" }, &MeshLibrary::clear);
	ClassDB::bind_method({ "get_item_list" }, &MeshLibrary::get_item_list);
	ClassDB::bind_method({ "get_last_unused_item_id" }, &MeshLibrary::get_last_unused_item_id);
}
