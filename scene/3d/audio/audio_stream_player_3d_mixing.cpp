#include "scene/3d/audio/audio_stream_player_3d.h"

void AudioStreamPlayer3D::_mix_callback(void *p_player) { static_cast<AudioStreamPlayer3D *>(p_player)->_mix_into_buses(); }

void AudioStreamPlayer3D::_mix_into_buses() {
	Playback::Block block;
	if (!playback.begin_block(block)) {
		return;
	}
	const Playback::OutputTable &table = *block.table;
	// One stream for all listeners.
	float pitch = 0;
	for (int i = 0; i < table.count; ++i) {
		pitch += table.outputs[i].doppler_pitch;
	}
	playback.fill_block(block, table.count > 0 ? pitch / float(table.count) : 1);

	if (block.forgets_ramps) {
		mixed_output_count = 0;
	}
	for (int i = 0; i < table.count; ++i) {
		const bool is_known = _match_mixed_output(i, table.outputs[i]);
		_mix_output(block, table.outputs[i], mixed_outputs[i], is_known && !block.is_starting);
	}
	mixed_output_count = table.count;
	playback.end_block();
}

bool AudioStreamPlayer3D::_match_mixed_output(int p_index, const ListenerOutput &p_output) {
	for (int i = p_index; i < mixed_output_count; ++i) {
		if (mixed_outputs[i].output.listener_viewport == p_output.listener_viewport) {
			if (i != p_index) {
				SWAP(mixed_outputs[i], mixed_outputs[p_index]);
			}
			return true;
		}
	}
	// A later output may need what is here.
	if (mixed_output_count < Playback::OutputTable::MAX_OUTPUTS) {
		mixed_outputs[mixed_output_count++] = mixed_outputs[p_index];
	}
	mixed_outputs[p_index] = MixedOutput{ p_output, {} };
	return false;
}

void AudioStreamPlayer3D::_mix_output(const Playback::Block &p_block, const ListenerOutput &p_output, MixedOutput &r_mixed, bool p_ramp) {
	AudioServer *server = AudioServer::get_singleton();
	shelf_filter.set_mode(AudioBiquadFilter::MODE_HIGH_SHELF);
	shelf_filter.set_sampling_rate(server->get_mix_rate());
	shelf_filter.set_cutoff(attenuation_filter_cutoff_hz);
	shelf_filter.set_resonance(1);
	shelf_filter.set_gain(p_output.shelf_gain);

	const ListenerOutput &last = r_mixed.output;
	for (int pair = 0; pair < MIN(server->get_channel_count(), MAX_PAIRS); ++pair) {
		// The buses may have changed since the last physics step.
		if (!server->thread_has_channel_mix_buffer(p_output.bus_index, pair)) {
			continue;
		}
		BiquadSection &left = r_mixed.filter_states[2 * pair];
		BiquadSection &right = r_mixed.filter_states[2 * pair + 1];
		for (BiquadSection *section : { &left, &right }) {
			section->attach(&shelf_filter, !p_ramp);
			section->refresh_coefficients(p_ramp ? p_block.count : 0);
		}

		AudioFrame volume = p_block.is_fading_in ? AudioFrame() : last.volumes[pair];
		const AudioFrame target = p_block.is_fading_out ? AudioFrame() : p_output.volumes[pair];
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
		if (p_ramp) {
			add_frames([](BiquadSection &r_section, float &r_sample) { r_section.process_sample_interpolated(r_sample); });
		} else {
			add_frames([](BiquadSection &r_section, float &r_sample) { r_section.process_sample(r_sample); });
		}
		left.settle();
		right.settle();

		if (p_output.reverb_bus_index >= 0 && server->thread_has_channel_mix_buffer(p_output.reverb_bus_index, pair)) {
			const AudioFrame reverb_target = p_output.reverb_volumes[pair];
			const bool is_same_bus = p_output.reverb_bus_index == last.reverb_bus_index;
			add_ramped_frames(server->thread_get_channel_mix_buffer(p_output.reverb_bus_index, pair), p_block.frames, p_block.count,
					is_same_bus ? last.reverb_volumes[pair] : reverb_target, reverb_target);
		}
	}
	r_mixed.output = p_output;
}
