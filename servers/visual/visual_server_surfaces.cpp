// Packs the arrays of a surface as `VisualServer::ArrayFormat` tells, and unpacks them again.
#include "core/math/half_float.h"
#include "servers/visual/visual_server.h"

#include <cstring>

// Vertices that are converted at a time: so few that all their arrays stay in the processor's cache.
static constexpr int BLOCK = 256;

// How one array lies in the vertex buffer. Outside of it, the numbers of a vertex are ints or floats without gaps.
struct ArrayEncoding {
	// Numbers for each vertex.
	int count;
	// Bytes for each vertex.
	uint32_t size;
	// At most `BLOCK` vertices.
	void (*pack)(const void *p_numbers, uint8_t *r_packed, uint32_t p_stride, int p_vertices);
	// Writes `count` numbers for a vertex, without the padding, and takes at most `BLOCK` vertices
	// as well.
	void (*unpack)(const uint8_t *p_packed, void *r_numbers, uint32_t p_stride, int p_vertices);
};

// `Codec` has both types and both directions of a single number. Padding goes behind the numbers.
template <typename Codec, int COUNT, int PADDING = 0, int PADDED_WITH = 0>
struct Encoding {
	using Packed = typename Codec::Packed;
	using Number = typename Codec::Number;
	// Padding counts for the size in the buffer but not for `COUNT`: a compressed 3D position has
	// three numbers and takes four halves, 8 bytes.
	static constexpr int PACKED_COUNT = COUNT + PADDING;

	// Compilers make vector instructions of it where the count is known.
	template <typename From, typename To, typename F>
	static ALWAYS_INLINE void convert(const From *p_from, To *r_to, int p_vertices, F p_convert) {
		// Both branches do the same. In the first one the number of rounds is a constant, which is
		// what the compiler needs; the other takes the rest, such as the last 88 of 600 vertices.
		if (p_vertices == BLOCK) {
			for (int i = 0; i < BLOCK * COUNT; ++i) {
				r_to[i] = p_convert(p_from[i]);
			}
		} else {
			for (int i = 0; i < p_vertices * COUNT; ++i) {
				r_to[i] = p_convert(p_from[i]);
			}
		}
	}

	// Works in two steps: all numbers of the block are converted side by side, then they are
	// spread over the buffer, `p_stride` bytes from vertex to vertex. Mixing the two would spoil
	// the vector instructions.
	static void pack(const void *p_numbers, uint8_t *r_packed, uint32_t p_stride, int p_vertices) {
		const Number *numbers = static_cast<const Number *>(p_numbers);
		// On the stack, and large enough for one full block: with four floats to a vertex it takes
		// 4096 bytes. More than `BLOCK` vertices would run over its end.
		Packed packed[BLOCK * COUNT];
		convert(numbers, packed, p_vertices, Codec::pack);
		for (int vertex = 0; vertex < p_vertices; ++vertex, r_packed += p_stride) {
			Packed element[PACKED_COUNT];
			for (int i = 0; i < PACKED_COUNT; ++i) {
				element[i] = i < COUNT ? packed[vertex * COUNT + i] : Packed(PADDED_WITH);
			}
			// Writes this array's bytes and no more. What follows until the next vertex belongs to
			// the other arrays.
			memcpy(r_packed, element, sizeof(element));
		}
	}
	static void unpack(const uint8_t *p_packed, void *r_numbers, uint32_t p_stride, int p_vertices) {
		Packed packed[BLOCK * COUNT];
		for (int vertex = 0; vertex < p_vertices; ++vertex, p_packed += p_stride) {
			// Copies `COUNT` numbers, not `PACKED_COUNT`, and so leaves the padding behind.
			memcpy(packed + vertex * COUNT, p_packed, sizeof(Packed) * COUNT);
		}
		convert(packed, static_cast<Number *>(r_numbers), p_vertices, Codec::unpack);
	}

	static constexpr ArrayEncoding TABLE{ COUNT, sizeof(Packed) * PACKED_COUNT, pack, unpack };
};

// What is no number becomes the lower limit.
template <typename T>
static constexpr T clamp_number(T p_number, T p_from, T p_to) {
	// The order of the comparisons matters. With NaN `p_number > p_from` is false and the result
	// is `p_from`; the callers convert the result to an integer, which is undefined for NaN and
	// for numbers out of range.
	return p_number > p_from ? (p_number < p_to ? p_number : p_to) : p_from;
}

// Changes nothing, but lets plain arrays take the same way through `Encoding` as the compressed
// ones.
struct PlainFloat {
	using Number = float;
	using Packed = float;
	static float pack(float p_number) { return p_number; }
	static float unpack(float p_packed) { return p_packed; }
};

struct HalfFloat {
	using Number = float;
	using Packed = uint16_t;
	static uint16_t pack(float p_number) { return float_to_half(p_number); }
	static float unpack(uint16_t p_packed) { return half_to_float(p_packed); }
};

