/*
 * Turns script source or tokens into a class that can make objects, answer look-ups and be
 * reloaded while its objects live. `reload` and `load_byte_code` run a parser and then a compiler
 * on the script, and `valid` becomes true when both have succeeded. Functions and cached bindings
 * that a reload replaces go to the language's retired lists instead of being deleted on the spot,
 * as other scripts or running calls may still point at them. A changed member layout is passed on
 * to derived classes and to living instances. `ZBScriptLanguage::lock` guards the script list,
 * base chains and bindings; `instances_lock` guards the instance lists.
 */
#include "modules/zbscript/zbscript.h"

#include "core/base/error_category.h"
#include "core/files/file_access.h"
#include "core/files/file_access_encrypted.h"
#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "core/script/script_debugger.h"
#include "modules/zbscript/compiler/zbscript_compiler.h"
#include "modules/zbscript/runtime/zbscript_interpreter.h"
#include "modules/zbscript/zbscript_binding.h"
#include "modules/zbscript/zbscript_instance.h"
#include "modules/zbscript/zbscript_language.h"

// Life.

QNRScript::QNRScript() : language_list_entry(this) {
	// The list is walked under this lock by other scripts, so entries come and go under it too.
	const MutexLock lock(ZBScriptLanguage::lock);
	ZBScriptLanguage::get_singleton()->script_list.add(&language_list_entry);
}

// The entry leaves the list last: `_retire_functions` reaches this script's own bindings by
// walking that list. Functions go before the constants are cleared, since bindings hold pointers
// into `constants`.
QNRScript::~QNRScript() {
	_retire_functions();
	_save_orphaned_subclasses();
	const MutexLock lock(ZBScriptLanguage::lock);
	language_list_entry.remove_from_list();
}

// Other threads go from script to base under the lock, and must not come to one that is gone.
void QNRScript::_set_base(const Ref<QNRScript> &p_base) {
	// Declared before the lock, so it is destroyed after the unlocking. If this is the last
	// reference to the old base, its destructor then runs without the lock held here.
	const Ref<QNRScript> former = base;
	const MutexLock lock(ZBScriptLanguage::lock);
	if (former.is_valid() && ZBScriptInterpreter::is_any_running()) {
		// Its functions may be running on objects of this class.
		ZBScriptLanguage::get_singleton()->remains.push_back({ {}, former });
	}
	// `base` owns the class and `base_ptr` is the plain pointer that the look-ups follow; the two
	// must change together.
	base = p_base;
	base_ptr = base.ptr();
}

// Takes the script's functions out of use without freeing them, unless the language is gone.
// Suspended calls are handed to `r_ended`, which belongs to the caller, so that they end after
// this lock has been given back.
void QNRScript::_retire_functions(ZBScriptFunctionState::EndedCalls &r_ended) {
	ZBScriptLanguage *language = ZBScriptLanguage::get_singleton();
	const MutexLock lock(ZBScriptLanguage::lock);
	r_ended.take(suspended_function_states);
	init_function = nullptr;
	constructor = nullptr;
	if (!language) {
		// The script has outlived its language, and no code can be running in it.
		for (const auto &[name, function] : functions) {
			memdelete(function);
		}
		functions.clear();
		return;
	}
	// Only the pointers move here. `_free_retired` deals with them later, outside this function's
	// lock.
	for (const auto &[name, function] : functions) {
		language->retired_functions.push_back(function);
	}
	functions.clear();
	// Bindings of other scripts may point at what goes here.
	for (SelfList<QNRScript> *entry = language->script_list.first(); entry; entry = entry->next()) {
		QNRScript *script = entry->self();
		// This is true for the script itself as well, so its own bindings are dropped in the same
		// loop as those of derived and inner classes.
		if (!script->_is_bound_to(this)) {
			continue;
		}
		for (const auto &[name, binding] : script->bindings) {
			// `get_binding` sets this field to the owning class, so null tells a retired binding
			// from one in use.
			binding->script = nullptr;
			language->retired_bindings.push_back({ name, binding });
		}
		script->bindings.clear();
		// It points at one of the bindings just retired. With null here, `has_notifications` looks
		// the name up afresh.
		script->notification_binding = nullptr;
		script->constructor = nullptr;
	}
}

void QNRScript::_retire_functions() {
	// Outlives the call below and the freeing, so the ended calls are let go last, with the lock
	// of the inner function already released.
	ZBScriptFunctionState::EndedCalls ended;
	_retire_functions(ended);
	if (ZBScriptLanguage *language = ZBScriptLanguage::get_singleton()) {
		// What the functions held goes with them, and may wait for threads that want the lock.
		language->_free_retired();
	}
}

