/*
 * Feeds known signals through the audio effects and compares the output with worked-out values.
 * The make functions build an input, run() gives every call a new instance, and process() hands
 * the input over block by block. Settings stay on the effect between runs, so within a test the
 * order of setters and runs matters. The first tests put each effect of make_all_effects() through
 * the same checks, later ones take one effect at a time, and those about buses mix through the
 * AudioServer of TestAudio.
 */
#include "servers/audio/effects/audio_effect_chorus.h"
#include "servers/audio/effects/audio_effect_compressor.h"
#include "servers/audio/effects/audio_effect_delay.h"
#include "servers/audio/effects/audio_effect_distortion.h"
#include "servers/audio/effects/audio_effect_eq.h"
#include "servers/audio/effects/audio_effect_filter.h"
#include "servers/audio/effects/audio_effect_limiter.h"
#include "servers/audio/effects/audio_effect_phaser.h"
#include "servers/audio/effects/audio_effect_pitch_shift.h"
#include "servers/audio/effects/audio_effect_reverb.h"
#include "servers/audio/effects/audio_effect_stereo_enhance.h"
#include "tests/reports.h"
#include "tests/test_audio.h"
#include "tests/thread_costs.h"

#include <cmath>
#include <gtest/gtest.h>
#include <numbers>

using Frames = std::vector<AudioFrame>;

// The output starts as 123, so a frame the effect doesn't write shows up as wrong. The last block
// may be shorter: 5000 frames in blocks of 256 are 19 full ones and one of 136.
static Frames process(const Ref<AudioEffectInstance> &p_instance, const Frames &p_input, int p_block = 1024) {
	Frames output(p_input.size(), AudioFrame(123, 123));
	for (size_t i = 0; i < p_input.size(); i += p_block) {
		p_instance->process(&p_input[i], &output[i], int(std::min(p_input.size() - i, size_t(p_block))));
	}
	return output;
}

// Of a new instance.
static Frames run(const Ref<AudioEffect> &p_effect, const Frames &p_input) {
	return process(Ref<AudioEffect>(p_effect)->instance(), p_input);
}

// Needs a count of at least 1, since frame 0 is written unconditionally.
static Frames make_impulse(int p_count, AudioFrame p_frame = { 1, 1 }) {
	Frames frames(p_count);
	frames[0] = p_frame;
	return frames;
}

// The rate of 44100 is fixed here, and so are the frame numbers expected below: both hold only
// while the effects run at that rate.
static Frames make_tone(int p_count, double p_frequency) {
	Frames frames(p_count);
	for (int i = 0; i < p_count; ++i) {
		const float sample = float(std::sin(i * p_frequency * 2 * std::numbers::pi / 44100));
		frames[i] = { sample, sample };
	}
	return frames;
}

static void expect_near(const AudioFrame &p_frame, float p_left, float p_right, float p_tolerance = 1e-5) {
	EXPECT_NEAR(p_frame.l, p_left, p_tolerance);
	EXPECT_NEAR(p_frame.r, p_right, p_tolerance);
}

static std::vector<Ref<AudioEffect>> make_all_effects() {
	const Ref<AudioEffectDelay> delay(memnew(AudioEffectDelay));
	// Turned on so that the common checks reach the feedback path too.
	delay->set_feedback_active(true);
	return { memnew(AudioEffectChorus), memnew(AudioEffectCompressor), delay, memnew(AudioEffectDistortion), memnew(AudioEffectEQ21),
		memnew(AudioEffectLowPassFilter), memnew(AudioEffectBandLimitFilter), memnew(AudioEffectHighShelfFilter),
		memnew(AudioEffectLimiter), memnew(AudioEffectPhaser), memnew(AudioEffectPitchShift), memnew(AudioEffectReverb),
		memnew(AudioEffectStereoEnhance) };
}

TEST(AudioEffects, ProcessWithoutCosts) {
	const TestAudio audio;
	for (const Ref<AudioEffect> &effect : make_all_effects()) {
		const Ref<AudioEffectInstance> instance = Ref<AudioEffect>(effect)->instance();
		const Frames input = make_tone(3000, 440);
		Frames output(3000);
		// The instance and both buffers are made before this snapshot, so whatever is counted up
		// to the comparison belongs to process().
		const ThreadCosts before = ThreadCosts::now();
		instance->process(input.data(), output.data(), 3000);
		EXPECT_EQ(ThreadCosts::now(), before) << effect->get_class().utf8().get_data();
	}
}

