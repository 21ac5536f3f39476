/*
 * Draws by adding the mesh to a canvas item under a transform, with the base texture's handle for
 * its surface. The draw methods differ just in the transform and meet in _draw(), which does
 * nothing while the mesh or the base texture is missing. The image size matters to draw_rect()
 * alone, which scales by it.
 */
#include "scene/textures/mesh_texture.h"

#include "core/math/truncation.h"
#include "core/object/class_db.h"

void MeshTexture::set_image_size(const Size2 &p_size) {
	width = truncate_to_int(p_size.width);
	height = truncate_to_int(p_size.height);
}

void MeshTexture::set_base_texture(const Ref<Texture> &p_texture) {
	// Null passes and takes the base away. A texture that leads back here would make stands_on()
	// recurse without end.
	FAIL_IF(p_texture.is_valid() && p_texture->stands_on(this), "The texture shows this one.");
	base_texture = p_texture;
}

void MeshTexture::_draw(
		const RID &p_canvas_item, const Transform2D &p_transform, const Color &p_modulate, const Ref<Texture> &p_normal_map) const {
	if (mesh.is_valid() && base_texture.is_valid()) {
		VisualServer::get_singleton()->canvas_item_add_mesh(
				p_canvas_item, mesh->get_rid(), p_transform, p_modulate, base_texture->get_rid(), _get_rid_or_none(p_normal_map));
	}
}

void MeshTexture::draw(const RID &p_canvas_item, const Point2 &p_position, const Color &p_modulate, bool p_transpose,
		const Ref<Texture> &p_normal_map) const {
	// Moves the mesh but doesn't scale it: its units are taken as pixels.
	_draw(p_canvas_item, Transform2D(0, p_position), p_modulate, p_normal_map);
}

void MeshTexture::draw_rect(const RID &p_canvas_item, const Rect2 &p_rect, bool p_tile, const Color &p_modulate, bool p_transpose,
		const Ref<Texture> &p_normal_map) const {
	if (width == 0 || height == 0) {
		return;
	}
	Point2 origin = p_rect.position;
	if (p_rect.size.width < 0) {
		origin.x += width;
	}
	if (p_rect.size.height < 0) {
		origin.y += height;
	}
	// An image size of 200 by 100 drawn into 400 by 50 gives (2, 0.5), so the mesh's point (100,
	// 100) lands 200 right of the origin and 50 below it.
	Vector2 scale = p_rect.size / Size2(width, height);
	if (p_transpose) {
		SWAP(scale.x, scale.y);
	}
	_draw(p_canvas_item, Transform2D(scale.x, 0, 0, scale.y, origin.x, origin.y), p_modulate, p_normal_map);
}

void MeshTexture::_bind_methods() {
	ClassDB::bind_method({ "set_mesh", "mesh" }, &MeshTexture::set_mesh);
	ClassDB::bind_method({ "get_mesh" }, &MeshTexture::get_mesh);
	ClassDB::bind_method({ "set_image_size", "size" }, &MeshTexture::set_image_size);
	ClassDB::bind_method({ "get_image_size" }, &MeshTexture::get_image_size);
	ClassDB::bind_method({ "set_base_texture", "texture" }, &MeshTexture::set_base_texture);
	ClassDB::bind_method({ "get_base_texture" }, &MeshTexture::get_base_texture);

	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "mesh", PROPERTY_HINT_RESOURCE_TYPE, "Mesh"), "set_mesh", "get_mesh");
	BIND_PROPERTY(
			PropertyInfo(Variant::OBJECT, "base_texture", PROPERTY_HINT_RESOURCE_TYPE, "Texture"), "set_base_texture", "get_base_texture");
	// The range is a hint for the editor; set_image_size() doesn't enforce it.
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "image_size", PROPERTY_HINT_RANGE, "0,16384,1"), "set_image_size", "get_image_size");
}
