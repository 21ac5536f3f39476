/*
 * Picks the way to load by where the path lies. Outside of the project the file is decoded as an
 * image and wrapped, and the type hint goes unused.
 */
#include "scene/textures/named_picture.h"

#include "core/resources/named_resource.h"

Ref<Texture> load_named_picture(const String &p_path, const String &p_type_hint) {
	if (NamedResource::is_in_project(p_path)) {
		return NamedResource::load(p_path, p_type_hint);
	}
	const Ref<Image> image(memnew(Image));
	const Error err = image->load(p_path);
	FAIL_IF_V(err != OK, nullptr, "Can't load picture '" + p_path + "'.");
	const Ref<ImageTexture> picture(memnew(ImageTexture));
	picture->create_from_image(image);
	return picture;
}
