/*
 * Splits a sound among up to seven speakers: the constructor weighs how crowded their directions
 * are, and compute_volumes() turns closeness to the source into volumes whose squares add up to 1
 * over the whole set.
 */
#include "scene/3d/audio/speaker_panning.h"

Spcap::Spcap(unsigned int p_speaker_count, const Vector3 *p_directions) : speaker_count(MIN(p_speaker_count, MAX_SPEAKERS)) {
	for (unsigned int i = 0; i < speaker_count; ++i) {
		speakers[i].direction = p_directions[i];
		for (unsigned int j = 0; j < speaker_count; ++j) {
			// The speaker itself adds 1, one at a right angle 0.5 and an opposite one 0, so the
			// divisor below is at least 1.
			speakers[i].effective_count += float(0.5 * (1.0 + p_directions[i].dot(p_directions[j])));
		}
	}
}

void Spcap::compute_volumes(const Vector3 &p_source_direction, float p_tightness, unsigned int p_volume_count, float *r_volumes) const {
	float squared_gains[MAX_SPEAKERS];
	float sum = 0;
	for (unsigned int i = 0; i < speaker_count; ++i) {
		const float closeness = MAX(1.0f + speakers[i].direction.dot(p_source_direction), 0.0f);
		const float gain = float(0.5 * std::pow(closeness, p_tightness) / speakers[i].effective_count);
		squared_gains[i] = gain * gain;
		sum += squared_gains[i];
	}
	for (unsigned int i = 0; i < MIN(p_volume_count, speaker_count); ++i) {
		r_volumes[i] = std::sqrt(squared_gains[i] / sum);
	}
}
