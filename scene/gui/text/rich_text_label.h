// Text with fonts, colours, images, tables, links and moving letters, built by calls or from tags in square brackets.
//
// The content is a tree of items (rich_text_items.h). New ones go into `current`, the scope that is open; `pop` closes it. A frame divides
// its items into lines, which remember how they break into rows: only lines from `first_dirty_line` on are laid out again.
//
// Sources: rich_text_label.cpp (content, binding), rich_text_layout.cpp, rich_text_markup.cpp, rich_text_input.cpp.
#pragma once

#include "core/containers/local_vector.h"
#include "scene/gui/controls/child_part.h"
#include "scene/gui/controls/control.h"
#include "scene/gui/controls/scroll_bar.h"

class CharFXTransform;
class Font;
class InputEventKey;
class InputEventMouseButton;
class RichTextEffect;
class Texture;

class RichTextLabel : public Control {
	OBJECT_CLASS(RichTextLabel, Control);

public:
	enum Align : int {
		ALIGN_LEFT,
		ALIGN_CENTER,
		ALIGN_RIGHT,
		ALIGN_FILL,
	};

	enum ListType : int {
		LIST_NUMBERS,
		LIST_LETTERS,
		LIST_DOTS,
	};

	enum ItemType : int {
		ITEM_FRAME,
		ITEM_TEXT,
		ITEM_IMAGE,
		ITEM_NEWLINE,
		ITEM_FONT,
		ITEM_COLOR,
		ITEM_UNDERLINE,
		ITEM_STRIKETHROUGH,
		ITEM_ALIGN,
		ITEM_INDENT,
		ITEM_LIST,
		ITEM_TABLE,
		ITEM_FADE,
		ITEM_SHAKE,
		ITEM_WAVE,
		ITEM_TORNADO,
		ITEM_RAINBOW,
		ITEM_META,
		ITEM_CUSTOMFX,
	};

private:
	struct Look;
	struct Item;
	struct Line;
	struct ItemFrame;
	struct ItemText;
	struct ItemImage;
	struct ItemFont;
	struct ItemColor;
	struct ItemMeta;
	struct ItemAlign;
	struct ItemIndent;
	struct ItemList;
	struct ItemTable;
	struct ItemFade;
	struct ItemFX;
	struct ItemShake;
	struct ItemWave;
	struct ItemTornado;
	struct ItemRainbow;
	struct ItemCustomFX;
	// Goes through one line: to measure, to draw or to find a point.
	class Typesetter;

	struct Place {
		Item *item = nullptr;
		int character = 0;
		// Beside the text.
		bool outside = false;
	};

	ItemFrame *main;
	Item *current;
	ItemFrame *open_frame;
	// All that move letters.
	LocalVector<ItemFX *> moving_items;
	int next_index = 1;
	// Of `main`. Cells are laid out with the line that holds their table.
	int first_dirty_line = 0;
	// Changes with the items: whoever ran a script sees whether they are still there.
	uint32_t content_version = 0;
	// A line was removed: sums and scroll bar are stale, though no line is.
	bool height_changed = false;
	// Lines that fitted and still do stay as they are.
	bool width_changed = false;

	ChildPart<VScrollBar> scroll_bar;
	bool scroll_bar_shown = false;
	int scroll_bar_width = 0;
	bool updating_scroll_bar = false;
	bool scroll_active = true;
	bool follow_end = false;
	bool following_end = false;
	bool scrolled_since_press = false;

	int visible_line_count = 0;
	int visible_characters = -1;
	float percent_visible = 1;
	// The part was set before the characters were counted, as it is when a scene is loaded.
	bool is_part_uncounted = false;
	int tab_size = 4;
	bool meta_underlined = true;
	bool override_selected_font_color = false;
	bool fit_content_height = false;
	bool use_bbcode = false;
	String bbcode_text;
	// The `content_version` that `bbcode_text` has made.
	uint32_t markup_version = 0;
	// Set outside of the tree: the markup is parsed on entering it, or as soon as something is added.
	bool is_markup_pending = false;
	// What the whole content was made of, by which version of it, and whether it is markup. One that only got longer adds the rest.
	struct {
		String text;
		uint32_t version = 0;
		bool is_markup = false;
		bool may_grow = false;
	} source;
	Vector<Ref<RichTextEffect>> custom_effects;

	bool hovering = false;
	// Null when it was removed since.
	const Item *hovered_meta_item = nullptr;
	Variant hovered_meta;

	struct Selection {
		Place anchor;
		// Both included.
		Place from;
		Place to;
		bool active = false;
		bool enabled = false;
	} selection;

