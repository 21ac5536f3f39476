/*
 * Checks the filter, resampler, amplifier and panner directly, without an audio server. For the
 * filter, an AudioBiquadFilter holds the settings and a BiquadSection attached to it processes
 * samples; get_response() measures such a pair with a tone. The resampler is written to and read
 * from in turn, with a ramp as input so that its position can be read from the output. The last
 * two tests hand blocks to an effect's instance.
 */
#include "servers/audio/audio_biquad_filter.h"
#include "servers/audio/audio_rb_resampler.h"
#include "servers/audio/effects/audio_effect_amplify.h"
#include "servers/audio/effects/audio_effect_panner.h"
#include "tests/reports.h"

#include <cmath>
#include <gtest/gtest.h>

static AudioBiquadFilter make_filter(
		AudioBiquadFilter::Mode p_mode, float p_cutoff, float p_resonance = 0.5, float p_gain = 1, int p_stages = 1) {
	AudioBiquadFilter filter;
	filter.set_mode(p_mode);
	filter.set_cutoff(p_cutoff);
	filter.set_resonance(p_resonance);
	filter.set_gain(p_gain);
	filter.set_stages(p_stages);
	return filter;
}

// How much of a tone passes once the filter has settled.
static double get_response(const AudioBiquadFilter &p_filter, double p_frequency, int p_count = 44100) {
	BiquadSection section;
	section.attach(&p_filter);
	// Without a number of samples the coefficients apply at once, with no glide.
	section.refresh_coefficients();
	double energy = 0;
	for (int i = 0; i < 2 * p_count; ++i) {
		float sample = float(std::sin(i * p_frequency * 2 * 3.14159265358979 / 44100));
		section.process_sample(sample);
		// The first half only lets the filter settle. A sine of amplitude 1 has a mean square of
		// 0.5, so the factor of 2 under the root makes a tone that passes unchanged give 1.
		energy += i < p_count ? 0 : double(sample) * sample;
	}
	return std::sqrt(energy / p_count * 2);
}

TEST(BiquadFilter, HasTheCoefficientsOfItsMode) {
	using Filter = AudioBiquadFilter;
	BiquadCoefficients got;
	struct {
		Filter::Mode mode;
		float b0, b1, b2;
	} const cases[] = { { Filter::MODE_LOW_PASS, 0.0157382, 0.0314764, 0.0157382 },
		{ Filter::MODE_HIGH_PASS, 0.764834, -1.529668, 0.764834 } };
	for (const auto &test : cases) {
		// The feedback coefficients are added: for the low-pass, 4 * 0.0157382 over 1 - 1.498192 +
		// 0.561145 gives 1, so a constant passes whole. They are the same in both modes; only the
		// b values differ.
		make_filter(test.mode, 2000).compute_coefficients(got);
		EXPECT_NEAR(got.b0, test.b0, 1e-6);
		EXPECT_NEAR(got.b1, test.b1, 1e-6);
		EXPECT_NEAR(got.b2, test.b2, 1e-6);
		EXPECT_NEAR(got.a1, 1.498192, 1e-6);
		EXPECT_NEAR(got.a2, -0.561145, 1e-6);
	}

	// Far below, at, and far above 1000 Hz.
	struct {
		// MODE_BAND_LIMIT takes the resonance as its lower corner, here 500 to 1500 Hz. A shelf
		// reaches the square of its gain, 16 for 4, and the gain itself at the cutoff. A single
		// section is measured, so the filter of 4 stages shows the share of one: 1.741 and 1.320.
		AudioBiquadFilter filter;
		double low, middle, high;
	} const responses[] = {
		{ make_filter(Filter::MODE_LOW_PASS, 1000), 1, 0.5, 0 },
		{ make_filter(Filter::MODE_HIGH_PASS, 1000), 0, 0.5, 1 },
		{ make_filter(Filter::MODE_BAND_PASS, 1000), 0, std::sqrt(2), 0 },
		{ make_filter(Filter::MODE_NOTCH, 1000), 1, 0, 1 },
		{ make_filter(Filter::MODE_PEAK, 1000, 0.5, 1), 1, 1, 1 },
		{ make_filter(Filter::MODE_BAND_LIMIT, 1500, 500), 0, 1, 0 },
		{ make_filter(Filter::MODE_LOW_SHELF, 1000, 1, 4), 16, 4, 1 },
		{ make_filter(Filter::MODE_HIGH_SHELF, 1000, 1, 4), 1, 4, 16 },
		// A fifth root in each of 4 stages.
		{ make_filter(Filter::MODE_LOW_SHELF, 1000, 1, 4, 4), std::pow(16, 0.2), std::pow(4, 0.2), 1 },
	};
	for (const auto &test : responses) {
		const int index = int(&test - responses);
		EXPECT_NEAR(get_response(test.filter, 10), test.low, 0.05) << index;
		EXPECT_NEAR(get_response(test.filter, 1000), test.middle, 0.01) << index;
		EXPECT_NEAR(get_response(test.filter, 20000), test.high, 0.05) << index;
	}
}

