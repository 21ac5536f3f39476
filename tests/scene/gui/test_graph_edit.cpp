/*
 * Checks a graph editor and its nodes by sending pointer input and comparing signals, offsets,
 * scrolling and drawn shapes with numbers worked out by hand. GraphStage makes that possible by
 * replacing the theme's sizes with fixed ones and by switching off snapping and hiding the map.
 * The editor asks for connections by signals, which GraphLog writes down with their arguments and
 * does not carry out, so the graph changes only where a test changes it. Drawing and layout are
 * deferred: a change needs a flush before positions are read or clicked, and drag() and add_node()
 * end with one.
 */
#include "scene/gui/graph/graph_edit.h"
#include "scene/gui/graph/graph_node.h"
#include "tests/reports.h"
#include "tests/scene/gui/drawn_control.h"
#include "tests/scene/gui/signal_log.h"

static const Color WHITE(1, 1, 1);

// Writes down the arguments, too.
class GraphLog : public Node {
	OBJECT_CLASS(GraphLog, Node);

	void _told(const String &p_from, int p_from_port, const Variant &p_to, const Variant &p_to_port, const Variant &p_signal) {
		// The name of the signal is bound as the last argument. Requests carry four of their own,
		// so it arrives in p_signal; those that end in the empty carry three, so it arrives in
		// p_to_port and p_signal stays nil. They give "connection_request:a0b0 " and
		// "connection_to_empty:a0 ".
		const bool is_short = p_signal.get_type() == Variant::NIL;
		text += std::string(String(is_short ? p_to_port : p_signal).utf8().get_data()) + ":" + p_from.utf8().get_data() +
				std::to_string(p_from_port);
		text += is_short ? " " : std::string(String(p_to).utf8().get_data()) + String(p_to_port).utf8().get_data() + " ";
	}

protected:
	static void _bind_methods() {
		// The default for the last parameter is what lets signals with one argument less call this
		// method.
		ClassDB::bind_method({ "_told", "from", "from_port", "to", "to_port", "signal" }, &GraphLog::_told, Variant());
	}

public:
	std::string text;
	std::string take() { return std::exchange(text, std::string()); }
};

// Nodes are 100 wide, with 24 above their rows of 20; ports lie on the edges and reach 10 to the sides and 5 up and down.
struct GraphStage : public ActionStage {
	SignalLog *log = add<SignalLog>();
	GraphLog *graph_log = add<GraphLog>();
	GraphEdit *edit = add<GraphEdit>();

	GraphStage() {
		edit->add_constant_override("port_grab_distance_horizontal", 10);
		edit->add_constant_override("port_grab_distance_vertical", 5);
		edit->set_use_snap(false);
		edit->set_size(Size2(400, 300));
		// The map lies in the lower right corner and would catch clicks that are meant for the
		// plane.
		get_map()->hide();
		for (const char *signal : { "connection_request", "disconnection_request", "connection_to_empty", "connection_from_empty" }) {
			edit->connect(signal, graph_log, "_told", { signal });
		}
		flush();
	}
	// The last argument includes nodes without an owner, such as those the editor makes for
	// itself.
	Control *get_map() { return Object::cast_to<Control>(edit->find_node("_minimap", true, false)); }
	static void flush() { MessageQueue::get_singleton()->flush(); }
	// Covers what the theme adds to a node's size, so that positions in the tests follow from 24
	// for the title and 20 for a row.
	static void set_look(GraphNode *p_node) {
		for (const char *name : { "frame", "selectedframe", "comment", "commentfocus" }) {
			const Ref<StyleBoxEmpty> box(memnew(StyleBoxEmpty));
			box->set_default_margin(MARGIN_TOP, 24);
			p_node->add_stylebox_override(name, box);
		}
		for (const char *name : { "close", "resizer", "port" }) {
			p_node->add_icon_override(name, make_picture(10, 10));
		}
		for (const char *name : { "separation", "port_offset", "close_offset", "title_offset" }) {
			p_node->add_constant_override(name, 0);
		}
		p_node->add_font_override("title_font", Ref<Font>(memnew(BlockFont)));
	}
	static Control *add_row(GraphNode *p_node) {
		Control *row = memnew(Control);
		row->set_custom_minimum_size(Size2(100, 20));
		// Lets the pointer through to the node, which would otherwise not be hit where a row
		// covers it.
		row->set_mouse_filter(Control::MOUSE_FILTER_IGNORE);
		p_node->add_child(row);
		return row;
	}
	// With as many rows as types, which are those of both ports.
	GraphNode *add_node(const char *p_name, const Vector2 &p_offset, std::initializer_list<int> p_types = { 0 }) {
		GraphNode *node = memnew(GraphNode);
		set_look(node);
		node->set_name(p_name);
		node->set_offset(p_offset);
		int index = 0;
		for (const int type : p_types) {
			add_row(node);
			// The port of row i lies 24 + 20 * i + 10 below the top of the node, so at 34 and 54
			// for the first two.
			node->set_slot(index++, true, type, WHITE, true, type, WHITE);
		}
		edit->add_child(node);
		flush();
		return node;
	}
	void drag(const Vector2 &p_from, const Vector2 &p_to) {
		pointer = p_from;
		button(BUTTON_LEFT, true);
		move(p_to);
		button(BUTTON_LEFT, false);
		flush();
	}
};

