// Records the sound that passes through a bus, while it plays on unchanged.
//
//	record->set_recording_active(true);
//	...
//	record->set_recording_active(false);
//	record->get_recording()->save_to_wav("user://take.wav");
//
// The mixing thread writes into a ring, which a thread of the recording empties into memory.
#pragma once

#include "core/base/mutex.h"
#include "core/base/thread.h"
#include "core/containers/local_vector.h"
#include "servers/audio/audio_effect.h"
#include "servers/audio/streams/audio_stream_sample.h"

class AudioEffectRecordInstance;

class AudioEffectRecord : public AudioEffect {
	OBJECT_CLASS(AudioEffectRecord, AudioEffect);

	AudioStreamSample::Format format = AudioStreamSample::FORMAT_16_BITS;
	// The latest, which alone can record. It doesn't know its effect, or neither would ever be freed.
	Ref<AudioEffectRecordInstance> current_instance;

protected:
	static void _bind_methods();

public:
	~AudioEffectRecord() override;

	// Starts anew, or stops and keeps what was recorded.
	void set_recording_active(bool p_record);
	bool is_recording_active() const;
	void set_format(AudioStreamSample::Format p_format) { format = p_format; }
	AudioStreamSample::Format get_format() const { return format; }
	// What was recorded so far; null when that is nothing.
	Ref<AudioStreamSample> get_recording() const;

	// Ends the recording of the instance before.
	Ref<AudioEffectInstance> instance() override;
};

class AudioEffectRecordInstance : public AudioEffectInstance {
	OBJECT_CLASS(AudioEffectRecordInstance, AudioEffectInstance);

	friend class AudioEffectRecord;

	// What the user wants; the thread sees it within a pause.
	std::atomic<bool> is_wanted = false;
	std::atomic<bool> is_recording = false;
	Thread io_thread;

	// A power of two long. Should the thread fall behind by all of it, newer frames take the place of lost ones, so that the
	// recording keeps its length.
	LocalVector<AudioFrame> ring;
	// Both count all frames, and wrap.
	std::atomic<uint32_t> ring_write_pos = 0;
	uint32_t ring_read_pos = 0;

	// Guards `recording_data`.
	Mutex data_mutex;
	// Left and right in turn.
	LocalVector<float> recording_data;

	void begin_recording();
	void join_io_thread();
	void io_thread_loop();
	void drain_ring();

public:
	~AudioEffectRecordInstance() override;

	void process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) override;
	// Else the recording would lose the pauses.
	bool process_silence() const override { return true; }
};