TEST(BiquadFilter, StaysCalmWhateverTheSettings) {
	for (const int mode : { 0, 1, 2, 3, 5, 6, 7 }) {
		for (const float cutoff : { -5.0f, 0.0f, 1.0f, 22000.0f, 22562.0f, 1e9f, NAN }) {
			for (const float resonance : { -1.0f, 0.0f, 1.0f, 30000.0f, NAN }) {
				for (const float gain : { -1.0f, 0.0f, 1.0f }) {
					const AudioBiquadFilter filter = make_filter(AudioBiquadFilter::Mode(mode), cutoff, resonance, gain);
					const double response = get_response(filter, 3000, 2000);
					// Written as a comparison that must be true, because NaN < 100 is false and so
					// fails as well.
					EXPECT_TRUE(response < 100) << mode << " " << cutoff << " " << resonance << " " << gain << ": " << response;
				}
			}
		}
	}
}

TEST(BiquadFilter, Glides) {
	AudioBiquadFilter filter = make_filter(AudioBiquadFilter::MODE_LOW_PASS, 500);
	BiquadSection section, target;
	float sample = 1;
	section.refresh_coefficients();
	section.process_sample(sample);
	// With no filter attached a section gives silence.
	EXPECT_EQ(sample, 0);
	section.attach(&filter);
	section.refresh_coefficients();
	filter.set_cutoff(5000);
	// The change is spread over 512 samples, so the loop below has to run just as often to arrive
	// at the new coefficients.
	section.refresh_coefficients(512);
	for (int i = 0; i < 512; ++i) {
		// The section works in place, so the input has to be set to silence again each time.
		sample = 0;
		section.process_sample_interpolated(sample);
	}
	target.attach(&filter);
	target.refresh_coefficients();
	section.attach(&filter);
	for (int i = 0; i < 20; ++i) {
		float glided = i == 0, direct = i == 0;
		section.process_sample(glided);
		target.process_sample(direct);
		EXPECT_NEAR(glided, direct, 1e-4);
	}
}