TEST(GraphNode, KeepsSlots) {
	GraphStage stage;
	GraphNode *node = stage.add<GraphNode>();
	stage.set_look(node);
	node->add_constant_override("port_offset", 3);
	node->add_constant_override("separation", 1);
	stage.add_row(node)->set_custom_minimum_size(Size2(100, 15));
	stage.add_row(node)->set_as_toplevel(true);
	stage.add<Node>(node);
	stage.add_row(node)->hide();
	node->set_size(Size2(200, 0));
	stage.flush();
	// The height of 0 grows to the minimum. Of the four children two count as rows: 24 + 15 + 1 +
	// 20 = 60.
	EXPECT_EQ(node->get_size(), Size2(200, 60));
	node->set_slot(0, true, 4, Color(1, 0, 0), false, 0, WHITE, make_picture(2, 2));
	node->set_slot(1, true, 0, WHITE, true, 5, WHITE);
	// There is no row 7, so this slot adds to neither count below.
	node->set_slot(7, true, 0, WHITE, true, 5, WHITE);
	EXPECT_EQ(node->get_connection_input_count(), 2);
	// The middle of the first row is at 24 + 7.5, cut to 31, and that of the second at 24 + 15 + 1
	// + 10 = 50. The port offset moves both 3 inwards.
	EXPECT_EQ(node->get_connection_input_position(0), Vector2(3, 31));
	EXPECT_EQ(node->get_connection_input_position(1), Vector2(3, 50));
	EXPECT_EQ(node->get_connection_output_count(), 1);
	node->set_scale(Vector2(2, 2));
	// Ports are counted by side and not by slot: output 0 is in slot 1. It lies at (200 - 3, 50),
	// doubled by the scale.
	EXPECT_EQ(node->get_connection_output_position(0), Vector2(394, 100));
	EXPECT_EQ(node->get_connection_output_type(0), 5);

	List<PropertyInfo> properties;
	node->get_property_list(&properties);
	int count = 0;
	for (const PropertyInfo &property : properties) {
		count += property.name.begins_with("slot/");
	}
	// Enabled, type and color for two sides make six properties for each of two rows.
	EXPECT_EQ(count, 12);
	const Silence silence;
	Reports reports;
	// "x" is read as index 0 and switches off that slot's left port. Index -1 has a known name, so
	// the write counts as valid although it is refused with a report.
	const struct {
		const char *name;
		Variant value;
		bool is_known;
	} writes[] = { { "slot/1/right_type", 9, true }, { "slot/x/left_enabled", false, true }, { "slot/0/bogus", 1, false },
		{ "slot/-1/left_type", 5, true } };
	for (const auto &[name, value, is_known] : writes) {
		// Looked at before each write, so that just the last of them may report anything.
		EXPECT_TRUE(reports.empty()) << name;
		bool is_valid = false;
		node->set(name, value, &is_valid);
		EXPECT_EQ(is_valid, is_known) << name;
	}
	EXPECT_TRUE(reports.has("p_idx < 0"));
	EXPECT_EQ(int(node->get("slot/1/right_type")), 9);
	EXPECT_FALSE(node->is_slot_enabled_left(0));
	// Writing one property of a slot keeps its others, also while the port is disabled.
	EXPECT_EQ(node->get_slot_type_left(0), 4);
	node->set_slot(0, false, 0, WHITE, false, 0, WHITE, make_picture(2, 2));
	EXPECT_EQ(node->get_slot_color_left(0), WHITE);
	EXPECT_EQ(node->get_connection_input_color(3), Color());
	EXPECT_TRUE(reports.has("conn_input_cache.size()"));
}

