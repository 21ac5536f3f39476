#include "core/engine/os.h"
#include "core/input/input_event.h"
#include "core/input/keyboard.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/popups/file_dialog.h"
#include "scene/gui/popups/hvk_title_item.h"
#include "scene/gui/tree/tree.h"
#include "scene/tree/scene_tree.h"

// What a row stands for.
static String get_row_name(const TreeItem *p_row) { return Dictionary(p_row->get_metadata(0))["name"]; }
static bool is_folder(const TreeItem *p_row) { return p_row && bool(Dictionary(p_row->get_metadata(0))["dir"]); }

// Of the file that the field names, by itself or by its whole path.
String FileDialog::_get_path_in(const String &p_folder) const {
	const String name = get_current_file();
	const bool is_whole_path = name.is_abs_path() && FileAccess::get_access_kind(name) == FileAccess::AccessKind(access);
	return is_whole_path ? name : p_folder.plus_file(name);
}

void FileDialog::_set_name(const String &p_name) {
	LineEdit *field = file_name_edit.get();
	// Setting it again would lose what is selected there.
	if (field && field->get_text() != p_name) {
		field->set_text(p_name);
	}
}

void FileDialog::_set_ok_text(const char *p_text) {
	if (Button *ok = get_ok()) {
		ok->set_text(tr(p_text));
	}
}

bool FileDialog::_is_ok_disabled() const {
	if (mode == MODE_OPEN_ANY || mode == MODE_SAVE_FILE) {
		return false;
	}
	const TreeItem *row = file_tree.call<&Tree::get_next_selected>(nullptr);
	return row ? is_folder(row) != (mode == MODE_OPEN_DIR) : mode != MODE_OPEN_DIR;
}

void FileDialog::_update_ok() {
	if (Button *ok = get_ok()) {
		ok->set_disabled(_is_ok_disabled());
	}
}

// Closes the dialog, unless the program wants to go on with it.
void FileDialog::_answer(const StringName &p_signal, const Variant &p_chosen) {
	const ObjectGuard guard(this);
	emit_signal(p_signal, p_chosen);
	if (!guard) {
		return;
	}
	OS *os = OS::get_singleton();
	if (os && os->get_file_dialog_stay_open() && p_signal == "file_selected"_name) {
		os->set_file_dialog_stay_open(false);
	} else {
		hide();
	}
}

void FileDialog::_choose_files() {
	Tree *tree = file_tree.get();
	Vector<String> paths;
	for (TreeItem *row = tree ? tree->get_next_selected(nullptr) : nullptr; row; row = tree->get_next_selected(row)) {
		paths.push_back(_get_folder().plus_file(row->get_text(0)));
	}
	if (!paths.empty()) {
		_answer("files_selected"_name, paths);
	}
}

void FileDialog::_choose_folder() {
	String path = _get_folder().replace("\\", "/");
	const TreeItem *row = file_tree.call<&Tree::get_selected>();
	if (is_folder(row) && get_row_name(row) != "..") {
		path = path.plus_file(get_row_name(row));
	}
	_answer("dir_selected"_name, path);
}

void FileDialog::_save_file(String p_path) {
	const Vector<String> patterns = _get_patterns();
	const String name = p_path.get_file();
	bool is_valid = patterns.empty();
	for (const String &pattern : patterns) {
		is_valid = is_valid || name.match(pattern);
	}
	if (!is_valid && !_is_combined_filter_selected()) {
		const String ending = patterns[0].trim_prefix("*");
		is_valid = (ending.empty() || ending != patterns[0]) && ending.find("*") < 0 && ending.find("?") < 0;
		if (is_valid) {
			p_path += ending;
			_set_name(get_current_file() + ending);
		}
	}
	if (!is_valid) {
		if (AcceptDialog *dialog = extension_error_dialog.get()) {
			dialog->popup_centered_minsize(Size2(250, 80));
		}
	} else if (directory->file_exists(p_path)) {
		if (ConfirmationDialog *dialog = overwrite_dialog.get()) {
			dialog->set_text(tr("File Exists, Overwrite?"));
			dialog->popup_centered(Size2(200, 80));
		}
	} else {
		_answer("file_selected"_name, p_path);
	}
}

void FileDialog::_action_pressed() {
	if (!directory) {
		return;
	}
	const String path = _get_path_in(_get_folder());
	if (mode == MODE_OPEN_FILES) {
		_choose_files();
	} else if (mode == MODE_SAVE_FILE) {
		// Without a name the path is that of the folder.
		if (!get_current_file().empty()) {
			_save_file(path);
		}
	} else if (mode != MODE_OPEN_DIR && directory->file_exists(path)) {
		_answer("file_selected"_name, path);
	} else if (mode != MODE_OPEN_FILE) {
		_choose_folder();
	}
}

