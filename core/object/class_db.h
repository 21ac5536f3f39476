// The registry of every class that the engine and its scripts can name: parents, methods, properties, signals, constants, and
// how to create an instance.
//
//	void Lamp::_bind_methods() {
//		ClassDB::bind_method({ "set_energy", "energy" }, &Lamp::set_energy);
//		ClassDB::bind_method({ "get_energy" }, &Lamp::get_energy);
//		ClassDB::bind_method({ "flash", "color", "times" }, &Lamp::flash, 1); // defaults of the last arguments
//		BIND_PROPERTY(PropertyInfo(Variant::REAL, "energy"), "set_energy", "get_energy");
//		BIND_SIGNAL(MethodInfo("burnt_out"));
//		BIND_ENUM_CONSTANT(MODE_WARM);
//	}
//
// and `ClassDB::register_class<Lamp>()` where the module registers its types. Classes are never removed, and queries may come from
// any thread.
//
// Whoever changes the registry holds the global lock, and `registry_lock` only for the change itself; so it may read before that
// without a lock. Readers take `registry_lock`, which is not re-entrant: nothing that holds it reports an error, runs a virtual
// method or calls a locking query.
#pragma once

#include "core/base/global_lock.h"
#include "core/base/rw_lock.h"
#include "core/object/class_member_cache.h"
#include "core/object/method_bind.h"

// A method's name and its arguments' names; fewer than it has is fine. All are literals.
struct MethodDefinition {
	StringName name;
	Vector<StringName> arg_names;

	template <typename... Names>
	MethodDefinition(const char *p_name, const Names *...p_arg_names) {
		const char *names[] = { p_name, p_arg_names... };
		_set_names(names, 1 + sizeof...(Names));
	}

private:
	void _set_names(const char *const *p_names, int p_count);
};

class ClassDB {
public:
	enum ApiKind : int {
		API_KIND_CORE,
		API_KIND_EDITOR,
		API_KIND_NONE,
	};

	struct PropertySetGet {
		// Passed to indexed accessors; -1 for none.
		int index = -1;
		StringName setter;
		StringName getter;
		// Owned by the class that bound them.
		MethodBind *setter_bind = nullptr;
		MethodBind *getter_bind = nullptr;
		Variant::Type type = Variant::NIL;
		// In the class's list.
		const PropertyInfo *info = nullptr;
	};

	struct ClassInfo {
		ApiKind api_kind = API_KIND_NONE;
		ClassInfo *parent_info = nullptr;
		ClassMarker *class_marker = nullptr;
		HashMap<StringName, MethodBind *> method_map;
		HashMap<StringName, int> constant_map;
		HashMap<StringName, List<StringName>> enum_map;
		HashMap<StringName, MethodInfo> signal_map;
		List<PropertyInfo> property_list;
		List<StringName> constant_order;
		List<StringName> method_order;
		Set<StringName> property_accessors;
		List<MethodInfo> virtual_methods;
		StringName category;
		HashMap<StringName, PropertySetGet> property_setget;
		StringName inherits;
		StringName name;
		bool disabled = false;
		bool exposed = false;
		Object *(*creation_func)() = nullptr;
	};

private:
	static HashMap<StringName, ClassInfo> classes;
	static HashMap<StringName, StringName> resource_extension_map;
	static HashMap<StringName, StringName> class_fallbacks;
	static HashMap<StringName, HashMap<StringName, Variant>> property_defaults;
	static Set<StringName> defaults_collected;
	static ApiKind current_api_kind;
	static RWLock registry_lock;
	static ClassMemberCache<MethodBind> found_methods;
	static ClassMemberCache<const PropertySetGet> found_properties;

	template <typename T>
	static Object *_create() {
		return memnew(T);
	}
	static void _register(void (*p_initialize)(), ClassMarker &p_class, Object *(*p_creation_func)(), void (*p_on_registered)());

