// Shows one item of a list that opens below it. The items live in the menu.
#pragma once

#include "scene/gui/buttons/button.h"
#include "scene/gui/controls/child_part.h"
#include "scene/gui/popups/popup_menu.h"

class OptionButton : public Button {
	OBJECT_CLASS(OptionButton, Button);

	ChildPart<PopupMenu> menu;
	// -1 for none.
	int current = -1;
	// Since the choice another item has come to its index.
	bool is_choice_outdated = false;

	void _select(int p_which, bool p_emit);
	void _selected(int p_which) { _select(p_which, true); }
	void _focused(int p_which);
	void _select_int(int p_which);
	void _select_first();
	void _set_items(const Array &p_items);
	Array _get_items() const;
	void _reserve_arrow();

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	OptionButton();

	void on_pressed() override;
	Size2 get_minimum_size() const override;
	void collect_translatable_strings(List<String> *p_strings) const override;

	// The first one is selected. An id of -1 becomes the index.
	void add_item(const String &p_label, int p_id = -1);
	void add_icon_item(const Ref<Texture> &p_texture, const String &p_label, int p_id = -1);
	void add_separator() { menu.call<&PopupMenu::add_separator>(String(), -1); }
	// The selection stays at its index, and the button as it looks until something is selected.
	void remove_item(int p_idx);
	void clear();

	// Tells nobody.
	void select(int p_idx) { _select(p_idx, false); }
	int get_selected() const { return current; }
	int get_selected_id() const { return current < 0 ? 0 : get_item_id(current); }
	Variant get_selected_metadata() const { return current < 0 ? Variant() : get_item_metadata(current); }

	void set_item_text(int p_idx, const String &p_text);
	void set_item_icon(int p_idx, const Ref<Texture> &p_texture);
	void set_item_disabled(int p_idx, bool p_disabled) { menu.call<&PopupMenu::set_item_disabled>(p_idx, p_disabled); }
	void set_item_id(int p_idx, int p_id) { menu.call<&PopupMenu::set_item_id>(p_idx, p_id); }
	void set_item_metadata(int p_idx, const Variant &p_metadata) { menu.call<&PopupMenu::set_item_metadata>(p_idx, p_metadata); }
	int get_item_count() const { return menu.call<&PopupMenu::get_item_count>(); }
	String get_item_text(int p_idx) const { return menu.call<&PopupMenu::get_item_text>(p_idx); }
	Ref<Texture> get_item_icon(int p_idx) const { return menu.call<&PopupMenu::get_item_icon>(p_idx); }
	int get_item_id(int p_idx) const { return menu.call<&PopupMenu::get_item_id>(p_idx); }
	int get_item_index(int p_id) const { return menu.call<&PopupMenu::get_item_index>(p_id); }
	Variant get_item_metadata(int p_idx) const { return menu.call<&PopupMenu::get_item_metadata>(p_idx); }
	bool is_item_disabled(int p_idx) const { return menu.call<&PopupMenu::is_item_disabled>(p_idx); }
	PopupMenu *get_popup() const { return menu.get(); }
};