void FileDialog::_save_confirm_pressed() { _answer("file_selected"_name, _get_path_in(_get_folder())); }

void FileDialog::_cancel_pressed() {
	_set_name(String());
	invalidate();
	hide();
}

void FileDialog::_tree_selected() {
	const TreeItem *row = file_tree.call<&Tree::get_selected>();
	if (!row) {
		return;
	}
	_set_name(is_folder(row) ? String() : get_row_name(row));
	if (is_folder(row) && mode == MODE_OPEN_DIR) {
		_set_ok_text("Select This Folder");
	}
	_update_ok();
}

void FileDialog::deselect_items() {
	Tree *tree = file_tree.get();
	if (!tree) {
		return;
	}
	tree->deselect_all();
	if (tree->get_next_selected(nullptr)) {
		return;
	}
	_update_ok();
	if (mode == MODE_OPEN_FILE || mode == MODE_OPEN_FILES) {
		_set_ok_text("Open");
	} else if (mode == MODE_OPEN_DIR) {
		_set_ok_text("Select Current Folder");
	}
}

void FileDialog::_tree_item_activated() {
	const TreeItem *row = file_tree.call<&Tree::get_selected>();
	if (!row || !directory) {
		return;
	}
	if (!is_folder(row)) {
		_action_pressed();
		return;
	}
	directory->change_dir(get_row_name(row));
	if (mode != MODE_SAVE_FILE) {
		_set_name(String());
	}
	// The tree can't change while it tells of the row.
	call_deferred("_update_file_list"_name);
	call_deferred("_update_dir"_name);
}

void FileDialog::_go_up() {
	if (directory) {
		directory->change_dir("..");
	}
	_update_file_list();
	_update_dir();
}

// Stays where it is when there is no such folder.
void FileDialog::_enter_folder(const String &p_dir) {
	if (directory) {
		directory->change_dir(p_dir);
	}
	_set_name(String());
	invalidate();
	_update_dir();
}

void FileDialog::_dir_entered(const String &p_dir) { _enter_folder(p_dir); }
void FileDialog::_select_drive(int p_index) { _enter_folder(drive_option.call<&OptionButton::get_item_text>(p_index)); }

void FileDialog::set_current_dir(const String &p_dir) {
	if (directory) {
		directory->change_dir(p_dir);
	}
	_update_dir();
	invalidate();
}

void FileDialog::set_current_file(const String &p_file) {
	_set_name(p_file);
	_update_dir();
	invalidate();
	const int dot = p_file.rfind(".");
	LineEdit *field = dot < 0 ? nullptr : file_name_edit.get();
	if (field) {
		// Without the extension, to be typed over.
		field->select(0, dot);
		// In a closed dialog it would only take the focus from somebody else.
		if (field->is_visible_in_tree()) {
			field->grab_focus();
		}
	}
}

void FileDialog::set_current_path(const String &p_path) {
	if (p_path.empty()) {
		return;
	}
	const int separator = MAX(p_path.rfind("/"), p_path.rfind("\\"));
	const ObjectGuard guard(this);
	if (separator >= 0) {
		set_current_dir(p_path.substr(0, separator));
	}
	if (guard) {
		set_current_file(p_path.substr(separator + 1));
	}
}

void FileDialog::_make_dir() {
	ConfirmationDialog *dialog = new_folder_dialog.get();
	if (!dialog) {
		return;
	}
	const ChildPart<LineEdit> field = new_folder_name_edit;
	dialog->popup_centered_minsize(Size2(250, 80));
	field.call<&Control::grab_focus>();
}

void FileDialog::_make_dir_confirm() {
	const String name = new_folder_name_edit.call<&LineEdit::get_text>().strip_edges();
	new_folder_name_edit.call<&LineEdit::set_text>(String());
	if (directory && !name.empty() && directory->make_dir(name) == OK) {
		directory->change_dir(name);
		invalidate();
		_rebuild_filter_options();
		_update_dir();
	} else if (AcceptDialog *dialog = new_folder_error_dialog.get()) {
		dialog->popup_centered_minsize(Size2(250, 50));
	}
}

// Gives the name the extension of the selected filter.
void FileDialog::_update_file_name() {
	const int count = filter_option.call<&OptionButton::get_item_count>();
	const int chosen = filter_option.call<&OptionButton::get_selected>() - 1;
	const int filter = chosen == -1 && count == 2 ? 0 : chosen;
	if (filter < 0 || filter >= filters.size() || (chosen >= 0 && (count <= 2 || chosen >= count - 2))) {
		return;
	}
	const String pattern = filters[filter].get_slicec(';', 0).get_slicec(',', 0);
	_set_name(get_current_file().get_basename() + "." + pattern.get_extension().strip_edges().to_lower());
}

