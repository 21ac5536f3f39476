/*
 * Clicks and drags tabs on a stage with round measures, then compares places, current tabs and
 * signals with values that can be worked out by hand. A TabStage builds the bar or container, and
 * its listener gathers signals in one string, which take() hands over and empties, so a check
 * covers what came since the one before. Where titles, pictures or alignment change, a test draws
 * the control before it clicks, so that the click meets the new places. Tabs comes first, then
 * TabContainer with its pages, header and menu.
 */
#include "scene/gui/containers/tab_container.h"
#include "scene/gui/containers/tabs.h"
#include "scene/gui/popups/popup.h"
#include "tests/reports.h"
#include "tests/scene/gui/drawn_control.h"

// Writes down the signals of tabs.
class TabListener : public Node {
	OBJECT_CLASS(TabListener, Node);

	// A signal's own argument comes before the bound one, so a signal heard here must carry
	// exactly one number. Tab 2 and the bound "tab_changed" become "tab_changed 2".
	void _hear(int p_tab, const String &p_signal) { heard += String(heard.empty() ? "" : ", ") + p_signal + " " + itos(p_tab); }

protected:
	static void _bind_methods() { ClassDB::bind_method({ "hear" }, &TabListener::_hear); }

public:
	String heard;

	void listen(Object *p_to, std::initializer_list<const char *> p_signals) {
		for (const char *signal : p_signals) {
			Vector<Variant> binds;
			// One method hears different signals, so the name is bound to tell them apart.
			binds.push_back(signal);
			p_to->connect(signal, this, "hear", binds);
		}
	}
	std::string take() { return std::exchange(heard, String()).utf8().get_data(); }
};

struct TabStage : public ActionStage {
	TabListener *listener = add<TabListener>();

	// Arrows and crosses of 10, boxes without margins.
	template <typename T>
	T *add_tabs(const Size2 &p_size) {
		T *tabs = add<T>();
		for (const char *name : { "increment", "decrement", "increment_highlight", "decrement_highlight", "close", "menu" }) {
			tabs->add_icon_override(name, make_picture(10, 10));
		}
		for (const char *name : { "tab_fg", "tab_bg", "tab_disabled", "button", "button_pressed", "panel" }) {
			tabs->add_stylebox_override(name, make_box(0));
		}
		for (const char *name : { "hseparation", "side_margin" }) {
			tabs->add_constant_override(name, 0);
		}
		// Letters of this font are ten wide: "aa" makes a tab of 20.
		tabs->add_font_override("font", Ref<Font>(memnew(BlockFont)));
		tabs->set_size(p_size);
		return tabs;
	}
	// The rectangles are dropped, since just the drawing is wanted.
	void draw(Control *p_control) { get_drawn<DrawnRect>(p_control); }
	void drag(const Vector2 &p_from, const Vector2 &p_to) {
		// button() is given no place, so the pointer has to be there before the press.
		pointer = p_from;
		button(BUTTON_LEFT, true);
		// A first move of 12 pixels turns the press into a drag; the next one carries it to the
		// target.
		move(p_from + Vector2(0, 12));
		move(p_to);
		button(BUTTON_LEFT, false);
	}
};

