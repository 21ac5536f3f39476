/*
 * Registers the FFmpeg loader and stream class, and keeps the loader in a static reference so that
 * the same one can be removed at shutdown.
 */
#include "modules/ffmpeg/register_types.h"

#include "modules/ffmpeg/video_stream_ffmpeg.h"

static Ref<ResourceFormatLoader> resource_loader;

void register_ffmpeg_types() {
	resource_loader = Ref<ResourceFormatLoader>(memnew(ResourceFormatLoaderFFmpeg));
	ResourceLoader::add_resource_format_loader(resource_loader, true);
	ClassDB::register_class<VideoStreamFFmpeg>();
}

void unregister_ffmpeg_types() {
	ResourceLoader::remove_resource_format_loader(resource_loader);
	resource_loader = Ref<ResourceFormatLoader>();
}
