/*
 * Records the sound that passes through and turns it into an AudioStreamSample. On the mixer's
 * side, process() puts frames into a ring without taking a lock; a thread of the instance's own
 * moves them from there into recording_data, which data_mutex guards. get_recording() encodes that
 * data under the same mutex. is_wanted carries the wish to record, and is_recording says whether
 * the thread still runs its loop. The effect steers only its latest instance.
 */
#include "servers/audio/effects/audio_effect_record.h"

#include "core/engine/os.h"
#include "core/object/class_db.h"
#include "servers/audio/audio_math.h"
#include "servers/audio/audio_server.h"

#include <cmath>
#include <mutex>

// More would not fit into a sample of 16 bits. That is three hours.
static constexpr uint32_t MAX_RECORDED_FLOATS = (1 << 30) - 2;

// Full scale may lie one above the largest integer: 1.0 * 128 is 128 and becomes 127. NaN has to
// be caught first, as its conversion to int is undefined.
static int _to_integer(float p_value, double p_scale, int p_min, int p_max) {
	const double scaled = p_value * p_scale;
	return std::isnan(scaled) ? 0 : int(CLAMP(scaled, double(p_min), double(p_max)));
}

AudioEffectRecord::~AudioEffectRecord() {
	// Only asks the thread to stop. The instance's destructor waits for it.
	if (current_instance.is_valid()) {
		current_instance->is_wanted = false;
	}
}

Ref<AudioEffectInstance> AudioEffectRecord::instance() {
	const Ref<AudioEffectRecordInstance> made(memnew(AudioEffectRecordInstance));
	// Must be a power of two, as positions are turned into slots by masking with the size minus 1.
	made->ring.resize(AudioMath::get_ring_length(AudioServer::get_singleton()->get_mix_rate(), 1.5));
	if (current_instance.is_valid()) {
		// Once it is replaced, the effect can no longer tell the old instance to stop.
		current_instance->join_io_thread();
	}
	current_instance = made;
	return made;
}

void AudioEffectRecord::set_recording_active(bool p_record) {
	if (!p_record) {
		if (current_instance.is_valid()) {
			// Returns at once; the thread drains the ring a last time and ends by itself.
			current_instance->is_wanted = false;
		}
		return;
	}
	if (current_instance.is_null()) {
		PRINT_WARNING("Recording should not be set as active before Quenra has initialized.");
		return;
	}
	// The old thread has to be gone first, as begin_recording() resets data that it uses. Starting
	// again while recording thus drops the earlier take.
	current_instance->join_io_thread();
	current_instance->begin_recording();
}

// Tells what is wanted: it can be false while the thread is still finishing.
bool AudioEffectRecord::is_recording_active() const { return current_instance.is_valid() && current_instance->is_wanted; }

// Each channel begins with a head of 4 bytes, which says that it starts from nothing.
static void _encode_ima_adpcm(const LocalVector<float> &p_data, uint8_t *r_bytes) {
	constexpr int HEAD_BYTES = 4;
	const uint32_t frame_count = p_data.size() / 2;
	for (uint32_t channel = 0; channel < 2; ++channel) {
		// The bytes of the two channels alternate, so each channel starts at its own offset and
		// moves by 2.
		uint8_t *byte = r_bytes + channel;
		for (int i = 0; i < HEAD_BYTES; ++i, byte += 2) {
			*byte = 0;
		}
		ImaAdpcmState state;
		for (uint32_t i = 0; i < frame_count; i += 2, byte += 2) {
			const auto encode = [&](uint32_t p_frame) {
				// With an odd number of frames, silence fills the last half byte.
				return state.encode(p_frame < frame_count ? _to_integer(p_data[p_frame * 2 + channel], 32767, -32768, 32767) : 0);
			};
			// Encoded in a statement of its own, as each call changes the state and the operands
			// of | have no fixed order. The earlier frame goes into the lower half.
			const int low = encode(i);
			*byte = uint8_t(low | encode(i + 1) << 4);
		}
	}
}

