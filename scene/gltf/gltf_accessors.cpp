// The binary side of a document: buffers, views of them, and accessors, which say what numbers lie there.
#include "core/crypto/crypto_core.h"
#include "core/files/file_access.h"
#include "core/text/print_string.h"
#include "scene/gltf/custom_editor_scene_importer_gltf.h"
#include "scene/gltf/gltf_uri.h"

#include <bit>

// glTF stores numbers with the low byte first, and the components are copied below without
// swapping bytes.
static_assert(std::endian::native == std::endian::little, "Buffers are read as they are.");

// Decodes what follows the first comma of a data URI. Empty when there is no comma, no memory or
// no valid base64.
Vector<uint8_t> _parse_base64_uri(const String &p_uri) {
	const int start = p_uri.find(",");
	FAIL_IF_V(start == -1, Vector<uint8_t>());
	const CharString text = p_uri.substr(start + 1).ascii(true);
	Vector<uint8_t> bytes;
	// Four characters hold three bytes, and the 2 makes room for an incomplete last group: 7
	// characters hold up to 5 bytes, and 7 / 4 * 3 + 2 is 5. The array is cut to the real length
	// afterwards.
	FAIL_IF_V(bytes.resize(text.length() / 4 * 3 + 2) != OK, Vector<uint8_t>());
	size_t length = 0;
	const Error err =
			CryptoCore::b64_decode(bytes.ptrw(), bytes.size(), &length, reinterpret_cast<const uint8_t *>(text.get_data()), text.length());
	FAIL_IF_V(err != OK, Vector<uint8_t>());
	bytes.resize(int(length));
	return bytes;
}

// Joins a name from the document to the document's folder; empty after a report if the name climbs
// too far. Backslashes are turned first, so that both kinds of separator meet the same checks.
String get_path_of_gltf_uri(const String &p_base_path, const String &p_uri) {
	const String uri = p_uri.replace("\\", "/"), folder = p_base_path.replace("\\", "/");
	const bool is_in_project = folder.begins_with("res://");
	int depth = is_in_project ? folder.simplify_path().trim_prefix("res://").split("/", false).size() : 0;
	for (const String &part : uri.split("/")) {
		depth += part == ".." ? -1 : (part == "" || part == "." ? 0 : 1);
		FAIL_IF_V(depth < 0, String(), "The file names another one outside of its folder: " + p_uri);
	}
	// Without a folder the name stands alone, and could begin anywhere.
	FAIL_IF_V(p_base_path == "" && (uri.begins_with("/") || uri.find(":") != -1), String(),
			"The file names another one outside of its folder: " + p_uri);
	const String path = is_in_project ? folder.plus_file(uri).simplify_path() : folder.plus_file(uri);
	// Most programs write blanks and letters like "ü" in codes; some write names as they are.
	const String decoded = uri.percent_decode();
	// The name as written wins if decoding doesn't change it or if such a file exists. Otherwise
	// the decoded name runs through the whole function again, because "%2e%2e" shows itself as
	// ".." only after decoding.
	return decoded == uri || FileAccess::exists(path) ? path : get_path_of_gltf_uri(p_base_path, decoded);
}

Error CustomEditorSceneImporterGLTF::_parse_buffers(GLTFState &state) {
	if (!state.json.has("buffers")) {
		return OK;
	}
	// Files that were read already, in case they are named again.
	HashMap<String, Vector<uint8_t>> files;
	const Array buffers = state.json.get_valid("buffers");
	for (int i = 0; i < buffers.size(); ++i) {
		// The first buffer of a binary file is the data that came inside it, so neither its uri
		// nor its byteLength is looked at.
		if (i == 0 && !state.glb_data.empty()) {
			state.buffers.push_back(state.glb_data);
			continue;
		}
		const Dictionary buffer = buffers[i];
		if (!buffer.has("uri")) {
			continue;
		}
		const String uri = buffer.get_valid("uri");
		Vector<uint8_t> buffer_data;
		if (uri.begins_with("data:")) {
			// An unknown media type is only reported; the text is decoded all the same.
			if (!uri.begins_with("data:application/octet-stream;base64") && !uri.begins_with("data:application/gltf-buffer;base64")) {
				PRINT_ERROR("glTF: Got buffer with an unknown URI data type: " + uri);
			}
			buffer_data = _parse_base64_uri(uri);
		} else {
			const String path = get_path_of_gltf_uri(state.base_path, uri);
			if (path == "") {
				return ERR_PARSE_ERROR;
			}
			if (const Vector<uint8_t> *file = files.getptr(path)) {
				buffer_data = *file;
			} else {
				Error err = OK;
				buffer_data = FileAccess::get_file_as_array(path, &err);
				FAIL_IF_V(buffer_data.empty(), ERR_PARSE_ERROR, "glTF: Couldn't load binary file as an array: " + path);
				files.set(path, buffer_data);
			}
		}
		FAIL_IF_V(!buffer.has("byteLength"), ERR_PARSE_ERROR);
		// Files may be longer, as some tools fill them up to a round size.
		const int byteLength = buffer.get_valid("byteLength");
		FAIL_IF_V(byteLength < 0, ERR_PARSE_ERROR);
		// A buffer that is shorter than its byteLength keeps its real size, and find_elements()
		// measures against that size.
		if (byteLength < buffer_data.size()) {
			buffer_data.resize(byteLength);
		}
		state.buffers.push_back(buffer_data);
	}
	print_verbose("glTF: Total buffers: " + itos(state.buffers.size()));
	return OK;
}