// Brings the values of living instances into the class's present member layout. Released instances
// are included, as they still hold values by the old places. The language lock is taken before
// `instances_lock`; keep that order elsewhere to avoid a deadlock.
void QNRScript::_move_members(ZBScriptFunctionState::EndedCalls &r_ended) {
	const MutexLock lock(ZBScriptLanguage::lock);
	const MutexLock list_lock(instances_lock);
	for (SelfList<ZBScriptInstance> *first : { instances.first(), released_instances.first() }) {
		for (SelfList<ZBScriptInstance> *entry = first; entry; entry = entry->next()) {
			entry->self()->follow_class(r_ended);
		}
	}
}

// Checks that the layout still begins with the base's members in the same order, rebuilds it if
// not, then moves the instances and, if asked, does the same for derived classes. Bases must be
// done before their derived classes, because the comparison uses `base_ptr->member_layout`.
void QNRScript::_follow_base(ZBScriptFunctionState::EndedCalls &r_ended, bool p_with_derived) {
	const Vector<StringName> inherited = base_ptr ? base_ptr->member_layout : Vector<StringName>();
	// The sizes differ when a name has a place but no entry, or the other way round; such a layout
	// is rebuilt too.
	bool fits = member_layout.size() == int(member_indices.size()) && member_layout.size() >= inherited.size();
	for (int i = 0; i < inherited.size() && fits; ++i) {
		fits = member_layout[i] == inherited[i];
	}
	if (!fits) {
		// The values that only this class knows wait behind the others until it can be compiled.
		valid = false;
		// For example, with a base that went from [a, b] to [a, d, b] and a former layout of [a,
		// b, c], the new one starts as [a, d, b]; a and b are found there, and c is added at index
		// 3.
		const Vector<StringName> former = std::exchange(member_layout, inherited);
		member_indices = base_ptr ? base_ptr->member_indices : HashMap<StringName, MemberInfo>();
		for (const StringName &member : former) {
			if (!member_indices.has(member)) {
				// The size is read before the push, so it is the place the member is about to get.
				member_indices[member].index = member_layout.size();
				member_layout.push_back(member);
			}
		}
		// These functions were compiled for the old places and would read the wrong members if
		// they ran on moved instances.
		_retire_functions(r_ended);
	}
	_move_members(r_ended);
	// References are collected under the lock and followed after it is released, so the scripts
	// stay alive through the recursion while other threads can go on.
	LocalVector<Ref<QNRScript>> derived;
	if (p_with_derived) {
		const MutexLock lock(ZBScriptLanguage::lock);
		for (SelfList<QNRScript> *entry = ZBScriptLanguage::get_singleton()->script_list.first(); entry; entry = entry->next()) {
			if (entry->self()->base_ptr == this) {
				derived.push_back(Ref<QNRScript>(entry->self()));
			}
		}
	}
	for (const Ref<QNRScript> &script : derived) {
		if (script.is_valid()) {
			script->_follow_base(r_ended, true);
		}
	}
}

void QNRScript::_follow_new_members(bool p_with_derived) {
	ZBScriptFunctionState::EndedCalls ended;
	// Grows while it is walked, so the loop goes by index: a push may move the storage and would
	// break iterators. An outer class is handled before its inner ones.
	LocalVector<QNRScript *> classes;
	classes.push_back(this);
	for (uint32_t i = 0; i < classes.size(); ++i) {
		for (const auto &[inner_name, inner] : classes[i]->subclasses) {
			classes.push_back(inner.ptr());
		}
		classes[i]->_follow_base(ended, p_with_derived);
	}
}

// Inner classes that somebody else still uses are found again when their file is compiled the next time.
void QNRScript::_save_orphaned_subclasses() {
	struct ClassRefWithName {
		ObjectID id;
		String qualified_name;
	};
	Vector<ClassRefWithName> inner_classes;
	for (const auto &[inner_name, inner] : subclasses) {
		// The inner class may outlive this one, and `owner_class` is a plain pointer that would be
		// left dangling.
		inner->owner_class = nullptr;
		inner_classes.push_back({ inner->get_instance_id(), inner->qualified_name });
	}
	// Both tables may hold the last reference to an inner class. They are emptied before the IDs
	// are looked up, so that `ObjectDB` finds just the classes that somebody else keeps.
	subclasses.clear();
	constants.clear();
	const MutexLock lock(ZBScriptLanguage::lock);
	for (const ClassRefWithName &inner : inner_classes) {
		if (ZBScriptLanguage::get_singleton() && ObjectDB::get_instance(inner.id)) {
			ZBScriptLanguage::get_singleton()->orphaned_subclasses[inner.qualified_name] = inner.id;
		}
	}
}

