/*
 * Keeps a list of textures with offsets and passes each question or draw call on to them, moved or
 * scaled to their places. The total size is set separately and serves as the base for scaling in
 * draw_rect(). Pieces may themselves be made of other textures, so both ways of putting one in
 * refuse a texture that leads back here; the recursive methods rely on that to end.
 */
#include "scene/textures/large_texture.h"

#include "core/math/truncation.h"
#include "core/object/class_db.h"

// Gives -1 for a refused texture. An index stays good until clear(), as pieces aren't removed
// singly.
int LargeTexture::add_piece(const Vector2 &p_offset, const Ref<Texture> &p_texture) {
	FAIL_IF_V(p_texture.is_null(), -1);
	FAIL_IF_V(p_texture == this, -1);
	FAIL_IF_V(p_texture->stands_on(this), -1, "The texture shows this one.");
	pieces.push_back({ p_offset, p_texture });
	return pieces.size() - 1;
}

void LargeTexture::set_piece_offset(int p_idx, const Vector2 &p_offset) {
	FAIL_INDEX(p_idx, pieces.size());
	pieces.write[p_idx].offset = p_offset;
}

void LargeTexture::set_piece_texture(int p_idx, const Ref<Texture> &p_texture) {
	FAIL_IF(p_texture == this);
	// Must come before stands_on() is called through the reference.
	FAIL_IF(p_texture.is_null());
	FAIL_INDEX(p_idx, pieces.size());
	FAIL_IF(p_texture->stands_on(this), "The texture shows this one.");
	pieces.write[p_idx].texture = p_texture;
}

void LargeTexture::set_size(const Size2 &p_size) {
	width = truncate_to_int(p_size.width);
	height = truncate_to_int(p_size.height);
}

void LargeTexture::clear() {
	pieces.clear();
	width = 0;
	height = 0;
}

Vector2 LargeTexture::get_piece_offset(int p_idx) const {
	FAIL_INDEX_V(p_idx, pieces.size(), Vector2());
	return pieces[p_idx].offset;
}

Ref<Texture> LargeTexture::get_piece_texture(int p_idx) const {
	FAIL_INDEX_V(p_idx, pieces.size(), Ref<Texture>());
	return pieces[p_idx].texture;
}

// Offset and texture of each piece, then the size.
Array LargeTexture::_get_data() const {
	// Two pieces give five entries, so the length is odd whatever the number of pieces.
	Array data;
	for (const Piece &piece : pieces) {
		data.push_back(piece.offset);
		data.push_back(piece.texture);
	}
	data.push_back(Size2(width, height));
	return data;
}

void LargeTexture::_set_data(const Array &p_array) {
	FAIL_IF(p_array.size() < 1);
	// Both checks come before clear(), so an array of the wrong length leaves the pieces as they
	// were.
	FAIL_IF(!(p_array.size() & 1));
	clear();
	for (int i = 0; i < p_array.size() - 1; i += 2) {
		// A refused texture is left out and the pieces after it move down by one index.
		add_piece(p_array[i], Ref<Texture>(p_array[i + 1]));
	}
	set_size(p_array[p_array.size() - 1]);
}

bool LargeTexture::is_pixel_opaque(int p_x, int p_y) const {
	for (const Piece &piece : pieces) {
		// The first piece that covers the place decides, even if a later one differs. With a piece
		// at (100, 0), pixel (130, 5) is its pixel (30, 5). A place without a piece counts as
		// opaque.
		if (piece.get_rect().has_point(Point2(p_x, p_y))) {
			return piece.texture->is_pixel_opaque(truncate_to_int(p_x - piece.offset.x), truncate_to_int(p_y - piece.offset.y));
		}
	}
	return true;
}

bool LargeTexture::has_alpha() const {
	for (const Piece &piece : pieces) {
		if (piece.texture->has_alpha()) {
			return true;
		}
	}
	return false;
}

// Goes to the pieces' textures themselves, not to copies. get_flags() asks just the first piece.
void LargeTexture::set_flags(uint32_t p_flags) {
	for (const Piece &piece : pieces) {
		Ref<Texture>(piece.texture)->set_flags(p_flags);
	}
}

