/*
 * Runs each side of the sound through one to four filter sections in a row. For each block,
 * process() copies the effect's settings into one shared filter and then handles left and right
 * separately. _process_side() refreshes the sections' coefficients before the first sample, so the
 * settings have to be complete by then. The sections stay in the instance and carry their state
 * from block to block.
 */
#include "servers/audio/effects/audio_effect_filter.h"

#include "core/object/class_db.h"
#include "servers/audio/audio_server.h"

Ref<AudioEffectInstance> AudioEffectFilter::instance() {
	const Ref<AudioEffectFilterInstance> made(memnew(AudioEffectFilterInstance));
	made->base = Ref<AudioEffectFilter>(this);
	return made;
}

AudioEffectFilterInstance::AudioEffectFilterInstance() {
	for (auto &side : sections) {
		for (BiquadSection &section : side) {
			// One filter serves all eight sections, so the settings are made once and are the same
			// for both sides.
			section.attach(&filter);
		}
	}
}

// The number of stages is a template argument, so the compiler knows the length of the inner loop.
// p_side picks the sections, p_sample the matching member of the frames.
template <int STAGES>
void AudioEffectFilterInstance::_process_side(
		int p_side, float AudioFrame::*p_sample, const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) {
	// Copies stay in registers.
	BiquadSection stages[STAGES];
	for (int i = 0; i < STAGES; ++i) {
		sections[p_side][i].refresh_coefficients();
		stages[i] = sections[p_side][i];
	}
	for (int i = 0; i < p_frame_count; ++i) {
		float sample = AudioMath::settle(p_src_frames[i].*p_sample);
		for (BiquadSection &stage : stages) {
			// Changes the sample in place; the next stage goes on with the result.
			stage.process_sample(sample);
		}
		p_dst_frames[i].*p_sample = sample;
	}
	for (int i = 0; i < STAGES; ++i) {
		stages[i].settle();
		sections[p_side][i] = stages[i];
	}
}

void AudioEffectFilterInstance::process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) {
	// FILTER_18DB is 2 and gives 3 stages. The setter checks nothing, so the clamp is what keeps
	// the index into the table below within bounds.
	const int stages = CLAMP(int(base->db), 0, MAX_STAGES - 1) + 1;
	filter.set_cutoff(base->cutoff);
	filter.set_gain(base->gain);
	filter.set_resonance(base->resonance);
	filter.set_mode(base->mode);
	filter.set_stages(stages);
	filter.set_sampling_rate(AudioServer::get_singleton()->get_mix_rate());

	using Self = AudioEffectFilterInstance;
	// Entry n - 1 is the version for n stages.
	constexpr decltype(&Self::_process_side<1>) PROCESS[MAX_STAGES] = { &Self::_process_side<1>, &Self::_process_side<2>,
		&Self::_process_side<3>, &Self::_process_side<4> };
	(this->*PROCESS[stages - 1])(0, &AudioFrame::l, p_src_frames, p_dst_frames, p_frame_count);
	(this->*PROCESS[stages - 1])(1, &AudioFrame::r, p_src_frames, p_dst_frames, p_frame_count);
}

void AudioEffectFilter::_hide_gain(PropertyInfo &r_property) {
	if (r_property.name == "gain") {
		// Only the usage flags go. The property stays bound, and set_gain() still works.
		r_property.usage = 0;
	}
}

void AudioEffectFilter::_bind_methods() {
	ClassDB::bind_method({ "set_cutoff", "freq" }, &AudioEffectFilter::set_cutoff);
	ClassDB::bind_method({ "get_cutoff" }, &AudioEffectFilter::get_cutoff);
	ClassDB::bind_method({ "set_resonance", "amount" }, &AudioEffectFilter::set_resonance);
	ClassDB::bind_method({ "get_resonance" }, &AudioEffectFilter::get_resonance);
	ClassDB::bind_method({ "set_gain", "amount" }, &AudioEffectFilter::set_gain);
	ClassDB::bind_method({ "get_gain" }, &AudioEffectFilter::get_gain);
	ClassDB::bind_method({ "set_db", "amount" }, &AudioEffectFilter::set_db);
	ClassDB::bind_method({ "get_db" }, &AudioEffectFilter::get_db);

	BIND_PROPERTY(PropertyInfo(Variant::REAL, "cutoff_hz", PROPERTY_HINT_RANGE, "1,20500,1"), "set_cutoff", "get_cutoff");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "resonance", PROPERTY_HINT_RANGE, "0,1,0.01"), "set_resonance", "get_resonance");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "gain", PROPERTY_HINT_RANGE, "0,4,0.01"), "set_gain", "get_gain");
	// The names have to stay in the order of FilterDB, as the property holds the index.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "db", PROPERTY_HINT_ENUM, "6 dB,12 dB,18 dB,24 dB"), "set_db", "get_db");

	BIND_ENUM_CONSTANT(FILTER_6DB);
	BIND_ENUM_CONSTANT(FILTER_12DB);
	BIND_ENUM_CONSTANT(FILTER_18DB);
	BIND_ENUM_CONSTANT(FILTER_24DB);
}
