/*
 * Registers the native classes under this module's names, together with the module object and the
 * video loader that they need. Taking down starts with the singletons, while the loader and the
 * module are still there.
 */
#include "modules/zbnative/register_types.h"

#include "modules/zbnative/zbnative.h"

static NativeModule *module = nullptr;
static Ref<ResourceFormatLoader> video_loader;

void register_zbnative_types() {
	ClassDB::register_class<ZBNativeLibrary>();
	ClassDB::register_class<ZBNative>();
	module = memnew(NativeModule(NativeTwin::ZBNATIVE, memnew(ZBNativeLibraryResourceLoader), memnew(ZBNativeLibraryResourceSaver)));
	ClassDB::register_class<MultiplayerPeerZBNative>();
	ClassDB::register_class<PacketPeerZBNative>();
	ClassDB::register_class<StreamPeerZBNative>();
	ClassDB::register_class<ARVRInterfaceZBNative>();
	ClassDB::register_class<NativeScript>();
	ClassDB::register_class<PluginScript>();
	video_loader = Ref<ResourceFormatLoader>(memnew(ResourceFormatLoaderVideoStreamZBNative));
	ResourceLoader::add_resource_format_loader(video_loader, true);
	ClassDB::register_class<VideoStreamZBNative>();
	// Comes last, so that singletons find the classes above registered.
	module->start_singletons();
}

void unregister_zbnative_types() {
	module->stop_singletons();
	ResourceLoader::remove_resource_format_loader(video_loader);
	// A static reference would otherwise keep the loader alive after the module is gone.
	video_loader = Ref<ResourceFormatLoader>();
	memdelete(module);
	module = nullptr;
}