// Counts, for this class and its inner ones, how many references come from their own tables:
// bases, subclasses, constants, member types and function types. `_has_used_subclass` compares
// this with the real reference count, so it must be called after a fresh count.
void QNRScript::_count_own_holders() {
	HashMap<const Object *, int> own_holders;
	LocalVector<QNRScript *> classes;
	const auto count = [&](const Variant &p_held) {
		if (p_held.get_type() == Variant::OBJECT) {
			++own_holders[p_held.operator Object *()];
		}
	};
	classes.push_back(this);
	for (uint32_t i = 0; i < classes.size(); ++i) {
		const QNRScript *script = classes[i];
		// A missing base is counted under the null key, which does no harm because no class in the
		// list is null. The same goes for untyped members and arguments below.
		++own_holders[script->base.ptr()];
		for (const auto &[inner_name, inner] : script->subclasses) {
			++own_holders[inner.ptr()];
			classes.push_back(inner.ptr());
		}
		for (const auto &[constant_name, constant] : script->constants) {
			count(constant);
		}
		for (const auto &[member_name, member] : script->member_indices) {
			++own_holders[member.data_type.script_type_ref.ptr()];
		}
		for (const auto &[function_name, function] : script->functions) {
			++own_holders[function->return_type.script_type_ref.ptr()];
			for (const ZBScriptDataType &type : function->argument_types) {
				++own_holders[type.script_type_ref.ptr()];
			}
			for (const Variant &constant : function->constants) {
				count(constant);
			}
		}
	}
	for (QNRScript *script : classes) {
		script->own_holder_count = own_holders[script];
	}
}

bool QNRScript::_has_used_subclass() const {
	for (const auto &[inner_name, inner] : subclasses) {
		// An inner class held by `subclasses` and by one constant has an own count of 2; a
		// reference count of 3 means that someone outside holds it.
		if (inner->get_reference_count() > inner->own_holder_count || inner->_has_used_subclass()) {
			return true;
		}
	}
	return false;
}

// Lets go of the references through which classes can keep one another alive, such as two classes
// that name each other as member types. Functions are retired first, while the constants that
// bindings point at still exist.
void QNRScript::_release_classes() {
	valid = false;
	_retire_functions();
	_save_orphaned_subclasses();
	signals.clear();
	for (auto &[member_name, member] : member_indices) {
		// Just the type's reference is dropped; the member keeps its index, so the layout remains
		// usable for living instances.
		member.data_type.script_type_ref = Ref<Script>();
	}
}

void QNRScript::_apply_path_to_subclasses(const Ref<QNRScript> &p_script, const String &p_path) {
	p_script->script_path = p_path;
	for (const auto &[name, inner] : p_script->subclasses) {
		_apply_path_to_subclasses(inner, p_path);
	}
}

// Look-ups.

const ZBScriptNativeClass *QNRScript::get_native_base() const {
	const QNRScript *script = this;
	while (script->base_ptr) {
		script = script->base_ptr;
	}
	return script->native.ptr();
}

// Finds what a name means in this class once and keeps the answer. A name that nothing matches
// gets a binding as well, with empty fields, so the result is not null. It stays in the table
// until `_retire_functions` of this class or of one it is bound to takes it out.
const ZBScriptBinding *QNRScript::get_binding(const StringName &p_name) {
	const MutexLock lock(ZBScriptLanguage::lock);
	if (ZBScriptBinding **found = bindings.getptr(p_name)) {
		return *found;
	}
	ZBScriptBinding *binding = ZBScriptLanguage::get_singleton()->_take_binding(p_name);
	// The nearest class wins, so a function of a derived class hides the base's.
	for (const QNRScript *script = this; script && !binding->function; script = script->base_ptr) {
		const auto *function = script->functions.find(p_name);
		binding->function = function ? function->value() : nullptr;
	}
	if (const auto *member = member_indices.find(p_name)) {
		const MemberInfo &info = member->value();
		// An index here means the value can be reached directly, and -1 that it can't. A member at
		// index 2 with a setter and no getter is readable at 2 and writable at -1. A declared type
		// also gives -1 for writing, so that a plain store does not pass the type by.
		binding->readable_member = info.getter.empty() ? info.index : -1;
		binding->writable_member = info.setter.empty() && !info.data_type.has_type ? info.index : -1;
	}
	// The bases' constants come before those of the classes around them.
	const auto find_constant = [&](const QNRScript *p_from) {
		for (const QNRScript *script = p_from; script && !binding->constant; script = script->base_ptr) {
			const auto *constant = script->constants.find(p_name);
			// Points into the class's own table instead of copying, which is why bindings must be
			// retired before `constants` is cleared.
			binding->constant = constant ? &constant->value() : nullptr;
		}
	};
	find_constant(this);
	for (const QNRScript *script = this; script; script = script->base_ptr) {
		// Goes from the innermost surrounding class outwards, each with its bases, and stops at
		// the first match.
		for (const QNRScript *outer = script->owner_class; outer && !binding->constant; outer = outer->owner_class) {
			find_constant(outer);
		}
	}
	if (binding->constant && binding->constant->get_type() == Variant::OBJECT) {
		binding->constant_class = Object::cast_to<QNRScript>(binding->constant->operator Object *());
	}
	binding->script = this;
	bindings[p_name] = binding;
	return binding;
}

