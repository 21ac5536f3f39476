/*
 * Paints a sky with a sun into a picture and gives it to the rendering server. Requests for an
 * update are gathered into one deferred _update_sky; the first picture is painted right there,
 * later ones on a thread, whose result comes back through a deferred _thread_done. update_pending
 * tells that a change isn't painted yet, rerun_pending that the running thread has to be followed
 * by another. The look is shared with that thread and copied under a mutex. _show uploads each
 * picture, but holds back the costlier reflections while more changes are coming.
 */
#include "scene/worlds/procedural_sky.h"

#include "core/containers/local_vector.h"
#include "core/engine/os.h"
#include "core/image/image_pixels.h"
#include "core/math/math_funcs.h"
#include "core/object/property_table.h"
#include "servers/visual/visual_server.h"

// How old the reflections may get while they are being held back; _show compares against it.
static constexpr uint64_t MAX_RADIANCE_AGE_MSEC = 100;

// The class registry makes skies, too, to look at their defaults, and may do so without servers.
ProceduralSky::ProceduralSky(bool p_desaturated_defaults) {
	if (p_desaturated_defaults) {
		// Without saturation the three channels all become the largest one: (0.2, 0.4, 0.6) turns
		// into a grey of 0.6. The sun's colour is left alone.
		for (Color *color : { &look.sky_top_color, &look.sky_horizon_color, &look.ground_bottom_color, &look.ground_horizon_color }) {
			color->set_hsv(color->get_h(), 0, color->get_v());
		}
	}
	if (VisualServer *server = VisualServer::get_singleton()) {
		sky_rid = server->sky_create();
		texture_rid = server->texture_create();
		_request_update();
	}
}

ProceduralSky::~ProceduralSky() {
	// The thread works on this object, so it has to end before the members go.
	if (generation_thread.is_started()) {
		generation_thread.wait_to_finish();
	}
	if (VisualServer *server = VisualServer::get_singleton(); server && sky_rid.is_valid()) {
		server->free(sky_rid);
		server->free(texture_rid);
	}
}

void ProceduralSky::set_texture_size(TextureSize p_size) {
	// The size is used as a shift in _paint, so it must stay within the enum.
	FAIL_INDEX(p_size, TEXTURE_SIZE_MAX);
	_change(&Look::texture_size, p_size);
}

void ProceduralSky::_request_update() {
	// Only the request that raises the flag queues a call. Later ones, until _build_sky_image
	// lowers it, are covered by the same picture.
	if (!update_pending.exchange(true)) {
		call_deferred("_update_sky");
	}
}

void ProceduralSky::_update_sky() {
	// Painted without a thread, so that there is a picture as soon as this returns.
	if (first_generation) {
		first_generation = false;
		_show(_build_sky_image());
	} else if (generation_thread.is_started()) {
		// One thread at a time. However many updates arrive meanwhile, _thread_done starts just
		// one more run, which paints the newest look.
		rerun_pending = true;
	} else {
		_start_generation();
	}
}

void ProceduralSky::_start_generation() {
	// Lowered before the start, since the new run copies the look only after this.
	rerun_pending = false;
	generation_thread.start(
			[](void *p_sky) {
				ProceduralSky *sky = static_cast<ProceduralSky *>(p_sky);
				// The thread only paints. The server's texture and the other members are left to
				// _thread_done, which runs from the deferred call.
				sky->call_deferred("_thread_done", sky->_build_sky_image());
			},
			this);
}

void ProceduralSky::_thread_done(const Ref<Image> &p_image) {
	_show(p_image);
	if (generation_thread.is_started()) {
		// Handing over the picture was the thread's last act, so this hardly waits. It has to come
		// before another start, and until then _update_sky would take the thread for a running
		// one.
		generation_thread.wait_to_finish();
	}
	if (rerun_pending) {
		_start_generation();
	}
}

void ProceduralSky::_show(const Ref<Image> &p_image) {
	// Null when _paint got no memory; the former sky then stays.
	FAIL_IF(p_image.is_null());
	sky_image = p_image;
	VisualServer *server = VisualServer::get_singleton();
	// Allocated each time, as the size may have changed; the RID stays the same, so the sky
	// needn't be told of a new one.
	server->texture_allocate(texture_rid, sky_image->get_width(), sky_image->get_height(), 0, Image::FORMAT_RGBE9995,
			VisualServer::TEXTURE_TYPE_2D, VisualServer::TEXTURE_FLAG_REPEAT | VisualServer::TEXTURE_FLAG_FILTER);
	server->texture_set_data(texture_rid, sky_image);
	// Where changes never end the reflections can't wait for the last one.
	const bool is_overdue = is_radiance_late && OS::get_singleton()->get_ticks_msec() - radiance_msec > MAX_RADIANCE_AGE_MSEC;
	// The first picture with a change behind it always waits, since is_overdue needs an earlier
	// delay. With reflections sent at 1000 ms and changes always pending, a picture at 1050 is
	// held back, one at 1090 too, and one at 1101 sends them. Once no change is pending they are
	// sent at once, so the last picture is always reflected.
	is_radiance_late = update_pending && !is_overdue;
	if (!is_radiance_late) {
		_send_radiance();
	}
}

