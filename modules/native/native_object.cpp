/*
 * Opens described libraries, calls their entry points and closes them when nothing needs them. An
 * `OpenNativeLibrary` stands for one opening of a file: `users` counts the objects that use it,
 * while `shared_ptr`s also hold it during calls. Ending has two steps: `terminate` by the last
 * user sets `is_over` and calls the library's own entry point, and the file closes when the last
 * `shared_ptr` goes. An object needs `set_library` and `initialize` before it can find symbols or
 * call procedures.
 */
#include "modules/native/native_object.h"

#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "core/object/shared_lists_lock.h"
#include "modules/native/adapters.h"
#include "modules/native/bridges/library_table.h"
#include "platform/winapi/winapi.h"

static BinaryMutex open_libraries_lock;
// Raw pointers, so that the list itself keeps no library open. The constructor and destructor
// enter and remove them, and `find` turns one into a `shared_ptr` under the lock.
static Vector<OpenNativeLibrary *> open_libraries;

// Libraries that are loaded once, by the path in their description.
static HashMap<String, std::shared_ptr<OpenNativeLibrary>> shared_libraries[2];

static void report_load_error(NativeTwin p_twin, const quenra_object *p_library, const String &p_message) {
	const NativeNames &names = get_native_names(p_twin);
	Object *const object = reinterpret_cast<Object *>(const_cast<quenra_object *>(p_library));
	const NativeLibraryResource *library = NativeLibraryResource::of(object, p_twin);
	const String path = library ? library->get_current_library_path() : String();
	const String message = vformat("Error loading %s file ", names.native_class) + path + ": " + p_message;
	err_print_error_with_string_error(vformat("%s_init", names.module).utf8().get_data(), path.utf8().get_data(), 0, message);
}

template <NativeTwin TWIN>
static void report_extension_version(
		const quenra_object *p_library, const char *p_extension, quenra_api_version p_want, quenra_api_version p_have) {
	report_load_error(TWIN, p_library,
			vformat("Extension \"%s\" can't be loaded.\nGot version %d.%d but needs %d.%d!", p_extension, p_have.major, p_have.minor,
					p_want.major, p_want.minor));
}

template <NativeTwin TWIN>
static void fill_reporters(quenra_library_init_info &r_info) {
	r_info.report_extension_version = report_extension_version<TWIN>;
	r_info.report_load_error = [](const quenra_object *p_library, const char *p_message) { report_load_error(TWIN, p_library, p_message); };
}

// What a library was built for can be told by these. They take long to make and never change.
static const uint64_t *get_class_hashes() {
	// A local static is made once, at the first call, even with several threads. `_run_init` reads
	// the three by index, so their order counts.
	static const uint64_t hashes[] = { ClassDB::get_api_hash(ClassDB::API_KIND_CORE), ClassDB::get_api_hash(ClassDB::API_KIND_EDITOR),
		ClassDB::get_api_hash(ClassDB::API_KIND_NONE) };
	return hashes;
}

constinit thread_local NativeLibraryCall *NativeLibraryCall::innermost = nullptr;

OpenNativeLibrary::OpenNativeLibrary(void *p_handle, const String &p_symbol_prefix) : handle(p_handle), symbol_prefix(p_symbol_prefix) {
	const MutexLock lock(open_libraries_lock);
	open_libraries.push_back(this);
}

OpenNativeLibrary::~OpenNativeLibrary() {
	{
		// The lock is given back before the file closes, because closing runs the library's own
		// unloading code, which may come back to functions here that take it.
		const MutexLock lock(open_libraries_lock);
		open_libraries.erase(this);
	}
	// Set by `terminate`, by a failed start and for a second opening of the same file. Otherwise
	// the file stays open, since its code may still be in use.
	if (is_over) {
		OS::get_singleton()->close_dynamic_library(handle);
	}
}

std::shared_ptr<OpenNativeLibrary> OpenNativeLibrary::find(const void *p_handle) {
	const MutexLock lock(open_libraries_lock);
	for (OpenNativeLibrary *library : open_libraries) {
		// Two entries can have the same handle, for the system gives the same one when a loaded
		// file is opened again. Those that are over are passed by.
		if (library->handle == p_handle && !library->is_over) {
			// Fails for a library whose last owner has gone and whose destructor is still waiting
			// for the lock; the search then goes on.
			if (std::shared_ptr<OpenNativeLibrary> held = library->weak_from_this().lock()) {
				return held;
			}
		}
	}
	return nullptr;
}

