/*
 * Lays out containers and compares where their children end up. ContainerStage builds a container
 * with plain controls in it, and get_ranges() turns their rectangles into short text that the case
 * tables can hold. Layouts wait in the message queue, so the order is to build, to set properties
 * and only then to ask for ranges. The last tests are about layouts that disturb themselves, by
 * sizes that don't settle or by children that free others during the sorting.
 */
#include "core/input/input_default.h"
#include "scene/gui/containers/box_container.h"
#include "scene/gui/containers/grid_container.h"
#include "scene/gui/containers/margin_container.h"
#include "scene/gui/containers/split_container.h"
#include "scene/gui/containers/viewport_container.h"
#include "tests/headless_os.h"
#include "tests/reports.h"
#include "tests/scene/gui/drawn_control.h"

struct ContainerStage : public ActionStage {
	struct Child {
		Size2 minimum;
		int flags = Control::SIZE_FILL;
		float ratio = 1;
	};

	template <typename T>
	T *add_container(const Size2 &p_size, const std::vector<Child> &p_children, int p_separation = 0) {
		T *container = add<T>();
		// Containers differ in which of these names they read, so one helper sets them all. A
		// separation of 0 is set as well, which keeps the theme's value out of the expected
		// numbers.
		for (const char *name : { "separation", "hseparation", "vseparation" }) {
			container->add_constant_override(name, p_separation);
		}
		container->set_size(p_size);
		for (const Child &child : p_children) {
			add_child(container, child);
		}
		return container;
	}
	Control *add_child(Container *p_container, const Child &p_child) {
		Control *control = memnew(Control);
		control->set_custom_minimum_size(p_child.minimum);
		control->set_h_size_flags(p_child.flags);
		control->set_v_size_flags(p_child.flags);
		control->set_stretch_ratio(p_child.ratio);
		p_container->add_child(control);
		return control;
	}
	// After a layout; one axis, or x, y, width and height.
	static std::string get_ranges(Container *p_container, int p_axis) {
		// Sorting is queued; without the flush the rectangles would still be those from before the
		// last change.
		MessageQueue::get_singleton()->flush();
		std::string text;
		for (int i = 0; i < p_container->get_child_count(); ++i) {
			const Rect2 rect = Object::cast_to<Control>(p_container->get_child(i))->get_rect();
			// Both ends are cut toward zero, not rounded. A negative start gives text such as
			// -16-15, from -16 to 15.
			text += (i ? " " : "") + std::to_string(int(rect.position[p_axis])) + "-" +
					std::to_string(int(rect.position[p_axis] + rect.size[p_axis]));
		}
		return text;
	}
	static std::string get_rects(Container *p_container) { return get_ranges(p_container, 0) + " | " + get_ranges(p_container, 1); }
};

constexpr int EXPAND = Control::SIZE_EXPAND_FILL;

TEST(BoxContainer, SharesItsLength) {
	ContainerStage stage;
	// The first three rows need 10 + 20 + 30 and two gaps of 4, which is 68; the 32 left go
	// behind, half before or all before the children. Once children expand, nothing is left to
	// align: ratios 1 and 2 split 100 at 33. A child with a minimum of 50 whose share would be 25
	// keeps its 50, and the other one gets the rest. A lone expanding child takes everything even
	// at ratio 0.
	const struct {
		int length, separation;
		BoxContainer::AlignMode alignment;
		std::vector<ContainerStage::Child> children;
		const char *ranges;
	} cases[] = {
		{ 100, 4, BoxContainer::ALIGN_BEGIN, { { { 10, 5 } }, { { 20, 5 } }, { { 30, 5 } } }, "0-10 14-34 38-68" },
		{ 100, 4, BoxContainer::ALIGN_CENTER, { { { 10, 5 } }, { { 20, 5 } }, { { 30, 5 } } }, "16-26 30-50 54-84" },
		{ 100, 4, BoxContainer::ALIGN_END, { { { 10, 5 } }, { { 20, 5 } }, { { 30, 5 } } }, "32-42 46-66 70-100" },
		{ 100, 0, BoxContainer::ALIGN_END, { { { 10, 0 }, EXPAND }, { { 10, 0 }, EXPAND, 2 } }, "0-33 33-100" },
		{ 10, 0, BoxContainer::ALIGN_BEGIN, { { {}, EXPAND }, { {}, EXPAND }, { {}, EXPAND }, { {}, EXPAND } }, "0-2 2-5 5-7 7-10" },
		{ 100, 0, BoxContainer::ALIGN_BEGIN, { { { 50, 0 }, EXPAND }, { {}, EXPAND, 3 } }, "0-50 50-100" },
		{ 100, 0, BoxContainer::ALIGN_BEGIN, { { { 10, 0 }, EXPAND, 0 } }, "0-100" },
	};
	for (const auto &[length, separation, alignment, children, ranges] : cases) {
		HBoxContainer *box = stage.add_container<HBoxContainer>(Size2(length, 20), children, separation);
		box->set_alignment(alignment);
		EXPECT_EQ(stage.get_ranges(box, 0), ranges);
		EXPECT_EQ(stage.get_ranges(box, 1).substr(0, 4), "0-20");
		memdelete(box);
	}

	VBoxContainer *column = stage.add_container<VBoxContainer>(Size2(50, 100), { { { 10, 30 } }, { { 20, 10 } } }, 4);
	EXPECT_EQ(column->get_minimum_size(), Size2(20, 44));
	Object::cast_to<Control>(column->get_child(1))->hide();
	EXPECT_EQ(column->get_minimum_size(), Size2(10, 30));
	// The spacer goes in front and takes 100 - 30 - 4 = 66. The hidden child is still listed at
	// the end, so only the first 11 characters are compared.
	column->add_spacer(true);
	EXPECT_EQ(stage.get_ranges(column, 1).substr(0, 11), "0-66 70-100");
	// Beyond what numbers can count.
	stage.add_child(column, { Size2(1e30, 1e30), EXPAND, INFINITY });
	const Silence silence;
	// One NAN has the whole size refused, so the 5 isn't taken either. The flush after it has no
	// expectation: the layout with the huge child only has to come to an end.
	EXPECT_EQ(stage.add_child(column, { Size2(NAN, 5) })->get_custom_minimum_size(), Size2());
	MessageQueue::get_singleton()->flush();
}

