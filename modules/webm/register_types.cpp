/*
 * Adds the WebM loader and stream class to the engine and later takes the loader out, which the
 * static reference keeps until then.
 */
#include "modules/webm/register_types.h"

#include "modules/webm/video_stream_webm.h"

static Ref<ResourceFormatLoader> resource_loader;

void register_webm_types() {
	resource_loader = Ref<ResourceFormatLoader>(memnew(ResourceFormatLoaderWebm));
	ResourceLoader::add_resource_format_loader(resource_loader, true);
	ClassDB::register_class<VideoStreamWebm>();
}

void unregister_webm_types() {
	ResourceLoader::remove_resource_format_loader(resource_loader);
	resource_loader = Ref<ResourceFormatLoader>();
}
