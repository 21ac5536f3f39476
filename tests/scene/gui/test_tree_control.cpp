/*
 * Runs a Tree with simulated clicks, keys and direct calls and compares what it reports, selects,
 * measures and draws. A stage builds the same five rows for each test with fixed fonts and
 * margins, so positions can be written as plain numbers. Signals end up as text in two logs, whose
 * take() hands the text over and empties it, so a check covers just what came since the last one.
 * Where a redraw is needed, draw() asks for one and flushes the message queue to get it.
 */
#include "scene/gui/styles/style_box_texture.h"
#include "scene/gui/tree/tree.h"
#include "tests/headless_os.h"
#include "tests/reports.h"
#include "tests/scene/gui/drawn_control.h"
#include "tests/scene/gui/signal_log.h"

// Writes down the signals about a cell.
class CellLog : public Node {
	OBJECT_CLASS(CellLog, Node);

	// Serves both signals that bring an item, a column and a value. The value is the new state for
	// multi_selected ("a0:True ") and the button's id for button_pressed ("b0:7 ").
	void _told(Object *p_item, int p_column, const Variant &p_value) {
		const TreeItem *item = cast_to<TreeItem>(p_item);
		text += std::string(item ? item->get_text(0).utf8().get_data() : "none") + std::to_string(p_column) + ":" +
				String(p_value).utf8().get_data() + " ";
	}

protected:
	static void _bind_methods() { ClassDB::bind_method({ "_told" }, &CellLog::_told); }

public:
	std::string text;
	std::string take() { return std::exchange(text, std::string()); }
};

// Rows are 28 high, levels 10 apart. Below the root: a (with a child x), b, c.
struct TreeStage : public ActionStage {
	SignalLog *log = add<SignalLog>();
	CellLog *cells = add<CellLog>();
	Tree *tree_control = add<Tree>();
	// Not owned: the items belong to the tree, and a pointer dangles once its item or a parent of
	// it is deleted.
	TreeItem *root = nullptr, *a = nullptr, *x = nullptr, *b = nullptr, *c = nullptr;

	// Five rows of 28 take 140 of the 200 pixels, which leaves y = 190 for clicks below them.
	// Columns share the 300 pixels evenly: x = 200 is column 1 of two, x = 150 is column 1 of
	// three.
	explicit TreeStage(Tree::SelectMode p_mode = Tree::SELECT_SINGLE, int p_columns = 1) {
		const Ref<Font> font(memnew(BlockFont));
		tree_control->add_font_override("font", font);
		for (int i = 0; i < tree_control->get_child_count(); ++i) {
			if (Control *part = Object::cast_to<Control>(tree_control->get_child(i))) {
				part->add_font_override("font", font);
			}
		}
		for (const char *box : { "bg", "button_pressed", "title_button_normal", "custom_button" }) {
			tree_control->add_stylebox_override(box, make_box(0));
		}
		for (const auto &[name, value] : { std::pair("vseparation", 4), std::pair("hseparation", 4), std::pair("item_margin", 10) }) {
			tree_control->add_constant_override(name, value);
		}
		tree_control->set_size(Size2(300, 200));
		tree_control->set_select_mode(p_mode);
		tree_control->set_columns(p_columns);
		for (const char *signal : { "item_selected", "cell_selected", "item_edited", "item_checked", "item_activated", "nothing_selected",
					 "item_double_clicked" }) {
			log->listen(tree_control, signal);
		}
		// The flag adds the arguments to the entry, as in "column_title_pressed:0", and "folded"
		// is written in place of the signal's name.
		log->listen(tree_control, "item_collapsed", true, "folded");
		log->listen(tree_control, "column_title_pressed", true);
		tree_control->connect("multi_selected", cells, "_told");
		tree_control->connect("button_pressed", cells, "_told");
		fill();
		draw();
	}
	// Without a parent the first item becomes the root and later ones go below it, so fill() has
	// to make the root first.
	TreeItem *make(const char *p_text, TreeItem *p_parent = nullptr) {
		TreeItem *item = tree_control->create_item(p_parent);
		item->set_text(0, p_text);
		return item;
	}
	void fill() {
		root = make("root");
		a = make("a");
		x = make("x", a);
		b = make("b");
		c = make("c");
	}
	void draw() {
		tree_control->update();
		MessageQueue::get_singleton()->flush();
	}
	void act(const char *p_action) {
		const Ref<InputEventAction> event(memnew(InputEventAction));
		event->set_action(p_action);
		event->set_pressed(true);
		tree_control->call("_gui_input", event);
	}
	// Item rects leave scrolling out, so this point fits only a tree that isn't scrolled. The
	// default x of 60 misses the fold arrow, which is hit at x = 12.
	Vector2 at(TreeItem *p_item, float p_x = 60) { return Vector2(p_x, tree_control->get_item_rect(p_item).position.y + 10); }
};

