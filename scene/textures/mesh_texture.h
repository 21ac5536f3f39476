// A mesh that is drawn where a picture of a given size would be, with another texture on it.
#pragma once

#include "scene/meshes/mesh.h"
#include "scene/textures/texture.h"

// Mesh, base texture and size are set independently and in any order. Until both references are
// there, drawing does nothing, though the size is still reported.
class MeshTexture : public Texture {
	OBJECT_CLASS(MeshTexture, Texture);
	RESOURCE_EXTENSION("meshtex");

	// May be null. Its own size plays no part in drawing; just its handle is used.
	Ref<Texture> base_texture;
	Ref<Mesh> mesh;
	// What of the mesh's plane fills the picture, from 0 on.
	int width = 0;
	// If this or the width is 0, draw_rect() draws nothing, as it divides by them.
	int height = 0;

	void _draw(const RID &p_canvas_item, const Transform2D &p_transform, const Color &p_modulate, const Ref<Texture> &p_normal_map) const;

protected:
	static void _bind_methods();

public:
	// Sends no signal; the mesh is looked up at the next draw call.
	void set_mesh(const Ref<Mesh> &p_mesh) { mesh = p_mesh; }
	Ref<Mesh> get_mesh() const { return mesh; }
	void set_image_size(const Size2 &p_size);
	Size2 get_image_size() const { return Size2(width, height); }
	void set_base_texture(const Ref<Texture> &p_texture);
	Ref<Texture> get_base_texture() const { return base_texture; }

	int get_width() const override { return width; }
	int get_height() const override { return height; }
	// Answered without asking the base texture, even if that one has alpha.
	bool has_alpha() const override { return false; }
	// Neither kept nor passed on to the base texture.
	void set_flags(uint32_t p_flags) override {}
	uint32_t get_flags() const override { return 0; }
	// Follows the chain of base textures down. It ends because set_base_texture() refuses a
	// texture that would close a circle.
	bool stands_on(const Texture *p_texture) const override {
		return p_texture == this || (base_texture.is_valid() && base_texture->stands_on(p_texture));
	}

	void draw(const RID &p_canvas_item, const Point2 &p_position, const Color &p_modulate = Color(1, 1, 1), bool p_transpose = false,
			const Ref<Texture> &p_normal_map = Ref<Texture>()) const override;
	void draw_rect(const RID &p_canvas_item, const Rect2 &p_rect, bool p_tile, const Color &p_modulate = Color(1, 1, 1),
			bool p_transpose = false, const Ref<Texture> &p_normal_map = Ref<Texture>()) const override;
	// Always the whole mesh.
	void draw_rect_region(const RID &p_canvas_item, const Rect2 &p_rect, const Rect2 &p_src_rect, const Color &p_modulate = Color(1, 1, 1),
			bool p_transpose = false, const Ref<Texture> &p_normal_map = Ref<Texture>(), bool p_clip_uv = true) const override {
		draw_rect(p_canvas_item, p_rect, false, p_modulate, p_transpose, p_normal_map);
	}
};
