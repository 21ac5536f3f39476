/*
 * Feeds mouse and touch events straight into a viewport's GUI and compares what the controls were
 * told, in order, with an expected text. GUIStage supplies the root viewport and a simulated
 * pointer, and the controls it adds write into one log, which take_log() reads and empties. So a
 * test throws the log away after its setup and wherever the entries don't matter. A change of
 * click focus waits for a flush of the message queue, and closing popups depends on the frame
 * counter that Main::draw_frame() advances. The last test sends its events itself, as its viewport
 * may die halfway through.
 */
#include "scene/2d/node_2d.h"
#include "scene/gui/controls/base_button.h"
#include "scene/gui/controls/hvk_background.h"
#include "scene/tree/canvas_layer.h"
#include "tests/reports.h"
#include "tests/scene/gui/told_control.h"

TEST(ViewportGUI, DeliversTheMouse) {
	GUIStage stage;
	ToldControl *panel = stage.add_told("panel", Rect2(100, 50, 200, 200));
	Node2D *node = stage.add<Node2D>(panel);
	// The plain Node2D shifts the child to (110, 50) on screen, so a click at (120, 60) is (10,
	// 10) for the child and (20, 10) for the panel.
	node->set_position(Vector2(10, 0));
	ToldControl *child = stage.add_told("child", Rect2(0, 0, 50, 50), node);
	stage.take_log();

	stage.click(Vector2(120, 60));
	// No motion came before the click, so the child gets its enter only after the release has let
	// go of the mouse.
	EXPECT_EQ(stage.take_log(), "child press, child release, child enter");
	EXPECT_EQ(child->last_position, Vector2(10, 10));
	// The wheel goes through what stops the rest.
	stage.click(Vector2(120, 60), BUTTON_WHEEL_UP);
	EXPECT_EQ(stage.take_log(), "child press, panel press, child release, panel release");
	EXPECT_EQ(panel->last_position, Vector2(20, 10));
	child->set_mouse_filter(Control::MOUSE_FILTER_PASS);
	stage.click(Vector2(120, 60));
	EXPECT_EQ(stage.take_log(), "child press, panel press, child release, panel release");
	// Accepting the event stops it at the child, although the filter would still pass it on.
	child->on_told = [=](const std::string &) { child->accept_event(); };
	stage.click(Vector2(120, 60));
	EXPECT_EQ(stage.take_log(), "child press, child release");
	child->on_told = nullptr;

	// Held until all buttons are up, wherever the pointer is.
	stage.button(BUTTON_LEFT, true);
	// Outside the child, which ends at (160, 100), but still on the panel.
	stage.move(Vector2(250, 200));
	stage.button(BUTTON_RIGHT, true);
	stage.button(BUTTON_LEFT, false);
	// With the filter still passing, the panel would log the next move as well.
	child->set_mouse_filter(Control::MOUSE_FILTER_STOP);
	stage.take_log();
	stage.move(Vector2(251, 200));
	EXPECT_EQ(stage.take_log(), "child move");
	// Only now, with no button down, does the place of the pointer count again: (251, 200) is on
	// the panel.
	stage.button(BUTTON_RIGHT, false);
	EXPECT_EQ(stage.take_log(), "child release, child exit, panel enter");
	child->set_mouse_filter(Control::MOUSE_FILTER_IGNORE);
	stage.click(Vector2(120, 60));
	EXPECT_EQ(stage.take_log(), "panel press, panel release");
	// Buttons that no mouse has hold nothing.
	stage.click(Vector2(120, 60), 0);
	stage.take_log();
	// If button 0 had left the panel holding the mouse, this would be logged as a move and not as
	// an exit.
	stage.move(Vector2(10, 10));
	EXPECT_EQ(stage.take_log(), "panel exit");
}

