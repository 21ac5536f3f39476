// What streams of compressed files have in common, whatever the format: they keep the file as it is, and each of their playbacks
// decodes it while it plays.
//
// A format has a stream, which looks a file over, and a playback with a decoder. Neither of the classes here is one to scripts.
#pragma once

#include "core/containers/pool_vector.h"
#include "core/object/class_db.h"
#include "servers/audio/streams/audio_stream.h"

#include <atomic>
#include <memory>

// A file in memory and what its decoder found. Playbacks decode it in place, and keep the one that they began with when their
// stream gets another.
struct CompressedSound {
	// In Hz. What a damaged file may claim beyond it would keep the mixer busy.
	static constexpr int MAX_SAMPLE_RATE = 384000;

	uint8_t *data = nullptr;
	uint32_t size = 0;
	// In Hz. All of these are 0 when there is no sound in it.
	float sample_rate = 0;
	int channels = 0;
	// In seconds.
	float length = 0;

	explicit CompressedSound(const PoolVector<uint8_t> &p_data);
	~CompressedSound();
	CompressedSound(const CompressedSound &) = delete;
	CompressedSound &operator=(const CompressedSound &) = delete;
};

// Where a decoder is in such a file.
struct CompressedSoundReader {
	const CompressedSound *sound = nullptr;
	int64_t position = 0;

	// Returns how many bytes were left to read.
	size_t read(void *r_buffer, size_t p_size);
	// As `fseek` does it; returns the new position, or -1 and stays when that lies outside.
	int64_t seek(int64_t p_offset, int p_whence);
};

class AudioStreamCompressed : public AudioStream {
	std::atomic<bool> loop = false;
	// In seconds.
	std::atomic<float> loop_offset = 0;

protected:
	// Null without a file.
	std::shared_ptr<const CompressedSound> data;

	template <typename T>
	static void _bind_stream(uint32_t p_loop_usage) {
		ClassDB::bind_method<void (T::*)(const PoolVector<uint8_t> &)>({ "set_data", "data" }, &T::set_data);
		ClassDB::bind_method<PoolVector<uint8_t> (T::*)() const>({ "get_data" }, &T::get_data);
		ClassDB::bind_method<void (T::*)(bool)>({ "set_loop", "enable" }, &T::set_loop);
		ClassDB::bind_method<bool (T::*)() const>({ "has_loop" }, &T::has_loop);
		ClassDB::bind_method<void (T::*)(float)>({ "set_loop_offset", "seconds" }, &T::set_loop_offset);
		ClassDB::bind_method<float (T::*)() const>({ "get_loop_offset" }, &T::get_loop_offset);
		const auto add_property = [](Variant::Type p_type, const char *p_name, uint32_t p_usage, const char *p_setter,
										  const char *p_getter) {
			ClassDB::add_property(T::get_class_static(), PropertyInfo(p_type, p_name, PROPERTY_HINT_NONE, "", p_usage), p_setter, p_getter);
		};
		add_property(Variant::POOL_BYTE_ARRAY, "data", PROPERTY_USAGE_NOEDITOR, "set_data", "get_data");
		add_property(Variant::BOOL, "loop", p_loop_usage, "set_loop", "has_loop");
		add_property(Variant::REAL, "loop_offset", p_loop_usage, "set_loop_offset", "get_loop_offset");
	}

public:
	// The whole file.
	virtual void set_data(const PoolVector<uint8_t> &p_data) = 0;
	PoolVector<uint8_t> get_data() const;
	void set_loop(bool p_enable) { loop = p_enable; }
	bool has_loop() const { return loop; }
	// Where each repetition begins.
	void set_loop_offset(float p_seconds) { loop_offset = p_seconds; }
	float get_loop_offset() const { return loop_offset; }

	String get_stream_name() const override { return String(); }
	float get_length() const override { return data ? data->length : 0; }
};

class AudioStreamPlaybackCompressed : public AudioStreamPlaybackResampled {
	Ref<AudioStreamCompressed> stream;
	// The position, in frames of the file.
	std::atomic<uint32_t> frames_mixed = 0;
	std::atomic<bool> active = false;
	// Nothing is left to decode, but the last frames are still to be heard.
	bool is_decoded = false;
	std::atomic<int> loops = 0;

protected:
	const std::shared_ptr<const CompressedSound> sound;

	AudioStreamPlaybackCompressed(const Ref<AudioStreamCompressed> &p_stream, const std::shared_ptr<const CompressedSound> &p_sound) :
			stream(p_stream), sound(p_sound) {}

	// Returns how many frames it got, at most p_count, and none only at the end of the file or where it can't go on.
	virtual int _decode(AudioFrame *r_frames, int p_count) = 0;
	virtual void _seek_decoder(uint32_t p_frame) = 0;

	void _mix_internal(AudioFrame *p_buffer, int p_frames) override;
	float get_stream_sampling_rate() const override { return sound->sample_rate; }

public:
	void start(float p_from_pos = 0) override;
	void stop() override { active = false; }
	bool is_playing() const override { return active; }
	int get_loop_count() const override { return loops; }
	float get_playback_position() const override { return float(frames_mixed) / sound->sample_rate; }
	// Only while it plays. What lies outside the file is its beginning.
	void seek(float p_time) override;
};
