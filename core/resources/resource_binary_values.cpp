/*
 * Turns a Variant into a tag word and its payload at the end of `out`, calling itself for what
 * dictionaries and arrays hold and leaving resources to the deriving class. No errors are
 * returned: too deep a nesting shows in `too_deep` and lack of room in `out.is_full()`, so both
 * have to be looked at once the writing is over. What stands in `out` is usable when neither is
 * set.
 */
#include "core/resources/resource_binary_values.h"

#include "core/variant/value_depth.h"

using namespace BinaryFormat;

// The top bit of the length tells the reader that the text follows and that this is no index: "ab"
// gives 0x80000003, then two letters and a zero.
void BinaryValueWriter::write_name(const StringName &p_name) { out.put_text(String(p_name).utf8(), INLINE_NAME); }

void BinaryValueWriter::write_value(const Variant &p_value) {
	const ValueDepth depth;
	// Not even a tag is written here, so the enclosing container has fewer values than its count
	// says. Such output can't be read.
	if (depth.is_exceeded()) {
		too_deep = true;
		return;
	}
	const auto write_reals = [this](Tag p_tag, const auto &p_reals) {
		out.put_32(p_tag);
		out.put_reals(p_reals);
	};
	const auto write_array = [this](Tag p_tag, const auto &p_array) {
		out.put_32(p_tag);
		out.put_array(p_array);
	};
	switch (p_value.get_type()) {
		case Variant::NIL: out.put_32(TAG_NIL); break;
		case Variant::BOOL: {
			out.put_32(TAG_BOOL);
			out.put_32(bool(p_value));
		} break;
		case Variant::INT: {
			const int64_t number = p_value;
			// The short form is taken when narrowing loses nothing: 5 takes 4 bytes, while
			// 3000000000 would turn into -1294967296 and so takes 8.
			if (number == int32_t(number)) {
				out.put_32(TAG_INT);
				out.put(int32_t(number));
			} else {
				out.put_32(TAG_INT64);
				out.put(number);
			}
		} break;
		case Variant::REAL: {
			const double number = p_value;
			// 0.5 survives the way through float and 0.1 does not. NaN equals nothing, so it is
			// stored as a double.
			if (number == double(float(number))) {
				out.put_32(TAG_REAL);
				out.put(float(number));
			} else {
				out.put_32(TAG_DOUBLE);
				out.put(number);
			}
		} break;
		case Variant::STRING: {
			out.put_32(TAG_STRING);
			out.put_string(p_value);
		} break;
		case Variant::VECTOR2: write_reals(TAG_VECTOR2, Vector2(p_value)); break;
		case Variant::RECT2: write_reals(TAG_RECT2, Rect2(p_value)); break;
		case Variant::VECTOR3: write_reals(TAG_VECTOR3, Vector3(p_value)); break;
		case Variant::PLANE: write_reals(TAG_PLANE, Plane(p_value)); break;
		case Variant::QUAT: write_reals(TAG_QUAT, Quat(p_value)); break;
		case Variant::AABB: write_reals(TAG_AABB, ::AABB(p_value)); break;
		case Variant::BASIS: write_reals(TAG_BASIS, Basis(p_value)); break;
		case Variant::TRANSFORM: write_reals(TAG_TRANSFORM, Transform(p_value)); break;
		case Variant::TRANSFORM2D: write_reals(TAG_TRANSFORM2D, Transform2D(p_value)); break;
		case Variant::COLOR: write_reals(TAG_COLOR, Color(p_value)); break;
		case Variant::NODE_PATH: {
			const NodePath node_path = p_value;
			out.put_32(TAG_NODE_PATH);
			out.put(uint16_t(node_path.get_name_count()));
			// The count and the flag share 16 bits: an absolute path with 2 subnames gives 0x8002.
			out.put(uint16_t(node_path.get_subname_count() | (node_path.is_absolute() ? ABSOLUTE_PATH : 0)));
			for (const StringName &name : node_path.get_names()) {
				write_name(name);
			}
			for (const StringName &name : node_path.get_subnames()) {
				write_name(name);
			}
		} break;
		case Variant::_RID: {
			PRINT_WARNING("Can't save RIDs.");
			out.put_32(TAG_RID);
			// The reader gives this back as a plain integer.
			out.put_32(RID(p_value).get_id());
		} break;
		case Variant::OBJECT: {
			out.put_32(TAG_OBJECT);
			write_object(p_value);
		} break;
		case Variant::DICTIONARY: {
			const Dictionary entries = p_value;
			out.put_32(TAG_DICTIONARY);
			out.put_32(entries.size());
			for (Dictionary::Entry entry; entries.next_entry(entry);) {
				write_value(*entry.key);
				write_value(*entry.value);
			}
		} break;
		case Variant::ARRAY: {
			const Array elements = p_value;
			out.put_32(TAG_ARRAY);
			out.put_32(elements.size());
			for (const Variant &element : elements) {
				write_value(element);
			}
		} break;
		case Variant::POOL_BYTE_ARRAY: {
			const PoolByteArray bytes = p_value;
			out.put_32(TAG_BYTES);
			out.put_32(bytes.size());
			out.store(bytes.read().ptr(), bytes.size());
			// Negating the unsigned size gives the distance to the next multiple of 4: 5 bytes get
			// 3 zeros, and 8 get none.
			out.store("\0\0\0", -uint32_t(bytes.size()) % 4);
		} break;
		case Variant::POOL_INT_ARRAY: write_array(TAG_INTS, PoolIntArray(p_value)); break;
		case Variant::POOL_REAL_ARRAY: write_array(TAG_REALS, PoolRealArray(p_value)); break;
		case Variant::POOL_STRING_ARRAY: {
			const PoolStringArray texts = p_value;
			out.put_32(TAG_STRINGS);
			out.put_32(texts.size());
			for (const String &text : texts.read()) {
				out.put_string(text);
			}
		} break;
		case Variant::POOL_VECTOR2_ARRAY: write_array(TAG_VECTOR2S, PoolVector2Array(p_value)); break;
		case Variant::POOL_VECTOR3_ARRAY: write_array(TAG_VECTOR3S, PoolVector3Array(p_value)); break;
		case Variant::POOL_COLOR_ARRAY: write_array(TAG_COLORS, PoolColorArray(p_value)); break;
		default: FAIL_NOW("Invalid variant.");
	}
}
