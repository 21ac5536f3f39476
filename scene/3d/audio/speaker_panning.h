// How loud each speaker around a listener plays what comes from some direction. The listener looks along -Z.
#pragma once

#include "core/math/vector3.h"

class Spcap {
public:
	static constexpr unsigned int MAX_SPEAKERS = 7;

private:
	struct Speaker {
		Vector3 direction;
		// How many speakers share this one's direction, each by how much it points there.
		float effective_count = 0;
	};

	Speaker speakers[MAX_SPEAKERS];
	unsigned int speaker_count = 0;

public:
	// The directions have the length 1; those beyond the seventh don't count.
	Spcap(unsigned int p_speaker_count, const Vector3 *p_directions);

	// All speakers together have the power 1. The tighter, the fewer of them play.
	void compute_volumes(const Vector3 &p_source_direction, float p_tightness, unsigned int p_volume_count, float *r_volumes) const;
};
