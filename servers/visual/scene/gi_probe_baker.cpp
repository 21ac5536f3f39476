/*
 * Hands probes over to a single thread, which relights them in the order in which they came.
 */
#include "servers/visual/scene/gi_probe_baker.h"

GIProbeBaker::~GIProbeBaker() {
	if (gi_bake_thread.is_started()) {
		// Set before the post, so that the woken thread sees it and leaves the queue alone.
		gi_bake_exit = true;
		gi_bake_semaphore.post();
		gi_bake_thread.wait_to_finish();
	}
}

void GIProbeBaker::bake(const std::shared_ptr<GIProbeVoxels> &p_voxels) {
	if (!gi_bake_thread.is_started()) {
		Thread::Settings settings;
		settings.priority = 1;
		gi_bake_thread.start([](void *p_self) { static_cast<GIProbeBaker *>(p_self)->_gi_probe_bake_thread(); }, this, settings);
	}
	// Set before the probe is queued; later it could overwrite the stage that the thread sets at
	// the end.
	p_voxels->stage = GIProbeVoxels::GI_PROBE_BAKING;
	{
		MutexLock lock(gi_bake_mutex);
		gi_bake_queue.push_back(p_voxels);
	}
	gi_bake_semaphore.post();
}

void GIProbeBaker::_gi_probe_bake_thread() {
	for (;;) {
		gi_bake_semaphore.wait();
		if (gi_bake_exit) {
			return;
		}
		std::shared_ptr<GIProbeVoxels> voxels;
		{
			MutexLock lock(gi_bake_mutex);
			voxels.swap(gi_bake_queue.front()->get());
			gi_bake_queue.pop_front();
		}
		if (voxels.use_count() > 1) {
			voxels->relight(&gi_bake_exit);
			voxels->stage = GIProbeVoxels::GI_PROBE_UPLOAD;
		}
	}
}
