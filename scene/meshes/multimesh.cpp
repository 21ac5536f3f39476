/*
 * Wraps a multimesh of the rendering server: the object owns the server's handle, remembers mesh,
 * formats and counts, and passes everything about single instances on. Formats are merely noted
 * until set_instance_count allocates with them, so they come first, then the count, then the
 * instances. For files, the underscored methods pack the instances into arrays and unpack them
 * again, with one server call for each instance. Except in the constructor and destructor, the
 * methods that call the server expect it to exist.
 */
#include "scene/meshes/multimesh.h"

#include "core/object/class_db.h"

// The class registry makes multimeshes, too, to look at their defaults, and may do so without servers.
MultiMesh::MultiMesh() {
	if (VisualServer *server = VisualServer::get_singleton()) {
		multimesh = server->multimesh_create();
	}
}

MultiMesh::~MultiMesh() {
	// Both tests are needed: an object made without a server has an empty handle, and the server
	// may be gone before an object that has one.
	if (VisualServer *server = VisualServer::get_singleton(); server && multimesh.is_valid()) {
		server->free(multimesh);
	}
}

// The server is given just the handle. The reference kept in mesh holds the mesh alive while the
// server draws with it.
void MultiMesh::set_mesh(const Ref<Mesh> &p_mesh) {
	mesh = p_mesh;
	// An empty handle stands for no mesh.
	VisualServer::get_singleton()->multimesh_set_mesh(multimesh, mesh.is_valid() ? mesh->get_rid() : RID());
}

// Only noted here; the server learns of it in set_instance_count. To change it later, set the
// count to 0, then the format, then the count again and fill in the instances anew.
void MultiMesh::set_transform_format(TransformFormat p_format) {
	FAIL_IF(instance_count > 0);
	transform_format = p_format;
}

// Waits for set_instance_count like the transform format, and is refused under the same condition.
void MultiMesh::set_color_format(ColorFormat p_format) {
	FAIL_IF(instance_count > 0);
	color_format = p_format;
}

// The three formats don't depend on each other, so their order among themselves is free.
void MultiMesh::set_custom_data_format(CustomDataFormat p_format) {
	FAIL_IF(instance_count > 0);
	custom_data_format = p_format;
}

// Allocates anew on each call, even for the number it already has, so what the instances held must
// be set again afterwards. Zero is allowed and makes the formats changeable again.
void MultiMesh::set_instance_count(int p_count) {
	FAIL_IF(p_count < 0);
	VisualServer *server = VisualServer::get_singleton();
	// The casts hold because the enums in the header take their values from those of the server.
	server->multimesh_allocate(multimesh, p_count, VisualServer::MultimeshTransformFormat(transform_format),
			VisualServer::MultimeshColorFormat(color_format), VisualServer::MultimeshCustomDataFormat(custom_data_format));
	// Not as many as asked for when they don't fit into memory.
	instance_count = server->multimesh_get_instance_count(multimesh);
}

// -1 passes and -2 is refused. There is no upper check against instance_count here, and
// set_instance_count leaves this number alone: 200 stays 200 when the count changes.
void MultiMesh::set_visible_instance_count(int p_count) {
	FAIL_IF(p_count < -1);
	VisualServer::get_singleton()->multimesh_set_visible_instances(multimesh, p_count);
	visible_instance_count = p_count;
}

// The number of the instance goes to the server unchecked, here and in the other methods for
// single instances.
void MultiMesh::set_instance_transform(int p_instance, const Transform &p_transform) {
	VisualServer::get_singleton()->multimesh_instance_set_transform(multimesh, p_instance, p_transform);
}

// Meant for TRANSFORM_2D. The format is not compared here; the array methods below do that before
// they call this.
void MultiMesh::set_instance_transform_2d(int p_instance, const Transform2D &p_transform) {
	VisualServer::get_singleton()->multimesh_instance_set_transform_2d(multimesh, p_instance, p_transform);
}

// Asks the server, as no copy is kept on this side.
Transform MultiMesh::get_instance_transform(int p_instance) const {
	return VisualServer::get_singleton()->multimesh_instance_get_transform(multimesh, p_instance);
}

Transform2D MultiMesh::get_instance_transform_2d(int p_instance) const {
	return VisualServer::get_singleton()->multimesh_instance_get_transform_2d(multimesh, p_instance);
}