TEST(Tree, KeepsItsRowsInOrder) {
	TreeStage stage;
	const auto order = [&stage] {
		std::string text;
		for (TreeItem *item = stage.root; item; item = item->get_next_visible()) {
			text += item->get_text(0).utf8().get_data();
		}
		return text;
	};
	EXPECT_EQ(order(), "rootaxbc");
	// Index 1 puts n between a and b. Once b is first and a is last, the order is b, n, c, a, and
	// x moves with its parent.
	stage.tree_control->create_item(stage.root, 1)->set_text(0, "n");
	stage.b->move_to_top();
	stage.a->move_to_bottom();
	EXPECT_EQ(order(), "rootbncax");
	stage.a->set_collapsed(true);
	EXPECT_EQ(order(), "rootbnca");
	// With true the walk wraps around: the root follows the last row, and the last row precedes
	// the root.
	EXPECT_EQ(stage.a->get_next_visible(true), stage.root);
	EXPECT_EQ(stage.root->get_prev_visible(true), stage.a);
	// One that is taken out still gets new columns, and goes with the tree.
	stage.root->remove_child(stage.a);
	stage.tree_control->set_columns(3);
	stage.x->set_text(2, "third");
	EXPECT_EQ(stage.x->get_text(2), "third");
	EXPECT_EQ(order(), "rootbnc");
	memdelete(stage.root);
	EXPECT_EQ(stage.tree_control->get_root(), nullptr);
}

TEST(Tree, SelectsAndFoldsByMouse) {
	TreeStage stage;
	stage.click(stage.at(stage.x));
	EXPECT_EQ(stage.log->take(), "cell_selected item_selected");
	EXPECT_EQ(stage.tree_control->get_selected(), stage.x);
	// Folding brings the cursor along.
	stage.click(stage.at(stage.a, 12));
	EXPECT_TRUE(stage.a->is_collapsed());
	EXPECT_EQ(stage.tree_control->get_selected(), stage.a);
	// The entry goes on with the signal's arguments, so just the first 13 + 1 + 13 + 1 + 6 = 34
	// characters are compared.
	EXPECT_EQ(stage.log->take().substr(0, 34), "cell_selected item_selected folded");
	// With x folded away b moves up from 84 to 56, so y = 60 hits it.
	EXPECT_EQ(stage.tree_control->get_item_at_position(Vector2(60, 60)), stage.b);
	stage.click(Vector2(60, 190));
	EXPECT_EQ(stage.log->take(), "nothing_selected");
	EXPECT_FALSE(stage.tree_control->has_selected_item());
	stage.tree_control->set_column_titles_visible(true);
	stage.draw();
	stage.click(Vector2(60, 5));
	EXPECT_EQ(stage.log->take(), "column_title_pressed:0");
	stage.pointer = stage.at(stage.b);
	stage.button(BUTTON_LEFT, true);
	stage.pointer = Vector2(60, 5);
	stage.button(BUTTON_LEFT, false);
	EXPECT_EQ(stage.log->take(), "cell_selected item_selected");
}

TEST(Tree, MarksWhatIsChosen) {
	for (const auto &[mode, signals] :
			{ std::pair(Tree::SELECT_SINGLE, "cell_selected item_selected"), std::pair(Tree::SELECT_ROW, "item_selected") }) {
		SCOPED_TRACE(signals);
		TreeStage stage(mode, 2);
		// Only the first click tells. Repeating it on what is already selected is silent and keeps
		// the selection.
		for (const char *told : { signals, "", "" }) {
			stage.click(stage.at(stage.b));
			EXPECT_EQ(stage.log->take(), told);
			EXPECT_TRUE(stage.b->is_selected(0));
		}
		stage.click(Vector2(60, 190));
		stage.log->take();
		stage.click(stage.at(stage.b));
		EXPECT_EQ(stage.log->take(), signals);
		EXPECT_EQ(stage.tree_control->get_selected(), stage.b);
		// Neither unfolding nor what can't be selected takes the marks away.
		stage.a->set_collapsed(true);
		stage.x->select(0);
		stage.a->set_collapsed(false);
		stage.b->set_selectable(0, false);
		stage.b->set_selectable(1, false);
		stage.b->select(0);
		EXPECT_EQ(stage.tree_control->get_selected(), stage.x);
		EXPECT_EQ(stage.tree_control->get_next_selected(nullptr), stage.x);
		stage.x->deselect(0);
		EXPECT_EQ(stage.tree_control->get_next_selected(nullptr), nullptr);
	}
}

