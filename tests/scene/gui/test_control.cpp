/*
 * Checks the geometry of controls, the spread of minimum sizes, fitting in a container, the focus
 * and the lookup of theme items. Sorting and news of changed themes wait in the stage's message
 * queue, so tests change something, flush, and then take() what SignalCounter or ThemedControl has
 * counted. Taking also resets the count, so it is done before a change as well, to drop what came
 * earlier. Changes of the project's theme are told on the tree's idle step instead.
 */
#include "scene/2d/node_2d.h"
#include "scene/gui/controls/container.h"
#include "scene/gui/styles/style_box.h"
#include "scene/gui/theme.h"
#include "tests/reports.h"
#include "tests/scene/gui/told_control.h"

TEST(Control, PlacesItselfByAnchorsAndMargins) {
	GUIStage stage;
	Control *free = memnew(Control);
	free->set_begin(Point2(10, 20));
	free->set_end(Point2(110, 70));
	// Out of the tree there is no parent size, so an anchor of 1 adds nothing and the rectangle
	// stays.
	free->set_anchor(MARGIN_RIGHT, 1, true);
	EXPECT_EQ(free->get_rect(), Rect2(10, 20, 100, 50));
	// Asked before, so that it was remembered.
	EXPECT_EQ(free->get_combined_minimum_size(), Size2());
	// Nothing is flushed before the next question, so the setter itself has to drop the remembered
	// size.
	free->set_custom_minimum_size(Size2(5, 200));
	EXPECT_EQ(free->get_combined_minimum_size(), Size2(5, 200));
	memdelete(free);

	Control *parent = stage.add<Control>();
	parent->set_size(Size2(200, 100));
	Control *child = stage.add<Control>(parent);
	SignalCounter *resizes = stage.add<SignalCounter>();
	child->set_anchors_and_margins_preset(Control::PRESET_WIDE, Control::PRESET_MODE_KEEP_SIZE, 10);
	EXPECT_EQ(child->get_rect(), Rect2(10, 10, 180, 80));
	child->connect("resized", resizes, "count");
	parent->set_size(Size2(300, 100));
	EXPECT_EQ(child->get_rect(), Rect2(10, 10, 280, 80));
	EXPECT_EQ(resizes->take(), 1);

	// The edges stay where they are, whether the other anchor is pushed or stops this one.
	child->set_anchors_preset(Control::PRESET_TOP_LEFT);
	child->set_position(Point2(10, 0));
	child->set_size(Size2(40, 10));
	// The left anchor takes the right one along to 1, and the margin makes up for it: 10 - 300 =
	// -290. Without pushing, the right anchor at 0 stops the left one.
	child->set_anchor(MARGIN_LEFT, 1);
	EXPECT_EQ(child->get_anchor(MARGIN_RIGHT), 1);
	EXPECT_EQ(child->get_margin(MARGIN_LEFT), -290);
	EXPECT_EQ(child->get_rect(), Rect2(10, 0, 40, 10));
	child->set_anchors_preset(Control::PRESET_TOP_LEFT);
	child->set_anchor(MARGIN_LEFT, 1, false, false);
	EXPECT_EQ(child->get_anchor(MARGIN_LEFT), 0);
	EXPECT_EQ(child->get_rect(), Rect2(10, 0, 40, 10));

	child->set_custom_minimum_size(Size2(60, 0));
	// The margins ask for 10 to 50, which is 20 less than the minimum of 60. The 20 are added at
	// the end, at the beginning, or half on either side. Only the rectangle grows; the right
	// margin stays 50.
	const struct {
		Control::GrowDirection direction;
		Rect2 rect;
	} growths[] = {
		{ Control::GROW_DIRECTION_END, Rect2(10, 0, 60, 10) },
		{ Control::GROW_DIRECTION_BEGIN, Rect2(-10, 0, 60, 10) },
		{ Control::GROW_DIRECTION_BOTH, Rect2(0, 0, 60, 10) },
	};
	for (const auto &[direction, rect] : growths) {
		child->set_h_grow_direction(direction);
		EXPECT_EQ(child->get_rect(), rect) << direction;
	}
	EXPECT_EQ(child->get_margin(MARGIN_RIGHT), 50);

	// A scale of 0 would leave a transform without an inverse, so a tiny value takes its place.
	child->set_scale(Vector2(0, 2));
	EXPECT_EQ(child->get_scale(), Vector2(0.00001f, 2));
	child->set_scale(Vector2(2, 2));
	child->set_pivot_offset(Vector2(10, 0));
	child->set_rotation_degrees(90);
	// The pivot stays where it is. A point 1 to its right is scaled to 2 and turned to lie below
	// it.
	EXPECT_TRUE(child->get_transform().xform(Vector2(10, 0)).is_equal_approx(Vector2(10, 0)));
	EXPECT_TRUE(child->get_transform().xform(Vector2(11, 0)).is_equal_approx(Vector2(10, 2)));
	const Silence silence;
	Reports reports;
	child->set_margin(Margin(4), 1);
	EXPECT_TRUE(reports.has("(int)p_margin"));
}

