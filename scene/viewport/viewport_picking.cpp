/*
 * Tells 2D and 3D collision objects of the pointer. Events wait in picking_queue until
 * _process_picking() takes them one by one, looks up what lies below in each canvas and then in
 * 3D, and sends the objects enter, input and exit calls. The last pointer state is remembered, so
 * that a pass without mouse events can make a motion of its own. Objects are kept by id and the
 * viewport is guarded, because each call may free either. Events that come during a pause, and
 * presses beside the container, are filtered before they get into the queue.
 */
#include "core/engine/project_settings.h"
#include "core/input/input_event.h"
#include "core/object/object_guard.h"
#include "scene/2d/physics/collision_object_2d.h"
#include "scene/gui/viewport_gui.h"
#include "scene/tree/canvas_layer.h"
#include "scene/tree/scene_tree.h"
#include "scene/viewport/viewport.h"
#include "scene/worlds/world_2d.h"
#include "servers/physics_2d/physics_2d_server.h"

// Of the motions that a pass makes itself.
static constexpr int PICKING_DEVICE = -2;

void Viewport::set_physics_object_picking(bool p_enable) {
	physics_object_picking = p_enable;
	if (!p_enable) {
		// Events that still wait are dropped, so enabling it again doesn't deliver old clicks.
		picking_queue.clear();
	}
}

void Viewport::_remember_pointer(const InputEventWithModifiers *p_event) {
	last_pointer_state.alt = p_event->get_alt();
	last_pointer_state.control = p_event->get_control();
	last_pointer_state.shift = p_event->get_shift();
	last_pointer_state.meta = p_event->get_metakey();
	if (const InputEventMouse *mouse = cast_to<InputEventMouse>(p_event)) {
		has_last_pointer = true;
		last_pointer_position = mouse->get_position();
	}
	if (const InputEventMouseMotion *motion = cast_to<InputEventMouseMotion>(p_event)) {
		// A motion brings the whole mask, while a button event tells of one button only and
		// changes just its bit below.
		last_pointer_state.mouse_mask = motion->get_button_mask();
	} else if (const InputEventMouseButton *button = cast_to<InputEventMouseButton>(p_event)) {
		const int index = button->get_button_index();
		// Button 3 has bit 1 << 2 = 4: pressed while the mask is 1, it gives 5, and releasing
		// button 1 then leaves 4. An index outside 1 to 32 gives 0 and changes nothing, as a shift
		// by it would be undefined.
		const uint32_t bit = index >= 1 && index <= 32 ? 1u << (index - 1) : 0;
		last_pointer_state.mouse_mask = button->is_pressed() ? last_pointer_state.mouse_mask | bit : last_pointer_state.mouse_mask & ~bit;
		if (!button->is_pressed() && button->get_device() == -1) {
			// A finger that is lifted is nowhere.
			has_last_pointer = false;
		}
	}
}

// What lies under a pointer at rest may move.
Ref<InputEvent> Viewport::_make_motion_at_rest() const {
	Ref<InputEventMouseMotion> motion;
	motion.instance();
	// The device is what _is_motion_at_rest() knows these motions by, so they can be replaced in
	// the queue or kept from objects that are hovered already.
	motion->set_device(PICKING_DEVICE);
	motion->set_position(last_pointer_position);
	motion->set_global_position(last_pointer_position);
	motion->set_alt(last_pointer_state.alt);
	motion->set_control(last_pointer_state.control);
	motion->set_shift(last_pointer_state.shift);
	motion->set_metakey(last_pointer_state.meta);
	motion->set_button_mask(last_pointer_state.mouse_mask);
	return motion;
}

bool Viewport::_is_motion_at_rest(const Ref<InputEvent> &p_event) {
	return p_event->get_device() == PICKING_DEVICE && cast_to<InputEventMouseMotion>(p_event.ptr());
}

// The tree makes the passes then, which go on while it is paused.
bool Viewport::_picks_during_pause() const { return ProjectSettings::get_singleton()->get("physics/common/enable_pause_aware_picking"); }

// Tells buttons and fingers apart; 0 for other events.
int Viewport::_get_pressed(const InputEvent *p_event) {
	if (const InputEventMouseButton *button = cast_to<InputEventMouseButton>(p_event)) {
		return button->get_button_index();
	}
	const InputEventScreenTouch *touch = cast_to<InputEventScreenTouch>(p_event);
	// Finger 0 gives -1 and finger 2 gives -3, so fingers never meet the positive numbers of
	// buttons, nor the 0 for other events.
	return touch ? -1 - touch->get_index() : 0;
}

