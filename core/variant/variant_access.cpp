/*
 * Reads, writes, searches and walks the contents of a Variant when its type is known only at run
 * time. Value types such as vectors, rectangles and colors are described by constant tables that
 * map a member name to a kind and a place among the floats; one pair of helpers, get_member and
 * set_member, then does the access for lookups by name, by string key and by index. Containers,
 * strings and objects are handled by the access methods themselves. Validity is reported through a
 * flag beside the result. Iteration keeps its whole state in a Variant owned by the caller, so
 * iter_init has to run before iter_get and iter_next are given that same iterator.
 */
#include "core/object/core_string_names.h"
#include "core/variant/variant_internal.h"

#include <span>

namespace {

// Members of the value types, all of which are floats side by side.

enum MemberKind : uint8_t {
	// `index` is the place of the first float.
	MEMBER_REAL,
	// The kinds from MEMBER_REAL to MEMBER_COLUMN must keep their order and values, because
	// Variant::set uses them as indices into a table of types.
	MEMBER_VECTOR2,
	MEMBER_VECTOR3,
	// `index` is the axis.
	MEMBER_COLUMN,
	// Covers the first nine floats as a whole, so `index` is not read for it.
	MEMBER_BASIS,
	// The corner opposite of the position.
	MEMBER_END,
	// `index` is 0 for hue, 1 for saturation, 2 for value.
	MEMBER_HSV,
	// A channel in the range of 0 to 255.
	MEMBER_BYTE,
};

// One named member of a value type. The same entry serves lookups by StringName, lookups by String
// and the property list.
struct Member {
	// A pointer to a field of CoreNames and not the name itself, which lets the tables be
	// constexpr; the real name is read through the singleton at lookup time.
	const StringName CoreNames::*name;
	const char *text;
	MemberKind kind;
	uint8_t index;
};

// Takes the field of CoreNames and the text from one token, so the two ways of looking up a member
// cannot disagree about its name.
#define MEMBER(m_name, m_kind, m_index)                                                                                                    \
	{ &CoreNames::m_name, #m_name, m_kind, m_index }

// In the order in which they are listed to people.
constexpr Member VECTOR_MEMBERS[] = { MEMBER(x, MEMBER_REAL, 0), MEMBER(y, MEMBER_REAL, 1), MEMBER(z, MEMBER_REAL, 2),
	MEMBER(w, MEMBER_REAL, 3) };
// Position takes floats 0 and 1, size takes 2 and 3. The end is computed from both, so its index
// is unused.
constexpr Member RECT2_MEMBERS[] = { MEMBER(position, MEMBER_VECTOR2, 0), MEMBER(size, MEMBER_VECTOR2, 2), MEMBER(end, MEMBER_END, 0) };
constexpr Member TRANSFORM2D_MEMBERS[] = { MEMBER(x, MEMBER_VECTOR2, 0), MEMBER(y, MEMBER_VECTOR2, 2), MEMBER(origin, MEMBER_VECTOR2, 4) };
// The normal shares its floats with x, y and z: writing x also changes the first component of the
// normal.
constexpr Member PLANE_MEMBERS[] = { MEMBER(normal, MEMBER_VECTOR3, 0), MEMBER(x, MEMBER_REAL, 0), MEMBER(y, MEMBER_REAL, 1),
	MEMBER(z, MEMBER_REAL, 2), MEMBER(d, MEMBER_REAL, 3) };
constexpr Member AABB_MEMBERS[] = { MEMBER(position, MEMBER_VECTOR3, 0), MEMBER(size, MEMBER_VECTOR3, 3), MEMBER(end, MEMBER_END, 0) };
constexpr Member BASIS_MEMBERS[] = { MEMBER(x, MEMBER_COLUMN, 0), MEMBER(y, MEMBER_COLUMN, 1), MEMBER(z, MEMBER_COLUMN, 2) };
// The basis fills floats 0 to 8, which puts the origin at 9.
constexpr Member TRANSFORM_MEMBERS[] = { MEMBER(basis, MEMBER_BASIS, 0), MEMBER(origin, MEMBER_VECTOR3, 9) };
constexpr Member COLOR_MEMBERS[] = { MEMBER(r, MEMBER_REAL, 0), MEMBER(g, MEMBER_REAL, 1), MEMBER(b, MEMBER_REAL, 2),
	MEMBER(a, MEMBER_REAL, 3), MEMBER(h, MEMBER_HSV, 0), MEMBER(s, MEMBER_HSV, 1), MEMBER(v, MEMBER_HSV, 2), MEMBER(r8, MEMBER_BYTE, 0),
	MEMBER(g8, MEMBER_BYTE, 1), MEMBER(b8, MEMBER_BYTE, 2), MEMBER(a8, MEMBER_BYTE, 3) };

#undef MEMBER

// Empty for types without members.
std::span<const Member> get_members(Variant::Type p_type) {
	// The vector types share one table and cut it to their length, so z is found on a VECTOR3 but
	// not on a VECTOR2. A quaternion takes all four entries.
	switch (p_type) {
		case Variant::VECTOR2: return std::span(VECTOR_MEMBERS, 2);
		case Variant::VECTOR3: return std::span(VECTOR_MEMBERS, 3);
		case Variant::QUAT: return VECTOR_MEMBERS;
		case Variant::RECT2: return RECT2_MEMBERS;
		case Variant::TRANSFORM2D: return TRANSFORM2D_MEMBERS;
		case Variant::PLANE: return PLANE_MEMBERS;
		case Variant::AABB: return AABB_MEMBERS;
		case Variant::BASIS: return BASIS_MEMBERS;
		case Variant::TRANSFORM: return TRANSFORM_MEMBERS;
		case Variant::COLOR: return COLOR_MEMBERS;
		default: return {};
	}
}

// Returns a pointer into the constant tables, which stays valid for the whole run, or null when
// the type has no such member.
const Member *find_member(Variant::Type p_type, const StringName &p_name) {
	const CoreNames *names = CoreNames::get_singleton();
	for (const Member &member : get_members(p_type)) {
		if (names->*member.name == p_name) {
			return &member;
		}
	}
	return nullptr;
}

// The same search by text, for string keys, which spares making a StringName from a key that may
// match nothing.
const Member *find_member(Variant::Type p_type, const String &p_name) {
	for (const Member &member : get_members(p_type)) {
		if (p_name == member.text) {
			return &member;
		}
	}
	return nullptr;
}

// The type a member has for the outside. The value's own type matters only for the end, which is a
// Vector2 on a RECT2 and otherwise a Vector3.
Variant::Type get_member_type(Variant::Type p_type, const Member &p_member) {
	switch (p_member.kind) {
		case MEMBER_REAL:
		case MEMBER_HSV: return Variant::REAL;
		case MEMBER_BYTE: return Variant::INT;
		case MEMBER_VECTOR2: return Variant::VECTOR2;
		case MEMBER_VECTOR3:
		case MEMBER_COLUMN: return Variant::VECTOR3;
		case MEMBER_BASIS: return Variant::BASIS;
		case MEMBER_END: return p_type == Variant::RECT2 ? Variant::VECTOR2 : Variant::VECTOR3;
	}
	return Variant::NIL;
}

// Reads straight from the floats of the value, reinterpreting those at the index as the member's
// type. The kind and index must come from the table or the Element for this very type, as nothing
// here checks that they fit.
Variant get_member(const Variant &p_value, MemberKind p_kind, int p_index) {
	const real_t *components = VariantOp::get_components(p_value).first;
	switch (p_kind) {
		case MEMBER_REAL: return components[p_index];
		case MEMBER_VECTOR2: return *reinterpret_cast<const Vector2 *>(components + p_index);
		case MEMBER_VECTOR3: return *reinterpret_cast<const Vector3 *>(components + p_index);
		// A column is fetched through the basis and not as three adjacent floats. It works for a
		// TRANSFORM as well, since its basis comes first.
		case MEMBER_COLUMN: return reinterpret_cast<const Basis *>(components)->get_axis(p_index);
		case MEMBER_BASIS: return *reinterpret_cast<const Basis *>(components);
		case MEMBER_END:
			if (p_value.get_type() == Variant::RECT2) {
				return reinterpret_cast<const Rect2 *>(components)->get_end();
			}
			return reinterpret_cast<const AABB *>(components)->get_end();
		case MEMBER_HSV: {
			const Color &color = *reinterpret_cast<const Color *>(components);
			return p_index == 0 ? color.get_h() : (p_index == 1 ? color.get_s() : color.get_v());
		}
		// A channel of 0.2 gives 0.2 * 255 = 51. The result is not clamped, so a channel of 2.0
		// reads as 510.
		case MEMBER_BYTE: return VariantOp::truncate(Math::round(components[p_index] * 255.0));
	}
	return Variant();
}

// The new value must be of the member's type, or any number for numbers.
void set_member(Variant &r_value, MemberKind p_kind, int p_index, const Variant &p_new) {
	// The accessor hands out const floats; the cast lets the value be changed in place, without
	// building a new Variant.
	real_t *components = const_cast<real_t *>(VariantOp::get_components(r_value).first);
	switch (p_kind) {
		case MEMBER_REAL: components[p_index] = p_new; break;
		case MEMBER_VECTOR2: *reinterpret_cast<Vector2 *>(components + p_index) = p_new; break;
		case MEMBER_VECTOR3: *reinterpret_cast<Vector3 *>(components + p_index) = p_new; break;
		case MEMBER_COLUMN: reinterpret_cast<Basis *>(components)->set_axis(p_index, p_new); break;
		case MEMBER_BASIS: *reinterpret_cast<Basis *>(components) = p_new; break;
		case MEMBER_END:
			if (r_value.get_type() == Variant::RECT2) {
				reinterpret_cast<Rect2 *>(components)->set_end(p_new);
			} else {
				reinterpret_cast<AABB *>(components)->set_end(p_new);
			}
			break;
		case MEMBER_HSV: {
			Color &color = *reinterpret_cast<Color *>(components);
			// All three parts are read before one is replaced, because hue, saturation and value
			// are not stored but derived from red, green and blue. Alpha is passed back unchanged.
			float hsv[] = { color.get_h(), color.get_s(), color.get_v() };
			hsv[p_index] = p_new;
			color.set_hsv(hsv[0], hsv[1], hsv[2], color.a);
			break;
		}
		// The reverse of the read: 51 is stored as 51 / 255 = 0.2. The division is done in double
		// and then narrowed to real_t.
		case MEMBER_BYTE: components[p_index] = real_t(double(p_new) / 255.0); break;
	}
}

// Numbers are interchangeable, so an integer may go into a real member and a real into a byte
// channel. Other types have to match exactly.
bool is_accepted(Variant::Type p_member_type, const Variant &p_new) {
	return p_new.get_type() == p_member_type || (p_new.is_num() && (p_member_type == Variant::REAL || p_member_type == Variant::INT));
}

// Negative indices count from the end, once. -1 for what is outside.
int get_index(const Variant &p_key, int p_count) {
	// With a count of 4, -1 becomes 3, while -5 becomes -1 and is refused. A count of 0 refuses
	// every index. Callers check first that the key is a number, as it is converted here without a
	// test.
	int index = p_key;
	if (index < 0) {
		index += p_count;
	}
	return index >= 0 && index < p_count ? index : -1;
}

// The part of a value type that an index stands for; `index` is -1 when there is none.
struct Element {
	MemberKind kind = MEMBER_REAL;
	int index = -1;

	// Expects a numeric key. Types not listed in the switch, such as RECT2 or QUAT, keep -1 and
	// thus have no access by index.
	Element(Variant::Type p_type, const Variant &p_key) {
		switch (p_type) {
			case Variant::VECTOR2: index = get_index(p_key, 2); break;
			case Variant::VECTOR3: index = get_index(p_key, 3); break;
			// Colors take integer keys only; a real such as 1.0, which the vectors accept, finds
			// nothing here.
			case Variant::COLOR: index = p_key.get_type() == Variant::INT ? get_index(p_key, 4) : -1; break;
			case Variant::TRANSFORM2D:
				kind = MEMBER_VECTOR2;
				// Each column is two floats wide, so key 2 gives place 4, the origin. A key
				// outside gives -2, which is still negative and so still counts as none.
				index = get_index(p_key, 3) * 2;
				break;
			case Variant::BASIS:
				kind = MEMBER_COLUMN;
				index = get_index(p_key, 3);
				break;
			case Variant::TRANSFORM:
				kind = MEMBER_COLUMN;
				index = get_index(p_key, 4);
				// Keys 0 to 2 are the axes of the basis and key 3 is the origin, which starts at
				// float 9. Key -1 also ends up here, as -1 + 4 = 3.
				if (index == 3) {
					kind = MEMBER_VECTOR3;
					index = 9;
				}
				break;
			default: break;
		}
	}
};

}

// Strings, objects and containers are answered inside the switch. The other types fall through to
// the member tables for a string key or to Element for a number, and any other key leaves the
// result nil and invalid.
Variant Variant::get(const Variant &p_key, bool *r_valid) const {
	bool unused;
	// Binding to a local when the caller passes null lets the rest of the method write the flag
	// without testing the pointer.
	bool &valid = r_valid ? *r_valid : unused;
	valid = false;
	switch (_type) {
		case STRING: {
			const int index = p_key.is_num() ? get_index(p_key, _as<String>().length()) : -1;
			valid = index >= 0;
			return valid ? Variant(_as<String>().substr(index, 1)) : Variant();
		}
		case OBJECT: {
			Object *object = *this;
			// The conversion yields null both for an object that was freed and for an empty
			// reference; the helper decides whether an error is printed. Either way the get is
			// invalid.
			if (!object) {
				if (VariantOp::is_freed_object_reported(*this)) {
					PRINT_ERROR("Attempted get on a deleted object.");
				}
				return Variant();
			}
			// String keys name a property, while keys of other types go to the object's keyed
			// access. The object sets the flag itself.
			return p_key._type == STRING ? object->get(StringName(p_key._as<String>()), &valid) : object->get_keyed(p_key, &valid);
		}
		case DICTIONARY: {
			const Variant *value = _as<Dictionary>().getptr(p_key);
			valid = value != nullptr;
			return valid ? *value : Variant();
		}
		case ARRAY: {
			const int index = p_key.is_num() ? get_index(p_key, _as<Array>().size()) : -1;
			valid = index >= 0;
			return valid ? _as<Array>().get(index) : Variant();
		}
		case POOL_BYTE_ARRAY:
		case POOL_INT_ARRAY:
		case POOL_REAL_ARRAY:
		case POOL_STRING_ARRAY:
		case POOL_VECTOR2_ARRAY:
		case POOL_VECTOR3_ARRAY:
		case POOL_COLOR_ARRAY:
			// The lambda is instantiated for the types dispatch knows, so `if constexpr` keeps the
			// element access out of those that are not pool arrays. The nil after it only
			// satisfies these other instantiations.
			return VariantOp::dispatch(_type, [&]<typename T>() -> Variant {
				if constexpr (VariantOp::IS_POOL_ARRAY<T>) {
					const int index = p_key.is_num() ? get_index(p_key, _as<T>().size()) : -1;
					valid = index >= 0;
					return valid ? Variant(_as<T>()[index]) : Variant();
				}
				return Variant();
			});
		default: break;
	}
	if (p_key._type == STRING) {
		const Member *member = find_member(_type, p_key._as<String>());
		valid = member != nullptr;
		return valid ? get_member(*this, member->kind, member->index) : Variant();
	}
	if (p_key.is_num()) {
		const Element element(_type, p_key);
		valid = element.index >= 0;
		return valid ? get_member(*this, element.kind, element.index) : Variant();
	}
	return Variant();
}

// Follows the same order as get: containers return from the switch, value types go on to the
// members. An invalid key or value leaves the Variant as it was and the flag false.
void Variant::set(const Variant &p_key, const Variant &p_value, bool *r_valid) {
	bool unused;
	bool &valid = r_valid ? *r_valid : unused;
	valid = false;
	switch (_type) {
		case STRING: {
			// Refers to the string held by this Variant. The new string is fully built from it
			// before the assignment replaces it, and it must not be used as the old text
			// afterwards.
			const String &text = _as<String>();
			const int index = p_key.is_num() ? get_index(p_key, text.length()) : -1;
			// The one character at the index is replaced by the whole new part, so the length may
			// change: setting index 1 of "abc" to "xyz" gives "axyzc". A number is taken as a
			// character code, so 65 puts in "A".
			if (index >= 0 && (p_value.is_num() || p_value._type == STRING)) {
				const String part = p_value.is_num() ? String::chr(p_value) : p_value._as<String>();
				*this = text.substr(0, index) + part + text.substr(index + 1, text.length());
				valid = true;
			}
			return;
		}
		case OBJECT: {
			Object *object = *this;
			if (!object) {
				if (VariantOp::is_freed_object_reported(*this)) {
					PRINT_ERROR("Attempted set on a deleted object.");
				}
			} else if (p_key._type == STRING) {
				object->set(StringName(p_key._as<String>()), p_value, &valid);
			} else {
				object->set_keyed(p_key, p_value, &valid);
			}
			return;
		}
		case DICTIONARY:
			// There is no range or type to check, so setting is valid for any key, including one
			// the dictionary does not hold yet.
			_as<Dictionary>()[p_key] = p_value;
			valid = true;
			return;
		case ARRAY: {
			const int index = p_key.is_num() ? get_index(p_key, _as<Array>().size()) : -1;
			if (index >= 0) {
				_as<Array>().set(index, p_value);
				valid = true;
			}
			return;
		}
		case POOL_BYTE_ARRAY:
		case POOL_INT_ARRAY:
		case POOL_REAL_ARRAY:
		case POOL_STRING_ARRAY:
		case POOL_VECTOR2_ARRAY:
		case POOL_VECTOR3_ARRAY:
		case POOL_COLOR_ARRAY:
			VariantOp::dispatch(_type, [&]<typename T>() {
				if constexpr (VariantOp::IS_POOL_ARRAY<T>) {
					using E = decltype(_as<T>()[0]);
					const int index = p_key.is_num() ? get_index(p_key, _as<T>().size()) : -1;
					// A default element is wrapped in a Variant just to learn which type the
					// array's elements have outside. Numbers may be converted to a numeric
					// element, but a string array refuses a number.
					if (index >= 0 && is_accepted(Variant(E())._type, p_value)) {
						_as<T>().set(index, p_value.operator E());
						valid = true;
					}
				}
			});
			return;
		default: break;
	}
	if (p_key._type == STRING) {
		const Member *member = find_member(_type, p_key._as<String>());
		if (!member) {
			return;
		}
		const Type member_type = get_member_type(_type, *member);
		// The distance of a plane takes whatever has a number in it. Numbers come in single precision here.
		if (p_value.is_num() || (_type == PLANE && member->name == &CoreNames::d)) {
			// A number is refused for a member that is itself a vector or basis.
			valid = member_type == REAL || member_type == INT;
			if (valid) {
				// The cut to float happens before the value reaches the member: 16777217 arrives
				// as 16777216. set_named hands the value on as it is.
				set_member(*this, member->kind, member->index, float(p_value));
			}
		} else if (p_value._type == member_type) {
			set_member(*this, member->kind, member->index, p_value);
			valid = true;
		}
	} else if (p_key.is_num()) {
		const Element element(_type, p_key);
		// Indexed by MemberKind. Element yields only the first four kinds, so the table needs no
		// entries for the basis, the end or the color kinds. Both vectors and columns of three
		// floats appear as VECTOR3.
		static constexpr Type TYPES[] = { REAL, VECTOR2, VECTOR3, VECTOR3 };
		if (element.index >= 0 && is_accepted(TYPES[element.kind], p_value)) {
			set_member(*this, element.kind, element.index, p_value);
			valid = true;
		}
	}
}

// Looks among the members by StringName first, which avoids the conversion to String that the
// detour through get needs.
Variant Variant::get_named(const StringName &p_name, bool *r_valid) const {
	bool unused;
	bool &valid = r_valid ? *r_valid : unused;
	// Starts as true because the member branch returns at once. The later paths overwrite it with
	// the outcome of get or of the object.
	valid = true;
	if (const Member *member = find_member(_type, p_name)) {
		return get_member(*this, member->kind, member->index);
	}
	if (_type != OBJECT) {
		// Keys of a dictionary; nothing else has a name.
		return get(String(p_name), &valid);
	}
	Object *object = *this;
	if (object) {
		return object->get(p_name, &valid);
	}
	if (VariantOp::is_freed_object_reported(*this)) {
		PRINT_ERROR("Attempted get on a deleted object.");
	}
	valid = false;
	return Variant();
}

void Variant::set_named(const StringName &p_name, const Variant &p_value, bool *r_valid) {
	bool unused;
	bool &valid = r_valid ? *r_valid : unused;
	valid = false;
	if (const Member *member = find_member(_type, p_name)) {
		// Checks the type before writing, since set_member converts without any test. Unlike set,
		// a plane's distance gets no exception here and must be given a number.
		valid = is_accepted(get_member_type(_type, *member), p_value);
		if (valid) {
			set_member(*this, member->kind, member->index, p_value);
		}
		return;
	}
	if (_type != OBJECT) {
		set(String(p_name), p_value, &valid);
		return;
	}
	Object *object = *this;
	if (object) {
		object->set(p_name, p_value, &valid);
	} else if (VariantOp::is_freed_object_reported(*this)) {
		PRINT_ERROR("Attempted set on a deleted object.");
	}
}

// The flag tells whether the question makes sense for these types, the return value whether the
// key was found. A search that finds nothing is still valid.
bool Variant::in(const Variant &p_key, bool *r_valid) const {
	bool unused;
	bool &valid = r_valid ? *r_valid : unused;
	valid = true;
	switch (_type) {
		case STRING: valid = p_key._type == STRING; return valid && _as<String>().find(p_key._as<String>(), 0) >= 0;
		case OBJECT: {
			Object *object = *this;
			if (!object) {
				if (VariantOp::is_freed_object_reported(*this)) {
					PRINT_ERROR("Attempted 'in' on a deleted object.");
				}
				valid = false;
				return false;
			}
			bool found = false;
			get(p_key, &found);
			return found;
		}
		case DICTIONARY: return _as<Dictionary>().has(p_key);
		case ARRAY:
			// Elements are compared with the general equality operator, so the types on both sides
			// may differ. Only the truth of the result counts; a pair that cannot be compared does
			// not make the search invalid.
			for (const Variant &element : _as<Array>()) {
				Variant result;
				bool comparable;
				evaluate(OP_EQUAL, element, p_key, result, comparable);
				if (result) {
					return true;
				}
			}
			return false;
		case POOL_BYTE_ARRAY:
		case POOL_INT_ARRAY:
		case POOL_REAL_ARRAY:
		case POOL_STRING_ARRAY:
		case POOL_VECTOR2_ARRAY:
		case POOL_VECTOR3_ARRAY:
		case POOL_COLOR_ARRAY:
			return VariantOp::dispatch(_type, [&]<typename T>() -> bool {
				if constexpr (VariantOp::IS_POOL_ARRAY<T>) {
					using E = decltype(_as<T>()[0]);
					// A key that could never be an element, such as a string sought in an integer
					// array, makes the question invalid instead of merely false.
					valid = is_accepted(Variant(E())._type, p_key);
					if (!valid) {
						return false;
					}
					// Not cut to 8 bits: 256 is no element of a byte array.
					using Sought = std::conditional_t<std::is_same_v<E, uint8_t>, int, E>;
					const Sought sought = p_key.operator Sought();
					// Keeps read access to the array open for as long as the elements are being
					// compared.
					const auto r = _as<T>().read();
					return std::any_of(r.begin(), r.end(), [&](const E &p_element) { return p_element == sought; });
				}
				return false;
			});
		default: valid = false; return false;
	}
}

// Appends to the list without clearing it. Value types list their table in order, including
// computed members such as the end or the hue.
void Variant::get_property_list(List<PropertyInfo> *p_list) const {
	for (const Member &member : get_members(_type)) {
		p_list->push_back(PropertyInfo(get_member_type(_type, member), member.text));
	}
	if (_type == DICTIONARY) {
		for (const Variant &key : _as<Dictionary>().keys()) {
			// Only string keys can serve as property names, so others are left out. The listed
			// type is STRING for each of them, whatever the type of the stored value.
			if (key._type == STRING) {
				p_list->push_back(PropertyInfo(STRING, key));
			}
		}
	} else if (_type == OBJECT) {
		Object *object = *this;
		if (object) {
			object->get_property_list(p_list);
		} else if (VariantOp::is_freed_object_reported(*this)) {
			PRINT_ERROR("Attempted get property list on a deleted object.");
		}
	}
}

// Iteration.

namespace {

// The number of positions in what is walked by index, -1 for other types.
int64_t get_position_count(const Variant &p_value) {
	// Nil is answered here so that dispatch is never asked about a type without a value.
	if (p_value.get_type() == Variant::NIL) {
		return -1;
	}
	return VariantOp::dispatch(p_value.get_type(), [&]<typename T>() -> int64_t {
		if constexpr (std::is_same_v<T, String>) {
			return VariantOp::get<T>(p_value).length();
		} else if constexpr (std::is_same_v<T, Array> || VariantOp::IS_POOL_ARRAY<T>) {
			return VariantOp::get<T>(p_value).size();
		}
		return -1;
	});
}

// Lets the object's own method move the iterator, which it gets as the one element of an array.
bool iterate_object(Object *p_object, const StringName &p_method, Variant &r_iter, bool &r_valid) {
	// The array handed to the method shares its content with `state`, so what the method puts into
	// the element is visible here after the call.
	Array state;
	state.push_back(r_iter);
	const Variant argument = state;
	const Variant *args[] = { &argument };
	Variant::CallError error;
	const Variant has_element = p_object->call(p_method, args, 1, error);
	// The method may replace the element but must leave exactly one; otherwise there is no next
	// iterator to read. On failure r_iter keeps its old value.
	r_valid = state.size() == 1 && error.error == Variant::CallError::CALL_OK;
	if (!r_valid) {
		return false;
	}
	r_iter = state[0];
	return has_element;
}

}

// Sets the iterator to the first position and returns whether there is an element at all. An empty
// range or container is valid but returns false, while a type that cannot be walked clears
// r_valid.
bool Variant::iter_init(Variant &r_iter, bool &r_valid) const {
	r_valid = true;
	switch (_type) {
		case INT: r_iter = 0; return _data.integer > 0;
		// A real bound need not be whole: 2.5 walks 0, 1 and 2, as 2 is still below it.
		case REAL: r_iter = 0; return _data.real > 0.0;
		case VECTOR2: {
			// Walks from x up to but not including y, so (2, 5) gives 2, 3 and 4. Both ends are
			// truncated to whole numbers first.
			const int64_t from = VariantOp::truncate(_as<Vector2>().x), to = VariantOp::truncate(_as<Vector2>().y);
			r_iter = from;
			return from < to;
		}
		case VECTOR3: {
			const Vector3 &range = _as<Vector3>();
			const int64_t from = VariantOp::truncate(range.x), to = VariantOp::truncate(range.y), step = VariantOp::truncate(range.z);
			r_iter = from;
			// The step has to lead from start to end. (0, 10, 3) gives 0, 3, 6 and 9; a step of 0
			// or one in the wrong direction gives an empty walk, not an endless one.
			return from < to ? step > 0 : (from > to && step < 0);
		}
		case DICTIONARY: {
			// The iterator of a dictionary is the key itself and not a position. For an empty
			// dictionary it is left untouched.
			const Variant *first = _as<Dictionary>().next();
			if (first) {
				r_iter = *first;
			}
			return first != nullptr;
		}
		case OBJECT: {
			Object *object = *this;
			if (object) {
				return iterate_object(object, CoreNames::get_singleton()->_iter_init, r_iter, r_valid);
			}
			if (VariantOp::is_freed_object_reported(*this)) {
				PRINT_ERROR("Attempted iteration start on a deleted object.");
			}
			r_valid = false;
			return false;
		}
		default: {
			const int64_t count = get_position_count(*this);
			r_valid = count >= 0;
			if (count <= 0) {
				return false;
			}
			r_iter = 0;
			return true;
		}
	}
}

// Moves the iterator on and returns whether it stands on an element. When the walk is over,
// ranges, dictionaries and indexed types leave the iterator at its last value.
bool Variant::iter_next(Variant &r_iter, bool &r_valid) const {
	r_valid = true;
	if (_type == DICTIONARY) {
		const Variant *key = _as<Dictionary>().next(&r_iter);
		if (key) {
			r_iter = *key;
		}
		return key != nullptr;
	}
	if (_type == OBJECT) {
		Object *object = *this;
		if (object) {
			return iterate_object(object, CoreNames::get_singleton()->_iter_next, r_iter, r_valid);
		}
		if (VariantOp::is_freed_object_reported(*this)) {
			PRINT_ERROR("Attempted iteration check next on a deleted object.");
		}
		r_valid = false;
		return false;
	}

	// Only a VECTOR3 carries its own step; everything else that gets here advances by one.
	const int64_t step = _type == VECTOR3 ? VariantOp::truncate(_as<Vector3>().z) : 1;
	int64_t next;
	// A step past the range of 64 bits would wrap around and could pass the bound test again, so
	// it ends the walk. That is a regular end, and r_valid stays true.
	if (__builtin_add_overflow(int64_t(r_iter), step, &next)) {
		return false;
	}
	bool has_element;
	switch (_type) {
		case INT: has_element = next < _data.integer; break;
		case REAL: has_element = double(next) < _data.real; break;
		case VECTOR2: has_element = next < VariantOp::truncate(_as<Vector2>().y); break;
		case VECTOR3: {
			const int64_t to = VariantOp::truncate(_as<Vector3>().y);
			has_element = step > 0 ? next < to : (step < 0 && next > to);
			break;
		}
		default: {
			// The size is asked for anew at each step and not remembered from iter_init, so the
			// bound follows the container's current size.
			const int64_t count = get_position_count(*this);
			r_valid = count >= 0;
			has_element = next < count;
			break;
		}
	}
	if (has_element) {
		r_iter = next;
	}
	return has_element;
}

// For numbers, ranges and dictionaries the iterator already is the element, so a dictionary yields
// its keys and not its values.
Variant Variant::iter_get(const Variant &p_iter, bool &r_valid) const {
	r_valid = true;
	switch (_type) {
		case INT:
		case REAL:
		case VECTOR2:
		case VECTOR3:
		case DICTIONARY: return p_iter;
		case STRING: return _as<String>().substr(p_iter, 1);
		case OBJECT: {
			Object *object = *this;
			if (object) {
				// The iterator is passed directly, not wrapped in an array as for the other two
				// methods, because reading an element does not move it.
				const Variant *args[] = { &p_iter };
				CallError error;
				const Variant element = object->call(CoreNames::get_singleton()->_iter_get, args, 1, error);
				r_valid = error.error == CallError::CALL_OK;
				return r_valid ? element : Variant();
			}
			if (VariantOp::is_freed_object_reported(*this)) {
				PRINT_ERROR("Attempted iteration get next on a deleted object.");
			}
			r_valid = false;
			return Variant();
		}
		default: {
			const int64_t position = p_iter;
			// The range is checked before get is called, since get would count a negative position
			// from the end. Types that are not walked by index have a count of -1, which no
			// position can be below, so they come out as invalid.
			r_valid = position >= 0 && position < get_position_count(*this);
			return r_valid ? get(position) : Variant();
		}
	}
}
