// One of the pictures of a camera's feed. It looks for the feed each time that it is asked, and so always shows the latest picture, of
// whichever feed has the number then. Whoever keeps the handle must ask again when that has changed.
#pragma once

#include "scene/textures/texture.h"
#include "servers/camera/camera_server.h"

class CameraTexture : public Texture {
	OBJECT_CLASS(CameraTexture, Texture);

	int camera_feed_id = 0;
	CameraServer::FeedImage which_feed = CameraServer::FEED_RGBA_IMAGE;

	// Whoever was given its handle may go on showing that when the feed has been removed.
	mutable Ref<CameraFeed> shown_feed;

	Ref<CameraFeed> _find_feed() const;

protected:
	static void _bind_methods();

public:
	CameraTexture();
	~CameraTexture() override;

	void set_camera_feed_id(int p_feed_id) { camera_feed_id = p_feed_id; }
	int get_camera_feed_id() const { return camera_feed_id; }
	void set_which_feed(CameraServer::FeedImage p_which_feed) { which_feed = p_which_feed; }
	CameraServer::FeedImage get_which_feed() const { return which_feed; }
	// Turns the feed itself on and off.
	void set_camera_active(bool p_active);
	bool get_camera_active() const;

	RID get_rid() const override;
	int get_width() const override;
	int get_height() const override;
	bool has_alpha() const override { return false; }
	void set_flags(uint32_t p_flags) override {}
	uint32_t get_flags() const override { return 0; }
};
