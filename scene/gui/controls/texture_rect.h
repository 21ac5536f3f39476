// Shows a picture. It follows the texture when that changes.
#pragma once

#include "scene/gui/controls/control.h"

class TextureRect : public Control {
	OBJECT_CLASS(TextureRect, Control);

public:
	enum StretchMode : int {
		// With `set_expand`; else the picture keeps its size.
		STRETCH_SCALE_ON_EXPAND,
		STRETCH_SCALE,
		STRETCH_TILE,
		STRETCH_KEEP,
		STRETCH_KEEP_CENTERED,
		STRETCH_KEEP_ASPECT,
		STRETCH_KEEP_ASPECT_CENTERED,
		STRETCH_KEEP_ASPECT_COVERED,
	};

private:
	bool expand = false;
	bool flip_h = false;
	bool flip_v = false;
	Ref<Texture> texture;
	StretchMode stretch_mode = STRETCH_SCALE_ON_EXPAND;

	void _draw();
	void _texture_changed();

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	TextureRect() { set_mouse_filter(MOUSE_FILTER_PASS); }

	Size2 get_minimum_size() const override;

	void set_texture(const Ref<Texture> &p_texture);
	Ref<Texture> get_texture() const { return texture; }
	// Lets it be smaller than the picture.
	void set_expand(bool p_enable);
	bool has_expand() const { return expand; }
	void set_flip_h(bool p_enable);
	bool is_flipped_h() const { return flip_h; }
	void set_flip_v(bool p_enable);
	bool is_flipped_v() const { return flip_v; }
	void set_stretch_mode(StretchMode p_mode);
	StretchMode get_stretch_mode() const { return stretch_mode; }
};