// Only notes the numbers. Whether a view names an existing buffer and fits into it is tested in
// find_elements(), when an accessor is decoded.
Error CustomEditorSceneImporterGLTF::_parse_buffer_views(GLTFState &state) {
	if (!state.json.has("bufferViews")) {
		return OK;
	}
	const Array views = state.json.get_valid("bufferViews");
	for (const Variant &entry : views) {
		const Dictionary d = entry;
		FAIL_IF_V(!d.has("buffer"), ERR_PARSE_ERROR);
		FAIL_IF_V(!d.has("byteLength"), ERR_PARSE_ERROR);
		GLTFBufferView view;
		view.buffer = d.get_valid("buffer");
		view.byte_offset = GLTFState::get<int>(d, "byteOffset");
		view.byte_length = d.get_valid("byteLength");
		// find_elements() takes 0 to mean that the elements follow each other without gaps.
		view.byte_stride = GLTFState::get<int>(d, "byteStride");
		view.indices = GLTFState::get<int>(d, "target") == 34963;
		state.buffer_views.push_back(view);
	}
	print_verbose("glTF: Total buffer views: " + itos(state.buffer_views.size()));
	return OK;
}

// The position of a row is its GLTFAccessorType: _get_type_from_str() casts the index to the enum,
// and ElementLayout looks up the components by it. Rows and enum must therefore keep the same
// order.
static constexpr struct {
	const char *name;
	const char *debug_name;
	int components;
} TYPES[] = {
	{ "SCALAR", "float", 1 },
	{ "VEC2", "vec2", 2 },
	{ "VEC3", "vec3", 3 },
	{ "VEC4", "vec4", 4 },
	{ "MAT2", "mat2", 4 },
	{ "MAT3", "mat3", 9 },
	{ "MAT4", "mat4", 16 },
};

// An unknown name is reported and then counts as a scalar; _parse_accessors() doesn't stop for it.
static GLTFAccessorType _get_type_from_str(const String &p_name) {
	for (int i = 0; i < int(std::size(TYPES)); ++i) {
		if (p_name == TYPES[i].name) {
			return GLTFAccessorType(i);
		}
	}
	FAIL_NOW_V(TYPE_SCALAR);
}

// The values are the ones that stand in the file. They count up from 5120 to 5123, then 5124 is
// left out, so 5125 is set explicitly and the last becomes 5126.
enum ComponentType : int {
	COMPONENT_BYTE = 5120,
	COMPONENT_UNSIGNED_BYTE,
	COMPONENT_SHORT,
	COMPONENT_UNSIGNED_SHORT,
	COMPONENT_INT = 5125,
	COMPONENT_FLOAT,
};

static const char *get_component_type_name(int p_type) {
	switch (p_type) {
		case COMPONENT_BYTE: return "Byte";
		case COMPONENT_UNSIGNED_BYTE: return "UByte";
		case COMPONENT_SHORT: return "Short";
		case COMPONENT_UNSIGNED_SHORT: return "UShort";
		case COMPONENT_INT: return "Int";
		case COMPONENT_FLOAT: return "Float";
		default: return "<Error>";
	}
}

// A size of 0 marks an unknown type. _decode_accessor() and find_elements() both refuse it before
// anything is read.
static int _get_component_type_size(int p_type) {
	switch (p_type) {
		case COMPONENT_BYTE:
		case COMPONENT_UNSIGNED_BYTE: return 1;
		case COMPONENT_SHORT:
		case COMPONENT_UNSIGNED_SHORT: return 2;
		case COMPONENT_INT:
		case COMPONENT_FLOAT: return 4;
		default: FAIL_NOW_V(0);
	}
}

