/*
 * Lays out bands at fixed centre frequencies and gives them the coefficients of a resonant
 * band-pass. A change of layout or mix rate ends in `recalculate_band_coefficients`, which reads
 * `band` and `mix_rate` together. Processors carry copies of the coefficients, so one made earlier
 * keeps its old tuning until a new one is fetched.
 */
#include "servers/audio/effects/eq.h"

#include "core/base/error_macros.h"

#include <span>

static constexpr double BANDS_6[] = { 32, 100, 320, 1000, 3200, 10000 };
static constexpr double BANDS_8[] = { 32, 72, 192, 512, 1200, 3000, 7500, 16000 };
static constexpr double BANDS_10[] = { 31.25, 62.5, 125, 250, 500, 1000, 2000, 4000, 8000, 16000 };
static constexpr double BANDS_21[] = { 22, 32, 44, 63, 90, 125, 175, 250, 350, 500, 700, 1000, 1400, 2000, 2800, 4000, 5600, 8000, 11000,
	16000, 22000 };
static constexpr double BANDS_31[] = { 20, 25, 31.5, 40, 50, 63, 80, 100, 125, 160, 200, 250, 315, 400, 500, 630, 800, 1000, 1250, 1600,
	2000, 2500, 3150, 4000, 5000, 6300, 8000, 10000, 12500, 16000, 20000 };

// Indexed by `BandLayout`, so the order has to follow that enum.
static constexpr std::span<const double> LAYOUTS[] = { BANDS_6, BANDS_8, BANDS_10, BANDS_21, BANDS_31 };

void EQ::set_mix_rate(float p_mix_rate) {
	mix_rate = p_mix_rate;
	recalculate_band_coefficients();
}

void EQ::set_band_layout(BandLayout p_layout) {
	band.clear();
	// A negative layout becomes a huge unsigned number, so it too leaves no bands.
	if (unsigned(p_layout) < std::size(LAYOUTS)) {
		for (const double frequency : LAYOUTS[p_layout]) {
			band.push_back({ float(frequency) });
		}
	}
	recalculate_band_coefficients();
}

void EQ::recalculate_band_coefficients() {
	const int last = band.size() - 1;
	// In octaves.
	const auto get_distance = [this](int p_band) { return std::log2(double(band[p_band + 1].frequency) / band[p_band].frequency); };
	for (int i = 0; i <= last; ++i) {
		const double frequency = band[i].frequency;
		// The outermost bands take the distance to their one neighbour. For 100 Hz between 32 and
		// 320 the width is (1.64 + 1.68) / 2 = 1.66 octaves, and the lower edge 100 / 2^0.83,
		// rounded to 56.
		const double width = i == 0 ? get_distance(0) : (i == last ? get_distance(i - 1) : (get_distance(i - 1) + get_distance(i)) * 0.5);
		const double lower_edge = Math::round(frequency / std::pow(2.0, width * 0.5));

		// At the edges half of the energy passes.
		const double cosine = std::cos(Math_TAU * frequency / mix_rate);
		const double edge = Math_TAU * lower_edge / mix_rate;
		const double edge_cosine = std::cos(edge), edge_sine = std::sin(edge);
		const double a = 0.5 * cosine * cosine - edge_cosine * cosine + 0.5 - edge_sine * edge_sine;
		const double b = edge_cosine * edge_cosine + 0.5 * cosine * cosine - edge_cosine * cosine - 0.5 + edge_sine * edge_sine;
		const double c = 0.125 * cosine * cosine - 0.25 * edge_cosine * cosine + 0.125 - 0.25 * edge_sine * edge_sine;
		const double discriminant = b * b - 4 * a * c;
		const int roots = a != 0 && discriminant >= 0 ? 2 : 0;
		CONTINUE_IF(roots == 0);
		// As c is a quarter of a, the roots multiply to 1/4. This is the smaller in size, which
		// keeps feedback2_coeff below 1 and the filter stable. 1000 Hz with its edge at 707, at a
		// rate of 44100, gives 0.452: input 0.048, feedback2 0.904, feedback1 1.885.
		const double root = (std::sqrt(discriminant) - b) / (2 * a);

		Band &designed = band.write[i];
		designed.input_coeff = float(2 * ((0.5 - root) * 0.5));
		designed.feedback2_coeff = float(2 * root);
		designed.feedback1_coeff = float(2 * (0.5 + root) * cosine);
	}
}

float EQ::get_band_frequency(int p_band) const {
	FAIL_INDEX_V(p_band, band.size(), 0);
	return band[p_band].frequency;
}

EQ::BandProcess EQ::get_band_processor(int p_band) const {
	BandProcess made;
	FAIL_INDEX_V(p_band, band.size(), made);
	made.input_coeff = band[p_band].input_coeff;
	made.feedback2_coeff = band[p_band].feedback2_coeff;
	made.feedback1_coeff = band[p_band].feedback1_coeff;
	return made;
}