// A change reaches every ancestor once, also after the control was taken out with its announcement on the way.
TEST(Control, AnnouncesItsMinimumSize) {
	GUIStage stage;
	PanelContainer *panel = stage.add<PanelContainer>();
	PanelContainer *inner = stage.add<PanelContainer>(panel);
	for (Control *frame : { panel, inner }) {
		frame->add_stylebox_override("panel", memnew(StyleBoxEmpty));
	}
	Control *leaf = stage.add<Control>(inner);
	SignalCounter *sorts = stage.add<SignalCounter>();
	panel->connect("sort_children", sorts, "count");
	stage.message_queue.flush();
	sorts->take();
	leaf->set_custom_minimum_size(Size2(70, 30));
	leaf->set_custom_minimum_size(Size2(80, 40));
	stage.message_queue.flush();
	EXPECT_EQ(panel->get_size(), Size2(80, 40));
	EXPECT_EQ(leaf->get_size(), Size2(80, 40));
	EXPECT_LE(sorts->take(), 2);

	// The flush for this change comes while the leaf is out of the tree. Adding it again has to
	// bring the 90 to the panel, and the 95 shows that later changes get through, too.
	leaf->set_custom_minimum_size(Size2(90, 40));
	inner->remove_child(leaf);
	stage.message_queue.flush();
	inner->add_child(leaf);
	stage.message_queue.flush();
	EXPECT_EQ(panel->get_size(), Size2(90, 40));
	leaf->set_custom_minimum_size(Size2(95, 40));
	stage.message_queue.flush();
	EXPECT_EQ(panel->get_size(), Size2(95, 40));

	// Handlers that ask for another pass don't get one, also when two were on their way.
	sorts->take();
	panel->connect("sort_children", panel, "queue_sort");
	panel->queue_sort();
	// Sent by hand to a panel that is in the tree already, this asks for a second pass besides the
	// queued one.
	panel->notification(Node::NOTIFICATION_ENTER_TREE);
	stage.message_queue.flush();
	EXPECT_LE(sorts->take(), 3);
}

TEST(Container, FitsChildrenByTheirFlags) {
	GUIStage stage;
	Container *container = stage.add<Container>();
	Control *child = stage.add<Control>(container);
	child->set_custom_minimum_size(Size2(30, 5));
	child->set_v_size_flags(Control::SIZE_FILL);
	// The child needs 30: centered in 100 it starts at 10 + 35 = 45, in 65 at 27.5, which becomes
	// 27. SIZE_SHRINK_END wins over SIZE_SHRINK_CENTER with 10 + 100 - 30 = 80. Filling a width of
	// 20 still gives the minimum of 30.
	const struct {
		int flags;
		float width;
		Rect2 rect;
	} cases[] = {
		{ 0, 100, Rect2(10, 0, 30, 20) },
		{ Control::SIZE_SHRINK_CENTER, 100, Rect2(45, 0, 30, 20) },
		{ Control::SIZE_SHRINK_CENTER, 65, Rect2(27, 0, 30, 20) },
		{ Control::SIZE_SHRINK_END | Control::SIZE_SHRINK_CENTER, 100, Rect2(80, 0, 30, 20) },
		{ Control::SIZE_FILL, 100, Rect2(10, 0, 100, 20) },
		{ Control::SIZE_FILL, 20, Rect2(10, 0, 30, 20) },
	};
	for (const auto &[flags, width, rect] : cases) {
		// Spoiled anew for each case, since fitting has to reset the anchors and the rotation as
		// well.
		child->set_anchors_preset(Control::PRESET_WIDE);
		child->set_rotation(1);
		child->set_h_size_flags(flags);
		container->fit_child_in_rect(child, Rect2(10, 0, width, 20));
		EXPECT_EQ(child->get_rect(), rect) << flags << " " << width;
		EXPECT_EQ(child->get_rotation(), 0);
		EXPECT_EQ(child->get_anchor(MARGIN_RIGHT), 0);
	}
	const Silence silence;
	Reports reports;
	container->fit_child_in_rect(stage.add<Control>(), Rect2());
	EXPECT_TRUE(reports.has("Condition \"p_child->get_parent() != this\" is true."));
}

