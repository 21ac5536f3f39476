// The pictures of one camera: a colour image, a YCbCr image with all in one, or one image for brightness and another one for colour.
//
//	var feed = CameraFeed.new()
//	CameraServer.add_feed(feed)
//	feed.feed_is_active = true
//	feed._set_RGB_img(image) # with every picture
//
// A script or the platform makes it and hands it the pictures; the `CameraServer` lists it. Environments and `CameraTexture`s show it.
// The rendering server's thread reads what the pictures are like while the main thread sets them.
#pragma once

#include "core/image/image.h"
#include "servers/camera/camera_server.h"
#include "servers/visual/visual_server.h"

class CameraFeed : public Reference {
	OBJECT_CLASS(CameraFeed, Reference);

public:
	enum FeedDataType : int {
		FEED_NOIMAGE,
		FEED_RGB,
		FEED_YCBCR,
		FEED_YCBCR_SEP,
	};

	// Where on the device the camera is.
	enum FeedPosition : int {
		FEED_UNSPECIFIED,
		FEED_FRONT,
		FEED_BACK,
	};

private:
	static constexpr int TEXTURE_COUNT = 2;

	// What a texture was made for.
	struct Layout {
		int width = 0;
		int height = 0;
		Image::Format format = Image::FORMAT_MAX;
		int type = 0;
		uint32_t flags = 0;

		bool operator==(const Layout &) const = default;
	};

	int id = 0;
	String name = "???";
	FeedPosition position = FEED_UNSPECIFIED;
	bool active = false;

	// Empty only without a rendering server.
	RID textures[TEXTURE_COUNT];
	Layout layouts[TEXTURE_COUNT];

	// Of what the thread that draws reads.
	Mutex mutex;
	FeedDataType data_type = FEED_RGB;
	int image_width = 0;
	int image_height = 0;
	// Of the places in the texture.
	Transform2D transform = Transform2D(1, 0, 0, -1, 0, 1);

	void _allocate(int p_texture, const Layout &p_layout);
	void _upload(int p_texture, const Ref<Image> &p_image, Image::Format p_format, uint32_t p_flags);
	void _set_picture(int p_width, int p_height, FeedDataType p_data_type);

protected:
	static void _bind_methods();

	// What switches the device. False when it can't be had.
	virtual bool on_activate() { return true; }
	virtual void on_deactivate() {}

public:
	CameraFeed();
	~CameraFeed() override;

	int get_id() const { return id; }
	void set_name(const String &p_name) { name = p_name; }
	String get_name() const { return name; }
	void set_position(FeedPosition p_position) { position = p_position; }
	FeedPosition get_position() const { return position; }

	// Pictures that come while it isn't are dropped.
	void set_active(bool p_active);
	bool is_active() const { return active; }

	void set_RGB_img(const Ref<Image> &p_rgb_img);
	void set_YCbCr_img(const Ref<Image> &p_ycbcr_img);
	void set_YCbCr_imgs(const Ref<Image> &p_y_img, const Ref<Image> &p_cbcr_img);
	// Makes room for pictures that come from elsewhere, into the first texture.
	void allocate_texture(
			int p_width, int p_height, Image::Format p_format, VisualServer::TextureType p_texture_type, FeedDataType p_data_type);

	// Empty when the feed has no such texture.
	RID get_texture(CameraServer::FeedImage p_which) const;
	FeedDataType get_data_type() const;
	// 0 until there was a picture.
	int get_image_width() const;
	int get_image_height() const;
	void set_transform(const Transform2D &p_transform);
	Transform2D get_transform() const;
};