// Stops at the first accessor that lacks a required key, but doesn't judge the values: counts,
// offsets and view indices are tested when the accessor is decoded.
Error CustomEditorSceneImporterGLTF::_parse_accessors(GLTFState &state) {
	if (!state.json.has("accessors")) {
		return OK;
	}
	const Array accessors = state.json.get_valid("accessors");
	for (const Variant &entry : accessors) {
		const Dictionary d = entry;
		GLTFAccessor accessor;
		FAIL_IF_V(!d.has("componentType"), ERR_PARSE_ERROR);
		accessor.component_type = d.get_valid("componentType");
		FAIL_IF_V(!d.has("count"), ERR_PARSE_ERROR);
		accessor.count = d.get_valid("count");
		FAIL_IF_V(!d.has("type"), ERR_PARSE_ERROR);
		accessor.type = _get_type_from_str(d.get_valid("type"));
		// -1 means that there is no view; the elements then start as zeros.
		accessor.buffer_view = GLTFState::get<int>(d, "bufferView", -1);
		accessor.byte_offset = GLTFState::get<int>(d, "byteOffset");
		accessor.normalized = GLTFState::get<bool>(d, "normalized");
		// Sparse accessors list single elements that replace those of the base: one view holds
		// their indices, another their new values.
		if (d.has("sparse")) {
			const Dictionary s = d.get_valid("sparse");
			FAIL_IF_V(!s.has("count"), ERR_PARSE_ERROR);
			accessor.sparse_count = s.get_valid("count");
			FAIL_IF_V(!s.has("indices"), ERR_PARSE_ERROR);
			const Dictionary si = s.get_valid("indices");
			FAIL_IF_V(!si.has("bufferView"), ERR_PARSE_ERROR);
			accessor.sparse_indices_buffer_view = si.get_valid("bufferView");
			FAIL_IF_V(!si.has("componentType"), ERR_PARSE_ERROR);
			accessor.sparse_indices_component_type = si.get_valid("componentType");
			accessor.sparse_indices_byte_offset = GLTFState::get<int>(si, "byteOffset");
			FAIL_IF_V(!s.has("values"), ERR_PARSE_ERROR);
			const Dictionary sv = s.get_valid("values");
			FAIL_IF_V(!sv.has("bufferView"), ERR_PARSE_ERROR);
			accessor.sparse_values_buffer_view = sv.get_valid("bufferView");
			accessor.sparse_values_byte_offset = GLTFState::get<int>(sv, "byteOffset");
		}
		state.accessors.push_back(accessor);
	}
	print_verbose("glTF: Total accessors: " + itos(state.accessors.size()));
	return OK;
}

// How the elements of an accessor lie in its view.
struct ElementLayout {
	GLTFAccessorType type = TYPE_SCALAR;
	int component_type = 0;
	int component_count = 1;
	int component_size = 0;
	// Columns of matrices begin at a multiple of four bytes: after so many components there is a gap. 0: never.
	int skip_every = 0;
	int skip_bytes = 0;
	// Includes the gap after the last column as well.
	int element_size = 0;
	bool normalized = false;
	bool for_vertex = false;

	ElementLayout(GLTFAccessorType p_type, int p_component_type, bool p_normalized, bool p_for_vertex) :
			type(p_type), component_type(p_component_type), component_count(TYPES[p_type].components),
			component_size(_get_component_type_size(p_component_type)), normalized(p_normalized), for_vertex(p_for_vertex) {
		const int rows = type == TYPE_MAT2 ? 2 : 3;
		// Only these cases have columns that don't end at a multiple of four bytes. A mat3 of
		// bytes has columns of 3, skips 1 after each and takes 9 + 3 = 12 bytes; of shorts it has
		// columns of 6, skips 2 and takes 18 + 6 = 24. A mat2 of bytes skips 2 and takes 4 + 4 =
		// 8.
		if ((type == TYPE_MAT2 && component_size == 1) || (type == TYPE_MAT3 && component_size < 4)) {
			skip_every = rows;
			skip_bytes = 4 - rows * component_size % 4;
		}
		element_size = component_count * component_size + (skip_every ? skip_bytes * rows : 0);
	}
};

