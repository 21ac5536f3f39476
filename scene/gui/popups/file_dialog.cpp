#include "scene/gui/popups/file_dialog.h"

#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/popups/hvk_title_item.h"
#include "scene/gui/tree/tree.h"

struct FileDialogMode {
	const char *ok;
	const char *title;
	bool makes_folders;
};
// By `FileDialog::Mode`.
static constexpr FileDialogMode MODES[] = {
	{ "Open", "Open a File", false },
	{ "Open", "Open File(s)", false },
	{ "Select Current Folder", "Open a Directory", true },
	{ "Open", "Open a File or Directory", true },
	{ "Save", "Save a File", true },
};

// As wide as the dialog lets it be, however long the path is.
class PathBar final : public HBoxContainer {
	Size2 get_minimum_size() const override { return Size2(0, HBoxContainer::get_minimum_size().y); }
};

template <typename T, typename Made = T>
static T *add_part(Node *p_to, ChildPart<T> &r_part) {
	T *part = memnew(Made);
	r_part = ChildPart<T>(part);
	p_to->add_child(part);
	return part;
}

static void add_label(Node *p_to, const String &p_text = String()) {
	Label *label = memnew(Label);
	label->set_text(p_text);
	p_to->add_child(label);
}

FileDialog::FileDialog() {
	add_part(this, main_box);
	set_title(tr(MODES[mode].title));
	_make_toolbar();
	_make_list();
	directory = DirAccess::create(DirAccess::ACCESS_RESOURCES);
	_rebuild_drive_list();
	connect("confirmed"_name, this, "_action_pressed"_name);
	_make_dialogs();
	_rebuild_filter_options();
	_update_dir();
	set_hide_on_ok(false);
}

ToolButton *FileDialog::_add_tool_button(Control *p_to, const String &p_tooltip) {
	ToolButton *button = memnew(ToolButton);
	button->set_tooltip(p_tooltip);
	p_to->add_child(button);
	return button;
}

void FileDialog::_make_toolbar() {
	HBoxContainer *toolbar = memnew(HBoxContainer);
	main_box.get()->add_child(toolbar);
	ToolButton *up = _add_tool_button(toolbar, tr("Go to parent folder."));
	up_button = ChildPart<ToolButton>(up);
	up->connect("pressed"_name, this, "_go_up"_name);
	add_part(toolbar, drive_option)->connect("item_selected"_name, this, "_select_drive"_name);
	add_label(toolbar);

	HBoxContainer *bar = add_part<HBoxContainer, PathBar>(toolbar, path_bar);
	bar->connect("resized"_name, this, "_choose_path_titles"_name);
	bar->set_clip_contents(true);
	bar->set_custom_minimum_size(Size2(350, 0));
	bar->set_h_size_flags(SIZE_EXPAND_FILL);
	bar->set_draw_background(true);
	bar->set_background_color(Color::html("#242424"));
	add_part(bar, title_box)->add_constant_override("separation"_name, 0);
	LineEdit *path = add_part(bar, path_edit);
	path->set_custom_minimum_size(Size2(10, 0));
	path->set_h_size_flags(SIZE_EXPAND_FILL);
	path->connect("focus_entered"_name, this, "_hvk_title_edit_focus_enter"_name);
	path->connect("focus_exited"_name, this, "_hvk_title_edit_focus_exit"_name);
	path->connect("text_entered"_name, this, "_hvk_title_edit_text_entered"_name);
	add_label(toolbar);

	LineEdit *search = add_part(toolbar, search_edit);
	search->set_custom_minimum_size(Size2(200, 0));
	search->connect("text_entered"_name, this, "_dir_entered"_name);
	ToolButton *refresh = _add_tool_button(toolbar, tr("Refresh files."));
	refresh_button = ChildPart<ToolButton>(refresh);
	refresh->connect("pressed"_name, this, "_update_file_list"_name);
	ToolButton *hidden = _add_tool_button(toolbar, tr("Toggle the visibility of hidden files."));
	hidden_button = ChildPart<ToolButton>(hidden);
	hidden->set_toggle_mode(true);
	hidden->connect("toggled"_name, this, "set_show_hidden_files"_name);
	Button *new_folder = add_part(toolbar, new_folder_button);
	new_folder->set_text(tr("Create Folder"));
	new_folder->connect("pressed"_name, this, "_make_dir"_name);
}

