/*
 * Runs a file dialog on a temporary folder and compares its rows, its signals and its current path
 * with expected texts. FileDialogStage fills the folder, points the dialog at it and has a log
 * write down what the dialog tells. A test calls open(), then selects a row or fills in the name,
 * then calls confirm() and reads the log through take(), which also empties it. A choice that is
 * told closes the dialog, so open() has to come again before the next one; after a refusal it is
 * still open.
 */
#include "scene/gui/popups/file_dialog.h"
#include "scene/gui/popups/hvk_title_item.h"
#include "scene/gui/tree/tree.h"
#include "tests/reports.h"
#include "tests/scene/gui/drawn_control.h"
#include "tests/scene/gui/signal_log.h"
#include "tests/scene/gui/typed_key.h"
#include "tests/temporary_dir.h"

// A dialog in a folder with two others and some files.
struct FileDialogStage : public ActionStage {
	// Stands before path, which is initialised from it: members are set up in the order in which
	// they are declared.
	const TemporaryDir folder;
	const std::string path = folder.native();
	SignalLog *log = add<SignalLog>();
	FileDialog *dialog = add<FileDialog>();

	FileDialogStage() {
		tree->get_root()->set_size(Vector2(1000, 700));
		// As plain text "folder10" would come before "folder9", so the pair shows whether numbers
		// in names are sorted by their value.
		for (const char *name : { "folder10/inner", "folder9", ".hidden" }) {
			std::filesystem::create_directories(folder.native(name));
		}
		for (const char *name : { "a10.txt", "a9.txt", "Photo.PNG", "odd %s;,.txt", ".secret.txt" }) {
			folder.write(name, "x");
		}
		dialog->set_access(FileDialog::ACCESS_FILESYSTEM);
		dialog->set_current_dir(path.c_str());
		for (const char *signal : { "file_selected", "files_selected", "dir_selected" }) {
			log->listen(dialog, signal, true);
		}
	}
	static void flush() { MessageQueue::get_singleton()->flush(); }
	void open(FileDialog::Mode p_mode) {
		dialog->set_mode(p_mode);
		dialog->popup_centered(Size2(900, 500));
		flush();
		Main::draw_frame();
	}
	Tree *list() { return find<Tree>(dialog); }
	// Searches depth first: a child is tested before its own children, and those before its next
	// sibling. The node that is passed in is not tested itself.
	template <typename T>
	static T *find(Node *p_in) {
		for (int i = 0; i < p_in->get_child_count(); ++i) {
			Node *child = p_in->get_child(i);
			T *found = Object::cast_to<T>(child);
			if (found || (found = find<T>(child))) {
				return found;
			}
		}
		return nullptr;
	}
	// Each row ends with a bar, so two folders give "folder9|folder10|" and an empty list gives
	// "".
	std::string get_rows() {
		std::string rows;
		for (TreeItem *row = list()->get_root()->get_children(); row; row = row->get_next()) {
			rows += std::string(row->get_text(0).utf8().get_data()) + "|";
		}
		return rows;
	}
	// Of the dialog's own ones.
	template <typename T>
	T *find_open() {
		for (int i = 0; i < dialog->get_child_count(); ++i) {
			T *child = Object::cast_to<T>(dialog->get_child(i));
			if (child && child->is_visible()) {
				return child;
			}
		}
		return nullptr;
	}
	// By its name.
	void select(const char *p_name) {
		for (TreeItem *row = list()->get_root()->get_children(); row; row = row->get_next()) {
			if (row->get_text(0) == p_name) {
				row->select(0);
			}
		}
		flush();
	}
	void confirm() {
		// Sends the button's signal itself instead of a click, so this works for a disabled
		// button, too.
		dialog->get_ok()->emit_signal("pressed");
		flush();
	}
	// Without the way to the folder.
	std::string take() {
		std::string text = log->take();
		// Repeats because one signal can carry several paths. The folder itself leaves nothing
		// behind its colon, as in "dir_selected:".
		for (size_t at = text.find(path); at != std::string::npos; at = text.find(path)) {
			text.erase(at, path.size());
		}
		return text;
	}
};

