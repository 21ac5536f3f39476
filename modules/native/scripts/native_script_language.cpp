/*
 * Keeps a table of native libraries by path, each with the classes it registered and the scripts
 * that use it. A script's registration opens its library on the main thread, at once or from a
 * queue, and the library's init function then fills in the classes through register_class. When
 * the last script of a reloadable library goes, the library is marked released and closed later.
 * The mutex guards the table but isn't held while the library's callbacks run; instead, the
 * running count keeps an entry alive. Each change that can outdate a description found earlier
 * raises generation, so that scripts look it up again.
 */
#include "modules/native/scripts/native_script_language.h"

#include "core/base/main_thread.h"
#include "modules/native/adapters.h"
#include "modules/native/native_object.h"
#include "modules/native/scripts/native_script.h"

// What a script may be asked for all the time stands beside the table.
void NativeScriptDesc::add_method(const StringName &p_name, const Method &p_method) {
	// The shortcuts below point into the table, so its elements must stay where they are while
	// more methods are added. Registering a name again overwrites the element in place and the
	// shortcut stays good.
	Method *method = &(methods[p_name] = p_method);
	const std::pair<const char *, const Method **> places[] = { { "_set", &set_fallback }, { "_get", &get_fallback },
		{ "_notification", &notification }, { "_refcount_incremented", &refcount_incremented },
		{ "_refcount_decremented", &refcount_decremented } };
	for (const auto &[name, place] : places) {
		if (p_name == name) {
			*place = method;
		}
	}
}

// Null while the module doesn't exist, so callers that may run early or late have to test for it.
NativeScriptLanguage *NativeScriptLanguage::get(NativeTwin p_twin) {
	const NativeModule *module = NativeModule::get(p_twin);
	return module ? module->get_script_language() : nullptr;
}

NativeScriptLanguage::NativeScriptLanguage(NativeTwin p_twin) :
		twin(p_twin), loader(memnew(ResourceFormatLoaderNativeScript(p_twin))), saver(memnew(ResourceFormatSaverNativeScript(p_twin))),
		bindings(p_twin) {}

NativeScriptLanguage::~NativeScriptLanguage() {
	Map<String, Library *> libraries;
	{
		// The table is taken out under the lock and worked on without it, so that closing a
		// library doesn't hold up other threads.
		const MutexLock lock(mutex);
		libraries = std::move(_libraries);
		_libraries.clear();
		++generation;
	}
	// Singleton libraries are the module's to close.
	for (const auto &[path, library] : libraries) {
		// An entry may have no native object: register_script and register_class make entries
		// before a library is opened.
		NativeObject *native = NativeObject::of(library->native.ptr(), twin);
		if (native && native->is_initialized()) {
			const Ref<Resource> description = native->get_library();
			if (!NativeLibraryResource::of(description.ptr(), twin)->is_singleton()) {
				native->terminate();
			}
		}
	}
	for (const auto &[path, library] : libraries) {
		memdelete(library);
	}
}

void NativeScriptLanguage::add() {
	// The count before registration is the index this language is about to get: with two languages
	// present it is 2. Read after registering, it would be one too high.
	bindings.language_index = ScriptServer::get_language_count();
	ScriptServer::register_language(this);
	ResourceSaver::add_resource_format_saver(saver);
	ResourceLoader::add_resource_format_loader(loader);
	MainThread::add_duty(_answer_others, this);
}

// Undoes add in reverse, so the main thread stops coming here before the language is taken off.
void NativeScriptLanguage::remove() {
	MainThread::remove_duty(_answer_others, this);
	ResourceLoader::remove_resource_format_loader(loader);
	ResourceSaver::remove_resource_format_saver(saver);
	ScriptServer::unregister_language(this);
}

// Libraries.

NativeScriptLanguage::Library *NativeScriptLanguage::_find(const String &p_path) {
	const auto *found = _libraries.find(p_path);
	return found ? found->value() : nullptr;
}

