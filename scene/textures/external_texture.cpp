/*
 * Makes a server texture of the external kind and gives out its number for others to fill. The
 * server starts with 1 by 1 pixels; set_size() afterwards overrides the size it goes by and
 * allocates nothing.
 */
#include "scene/textures/external_texture.h"

#include "core/object/class_db.h"

ExternalTexture::ExternalTexture() {
	if (VisualServer *server = VisualServer::get_singleton()) {
		texture = server->texture_create();
		server->texture_allocate(texture, 1, 1, 0, Image::FORMAT_RGBA8, VisualServer::TEXTURE_TYPE_EXTERNAL, 0);
		emit_changed();
	}
}

ExternalTexture::~ExternalTexture() {
	if (VisualServer *server = VisualServer::get_singleton(); server && texture.is_valid()) {
		server->free(texture);
	}
}

void ExternalTexture::set_size(const Size2 &p_size) {
	if (p_size.width > 0 && p_size.height > 0) {
		size = p_size;
		if (texture.is_valid()) {
			VisualServer::get_singleton()->texture_set_size_override(texture, get_width(), get_height(), 0);
		}
	}
}

// Gives 0 when there is no texture, which is the case without a server.
uint32_t ExternalTexture::get_external_texture_id() const {
	return texture.is_valid() ? VisualServer::get_singleton()->texture_get_texid(texture) : 0;
}

void ExternalTexture::_bind_methods() {
	ClassDB::bind_method({ "set_size", "size" }, &ExternalTexture::set_size);
	ClassDB::bind_method({ "get_external_texture_id" }, &ExternalTexture::get_external_texture_id);

	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "size"), "set_size", "get_size");
}
