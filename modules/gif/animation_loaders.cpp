/*
 * Reads three small binary formats into resources. Each `load` opens its file through
 * `open_signed`, which leaves it standing just behind the signature, and then reads the fields in
 * the order in which they are stored. The outcome goes to the caller's `r_error`, or to a local
 * variable when that is null, so the code can write to `err` without asking. On failure a null
 * reference is returned, and what was built so far is dropped.
 */
#include "modules/gif/animation_loaders.h"

#include "core/files/file_access.h"
#include "modules/gif/image_frames_loader.h"
#include "scene/textures/animated_texture.h"
#include "scene/textures/sprite_frames.h"
#include "scene/tree/scene_string_names.h"

// Null with the reason in `r_error` for a file that doesn't begin with the signature.
static FileAccess *open_signed(const String &p_path, const char *p_signature, Error &r_error) {
	FileAccessRef file(FileAccess::open(p_path, FileAccess::READ));
	if (!file) {
		r_error = ERR_CANT_OPEN;
		return nullptr;
	}
	// The zeros terminate the text for `strcmp`, so a signature can have at most 7 characters.
	char signature[8] = {};
	const int length = int(strlen(p_signature));
	file->get_buffer(reinterpret_cast<uint8_t *>(signature), length);
	r_error = strcmp(signature, p_signature) == 0 ? OK : ERR_FILE_UNRECOGNIZED;
	FAIL_IF_V(r_error, nullptr);
	// Ownership passes to the caller. On the return above, `file` still holds the file and closes
	// it.
	return file.release();
}

static String get_type_for(const String &p_path, const char *p_extension, const char *p_type) {
	// Only the path's extension is lowered, so `p_extension` must be given in lower case.
	return p_path.get_extension().to_lower() == p_extension ? p_type : "";
}

// Animated textures.

Ref<Resource> ResourceFormatLoaderAnimatedTexture::load(const String &p_path, const String &p_original_path, Error *r_error) {
	Error unused;
	Error &err = r_error ? *r_error : unused;
	const FileAccessRef file(open_signed(p_path, "ZBAT", err));
	if (!file) {
		return Ref<Resource>();
	}

	const Ref<AnimatedTexture> texture(memnew(AnimatedTexture));
	file->get_32();
	const uint32_t frame_count = file->get_32();
	file->get_32();
	file->get_32();
	file->get_line();
	// Past the end there are no textures.
	for (uint32_t i = 0; i < frame_count; ++i) {
		// A frame is a line with a resource path, followed by its delay. One path that can't be
		// loaded fails the whole texture.
		const Ref<Texture> tex = ResourceLoader::load(file->get_line());
		err = tex.is_null() ? ERR_FILE_MISSING_DEPENDENCIES : OK;
		FAIL_IF_V(tex.is_null(), Ref<Texture>());
		texture->set_frame_texture(int(i), tex);
		texture->set_frame_delay(int(i), file->get_real());
	}
	// Without the limit, the cast would turn a count such as 3000000000 negative.
	texture->set_frames(int(MIN(frame_count, uint32_t(INT32_MAX))));
	return texture;
}

String ResourceFormatLoaderAnimatedTexture::get_resource_type(const String &p_path) const {
	return get_type_for(p_path, "atex", "AnimatedTexture");
}

// Animated images.

Ref<Resource> ResourceFormatLoaderImageFrames::load(const String &p_path, const String &p_original_path, Error *r_error) {
	Error unused;
	Error &err = r_error ? *r_error : unused;
	const FileAccessRef file(open_signed(p_path, "ZBIMF", err));
	if (!file) {
		return Ref<Resource>();
	}
	// The string names the format by its extension, such as "gif", and the data in that format
	// follows directly.
	ImageFramesFormatLoader *loader = ImageFramesLoader::find(file->get_pascal_string());
	err = loader ? OK : ERR_FILE_UNRECOGNIZED;
	FAIL_IF_V(err, Ref<Resource>());
	const Ref<ImageFrames> frames(memnew(ImageFrames));
	// 0 asks for all frames. After an error `frames` may hold some already, but the last line then
	// returns null instead.
	err = loader->load_image_frames(frames, file.ptr(), 0);
	return err == OK ? Ref<Resource>(frames) : Ref<Resource>();
}

String ResourceFormatLoaderImageFrames::get_resource_type(const String &p_path) const {
	return get_type_for(p_path, "imageframes", "ImageFrames");
}

// Sprite frames.

Ref<Resource> ResourceFormatLoaderSpriteFrames::load(const String &p_path, const String &p_original_path, Error *r_error) {
	Error unused;
	Error &err = r_error ? *r_error : unused;
	const FileAccessRef file(open_signed(p_path, "ZBSF", err));
	if (!file) {
		return Ref<Resource>();
	}

	const StringName &animation = SceneStringNames::get_singleton()->_default;
	const Ref<SpriteFrames> frames(memnew(SpriteFrames));
	// Declarators are evaluated from left to right, so their order here is the order in the file.
	const uint32_t flags = file->get_32(), frame_count = file->get_32(), width = file->get_32(), height = file->get_32();
	// Set in advance for all the early returns below; only the end of the method changes it to OK.
	err = ERR_FILE_CORRUPT;
	// A width or height of 0 wraps around to 4294967295 here and is refused with those that are
	// too large. Without frames the size isn't used, so it may be anything.
	FAIL_IF_V(frame_count > 0 && (width - 1 >= Image::MAX_WIDTH || height - 1 >= Image::MAX_HEIGHT), Ref<Resource>());
	for (uint32_t i = 0; i < frame_count; ++i) {
		const uint32_t size = file->get_32();
		// A picture of 2 x 3 pixels must state 24 bytes. Comparing with the rest of the file comes
		// before the memory is allocated, so a short file can't ask for a large buffer.
		FAIL_IF_V(size != width * height * 4 || size > file->get_len() - file->get_position(), Ref<Resource>());
		PoolVector<uint8_t> pixels;
		FAIL_IF_V(pixels.resize(int(size)) != OK, Ref<Resource>());
		file->get_buffer(pixels.write().ptr(), int(size));
		const Ref<ImageTexture> texture(memnew(ImageTexture));
		texture->create_from_image(Ref<Image>(memnew(Image(int(width), int(height), false, Image::FORMAT_RGBA8, pixels))), flags);
		frames->add_frame(animation, texture);
	}
	frames->set_animation_speed(animation, file->get_real());
	FAIL_IF_V(file->eof_reached(), Ref<Resource>());
	err = OK;
	return frames;
}

String ResourceFormatLoaderSpriteFrames::get_resource_type(const String &p_path) const {
	return get_type_for(p_path, "sframes", "SpriteFrames");
}