TEST(GraphNode, TellsWhatTheUserWants) {
	GraphStage stage;
	GraphNode *node = stage.add_node("a", Vector2(100, 100));
	node->set_title("abc");
	node->set_show_close_button(true);
	node->set_resizable(true);
	node->set_size(Size2(100, 80));
	node->set_selected(true);
	stage.flush();
	EXPECT_EQ(node->get_minimum_size(), Size2(100, 44));
	stage.log->listen(node, "raise_request");
	stage.log->listen(node, "close_request");
	stage.log->listen(node, "set_grapg_selected", true, "selected");
	stage.log->listen(node, "resize_request", true, "resize");
	// The result is dropped: it is the drawing that is needed, since it places the close button
	// that is clicked later. It is repeated after the offset has changed.
	get_drawn<DrawnRect>(node);
	// The title is "close" high, above the node's corner.
	const Point2 corner = node->get_global_position();
	EXPECT_EQ(corner, Point2(100, 100));
	node->add_constant_override("close_offset", 12);
	get_drawn<DrawnRect>(node);
	stage.click(corner + Vector2(95, 5));
	EXPECT_EQ(stage.log->take(), "selected:False close_request");
	// The pointer moves by (30, -10), so 100 by 80 becomes a request for 130 by 70. The node keeps
	// its size until someone answers.
	stage.drag(corner + Vector2(95, 75), corner + Vector2(125, 65));
	EXPECT_EQ(stage.log->take(), "resize:(130, 70)");
	EXPECT_EQ(node->get_size(), Size2(100, 80));
	stage.click(corner + Vector2(50, 60));
	EXPECT_EQ(stage.log->take(), "raise_request selected:True");

	// A comment is hit just at its title, which is 24 high, and at the resizer in its last 10 by
	// 10 pixels, so that nodes lying on it can be reached.
	node->set_comment(true);
	for (const auto &[point, is_inside] :
			{ std::pair(Point2(50, 50), false), std::pair(Point2(50, 23), true), std::pair(Point2(91, 71), true) }) {
		EXPECT_EQ(node->has_point(point), is_inside);
	}
}

TEST(GraphEdit, KeepsConnections) {
	GraphStage stage;
	GraphEdit *edit = stage.edit;
	stage.add_node("a", Vector2());
	stage.add_node("b", Vector2(200, 0));
	// The second call succeeds as well but adds no second entry.
	for (int i = 0; i < 2; ++i) {
		EXPECT_EQ(edit->connect_node("a", 0, "b", 0), OK);
	}
	edit->connect_node("b", 0, "a", 0);
	// Accepted although there is no such node; the entry is dropped with a report when the
	// connections are drawn.
	edit->connect_node("a", 0, "gone", 0);
	EXPECT_EQ(edit->get_connection_list().size(), 3);
	edit->disconnect_node("b", 0, "a", 1);
	EXPECT_TRUE(edit->is_node_connected("b", 0, "a", 0));
	Control *layer = Object::cast_to<Control>(edit->get_node(String("CLAYER")));
	{
		const Silence silence;
		stage.flush();
		EXPECT_FALSE(edit->is_node_connected("a", 0, "gone", 0));
	}
	// Each curve is one connected line.
	EXPECT_EQ(get_drawn<RasterizerCanvas::Item::CommandPolyLine>(layer).size(), 2u);
	edit->set_connection_activity("a", 0, "b", 0, 0.5);
	Dictionary entry = edit->get_connection_list()[0];
	EXPECT_EQ(entry.size(), 4);
	// The dictionary holds the two names as strings and the two ports; the activity set above is
	// not part of it.
	EXPECT_EQ(entry["to"].get_type(), Variant::STRING);
	edit->clear_connections();
	edit->add_valid_connection_type(1, 2);
	EXPECT_TRUE(edit->is_valid_connection_type(1, 2));
	EXPECT_FALSE(edit->is_valid_connection_type(2, 1));
}