TEST(RingResampler, ConvertsRates) {
	AudioRBResampler resampler;
	const auto write = [&](int p_from, int p_count, int p_channels) {
		for (int i = 0; i < p_count * p_channels; ++i) {
			// The first channel holds the frame number, the second its negative, and further ones
			// 1000, which would stand out if they reached the output. With 4 channels and p_from
			// 200, index 5 is -201.
			resampler.get_write_buffer()[i] = i % p_channels < 2 ? (p_from + i / p_channels) * (i % p_channels ? -1 : 1) : 1000;
		}
		resampler.write(p_count);
	};
	AudioFrame frames[512];
	EXPECT_FALSE(resampler.mix(frames, 512));

	for (const int channels : { 1, 2, 4, 6 }) {
		ASSERT_EQ(resampler.setup(channels, 48000, 44100, 10, 0), OK);
		// 10 ms at 48000 are 480 frames, which takes a ring of 512. One place stays free, so that
		// a full ring differs from an empty one.
		EXPECT_EQ(resampler.get_writer_space(), 511);
		// Round the ring twice.
		for (int i = 0; i < 5; ++i) {
			write(i * 200, 200, channels);
			// To the last one: what lies behind it is from the round before.
			const int ready = resampler.get_num_of_ready_frames();
			// A frame of output moves 8916 / 8192 = 1.088 frames through the input, the ratio of
			// 48000 to 44100 in steps of 1 / 8192. 200 frames written give about 183.
			EXPECT_NEAR(ready, resampler.get_reader_space() * 8192 / 8916, 1);
			ASSERT_TRUE(resampler.mix(frames, ready));
			for (int j = 1; j < ready; ++j) {
				ASSERT_NEAR(frames[j].l - frames[j - 1].l, 8916 / 8192.0, 0.001) << channels << " " << i << " " << j;
				ASSERT_EQ(frames[j].r, channels > 1 ? -frames[j].l : frames[j].l);
			}
		}
	}

	// What is there fades out.
	ASSERT_EQ(resampler.setup(2, 44100, 44100, 0, 200), OK);
	std::fill_n(resampler.get_write_buffer(), 512, 1);
	// The minimum of 200 frames gives a ring of 256, of which 255 can be filled. The two reads
	// take 101 and leave 154.
	resampler.write(255);
	resampler.mix(frames, 100);
	resampler.mix(frames, 1);
	EXPECT_EQ(resampler.get_reader_space(), 154);
	resampler.mix(frames, 512);
	EXPECT_EQ(frames[0], AudioFrame(1, 1));
	// Asked for more than there is, mix() fades over the 154 frames left, so the middle, 77, is at
	// half the volume, and silence follows.
	EXPECT_NEAR(frames[77].l, 0.5, 0.001);
	EXPECT_EQ(frames[154], AudioFrame());
	EXPECT_EQ(resampler.get_reader_space(), 0);

	Reports reports;
	const Silence silence;
	resampler.write(256);
	EXPECT_EQ(reports.take(), "AudioRBResampler::write: Condition \"p_frames >= rb_len\" is true.");
	EXPECT_EQ(resampler.setup(3, 44100, 44100, 500, 0), ERR_INVALID_PARAMETER);
	EXPECT_EQ(reports.take(),
			"AudioRBResampler::setup: Condition \"p_channels != 1 && p_channels != 2 && p_channels != 4 && p_channels != 6\" is true. "
			"Returned: ERR_INVALID_PARAMETER");
	EXPECT_EQ(resampler.setup(2, 0, 44100, 500, 0), ERR_INVALID_PARAMETER);
	EXPECT_EQ(resampler.setup(2, 44100, 0, 500, 0), ERR_INVALID_PARAMETER);
	EXPECT_EQ(resampler.setup(2, 44100, 44100, 1000000, 0), ERR_INVALID_PARAMETER);
	// Setups that are refused leave the former one in place.
	EXPECT_EQ(resampler.get_channel_count(), 2);
	resampler.clear();
	EXPECT_EQ(resampler.get_channel_count(), 0);
	EXPECT_EQ(resampler.get_writer_space(), 0);
}

TEST(AudioEffects, AmplifyReachesANewVolumeWithinABlock) {
	const Ref<AudioEffectAmplify> effect(memnew(AudioEffectAmplify));
	const Ref<AudioEffectInstance> instance = effect->instance();
	AudioFrame source[1024], result[1024];
	std::fill_n(source, 1024, AudioFrame(1, -0.5));
	effect->set_volume_db(-80);
	instance->process(source, result, 1024);
	// The instance was made at 0 dB and glides from there to the new volume of 0.0001 during the
	// block: frame 512 is halfway, at 0.50005. The next block is constant.
	EXPECT_EQ(result[0], source[0]);
	EXPECT_NEAR(result[512].l, 1 + 512 * (0.0001 - 1) / 1024, 1e-4);
	instance->process(source, result, 1024);
	EXPECT_NEAR(result[0].r, -0.00005, 1e-8);
	EXPECT_EQ(result[0], result[1023]);
	effect->set_volume_db(0);
	// An empty block takes over the new volume as well. A glide from 0.0001 would only be at 0.999
	// in frame 1023 of the next block, yet exactly 1 is expected.
	instance->process(source, result, 0);
	instance->process(source, result, 1024);
	EXPECT_EQ(result[1023], source[0]);
}

TEST(AudioEffects, PannerKeepsTheSum) {
	const Ref<AudioEffectPanner> effect(memnew(AudioEffectPanner));
	const Ref<AudioEffectInstance> instance = effect->instance();
	struct {
		float pan;
		AudioFrame result;
	} const cases[] = { { 0, { 0.5, 0.25 } }, { 1, { 0, 0.75 } }, { -1, { 0.75, 0 } }, { 0.5, { 0.25, 0.5 } }, { 3, { 0, 0.75 } } };
	for (const auto &test : cases) {
		effect->set_pan(test.pan);
		// The setter keeps the value as it is, even 3; the limit applies when sound is processed,
		// where 3 acts like 1.
		EXPECT_EQ(effect->get_pan(), test.pan);
		const AudioFrame source(0.5, 0.25);
		AudioFrame result;
		instance->process(&source, &result, 1);
		// The side panned away from gives up its share to the other: at 0.5 the left keeps 0.25
		// and the right gets 0.25 + 0.25.
		EXPECT_EQ(result, test.result) << test.pan;
	}
}