TEST(Tabs, KeepsItsCurrentTab) {
	TabStage stage;
	Tabs *tabs = stage.add_tabs<Tabs>(Size2(200, 20));
	stage.listener->listen(tabs, { "tab_changed", "tab_clicked", "tab_close" });
	for (const char *title : { "aa", "bb", "cc" }) {
		tabs->add_tab(title);
	}
	EXPECT_EQ(tabs->get_current_tab(), 0);
	tabs->set_current_tab(2);
	// The current tab is the last one, so its removal makes the one before it current.
	tabs->remove_tab(2);
	EXPECT_EQ(tabs->get_current_tab(), 1);
	// The current index stays 1, though "aa" now stands there instead of "bb". Neither this nor
	// the removal sends tab_changed, so the listener has heard just the call of set_current_tab.
	tabs->move_tab(0, 1);
	EXPECT_EQ(tabs->get_tab_title(1), "aa");
	EXPECT_EQ(tabs->get_current_tab(), 1);
	EXPECT_EQ(stage.listener->take(), "tab_changed 2");

	tabs->set_tab_align(Tabs::ALIGN_RIGHT);
	stage.draw(tabs);
	// Two tabs of 20 at the right end of 200: the first begins at 200 - 40 = 160.
	EXPECT_EQ(tabs->get_tab_rect(0), Rect2(160, 0, 20, 20));
	stage.click(Vector2(165, 5));
	stage.draw(tabs);
	stage.click(Vector2(165, 5));
	// The first click changes the tab and then reports itself; the second finds tab 0 current
	// already.
	EXPECT_EQ(stage.listener->take(), "tab_changed 0, tab_clicked 0, tab_clicked 0");
	tabs->set_tab_disabled(1, true);
	stage.click(Vector2(185, 5));
	EXPECT_EQ(stage.listener->take(), "");

	// By finger: the pointer comes from nowhere.
	tabs->set_tab_close_display_policy(Tabs::CLOSE_BUTTON_SHOW_ALWAYS);
	// A cross makes a tab 30 wide, so tab 0 now reaches from 140 to 170. The click at 165, on the
	// title before, meets its cross; the one at 195 meets the cross of the disabled tab, which
	// stays silent.
	stage.draw(tabs);
	stage.click(Vector2(165, 5));
	stage.click(Vector2(195, 5));
	EXPECT_EQ(stage.listener->take(), "tab_close 0");
	tabs->set_tab_close_display_policy(Tabs::CLOSE_BUTTON_SHOW_NEVER);

	// A picture takes its room without a title, too.
	tabs->set_tab_align(Tabs::ALIGN_LEFT);
	tabs->set_tab_title(0, "");
	tabs->set_tab_icon(0, make_picture(30, 10));
	stage.draw(tabs);
	EXPECT_EQ(tabs->get_tab_rect(1), Rect2(30, 0, 20, 20));

	const Silence silence;
	Reports reports;
	tabs->set_current_tab(7);
	tabs->set_tab_align(Tabs::ALIGN_MAX);
	EXPECT_TRUE(reports.has("p_current") && reports.has("p_align"));
	tabs->remove_tab(0);
	tabs->remove_tab(0);
	// An emptied bar has no current tab, and a tab added later does not become current by itself,
	// unlike the first one of a new bar.
	EXPECT_EQ(tabs->get_current_tab(), -1);
	tabs->add_tab("a");
	stage.draw(tabs);
	EXPECT_EQ(tabs->get_current_tab(), -1);
}

TEST(Tabs, ScrollsToWhatIsWanted) {
	TabStage stage;
	Tabs *tabs = stage.add_tabs<Tabs>(Size2(120, 20));
	// 20, 20, 20, 90 and 30 wide, in a row of 100.
	for (const char *title : { "aa", "bb", "cc", "ddddddddd", "eee" }) {
		tabs->add_tab(title);
	}
	stage.draw(tabs);
	EXPECT_TRUE(tabs->get_offset_buttons_visible());
	// The cases build on each other, as the offset stays where the last one left it. Tab 2 ends at
	// 60 and needs no scrolling. Tab 3 fits only alone, for 20 + 90 is more than 100, and 90 + 30
	// pushes it out again for tab 4. Going back, the wanted tab becomes the first.
	const struct { int wanted, first; } cases[] = { { 2, 0 }, { 3, 3 }, { 4, 4 }, { 1, 1 }, { 0, 0 } };
	for (const auto &[wanted, first] : cases) {
		tabs->ensure_tab_visible(wanted);
		stage.draw(tabs);
		EXPECT_EQ(tabs->get_tab_offset(), first) << wanted;
	}
	// The arrow at 100 goes back and has nowhere to go from 0. The one at 110 leads to 1, and the
	// wheel to 2.
	stage.click(Vector2(105, 5));
	EXPECT_EQ(tabs->get_tab_offset(), 0);
	stage.click(Vector2(115, 5));
	stage.click(Vector2(50, 5), BUTTON_WHEEL_DOWN);
	EXPECT_EQ(tabs->get_tab_offset(), 2);
	// Not past a tab that is too wide for the bar.
	tabs->set_current_tab(3);
	tabs->set_size(Size2(60, 20));
	EXPECT_EQ(tabs->get_tab_offset(), 3);
	// Without the arrows 150 are left: 20 + 90 + 30 = 140 fits, another 20 does not, so tab 2
	// comes first. At 180 the five tabs fit exactly and the arrows go.
	tabs->set_size(Size2(170, 20));
	EXPECT_EQ(tabs->get_tab_offset(), 2);
	tabs->set_size(Size2(180, 20));
	stage.draw(tabs);
	EXPECT_FALSE(tabs->get_offset_buttons_visible());
}

