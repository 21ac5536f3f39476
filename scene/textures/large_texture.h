// Several textures that act as one larger one: each is drawn at its place.
#pragma once

#include "scene/textures/texture.h"

class LargeTexture : public Texture {
	OBJECT_CLASS(LargeTexture, Texture);
	RESOURCE_EXTENSION("largetex");

	struct Piece {
		Vector2 offset;
		// Never null.
		Ref<Texture> texture;

		Rect2 get_rect() const { return Rect2(offset, texture->get_size()); }
	};
	// In the order in which they are drawn; the first one at a place answers for it.
	Vector<Piece> pieces;
	// As it was set, whatever the pieces cover.
	int width = 0;
	int height = 0;

	void _set_data(const Array &p_array);
	Array _get_data() const;

protected:
	static void _bind_methods();

public:
	// Returns the new piece's index.
	int add_piece(const Vector2 &p_offset, const Ref<Texture> &p_texture);
	void set_piece_offset(int p_idx, const Vector2 &p_offset);
	void set_piece_texture(int p_idx, const Ref<Texture> &p_texture);
	void set_size(const Size2 &p_size);
	void clear();
	int get_piece_count() const { return pieces.size(); }
	Vector2 get_piece_offset(int p_idx) const;
	Ref<Texture> get_piece_texture(int p_idx) const;

	int get_width() const override { return width; }
	int get_height() const override { return height; }
	bool is_pixel_opaque(int p_x, int p_y) const override;
	bool has_alpha() const override;
	void set_flags(uint32_t p_flags) override;
	uint32_t get_flags() const override { return pieces.empty() ? 0 : pieces[0].texture->get_flags(); }
	bool stands_on(const Texture *p_texture) const override;

	void draw(const RID &p_canvas_item, const Point2 &p_position, const Color &p_modulate = Color(1, 1, 1), bool p_transpose = false,
			const Ref<Texture> &p_normal_map = Ref<Texture>()) const override;
	void draw_rect(const RID &p_canvas_item, const Rect2 &p_rect, bool p_tile, const Color &p_modulate = Color(1, 1, 1),
			bool p_transpose = false, const Ref<Texture> &p_normal_map = Ref<Texture>()) const override;
	void draw_rect_region(const RID &p_canvas_item, const Rect2 &p_rect, const Rect2 &p_src_rect, const Color &p_modulate = Color(1, 1, 1),
			bool p_transpose = false, const Ref<Texture> &p_normal_map = Ref<Texture>(), bool p_clip_uv = true) const override;
};