	void _attach_item(Item *p_item, bool p_enter, bool p_ensure_new_line = false);
	void _delete_item(Item *p_item);
	static void _unlink_item(Item *p_item);
	static Item *_get_next(const Item *p_item, bool p_everywhere);
	Item *_find_line_begin(Item *p_first, const Item *p_line_before) const;
	void _begin_due_line(Item *p_first);
	static bool _has_layout_content(Item *p_from, const Item *p_to);
	void _invalidate_last_line();
	void _invalidate_all();
	void _forget_places();
	void _add_break();
	int _get_current_table_column() const;
	void _push_custom_effect(const Ref<RichTextEffect> &p_effect, const Dictionary &p_environment);
	Ref<RichTextEffect> _find_custom_effect(const String &p_identifier) const;
	void _begin_anew();
	void _show(String p_text, bool p_is_markup);
	void _show_markup(bool p_parse);
	// False when what follows would be read in another way than by itself.
	bool _add_markup(const String &p_markup);
	void _finish_markup();
	bool _has_only_markup() const { return !bbcode_text.empty() && (is_markup_pending || markup_version == content_version); }
	void _parse_again();

	bool _push_tag(const String &p_tag, const Vector<String> &p_words);

	bool _is_stale() const;
	Rect2 _get_content_rect() const;
	void _update_line_caches();
	bool _lay_out() const;
	int _count_characters() const;
	// In pixels, with the margins.
	int _sum_heights() const;
	uint32_t _find_line_at(int p_y) const;
	void _show_scroll_bar(bool p_show);
	void _draw();
	void _advance_effects();

	Place _locate_point(const Point2 &p_point);
	ItemMeta *_find_meta(const Point2 &p_point);
	void _button(const InputEventMouseButton &p_event);
	void _move(const Point2 &p_position);
	bool _key(const InputEventKey &p_event);
	void _end_hover();
	void _scroll_changed(double p_value);

protected:
	static void _bind_methods();
	void _notification(int p_what);
	void _gui_input(const Ref<InputEvent> &p_event);

public:
	RichTextLabel();
	~RichTextLabel() override;

	Size2 get_minimum_size() const override;
	CursorShape get_cursor_shape(const Point2 &p_position = Point2()) const override;

	void add_text(const String &p_text);
	// Without a width or height it follows from the other, or from the image.
	void add_image(const Ref<Texture> &p_image, int p_width = 0, int p_height = 0);
	void newline();
	bool remove_line(int p_line);
	void clear();

	void push_font(const Ref<Font> &p_font);
	void push_normal();
	void push_bold();
	void push_bold_italics();
	void push_italics();
	void push_mono();
	void push_color(const Color &p_color);
	void push_underline();
	void push_strikethrough();
	void push_align(Align p_align);
	void push_indent(int p_level);
	void push_list(ListType p_list);
	void push_meta(const Variant &p_meta);
	// Holds nothing but cells.
	void push_table(int p_columns);
	void set_table_column_expand(int p_column, bool p_expand, int p_ratio);
	void push_cell();
	void pop();

	void set_text(const String &p_text);
	String get_text();
	void set_bbcode(const String &p_text);
	String get_bbcode() const { return bbcode_text; }
	void set_use_bbcode(bool p_enable);
	bool is_using_bbcode() const { return use_bbcode; }
	Error parse_bbcode(const String &p_bbcode);
	Error append_bbcode(const String &p_bbcode);
	virtual Dictionary parse_expressions_for_values(const Vector<String> &p_expressions);
	void install_effect(Variant p_effect);
	void set_effects(const Array &p_effects);
	Array get_effects();

	void set_visible_characters(int p_amount);
	int get_visible_characters() const { return visible_characters; }
	void set_percent_visible(float p_percent);
	float get_percent_visible() const { return percent_visible; }
	int get_total_character_count() const;
	int get_line_count() const;
	int get_visible_line_count() const;
	int get_content_height() const;

	void set_meta_underline(bool p_enable);
	bool is_meta_underlined() const { return meta_underlined; }
	void set_override_selected_font_color(bool p_override) { override_selected_font_color = p_override; }
	bool is_overriding_selected_font_color() const { return override_selected_font_color; }
	void set_tab_size(int p_spaces);
	int get_tab_size() const { return tab_size; }
	void set_fit_content_height(bool p_enabled);
	bool is_fit_content_height_enabled() const { return fit_content_height; }
	void set_selection_enabled(bool p_enabled);
	bool is_selection_enabled() const { return selection.enabled; }
	String get_selection_text() const;

	void set_scroll_active(bool p_active);
	bool is_scroll_active() const { return scroll_active; }
	void set_scroll_follow(bool p_follow);
	bool is_scroll_following() const { return follow_end; }
	VScrollBar *get_v_scroll() { return scroll_bar.get(); }
	void scroll_to_line(int p_line);
};