TEST(FileDialog, ListsAFolder) {
	FileDialogStage stage;
	FileDialog *dialog = stage.dialog;
	stage.open(FileDialog::MODE_OPEN_FILE);
	// Null adds no filter. Patterns stand before the semicolon and a description after it, so ";"
	// matches no file, while folders are listed regardless. Case counts neither in matching, as
	// *.png finds Photo.PNG, nor in sorting, as "odd" comes before "Photo".
	const struct {
		const char *filter;
		const char *rows;
	} cases[] = {
		{ nullptr, "folder9|folder10|a9.txt|a10.txt|odd %s;,.txt|Photo.PNG|" },
		{ "*.png , *.jpg ; Images", "folder9|folder10|Photo.PNG|" },
		{ ";", "folder9|folder10|" },
	};
	for (const auto &[filter, rows] : cases) {
		dialog->clear_filters();
		if (filter) {
			dialog->add_filter(filter);
		}
		EXPECT_EQ(stage.get_rows(), rows);
	}
	dialog->set_filters({ "*.a", "*.b;B", "*.c", "*.d", "*.e", "*.f" });
	// Found by its place beside the name field. Six filters make eight entries: item 0 sums them
	// up, naming five before the dots, the filters follow from item 1, and one more entry is left.
	OptionButton *filters = Object::cast_to<OptionButton>(dialog->get_line_edit()->get_parent()->get_child(2));
	EXPECT_EQ(filters->get_item_count(), 8);
	EXPECT_EQ(filters->get_item_text(0), "All Recognized (*.a, *.b, *.c, *.d, *.e, ...)");
	EXPECT_EQ(filters->get_item_text(1), "(*.a)");
	EXPECT_EQ(filters->get_item_text(2), "B (*.b)");
	dialog->clear_filters();

	dialog->set_show_hidden_files(true);
	EXPECT_NE(stage.get_rows().find(".secret.txt"), std::string::npos);
	const Button *eye = Object::cast_to<Button>(filters->get_parent()->get_parent()->get_child(0)->get_child(7));
	EXPECT_TRUE(eye->is_pressed());
	dialog->set_show_hidden_files(false);
	EXPECT_FALSE(eye->is_pressed());

	// A name that is no text works, too.
	stage.folder.write("\xff.txt", "x");
	dialog->invalidate();
	// The byte 0xff occurs in no UTF-8 text, so select() can't look this row up by a name; it is
	// the last one.
	TreeItem *last = stage.list()->get_root()->get_children();
	while (last->get_next()) {
		last = last->get_next();
	}
	last->select(0);
	stage.flush();
	stage.confirm();
	EXPECT_NE(stage.log->take(), "");
	dialog->popup();

	// Folders that go away.
	dialog->set_current_dir("folder9");
	EXPECT_EQ(dialog->get_current_dir(), (stage.path + "/folder9/").c_str());
	// This call removes a folder only when it is empty, which folder9 is here.
	std::filesystem::remove(stage.path + "/folder9");
	dialog->invalidate();
	EXPECT_EQ(stage.get_rows(), "");
	// Goes back by the whole path. After that the missing folder is refused and the current one
	// stays.
	dialog->set_current_dir(stage.path.c_str());
	dialog->set_current_dir("folder9");
	EXPECT_EQ(dialog->get_current_dir(), (stage.path + "/").c_str());

	const Silence silence;
	// Set by name, since the properties take bare numbers, also ones that stand for no mode or
	// access.
	dialog->set("mode", 5);
	dialog->set("access", 3);
	EXPECT_EQ(dialog->get_mode(), FileDialog::MODE_OPEN_FILE);
	EXPECT_EQ(dialog->get_access(), FileDialog::ACCESS_FILESYSTEM);
}

TEST(FileDialog, TellsWhatWasChosen) {
	FileDialogStage stage;
	FileDialog *dialog = stage.dialog;
	using enum FileDialog::Mode;
	// A null row or name skips that step. An empty "told" means that nothing may be sent and the
	// dialog has to stay open: "gone.txt" can't be opened, while "new" can be saved without being
	// there.
	const struct {
		FileDialog::Mode mode;
		const char *row;
		const char *name;
		const char *told;
	} cases[] = {
		{ MODE_OPEN_FILE, "a9.txt", nullptr, "file_selected:/a9.txt" },
		{ MODE_OPEN_FILE, nullptr, "odd %s;,.txt", "file_selected:/odd %s;,.txt" },
		{ MODE_OPEN_FILE, nullptr, "gone.txt", "" },
		{ MODE_OPEN_FILE, "folder9", nullptr, "" },
		{ MODE_OPEN_DIR, nullptr, nullptr, "dir_selected:" },
		{ MODE_OPEN_DIR, "folder10", nullptr, "dir_selected:/folder10" },
		{ MODE_OPEN_ANY, "a9.txt", nullptr, "file_selected:/a9.txt" },
		{ MODE_OPEN_ANY, "folder10", nullptr, "dir_selected:/folder10" },
		{ MODE_OPEN_FILES, "a10.txt", nullptr, "files_selected:[/a10.txt]" },
		{ MODE_SAVE_FILE, nullptr, "", "" },
		{ MODE_SAVE_FILE, nullptr, "new", "file_selected:/new" },
	};
	for (const auto &[mode, row, name, told] : cases) {
		dialog->set_current_file("");
		stage.open(mode);
		// Several rows can be selected in this mode, and one that is left selected would be told
		// along with the wanted one.
		if (mode == MODE_OPEN_FILES) {
			stage.list()->deselect_all();
		}
		if (row) {
			stage.select(row);
		}
		// Tests for null and not for emptiness: "" is typed, too, and has to be refused.
		if (name) {
			dialog->get_line_edit()->set_text(name);
		}
		stage.confirm();
		EXPECT_EQ(stage.take(), told) << mode << " " << (row ? row : "");
		EXPECT_EQ(dialog->is_visible(), !*told);
	}

	// Whoever hears of it may free the dialog.
	stage.open(MODE_OPEN_DIR);
	// The pointer is dead once the handler has freed the dialog, but its id can still be looked
	// up.
	const ObjectID id = dialog->get_instance_id();
	stage.log->on_signal = [&](const String &) { memdelete(dialog); };
	const Silence silence;
	stage.confirm();
	EXPECT_EQ(ObjectDB::get_instance(id), nullptr);
}

