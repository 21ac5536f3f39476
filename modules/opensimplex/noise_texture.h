// A texture of noise that draws itself anew when one of its settings or its noise changes. The first picture is drawn at once, later
// ones on a thread of its own; the old picture stays until the new one is there. Threads other than the main one draw every picture
// at once, so they set the noise last.
#pragma once

#include "core/base/thread.h"
#include "modules/opensimplex/open_simplex_noise.h"
#include "scene/textures/texture.h"

class NoiseTexture : public Texture {
	OBJECT_CLASS(NoiseTexture, Texture);

	struct Settings {
		Ref<OpenSimplexNoise> noise;
		Size2i size{ 512, 512 };
		// A seamless picture is as high as it is wide.
		bool seamless = false;
		bool as_normalmap = false;
		float bump_strength = 8;

		Ref<Image> generate() const;
	};

	Ref<Image> image;
	Thread generation_thread;
	// What the thread works from: a copy that nobody else knows.
	Settings thread_settings;
	bool first_update = true;
	// The queue holds a call of `_update_texture`.
	bool update_pending = false;
	// Something changed since the thread began.
	bool regenerate_pending = false;

	RID texture;
	uint32_t flags = FLAGS_DEFAULT;
	Settings settings;

	template <typename T>
	void _change(T &r_setting, T p_value) {
		if (r_setting != p_value) {
			r_setting = p_value;
			_queue_update();
		}
	}

	void _queue_update();
	void _update_texture();
	void _start_generation();
	static void _generation_thread_main(void *p_texture);
	void _thread_done(const Ref<Image> &p_image);
	Ref<Image> _generate_texture() { return settings.generate(); }
	void _apply_image(const Ref<Image> &p_image);

protected:
	static void _bind_methods();
	void validate_property_info(PropertyInfo &r_property) const override;

public:
	NoiseTexture();
	~NoiseTexture() override;

	void set_width(int p_width) { _change(settings.size.x, p_width); }
	void set_height(int p_height) { _change(settings.size.y, p_height); }
	void set_noise(const Ref<OpenSimplexNoise> &p_noise);
	Ref<OpenSimplexNoise> get_noise() const { return settings.noise; }
	void set_seamless(bool p_seamless) { _change(settings.seamless, p_seamless); }
	bool get_seamless() const { return settings.seamless; }
	// Takes the noise for heights.
	void set_as_normalmap(bool p_as_normalmap) { _change(settings.as_normalmap, p_as_normalmap); }
	bool is_normalmap() const { return settings.as_normalmap; }
	void set_bump_strength(float p_bump_strength);
	float get_bump_strength() const { return settings.bump_strength; }

	RID get_rid() const override { return texture; }
	int get_width() const override { return settings.size.x; }
	int get_height() const override { return settings.size.y; }
	bool has_alpha() const override { return false; }
	void set_flags(uint32_t p_flags) override;
	uint32_t get_flags() const override { return flags; }
	Ref<Image> get_data() const override { return image; }
};
