/*
 * Mixes the sound with delayed copies of itself, one for each voice, whose delays swing along a
 * sine. The frames are cut into pieces; each piece is first written to the delay line, then every
 * voice reads it back and adds to the output, and only then does the write position move on. The
 * delay line, filter states and sine phases belong to the instance and carry on from piece to
 * piece. The settings come from the shared effect and are read anew for each piece.
 */
#include "servers/audio/effects/audio_effect_chorus.h"

#include "core/object/class_db.h"
#include "servers/audio/audio_math.h"
#include "servers/audio/audio_server.h"

Ref<AudioEffectInstance> AudioEffectChorus::instance() {
	const Ref<AudioEffectChorusInstance> made(memnew(AudioEffectChorusInstance));
	made->base = Ref<AudioEffectChorus>(this);
	const uint32_t length = AudioMath::get_ring_length(AudioServer::get_singleton()->get_mix_rate(), 0.24f);
	made->delay_line.resize(length);
	// Voices read places that haven't been written yet, so the line has to start silent.
	made->delay_line.fill(AudioFrame());
	// The mask stands in for a modulo, which works only when the length is a power of two.
	made->delay_line_mask = length - 1;
	return made;
}

void AudioEffectChorusInstance::process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) {
	// 600 frames are done as 256, 256 and 88.
	for (int begin = 0; begin < p_frame_count; begin += 256) {
		process_block(p_src_frames + begin, p_dst_frames + begin, MIN(p_frame_count - begin, 256));
	}
}

void AudioEffectChorusInstance::process_block(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) {
	AudioFrame *line = delay_line.ptrw();
	const float dry = base->dry;
	for (int i = 0; i < p_frame_count; ++i) {
		const AudioFrame frame = p_src_frames[i];
		line[(delay_line_pos + i) & delay_line_mask] = AudioFrame(AudioMath::settle(frame.l), AudioMath::settle(frame.r));
		// Assigned, not added: this starts the output that the voices then add to.
		p_dst_frames[i] = frame * dry;
	}
	for (int i = 0; i < base->voice_count; ++i) {
		_add_voice(i, p_dst_frames, p_frame_count);
	}
	// Comes after the voices because they count from the first frame of this piece. The position
	// may run past the end of the line, since each access applies the mask.
	delay_line_pos += p_frame_count;
}

void AudioEffectChorusInstance::_add_voice(int p_voice, AudioFrame *p_dst_frames, int p_frame_count) {
	const AudioEffectChorus::ChorusVoice voice = base->voice_settings[p_voice];
	// Written as a negation so that a cutoff that is no number also silences the voice.
	if (!(voice.cutoff_hz > 0)) {
		return;
	}
	const float mix_rate = AudioServer::get_singleton()->get_mix_rate();
	const double cycles = double(voice.rate_hz) * (p_frame_count / mix_rate);
	// The phase counts 65536 steps to a cycle. At 1 Hz and a mix rate of 44100, a frame is worth
	// 1.49 steps, which rounds to 1.
	const uint64_t increment = std::llrint(cycles / p_frame_count * 65536);

	const float depth_frames = AudioMath::settle(float(voice.depth_ms / 1000.0 * mix_rate));
	// With a depth of 96 frames the delay is at least 106, even if 48 were set. At the sine's
	// lowest point the voice then still reads 10 frames back.
	uint32_t delay_frames = AudioMath::to_frames(Math::round(float(voice.delay_ms / 1000.0 * mix_rate)));
	// The delay is long enough for the swing to stay behind what has been written.
	delay_frames = MAX(delay_frames, AudioMath::to_frames(depth_frames) + 10);

	// What lies higher is hardly heard: the filter would only cost time.
	const bool is_filtered = voice.cutoff_hz < 16000;
	// A low-pass with one state: each result is part new sound, part the result before. For 8000
	// Hz at a mix rate of 48000, kept is about 0.35 and added 0.65; together they make 1, so a
	// steady level stays as it is. Without the filter, kept is 0 and the state is simply the
	// delayed frame.
	const float kept = is_filtered ? std::exp(float(voice.cutoff_hz * -Math_TAU / mix_rate)) : 0;
	const float added = 1 - kept;
	const float gain = base->wet * AudioMath::db_to_gain(voice.level_db);
	// One function serves both sides, as the left one gets the pan with its sign turned.
	const AudioFrame gains(AudioMath::get_pan_gain(gain, -voice.pan), AudioMath::get_pan_gain(gain, voice.pan));

	const AudioFrame *line = delay_line.ptr();
	AudioFrame state = lowpass_state[p_voice];
	uint64_t phase = lfo_phase[p_voice];
	for (int i = 0; i < p_frame_count; ++i, phase += increment) {
		// Only the low 16 bits matter, the place within the cycle: 32768 is 0.5, and whole cycles
		// drop out.
		const float cycle = (phase & 0xFFFF) * (1.0f / 65536);
		const float swing = std::sin(float(cycle * Math_TAU)) * depth_frames;
		// floor rounds down below zero too, so the rest is never negative: a swing of -2.25 gives
		// -3 and a rest of 0.75.
		const float whole = std::floor(swing);
		// A negative whole wraps around as unsigned, and subtracting it moves the position forward
		// as intended. For -3 the newer frame lies 3 places nearer, and the rest of 0.75 goes back
		// towards the older one, which makes 2.25.
		const uint32_t pos = delay_line_pos + i - delay_frames - uint32_t(int64_t(whole));
		const AudioFrame newer = line[pos & delay_line_mask], older = line[(pos - 1) & delay_line_mask];
		state = (newer + (older - newer) * (swing - whole)) * added + state * kept;
		p_dst_frames[i] += state * gains;
	}
	// Each state feeds the next one, so a value that is no number would otherwise stay in the
	// filter for good.
	lowpass_state[p_voice] = AudioFrame(AudioMath::settle(state.l), AudioMath::settle(state.r));
	// The increment was rounded, the block's share of a cycle less so.
	lfo_phase[p_voice] += std::lround(float(cycles * 65536));
}