// While a change is on its way the reflections wait for it.
void ProceduralSky::_apply_radiance() {
	// The request isn't lost: the pending picture goes through _show, and _send_radiance asks for
	// the number of pixels anew.
	if (!update_pending) {
		_send_radiance();
	}
}

void ProceduralSky::_send_radiance() {
	VisualServer::get_singleton()->sky_set_texture(sky_rid, texture_rid, _get_radiance_pixels());
	// Taken after the call, so the age doesn't include the time that the call itself took.
	radiance_msec = OS::get_singleton()->get_ticks_msec();
}

Ref<Image> ProceduralSky::_build_sky_image() {
	// Lowered before the copy. The other way round, a change made between the two would find the
	// flag still up, queue nothing and be missing from the picture. This way the worst is one
	// picture too many.
	update_pending = false;
	Look copy;
	{
		// Held just for the copy, so that setters needn't wait for the painting, and the picture
		// comes from one consistent look.
		const MutexLock lock(look_mutex);
		copy = look;
	}
	return _paint(copy);
}

static Color to_linear(const Color &p_color) {
	const auto convert = [](float p_channel) {
		// The sRGB curve, straight near black and a power above it: 0.04 becomes about 0.0031, and
		// 0.5 about 0.214. Alpha isn't converted.
		return float(p_channel < 0.04045 ? p_channel * (1.0 / 12.92) : std::pow((p_channel + 0.055) * (1.0 / (1 + 0.055)), 2.4));
	};
	return Color(convert(p_color.r), convert(p_color.g), convert(p_color.b), p_color.a);
}

// A row has one colour, but for the sun.
Ref<Image> ProceduralSky::_paint(const Look &p_look) {
	// Twice as wide as high, for 360 by 180 degrees. Size 2 gives 1024 by 512 pixels, at four
	// bytes each 2097152 bytes.
	const int width = 256 << p_look.texture_size;
	const int height = width / 2;
	PoolVector<uint8_t> data;
	FAIL_IF_V(data.resize(width * height * 4) != OK, Ref<Image>());

	const Color sky_top = to_linear(p_look.sky_top_color);
	const Color sky_horizon = to_linear(p_look.sky_horizon_color);
	const Color ground_bottom = to_linear(p_look.ground_bottom_color);
	const Color ground_horizon = to_linear(p_look.ground_horizon_color);
	// Not passed through to_linear like the four colours above, so its numbers count as linear.
	const Color sun = p_look.sun_color * p_look.sun_energy;
	// Latitude comes first: 0 leaves the sun at the horizon towards -Z, 90 puts it straight up
	// whatever the longitude. With latitude 0, a longitude of 90 turns it towards -X.
	const Vector3 to_sun = Vector3(0, 0, -1)
								   .rotated(Vector3(1, 0, 0), Math::deg2rad(double(p_look.sun_latitude)))
								   .rotated(Vector3(0, 1, 0), Math::deg2rad(double(p_look.sun_longitude)))
								   .normalized();

	// Beyond it there is no halo. A little less than the cosine, so that what is close is told by its angle.
	const float halo_angle = CLAMP(MAX(p_look.sun_angle_min, p_look.sun_angle_max), 0.0f, 180.0f);
	// The cosine falls as the angle grows, so a smaller dot product means farther from the sun,
	// and such pixels are spared the arccosine. For 60 degrees this is 0.4999. Above 180 degrees
	// the cosine would rise again and cut off part of the halo, hence the clamp.
	const double halo_dot = std::cos(Math::deg2rad(double(halo_angle))) - 0.0001;

	// Of each column, towards the sun.
	LocalVector<float> column_dots;
	column_dots.resize(width);
	for (int i = 0; i < width; ++i) {
		const double phi = float(i) / (width - 1) * Math_PI * 2;
		// The level part of the dot product, which is the same in each row but for the factor
		// aside. Dividing by width - 1 makes the first and last column look in the same direction,
		// -Z.
		column_dots[i] = float(-std::sin(phi)) * to_sun.x + float(-std::cos(phi)) * to_sun.z;
	}

	const PoolVector<uint8_t>::Write write = data.write();
	uint32_t *pixels = reinterpret_cast<uint32_t *>(write.ptr());
	for (int j = 0; j < height; ++j, pixels += width) {
		// The first row looks straight up, the last straight down.
		const double theta = float(j) / (height - 1) * Math_PI;
		const float up = std::cos(theta);
		const float aside = std::sin(theta);
		// 1 straight up or down and 0 at the horizon, so the fade goes from the horizon's colour
		// to the top or bottom one.
		const double from_horizon = std::abs(theta / (Math_PI * 0.5) - 1);
		// Below the horizon the sun isn't drawn, so one packed colour fills the row.
		if (up < 0) {
			const float fade = Math::ease(from_horizon, p_look.ground_curve);
			const uint32_t ground = encode_rgbe9995(ground_horizon.linear_interpolate(ground_bottom, fade) * p_look.ground_energy);
			std::fill_n(pixels, width, ground);
			continue;
		}
		const float fade = Math::ease(from_horizon, p_look.sky_curve);
		// Kept unpacked as well, because the halo blends into it.
		const Color sky = sky_horizon.linear_interpolate(sky_top, fade) * p_look.sky_energy;
		const uint32_t packed_sky = encode_rgbe9995(sky);
		for (int i = 0; i < width; ++i) {
			const float dot = column_dots[i] * aside + to_sun.y * up;
			if (dot < halo_dot) {
				pixels[i] = packed_sky;
				continue;
			}
			// Rounding can push the product slightly past 1, where the arccosine isn't a number.
			const float angle = Math::rad2deg(std::acos(CLAMP(double(dot), -1.0, 1.0)));
			if (angle < p_look.sun_angle_min) {
				pixels[i] = encode_rgbe9995(sun);
			} else if (angle < p_look.sun_angle_max) {
				// The two conditions before make sun_angle_max greater than sun_angle_min here, so
				// this never divides by zero. With 1 and 100 degrees, an angle of 50.5 gives 0.5.
				// If the maximum isn't greater, there is a plain disc without a halo.
				const float far = (angle - p_look.sun_angle_min) / (p_look.sun_angle_max - p_look.sun_angle_min);
				pixels[i] = encode_rgbe9995(sun.linear_interpolate(sky, Math::ease(far, p_look.sun_curve)));
			} else {
				// Reached by pixels within the small margin of halo_dot.
				pixels[i] = packed_sky;
			}
		}
	}
	return Ref<Image>(memnew(Image(width, height, false, Image::FORMAT_RGBE9995, data)));
}

