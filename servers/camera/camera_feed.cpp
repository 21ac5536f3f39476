/*
 * Holds a camera's latest picture in textures, along with its size, its kind and a transform.
 * Whoever supplies pictures hands them to one of the image setters, which upload them while the
 * feed is active and then record size and kind; allocate_texture() only makes room and records.
 * The first texture takes a whole picture or the Y plane, the second the CbCr plane. A mutex
 * guards size, kind and transform, but not the textures or the active state.
 */
#include "servers/camera/camera_feed.h"

#include "core/object/class_db.h"
#include "core/text/print_string.h"

CameraFeed::CameraFeed() {
	if (const CameraServer *server = CameraServer::get_singleton()) {
		id = server->next_free_feed_id();
	}
	// Without a visual server the textures stay null, and the feed then records sizes but uploads
	// nothing.
	if (VisualServer *server = VisualServer::get_singleton()) {
		for (RID &texture : textures) {
			texture = server->texture_create();
		}
	}
}

CameraFeed::~CameraFeed() {
	if (VisualServer *server = VisualServer::get_singleton()) {
		for (const RID &texture : textures) {
			if (texture.is_valid()) {
				server->free(texture);
			}
		}
	}
}

void CameraFeed::set_active(bool p_active) {
	if (p_active == active) {
		return;
	}
	if (p_active) {
		// A camera that can't be started leaves the feed inactive, without a message.
		if (!on_activate()) {
			return;
		}
		print_line("Activate " + name);
	} else {
		on_deactivate();
		print_line("Deactivate " + name);
	}
	// Changed only after the hook has run: pictures set during on_activate() are still dropped,
	// those set during on_deactivate() still taken.
	active = p_active;
}

void CameraFeed::_allocate(int p_texture, const Layout &p_layout) {
	// Pictures that keep their layout reuse the texture, so it is allocated anew only when the
	// layout changes.
	if (layouts[p_texture] == p_layout || textures[p_texture].is_null()) {
		return;
	}
	layouts[p_texture] = p_layout;
	VisualServer::get_singleton()->texture_allocate(textures[p_texture], p_layout.width, p_layout.height, 0, p_layout.format,
			VisualServer::TextureType(p_layout.type), p_layout.flags);
}

void CameraFeed::_upload(int p_texture, const Ref<Image> &p_image, Image::Format p_format, uint32_t p_flags) {
	Ref<Image> image = p_image;
	if (image->get_format() != p_format) {
		// Works on a copy, as the image belongs to the caller. A compressed one has to be unpacked
		// before it can be converted.
		image = image->duplicate();
		if (image->is_compressed()) {
			image->decompress();
		}
		image->convert(p_format);
	}
	// The texture must have the image's size and format before it takes the data.
	_allocate(p_texture, { image->get_width(), image->get_height(), p_format, VisualServer::TEXTURE_TYPE_2D, p_flags });
	if (textures[p_texture].is_valid()) {
		VisualServer::get_singleton()->texture_set_data(textures[p_texture], image);
	}
}

// Sets all three under one lock, so that no reader finds them half changed.
void CameraFeed::_set_picture(int p_width, int p_height, FeedDataType p_data_type) {
	const MutexLock lock(mutex);
	image_width = p_width;
	image_height = p_height;
	data_type = p_data_type;
}

void CameraFeed::set_RGB_img(const Ref<Image> &p_rgb_img) {
	FAIL_IF(p_rgb_img.is_null());
	// An inactive feed ignores the picture, but a null image is reported either way.
	if (active) {
		_upload(0, p_rgb_img, Image::FORMAT_RGB8, VisualServer::TEXTURE_FLAGS_DEFAULT);
		_set_picture(p_rgb_img->get_width(), p_rgb_img->get_height(), FEED_RGB);
	}
}

void CameraFeed::set_YCbCr_img(const Ref<Image> &p_ycbcr_img) {
	FAIL_IF(p_ycbcr_img.is_null());
	if (active) {
		// The three channels carry Y, Cb and Cr as they are; only the kind tells a reader to
		// convert the colors.
		_upload(0, p_ycbcr_img, Image::FORMAT_RGB8, VisualServer::TEXTURE_FLAGS_DEFAULT);
		_set_picture(p_ycbcr_img->get_width(), p_ycbcr_img->get_height(), FEED_YCBCR);
	}
}