TEST(AudioEffects, KeepTheirStateBetweenBlocksAndSilenceSilent) {
	const TestAudio audio;
	for (const Ref<AudioEffect> &effect : make_all_effects()) {
		SCOPED_TRACE(effect->get_class().utf8().get_data());
		EXPECT_EQ(run(effect, Frames(4096)), Frames(4096));

		Frames input = make_tone(5000, 440);
		for (AudioFrame &frame : input) {
			// With one side silent, anything that leaks across shows up as a sample that isn't 0.
			frame.r = 0;
		}
		const Frames whole = run(effect, input);
		// Compared bit for bit with the run in blocks of 1024. State that was lost or started
		// afresh at a block's edge would make the two differ, as their edges lie in different
		// places.
		EXPECT_EQ(process(Ref<AudioEffect>(effect)->instance(), input, 256), whole);
		// The sides are apart.
		EXPECT_TRUE(std::all_of(whole.begin(), whole.end(), [](const AudioFrame &p_frame) { return p_frame.r == 0; }));
	}
}

TEST(AudioEffects, RecoverFromBadSoundsAndSettings) {
	const TestAudio audio;
	Frames bad = make_tone(1024, 440);
	// 3e38 is just below the largest float, so adding two of them overflows to infinity; 1e-40 is
	// too small for a normal float and is stored as a subnormal one.
	const float values[] = { NAN, INFINITY, -INFINITY, 3e38f, -3e38f, 1e-40f };
	for (int i = 0; i < 60; ++i) {
		// The right side is one value ahead of the left, so a frame mixes two kinds: the first has
		// NaN and infinity, the sixth 1e-40 and NaN.
		bad[i * 10] = AudioFrame(values[i % 6], values[(i + 1) % 6]);
	}
	for (const Ref<AudioEffect> &effect : make_all_effects()) {
		SCOPED_TRACE(effect->get_class().utf8().get_data());
		const Ref<AudioEffectInstance> instance = Ref<AudioEffect>(effect)->instance();
		const auto expect_sound = [&] {
			for (const AudioFrame &frame : process(instance, make_tone(4096, 440))) {
				// A failed ASSERT leaves only this lambda, so the other properties are still
				// tried.
				ASSERT_TRUE(std::isfinite(frame.l) && std::isfinite(frame.r));
			}
		};
		process(instance, bad);
		process(instance, Frames(1024));
		expect_sound();

		List<PropertyInfo> properties;
		effect->get_property_list(&properties);
		for (const PropertyInfo &property : properties) {
			if (property.type != Variant::REAL && property.type != Variant::INT) {
				continue;
			}
			const Silence silence;
			const Variant former = effect->get(property.name);
			for (const double value : { -1e30, -1000.0, -0.5, 0.0, 1000.0, 1e30, double(INFINITY), double(NAN) }) {
				// An int can't hold 1e30, infinity or NaN, so int properties get just 9 or -9.
				// Both 0.0 and NaN give -9, because NaN > 0 is false.
				effect->set(property.name, property.type == Variant::REAL ? Variant(value) : Variant(value > 0 ? 9 : -9));
				process(instance, bad);
			}
			// The same instance goes on with its usual setting, so a failure below means that its
			// state was spoilt for good, not that the setting itself sounds bad.
			effect->set(property.name, former);
			process(instance, Frames(1024));
			SCOPED_TRACE(property.name.utf8().get_data());
			expect_sound();
		}
	}
}

TEST(AudioEffectFilter, RunsFiltersInARow) {
	const TestAudio audio;
	const Ref<AudioEffectFilter> low(memnew(AudioEffectFilter)), high(memnew(AudioEffectHighPassFilter));
	// Of the first sample nothing but the first coefficient is left.
	const struct {
		int db;
		int stages;
	} cases[] = { { 0, 1 }, { 1, 2 }, { 2, 3 }, { 3, 4 }, { -5, 1 }, { 9, 4 } };
	for (const auto &test : cases) {
		low->set_db(AudioEffectFilter::FilterDB(test.db));
		high->set_db(AudioEffectFilter::FilterDB(test.db));
		// Each stage multiplies the first sample by that coefficient: two stages leave 0.0157382
		// squared, about 0.000248. Three leave only 3.9e-6, hence a tolerance finer than the
		// default 1e-5. The cases -5 and 9 expect the nearest valid number of stages, 1 and 4.
		expect_near(run(low, make_impulse(1, { 1, -2 }))[0], std::pow(0.0157382, test.stages), -2 * std::pow(0.0157382, test.stages), 1e-7);
		expect_near(run(high, make_impulse(1, { 1, 0 }))[0], std::pow(0.764834, test.stages), 0);
	}

	const auto get_usage = [](AudioEffect *p_effect) {
		// The Ref owns the new effect and frees it on return. The search result is used unchecked,
		// so the effect must list a property named gain.
		const Ref<AudioEffect> effect(p_effect);
		List<PropertyInfo> properties;
		effect->get_property_list(&properties);
		return std::find_if(properties.begin(), properties.end(), [](const PropertyInfo &p_info) { return p_info.name == "gain"; })->usage;
	};
	EXPECT_EQ(get_usage(memnew(AudioEffectLowPassFilter)), 0u);
	EXPECT_EQ(get_usage(memnew(AudioEffectFilter)), uint32_t(PROPERTY_USAGE_DEFAULT));
	EXPECT_EQ(get_usage(memnew(AudioEffectNotchFilter)), uint32_t(PROPERTY_USAGE_DEFAULT));
}

