// What `modules/native/` has, under the names of this module.
#pragma once

#include "modules/native/native_object.h"
#include "modules/native/scripts/native_script.h"
#include "modules/native/scripts/plugin_script.h"

class QNRNativeLibrary : public NativeLibraryResource {
	OBJECT_CLASS(QNRNativeLibrary, Resource);

protected:
	static void _bind_methods() { bind_methods_of<QNRNativeLibrary>(); }

public:
	QNRNativeLibrary() : NativeLibraryResource(NativeTwin::QNRNATIVE) {}
};

class QNRNativeLibraryResourceLoader : public NativeLibraryLoader {
	OBJECT_CLASS(QNRNativeLibraryResourceLoader, ResourceFormatLoader);

public:
	QNRNativeLibraryResourceLoader() : NativeLibraryLoader(NativeTwin::QNRNATIVE) {}
};

class QNRNativeLibraryResourceSaver : public NativeLibrarySaver {
	OBJECT_CLASS(QNRNativeLibraryResourceSaver, ResourceFormatSaver);

public:
	QNRNativeLibraryResourceSaver() : NativeLibrarySaver(NativeTwin::QNRNATIVE) {}
};

class QNRNative : public NativeObject {
	OBJECT_CLASS(QNRNative, Reference);

protected:
	static void _bind_methods() { bind_methods_of<QNRNative, QNRNativeLibrary>(); }

public:
	QNRNative() : NativeObject(NativeTwin::QNRNATIVE) {}

	void set_library(const Ref<QNRNativeLibrary> &p_library) { NativeObject::set_library(p_library); }
	Ref<QNRNativeLibrary> get_library() const { return NativeObject::get_library(); }
};

class QNRNativeScript : public NativeScriptResource {
	OBJECT_CLASS(QNRNativeScript, Script);

protected:
	static void _bind_methods() { bind_methods_of<QNRNativeScript, QNRNativeLibrary>(); }

public:
	QNRNativeScript() : NativeScriptResource(NativeTwin::QNRNATIVE) {}

	void set_library(const Ref<QNRNativeLibrary> &p_library) { NativeScriptResource::set_library(p_library); }
	Ref<QNRNativeLibrary> get_library() const { return NativeScriptResource::get_library(); }
};

class QNRPluginScript : public PluginScriptResource {
	OBJECT_CLASS(QNRPluginScript, Script);

protected:
	static void _bind_methods() { bind_methods_of<QNRPluginScript>(); }

public:
	QNRPluginScript() : PluginScriptResource(NativeTwin::QNRNATIVE) {}
};
