/*
 * Turns passing sound into a ring of spectra and answers how loud a range of frequencies is.
 * `instance` sizes the buffers once, while the look-back time is read at each query. On the mixing
 * thread, `process` copies the sound through, collects weighted frames in `work` and calls
 * `_add_spectrum` whenever that is full. Queries pick one spectrum from the ring by time, going by
 * the position and the time stamp that the mixing thread leaves behind.
 */
#include "servers/audio/effects/audio_effect_spectrum_analyzer.h"

#include "core/engine/os.h"
#include "core/math/math_defs.h"
#include "core/object/class_db.h"
#include "servers/audio/audio_fft.h"
#include "servers/audio/audio_server.h"

#include <cmath>

// Seconds that an instance keeps at most. It is made while the mixer waits.
static constexpr float MAX_HISTORY_LENGTH = 60;

void AudioEffectSpectrumAnalyzer::set_fft_size(FFT_Size p_fft_size) {
	// The value becomes a shift in `instance`, so one out of range is refused and the old size
	// stays.
	FAIL_INDEX(p_fft_size, FFT_SIZE_MAX);
	fft_size = p_fft_size;
}

Ref<AudioEffectInstance> AudioEffectSpectrumAnalyzer::instance() {
	const Ref<AudioEffectSpectrumAnalyzerInstance> made(memnew(AudioEffectSpectrumAnalyzerInstance));
	made->base = Ref<AudioEffectSpectrumAnalyzer>(this);
	const int size = 256 << fft_size;
	made->fft_size = size;
	made->mix_rate = AudioServer::get_singleton()->get_mix_rate();
	const float length = buffer_length > 0 ? MIN(buffer_length, MAX_HISTORY_LENGTH) : 0;
	// The added 1 leaves at least one spectrum even for a length of 0, so the remainders by
	// `history_count` never divide by zero. With 2 seconds, 1024 frequencies and 44100 Hz, 86.1 +
	// 1 gives 87.
	made->history_count = int(length / (float(size) / made->mix_rate) + 1);
	made->history.resize(made->history_count * size);
	made->work.resize(size * 4);
	made->window.resize(size);
	float *window = made->window.ptrw();
	for (int i = 0; i < size; ++i) {
		window[i] = float(0.5 - 0.5 * std::cos(2 * Math_PI * i / size));
	}
	return made;
}

void AudioEffectSpectrumAnalyzer::_bind_methods() {
	ClassDB::bind_method({ "set_buffer_length", "seconds" }, &AudioEffectSpectrumAnalyzer::set_buffer_length);
	ClassDB::bind_method({ "get_buffer_length" }, &AudioEffectSpectrumAnalyzer::get_buffer_length);
	ClassDB::bind_method({ "set_tap_back_pos", "seconds" }, &AudioEffectSpectrumAnalyzer::set_tap_back_pos);
	ClassDB::bind_method({ "get_tap_back_pos" }, &AudioEffectSpectrumAnalyzer::get_tap_back_pos);
	ClassDB::bind_method({ "set_fft_size", "size" }, &AudioEffectSpectrumAnalyzer::set_fft_size);
	ClassDB::bind_method({ "get_fft_size" }, &AudioEffectSpectrumAnalyzer::get_fft_size);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "buffer_length", PROPERTY_HINT_RANGE, "0.1,4,0.1"), "set_buffer_length", "get_buffer_length");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "tap_back_pos", PROPERTY_HINT_RANGE, "0.1,4,0.1"), "set_tap_back_pos", "get_tap_back_pos");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "fft_size", PROPERTY_HINT_ENUM, "256,512,1024,2048,4096"), "set_fft_size", "get_fft_size");
	BIND_ENUM_CONSTANT(FFT_SIZE_256);
	BIND_ENUM_CONSTANT(FFT_SIZE_512);
	BIND_ENUM_CONSTANT(FFT_SIZE_1024);
	BIND_ENUM_CONSTANT(FFT_SIZE_2048);
	BIND_ENUM_CONSTANT(FFT_SIZE_4096);
	BIND_ENUM_CONSTANT(FFT_SIZE_MAX);
}