TEST(AudioEffectEQ, WeighsBands) {
	const TestAudio audio;
	const Ref<AudioEffectEQ> effect(memnew(AudioEffectEQ10));
	for (int i = 0; i < effect->get_band_count(); ++i) {
		// -1000 dB is a factor of 1e-50, less than a float can hold, so these bands add nothing.
		effect->set_band_gain_db(i, -1000);
	}
	// The band alone, as its coefficients say.
	effect->set("band_db/1000_hz", 20);
	const Frames output = run(effect, make_impulse(3, { 1, 0 }));
	expect_near(output[0], 0.479391, 0);
	expect_near(output[1], 0.479391 * 1.884828, 0);
	// The third sample takes 1.884828 times the second output, less 0.904122 times the first
	// output, less the impulse itself from two frames ago: about 0.790. The gain of 20 dB is a
	// factor of 10 and is already in 0.479391.
	expect_near(output[2], 0.479391 * (1.884828 * 1.884828 - 0.904122 - 1), 0);
	// It passes its own frequency as it is.
	effect->set("band_db/1000_hz", 0);
	float peak = 0;
	for (const AudioFrame &frame : run(effect, make_tone(10000, 1000))) {
		peak = MAX(peak, frame.l);
	}
	EXPECT_NEAR(peak, 1, 0.01);

	// Still the value from the loop above, which shows that names and indices lead to the same
	// gains.
	EXPECT_EQ(double(effect->get("band_db/31_hz")), -1000);
	bool is_valid = true;
	effect->set("band_db/1001_hz", 1, &is_valid);
	EXPECT_FALSE(is_valid);
	Reports reports;
	const Silence silence;
	effect->set_band_gain_db(10, 1);
	EXPECT_TRUE(reports.has("AudioEffectEQ::set_band_gain_db: Index p_band = 10 is out of bounds (gain.size() = 10)."));

	// Every layout can be designed at any usual rate.
	reports.take();
	EQ eq;
	for (const float rate : { 8000.0f, 44100.0f, 192000.0f }) {
		// The first rate is set before any layout is chosen, the later ones while the layout of 31
		// bands is in place. The last layout chosen is again that one, which the count below
		// relies on.
		eq.set_mix_rate(rate);
		for (int i = 0; i < 5; ++i) {
			eq.set_band_layout(EQ::BandLayout(i));
		}
	}
	EXPECT_EQ(reports.take(), "");
	EXPECT_EQ(eq.get_band_count(), 31);
}

TEST(AudioEffectDistortion, BendsTheLowerPart) {
	const TestAudio audio;
	using Effect = AudioEffectDistortion;
	const Ref<Effect> effect(memnew(Effect));
	// The outputs follow from the curves. MODE_CLIP raises the input to 1.0001 less the drive: 0.5
	// to the power 0.5001 is 0.707058. MODE_LOFI at full drive rounds to steps of 0.25, so 0.3
	// becomes 0.25 and 0.38, beyond the midpoint of 0.375, becomes 0.5. An unknown mode bends
	// nothing and only the pre-gain is left: 20 dB turns 0.25 into 2.5.
	const struct {
		int mode;
		float drive;
		float pre_gain;
		float input;
		float output;
	} cases[] = {
		{ Effect::MODE_CLIP, 0, 0, 0.5, 0.499965 },
		{ Effect::MODE_CLIP, 0, 0, -2, -1 },
		{ Effect::MODE_CLIP, 0.5, 0, -0.5, -0.707058 },
		{ Effect::MODE_ATAN, 0, 0, 0.5, 0.5 },
		{ Effect::MODE_ATAN, 0.5, 0, 0.5, 0.171244 },
		{ Effect::MODE_LOFI, 1, 0, 0.3, 0.25 },
		{ Effect::MODE_LOFI, 1, 0, 0.38, 0.5 },
		{ Effect::MODE_OVERDRIVE, 0, 0, 0.5, 0.396725 },
		{ Effect::MODE_OVERDRIVE, 0, 0, -0.5, -0.494918 },
		// Its exponentials are beyond any number.
		{ Effect::MODE_OVERDRIVE, 0, 60, 1, 1 },
		{ Effect::MODE_OVERDRIVE, 0, 60, -1, -1 },
		{ Effect::MODE_WAVESHAPE, 0.5, 0, 0.5, 0.749997 },
		{ 7, 1, 20, 0.25, 2.5 },
	};
	for (const auto &test : cases) {
		SCOPED_TRACE(&test - cases);
		effect->set_mode(Effect::Mode(test.mode));
		effect->set_drive(test.drive);
		effect->set_pre_gain(test.pre_gain);
		// Only the part below the corner is bent. After 100 equal frames the low-pass has settled,
		// so the last frame holds the whole input in that part.
		expect_near(run(effect, Frames(100, AudioFrame(test.input, 0))).back(), test.output, 0);
	}
	// What is above the corner stays clean.
	effect->set_keep_hf_hz(0);
	// With the corner at 0 the whole tone takes the clean path, so it must come back exactly,
	// although the pre-gain of the last case is still set.
	EXPECT_EQ(run(effect, make_tone(100, 5000)), make_tone(100, 5000));
}

