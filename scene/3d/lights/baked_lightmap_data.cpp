/*
 * Keeps what a bake produced. The settings live twice, in fields here and in a capture of the
 * rendering server: each setter stores its value and then passes it on, so that a new capture can
 * be filled from the fields. The octree lives in the capture alone. The users are saved as one
 * flat array and loaded through `add_user`, so that saved data meets the same checks as data from
 * a script.
 */
#include "scene/3d/lights/baked_lightmap_data.h"

#include "core/object/class_db.h"

BakedLightmapData::BakedLightmapData() {
	if (VisualServer *server = VisualServer::get_singleton()) {
		capture = server->lightmap_capture_create();
	}
}

BakedLightmapData::~BakedLightmapData() { _free_capture(); }

void BakedLightmapData::_free_capture() {
	// The destructor may run when the server is gone, or when there never was a capture. `capture`
	// keeps its old value after the free, so whoever lives on has to replace it at once, as
	// `clear_data` does.
	if (VisualServer *server = VisualServer::get_singleton(); server && capture.is_valid()) {
		server->free(capture);
	}
}

void BakedLightmapData::set_bounds(const AABB &p_bounds) {
	bounds = p_bounds;
	VisualServer::get_singleton()->lightmap_capture_set_bounds(capture, bounds);
}

void BakedLightmapData::set_cell_space_transform(const Transform &p_xform) {
	cell_space_transform = p_xform;
	VisualServer::get_singleton()->lightmap_capture_set_octree_cell_transform(capture, cell_space_transform);
}

void BakedLightmapData::set_cell_subdiv(int p_cell_subdiv) {
	cell_subdiv = p_cell_subdiv;
	VisualServer::get_singleton()->lightmap_capture_set_octree_cell_subdiv(capture, cell_subdiv);
}

void BakedLightmapData::set_octree(const PoolVector<uint8_t> &p_octree) {
	// No field remembers the cells, so they are lost with the capture, and `get_octree` has to ask
	// the server for them.
	VisualServer::get_singleton()->lightmap_capture_set_octree(capture, p_octree);
}

PoolVector<uint8_t> BakedLightmapData::get_octree() const { return VisualServer::get_singleton()->lightmap_capture_get_octree(capture); }

void BakedLightmapData::set_energy(float p_energy) {
	energy = p_energy;
	VisualServer::get_singleton()->lightmap_capture_set_energy(capture, energy);
}

void BakedLightmapData::set_interior(bool p_interior) {
	interior = p_interior;
	VisualServer::get_singleton()->lightmap_capture_set_interior(capture, interior);
}

void BakedLightmapData::add_user(
		const NodePath &p_path, const Ref<Resource> &p_lightmap, int p_lightmap_slice, const Rect2 &p_lightmap_uv_rect, int p_instance) {
	FAIL_IF(p_lightmap.is_null(), "It's not a reference to a valid Texture object.");
	// The slice decides which type is needed: -1 asks for a `Texture`, any other number for a
	// `TextureLayered`. A slice of 2 with a plain `Texture` adds no user at all.
	FAIL_IF(p_lightmap_slice == -1 && !Object::cast_to<Texture>(p_lightmap.ptr()));
	FAIL_IF(p_lightmap_slice != -1 && !Object::cast_to<TextureLayered>(p_lightmap.ptr()));
	User user;
	user.path = p_path;
	user.texture = Ref<Texture>(Object::cast_to<Texture>(p_lightmap.ptr()));
	user.layered_texture = Ref<TextureLayered>(Object::cast_to<TextureLayered>(p_lightmap.ptr()));
	user.lightmap_slice = p_lightmap_slice;
	user.lightmap_uv_rect = p_lightmap_uv_rect;
	user.instance = p_instance;
	users.push_back(user);
}

NodePath BakedLightmapData::get_user_path(int p_user) const {
	FAIL_INDEX_V(p_user, users.size(), NodePath());
	return users[p_user].path;
}