void FileDialog::_make_list() {
	Tree *tree = memnew(Tree);
	file_tree = ChildPart<Tree>(tree);
	tree->set_hide_root(true);
	main_box.get()->add_captioned_child(tr("Directories & Files:"), tree, true);
	// The tree is in the middle of its work when it tells.
	tree->connect("multi_selected"_name, this, "_tree_multi_selected"_name, Vector<Variant>(), CONNECT_DEFERRED);
	tree->connect("cell_selected"_name, this, "_tree_selected"_name, Vector<Variant>(), CONNECT_DEFERRED);
	tree->connect("item_activated"_name, this, "_tree_item_activated"_name);
	tree->connect("nothing_selected"_name, this, "deselect_items"_name);

	HBoxContainer *row = add_part(main_box.get(), file_row);
	add_label(row, tr("File:"));
	LineEdit *name = add_part(row, file_name_edit);
	name->set_stretch_ratio(4);
	name->set_h_size_flags(SIZE_EXPAND_FILL);
	name->connect("text_entered"_name, this, "_file_entered"_name);
	OptionButton *filter = add_part(row, filter_option);
	filter->set_stretch_ratio(3);
	filter->set_h_size_flags(SIZE_EXPAND_FILL);
	filter->set_clip_text(true);
	filter->connect("item_selected"_name, this, "_filter_selected"_name);
}

void FileDialog::_make_dialogs() {
	ConfirmationDialog *overwrite = add_part(this, overwrite_dialog);
	overwrite->set_as_toplevel(true);
	overwrite->connect("confirmed"_name, this, "_save_confirm_pressed"_name);

	ConfirmationDialog *new_folder = add_part(this, new_folder_dialog);
	new_folder->set_title(tr("Create Folder"));
	VBoxContainer *content = memnew(VBoxContainer);
	new_folder->add_child(content);
	LineEdit *name = memnew(LineEdit);
	new_folder_name_edit = ChildPart<LineEdit>(name);
	content->add_captioned_child(tr("Name:"), name);
	new_folder->register_text_enter(name);
	new_folder->connect("confirmed"_name, this, "_make_dir_confirm"_name);

	add_part(this, new_folder_error_dialog)->set_text(tr("Could not create folder."));
	add_part(this, extension_error_dialog)->set_text(tr("Must use a valid extension."));
}

void FileDialog::set_mode(Mode p_mode) {
	FAIL_INDEX((int)p_mode, 5);
	mode = p_mode;
	_set_ok_text(MODES[mode].ok);
	if (mode_overrides_title) {
		set_title(tr(MODES[mode].title));
	}
	new_folder_button.call<&CanvasItem::set_visible>(MODES[mode].makes_folders);
	file_tree.call<&Tree::set_select_mode>(mode == MODE_OPEN_FILES ? Tree::SELECT_MULTI : Tree::SELECT_SINGLE);
	_update_ok();
}

void FileDialog::set_access(Access p_access) {
	FAIL_INDEX(p_access, 3);
	if (p_access == access) {
		return;
	}
	constexpr DirAccess::AccessKind KINDS[] = { DirAccess::ACCESS_RESOURCES, DirAccess::ACCESS_USERDATA, DirAccess::ACCESS_FILESYSTEM };
	directory = DirAccess::create(KINDS[p_access]);
	access = p_access;
	_rebuild_drive_list();
	invalidate();
	_rebuild_filter_options();
	_update_dir();
}

void FileDialog::_rebuild_drive_list() {
	OptionButton *drives = drive_option.get();
	if (!drives) {
		return;
	}
	const int count = directory && access == ACCESS_FILESYSTEM ? directory->get_drive_count() : 0;
	drives->clear();
	drives->set_visible(count > 0);
	for (int i = 0; i < count; ++i) {
		drives->add_item(directory->get_drive(i));
	}
	_select_current_drive();
}

void FileDialog::_select_current_drive() {
	OptionButton *drives = drive_option.get();
	if (drives && directory && drives->is_visible() && drives->get_item_count() > 0) {
		drives->select(directory->get_current_drive());
	}
}

void FileDialog::set_filters(const Vector<String> &p_filters) {
	filters = p_filters;
	_rebuild_filter_options();
	invalidate();
}

void FileDialog::add_filter(const String &p_filter) {
	filters.push_back(p_filter);
	_rebuild_filter_options();
	invalidate();
}