TEST(AudioEffectLimiter, KeepsBelowTheCeiling) {
	const TestAudio audio;
	const Ref<AudioEffectLimiter> effect(memnew(AudioEffectLimiter));
	// 0.988553 is -0.1 dB, here both the factor for quiet samples and the ceiling: 0.8 becomes
	// 0.790842. The soft clip begins between that and the 0.800728 that 0.81 would give, and what
	// exceeds it ends at the ceiling, as do infinity and -1e20.
	const Frames output = run(effect, { { 0, 0.5 }, { -0.5, 0.8 }, { 0.81, -0.81 }, { INFINITY, -1e20 } });
	expect_near(output[0], 0, 0.494277);
	expect_near(output[1], -0.494277, 0.790842);
	expect_near(output[2], 0.988553, -0.988553);
	expect_near(output[3], 0.988553, -0.988553);
	// Bent, and below the ceiling: (6 dB above the soft clip - 0 dB) * 6 / 31, and the soft clip itself.
	effect->set_ceiling_db(0);
	effect->set_soft_clip_db(6);
	effect->set_threshold_db(20);
	// The threshold of 20 dB turns 6 into 0.6, above the soft clip of 0.501. The sum is about
	// 0.906 + 0.501 = 1.407, so the ceiling of 1 decides.
	const float bent = std::pow(10, (20 * std::log10(0.6) * 6 / 31) / 20) + std::pow(10, -6 / 20.0);
	EXPECT_NEAR(run(effect, { { 6, 0 } })[0].l, std::min(bent, 1.0f), 1e-5);
}

TEST(AudioEffectCompressor, Compresses) {
	const TestAudio audio;
	const Ref<AudioEffectCompressor> effect(memnew(AudioEffectCompressor));
	// The louder side sets the level for both: 2 is 6.02 dB, and either side is multiplied by
	// 0.3389, which is -9.398 dB. Below, the louder side is exactly 1, or 0 dB, and nothing is
	// taken away.
	expect_near(run(effect, Frames(100, AudioFrame(0.5, -2))).back(), 0.16945, -0.6778, 1e-4);
	EXPECT_EQ(run(effect, Frames(2, AudioFrame(0.5, -1)))[1], AudioFrame(0.5, -1));
	// The envelope falls to 1 / e within the release time: -9.398 / e dB.
	Frames input(100 + 11025, AudioFrame(0.5, 0.5));
	// 100 loud frames fill the envelope, then 11025 quiet ones last 250 ms at 44100. The last
	// should be about 0.336.
	std::fill_n(input.begin(), 100, AudioFrame(2, 2));
	EXPECT_NEAR(run(effect, input).back().l, 0.5 * std::pow(10, -9.398 / std::numbers::e / 20), 1e-3);
	effect->set_mix(0);
	EXPECT_EQ(run(effect, input), input);
	effect->set_mix(1);
	effect->set_ratio(0);
	EXPECT_EQ(run(effect, input), input);
}

