/*
 * Registers the classes of this module and keeps the two objects that live as long as it does: the
 * NativeModule, which is given the library's loader and saver, and the loader for video streams.
 * Singletons start as the last step of registering and stop as the first step of unregistering, so
 * they run while everything else is in place.
 */
#include "modules/qnrnative/register_types.h"

#include "modules/qnrnative/qnrnative.h"

static NativeModule *module = nullptr;
static Ref<ResourceFormatLoader> video_loader;

void register_qnrnative_types() {
	ClassDB::register_class<QNRNativeLibrary>();
	ClassDB::register_class<QNRNative>();
	module = memnew(NativeModule(NativeTwin::QNRNATIVE, memnew(QNRNativeLibraryResourceLoader), memnew(QNRNativeLibraryResourceSaver)));
	ClassDB::register_class<MultiplayerPeerQNRNative>();
	ClassDB::register_class<PacketPeerQNRNative>();
	ClassDB::register_class<StreamPeerQNRNative>();
	ClassDB::register_class<ARVRInterfaceQNRNative>();
	ClassDB::register_class<QNRNativeScript>();
	ClassDB::register_class<QNRPluginScript>();
	video_loader = Ref<ResourceFormatLoader>(memnew(ResourceFormatLoaderVideoStreamQNRNative));
	ResourceLoader::add_resource_format_loader(video_loader, true);
	ClassDB::register_class<VideoStreamQNRNative>();
	module->start_singletons();
}

void unregister_qnrnative_types() {
	module->stop_singletons();
	// ResourceLoader has to let go of the loader before the reference here is dropped.
	ResourceLoader::remove_resource_format_loader(video_loader);
	video_loader = Ref<ResourceFormatLoader>();
	memdelete(module);
	module = nullptr;
}
