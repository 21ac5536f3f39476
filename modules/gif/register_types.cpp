/*
 * Puts the loaders of animated images in place at start-up and takes them away at the end.
 * Creating the GIF loader also enables `ImageFrames` to load GIF data.
 */
#include "modules/gif/register_types.h"

#include "core/object/class_db.h"
#include "modules/gif/animation_loaders.h"
#include "modules/gif/image_frames_loader_gif.h"

static ImageFramesLoaderGIF *image_frames_loader_gif = nullptr;
static Ref<ResourceFormatLoader> resource_loaders[3];

void register_gif_types() {
	image_frames_loader_gif = memnew(ImageFramesLoaderGIF);
	ImageFramesLoader::add_image_frames_format_loader(image_frames_loader_gif);
	resource_loaders[0] = Ref<ResourceFormatLoader>(memnew(ResourceFormatLoaderImageFrames));
	resource_loaders[1] = Ref<ResourceFormatLoader>(memnew(ResourceFormatLoaderAnimatedTexture));
	resource_loaders[2] = Ref<ResourceFormatLoader>(memnew(ResourceFormatLoaderSpriteFrames));
	for (const Ref<ResourceFormatLoader> &loader : resource_loaders) {
		ResourceLoader::add_resource_format_loader(loader);
	}
	ClassDB::register_class<ImageFrames>();
}

void unregister_gif_types() {
	// Must come before the deletion, since the list keeps only the pointer and `find` would call a
	// deleted loader.
	ImageFramesLoader::remove_image_frames_format_loader(image_frames_loader_gif);
	memdelete(image_frames_loader_gif);
	image_frames_loader_gif = nullptr;
	for (Ref<ResourceFormatLoader> &loader : resource_loaders) {
		ResourceLoader::remove_resource_format_loader(loader);
		// Releases the loader now, not when static objects are destroyed at exit.
		loader = Ref<ResourceFormatLoader>();
	}
}