// Of 127. -128 is possible, and is read back as it is.
struct NormalByte {
	using Number = float;
	using Packed = int8_t;
	// The conversion cuts off towards zero and doesn't round: 0.5 gives 63.5, is stored as 63, and
	// is read back as about 0.496. 1 and -1 become 127 and -127 and come back without loss.
	static int8_t pack(float p_number) { return int8_t(clamp_number(p_number * 127, -128.0f, 127.0f)); }
	static float unpack(int8_t p_packed) { return p_packed * float(1.0 / 127.0); }
};

// The same, but for the last bit of what is read.
struct TangentByte : NormalByte {
	// Divides as a double and rounds once at the end. `NormalByte` multiplies by a factor that was
	// itself rounded to a float, so the two may differ in the last bit.
	static float unpack(int8_t p_packed) { return float(p_packed / 127.0); }
};

struct ColorByte {
	using Number = float;
	using Packed = uint8_t;
	// Colors outside of 0 to 1 are cut: 2.0 is stored as 255 and comes back as 1. In between it
	// cuts off as well, so 0.5 becomes 127.
	static uint8_t pack(float p_number) { return uint8_t(clamp_number(p_number * 255.0, 0.0, 255.0)); }
	static float unpack(uint8_t p_packed) { return float(p_packed / 255.0); }
};

struct WeightShort {
	using Number = float;
	using Packed = uint16_t;
	// Cuts off, too: 0.5 gives 32767.5 and is stored as 32767. The weights of a vertex aren't
	// brought to a sum of 1 here.
	static uint16_t pack(float p_number) { return uint16_t(clamp_number(p_number * 65535, 0.0f, 65535.0f)); }
	static float unpack(uint16_t p_packed) { return float(p_packed / 65535.0); }
};

struct BoneByte {
	using Number = int;
	using Packed = uint8_t;
	// A bone that doesn't fit goes to the nearest limit: 300 becomes 255, and -1 becomes 0.
	static uint8_t pack(int p_bone) { return uint8_t(CLAMP(p_bone, 0, 255)); }
	static int unpack(uint8_t p_packed) { return p_packed; }
};

struct BoneShort {
	using Number = int;
	using Packed = uint16_t;
	static uint16_t pack(int p_bone) { return uint16_t(p_bone); }
	static int unpack(uint16_t p_packed) { return p_packed; }
};

// The bits of 1.0 as a half. Padding is written as it stands, without `Codec::pack`, so a plain 1
// there would be a tiny number instead of one.
static constexpr uint16_t HALF_ONE = 0x3c00;

// `p_array` must lie below `ARRAY_INDEX`, as indices have no row here. Packing, unpacking and the
// offsets all ask this function, so a changed encoding changes the layout for the three of them
// together.
static const ArrayEncoding &get_encoding(int p_array, uint32_t p_format) {
	// First the plain one, then the compressed one.
	static constexpr ArrayEncoding VERTEX_2D[2] = { Encoding<PlainFloat, 2>::TABLE, Encoding<HalfFloat, 2>::TABLE };
	// Chosen by the width of the bones and not by compression: 4 or 8 bytes for a vertex.
	static constexpr ArrayEncoding BONES[2] = { Encoding<BoneByte, 4>::TABLE, Encoding<BoneShort, 4>::TABLE };
	// The rows stand in the order of the `ARRAY_` constants, since the array's number is the
	// index. The empty one keeps the place of the bones, which are answered before the table is
	// read.
	static constexpr ArrayEncoding OTHERS[VisualServer::ARRAY_INDEX][2] = {
		{ Encoding<PlainFloat, 3>::TABLE, Encoding<HalfFloat, 3, 1, HALF_ONE>::TABLE },
		{ Encoding<PlainFloat, 3>::TABLE, Encoding<NormalByte, 3, 1>::TABLE },
		{ Encoding<PlainFloat, 4>::TABLE, Encoding<TangentByte, 4>::TABLE },
		{ Encoding<PlainFloat, 4>::TABLE, Encoding<ColorByte, 4>::TABLE },
		{ Encoding<PlainFloat, 2>::TABLE, Encoding<HalfFloat, 2>::TABLE },
		{ Encoding<PlainFloat, 2>::TABLE, Encoding<HalfFloat, 2>::TABLE },
		{},
		{ Encoding<PlainFloat, 4>::TABLE, Encoding<WeightShort, 4>::TABLE },
	};
	if (p_array == VisualServer::ARRAY_BONES) {
		return BONES[(p_format & VisualServer::ARRAY_FLAG_USE_16_BIT_BONES) != 0];
	}
	// The flag for compression lies `ARRAY_MAX` bits above the one that tells that the array is
	// there. `<<` binds more tightly than `&`.
	const bool is_compressed = p_format & 1 << (p_array + VisualServer::ARRAY_MAX);
	const bool is_2d = p_array == VisualServer::ARRAY_VERTEX && p_format & VisualServer::ARRAY_FLAG_USE_2D_VERTICES;
	return is_2d ? VERTEX_2D[is_compressed] : OTHERS[p_array][is_compressed];
}

// The number of vertices decides, not the indices themselves: 65535 vertices still take 2 bytes,
// 65536 take 4. Whoever writes, checks or reads an index buffer must ask with the same number of
// vertices.
static uint32_t get_index_size(int p_vertex_len) { return p_vertex_len < 65536 ? 2 : 4; }