// Setters and getters are given by name and must match those in _bind_methods. The position in the
// list of texture sizes is the value that _paint shifts by, so 256 has to stay first.
static constexpr PropertyRow PROPERTIES[] = {
	property_group("Sky", "sky_"),
	{ Variant::COLOR, "sky_top_color", "set_sky_top_color", "get_sky_top_color" },
	{ Variant::COLOR, "sky_horizon_color", "set_sky_horizon_color", "get_sky_horizon_color" },
	{ Variant::REAL, "sky_curve", "set_sky_curve", "get_sky_curve", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_EXP_EASING },
	{ Variant::REAL, "sky_energy", "set_sky_energy", "get_sky_energy", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_RANGE, "0,64,0.01" },
	property_group("Ground", "ground_"),
	{ Variant::COLOR, "ground_bottom_color", "set_ground_bottom_color", "get_ground_bottom_color" },
	{ Variant::COLOR, "ground_horizon_color", "set_ground_horizon_color", "get_ground_horizon_color" },
	{ Variant::REAL, "ground_curve", "set_ground_curve", "get_ground_curve", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_EXP_EASING },
	{ Variant::REAL, "ground_energy", "set_ground_energy", "get_ground_energy", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_RANGE, "0,64,0.01" },
	property_group("Sun", "sun_"),
	{ Variant::COLOR, "sun_color", "set_sun_color", "get_sun_color" },
	{ Variant::REAL, "sun_latitude", "set_sun_latitude", "get_sun_latitude", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_RANGE, "-180,180,0.01" },
	{ Variant::REAL, "sun_longitude", "set_sun_longitude", "get_sun_longitude", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_RANGE,
			"-180,180,0.01" },
	{ Variant::REAL, "sun_angle_min", "set_sun_angle_min", "get_sun_angle_min", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_RANGE, "0,360,0.01" },
	{ Variant::REAL, "sun_angle_max", "set_sun_angle_max", "get_sun_angle_max", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_RANGE, "0,360,0.01" },
	{ Variant::REAL, "sun_curve", "set_sun_curve", "get_sun_curve", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_EXP_EASING },
	{ Variant::REAL, "sun_energy", "set_sun_energy", "get_sun_energy", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_RANGE, "0,64,0.01" },
	property_group("Texture", "texture_"),
	{ Variant::INT, "texture_size", "set_texture_size", "get_texture_size", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_ENUM,
			"256,512,1024,2048,4096" },
};