// Needs a colour format that was chosen before the instances were allocated.
void MultiMesh::set_instance_color(int p_instance, const Color &p_color) {
	VisualServer::get_singleton()->multimesh_instance_set_color(multimesh, p_instance, p_color);
}

Color MultiMesh::get_instance_color(int p_instance) const {
	return VisualServer::get_singleton()->multimesh_instance_get_color(multimesh, p_instance);
}

// The Color is a carrier for four free numbers, whose meaning is up to the shader.
void MultiMesh::set_instance_custom_data(int p_instance, const Color &p_custom_data) {
	VisualServer::get_singleton()->multimesh_instance_set_custom_data(multimesh, p_instance, p_custom_data);
}

Color MultiMesh::get_instance_custom_data(int p_instance) const {
	return VisualServer::get_singleton()->multimesh_instance_get_custom_data(multimesh, p_instance);
}

// The length follows from the formats: 3D places with byte colours and float custom values take 12
// + 1 + 4 = 17 numbers, so 100 instances need 1700. It is not checked on this side.
void MultiMesh::set_as_bulk_array(const PoolVector<float> &p_array) {
	VisualServer::get_singleton()->multimesh_set_as_bulk_array(multimesh, p_array);
}

// The server works this out, since it holds the transforms.
AABB MultiMesh::get_aabb() const { return VisualServer::get_singleton()->multimesh_get_aabb(multimesh); }

// Files can hold a property for each of the two transform formats, and the one that doesn't fit is
// empty. It is passed over without a report, as it is no mistake.
void MultiMesh::_set_transform_array(const PoolVector<Vector3> &p_array) {
	if (transform_format != TRANSFORM_3D) {
		return;
	}
	const int len = p_array.size();
	// Four vectors for each instance: ten instances need 40. With fewer the loop would read behind
	// the end.
	FAIL_IF((len / 4) != instance_count);
	const PoolVector<Vector3>::Read read = p_array.read();
	for (int i = 0; i < instance_count; ++i) {
		// Instance 2 starts at 8: vectors 8 to 10 are the rows of its basis, 11 is its origin.
		const Vector3 *rows = read.ptr() + i * 4;
		Transform transform;
		transform.basis.elements[0] = rows[0];
		transform.basis.elements[1] = rows[1];
		transform.basis.elements[2] = rows[2];
		transform.origin = rows[3];
		set_instance_transform(i, transform);
	}
}

// Empty for a 2D multimesh, and also when there is no memory for the array.
PoolVector<Vector3> MultiMesh::_get_transform_array() const {
	PoolVector<Vector3> array;
	if (transform_format != TRANSFORM_3D || array.resize(instance_count * 4) != OK) {
		return array;
	}
	// Taken after the resize, so that it points to the final storage.
	const PoolVector<Vector3>::Write write = array.write();
	for (int i = 0; i < instance_count; ++i) {
		const Transform transform = get_instance_transform(i);
		Vector3 *rows = write.ptr() + i * 4;
		// Same order as in _set_transform_array; a change in one needs the same change in the
		// other, and files already saved would be read wrongly.
		rows[0] = transform.basis.elements[0];
		rows[1] = transform.basis.elements[1];
		rows[2] = transform.basis.elements[2];
		rows[3] = transform.origin;
	}
	return array;
}

// The 2D counterpart, with three vectors for each instance instead of four. A 3D multimesh passes
// over it silently.
void MultiMesh::_set_transform_2d_array(const PoolVector<Vector2> &p_array) {
	if (transform_format != TRANSFORM_2D) {
		return;
	}
	const int len = p_array.size();
	// Ten instances need 30 vectors.
	FAIL_IF((len / 3) != instance_count);
	const PoolVector<Vector2>::Read read = p_array.read();
	for (int i = 0; i < instance_count; ++i) {
		// Instance 2 starts at 6: the two axes are at 6 and 7, the origin at 8.
		const Vector2 *columns = read.ptr() + i * 3;
		Transform2D transform;
		transform[0] = columns[0];
		transform[1] = columns[1];
		transform[2] = columns[2];
		set_instance_transform_2d(i, transform);
	}
}