TEST(Tree, SelectsSeveralCells) {
	TreeStage stage(Tree::SELECT_MULTI, 2);
	stage.click(stage.at(stage.a));
	EXPECT_EQ(stage.cells->take(), "a0:True ");
	// Selects from a to b: rows a, x and b with 2 columns each make 6 cells.
	stage.tree_control->select_cell(stage.b, stage.root, 0, stage.a);
	EXPECT_EQ(stage.tree_control->count_selected_cells(), 6);
	stage.cells->take();
	// Inside a selection a click waits for the release.
	stage.pointer = stage.at(stage.b, 200);
	stage.button(BUTTON_LEFT, true);
	EXPECT_EQ(stage.tree_control->count_selected_cells(), 6);
	stage.button(BUTTON_LEFT, false);
	EXPECT_EQ(stage.tree_control->count_selected_cells(), 1);
	EXPECT_TRUE(stage.b->is_selected(1));
	// Outside it doesn't: what is pressed is what a drag takes.
	stage.tree_control->select_cell(stage.b, stage.root, 0, stage.a);
	stage.pointer = stage.at(stage.c);
	stage.button(BUTTON_LEFT, true);
	EXPECT_EQ(stage.tree_control->get_next_selected(nullptr), stage.c);
	stage.button(BUTTON_LEFT, false);
	stage.tree_control->deselect_all();
	EXPECT_EQ(stage.tree_control->get_next_selected(nullptr), nullptr);
}

TEST(Tree, FollowsKeys) {
	TreeStage stage;
	stage.b->set_selectable(0, false);
	// Each step starts where the last one ended. The first left folds a and hides x, so down goes
	// to c, past b, which can't be selected. Right unfolds a again, and left on the childless x
	// goes to its parent.
	const std::pair<const char *, const char *> steps[] = { { "ui_down", "root" }, { "ui_down", "a" }, { "ui_left", "a" },
		{ "ui_down", "c" }, { "ui_up", "a" }, { "ui_right", "a" }, { "ui_down", "x" }, { "ui_left", "a" }, { "ui_page_down", "c" },
		{ "ui_page_up", "root" } };
	for (const auto &[action, expected] : steps) {
		stage.act(action);
		ASSERT_TRUE(stage.tree_control->get_selected()) << action;
		EXPECT_EQ(stage.tree_control->get_selected()->get_text(0), expected) << action;
	}
	stage.log->take();
	stage.act("ui_accept");
	EXPECT_EQ(stage.log->take(), "item_activated");
}

TEST(Tree, FollowsKeysToWhatIsSeenAndCanBeSelected) {
	TreeStage stage(Tree::SELECT_SINGLE, 4);
	Tree &control = *stage.tree_control;
	stage.b->set_selectable(1, false);
	stage.b->set_selectable(3, false);
	stage.b->select(0);
	// Columns 1 and 3 of b are passed over: right goes from 0 to 2 and then stays, as nothing
	// selectable follows in the row. Left goes from 2 to 0 and then to the last column of the row
	// above, which is x.
	for (const auto &[action, column] :
			{ std::pair("ui_right", 2), std::pair("ui_right", 2), std::pair("ui_left", 0), std::pair("ui_left", 3) }) {
		stage.act(action);
		EXPECT_EQ(control.get_selected_column(), column) << action;
		EXPECT_TRUE(control.get_selected()->is_selected(column)) << action;
	}
	EXPECT_EQ(control.get_selected(), stage.x);

	// The rows become root, b, c, a, with x and y folded away in a. With nothing selected, up
	// starts at the last row that is seen, which is a.
	stage.c->move_to_top();
	stage.b->move_to_top();
	stage.make("y", stage.a);
	stage.a->set_collapsed(true);
	control.deselect_all();
	stage.act("ui_up");
	EXPECT_EQ(control.get_selected(), stage.a);
	// The cursor now sits on a hidden row. Down finds nothing below the folder and leaves the
	// cursor alone, while up goes to the folder itself.
	stage.x->select(0);
	stage.act("ui_down");
	EXPECT_EQ(control.get_selected(), stage.x) << "Nothing is seen below";
	stage.act("ui_up");
	EXPECT_EQ(control.get_selected(), stage.a);

	control.set_select_mode(Tree::SELECT_MULTI);
	stage.b->select(0);
	control.select_cell(stage.b, stage.root, 0);
	stage.c->set_selectable(0, false);
	stage.act("ui_down");
	EXPECT_TRUE(stage.a->is_selected(0)) << "Over what can't be selected";
}