void ProceduralSky::_bind_methods() {
	// Bound, like _thread_done below, because call_deferred finds its method by name.
	ClassDB::bind_method({ "_update_sky" }, &ProceduralSky::_update_sky);
	ClassDB::bind_method({ "set_sky_top_color", "color" }, &ProceduralSky::set_sky_top_color);
	ClassDB::bind_method({ "get_sky_top_color" }, &ProceduralSky::get_sky_top_color);
	ClassDB::bind_method({ "set_sky_horizon_color", "color" }, &ProceduralSky::set_sky_horizon_color);
	ClassDB::bind_method({ "get_sky_horizon_color" }, &ProceduralSky::get_sky_horizon_color);
	ClassDB::bind_method({ "set_sky_curve", "curve" }, &ProceduralSky::set_sky_curve);
	ClassDB::bind_method({ "get_sky_curve" }, &ProceduralSky::get_sky_curve);
	ClassDB::bind_method({ "set_sky_energy", "energy" }, &ProceduralSky::set_sky_energy);
	ClassDB::bind_method({ "get_sky_energy" }, &ProceduralSky::get_sky_energy);
	ClassDB::bind_method({ "set_ground_bottom_color", "color" }, &ProceduralSky::set_ground_bottom_color);
	ClassDB::bind_method({ "get_ground_bottom_color" }, &ProceduralSky::get_ground_bottom_color);
	ClassDB::bind_method({ "set_ground_horizon_color", "color" }, &ProceduralSky::set_ground_horizon_color);
	ClassDB::bind_method({ "get_ground_horizon_color" }, &ProceduralSky::get_ground_horizon_color);
	ClassDB::bind_method({ "set_ground_curve", "curve" }, &ProceduralSky::set_ground_curve);
	ClassDB::bind_method({ "get_ground_curve" }, &ProceduralSky::get_ground_curve);
	ClassDB::bind_method({ "set_ground_energy", "energy" }, &ProceduralSky::set_ground_energy);
	ClassDB::bind_method({ "get_ground_energy" }, &ProceduralSky::get_ground_energy);
	ClassDB::bind_method({ "set_sun_color", "color" }, &ProceduralSky::set_sun_color);
	ClassDB::bind_method({ "get_sun_color" }, &ProceduralSky::get_sun_color);
	ClassDB::bind_method({ "set_sun_latitude", "degrees" }, &ProceduralSky::set_sun_latitude);
	ClassDB::bind_method({ "get_sun_latitude" }, &ProceduralSky::get_sun_latitude);
	ClassDB::bind_method({ "set_sun_longitude", "degrees" }, &ProceduralSky::set_sun_longitude);
	ClassDB::bind_method({ "get_sun_longitude" }, &ProceduralSky::get_sun_longitude);
	ClassDB::bind_method({ "set_sun_angle_min", "degrees" }, &ProceduralSky::set_sun_angle_min);
	ClassDB::bind_method({ "get_sun_angle_min" }, &ProceduralSky::get_sun_angle_min);
	ClassDB::bind_method({ "set_sun_angle_max", "degrees" }, &ProceduralSky::set_sun_angle_max);
	ClassDB::bind_method({ "get_sun_angle_max" }, &ProceduralSky::get_sun_angle_max);
	ClassDB::bind_method({ "set_sun_curve", "curve" }, &ProceduralSky::set_sun_curve);
	ClassDB::bind_method({ "get_sun_curve" }, &ProceduralSky::get_sun_curve);
	ClassDB::bind_method({ "set_sun_energy", "energy" }, &ProceduralSky::set_sun_energy);
	ClassDB::bind_method({ "get_sun_energy" }, &ProceduralSky::get_sun_energy);
	ClassDB::bind_method({ "set_texture_size", "size" }, &ProceduralSky::set_texture_size);
	ClassDB::bind_method({ "get_texture_size" }, &ProceduralSky::get_texture_size);
	ClassDB::bind_method({ "_thread_done", "image" }, &ProceduralSky::_thread_done);

	// After the methods, as the rows refer to them.
	bind_properties(get_class_static(), PROPERTIES);

	BIND_ENUM_CONSTANT(TEXTURE_SIZE_256);
	BIND_ENUM_CONSTANT(TEXTURE_SIZE_512);
	BIND_ENUM_CONSTANT(TEXTURE_SIZE_1024);
	BIND_ENUM_CONSTANT(TEXTURE_SIZE_2048);
	BIND_ENUM_CONSTANT(TEXTURE_SIZE_4096);
	BIND_ENUM_CONSTANT(TEXTURE_SIZE_MAX);
}
