// The pictures of an animated image, each with the time that it is shown. From a GIF file, or put together by a script.
#pragma once

#include "core/image/image.h"

class ImageFrames : public Resource {
	OBJECT_CLASS(ImageFrames, Resource);

	struct Frame {
		Ref<Image> image;
		float delay; // In seconds.
	};
	Vector<Frame> frames;

protected:
	static void _bind_methods();

public:
	// Appends the frames of a GIF file, given by its path or its bytes.
	static Error (*load_gif_func)(const Ref<ImageFrames> &p_frames, const Variant &p_source, int p_max_frames);

	// Both take the place of what was there; no more than `p_max_frames`, unless that is 0. What comes before a fault stays.
	Error load(const String &p_path, int p_max_frames = 0);
	Error load_gif_from_buffer(const PoolVector<uint8_t> &p_data, int p_max_frames = 0);

	void add_frame(const Ref<Image> &p_image, float p_delay = -1);
	void remove_frame(int p_idx);
	void set_frame_image(int p_idx, const Ref<Image> &p_image);
	Ref<Image> get_frame_image(int p_idx) const;
	void set_frame_delay(int p_idx, float p_delay);
	float get_frame_delay(int p_idx) const;
	// From the origin, around all frames.
	Rect2 get_bounding_rect() const;
	int get_frame_count() const { return frames.size(); }
	void clear() { frames.clear(); }
};