// Empty for a 3D multimesh, which _set_transform_2d_array then ignores on loading.
PoolVector<Vector2> MultiMesh::_get_transform_2d_array() const {
	PoolVector<Vector2> array;
	if (transform_format != TRANSFORM_2D || array.resize(instance_count * 3) != OK) {
		return array;
	}
	const PoolVector<Vector2>::Write write = array.write();
	for (int i = 0; i < instance_count; ++i) {
		const Transform2D transform = get_instance_transform_2d(i);
		Vector2 *columns = write.ptr() + i * 3;
		columns[0] = transform[0];
		columns[1] = transform[1];
		columns[2] = transform[2];
	}
	return array;
}

void MultiMesh::_set_color_array(const PoolVector<Color> &p_array) {
	const int len = p_array.size();
	// Without a colour format _get_color_array gives an empty array, so a file may well bring one.
	// It must not count as a wrong length.
	if (len == 0) {
		return;
	}
	// One colour for each instance, so the count has to be set before the colours arrive.
	FAIL_IF(len != instance_count);
	const PoolVector<Color>::Read read = p_array.read();
	for (int i = 0; i < len; ++i) {
		set_instance_color(i, read[i]);
	}
}

// The test for COLOR_NONE keeps it from asking the server for colours that were not allocated.
PoolVector<Color> MultiMesh::_get_color_array() const {
	PoolVector<Color> array;
	if (color_format == COLOR_NONE || array.resize(instance_count) != OK) {
		return array;
	}
	const PoolVector<Color>::Write write = array.write();
	for (int i = 0; i < instance_count; ++i) {
		write[i] = get_instance_color(i);
	}
	return array;
}

// Works like _set_color_array, with the custom values in place of colours: an empty array is
// ignored, another length is refused.
void MultiMesh::_set_custom_data_array(const PoolVector<Color> &p_array) {
	const int len = p_array.size();
	if (len == 0) {
		return;
	}
	FAIL_IF(len != instance_count);
	const PoolVector<Color>::Read read = p_array.read();
	for (int i = 0; i < len; ++i) {
		set_instance_custom_data(i, read[i]);
	}
}

// Empty without a custom data format, which is the case that _set_custom_data_array lets pass.
PoolVector<Color> MultiMesh::_get_custom_data_array() const {
	PoolVector<Color> array;
	if (custom_data_format == CUSTOM_DATA_NONE || array.resize(instance_count) != OK) {
		return array;
	}
	const PoolVector<Color>::Write write = array.write();
	for (int i = 0; i < instance_count; ++i) {
		write[i] = get_instance_custom_data(i);
	}
	return array;
}

