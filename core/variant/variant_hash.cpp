#include "core/variant/value_depth.h"
#include "core/variant/variant_internal.h"

static constexpr uint32_t SCALAR_SEED = 5381;
// Of matrices and of arrays whose elements are hashed one by one. It does differ.
static constexpr uint32_t MATRIX_SEED = 5831;

static uint32_t _hash_components(VariantOp::Components p_components, uint32_t p_hash) {
	for (int64_t i = 0; i < p_components.count; ++i) {
		p_hash = hash_djb2_one_float(p_components.first[i], p_hash);
	}
	return p_hash;
}

template <typename T>
static uint32_t _hash_bytes(const PoolVector<T> &p_array) {
	return hash_djb2_buffer(reinterpret_cast<const uint8_t *>(p_array.read().ptr()), p_array.size() * int64_t(sizeof(T)));
}

uint32_t Variant::hash() const {
	switch (_type) {
		case BOOL: return _data.boolean;
		case INT: return uint32_t(_data.integer);
		case REAL: return hash_djb2_one_float(_data.real);
		case STRING: return _as<String>().hash();
		case VECTOR2:
		case RECT2:
		case VECTOR3:
		case PLANE:
		case QUAT:
		case COLOR: return _hash_components(VariantOp::get_components(*this), SCALAR_SEED);
		case TRANSFORM2D:
		case BASIS:
		case POOL_VECTOR2_ARRAY:
		case POOL_VECTOR3_ARRAY:
		case POOL_COLOR_ARRAY: return _hash_components(VariantOp::get_components(*this), MATRIX_SEED);
		case AABB: {
			uint32_t hash = MATRIX_SEED;
			for (int i = 0; i < 3; ++i) {
				hash = hash_djb2_one_float(_data.aabb->position[i], hash);
				hash = hash_djb2_one_float(_data.aabb->size[i], hash);
			}
			return hash;
		}
		case TRANSFORM: {
			uint32_t hash = MATRIX_SEED;
			for (int i = 0; i < 3; ++i) {
				hash = _hash_components({ &_data.transform->basis[i].x, 3 }, hash);
				hash = hash_djb2_one_float(_data.transform->origin[i], hash);
			}
			return hash;
		}
		case NODE_PATH: return _as<NodePath>().hash();
		case _RID: return hash_djb2_one_32(_as<RID>().get_id());
		case OBJECT: return hash_djb2_one_32(uint32_t(VariantOp::get_object_key(*this)));
		case DICTIONARY: return _as<Dictionary>().hash();
		case ARRAY: return _as<Array>().hash();
		case POOL_BYTE_ARRAY: return _as<PoolByteArray>().empty() ? hash_djb2_one_32(0) : _hash_bytes(_as<PoolByteArray>());
		case POOL_INT_ARRAY: return _as<PoolIntArray>().empty() ? hash_djb2_one_32(0) : _hash_bytes(_as<PoolIntArray>());
		case POOL_REAL_ARRAY: return _as<PoolRealArray>().empty() ? hash_djb2_one_float(0) : _hash_bytes(_as<PoolRealArray>());
		case POOL_STRING_ARRAY: {
			uint32_t hash = MATRIX_SEED;
			for (const String &text : _as<PoolStringArray>().read()) {
				hash = hash_djb2_one_32(text.hash(), hash);
			}
			return hash;
		}
		default: return 0;
	}
}

bool Variant::hash_compare(const Variant &p_other) const {
	if (_type != p_other._type) {
		return false;
	}
	switch (_type) {
		case INT: return _data.integer == p_other._data.integer;
		case REAL: return HashMapComparatorDefault<double>::compare(_data.real, p_other._data.real);
		case STRING: return _as<String>() == p_other._as<String>();
		case VECTOR2:
		case RECT2:
		case VECTOR3:
		case PLANE:
		case QUAT:
		case COLOR:
		case TRANSFORM2D:
		case AABB:
		case BASIS:
		case TRANSFORM:
		case POOL_REAL_ARRAY:
		case POOL_VECTOR2_ARRAY:
		case POOL_VECTOR3_ARRAY:
		case POOL_COLOR_ARRAY: {
			// NaN equals NaN here, so that a key that holds one is found again.
			const VariantOp::Components a = VariantOp::get_components(*this), b = VariantOp::get_components(p_other);
			return std::equal(a.first, a.first + a.count, b.first, b.first + b.count,
					[](real_t p_a, real_t p_b) { return HashMapComparatorDefault<real_t>::compare(p_a, p_b); });
		}
		case ARRAY: {
			const Array &a = _as<Array>(), &b = p_other._as<Array>();
			if (a.size() != b.size() || a.id() == b.id()) {
				return a.size() == b.size();
			}
			const ValueDepth depth;
			return !depth.is_exceeded() &&
					std::equal(a.begin(), a.end(), b.begin(), [](const Variant &p_a, const Variant &p_b) { return p_a.hash_compare(p_b); });
		}
		default: return *this == p_other;
	}
}