TEST(ViewportGUI, FindsWhatLiesInFront) {
	GUIStage stage;
	// Both layers have the same number at first, so the later one in the tree lies in front.
	CanvasLayer *holders[] = { stage.add<CanvasLayer>(), stage.add<CanvasLayer>() };
	// The plain Node between the layer and the control must not keep the control from being found.
	stage.add_told("first", Rect2(0, 0, 50, 50), stage.add<Node>(holders[0]));
	stage.add_told("second", Rect2(0, 0, 50, 50), holders[1]);
	stage.click(Vector2(20, 20));
	EXPECT_EQ(stage.take_log(), "second press, second release, second enter");
	holders[0]->raise();
	stage.click(Vector2(20, 20));
	EXPECT_EQ(stage.take_log(), "first press, first release, second exit, first enter");
	// The layer number outweighs the order in the tree, where the first layer is still the last
	// child.
	holders[1]->set_layer(2);
	stage.click(Vector2(20, 20));
	EXPECT_EQ(stage.take_log(), "second press, second release, first exit, second enter");
}

TEST(ViewportGUI, HandsTheMouseOver) {
	GUIStage stage;
	ToldControl *a = stage.add_told("a", Rect2(0, 0, 50, 50));
	ToldControl *b = stage.add_told("b", Rect2(100, 0, 50, 50));
	stage.move(Vector2(10, 10));
	stage.button(BUTTON_LEFT, true);
	stage.button(BUTTON_RIGHT, true);
	// This only asks for the mouse. The flush hands it over: a gets a release for each of the two
	// held buttons, and b a press for each.
	b->grab_click_focus();
	stage.take_log();
	stage.message_queue.flush();
	EXPECT_EQ(stage.take_log(), "a release, a release, b press, b press");
	// The pointer is still at (10, 10), which is (-90, 10) for b, as b starts at x = 100.
	EXPECT_EQ(b->last_position, Vector2(-90, 10));
	stage.button(BUTTON_RIGHT, false);
	stage.button(BUTTON_LEFT, false);
	EXPECT_EQ(stage.take_log(), "b release, b release, b exit, a enter");

	// The control that wants it is gone when it could have it.
	stage.button(BUTTON_LEFT, true);
	// The request is queued while b lives and run after it is freed; it must then leave the mouse
	// with a.
	b->grab_click_focus();
	memdelete(b);
	stage.message_queue.flush();
	EXPECT_TRUE(a->holds_mouse_focus());
	stage.button(BUTTON_LEFT, false);

	// A finger: its release goes to what the mouse has pressed last.
	stage.take_log();
	const Ref<InputEventScreenTouch> touch(memnew(InputEventScreenTouch));
	touch->set_position(Vector2(300, 200));
	// The point is outside a, which gets the event all the same. The log says "move" because
	// ToldControl calls everything so that isn't a mouse button.
	stage.gui()._gui_input_event(touch);
	EXPECT_EQ(stage.take_log(), "a move");
	touch->set_index(1);
	stage.gui()._gui_input_event(touch);
	EXPECT_EQ(stage.take_log(), "");
}

TEST(ViewportGUI, ClosesPopups) {
	GUIStage stage;
	ToldControl *below = stage.add_told("below", Rect2(0, 0, 400, 300));
	below->set_focus_mode(Control::FOCUS_ALL);
	ToldControl *popup = stage.add_told("popup", Rect2(10, 10, 50, 50), below, true);
	ToldControl *inner = stage.add_told("inner", Rect2(100, 10, 50, 50), popup, true);
	inner->set_focus_mode(Control::FOCUS_ALL);
	popup->hide();
	below->grab_focus();
	popup->show_modal();
	inner->show_modal();
	inner->grab_focus();
	stage.take_log();
	// Not by the press that opened them.
	stage.click(Vector2(300, 200));
	EXPECT_EQ(stage.take_log(), "");
	Main::draw_frame();
	// A turn of the wheel beside the popups closes nothing either, even in a later frame.
	stage.click(Vector2(300, 200), BUTTON_WHEEL_UP);
	EXPECT_EQ(stage.take_log(), "");
	inner->set_focus_mode(Control::FOCUS_NONE);
	stage.take_log();
	// One press closes all the popups from the top down. The focus goes back to below, and then
	// the press itself arrives there.
	stage.click(Vector2(300, 200));
	EXPECT_EQ(stage.take_log(), "inner close, below focus, popup close, below press, below release, below enter");
	EXPECT_FALSE(popup->is_visible());

	// From here on, the press that closes the popup is used up by that.
	popup->set_pass_on_modal_close_click(false);
	popup->show_modal();
	Main::draw_frame();
	stage.click(Vector2(300, 200));
	EXPECT_EQ(stage.take_log(), "popup close");
	// Shown with true, the popup survives a click beside it and still keeps that click from below.
	popup->show_modal(true);
	Main::draw_frame();
	stage.click(Vector2(300, 200));
	EXPECT_EQ(stage.take_log(), "");
	EXPECT_TRUE(popup->is_modal_on_top());
	const Silence silence;
	Reports reports;
	// Unlike the two popups, this control isn't toplevel, so the call is refused with a report.
	below->show_modal();
	EXPECT_TRUE(reports.has("Condition \"!data.SI\" is true."));
}

