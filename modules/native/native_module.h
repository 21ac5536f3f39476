// What one of the two native-extension modules owns from its registration to its unregistration: the ways to call into libraries,
// the libraries that run from start to end, the script languages that libraries brought.
//
// `ZBNative` and `QNRNative` are one design under two names. The code is here, in classes that aren't registered; `modules/zbnative/`
// and `modules/qnrnative/` give it their names.
#pragma once

#include "core/containers/hash_map.h"
#include "core/containers/vector.h"
#include "core/object/reference.h"
#include "core/text/string_name.h"
#include "modules/native/interface.h"

class ResourceFormatLoader;
class ResourceFormatSaver;
class ScriptLanguage;

// How the two are called.
struct NativeNames {
	// The prefix of project settings and of the singletons' entry point; with "_init" what load errors are reported from.
	const char *module;
	const char *native_class;
	const char *library_class;
	// Of the files that describe libraries.
	const char *extension;
	// Before the names of the entry points "init" and "terminate", after the library's own prefix.
	const char *entry_prefix;
	// Before the library's entry points unless its description says otherwise, and before the names of C functions.
	const char *symbol_prefix;
};

const NativeNames &get_native_names(NativeTwin p_twin);

class NativeModule {
	static NativeModule *_modules[2];

	const NativeTwin _twin;
	HashMap<StringName, quenra_native_call_handler> _call_types;

public:
	// Null before registration and after unregistration, when libraries that were never closed may still call.
	static NativeModule *get(NativeTwin p_twin) { return _modules[int(p_twin)]; }

	explicit NativeModule(NativeTwin p_twin);
	~NativeModule();
	NativeModule(const NativeModule &) = delete;
	NativeModule &operator=(const NativeModule &) = delete;

	// Takes the place of a handler of the same name.
	void register_call_type(const StringName &p_name, quenra_native_call_handler p_handler) { _call_types[p_name] = p_handler; }
	// Null when there is none.
	quenra_native_call_handler get_call_type(const StringName &p_name) const;
};
