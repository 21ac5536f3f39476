// Plays a sound at its place in the 2D world. Every viewport that shows the world and listens to it hears the sound: the louder the
// nearer to the centre of what it shows, and from the side on which it shows the node. An area around the node may send it to a bus
// of its own.
//
// All methods belong to the main thread. "finished" tells that the sound has ended; after `stop` it doesn't come.
#pragma once

#include "scene/2d/node_2d.h"
#include "scene/audio/positional_player_node.h"

class World2D;

// What one viewport hears.
struct ListenerOutput2D {
	// The gains left and right.
	AudioFrame volume;
	int bus_index = 0;
	const Viewport *listener_viewport = nullptr;
};

class AudioStreamPlayer2D : public PositionalPlayerNode<Node2D, ListenerOutput2D> {
	OBJECT_CLASS(AudioStreamPlayer2D, Node2D);

	float volume_db = 0;
	uint32_t area_mask = 1;
	float max_distance = 2000;
	float attenuation = 1;

	int _find_bus_index(const World2D *p_world) const;
	bool _update_listener_outputs(OutputTable &r_table) override;
	void _mix_output(
			const StreamVoice::Block &p_block, const ListenerOutput2D &p_output, ListenerOutput2D &r_last, bool p_was_heard) override;

protected:
	static void _bind_methods();
	uint32_t get_switched_functions() const override { return SWITCHES_VISIBLE | SWITCHES_PLAYING; }
	void validate_property_info(PropertyInfo &r_property) const override;

public:
	void set_volume_db(float p_volume_db) { volume_db = p_volume_db; }
	float get_volume_db() const { return volume_db; }
	void set_pitch_scale(float p_pitch_scale);

	// In pixels; farther away nothing is heard.
	void set_max_distance(float p_pixels);
	float get_max_distance() const { return max_distance; }
	// The exponent of the way down to silence: 1 is a straight line.
	void set_attenuation(float p_curve) { attenuation = p_curve; }
	float get_attenuation() const { return attenuation; }
	// The physics layers of the areas that may choose the bus.
	void set_area_mask(uint32_t p_mask) { area_mask = p_mask; }
	uint32_t get_area_mask() const { return area_mask; }
};