TEST(FileDialog, ChecksWhatIsSaved) {
	FileDialogStage stage;
	FileDialog *dialog = stage.dialog;
	dialog->add_filter("*.txt, *.md ; Texts");
	// Returns "" both when a name is refused and when the dialog asks before it overwrites a file.
	const auto save = [&](const char *p_name) {
		dialog->get_line_edit()->set_text(p_name);
		stage.confirm();
		return stage.take();
	};
	// The name that is proposed stays.
	dialog->set_current_path((stage.path + "/proposed.md").c_str());
	stage.open(FileDialog::MODE_SAVE_FILE);
	EXPECT_EQ(dialog->get_current_file(), "proposed.md");
	EXPECT_EQ(save("a"), "file_selected:/a.txt");
	stage.open(FileDialog::MODE_SAVE_FILE);
	// An ending has to match in case here, unlike in the list, so the first pattern's ".txt" is
	// put behind ".TXT".
	EXPECT_EQ(save("b.TXT"), "file_selected:/b.TXT.txt");
	stage.open(FileDialog::MODE_SAVE_FILE);
	// The ending is added before the look for an existing file: "a9" becomes a9.txt, which is
	// there, so nothing is told until the question is confirmed.
	EXPECT_EQ(save("a9"), "");
	stage.find_open<ConfirmationDialog>()->get_ok()->emit_signal("pressed");
	EXPECT_EQ(stage.take(), "file_selected:/a9.txt");
	EXPECT_FALSE(dialog->is_visible());
	stage.folder.write("folder9/c.txt", "x");
	stage.open(FileDialog::MODE_SAVE_FILE);
	EXPECT_EQ(save("folder9/c"), "");
	stage.find_open<ConfirmationDialog>()->get_ok()->emit_signal("pressed");
	EXPECT_EQ(stage.take(), "file_selected:/folder9/c.txt");
	stage.open(FileDialog::MODE_SAVE_FILE);
	dialog->set_current_dir((stage.path + "/folder10").c_str());
	// A whole path wins over the current folder, which is folder10 at this point.
	EXPECT_EQ(save((stage.path + "/folder9/whole").c_str()), "file_selected:/folder9/whole.txt");
	EXPECT_EQ(dialog->get_current_path(), (stage.path + "/folder9/whole.txt").c_str());
	dialog->set_current_dir(stage.path.c_str());
	dialog->add_filter("*.png");
	stage.open(FileDialog::MODE_SAVE_FILE);
	// With two filters no ending is added, so a.jpg is refused instead of becoming a.jpg.txt. The
	// dialog stays open for the next name.
	EXPECT_EQ(save("a.jpg"), "");
	EXPECT_EQ(save("a.png"), "file_selected:/a.png");
	// Only an ending can be added.
	dialog->set_filters({ "level_*.json" });
	stage.open(FileDialog::MODE_SAVE_FILE);
	EXPECT_EQ(save("a"), "");
	EXPECT_EQ(save("level_3.json"), "file_selected:/level_3.json");
	dialog->set_current_file("a.png");
	dialog->set_filters({ "*.Jpg" });
	// Replaces the ending by the filter's one in lower case: a.png and *.Jpg give a.jpg.
	dialog->call("_update_file_name");
	EXPECT_EQ(dialog->get_current_file(), "a.jpg");
}