TEST(GridContainer, SharesItsRoom) {
	ContainerStage stage;
	// A column is as wide as its widest child, so 30 + 4 + 20 make 54. Expanding columns share the
	// 100, but one that needs more than its share keeps its minimum: 70 leaves 30 for the other.
	// Shares are whole pixels, so three columns end at 99. Among two billion columns the share is
	// less than the child's 10, which it keeps.
	const struct {
		int columns, separation;
		std::vector<ContainerStage::Child> children;
		const char *rects;
	} cases[] = {
		{ 2, 4, { { { 10, 10 } }, { { 20, 10 } }, { { 30, 10 } }, { { 10, 10 } } }, "0-30 34-54 0-30 34-54 | 0-10 0-10 14-24 14-24" },
		// Columns without a child take their share, too.
		{ 3, 0, { { { 10, 10 }, EXPAND } }, "0-33 | 0-50" },
		{ 2000000000, 0, { { { 10, 10 }, EXPAND } }, "0-10 | 0-50" },
		{ 2, 0, { { { 70, 10 }, EXPAND }, { { 10, 10 }, EXPAND } }, "0-70 70-100 | 0-50 0-50" },
		{ 3, 0, { { {}, EXPAND }, { {}, EXPAND }, { {}, EXPAND } }, "0-33 33-66 66-99 | 0-50 0-50 0-50" },
		{ 1, 0, { { { 150, 60 }, EXPAND } }, "0-150 | 0-60" },
	};
	for (const auto &[columns, separation, children, rects] : cases) {
		GridContainer *grid = stage.add_container<GridContainer>(Size2(100, 50), children, separation);
		grid->set_columns(columns);
		EXPECT_EQ(stage.get_rects(grid), rects) << columns;
		if (separation) {
			EXPECT_EQ(grid->get_minimum_size(), Size2(54, 24));
		}
		memdelete(grid);
	}
	const Silence silence;
	GridContainer *grid = stage.add<GridContainer>();
	grid->set_columns(0);
	EXPECT_EQ(grid->get_columns(), 1);
}

