/*
 * Owns a server texture that is pointed at the base texture's handle. Users keep the proxy's
 * handle, so a new base reaches them without their doing anything.
 */
#include "scene/textures/proxy_texture.h"

#include "core/object/class_db.h"

ProxyTexture::ProxyTexture() {
	if (VisualServer *server = VisualServer::get_singleton()) {
		proxy = server->texture_create();
	}
}

ProxyTexture::~ProxyTexture() {
	if (VisualServer *server = VisualServer::get_singleton(); server && proxy.is_valid()) {
		server->free(proxy);
	}
}

void ProxyTexture::set_base(const Ref<Texture> &p_texture) {
	FAIL_IF(p_texture == this);
	// Size and alpha are asked of the base, so a circle would recurse without end. Null is fine
	// and takes the base away.
	FAIL_IF(p_texture.is_valid() && p_texture->stands_on(this), "The texture shows this one.");
	base = p_texture;
	if (proxy.is_valid()) {
		VisualServer::get_singleton()->texture_set_proxy(proxy, _get_rid_or_none(base));
	}
}

void ProxyTexture::_bind_methods() {
	ClassDB::bind_method({ "set_base", "base" }, &ProxyTexture::set_base);
	ClassDB::bind_method({ "get_base" }, &ProxyTexture::get_base);

	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "base", PROPERTY_HINT_RESOURCE_TYPE, "Texture"), "set_base", "get_base");
}
