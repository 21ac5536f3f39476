// Plays a sequence of textures wherever a texture can be shown. Each frame lasts 1 / fps seconds and its own delay; time passes
// while the rendering server draws. What draws this texture draws its handle, which shows the current frame's pixels.
//
// The server may draw on a thread of its own, so a lock guards all but the handle.
#pragma once

#include "core/base/rw_lock.h"
#include "scene/textures/texture.h"

class AnimatedTexture : public Texture {
	OBJECT_CLASS(AnimatedTexture, Texture);

public:
	static constexpr int MAX_FRAMES = 256;

private:
	struct Frame {
		Ref<Texture> texture;
		float delay_sec = 0;
	};

	mutable RWLock rw_lock;
	// As long as this object lives; empty only without a rendering server.
	RID proxy;
	// Frames behind the count keep what they hold.
	Frame frames[MAX_FRAMES];
	int frame_count = 1;
	// May lie behind the count when that was lowered, until the next step.
	int current_frame = 0;
	bool pause = false;
	bool oneshot = false;
	float fps = 24;
	// How long the current frame has been there, in seconds.
	float time = 0;
	// Of the last update, in microseconds; 0 before the first.
	uint64_t prev_ticks = 0;

	void _update_proxy();
	// Of the current frame's texture, or the default when there is none.
	template <typename T, typename F>
	T _ask_current(T p_default, F p_question) const;

protected:
	static void _bind_methods();
	void validate_property_info(PropertyInfo &r_property) const override;

public:
	AnimatedTexture();
	~AnimatedTexture() override;

	bool stands_on(const Texture *p_texture) const override;

	void set_frames(int p_frames);
	int get_frames() const;
	void set_current_frame(int p_frame);
	int get_current_frame() const;
	void set_pause(bool p_pause);
	bool get_pause() const;
	// Stops on the last frame.
	void set_oneshot(bool p_oneshot);
	bool get_oneshot() const;
	void set_fps(float p_fps);
	float get_fps() const;
	void set_frame_texture(int p_frame, const Ref<Texture> &p_texture);
	Ref<Texture> get_frame_texture(int p_frame) const;
	void set_frame_delay(int p_frame, float p_delay);
	float get_frame_delay(int p_frame) const;

	RID get_rid() const override { return proxy; }
	int get_width() const override;
	int get_height() const override;
	bool is_pixel_opaque(int p_x, int p_y) const override;
	bool has_alpha() const override;
	// The frames have their own.
	void set_flags(uint32_t p_flags) override {}
	uint32_t get_flags() const override;
	Ref<Image> get_data() const override;
};
