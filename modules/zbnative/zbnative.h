// What `modules/native/` has, under the names of this module.
#pragma once

#include "modules/native/bridges/arvr_interface_native.h"
#include "modules/native/bridges/network_peers.h"
#include "modules/native/bridges/video_stream_native.h"
#include "modules/native/native_object.h"
#include "modules/native/scripts/native_script.h"
#include "modules/native/scripts/plugin_script.h"

// The behaviour comes from the shared C++ base, but the macro names Resource as the parent. The
// other classes here follow the same pattern: derive from the shared class, name the engine's
// class in the macro, and pass the twin on where the base asks for it.
class ZBNativeLibrary : public NativeLibraryResource {
	OBJECT_CLASS(ZBNativeLibrary, Resource);

protected:
	// The template gets the concrete class, so that the shared list of methods is bound to this
	// one and not to the base.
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
	// The library class is passed as well, since the library methods below take and return this
	// module's own type.
	static void _bind_methods() { bind_methods_of<ZBNative, ZBNativeLibrary>(); }

public:
	ZBNative() : NativeObject(NativeTwin::ZBNATIVE) {}

	// Hides the base's method of the same name behind a narrower one: only a library of this
	// module is accepted. The work stays with the base.
	void set_library(const Ref<ZBNativeLibrary> &p_library) { NativeObject::set_library(p_library); }
	Ref<ZBNativeLibrary> get_library() const { return NativeObject::get_library(); }
};

class NativeScript : public NativeScriptResource {
	OBJECT_CLASS(NativeScript, Script);

protected:
	static void _bind_methods() { bind_methods_of<NativeScript, ZBNativeLibrary>(); }

public:
	NativeScript() : NativeScriptResource(NativeTwin::ZBNATIVE) {}

	// Narrowed to this module's library, just as in `ZBNative`.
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

// The bases of the three network peers are made without a twin, so these classes need no
// constructor of their own.
class MultiplayerPeerZBNative : public MultiplayerPeerNative {
	OBJECT_CLASS(MultiplayerPeerZBNative, NetworkedMultiplayerPeer);

protected:
	static void _bind_methods() { bind_defaults_of<MultiplayerPeerZBNative>(); }
};

class PacketPeerZBNative : public PacketPeerNative {
	OBJECT_CLASS(PacketPeerZBNative, PacketPeer);
};

class StreamPeerZBNative : public StreamPeerNative {
	OBJECT_CLASS(StreamPeerZBNative, StreamPeer);
};

class ARVRInterfaceZBNative : public ARVRInterfaceNative {
	OBJECT_CLASS(ARVRInterfaceZBNative, ARVRInterface);

protected:
	static void _bind_methods() { bind_defaults_of<ARVRInterfaceZBNative>(); }

public:
	ARVRInterfaceZBNative() : ARVRInterfaceNative(NativeTwin::ZBNATIVE) {}
};

// Not registered with the others; `VideoStreamZBNative` makes it when a playback is needed.
class VideoStreamPlaybackZBNative : public VideoStreamPlaybackNative {
	OBJECT_CLASS(VideoStreamPlaybackZBNative, VideoStreamPlayback);
};

class VideoStreamZBNative : public VideoStreamNative {
	OBJECT_CLASS(VideoStreamZBNative, VideoStream);

protected:
	static void _bind_methods() { _bind_stream<VideoStreamZBNative>(); }
	// The shared stream code knows only the base class. This override decides which playback it
	// gets, so that the object carries this module's class name.
	Ref<VideoStreamPlaybackNative> _make_playback() const override { return memnew(VideoStreamPlaybackZBNative); }

public:
	VideoStreamZBNative() : VideoStreamNative(NativeTwin::ZBNATIVE) {}
};

class ResourceFormatLoaderVideoStreamZBNative : public VideoStreamNativeLoader {
	OBJECT_CLASS(ResourceFormatLoaderVideoStreamZBNative, ResourceFormatLoader);

protected:
	Ref<VideoStream> _make_stream() const override { return memnew(VideoStreamZBNative); }
	// Has to be the name of the class that _make_stream() creates, or the loader would announce
	// one type and deliver another.
	const char *_get_stream_type() const override { return "VideoStreamZBNative"; }

public:
	ResourceFormatLoaderVideoStreamZBNative() : VideoStreamNativeLoader(NativeTwin::ZBNATIVE) {}
};
