// Where the feeds of cameras are found by their numbers.
//
// Any thread may look for a feed; feeds come and go on the main thread.
#pragma once

#include "core/base/mutex.h"
#include "core/object/reference.h"

class CameraFeed;

class CameraServer : public Object {
	OBJECT_CLASS(CameraServer, Object);

public:
	// The two pictures that a feed can have.
	enum FeedImage : int {
		FEED_RGBA_IMAGE = 0,
		FEED_YCBCR_IMAGE = 0,
		FEED_Y_IMAGE = 0,
		FEED_CBCR_IMAGE = 1,
	};

	// A platform that knows cameras has a server of its own class.
	static inline CameraServer *(*server_creator)() = nullptr;
	static CameraServer *create();

private:
	static CameraServer *singleton;

	Mutex mutex;
	Vector<Ref<CameraFeed>> camera_feeds;

	Vector<Ref<CameraFeed>> _get_feed_list() const;

protected:
	static void _bind_methods();

public:
	// The first one, for as long as it lives.
	static CameraServer *get_singleton() { return singleton; }

	CameraServer();
	~CameraServer() override;

	void add_feed(const Ref<CameraFeed> &p_feed);
	void remove_feed(const Ref<CameraFeed> &p_feed);
	int get_feed_count() const;
	Ref<CameraFeed> get_feed(int p_index) const;
	Array feeds() const;

	// -1 and null when there is none.
	int find_feed_index(int p_id) const;
	Ref<CameraFeed> get_feed_by_id(int p_id) const;
	int next_free_feed_id() const;
};