void AudioEffectSpectrumAnalyzerInstance::_add_spectrum() {
	std::complex<float> *left = work.ptrw();
	std::complex<float> *right = left + fft_size * 2;
	AudioFFT::transform(left, fft_size * 2);
	AudioFFT::transform(right, fft_size * 2);

	const int next = (history_pos + 1) % history_count;
	AudioFrame *spectrum = history.ptrw() + next * fft_size;
	// Real input gives a spectrum whose upper half mirrors the lower, so the first `fft_size` of
	// twice as many values are enough.
	for (int i = 0; i < fft_size; ++i) {
		spectrum[i].l = Vector2(left[i].real(), left[i].imag()).length() / fft_size;
		spectrum[i].r = Vector2(right[i].real(), right[i].imag()).length() / fft_size;
	}
	// Moved only after the values are written, so that a query which sees the new position finds a
	// finished spectrum.
	history_pos = next;
}

void AudioEffectSpectrumAnalyzerInstance::process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) {
	const uint64_t now = OS::get_singleton()->get_ticks_usec();
	std::copy_n(p_src_frames, p_frame_count, p_dst_frames);

	std::complex<float> *left = work.ptrw();
	std::complex<float> *right = left + fft_size * 2;
	for (int i = 0; i < p_frame_count; ++i) {
		// The mask needs `fft_size` to be a power of two: with 1024, position 1500 takes weight
		// 476.
		const float weight = window[work_pos & (fft_size - 1)];
		left[work_pos] = weight * p_src_frames[i].l;
		right[work_pos] = weight * p_src_frames[i].r;
		if (++work_pos == fft_size * 2) {
			_add_spectrum();
			work_pos = 0;
		}
	}
	// Frames still waiting in `work` belong to no spectrum yet, so the time goes back by their
	// length, about 10 ms for 441 frames at 44100 Hz.
	last_frame_time = now - uint64_t(double(float(work_pos) / mix_rate) * 1000000);
}

Vector2 AudioEffectSpectrumAnalyzerInstance::get_magnitude_for_frequency_range(float p_from_hz, float p_to_hz, MagnitudeMode p_mode) const {
	const uint64_t frame_time = last_frame_time;
	if (frame_time == 0) {
		return Vector2();
	}
	const double passed = double(OS::get_singleton()->get_ticks_usec() - frame_time) / 1000000;
	// How many seconds before the newest spectrum that was mixed which is heard now.
	const double age = base->get_tap_back_pos() - passed - AudioServer::get_singleton()->get_output_latency();
	// A spectrum counts for as many frames as it has frequencies. Beyond the end, the ring starts again.
	const double spectra_back = std::ceil(age * mix_rate / fft_size) - 1;
	// Zero or less means the newest spectrum. The limit keeps infinity out of `fmod`, and the
	// remainder stays inside the ring: among 87 spectra, 90 back is 3 back.
	const int back = spectra_back > 0 ? int(std::fmod(MIN(spectra_back, 1e15), history_count)) : 0;
	const AudioFrame *spectrum = history.ptr() + (history_pos + history_count - back) % history_count * fft_size;

	const auto to_index = [this](float p_hz) {
		// With 1024 frequencies at 44100 Hz a step is about 21.5 Hz, so 200 Hz falls on 9.
		// Negative input ends at 0, half the mix rate or more at the last index.
		const double index = fft_size * p_hz / (mix_rate * 0.5);
		return index > 0 ? int(MIN(index, fft_size - 1.0)) : 0;
	};
	int begin = to_index(p_from_hz);
	int end = to_index(p_to_hz);
	if (begin > end) {
		SWAP(begin, end);
	}

	AudioFrame sum, max;
	for (int i = begin; i <= end; ++i) {
		sum += spectrum[i];
		max = AudioFrame(MAX(max.l, spectrum[i].l), MAX(max.r, spectrum[i].r));
	}
	// Both ends count, so the divisor is at least 1. The maximum is taken for each side alone and
	// may come from different frequencies.
	return p_mode == MAGNITUDE_AVERAGE ? Vector2(sum.l, sum.r) / float(end - begin + 1) : Vector2(max.l, max.r);
}

void AudioEffectSpectrumAnalyzerInstance::_bind_methods() {
	// The default repeats that of the declaration and has to change with it.
	ClassDB::bind_method({ "get_magnitude_for_frequency_range", "from_hz", "to_hz", "mode" },
			&AudioEffectSpectrumAnalyzerInstance::get_magnitude_for_frequency_range, MAGNITUDE_MAX);
	BIND_ENUM_CONSTANT(MAGNITUDE_AVERAGE);
	BIND_ENUM_CONSTANT(MAGNITUDE_MAX);
}