TEST(GraphEdit, ZoomsAndScrolls) {
	GraphStage stage;
	GraphEdit *edit = stage.edit;
	GraphNode *node = stage.add_node("a", Vector2(300, 100));
	stage.log->listen(edit, "scroll_offset_changed", true, "scrolled");
	edit->set_scroll_ofs(Vector2(100, 50));
	stage.flush();
	EXPECT_EQ(node->get_position(), Vector2(200, 50));
	EXPECT_EQ(stage.log->take(), "");
	// Each step multiplies or divides by 1.2 and stops at 1.728. At 1.2 the scroll has to be (160,
	// 90), as (160 + 200) / 1.2 = 300 and (90 + 150) / 1.2 = 200 is the middle from before.
	const struct {
		const char *method;
		float zoom;
	} steps[] = { { "_zoom_plus", 1.2f }, { "_zoom_plus", 1.44f }, { "_zoom_plus", 1.728f }, { "_zoom_plus", 1.728f }, { "_zoom_reset", 1 },
		{ "_zoom_minus", 0.8333333f }, { "_zoom_minus", 0.6944444f }, { "_zoom_minus", 0.5787037f } };
	for (const auto &[method, zoom] : steps) {
		edit->call(method);
		stage.flush();
		EXPECT_FLOAT_EQ(edit->get_zoom(), zoom);
		// The middle stays where it was, but for whole pixels.
		EXPECT_LT(((edit->get_scroll_ofs() + Vector2(200, 150)) / zoom).distance_to(Vector2(300, 200)), 5);
		EXPECT_EQ(node->get_scale(), Vector2(edit->get_zoom(), edit->get_zoom()));
	}
	// Comparisons with this value are false, so limits alone would let it through.
	edit->set_zoom(std::numeric_limits<float>::quiet_NaN());
	EXPECT_FLOAT_EQ(edit->get_zoom(), 0.5787037f);
	edit->set_zoom(1);
	edit->set_scroll_ofs(Vector2());
	stage.log->take();
	// One click scrolls twice, by an eighth of the view's height each: 300 / 8 = 37.5.
	stage.click(Vector2(50, 200), BUTTON_WHEEL_DOWN);
	EXPECT_EQ(stage.log->take(), "scrolled:(0, 37.5) scrolled:(0, 75)");
	edit->set_size(Size2(50, 30));
	EXPECT_EQ(edit->get_scroll_ofs(), Vector2(0, 75));
	// As far as the nodes reach by now.
	node->set_offset(Vector2(700, 100));
	// The node now ends at 700 + 100 = 800, which is where the 2000 is cut. No flush comes in
	// between.
	edit->set_scroll_ofs(Vector2(2000, 50));
	EXPECT_EQ(edit->get_scroll_ofs(), Vector2(800, 50));

	const Silence silence;
	// Too small a step is refused and leaves 20, while too large a one is cut to 100.
	edit->set_snap(4);
	EXPECT_EQ(edit->get_snap(), 20);
	edit->set_snap(150);
	EXPECT_EQ(edit->get_snap(), 100);

	// Drawing tells the bars how far the nodes reach: who hears of it may free all.
	Control *holder = stage.add<Control>();
	// Outside of the tree the reach still has to follow a new node, and the scroll has to survive
	// the way back in.
	edit->get_parent()->remove_child(edit);
	stage.add_node("b", Vector2(1000, 0));
	edit->set_scroll_ofs(Vector2(800, 20));
	EXPECT_EQ(edit->get_scroll_ofs(), Vector2(800, 20));
	edit->set_size(Size2(400, 300));
	holder->add_child(edit);
	stage.flush();
	EXPECT_EQ(edit->get_scroll_ofs(), Vector2(800, 20));
	edit->find_node("_h_scroll", true, false)->connect("changed", holder, "free");
	const ObjectID id = edit->get_instance_id();
	// The flush in add_node() draws, the bar's range changes and the holder is freed with the
	// editor in it. The node that is returned is gone by then, too.
	stage.add_node("far", Vector2(5000, 0));
	EXPECT_EQ(ObjectDB::get_instance(id), nullptr);
}