TEST(Tabs, AreExchangedBetweenBars) {
	TabStage stage;
	Tabs *from = stage.add_tabs<Tabs>(Size2(100, 20));
	Tabs *to = stage.add_tabs<Tabs>(Size2(100, 20));
	to->set_position(Point2(0, 100));
	for (Tabs *tabs : { from, to }) {
		tabs->add_tab("a");
		tabs->add_tab("b");
		tabs->set_tab_align(Tabs::ALIGN_LEFT);
		tabs->set_drag_to_rearrange_enabled(true);
		stage.draw(tabs);
	}
	// Starts at a height of 2, so that the first move of the drag ends at 14, still inside the
	// bar. Without a common group the other bar refuses the tab.
	stage.drag(Vector2(5, 2), Vector2(50, 110));
	EXPECT_EQ(to->get_tab_count(), 2);
	from->set_tabs_rearrange_group(1);
	to->set_tabs_rearrange_group(1);
	// The tabs of the target end at 20, so a drop at 50 puts the new one last and makes it
	// current.
	stage.drag(Vector2(5, 2), Vector2(50, 110));
	EXPECT_EQ(from->get_tab_count(), 1);
	EXPECT_EQ(to->get_tab_title(2), "a");
	EXPECT_EQ(to->get_current_tab(), 2);
	stage.drag(Vector2(5, 102), Vector2(50, 110));
	EXPECT_EQ(to->get_tab_title(0), "b");
}

TEST(TabContainer, ShowsOnePage) {
	TabStage stage;
	TabContainer *tabs = stage.add_tabs<TabContainer>(Size2(200, 100));
	tabs->add_stylebox_override("panel", make_box(5));
	tabs->set_tab_align(TabContainer::ALIGN_LEFT);
	stage.listener->listen(tabs, { "tab_selected", "tab_changed" });
	// A node that is no control is no page and must not shift the numbers of the tabs.
	stage.add<Node>(tabs);
	Control *pages[3];
	for (Control *&page : pages) {
		page = stage.add<Control>(tabs);
		page->set_name("page");
	}
	EXPECT_EQ(stage.listener->take(), "tab_changed 0");
	// The header is 20 high and the panel has margins of 5: 20 + 5 = 25 from the top, and 100 - 20
	// - 10 = 70 remain.
	EXPECT_EQ(pages[0]->get_rect(), Rect2(5, 25, 190, 70));
	EXPECT_FALSE(pages[1]->is_visible());
	EXPECT_EQ(tabs->get_minimum_size(), Size2(10, 30));
	// Below the tallest picture.
	tabs->set_tab_icon(1, make_picture(10, 50));
	EXPECT_EQ(pages[0]->get_rect(), Rect2(5, 55, 190, 40));
	tabs->remove_child(pages[1]);
	// The header is measured again by a deferred call, so the queue has to run first. The picture
	// leaves with its page and is back when the page returns.
	MessageQueue::get_singleton()->flush();
	EXPECT_EQ(pages[0]->get_rect(), Rect2(5, 25, 190, 70));
	tabs->add_child_below_node(pages[0], pages[1]);
	EXPECT_EQ(pages[0]->get_rect(), Rect2(5, 55, 190, 40));
	tabs->set_tab_icon(1, Ref<Texture>());
	EXPECT_EQ(stage.listener->take(), "tab_selected 0");

	for (int i = 0; i < 3; ++i) {
		tabs->set_tab_title(i, "abc");
	}
	pages[1]->set_meta("_tab_hidden", true);
	stage.draw(tabs);
	// With tab 1 hidden, tab 2 follows at 30.
	stage.click(Vector2(35, 5));
	EXPECT_EQ(tabs->get_current_tab(), 2);
	EXPECT_EQ(stage.listener->take(), "tab_selected 2, tab_changed 2");
	EXPECT_EQ(tabs->get_previous_tab(), 0);
	memdelete(pages[2]);
	MessageQueue::get_singleton()->flush();
	// Two pages are left, so the current index falls from 2 to 1, even though the tab of that page
	// is hidden.
	EXPECT_TRUE(pages[1]->is_visible());
	EXPECT_EQ(stage.listener->take(), "tab_selected 1");

	// A clicked page may take the container with it.
	Node *holder = stage.add<Control>();
	stage.tree->get_root()->remove_child(tabs);
	holder->add_child(tabs);
	stage.draw(tabs);
	// Showing page 0 frees the holder and the container in it in the middle of the click.
	// Afterwards just the id may be asked, as the pointer leads nowhere.
	pages[0]->connect("visibility_changed", holder, "free");
	const ObjectID id = tabs->get_instance_id();
	const Silence silence;
	stage.click(Vector2(5, 5));
	EXPECT_EQ(ObjectDB::get_instance(id), nullptr);
}