// A null `p_script` gives false, since the walk then ends at null as well.
bool QNRScript::is_or_extends(const QNRScript *p_script) const {
	const QNRScript *script = this;
	while (script && script != p_script) {
		script = script->base_ptr;
	}
	return script != nullptr;
}

// Whether `get_binding` may find something there.
bool QNRScript::_is_bound_to(const QNRScript *p_script) const {
	// Covers the same places as the search in `get_binding`: the bases, the classes around each of
	// them, and those classes' bases. If one of the two searches is widened, the other must be
	// too, or bindings will keep pointers to things that are gone.
	for (const QNRScript *script = this; script; script = script->base_ptr) {
		for (const QNRScript *outer = script->owner_class; outer; outer = outer->owner_class) {
			if (outer->is_or_extends(p_script)) {
				return true;
			}
		}
	}
	return is_or_extends(p_script);
}

bool QNRScript::has_notifications() {
	// The usual path takes no lock. Acquire pairs with the release below, so a thread that sees
	// the pointer also sees the binding's fields filled in.
	const ZBScriptBinding *binding = notification_binding.load(std::memory_order_acquire);
	if (unlikely(!binding)) {
		binding = get_binding(ZBScriptLanguage::get_singleton()->strings._notification);
		notification_binding.store(binding, std::memory_order_release);
	}
	return binding->function != nullptr;
}

// `p_member` must be a member of this class; a missing name is not handled here.
const ZBScriptDataType &QNRScript::get_member_type(const StringName &p_member) const { return member_indices[p_member].data_type; }

Ref<Script> QNRScript::get_base_script() const { return Ref<Script>(base_ptr); }

StringName QNRScript::get_instance_base_type() const {
	if (native.is_valid()) {
		return native->get_name();
	}
	// A base that is not compiled gives an empty name instead of an outdated one.
	return base.is_valid() && base->is_valid() ? base->get_instance_base_type() : StringName();
}

ScriptLanguage *QNRScript::get_language() const { return ZBScriptLanguage::get_singleton(); }

bool QNRScript::has_script_signal(const StringName &p_signal) const {
	return signals.has(p_signal) || (base.is_valid() && base->has_script_signal(p_signal));
}

bool QNRScript::is_line_breakable(int p_line) const {
	// The line texts are kept by the outermost class, as `reload` fills them for the whole file.
	const QNRScript *file = this;
	while (file->owner_class) {
		file = file->owner_class;
	}
	const auto *line = file->source_line_texts.find(p_line);
	if (!line) {
		return false;
	}
	// Indentation is removed so that the first character decides: two tabs and "# note" give
	// false, a tab and "x = 1" gives true. Empty lines are refused too.
	const String text = line->value().replace("\t", "");
	return !text.empty() && text[0] != '#';
}

// The script as an object.

bool QNRScript::_get(const StringName &p_name, Variant &r_ret) const {
	// The nearest class is searched in full, constants before inner classes, before its base is
	// tried.
	for (const QNRScript *script = this; script; script = script->base_ptr) {
		if (const auto *constant = script->constants.find(p_name)) {
			r_ret = constant->value();
			return true;
		}
		if (const auto *inner = script->subclasses.find(p_name)) {
			r_ret = inner->value();
			return true;
		}
	}
	if (p_name == ZBScriptLanguage::get_singleton()->strings._script_source) {
		r_ret = get_source_code();
		return true;
	}
	return false;
}