void NativeScriptLanguage::register_script(NativeScriptResource *p_script) {
	{
		const MutexLock lock(mutex);
		const String path = p_script->get_library_path();
		if (!path.empty()) {
			Library *&library = _libraries[path];
			if (!library) {
				library = memnew(Library);
			}
			library->scripts.insert(p_script);
			// A new script takes back a release that hasn't been carried out yet, and the library
			// stays open.
			library->is_released = false;
		}
		// Other threads only leave the script in the queue; _open_pending_libraries does the
		// opening. Until then the entry exists without a native object, which is what
		// wait_for_library looks for.
		if (!Thread::is_main_thread()) {
			pending_scripts.insert(p_script);
			has_pending_registrations = true;
			return;
		}
	}
	// Called after the lock is released, since it runs library code. A script without a library
	// path gets here too, though it has no entry.
	init_library(p_script->get_library());
}

// Blocks until the main thread has gone through the queue, so the main thread itself must not wait
// here. Returns at once for an unknown path or a library that has finished registering.
void NativeScriptLanguage::wait_for_library(const String &p_path) {
	const Semaphore opened;
	{
		const MutexLock lock(mutex);
		const Library *library = _find(p_path);
		if (!library || (library->native.is_valid() && !library->is_registering)) {
			return;
		}
		// The semaphore lives on this stack. Its address is good because this method can't return
		// before the post.
		waiting_threads.push_back(&opened);
		has_pending_registrations = true;
	}
	MainThread::wake();
	opened.wait();
}

void NativeScriptLanguage::_open_pending_libraries() {
	// Tested without the lock, as this runs every frame and there is seldom anything to do.
	if (!has_pending_registrations) {
		return;
	}
	Vector<Ref<Resource>> libraries;
	LocalVector<const Semaphore *> threads;
	{
		const MutexLock lock(mutex);
		for (const NativeScriptResource *script : pending_scripts) {
			// unregister_script erases from this set under the same lock, so the script is still
			// alive here. The references then keep the libraries alive after the lock is gone,
			// when the scripts may not be.
			libraries.push_back(script->get_library());
		}
		pending_scripts.clear();
		threads = std::move(waiting_threads);
		waiting_threads.clear();
		has_pending_registrations = false;
	}
	for (const Ref<Resource> &library : libraries) {
		init_library(library);
	}
	// Waiting threads are let go even if their library failed to open; they have to check what
	// they find.
	for (const Semaphore *opened : threads) {
		opened->post();
	}
}

void NativeScriptLanguage::unregister_script(NativeScriptResource *p_script) {
	{
		const MutexLock lock(mutex);
		pending_scripts.erase(p_script);
		Library *library = _find(p_script->get_library_path());
		// The erase is part of the test. The method goes on only if the script was listed, was the
		// last one, and the library has a native object to close.
		if (!library || !library->scripts.erase(p_script) || !library->scripts.empty() || library->native.is_null()) {
			return;
		}
		const Ref<Resource> description = NativeObject::of(library->native.ptr(), twin)->get_library();
		if (!NativeLibraryResource::of(description.ptr(), twin)->is_reloadable()) {
			return;
		}
		library->is_released = true;
		has_released_libraries = true;
	}
	// On another thread the library stays marked, and frame closes it.
	if (Thread::is_main_thread()) {
		_close_released_libraries();
	}
}

