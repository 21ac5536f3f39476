/*
 * Plays what the audio driver captures. `start` turns capturing on and `stop` turns it off; in
 * between, `_mix_internal` follows the driver's ring of interleaved left and right samples at a
 * short distance, and gives silence when too little is waiting.
 */
#include "servers/audio/streams/audio_stream_microphone.h"

#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "core/text/print_string.h"
#include "servers/audio/audio_driver.h"

Ref<AudioStreamPlayback> AudioStreamMicrophone::instance_playback() {
	const Ref<AudioStreamPlaybackMicrophone> playback(memnew(AudioStreamPlaybackMicrophone));
	playback->microphone = Ref<AudioStreamMicrophone>(this);
	return playback;
}

void AudioStreamPlaybackMicrophone::start(float p_from_pos) {
	// A second start must not begin another capture, since `stop` ends just one.
	if (active) {
		return;
	}
	if (!ProjectSettings::get_singleton()->get("audio/enable_audio_input")) {
		PRINT_WARNING("Need to enable Project settings > Audio > Enable Audio Input option to use capturing.");
		return;
	}
	// Set before `_begin_resample`, which reads the first block straight away.
	input_ofs = 0;
	is_dry = true;
	if (AudioDriver::get_singleton()->capture_start() == OK) {
		active = true;
		_begin_resample();
	}
}

void AudioStreamPlaybackMicrophone::stop() {
	if (active) {
		AudioDriver::get_singleton()->capture_stop();
		active = false;
	}
}

float AudioStreamPlaybackMicrophone::get_stream_sampling_rate() const { return AudioDriver::get_singleton()->get_mix_rate(); }

void AudioStreamPlaybackMicrophone::_mix_internal(AudioFrame *p_buffer, int p_frames) {
	AudioDriver *driver = AudioDriver::get_singleton();
	driver->lock();
	const Vector<int32_t> &captured = driver->get_input_buffer();
	const uint32_t length = captured.size();
	const uint32_t input_size = driver->get_input_size();
	const uint32_t input_position = driver->get_input_position();
	// 50 ms in samples, two to a frame: 4410 at 44100, but at most half the ring.
	const uint32_t delay = MIN(uint32_t(driver->get_mix_rate()) * 50 / 1000 * 2, length / 2);

	const uint32_t needed = uint32_t(p_frames) * 2;

	uint32_t unread = 0;
	// Waits until enough has been captured. An empty ring ends up here too, which spares the
	// remainders below a division by zero.
	if (delay > input_size || input_ofs >= length) {
		input_ofs = 0;
	} else {
		// Adding the length keeps the unsigned difference from wrapping: position 100, offset 900
		// and length 1000 give 200.
		unread = (input_position + length - input_ofs) % length;
	}
	// After a pause, or when the device runs faster than the mixer.
	if (unread > 3 * delay) {
		input_ofs = (input_position + length - delay) % length;
		unread = delay;
	}
	const bool was_dry = is_dry;
	// Once dry, it waits for the full delay again; while running, one block's worth is enough.
	// With a single threshold the sound would stutter around it.
	is_dry = unread < (was_dry ? MAX(delay, needed) : needed);
	if (is_dry) {
		std::fill_n(p_buffer, p_frames, AudioFrame());
		if (!was_dry && OS::get_singleton()->is_stdout_verbose()) {
			print_verbose(String(get_class_name()) + " buffer underrun: input_position=" + itos(input_position) +
					" input_ofs=" + itos(input_ofs) + " input_size=" + itos(input_size));
		}
	} else {
		const auto read = [&] {
			// The upper 16 bits hold the sample: 0x40000000 becomes 16384, then 0.5.
			const int32_t sample = captured[input_ofs];
			input_ofs = (input_ofs + 1) % length;
			return int16_t(sample >> 16) * (1 / 32768.0f);
		};
		for (int i = 0; i < p_frames; ++i) {
			p_buffer[i].l = read();
			p_buffer[i].r = read();
		}
	}
	// Held until here because `captured` refers to the driver's own buffer.
	driver->unlock();
}