TEST(Tree, OpensEditorsWhereCellsAreDrawn) {
	TreeStage stage;
	Tree &control = *stage.tree_control;
	stage.tree->get_root()->set_size(Vector2(2000, 1000));
	control.set_position(Vector2(100, 60));
	stage.b->set_editable(0, true);
	stage.b->select(0);
	// In the tree's own coordinates, at both scales.
	std::vector<Point2> places[2];
	for (const int scale : { 1, 2 }) {
		control.set_scale(Vector2(scale, scale));
		// Editors are placed in window coordinates. The inverse brings them back to the tree's
		// own, where both scales must give the same point to within a pixel.
		const Transform2D to_tree = control.get_global_transform().affine_inverse();
		for (const auto mode : { TreeItem::CELL_MODE_STRING, TreeItem::CELL_MODE_RANGE, TreeItem::CELL_MODE_CUSTOM }) {
			stage.b->set_cell_mode(0, mode);
			// With a list as its text a range cell opens a menu of choices. A custom cell opens no
			// editor of the tree's and just gives a rect, so editor is null for it.
			stage.b->set_text(0, "one,two");
			EXPECT_TRUE(control.edit_selected());
			Control *editor = stage.gui().get_modal_stack_top();
			places[scale - 1].push_back(to_tree.xform(editor ? editor->get_position() : control.get_custom_popup_rect().position));
			if (editor) {
				EXPECT_EQ(editor->get_scale(), control.get_scale());
				// Left open, it could still be on top of the modal stack when the next mode looks
				// there.
				editor->hide();
			}
		}
	}
	for (size_t i = 0; i < places[0].size(); ++i) {
		EXPECT_LE(places[0][i].distance_to(places[1][i]), 1) << i;
	}
}

TEST(Tree, EditsCells) {
	TreeStage stage;
	stage.a->set_cell_mode(0, TreeItem::CELL_MODE_CHECK);
	stage.click(stage.at(stage.a));
	EXPECT_TRUE(stage.a->is_checked(0));
	EXPECT_EQ(stage.log->take(), "cell_selected item_selected item_edited item_checked");
	stage.a->set_editable(0, true);
	// The cell is selected already, so the key toggles the box without the selection signals that
	// came with the click.
	stage.act("ui_accept");
	EXPECT_FALSE(stage.a->is_checked(0));
	EXPECT_EQ(stage.log->take(), "item_edited item_checked");

	stage.b->set_editable(0, true);
	stage.b->select(0);
	stage.draw();
	stage.log->take();
	EXPECT_TRUE(stage.tree_control->edit_selected());
	stage.tree_control->call("_text_editor_enter", "new");
	EXPECT_EQ(stage.b->get_text(0), "new");
	EXPECT_EQ(stage.log->take(), "item_edited");

	stage.c->set_cell_mode(0, TreeItem::CELL_MODE_RANGE);
	stage.c->set_range_config(0, 5, 10, 0.5);
	stage.c->set_editable(0, true);
	// Values snap to steps of 0.5: 7.3 is 4.6 steps above 5, which rounds to 5 steps and gives
	// 7.5. The click at x = 295 then hits the upper arrow and adds one step, which makes 8.
	stage.c->set_range(0, 7.3);
	EXPECT_EQ(stage.c->get_range(0), 7.5);
	stage.click(stage.at(stage.c, 295));
	EXPECT_EQ(stage.c->get_range(0), 8);
	stage.c->select(0);
	EXPECT_TRUE(stage.tree_control->edit_selected());
	// A typed 2 is below the minimum and becomes 5. A choice picked from the list isn't limited
	// that way, so the 2 below stays 2.
	stage.tree_control->call("_text_editor_enter", "2");
	EXPECT_EQ(stage.c->get_range(0), 5);
	stage.c->set_text(0, "Low,Medium:5,High");
	stage.tree_control->call("_popup_select", 2);
	EXPECT_EQ(stage.c->get_range(0), 2);
	// A slow click on what reacts to the press doesn't edit it once more.
	stage.c->set_cell_mode(0, TreeItem::CELL_MODE_CUSTOM);
	// Ends a wait that the earlier clicks may have started, so that the loop sees only the effect
	// of its own.
	stage.tree_control->call("_hvk_timeout_clicked_left_button");
	for (int i = 0; i < 2; ++i) {
		stage.log->take();
		stage.click(stage.at(stage.c));
		stage.tree_control->call("_hvk_timeout_clicked_left_button");
		EXPECT_EQ(stage.log->take(), "item_edited");
	}
}