TEST(ViewportGUI, DragsAndDrops) {
	GUIStage stage;
	ToldControl *from = stage.add_told("from", Rect2(0, 0, 100, 100));
	ToldControl *to = stage.add_told("to", Rect2(200, 0, 100, 100));
	from->dragged = "thing";
	to->takes_drops = true;
	// An id and not a pointer, as the test asks later whether the preview still exists.
	ObjectID preview_id = 0;
	from->on_told = [&](const std::string &p_what) {
		if (p_what == "drag") {
			Control *preview = memnew(Control);
			preview_id = preview->get_instance_id();
			from->set_drag_preview(preview);
		}
	};
	stage.move(Vector2(50, 50));
	stage.button(BUTTON_LEFT, true);
	stage.take_log();
	// Ten pixels from the press are not enough; the eleventh, in the next move, starts the drag.
	stage.move(Vector2(60, 50));
	EXPECT_EQ(stage.take_log(), "from move");
	stage.move(Vector2(61, 50));
	EXPECT_EQ(stage.take_log(), "from drag, from move");
	// The move is delivered after the request for the data, so it has overwritten the position
	// that get_drag_data() noted.
	EXPECT_EQ(from->last_position, Vector2(61, 50));
	EXPECT_TRUE(stage.gui().gui_is_dragging());
	stage.move(Vector2(250, 50));
	EXPECT_EQ(Object::cast_to<Control>(ObjectDB::get_instance(preview_id))->get_position(), Vector2(250, 50));
	stage.take_log();
	stage.button(BUTTON_LEFT, false);
	// The release that drops is not told as a release. Both controls hear of the end, after the
	// drop.
	EXPECT_EQ(stage.take_log(), "to drop, from drag end, to drag end");
	EXPECT_EQ(to->dropped, Variant("thing"));
	// The pointer is at (250, 50) and the target starts at x = 200.
	EXPECT_EQ(to->last_position, Vector2(50, 50));
	EXPECT_EQ(ObjectDB::get_instance(preview_id), nullptr);
	EXPECT_FALSE(stage.gui().gui_is_dragging());

	// A preview without anything to drag goes, and the others are asked.
	from->dragged = Variant();
	const Silence silence;
	Reports reports;
	// Moves the pointer without an event; the press that follows carries the new position.
	stage.pointer = Vector2(50, 50);
	stage.button(BUTTON_LEFT, true);
	// The handler from above still runs and puts the id of a new preview into preview_id, but the
	// data is null now, so that preview is reported and freed.
	stage.move(Vector2(70, 50));
	EXPECT_TRUE(reports.has("Don't set a drag preview"));
	EXPECT_EQ(ObjectDB::get_instance(preview_id), nullptr);
	stage.button(BUTTON_LEFT, false);

	// Until the next click.
	from->on_told = nullptr;
	from->force_drag(5, nullptr);
	// No button was down when the drag began, so no release could end it. This click lies on the
	// target and drops the data there.
	stage.click(Vector2(210, 10));
	EXPECT_EQ(to->dropped, Variant(5));
	EXPECT_FALSE(stage.gui().gui_is_dragging());
	// Or, from a press, until that button is up.
	from->on_told = [=](const std::string &p_what) {
		if (p_what == "press") {
			from->force_drag(6, nullptr);
		}
	};
	stage.pointer = Vector2(50, 50);
	// The handler forces the drag while the press is still being delivered.
	stage.button(BUTTON_LEFT, true);
	EXPECT_TRUE(stage.gui().gui_is_dragging());
	stage.move(Vector2(250, 50));
	stage.button(BUTTON_LEFT, false);
	EXPECT_EQ(to->dropped, Variant(6));

	// From where it was pressed, however it is scaled and turned.
	Vector2 grip;
	from->dragged = "thing";
	from->on_told = [&](const std::string &p_what) {
		if (p_what == "drag") {
			grip = from->last_position;
		}
	};
	from->set_scale(Vector2(2, 0.5));
	from->set_rotation(0.5);
	stage.pointer = from->get_global_transform().xform(Vector2(30, 60));
	stage.button(BUTTON_LEFT, true);
	stage.move(stage.pointer + Vector2(40, 10));
	stage.button(BUTTON_LEFT, false);
	// get_drag_data() notes its position before it tells "drag", so grip is the point that the
	// control was given: the place of the press in its own coordinates, not the place where the
	// drag set in. The tolerance is for rounding in the transforms.
	EXPECT_NEAR(grip.distance_to(Vector2(30, 60)), 0, 1e-3);
}