TEST(TabContainer, ScrollsItsHeader) {
	TabStage stage;
	TabContainer *tabs = stage.add_tabs<TabContainer>(Size2(100, 100));
	for (int i = 0; i < 5; ++i) {
		stage.add<Control>(tabs);
		tabs->set_tab_title(i, "abc");
	}
	stage.draw(tabs);
	// Two fit before the arrows.
	stage.click(Vector2(95, 5));
	stage.draw(tabs);
	tabs->set_tab_align(TabContainer::ALIGN_LEFT);
	stage.draw(tabs);
	stage.click(Vector2(35, 5));
	EXPECT_EQ(tabs->get_current_tab(), 2);
	stage.click(Vector2(85, 5));
	stage.draw(tabs);
	stage.click(Vector2(5, 5));
	EXPECT_EQ(tabs->get_current_tab(), 0);

	TabContainer *other = stage.add_tabs<TabContainer>(Size2(100, 100));
	other->set_position(Point2(200, 0));
	for (TabContainer *container : { tabs, other }) {
		container->set_drag_to_rearrange_enabled(true);
		container->set_tabs_rearrange_group(3);
	}
	stage.add<Node>(other);
	stage.draw(other);
	Control *page = tabs->get_tab_control(1);
	// The drop is far below the header of an empty container. The page arrives with its title and
	// becomes current.
	stage.drag(Vector2(35, 5), Vector2(250, 50));
	EXPECT_EQ(other->get_current_tab_control(), page);
	EXPECT_EQ(other->get_tab_title(0), "abc");
	EXPECT_EQ(tabs->get_tab_count(), 4);
}

TEST(TabContainer, OpensAMenuFromItsHeader) {
	TabStage stage;
	TabContainer *tabs = stage.add_tabs<TabContainer>(Size2(200, 100));
	stage.add<Control>(tabs);
	Popup *popup = stage.add<Popup>();
	popup->set_size(Size2(50, 40));
	// A plain control is refused as a popup.
	tabs->set_popup(stage.add<Control>());
	EXPECT_EQ(tabs->get_popup(), nullptr);
	tabs->set_popup(popup);
	stage.draw(tabs);
	stage.click(Vector2(195, 5));
	EXPECT_TRUE(popup->is_visible());
	// The right edges meet: 200 - 50 = 150. With a minimum width of 80 it is 200 - 80 = 120,
	// whatever size was set.
	EXPECT_EQ(popup->get_position(), Point2(150, 10));
	popup->hide();
	popup->set_custom_minimum_size(Size2(80, 40));
	stage.click(Vector2(195, 5));
	EXPECT_EQ(popup->get_position(), Point2(120, 10));
	popup->hide();
	// The popup belongs to somebody else.
	tabs->connect("pre_popup_pressed", popup, "free");
	const Silence silence;
	stage.click(Vector2(195, 5));
	EXPECT_EQ(tabs->get_popup(), nullptr);
	// Nothing is compared here; drawing and clicking just have to get by without the popup.
	stage.draw(tabs);
	stage.click(Vector2(195, 5));
}