bool QNRScript::_set(const StringName &p_name, const Variant &p_value) {
	if (p_name != ZBScriptLanguage::get_singleton()->strings._script_source) {
		return false;
	}
	set_source_code(p_value);
	reload();
	// True means that the property is known, not that the new source compiled.
	return true;
}

void QNRScript::_get_property_list(List<PropertyInfo> *p_properties) const {
	p_properties->push_back(PropertyInfo(
			Variant::STRING, "script/source", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL));
}

void QNRScript::_bind_methods() {
	ClassDB::bind_vararg_method(METHOD_FLAGS_DEFAULT, "new", &QNRScript::_new, MethodInfo("new"));
	ClassDB::bind_method({ "get_as_byte_code" }, &QNRScript::get_as_byte_code);
}

// Calls a static function on the class itself, without an instance. The search stops at the
// nearest function of that name, so a non-static one is refused even if a base has a static one.
// Names no class knows, like `new`, go on to `Script`.
Variant QNRScript::call(const StringName &p_method, const Variant **p_args, int p_argcount, Variant::CallError &r_error) {
	for (const QNRScript *script = this; script; script = script->base_ptr) {
		if (const auto *E = script->functions.find(p_method)) {
			FAIL_IF_V(!E->value()->is_static(), Variant(), "Can't call non-static function '" + p_method + "' in script.");
			return E->value()->call(nullptr, p_args, p_argcount, r_error);
		}
	}
	return Script::call(p_method, p_args, p_argcount, r_error);
}

// Instances.

Variant QNRScript::_new(const Variant **p_args, int p_argcount, Variant::CallError &r_error) {
	if (!valid) {
		r_error.error = Variant::CallError::CALL_ERROR_INVALID_METHOD;
		return Variant();
	}
	r_error.error = Variant::CallError::CALL_OK;
	const ZBScriptNativeClass *native_base = get_native_base();
	FAIL_NULL_V(native_base, Variant());
	// Most scripts extend Reference: no need to look that class up.
	const bool is_plain = native_base->get_name() == ZBScriptLanguage::get_singleton()->strings.reference;
	Object *owner = is_plain ? memnew(Reference) : ClassDB::instance(native_base->get_name());
	FAIL_IF_V(!owner, Variant(), "Can't inherit from a virtual class.");
	// Holds a reference if the owner is counted, which keeps it alive through `_init` and frees it
	// on failure. Other objects are not counted, so the failure branch deletes them itself.
	const Variant held = owner;
	if (!_create_instance(p_args, p_argcount, owner, held.is_ref(), r_error)) {
		if (!held.is_ref()) {
			memdelete(owner);
		}
		return Variant();
	}
	return held;
}

// Gives the object a script instance with empty members, without running any script initialiser;
// `_create_instance` does that next.
ZBScriptInstance *QNRScript::_attach_instance(Object *p_owner, bool p_isref) {
	ZBScriptInstance *instance = memnew(ZBScriptInstance);
	instance->owner_is_reference = p_isref;
	instance->members.resize(member_indices.size());
	instance->script = Ref<QNRScript>(this);
	instance->owner = p_owner;
	// The instance remembers the layout its values are in, because `_follow_base` may change the
	// class's own while the object lives.
	instance->member_layout = member_layout;
	p_owner->set_script_instance(instance);
	const MutexLock lock(instances_lock);
	instances.add(&instance->script_entry);
	return instance;
}

ZBScriptInstance *QNRScript::_create_instance(
		const Variant **p_args, int p_argcount, Object *p_owner, bool p_isref, Variant::CallError &r_error) {
	ZBScriptInstance *instance = _attach_instance(p_owner, p_isref);
	// Runs after attaching, so that script code started here already finds the instance on its
	// owner.
	init_function->call(instance, p_args, p_argcount, r_error);
	if (r_error.error != Variant::CallError::CALL_OK) {
		// The instance's destructor takes it out of `instances`.
		p_owner->set_script_instance(nullptr);
		FAIL_IF_V(r_error.error != Variant::CallError::CALL_OK, nullptr);
	}
	return instance;
}

