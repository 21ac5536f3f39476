// What one of the two native-extension modules owns from its registration to its unregistration: the ways to call into libraries,
// the libraries that run from start to end, the script languages that libraries brought.
//
// `ZBNative` and `QNRNative` are one design under two names. The code is here, in classes that aren't registered; `modules/zbnative/`
// and `modules/qnrnative/` give it their names.
#pragma once

#include "core/containers/hash_map.h"
#include "core/containers/vector.h"
#include "core/resources/resource_loader.h"
#include "core/resources/resource_saver.h"
#include "modules/native/interface.h"

#include <memory>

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
	// The class of scripts that stand for a class in a library, and the extension of their files.
	const char *script_class;
	const char *script_extension;
	// The class of scripts in a library's own language.
	const char *plugin_script_class;
};

const NativeNames &get_native_names(NativeTwin p_twin);

// For code that both share: reports under the name that the function has in the one that it's about.
void report_native(const String &p_function, const char *p_error, const String &p_message, ErrorType p_type = ERROR_TYPE_ERROR,
		const char *p_file = __builtin_FILE(), int p_line = __builtin_LINE());

struct OpenNativeLibrary;
class NativeScriptLanguage;
class PluginScriptLanguage;
class VideoDecoderRegistry;

class NativeModule {
	static NativeModule *_modules[2];

	const NativeTwin twin;
	const Ref<ResourceFormatLoader> library_loader;
	const Ref<ResourceFormatSaver> library_saver;
	struct CallType {
		quenra_native_call_handler handler;
		// Of the file that brought it.
		const void *library_handle;
	};
	HashMap<StringName, CallType> call_types;
	// In the order in which they were started.
	Vector<Ref<Reference>> singletons;
	NativeScriptLanguage *const script_language;
	Vector<PluginScriptLanguage *> plugin_languages;
	VideoDecoderRegistry *const video_decoders;

	void _start_singleton(const String &p_path);

public:
	// Null before registration and after unregistration, when libraries that were never closed may still call.
	static NativeModule *get(NativeTwin p_twin) { return _modules[int(p_twin)]; }

	// Registers the formats of the module's descriptions and its script language.
	NativeModule(NativeTwin p_twin, const Ref<ResourceFormatLoader> &p_library_loader, const Ref<ResourceFormatSaver> &p_library_saver);
	~NativeModule();
	NativeModule(const NativeModule &) = delete;
	NativeModule &operator=(const NativeModule &) = delete;

	// Takes the place of a handler of the same name. It goes with the library that calls this.
	void register_call_type(const StringName &p_name, quenra_native_call_handler p_handler);
	// A file is about to close: drops the functions that it has left here.
	void forget_library(const void *p_library_handle);
	// Null when there is none. While it runs, its library has to be held.
	quenra_native_call_handler get_call_type(const StringName &p_name, std::shared_ptr<OpenNativeLibrary> &r_library) const;

	NativeScriptLanguage *get_script_language() const { return script_language; }
	// Registers a language that a library describes, and keeps it to the end.
	void add_plugin_language(const quenra_pluginscript_language_desc &p_desc);

	VideoDecoderRegistry *get_video_decoders() const { return video_decoders; }

	// The libraries that the project names in its settings. They may use all that the module offers, so they come last and go first.
	void start_singletons();
	void stop_singletons();
};