Ref<AudioStreamSample> AudioEffectRecord::get_recording() const {
	FAIL_AS_V("Condition \"current_instance.is_null()\" is true. Returned: 0", current_instance.is_null(), nullptr);
	// The thread may be adding data at this moment. While it records, the result is what has been
	// drained so far.
	std::unique_lock lock(current_instance->data_mutex);
	const LocalVector<float> &recording_data = current_instance->recording_data;
	FAIL_AS_V("Condition \"current_instance->recording_data.size() == 0\" is true. Returned: 0", recording_data.empty(), nullptr);

	const int count = int(recording_data.size());
	PoolVector<uint8_t> bytes;
	switch (format) {
		case AudioStreamSample::FORMAT_8_BITS: {
			FAIL_IF_V(bytes.resize(count) != OK, nullptr);
			const PoolVector<uint8_t>::Write w = bytes.write();
			for (int i = 0; i < count; ++i) {
				// The samples are signed; -1 is stored as 255.
				w[i] = uint8_t(_to_integer(recording_data[i], 128, -128, 127));
			}
		} break;
		case AudioStreamSample::FORMAT_16_BITS: {
			FAIL_IF_V(bytes.resize(count * 2) != OK, nullptr);
			const PoolVector<uint8_t>::Write w = bytes.write();
			for (int i = 0; i < count; ++i) {
				const int sample = _to_integer(recording_data[i], 32768, -32768, 32767);
				// The low byte comes first: 0.5 becomes 16384, stored as 0 and 64.
				w[i * 2] = uint8_t(sample);
				w[i * 2 + 1] = uint8_t(sample >> 8);
			}
		} break;
		case AudioStreamSample::FORMAT_IMA_ADPCM: {
			// Half a byte for each frame, rounded up, and a head, for both channels. 3 frames give
			// 2 * (2 + 4) = 12 bytes.
			FAIL_IF_V(bytes.resize(2 * ((count / 2 + 1) / 2 + 4)) != OK, nullptr);
			_encode_ima_adpcm(recording_data, bytes.write().ptr());
		} break;
		default: PRINT_ERROR("Format not implemented.");
	}
	// The sample waits for the mixer, and that may be waiting for the recording's thread.
	lock.unlock();

	const Ref<AudioStreamSample> sample(memnew(AudioStreamSample));
	sample->set_data(bytes);
	sample->set_format(format);
	sample->set_mix_rate(int(AudioServer::get_singleton()->get_mix_rate()));
	sample->set_loop_mode(AudioStreamSample::LOOP_DISABLED);
	sample->set_loop_begin(0);
	sample->set_loop_end(0);
	sample->set_stereo(true);
	return sample;
}

void AudioEffectRecord::_bind_methods() {
	ClassDB::bind_method({ "set_recording_active", "record" }, &AudioEffectRecord::set_recording_active);
	ClassDB::bind_method({ "is_recording_active" }, &AudioEffectRecord::is_recording_active);
	ClassDB::bind_method({ "set_format", "format" }, &AudioEffectRecord::set_format);
	ClassDB::bind_method({ "get_format" }, &AudioEffectRecord::get_format);
	ClassDB::bind_method({ "get_recording" }, &AudioEffectRecord::get_recording);
	BIND_PROPERTY(PropertyInfo(Variant::INT, "format", PROPERTY_HINT_ENUM, "8-Bit,16-Bit,IMA-ADPCM"), "set_format", "get_format");
}

// The thread works with a bare pointer to this object, so it must end before the members go.
AudioEffectRecordInstance::~AudioEffectRecordInstance() { join_io_thread(); }

void AudioEffectRecordInstance::begin_recording() {
	recording_data.reset();
	// What came in while it wasn't recording is of no interest.
	ring_read_pos = ring_write_pos;
	// Both flags have to be set before the thread starts, or its loop would end at once.
	is_wanted = true;
	is_recording = true;
	io_thread.start([](void *p_instance) { static_cast<AudioEffectRecordInstance *>(p_instance)->io_thread_loop(); }, this);
}

void AudioEffectRecordInstance::join_io_thread() {
	is_wanted = false;
	if (io_thread.is_started()) {
		io_thread.wait_to_finish();
	}
}

// The server waits for this thread while it holds its lock, which is therefore out of bounds here.
void AudioEffectRecordInstance::io_thread_loop() {
	while (is_recording) {
		if (!is_wanted) {
			// Cleared before the last drain, so that process() stops adding frames and the drain
			// picks up what is left.
			is_recording = false;
		}
		drain_ring();
		if (is_recording) {
			OS::get_singleton()->delay_usec(500);
		}
	}
}

void AudioEffectRecordInstance::drain_ring() {
	// Pairs with the release in process(): the frames before this position are completely written.
	const uint32_t end = ring_write_pos.load(std::memory_order_acquire);
	const MutexLock lock(data_mutex);
	// Compared with != because the positions run on and wrap around at 32 bits.
	for (; ring_read_pos != end; ++ring_read_pos) {
		// When the recording is full, frames are still taken out of the ring but dropped. The
		// limit is even, so a frame is never split.
		if (recording_data.size() < MAX_RECORDED_FLOATS) {
			const AudioFrame frame = ring[ring_read_pos & (ring.size() - 1)];
			recording_data.push_back(frame.l);
			recording_data.push_back(frame.r);
		}
	}
}

void AudioEffectRecordInstance::process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) {
	// The sound passes unchanged, whether it is recorded or not.
	std::copy_n(p_src_frames, p_frame_count, p_dst_frames);
	if (!is_recording) {
		return;
	}
	uint32_t position = ring_write_pos.load(std::memory_order_relaxed);
	for (int i = 0; i < p_frame_count; ++i) {
		ring[position++ & (ring.size() - 1)] = p_src_frames[i];
	}
	// Moved on only after the frames are in place, so the thread never reads a slot that isn't
	// filled yet.
	ring_write_pos.store(position, std::memory_order_release);
}