// The write position and the phases stay as they are, for they hold no sound.
void AudioEffectChorusInstance::forget() {
	delay_line.fill(AudioFrame());
	std::fill_n(lowpass_state, AudioEffectChorus::MAX_VOICES, AudioFrame());
}

void AudioEffectChorus::set_voice_count(int p_voices) {
	FAIL_IF(p_voices < 1 || p_voices > MAX_VOICES);
	voice_count = p_voices;
}

// The voice setters accept every voice up to MAX_VOICES, not just those in use, so the settings of
// an unused voice are kept until the count rises.
void AudioEffectChorus::set_voice_delay_ms(int p_voice, float p_delay_ms) {
	FAIL_INDEX(p_voice, MAX_VOICES);
	voice_settings[p_voice].delay_ms = p_delay_ms;
}

float AudioEffectChorus::get_voice_delay_ms(int p_voice) const {
	FAIL_INDEX_V(p_voice, MAX_VOICES, 0);
	return voice_settings[p_voice].delay_ms;
}

void AudioEffectChorus::set_voice_rate_hz(int p_voice, float p_rate_hz) {
	FAIL_INDEX(p_voice, MAX_VOICES);
	voice_settings[p_voice].rate_hz = p_rate_hz;
}

float AudioEffectChorus::get_voice_rate_hz(int p_voice) const {
	FAIL_INDEX_V(p_voice, MAX_VOICES, 0);
	return voice_settings[p_voice].rate_hz;
}

void AudioEffectChorus::set_voice_depth_ms(int p_voice, float p_depth_ms) {
	FAIL_INDEX(p_voice, MAX_VOICES);
	voice_settings[p_voice].depth_ms = p_depth_ms;
}

float AudioEffectChorus::get_voice_depth_ms(int p_voice) const {
	FAIL_INDEX_V(p_voice, MAX_VOICES, 0);
	return voice_settings[p_voice].depth_ms;
}

void AudioEffectChorus::set_voice_level_db(int p_voice, float p_level_db) {
	FAIL_INDEX(p_voice, MAX_VOICES);
	voice_settings[p_voice].level_db = p_level_db;
}

float AudioEffectChorus::get_voice_level_db(int p_voice) const {
	FAIL_INDEX_V(p_voice, MAX_VOICES, 0);
	return voice_settings[p_voice].level_db;
}

// Zero or less silences the voice, and from 16000 on it plays unfiltered.
void AudioEffectChorus::set_voice_cutoff_hz(int p_voice, float p_cutoff_hz) {
	FAIL_INDEX(p_voice, MAX_VOICES);
	voice_settings[p_voice].cutoff_hz = p_cutoff_hz;
}

float AudioEffectChorus::get_voice_cutoff_hz(int p_voice) const {
	FAIL_INDEX_V(p_voice, MAX_VOICES, 0);
	return voice_settings[p_voice].cutoff_hz;
}

void AudioEffectChorus::set_voice_pan(int p_voice, float p_pan) {
	FAIL_INDEX(p_voice, MAX_VOICES);
	voice_settings[p_voice].pan = p_pan;
}

