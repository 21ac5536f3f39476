// Plays a sound at its place in the 2D world. Every viewport that shows the world and listens to it hears the sound: the louder the
// nearer to the centre of what it shows, and from the side on which it shows the node. An area around the node may send it to a bus
// of its own.
//
// All methods belong to the main thread. Each physics step tells the mixer what every viewport hears; the mixer ramps from one state
// to the next, and alone starts and reads the playback. "finished" tells that the sound has ended; after `stop` it doesn't come.
#pragma once

#include "scene/2d/node_2d.h"
#include "scene/audio/positional_playback.h"

class AudioStreamPlayer2D : public Node2D {
	OBJECT_CLASS(AudioStreamPlayer2D, Node2D);

	// What one viewport hears.
	struct ListenerOutput {
		// The gains left and right.
		AudioFrame volume;
		int bus_index = 0;
		// Only compared by the mixer.
		const Viewport *viewport = nullptr;
	};
	using Playback = PositionalPlayback<ListenerOutput>;
	using OutputTable = Playback::OutputTable;

	Playback playback;
	// The mixer's: the gains where the last block ended.
	OutputTable ramp_table;
	float volume_db = 0;
	bool autoplay = false;
	bool loop = false;
	StringName bus;
	uint32_t area_mask = 1;
	float max_distance = 2000;
	float attenuation = 1;

	void _physics_step();
	int _find_bus_index(const World2D *p_world) const;
	void _write_outputs(const World2D *p_world, OutputTable &r_table) const;

	static void _mix_player(void *p_player);
	void _mix();
	void _add_output(const ListenerOutput &p_output, const Playback::Block &p_block, const AudioFrame &p_start) const;

	void _set_playing(bool p_enable);
	bool _is_active() const { return playback.is_active(); }
	void _bus_layout_changed() {}

protected:
	static void _bind_methods();
	void _notification(int p_what);
	uint32_t get_switched_functions() const override { return SWITCHES_VISIBLE | SWITCHES_PLAYING; }
	void validate_property_info(PropertyInfo &r_property) const override;

public:
	AudioStreamPlayer2D();

	// What sounds is cut off; nothing starts.
	void set_stream(const Ref<AudioStream> &p_stream) { playback.set_stream(p_stream); }
	Ref<AudioStream> get_stream() const { return playback.get_stream(); }
	void set_volume_db(float p_volume_db) { volume_db = p_volume_db; }
	float get_volume_db() const { return volume_db; }
	void set_pitch_scale(float p_pitch_scale);
	float get_pitch_scale() const { return playback.get_pitch_scale(); }

	// Positions are in seconds.
	void play(float p_from_position = 0);
	void seek(float p_to_position) { playback.seek(p_to_position); }
	void stop();
	bool is_playing() const { return playback.is_playing(); }
	float get_playback_position() const { return playback.get_playback_position(); }

	// An unknown bus is the first one.
	void set_bus(const StringName &p_bus) { bus = p_bus; }
	StringName get_bus() const;
	// Plays whenever the node enters the tree.
	void set_autoplay(bool p_enable) { autoplay = p_enable; }
	bool is_autoplay_enabled() const { return autoplay; }
	// Plays again after each "finished".
	void set_loop(bool p_enable) { loop = p_enable; }
	bool get_loop() const { return loop; }

	// In pixels; farther away nothing is heard.
	void set_max_distance(float p_pixels);
	float get_max_distance() const { return max_distance; }
	// The exponent of the way down to silence: 1 is a straight line.
	void set_attenuation(float p_curve) { attenuation = p_curve; }
	float get_attenuation() const { return attenuation; }
	// The physics layers of the areas that may choose the bus.
	void set_area_mask(uint32_t p_mask) { area_mask = p_mask; }
	uint32_t get_area_mask() const { return area_mask; }

	// The pause of the tree sets and clears this, too.
	void set_stream_paused(bool p_pause) { playback.set_paused(p_pause); }
	bool get_stream_paused() const { return playback.is_paused(); }
	Ref<AudioStreamPlayback> get_stream_playback() const { return playback.get_stream_playback(); }
};