TEST(Tree, EditsTheCellThatWasClicked) {
	TreeStage stage(Tree::SELECT_ROW, 3);
	for (int i = 0; i < 3; ++i) {
		stage.b->set_editable(i, true);
	}
	const auto awaits_editing = [&] {
		for (int i = 0; i < stage.tree_control->get_child_count(); ++i) {
			const Timer *timer = Object::cast_to<Timer>(stage.tree_control->get_child(i));
			if (timer && !timer->is_stopped()) {
				return true;
			}
		}
		return false;
	};
	for (int i = 0; i < 2; ++i) {
		// Clicks with the other button between don't count.
		stage.click(stage.at(stage.a), BUTTON_RIGHT);
		stage.click(stage.at(stage.b, 150));
		EXPECT_TRUE(awaits_editing());
		// Called directly instead of waiting for the timer to run out.
		stage.tree_control->call("_hvk_timeout_clicked_left_button");
	}
	const auto get_editor = [&] {
		for (int i = 0;; ++i) {
			if (LineEdit *editor = Object::cast_to<LineEdit>(stage.tree_control->get_child(i))) {
				return editor->get_rect();
			}
		}
	};
	// The whole row is selected in this mode, yet the editor has to open over the cell at x = 150,
	// which is column 1.
	EXPECT_EQ(get_editor().position.x, stage.tree_control->get_item_rect(stage.b, 1).position.x);
	stage.tree_control->call("_text_editor_enter", "new");
	EXPECT_EQ(stage.b->get_text(1), "new");
	EXPECT_EQ(stage.b->get_text(0), "b");
	// Rows that were never drawn, too.
	TreeItem *last = nullptr;
	// 25 rows of 28 need 700 pixels, so the last one lies far below the 200 that are seen, and the
	// tree must scroll before it places the editor.
	for (int i = 0; i < 20; ++i) {
		last = stage.make("last");
	}
	last->set_editable(0, true);
	last->select(0);
	EXPECT_TRUE(stage.tree_control->edit_selected());
	const Rect2 editor = get_editor();
	stage.draw();
	// Subtracting the scroll turns the row's place in the list into its place in the control. The
	// editor was placed before this draw and must still be centred on the row, 14 being half of
	// 28.
	const float y = stage.tree_control->get_item_rect(last).position.y - stage.tree_control->get_scroll().y;
	EXPECT_NEAR(editor.position.y + editor.size.y / 2, y + 14, 1);
}

TEST(Tree, FindsPlacesForDrops) {
	TreeStage stage;
	stage.tree_control->set_drop_mode_flags(Tree::DROP_MODE_ON_ITEM | Tree::DROP_MODE_INBETWEEN);
	const float top = stage.tree_control->get_item_rect(stage.b).position.y;
	// With both flags set, a row 28 high takes a drop before it near its top (6), on it in the
	// middle (14) and after it from 21 at the latest. Below the rows the answer is -100.
	for (const auto &[y, section] : { std::pair(6, -1), std::pair(14, 0), std::pair(21, 1) }) {
		EXPECT_EQ(stage.tree_control->get_drop_section_at_position(Vector2(60, top + y)), section);
	}
	EXPECT_EQ(stage.tree_control->get_drop_section_at_position(Vector2(60, 195)), -100);
	stage.tree_control->notification(Node::NOTIFICATION_DRAG_END);
	EXPECT_EQ(stage.tree_control->get_drop_mode_flags(), 0);
}