ScriptInstance *QNRScript::instance_create(Object *p_this) {
	const ZBScriptNativeClass *native_base = get_native_base();
	// A script that extends Node2D fits a Sprite, which derives from it, but not a plain Node.
	if (native_base && !ClassDB::is_parent_class(p_this->get_class_name(), native_base->get_name())) {
		const String text =
				"Script inherits from native type '" + native_base->get_name() + "', so it can't be instanced in object of type";
		if (ScriptDebugger::get_singleton()) {
			ZBScriptLanguage::get_singleton()->debug_break_parse(get_path(), 1, text + ": '" + p_this->get_class() + "'");
		}
		FAIL_NOW_V(nullptr, text + " '" + p_this->get_class() + "'.");
	}
	Variant::CallError error;
	// Script code in `_init` may free the object. The guard notices this, and it must be asked
	// before `p_this` is touched again.
	const ObjectGuard guard(p_this);
	ScriptInstance *instance = _create_instance(nullptr, 0, p_this, Object::cast_to<Reference>(p_this) != nullptr, error);
	// The class's `_init` may have chosen another script.
	return guard && p_this->get_script_instance() == instance ? instance : nullptr;
}

bool QNRScript::instance_has(const Object *p_this) const {
	ScriptInstance *instance = p_this ? p_this->get_script_instance() : nullptr;
	// The language is compared first, as the object may carry another language's instance. Only
	// the exact class counts: an instance of a derived class gives false.
	return instance && instance->get_language() == ZBScriptLanguage::get_singleton() && instance->get_script().ptr() == this;
}

// What the script offers.

static MethodInfo describe(const StringName &p_name, const ZBScriptFunction *p_function) {
	MethodInfo info;
	info.name = p_name;
	for (int i = 0; i < p_function->get_argument_count(); ++i) {
		info.args.push_back(p_function->get_argument_type(i));
	}
	info.return_value = p_function->get_result_type();
	return info;
}

MethodInfo QNRScript::get_method_info(const StringName &p_method) const {
	const auto *found = functions.find(p_method);
	return found ? describe(p_method, found->value()) : MethodInfo();
}

void QNRScript::get_script_method_list(List<MethodInfo> *p_list) const {
	// A function that a derived class overrides is listed once for each class that defines it, the
	// derived one first.
	for (const QNRScript *script = this; script; script = script->base_ptr) {
		for (const auto &[function_name, function] : script->functions) {
			p_list->push_back(describe(function_name, function));
		}
	}
}

void QNRScript::get_script_property_list(List<PropertyInfo> *p_list) const {
	// A derived class goes on counting where its base ends.
	Vector<Pair<int, PropertyInfo>> properties;
	for (const QNRScript *sptr = this; sptr; sptr = sptr->base_ptr) {
		for (const auto &[member, property] : sptr->member_properties) {
			CONTINUE_IF(!sptr->member_indices.has(member));
			properties.push_back({ sptr->member_indices[member].index, property });
		}
	}
	struct ByIndex {
		bool operator()(const Pair<int, PropertyInfo> &p_a, const Pair<int, PropertyInfo> &p_b) const { return p_a.first < p_b.first; }
	};
	// The walk goes from derived to base, so c (2) of a derived class comes before a (0) and b (1)
	// of its base; sorting by index puts them back as a, b, c.
	properties.sort_custom<ByIndex>();
	for (const Pair<int, PropertyInfo> &property : properties) {
		p_list->push_back(property.second);
	}
}

void QNRScript::get_script_signal_list(List<MethodInfo> *r_signals) const {
	for (const auto &[signal_name, arguments] : signals) {
		MethodInfo info;
		info.name = signal_name;
		for (const Pair<StringName, ZBScriptParser::DataType> &argument : arguments) {
			PropertyInfo property;
			property.name = argument.first;
			const ZBScriptParser::DataType &type = argument.second;
			if (type.has_type && type.kind != ZBScriptParser::DataType::UNRESOLVED) {
				// Types that aren't built in are described as objects with a class name; a script
				// type goes by the native class at its root. Untyped and unresolved arguments keep
				// the default property type.
				property.type = type.kind == ZBScriptParser::DataType::BUILTIN ? type.builtin_type : Variant::OBJECT;
				switch (type.kind) {
					case ZBScriptParser::DataType::NATIVE:
					case ZBScriptParser::DataType::CLASS: property.class_name = type.native_type; break;
					case ZBScriptParser::DataType::SCRIPT:
					case ZBScriptParser::DataType::ZBSCRIPT: property.class_name = type.script_type->get_instance_base_type(); break;
					default: break;
				}
			}
			info.args.push_back(property);
		}
		r_signals->push_back(info);
	}
	if (base.is_valid()) {
		base->get_script_signal_list(r_signals);
	}
}

void QNRScript::get_constants(HashMap<StringName, Variant> *p_constants) {
	if (p_constants) {
		// Gives this class's own constants, without those of its bases.
		for (const auto &[constant, value] : constants) {
			(*p_constants)[constant] = value;
		}
	}
}

