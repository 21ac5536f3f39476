#include "scene/worlds/panorama_sky.h"

#include "core/object/class_db.h"
#include "core/object/core_string_names.h"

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

void PanoramaSky::set_panorama(const Ref<Texture> &p_texture) {
	const StringName &changed = CoreNames::get_singleton()->changed;
	if (panorama.is_valid()) {
		panorama->disconnect(changed, this, "_apply_radiance");
	}
	panorama = p_texture;
	if (panorama.is_valid()) {
		panorama->connect(changed, this, "_apply_radiance");
		_apply_radiance();
	} else {
		VisualServer::get_singleton()->sky_set_texture(sky_rid, RID(), 0);
	}
}

void PanoramaSky::_bind_methods() {
	ClassDB::bind_method({ "set_panorama", "texture" }, &PanoramaSky::set_panorama);
	ClassDB::bind_method({ "get_panorama" }, &PanoramaSky::get_panorama);
	ClassDB::bind_method({ "_apply_radiance" }, &PanoramaSky::_apply_radiance);

	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "panorama", PROPERTY_HINT_RESOURCE_TYPE, "Texture"), "set_panorama", "get_panorama");
}