// The arrays of a vertex lie one behind the other, and the sum of their sizes is the stride. With
// plain 3D positions, compressed normals and compressed texture coordinates the offsets are 0, 12
// and 16, and the stride is 20. `r_offsets` needs room for `ARRAY_MAX` entries.
uint32_t VisualServer::mesh_surface_make_offsets_from_format(
		uint32_t p_format, int p_vertex_len, int p_index_len, uint32_t *r_offsets) const {
	uint32_t stride = 0;
	for (int i = 0; i < ARRAY_INDEX; ++i) {
		const bool is_present = p_format & 1 << i;
		// An absent array has the offset 0, just as the first present one does, so the format must
		// tell whether an offset means anything.
		r_offsets[i] = is_present ? stride : 0;
		stride += is_present ? get_encoding(i, p_format).size : 0;
	}
	// No offset: the size of an index.
	r_offsets[ARRAY_INDEX] = 0;
	if (p_format & ARRAY_FORMAT_INDEX) {
		if (p_index_len > 0) {
			r_offsets[ARRAY_INDEX] = get_index_size(p_vertex_len);
		} else {
			// The format promises indices, but there are none. That is reported, and the stride is
			// still right.
			PRINT_ERROR("index_array_len==NO_INDEX_ARRAY");
			r_offsets[ARRAY_INDEX] = stride;
		}
	}
	return stride;
}

uint32_t VisualServer::mesh_surface_get_format_offset(uint32_t p_format, int p_vertex_len, int p_index_len, int p_array_index) const {
	FAIL_INDEX_V(p_array_index, ARRAY_MAX, 0);
	uint32_t offsets[ARRAY_MAX];
	mesh_surface_make_offsets_from_format(p_format, p_vertex_len, p_index_len, offsets);
	// For `ARRAY_INDEX` this is the size of an index, or 0 without indices.
	return offsets[p_array_index];
}

uint32_t VisualServer::mesh_surface_get_format_stride(uint32_t p_format, int p_vertex_len, int p_index_len) const {
	uint32_t offsets[ARRAY_MAX];
	return mesh_surface_make_offsets_from_format(p_format, p_vertex_len, p_index_len, offsets);
}

// A box is never empty: it opens at its first point with this size.
static constexpr real_t POINT_SIZE = 1e-5;

// Reads the first vertex before it looks at the count, so there must be at least one. Along an
// axis with positions 2, 5 and 3 the box begins at 2 and has the size 3.
static AABB get_bounds(const float *p_positions, int p_dimensions, int p_vertex_len) {
	Vector3 from, to;
	for (int axis = 0; axis < p_dimensions; ++axis) {
		from[axis] = p_positions[axis];
		to[axis] = p_positions[axis] + POINT_SIZE;
	}
	// A single point gets its size as it is, without the detour over the difference of two rounded
	// numbers. In 2D the box has no depth.
	if (p_vertex_len == 1) {
		return AABB(from, Vector3(POINT_SIZE, POINT_SIZE, p_dimensions == 3 ? POINT_SIZE : 0));
	}
	const float *position = p_positions;
	if (p_dimensions == 3) {
		for (int i = 0; i < p_vertex_len; ++i, position += 3) {
			from = Vector3(MIN(from.x, position[0]), MIN(from.y, position[1]), MIN(from.z, position[2]));
			to = Vector3(MAX(to.x, position[0]), MAX(to.y, position[1]), MAX(to.z, position[2]));
		}
	} else {
		for (int i = 0; i < p_vertex_len; ++i, position += 2) {
			from = Vector3(MIN(from.x, position[0]), MIN(from.y, position[1]), 0);
			to = Vector3(MAX(to.x, position[0]), MAX(to.y, position[1]), 0);
		}
	}
	return AABB(from, to - from);
}

