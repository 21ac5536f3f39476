/*
 * Splits the sound into frequency bands, scales each by its own gain and adds them up again. The
 * constructor lays out the bands and names a property after each; instance() then gives every
 * instance its own set of filters. The gains stay in the effect, and process() reads them at the
 * start of each block, so a change is heard from the next block on. Gains, property names and
 * filters share one order: the band's index.
 */
#include "servers/audio/effects/audio_effect_eq.h"

#include "core/object/class_db.h"
#include "servers/audio/audio_server.h"

AudioEffectEQ::AudioEffectEQ(EQ::BandLayout p_layout) {
	// The class registry also makes one where there is no sound.
	if (AudioServer::get_singleton()) {
		eq.set_mix_rate(AudioServer::get_singleton()->get_mix_rate());
	}
	eq.set_band_layout(p_layout);
	for (int i = 0; i < eq.get_band_count(); ++i) {
		// The fraction is cut off: a band at 62.5 Hz would be named "band_db/62_hz".
		const String name = "band_db/" + itos(int64_t(eq.get_band_frequency(i))) + "_hz";
		gain.push_back(0);
		band_property_map[name] = i;
		band_property_names.push_back(name);
	}
}

Ref<AudioEffectInstance> AudioEffectEQ::instance() {
	const Ref<AudioEffectEQInstance> made(memnew(AudioEffectEQInstance));
	made->base = Ref<AudioEffectEQ>(this);
	made->linear_gains.resize(eq.get_band_count());
	// The filters carry their state from sample to sample, so the two sides can't share them.
	for (Vector<EQ::BandProcess> &side : made->band_processors) {
		for (int i = 0; i < eq.get_band_count(); ++i) {
			side.push_back(eq.get_band_processor(i));
		}
	}
	return made;
}

void AudioEffectEQInstance::process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) {
	const int band_count = linear_gains.size();
	float *gains = linear_gains.ptrw();
	for (int i = 0; i < band_count; ++i) {
		gains[i] = AudioMath::db_to_gain(base->gain[i]);
	}
	// The bands are added onto this, so it has to start from silence. Source and destination must
	// be different buffers, or the input would be wiped here.
	std::fill_n(p_dst_frames, p_frame_count, AudioFrame());
	EQ::BandProcess *left_bands = band_processors[0].ptrw(), *right_bands = band_processors[1].ptrw();
	for (int i = 0; i < band_count; ++i) {
		// Copies stay in registers.
		EQ::BandProcess left = left_bands[i], right = right_bands[i];
		for (int j = 0; j < p_frame_count; ++j) {
			p_dst_frames[j].l += left.process_sample(AudioMath::settle(p_src_frames[j].l)) * gains[i];
			p_dst_frames[j].r += right.process_sample(AudioMath::settle(p_src_frames[j].r)) * gains[i];
		}
		left.settle();
		right.settle();
		// Written back so that the next block goes on where this one ended.
		left_bands[i] = left;
		right_bands[i] = right;
	}
}

void AudioEffectEQ::set_band_gain_db(int p_band, float p_volume_db) {
	FAIL_INDEX(p_band, gain.size());
	// The range of -60 to 24 is only a hint of the property; other values are stored, too.
	gain.write[p_band] = p_volume_db;
}

float AudioEffectEQ::get_band_gain_db(int p_band) const {
	FAIL_INDEX_V(p_band, gain.size(), 0);
	return gain[p_band];
}

bool AudioEffectEQ::_set(const StringName &p_name, const Variant &p_value) {
	const Map<StringName, int>::Element *E = band_property_map.find(p_name);
	if (!E) {
		return false;
	}
	set_band_gain_db(E->get(), p_value);
	return true;
}

bool AudioEffectEQ::_get(const StringName &p_name, Variant &r_ret) const {
	const Map<StringName, int>::Element *E = band_property_map.find(p_name);
	if (!E) {
		return false;
	}
	r_ret = get_band_gain_db(E->get());
	return true;
}

void AudioEffectEQ::_get_property_list(List<PropertyInfo> *p_list) const {
	// Taken from the list and not from the map, so that the properties come in the order of the
	// bands.
	for (const String &name : band_property_names) {
		p_list->push_back(PropertyInfo(Variant::REAL, name, PROPERTY_HINT_RANGE, "-60,24,0.1"));
	}
}

void AudioEffectEQ::_bind_methods() {
	ClassDB::bind_method({ "set_band_gain_db", "band_idx", "volume_db" }, &AudioEffectEQ::set_band_gain_db);
	ClassDB::bind_method({ "get_band_gain_db", "band_idx" }, &AudioEffectEQ::get_band_gain_db);
	ClassDB::bind_method({ "get_band_count" }, &AudioEffectEQ::get_band_count);
}
