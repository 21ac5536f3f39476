// A sky that is painted from a few colours and a sun.
//
// Painting takes a while: changes only ask for it, those of one frame together, and all but the first picture are painted on a thread
// of the sky's own while the old one stays in sight. Everything else happens on the main thread.
#pragma once

#include "core/base/mutex.h"
#include "core/base/thread.h"
#include "core/image/image.h"
#include "scene/worlds/sky.h"

#include <atomic>

class ProceduralSky : public Sky {
	OBJECT_CLASS(ProceduralSky, Sky);

public:
	// The width of the picture, which is half as high.
	enum TextureSize : int {
		TEXTURE_SIZE_256,
		TEXTURE_SIZE_512,
		TEXTURE_SIZE_1024,
		TEXTURE_SIZE_2048,
		TEXTURE_SIZE_4096,
		TEXTURE_SIZE_MAX,
	};

private:
	// Angles in degrees. The curves are those of `Math::ease`.
	struct Look {
		Color sky_top_color = Color::hex(0x2870c1ff);
		Color sky_horizon_color = Color::hex(0xd3e8f9ff);
		float sky_curve = 0.09f;
		float sky_energy = 1;
		Color ground_bottom_color = Color::hex(0x5b7077ff);
		Color ground_horizon_color = Color::hex(0xe2eff9ff);
		float ground_curve = 0.02f;
		float ground_energy = 1;
		Color sun_color{ 1, 1, 1 };
		float sun_latitude = 50;
		float sun_longitude = 120;
		// Between these two the sun fades away.
		float sun_angle_min = 1;
		float sun_angle_max = 100;
		float sun_curve = 0.05f;
		float sun_energy = 1;
		TextureSize texture_size = TEXTURE_SIZE_1024;
	};

	// As long as this object lives; empty only without a rendering server.
	RID sky_rid;
	RID texture_rid;
	Ref<Image> sky_image;

	// Guards the look while the painter copies it.
	BinaryMutex look_mutex;
	Look look;

	Thread generation_thread;
	// A change is on its way. The painter clears it before it looks, so that it misses none.
	std::atomic<bool> update_pending = false;
	// Something changed while the painter was at work.
	bool rerun_pending = false;
	bool first_generation = true;
	// The last picture was shown without its reflections, as a further change was on its way.
	bool is_radiance_late = false;
	// When the reflections were brought up to date last.
	uint64_t radiance_msec = 0;

	void _request_update();
	void _start_generation();
	void _show(const Ref<Image> &p_image);
	void _send_radiance();
	Ref<Image> _build_sky_image();
	static Ref<Image> _paint(const Look &p_look);
	template <typename T>
	void _change(T Look::*p_field, const T &p_value) {
		{
			const MutexLock lock(look_mutex);
			look.*p_field = p_value;
		}
		_request_update();
	}

protected:
	static void _bind_methods();
	void _apply_radiance() override;

public:
	// In shades of grey if asked for.
	explicit ProceduralSky(bool p_desaturated_defaults = false);
	~ProceduralSky() override;

	RID get_rid() const override { return sky_rid; }
	// The last picture that was finished; null before the first.
	Ref<Image> get_sky_image() const { return sky_image; }

	// Called by the message queue only.
	void _update_sky();
	void _thread_done(const Ref<Image> &p_image);

	void set_sky_top_color(const Color &p_color) { _change(&Look::sky_top_color, p_color); }
	Color get_sky_top_color() const { return look.sky_top_color; }
	void set_sky_horizon_color(const Color &p_color) { _change(&Look::sky_horizon_color, p_color); }
	Color get_sky_horizon_color() const { return look.sky_horizon_color; }
	void set_sky_curve(float p_curve) { _change(&Look::sky_curve, p_curve); }
	float get_sky_curve() const { return look.sky_curve; }
	void set_sky_energy(float p_energy) { _change(&Look::sky_energy, p_energy); }
	float get_sky_energy() const { return look.sky_energy; }
	void set_ground_bottom_color(const Color &p_color) { _change(&Look::ground_bottom_color, p_color); }
	Color get_ground_bottom_color() const { return look.ground_bottom_color; }
	void set_ground_horizon_color(const Color &p_color) { _change(&Look::ground_horizon_color, p_color); }
	Color get_ground_horizon_color() const { return look.ground_horizon_color; }
	void set_ground_curve(float p_curve) { _change(&Look::ground_curve, p_curve); }
	float get_ground_curve() const { return look.ground_curve; }
	void set_ground_energy(float p_energy) { _change(&Look::ground_energy, p_energy); }
	float get_ground_energy() const { return look.ground_energy; }
	void set_sun_color(const Color &p_color) { _change(&Look::sun_color, p_color); }
	Color get_sun_color() const { return look.sun_color; }
	void set_sun_latitude(float p_degrees) { _change(&Look::sun_latitude, p_degrees); }
	float get_sun_latitude() const { return look.sun_latitude; }
	void set_sun_longitude(float p_degrees) { _change(&Look::sun_longitude, p_degrees); }
	float get_sun_longitude() const { return look.sun_longitude; }
	void set_sun_angle_min(float p_degrees) { _change(&Look::sun_angle_min, p_degrees); }
	float get_sun_angle_min() const { return look.sun_angle_min; }
	void set_sun_angle_max(float p_degrees) { _change(&Look::sun_angle_max, p_degrees); }
	float get_sun_angle_max() const { return look.sun_angle_max; }
	void set_sun_curve(float p_curve) { _change(&Look::sun_curve, p_curve); }
	float get_sun_curve() const { return look.sun_curve; }
	void set_sun_energy(float p_energy) { _change(&Look::sun_energy, p_energy); }
	float get_sun_energy() const { return look.sun_energy; }
	void set_texture_size(TextureSize p_size);
	TextureSize get_texture_size() const { return look.texture_size; }
};
