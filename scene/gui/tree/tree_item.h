// A row of a `Tree`, with one cell for each column. Made by `Tree::create_item`; deleting it deletes all below it.
#pragma once

#include "core/containers/vector.h"
#include "core/object/object.h"
#include "scene/textures/texture.h"

class Tree;

class TreeItem : public Object {
	OBJECT_CLASS(TreeItem, Object);
	friend class Tree;

public:
	// The numbers are stored in projects.
	enum TreeCellMode : int {
		CELL_MODE_STRING,
		CELL_MODE_CHECK,
		CELL_MODE_RANGE,
		CELL_MODE_ICON,
		CELL_MODE_CUSTOM,
	};

	enum TextAlign : int {
		ALIGN_LEFT,
		ALIGN_CENTER,
		ALIGN_RIGHT,
	};

	struct Cell {
		struct Button {
			int id = 0;
			bool disabled = false;
			Ref<Texture> texture;
			String tooltip;
		};

		TreeCellMode mode = CELL_MODE_STRING;
		Ref<Texture> icon;
		// All 0 for the whole texture.
		Rect2i icon_region;
		// For a range also its named options: "Low,High:10".
		String text;
		// Shown instead while the tree's `translation` is on.
		String x_label;
		double min = 0;
		double max = 100;
		double step = 1;
		double val = 0;
		int icon_max_w = 0;
		bool expr = false;
		bool checked = false;
		// Toggles when clicked even if it is not `editable`.
		bool checkable = true;
		bool editable = false;
		bool selected = false;
		bool selectable = true;
		bool custom_color = false;
		Color color = Color(0, 0, 0);
		bool custom_bg_color = false;
		bool custom_bg_outline = false;
		Color bg_color = Color(0, 0, 0);
		bool custom_button = false;
		// Spreads over empty cells to its right.
		bool expand_right = false;
		Color icon_color = Color(1, 1, 1);
		TextAlign text_align = ALIGN_LEFT;
		Variant meta;
		String tooltip;
		ObjectID custom_draw_obj = 0;
		StringName custom_draw_callback;
		Vector<Button> buttons;

		Size2 get_icon_size() const;
		// As it is drawn, in whole pixels.
		Size2i get_shown_icon_size() const;
		void draw_icon(const RID &p_canvas_item, const Point2 &p_position, const Size2 &p_size, const Color &p_modulate) const;
		// Whether the cell to its left may spread over it.
		bool is_vacant() const { return !editable && mode == CELL_MODE_STRING && text.empty() && icon.is_null(); }
	};

private:
	Vector<Cell> cells;
	bool collapsed = false;
	bool disable_folding = false;
	int custom_min_height = 0;
	TreeItem *parent = nullptr;
	TreeItem *prev = nullptr;
	TreeItem *next = nullptr;
	TreeItem *children = nullptr;
	TreeItem *last_child = nullptr;
	Tree *tree;
	// Where it was put in the tree's `rows`; it may have gone from there.
	uint32_t row = UINT32_MAX;

	explicit TreeItem(Tree *p_tree) : tree(p_tree) {}

	void _changed();
	template <typename T>
	void _write(int p_column, T Cell::*p_field, const T &p_value, bool p_redraw = true);
	template <typename T>
	T _read(int p_column, T Cell::*p_field, const T &p_failure = T()) const;
	void _unlink();
	// Before the child at that place; -1 for the end.
	void _link(TreeItem *p_parent, int p_index);
	// In the order of the rows. Folded items count as leaves unless `p_all`.
	TreeItem *_get_following(bool p_all, const TreeItem *p_top = nullptr) const;
	bool _is_within(const TreeItem *p_top) const;

	void _remove_child(Object *p_child) { remove_child(cast_to<TreeItem>(p_child)); }
	void _set_custom_draw(int p_column, Object *p_object, const String &p_callback) { set_custom_draw(p_column, p_object, p_callback); }
	Variant _call_recursive(const Variant **p_args, int p_argcount, Variant::CallError &r_error);

protected:
	static void _bind_methods();

public:
	~TreeItem() override;