void MultiMesh::_bind_methods() {
	ClassDB::bind_method({ "set_mesh", "mesh" }, &MultiMesh::set_mesh);
	ClassDB::bind_method({ "get_mesh" }, &MultiMesh::get_mesh);
	ClassDB::bind_method({ "set_color_format", "format" }, &MultiMesh::set_color_format);
	ClassDB::bind_method({ "get_color_format" }, &MultiMesh::get_color_format);
	ClassDB::bind_method({ "set_custom_data_format", "format" }, &MultiMesh::set_custom_data_format);
	ClassDB::bind_method({ "get_custom_data_format" }, &MultiMesh::get_custom_data_format);
	ClassDB::bind_method({ "set_transform_format", "format" }, &MultiMesh::set_transform_format);
	ClassDB::bind_method({ "get_transform_format" }, &MultiMesh::get_transform_format);
	ClassDB::bind_method({ "set_instance_count", "count" }, &MultiMesh::set_instance_count);
	ClassDB::bind_method({ "get_instance_count" }, &MultiMesh::get_instance_count);
	ClassDB::bind_method({ "set_visible_instance_count", "count" }, &MultiMesh::set_visible_instance_count);
	ClassDB::bind_method({ "get_visible_instance_count" }, &MultiMesh::get_visible_instance_count);
	ClassDB::bind_method({ "set_instance_transform", "instance", "transform" }, &MultiMesh::set_instance_transform);
	ClassDB::bind_method({ "set_instance_transform_2d", "instance", "transform" }, &MultiMesh::set_instance_transform_2d);
	ClassDB::bind_method({ "get_instance_transform", "instance" }, &MultiMesh::get_instance_transform);
	ClassDB::bind_method({ "get_instance_transform_2d", "instance" }, &MultiMesh::get_instance_transform_2d);
	ClassDB::bind_method({ "set_instance_color", "instance", "color" }, &MultiMesh::set_instance_color);
	ClassDB::bind_method({ "get_instance_color", "instance" }, &MultiMesh::get_instance_color);
	ClassDB::bind_method({ "set_instance_custom_data", "instance", "custom_data" }, &MultiMesh::set_instance_custom_data);
	ClassDB::bind_method({ "get_instance_custom_data", "instance" }, &MultiMesh::get_instance_custom_data);
	ClassDB::bind_method({ "set_as_bulk_array", "array" }, &MultiMesh::set_as_bulk_array);
	ClassDB::bind_method({ "get_aabb" }, &MultiMesh::get_aabb);
	// These eight are bound because the properties below find their setters and getters by name.
	// The underscore marks them as not meant for scripts.
	ClassDB::bind_method({ "_set_transform_array" }, &MultiMesh::_set_transform_array);
	ClassDB::bind_method({ "_get_transform_array" }, &MultiMesh::_get_transform_array);
	ClassDB::bind_method({ "_set_transform_2d_array" }, &MultiMesh::_set_transform_2d_array);
	ClassDB::bind_method({ "_get_transform_2d_array" }, &MultiMesh::_get_transform_2d_array);
	ClassDB::bind_method({ "_set_color_array" }, &MultiMesh::_set_color_array);
	ClassDB::bind_method({ "_get_color_array" }, &MultiMesh::_get_color_array);
	ClassDB::bind_method({ "_set_custom_data_array" }, &MultiMesh::_set_custom_data_array);
	ClassDB::bind_method({ "_get_custom_data_array" }, &MultiMesh::_get_custom_data_array);

	// Formats, count, instances: files are read in this order.
	constexpr uint32_t hidden = PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL;
	// The names in the hint stand for 0, 1 and 2, so they have to follow the numbering of the
	// enum.
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "color_format", PROPERTY_HINT_ENUM, "None,Byte,Float"), "set_color_format", "get_color_format");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "transform_format", PROPERTY_HINT_ENUM, "2D,3D"), "set_transform_format", "get_transform_format");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "custom_data_format", PROPERTY_HINT_ENUM, "None,Byte,Float"), "set_custom_data_format",
			"get_custom_data_format");
	// Must come after the three formats, which are refused once there are instances. The editor's
	// range ends at 16384, but larger numbers can be typed in.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "instance_count", PROPERTY_HINT_RANGE, "0,16384,1,or_greater"), "set_instance_count",
			"get_instance_count");
	// Starts at -1, the lowest number that the setter takes.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "visible_instance_count", PROPERTY_HINT_RANGE, "-1,16384,1,or_greater"),
			"set_visible_instance_count", "get_visible_instance_count");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "mesh", PROPERTY_HINT_RESOURCE_TYPE, "Mesh"), "set_mesh", "get_mesh");
	// Hidden properties are saved but not shown in the editor. Of the two transform arrays, the
	// one for the other format is saved empty.
	BIND_PROPERTY(PropertyInfo(Variant::POOL_VECTOR3_ARRAY, "transform_array", PROPERTY_HINT_NONE, "", hidden), "_set_transform_array",
			"_get_transform_array");
	BIND_PROPERTY(PropertyInfo(Variant::POOL_VECTOR2_ARRAY, "transform_2d_array", PROPERTY_HINT_NONE, "", hidden),
			"_set_transform_2d_array", "_get_transform_2d_array");
	// Read before the count, ten colours would meet an instance_count of 0 and be refused.
	BIND_PROPERTY(
			PropertyInfo(Variant::POOL_COLOR_ARRAY, "color_array", PROPERTY_HINT_NONE, "", hidden), "_set_color_array", "_get_color_array");
	BIND_PROPERTY(PropertyInfo(Variant::POOL_COLOR_ARRAY, "custom_data_array", PROPERTY_HINT_NONE, "", hidden), "_set_custom_data_array",
			"_get_custom_data_array");

	// Lets scripts use the formats by name.
	BIND_ENUM_CONSTANT(TRANSFORM_2D);
	BIND_ENUM_CONSTANT(TRANSFORM_3D);
	BIND_ENUM_CONSTANT(COLOR_NONE);
	BIND_ENUM_CONSTANT(COLOR_8BIT);
	BIND_ENUM_CONSTANT(COLOR_FLOAT);
	BIND_ENUM_CONSTANT(CUSTOM_DATA_NONE);
	BIND_ENUM_CONSTANT(CUSTOM_DATA_8BIT);
	BIND_ENUM_CONSTANT(CUSTOM_DATA_FLOAT);
}