// A texture counts as standing on itself, then the pieces are searched to any depth.
bool LargeTexture::stands_on(const Texture *p_texture) const {
	if (p_texture == this) {
		return true;
	}
	for (const Piece &piece : pieces) {
		if (piece.texture->stands_on(p_texture)) {
			return true;
		}
	}
	return false;
}

// Pieces keep their own size here; the size set for the whole plays no part.
void LargeTexture::draw(const RID &p_canvas_item, const Point2 &p_position, const Color &p_modulate, bool p_transpose,
		const Ref<Texture> &p_normal_map) const {
	for (const Piece &piece : pieces) {
		piece.texture->draw(p_canvas_item, p_position + piece.offset, p_modulate, p_transpose, p_normal_map);
	}
}

void LargeTexture::draw_rect(const RID &p_canvas_item, const Rect2 &p_rect, bool p_tile, const Color &p_modulate, bool p_transpose,
		const Ref<Texture> &p_normal_map) const {
	if (width == 0 || height == 0) {
		return;
	}
	// A size of 200 by 100 drawn into 100 by 100 gives a scale of (0.5, 1): a 100 by 100 piece at
	// (100, 0) lands at (50, 0) and is 50 wide. The check above keeps out a division by zero.
	const Vector2 scale = p_rect.size / Size2(width, height);
	for (const Piece &piece : pieces) {
		piece.texture->draw_rect(p_canvas_item, Rect2(p_rect.position + piece.offset * scale, piece.texture->get_size() * scale), false,
				p_modulate, p_transpose, p_normal_map);
	}
}

void LargeTexture::draw_rect_region(const RID &p_canvas_item, const Rect2 &p_rect, const Rect2 &p_src_rect, const Color &p_modulate,
		bool p_transpose, const Ref<Texture> &p_normal_map, bool p_clip_uv) const {
	if (p_src_rect.size.width == 0 || p_src_rect.size.height == 0) {
		return;
	}
	const Vector2 scale = p_rect.size / p_src_rect.size;
	for (const Piece &piece : pieces) {
		const Rect2 place = piece.get_rect();
		if (p_src_rect.intersects(place)) {
			// Take the region (50, 0) of 100 by 100, drawn at (0, 0) with 200 by 200, so the scale
			// is 2. A 100 by 100 piece at (100, 0) shows its left 50 columns: they go to (100, 0)
			// with 100 by 200, and the source in the piece's own pixels starts at (0, 0).
			const Rect2 seen = p_src_rect.clip(place);
			piece.texture->draw_rect_region(p_canvas_item,
					Rect2(p_rect.position + (seen.position - p_src_rect.position) * scale, seen.size * scale),
					Rect2(seen.position - piece.offset, seen.size), p_modulate, p_transpose, p_normal_map, false);
		}
	}
}

void LargeTexture::_bind_methods() {
	ClassDB::bind_method({ "add_piece", "ofs", "texture" }, &LargeTexture::add_piece);
	ClassDB::bind_method({ "set_piece_offset", "idx", "ofs" }, &LargeTexture::set_piece_offset);
	ClassDB::bind_method({ "set_piece_texture", "idx", "texture" }, &LargeTexture::set_piece_texture);
	ClassDB::bind_method({ "set_size", "size" }, &LargeTexture::set_size);
	ClassDB::bind_method({ "clear" }, &LargeTexture::clear);
	ClassDB::bind_method({ "get_piece_count" }, &LargeTexture::get_piece_count);
	ClassDB::bind_method({ "get_piece_offset", "idx" }, &LargeTexture::get_piece_offset);
	ClassDB::bind_method({ "get_piece_texture", "idx" }, &LargeTexture::get_piece_texture);
	ClassDB::bind_method({ "_set_data", "data" }, &LargeTexture::_set_data);
	ClassDB::bind_method({ "_get_data" }, &LargeTexture::_get_data);

	BIND_PROPERTY(PropertyInfo(Variant::ARRAY, "_data", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL),
			"_set_data", "_get_data");
}