// Whole numbers lose what follows the point, and stop at their limits.
template <typename N>
static N convert_component(double p_value) {
	if constexpr (std::is_integral_v<N>) {
		// Casting NaN or a number beyond the range to an integer is undefined in C++, so both are
		// dealt with before the cast: NaN gives 0, and 1e12 gives 2147483647.
		return std::isnan(p_value) ? 0 : N(CLAMP(p_value, double(INT32_MIN), double(INT32_MAX)));
	} else {
		return N(p_value);
	}
}

// Reads components of type C from elements that lie p_stride bytes apart, divides each by p_unit
// and writes them one after another as N. The caller must have checked that all the bytes are
// there.
template <typename C, typename N>
static void read_components(const uint8_t *p_from, int64_t p_stride, const ElementLayout &p_layout, int p_count, double p_unit, N *r_to) {
	// If source and target have the same type and no gaps, one copy does it, such as for vec3
	// floats with a stride of 12. The unit can be ignored: N is int or float here, and
	// read_elements() passes 1 for both.
	if (std::is_same_v<C, N> && p_stride == p_layout.component_count * int64_t(sizeof(N)) && !p_layout.skip_every) {
		memcpy(r_to, p_from, size_t(p_stride) * p_count);
		return;
	}
	for (int i = 0; i < p_count; ++i, p_from += p_stride) {
		const uint8_t *from = p_from;
		for (int j = 0; j < p_layout.component_count; ++j, from += sizeof(C)) {
			// The gap comes before each column but the first: a mat3 of bytes reads the bytes 0 to
			// 2, 4 to 6 and 8 to 10.
			if (p_layout.skip_every && j > 0 && j % p_layout.skip_every == 0) {
				from += p_layout.skip_bytes;
			}
			// Copied rather than read through a cast pointer, as offsets from the file may leave
			// the component unaligned.
			C component;
			memcpy(&component, from, sizeof(C));
			*r_to++ = convert_component<N>(component / p_unit);
		}
	}
}

// Null after a report: all of the elements must lie within the view, and the view within its buffer.
static const uint8_t *find_elements(
		const GLTFState &state, int p_view, int p_byte_offset, const ElementLayout &p_layout, int p_count, int64_t &r_stride) {
	FAIL_INDEX_V(p_view, int(state.buffer_views.size()), nullptr);
	const GLTFBufferView &bv = state.buffer_views[p_view];
	int64_t stride = bv.byte_stride ? bv.byte_stride : p_layout.element_size;
	// Rounds up to the next multiple of four, also when the view gives the stride itself: 6
	// becomes 8, and 12 stays.
	if (p_layout.for_vertex && stride % 4) {
		stride += 4 - stride % 4;
	}
	FAIL_INDEX_V(bv.buffer, state.buffers.size(), nullptr);
	const Vector<uint8_t> &buffer = state.buffers[bv.buffer];
	print_verbose(String("glTF: type ") + TYPES[p_layout.type].debug_name + " component type: " +
			get_component_type_name(p_layout.component_type) + " stride: " + itos(stride) + " amount " + itos(p_count));
	print_verbose("glTF: accessor offset" + itos(p_byte_offset) + " view offset: " + itos(bv.byte_offset) +
			" total buffer len: " + itos(buffer.size()) + " view len " + itos(bv.byte_length));

	// A count of 0 is an error here, so _decode_accessor() sorts out empty accessors and absent
	// sparse parts before it calls.
	FAIL_IF_V(p_layout.component_size == 0 || p_count <= 0, nullptr);
	FAIL_IF_V(stride <= 0 || p_byte_offset < 0 || bv.byte_offset < 0, nullptr);
	const int64_t offset = int64_t(bv.byte_offset) + p_byte_offset;
	// The last element needs only its own bytes, not a whole stride: 3 elements of 12 bytes with a
	// stride of 16 need 2 * 16 + 12 = 44. The 64 bits keep the product from overflowing.
	const int64_t buffer_end = stride * (p_count - 1) + p_layout.element_size;
	FAIL_IF_V(buffer_end > bv.byte_length, nullptr);
	// Measured against the bytes that were really loaded, which can be fewer than the document
	// says.
	FAIL_IF_V(offset + buffer_end > buffer.size(), nullptr);
	r_stride = stride;
	return buffer.ptr() + offset;
}

