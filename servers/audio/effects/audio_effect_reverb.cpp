/*
 * Gives each side of the sound a processor of its own. `process` first hands the effect's current
 * settings to both processors, then cuts the frames into blocks, and `_process_side` copies one
 * side in, has it processed and copies the result out. Both sides use the same two buffers, so
 * they must run one after the other.
 */
#include "servers/audio/effects/audio_effect_reverb.h"

#include "core/object/class_db.h"
#include "servers/audio/audio_server.h"

Ref<AudioEffectInstance> AudioEffectReverb::instance() {
	const Ref<AudioEffectReverbInstance> made(memnew(AudioEffectReverbInstance));
	// The instance keeps the effect alive, while the effect holds no reference back, so the two
	// form no cycle.
	made->base = Ref<AudioEffectReverb>(this);
	return made;
}

AudioEffectReverbInstance::AudioEffectReverbInstance() {
	for (ReverbProcessor &processor : processors) {
		// `process` does not pass the mix rate on again, so an instance goes on with the rate it
		// was made at.
		processor.set_mix_rate(AudioServer::get_singleton()->get_mix_rate());
	}
	// Longer lines on one side make the room wide.
	processors[1].set_extra_spread_base(0.000521f);
}

void AudioEffectReverbInstance::process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) {
	// Done on every call, so that changed settings reach an instance that already plays.
	for (ReverbProcessor &processor : processors) {
		processor.set_predelay(base->predelay);
		processor.set_predelay_feedback(base->predelay_feedback);
		processor.set_highpass(base->hpf);
		processor.set_room_size(base->room_size);
		processor.set_damp(base->damping);
		processor.set_extra_spread(base->spread);
		processor.set_wet(base->wet);
		processor.set_dry(base->dry);
	}
	// The buffers hold one block. Two and a half blocks' worth of frames run as two full blocks
	// and a half one.
	for (int begin = 0; begin < p_frame_count; begin += ReverbProcessor::BLOCK_CAPACITY) {
		const int count = MIN(p_frame_count - begin, ReverbProcessor::BLOCK_CAPACITY);
		_process_side(processors[0], &AudioFrame::l, p_src_frames + begin, p_dst_frames + begin, count);
		_process_side(processors[1], &AudioFrame::r, p_src_frames + begin, p_dst_frames + begin, count);
	}
}

void AudioEffectReverbInstance::forget() {
	for (ReverbProcessor &processor : processors) {
		processor.forget();
	}
}

// `p_sample` chooses the member that is read and written, so a pass leaves the other side's
// samples alone, even where source and destination are the same frames. `p_frame_count` must not
// exceed `BLOCK_CAPACITY`, the length of both buffers.
void AudioEffectReverbInstance::_process_side(ReverbProcessor &r_processor, float AudioFrame::*p_sample, const AudioFrame *p_src_frames,
		AudioFrame *p_dst_frames, int p_frame_count) {
	for (int i = 0; i < p_frame_count; ++i) {
		input[i] = p_src_frames[i].*p_sample;
	}
	r_processor.process(input, output, p_frame_count);
	for (int i = 0; i < p_frame_count; ++i) {
		p_dst_frames[i].*p_sample = output[i];
	}
}

// Below 1 each repeat is quieter than the one before, so the echo dies away. 1.5 becomes 0.98, and
// -1 becomes 0.
void AudioEffectReverb::set_predelay_feedback(float p_feedback) { predelay_feedback = CLAMP(p_feedback, 0.0f, 0.98f); }

void AudioEffectReverb::_bind_methods() {
	ClassDB::bind_method({ "set_predelay_msec", "msec" }, &AudioEffectReverb::set_predelay_msec);
	ClassDB::bind_method({ "get_predelay_msec" }, &AudioEffectReverb::get_predelay_msec);
	ClassDB::bind_method({ "set_predelay_feedback", "feedback" }, &AudioEffectReverb::set_predelay_feedback);
	ClassDB::bind_method({ "get_predelay_feedback" }, &AudioEffectReverb::get_predelay_feedback);
	ClassDB::bind_method({ "set_room_size", "size" }, &AudioEffectReverb::set_room_size);
	ClassDB::bind_method({ "get_room_size" }, &AudioEffectReverb::get_room_size);
	ClassDB::bind_method({ "set_damping", "amount" }, &AudioEffectReverb::set_damping);
	ClassDB::bind_method({ "get_damping" }, &AudioEffectReverb::get_damping);
	ClassDB::bind_method({ "set_spread", "amount" }, &AudioEffectReverb::set_spread);
	ClassDB::bind_method({ "get_spread" }, &AudioEffectReverb::get_spread);
	ClassDB::bind_method({ "set_dry", "amount" }, &AudioEffectReverb::set_dry);
	ClassDB::bind_method({ "get_dry" }, &AudioEffectReverb::get_dry);
	ClassDB::bind_method({ "set_wet", "amount" }, &AudioEffectReverb::set_wet);
	ClassDB::bind_method({ "get_wet" }, &AudioEffectReverb::get_wet);
	ClassDB::bind_method({ "set_hpf", "amount" }, &AudioEffectReverb::set_hpf);
	ClassDB::bind_method({ "get_hpf" }, &AudioEffectReverb::get_hpf);

	BIND_GROUP("Predelay", "predelay_");
	// The range is only a hint: this setter, like the others here apart from the feedback's,
	// stores what it is given.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "predelay_msec", PROPERTY_HINT_RANGE, "20,500,1"), "set_predelay_msec", "get_predelay_msec");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "predelay_feedback", PROPERTY_HINT_RANGE, "0,0.98,0.01"), "set_predelay_feedback",
			"get_predelay_feedback");
	BIND_GROUP("", "");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "room_size", PROPERTY_HINT_RANGE, "0,1,0.01"), "set_room_size", "get_room_size");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "damping", PROPERTY_HINT_RANGE, "0,1,0.01"), "set_damping", "get_damping");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "spread", PROPERTY_HINT_RANGE, "0,1,0.01"), "set_spread", "get_spread");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "hipass", PROPERTY_HINT_RANGE, "0,1,0.01"), "set_hpf", "get_hpf");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "dry", PROPERTY_HINT_RANGE, "0,1,0.01"), "set_dry", "get_dry");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "wet", PROPERTY_HINT_RANGE, "0,1,0.01"), "set_wet", "get_wet");
}