// A press beside the container that shows the viewport, and its release, unless that comes in the container.
bool Viewport::_misses_container(const InputEvent *p_event) {
	const int pressed = _get_pressed(p_event);
	const bool is_press = p_event->is_pressed();
	// The release of a press that was heard goes on even if it comes beside the container, so that
	// an object isn't left with a button held down. Only releases of unheard presses can miss.
	if (!pressed || (!is_press && !unheard_presses.has(pressed))) {
		return false;
	}
	const bool misses = !gui->is_pointer_here();
	if (is_press && misses) {
		unheard_presses.insert(pressed);
	} else if (is_press) {
		// This press is heard, so an older mark must not swallow its release.
		unheard_presses.erase(pressed);
	}
	return misses;
}

// What is clicked during a pause isn't heard of afterwards. Only a press from before still gets its release, and the next pass finds the
// pointer where it is by then.
void Viewport::_pass_over_pick(const Ref<InputEvent> &p_event) {
	if (const int pressed = _get_pressed(p_event.ptr())) {
		if (p_event->is_pressed()) {
			// Remembered so that a release during the same pause is passed over as well.
			unheard_presses.insert(pressed);
		} else if (!unheard_presses.erase(pressed)) {
			// No mark means that the press was heard before the pause, so its release has to wait
			// for the next pass as it is.
			picking_queue.push_back({ p_event });
			return;
		}
	}
	if (const InputEventWithModifiers *with_modifiers = cast_to<InputEventWithModifiers>(p_event.ptr())) {
		_remember_pointer(with_modifiers);
		// A motion at rest at the end of the queue is replaced by the newer one: after a hundred
		// motions in a pause, only one waits. A release queued in between keeps its place before
		// it.
		if (!picking_queue.empty() && _is_motion_at_rest(picking_queue.back()->get().event)) {
			picking_queue.pop_back();
		}
		if (has_last_pointer) {
			picking_queue.push_back({ _make_motion_at_rest() });
		}
	}
}

void Viewport::_process_picking(bool p_ignore_paused) {
	// Capture matters only to a viewport that is attached to the screen. The queue is left as it
	// is on this return.
	if (!is_inside_tree() || !physics_object_picking || (_is_attached_to_screen() && is_mouse_captured())) {
		return;
	}
	const ObjectGuard guard(this);
	if (p_ignore_paused) {
		// Objects that can't process now are left first. They are told of it and may free the
		// viewport, so the guard is asked before the queue is read.
		release_pick_hover(true);
	}
	if (!guard) {
		return;
	}
	bool has_mouse_event = false;
	for (const WaitingPick &pick : picking_queue) {
		has_mouse_event |= cast_to<InputEventMouse>(pick.event.ptr()) != nullptr;
	}
	// A waiting mouse event looks up the hovered objects anyway, so a motion is made only when
	// there is none.
	if (has_last_pointer && !has_mouse_event) {
		picking_queue.push_back({ _make_motion_at_rest() });
	}
	// Lives for one pass and is handed from one event to the next.
	PickedPlace last_place_3d;
	// Checked anew for each event, as the objects told of the last one may have freed or removed
	// the viewport. Events queued meanwhile are still taken in this pass.
	while (guard && is_inside_tree() && !picking_queue.empty()) {
		// Copied, since removing the element destroys it.
		const auto [event, is_over] = picking_queue.front()->get();
		picking_queue.pop_front();
		// Such a motion serves hovering only, which has ended for it; a real click that is over
		// still reaches the objects below.
		if (is_over && _is_motion_at_rest(event)) {
			continue;
		}
		Vector2 position;
		bool hovers = false;
		if (const InputEventWithModifiers *with_modifiers = cast_to<InputEventWithModifiers>(event.ptr())) {
			_remember_pointer(with_modifiers);
			// The position of an event that is over must not bring back the pointer that
			// release_pick_hover() has forgotten.
			has_last_pointer &= !is_over;
			const InputEventMouse *mouse = cast_to<InputEventMouse>(with_modifiers);
			// Keys have done their part with the modifiers.
			if (!mouse) {
				continue;
			}
			position = mouse->get_position();
			hovers = !is_over;
		} else if (const InputEventScreenDrag *drag = cast_to<InputEventScreenDrag>(event.ptr())) {
			position = drag->get_position();
		} else if (const InputEventScreenTouch *touch = cast_to<InputEventScreenTouch>(event.ptr())) {
			position = touch->get_position();
		}
		_pick_2d(guard, event, position, hovers, p_ignore_paused);
		if (guard && is_inside_tree()) {
			_pick_3d(event, position, hovers, p_ignore_paused, last_place_3d);
		}
	}
}