static String get_pattern_part(const String &p_filter) { return p_filter.get_slicec(';', 0).strip_edges(); }

void FileDialog::_rebuild_filter_options() {
	constexpr int MAX_NAMED = 5;
	OptionButton *options = filter_option.get();
	if (!options) {
		return;
	}
	options->clear();
	if (filters.size() > 1) {
		String all;
		for (int i = 0; i < MIN(filters.size(), MAX_NAMED); ++i) {
			all += (i > 0 ? ", " : "") + get_pattern_part(filters[i]);
		}
		options->add_item(tr("All Recognized") + " (" + all + (filters.size() > MAX_NAMED ? ", ...)" : ")"));
	}
	for (const String &filter : filters) {
		const int separator = filter.find(";");
		const String description = separator < 0 ? String() : filter.substr(separator + 1).strip_edges();
		options->add_item((description.empty() ? String() : tr(description) + " ") + "(" + get_pattern_part(filter) + ")");
	}
	options->add_item(tr("All Files (*)"));
}

bool FileDialog::_is_combined_filter_selected() const {
	return filters.size() > 1 && filter_option.call<&OptionButton::get_selected>() == 0;
}

// Empty where every name is right.
Vector<String> FileDialog::_get_patterns() const {
	const int chosen = filter_option.call<&OptionButton::get_selected>() - (filters.size() > 1);
	Vector<String> patterns;
	for (int i = 0; i < filters.size(); ++i) {
		if (i == chosen || _is_combined_filter_selected()) {
			for (const String &pattern : get_pattern_part(filters[i]).split(",")) {
				patterns.push_back(pattern.strip_edges());
			}
		}
	}
	return patterns;
}

void FileDialog::set_show_hidden_files(bool p_show) {
	show_hidden_files = p_show;
	if (ToolButton *eye = hidden_button.get()) {
		eye->set_block_signals(true);
		eye->set_pressed(p_show);
		eye->set_block_signals(false);
	}
	invalidate();
}

void FileDialog::invalidate() {
	needs_refresh = !is_visible_in_tree();
	if (!needs_refresh) {
		_update_file_list();
	}
}

TreeItem *FileDialog::_add_row(const String &p_name, bool p_is_dir) {
	Tree *tree = file_tree.get();
	TreeItem *row = tree->create_item(tree->get_root());
	row->set_text(0, p_name);
	Dictionary entry;
	entry["name"] = p_name;
	entry["dir"] = p_is_dir;
	row->set_metadata(0, entry);
	return row;
}

void FileDialog::_update_file_list() {
	Tree *tree = file_tree.get();
	if (!tree || !directory) {
		return;
	}
	tree->clear();
	tree->scroll_to_top();
	if (tree->get_root()) {
		return;
	}
	tree->create_item();

	const String search = search_edit.call<&LineEdit::get_text>().to_lower();
	Vector<String> folders;
	Vector<String> files;
	directory->list_dir_begin();
	for (String name = directory->get_next(); !name.empty(); name = directory->get_next()) {
		const bool is_shown = name != "." && name != ".." && (search.empty() || name.to_lower().find(search) >= 0) &&
				(show_hidden_files || !directory->current_is_hidden_entry());
		if (is_shown) {
			(directory->current_is_dir() ? folders : files).push_back(name);
		}
	}
	folders.sort_custom<FileNameOrder>();
	files.sort_custom<FileNameOrder>();

	const Ref<Texture> icon = get_icon("folder"_name);
	const Color icon_color = get_color("folder_icon_modulate"_name);
	for (const String &name : folders) {
		TreeItem *row = _add_row(name, true);
		row->set_icon(0, icon);
		row->set_icon_modulate(0, icon_color);
	}
	const Vector<String> patterns = _get_patterns();
	const Color disabled = get_color("files_disabled"_name);
	const String chosen_name = get_current_file();
	TreeItem *chosen = nullptr;
	for (const String &name : files) {
		int match = 0;
		while (match < patterns.size() && !name.matchn(patterns[match])) {
			++match;
		}
		if (match == patterns.size() && match > 0) {
			continue;
		}
		TreeItem *row = _add_row(name, false);
		if (mode == MODE_OPEN_DIR) {
			row->set_custom_color(0, disabled);
			row->set_selectable(0, false);
		}
		if (name == chosen_name || (match < patterns.size() && name == patterns[match])) {
			chosen = row;
		}
	}
	if (chosen) {
		chosen->select(0);
	} else {
		_select_first_row();
	}
}