	template <typename Visit>
	static bool _walk(const StringName &p_class, bool p_no_inheritance, Visit p_visit);
	// The class, or the one that stands in for it when it can't be created.
	static const ClassInfo *_get_creatable_class(const StringName &p_class);
	static bool _is_parent_class(const StringName &p_class, const StringName &p_ancestor, StringName *r_missing = nullptr);
	// The first entry along the ancestors. `r_constant` is set when a constant of that name comes before it.
	static const PropertySetGet *_find_property(const StringName &p_class, const StringName &p_property, const int **r_constant = nullptr);
	static void _collect_property_defaults(const StringName &p_class);

	friend class Object;
	static void _add_class2(const StringName &p_class, const StringName &p_inherits);

public:
	// Registration.
	template <typename T>
	static void register_class() {
		_register(&T::initialize_class, T::_class_marker, &_create<T>, &T::on_class_registered);
	}
	// T has a factory of its own, `T::create`, which may return null.
	template <typename T>
	static void register_custom_instance_class() {
		_register(
				&T::initialize_class, T::_class_marker, []() -> Object * { return T::create(); }, &T::on_class_registered);
	}
	// Can't be created by name.
	template <typename T>
	static void register_virtual_class() {
		_register(&T::initialize_class, T::_class_marker, nullptr, nullptr);
	}
	static void add_class_fallback(const StringName &p_class, const StringName &p_fallback);
	static void set_current_api(ApiKind p_kind) { current_api_kind = p_kind; }

	// What binding functions call.
	template <typename M, typename... Defaults>
	static MethodBind *bind_method(const MethodDefinition &p_definition, M p_method, const Defaults &...p_defaults) {
		if constexpr (sizeof...(Defaults) == 0) {
			return bind_methodfi(METHOD_FLAGS_DEFAULT, create_method_bind(p_method), p_definition, nullptr, 0);
		} else {
			const Variant defaults[] = { Variant(p_defaults)... };
			return bind_methodfi(METHOD_FLAGS_DEFAULT, create_method_bind(p_method), p_definition, defaults, sizeof...(Defaults));
		}
	}
	// Takes the bind over; the defaults belong to the last arguments, in argument order.
	static MethodBind *bind_methodfi(
			uint32_t p_flags, MethodBind *p_bind, const MethodDefinition &p_definition, const Variant *p_defaults, int p_default_count);
	template <typename T>
	static MethodBind *bind_vararg_method(uint32_t p_flags, const StringName &p_name,
			Variant (T::*p_method)(const Variant **, int, Variant::CallError &), const MethodInfo &p_info = MethodInfo(),
			const Vector<Variant> &p_default_args = Vector<Variant>(), bool p_return_nil_is_variant = true) {
		return _bind_vararg(p_name, memnew(MethodBindVarArgTyped<T>(p_method, p_info, p_return_nil_is_variant)), p_default_args);
	}
	static MethodBind *_bind_vararg(const StringName &p_name, MethodBind *p_bind, const Vector<Variant> &p_default_args);
	static void bind_integer_constant(const StringName &p_class, const StringName &p_enum, const StringName &p_name, int p_constant);
	static void add_signal(const StringName &p_class, const MethodInfo &p_signal);
	static void add_property(const StringName &p_class, const PropertyInfo &p_pinfo, const StringName &p_setter, const StringName &p_getter,
			int p_index = -1);
	static void add_property_group(
			const StringName &p_class, const String &p_name, const String &p_prefix = "", uint32_t p_usage = PROPERTY_USAGE_GROUP);
	static void add_virtual_method(const StringName &p_class, const MethodInfo &p_method, bool p_virtual = true);
	static void add_resource_base_extension(const StringName &p_extension, const StringName &p_class);

	// Classes.
	static bool class_exists(const StringName &p_class);
	static void get_class_list(List<StringName> *p_classes);
	static void get_inheriters_from_class(const StringName &p_class, List<StringName> *p_classes);
	static StringName get_parent_class(const StringName &p_class);
	static StringName get_parent_class_unchecked(const StringName &p_class);
	static bool is_parent_class(const StringName &p_class, const StringName &p_ancestor);
	static StringName get_category(const StringName &p_class);
	static bool can_instance(const StringName &p_class);
	static Object *instance(const StringName &p_class);
	static bool is_class_enabled(const StringName &p_class);
	static void set_class_enabled(const StringName &p_class, bool p_enable);
	static uint64_t get_api_hash(ApiKind p_api);