// The background catches one click beside the control with the focus, and none when that has gone.
TEST(ViewportGUI, LeavesTheSceneItsClicks) {
	GUIStage stage;
	const Control *background = HVKBackground::get_singleton();
	CanvasLayer *layer = stage.add<CanvasLayer>();
	// Behind the default canvas, so that the background lies in front of the scenery and the
	// button.
	layer->set_layer(-1);
	stage.add_told("scenery", Rect2(0, 0, 400, 300), layer);
	ToldControl *button = stage.add_told("button", Rect2(0, 0, 50, 50), layer);
	button->set_focus_mode(Control::FOCUS_ALL);
	stage.click(Vector2(20, 20));
	stage.take_log();
	// The button has the focus by now, and clicks on it must still get through to it.
	stage.click(Vector2(20, 20));
	EXPECT_EQ(stage.take_log(), "button press, button release");
	stage.click(Vector2(100, 100));
	EXPECT_EQ(stage.take_log(), "button unfocus, scenery press, scenery release, button exit, scenery enter");
	EXPECT_TRUE(background->has_focus());
	// Where a camera has moved it away, it takes the focus back, too, but leaves the click to the scene.
	button->grab_focus();
	background->get_viewport()->set_canvas_transform(Transform2D(0, Vector2(1000, 1000)));
	// Beyond the scenery, which ends at (400, 300), so no control of this test lies here.
	stage.pointer = Vector2(450, 350);
	stage.button(BUTTON_LEFT, true);
	EXPECT_TRUE(background->has_focus());
	EXPECT_FALSE(background->holds_mouse_focus());
	stage.button(BUTTON_LEFT, false);

	// Other viewports have a focus of their own.
	button->grab_focus();
	ToldControl *elsewhere = stage.add_told("elsewhere", Rect2(0, 0, 50, 50), stage.add<Viewport>());
	elsewhere->set_focus_mode(Control::FOCUS_ALL);
	elsewhere->grab_focus();
	// This ends the focus in the inner viewport only. The button keeps its own in the root
	// viewport, so the background must go on catching clicks.
	elsewhere->hide();
	EXPECT_EQ(background->get_mouse_filter(), Control::MOUSE_FILTER_STOP);

	// A control loses the focus by being hidden, in the first pass, or by leaving the tree, in the
	// second.
	for (const bool leaves : { false, true }) {
		button->grab_focus();
		EXPECT_EQ(background->get_mouse_filter(), Control::MOUSE_FILTER_STOP);
		leaves ? layer->remove_child(button) : button->hide();
		EXPECT_EQ(background->get_mouse_filter(), Control::MOUSE_FILTER_IGNORE);
		button->show();
	}
	// The second pass has taken the button out of the tree, which therefore no longer frees it.
	memdelete(button);
}