TEST(Tree, ScrollsWhenSomethingIsDraggedToItsEdge) {
	TreeStage stage;
	for (int i = 0; i < 50; ++i) {
		stage.make("more");
	}
	stage.tree_control->add_constant_override("scroll_border", 4);
	stage.tree_control->add_constant_override("scroll_speed", 12);
	stage.draw();
	// The pointer stays at (0, 0) of the window, and the canvas moves.
	const auto scroll = [&](float p_y) {
		// Moving the canvas by (-100, -p_y) puts the resting pointer at (100, p_y) in the tree.
		// One physics step is then run by hand, and the result is how far it scrolled.
		stage.tree->get_root()->set_canvas_transform(Transform2D(0, Vector2(-100, -p_y)));
		const float before = stage.tree_control->get_scroll().y;
		stage.tree_control->notification(Node::NOTIFICATION_INTERNAL_PHYSICS_PROCESS);
		return stage.tree_control->get_scroll().y - before;
	};
	stage.pointer = stage.at(stage.c);
	stage.button(BUTTON_LEFT, true);
	EXPECT_EQ(scroll(200), 0);
	stage.tree_control->force_drag("c", nullptr);
	stage.tree_control->notification(Node::NOTIFICATION_DRAG_BEGIN);
	// The border is 4 wide, so 199 is inside the lower one and 1 inside the upper one. The upward
	// check needs this step down first, since at 0 there is nothing to scroll back.
	EXPECT_GT(scroll(199), 0);
	EXPECT_EQ(scroll(100), 0);
	EXPECT_LT(scroll(1), 0);
	stage.tree->get_root()->set_canvas_transform(Transform2D());
	// The point is meant for an unmoved canvas, so the transform is reset first. Releasing the
	// button ends the drag, and the edge scrolls no more.
	stage.click(stage.at(stage.c));
	EXPECT_EQ(scroll(199), 0);
}

TEST(Tree, PressesButtonsOfCells) {
	TreeStage stage;
	// Buttons stand at the right end in the order they are added, each 20 wide: 7 is hit at x =
	// 270 and 8 at 290. The second is disabled and reports nothing, and neither click selects the
	// row.
	stage.b->add_button(0, make_picture(20, 20), 7);
	stage.b->add_button(0, make_picture(20, 20), 8, true);
	stage.draw();
	stage.click(stage.at(stage.b, 290));
	EXPECT_EQ(stage.cells->take(), "");
	stage.click(stage.at(stage.b, 270));
	EXPECT_EQ(stage.cells->take(), "b0:7 ");
	EXPECT_EQ(stage.log->take(), "");
}

TEST(Tree, DrawsWhatBelongsToCells) {
	TreeStage stage;
	Tree &control = *stage.tree_control;
	const Ref<StyleBoxTexture> hover(memnew(StyleBoxTexture));
	hover->set_texture(make_picture(4, 4));
	control.add_stylebox_override("hover", hover);
	for (TreeItem *item : { stage.b, stage.c }) {
		item->set_icon(0, make_picture(64, 32));
		item->set_icon_max_width(0, 16);
	}
	stage.c->set_cell_mode(0, TreeItem::CELL_MODE_ICON);
	stage.c->set_icon(0, make_picture(64, 32));
	stage.c->set_icon_region(0, Rect2(16, 8, 20, 10));
	EXPECT_EQ(get_drawn<DrawnRect>(&control).back().source, Rect2(16, 8, 20, 10));
	stage.move(stage.at(stage.b));
	// Two margins of 10 and the icon, limited from 64 to 16 pixels, come before the box.
	EXPECT_EQ(get_drawn<DrawnNinePatch>(&control).back().rect.position.x, 20 + 16);
	// Cells without a label that was translated.
	const Ref<BlockFont> font(memnew(BlockFont));
	control.add_font_override("font", font);
	control.hvk_set_tree_translation(true);
	stage.a->set_text(0, "key", "label");
	stage.draw();
	EXPECT_NE(font->drawn.find("label"), std::string::npos);
	EXPECT_NE(font->drawn.find("b"), std::string::npos);
	// Behind a folder is below its row.
	control.set_drop_mode_flags(Tree::DROP_MODE_INBETWEEN);
	const Rect2 row = control.get_item_rect(stage.a);
	// 20 is in the lower half of the row, so the drop goes after a. The line must be at the row's
	// end, 28 down, and not behind the unfolded x.
	stage.move(row.position + Vector2(60, 20));
	std::vector<float> lines;
	for (const DrawnRect &rect : get_drawn<DrawnRect>(&control)) {
		if (rect.rect.size.y == 1) {
			lines.push_back(rect.rect.position.y);
		}
	}
	EXPECT_EQ(lines, std::vector<float>{ row.position.y + 28 });
}

