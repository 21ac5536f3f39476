/*
 * Turns the computed outputs into sound: it gives the voice one pitch for all listeners, then adds
 * each block to the bus of an output, one pair of speakers after the other. Volumes and filters
 * glide from what `r_last` holds of the previous block, so that changes don't click. The echo goes
 * to its own bus, without the filter.
 */
#include "scene/3d/audio/audio_stream_player_3d.h"

float AudioStreamPlayer3D::_get_pitch(const OutputTable &p_table) const {
	float sum = 0;
	for (int i = 0; i < p_table.count; ++i) {
		sum += p_table.outputs[i].doppler_pitch;
	}
	// The listeners share one voice, so they get the mean of their pitches: 1.2 and 0.9 give 1.05.
	// Without listeners the pitch is 1, which also avoids a division by zero.
	return p_table.count > 0 ? sum / float(p_table.count) : 1;
}

void AudioStreamPlayer3D::_mix_output(
		const StreamVoice::Block &p_block, const ListenerOutput3D &p_output, MixedOutput3D &r_last, bool p_was_heard) {
	AudioServer *server = AudioServer::get_singleton();
	shelf_filter.set_mode(AudioBiquadFilter::MODE_HIGH_SHELF);
	shelf_filter.set_sampling_rate(server->get_mix_rate());
	shelf_filter.set_cutoff(attenuation_filter_cutoff_hz);
	shelf_filter.set_resonance(1);
	// One filter serves all outputs in turn, so its gain must be set before the sections below
	// take their coefficients from it.
	shelf_filter.set_gain(p_output.shelf_gain);

	// A jump in the sound begins with fresh filters.
	const bool glides = p_was_heard && !p_block.is_start;
	for (int pair = 0; pair < MIN(server->get_channel_count(), MAX_PAIRS); ++pair) {
		// The buses may have changed since the last physics step.
		if (!server->thread_has_channel_mix_buffer(p_output.bus_index, pair)) {
			continue;
		}
		BiquadSection &left = r_last.filter_states[2 * pair];
		BiquadSection &right = r_last.filter_states[2 * pair + 1];
		for (BiquadSection *section : { &left, &right }) {
			section->attach(&shelf_filter, !glides);
			section->refresh_coefficients(glides ? p_block.count : 0);
		}

		AudioFrame volume = p_block.fades_in ? AudioFrame() : r_last.volumes[pair];
		const AudioFrame target = p_block.fades_out ? AudioFrame() : p_output.volumes[pair];
		// The volume moves evenly over the block: from 0.2 to 0.6 in 400 frames it grows by 0.001
		// each. The first frame has the old volume and the last is one step short of the target.
		const AudioFrame step = (target - volume) / float(p_block.count);
		AudioFrame *sum = server->thread_get_channel_mix_buffer(p_output.bus_index, pair);
		const auto add_frames = [&](auto p_filter) {
			for (int i = 0; i < p_block.count; ++i) {
				AudioFrame frame = p_block.frames[i] * volume;
				p_filter(left, frame.l);
				p_filter(right, frame.r);
				sum[i] += frame;
				volume += step;
			}
		};
		if (glides) {
			add_frames([](BiquadSection &r_section, float &r_sample) { r_section.process_sample_interpolated(r_sample); });
		} else {
			add_frames([](BiquadSection &r_section, float &r_sample) { r_section.process_sample(r_sample); });
		}
		left.settle();
		right.settle();

		if (p_output.reverb_bus_index >= 0 && server->thread_has_channel_mix_buffer(p_output.reverb_bus_index, pair)) {
			const AudioFrame reverb_target = p_output.reverb_volumes[pair];
			// After a change of bus the old echo volumes belong elsewhere, so the echo starts at
			// its target without a ramp.
			const bool is_same_bus = p_output.reverb_bus_index == r_last.reverb_bus_index;
			add_ramped_frames(server->thread_get_channel_mix_buffer(p_output.reverb_bus_index, pair), p_block.frames, p_block.count,
					is_same_bus ? r_last.reverb_volumes[pair] : reverb_target, reverb_target);
		}
	}
}
