#include "scene/worlds/panorama_sky.h"

#include "core/base/thread.h"
#include "core/engine/os.h"
#include "core/object/class_db.h"
#include "core/object/core_string_names.h"
#include "scene/tree/scene_tree.h"

// What surfaces reflect of a film stays at least that long.
static constexpr uint64_t RADIANCE_MSEC = 200;
// A slow frame counts no more than that: the reflections may be what takes so long.
static constexpr uint64_t MAX_FRAME_MSEC = 16;

// The class registry makes skies, too, to look at their defaults, and may do so without servers.
PanoramaSky::PanoramaSky() {
	if (VisualServer *server = VisualServer::get_singleton()) {
		sky_rid = server->sky_create();
	}
}

PanoramaSky::~PanoramaSky() {
	if (VisualServer *server = VisualServer::get_singleton(); server && sky_rid.is_valid()) {
		server->free(sky_rid);
	}
}

void PanoramaSky::_apply_radiance() {
	if (panorama.is_valid()) {
		VisualServer::get_singleton()->sky_set_texture(sky_rid, panorama->get_rid(), _get_radiance_pixels());
	}
}

void PanoramaSky::_panorama_changed() {
	if (is_watching) {
		is_radiance_late = true;
	} else {
		_apply_radiance();
		radiance_age_msec = 0;
		_watch_next_frame();
	}
}

void PanoramaSky::_watch_panorama() {
	const uint64_t now = OS::get_singleton()->get_ticks_msec();
	radiance_age_msec += MIN(now - watched_msec, MAX_FRAME_MSEC);
	watched_msec = now;
	if (radiance_age_msec < RADIANCE_MSEC) {
		_watch_next_frame();
		return;
	}
	is_watching = false;
	if (std::exchange(is_radiance_late, false)) {
		_panorama_changed();
	}
}

void PanoramaSky::_watch_next_frame() {
	SceneTree *tree = SceneTree::get_singleton();
	// Elsewhere the timer may be over before it is connected.
	is_watching = tree && Thread::is_main_thread();
	if (is_watching) {
		// Comes also while the game's own time stands still.
		tree->create_timer(-1)->connect("timeout", this, "_watch_panorama");
	}
}

void PanoramaSky::set_panorama(const Ref<Texture> &p_texture) {
	const StringName &changed = CoreNames::get_singleton()->changed;
	if (panorama.is_valid()) {
		panorama->disconnect(changed, this, "_panorama_changed");
	}
	panorama = p_texture;
	if (panorama.is_null()) {
		VisualServer::get_singleton()->sky_set_texture(sky_rid, RID(), 0);
		return;
	}
	panorama->connect(changed, this, "_panorama_changed");
	_apply_radiance();
	is_radiance_late = false;
	radiance_age_msec = 0;
	if (!is_watching) {
		_watch_next_frame();
	}
}

void PanoramaSky::_bind_methods() {
	ClassDB::bind_method({ "set_panorama", "texture" }, &PanoramaSky::set_panorama);
	ClassDB::bind_method({ "get_panorama" }, &PanoramaSky::get_panorama);
	ClassDB::bind_method({ "_apply_radiance" }, &PanoramaSky::_apply_radiance);
	ClassDB::bind_method({ "_panorama_changed" }, &PanoramaSky::_panorama_changed);
	ClassDB::bind_method({ "_watch_panorama" }, &PanoramaSky::_watch_panorama);

	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "panorama", PROPERTY_HINT_RESOURCE_TYPE, "Texture"), "set_panorama", "get_panorama");
}