void QNRScript::get_members(Set<StringName> *p_members) {
	if (p_members) {
		for (const StringName &member : member_names) {
			p_members->insert(member);
		}
	}
}

// Loading and compiling.

void QNRScript::set_source_code(const String &p_code) { source = p_code; }

Error QNRScript::load_source_code(const String &p_path) {
	Error err;
	FileAccessRef file = FileAccess::open(p_path, FileAccess::READ, &err);
	FAIL_IF_V(err, err, err == ERR_FILE_NOT_FOUND ? "There is no file '" + p_path + "'." : "Can't open '" + p_path + "'.");
	const uint64_t len = file->get_len();
	Vector<uint8_t> bytes;
	// One byte more is needed for the closing zero, and the size must fit an int: 2147483646 bytes
	// pass, as 2147483647 can still be expressed, while a file one byte longer is refused.
	FAIL_IF_V(len >= INT32_MAX || bytes.resize(int(len) + 1) != OK, ERR_CANT_OPEN, "'" + p_path + "' is too large.");
	const uint64_t r = file->get_buffer(bytes.ptrw(), len);
	FAIL_IF_V(r != len, ERR_CANT_OPEN, "Can't read '" + p_path + "'.");
	// `parse_utf8` gets no length here and stops at this zero.
	bytes.write[int(len)] = 0;
	String text;
	if (text.parse_utf8(reinterpret_cast<const char *>(bytes.ptr()))) {
		FAIL_NOW_V(ERR_INVALID_DATA,
				"Script '" + p_path +
						"' contains invalid unicode (UTF-8), so it was not loaded. Please ensure that scripts are saved in valid UTF-8 "
						"unicode.");
	}
	// Assigned after the last check, so a file that fails to load leaves the old source and path
	// in place.
	source = text;
	script_path = p_path;
	return OK;
}

// Follows each error in a script.
static String get_unusable_text(const String &p_path) {
	return "Script '" + (p_path.empty() ? String("built-in") : p_path) + "' can't be used until that is mended.";
}

void QNRScript::_report_error(const char *p_function, const String &p_text, int p_line) const {
	const String file = script_path.empty() ? String("built-in") : script_path;
	const ErrorCategory category(ErrorCategory::SCRIPT);
	err_print_error(p_function, file.utf8().get_data(), p_line, p_text.utf8().get_data(), "");
}

// Other files' classes that extend one of this file know the places of its members.
void QNRScript::_reload_derived(bool p_with_files) {
	const auto get_outermost = [](const QNRScript *p_script) {
		while (p_script->owner_class) {
			p_script = p_script->owner_class;
		}
		return const_cast<QNRScript *>(p_script);
	};
	// The references keep the scripts alive once the lock is released; reloading takes the same
	// lock again and runs the whole compiler.
	List<Ref<QNRScript>> derived;
	{
		const MutexLock lock(ZBScriptLanguage::lock);
		for (SelfList<QNRScript> *entry = ZBScriptLanguage::get_singleton()->script_list.first(); entry; entry = entry->next()) {
			const QNRScript *script = entry->self();
			if (script->base_ptr && get_outermost(script->base_ptr) == this && get_outermost(script) != this) {
				const Ref<QNRScript> outermost(get_outermost(script));
				if ((p_with_files || !outermost->get_path().is_resource_file()) && !derived.has(outermost)) {
					derived.push_back(outermost);
				}
			}
		}
	}
	for (const Ref<QNRScript> &script : derived) {
		// A script without source came from byte code, so it is read again from its path.
		if (script->has_source_code()) {
			script->reload(true);
		} else {
			script->load_byte_code(script->script_path);
		}
	}
}

