// Lights GI probes anew on a thread of its own, which begins with the first one.
#pragma once

#include "core/base/mutex.h"
#include "core/base/semaphore.h"
#include "core/base/thread.h"
#include "core/containers/list.h"
#include "servers/visual/scene/gi_probe_voxels.h"

#include <memory>

class GIProbeBaker {
	Thread gi_bake_thread;
	// Counts what is in the queue.
	Semaphore gi_bake_semaphore;
	Mutex gi_bake_mutex;
	List<std::shared_ptr<GIProbeVoxels>> gi_bake_queue;
	std::atomic<bool> gi_bake_exit = false;

	void _gi_probe_bake_thread();

public:
	GIProbeBaker() = default;
	GIProbeBaker(const GIProbeBaker &) = delete;
	GIProbeBaker &operator=(const GIProbeBaker &) = delete;
	// Whatever isn't finished is left.
	~GIProbeBaker();

	// The probe's stage tells when it is done. A probe that nobody else holds any more isn't baked.
	void bake(const std::shared_ptr<GIProbeVoxels> &p_voxels);
};