void FileDialog::_unhandled_input(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	const InputEventKey *key = cast_to<InputEventKey>(p_event.ptr());
	if (!key || !key->is_pressed() || !is_modal_on_top()) {
		return;
	}
	switch (key->get_scancode()) {
		case KEY_H:
			if (!key->get_control()) {
				return;
			}
			accept_event();
			set_show_hidden_files(!show_hidden_files);
			break;
		case KEY_F5:
			accept_event();
			invalidate();
			break;
		case KEY_BACKSPACE:
			accept_event();
			_dir_entered("..");
			break;
	}
}

void FileDialog::_update_dir() {
	_update_path_title();
	_select_current_drive();
	deselect_items();
}

String FileDialog::get_current_dir() const {
	return title_items.empty() ? String() : title_items[title_items.size() - 1].call<&HVKTitleItem::get_path>();
}

// The last of the leading folders that don't fit, or -1. A button takes 40 pixels beside its text.
int FileDialog::_path_title_overflow_index(const Vector<String> &p_parts) const {
	const Ref<Font> font = get_font("font"_name);
	const int available = to_pixels(path_bar.call<&Control::get_size>().x - 10);
	if (available < 0) {
		return -1;
	}
	const auto get_width = [&](int p_part) { return get_text_size(font, p_parts[p_part]).x + 40; };
	int hidden = -1;
	int sum = 0;
	for (int i = 0; i < p_parts.size(); ++i) {
		sum = to_pixels(get_width(i) + sum);
		while (sum > available && hidden < i) {
			++hidden;
			sum = to_pixels(sum - get_width(hidden));
		}
	}
	return hidden;
}

void FileDialog::_update_path_title() {
	HBoxContainer *box = title_box.get();
	if (!box) {
		return;
	}
	// Whoever hears of nodes that come and go may free the dialog, or what the titles are in.
	const ObjectGuard guard(this);
	const ObjectGuard box_guard(box);
	title_items.clear();
	while (box_guard && box->get_child_count() > 0) {
		Node *old = box->get_child(0);
		// The item may be telling of a click.
		if (SceneTree::get_singleton()) {
			old->queue_free();
			box->remove_child(old);
		} else {
			memdelete(old);
		}
	}
	if (!guard || !box_guard) {
		return;
	}
	const String current = _get_folder();
	Vector<String> parts = current.split("/", false);
	// What comes before the first name, as in "/home" or "//server/share".
	String path;
	while (access == ACCESS_FILESYSTEM && current.substr(path.length(), 1) == "/") {
		path += "/";
	}
	if (parts.empty() && !path.empty()) {
		parts.push_back("/");
		path = String();
	} else if (!parts.empty()) {
		path += parts[0] + (access == ACCESS_FILESYSTEM ? "" : "/");
	}
	for (int i = 0; i < parts.size() && guard && box_guard; ++i) {
		if (i > 0) {
			path += "/" + parts[i];
		}
		HVKTitleItem *item = memnew(HVKTitleItem(this));
		title_items.push_back(ChildPart<HVKTitleItem>(item));
		item->set_title_text(parts[i]);
		item->set_path(path);
		item->attach_menu(this);
		if (!guard || !box_guard) {
			memdelete(item);
			return;
		}
		item->connect("menu_path_pressed"_name, this, "_hvk_change_path_by_title"_name);
		box->add_child(item);
	}
	if (guard) {
		_choose_path_titles();
	}
}

void FileDialog::_choose_path_titles() {
	const int hidden = _path_title_overflow_index(_get_folder().split("/", false));
	// Whoever hears of it may free the dialog.
	const Vector<ChildPart<HVKTitleItem>> items = title_items;
	for (int i = 0; i < items.size(); ++i) {
		items[i].call<&CanvasItem::set_visible>(i > hidden);
	}
}

void FileDialog::_hvk_change_path_by_title(const String &p_path) {
	_set_name(String());
	set_current_dir(p_path);
}

void FileDialog::_hvk_title_edit_focus_enter() {
	title_box.call<&CanvasItem::hide>();
	path_edit.call<&LineEdit::set_text>(get_current_dir());
}

void FileDialog::_hvk_title_edit_focus_exit() {
	title_box.call<&CanvasItem::show>();
	path_edit.call<&LineEdit::set_text>(String());
}

void FileDialog::_hvk_title_edit_text_entered(const String &p_text) {
	const ObjectGuard guard(this);
	_hvk_title_edit_focus_exit();
	path_edit.call<&Control::release_focus>();
	if (guard && DirAccess::exists(p_text)) {
		_hvk_change_path_by_title(p_text);
	}
}