	void set_cell_mode(int p_column, TreeCellMode p_mode);
	TreeCellMode get_cell_mode(int p_column) const;
	void set_checked(int p_column, bool p_checked);
	bool is_checked(int p_column) const;
	void set_checkable(int p_column, bool p_checkable);
	bool get_checkable(int p_column) const;
	void set_text(int p_column, const String &p_text, const String &p_x_label = String());
	String get_text(int p_column) const;
	void set_icon(int p_column, const Ref<Texture> &p_icon);
	Ref<Texture> get_icon(int p_column) const;
	void set_icon_region(int p_column, const Rect2 &p_region);
	Rect2 get_icon_region(int p_column) const;
	void set_icon_max_width(int p_column, int p_width);
	int get_icon_max_width(int p_column) const;
	void set_icon_modulate(int p_column, const Color &p_modulate);
	Color get_icon_modulate(int p_column) const;
	void set_range(int p_column, double p_value);
	double get_range(int p_column) const;
	void set_range_config(int p_column, double p_min, double p_max, double p_step, bool p_expr = false);
	Dictionary get_range_config(int p_column);
	void set_metadata(int p_column, const Variant &p_meta);
	Variant get_metadata(int p_column) const;
	void set_custom_draw(int p_column, Object *p_object, const StringName &p_callback);
	void set_selectable(int p_column, bool p_selectable);
	bool is_selectable(int p_column) const;
	bool is_selected(int p_column);
	void set_editable(int p_column, bool p_editable);
	bool is_editable(int p_column);
	void set_custom_color(int p_column, const Color &p_color);
	void clear_custom_color(int p_column);
	Color get_custom_color(int p_column) const;
	void set_custom_bg_color(int p_column, const Color &p_color, bool p_just_outline = false);
	void clear_custom_bg_color(int p_column);
	Color get_custom_bg_color(int p_column) const;
	void set_custom_as_button(int p_column, bool p_enable);
	bool is_custom_set_as_button(int p_column) const;
	void set_tooltip(int p_column, const String &p_tooltip);
	String get_tooltip(int p_column) const;
	void set_text_align(int p_column, TextAlign p_align);
	TextAlign get_text_align(int p_column) const;
	void set_expand_right(int p_column, bool p_enable);
	bool get_expand_right(int p_column) const;

	// An id of -1 becomes the number of buttons so far.
	void add_button(
			int p_column, const Ref<Texture> &p_button, int p_button_idx = -1, bool p_disabled = false, const String &p_tooltip = String());
	int get_button_count(int p_column) const;
	Ref<Texture> get_button(int p_column, int p_idx) const;
	String get_button_tooltip(int p_column, int p_idx) const;
	void set_button(int p_column, int p_idx, const Ref<Texture> &p_button);
	void set_button_disabled(int p_column, int p_idx, bool p_disabled);
	bool is_button_disabled(int p_column, int p_idx) const;
	void erase_button(int p_column, int p_idx);

	TreeItem *get_parent() { return parent; }
	// The first one.
	TreeItem *get_children() { return children; }
	TreeItem *get_next() { return next; }
	TreeItem *get_prev() { return prev; }
	TreeItem *get_next_visible(bool p_wrap = false);
	TreeItem *get_prev_visible(bool p_wrap = false);
	// Handlers may free the item.
	void set_collapsed(bool p_collapsed);
	bool is_collapsed() { return collapsed; }
	void set_disable_folding(bool p_disable);
	bool is_folding_disabled() const { return disable_folding; }
	void set_custom_minimum_height(int p_height);
	int get_custom_minimum_height() const { return custom_min_height; }
	void select(int p_column);
	void deselect(int p_column);
	void move_to_top();
	void move_to_bottom();
	// The child lives on, without a parent.
	void remove_child(TreeItem *p_item);
};