// Opens a library once and has it register its classes. Expects a description that is a library
// resource of this twin.
void NativeScriptLanguage::init_library(const Ref<Resource> &p_library) {
	const NativeNames &names = get_native_names(twin);
	const String path = NativeLibraryResource::of(p_library.ptr(), twin)->get_current_library_path();
	if (path.empty()) {
		report_native(_get_function("init_library"), "Condition \"lib_path.length() == 0\" is true.",
				p_library->get_name() + " does not have a library for the current platform.");
		return;
	}
	const Ref<Reference> reference(Object::cast_to<Reference>(ClassDB::instance(names.native_class)));
	Library *library;
	{
		const MutexLock lock(mutex);
		Library *&found = _libraries[path];
		if (!found) {
			found = memnew(Library);
		}
		library = found;
		// Set means open, being opened or failed. This ends a nested call made while the library
		// registers, and since native stays set after a failure, later scripts don't try again.
		if (library->native.is_valid()) {
			return;
		}
		library->native = reference;
		library->is_registering = true;
		// Keeps the entry from being closed, so the pointer stays good after the lock is released.
		// _end_run below takes the count back.
		++library->running;
	}

	NativeObject *native = NativeObject::of(reference.ptr(), twin);
	native->set_library(p_library);
	const bool is_open = native->initialize();
	const String prefix = NativeLibraryResource::of(p_library.ptr(), twin)->get_symbol_prefix();
	// Gives null for each symbol when the library didn't open, so that case ends in the same
	// report as a missing init function. With the prefix my_, the first name sought is
	// my_nativescript_init.
	const auto find = [&](const char *p_name) -> void * {
		void *symbol = nullptr;
		return is_open && native->get_symbol(prefix + p_name, symbol) == OK ? symbol : nullptr;
	};
	const NativeLibraryCall call(native->hold());
	if (void *entry = find("nativescript_init")) {
		// Runs without the lock, since register_class takes it. The library gets the address of a
		// local string, which is valid only during this call.
		reinterpret_cast<void (*)(void *)>(entry)(const_cast<String *>(&path));
	} else {
		report_native(_get_function("init_library"), ("No nativescript_init in \"" + path + "\" found").utf8().get_data(), String());
	}

	{
		const MutexLock lock(mutex);
		// Stored only now, so _call_libraries can't call into a library that is still registering.
		library->frame = reinterpret_cast<Callback>(find("nativescript_frame"));
		library->thread_enter = reinterpret_cast<Callback>(find("nativescript_thread_enter"));
		library->thread_exit = reinterpret_cast<Callback>(find("nativescript_thread_exit"));
		library->is_registering = false;
		_end_run(*library);
		++generation;
	}
	// The last script may have gone during registration; the running count put off the closing
	// until here.
	_close_released_libraries();
}

// The caller holds the mutex. The flag is raised again because _close_released_libraries may have
// lowered it while passing over this library as still running.
void NativeScriptLanguage::_end_run(Library &p_library) {
	--p_library.running;
	if (p_library.is_released) {
		has_released_libraries = true;
	}
}

// Lets the library free the data it registered with each function. The library must still be open,
// and the descriptions must not be used for calls afterwards.
void NativeScriptLanguage::_free_callbacks(HashMap<StringName, NativeScriptDesc> &p_classes) {
	const auto free = [](const auto &p_callback) {
		if (p_callback.free_func) {
			p_callback.free_func(p_callback.method_data);
		}
	};
	for (const auto &[class_name, desc] : p_classes) {
		for (const auto &[name, property] : desc.properties) {
			free(property.getter);
			free(property.setter);
		}
		for (const auto &[name, method] : desc.methods) {
			free(method.method);
		}
		free(desc.create_callback);
		free(desc.destroy_callback);
	}
}

void NativeScriptLanguage::_close_released_libraries() {
	// Closes one library a turn and raises the flag again to look for more. With two released, the
	// first two turns close one each, and the third finds none and leaves the flag down.
	while (has_released_libraries.exchange(false)) {
		Library *released = nullptr;
		{
			const MutexLock lock(mutex);
			for (auto *E = _libraries.front(); E && !released; E = E->next()) {
				if (E->value()->is_released && E->value()->running == 0) {
					released = E->value();
					// Out of the table before its code runs, so nobody can find it any more; a
					// script registered from now on gets a new entry.
					_libraries.erase(E);
					++generation;
					break;
				}
			}
		}
		if (!released) {
			return;
		}
		// More libraries may have been released.
		has_released_libraries = true;
		// Has to come before terminate, for the free functions are the library's own code.
		_free_callbacks(released->classes);
		NativeObject *native = NativeObject::of(released->native.ptr(), twin);
		if (native->is_initialized()) {
			native->terminate();
		}
		memdelete(released);
	}
}