// Compiles the source again in place. Without `p_keep_state` it refuses while instances exist,
// counting released ones, since their values would not be carried over. A failure after the
// template check leaves `valid` false, so `_new` makes no objects.
Error QNRScript::reload(bool p_keep_state, bool p_with_files) {
	ZBScriptLanguage *language = ZBScriptLanguage::get_singleton();
	bool has_instances;
	{
		const MutexLock lock(instances_lock);
		has_instances = instances.first() || released_instances.first();
	}
	FAIL_IF_V(!p_keep_state && has_instances, ERR_ALREADY_IN_USE);
	const String base_path = script_path.empty() ? get_path() : script_path;
	// A template is no script yet.
	if (source.find("extends %BASE%") >= 0) {
		return OK;
	}
	valid = false;
	const auto fail = [&](const char *p_kind, const String &p_error, int p_line) {
		if (ScriptDebugger::get_singleton()) {
			language->debug_break_parse(get_path(), p_line, "Parser Error: " + p_error);
		}
		_report_error("ZBScript::reload", p_kind + p_error, p_line);
	};

	ZBScriptParser parser;
	if (parser.parse_with_line_texts(source, source_line_texts, base_path.get_base_dir(), false, script_path) != OK) {
		// A base may have changed its members even though this file no longer parses. Instances
		// and derived classes are brought into line before the debugger can stop on the error.
		_follow_new_members(true);
		fail("Parse Error: ", parser.get_error(), parser.get_error_line());
		FAIL_NOW_V(ERR_PARSE_ERROR, get_unusable_text(script_path));
	}
	const bool can_run = ScriptServer::is_scripting_enabled() || parser.is_tool_script();
	ZBScriptCompiler compiler;
	if (const Error error = compiler.compile(&parser, this, p_keep_state); error != OK) {
		// Where scripts don't run and this is no tool script, the error is returned without being
		// reported.
		if (!can_run) {
			return error;
		}
		fail("Compile Error: ", compiler.get_error(), compiler.get_error_line());
		FAIL_NOW_V(ERR_COMPILATION_FAILED, get_unusable_text(script_path));
	}
	if (ScriptDebugger *debugger = ScriptDebugger::get_singleton()) {
		const ErrorCategory category(ErrorCategory::SCRIPT);
		for (const ZBScriptWarning &warning : parser.get_warnings()) {
			debugger->send_error("", get_path(), warning.line, warning.get_name(), warning.get_message(), ERROR_TYPE_WARNING,
					Vector<ScriptLanguage::StackInfo>());
		}
	}
	// Set before derived files are reloaded, as `get_instance_base_type` gives them no native type
	// while their base is invalid.
	valid = true;
	for (const auto &[inner_name, inner] : subclasses) {
		_apply_path_to_subclasses(inner, script_path);
	}
	_reload_derived(p_with_files);
	// Comes after the derived files have been compiled for the new layout. Earlier, or with files
	// passed over, `_follow_base` would find layouts that don't fit, mark those classes invalid
	// and retire their functions.
	if (p_keep_state && p_with_files) {
		_follow_new_members(true);
	}
	return OK;
}

Error QNRScript::load_byte_code(const String &p_path) {
	Vector<uint8_t> bytecode;
	if (p_path.ends_with("qse")) {
		FileAccessRef file = FileAccess::open(p_path, FileAccess::READ);
		FAIL_IF_V(!file, ERR_CANT_OPEN, "Can't open '" + p_path + "'.");
		FileAccessEncrypted encrypted;
		const Error err = encrypted.open_and_parse(file.ptr(), ZBScriptLanguage::get_encryption_key(), FileAccessEncrypted::MODE_READ);
		FAIL_IF_V(err, err, "Can't read '" + p_path + "'.");
		// `encrypted` closes the file from here on, so `file` must give it up or it would be
		// closed twice.
		file.release();
		bytecode.resize(int(encrypted.get_len()));
		encrypted.get_buffer(bytecode.ptrw(), bytecode.size());
	} else {
		bytecode = FileAccess::get_file_as_array(p_path);
	}
	FAIL_IF_V(bytecode.size() == 0, ERR_PARSE_ERROR, "There is nothing in '" + p_path + "'.");
	// Changed once there is something to parse; a file that can't be opened or is empty leaves the
	// script as it was.
	script_path = p_path;
	valid = false;

	ZBScriptParser parser;
	if (parser.parse_tokens(bytecode, script_path.get_base_dir(), get_path()) != OK) {
		_report_error("ZBScript::load_byte_code", "Parse Error: " + parser.get_error(), parser.get_error_line());
		FAIL_NOW_V(ERR_PARSE_ERROR, get_unusable_text(script_path));
	}
	ZBScriptCompiler compiler;
	if (compiler.compile(&parser, this) != OK) {
		_report_error("ZBScript::load_byte_code", "Compile Error: " + compiler.get_error(), compiler.get_error_line());
		FAIL_NOW_V(ERR_COMPILATION_FAILED, get_unusable_text(script_path));
	}
	valid = true;
	for (const auto &[inner_name, inner] : subclasses) {
		_apply_path_to_subclasses(inner, script_path);
	}
	return OK;
}

// Made from the source text at each call, not from the compiled functions, so `valid` plays no
// part.
Vector<uint8_t> QNRScript::get_as_byte_code() const { return ZBScriptTokenizerBuffer::parse_code_string(source); }