float AudioEffectChorus::get_voice_pan(int p_voice) const {
	FAIL_INDEX_V(p_voice, MAX_VOICES, 0);
	return voice_settings[p_voice].pan;
}

void AudioEffectChorus::validate_property_info(PropertyInfo &r_property) const {
	// Property names count voices from 1. With two voices, "voice/3/pan" yields 3, which is more
	// than 2, so its usage is cleared.
	if (r_property.name.begins_with("voice/") && r_property.name.get_slice("/", 1).to_int() > voice_count) {
		r_property.usage = 0;
	}
}

void AudioEffectChorus::_bind_methods() {
	ClassDB::bind_method({ "set_voice_count", "voices" }, &AudioEffectChorus::set_voice_count);
	ClassDB::bind_method({ "get_voice_count" }, &AudioEffectChorus::get_voice_count);
	ClassDB::bind_method({ "set_voice_delay_ms", "voice_idx", "delay_ms" }, &AudioEffectChorus::set_voice_delay_ms);
	ClassDB::bind_method({ "get_voice_delay_ms", "voice_idx" }, &AudioEffectChorus::get_voice_delay_ms);
	ClassDB::bind_method({ "set_voice_rate_hz", "voice_idx", "rate_hz" }, &AudioEffectChorus::set_voice_rate_hz);
	ClassDB::bind_method({ "get_voice_rate_hz", "voice_idx" }, &AudioEffectChorus::get_voice_rate_hz);
	ClassDB::bind_method({ "set_voice_depth_ms", "voice_idx", "depth_ms" }, &AudioEffectChorus::set_voice_depth_ms);
	ClassDB::bind_method({ "get_voice_depth_ms", "voice_idx" }, &AudioEffectChorus::get_voice_depth_ms);
	ClassDB::bind_method({ "set_voice_level_db", "voice_idx", "level_db" }, &AudioEffectChorus::set_voice_level_db);
	ClassDB::bind_method({ "get_voice_level_db", "voice_idx" }, &AudioEffectChorus::get_voice_level_db);
	ClassDB::bind_method({ "set_voice_cutoff_hz", "voice_idx", "cutoff_hz" }, &AudioEffectChorus::set_voice_cutoff_hz);
	ClassDB::bind_method({ "get_voice_cutoff_hz", "voice_idx" }, &AudioEffectChorus::get_voice_cutoff_hz);
	ClassDB::bind_method({ "set_voice_pan", "voice_idx", "pan" }, &AudioEffectChorus::set_voice_pan);
	ClassDB::bind_method({ "get_voice_pan", "voice_idx" }, &AudioEffectChorus::get_voice_pan);
	ClassDB::bind_method({ "set_wet", "amount" }, &AudioEffectChorus::set_wet);
	ClassDB::bind_method({ "get_wet" }, &AudioEffectChorus::get_wet);
	ClassDB::bind_method({ "set_dry", "amount" }, &AudioEffectChorus::set_dry);
	ClassDB::bind_method({ "get_dry" }, &AudioEffectChorus::get_dry);

	// Tells editors that the list of properties follows the value.
	constexpr uint32_t USAGE_CHANGES_LIST = 1 << 16;
	BIND_PROPERTY(PropertyInfo(Variant::INT, "voice_count", PROPERTY_HINT_RANGE, "1,4,1", PROPERTY_USAGE_DEFAULT | USAGE_CHANGES_LIST),
			"set_voice_count", "get_voice_count");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "dry", PROPERTY_HINT_RANGE, "0,1,0.01"), "set_dry", "get_dry");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "wet", PROPERTY_HINT_RANGE, "0,1,0.01"), "set_wet", "get_wet");

	// Each name is also the end of a setter's and a getter's name bound above, so a new row needs
	// both methods.
	static constexpr struct {
		const char *name, *range;
	} VOICE_PROPERTIES[] = { { "delay_ms", "0,50,0.01" }, { "rate_hz", "0.1,20,0.1" }, { "depth_ms", "0,20,0.01" },
		{ "level_db", "-60,24,0.1" }, { "cutoff_hz", "1,20500,1" }, { "pan", "-1,1,0.01" } };
	for (int i = 0; i < MAX_VOICES; ++i) {
		for (const auto &property : VOICE_PROPERTIES) {
			const String name = property.name;
			// The name counts from 1 but the index passed to the methods from 0: "voice/1/pan"
			// calls set_voice_pan with voice 0.
			BIND_PROPERTY(PropertyInfo(Variant::REAL, "voice/" + itos(i + 1) + "/" + name, PROPERTY_HINT_RANGE, property.range),
					"set_voice_" + name, "get_voice_" + name, i);
		}
	}
}
