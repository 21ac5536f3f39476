/*
 * Keeps the listeners and cameras of a viewport in two sets and settles which of each is the
 * current one. Choosing goes by the order of the tree and only asks a node to make itself current;
 * for cameras, set_current_camera() is the switch itself, which tells the old and the new one and
 * attaches the new one in the visual server. Handlers of these notifications may free nodes or
 * even the viewport, so the switch works with ids and an ObjectGuard. While an override camera
 * exists, the server draws through it, and the member camera changes without being attached.
 */
#include "core/object/object_guard.h"
#include "scene/3d/audio/listener.h"
#include "scene/3d/camera.h"
#include "scene/viewport/viewport.h"
#include "servers/visual/visual_server.h"

static RID get_rid_or_none(const Camera *p_camera) { return p_camera ? p_camera->get_camera_rid() : RID(); }

// The first one in the order of the tree.
template <typename T>
static T *find_first(const Set<T *> &p_nodes, const T *p_excluded = nullptr) {
	// Nodes outside the tree have no place in its order and are skipped; the result is null if
	// none is left. With A, B, C in the order of the tree and a set that yields C, A, B, first
	// goes from C to A and stays there.
	T *first = nullptr;
	for (T *other : p_nodes) {
		if (other != p_excluded && other->is_inside_tree() && (!first || first->is_greater_than(other))) {
			first = other;
		}
	}
	return first;
}

void Viewport::_choose_listener() {
	if (Listener *first = find_first(listeners); first && !listener) {
		first->make_current();
	}
}

void Viewport::_choose_camera() {
	// Only the first one is asked. If it doesn't become current, no other is tried, unlike in
	// make_next_camera_current().
	if (Camera *first = find_first(cameras); first && !camera) {
		first->make_current();
	}
}

bool Viewport::register_listener(Listener *p_listener) {
	listeners.insert(p_listener);
	// The set holds a listener once, so registering the only one again still gives true.
	return listeners.size() == 1;
}

void Viewport::unregister_listener(Listener *p_listener) {
	listeners.erase(p_listener);
	// No successor is chosen here. make_next_listener_current() does nothing while listener is
	// set, so it has to come after this.
	if (listener == p_listener) {
		listener = nullptr;
	}
}

void Viewport::make_next_listener_current(const Listener *p_excluded) {
	if (Listener *next = find_first(listeners, p_excluded); next && !listener) {
		next->make_current();
	}
}

bool Viewport::register_camera(Camera *p_camera) {
	if (p_camera && p_camera->is_visible_in_tree()) {
		cameras.insert(p_camera);
	}
	return cameras.size() == 1;
}

void Viewport::unregister_camera(Camera *p_camera) {
	cameras.erase(p_camera);
	if (camera == p_camera) {
		camera = nullptr;
		// The member is null by now, so a handler that asks for the current camera doesn't find
		// the one that goes.
		p_camera->notification(Camera::NOTIFICATION_LOST_CURRENT);
	}
}

void Viewport::set_current_camera(Camera *p_camera) {
	// The view goes to the one that has asked first, whatever handlers of the change would like.
	if (camera == p_camera || is_changing_camera || (p_camera && !p_camera->is_visible_in_tree())) {
		return;
	}
	const ObjectGuard guard(this);
	bool is_gone = false;
	if (Camera *last = camera) {
		// Taken before the notification, because a handler may free p_camera and the pointer can't
		// be asked afterwards.
		const ObjectID id = p_camera ? p_camera->get_instance_id() : 0;
		// Until this is reset, a nested call returns at once; camera still points to the last one
		// meanwhile.
		is_changing_camera = true;
		last->notification(Camera::NOTIFICATION_LOST_CURRENT);
		// The flag went with the viewport, so it must not even be reset.
		if (!guard) {
			return;
		}
		is_changing_camera = false;
		// The id is looked up first: only if the new camera still exists may it be asked for its
		// viewport. One that has moved to another viewport counts as gone too.
		is_gone = p_camera && (!ObjectDB::get_instance(id) || p_camera->get_viewport() != this);
	}
	camera = is_gone ? nullptr : p_camera;
	// With an override, only the member changes; enable_camera_override(false) attaches whatever
	// is current by then.
	if (!camera_override.rid.is_valid()) {
		VisualServer::get_singleton()->viewport_attach_camera(viewport, get_rid_or_none(camera));
	}
	if (camera) {
		camera->notification(Camera::NOTIFICATION_BECAME_CURRENT);
	} else if (is_gone) {
		make_next_camera_current(nullptr);
	}
}