	// Methods.
	static MethodBind *get_method(const StringName &p_class, const StringName &p_name);
	static bool has_method(const StringName &p_class, const StringName &p_method, bool p_no_inheritance = false);
	static void get_method_list(
			const StringName &p_class, List<MethodInfo> *p_methods, bool p_no_inheritance = false, bool p_skip_accessors = false);
	static void set_method_flags(const StringName &p_class, const StringName &p_method, uint32_t p_flags);
	static void get_virtual_methods(const StringName &p_class, List<MethodInfo> *p_methods, bool p_no_inheritance = false);

	// Properties. `r_valid` may be null.
	static void get_property_list(
			const StringName &p_class, List<PropertyInfo> *p_list, bool p_no_inheritance = false, const Object *p_validator = nullptr);
	static bool get_property(Object *p_object, const StringName &p_property, Variant &r_value);
	static bool set_property(Object *p_object, const StringName &p_property, const Variant &p_value, bool *r_valid = nullptr);
	static bool has_property(const StringName &p_class, const StringName &p_property, bool p_no_inheritance = false);
	static StringName get_property_getter(const StringName &p_class, const StringName &p_property);
	static bool get_property_info(const StringName &p_class, const StringName &p_property, PropertyInfo *r_info);
	static Variant::Type get_property_type(const StringName &p_class, const StringName &p_property, bool *r_valid = nullptr);
	static void set_property_default_value(const StringName &p_class, const StringName &p_name, const Variant &p_default);
	static Variant get_property_default_value(const StringName &p_class, const StringName &p_property, bool *r_valid = nullptr);
	static void clear_property_defaults();

	// Constants and signals.
	static int get_integer_constant(const StringName &p_class, const StringName &p_name, bool *r_success = nullptr);
	static void get_integer_constant_list(const StringName &p_class, List<String> *p_constants, bool p_no_inheritance = false);
	static StringName get_integer_constant_enum(const StringName &p_class, const StringName &p_name, bool p_no_inheritance = false);
	static bool has_signal(const StringName &p_class, const StringName &p_signal);
	static bool get_signal(const StringName &p_class, const StringName &p_signal, MethodInfo *r_signal);
	static void get_signal_list(const StringName &p_class, List<MethodInfo> *p_signals, bool p_no_inheritance = false);

	static void get_extensions_for_class(const StringName &p_class, List<String> *p_extensions);
	static void get_resource_extensions(List<String> *p_extensions);

	// The last use of the registry: frees every bind.
	static void cleanup();
};

// Short forms for binding functions; `self_type` is the class being bound. The last argument of BIND_PROPERTY may be the index
// that its accessors take first.
#define BIND_PROPERTY(m_info, m_setter, m_getter, ...)                                                                                     \
	ClassDB::add_property(self_type::get_class_static(), m_info, m_setter, m_getter __VA_OPT__(, ) __VA_ARGS__)
#define BIND_GROUP(m_name, m_prefix) ClassDB::add_property_group(self_type::get_class_static(), m_name, m_prefix)
#define BIND_SIGNAL(m_signal) ClassDB::add_signal(self_type::get_class_static(), m_signal)
#define BIND_VIRTUAL(m_method) ClassDB::add_virtual_method(self_type::get_class_static(), m_method)
#define BIND_CONSTANT(m_constant) ClassDB::bind_integer_constant(self_type::get_class_static(), StringName(), #m_constant, m_constant)
#define BIND_ENUM_CONSTANT(m_constant)                                                                                                     \
	ClassDB::bind_integer_constant(self_type::get_class_static(), enum_class_name<decltype(m_constant)>(), #m_constant, m_constant)