// Turns the component type, known only at run time, into the type that read_components() is
// compiled for. An unknown one would leave the target untouched, so callers have to rule it out
// first.
template <typename N>
static void read_elements(const uint8_t *p_from, int64_t p_stride, const ElementLayout &p_layout, int p_count, N *r_to) {
	// Normalized whole numbers are fractions of a largest value: an unsigned byte of 51 gives 51 /
	// 255 = 0.2. The flag has no effect on the last two types.
	const auto unit = [&p_layout](double p_unit) { return p_layout.normalized ? p_unit : 1; };
	switch (p_layout.component_type) {
		case COMPONENT_BYTE: return read_components<int8_t>(p_from, p_stride, p_layout, p_count, unit(128), r_to);
		case COMPONENT_UNSIGNED_BYTE: return read_components<uint8_t>(p_from, p_stride, p_layout, p_count, unit(255), r_to);
		case COMPONENT_SHORT: return read_components<int16_t>(p_from, p_stride, p_layout, p_count, unit(32768), r_to);
		case COMPONENT_UNSIGNED_SHORT: return read_components<uint16_t>(p_from, p_stride, p_layout, p_count, unit(65535), r_to);
		case COMPONENT_INT: return read_components<int32_t>(p_from, p_stride, p_layout, p_count, 1, r_to);
		case COMPONENT_FLOAT: return read_components<float>(p_from, p_stride, p_layout, p_count, 1, r_to);
	}
}

// Numbers of the type N, as many to a T as it has.
template <typename T, typename N>
PoolVector<T> CustomEditorSceneImporterGLTF::_decode_accessor(GLTFState &state, int p_accessor, bool p_for_vertex) {
	FAIL_INDEX_V(p_accessor, int(state.accessors.size()), PoolVector<T>());
	const GLTFAccessor &a = state.accessors[p_accessor];
	const ElementLayout layout(a.type, a.component_type, a.normalized, p_for_vertex);
	FAIL_IF_V(layout.component_size == 0, PoolVector<T>());
	// An empty accessor isn't an error, so it gives an empty result without a report.
	if (a.count == 0) {
		return PoolVector<T>();
	}
	// The result is filled through a pointer to N, so T must consist of nothing but N's: 3 for a
	// Vector3 of floats.
	constexpr int vec_len = sizeof(T) / sizeof(N);
	const int64_t number_count = int64_t(a.count) * layout.component_count;
	// Only the total is compared, not the accessor's type: 9 scalars become 3 Vector3, while 10
	// are refused. The upper limit keeps the size within the int that resize() is given.
	FAIL_IF_V(number_count < 0 || number_count > INT32_MAX || number_count % vec_len != 0, PoolVector<T>());

	// Look whether everything is there before making room for it.
	int64_t stride = 0;
	const uint8_t *from = nullptr;
	if (a.buffer_view >= 0) {
		from = find_elements(state, a.buffer_view, a.byte_offset, layout, a.count, stride);
		if (!from) {
			return PoolVector<T>();
		}
	}
	// Zeros take no room in the file.
	const bool is_too_large = !state.take_bytes(number_count * sizeof(N) * (from ? 1 : 16));
	FAIL_IF_V(is_too_large, PoolVector<T>(), "The file asks for too much.");
	PoolVector<T> result;
	FAIL_IF_V(result.resize(int(number_count / vec_len)) != OK, PoolVector<T>());
	const typename PoolVector<T>::Write write = result.write();
	N *numbers = reinterpret_cast<N *>(write.ptr());
	if (from) {
		read_elements(from, stride, layout, a.count, numbers);
	} else {
		std::fill_n(numbers, number_count, N());
	}

	// Comes after the base is filled, because these values overwrite it. The i-th index tells
	// which element the i-th value replaces; if an index is given twice, the later value stays.
	if (a.sparse_count > 0) {
		// Indices are plain whole numbers and no vertices, so they are neither scaled nor have
		// their stride rounded up.
		const ElementLayout index_layout(TYPE_SCALAR, a.sparse_indices_component_type, false, false);
		int64_t index_stride = 0;
		const uint8_t *indices = find_elements(
				state, a.sparse_indices_buffer_view, a.sparse_indices_byte_offset, index_layout, a.sparse_count, index_stride);
		// The values are laid out like the base elements. The base has been read by now, so its
		// stride variable can be used again.
		const uint8_t *values =
				find_elements(state, a.sparse_values_buffer_view, a.sparse_values_byte_offset, layout, a.sparse_count, stride);
		if (!indices || !values) {
			return PoolVector<T>();
		}
		for (int i = 0; i < a.sparse_count; ++i) {
			int index = 0;
			read_elements(indices + i * index_stride, index_stride, index_layout, 1, &index);
			// Must come before the write, since the index comes from the file and decides where in
			// the result the value lands. One bad index discards the whole result.
			FAIL_INDEX_V(index, a.count, PoolVector<T>());
			// The target is counted in components: index 5 of a vec3 accessor fills the numbers 15
			// to 17.
			read_elements(values + i * stride, stride, layout, 1, numbers + int64_t(index) * layout.component_count);
		}
	}
	return result;
}