TEST(AudioEffectCompressor, ListensToAnotherBus) {
	TestAudio audio(AudioServer::SPEAKER_SURROUND_31);
	AudioServer *server = audio.server;
	server->set_bus_count(3);
	server->set_bus_name(1, "Music");
	server->set_bus_name(2, "Voice");
	const Ref<AudioEffectCompressor> effect(memnew(AudioEffectCompressor));
	effect->set_threshold(-20);
	server->add_bus_effect(1, effect);

	List<PropertyInfo> properties;
	effect->get_property_list(&properties);
	EXPECT_TRUE(std::any_of(properties.begin(), properties.end(),
			[](const PropertyInfo &p_info) { return p_info.name == "sidechain" && p_info.hint_string == ",Master,Music,Voice"; }));

	// The callback is passed as a plain function pointer and so can't capture anything. A static
	// keeps its value when the test is repeated, hence the assignment.
	static float voice;
	voice = 0;
	const auto callback = [](void *) {
		// Only on the second pair of speakers.
		std::fill_n(AudioServer::get_singleton()->thread_get_channel_mix_buffer(1, 1), 1024, AudioFrame(0.5, 0.5));
		// The voice is only on the right, while the music is measured on the left, so the sound of
		// the voice itself can't alter the result.
		std::fill_n(AudioServer::get_singleton()->thread_get_channel_mix_buffer(2, 1), 1024, AudioFrame(0, voice));
	};
	server->add_callback(callback, nullptr);
	// The third of the four samples in the last frame, which is the left of the second pair. By
	// the end of the block the compressor has settled.
	const auto get_music = [&] { return audio.mix(1024)[1023 * 4 + 2] / double(INT32_MAX); };
	// 0.5 is 13.98 dB above the threshold of -20, which leaves about 0.0405. The same two factors
	// give the 9.398 dB of the test before: 6.02 * 0.75 * 2.08136898.
	const double compressed = 0.5 * std::pow(10, -2.08136898 * (20 + 20 * std::log10(0.5)) * 0.75 / 20);
	EXPECT_NEAR(get_music(), compressed, 1e-3);

	effect->set_sidechain("Voice");
	// Without a release the reduction from the previous mix ends at once; otherwise it would still
	// be heard in the next one.
	effect->set_release_ms(0);
	EXPECT_NEAR(get_music(), 0.5, 1e-3);
	voice = 0.5;
	EXPECT_NEAR(get_music(), compressed, 1e-3);
	// A bus that is gone leaves the effect's own input.
	voice = 0;
	// The compressor looks for the name Voice and no longer finds it. As the renamed bus is
	// silent, only the music itself can cause the compression expected here.
	server->set_bus_name(2, "Speech");
	EXPECT_NEAR(get_music(), compressed, 1e-3);
	server->remove_callback(callback, nullptr);
}

TEST(AudioEffectCompressor, LeavesTheTailsOfItsOwnBus) {
	TestAudio audio;
	const Ref<AudioEffectDelay> delay(memnew(AudioEffectDelay));
	delay->set_tap1_delay_ms(100);
	const Ref<AudioEffectCompressor> compressor(memnew(AudioEffectCompressor));
	compressor->set_sidechain("Master");
	audio.server->add_bus_effect(0, delay);
	audio.server->add_bus_effect(0, compressor);
	audio.server->thread_get_channel_mix_buffer(0, 0);
	const auto callback = [](void *p_is_done) {
		// Only the first call plays the impulse, since std::exchange returns the former value.
		// Later blocks get no new sound on the bus.
		if (!std::exchange(*static_cast<bool *>(p_is_done), true)) {
			AudioServer::get_singleton()->thread_get_channel_mix_buffer(0, 0)[0] = AudioFrame(0.5, 0.5);
		}
	};
	bool is_done = false;
	audio.server->add_callback(callback, &is_done);
	// The echo comes 4410 frames later, long after the impulse's own block. Its left side is about
	// 0.5 * 0.4 = 0.2 of full scale, so it must survive the compressor's look at the bus it sits
	// on.
	EXPECT_GT(audio.mix(5000)[4410 * 2], INT32_MAX / 10);
	audio.server->remove_callback(callback, &is_done);
}

TEST(AudioEffectDelay, Echoes) {
	const TestAudio audio;
	const Ref<AudioEffectDelay> effect(memnew(AudioEffectDelay));
	Frames expected = make_impulse(30000);
	Frames output = run(effect, make_impulse(30000));
	// The taps lie at 250 and 500 ms. 0.501187 is -6 dB, with the left at 0.8 of it; 0.251189 is
	// -12 dB, with the right at 0.6 of it.
	expect_near(output[11025], 0.400950, 0.501187);
	expect_near(output[22050], 0.251189, 0.150713);
	// With both echoes removed, the rest must be exactly the impulse, so a stray sound anywhere
	// fails.
	output[11025] = output[22050] = AudioFrame();
	EXPECT_EQ(output, expected);

	effect->set_tap1_active(false);
	effect->set_tap2_active(false);
	effect->set_feedback_active(true);
	effect->set_feedback_level_db(0);
	// Frames of the delay that is given in ms, and in use.
	for (const auto &[delay_ms, delay] :
			{ std::pair(100.0f, 4410), std::pair(0.0f, 1), std::pair(-50.0f, 1), std::pair(7000.0f, 262144) }) {
		// 7000 ms would be 308700 frames, but the longest delay is 262144. Zero and negative times
		// become one frame, as a loop can't feed back within the same frame.
		effect->set_feedback_delay_ms(delay_ms);
		output = run(effect, make_impulse(delay + 2));
		expect_near(output[delay], 0.897680, 0.897680);
		// Of the delay + 2 frames, three sound: the impulse, the echo and the one after it.
		EXPECT_EQ(std::count(output.begin(), output.end(), AudioFrame()), delay - 1);
		// The low-pass spreads it.
		if (delay > 1) {
			// 0.102320 is what the low-pass keeps of its last output. At a delay of 1 this frame
			// would also hold the second echo, so it isn't checked there.
			expect_near(output[delay + 1], 0.102320 * 0.897680, 0.102320 * 0.897680);
		}
	}
}

