#include "servers/camera/camera_server.h"

#include "core/object/class_db.h"
#include "core/text/print_string.h"
#include "servers/camera/camera_feed.h"

CameraServer *CameraServer::singleton = nullptr;

CameraServer *CameraServer::create() { return server_creator ? server_creator() : memnew(CameraServer); }

CameraServer::CameraServer() {
	if (!singleton) {
		singleton = this;
	}
}

CameraServer::~CameraServer() {
	if (singleton == this) {
		singleton = nullptr;
	}
}

Vector<Ref<CameraFeed>> CameraServer::_get_feed_list() const {
	const MutexLock lock(mutex);
	return camera_feeds;
}

static String describe(const Ref<CameraFeed> &p_feed) {
	return p_feed->get_name() + " with id " + itos(p_feed->get_id()) + " position " + itos(p_feed->get_position());
}

void CameraServer::add_feed(const Ref<CameraFeed> &p_feed) {
	FAIL_IF(p_feed.is_null());
	int index = 0;
	{
		const MutexLock lock(mutex);
		index = camera_feeds.size();
		camera_feeds.push_back(p_feed);
	}
	print_line("Registered camera " + describe(p_feed) + " at index " + itos(index));
	emit_signal("camera_feed_added", p_feed->get_id());
}

void CameraServer::remove_feed(const Ref<CameraFeed> &p_feed) {
	// The list may have been the last to hold it.
	const Ref<CameraFeed> feed = p_feed;
	{
		const MutexLock lock(mutex);
		if (!camera_feeds.erase(feed)) {
			return;
		}
	}
	print_line("Removed camera " + describe(feed));
	emit_signal("camera_feed_removed", feed->get_id());
}

int CameraServer::get_feed_count() const { return _get_feed_list().size(); }

Ref<CameraFeed> CameraServer::get_feed(int p_index) const {
	const Vector<Ref<CameraFeed>> feeds = _get_feed_list();
	FAIL_INDEX_V(p_index, feeds.size(), Ref<CameraFeed>());
	return feeds[p_index];
}

Array CameraServer::feeds() const {
	Array all;
	for (const Ref<CameraFeed> &feed : _get_feed_list()) {
		all.push_back(feed);
	}
	return all;
}

int CameraServer::find_feed_index(int p_id) const {
	const Vector<Ref<CameraFeed>> feeds = _get_feed_list();
	for (int i = 0; i < feeds.size(); ++i) {
		if (feeds[i]->get_id() == p_id) {
			return i;
		}
	}
	return -1;
}

Ref<CameraFeed> CameraServer::get_feed_by_id(int p_id) const {
	for (const Ref<CameraFeed> &feed : _get_feed_list()) {
		if (feed->get_id() == p_id) {
			return feed;
		}
	}
	return Ref<CameraFeed>();
}

int CameraServer::next_free_feed_id() const {
	int id = 1;
	while (find_feed_index(id) != -1) {
		++id;
	}
	return id;
}

void CameraServer::_bind_methods() {
	ClassDB::bind_method({ "get_feed", "index" }, &CameraServer::get_feed);
	ClassDB::bind_method({ "get_feed_count" }, &CameraServer::get_feed_count);
	ClassDB::bind_method({ "feeds" }, &CameraServer::feeds);
	ClassDB::bind_method({ "add_feed", "feed" }, &CameraServer::add_feed);
	ClassDB::bind_method({ "remove_feed", "feed" }, &CameraServer::remove_feed);

	BIND_SIGNAL(MethodInfo("camera_feed_added", PropertyInfo(Variant::INT, "id")));
	BIND_SIGNAL(MethodInfo("camera_feed_removed", PropertyInfo(Variant::INT, "id")));

	BIND_ENUM_CONSTANT(FEED_RGBA_IMAGE);
	BIND_ENUM_CONSTANT(FEED_YCBCR_IMAGE);
	BIND_ENUM_CONSTANT(FEED_Y_IMAGE);
	BIND_ENUM_CONSTANT(FEED_CBCR_IMAGE);
}
