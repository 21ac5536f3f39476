// The root of every registered class: an instance id, properties and methods reached by name, notifications, metadata, a
// script, and signals.
//
// A class takes part with one macro and declares only the hooks it needs:
//
//	class Lamp : public Object {
//		OBJECT_CLASS(Lamp, Object);
//		float _energy = 1;
//
//	protected:
//		static void _bind_methods();                                    // methods, properties, signals, constants
//		void _notification(int p_what);                                 // called for every class level
//		bool _set(const StringName &p_name, const Variant &p_value);    // properties made up at run time
//		bool _get(const StringName &p_name, Variant &r_value) const;
//		void _get_property_list(List<PropertyInfo> *p_list) const;
//	};
//
// Hooks are found at compile time, so a class without one costs nothing. Create with `memnew`, delete with `memdelete`
// (never a `Reference`, which its last `Ref` deletes). An object is used by one thread at a time unless its class says
// otherwise; ids may be looked up from any thread.
#pragma once

#include "core/containers/hash_map.h"
#include "core/containers/list.h"
#include "core/containers/set.h"
#include "core/containers/vmap.h"
#include "core/variant/property_info.h"

#include <atomic>

class ClassDB;
class Reference;
class Script;
class ScriptInstance;

// Through this record values that hold a plain object learn that it has died. The record is never freed but used again for
// another object, so that values may keep it without being counted.
struct ObjectWatch {
	std::atomic<Object *> object = nullptr;
	std::atomic<ObjectID> instance_id = 0;
	ObjectWatch *next_unused = nullptr;

	// Null when that object has died.
	Object *get_object(ObjectID p_instance_id) const {
		Object *found = object.load(std::memory_order_acquire);
		return likely(instance_id.load(std::memory_order_relaxed) == p_instance_id) ? found : nullptr;
	}

	static ObjectWatch *take(Object *p_object, ObjectID p_instance_id);
	void give_back();
};

// What identifies a class: the address of its marker. Plain static data, so that a class header costs its readers nothing.
struct ClassMarker {
	const char *name;
	ClassMarker *parent;
	// Whether the class and its ancestors are in the registry with all their members.
	std::atomic<bool> initialized = false;

private:
	friend class ClassDB;
	friend class Object;

	// The name as a `StringName`, from its first use until `ClassDB::cleanup`, which finds it through `next_named`.
	std::atomic<const StringName *> _interned = nullptr;
	ClassMarker *next_named = nullptr;
	// Set while the thread that holds the global lock registers the class.
	bool is_registering = false;

	const StringName &_intern();

public:
	constexpr ClassMarker(const char *p_name, ClassMarker *p_parent) : name(p_name), parent(p_parent) {}

	const StringName &get_name() {
		const StringName *interned = _interned.load(std::memory_order_acquire);
		return likely(interned) ? *interned : _intern();
	}
};