TEST(AudioEffectChorus, DelaysVoices) {
	const TestAudio audio;
	const Ref<AudioEffectChorus> effect(memnew(AudioEffectChorus));
	effect->set_voice_count(1);
	effect->set_dry(0);
	effect->set_wet(1);
	effect->set_voice_depth_ms(0, 0);
	Frames output = run(effect, make_impulse(1000));
	// 15 ms, through a low-pass of 8000 Hz, at half the volume on the right.
	const float kept = std::exp(-2 * std::numbers::pi * 8000 / 44100);
	// 15 ms are 661.5 frames, rounded to 662. About 0.320 is kept, so the left gets 0.680 and then
	// 0.218.
	expect_near(output[662], 1 - kept, (1 - kept) / 2);
	expect_near(output[663], (1 - kept) * kept, (1 - kept) * kept / 2);
	EXPECT_EQ(std::count(output.begin(), output.begin() + 662, AudioFrame()), 662);

	// On a ramp the delay can be read from the output.
	effect->set_voice_cutoff_hz(0, 16000);
	effect->set_voice_pan(0, 0);
	effect->set_voice_rate_hz(0, 5);
	effect->set_voice_depth_ms(0, 2);
	Frames ramp(44100);
	for (size_t i = 0; i < ramp.size(); ++i) {
		ramp[i].l = float(i);
	}
	output = run(effect, ramp);
	// Every input sample is its own frame number, so i minus the output is the delay. It swings by
	// 2 ms, or 88.2 frames, around 662 and reaches 750.2 near frame 2205. The check starts at
	// 1000, when the line is filled beyond that, and the tolerance covers the lag of the low-pass.
	for (int i = 1000; i < 44100; i += 100) {
		ASSERT_NEAR(i - output[i].l, 662 + 88.2 * std::sin(2 * std::numbers::pi * 5 * i / 44100), 2) << i;
	}

	effect->set_voice_cutoff_hz(0, 0);
	EXPECT_EQ(run(effect, ramp), Frames(44100));
	effect->set_dry(1);
	EXPECT_EQ(run(effect, ramp), ramp);
}

TEST(AudioEffectChorus, ListsTheVoicesThatSound) {
	const Ref<AudioEffectChorus> effect(memnew(AudioEffectChorus));
	const auto count_listed = [&] {
		List<PropertyInfo> properties;
		effect->get_property_list(&properties);
		return std::count_if(properties.begin(), properties.end(),
				[](const PropertyInfo &p_info) { return p_info.name.begins_with("voice/") && p_info.usage == PROPERTY_USAGE_DEFAULT; });
	};
	// Six properties for each voice: two voices at first, then four.
	EXPECT_EQ(count_listed(), 12);
	effect->set_voice_count(4);
	EXPECT_EQ(count_listed(), 24);
	// Names count voices from 1, methods from 0.
	effect->set("voice/3/cutoff_hz", 500);
	EXPECT_EQ(effect->get_voice_cutoff_hz(2), 500);

	Reports reports;
	const Silence silence;
	effect->set_voice_count(5);
	effect->set_voice_pan(4, 1);
	EXPECT_EQ(effect->get_voice_pan(-1), 0);
	EXPECT_EQ(effect->get_voice_count(), 4);
	EXPECT_EQ(reports.take(),
			"AudioEffectChorus::set_voice_count: Condition \"p_voices < 1 || p_voices > MAX_VOICES\" is true.\n"
			"AudioEffectChorus::set_voice_pan: Index p_voice = 4 is out of bounds (MAX_VOICES = 4).\n"
			"AudioEffectChorus::get_voice_pan: Index p_voice = -1 is out of bounds (MAX_VOICES = 4).");
}

TEST(AudioEffectPhaser, TakesOutTheFrequencyOfItsSweep) {
	const TestAudio audio;
	const Ref<AudioEffectPhaser> effect(memnew(AudioEffectPhaser));
	effect->set_feedback(0);
	// Equal limits hold the sweep still. 2205 is 0.1 of half the rate, which is where the
	// atan(0.1) below comes from.
	effect->set_range_min_hz(2205);
	effect->set_range_max_hz(2205);
	// Each of the 6 filters turns this tone by a quarter, and a much lower one by nothing.
	const double frequency = 44100 * std::atan(0.1) / std::numbers::pi;
	const auto get_peak = [&](double p_frequency) {
		const Frames output = run(effect, make_tone(20000, p_frequency));
		return std::max_element(output.begin() + 10000, output.end(), [](auto &p_a, auto &p_b) { return p_a.l < p_b.l; })->l;
	};
	// Six quarter turns are one and a half, so the filtered tone is opposite to the dry one and
	// cancels it. Without any turn the two add up to 2. The peak is taken after 10000 frames, once
	// the filters have settled.
	EXPECT_NEAR(get_peak(frequency), 0, 1e-3);
	EXPECT_NEAR(get_peak(10), 2, 1e-2);

	// The sweep starts in the middle, where its first coefficient is.
	effect->set_range_min_hz(440);
	effect->set_range_max_hz(1600);
	const double place = 1020 / 22050.0;
	// 1020 is halfway between 440 and 1600. The coefficient is about 0.9116, and its sixth power
	// added to the dry sample gives 1.574.
	EXPECT_NEAR(run(effect, make_impulse(1))[0].l, 1 + std::pow((1 - place) / (1 + place), 6), 1e-4);
}