void FileDialog::_select_first_row() {
	Tree *tree = file_tree.get();
	TreeItem *first = tree->get_root()->get_children();
	if (!first) {
		return;
	}
	// The name to save under must not become that of some file by itself.
	tree->set_block_signals(mode == MODE_SAVE_FILE);
	const ObjectGuard guard(tree);
	first->select(0);
	if (guard) {
		tree->set_block_signals(false);
		_update_ok();
	}
}

void FileDialog::_apply_colors() {
	const Color normal = get_color("font_color"_name, "ToolButton"_name);
	const Color hover = get_color("font_color_hover"_name, "ToolButton"_name);
	const Color pressed = get_color("font_color_pressed"_name, "ToolButton"_name);
	for (const ChildPart<ToolButton> &button : { up_button, refresh_button, hidden_button }) {
		button.call<&Control::add_color_override>("icon_color_normal"_name, normal);
		button.call<&Control::add_color_override>("icon_color_hover"_name, hover);
		button.call<&Control::add_color_override>("icon_color_pressed"_name, pressed);
	}
}

void FileDialog::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			up_button.call<&Button::set_button_icon>(get_icon("parent_folder"_name));
			refresh_button.call<&Button::set_button_icon>(get_icon("reload"_name));
			hidden_button.call<&Button::set_button_icon>(get_icon("toggle_hidden"_name));
			_apply_colors();
			break;
		case NOTIFICATION_THEME_CHANGED: _apply_colors(); break;
		case NOTIFICATION_POPUP_HIDE:
			set_process_unhandled_input(false);
			// Files come and go meanwhile, the one that was just saved among them.
			needs_refresh = true;
			break;
	}
}

void FileDialog::_after_popup() {
	const ObjectGuard guard(this);
	ConfirmationDialog::_after_popup();
	if (guard && needs_refresh) {
		needs_refresh = false;
		_update_file_list();
	}
	Control *focused = !guard ? nullptr : mode == MODE_SAVE_FILE ? file_name_edit.get() : static_cast<Control *>(file_tree.get());
	if (focused) {
		focused->grab_focus();
	}
	if (!guard) {
		return;
	}
	set_process_unhandled_input(true);
	if (mode == MODE_OPEN_DIR) {
		deselect_items();
	}
	file_row.call<&CanvasItem::set_visible>(mode != MODE_OPEN_DIR);
	if (guard) {
		_update_path_title();
	}
}

