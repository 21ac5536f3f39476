// What controls draw, and items of a theme to draw with.
#pragma once

#include "core/input/input_map.h"
#include "scene/fonts/font.h"
#include "scene/gui/styles/style_box.h"
#include "tests/scene/gui/told_control.h"

// With actions for the keys, which buttons ask about.
struct ActionStage : public GUIStage {
	InputMap input_map;

	ActionStage() { input_map.load_builtin_actions(); }
};

// Of a control in a tree, after a redraw; all that are of type T.
template <typename T>
std::vector<T> get_drawn(CanvasItem *p_item) {
	p_item->update();
	MessageQueue::get_singleton()->flush();
	std::vector<T> commands;
	for (const RasterizerCanvas::Item::Command *command : VSG::canvas->canvas_item_owner.getornull(p_item->get_canvas_item())->commands) {
		if (command->type == T().type) {
			commands.push_back(*static_cast<const T *>(command));
		}
	}
	return commands;
}
using DrawnRect = RasterizerCanvas::Item::CommandRect;
using DrawnNinePatch = RasterizerCanvas::Item::CommandNinePatch;
using DrawnPolygon = RasterizerCanvas::Item::CommandPolygon;

inline Ref<Texture> make_picture(int p_width, int p_height) {
	const Ref<ImageTexture> texture(memnew(ImageTexture));
	texture->create(p_width, p_height, Image::FORMAT_RGBA8);
	return texture;
}

inline Ref<StyleBox> make_box(float p_margin) {
	const Ref<StyleBoxEmpty> box(memnew(StyleBoxEmpty));
	for (int i = 0; i < 4; ++i) {
		box->set_default_margin(Margin(i), p_margin);
	}
	return box;
}

// Characters are ten pixels wide, lines 20 high with 5 of them below the text.
class BlockFont : public Font {
	OBJECT_CLASS(BlockFont, Font);

public:
	// The last string's first character.
	mutable Vector2 pen;
	mutable int char_count = 0;
	mutable std::string drawn;

	float get_height() const override { return 20; }
	float get_ascent() const override { return 15; }
	float get_descent() const override { return 5; }
	Size2 get_char_size(CharType, CharType) const override { return Size2(10, 20); }
	bool is_distance_field_hint() const override { return false; }
	float draw_char(const RID &, const Vector2 &p_position, CharType p_char, CharType, const Color &, bool) const override {
		drawn += char(p_char);
		if (char_count++ == 0) {
			pen = p_position;
		}
		return 10;
	}
};