// A box for each bone around the vertices that it moves, in the surface's own pose. A bone that moves none has a negative size.
static Error add_bone_bounds(const float *p_positions, int p_dimensions, const int *p_bones, const float *p_weights, int p_vertex_len,
		int p_bone_count, Vector<AABB> &r_boxes) {
	// The negative size is the mark by which the loop below knows a bone that has moved nothing
	// yet.
	static const AABB UNUSED(Vector3(), Vector3(-1, -1, -1));
	// The list may come filled from an earlier call, as the blend shapes of a surface go on with
	// its boxes. It grows but never shrinks here: 10 boxes stay 10 when a shape has 4 bones.
	const int total_bones = MAX(p_bone_count, r_boxes.size());
	const int known_bones = r_boxes.size();
	FAIL_IF_V(r_boxes.resize(total_bones) != OK, ERR_OUT_OF_MEMORY);
	AABB *boxes = r_boxes.ptrw();
	// Marks the new entries alone; the boxes from before must survive.
	std::fill(boxes + known_bones, boxes + total_bones, UNUSED);

	// A list that isn't empty has at least one used box, because one without any is emptied at the
	// end.
	bool is_used = known_bones > 0;
	for (int vertex = 0; vertex < p_vertex_len; ++vertex, p_positions += p_dimensions) {
		const Vector3 position(p_positions[0], p_positions[1], p_dimensions == 3 ? p_positions[2] : 0);
		// With four entries to a vertex, vertex 2 has the entries 8 to 11.
		for (int i = vertex * VisualServer::ARRAY_WEIGHTS_SIZE; i < (vertex + 1) * VisualServer::ARRAY_WEIGHTS_SIZE; ++i) {
			// An entry without weight moves nothing. Its bone isn't looked at, so it may hold any
			// number.
			if (p_weights[i] == 0) {
				continue;
			}
			const int idx = p_bones[i];
			// The bones come here as they were given, but the number of boxes follows from the
			// stored ones. A weighted bone that storing would alter, such as -1, is therefore
			// refused.
			FAIL_INDEX_V(idx, total_bones, ERR_INVALID_DATA);
			if (boxes[idx].size.x < 0) {
				// The size must not be negative, or the next vertex would start the box anew and
				// lose this one.
				boxes[idx] = AABB(position, Vector3(POINT_SIZE, POINT_SIZE, POINT_SIZE));
				is_used = true;
			} else {
				boxes[idx].expand_to(position);
			}
		}
	}
	// Nothing is moved by any bone: an empty list says so, rather than one full of marks.
	if (!is_used) {
		r_boxes.clear();
	}
	return OK;
}

// Gives the bare pointer to an array's numbers. The lock of `read` ends with this function and the
// caller's local array soon after; the reference in `r_keeper` is what keeps the memory alive.
template <typename T>
static const T *keep(const PoolVector<T> &p_array, Variant &r_keeper) {
	r_keeper = p_array;
	return p_array.read().ptr();
}

