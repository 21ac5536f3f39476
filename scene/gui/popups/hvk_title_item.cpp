/*
 * Lists the subfolders of one folder and reports the path that was picked. The arrow is a toggle,
 * and `_arrow_pressed` follows its state: pressed, it reads the folder through the dialog's
 * `DirAccess`, fills the menu and opens it. When the menu hides, `_hide_arrow` releases the arrow
 * and runs the same method to turn the icon back. Title and menu both answer with
 * `menu_path_pressed`.
 */
#include "scene/gui/popups/hvk_title_item.h"

#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/popups/file_dialog.h"
#include "scene/tree/scene_tree.h"

HVKTitleItem::HVKTitleItem(FileDialog *p_dialog) : dialog(p_dialog) {
	add_constant_override("separation"_name, 0);
	ToolButton *title = memnew(ToolButton);
	title_button = ChildPart<ToolButton>(title);
	add_child(title);
	title->set_text_align(Button::ALIGN_LEFT);
	title->connect("pressed"_name, this, "_title_pressed"_name);

	ToolButton *arrow = memnew(ToolButton);
	arrow_button = ChildPart<ToolButton>(arrow);
	add_child(arrow);
	arrow->set_toggle_mode(true);
	arrow->connect("pressed"_name, this, "_arrow_pressed"_name);

	// Has no parent until `attach_menu`, so up to then this item has to free it itself.
	PopupMenu *menu = memnew(PopupMenu);
	path_menu = ChildPart<PopupMenu>(menu);
	menu->set_min_item_height(23);
	menu->connect("popup_hide"_name, this, "_hide_arrow"_name);
	menu->connect("id_pressed"_name, this, "_pop_id_pressed"_name);
}

void HVKTitleItem::set_title_text(const String &p_text) {
	if (ToolButton *title = title_button.get()) {
		title->set_text(p_text);
		// A folder's name is no text to translate.
		title->reset_xl_text(p_text);
	}
}

void HVKTitleItem::attach_menu(Node *p_to) {
	if (PopupMenu *menu = path_menu.get()) {
		const ObjectGuard guard(menu);
		p_to->add_child(menu);
		// Copies of the dialog make their own.
		if (guard) {
			menu->set_created_by_parent();
		}
	}
}

void HVKTitleItem::_show_arrow(bool p_is_open) {
	arrow_button.call<&Button::set_button_icon>(
			get_icon(p_is_open ? "HvkGuiTreeArrowDown2"_name : "HvkGuiTreeArrowRight2"_name, "EditorIcons"_name));
}

void HVKTitleItem::_arrow_pressed() {
	const FileDialog *owner = dialog.get();
	DirAccess *directory = owner ? owner->get_directory() : nullptr;
	if (!directory) {
		return;
	}
	const bool is_open = arrow_button.call<&BaseButton::is_pressed>();
	_show_arrow(is_open);
	PopupMenu *menu = path_menu.get();
	if (!is_open || !menu) {
		return;
	}
	menu->clear();
	// Lets go of the size a longer list needed before; the menu grows again to what its new items
	// need.
	menu->set_size(Size2(1, 1));
	// The dialog uses the same `DirAccess`, so its folder is put back after the listing.
	const String current = directory->get_current_dir();
	Vector<String> folders;
	if (directory->change_dir(path) == OK) {
		directory->list_dir_begin();
		for (String name = directory->get_next(); !name.empty(); name = directory->get_next()) {
			if (name != "." && name != ".." && !directory->current_is_hidden_entry() && directory->current_is_dir()) {
				folders.push_back(name);
			}
		}
		directory->change_dir(current);
	}
	folders.sort_custom<FileNameOrder>();
	// `_pop_id_pressed` takes an id for an index, so the ids have to run 0, 1, 2 in the order of
	// the list.
	for (const String &folder : folders) {
		menu->add_item(folder);
	}
	const ObjectGuard guard(menu);
	// Set before opening, as `popup` without bounds keeps the position and just moves the menu
	// into view.
	menu->set_position(arrow_button.call<&Control::get_global_position>() + Vector2(15, 30));
	if (guard) {
		menu->popup();
	}
}

void HVKTitleItem::_pop_id_pressed(int p_id) {
	emit_signal("menu_path_pressed"_name, path.plus_file(path_menu.call<&PopupMenu::get_item_text>(p_id)));
}

void HVKTitleItem::_hide_arrow() {
	if (arrow_button.call<&BaseButton::is_pressed>()) {
		arrow_button.call<&BaseButton::set_pressed>(false);
		// The arrow is released by now, so this changes the icon and returns before the menu is
		// filled.
		_arrow_pressed();
	}
}

void HVKTitleItem::_apply_theme() {
	_show_arrow(false);
	for (const StringName name : { "normal", "hover", "pressed", "focus", "disabled" }) {
		if (has_stylebox(name, "ToolButton_no_margin"_name)) {
			title_button.call<&Control::add_stylebox_override>(name, get_stylebox(name, "ToolButton_no_margin"_name));
		}
	}
}

void HVKTitleItem::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE: _apply_theme(); break;
		case NOTIFICATION_PREDELETE:
			// Without a parent nobody else would free the menu.
			if (PopupMenu *menu = path_menu.get(); menu && !menu->get_parent()) {
				memdelete(menu);
			} else if (menu && SceneTree::get_singleton()) {
				// The menu may just be telling what was chosen.
				menu->queue_free();
			}
			break;
	}
}

void HVKTitleItem::_bind_methods() {
	ClassDB::bind_method({ "_arrow_pressed" }, &HVKTitleItem::_arrow_pressed);
	ClassDB::bind_method({ "_pop_id_pressed" }, &HVKTitleItem::_pop_id_pressed);
	ClassDB::bind_method({ "_hide_arrow" }, &HVKTitleItem::_hide_arrow);
	ClassDB::bind_method({ "_title_pressed" }, &HVKTitleItem::_title_pressed);

	BIND_SIGNAL(MethodInfo("menu_path_pressed"));
}
