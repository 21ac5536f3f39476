/*
 * Plays to nobody: a thread has the server mix into a buffer that is then left unheard, at roughly
 * the pace of a real device. What the thread reads is set before init starts it, and finish waits
 * for its end before the buffer goes.
 */
#include "servers/audio/audio_driver_dummy.h"

#include "core/engine/os.h"
#include "core/engine/project_settings.h"

uint32_t AudioDriverDummy::get_buffer_frames(int p_latency_msec, int p_mix_rate) {
	// 15 ms at 44100 Hz want 661 frames, and 512 is nearer to that than 1024. Halfway between, the
	// larger one wins.
	const uint32_t wanted = uint32_t(p_latency_msec) * uint32_t(p_mix_rate) / 1000;
	const uint32_t above = next_power_of_2(wanted);
	const uint32_t below = above == wanted ? above : above / 2;
	return wanted - below < above - wanted ? below : above;
}

Error AudioDriverDummy::init() {
	// Settings of a project may hold anything.
	constexpr int MAX_MIX_RATE = 1000000;
	// Together with the highest rate this keeps latency times rate at 1000000000 at most, which
	// fits in 32 bits.
	constexpr int MAX_LATENCY_MSEC = 1000;
	const int rate = ProjectSettings::get_singleton()->get("audio/mix_rate");
	const int latency = ProjectSettings::get_singleton()->get("audio/output_latency");
	mix_rate = rate > 0 && rate <= MAX_MIX_RATE ? rate : DEFAULT_MIX_RATE;
	buffer_frames = MAX(get_buffer_frames(CLAMP(latency, 1, MAX_LATENCY_MSEC), mix_rate), 1u);
	FAIL_IF_V(samples_in.resize(buffer_frames * CHANNELS) != OK, ERR_OUT_OF_MEMORY);
	active = false;
	exit_thread = false;
	thread.start(_thread_func, this);
	return OK;
}

void AudioDriverDummy::_thread_func(void *p_driver) {
	AudioDriverDummy *driver = static_cast<AudioDriverDummy *>(p_driver);
	const uint32_t delay = uint32_t(float(driver->buffer_frames) / driver->mix_rate * 1000000);
	while (!driver->exit_thread) {
		if (driver->active) {
			driver->lock();
			driver->audio_server_process(driver->buffer_frames, driver->samples_in.ptrw());
			driver->unlock();
		}
		// Sleeps without the lock, so that others can take it.
		OS::get_singleton()->delay_usec(delay);
	}
}

void AudioDriverDummy::finish() {
	if (thread.is_started()) {
		exit_thread = true;
		thread.wait_to_finish();
	}
	samples_in.clear();
}