// Whatever a control is told, it may take itself away, or its parent, or the viewport.
TEST(ViewportGUI, OutlivesItsHandlers) {
	const char *moments[] = { "enter", "press", "focus", "drag", "move", "drop", "release", "close", "exit", "unfocus" };
	for (const char *moment : moments) {
		// 0 frees the control that is told, 1 its parent and 2 the viewport. For the control named
		// parent, 1 and 2 are the same.
		for (int victim = 0; victim < 3; ++victim) {
			SCOPED_TRACE(std::string(moment) + " " + std::to_string(victim));
			GUIStage stage;
			Viewport *viewport = stage.add<Viewport>();
			viewport->set_size(Vector2(400, 300));
			ToldControl *parent = stage.add_told("parent", Rect2(0, 0, 400, 300), viewport);
			ToldControl *control = stage.add_told("control", Rect2(0, 0, 100, 100), parent);
			ToldControl *popup = stage.add_told("popup", Rect2(200, 200, 10, 10), control, true);
			control->set_mouse_filter(Control::MOUSE_FILTER_PASS);
			parent->set_focus_mode(Control::FOCUS_ALL);
			control->set_focus_mode(Control::FOCUS_ALL);
			control->dragged = 1;
			// The control itself takes no drops, and its filter passes, so the drop ends up at the
			// parent.
			parent->takes_drops = true;
			parent->grab_focus();
			popup->hide();
			popup->show_modal();
			Main::draw_frame();
			const ObjectID viewport_id = viewport->get_instance_id();
			bool is_told = false;
			for (ToldControl *told : { parent, control, popup }) {
				// The pointer is captured by value because the loop variable is gone when the
				// handler runs.
				told->on_told = [&, told](const std::string &p_what) {
					if (p_what == moment && !is_told) {
						// Set before anything is freed: freeing may tell controls more, and a
						// second run would free something twice.
						is_told = true;
						memdelete(victim == 0 ? told : victim == 1 ? told->get_parent() : viewport);
					}
				};
			}
			const auto send = [&](const Ref<InputEventMouse> &p_event, const Vector2 &p_position) {
				p_event->set_position(p_position);
				// Looked up anew for each event, as a handler may have freed the viewport; the
				// events left over are dropped.
				if (Viewport *target = Object::cast_to<Viewport>(ObjectDB::get_instance(viewport_id))) {
					target->get_gui()._gui_input_event(p_event);
				}
			};
			const auto button = [&](bool p_pressed, const Vector2 &p_position) {
				const Ref<InputEventMouseButton> event(memnew(InputEventMouseButton));
				event->set_button_index(BUTTON_LEFT);
				event->set_pressed(p_pressed);
				send(event, p_position);
			};
			const auto move = [&](int p_mask, const Vector2 &p_relative, const Vector2 &p_position) {
				const Ref<InputEventMouseMotion> event(memnew(InputEventMouseMotion));
				event->set_button_mask(p_mask);
				event->set_relative(p_relative);
				send(event, p_position);
			};
			// The steps bring up each of the ten moments. The first press is beside the popup and
			// closes it, and 20 pixels of travel start the drag. Its release becomes a drop, so a
			// second click is needed for "release", and the move and press at (300, 50) give
			// "exit" and "unfocus".
			move(0, Vector2(), Vector2(50, 50));
			button(true, Vector2(50, 50));
			move(BUTTON_MASK_LEFT, Vector2(20, 0), Vector2(70, 50));
			button(false, Vector2(70, 50));
			button(true, Vector2(50, 50));
			button(false, Vector2(50, 50));
			move(0, Vector2(), Vector2(300, 50));
			button(true, Vector2(300, 50));
			// Without this, a moment that never came would pass unnoticed.
			EXPECT_TRUE(is_told);
			stage.step();
		}
	}
}