Ref<Resource> BakedLightmapData::get_user_lightmap(int p_user) const {
	FAIL_INDEX_V(p_user, users.size(), Ref<Resource>());
	const User &user = users[p_user];
	return user.lightmap_slice == -1 ? Ref<Resource>(user.texture) : Ref<Resource>(user.layered_texture);
}

int BakedLightmapData::get_user_lightmap_slice(int p_user) const {
	FAIL_INDEX_V(p_user, users.size(), -1);
	return users[p_user].lightmap_slice;
}

Rect2 BakedLightmapData::get_user_lightmap_uv_rect(int p_user) const {
	FAIL_INDEX_V(p_user, users.size(), Rect2(0, 0, 1, 1));
	return users[p_user].lightmap_uv_rect;
}

int BakedLightmapData::get_user_instance(int p_user) const {
	FAIL_INDEX_V(p_user, users.size(), -1);
	return users[p_user].instance;
}

void BakedLightmapData::hvk_set_user_path(int p_user, const NodePath &p_path) {
	FAIL_INDEX(p_user, users.size());
	// `Vector` shares its memory with its copies until one is written to. `write` splits them
	// first, so data that got its users in `_take_over` can change a path while the data it came
	// from keeps the old one.
	users.write[p_user].path = p_path;
}

void BakedLightmapData::clear_data() {
	users.clear();
	_free_capture();
	capture = VisualServer::get_singleton()->lightmap_capture_create();
	// Giving the setters this object's own fields changes nothing here, but sends the values to
	// the new capture, which knows none of them yet. The octree can't be sent again: it went with
	// the old capture.
	set_bounds(bounds);
	set_cell_space_transform(cell_space_transform);
	set_cell_subdiv(cell_subdiv);
	set_energy(energy);
	set_interior(interior);
}

void BakedLightmapData::_take_over(const BakedLightmapData &p_from) {
	// Clearing first gives a capture without cells, so an empty octree in `p_from` needs no call
	// below. This object's energy and interior are kept. `p_from` has to be another object: its
	// own users and cells would be gone before they were copied.
	clear_data();
	users = p_from.users;
	set_bounds(p_from.bounds);
	set_cell_space_transform(p_from.cell_space_transform);
	set_cell_subdiv(p_from.cell_subdiv);
	if (const PoolVector<uint8_t> octree = p_from.get_octree(); octree.size() > 0) {
		set_octree(octree);
	}
}

// Before there were slices, path, picture and instance were all.
static bool is_old_user_data(const Array &p_data) {
	// The length alone can't tell the layouts apart: 15 values are five old users or three new
	// ones. The types can: in the new layout the value at 3 is a rectangle, so the second round
	// finds no path there and gives false.
	if (p_data.size() % 3 != 0) {
		return false;
	}
	for (int i = 0; i < p_data.size(); i += 3) {
		if (p_data[i].get_type() != Variant::NODE_PATH || !Object::cast_to<Reference>(p_data[i + 1]) ||
				p_data[i + 2].get_type() != Variant::INT) {
			return false;
		}
	}
	return true;
}

void BakedLightmapData::_set_user_data(const Array &p_data) {
	FAIL_IF(p_data.size() <= 0);
	if (is_old_user_data(p_data)) {
		PRINT_WARNING("Geometry at path " + String(p_data[0]) + " is using old lightmapper data. Please re-bake.");
		for (int i = 0; i < p_data.size(); i += 3) {
			add_user(p_data[i], p_data[i + 1], -1, Rect2(0, 0, 1, 1), p_data[i + 2]);
		}
		return;
	}
	// Checked before the loop, so that an array that was cut short adds no one instead of the
	// first few users.
	FAIL_IF((p_data.size() % 5) != 0);
	for (int i = 0; i < p_data.size(); i += 5) {
		add_user(p_data[i], p_data[i + 1], p_data[i + 2], p_data[i + 3], p_data[i + 4]);
	}
}

