/*
 * Holds one cube texture of the rendering server and fills it side by side. The texture is created
 * empty with the object; the first call of set_side allocates it with that image's size and format
 * and the flags set so far. From then on side_valid tells which sides can be read back and that
 * new flags go straight to the server. Saved sides come in and go out through _set and _get under
 * their property names.
 */
#include "scene/textures/cube_map.h"

#include "core/object/class_db.h"

// The place in this list is the number in Side, so both must keep the same order: "side/top" is at
// 3, as is SIDE_TOP.
static constexpr const char *SIDE_PROPERTIES[] = { "side/left", "side/right", "side/bottom", "side/top", "side/front", "side/back" };

static int find_side(const StringName &p_name) {
	for (int i = 0; i < 6; ++i) {
		if (p_name == SIDE_PROPERTIES[i]) {
			return i;
		}
	}
	return -1;
}

CubeMap::CubeMap() {
	if (VisualServer *server = VisualServer::get_singleton()) {
		cube_texture = server->texture_create();
	}
}

CubeMap::~CubeMap() {
	// The server is asked for again, as it may be gone by the time the last cube map is.
	if (VisualServer *server = VisualServer::get_singleton(); server && cube_texture.is_valid()) {
		server->free(cube_texture);
	}
}

bool CubeMap::_is_allocated() const {
	// One side is enough, as all six are allocated together.
	return std::any_of(std::begin(side_valid), std::end(side_valid), [](bool p_is_valid) { return p_is_valid; });
}

void CubeMap::set_side(Side p_side, const Ref<Image> &p_image) {
	FAIL_IF(p_image.is_null());
	FAIL_IF(p_image->is_empty());
	FAIL_INDEX(p_side, 6);
	VisualServer *server = VisualServer::get_singleton();
	// Must be asked before side_valid is set below, or the first image would find the texture
	// allocated already and go into one without size or format.
	if (!_is_allocated()) {
		format = p_image->get_format();
		width = p_image->get_width();
		height = p_image->get_height();
		server->texture_allocate(cube_texture, width, height, 0, format, VisualServer::TEXTURE_TYPE_CUBEMAP, flags);
	}
	// The side's number is handed to the server unchanged, so the two enums have to agree.
	static_assert(int(SIDE_BACK) == int(VisualServer::CUBEMAP_BACK));
	server->texture_set_data(cube_texture, p_image, p_side);
	side_valid[p_side] = true;
}

Ref<Image> CubeMap::get_side(Side p_side) const {
	FAIL_INDEX_V(p_side, 6, Ref<Image>());
	// No image is kept here; it is fetched from the server on each call.
	return side_valid[p_side] ? VisualServer::get_singleton()->texture_get_data(cube_texture, p_side) : Ref<Image>();
}

void CubeMap::set_flags(uint32_t p_flags) {
	flags = p_flags;
	// Before the first side there is nothing to apply them to. They wait in the member until
	// set_side allocates.
	if (_is_allocated()) {
		VisualServer::get_singleton()->texture_set_flags(cube_texture, flags);
	}
}

bool CubeMap::try_set_path(const String &p_path, bool p_take_over) {
	// Without a texture, only the resource itself takes the path.
	if (cube_texture.is_valid()) {
		VisualServer::get_singleton()->texture_set_path(cube_texture, p_path);
	}
	return Resource::try_set_path(p_path, p_take_over);
}

bool CubeMap::_set(const StringName &p_name, const Variant &p_value) {
	if (const int side = find_side(p_name); side >= 0) {
		// A null image is refused in set_side, but the name still counts as handled and the result
		// is true.
		set_side(Side(side), p_value);
	} else if (p_name == "storage") {
		storage = Storage(int(p_value));
	} else if (p_name == "lossy_quality") {
		lossy_storage_quality = p_value;
	} else {
		return false;
	}
	return true;
}

bool CubeMap::_get(const StringName &p_name, Variant &r_value) const {
	if (const int side = find_side(p_name); side >= 0) {
		r_value = get_side(Side(side));
	} else if (p_name == "storage") {
		r_value = int(storage);
	} else if (p_name == "lossy_quality") {
		r_value = lossy_storage_quality;
	} else {
		return false;
	}
	return true;
}

void CubeMap::_get_property_list(List<PropertyInfo> *p_list) const {
	// Only the sides need listing here, as the storage settings and flags are bound as properties
	// below.
	for (const char *name : SIDE_PROPERTIES) {
		p_list->push_back(PropertyInfo(Variant::OBJECT, name, PROPERTY_HINT_RESOURCE_TYPE, "Image"));
	}
}

void CubeMap::_bind_methods() {
	ClassDB::bind_method({ "get_width" }, &CubeMap::get_width);
	ClassDB::bind_method({ "get_height" }, &CubeMap::get_height);
	ClassDB::bind_method({ "set_flags", "flags" }, &CubeMap::set_flags);
	ClassDB::bind_method({ "get_flags" }, &CubeMap::get_flags);
	ClassDB::bind_method({ "set_side", "side", "image" }, &CubeMap::set_side);
	ClassDB::bind_method({ "get_side", "side" }, &CubeMap::get_side);
	ClassDB::bind_method({ "set_storage", "mode" }, &CubeMap::set_storage);
	ClassDB::bind_method({ "get_storage" }, &CubeMap::get_storage);
	ClassDB::bind_method({ "set_lossy_storage_quality", "quality" }, &CubeMap::set_lossy_storage_quality);
	ClassDB::bind_method({ "get_lossy_storage_quality" }, &CubeMap::get_lossy_storage_quality);

	BIND_PROPERTY(PropertyInfo(Variant::INT, "flags", PROPERTY_HINT_FLAGS, "Mipmaps,Repeat,Filter"), "set_flags", "get_flags");
	// The names follow the order of Storage: 0 is raw, 1 lossy, 2 lossless.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "storage_mode", PROPERTY_HINT_ENUM, "Raw,Lossy Compressed,Lossless Compressed"), "set_storage",
			"get_storage");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "lossy_storage_quality"), "set_lossy_storage_quality", "get_lossy_storage_quality");

	BIND_ENUM_CONSTANT(STORAGE_RAW);
	BIND_ENUM_CONSTANT(STORAGE_COMPRESS_LOSSY);
	BIND_ENUM_CONSTANT(STORAGE_COMPRESS_LOSSLESS);
	BIND_ENUM_CONSTANT(SIDE_LEFT);
	BIND_ENUM_CONSTANT(SIDE_RIGHT);
	BIND_ENUM_CONSTANT(SIDE_BOTTOM);
	BIND_ENUM_CONSTANT(SIDE_TOP);
	BIND_ENUM_CONSTANT(SIDE_FRONT);
	BIND_ENUM_CONSTANT(SIDE_BACK);
	BIND_ENUM_CONSTANT(FLAG_MIPMAPS);
	BIND_ENUM_CONSTANT(FLAG_REPEAT);
	BIND_ENUM_CONSTANT(FLAG_FILTER);
	BIND_ENUM_CONSTANT(FLAGS_DEFAULT);
}
