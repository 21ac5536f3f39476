// A folder in the path above a file list: a button that goes there, and an arrow that opens a menu of the folders in it.
//
// Belongs to a `FileDialog`, which makes new ones for each folder. The menu is a child of the dialog, and goes with whichever of the two
// goes first.
#pragma once

#include "scene/gui/buttons/button.h"
#include "scene/gui/containers/box_container.h"
#include "scene/gui/controls/child_part.h"
#include "scene/gui/popups/popup_menu.h"

class FileDialog;

class HVKTitleItem : public HBoxContainer {
	OBJECT_CLASS(HVKTitleItem, HBoxContainer);

	// The dialog whose directory lists the folders.
	const ChildPart<FileDialog> dialog;
	ChildPart<ToolButton> title_button;
	ChildPart<ToolButton> arrow_button;
	ChildPart<PopupMenu> path_menu;
	// Ends with "/".
	String path;

	void _show_arrow(bool p_is_open);
	void _title_pressed() { emit_signal("menu_path_pressed", path); }
	void _arrow_pressed();
	void _pop_id_pressed(int p_id);
	void _hide_arrow();
	void _apply_theme();

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	explicit HVKTitleItem(FileDialog *p_dialog);

	void set_title_text(const String &p_text);
	void set_path(const String &p_path) { path = p_path + "/"; }
	String get_path() const { return path; }
	void attach_menu(Node *p_to);
};