TEST(AudioEffectStereoEnhance, MovesTheSides) {
	const TestAudio audio;
	const Ref<AudioEffectStereoEnhance> effect(memnew(AudioEffectStereoEnhance));
	EXPECT_EQ(run(effect, { { 1, 0.5 } })[0], AudioFrame(1, 0.5));
	effect->set_pan_pullout(2);
	// The middle is 0.75 and each side lies 0.25 from it. A pullout of 2 doubles that distance, 0
	// removes it.
	EXPECT_EQ(run(effect, { { 1, 0.5 } })[0], AudioFrame(1.25, 0.25));
	effect->set_pan_pullout(0);
	EXPECT_EQ(run(effect, { { 1, 0.5 } })[0], AudioFrame(0.75, 0.75));
	effect->set_pan_pullout(1);
	effect->set_surround(0.5);
	// Half the difference of the sides times the surround, 0.25, is added on the left and taken
	// off on the right.
	EXPECT_EQ(run(effect, { { 1, 0 } })[0], AudioFrame(1.25, -0.25));
	effect->set_surround(0);
	// A longer delay wraps in the line of 4096.
	for (const auto &[delay_ms, delay] : { std::pair(10, 441), std::pair(100, 314) }) {
		// Only the right side is delayed. 100 ms are 4410 frames, less 4096 is 314.
		effect->set_time_pullout(delay_ms);
		Frames expected = make_impulse(2000, { 1, 0 });
		expected[delay].r = 0.5;
		EXPECT_EQ(run(effect, make_impulse(2000, { 1, 0.5 })), expected);
	}
}

TEST(AudioEffectReverb, AnswersFromTheRoom) {
	const TestAudio audio;
	const Ref<AudioEffectReverb> effect(memnew(AudioEffectReverb));
	const Frames tone = make_tone(2500, 440);
	effect->set_wet(0);
	EXPECT_EQ(run(effect, tone), tone);
	effect->set_wet(0.5);
	effect->set_dry(0);

	// The first answer has been through the shortest comb with its low-pass, and straight through all that spread it.
	const double damping = std::exp(-2 * std::numbers::pi * 0.75 * 0.75 * 10000 / 44100);
	// The power of four stands for the units it passes straight through, and makes the sign
	// positive. The whole is about 0.0367.
	const float first = float((0.7 + 0.28 * 0.8) * (1 - damping) * std::pow(-0.7, 4) * 0.6 * 0.5);
	Frames output = run(effect, make_impulse(44100));
	const auto find_sound = [&](auto p_side) {
		return std::find_if(output.begin(), output.end(), [&](const AudioFrame &p_frame) { return p_frame.*p_side != 0; }) - output.begin();
	};
	// The right side answers 23 frames later because of the spread; with a spread of 0 below, both
	// sides are equal.
	ASSERT_EQ(find_sound(&AudioFrame::l), 1116);
	ASSERT_EQ(find_sound(&AudioFrame::r), 1139);
	EXPECT_NEAR(output[1116].l, first, 1e-6);
	EXPECT_NEAR(output[1139].r, first, 1e-6);
	const auto get_energy = [&](int p_from, int p_to) {
		double energy = 0;
		for (int i = p_from; i < p_to; ++i) {
			energy += output[i].l * output[i].l;
		}
		return energy;
	};
	// Both windows are 10000 frames long, so their sums can be compared: the tail has to fade but
	// not stop.
	EXPECT_GT(get_energy(5000, 15000), 10 * get_energy(34000, 44000));
	EXPECT_GT(get_energy(34000, 44000), 0);

	effect->set_spread(0);
	output = run(effect, make_impulse(5000));
	EXPECT_TRUE(std::all_of(output.begin(), output.end(), [](const AudioFrame &p_frame) { return p_frame.l == p_frame.r; }));
	// A feedback of 1 or more would never die away, so the setter limits it.
	effect->set_predelay_feedback(1.5);
	EXPECT_EQ(effect->get_predelay_feedback(), 0.98f);
}