// Checks all arrays first, then packs them, then measures the boxes, so a wrong type or length is
// found before anything is written. Both buffers must already have their full size, and offsets
// and stride must have been made from the same format.
Error VisualServer::_surface_set_data(const Array &p_arrays, uint32_t p_format, const uint32_t *p_offsets, uint32_t p_stride,
		PoolVector<uint8_t> &r_vertex_array, int p_vertex_array_len, PoolVector<uint8_t> &r_index_array, int p_index_array_len,
		AABB &r_aabb, Vector<AABB> &r_bone_aabb) {
	// Numbers of each array. The keepers hold them, and are copies where an array had another type.
	const void *numbers[ARRAY_MAX] = {};
	Variant keepers[ARRAY_MAX];

	for (int ai = 0; ai < ARRAY_MAX; ++ai) {
		// Its entry in `numbers` stays null, which is how the steps below know that it is absent.
		if (!(p_format & 1 << ai)) {
			continue;
		}
		switch (ai) {
			case ARRAY_VERTEX: {
				// The flag decides, not the type of the data. A blend shape is thus read with as
				// many dimensions as its surface.
				if (p_format & ARRAY_FLAG_USE_2D_VERTICES) {
					const PoolVector<Vector2> array = p_arrays[ai];
					FAIL_IF_V(array.size() != p_vertex_array_len, ERR_INVALID_PARAMETER);
					numbers[ai] = keep(array, keepers[ai]);
				} else {
					const PoolVector<Vector3> array = p_arrays[ai];
					FAIL_IF_V(array.size() != p_vertex_array_len, ERR_INVALID_PARAMETER);
					numbers[ai] = keep(array, keepers[ai]);
				}
			} break;
			case ARRAY_NORMAL: {
				// The type is asked before the conversion, since a `Variant` turns into an array
				// of another type without complaint.
				FAIL_IF_V(p_arrays[ai].get_type() != Variant::POOL_VECTOR3_ARRAY, ERR_INVALID_PARAMETER);
				const PoolVector<Vector3> array = p_arrays[ai];
				FAIL_IF_V(array.size() != p_vertex_array_len, ERR_INVALID_PARAMETER);
				numbers[ai] = keep(array, keepers[ai]);
			} break;
			case ARRAY_TANGENT: {
				FAIL_IF_V(p_arrays[ai].get_type() != Variant::POOL_REAL_ARRAY, ERR_INVALID_PARAMETER);
				const PoolVector<real_t> array = p_arrays[ai];
				// A flat array of numbers, four to a vertex: 100 vertices need 400.
				FAIL_IF_V(array.size() != p_vertex_array_len * 4, ERR_INVALID_PARAMETER);
				numbers[ai] = keep(array, keepers[ai]);
			} break;
			case ARRAY_COLOR: {
				FAIL_IF_V(p_arrays[ai].get_type() != Variant::POOL_COLOR_ARRAY, ERR_INVALID_PARAMETER);
				const PoolVector<Color> array = p_arrays[ai];
				FAIL_IF_V(array.size() != p_vertex_array_len, ERR_INVALID_PARAMETER);
				numbers[ai] = keep(array, keepers[ai]);
			} break;
			case ARRAY_TEX_UV:
			case ARRAY_TEX_UV2: {
				// Both kinds are accepted, and two numbers of a vertex are kept.
				FAIL_IF_V(p_arrays[ai].get_type() != Variant::POOL_VECTOR3_ARRAY && p_arrays[ai].get_type() != Variant::POOL_VECTOR2_ARRAY,
						ERR_INVALID_PARAMETER);
				const PoolVector<Vector2> array = p_arrays[ai];
				FAIL_IF_V(array.size() != p_vertex_array_len, ERR_INVALID_PARAMETER);
				numbers[ai] = keep(array, keepers[ai]);
			} break;
			case ARRAY_BONES: {
				FAIL_IF_V(p_arrays[ai].get_type() != Variant::POOL_INT_ARRAY && p_arrays[ai].get_type() != Variant::POOL_REAL_ARRAY,
						ERR_INVALID_PARAMETER);
				const PoolVector<int> array = p_arrays[ai];
				FAIL_IF_V(array.size() != p_vertex_array_len * VisualServer::ARRAY_WEIGHTS_SIZE, ERR_INVALID_PARAMETER);
				numbers[ai] = keep(array, keepers[ai]);
			} break;
			case ARRAY_WEIGHTS: {
				FAIL_IF_V(p_arrays[ai].get_type() != Variant::POOL_REAL_ARRAY, ERR_INVALID_PARAMETER);
				const PoolVector<real_t> array = p_arrays[ai];
				FAIL_IF_V(array.size() != p_vertex_array_len * VisualServer::ARRAY_WEIGHTS_SIZE, ERR_INVALID_PARAMETER);
				numbers[ai] = keep(array, keepers[ai]);
			} break;
			case ARRAY_INDEX: {
				// An index array that is there but empty ends here.
				FAIL_IF_V(p_index_array_len <= 0, ERR_INVALID_DATA);
				FAIL_IF_V(p_arrays[ai].get_type() != Variant::POOL_INT_ARRAY, ERR_INVALID_PARAMETER);
				const PoolVector<int> indices = p_arrays[ai];
				FAIL_IF_V(indices.size() == 0, ERR_INVALID_PARAMETER);
				FAIL_IF_V(indices.size() != p_index_array_len, ERR_INVALID_PARAMETER);
				numbers[ai] = keep(indices, keepers[ai]);
			} break;
		}
	}

	{
		const PoolVector<uint8_t>::Write w = r_vertex_array.write();
		// Blocks outside, arrays inside: a block is finished for all arrays before the next
		// begins. 600 vertices make blocks from 0, 256 and 512, the last with 88.
		for (int from = 0; from < p_vertex_array_len; from += BLOCK) {
			const int count = MIN(BLOCK, p_vertex_array_len - from);
			for (int ai = 0; ai < ARRAY_INDEX; ++ai) {
				if (numbers[ai]) {
					const ArrayEncoding &encoding = get_encoding(ai, p_format);
					// Ints and floats both have 4 bytes, so a pointer to `uint32_t` can step over
					// either. It counts numbers, not vertices.
					const uint32_t *first = static_cast<const uint32_t *>(numbers[ai]) + size_t(from) * encoding.count;
					// The place of the array within the block's first vertex. With the stride 20
					// and the offset 12, the block from vertex 256 starts at byte 5132.
					encoding.pack(first, w.ptr() + size_t(from) * p_stride + p_offsets[ai], p_stride, count);
				}
			}
		}
	}
	// Null for a blend shape, which is packed with a format without indices.
	if (const int *indices = static_cast<const int *>(numbers[ARRAY_INDEX])) {
		const PoolVector<uint8_t>::Write w = r_index_array.write();
		if (get_index_size(p_vertex_array_len) == 2) {
			std::copy_n(indices, p_index_array_len, reinterpret_cast<uint16_t *>(w.ptr()));
		} else {
			memcpy(w.ptr(), indices, size_t(p_index_array_len) * 4);
		}
	}

	// The boxes are measured on the numbers as they were given, not on the halves that may be
	// stored. The format must have positions, which both calls see to.
	const float *positions = static_cast<const float *>(numbers[ARRAY_VERTEX]);
	const int dimensions = p_format & ARRAY_FLAG_USE_2D_VERTICES ? 2 : 3;
	r_aabb = get_bounds(positions, dimensions, p_vertex_array_len);

	if (const int *bones = static_cast<const int *>(numbers[ARRAY_BONES]); bones && numbers[ARRAY_WEIGHTS]) {
		// As they are stored.
		int largest = 0;
		for (int i = 0; i < p_vertex_array_len * ARRAY_WEIGHTS_SIZE; ++i) {
			largest = MAX(largest, p_format & ARRAY_FLAG_USE_16_BIT_BONES ? BoneShort::pack(bones[i]) : BoneByte::pack(bones[i]));
		}
		// The highest bone plus one, as they count from zero: bones up to 7 need 8 boxes.
		return add_bone_bounds(positions, dimensions, bones, static_cast<const float *>(numbers[ARRAY_WEIGHTS]), p_vertex_array_len,
				largest + 1, r_bone_aabb);
	}
	return OK;
}

