/*
 * Ties a proxy texture on the rendering server to the render target of a viewport. Binding puts
 * the texture in the viewport's own set and points the proxy at its picture; size and pixels are
 * then read from that viewport, and flags are sent to it. A path set within a scene leads to
 * setup_local_to_scene, which drops the old binding before it looks for the new viewport. While
 * unbound, the getters for size and pixels report an error and return an empty value.
 */
#include "scene/textures/viewport_texture.h"

#include "core/math/truncation.h"
#include "core/object/class_db.h"
#include "scene/viewport/viewport.h"

#define UNBOUND_MESSAGE "Viewport Texture must be set to use it."

ViewportTexture::ViewportTexture() {
	// Each instance of a scene needs a texture of its own, since the same path leads to another
	// viewport in each.
	set_local_to_scene(true);
	if (VisualServer *server = VisualServer::get_singleton()) {
		proxy = server->texture_create();
	}
}

ViewportTexture::~ViewportTexture() {
	_unbind();
	if (VisualServer *server = VisualServer::get_singleton(); server && proxy.is_valid()) {
		server->free(proxy);
	}
}

void ViewportTexture::_bind_to(Viewport *p_viewport) {
	viewport = p_viewport;
	viewport->textures.insert(this);
	if (VisualServer *server = VisualServer::get_singleton()) {
		server->texture_set_proxy(proxy, viewport->render_target_texture);
	}
}

// Leaves the viewport's set, so that the viewport keeps no pointer to a texture that is being
// destroyed.
void ViewportTexture::_unbind() {
	if (viewport) {
		viewport->textures.erase(this);
		viewport = nullptr;
	}
}

void ViewportTexture::set_viewport_path_in_scene(const NodePath &p_path) {
	if (path == p_path) {
		return;
	}
	// Without a local scene the path is only stored, as there is nothing yet to look it up in.
	path = p_path;
	if (get_local_scene()) {
		setup_local_to_scene();
	}
}

void ViewportTexture::setup_local_to_scene() {
	// Comes first, so that a path to no node or to another kind of node leaves the texture unbound
	// instead of on the old viewport.
	_unbind();
	if (!get_local_scene()) {
		return;
	}
	Node *vpn = get_local_scene()->get_node(path);
	FAIL_IF(!vpn, "ViewportTexture: Path to node is invalid.");
	Viewport *vp = cast_to<Viewport>(vpn);
	FAIL_IF(!vp, "ViewportTexture: Path to node does not point to a viewport.");
	_bind_to(vp);
	// Flags that were set while unbound have only been stored; here they reach the render target.
	VisualServer::get_singleton()->texture_set_flags(vp->render_target_texture, flags);
}

int ViewportTexture::get_width() const {
	const Viewport *vp = viewport;
	FAIL_IF_V(!vp, 0, UNBOUND_MESSAGE);
	return truncate_to_int(vp->get_size().x);
}

int ViewportTexture::get_height() const {
	const Viewport *vp = viewport;
	FAIL_IF_V(!vp, 0, UNBOUND_MESSAGE);
	return truncate_to_int(vp->get_size().y);
}

Size2 ViewportTexture::get_size() const {
	const Viewport *vp = viewport;
	FAIL_IF_V(!vp, Size2(), UNBOUND_MESSAGE);
	return vp->get_size();
}

void ViewportTexture::set_flags(uint32_t p_flags) {
	flags = p_flags;
	if (viewport) {
		VisualServer::get_singleton()->texture_set_flags(viewport->render_target_texture, flags);
	}
}

Ref<Image> ViewportTexture::get_data() const {
	const Viewport *vp = viewport;
	FAIL_IF_V(!vp, Ref<Image>(), UNBOUND_MESSAGE);
	return VisualServer::get_singleton()->texture_get_data(vp->render_target_texture);
}

void ViewportTexture::_bind_methods() {
	ClassDB::bind_method({ "set_viewport_path_in_scene", "path" }, &ViewportTexture::set_viewport_path_in_scene);
	ClassDB::bind_method({ "get_viewport_path_in_scene" }, &ViewportTexture::get_viewport_path_in_scene);

	BIND_PROPERTY(PropertyInfo(Variant::NODE_PATH, "viewport_path", PROPERTY_HINT_NODE_PATH_VALID_TYPES, "Viewport",
						  PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_BIT_23),
			"set_viewport_path_in_scene", "get_viewport_path_in_scene");
}