TEST(MarginContainer, AndItsLikePlaceChildrenTogether) {
	ContainerStage stage;
	MarginContainer *margins = stage.add_container<MarginContainer>(Size2(100.5, 100), { { { 5, 5 } } });
	int margin = 10;
	// std::exchange() hands out 10, 20, 30 and 40 in the order of the names, so the minimum is 10
	// + 5 + 30 by 20 + 5 + 40.
	for (const char *name : { "margin_left", "margin_top", "margin_right", "margin_bottom" }) {
		margins->add_constant_override(name, std::exchange(margin, margin + 10));
	}
	EXPECT_EQ(stage.get_rects(margins), "10-70 | 20-60");
	EXPECT_EQ(margins->get_minimum_size(), Size2(45, 65));

	CenterContainer *center = stage.add_container<CenterContainer>(Size2(100, 50), { { { 31, 11 } } });
	EXPECT_EQ(stage.get_rects(center), "34-65 | 19-30");
	// Now the child's center lies on the top left corner. Half of 31 is 15.5, and as the text
	// would cut -15.5 to -15, the -16 shows that the container itself rounds down.
	center->set_use_top_left(true);
	EXPECT_EQ(stage.get_rects(center), "-16-15 | -6-5");
	EXPECT_EQ(center->get_minimum_size(), Size2());

	AspectRatioContainer *aspect = stage.add_container<AspectRatioContainer>(Size2(200, 100), { { { 10, 20 } } });
	// Ratio is width by height. In 200 by 100, a ratio of 1 fits as 100 by 100 and covers as 200
	// by 200, with 50 sticking out above and below. Ratio 0 leaves the child at its minimum of 10
	// by 20.
	const struct {
		float ratio;
		AspectRatioContainer::StretchMode mode;
		const char *rects;
	} cases[] = {
		{ 1, AspectRatioContainer::STRETCH_FIT, "50-150 | 0-100" },
		{ 1, AspectRatioContainer::STRETCH_COVER, "0-200 | -50-150" },
		{ 2, AspectRatioContainer::STRETCH_WIDTH_CONTROLS_HEIGHT, "0-200 | 0-100" },
		{ 0.5, AspectRatioContainer::STRETCH_HEIGHT_CONTROLS_WIDTH, "75-125 | 0-100" },
		{ 0, AspectRatioContainer::STRETCH_FIT, "95-105 | 40-60" },
	};
	for (const auto &[ratio, mode, rects] : cases) {
		aspect->set_ratio(ratio);
		aspect->set_stretch_mode(mode);
		EXPECT_EQ(stage.get_rects(aspect), rects) << ratio;
	}
}

TEST(SplitContainer, MovesItsGap) {
	ContainerStage stage;
	HSplitContainer *split = stage.add_container<HSplitContainer>(Size2(200, 50), { { { 10, 0 }, EXPAND }, { { 20, 0 }, EXPAND } }, 12);
	split->add_icon_override("grabber", make_picture(16, 16));
	EXPECT_EQ(stage.get_ranges(split, 0), "0-94 106-200");
	// The layout leaves a gap of 12, with (200 - 12) / 2 = 94 on either side, but the minimum
	// counts the grabber's 16: 10 + 16 + 20.
	EXPECT_EQ(split->get_minimum_size(), Size2(46, 0));
	// The offset is kept as it was set, while the layout stops at the second child's minimum of
	// 20. Clamping takes effect with a layout, hence the get_ranges() whose text is dropped; 168 -
	// 94 = 74 remain.
	split->set_split_offset(1000);
	EXPECT_EQ(stage.get_ranges(split, 0), "0-168 180-200");
	EXPECT_EQ(split->get_split_offset(), 1000);
	split->clamp_split_offset();
	stage.get_ranges(split, 0);
	EXPECT_EQ(split->get_split_offset(), 74);

	EXPECT_EQ(split->get_cursor_shape(Point2(168, 5)), Control::CURSOR_ARROW);
	EXPECT_EQ(split->get_cursor_shape(Point2(169, 5)), Control::CURSOR_HSPLIT);
	stage.pointer = Vector2(170, 5);
	stage.button(BUTTON_LEFT, true);
	stage.move(Vector2(100, 5));
	EXPECT_EQ(stage.get_ranges(split, 0), "0-98 110-200");
	// Out of the tree it hears of no release.
	Node *parent = split->get_parent();
	parent->remove_child(split);
	stage.button(BUTTON_LEFT, false);
	parent->add_child(split);
	// The drag had brought the offset from 74 to 4. Had it outlived the removal, the first child
	// would now end at 94 + 74 - 120 = 48.
	stage.move(Vector2(50, 5));
	EXPECT_EQ(stage.get_ranges(split, 0), "0-98 110-200");
	split->set_collapsed(true);
	EXPECT_EQ(stage.get_ranges(split, 0), "0-94 106-200");
	split->set_dragger_visibility(SplitContainer::DRAGGER_HIDDEN_COLLAPSED);
	EXPECT_EQ(stage.get_ranges(split, 0), "0-100 100-200");
	for (int i = 0; i < 2; ++i) {
		Object::cast_to<Control>(split->get_child(i))->set_stretch_ratio(0);
	}
	EXPECT_EQ(stage.get_ranges(split, 0), "0-100 100-200");
	Object::cast_to<Control>(split->get_child(0))->hide();
	MessageQueue::get_singleton()->flush();
	EXPECT_EQ(Object::cast_to<Control>(split->get_child(1))->get_rect(), Rect2(0, 0, 200, 50));
}