TEST(Control, WalksTheFocus) {
	GUIStage stage;
	ToldControl *scope = stage.add_told("scope", Rect2(0, 0, 400, 300));
	ToldControl *a = stage.add_told("a", Rect2(0, 0, 10, 10), scope);
	ToldControl *hidden = stage.add_told("hidden", Rect2(20, 0, 10, 10), scope);
	ToldControl *nested = stage.add_told("nested", Rect2(40, 0, 10, 10), hidden);
	ToldControl *b = stage.add_told("b", Rect2(100, 5, 10, 10), scope);
	ToldControl *c = stage.add_told("c", Rect2(50, 100, 10, 10), scope);
	// Nothing to go to, from a hidden control as well.
	hidden->hide();
	EXPECT_EQ(nested->find_next_valid_focus(), nullptr);
	EXPECT_EQ(nested->find_prev_valid_focus(), nullptr);
	for (Control *control : { a, hidden, nested, b, c }) {
		control->set_focus_mode(Control::FOCUS_ALL);
	}
	// The walk follows the order in the tree, passes over the hidden control and the one inside
	// it, and goes round at both ends.
	EXPECT_EQ(a->find_next_valid_focus(), b);
	EXPECT_EQ(c->find_next_valid_focus(), a);
	EXPECT_EQ(a->find_prev_valid_focus(), c);
	EXPECT_EQ(c->find_prev_valid_focus(), b);
	// FOCUS_CLICK takes b out of the walk, but an explicit link still leads there.
	b->set_focus_mode(Control::FOCUS_CLICK);
	EXPECT_EQ(a->find_next_valid_focus(), c);
	a->set_focus_next(a->get_path_to(b));
	EXPECT_EQ(a->find_next_valid_focus(), b);
	b->set_focus_mode(Control::FOCUS_ALL);

	// Neighbours are found by position, and unlike the walk this doesn't go round: nothing lies to
	// the right of b.
	EXPECT_EQ(a->_get_focus_neighbour(MARGIN_RIGHT), b);
	EXPECT_EQ(b->_get_focus_neighbour(MARGIN_RIGHT), nullptr);
	EXPECT_EQ(b->_get_focus_neighbour(MARGIN_BOTTOM), c);
	EXPECT_EQ(c->_get_focus_neighbour(MARGIN_LEFT), a);
	// Past links to hidden controls, and not for ever.
	a->set_focus_neighbour(MARGIN_RIGHT, a->get_path_to(hidden));
	hidden->set_focus_neighbour(MARGIN_RIGHT, hidden->get_path_to(b));
	EXPECT_EQ(a->_get_focus_neighbour(MARGIN_RIGHT), b);
	hidden->set_focus_neighbour(MARGIN_RIGHT, hidden->get_path_to(hidden));
	EXPECT_EQ(a->_get_focus_neighbour(MARGIN_RIGHT), nullptr);

	stage.take_log();
	a->grab_focus();
	c->grab_focus();
	EXPECT_EQ(stage.take_log(), "a focus, a unfocus, c focus");
	c->hide();
	EXPECT_EQ(a->get_focus_owner(), nullptr);
	EXPECT_EQ(stage.take_log(), "c unfocus");
}

// Counts what a change of its look costs.
class ThemedControl : public Control {
	OBJECT_CLASS(ThemedControl, Control);

protected:
	void _notification(int p_what) {
		if (p_what == NOTIFICATION_THEME_CHANGED) {
			++changes;
			// Runs inside the notification, so that a test can change or query themes while the
			// news is still spreading.
			if (on_change) {
				on_change();
			}
		}
	}

public:
	int changes = 0;
	std::function<void()> on_change;
	int take() { return std::exchange(changes, 0); }
};

