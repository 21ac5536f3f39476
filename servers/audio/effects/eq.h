// Designs the bands of a graphic equalizer: filters that run side by side and whose outputs are added up, each band reaching
// halfway to its neighbours. `BandProcess` runs one band over the samples of one channel.
#pragma once

#include "core/containers/vector.h"
#include "servers/audio/audio_math.h"

class EQ {
public:
	enum BandLayout : int {
		BAND_LAYOUT_6,
		BAND_LAYOUT_8,
		BAND_LAYOUT_10,
		BAND_LAYOUT_21,
		BAND_LAYOUT_31,
	};

	struct Band {
		// In Hz.
		float frequency = 0;
		// Of the difference between this input and the one before the last.
		float input_coeff = 0;
		// Of the output before the last, which is subtracted.
		float feedback2_coeff = 0;
		// Of the last output.
		float feedback1_coeff = 0;
	};

	class BandProcess {
		friend class EQ;

		float input_coeff = 0;
		float feedback2_coeff = 0;
		float feedback1_coeff = 0;
		// The last two, the latest first.
		float x1 = 0;
		float x2 = 0;
		float y1 = 0;
		float y2 = 0;

	public:
		ALWAYS_INLINE float process_sample(float p_sample) {
			const float output = input_coeff * (p_sample - x2) + feedback1_coeff * y1 - feedback2_coeff * y2;
			x2 = x1;
			x1 = p_sample;
			y2 = y1;
			y1 = output;
			return output;
		}
		// Once a block, so that a tail that has faded doesn't live on.
		void settle() {
			y1 = AudioMath::settle(y1);
			y2 = AudioMath::settle(y2);
		}
	};

private:
	Vector<Band> band;
	float mix_rate = 44100;

public:
	void set_mix_rate(float p_mix_rate);
	// Bands that can't be designed at the mix rate are reported and stay silent.
	void set_band_layout(BandLayout p_layout);
	void recalculate_band_coefficients();

	int get_band_count() const { return band.size(); }
	float get_band_frequency(int p_band) const;
	// A new one at rest.
	BandProcess get_band_processor(int p_band) const;
};
