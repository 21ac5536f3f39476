// Measures how loud each frequency is in the sound that passes through a bus, while it plays on unchanged.
//
//	AudioEffectSpectrumAnalyzerInstance *spectrum = AudioServer::get_singleton()->get_bus_effect_instance(0, 0);
//	const Vector2 bass = spectrum->get_magnitude_for_frequency_range(20, 200); // x is left, y is right
//
// The mixing thread keeps a history of spectra. Queries, from any one thread, read what can be heard now, for which the sound
// still needs the output latency, or what could be heard a while ago.
#pragma once

#include "core/math/vector2.h"
#include "servers/audio/audio_effect.h"

#include <atomic>
#include <complex>

class AudioEffectSpectrumAnalyzer : public AudioEffect {
	OBJECT_CLASS(AudioEffectSpectrumAnalyzer, AudioEffect);

public:
	enum FFT_Size : int {
		FFT_SIZE_256,
		FFT_SIZE_512,
		FFT_SIZE_1024,
		FFT_SIZE_2048,
		FFT_SIZE_4096,
		FFT_SIZE_MAX,
	};

private:
	float buffer_length = 2;
	float tap_back_pos = 0.01;
	FFT_Size fft_size = FFT_SIZE_1024;

protected:
	static void _bind_methods();

public:
	// How many seconds of history instances keep that are made from now on.
	void set_buffer_length(float p_seconds) { buffer_length = p_seconds; }
	float get_buffer_length() const { return buffer_length; }
	// How many seconds queries look back.
	void set_tap_back_pos(float p_seconds) { tap_back_pos = p_seconds; }
	float get_tap_back_pos() const { return tap_back_pos; }
	// How many frequencies instances tell apart that are made from now on.
	void set_fft_size(FFT_Size p_fft_size);
	FFT_Size get_fft_size() const { return fft_size; }

	Ref<AudioEffectInstance> instance() override;
};

class AudioEffectSpectrumAnalyzerInstance : public AudioEffectInstance {
	OBJECT_CLASS(AudioEffectSpectrumAnalyzerInstance, AudioEffectInstance);

	friend class AudioEffectSpectrumAnalyzer;

public:
	enum MagnitudeMode : int {
		MAGNITUDE_AVERAGE,
		MAGNITUDE_MAX,
	};

private:
	Ref<AudioEffectSpectrumAnalyzer> base;
	// Frequencies of a spectrum, from 0 Hz to just below half the mix rate. Each is made from twice as many frames.
	int fft_size = 0;
	float mix_rate = 0;
	// How much of each frame counts; repeats after `fft_size` frames.
	Vector<float> window;
	// The frames of the next spectrum: all of the left channel, then all of the right.
	Vector<std::complex<float>> work;
	int work_pos = 0;
	// A ring of spectra, one behind the other.
	Vector<AudioFrame> history;
	int history_count = 0;
	// Where the newest spectrum lies in the ring.
	std::atomic<int> history_pos = 0;
	// When the last frame came in, in microseconds; 0 before the first.
	std::atomic<uint64_t> last_frame_time = 0;

	void _add_spectrum();

protected:
	static void _bind_methods();

public:
	void process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) override;

	Vector2 get_magnitude_for_frequency_range(float p_from_hz, float p_to_hz, MagnitudeMode p_mode = MAGNITUDE_MAX) const;
};