TEST(GraphEdit, AsksForConnections) {
	GraphStage stage;
	GraphEdit *edit = stage.edit;
	// Rows of types 1 and 2; their ports are 10 and 30 below the title.
	stage.add_node("a", Vector2(50, 100), { 1, 2 });
	GraphNode *b = stage.add_node("b", Vector2(250, 100), { 1, 2 });
	// Node "a" ends at 50 + 100 = 150, and its first port is 24 + 10 below 100.
	const Vector2 out(150, 134);
	const Vector2 in(250, 134);
	const Vector2 row(0, 20);
	// A drag that starts at an input is still told from output to input. The grab area includes
	// -10 but not +10, so the last drag starts nothing. Types 1 and 2 don't match, so that drag
	// counts as ending in the empty.
	const struct {
		Vector2 from, to;
		const char *told;
	} drags[] = {
		{ out, in, "connection_request:a0b0 " },
		{ in + Vector2(-10, -5), out + Vector2(9, 4), "connection_request:a0b0 " },
		{ out, in + row, "connection_to_empty:a0 " },
		{ in, Vector2(200, 250), "connection_from_empty:b0 " },
		{ out + row, in + row, "connection_request:a1b1 " },
		{ out + Vector2(10, 0), in, "" },
	};
	for (const auto &[from, to, told] : drags) {
		stage.drag(from, to);
		EXPECT_EQ(stage.graph_log->take(), told);
	}
	// From the port under the pointer to the one that was taken.
	edit->add_valid_connection_type(2, 1);
	// Allowed is 2 to 1. The first drag takes type 1 and ends on type 2, which fits; the second
	// takes type 2 and ends on type 1, which doesn't.
	stage.drag(out, in + row);
	stage.drag(in + row, out);
	EXPECT_EQ(stage.graph_log->take(), "connection_request:a0b1 connection_from_empty:b1 ");

	edit->connect_node("a", 0, "b", 0);
	edit->set_right_disconnects(true);
	// Pulling at a connected input asks to take the connection off. Nobody does so, which is why
	// the second drag asks again before it offers the loose end to the other row.
	stage.drag(in, Vector2(200, 250));
	stage.drag(in, in + row);
	EXPECT_EQ(stage.graph_log->take(), "disconnection_request:a0b0 disconnection_request:a0b0 connection_request:a0b1 ");
	edit->set_right_disconnects(false);

	// The right button takes it back.
	stage.pointer = out;
	stage.button(BUTTON_LEFT, true);
	stage.move(Vector2(200, 200));
	stage.button(BUTTON_RIGHT, true);
	stage.button(BUTTON_RIGHT, false);
	// This release would tell of a connection to the empty if the right button had not ended the
	// drag.
	stage.button(BUTTON_LEFT, false);
	EXPECT_EQ(stage.graph_log->take(), "");

	// What can be clicked wins, also when it is enlarged.
	Control *widget = Object::cast_to<Control>(b->get_child(1));
	edit->set_zoom(1.5);
	edit->set_scroll_ofs(Vector2());
	stage.flush();
	// The port of the second row is at (250, 154), enlarged to (375, 231). Three pixels further is
	// inside the row's control, which wins as soon as it takes the mouse.
	const Vector2 enlarged = (in + row) * 1.5 + Vector2(3, 0);
	for (const bool is_clicked : { false, true }) {
		widget->set_mouse_filter(is_clicked ? Control::MOUSE_FILTER_STOP : Control::MOUSE_FILTER_IGNORE);
		stage.drag(enlarged, Vector2(350, 280));
		EXPECT_EQ(stage.graph_log->take(), is_clicked ? "" : "connection_from_empty:b1 ");
	}
}

