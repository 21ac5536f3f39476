/*
 * Turns decibels into gains, mixes frames into a bus buffer under a gliding gain, and looks up bus
 * names for the nodes and their property lists.
 */
#include "scene/audio/bus_output.h"

#include "core/math/math_funcs.h"
#include "servers/audio/audio_server.h"

float get_audio_gain(float p_db) {
	const float gain = float(Math::db2linear(p_db));
	// Infinity is silenced too, as when a huge volume overflows.
	return std::isfinite(gain) ? gain : 0;
}

void add_ramped_frames(AudioFrame *r_buffer, const AudioFrame *p_frames, int p_count, const AudioFrame &p_from, const AudioFrame &p_to) {
	// Two frames at once: most of the time spent on a player goes here.
	using TwoFrames = float __attribute__((vector_size(16)));
	static_assert(sizeof(TwoFrames) == 2 * sizeof(AudioFrame));

	// The last frame stays one step short of `p_to`, where the next block begins: from 0 to 1 over
	// 4 frames gives 0, 0.25, 0.5, 0.75.
	const AudioFrame step = (p_to - p_from) / float(p_count);
	TwoFrames gains = { p_from.l, p_from.r, p_from.l + step.l, p_from.r + step.r };
	const TwoFrames steps = TwoFrames{ step.l, step.r, step.l, step.r } * 2;
	float *buffer = &r_buffer->l;
	const float *source = &p_frames->l;
	for (int i = 0; i + 2 <= p_count; i += 2, buffer += 4, source += 4) {
		TwoFrames frames, sum;
		// Copied because the buffers may not be aligned to 16 bytes.
		memcpy(&frames, source, sizeof(frames));
		memcpy(&sum, buffer, sizeof(sum));
		sum += frames * gains;
		memcpy(buffer, &sum, sizeof(sum));
		gains += steps;
	}
	if (p_count % 2) {
		// The gains have moved on to this frame: with 5 frames, two rounds leave them at `p_from`
		// plus 4 steps.
		r_buffer[p_count - 1] += p_frames[p_count - 1] * AudioFrame(gains[0], gains[1]);
	}
}

StringName get_heard_bus(const StringName &p_bus) {
	const AudioServer *server = AudioServer::get_singleton();
	return server && server->get_bus_index(p_bus) >= 0 ? p_bus : StringName("Master");
}

void list_buses(PropertyInfo &r_property, const char *p_name) {
	const AudioServer *server = AudioServer::get_singleton();
	if (r_property.name != p_name || !server) {
		return;
	}
	r_property.hint_string = "";
	for (int i = 0; i < server->get_bus_count(); ++i) {
		r_property.hint_string += (i > 0 ? "," : "") + server->get_bus_name(i);
	}
}