void FileDialog::_bind_methods() {
	ClassDB::bind_method({ "_unhandled_input" }, &FileDialog::_unhandled_input);
	ClassDB::bind_method({ "_tree_multi_selected" }, &FileDialog::_tree_multi_selected);
	ClassDB::bind_method({ "_tree_selected" }, &FileDialog::_tree_selected);
	ClassDB::bind_method({ "_tree_item_activated" }, &FileDialog::_tree_item_activated);
	ClassDB::bind_method({ "_dir_entered" }, &FileDialog::_dir_entered);
	ClassDB::bind_method({ "_file_entered" }, &FileDialog::_file_entered);
	ClassDB::bind_method({ "_action_pressed" }, &FileDialog::_action_pressed);
	ClassDB::bind_method({ "_cancel_pressed" }, &FileDialog::_cancel_pressed);
	ClassDB::bind_method({ "_filter_selected" }, &FileDialog::_filter_selected);
	ClassDB::bind_method({ "_save_confirm_pressed" }, &FileDialog::_save_confirm_pressed);
	ClassDB::bind_method({ "clear_filters" }, &FileDialog::clear_filters);
	ClassDB::bind_method({ "add_filter", "filter" }, &FileDialog::add_filter);
	ClassDB::bind_method({ "set_filters", "filters" }, &FileDialog::set_filters);
	ClassDB::bind_method({ "get_filters" }, &FileDialog::get_filters);
	ClassDB::bind_method({ "get_current_dir" }, &FileDialog::get_current_dir);
	ClassDB::bind_method({ "get_current_file" }, &FileDialog::get_current_file);
	ClassDB::bind_method({ "get_current_path" }, &FileDialog::get_current_path);
	ClassDB::bind_method({ "set_current_dir", "dir" }, &FileDialog::set_current_dir);
	ClassDB::bind_method({ "set_current_file", "file" }, &FileDialog::set_current_file);
	ClassDB::bind_method({ "set_current_path", "path" }, &FileDialog::set_current_path);
	ClassDB::bind_method({ "set_mode_overrides_title", "override" }, &FileDialog::set_mode_overrides_title);
	ClassDB::bind_method({ "is_mode_overriding_title" }, &FileDialog::is_mode_overriding_title);
	ClassDB::bind_method({ "set_mode", "mode" }, &FileDialog::set_mode);
	ClassDB::bind_method({ "get_mode" }, &FileDialog::get_mode);
	ClassDB::bind_method({ "get_vbox" }, &FileDialog::get_vbox);
	ClassDB::bind_method({ "get_line_edit" }, &FileDialog::get_line_edit);
	ClassDB::bind_method({ "set_access", "access" }, &FileDialog::set_access);
	ClassDB::bind_method({ "get_access" }, &FileDialog::get_access);
	ClassDB::bind_method({ "set_show_hidden_files", "show" }, &FileDialog::set_show_hidden_files);
	ClassDB::bind_method({ "is_showing_hidden_files" }, &FileDialog::is_showing_hidden_files);
	ClassDB::bind_method({ "_select_drive" }, &FileDialog::_select_drive);
	ClassDB::bind_method({ "_make_dir" }, &FileDialog::_make_dir);
	ClassDB::bind_method({ "_make_dir_confirm" }, &FileDialog::_make_dir_confirm);
	ClassDB::bind_method({ "_update_file_name" }, &FileDialog::_update_file_name);
	ClassDB::bind_method({ "_update_file_list" }, &FileDialog::_update_file_list);
	ClassDB::bind_method({ "_update_dir" }, &FileDialog::_update_dir);
	ClassDB::bind_method({ "_choose_path_titles" }, &FileDialog::_choose_path_titles);
	ClassDB::bind_method({ "_go_up" }, &FileDialog::_go_up);
	ClassDB::bind_method({ "deselect_items" }, &FileDialog::deselect_items);
	ClassDB::bind_method({ "_hvk_title_edit_focus_enter" }, &FileDialog::_hvk_title_edit_focus_enter);
	ClassDB::bind_method({ "_hvk_title_edit_focus_exit" }, &FileDialog::_hvk_title_edit_focus_exit);
	ClassDB::bind_method({ "_hvk_title_edit_text_entered" }, &FileDialog::_hvk_title_edit_text_entered);
	ClassDB::bind_method({ "_hvk_change_path_by_title" }, &FileDialog::_hvk_change_path_by_title);
	ClassDB::bind_method({ "invalidate" }, &FileDialog::invalidate);

	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "mode_overrides_title"), "set_mode_overrides_title", "is_mode_overriding_title");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "mode", PROPERTY_HINT_ENUM, "Open File,Open Files,Open Folder,Open Any,Save"), "set_mode",
			"get_mode");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "access", PROPERTY_HINT_ENUM, "Resources,User data,File system"), "set_access", "get_access");
	BIND_PROPERTY(PropertyInfo(Variant::POOL_STRING_ARRAY, "filters"), "set_filters", "get_filters");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "show_hidden_files"), "set_show_hidden_files", "is_showing_hidden_files");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "current_dir"), "set_current_dir", "get_current_dir");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "current_file"), "set_current_file", "get_current_file");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "current_path"), "set_current_path", "get_current_path");

	BIND_SIGNAL(MethodInfo("file_selected", PropertyInfo(Variant::STRING, "path")));
	BIND_SIGNAL(MethodInfo("files_selected", PropertyInfo(Variant::POOL_STRING_ARRAY, "paths")));
	BIND_SIGNAL(MethodInfo("dir_selected", PropertyInfo(Variant::STRING, "dir")));

	BIND_ENUM_CONSTANT(MODE_OPEN_FILE);
	BIND_ENUM_CONSTANT(MODE_OPEN_FILES);
	BIND_ENUM_CONSTANT(MODE_OPEN_DIR);
	BIND_ENUM_CONSTANT(MODE_OPEN_ANY);
	BIND_ENUM_CONSTANT(MODE_SAVE_FILE);
	BIND_ENUM_CONSTANT(ACCESS_RESOURCES);
	BIND_ENUM_CONSTANT(ACCESS_USERDATA);
	BIND_ENUM_CONSTANT(ACCESS_FILESYSTEM);
}