// With int as N, components stored as floats are cut by convert_component(): 2.7 becomes 2.
PoolVector<int> CustomEditorSceneImporterGLTF::_decode_accessor_as_int(GLTFState &state, int p_accessor, bool p_for_vertex) {
	return _decode_accessor<int, int>(state, p_accessor, p_for_vertex);
}

PoolVector<float> CustomEditorSceneImporterGLTF::_decode_accessor_as_float(GLTFState &state, int p_accessor, bool p_for_vertex) {
	return _decode_accessor<float, float>(state, p_accessor, p_for_vertex);
}

PoolVector<Vector2> CustomEditorSceneImporterGLTF::_decode_accessor_as_vec2(GLTFState &state, int p_accessor, bool p_for_vertex) {
	return _decode_accessor<Vector2, float>(state, p_accessor, p_for_vertex);
}

PoolVector<Vector3> CustomEditorSceneImporterGLTF::_decode_accessor_as_vec3(GLTFState &state, int p_accessor, bool p_for_vertex) {
	return _decode_accessor<Vector3, float>(state, p_accessor, p_for_vertex);
}

PoolVector<Color> CustomEditorSceneImporterGLTF::_decode_accessor_as_color(GLTFState &state, int p_accessor, bool p_for_vertex) {
	FAIL_INDEX_V(p_accessor, int(state.accessors.size()), PoolVector<Color>());
	const GLTFAccessorType type = state.accessors[p_accessor].type;
	// The type has to be tested here because _decode_accessor() looks only at the total: four
	// colours of three components make 12 numbers, which would pass as three colours of four.
	FAIL_IF_V(type != TYPE_VEC3 && type != TYPE_VEC4, PoolVector<Color>());
	if (type == TYPE_VEC4) {
		return _decode_accessor<Color, float>(state, p_accessor, p_for_vertex);
	}
	// Three components don't fill a Color, so they are read as vectors first and then converted
	// one by one, with the alpha left to Color's constructor.
	const PoolVector<Vector3> opaque = _decode_accessor_as_vec3(state, p_accessor, p_for_vertex);
	PoolVector<Color> colors;
	colors.resize(opaque.size());
	const PoolVector<Color>::Write write = colors.write();
	std::transform(opaque.read().begin(), opaque.read().end(), write.ptr(),
			[](const Vector3 &p_color) { return Color(p_color.x, p_color.y, p_color.z); });
	return colors;
}

PoolVector<Quat> CustomEditorSceneImporterGLTF::_decode_accessor_as_quat(GLTFState &state, int p_accessor, bool p_for_vertex) {
	// The numbers go straight into the memory of the Quat, so its members must lie in the file's
	// order: x, y, z, w.
	PoolVector<Quat> quats = _decode_accessor<Quat, float>(state, p_accessor, p_for_vertex);
	for (Quat &quat : quats.write()) {
		// Components stored as whole numbers are rounded, so their length is seldom exactly 1.
		quat.normalize();
		// A quaternion of zeros has no direction.
		if (!quat.is_normalized()) {
			quat = Quat();
		}
	}
	return quats;
}

PoolVector<Transform> CustomEditorSceneImporterGLTF::_decode_accessor_as_xform(GLTFState &state, int p_accessor, bool p_for_vertex) {
	const PoolVector<float> numbers = _decode_accessor_as_float(state, p_accessor, p_for_vertex);
	// Sixteen numbers make one matrix, whatever type the accessor names.
	FAIL_IF_V(numbers.size() % 16 != 0, PoolVector<Transform>());
	PoolVector<Transform> xforms;
	xforms.resize(numbers.size() / 16);
	const PoolVector<float>::Read read = numbers.read();
	const float *n = read.ptr();
	// Transform takes its basis row by row, so the first row gathers n[0], n[4] and n[8] from
	// three columns, and n[12] to n[14] are the origin. The fourth row, n[3], n[7], n[11] and
	// n[15], is dropped.
	for (Transform &xform : xforms.write()) {
		// Column after column, each with a fourth row.
		xform = Transform(n[0], n[4], n[8], n[1], n[5], n[9], n[2], n[6], n[10], n[12], n[13], n[14]);
		n += 16;
	}
	return xforms;
}
