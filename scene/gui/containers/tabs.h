// A row of tabs. It has no pages: whoever owns it does something about "tab_changed".
//
// Tabs that don't fit are reached with two arrows at the right end, or with the wheel. What is clicked lies where it was drawn last.
//
// Sources: tabs.cpp (the tabs, layout and drawing), tabs_input.cpp (the pointer, scrolling, drag and drop).
#pragma once

#include "scene/gui/controls/control.h"

class InputEventMouseButton;

class Tabs : public Control {
	OBJECT_CLASS(Tabs, Control);

public:
	enum TabAlign : int {
		ALIGN_LEFT,
		ALIGN_CENTER,
		ALIGN_RIGHT,
		ALIGN_MAX,
	};

	enum CloseButtonDisplayPolicy : int {
		CLOSE_BUTTON_SHOW_NEVER,
		CLOSE_BUTTON_SHOW_ACTIVE_ONLY,
		CLOSE_BUTTON_SHOW_ALWAYS,
		CLOSE_BUTTON_MAX,
	};

private:
	struct Tab {
		String title;
		String translated_title;
		Ref<Texture> icon;
		bool disabled = false;
		// Of the translated title; -1 until it is measured.
		int text_width = -1;
		int x_offset = 0;
		int width = 0;
		// In the bar's coordinates; empty where none was drawn.
		Rect2 close_rect;
	};

	// What the theme adds to a tab's width. Looked up once for all tabs: there may be thousands.
	struct TabLook {
		Ref<Font> font;
		float box = 0;
		float current_box = 0;
		float disabled_box = 0;
		int separation = 0;
		float close_button = 0;
	};

	Vector<Tab> tabs;
	// -1 once the last tab was removed.
	int current_tab = 0;
	int previous_tab = 0;
	// Tabs before this one are scrolled out.
	int first_shown_tab = 0;
	// Of the last drawing.
	bool arrows_shown = false;
	bool more_tabs_right = false;

	// Under the pointer: 0 is the left arrow.
	int highlighted_arrow = -1;
	int hovered_tab = -1;
	int hovered_close = -1;
	bool close_pressing = false;
	QueuedCall hover_update;

	TabAlign tab_align = ALIGN_CENTER;
	CloseButtonDisplayPolicy close_display_policy = CLOSE_BUTTON_SHOW_NEVER;
	bool select_with_rmb = false;
	bool scrolling_enabled = true;
	bool drag_to_rearrange_enabled = false;
	// Bars with the same one exchange tabs.
	int rearrange_group = -1;

	bool _has_close_button(int p_idx) const;
	Ref<StyleBox> _get_tab_box(int p_idx) const;
	TabLook _get_tab_look() const;
	int get_tab_width(int p_idx, const TabLook &p_look) const;
	void _refresh_layout_cache();
	void _forget_text_widths();
	int _get_total_width() const;
	// Where the arrows begin when they are needed.
	int _get_arrow_limit() const;
	// Where tabs must end when this one is the first.
	int _get_row_end(int p_first) const;
	int _get_row_start() const;
	void _draw();
	int _draw_tab(int p_idx, int p_x);
	void _draw_arrows();

	int find_tab_at_point(const Point2 &p_point) const;
	int _get_arrow_at(float p_x) const;
	void _scroll_tabs(int p_by);
	void _pull_back_first_shown_tab();
	void _press(const Point2 &p_position);
	Tabs *_find_drag_source(const Dictionary &p_data) const;
	void _gui_input(const Ref<InputEvent> &p_event);
	void _queue_hover_update();
	void _update_hover();
	void _on_mouse_exited();

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	Tabs();

	Size2 get_minimum_size() const override;

	void add_tab(const String &p_title = String(), const Ref<Texture> &p_icon = Ref<Texture>());
	void remove_tab(int p_idx);
	// The number of the current tab stays.
	void move_tab(int from, int to);
	int get_tab_count() const { return tabs.size(); }
	void set_current_tab(int p_current);
	int get_current_tab() const { return current_tab; }
	int get_previous_tab() const { return previous_tab; }

	void set_tab_title(int p_tab, const String &p_title);
	String get_tab_title(int p_tab) const;
	void set_tab_icon(int p_tab, const Ref<Texture> &p_icon);
	Ref<Texture> get_tab_icon(int p_tab) const;
	void set_tab_disabled(int p_tab, bool p_disabled);
	bool get_tab_disabled(int p_tab) const;
	Rect2 get_tab_rect(int p_tab) const;

	void set_tab_align(TabAlign p_align);
	TabAlign get_tab_align() const { return tab_align; }
	void set_tab_close_display_policy(CloseButtonDisplayPolicy p_policy);
	CloseButtonDisplayPolicy get_tab_close_display_policy() const { return close_display_policy; }
	int get_tab_offset() const { return first_shown_tab; }
	bool get_offset_buttons_visible() const { return arrows_shown; }
	void ensure_tab_visible(int p_idx);
	// With the wheel.
	void set_scrolling_enabled(bool p_enabled) { scrolling_enabled = p_enabled; }
	bool get_scrolling_enabled() const { return scrolling_enabled; }
	void set_select_with_rmb(bool p_enabled) { select_with_rmb = p_enabled; }
	bool get_select_with_rmb() const { return select_with_rmb; }

	void set_drag_to_rearrange_enabled(bool p_enabled) { drag_to_rearrange_enabled = p_enabled; }
	bool get_drag_to_rearrange_enabled() const { return drag_to_rearrange_enabled; }
	void set_tabs_rearrange_group(int p_group) { rearrange_group = p_group; }
	int get_tabs_rearrange_group() const { return rearrange_group; }
	Variant get_drag_data(const Point2 &p_position) override;
	bool can_drop_data(const Point2 &p_position, const Variant &p_data) const override;
	void drop_data(const Point2 &p_position, const Variant &p_data) override;
	// What follows the pointer while a tab is dragged.
	static Control *make_drag_preview(const Ref<Texture> &p_icon, const String &p_title);
};
