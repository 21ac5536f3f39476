// What `modules/native/` has, under the names of this module.
#pragma once

#include "modules/native/bridges/arvr_interface_native.h"
#include "modules/native/bridges/network_peers.h"
#include "modules/native/bridges/video_stream_native.h"
#include "modules/native/native_object.h"
#include "modules/native/scripts/native_script.h"
#include "modules/native/scripts/plugin_script.h"

// The class adds its own name and the value NativeTwin::QNRNATIVE to the shared base; behaviour
// stays in the base. OBJECT_CLASS is given Resource although the C++ base is
// NativeLibraryResource, and the other classes here likewise name an engine class there instead of
// their direct base.
class QNRNativeLibrary : public NativeLibraryResource {
	OBJECT_CLASS(QNRNativeLibrary, Resource);

protected:
	// The template gets the concrete class, so the shared binding code works on this type and not
	// on its base.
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
	// The library class is the second argument because set_library() and get_library() below are
	// typed with it.
	static void _bind_methods() { bind_methods_of<QNRNative, QNRNativeLibrary>(); }

public:
	QNRNative() : NativeObject(NativeTwin::QNRNATIVE) {}

	// Hides the setter of the base behind one that takes this module's library type. The qualified
	// call is needed: without `NativeObject::` the method would call itself without end.
	void set_library(const Ref<QNRNativeLibrary> &p_library) { NativeObject::set_library(p_library); }
	Ref<QNRNativeLibrary> get_library() const { return NativeObject::get_library(); }
};

class QNRNativeScript : public NativeScriptResource {
	OBJECT_CLASS(QNRNativeScript, Script);

protected:
	static void _bind_methods() { bind_methods_of<QNRNativeScript, QNRNativeLibrary>(); }

public:
	QNRNativeScript() : NativeScriptResource(NativeTwin::QNRNATIVE) {}

	// As in QNRNative, the qualifier reaches the hidden setter of the base; an unqualified call
	// would recurse.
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

// Has no constructor of its own, so no NativeTwin value is passed on from here; the base is built
// by its default constructor.
class MultiplayerPeerQNRNative : public MultiplayerPeerNative {
	OBJECT_CLASS(MultiplayerPeerQNRNative, NetworkedMultiplayerPeer);

protected:
	static void _bind_methods() { bind_defaults_of<MultiplayerPeerQNRNative>(); }
};

class PacketPeerQNRNative : public PacketPeerNative {
	OBJECT_CLASS(PacketPeerQNRNative, PacketPeer);
};

class StreamPeerQNRNative : public StreamPeerNative {
	OBJECT_CLASS(StreamPeerQNRNative, StreamPeer);
};

class ARVRInterfaceQNRNative : public ARVRInterfaceNative {
	OBJECT_CLASS(ARVRInterfaceQNRNative, ARVRInterface);

protected:
	static void _bind_methods() { bind_defaults_of<ARVRInterfaceQNRNative>(); }

public:
	ARVRInterfaceQNRNative() : ARVRInterfaceNative(NativeTwin::QNRNATIVE) {}
};

// Made by VideoStreamQNRNative::_make_playback(), which is how the shared stream code gets a
// playback of this type.
class VideoStreamPlaybackQNRNative : public VideoStreamPlaybackNative {
	OBJECT_CLASS(VideoStreamPlaybackQNRNative, VideoStreamPlayback);
};

class VideoStreamQNRNative : public VideoStreamNative {
	OBJECT_CLASS(VideoStreamQNRNative, VideoStream);

protected:
	static void _bind_methods() { _bind_stream<VideoStreamQNRNative>(); }
	// The new object goes straight into the returned Ref, which then owns it.
	Ref<VideoStreamPlaybackNative> _make_playback() const override { return memnew(VideoStreamPlaybackQNRNative); }

public:
	VideoStreamQNRNative() : VideoStreamNative(NativeTwin::QNRNATIVE) {}
};

class ResourceFormatLoaderVideoStreamQNRNative : public VideoStreamNativeLoader {
	OBJECT_CLASS(ResourceFormatLoaderVideoStreamQNRNative, ResourceFormatLoader);

protected:
	Ref<VideoStream> _make_stream() const override { return memnew(VideoStreamQNRNative); }
	// Has to stay equal to the class name that _make_stream() creates; as it is plain text, the
	// compiler won't notice a renaming.
	const char *_get_stream_type() const override { return "VideoStreamQNRNative"; }

public:
	ResourceFormatLoaderVideoStreamQNRNative() : VideoStreamNativeLoader(NativeTwin::QNRNATIVE) {}
};