TEST(ViewportContainer, FeedsItsViewports) {
	ContainerStage stage;
	ViewportContainer *container = stage.add<ViewportContainer>();
	container->set_position(Vector2(10, 0));
	Viewport *viewport = stage.add<Viewport>(container);
	viewport->set_size(Size2(30, 40));
	EXPECT_EQ(container->get_minimum_size(), Size2(30, 40));
	container->set_stretch(true);
	container->set_stretch_shrink(2);
	container->set_size(Size2(301, 200));
	EXPECT_EQ(viewport->get_size(), Size2(150, 100));
	EXPECT_EQ(stage.add<Viewport>(container)->get_size(), Size2(150, 100));

	ToldControl *inside = stage.add_told("inside", Rect2(0, 0, 150, 100), viewport);
	const Ref<InputEventMouseButton> press(memnew(InputEventMouseButton));
	press->set_button_index(BUTTON_LEFT);
	press->set_pressed(true);
	press->set_position(Vector2(110, 40));
	// Events are moved into the container and then shrunk: (110 - 10) / 2 = 50 and 40 / 2 = 20.
	// Warping goes the other way: (40, 15) in a control at (10, 5) is (50, 20) in the viewport,
	// which doubled and moved by 10 is (110, 40).
	container->call("_input", press);
	EXPECT_EQ(inside->last_position, Vector2(50, 20));
	const InputDefault input;
	inside->set_position(Vector2(10, 5));
	inside->warp_mouse(Vector2(40, 15));
	EXPECT_EQ(HeadlessOS::get()->pointer, Vector2(110, 40));
	const Silence silence;
	container->call("_input", Variant());
	container->set_stretch_shrink(0);
	EXPECT_EQ(container->get_stretch_shrink(), 2);
	container->hide();
	EXPECT_EQ(viewport->get_update_mode(), Viewport::UPDATE_DISABLED);
}

// Needs another height whenever it has got what it needed, for ever or until it is large enough.
class Restless : public Control {
	OBJECT_CLASS(Restless, Control);

protected:
	void _notification(int p_what) {
		if (p_what == NOTIFICATION_RESIZED) {
			++turns;
			minimum_size_changed();
		}
	}

public:
	int turns = 0;
	bool grows = false;

	Size2 get_minimum_size() const override { return Size2(0, grows ? MIN(turns, 300) : 10 + turns % 2); }
};

TEST(Containers, RestWhenSizesGoInCircles) {
	ContainerStage stage;
	VBoxContainer *container = stage.add_container<VBoxContainer>(Size2(100, 100), { { { 10, 10 } } });
	Restless *restless = stage.add<Restless>(container);
	MessageQueue::get_singleton()->flush();
	// The flush returns only if the circle is broken off. Later changes still have to be laid out,
	// which the child added next checks.
	EXPECT_LT(restless->turns, 1000);
	const Control *last = stage.add_child(container, { { 30, 10 } });
	MessageQueue::get_singleton()->flush();
	EXPECT_EQ(last->get_size(), Size2(100, 10));
	restless->grows = true;
	restless->minimum_size_changed();
	MessageQueue::get_singleton()->flush();
	EXPECT_EQ(restless->get_size(), Size2(100, 300));
	EXPECT_EQ(last->get_position(), Point2(0, 310));
}

// Whoever is placed may free the others, or the container.
TEST(Containers, OutliveTheirChildren) {
	ContainerStage stage;
	// The container moves below a holder, so that freeing the holder frees it too. The first
	// layout is flushed before the signal is connected, or it could already free something; the
	// minimum of 400 then forces another resize.
	const auto test = [&](Container *p_container, bool p_frees_container) {
		Node *const holder = stage.add<Control>();
		stage.tree->get_root()->remove_child(p_container);
		holder->add_child(p_container);
		Control *first = Object::cast_to<Control>(p_container->get_child(0));
		MessageQueue::get_singleton()->flush();
		first->connect("resized", p_frees_container ? holder : p_container->get_child(1), "free");
		first->set_custom_minimum_size(Size2(400, 400));
		// Taken beforehand, as the pointer may dangle after the flush while the id can still be
		// looked up.
		const ObjectID id = p_container->get_instance_id();
		MessageQueue::get_singleton()->flush();
		EXPECT_EQ(ObjectDB::get_instance(id) == nullptr, p_frees_container) << id;
	};
	const Silence silence;
	for (const bool frees_container : { false, true }) {
		const std::vector<ContainerStage::Child> children = { { { 10, 10 } }, { { 10, 10 } }, { { 10, 10 } } };
		test(stage.add_container<VBoxContainer>(Size2(100, 100), children), frees_container);
		test(stage.add_container<GridContainer>(Size2(100, 100), children), frees_container);
		test(stage.add_container<MarginContainer>(Size2(100, 100), children), frees_container);
		test(stage.add_container<HSplitContainer>(Size2(100, 100), children), frees_container);
	}
}
