/*
 * Passes questions about size, picture and activity on to the camera feed that has the chosen
 * number. Each call looks the feed up again through _find_feed and copes with finding none, so
 * feeds may come and go in between. Only get_rid keeps what it found.
 */
#include "scene/textures/camera_texture.h"

#include "core/object/class_db.h"
#include "servers/camera/camera_feed.h"

CameraTexture::CameraTexture() = default;
CameraTexture::~CameraTexture() = default;

// Null without a camera server, so callers test the result before they use it.
Ref<CameraFeed> CameraTexture::_find_feed() const {
	const CameraServer *server = CameraServer::get_singleton();
	return server ? server->get_feed_by_id(camera_feed_id) : Ref<CameraFeed>();
}

void CameraTexture::set_camera_active(bool p_active) {
	const Ref<CameraFeed> feed = _find_feed();
	// The wish is not stored: without a feed at this moment it is lost, and get_camera_active goes
	// on answering false.
	if (feed.is_valid()) {
		feed->set_active(p_active);
	}
}

bool CameraTexture::get_camera_active() const {
	const Ref<CameraFeed> feed = _find_feed();
	return feed.is_valid() && feed->is_active();
}

RID CameraTexture::get_rid() const {
	// Holds the feed until the next call, which replaces it even when no feed is found. The size
	// methods use a local reference and leave this one alone.
	shown_feed = _find_feed();
	return shown_feed.is_valid() ? shown_feed->get_texture(which_feed) : RID();
}

int CameraTexture::get_width() const {
	const Ref<CameraFeed> feed = _find_feed();
	return feed.is_valid() ? feed->get_image_width() : 0;
}

int CameraTexture::get_height() const {
	const Ref<CameraFeed> feed = _find_feed();
	return feed.is_valid() ? feed->get_image_height() : 0;
}

void CameraTexture::_bind_methods() {
	ClassDB::bind_method({ "set_camera_feed_id", "feed_id" }, &CameraTexture::set_camera_feed_id);
	ClassDB::bind_method({ "get_camera_feed_id" }, &CameraTexture::get_camera_feed_id);
	ClassDB::bind_method({ "set_which_feed", "which_feed" }, &CameraTexture::set_which_feed);
	ClassDB::bind_method({ "get_which_feed" }, &CameraTexture::get_which_feed);
	ClassDB::bind_method({ "set_camera_active", "active" }, &CameraTexture::set_camera_active);
	ClassDB::bind_method({ "get_camera_active" }, &CameraTexture::get_camera_active);

	// A loaded one finds its feed first.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "camera_feed_id"), "set_camera_feed_id", "get_camera_feed_id");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "which_feed"), "set_which_feed", "get_which_feed");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "camera_is_active"), "set_camera_active", "get_camera_active");
}