void CameraFeed::set_YCbCr_imgs(const Ref<Image> &p_y_img, const Ref<Image> &p_cbcr_img) {
	// Both are checked before the first upload, so a missing plane can't leave a new Y beside an
	// old CbCr.
	FAIL_IF(p_y_img.is_null());
	FAIL_IF(p_cbcr_img.is_null());
	if (active) {
		_upload(0, p_y_img, Image::FORMAT_R8, VisualServer::TEXTURE_FLAG_USED_FOR_STREAMING);
		_upload(1, p_cbcr_img, Image::FORMAT_RG8, VisualServer::TEXTURE_FLAG_USED_FOR_STREAMING);
		// The size is that of the Y plane. The CbCr plane may be smaller, say 320 by 240 for 640
		// by 480, since each texture has its own layout.
		_set_picture(p_y_img->get_width(), p_y_img->get_height(), FEED_YCBCR_SEP);
	}
}

// Unlike the image setters, this works on an inactive feed too.
void CameraFeed::allocate_texture(
		int p_width, int p_height, Image::Format p_format, VisualServer::TextureType p_texture_type, FeedDataType p_data_type) {
	_allocate(0, { p_width, p_height, p_format, p_texture_type, VisualServer::TEXTURE_FLAGS_DEFAULT });
	_set_picture(p_width, p_height, p_data_type);
}

RID CameraFeed::get_texture(CameraServer::FeedImage p_which) const {
	// An index outside the textures gives an empty RID.
	return p_which >= 0 && p_which < TEXTURE_COUNT ? textures[p_which] : RID();
}

CameraFeed::FeedDataType CameraFeed::get_data_type() const {
	const MutexLock lock(mutex);
	return data_type;
}

int CameraFeed::get_image_width() const {
	const MutexLock lock(mutex);
	return image_width;
}

int CameraFeed::get_image_height() const {
	const MutexLock lock(mutex);
	return image_height;
}

void CameraFeed::set_transform(const Transform2D &p_transform) {
	const MutexLock lock(mutex);
	transform = p_transform;
}

Transform2D CameraFeed::get_transform() const {
	const MutexLock lock(mutex);
	return transform;
}

void CameraFeed::_bind_methods() {
	ClassDB::bind_method({ "get_id" }, &CameraFeed::get_id);
	ClassDB::bind_method({ "get_name" }, &CameraFeed::get_name);
	// Scripts reach the setters for name, position and pictures with a leading underscore; those
	// for the active state and the transform have none.
	ClassDB::bind_method({ "_set_name", "name" }, &CameraFeed::set_name);
	ClassDB::bind_method({ "is_active" }, &CameraFeed::is_active);
	ClassDB::bind_method({ "set_active", "active" }, &CameraFeed::set_active);
	ClassDB::bind_method({ "get_position" }, &CameraFeed::get_position);
	ClassDB::bind_method({ "_set_position", "position" }, &CameraFeed::set_position);
	ClassDB::bind_method({ "get_transform" }, &CameraFeed::get_transform);
	ClassDB::bind_method({ "set_transform", "transform" }, &CameraFeed::set_transform);
	ClassDB::bind_method({ "_set_RGB_img", "rgb_img" }, &CameraFeed::set_RGB_img);
	ClassDB::bind_method({ "_set_YCbCr_img", "ycbcr_img" }, &CameraFeed::set_YCbCr_img);
	ClassDB::bind_method({ "_set_YCbCr_imgs", "y_img", "cbcr_img" }, &CameraFeed::set_YCbCr_imgs);
	ClassDB::bind_method({ "_allocate_texture", "width", "height", "format", "texture_type", "data_type" }, &CameraFeed::allocate_texture);

	BIND_GROUP("Feed", "feed_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "feed_is_active"), "set_active", "is_active");
	BIND_PROPERTY(PropertyInfo(Variant::TRANSFORM2D, "feed_transform"), "set_transform", "get_transform");

	BIND_ENUM_CONSTANT(FEED_NOIMAGE);
	BIND_ENUM_CONSTANT(FEED_RGB);
	BIND_ENUM_CONSTANT(FEED_YCBCR);
	BIND_ENUM_CONSTANT(FEED_YCBCR_SEP);
	BIND_ENUM_CONSTANT(FEED_UNSPECIFIED);
	BIND_ENUM_CONSTANT(FEED_FRONT);
	BIND_ENUM_CONSTANT(FEED_BACK);
}
