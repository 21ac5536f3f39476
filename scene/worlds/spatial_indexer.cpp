/*
 * Finds with an octree which notifiers each camera sees and tells them when that changes. Cameras
 * and notifiers that come or move set `changed`; the next `_update_visibility` then compares what
 * each frustum holds with the sightings kept for that camera. Notifiers are called back in the
 * middle of this and may alter the maps, so a camera is looked up again by pointer and serial
 * before its data is used after a call.
 */
#include "scene/worlds/spatial_indexer.h"

#include "core/geometry/bvh_convex.h"
#include "scene/3d/camera.h"

void SpatialIndexer::_add_camera(Camera *p_camera) {
	FAIL_IF(cameras.has(p_camera));
	cameras[p_camera].serial = ++last_serial;
	changed = true;
}

void SpatialIndexer::_update_camera(Camera *p_camera) {
	FAIL_IF(!cameras.has(p_camera));
	changed = true;
}

SpatialIndexer::CameraData *SpatialIndexer::_find_camera(Camera *p_camera, uint64_t p_serial) {
	Map<Camera *, CameraData>::Element *E = cameras.find(p_camera);
	return E && E->value().serial == p_serial ? &E->value() : nullptr;
}

void SpatialIndexer::_remove_camera(Camera *p_camera) {
	FAIL_IF(!cameras.has(p_camera));
	// Should a callback remove this camera and another be added at the same address, the serial
	// differs and the loop ends without touching the newcomer.
	const uint64_t serial = cameras[p_camera].serial;
	// A notifier that hears of it may end what has begun here.
	while (CameraData *data = _find_camera(p_camera, serial)) {
		data->is_leaving = true;
		Map<Notifier *, Sighting>::Element *first = data->seen.front();
		if (!first) {
			cameras.erase(p_camera);
			return;
		}
		Notifier *notifier = first->key();
		const bool is_told = first->value().is_told;
		// Erased before the call, so that nothing done in there finds the sighting and tells the
		// notifier a second time.
		data->seen.erase(first);
		if (is_told) {
			notifier->_exit_camera(p_camera);
		}
	}
}

void SpatialIndexer::_notifier_add(Notifier *p_notifier, const AABB &p_aabb) {
	FAIL_IF(notifiers.has(p_notifier));
	notifiers[p_notifier] = { p_aabb, octree.create(p_notifier, p_aabb, 0, false, 0, 1) };
	changed = true;
}

void SpatialIndexer::_notifier_update(Notifier *p_notifier, const AABB &p_aabb) {
	Map<Notifier *, NotifierData>::Element *E = notifiers.find(p_notifier);
	FAIL_IF(!E);
	NotifierData &data = E->value();
	if (data.aabb == p_aabb) {
		return;
	}
	data.aabb = p_aabb;
	// Without an id the octree holds no box for this notifier, so the new one is created rather
	// than moved.
	if (data.id) {
		octree.move(data.id, p_aabb);
	} else {
		data.id = octree.create(p_notifier, p_aabb, 0, false, 0, 1);
	}
	changed = true;
}

void SpatialIndexer::_notifier_remove(Notifier *p_notifier) {
	Map<Notifier *, NotifierData>::Element *E = notifiers.find(p_notifier);
	FAIL_IF(!E);
	if (E->value().id) {
		octree.erase(E->value().id);
	}
	notifiers.erase(E);
	changed = true;
	struct Viewer {
		Camera *camera;
		uint64_t serial;
	};
	Vector<Viewer> seen_by;
	for (auto &[camera, data] : cameras) {
		if (const Map<Notifier *, Sighting>::Element *sighting = data.seen.find(p_notifier)) {
			if (sighting->value().is_told) {
				seen_by.push_back({ camera, data.serial });
			}
			data.seen.erase(p_notifier);
		}
	}
	// Told only after the loop above, since a callback may change `cameras` while it is being
	// walked.
	for (const Viewer &viewer : seen_by) {
		if (_find_camera(viewer.camera, viewer.serial)) {
			p_notifier->_exit_camera(viewer.camera);
		}
	}
}

void SpatialIndexer::_update_visibility(uint64_t p_frame) {
	// In a repeated frame the second test isn't reached, so a later change stays marked for the
	// next frame. Clearing the mark before the callbacks keeps what they change for then, too.
	if (std::exchange(last_frame, p_frame) == p_frame || !std::exchange(changed, false)) {
		return;
	}
	// By serial, which the next ones have to themselves.
	Map<uint64_t, Camera *> viewers;
	for (const auto &[camera, data] : cameras) {
		viewers[data.serial] = camera;
	}
	for (const auto &[serial, camera] : viewers) {
		CameraData *data = _find_camera(camera, serial);
		if (data && !data->is_leaving) {
			_update_camera_view(camera, *data);
		}
	}
}

void SpatialIndexer::_update_camera_view(Camera *p_camera, CameraData &p_data) {
	// Copied, as `p_data` may be gone once the callbacks begin.
	const uint64_t serial = p_data.serial, current_pass = ++pass;
	const Vector<Plane> planes = p_camera->get_frustum();
	int count = 0;
	// Without planes the count stays 0, and whatever was seen before is leaving.
	if (!planes.empty()) {
		cull_buffer.resize(MIN(notifiers.size(), MAX_SEEN));
		count = octree.cull(BVHConvex(planes.ptr(), planes.size()), cull_buffer.ptr(), cull_buffer.size(), nullptr);
	}
	Vector<Notifier *> entering, leaving;
	for (int i = 0; i < count; ++i) {
		Sighting &sighting = p_data.seen[cull_buffer[i]];
		sighting.pass = current_pass;
		if (!sighting.is_told) {
			entering.push_back(cull_buffer[i]);
		}
	}
	for (const auto &[notifier, sighting] : p_data.seen) {
		if (sighting.pass != current_pass) {
			leaving.push_back(notifier);
		}
	}

	// Whoever hears of it may take back what comes next.
	const auto find_sighting = [&](Notifier *p_notifier) {
		CameraData *data = _find_camera(p_camera, serial);
		return data && !data->is_leaving ? data->seen.find(p_notifier) : nullptr;
	};
	for (Notifier *notifier : entering) {
		Map<Notifier *, Sighting>::Element *sighting = find_sighting(notifier);
		// Marked before the call: if the callback removes the camera or the notifier, the exit is
		// then told as well.
		if (sighting && !std::exchange(sighting->value().is_told, true)) {
			notifier->_enter_camera(p_camera);
		}
	}
	for (Notifier *notifier : leaving) {
		Map<Notifier *, Sighting>::Element *sighting = find_sighting(notifier);
		// A higher number means that a later pass, begun within a callback, has found the notifier
		// again, so it stays.
		if (sighting && sighting->value().pass < current_pass) {
			const bool was_told = sighting->value().is_told;
			_find_camera(p_camera, serial)->seen.erase(sighting);
			if (was_told) {
				notifier->_exit_camera(p_camera);
			}
		}
	}
}

void SpatialIndexer::collect_cameras(List<Camera *> *r_cameras) const {
	for (const auto &[camera, data] : cameras) {
		r_cameras->push_back(camera);
	}
}
