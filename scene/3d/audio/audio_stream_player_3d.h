// Plays a sound at its place in the 3D world. Every viewport that listens hears it from its camera, or from its listener node: the
// quieter and duller the farther away, from the speakers on the side where the node is, and higher while the two come closer. An area
// around the node may send it to a bus of its own, and its echo to another.
//
// All methods belong to the main thread. "finished" tells that the sound has ended; after `stop` it doesn't come.
//
// Sources: audio_stream_player_3d.cpp, audio_stream_player_3d_outputs.cpp (what every listener hears),
// audio_stream_player_3d_mixing.cpp (the mixing thread).
#pragma once

#include "scene/3d/spatial.h"
#include "scene/3d/spatial_velocity_tracker.h"
#include "scene/audio/positional_player_node.h"
#include "servers/audio/audio_biquad_filter.h"

class Area;
class Camera;
class PhysicsDirectSpaceState;

// What one viewport hears.
struct ListenerOutput3D {
	// Pairs of speakers: front, centre with the low frequencies, rear and sides.
	static constexpr int MAX_PAIRS = 4;

	AudioFrame volumes[MAX_PAIRS];
	// Of the high frequencies.
	float shelf_gain = 0;
	float doppler_pitch = 1;
	int bus_index = -1;
	// -1 for no echo.
	int reverb_bus_index = -1;
	AudioFrame reverb_volumes[MAX_PAIRS];
	const Viewport *listener_viewport = nullptr;
};

struct MixedOutput3D : ListenerOutput3D {
	// Left and right of each pair.
	BiquadSection filter_states[2 * MAX_PAIRS];
};

class AudioStreamPlayer3D : public PositionalPlayerNode<Spatial, ListenerOutput3D, MixedOutput3D> {
	OBJECT_CLASS(AudioStreamPlayer3D, Spatial);

public:
	enum AttenuationModel : int {
		ATTENUATION_INVERSE_DISTANCE,
		ATTENUATION_INVERSE_SQUARE_DISTANCE,
		ATTENUATION_LOGARITHMIC,
		ATTENUATION_DISABLED,
	};

	// Kept for scripts: the sound always goes on where nobody hears it.
	enum OutOfRangeMode : int {
		OUT_OF_RANGE_MIX,
		OUT_OF_RANGE_PAUSE,
	};

	// Which clock the node moves by.
	enum DopplerTracking : int {
		DOPPLER_TRACKING_DISABLED,
		DOPPLER_TRACKING_IDLE_STEP,
		DOPPLER_TRACKING_PHYSICS_STEP,
	};

private:
	static constexpr int MAX_PAIRS = ListenerOutput3D::MAX_PAIRS;

	// The area that the sound is in, and what is the same for all listeners.
	struct Source {
		Vector3 position;
		Vector3 velocity;
		int bus_index = 0;
		PhysicsDirectSpaceState *space = nullptr;
		const Area *area = nullptr;
	};

	// The mixer's.
	AudioBiquadFilter shelf_filter;

	AttenuationModel attenuation_model = ATTENUATION_INVERSE_DISTANCE;
	float unit_db = 0;
	float unit_size = 1;
	float max_db = 3;
	uint32_t area_mask = 1;
	bool emission_angle_enabled = false;
	float emission_angle_degrees = 45;
	float emission_angle_filter_attenuation_db = -12;
	std::atomic<float> attenuation_filter_cutoff_hz = 5000;
	float attenuation_filter_db = -24;
	float max_distance = 0;
	const Ref<SpatialVelocityTracker> position_tracker{ memnew(SpatialVelocityTracker) };
	DopplerTracking doppler_tracking = DOPPLER_TRACKING_DISABLED;

	float _get_attenuation_db(float p_distance) const;
	bool _update_listener_outputs(OutputTable &r_table) override;
	const Area *_find_area(const Source &p_source) const;
	// Returns false when the listener hears nothing.
	bool _write_output(const Source &p_source, const Camera *p_camera, ListenerOutput3D &r_output) const;
	float _get_shelf_gain(const Vector3 &p_from_listener, float p_multiplier) const;
	void _write_reverb(const Area *p_area, const Vector3 &p_area_point, ListenerOutput3D &r_output) const;
	static void _compute_speaker_volumes(const Vector3 &p_source_direction, float p_tightness, ListenerOutput3D &r_output);

	float _get_pitch(const OutputTable &p_table) const override;
	void _mix_output(const StreamVoice::Block &p_block, const ListenerOutput3D &p_output, MixedOutput3D &r_last, bool p_was_heard) override;

protected:
	static void _bind_methods();
	void _notification(int p_what);
	uint32_t get_switched_functions() const override { return SWITCHES_VISIBLE | SWITCHES_PLAYING; }

public:
	AudioStreamPlayer3D();

	void set_pitch_scale(float p_pitch_scale);

	// How the sound fades with the distance, which counts in units of this size. At one unit it has the level `unit_db`; it never gets
	// louder than `max_db`.
	void set_attenuation_model(AttenuationModel p_model);
	AttenuationModel get_attenuation_model() const { return attenuation_model; }
	void set_unit_db(float p_unit_db) { unit_db = p_unit_db; }
	float get_unit_db() const { return unit_db; }
	void set_unit_size(float p_unit_size) { unit_size = p_unit_size; }
	float get_unit_size() const { return unit_size; }
	void set_max_db(float p_max_db) { max_db = p_max_db; }
	float get_max_db() const { return max_db; }
	// Where the sound has faded to silence; 0 for nowhere.
	void set_max_distance(float p_metres);
	float get_max_distance() const { return max_distance; }
	// The physics layers of the areas that may choose the buses.
	void set_area_mask(uint32_t p_mask) { area_mask = p_mask; }
	uint32_t get_area_mask() const { return area_mask; }

	// A cone around the node's Z axis, by the angle to its side; outside, high frequencies are damped.
	void set_emission_angle_enabled(bool p_enabled) { emission_angle_enabled = p_enabled; }
	bool is_emission_angle_enabled() const { return emission_angle_enabled; }
	void set_emission_angle(float p_angle);
	float get_emission_angle() const { return emission_angle_degrees; }
	void set_emission_angle_filter_attenuation_db(float p_db) { emission_angle_filter_attenuation_db = p_db; }
	float get_emission_angle_filter_attenuation_db() const { return emission_angle_filter_attenuation_db; }
	// High frequencies are damped with the distance, too.
	void set_attenuation_filter_cutoff_hz(float p_hz) { attenuation_filter_cutoff_hz = p_hz; }
	float get_attenuation_filter_cutoff_hz() const { return attenuation_filter_cutoff_hz; }
	void set_attenuation_filter_db(float p_db) { attenuation_filter_db = p_db; }
	float get_attenuation_filter_db() const { return attenuation_filter_db; }

	void set_doppler_tracking(DopplerTracking p_mode);
	DopplerTracking get_doppler_tracking() const { return doppler_tracking; }
};
