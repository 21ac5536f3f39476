// Shows one of its child controls at a time, the current page, and above it a tab for each.
//
// The tabs are the children that are controls and not top-level, in their order. Title, icon and flags of a tab are metadata of the
// page, which takes them along to another container: "_tab_name", "_tab_icon", "_tab_disabled", and "_tab_hidden", which only
// scripts set. What is clicked lies where it was drawn last.
//
// Sources: tab_container.cpp (the pages), tab_container_header.cpp (the row of tabs).
#pragma once

#include "core/containers/local_vector.h"
#include "scene/gui/controls/container.h"

class Popup;

class TabContainer : public Container {
	OBJECT_CLASS(TabContainer, Container);

public:
	enum TabAlign : int {
		ALIGN_LEFT,
		ALIGN_CENTER,
		ALIGN_RIGHT,
	};

private:
	using Pages = LocalVector<Control *>;

	enum HeaderButton {
		BUTTON_NONE = -1,
		BUTTON_DECREMENT,
		BUTTON_INCREMENT,
		BUTTON_MENU,
	};

	int current_tab = 0;
	int previous_tab = 0;
	bool tabs_visible = true;
	bool all_tabs_in_front = false;
	bool use_hidden_tabs_for_min_size = false;
	TabAlign tab_align = ALIGN_CENTER;
	bool drag_to_rearrange_enabled = false;
	// Containers with the same one exchange pages.
	int rearrange_group = -1;
	// 0 for none. Somebody else's.
	mutable ObjectID popup_id = 0;

	// Of the last drawing. Tabs before the first one are scrolled out.
	int first_shown_tab = 0;
	int last_shown_tab = 0;
	int tabs_offset = 0;
	bool arrows_shown = false;
	// Under the pointer.
	HeaderButton highlighted_button = BUTTON_NONE;

	Pages _collect_tabs() const;
	static Ref<Texture> _get_page_icon(const Control *p_page);
	static bool _has_flag(const Control *p_page, const char *p_key);
	int _get_header_height() const;
	void _fit_page(Control *p_page);
	void _fit_current_page();
	void _update_tab_visibility();
	void _set_tab_meta(Control *p_page, const char *p_key, const Variant &p_value);

	// The header.
	String _get_shown_title(const Control *p_page) const;
	int _get_tab_width(const Control *p_page, bool p_is_current) const;
	// Hidden tabs have none.
	LocalVector<int> _get_tab_widths(const Pages &p_pages) const;
	// Between the margins and the buttons.
	int _get_header_room() const;
	void _show_tabs_before();
	// Decides which tabs show, and where. Returns the one behind them.
	int _place_tabs(const LocalVector<int> &p_widths);
	void _draw();
	void _draw_one_tab(const StringName &p_box, const StringName &p_color, const Control *p_page, int p_x, int p_width);
	void _draw_buttons(int p_tab_count);
	// `p_with_border` counts the left edge of a button to it.
	HeaderButton _get_button_at(float p_x, bool p_with_border) const;
	int _find_tab_at_point(const Point2 &p_point) const;
	void _highlight(HeaderButton p_button);
	void _press(const Point2 &p_position);
	void _open_popup();
	TabContainer *_find_drag_source(const Dictionary &p_data) const;

	void _gui_input(const Ref<InputEvent> &p_event);
	void _child_renamed_callback() { update(); }
	void _on_theme_changed();
	void _on_mouse_exited() { _highlight(BUTTON_NONE); }
	void _update_current_tab();

protected:
	static void _bind_methods();
	void _notification(int p_what);

	void on_child_added(Node *p_child) override;
	void on_child_removed(Node *p_child) override;

public:
	TabContainer();

	Size2 get_minimum_size() const override;
	void collect_translatable_strings(List<String> *p_strings) const override;

	int get_tab_count() const;
	// Null when there is no such tab.
	Control *get_tab_control(int p_idx) const;
	Control *get_current_tab_control() const { return get_tab_control(current_tab); }
	void set_current_tab(int p_current);
	int get_current_tab() const { return current_tab; }
	int get_previous_tab() const { return previous_tab; }

	// The page's name, unless there is another one.
	void set_tab_title(int p_tab, const String &p_title);
	String get_tab_title(int p_tab) const;
	void set_tab_icon(int p_tab, const Ref<Texture> &p_icon);
	Ref<Texture> get_tab_icon(int p_tab) const;
	void set_tab_disabled(int p_tab, bool p_disabled);
	bool get_tab_disabled(int p_tab) const;
	bool get_tab_hidden(int p_tab) const;

	void set_tab_align(TabAlign p_align);
	TabAlign get_tab_align() const { return tab_align; }
	void set_tabs_visible(bool p_visible);
	bool are_tabs_visible() const { return tabs_visible; }
	// Draws the panel below them.
	void set_all_tabs_in_front(bool p_in_front);
	bool is_all_tabs_in_front() const { return all_tabs_in_front; }
	void set_use_hidden_tabs_for_min_size(bool p_enabled) { use_hidden_tabs_for_min_size = p_enabled; }
	bool get_use_hidden_tabs_for_min_size() const { return use_hidden_tabs_for_min_size; }

	// Opened with a button in the header.
	void set_popup(Node *p_popup);
	Popup *get_popup() const;

	void set_drag_to_rearrange_enabled(bool p_enabled) { drag_to_rearrange_enabled = p_enabled; }
	bool get_drag_to_rearrange_enabled() const { return drag_to_rearrange_enabled; }
	void set_tabs_rearrange_group(int p_group) { rearrange_group = p_group; }
	int get_tabs_rearrange_group() const { return rearrange_group; }
	Variant get_drag_data(const Point2 &p_position) override;
	bool can_drop_data(const Point2 &p_position, const Variant &p_data) const override;
	void drop_data(const Point2 &p_position, const Variant &p_data) override;
};