void Viewport::_pick_2d(
		const ObjectGuard &p_guard, const Ref<InputEvent> &p_event, const Vector2 &p_position, bool p_hovers, bool p_ignore_paused) {
	constexpr int MAX_PICKED = 64;
	const bool is_at_rest = _is_motion_at_rest(p_event);
	// Marks the objects found: one hovered in frame 10 and not found in frame 11 still has 10, and
	// is left at the end.
	const uint64_t frame = get_tree()->get_frame();
	// An own reference keeps the world alive if an object gives the viewport another one
	// meanwhile.
	const Ref<World2D> world = world_2d;

	// The canvases by id, the viewport's own first; layers may go while objects are told.
	Vector<ObjectID> layers;
	for (const CanvasLayer *layer : canvas_layers) {
		// The viewport's own canvas has no layer and gets 0, so below an id without a layer means
		// one that is gone.
		layers.push_back(layer ? layer->get_instance_id() : 0);
	}
	for (const ObjectID layer_id : layers) {
		const CanvasLayer *layer = cast_to<CanvasLayer>(ObjectDB::get_instance(layer_id));
		Physics2DDirectSpaceState *space = world->get_direct_space_state();
		if (!space || (layer_id && !layer)) {
			continue;
		}
		// The position is one of the viewport, so the transform of the canvas has to be undone.
		const Transform2D to_canvas = (layer ? layer->get_final_transform() : canvas_transform).affine_inverse();
		Physics2DDirectSpaceState::ShapeResult results[MAX_PICKED];
		const int count = space->intersect_point_on_canvas(
				to_canvas.xform(p_position), layer_id, results, MAX_PICKED, Set<RID>(), 0xffffffff, true, true, true);
		for (int i = 0; i < count; ++i) {
			const ObjectID id = results[i].collider_id;
			CollisionObject2D *object = cast_to<CollisionObject2D>(ObjectDB::get_instance(id));
			if (!object || (p_ignore_paused && !object->can_process())) {
				continue;
			}
			if (p_hovers) {
				Map<ObjectID, uint64_t>::Element *hovered = hovered_2d.find(id);
				if (!hovered) {
					// Entered before the object is told, so that a handler that ends all hovering
					// finds it, too.
					hovered_2d.insert(id, frame);
					object->_mouse_enter();
				} else {
					hovered->value() = frame;
					// An object hovered already learns nothing new from a motion at rest. One that
					// has just moved under the pointer gets both the enter call and the motion.
					if (is_at_rest) {
						continue;
					}
				}
			}
			// The enter call may have freed the viewport, which the input call would pass on.
			if (!p_guard) {
				return;
			}
			// The object may have freed itself.
			object = cast_to<CollisionObject2D>(ObjectDB::get_instance(id));
			if (object) {
				object->_input_event(this, p_event, results[i].shape);
			}
			if (!p_guard || !is_inside_tree()) {
				return;
			}
		}
	}
	if (p_hovers) {
		_leave_hovered_2d([&](ObjectID, uint64_t p_seen) { return p_seen != frame; });
	}
}

// Forgets them first: who is told may end all hovering.
template <typename Predicate>
void Viewport::_leave_hovered_2d(Predicate p_predicate) {
	// The ids are collected before any object is told, so the predicate never runs between
	// handlers. The last loop uses no member, so a handler may even free the viewport.
	Vector<ObjectID> left;
	for (const auto &[id, frame] : hovered_2d) {
		if (p_predicate(id, frame)) {
			left.push_back(id);
		}
	}
	for (const ObjectID id : left) {
		hovered_2d.erase(id);
	}
	for (const ObjectID id : left) {
		if (CollisionObject2D *object = cast_to<CollisionObject2D>(ObjectDB::get_instance(id))) {
			object->_mouse_exit();
		}
	}
}

void Viewport::release_pick_hover(bool p_paused_only) {
	// No motion at rest is made until a mouse event is remembered again.
	has_last_pointer = false;
	for (WaitingPick &pick : picking_queue) {
		// Waiting events stay in the queue, as their clicks still count, but hover no more. With
		// p_paused_only they are left unchanged.
		pick.is_over |= !p_paused_only;
	}
	const ObjectGuard guard(this);
	_leave_hovered_2d([&](ObjectID p_id, uint64_t) {
		const Node *object = cast_to<Node>(ObjectDB::get_instance(p_id));
		// Objects that no longer exist are forgotten in either case; with p_paused_only, those
		// that can still process stay hovered.
		return !object || !p_paused_only || !object->can_process();
	});
	if (guard) {
		_release_hover_3d(p_paused_only);
	}
}
