// Plays a sound as it is, without a place in the world: music, interface sounds. What is cut off fades out, and "finished" tells that it
// has ended or was stopped.
//
//	player->set_stream(stream);
//	player->play();
//
// All methods belong to the main thread.
#pragma once

#include "scene/audio/sound_player_node.h"

class AudioStreamPlayer : public SoundPlayerNode<Node> {
	OBJECT_CLASS(AudioStreamPlayer, Node);

public:
	// Which pairs of speakers sound.
	enum MixTarget : int {
		MIX_TARGET_STEREO,
		MIX_TARGET_SURROUND,
		MIX_TARGET_CENTER,
	};

private:
	// From `play` until the node's next process step after the end, when it emits "finished".
	bool active = false;
	// There was a `stop` since the last `play`.
	bool was_stopped = false;
	std::atomic<float> volume_db = 0;
	std::atomic<MixTarget> mix_target = MIX_TARGET_STEREO;
	// The mixer's: the gain where the last block ended.
	float last_gain = 0;

	void _mix_into_buses() override;
	void _add_to_bus(const StreamVoice::Block &p_block, float p_from_gain, float p_to_gain) const;
	bool _is_active() const { return active; }

protected:
	static void _bind_methods();
	void _notification(int p_what);
	uint32_t get_switched_functions() const override { return SWITCHES_PLAYING; }
	void validate_property_info(PropertyInfo &r_property) const override;

public:
	AudioStreamPlayer() : SoundPlayerNode(StreamVoice::CUT_FADES_OUT) {}

	void set_stream(const Ref<AudioStream> &p_stream);
	void set_volume_db(float p_volume_db) { volume_db = p_volume_db; }
	float get_volume_db() const { return volume_db; }
	void set_pitch_scale(float p_pitch_scale);
	void set_mix_target(MixTarget p_mix_target) { mix_target = p_mix_target; }
	MixTarget get_mix_target() const { return mix_target; }

	void play(float p_from_position = 0) override;
	void seek(float p_to_position) override;
	void stop() override;
	bool is_playing() const override { return active && !was_stopped; }
};