std::shared_ptr<OpenNativeLibrary> OpenNativeLibrary::find_owner(const void *const *p_functions, int p_count) {
	for (int i = 0; i < p_count; ++i) {
		// The first flag has the pointer read as an address inside a module instead of a name. The
		// second leaves the module's reference count alone, so nothing has to be released
		// afterwards.
		constexpr DWORD FLAGS = GET_MODULE_HANDLE_EX_FLAG_FROM_ADDRESS | GET_MODULE_HANDLE_EX_FLAG_UNCHANGED_REFCOUNT;
		HMODULE handle = nullptr;
		if (p_functions[i] && GetModuleHandleExW(FLAGS, LPCWSTR(p_functions[i]), &handle)) {
			if (std::shared_ptr<OpenNativeLibrary> library = find(handle)) {
				return library;
			}
		}
	}
	// For functions that lie in no open library, such as code made at run time, the library that
	// is being called on this thread counts as the owner.
	return NativeLibraryCall::get_library();
}

// Gives up the use without ending the library: its terminate entry point isn't called, even if
// this was the last user.
NativeObject::~NativeObject() { _use(nullptr); }

NativeObject *NativeObject::of(Object *p_object, NativeTwin p_twin) {
	return p_object && p_object->is_class(get_native_names(p_twin).native_class) ? static_cast<NativeObject *>(p_object) : nullptr;
}

void NativeObject::_report(const char *p_function, const String &p_message) const {
	const String function = String(get_native_names(twin).native_class) + "::" + p_function;
	err_print_error_with_string_error(function.utf8().get_data(), __FILE__, __LINE__, p_message);
}

void NativeObject::_use(const std::shared_ptr<OpenNativeLibrary> &p_open) {
	if (_open) {
		--_open->users;
	}
	_open = p_open;
	// The addresses belong to the previous library and would dangle once that is closed.
	procedures.clear();
	if (_open) {
		++_open->users;
	}
}

void NativeObject::set_library(const Ref<Resource> &p_library) {
	// An empty resource passes and leaves the object without a library, so one can still be set
	// later. After that, even an empty one is refused.
	FAIL_IF(p_library.is_valid() && !NativeLibraryResource::of(p_library.ptr(), twin));
	if (_library.is_valid()) {
		const NativeNames &names = get_native_names(twin);
		err_print_error((String(names.native_class) + "::set_library").utf8().get_data(), __FILE__, __LINE__,
				"Condition \"library.is_valid()\" is true.",
				vformat("Tried to change library of %s when it is already set.", names.native_class).utf8().get_data());
		return;
	}
	_library = p_library;
}

void NativeObject::_run_init(void *p_entry, const String &p_path) const {
	quenra_library_init_info info = {};
	const uint64_t *hashes = get_class_hashes();
	info.core_classes_hash = hashes[0];
	info.editor_classes_hash = hashes[1];
	info.other_classes_hash = hashes[2];
	FILL_FOR_TWIN(fill_reporters, info, twin);
	// Cast to `Object *` first, because `report_load_error` turns the pointer back into exactly
	// that type.
	info.library_object = as_block(static_cast<Object *>(_library.ptr()));
	info.core_api = &get_native_interface(twin).core;
	// Points to the caller's string, and `info` itself is local: a library that needs either after
	// its entry point returns has to copy it.
	info.library_path = as_block(&p_path);
	reinterpret_cast<void (*)(const quenra_library_init_info *)>(p_entry)(&info);
}

bool NativeObject::initialize() {
	const NativeNames &names = get_native_names(twin);
	if (_library.is_null()) {
		_report("initialize", vformat("No library set, can't initialize %s object", names.native_class));
		return false;
	}
	const String shared_path = _get_library()->get_current_library_path();
	if (shared_path.empty()) {
		_report("initialize", "No library set for this platform");
		return false;
	}
	const bool is_shared = _get_library()->should_load_once();
	HashMap<String, std::shared_ptr<OpenNativeLibrary>> &shared = shared_libraries[int(twin)];
	// The key is the path as the description gives it, before it is made absolute: two spellings
	// of one file count as two libraries. On a hit the init entry point isn't called again.
	if (is_shared && shared.has(shared_path)) {
		// Passed as a copy of the pointer, so that `_use` doesn't work on a reference into a map
		// that may change meanwhile.
		_use(std::shared_ptr<OpenNativeLibrary>(shared[shared_path]));
		return true;
	}

	const String path = ProjectSettings::get_singleton()->globalize_path(shared_path);
	OS *os = OS::get_singleton();
	void *handle = nullptr;
	// The library may start threads of its own.
	SharedListsLock::expect_threads();
	if (os->open_dynamic_library(path, handle, true) != OK) {
		return false;
	}
	// From here `find_owner` can trace functions to this library, also those registered by its
	// init entry point. The prefix is copied, so `terminate` looks under the same one even if the
	// description changes.
	const std::shared_ptr<OpenNativeLibrary> open = std::make_shared<OpenNativeLibrary>(handle, _get_library()->get_symbol_prefix());
	// With the first twin's default prefix this gives `quenra_zbnative_init`.
	const String entry_name = open->symbol_prefix + names.entry_prefix + "init";
	void *entry = nullptr;
	if (os->get_dynamic_library_symbol_handle(handle, entry_name, entry) != OK || !entry) {
		// Lets the file close when `open` goes at the return.
		open->is_over = true;
		_report("initialize", "Failed to obtain " + entry_name + " symbol");
		return false;
	}
	{
		const NativeLibraryCall call(open);
		_run_init(entry, path);
	}

	// Happens when an object is initialised again without `terminate`. The system then counts two
	// openings under one handle; the old one's close takes the count from 2 to 1, and the file
	// stays loaded for `open`.
	if (_open && _open->handle == handle) {
		// The file was opened a second time, and will be closed for this time alone.
		_open->is_over = true;
	}
	_use(open);
	// The entry point may have opened the library by another object meanwhile.
	if (is_shared && !shared.has(shared_path)) {
		shared[shared_path] = open;
	}
	return true;
}