// Bit `i` stands for entry `i`. With the entries 0, 1 and 4 set the result is 1 + 2 + 16 = 19. An
// array that is empty but not null counts as present.
static uint32_t get_present_arrays(const Array &p_arrays) {
	uint32_t format = 0;
	for (int i = 0; i < p_arrays.size(); ++i) {
		format |= p_arrays[i].get_type() != Variant::NIL ? 1 << i : 0;
	}
	return format;
}

// A graphics card may read anything that lies behind the vertices.
template <typename T>
static bool has_valid_indices(const PoolVector<uint8_t> &p_indices, int p_vertex_count) {
	// Looks for the highest index and compares once at the end. The size must be a multiple of
	// `T`'s, or the last copy would read too far; the caller has compared it with the count
	// before.
	const PoolVector<uint8_t>::Read read = p_indices.read();
	T last = 0;
	for (int i = 0; i < p_indices.size(); i += sizeof(T)) {
		T index;
		memcpy(&index, read.ptr() + i, sizeof(T));
		last = MAX(last, index);
	}
	return last < uint32_t(p_vertex_count);
}

// Compares the sizes of packed buffers with what format and counts demand, and looks into the
// indices. It changes nothing, and a failed check is answered with false.
bool VisualServer::mesh_is_surface_valid(uint32_t p_format, PrimitiveType p_primitive, const PoolVector<uint8_t> &p_array,
		int p_vertex_count, const PoolVector<uint8_t> &p_index_array, int p_index_count,
		const Vector<PoolVector<uint8_t>> &p_blend_shapes) const {
	FAIL_IF_V(!(p_format & ARRAY_FORMAT_VERTEX), false);
	constexpr uint32_t bones_weight = ARRAY_FORMAT_BONES | ARRAY_FORMAT_WEIGHTS;
	FAIL_IF_V((p_format & bones_weight) && (p_format & bones_weight) != bones_weight, false,
			"Array must have both bones and weights in format or none.");
	FAIL_INDEX_V(p_primitive, PRIMITIVE_MAX, false);
	// Before the products below, which negative counts would make meaningless.
	FAIL_IF_V(p_vertex_count < 0 || p_index_count < 0, false);

	// With 64 bits, so that a large count can't overflow in the products and pass for a small one.
	const int64_t stride = mesh_surface_get_format_stride(p_format, p_vertex_count, p_index_count);
	// Three halves take 6 bytes, but the layout has 8 with the padding, thus 2 more for each
	// vertex. At a stride of 8, a buffer for 100 vertices may have 800 bytes or 600.
	const int64_t array_size = stride * p_vertex_count;
	// Files may hold half positions of three numbers.
	FAIL_IF_V(p_array.size() != array_size && (p_array.size() + int64_t(p_vertex_count) * 2 != array_size || stride < 8), false);
	const int64_t index_size = get_index_size(p_vertex_count);
	const int64_t index_array_size = p_format & ARRAY_FORMAT_INDEX ? index_size * p_index_count : 0;
	FAIL_IF_V(p_index_array.size() != index_array_size, false);
	FAIL_IF_V(index_array_size > 0 &&
					!(index_size == 2 ? has_valid_indices<uint16_t>(p_index_array, p_vertex_count)
									  : has_valid_indices<uint32_t>(p_index_array, p_vertex_count)),
			false, "There are not so many vertices.");
	// Blend shapes have the layout of the surface, and must have its full size; the shorter one
	// isn't accepted for them.
	for (const PoolVector<uint8_t> &blend_shape : p_blend_shapes) {
		FAIL_IF_V(blend_shape.size() != array_size, false);
	}
	return true;
}

