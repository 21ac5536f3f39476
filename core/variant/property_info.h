// Descriptions of properties, methods and signals: the plain records in which objects and the class registry report what
// exists, and `TypeInfoOf`, which describes a native type as an argument or a result.
#pragma once

#include "core/containers/list.h"
#include "core/variant/variant.h"

// How an editor presents a value; what `PropertyInfo::hint_string` means depends on it.
enum PropertyHint : int {
	PROPERTY_HINT_NONE = 0,
	PROPERTY_HINT_RANGE = 1,
	PROPERTY_HINT_EXP_RANGE = 2,
	PROPERTY_HINT_ENUM = 3,
	PROPERTY_HINT_EXP_EASING = 4,
	PROPERTY_HINT_LENGTH = 5,
	PROPERTY_HINT_KEY_ACCEL = 7,
	PROPERTY_HINT_FLAGS = 8,
	PROPERTY_HINT_LAYERS_2D_RENDER = 9,
	PROPERTY_HINT_LAYERS_2D_PHYSICS = 10,
	PROPERTY_HINT_LAYERS_3D_RENDER = 11,
	PROPERTY_HINT_LAYERS_3D_PHYSICS = 12,
	PROPERTY_HINT_FILE = 13,
	PROPERTY_HINT_DIR = 14,
	PROPERTY_HINT_GLOBAL_FILE = 15,
	PROPERTY_HINT_GLOBAL_DIR = 16,
	PROPERTY_HINT_RESOURCE_TYPE = 17,
	PROPERTY_HINT_MULTILINE_TEXT = 18,
	PROPERTY_HINT_PLACEHOLDER_TEXT = 19,
	PROPERTY_HINT_COLOR_NO_ALPHA = 20,
	PROPERTY_HINT_IMAGE_COMPRESS_LOSSY = 21,
	PROPERTY_HINT_IMAGE_COMPRESS_LOSSLESS = 22,
	PROPERTY_HINT_OBJECT_ID = 23,
	// "type:...", "type/hint:...", or "19:..." for arrays of arrays.
	PROPERTY_HINT_ARRAY_ELEMENT_TYPE = 24,
	PROPERTY_HINT_NODE_PATH_VALID_TYPES = 35,
	PROPERTY_HINT_SCALE = 39,
	PROPERTY_HINT_NODE_PATH_SCENE_TREE_EDITOR_COLLAPSE_LEVEL = 42,
};

// Where a property takes part.
enum PropertyUsageFlags : int {
	PROPERTY_USAGE_STORAGE = 1,
	PROPERTY_USAGE_EDITOR = 2,
	PROPERTY_USAGE_NETWORK = 4,
	PROPERTY_USAGE_EDITOR_HELPER = 8,
	PROPERTY_USAGE_CHECKABLE = 16,
	PROPERTY_USAGE_CHECKED = 32,
	PROPERTY_USAGE_INTERNATIONALIZED = 64,
	PROPERTY_USAGE_GROUP = 128,
	PROPERTY_USAGE_CATEGORY = 256,
	PROPERTY_USAGE_NO_INSTANCE_STATE = 2048,
	PROPERTY_USAGE_RESTART_IF_CHANGED = 4096,
	PROPERTY_USAGE_SCRIPT_VARIABLE = 8192,
	// An empty resource means something else than the default, so text files name it.
	PROPERTY_USAGE_SAVE_WHEN_NULL = 1 << 14,
	// `class_name` names an enumeration.
	PROPERTY_USAGE_ENUM_TYPE = 1 << 18,
	// Type nil stands for any value.
	PROPERTY_USAGE_ANY_TYPE = 1 << 19,
	PROPERTY_USAGE_ENGINE_INTERNAL = 1 << 20,
	// `Resource::duplicate` always copies the resource that it holds.
	PROPERTY_USAGE_DO_NOT_SHARE_ON_DUPLICATE = 1 << 21,
	// The resource that it holds is not saved.
	PROPERTY_USAGE_RESOURCE_NOT_PERSISTENT = 1 << 24,
	// Marks for outside tools; the engine only carries them.
	PROPERTY_USAGE_BIT_23 = 1 << 23,
	PROPERTY_USAGE_BIT_26 = 1 << 26,
	PROPERTY_USAGE_BIT_27 = 1 << 27,
	PROPERTY_USAGE_DEFAULT = PROPERTY_USAGE_STORAGE | PROPERTY_USAGE_EDITOR | PROPERTY_USAGE_NETWORK,
	PROPERTY_USAGE_MARKED = PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_BIT_27,
	PROPERTY_USAGE_DEFAULT_INTL = PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_INTERNATIONALIZED,
	PROPERTY_USAGE_NOEDITOR = PROPERTY_USAGE_STORAGE | PROPERTY_USAGE_NETWORK,
};

enum MethodFlags : int {
	METHOD_FLAG_NORMAL = 1,
	METHOD_FLAG_EDITOR = 2,
	METHOD_FLAG_NOSCRIPT = 4,
	METHOD_FLAG_CONST = 8,
	METHOD_FLAG_REVERSE = 16,
	METHOD_FLAG_VIRTUAL = 32,
	METHOD_FLAG_FROM_SCRIPT = 64,
	METHOD_FLAG_VARIADIC = 128,
	METHOD_FLAGS_DEFAULT = METHOD_FLAG_NORMAL,
};

struct PropertyInfo {
	Variant::Type type = Variant::NIL;
	String name;
	// The object's class, or the enumeration's name.
	StringName class_name;
	PropertyHint hint = PROPERTY_HINT_NONE;
	String hint_string;
	uint32_t usage = PROPERTY_USAGE_DEFAULT;

	PropertyInfo() = default;
	// With `PROPERTY_HINT_RESOURCE_TYPE` the class name is taken from the hint string.
	PropertyInfo(Variant::Type p_type, const String &p_name, PropertyHint p_hint = PROPERTY_HINT_NONE,
			const String &p_hint_string = String(), uint32_t p_usage = PROPERTY_USAGE_DEFAULT,
			const StringName &p_class_name = StringName());

	operator Dictionary() const;
	static PropertyInfo from_dict(const Dictionary &p_dict);
	bool operator<(const PropertyInfo &p_info) const { return name < p_info.name; }
};

struct MethodInfo {
	String name;
	PropertyInfo return_value;
	uint32_t flags = METHOD_FLAGS_DEFAULT;
	int id = 0;
	List<PropertyInfo> args;
	// Values of the trailing arguments, in argument order.
	Vector<Variant> default_args;

	MethodInfo() = default;
	template <typename... Args>
	requires(std::is_convertible_v<Args, PropertyInfo> &&...) MethodInfo(const String &p_name, const Args &...p_args) : name(p_name) {
		(args.push_back(p_args), ...);
	}
	template <typename... Args>
	requires(std::is_convertible_v<Args, PropertyInfo> &&...)
			MethodInfo(Variant::Type p_return_type, const String &p_name, const Args &...p_args) :
			MethodInfo(p_name, p_args...) {
		return_value.type = p_return_type;
	}

	operator Dictionary() const;
	static MethodInfo from_dict(const Dictionary &p_dict);
	// By id, then by name.
	bool operator<(const MethodInfo &p_info) const;
};