Array BakedLightmapData::_get_user_data() const {
	Array data;
	for (const User &user : users) {
		// The order is that of the parameters of `add_user`, and `_set_user_data` reads it back by
		// position, so both have to change together, and saved files depend on it.
		data.push_back(user.path);
		data.push_back(user.lightmap_slice == -1 ? Variant(user.texture) : Variant(user.layered_texture));
		data.push_back(user.lightmap_slice);
		data.push_back(user.lightmap_uv_rect);
		data.push_back(user.instance);
	}
	return data;
}

void BakedLightmapData::_bind_methods() {
	ClassDB::bind_method({ "_set_user_data", "data" }, &BakedLightmapData::_set_user_data);
	ClassDB::bind_method({ "_get_user_data" }, &BakedLightmapData::_get_user_data);
	ClassDB::bind_method({ "set_bounds", "bounds" }, &BakedLightmapData::set_bounds);
	ClassDB::bind_method({ "get_bounds" }, &BakedLightmapData::get_bounds);
	ClassDB::bind_method({ "set_cell_space_transform", "xform" }, &BakedLightmapData::set_cell_space_transform);
	ClassDB::bind_method({ "get_cell_space_transform" }, &BakedLightmapData::get_cell_space_transform);
	ClassDB::bind_method({ "set_cell_subdiv", "cell_subdiv" }, &BakedLightmapData::set_cell_subdiv);
	ClassDB::bind_method({ "get_cell_subdiv" }, &BakedLightmapData::get_cell_subdiv);
	ClassDB::bind_method({ "set_octree", "octree" }, &BakedLightmapData::set_octree);
	ClassDB::bind_method({ "get_octree" }, &BakedLightmapData::get_octree);
	ClassDB::bind_method({ "set_energy", "energy" }, &BakedLightmapData::set_energy);
	ClassDB::bind_method({ "get_energy" }, &BakedLightmapData::get_energy);
	ClassDB::bind_method({ "set_interior", "interior" }, &BakedLightmapData::set_interior);
	ClassDB::bind_method({ "is_interior" }, &BakedLightmapData::is_interior);
	ClassDB::bind_method(
			{ "add_user", "path", "lightmap", "lightmap_slice", "lightmap_uv_rect", "instance" }, &BakedLightmapData::add_user);
	ClassDB::bind_method({ "get_user_count" }, &BakedLightmapData::get_user_count);
	ClassDB::bind_method({ "get_user_path", "user_idx" }, &BakedLightmapData::get_user_path);
	ClassDB::bind_method({ "get_user_lightmap", "user_idx" }, &BakedLightmapData::get_user_lightmap);
	ClassDB::bind_method({ "clear_users" }, &BakedLightmapData::clear_users);
	ClassDB::bind_method({ "clear_data" }, &BakedLightmapData::clear_data);

	// `PROPERTY_USAGE_NOEDITOR` saves a value without showing it in the inspector. Results of the
	// bake have it; energy and interior don't, as they can be changed without baking again.
	BIND_PROPERTY(PropertyInfo(Variant::AABB, "bounds", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR), "set_bounds", "get_bounds");
	BIND_PROPERTY(PropertyInfo(Variant::TRANSFORM, "cell_space_transform", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR),
			"set_cell_space_transform", "get_cell_space_transform");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "cell_subdiv", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR), "set_cell_subdiv",
			"get_cell_subdiv");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "energy", PROPERTY_HINT_RANGE, "0,16,0.01,or_greater"), "set_energy", "get_energy");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "interior"), "set_interior", "is_interior");
	BIND_PROPERTY(
			PropertyInfo(Variant::POOL_BYTE_ARRAY, "octree", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR), "set_octree", "get_octree");
	BIND_PROPERTY(
			PropertyInfo(Variant::ARRAY, "user_data", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL),
			"_set_user_data", "_get_user_data");
}