TEST(Tree, ForgetsThePointerOutOfSight) {
	TreeStage stage;
	Tree *tree = stage.tree_control;
	const Ref<StyleBoxTexture> hover(memnew(StyleBoxTexture));
	hover->set_texture(make_picture(4, 4));
	tree->add_stylebox_override("hover", hover);
	const auto count_boxes = [&] { return get_drawn<DrawnNinePatch>(tree).size(); };
	const size_t others = count_boxes();
	// Kept here because get_parent() gives null once the tree is taken out.
	Node *parent = tree->get_parent();
	for (const bool is_hidden : { true, false }) {
		stage.move(Vector2(50, 40));
		EXPECT_EQ(count_boxes(), others + 1);
		if (is_hidden) {
			tree->hide();
			tree->show();
		} else {
			parent->remove_child(tree);
			parent->add_child(tree);
		}
		// No mouse event comes in between, so the tree itself has to drop the hover box.
		EXPECT_EQ(count_boxes(), others);
	}
}

TEST(Tree, Scrolls) {
	TreeStage stage;
	for (int i = 0; i < 100; ++i) {
		stage.make("more");
	}
	TreeItem *last = stage.make("last");
	stage.draw();
	stage.pointer = Vector2(60, 60);
	stage.button(BUTTON_WHEEL_DOWN, true);
	EXPECT_GT(stage.tree_control->get_scroll().y, 0);
	stage.tree_control->scroll_to_item(last);
	const float y = stage.tree_control->get_item_rect(last).position.y - stage.tree_control->get_scroll().y;
	EXPECT_EQ(stage.tree_control->get_item_at_position(Vector2(60, y + 5)), last);
	stage.click(Vector2(60, y + 5));
	EXPECT_EQ(stage.tree_control->get_selected(), last);
	stage.tree_control->set_column_titles_visible(true);
	// This makes b the first row in view, at the place the root has when nothing is scrolled.
	stage.tree_control->scroll_to_item(stage.b);
	EXPECT_EQ(stage.tree_control->get_item_at_position(stage.at(stage.root)), stage.b) << "Right below the titles";
}

class TouchOS : public HeadlessOS {
public:
	bool has_touchscreen_ui_hint() const override { return true; }
};

TEST(Tree, ScrollsByTouch) {
	// A new OS object takes over as the one in use, so it must exist before the stage is built.
	// The braces end the stage before the object is deleted.
	TouchOS *os = memnew(TouchOS);
	{
		TreeStage stage;
		for (int i = 0; i < 100; ++i) {
			stage.make("more");
		}
		stage.draw();
		stage.pointer = Vector2(60, 150);
		stage.button(BUTTON_LEFT, true);
		const Ref<InputEventMouseMotion> motion(memnew(InputEventMouseMotion));
		motion->set_relative(Vector2(0, -40));
		motion->set_speed(Vector2(0, -200));
		stage.tree_control->call("_gui_input", motion);
		EXPECT_EQ(stage.tree_control->get_scroll().y, 40);
		stage.button(BUTTON_LEFT, false);
		// It rolls out: 200 pixels a second become 0 in a fifth of it.
		for (int i = 0; i < 30; ++i) {
			stage.step();
		}
		// Slowing evenly from 200 to 0 in 0.2 seconds covers 200 * 0.2 / 2 = 20 pixels, on top of
		// the 40 that were dragged.
		EXPECT_NEAR(stage.tree_control->get_scroll().y, 60, 3);
	}
	memdelete(os);
	// The other tests have theirs again.
	static HeadlessOS headless;
}

