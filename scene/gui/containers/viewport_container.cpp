#include "scene/gui/containers/viewport_container.h"

#include "core/input/input_event.h"
#include "core/object/object_guard.h"
#include "scene/textures/viewport_texture.h"
#include "scene/tree/viewport.h"

ViewportContainer::ViewportContainer() {
	set_process_input(true);
	set_process_unhandled_input(true);
}

template <typename Call>
void ViewportContainer::_for_each_viewport(Call p_call) const {
	const ObjectGuard guard(const_cast<ViewportContainer *>(this));
	for (int i = 0; guard && i < get_child_count(); ++i) {
		if (Viewport *viewport = cast_to<Viewport>(get_child(i))) {
			p_call(viewport);
		}
	}
}

void ViewportContainer::_resize_viewports(bool p_only_new) {
	if (!stretch) {
		return;
	}
	const Size2 size = get_size() / float(shrink);
	_for_each_viewport([&](Viewport *p_viewport) {
		if (!p_only_new || p_viewport->get_size() == Size2()) {
			p_viewport->set_size(size);
		}
	});
}

void ViewportContainer::on_child_added(Node *p_child) {
	Container::on_child_added(p_child);
	_resize_viewports(true);
}

Size2 ViewportContainer::get_minimum_size() const {
	Size2 size;
	if (!stretch) {
		_for_each_viewport([&](const Viewport *p_viewport) {
			const Size2 other = p_viewport->get_size();
			size = Size2(MAX(size.x, other.x), MAX(size.y, other.y));
		});
	}
	return size;
}

void ViewportContainer::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_RESIZED: _resize_viewports(); break;
		case NOTIFICATION_ENTER_TREE: _resize_viewports(true); [[fallthrough]];
		case NOTIFICATION_VISIBILITY_CHANGED: {
			const bool is_seen = is_visible_in_tree();
			_for_each_viewport([&](Viewport *p_viewport) {
				p_viewport->set_update_mode(is_seen ? Viewport::UPDATE_ALWAYS : Viewport::UPDATE_DISABLED);
				p_viewport->set_handle_input_locally(false);
			});
		} break;
		case NOTIFICATION_DRAW:
			_for_each_viewport([&](Viewport *p_viewport) {
				// The pictures of viewports stand on their heads.
				const Size2 size = stretch ? get_size() : p_viewport->get_size();
				draw_texture_rect(p_viewport->get_texture(), Rect2(0, 0, size.x, -size.y), false);
			});
			break;
	}
}

Transform2D ViewportContainer::get_viewports_transform() const {
	return stretch ? get_global_transform() * Transform2D().scaled(Size2(shrink, shrink)) : get_global_transform();
}

void ViewportContainer::_forward(const Ref<InputEvent> &p_event, void (Viewport::*p_take)(const Ref<InputEvent> &)) {
	const Ref<InputEvent> event = p_event->xformed_by(get_viewports_transform().affine_inverse());
	_for_each_viewport([&](Viewport *p_viewport) {
		if (!p_viewport->is_input_disabled()) {
			(p_viewport->*p_take)(event);
		}
	});
}

void ViewportContainer::_input(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	_forward(p_event, &Viewport::input);
}

void ViewportContainer::_unhandled_input(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	_forward(p_event, &Viewport::unhandled_input);
}

void ViewportContainer::set_stretch(bool p_enable) {
	stretch = p_enable;
	_resize_viewports(true);
	queue_sort();
	update();
}

void ViewportContainer::set_stretch_shrink(int p_shrink) {
	FAIL_IF(p_shrink < 1);
	if (shrink == p_shrink) {
		return;
	}
	shrink = p_shrink;
	if (stretch) {
		update();
	}
	_resize_viewports();
}

void ViewportContainer::_bind_methods() {
	ClassDB::bind_method({ "_unhandled_input", "event" }, &ViewportContainer::_unhandled_input);
	ClassDB::bind_method({ "_input", "event" }, &ViewportContainer::_input);
	ClassDB::bind_method({ "set_stretch", "enable" }, &ViewportContainer::set_stretch);
	ClassDB::bind_method({ "is_stretch_enabled" }, &ViewportContainer::is_stretch_enabled);
	ClassDB::bind_method({ "set_stretch_shrink", "amount" }, &ViewportContainer::set_stretch_shrink);
	ClassDB::bind_method({ "get_stretch_shrink" }, &ViewportContainer::get_stretch_shrink);

	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "stretch"), "set_stretch", "is_stretch_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "stretch_shrink"), "set_stretch_shrink", "get_stretch_shrink");
}