// Takes the classes away and calls each library's terminate function, but leaves the libraries
// open and in the table.
void NativeScriptLanguage::unload_libraries() {
	struct Unloaded {
		String path;
		Ref<Reference> native;
		HashMap<StringName, NativeScriptDesc> classes;
	};
	List<Unloaded> libraries;
	{
		const MutexLock lock(mutex);
		for (const auto &[path, library] : _libraries) {
			if (library->native.is_valid()) {
				// The reference keeps the native object alive outside the lock. The moved
				// descriptions live until this method returns, so they outlast the terminate
				// functions.
				libraries.push_back({ path, library->native, std::move(library->classes) });
				library->classes.clear();
			}
		}
		++generation;
	}
	for (Unloaded &library : libraries) {
		// Done for all libraries before the first terminate function runs, since a library may
		// drop what its callbacks need there.
		_free_callbacks(library.classes);
	}
	for (const Unloaded &library : libraries) {
		const NativeObject *native = NativeObject::of(library.native.ptr(), twin);
		if (!native->is_initialized()) {
			continue;
		}
		const Ref<Resource> description = native->get_library();
		const String prefix = NativeLibraryResource::of(description.ptr(), twin)->get_symbol_prefix();
		void *entry = nullptr;
		// The function is optional, so a library without it is passed over silently.
		if (native->get_symbol(prefix + "nativescript_terminate", entry) == OK && entry) {
			reinterpret_cast<void (*)(void *)>(entry)(const_cast<String *>(&library.path));
		}
	}
}

// Calls one kind of callback, chosen by the member pointer, in each library that has it.
void NativeScriptLanguage::_call_libraries(Callback Library::*p_callback) {
	LocalVector<std::pair<Library *, Callback>> calls;
	{
		const MutexLock lock(mutex);
		for (const auto &[path, library] : _libraries) {
			if (library->*p_callback) {
				// Counted under the lock, so no library can be closed between here and the end of
				// its callback, even if the callback drops the last script.
				++library->running;
				calls.push_back({ library, library->*p_callback });
			}
		}
	}
	if (calls.empty()) {
		return;
	}
	for (const auto &[library, callback] : calls) {
		callback();
	}
	const MutexLock lock(mutex);
	for (const auto &[library, callback] : calls) {
		_end_run(*library);
	}
}

void NativeScriptLanguage::frame() {
	// Comes first, so that a library opened now already gets its frame callback in this frame.
	_open_pending_libraries();
	{
		const MutexLock lock(mutex);
		for (auto &[signature, data] : profile_data) {
			// Moves the counts of the finished frame over and starts from zero. After 3 calls that
			// took 120 in all, the last frame shows 3 and 120, and the running counts are 0.
			data.last_frame_call_count = std::exchange(data.frame_call_count, 0);
			data.last_frame_total_time = std::exchange(data.frame_total_time, 0);
		}
	}
	_call_libraries(&Library::frame);
	// Comes after the callbacks, whose running counts would have kept a library released in the
	// meantime from being closed.
	_close_released_libraries();
}

// Classes.

NativeScriptDesc *NativeScriptLanguage::find_class(const String &p_path, const StringName &p_name, uint32_t &r_generation) {
	const MutexLock lock(mutex);
	r_generation = generation;
	Library *library = _find(p_path);
	if (!library) {
		return nullptr;
	}
	if (library->is_registering) {
		// While classes are still coming in, what is found may be incomplete, so the caller
		// doesn't get the real generation with it. Other threads get nothing; the main thread,
		// which does the registering, may see what is there so far.
		r_generation = 0;
		if (!Thread::is_main_thread()) {
			return nullptr;
		}
	}
	return library->classes.getptr(p_name);
}

// True once registration is over and the library is open, even if it registered no class.
bool NativeScriptLanguage::has_registered_classes(const String &p_path) {
	const MutexLock lock(mutex);
	const Library *library = _find(p_path);
	return library && !library->is_registering && library->native.is_valid() &&
			NativeObject::of(library->native.ptr(), twin)->is_initialized();
}

// Unlike find_class, this answers any thread during registration too. It gives no generation, so
// the caller can't tell later whether the pointer is outdated.
NativeScriptDesc *NativeScriptLanguage::get_library_class(const String &p_path, const StringName &p_name) {
	const MutexLock lock(mutex);
	Library *library = _find(p_path);
	return library ? library->classes.getptr(p_name) : nullptr;
}

