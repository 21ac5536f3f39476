// A short sound as bare samples in memory, which playbacks read in place: nothing is decoded ahead or copied.
//
//	sample->set_format(AudioStreamSample::FORMAT_16_BITS);
//	sample->set_mix_rate(22050);
//	sample->set_data(bytes);
//
// All but the data may change while the mixer reads it; each block takes the values that it finds at its start.
#pragma once

#include "core/containers/pool_vector.h"
#include "servers/audio/streams/audio_stream.h"
#include "servers/audio/streams/ima_adpcm.h"

#include <atomic>

class AudioStreamSample : public AudioStream {
	OBJECT_CLASS(AudioStreamSample, AudioStream);
	RESOURCE_EXTENSION("sample");

	friend class AudioStreamPlaybackSample;

public:
	enum Format : int {
		// Signed.
		FORMAT_8_BITS,
		// Signed, low byte first.
		FORMAT_16_BITS,
		// Two samples a byte, the low half first, from predictor 0 and step 0 on, without any headers.
		FORMAT_IMA_ADPCM,
	};
	enum LoopMode : int {
		LOOP_DISABLED,
		LOOP_FORWARD,
		LOOP_PING_PONG,
		LOOP_BACKWARD,
	};

private:
	// Zeros before and after the data, which interpolation reads at the ends.
	static constexpr int PAD_BYTES = 16;

	std::atomic<Format> format = FORMAT_8_BITS;
	std::atomic<LoopMode> loop_mode = LOOP_DISABLED;
	// Left and right in turn: samples, or with `FORMAT_IMA_ADPCM` bytes.
	std::atomic<bool> stereo = false;
	// In frames. A loop beyond the data ends with it; one without any frame ends the sound.
	std::atomic<int> loop_begin = 0;
	std::atomic<int> loop_end = 0;
	// In Hz.
	std::atomic<int> mix_rate = 44100;
	// The padded block; null without data. Guarded by the server's lock.
	uint8_t *data = nullptr;
	uint32_t data_size = 0;

	int64_t _get_frame_count(Format p_format, bool p_stereo) const;
	// In seconds.
	float _get_length(float p_mix_rate) const { return float(_get_frame_count(format, stereo)) / p_mix_rate; }

protected:
	static void _bind_methods();

public:
	~AudioStreamSample() override;

	void set_data(const PoolVector<uint8_t> &p_data);
	PoolVector<uint8_t> get_data() const;
	void set_format(Format p_format) { format = p_format; }
	Format get_format() const { return format; }
	void set_loop_mode(LoopMode p_loop_mode) { loop_mode = p_loop_mode; }
	LoopMode get_loop_mode() const { return loop_mode; }
	void set_loop_begin(int p_frame) { loop_begin = p_frame; }
	int get_loop_begin() const { return loop_begin; }
	void set_loop_end(int p_frame) { loop_end = p_frame; }
	int get_loop_end() const { return loop_end; }
	void set_mix_rate(int p_hz);
	int get_mix_rate() const { return mix_rate; }
	void set_stereo(bool p_enable) { stereo = p_enable; }
	bool is_stereo() const { return stereo; }

	// Not for `FORMAT_IMA_ADPCM`. The path gets ".wav" when it lacks it.
	Error save_to_wav(const String &p_path);

	Ref<AudioStreamPlayback> instance_playback() override;
	String get_stream_name() const override { return String(); }
	float get_length() const override { return _get_length(float(mix_rate)); }
};

class AudioStreamPlaybackSample : public AudioStreamPlayback {
	OBJECT_CLASS(AudioStreamPlaybackSample, AudioStreamPlayback);

	friend class AudioStreamSample;

	// Positions count frames, in fixed point.
	static constexpr int FRAC_BITS = 13;
	// Frames for each mixed one. Nobody could tell more from noise, and it would hold the mixer up.
	static constexpr int MAX_RATE = 1024;

	// What one block reads.
	struct Source;

	Ref<AudioStreamSample> stream;
	// Decoding only goes forward: a loop returns to what each channel was at its begin.
	ImaAdpcmState adpcm[2];
	ImaAdpcmState adpcm_at_loop_begin[2];
	// Of each channel.
	int64_t last_nibble = -1;
	std::atomic<int64_t> position = 0;
	// 1 or -1.
	int direction = 1;
	std::atomic<bool> active = false;

	void _decode_nibble(const Source &p_source);
	template <typename Sample, int CHANNELS>
	void _render_pcm(const Source &p_source, AudioFrame *r_frames, int p_count, int64_t p_position, int64_t p_increment);
	template <int CHANNELS>
	void _render_adpcm(const Source &p_source, AudioFrame *r_frames, int p_count, int64_t p_position, int64_t p_increment);
	void _render(const Source &p_source, AudioFrame *r_frames, int p_count, int64_t p_position, int64_t p_increment);

public:
	// `FORMAT_IMA_ADPCM` always starts at the beginning, and can't be sought.
	void start(float p_from_pos = 0) override;
	void stop() override { active = false; }
	bool is_playing() const override { return active; }
	int get_loop_count() const override { return 0; }
	float get_playback_position() const override { return float(position >> FRAC_BITS) / float(stream->mix_rate); }
	void seek(float p_time) override;
	void mix(AudioFrame *p_buffer, float p_rate_scale, int p_frames) override;
};