bool NativeObject::terminate() {
	const NativeNames &names = get_native_names(twin);
	if (!_open) {
		_report("terminate", vformat("No valid library handle, can't terminate %s object", names.native_class));
		return false;
	}
	// From here on this object is free to be used again, also by what the library calls.
	const std::shared_ptr<OpenNativeLibrary> open = _open;
	_use(nullptr);
	// Other objects still use it, so this one just lets go. The count of `shared_ptr`s wouldn't
	// tell, as the map and running calls hold some too.
	if (open->users > 0) {
		return true;
	}
	HashMap<String, std::shared_ptr<OpenNativeLibrary>> &shared = shared_libraries[int(twin)];
	for (const auto &[path, library] : shared) {
		if (library == open) {
			// The key is copied because `path` lies in the entry that is being erased. The loop
			// has to end here, for its iterator is no longer valid.
			shared.erase(String(path));
			break;
		}
	}
	// `find` passes it over from now on, while `open` keeps the file loaded for the entry point
	// below.
	open->is_over = true;
	LibraryTableBase::take_back(*open);

	void *entry = nullptr;
	const String entry_name = open->symbol_prefix + names.entry_prefix + "terminate";
	// Optional, so a library without this entry point ends without an error and `entry` stays
	// null.
	OS::get_singleton()->get_dynamic_library_symbol_handle(open->handle, entry_name, entry, true);
	if (entry) {
		const quenra_library_terminate_info info = {};
		reinterpret_cast<void (*)(const quenra_library_terminate_info *)>(entry)(&info);
	}
	NativeModule *module = NativeModule::get(twin);
	// The same file may be open a second time under this handle, for example without `load_once`.
	// Its functions are then still valid and stay registered.
	if (module && !OpenNativeLibrary::find(open->handle)) {
		module->forget_library(open->handle);
	}
	return true;
}

Error NativeObject::get_symbol(const StringName &p_name, void *&r_symbol, bool p_optional) const {
	if (!_open) {
		_report("get_symbol", vformat("No valid library handle, can't get symbol from %s object", get_native_names(twin).native_class));
		return ERR_CANT_OPEN;
	}
	return OS::get_singleton()->get_dynamic_library_symbol_handle(_open->handle, p_name, r_symbol, p_optional);
}

Variant NativeObject::call_native(const StringName &p_calling_type, const StringName &p_procedure_name, const Array &p_arguments) {
	const NativeModule *module = NativeModule::get(twin);
	// Lives to the end of the method, so that the handler's library can't close while it runs.
	// That may be another library than the procedure's.
	std::shared_ptr<OpenNativeLibrary> handlers_library;
	const quenra_native_call_handler handler = module ? module->get_call_type(p_calling_type, handlers_library) : nullptr;
	if (!handler) {
		_report("call_native", "No handler for native call type \"" + String(p_calling_type) + "\" found");
		return Variant();
	}
	void *procedure = nullptr;
	// Only symbols that were found are remembered; a failed name is looked up again at the next
	// call. Without an open library the cache is empty, so `get_symbol` reports the error.
	if (void *const *known = procedures.getptr(p_procedure_name)) {
		procedure = *known;
	} else if (get_symbol(p_procedure_name, procedure, false) == OK && procedure) {
		procedures[p_procedure_name] = procedure;
	} else {
		return Variant();
	}
	// Keeps the file loaded even if the procedure terminates this very object.
	const NativeLibraryCall call(hold());
	// The handler takes a pointer to an array that isn't const, hence a local one.
	Array arguments = p_arguments;
	return from_block<Variant>(handler(procedure, as_block(&arguments)));
}
