// A button made of pictures, one for each state. A mask may tell which of their pixels can be clicked.
#pragma once

#include "scene/gui/controls/base_button.h"
#include "scene/textures/bit_map.h"

class TextureButton : public BaseButton {
	OBJECT_CLASS(TextureButton, BaseButton);

public:
	enum StretchMode : int {
		STRETCH_SCALE,
		STRETCH_TILE,
		STRETCH_KEEP,
		STRETCH_KEEP_CENTERED,
		STRETCH_KEEP_ASPECT,
		STRETCH_KEEP_ASPECT_CENTERED,
		STRETCH_KEEP_ASPECT_COVERED,
	};

private:
	Ref<Texture> normal;
	Ref<Texture> pressed;
	Ref<Texture> hover;
	Ref<Texture> disabled;
	// Lies over the others.
	Ref<Texture> focused;
	Ref<BitMap> click_mask;
	bool expand = false;
	StretchMode stretch_mode = STRETCH_SCALE;

	// The last drawing, which the mask lies on: the part of the texture, where it went, and whether it was repeated there.
	Rect2 source_region;
	Rect2 drawn_rect;
	bool tiled = false;

	const Ref<Texture> &_get_state_texture() const;
	void _place(const Ref<Texture> &p_texture);
	void _draw();
	void _set_texture(Ref<Texture> &r_texture, const Ref<Texture> &p_texture);

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	Size2 get_minimum_size() const override;
	bool has_point(const Point2 &p_point) const override;

	void set_normal_texture(const Ref<Texture> &p_texture);
	Ref<Texture> get_normal_texture() const { return normal; }
	void set_pressed_texture(const Ref<Texture> &p_texture) { _set_texture(pressed, p_texture); }
	Ref<Texture> get_pressed_texture() const { return pressed; }
	void set_hover_texture(const Ref<Texture> &p_texture) { _set_texture(hover, p_texture); }
	Ref<Texture> get_hover_texture() const { return hover; }
	void set_disabled_texture(const Ref<Texture> &p_texture) { _set_texture(disabled, p_texture); }
	Ref<Texture> get_disabled_texture() const { return disabled; }
	// Shows at the next redraw.
	void set_focused_texture(const Ref<Texture> &p_texture) { focused = p_texture; }
	Ref<Texture> get_focused_texture() const { return focused; }
	// As large as the pictures.
	void set_click_mask(const Ref<BitMap> &p_mask);
	Ref<BitMap> get_click_mask() const { return click_mask; }
	// Lets the stretch mode count, and the button be smaller than its pictures.
	void set_expand(bool p_expand);
	bool get_expand() const { return expand; }
	void set_stretch_mode(StretchMode p_mode);
	StretchMode get_stretch_mode() const { return stretch_mode; }
};