TEST(Control, FindsItsLook) {
	GUIStage stage;
	const Ref<Theme> outer(memnew(Theme)), inner(memnew(Theme));
	outer->set_constant("gap", "Control", 1);
	outer->set_constant("gap", "ThemedControl", 2);
	outer->set_constant("depth", "Control", 3);
	Control *top = stage.add<Control>();
	Control *middle = stage.add<Control>(top);
	Node2D *node = stage.add<Node2D>(middle);
	ThemedControl *control = stage.add<ThemedControl>(node);
	top->set_theme(outer);
	// The Node2D in between doesn't cut off the theme. Within a theme the control's own class
	// comes before its base classes, hence 2 and not 1.
	EXPECT_EQ(control->get_constant("gap"), 2);
	EXPECT_EQ(control->get_constant("gap", "Control"), 1);
	EXPECT_EQ(control->get_constant("depth"), 3);
	EXPECT_EQ(control->get_constant("other"), 0);
	EXPECT_FALSE(control->has_constant("other"));
	// The nearer theme counts first, even with an item for a class further up.
	inner->set_constant("gap", "CanvasItem", 4);
	middle->set_theme(inner);
	EXPECT_EQ(control->get_constant("gap"), 4);
	EXPECT_EQ(control->get_constant("depth"), 3);

	// The override doesn't answer for the type Control, where the theme's 4 still counts. Setting
	// an empty Variant removes it.
	control->add_constant_override("gap", 5);
	EXPECT_EQ(control->get_constant("gap"), 5);
	EXPECT_EQ(control->get_constant("gap", "Control"), 4);
	EXPECT_EQ(control->get("custom_constants/gap"), Variant(5));
	control->set("custom_constants/gap", Variant());
	EXPECT_FALSE(control->has_constant_override("gap"));

	// However much changes in a theme, it is told once.
	stage.message_queue.flush();
	control->take();
	for (int i = 0; i < 10; ++i) {
		inner->set_constant("new" + itos(i), "Control", i);
	}
	EXPECT_EQ(control->take(), 0);
	stage.message_queue.flush();
	EXPECT_EQ(control->take(), 1);
	// Other values under old names, too.
	for (const int gap : { 4, 6, 7, 7 }) {
		inner->set_constant("gap", "CanvasItem", gap);
	}
	stage.message_queue.flush();
	EXPECT_EQ(control->take(), 1);
	inner->set_constant("gap", "CanvasItem", 7);
	stage.message_queue.flush();
	EXPECT_EQ(control->take(), 0);
	// Who changes the theme in turn hears of that, but comes to rest.
	const Ref<StyleBoxEmpty> box(memnew(StyleBoxEmpty));
	inner->set_stylebox("panel", "CanvasItem", box);
	const std::function<void()> changes[] = {
		[&] { inner->set_constant("gap", "CanvasItem", inner->get_constant("gap", "CanvasItem") + 1); },
		[&] { box->set_default_margin(MARGIN_TOP, box->get_default_margin(MARGIN_TOP) + 1); },
	};
	stage.message_queue.flush();
	control->take();
	// One notification is for the test's change and one for the handler's; what the handler
	// changes during the second isn't told again. The second round shows that the theme is still
	// heard afterwards.
	for (const std::function<void()> &change : changes) {
		control->on_change = change;
		for (int i = 0; i < 2; ++i) {
			inner->set_constant("gap", "CanvasItem", 20 + i);
			stage.message_queue.flush();
			EXPECT_EQ(control->take(), 2);
		}
	}
	control->on_change = nullptr;
	control->add_stylebox_override("frame", box);
	control->add_stylebox_override("panel", box);
	control->add_stylebox_override("panel", Ref<StyleBox>());
	control->take();
	// The override named frame still uses the box after panel has let go of it, so the control has
	// to go on listening. It hears at once, without a flush.
	box->set_default_margin(MARGIN_LEFT, 7);
	EXPECT_EQ(control->take(), 1);

	// Who hears that a theme was taken away may ask those that haven't heard yet.
	control->on_change = [&] { EXPECT_EQ(middle->get_constant("gap"), 1); };
	middle->set_theme(Ref<Theme>());
	control->on_change = nullptr;
	middle->set_theme(inner);

	// The control whose theme it was may come below it, and die first.
	node->remove_child(control);
	top->remove_child(middle);
	control->add_child(middle);
	EXPECT_EQ(control->get_constant("depth"), 0);
	control->remove_child(middle);
	memdelete(middle);
	EXPECT_EQ(control->get_constant("gap"), 0);
	memdelete(control);
}

TEST(Control, HearsOfTheProjectsTheme) {
	const Ref<Theme> project(memnew(Theme));
	Theme::set_project_default(project);
	{
		GUIStage stage;
		ThemedControl *control = stage.add<ThemedControl>();
		// Flushes and drops what came before, so that only what the idle step tells is counted.
		const auto count_changes = [&] {
			stage.message_queue.flush();
			control->take();
			stage.tree->idle(0);
			return control->take();
		};
		EXPECT_EQ(count_changes(), 0);
		project->set_constant("gap", "Control", 1);
		EXPECT_EQ(count_changes(), 1);
		project->set_constant("gap", "Control", 2);
		EXPECT_EQ(count_changes(), 1);
		// One that changes it in turn stops nothing.
		control->on_change = [&] { project->set_stylebox("panel", "Control", Ref<StyleBox>()); };
		// Called by hand for the first change. After that each notification makes the next change,
		// which is told by the next idle step, so either count is 1 and no step runs for ever.
		control->on_change();
		EXPECT_EQ(count_changes(), 1);
		EXPECT_EQ(count_changes(), 1);
	}
	Theme::set_project_default(Ref<Theme>());
}