void VisualServer::mesh_add_surface_from_arrays(const RID &p_mesh, PrimitiveType p_primitive, const Array &p_arrays,
		const Array &p_blend_shapes, uint32_t p_compress_format, bool *r_is_added) {
	// Set first, so that each early return below leaves it false. The caller may pass null if it
	// doesn't want to know.
	if (r_is_added) {
		*r_is_added = false;
	}
	FAIL_INDEX(p_primitive, VisualServer::PRIMITIVE_MAX);
	FAIL_IF(p_arrays.size() != VisualServer::ARRAY_MAX);

	uint32_t format = get_present_arrays(p_arrays);
	int array_len = 0;
	if (format & ARRAY_FORMAT_VERTEX) {
		const Variant &vertices = p_arrays[ARRAY_VERTEX];
		// Arrays of another type are converted, and counted after that.
		const bool is_2d = vertices.get_type() == Variant::POOL_VECTOR2_ARRAY;
		array_len = is_2d ? PoolVector<Vector2>(vertices).size() : PoolVector<Vector3>(vertices).size();
		FAIL_IF(array_len == 0);
		// The data decides, but for arrays of other types.
		if (is_2d) {
			p_compress_format |= ARRAY_FLAG_USE_2D_VERTICES;
		} else if (vertices.get_type() == Variant::POOL_VECTOR3_ARRAY) {
			p_compress_format &= ~ARRAY_FLAG_USE_2D_VERTICES;
		}
	}
	FAIL_IF((format & VisualServer::ARRAY_FORMAT_VERTEX) == 0);

	for (const Variant &blend_shape : p_blend_shapes) {
		// Without indices, the last entry may be missing.
		const Array arrays = blend_shape;
		FAIL_IF(arrays.size() > VisualServer::ARRAY_MAX);
		const uint32_t bsformat = get_present_arrays(arrays);
		// A blend shape must have exactly the surface's arrays, without the indices. The mask
		// keeps all bits below theirs, so a shape that brings its own indices is refused.
		FAIL_IF((bsformat) != (format & (VisualServer::ARRAY_FORMAT_INDEX - 1)));
	}

	if (format & ARRAY_FORMAT_BONES) {
		const PoolVector<int> bones = p_arrays[ARRAY_BONES];
		const PoolVector<int>::Read r = bones.read();
		// One bone above 255 is enough to give the whole surface 16 bits. What the caller asked
		// for doesn't count here, as the flag is cleared first.
		const bool has_large_bones = std::any_of(r.begin(), r.end(), [](int p_bone) { return p_bone > 255; });
		p_compress_format &= ~ARRAY_FLAG_USE_16_BIT_BONES;
		p_compress_format |= has_large_bones ? ARRAY_FLAG_USE_16_BIT_BONES : 0;
	}
	// Without what tells which arrays there are.
	format |= p_compress_format & ~(ARRAY_FORMAT_INDEX * 2 - 1);

	const int index_array_len = format & ARRAY_FORMAT_INDEX ? PoolVector<int>(p_arrays[ARRAY_INDEX]).size() : 0;
	uint32_t offsets[ARRAY_MAX];
	const uint32_t stride = mesh_surface_make_offsets_from_format(format, array_len, index_array_len, offsets);
	// Reckoned with 64 bits and compared before anything is allocated, because the arrays have int
	// sizes.
	const int64_t vertex_array_size = int64_t(stride) * array_len;
	const int64_t index_array_size = int64_t(get_index_size(array_len)) * index_array_len;
	FAIL_IF(vertex_array_size > INT32_MAX || index_array_size > INT32_MAX, "The surface is too large.");

	PoolVector<uint8_t> vertex_array;
	PoolVector<uint8_t> index_array;
	FAIL_IF(vertex_array.resize(vertex_array_size) != OK || index_array.resize(index_array_size) != OK);
	AABB aabb;
	Vector<AABB> bone_aabb;
	const Error err =
			_surface_set_data(p_arrays, format, offsets, stride, vertex_array, array_len, index_array, index_array_len, aabb, bone_aabb);
	FAIL_IF(err, "Invalid array format for surface.");

	Vector<PoolVector<uint8_t>> blend_shape_data;
	for (const Variant &blend_shape : p_blend_shapes) {
		PoolVector<uint8_t> vertex_array_shape;
		FAIL_IF(vertex_array_shape.resize(vertex_array_size) != OK);
		PoolVector<uint8_t> no_indices;
		AABB shape_aabb;
		// Format, offsets and stride are the surface's own, so a shape lies in its buffer as the
		// surface does and must have as many vertices. `bone_aabb` goes on from the surface, and
		// the boxes of the bones grow around the shapes, too.
		const Error err2 = _surface_set_data(blend_shape, format & ~ARRAY_FORMAT_INDEX, offsets, stride, vertex_array_shape, array_len,
				no_indices, 0, shape_aabb, bone_aabb);
		FAIL_IF(err2 != OK, "Invalid blend shape array format for surface.");
		// The box of the surface must also hold its vertices where a shape has moved them.
		aabb.merge_with(shape_aabb);
		blend_shape_data.push_back(vertex_array_shape);
	}

	// The last check, on the packed data. It finds indices that point behind the vertices; then
	// nothing is added, and `r_is_added` stays false.
	if (mesh_is_surface_valid(format, p_primitive, vertex_array, array_len, index_array, index_array_len, blend_shape_data)) {
		mesh_add_surface(p_mesh, format, p_primitive, p_arrays, vertex_array, array_len, index_array, index_array_len, aabb,
				blend_shape_data, bone_aabb);
		if (r_is_added) {
			*r_is_added = true;
		}
	}
}

// The way back for one array. `T` must fit the encoding: its size divided by 4 is the count of
// numbers in an element, so a `Vector3` makes one element for a vertex with three numbers, and a
// `real_t` makes four for a tangent.
template <typename T>
static Variant unpack(const ArrayEncoding &p_encoding, const uint8_t *p_packed, uint32_t p_stride, int p_vertex_len) {
	PoolVector<T> array;
	// A vertex has one element, or several plain numbers.
	FAIL_IF_V(array.resize(p_vertex_len * (p_encoding.count / (sizeof(T) / 4))) != OK, Variant());
	// The lock ends with this line. The pointer stays good because the array is neither resized
	// nor shared until the loop is done.
	uint32_t *numbers = reinterpret_cast<uint32_t *>(array.write().ptr());
	for (int from = 0; from < p_vertex_len; from += BLOCK) {
		p_encoding.unpack(
				p_packed + size_t(from) * p_stride, numbers + size_t(from) * p_encoding.count, p_stride, MIN(BLOCK, p_vertex_len - from));
	}
	return array;
}