#define OBJECT_CLASS_COMMON(m_class)                                                                                                       \
public:                                                                                                                                    \
	using self_type = m_class;                                                                                                             \
	static const char *get_class_static() { return #m_class; }                                                                             \
	const StringName *get_class_name_ref() const override { return &_class_marker.get_name(); }                                            \
	String get_class() const override { return #m_class; }                                                                                 \
                                                                                                                                           \
private:

#define OBJECT_CLASS(m_class, m_inherits)                                                                                                  \
	OBJECT_CLASS_COMMON(m_class)                                                                                                           \
	friend class ::ClassDB;                                                                                                                \
                                                                                                                                           \
protected:                                                                                                                                 \
	static auto _notification_hook() { return &m_class::_notification; }                                                                   \
	static auto _set_hook() { return &m_class::_set; }                                                                                     \
	static auto _get_hook() { return &m_class::_get; }                                                                                     \
	static auto _get_property_list_hook() { return &m_class::_get_property_list; }                                                         \
	static auto _bind_hook() { return &m_class::_bind_methods; }                                                                           \
                                                                                                                                           \
public:                                                                                                                                    \
	using super_type = m_inherits;                                                                                                         \
	static inline ClassMarker _class_marker{ #m_class, &m_inherits::_class_marker };                                                       \
	bool is_class(const String &p_class) const override { return p_class == #m_class || m_inherits::is_class(p_class); }                   \
	bool is_class_token(const ClassMarker *p_token) const override {                                                                       \
		return p_token == &_class_marker || m_inherits::is_class_token(p_token);                                                           \
	}                                                                                                                                      \
	static void initialize_class() {                                                                                                       \
		if (!_class_marker.initialized.load(std::memory_order_acquire)) {                                                                  \
			_register_class_once(                                                                                                          \
					_class_marker, &m_inherits::initialize_class, _bind_hook() != m_inherits::_bind_hook() ? _bind_hook() : nullptr);      \
		}                                                                                                                                  \
	}                                                                                                                                      \
                                                                                                                                           \
protected:                                                                                                                                 \
	void initialize_class_virtual() override { initialize_class(); }                                                                       \
	bool set_by_class(const StringName &p_name, const Variant &p_value) override {                                                         \
		if (m_inherits::set_by_class(p_name, p_value)) {                                                                                   \
			return true;                                                                                                                   \
		}                                                                                                                                  \
		if constexpr (!std::is_same_v<decltype(_set_hook()), decltype(m_inherits::_set_hook())>) {                                         \
			return m_class::_set(p_name, p_value);                                                                                         \
		}                                                                                                                                  \
		return false;                                                                                                                      \
	}                                                                                                                                      \
	bool get_by_class(const StringName &p_name, Variant &r_value) const override {                                                         \
		if constexpr (!std::is_same_v<decltype(_get_hook()), decltype(m_inherits::_get_hook())>) {                                         \
			if (m_class::_get(p_name, r_value)) {                                                                                          \
				return true;                                                                                                               \
			}                                                                                                                              \
		}                                                                                                                                  \
		return m_inherits::get_by_class(p_name, r_value);                                                                                  \
	}                                                                                                                                      \
	void get_property_listv(List<PropertyInfo> *p_list, bool p_reversed) const override {                                                  \
		if (!p_reversed) {                                                                                                                 \
			m_inherits::get_property_listv(p_list, p_reversed);                                                                            \
		}                                                                                                                                  \
		_list_class_properties(_class_marker, p_list);                                                                                     \
		if constexpr (!std::is_same_v<decltype(_get_property_list_hook()), decltype(m_inherits::_get_property_list_hook())>) {             \
			m_class::_get_property_list(p_list);                                                                                           \
		}                                                                                                                                  \
		if (p_reversed) {                                                                                                                  \
			m_inherits::get_property_listv(p_list, p_reversed);                                                                            \
		}                                                                                                                                  \
	}                                                                                                                                      \
	void notification_by_class(int p_what, bool p_reversed) override {                                                                     \
		constexpr bool has_handler = !std::is_same_v<decltype(_notification_hook()), decltype(m_inherits::_notification_hook())>;          \
		if (!p_reversed) {                                                                                                                 \
			m_inherits::notification_by_class(p_what, p_reversed);                                                                         \
		}                                                                                                                                  \
		if constexpr (has_handler) {                                                                                                       \
			if (!p_reversed && _is_notified_gone()) {                                                                                      \
				return;                                                                                                                    \
			}                                                                                                                              \
			m_class::_notification(p_what);                                                                                                \
			if (p_reversed && _is_notified_gone()) {                                                                                       \
				return;                                                                                                                    \
			}                                                                                                                              \
		}                                                                                                                                  \
		if (p_reversed) {                                                                                                                  \
			m_inherits::notification_by_class(p_what, p_reversed);                                                                         \
		}                                                                                                                                  \
	}                                                                                                                                      \
                                                                                                                                           \
private:

class Object {
public:
	enum {
		NOTIFICATION_POSTINITIALIZE = 0,
		NOTIFICATION_PREDELETE = 1,
	};

	enum ConnectFlags : int {
		// Delivered by the message queue at its next flush.
		CONNECT_DEFERRED = 1,
		CONNECT_PERSIST = 2,
		// Disconnected after the first emission that reaches the target.
		CONNECT_ONESHOT = 4,
		// Connecting again counts up instead of failing.
		CONNECT_REFERENCE_COUNTED = 8,
	};

	static constexpr int MAX_SCRIPT_INSTANCE_BINDINGS = 8;

	struct Connection {
		Object *source = nullptr;
		StringName signal;
		Object *target = nullptr;
		StringName method;
		uint32_t flags = 0;
		// Appended to the emitted arguments.
		Vector<Variant> binds;

		operator Variant() const;
		bool operator<(const Connection &p_connection) const;
	};

private:
	struct Signal {
		// Those that lead to one target have the numbers 0, 1, 2 ... in the order of connecting.
		struct Place {
			ObjectID target = 0;
			int number = 0;
			bool operator<(const Place &p_place) const {
				return target == p_place.target ? number < p_place.number : target < p_place.target;
			}
		};
		struct Slot {
			int reference_count = 0;
			Connection conn;
			bool is_target_counted = false;
			// The copy of `conn` in the target's list.
			List<Connection>::Element *incoming_entry = nullptr;
		};
		// The description of a signal that was added by `add_user_signal`; without a name for all others.
		MethodInfo user;
		// The entry of a class's signal goes with the last connection; those of user and script signals stay.
		bool is_class_signal = false;
		// Those that have gone keep their place, without a target, until they are half of all: taking one out moves what follows.
		VMap<Place, Slot> slot_map;
		int gone_slots = 0;

		// -1 when there is none.
		int find_slot(ObjectID p_target, const StringName &p_method) const;
		void add_slot(ObjectID p_target, const Slot &p_slot);
		void remove_slot(int p_position);
	};

	// What most objects never need. Made at the first need, by whichever thread comes first, and kept until the object goes.
	struct Extras {
		HashMap<StringName, Signal> signal_map;
		// Counts the connections that have left `signal_map`.
		uint32_t lost_connections = 0;
		int import_format_tag = 0;
		// Connections whose target is this object.
		List<Connection> connections;
		Set<Object *> change_receptors;
		Dictionary metadata;
		std::atomic<void *> script_instance_bindings[MAX_SCRIPT_INSTANCE_BINDINGS] = {};
	};

	ObjectID instance_id = 0;
	std::atomic<ObjectWatch *> _watch = nullptr;
	mutable std::atomic<Extras *> extras = nullptr;
	ScriptInstance *script_instance = nullptr;
	// Empty while the script's instance, which holds the script itself, can tell.
	RefPtr script;
	const StringName *class_name_ptr = nullptr;
	// Chains of the two indexes of `ObjectDB`.
	Object *next_by_id = nullptr;
	Object *_next_by_address = nullptr;
	// Calls that run on the object, which can't be freed by name meanwhile. The main thread alone changes its own count, so
	// that it needs no locked operation.
	std::atomic<uint32_t> main_thread_calls = 0;
	std::atomic<uint32_t> other_thread_calls = 0;
	// Whether an `ObjectGuard` ever watched this object, which must then tell those that still do of its death.
	std::atomic<bool> is_guarded = false;
	bool signals_blocked : 1 = false;
	bool message_translation : 1 = true;
	bool predelete_ok = false;
	// Marks of `ObjectFreeing`.
	std::atomic<uint8_t> freeing = 0;
	bool is_reference = false;
	bool is_engine_owned = false;
	bool queued_for_deletion = false;
	// Whether a script language wants to know how many hold a `Reference`.
	std::atomic<bool> is_count_heard = false;

	friend class ObjectDB;
	friend class ObjectGuard;
	friend class ObjectHolder;
	friend class Reference;
	friend class SceneTree;
	friend void postinitialize_handler(Object *p_object);
	friend bool predelete_handler(Object *p_object);

	Extras &_use_extras() const {
		Extras *made = extras.load(std::memory_order_acquire);
		return made ? *made : _make_extras();
	}
	NEVER_INLINE Extras &_make_extras() const;
	const Signal *_find_signal(const StringName &p_signal) const;
	Signal *_find_signal(const StringName &p_signal) { return const_cast<Signal *>(std::as_const(*this)._find_signal(p_signal)); }

	void _hear_count(bool p_is_heard) {
		if (p_is_heard) {
			is_count_heard.store(true, std::memory_order_relaxed);
		}
	}

	void _postinitialize();
	bool _predelete();
	bool _is_signal_known(const StringName &p_signal) const;
	void _disconnect_all();
	void _disconnect(const StringName &p_signal, Object *p_to_object, const StringName &p_to_method, bool p_force);

	// Why the object can't be freed by name now; null when it can.
	const char *_get_free_refusal() const;
	void _call_native_level(const StringName &p_method, const Variant **p_args, int p_argcount);

	// What scripts see where it differs from the native call.
	static bool _take_name(const Variant **p_args, int p_argcount, Variant::CallError &r_error);
	Variant _emit_signal(const Variant **p_args, int p_argcount, Variant::CallError &r_error);
	Variant _call_bind(const Variant **p_args, int p_argcount, Variant::CallError &r_error);
	Variant _call_deferred_bind(const Variant **p_args, int p_argcount, Variant::CallError &r_error);
	void _set_bind(const String &p_property, const Variant &p_value);
	Variant _get_bind(const String &p_property) const;
	void _set_indexed_bind(const NodePath &p_property, const Variant &p_value);
	Variant _get_indexed_bind(const NodePath &p_property) const;
	Array _get_property_list_bind() const;
	Array _get_method_list_bind() const;
	void _add_user_signal(const String &p_signal, const Array &p_arguments);
	Array _get_signal_list() const;
	Array _get_signal_connection_list(const String &p_signal) const;
	Array _get_incoming_connections() const;

protected:
	// The hooks that a class may declare for itself; these do nothing.
	static void _bind_methods();
	void _notification(int p_what) {}
	bool _set(const StringName &p_name, const Variant &p_value) { return false; }
	bool _get(const StringName &p_name, Variant &r_value) const { return false; }
	void _get_property_list(List<PropertyInfo> *p_list) const {}

	static auto _notification_hook() { return &Object::_notification; }
	static auto _set_hook() { return &Object::_set; }
	static auto _get_hook() { return &Object::_get; }
	static auto _get_property_list_hook() { return &Object::_get_property_list; }
	static auto _bind_hook() { return &Object::_bind_methods; }

	// Runs once a class can be created by name.
	static void on_class_registered() {}
	friend class ClassDB;

	// Registers a class, after its parent, exactly once whichever thread comes first.
	static void _register_class_once(ClassMarker &p_class, void (*p_initialize_parent)(), void (*p_bind_methods)());
	void _list_class_properties(const ClassMarker &p_class, List<PropertyInfo> *p_list) const;

	virtual void initialize_class_virtual() { initialize_class(); }
	virtual bool set_by_class(const StringName &p_name, const Variant &p_value) { return false; }
	virtual bool get_by_class(const StringName &p_name, Variant &r_value) const { return false; }
	virtual void get_property_listv(List<PropertyInfo> *p_list, bool p_reversed) const {}
	virtual void notification_by_class(int p_what, bool p_reversed) {}
	// Whether a handler has freed the object that is being notified; the classes that remain are passed over then.
	static bool _is_notified_gone();

	// A pre-delete handler calls it to stay alive.
	void cancel_delete() { predelete_ok = false; }
	void _test_call_error(const StringName &p_method, const Variant::CallError &p_error);

public:
	using self_type = Object;
	static inline ClassMarker _class_marker{ "Object", nullptr };
	static const char *get_class_static() { return "Object"; }
	static void initialize_class();

	Object();
	virtual ~Object();
	Object(const Object &) = delete;
	Object &operator=(const Object &) = delete;

	ObjectID get_instance_id() const { return instance_id; }

	// What the object is.
	virtual const StringName *get_class_name_ref() const { return &_class_marker.get_name(); }
	const StringName &get_class_name() const { return likely(class_name_ptr) ? *class_name_ptr : *get_class_name_ref(); }
	virtual String get_class() const { return "Object"; }
	virtual String get_class_for_save() const { return get_class(); }
	virtual bool is_class(const String &p_class) const { return p_class == "Object"; }
	virtual bool is_class_token(const ClassMarker *p_token) const { return p_token == &_class_marker; }
	virtual String to_string();

	// Null when the object is null or of another class.
	template <typename T>
	static T *cast_to(Object *p_object) {
		return p_object && p_object->is_class_token(&T::_class_marker) ? static_cast<T *>(p_object) : nullptr;
	}
	template <typename T>
	static const T *cast_to(const Object *p_object) {
		return p_object && p_object->is_class_token(&T::_class_marker) ? static_cast<const T *>(p_object) : nullptr;
	}

	// From the root class down, or from the most derived class up when reversed; the script comes last both ways.
	void notification(int p_what, bool p_reversed = false);

	// Properties. `r_valid` may be null.
	void set(const StringName &p_name, const Variant &p_value, bool *r_valid = nullptr);
	Variant get(const StringName &p_name, bool *r_valid = nullptr) const;
	void set_indexed(const Vector<StringName> &p_names, const Variant &p_value, bool *r_valid = nullptr);
	Variant get_indexed(const Vector<StringName> &p_names, bool *r_valid = nullptr) const;
	virtual Variant get_keyed(const Variant &p_key, bool *r_valid = nullptr) const;
	virtual void set_keyed(const Variant &p_key, const Variant &p_value, bool *r_valid = nullptr);
	void get_property_list(List<PropertyInfo> *p_list, bool p_reversed = false) const;
	Variant::Type get_declared_property_type(const StringName &p_name, bool *r_valid = nullptr) const;
	// A class adjusts the hint or usage of its registered properties here.
	virtual void validate_property_info(PropertyInfo &r_property) const {}
	static Array convert_property_list(const List<PropertyInfo> *p_list);

	// Methods.
	virtual Variant call(const StringName &p_method, const Variant **p_args, int p_argcount, Variant::CallError &r_error);
	// For objects that live as long as the engine needs them: scripts can't free them.
	void set_engine_owned() { is_engine_owned = true; }
	bool belongs_to_engine() const { return is_engine_owned; }
	// Between these two a call runs on the object, which can't be freed by name meanwhile (core/object/object_guard.h).
	void begin_call();
	void end_call();
	class CallLock;
	// Calls the script's method and the class's own.
	virtual void call_multilevel(const StringName &p_method, const Variant **p_args, int p_argcount);
	virtual void call_multilevel_reversed(const StringName &p_method, const Variant **p_args, int p_argcount);
	// The forms with single arguments pass them up to the first nil one.
	Variant call(const StringName &p_method, const Variant &p1 = Variant(), const Variant &p2 = Variant(), const Variant &p3 = Variant(),
			const Variant &p4 = Variant(), const Variant &p5 = Variant());
	void call_multilevel(const StringName &p_method, const Variant &p1 = Variant(), const Variant &p2 = Variant(),
			const Variant &p3 = Variant(), const Variant &p4 = Variant(), const Variant &p5 = Variant());
	void call_deferred(const StringName &p_method, const Variant &p1 = Variant(), const Variant &p2 = Variant(),
			const Variant &p3 = Variant(), const Variant &p4 = Variant(), const Variant &p5 = Variant());
	void set_deferred(const StringName &p_property, const Variant &p_value);
	Variant callv(const StringName &p_method, const Array &p_args);
	bool has_method(const StringName &p_method) const;
	void get_method_list(List<MethodInfo> *p_list) const;
	virtual void get_argument_hints(const StringName &p_function, int p_index, List<String> *r_hints) const {}

	// Signals.
	Error connect(const StringName &p_signal, Object *p_to_object, const StringName &p_to_method,
			const Vector<Variant> &p_binds = Vector<Variant>(), uint32_t p_flags = 0);
	void disconnect(const StringName &p_signal, Object *p_to_object, const StringName &p_to_method);
	bool is_connected(const StringName &p_signal, Object *p_to_object, const StringName &p_to_method) const;
	Error emit_signal(const StringName &p_name, const Variant **p_args, int p_argcount);
	Error emit_signal(const StringName &p_name, const Variant &p1 = Variant(), const Variant &p2 = Variant(), const Variant &p3 = Variant(),
			const Variant &p4 = Variant(), const Variant &p5 = Variant());
	void add_user_signal(const MethodInfo &p_signal);
	bool has_user_signal(const StringName &p_name) const;
	bool has_signal(const StringName &p_name) const;
	void get_signal_list(List<MethodInfo> *p_signals) const;
	void get_signal_connection_list(const StringName &p_signal, List<Connection> *p_connections) const;
	void get_all_signal_connections(List<Connection> *p_connections) const;
	void list_incoming_connections(List<Connection> *p_connections) const;
	void set_block_signals(bool p_block) { signals_blocked = p_block; }
	bool is_blocking_signals() const { return signals_blocked; }

	// Metadata: anything worth remembering, under a name.
	void set_meta(const String &p_name, const Variant &p_value);
	void remove_meta(const String &p_name);
	Variant get_meta(const String &p_name) const;
	bool has_meta(const String &p_name) const;
	PoolStringArray get_meta_list() const;

	// The script.
	void set_script(const RefPtr &p_script);
	RefPtr get_script() const;
	void set_script_instance(ScriptInstance *p_instance);
	ScriptInstance *get_script_instance() const { return script_instance; }
	void *get_script_instance_binding(int p_script_language_index);

	void add_change_receptor(Object *p_receptor);
	void remove_change_receptor(Object *p_receptor);
	virtual void change_callback(Object *p_changed, const char *p_property) {}
	void property_list_changed_notify() {}
	void change_notify(const String &p_property_name = "") {}

	StringName tr(const StringName &p_message) const;
	void set_message_translation(bool p_enable) { message_translation = p_enable; }
	bool can_translate_messages() const { return message_translation; }
	virtual void collect_translatable_strings(List<String> *p_strings) const;

	bool is_queued_for_deletion() const { return queued_for_deletion; }
	void set_import_format_tag(int p_tag) { _use_extras().import_format_tag = p_tag; }
	int get_import_format_tag() const {
		const Extras *made = extras.load(std::memory_order_acquire);
		return made ? made->import_format_tag : 0;
	}

	// The record through which others learn of this object's death. Any thread.
	ObjectWatch *watch();
};

// Every live object by its id. Ids are never reused and never 0. Any thread.
class ObjectDB {
	friend class Object;
	friend class ObjectHolder;

	struct Indexes;
	static Indexes indexes;

	static ObjectID add_instance(Object *p_object);
	static void remove_instance(Object *p_object);

public:
	// Null when the object is gone. Another thread may delete it at any time: `ObjectHolder` is safer.
	static Object *get_instance(ObjectID p_instance_id);
	// Whether the address is that of a live object.
	static bool is_valid_instance(const Object *p_object);
	static int get_object_count();
	// The function must neither make nor delete objects.
	static void debug_objects(void (*p_func)(Object *p_object));
	// Reports what still lives; the last thing at shut-down.
	static void cleanup();
};

// Finds an object by its id, to call into it:
//
//	if (ObjectHolder target{ id }) target->call(method);
//
// While this exists a `Reference` can't die, whoever drops it on whichever thread. A plain object still can.
class ObjectHolder {
	Object *_object = nullptr;
	Reference *held = nullptr;

	void _take(ObjectID p_instance_id);
	void _release();

public:
	explicit ObjectHolder(ObjectID p_instance_id) {
		if (p_instance_id) {
			_take(p_instance_id);
		}
	}
	~ObjectHolder() {
		if (held) {
			_release();
		}
	}
	ObjectHolder(const ObjectHolder &) = delete;
	ObjectHolder &operator=(const ObjectHolder &) = delete;

	explicit operator bool() const { return _object != nullptr; }
	Object *get() const { return _object; }
	Object *operator->() const { return _object; }
};