TEST(FileDialog, GoesThroughFolders) {
	FileDialogStage stage;
	FileDialog *dialog = stage.dialog;
	stage.open(FileDialog::MODE_OPEN_FILE);
	stage.select("folder10");
	stage.list()->emit_signal("item_activated");
	stage.flush();
	EXPECT_EQ(stage.get_rows(), "inner|");
	const String inside = dialog->get_current_dir();
	dialog->call("_unhandled_input", make_key("back"));
	EXPECT_EQ(dialog->get_current_dir(), (stage.path + "/").c_str());
	dialog->call("_go_up");
	// Keeps the text up to and including the last slash: "/x/y" gives "/x/".
	EXPECT_EQ(dialog->get_current_dir(), stage.path.substr(0, stage.path.rfind('/') + 1).c_str());

	// The path has a button for each folder, and menus of what is in them.
	dialog->set_current_dir(inside);
	HBoxContainer *titles = Object::cast_to<HBoxContainer>(stage.find<HVKTitleItem>(dialog)->get_parent());
	// The last title is folder10 itself, so the one before it belongs to the stage's folder.
	HVKTitleItem *item = Object::cast_to<HVKTitleItem>(titles->get_child(titles->get_child_count() - 2));
	EXPECT_EQ(item->get_path(), (stage.path + "/").c_str());
	Button *arrow = Object::cast_to<Button>(item->get_child(1));
	// Sending the signal doesn't toggle the button, so its state is set first.
	arrow->set_pressed(true);
	arrow->emit_signal("pressed");
	PopupMenu *menu = stage.find_open<PopupMenu>();
	EXPECT_EQ(menu->get_item_count(), 2);
	EXPECT_EQ(dialog->get_current_dir(), inside);
	const ObjectID menu_id = menu->get_instance_id();
	menu->activate_item(0);
	EXPECT_EQ(dialog->get_current_dir(), (stage.path + "/folder9/").c_str());
	// The menu is freed with a delay, which two steps cover.
	stage.step();
	stage.step();
	EXPECT_EQ(ObjectDB::get_instance(menu_id), nullptr);

	// A copy has menus of its own.
	Node *copy = dialog->duplicate();
	dialog->get_parent()->add_child(copy);
	stage.step();
	EXPECT_EQ(copy->get_child_count(), dialog->get_child_count());
	memdelete(copy);

	LineEdit *field = Object::cast_to<LineEdit>(titles->get_parent()->get_child(1));
	field->grab_focus();
	EXPECT_EQ(field->get_text(), dialog->get_current_dir());
	EXPECT_FALSE(titles->is_visible());
	// The first path leads back into folder10. The second names no folder and changes nothing, but
	// the buttons return, too.
	for (const char *typed : { "/folder10", "/gone" }) {
		field->emit_signal("text_entered", String((stage.path + typed).c_str()));
		EXPECT_EQ(dialog->get_current_dir(), inside);
		EXPECT_TRUE(titles->is_visible());
	}
	dialog->set_current_dir("/");
	EXPECT_EQ(dialog->get_current_dir(), "/");

	dialog->set_current_dir(stage.path.c_str());
	// The first name makes a folder and enters it. The file written there at the end of each round
	// then stands in the way of "a9.txt", and "" names nothing, so the folder stays the same.
	for (const char *folder : { "made here", "a9.txt", "" }) {
		dialog->call("_make_dir");
		LineEdit *name = stage.find<LineEdit>(stage.find_open<ConfirmationDialog>());
		EXPECT_TRUE(name->has_focus());
		name->set_text(folder);
		name->emit_signal("text_entered", folder);
		EXPECT_EQ(dialog->get_current_dir(), (stage.path + "/made here/").c_str());
		stage.folder.write("made here/a9.txt", "x");
	}
}

TEST(FileDialog, OpensAgainAsThingsAre) {
	FileDialogStage stage;
	FileDialog *dialog = stage.dialog;
	stage.open(FileDialog::MODE_OPEN_FILE);
	EXPECT_TRUE(dialog->get_ok()->is_disabled());
	dialog->hide();
	stage.folder.write("new.txt", "x");
	stage.open(FileDialog::MODE_SAVE_FILE);
	EXPECT_FALSE(dialog->get_ok()->is_disabled());
	EXPECT_NE(stage.get_rows().find("new.txt"), std::string::npos);

	// However long the path is.
	const float width = dialog->get_size().x;
	const std::string name(24, 'n');
	std::filesystem::create_directories(stage.path + "/" + name + "/" + name);
	dialog->set_current_dir((stage.path + "/" + name + "/" + name).c_str());
	stage.flush();
	EXPECT_EQ(dialog->get_size().x, width);
	const Control *titles = stage.find<HVKTitleItem>(dialog)->get_parent_control();
	// Counts from the end: 1 is the current folder's title and 2 its parent's, which has no room
	// at a width of 900 but fits at 1000.
	const auto is_shown = [titles](int p_from_end) {
		return Object::cast_to<Control>(titles->get_child(titles->get_child_count() - p_from_end))->is_visible();
	};
	EXPECT_FALSE(is_shown(2));
	dialog->set_size(Size2(1000, 500));
	stage.flush();
	EXPECT_TRUE(is_shown(2));
}