void NativeScriptLanguage::register_class(const String &p_path, const StringName &p_name, const StringName &p_base,
		const quenra_instance_create_func &p_create, const quenra_instance_destroy_func &p_destroy, bool p_is_tool) {
	const MutexLock lock(mutex);
	Library *&library = _libraries[p_path];
	if (!library) {
		library = memnew(Library);
	}
	// Whoever has it as a base sees the new one: it stays where it is.
	NativeScriptDesc &desc = library->classes[p_name];
	// Null when the base is an engine class, or a library class that isn't registered yet, so base
	// classes have to be registered first.
	NativeScriptDesc *base_desc = library->classes.getptr(p_base);
	// One that derives from this class can't become its base.
	for (const NativeScriptDesc *ancestor = base_desc; ancestor; ancestor = ancestor->base_desc) {
		if (ancestor == &desc) {
			base_desc = nullptr;
			break;
		}
	}
	// Registering a name again starts empty: properties and methods of the earlier registration
	// are gone from the description.
	desc = NativeScriptDesc();
	desc.base = p_base;
	desc.base_desc = base_desc;
	// The engine class at the root is passed down. If A is registered on Node and B on A, both
	// have Node here.
	desc.instance_base_type = base_desc ? base_desc->instance_base_type : p_base;
	desc.create_callback = p_create;
	desc.destroy_callback = p_destroy;
	desc.is_tool = p_is_tool;
	++generation;
}

// What the engine asks for.

Ref<Script> NativeScriptLanguage::get_template(const String &p_class_name, const String &p_base_class_name) const {
	Script *script = create_script();
	// The cast relies on get_type naming a class that derives from NativeScriptResource. The base
	// class name has no effect on the template.
	static_cast<NativeScriptResource *>(script)->set_native_class(p_class_name);
	return script;
}

Script *NativeScriptLanguage::create_script() const { return Object::cast_to<Script>(ClassDB::instance(get_type())); }

String NativeScriptLanguage::get_global_class_name(const String &p_path, String *r_base_type, String *r_icon_path) const {
	if (p_path.empty()) {
		return String();
	}
	// The name is stored in the script's file, so the resource has to be loaded to learn it.
	// Anything that isn't a script of this twin gives empty strings.
	const Ref<Resource> resource = ResourceLoader::load(p_path, get_type());
	const NativeScriptResource *script = NativeScriptResource::of(resource.ptr(), twin);
	if (r_base_type) {
		*r_base_type = script ? String(script->get_instance_base_type()) : String();
	}
	if (r_icon_path) {
		*r_icon_path = script ? script->get_script_class_icon_path() : String();
	}
	return script ? script->get_script_class_name() : String();
}

// Profiling.

void NativeScriptLanguage::profiling_start() {
	const MutexLock lock(mutex);
	profile_data.clear();
}

void NativeScriptLanguage::profiling_add_data(const StringName &p_signature, uint64_t p_time) {
	const MutexLock lock(mutex);
	// The first call with a signature makes its entry, with the counts for the whole run and for
	// the current frame side by side.
	ProfileData &data = profile_data[p_signature];
	data.signature = p_signature;
	++data.call_count;
	++data.frame_call_count;
	data.total_time += p_time;
	data.frame_total_time += p_time;
}

// Fills at most p_info_max entries and returns how many. For the last frame, signatures without a
// call in it are left out and take no place in the array.
int NativeScriptLanguage::_get_profile(ProfilingInfo *p_info_arr, int p_info_max, bool p_is_last_frame) {
	const MutexLock lock(mutex);
	int count = 0;
	for (const auto &[signature, data] : profile_data) {
		if (count >= p_info_max) {
			break;
		}
		if (!p_is_last_frame) {
			p_info_arr[count++] = { signature, data.call_count, data.total_time, 0 };
		} else if (data.last_frame_call_count) {
			p_info_arr[count++] = { signature, data.last_frame_call_count, data.last_frame_total_time, 0 };
		}
	}
	return count;
}