// The places of rows are kept: whatever changes them must show in the next answer.
TEST(Tree, FollowsEachChange) {
	TreeStage stage(Tree::SELECT_SINGLE, 2);
	Tree &control = *stage.tree_control;
	// Walks down by asking which item lies at y and then stepping past its rect and 4 pixels more,
	// until there is none. Each name is followed by the height of the rect.
	const auto get_rows = [&] {
		std::string rows;
		for (float y = 0; TreeItem *item = control.get_item_at_position(Vector2(60, y));) {
			rows += std::string(item->get_text(0).utf8().get_data()) + std::to_string(int(control.get_item_rect(item).size.y)) + " ";
			y = control.get_item_rect(item).position.y + control.get_item_rect(item).size.y + 4;
		}
		return rows;
	};
	ASSERT_EQ(get_rows(), "root24 a24 x24 b24 c24 ");
	// The rect includes the separation: 30 + 4 = 34. The icon next gives 26 + 4 = 30 for x, though
	// it is in column 1, because the tallest cell sets the height of the row. No draw() comes
	// before these answers.
	stage.b->set_custom_minimum_height(30);
	EXPECT_EQ(get_rows(), "root24 a24 x24 b34 c24 ");
	stage.x->set_icon(1, make_picture(10, 26));
	EXPECT_EQ(get_rows(), "root24 a24 x30 b34 c24 ");
	stage.c->move_to_top();
	EXPECT_EQ(get_rows(), "root24 c24 a24 x30 b34 ");
	stage.a->set_collapsed(true);
	EXPECT_EQ(get_rows(), "root24 c24 a24 b34 ");
	EXPECT_EQ(control.get_item_rect(stage.x).position.y, 0) << "Folded away";
	control.create_item(stage.a)->set_text(0, "y");
	// Without a parent it goes below the root, and index 1 puts it between c and a. The y made
	// before it stays unseen until a is unfolded.
	control.create_item(nullptr, 1)->set_text(0, "d");
	EXPECT_EQ(get_rows(), "root24 c24 d24 a24 b34 ");
	stage.a->set_collapsed(false);
	EXPECT_EQ(get_rows(), "root24 c24 d24 a24 x30 y24 b34 ");
	stage.root->remove_child(stage.a);
	EXPECT_EQ(get_rows(), "root24 c24 d24 b34 ");
	memdelete(stage.c);
	control.set_hide_root(true);
	EXPECT_EQ(get_rows(), "d24 b34 ");
	// The minimum height of 30 and the new separation make 40.
	control.add_constant_override("vseparation", 10);
	stage.draw();
	EXPECT_EQ(control.get_item_rect(stage.b).size.y, 40);
	control.clear();
	EXPECT_EQ(get_rows(), "");
}

TEST(Tree, ShowsAtOnceWhatIsGoneOrMoved) {
	TreeStage stage;
	stage.log->listen(stage.tree_control, "draw");
	const std::function<void()> changes[] = {
		[&] { stage.b->move_to_top(); },
		[&] { stage.b->move_to_bottom(); },
		[&] { stage.root->remove_child(stage.b); },
		[&] { memdelete(stage.x); },
		[&] { memdelete(stage.root); },
	};
	// The order matters: x has to be deleted before the root, which would take it along. Each
	// change must lead to exactly one redraw, and the pointer difference names the failing one by
	// its index.
	for (const std::function<void()> &change : changes) {
		change();
		MessageQueue::get_singleton()->flush();
		EXPECT_EQ(stage.log->take(), "draw") << &change - changes;
	}
}

// Whatever handlers free, nothing of it is touched again.
TEST(Tree, SurvivesItsHandlers) {
	// 9 actions, 3 victims and 3 modes make 81 runs. No value is compared: a run passes by getting
	// to its end after the handler has deleted its victim.
	const char *const actions[] = { "ui_down", "ui_left", "ui_right", "ui_up", "ui_page_down", "ui_accept", "click", "fold", "edit" };
	for (const char *action : actions) {
		for (const std::string victim : { "item", "rows", "tree" }) {
			for (const Tree::SelectMode mode : { Tree::SELECT_SINGLE, Tree::SELECT_ROW, Tree::SELECT_MULTI }) {
				SCOPED_TRACE(std::string(action) + " " + victim);
				TreeStage stage(mode, 2);
				stage.a->set_cell_mode(0, TreeItem::CELL_MODE_CHECK);
				stage.a->set_editable(0, true);
				stage.a->select(0);
				stage.log->on_signal = [&](const String &) {
					// Cleared first so that the deletion happens once, even if it sends signals
					// itself.
					stage.log->on_signal = nullptr;
					if (victim == "item") {
						memdelete(stage.a);
					} else if (victim == "rows") {
						memdelete(stage.root);
						stage.root = nullptr;
					} else {
						const Silence silence;
						memdelete(stage.tree_control);
						stage.tree_control = nullptr;
					}
				};
				const std::string what = action;
				if (what == "click") {
					stage.click(stage.at(stage.a));
				} else if (what == "fold") {
					stage.click(stage.at(stage.a, 12));
				} else if (what == "edit") {
					stage.tree_control->edit_selected();
				} else {
					stage.act(action);
				}
				// Calls that were deferred during the action run here, when the victim is already
				// gone.
				MessageQueue::get_singleton()->flush();
			}
		}
	}
}
