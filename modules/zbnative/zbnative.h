// What `modules/native/` has, under the names of this module.
#pragma once

#include "modules/native/native_object.h"
#include "modules/native/scripts/native_script.h"
#include "modules/native/scripts/plugin_script.h"

class ZBNativeLibrary : public NativeLibraryResource {
	OBJECT_CLASS(ZBNativeLibrary, Resource);

protected:
	static void _bind_methods() { bind_methods_of<ZBNativeLibrary>(); }

public:
	ZBNativeLibrary() : NativeLibraryResource(NativeTwin::ZBNATIVE) {}
};

class ZBNativeLibraryResourceLoader : public NativeLibraryLoader {
	OBJECT_CLASS(ZBNativeLibraryResourceLoader, ResourceFormatLoader);

public:
	ZBNativeLibraryResourceLoader() : NativeLibraryLoader(NativeTwin::ZBNATIVE) {}
};

class ZBNativeLibraryResourceSaver : public NativeLibrarySaver {
	OBJECT_CLASS(ZBNativeLibraryResourceSaver, ResourceFormatSaver);

public:
	ZBNativeLibraryResourceSaver() : NativeLibrarySaver(NativeTwin::ZBNATIVE) {}
};

class ZBNative : public NativeObject {
	OBJECT_CLASS(ZBNative, Reference);

protected:
	static void _bind_methods() { bind_methods_of<ZBNative, ZBNativeLibrary>(); }

public:
	ZBNative() : NativeObject(NativeTwin::ZBNATIVE) {}

	void set_library(const Ref<ZBNativeLibrary> &p_library) { NativeObject::set_library(p_library); }
	Ref<ZBNativeLibrary> get_library() const { return NativeObject::get_library(); }
};

class NativeScript : public NativeScriptResource {
	OBJECT_CLASS(NativeScript, Script);

protected:
	static void _bind_methods() { bind_methods_of<NativeScript, ZBNativeLibrary>(); }

public:
	NativeScript() : NativeScriptResource(NativeTwin::ZBNATIVE) {}

	void set_library(const Ref<ZBNativeLibrary> &p_library) { NativeScriptResource::set_library(p_library); }
	Ref<ZBNativeLibrary> get_library() const { return NativeScriptResource::get_library(); }
};

class PluginScript : public PluginScriptResource {
	OBJECT_CLASS(PluginScript, Script);

protected:
	static void _bind_methods() { bind_methods_of<PluginScript>(); }

public:
	PluginScript() : PluginScriptResource(NativeTwin::ZBNATIVE) {}
};