TEST(AudioEffectPitchShift, ShiftsThePitch) {
	const TestAudio audio;
	const Ref<AudioEffectPitchShift> effect(memnew(AudioEffectPitchShift));
	effect->set_fft_size(AudioEffectPitchShift::FFT_SIZE_1024);
	for (const auto &[scale, oversampling] : { std::pair(1.0f, 4), std::pair(2.0f, 4), std::pair(0.5f, 6), std::pair(1.5f, 1000000) }) {
		SCOPED_TRACE(scale);
		effect->set_pitch_scale(scale);
		effect->set_oversampling(oversampling);
		const Frames output = run(effect, make_tone(6000, 1000));
		// Oversampling stops at 64: the steps are 256, 256, 170 and 16 frames. Nothing can sound
		// before the first step is complete.
		const int step = 1024 / std::min(oversampling, 64);
		EXPECT_TRUE(std::all_of(output.begin(), output.begin() + step, [](const AudioFrame &p_frame) { return p_frame.l == 0; }));
		EXPECT_NE(output[step + 10].l, 0);
		int rises = 0;
		// Counts the upward crossings of zero in 4410 frames, which is 100 ms and so 100 periods
		// of 1000 Hz, times the scale. The start leaves the shifter more than one frame length of
		// 1024 to fill up.
		for (int i = 1590; i < 6000; ++i) {
			rises += output[i - 1].l < 0 && output[i].l >= 0;
		}
		EXPECT_NEAR(rises, 100 * scale, 1);
	}

	Reports reports;
	const Silence silence;
	effect->set_pitch_scale(0);
	effect->set_oversampling(3);
	effect->set_fft_size(AudioEffectPitchShift::FFT_SIZE_MAX);
	EXPECT_EQ(reports.take(),
			"AudioEffectPitchShift::set_pitch_scale: Condition \"p_pitch_scale <= 0.0\" is true.\n"
			"AudioEffectPitchShift::set_oversampling: Condition \"p_oversampling < 4\" is true.\n"
			"AudioEffectPitchShift::set_fft_size: Index p_fft_size = 5 is out of bounds (FFT_SIZE_MAX = 5).");
}

TEST(PitchShifter, SoundsTheSameAfterAWhile) {
	PitchShifter shifter;
	shifter.set_frame_length(256);
	// With the pitch as it was the tone comes out a frame less a step later.
	const int count = 44100 * 2, latency = 256 - 64;
	const Frames input = make_tone(count, 15000);
	Frames output(count);
	// The stride of 2 picks the left samples out of the interleaved frames.
	shifter.shift(1, 4, &input[0].l, &output[0].l, count, 2);
	const auto get_noise = [&](int p_from) {
		// Around the best straight copy, whose phase may differ.
		double sine = 0, cosine = 0, energy = 0;
		// 4410 frames hold exactly 1500 periods of 15000 Hz, so sine and cosine don't mix, and
		// dividing by half the count gives amplitudes. For a pure tone the energy equals the sum
		// of their squares, and what is left over is noise.
		for (int i = p_from; i < p_from + 4410; ++i) {
			const double phase = (i - latency) * 15000.0 * 2 * std::numbers::pi / 44100;
			sine += output[i].l * std::sin(phase) / 2205;
			cosine += output[i].l * std::cos(phase) / 2205;
			energy += output[i].l * output[i].l / 2205;
		}
		return energy - sine * sine - cosine * cosine;
	};
	EXPECT_NEAR(get_noise(count - 4410), get_noise(4410), 1e-5);
}

TEST(AudioEffects, ForgetTheirEchoesWhileTheyAreOff) {
	TestAudio audio;
	AudioServer *server = audio.server;
	const Ref<AudioEffect> effects[] = { memnew(AudioEffectChorus), memnew(AudioEffectDelay), memnew(AudioEffectPitchShift),
		memnew(AudioEffectReverb) };
	// i / 2 picks the effect and i % 2 the way to turn it off: 5 is the pitch shifter, with the
	// whole bus bypassed.
	for (int i = 0; i < 8; ++i) {
		server->add_bus_effect(0, effects[i / 2]);
		const Ref<AudioEffectInstance> instance = server->get_bus_effect_instance(0, 0);
		const std::vector<AudioFrame> sound(8192, AudioFrame(0.5, 0.5)), silence(8192);
		std::vector<AudioFrame> output(8192);
		instance->process(sound.data(), output.data(), 8192);
		if (i % 2) {
			server->set_bus_bypass_effects(0, true);
			server->set_bus_bypass_effects(0, false);
		} else {
			server->set_bus_effect_enabled(0, 0, false);
			server->set_bus_effect_enabled(0, 0, true);
		}
		// The same instance as before. Had it kept its memory, the delay's first echo, due at
		// frame 11025, would sound at frame 2833 of this block.
		instance->process(silence.data(), output.data(), 8192);
		EXPECT_EQ(std::count(output.begin(), output.end(), AudioFrame()), 8192) << i;
		server->remove_bus_effect(0, 0);
	}
}