TEST(GraphEdit, MovesAndSelectsNodes) {
	GraphStage stage;
	GraphEdit *edit = stage.edit;
	GraphNode *a = stage.add_node("a", Vector2(50, 100));
	GraphNode *b = stage.add_node("b", Vector2(200, 100));
	GraphNode *comment = stage.add_node("c", Vector2(20, 60));
	comment->set_comment(true);
	comment->set_size(Size2(350, 150));
	for (const char *signal : { "node_selected", "node_unselected", "_begin_node_move", "_end_node_move", "popup_request" }) {
		stage.log->listen(edit, signal);
	}
	// Raising a comment keeps it behind the connection layer, while raising other nodes keeps them
	// in front.
	comment->emit_signal("raise_request");
	stage.flush();
	stage.log->take();
	Node *layer = edit->get_node(String("CLAYER"));
	EXPECT_LT(comment->get_index(), layer->get_index());
	EXPECT_EQ(a->get_index(), layer->get_index() + 1);

	stage.drag(Vector2(100, 110), Vector2(130, 90));
	EXPECT_EQ(a->get_offset(), Vector2(80, 80));
	EXPECT_TRUE(a->is_selected());
	EXPECT_EQ(stage.log->take(), "node_selected _begin_node_move _end_node_move");
	// Pressing "a" has raised it above "b", which is now the first one after the layer.
	EXPECT_EQ(layer->get_index() + 1, b->get_index());
	edit->set_use_snap(true);
	// The drag leads to (203, 109), and steps of 20 round that back to (200, 100).
	stage.drag(Vector2(250, 110), Vector2(253, 119));
	EXPECT_EQ(b->get_offset(), Vector2(200, 100));
	EXPECT_FALSE(a->is_selected());
	stage.log->take();

	// A frame around the second node, then around both, then taken back.
	stage.pointer = Vector2(380, 240);
	// This point is outside of the comment, which ends at (370, 210), so the press clears the
	// selection and starts a frame.
	stage.button(BUTTON_LEFT, true);
	EXPECT_EQ(stage.log->take(), "node_unselected");
	// The frame reaches left to 290 and touches "b", which ends at 300; "a" ends at 180 after its
	// move.
	stage.move(Vector2(290, 130));
	EXPECT_TRUE(b->is_selected() && !a->is_selected());
	stage.move(Vector2(100, 110));
	EXPECT_TRUE(b->is_selected() && a->is_selected());
	stage.button(BUTTON_RIGHT, true);
	EXPECT_FALSE(b->is_selected() || a->is_selected());
	stage.button(BUTTON_RIGHT, false);
	stage.button(BUTTON_LEFT, false);
	stage.log->take();
	stage.click(Vector2(380, 240), BUTTON_RIGHT);
	EXPECT_EQ(stage.log->take(), "popup_request");

	// Enlarged nodes are hit all over.
	edit->set_zoom(1.5);
	edit->set_scroll_ofs(Vector2(100, 0));
	stage.flush();
	// At x = 335 this is beyond 300, where the node would end without the zoom, but before its
	// enlarged end at 350.
	stage.click(Vector2((200 + 90) * 1.5 - 100, 170));
	EXPECT_TRUE(b->is_selected());

	// Handlers free what they are told of, and the editor.
	const Silence silence;
	stage.log->on_signal = [&](const String &p_signal) {
		if (p_signal == "node_unselected") {
			memdelete(b);
		}
	};
	// The point is within the enlarged comment, whose inside lets the click through to the plane.
	stage.click(Vector2(380, 280));
	EXPECT_EQ(edit->get_node_or_null(String("b")), nullptr);
	stage.log->on_signal = [&](const String &) { memdelete(edit); };
	const ObjectID id = edit->get_instance_id();
	stage.click(a->get_global_position() + Vector2(50, 10));
	EXPECT_EQ(ObjectDB::get_instance(id), nullptr);
}

TEST(GraphEdit, ShowsAMap) {
	GraphStage stage;
	GraphEdit *edit = stage.edit;
	stage.add_node("a", Vector2(1000, 100));
	edit->set_minimap_size(Size2(110, 85));
	Control *map = stage.get_map();
	map->show();
	map->add_icon_override("resizer", make_picture(10, 10));
	stage.flush();
	// The map keeps 12 from the lower right corner: 400 - 110 - 12 = 278 and 300 - 85 - 12 = 203.
	EXPECT_EQ(map->get_rect(), Rect2(278, 203, 110, 85));
	// The plane is 1900 by 744 and lies in the middle of 100 by 75.
	// Itself, the node, and what is in view.
	EXPECT_EQ(get_drawn<DrawnPolygon>(map).size(), 3u);
	const Vector2 corner = map->get_global_position() + Vector2(5, 5);
	// The view's size is added on either side of the nodes' reach: 1100 + 2 * 400 and 144 + 2 *
	// 300. The middle of that plane is (550, 72), less half a view (350, -78). One pixel of the
	// map stands for 19 of the plane, hence the tolerance.
	stage.click(corner + Vector2(50, 37.5));
	EXPECT_LT(edit->get_scroll_ofs().distance_to(Vector2(350, -78)), 12);
	// The middle of the view is where it is already.
	const Vector2 scroll = edit->get_scroll_ofs();
	stage.flush();
	stage.click(corner + Vector2(50, 37.5));
	EXPECT_EQ(edit->get_scroll_ofs(), scroll);

	// The resizer is at the upper left, so moving by (-30, -20) adds 30 and 20. The next drag
	// would leave less than the minimum of 50 by 50.
	stage.drag(corner - Vector2(2, 2), corner - Vector2(32, 22));
	EXPECT_EQ(edit->get_minimap_size(), Size2(140, 105));
	stage.drag(map->get_global_position() + Vector2(2, 2), Vector2(390, 290));
	EXPECT_EQ(edit->get_minimap_size(), Size2(50, 50));
	edit->set_minimap_enabled(false);
	stage.flush();
	// Inside the 50 by 50 that the map had, so a hidden map that still took clicks would scroll.
	stage.click(map->get_global_position() + Vector2(40, 40));
	EXPECT_EQ(edit->get_scroll_ofs(), scroll);
	EXPECT_FALSE(map->is_visible());
}
