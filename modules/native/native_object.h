// An opened native library: looks entry points up and calls them. Scripts know it as `ZBNative` and `QNRNative`, which derive from
// this unregistered class and bind its methods as their own.
//
// The library gets "init" when it is opened and "terminate" before it is closed. Objects whose description says "load_once" share
// one library by the path in it: the first opens it, the last one to terminate closes it. An object that goes without terminating
// leaves its library open. Used by one thread at a time.
#pragma once

#include "modules/native/native_library.h"

#include <memory>

// A file that was opened. Whoever runs code in it holds it: what that code calls may close the library.
struct OpenNativeLibrary : std::enable_shared_from_this<OpenNativeLibrary> {
	void *const handle;
	// The description may change meanwhile.
	const String symbol_prefix;
	// Objects that are initialised with it.
	int users = 0;
	// Nobody needs it any more: closed when the last holder lets go.
	bool is_over = false;

	OpenNativeLibrary(void *p_handle, const String &p_symbol_prefix);
	~OpenNativeLibrary();
	OpenNativeLibrary(const OpenNativeLibrary &) = delete;
	OpenNativeLibrary &operator=(const OpenNativeLibrary &) = delete;

	// Null when that file isn't open, or about to be closed. From any thread.
	static std::shared_ptr<OpenNativeLibrary> find(const void *p_handle);
	// The one that holds one of these functions, or else the one that is calling: they may be in a library that it is linked with.
	static std::shared_ptr<OpenNativeLibrary> find_owner(const void *const *p_functions, int p_count);
};

// On the stack around a call into the library: keeps it open, and lets what the library calls know whose code runs.
class NativeLibraryCall {
	static constinit thread_local NativeLibraryCall *innermost;

	const std::shared_ptr<OpenNativeLibrary> _library;
	NativeLibraryCall *const outer;

public:
	explicit NativeLibraryCall(const std::shared_ptr<OpenNativeLibrary> &p_library) : _library(p_library), outer(innermost) {
		innermost = this;
	}
	~NativeLibraryCall() { innermost = outer; }
	NativeLibraryCall(const NativeLibraryCall &) = delete;
	NativeLibraryCall &operator=(const NativeLibraryCall &) = delete;

	// Null when no such call runs on this thread.
	static std::shared_ptr<OpenNativeLibrary> get_library() { return innermost ? innermost->_library : nullptr; }
};

class NativeObject : public Reference {
	const NativeTwin twin;
	Ref<Resource> _library;
	// Set from the end of `initialize` to `terminate`.
	std::shared_ptr<OpenNativeLibrary> _open;
	// What `call_native` has found in it.
	HashMap<StringName, void *> procedures;

	NativeLibraryResource *_get_library() const { return static_cast<NativeLibraryResource *>(_library.ptr()); }
	void _report(const char *p_function, const String &p_message) const;
	void _run_init(void *p_entry, const String &p_path) const;
	void _use(const std::shared_ptr<OpenNativeLibrary> &p_open);

protected:
	template <typename T, typename Library>
	static void bind_methods_of();

public:
	explicit NativeObject(NativeTwin p_twin) : twin(p_twin) {}
	~NativeObject() override;
	// Null for an object of another class, or of the other module's.
	static NativeObject *of(Object *p_object, NativeTwin p_twin);

	// Only once.
	void set_library(const Ref<Resource> &p_library);
	Ref<Resource> get_library() const { return _library; }

	bool initialize();
	bool terminate();
	bool is_initialized() const { return _open != nullptr; }
	// Null while it isn't initialised. For callers that run a library's code by other ways than `call_native`.
	std::shared_ptr<OpenNativeLibrary> hold() const { return _open; }

	// The name stands as it is, with no prefix. A missing symbol is reported unless it is optional.
	Error get_symbol(const StringName &p_name, void *&r_symbol, bool p_optional = true) const;
	Variant call_native(const StringName &p_calling_type, const StringName &p_procedure_name, const Array &p_arguments);
};

template <typename T, typename Library>
void NativeObject::bind_methods_of() {
	ClassDB::bind_method({ "set_library", "library" }, static_cast<void (T::*)(const Ref<Library> &)>(&T::set_library));
	ClassDB::bind_method({ "get_library" }, static_cast<Ref<Library> (T::*)() const>(&T::get_library));
	ClassDB::bind_method({ "initialize" }, static_cast<bool (T::*)()>(&T::initialize));
	ClassDB::bind_method({ "terminate" }, static_cast<bool (T::*)()>(&T::terminate));
	ClassDB::bind_method({ "call_native", "calling_type", "procedure_name", "arguments" },
			static_cast<Variant (T::*)(const StringName &, const StringName &, const Array &)>(&T::call_native));
	ClassDB::add_property(T::get_class_static(),
			PropertyInfo(Variant::OBJECT, "library", PROPERTY_HINT_RESOURCE_TYPE, Library::get_class_static()), "set_library",
			"get_library");
}