Array VisualServer::_get_array_from_surface(uint32_t p_format, const PoolVector<uint8_t> &p_vertex_data, int p_vertex_len,
		const PoolVector<uint8_t> &p_index_data, int p_index_len) const {
	uint32_t offsets[ARRAY_MAX];
	const uint32_t stride = mesh_surface_make_offsets_from_format(p_format, p_vertex_len, p_index_len, offsets);
	// A buffer that is too short is refused before the loops read from it. One that is longer
	// passes.
	FAIL_IF_V(int64_t(stride) * p_vertex_len > p_vertex_data.size(), Array());

	Array arrays;
	arrays.resize(ARRAY_MAX);
	const PoolVector<uint8_t>::Read r = p_vertex_data.read();
	for (int i = 0; i < ARRAY_INDEX; ++i) {
		if (!(p_format & 1 << i)) {
			continue;
		}
		const ArrayEncoding &encoding = get_encoding(i, p_format);
		const uint8_t *packed = r.ptr() + offsets[i];
		switch (i) {
			case ARRAY_VERTEX:
			case ARRAY_NORMAL:
			case ARRAY_TEX_UV:
			case ARRAY_TEX_UV2:
				// The count tells a 3D position or a normal from a 2D position or a texture
				// coordinate.
				arrays[i] = encoding.count == 3 ? unpack<Vector3>(encoding, packed, stride, p_vertex_len)
												: unpack<Vector2>(encoding, packed, stride, p_vertex_len);
				break;
			case ARRAY_COLOR: arrays[i] = unpack<Color>(encoding, packed, stride, p_vertex_len); break;
			case ARRAY_BONES: arrays[i] = unpack<int>(encoding, packed, stride, p_vertex_len); break;
			// Tangents and weights come back as flat numbers, four to a vertex, just as
			// `_surface_set_data` takes them.
			default: arrays[i] = unpack<real_t>(encoding, packed, stride, p_vertex_len); break;
		}
	}

	if (p_format & ARRAY_FORMAT_INDEX && p_index_len > 0) {
		const uint32_t size = get_index_size(p_vertex_len);
		// The same check as for the vertices, with the size of an index that follows from their
		// number.
		FAIL_IF_V(int64_t(size) * p_index_len > p_index_data.size(), Array());
		PoolVector<int> indices;
		FAIL_IF_V(indices.resize(p_index_len) != OK, Array());
		const PoolVector<uint8_t>::Read index_data = p_index_data.read();
		if (size == 2) {
			std::copy_n(reinterpret_cast<const uint16_t *>(index_data.ptr()), p_index_len, indices.write().ptr());
		} else {
			memcpy(indices.write().ptr(), index_data.ptr(), size_t(p_index_len) * 4);
		}
		arrays[ARRAY_INDEX] = indices;
	} else if (p_format & ARRAY_FORMAT_INDEX) {
		// Empty but not null, so that the array still counts as present, as its format says.
		arrays[ARRAY_INDEX] = PoolVector<int>();
	}
	return arrays;
}

Array VisualServer::mesh_surface_get_arrays(const RID &p_mesh, int p_surface) const {
	const PoolVector<uint8_t> vertex_data = mesh_surface_get_array(p_mesh, p_surface);
	FAIL_IF_V(vertex_data.size() == 0, Array());
	const int vertex_len = mesh_surface_get_array_len(p_mesh, p_surface);
	const PoolVector<uint8_t> index_data = mesh_surface_get_index_array(p_mesh, p_surface);
	const int index_len = mesh_surface_get_array_index_len(p_mesh, p_surface);
	// Compressed arrays come back as they were stored, not as they were given: a normal's 0.5 is
	// now about 0.496.
	return _get_array_from_surface(mesh_surface_get_format(p_mesh, p_surface), vertex_data, vertex_len, index_data, index_len);
}

Array VisualServer::mesh_surface_get_blend_shape_arrays(const RID &p_mesh, int p_surface) const {
	const Vector<PoolVector<uint8_t>> blend_shape_data = mesh_surface_get_blend_shapes(p_mesh, p_surface);
	// To have no blend shapes is no error, so nothing is reported.
	if (blend_shape_data.empty()) {
		return Array();
	}
	const int vertex_len = mesh_surface_get_array_len(p_mesh, p_surface);
	const PoolVector<uint8_t> index_data = mesh_surface_get_index_array(p_mesh, p_surface);
	const int index_len = mesh_surface_get_array_index_len(p_mesh, p_surface);
	const uint32_t format = mesh_surface_get_format(p_mesh, p_surface);
	Array blend_shapes;
	for (const PoolVector<uint8_t> &vertex_data : blend_shape_data) {
		// The format still has the bit for the indices, so each shape comes with those of the
		// surface.
		blend_shapes.push_back(_get_array_from_surface(format, vertex_data, vertex_len, index_data, index_len));
	}
	return blend_shapes;
}

Array VisualServer::hvk_mesh_surface_get_arrays(const RID &p_mesh, int p_surface) const {
	return hvk_mesh_surface_get_array(p_mesh, p_surface);
}