void Viewport::make_next_camera_current(const Camera *p_excluded) {
	Vector<const Camera *> others;
	for (const Camera *other : cameras) {
		if (other != p_excluded && other->is_inside_tree()) {
			others.push_back(other);
		}
	}
	others.sort_custom<Node::Comparator>();
	// Whoever becomes the current one is told, and may change the others.
	Vector<ObjectID> candidates;
	for (const Camera *other : others) {
		candidates.push_back(other->get_instance_id());
	}
	const ObjectGuard guard(this);
	for (const ObjectID id : candidates) {
		// Ends as soon as one has become current. If B of the candidates B and C was freed or
		// didn't take over, camera is still null and C gets its turn.
		if (!guard || camera) {
			return;
		}
		Camera *other = cast_to<Camera>(ObjectDB::get_instance(id));
		if (other && other->is_inside_tree()) {
			other->make_current();
		}
	}
}

void Viewport::attach_xr_main_camera(const Camera *p_camera) {
	// Null doesn't detach anything; the call is just ignored.
	if (p_camera) {
		VisualServer::get_singleton()->hvk_viewport_attach_xr_main_camera(viewport, p_camera->get_camera_rid());
	}
}

void Viewport::attach_xr_sub_camera(const Camera *p_camera) {
	if (p_camera) {
		VisualServer::get_singleton()->hvk_viewport_attach_xr_sub_camera(viewport, p_camera->get_camera_rid());
	}
}

void Viewport::enable_camera_override(bool p_enable) {
	VisualServer *server = VisualServer::get_singleton();
	if (p_enable && !camera_override.rid.is_valid()) {
		camera_override.rid = server->camera_create();
		server->viewport_attach_camera(viewport, camera_override.rid);
	} else if (!p_enable && camera_override.rid.is_valid()) {
		// The member is emptied before the server frees the camera, so the override counts as off
		// from here on.
		server->free(std::exchange(camera_override.rid, RID()));
		server->viewport_attach_camera(viewport, get_rid_or_none(camera));
	}
}

void Viewport::set_camera_override_transform(const Transform &p_transform) {
	// A transform that comes without an override isn't kept for a later one.
	if (camera_override.rid.is_valid()) {
		camera_override.transform = p_transform;
		VisualServer::get_singleton()->camera_set_transform(camera_override.rid, p_transform);
	}
}

void Viewport::set_camera_override_perspective(float p_fov, float p_z_near, float p_z_far) {
	CameraOverride &look = camera_override;
	if (look.rid.is_valid() &&
			(look.projection != CameraOverride::PERSPECTIVE || look.fov != p_fov || look.z_near != p_z_near || look.z_far != p_z_far)) {
		look.projection = CameraOverride::PERSPECTIVE;
		look.fov = p_fov;
		look.z_near = p_z_near;
		look.z_far = p_z_far;
		VisualServer::get_singleton()->camera_set_perspective(look.rid, p_fov, p_z_near, p_z_far);
	}
}

void Viewport::set_camera_override_orthogonal(float p_size, float p_z_near, float p_z_far) {
	CameraOverride &look = camera_override;
	if (look.rid.is_valid() &&
			(look.projection != CameraOverride::ORTHOGONAL || look.size != p_size || look.z_near != p_z_near || look.z_far != p_z_far)) {
		look.projection = CameraOverride::ORTHOGONAL;
		look.size = p_size;
		look.z_near = p_z_near;
		look.z_far = p_z_far;
		VisualServer::get_singleton()->camera_set_orthogonal(look.rid, p_size, p_z_near, p_z_far);
	}
}
