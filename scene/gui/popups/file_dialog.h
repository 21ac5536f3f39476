// Lets the user choose a file, several, a folder, or a name to save under, and tells with "file_selected", "files_selected" or
// "dir_selected".
//
// `directory` is where the dialog is and what answers all questions about files. The list of rows is read anew when the dialog shows
// or, while it is seen, whenever something changes.
//
// Sources: file_dialog.cpp (list, filters, binding), file_dialog_actions.cpp (what the user does, the path).
#pragma once

#include "core/files/dir_access.h"
#include "scene/gui/buttons/option_button.h"
#include "scene/gui/controls/child_part.h"
#include "scene/gui/popups/accept_dialog.h"
#include "scene/gui/text/line_edit.h"

class HVKTitleItem;
class Tree;
class TreeItem;

// "b" before "A10", "A9" before "A10".
struct FileNameOrder {
	bool operator()(const String &p_a, const String &p_b) const { return p_a.naturalnocasecmp_to(p_b) < 0; }
};

class FileDialog : public ConfirmationDialog {
	OBJECT_CLASS(FileDialog, ConfirmationDialog);

public:
	enum Mode : int {
		MODE_OPEN_FILE,
		MODE_OPEN_FILES,
		MODE_OPEN_DIR,
		MODE_OPEN_ANY,
		MODE_SAVE_FILE,
	};

	enum Access : int {
		ACCESS_RESOURCES,
		ACCESS_USERDATA,
		ACCESS_FILESYSTEM,
	};

private:
	ChildPart<VBoxContainer> main_box;
	ChildPart<ToolButton> up_button;
	// Hidden where there are none.
	ChildPart<OptionButton> drive_option;
	// The folders of the path, or a field to type one.
	ChildPart<HBoxContainer> path_bar;
	ChildPart<HBoxContainer> title_box;
	ChildPart<LineEdit> path_edit;
	// Only names with this in them are listed.
	ChildPart<LineEdit> search_edit;
	ChildPart<ToolButton> refresh_button;
	ChildPart<ToolButton> hidden_button;
	ChildPart<Button> new_folder_button;
	// One column; the metadata is { "name": String, "dir": bool }.
	ChildPart<Tree> file_tree;
	ChildPart<HBoxContainer> file_row;
	ChildPart<LineEdit> file_name_edit;
	// "All Recognized" when there are several filters, each of them, and "All Files".
	ChildPart<OptionButton> filter_option;
	ChildPart<ConfirmationDialog> overwrite_dialog;
	ChildPart<ConfirmationDialog> new_folder_dialog;
	ChildPart<LineEdit> new_folder_name_edit;
	ChildPart<AcceptDialog> new_folder_error_dialog;
	ChildPart<AcceptDialog> extension_error_dialog;

	Mode mode = MODE_SAVE_FILE;
	Access access = ACCESS_RESOURCES;
	// "*.png, *.jpg ; Images"
	Vector<String> filters;
	bool show_hidden_files = false;
	bool mode_overrides_title = true;
	// When it shows next.
	bool needs_refresh = true;
	DirAccessRef directory;
	// From the root down.
	Vector<ChildPart<HVKTitleItem>> title_items;

	void _make_toolbar();
	void _make_list();
	void _make_dialogs();
	ToolButton *_add_tool_button(Control *p_to, const String &p_tooltip);
	void _apply_colors();

	bool _is_combined_filter_selected() const;
	Vector<String> _get_patterns() const;
	void _rebuild_filter_options();
	void _rebuild_drive_list();
	void _select_current_drive();
	void _update_file_list();
	TreeItem *_add_row(const String &p_name, bool p_is_dir);
	void _select_first_row();

	String _get_folder() const { return directory ? directory->get_current_dir() : String(); }
	String _get_path_in(const String &p_folder) const;
	void _enter_folder(const String &p_dir);
	void _set_name(const String &p_name);
	void _set_ok_text(const char *p_text);
	void _update_ok();
	bool _is_ok_disabled() const;
	void _answer(const StringName &p_signal, const Variant &p_chosen);
	void _choose_files();
	void _choose_folder();
	void _save_file(String p_path);

	void _action_pressed();
	void _cancel_pressed();
	void _save_confirm_pressed();
	void _file_entered(const String &) { _action_pressed(); }
	void _filter_selected(int) { _update_file_list(); }
	void _tree_selected();
	void _tree_multi_selected(Object *, int, bool) { _tree_selected(); }
	void _tree_item_activated();
	void _go_up();
	void _dir_entered(const String &p_dir);
	void _select_drive(int p_index);
	void _make_dir();
	void _make_dir_confirm();
	void _update_file_name();
	void _unhandled_input(const Ref<InputEvent> &p_event);

	void _update_dir();
	void _update_path_title();
	void _choose_path_titles();
	int _path_title_overflow_index(const Vector<String> &p_parts) const;
	void _hvk_change_path_by_title(const String &p_path);
	void _hvk_title_edit_focus_enter();
	void _hvk_title_edit_focus_exit();
	void _hvk_title_edit_text_entered(const String &p_text);

protected:
	static void _bind_methods();
	void _notification(int p_what);

	void _after_popup() override;

public:
	FileDialog();

	// For the parts of the path. Null on a machine without files.
	DirAccess *get_directory() const { return directory.ptr(); }

	void set_mode(Mode p_mode);
	Mode get_mode() const { return mode; }
	void set_access(Access p_access);
	Access get_access() const { return access; }
	void set_filters(const Vector<String> &p_filters);
	void add_filter(const String &p_filter);
	void clear_filters() { set_filters(Vector<String>()); }
	Vector<String> get_filters() const { return filters; }
	void set_show_hidden_files(bool p_show);
	bool is_showing_hidden_files() const { return show_hidden_files; }
	// From the next mode on.
	void set_mode_overrides_title(bool p_override) { mode_overrides_title = p_override; }
	bool is_mode_overriding_title() const { return mode_overrides_title; }

	void set_current_dir(const String &p_dir);
	// Ends with "/".
	String get_current_dir() const;
	void set_current_file(const String &p_file);
	String get_current_file() const { return file_name_edit.call<&LineEdit::get_text>(); }
	void set_current_path(const String &p_path);
	String get_current_path() const { return _get_path_in(get_current_dir()); }

	// Lists the files again as soon as they are seen.
	void invalidate();
	void deselect_items();
	VBoxContainer *get_vbox() { return main_box.get(); }
	LineEdit *get_line_edit() { return file_name_edit.get(); }
};
