// A button with a text and a picture, on a box that shows its state. Check boxes, menus and the like add to it what they need.
#pragma once

#include "scene/gui/controls/base_button.h"

class Button : public BaseButton {
	OBJECT_CLASS(Button, BaseButton);

public:
	enum TextAlign : int {
		ALIGN_LEFT,
		ALIGN_CENTER,
		ALIGN_RIGHT,
	};

private:
	String text;
	// What is shown: the translation, unless somebody has put something else there.
	String xl_text;
	Ref<Texture> icon;
	bool flat = false;
	bool expand_icon = false;
	bool clip_text = false;
	TextAlign align = ALIGN_CENTER;
	// By `Margin`; only the sides count.
	float reserved_margins[4] = {};

	// The box of a state and the colours on it.
	struct StateLook {
		Ref<StyleBox> box;
		Color text_color = Color(0, 0, 0);
		Color icon_color = Color(1, 1, 1);
	};

	// The theme's when the button has none.
	Ref<Texture> _get_shown_icon() const;
	StateLook _draw_state();
	void _draw_content(const StateLook &p_look);
	Rect2 _place_icon(const Ref<Texture> &p_icon, const Ref<StyleBox> &p_box, const Ref<Font> &p_font) const;

protected:
	static void _bind_methods();
	void _notification(int p_what);

	// Keeps room free inside the button, beside the text. Redraws nothing.
	void _set_reserved_margin(Margin p_margin, float p_value);

public:
	explicit Button(const String &p_text = String());

	Size2 get_minimum_size() const override;

	void set_text(const String &p_text);
	String get_text() const { return text; }
	// Shows another text until the next one is set.
	String reset_xl_text(const String &p_text) { return xl_text = p_text; }
	void set_button_icon(const Ref<Texture> &p_icon);
	Ref<Texture> get_button_icon() const { return icon; }
	// As large as there is room, which the button then doesn't ask for.
	void set_expand_icon(bool p_enabled);
	bool is_expand_icon() const { return expand_icon; }
	// A flat button is drawn without its box.
	void set_flat(bool p_enabled);
	bool is_flat() const { return flat; }
	void set_clip_text(bool p_enabled);
	bool get_clip_text() const { return clip_text; }
	void set_text_align(TextAlign p_align);
	TextAlign get_text_align() const { return align; }
};

// For toolbars: without a box until the pointer is over it.
class ToolButton : public Button {
	OBJECT_CLASS(ToolButton, Button);

public:
	ToolButton() { set_flat(true); }
};
