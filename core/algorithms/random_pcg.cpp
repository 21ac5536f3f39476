#include "core/algorithms/random_pcg.h"

#include <atomic>
#include <bit>
#include <chrono>
#include <cmath>

// Ready before any other static object asks for it.
constinit PcgGenerator Math::default_rand;

void PcgGenerator::randomize() {
	// Sets apart those that are seeded within one tick of the clock.
	static std::atomic<uint64_t> offset = 0;
	const auto now = std::chrono::steady_clock::now().time_since_epoch();
	const uint64_t ticks = std::chrono::duration_cast<std::chrono::microseconds>(now).count();
	seed((ticks + offset.fetch_add(0x9E3779B97F4A7C15, std::memory_order_relaxed)) * pcg.state + DEFAULT_INC);
}

// `ldexp` without its checks: the exponent is never near the type's limits here.
static double power_of_two(int p_exponent) { return std::bit_cast<double>(uint64_t(1023 + p_exponent) << 52); }

// The first draw picks the power of two by its leading zeros, the next the digits: the highest bit is set as the leading
// digit, the lowest so that ties round evenly.
float PcgGenerator::randf() {
	const uint32_t scale = rand();
	if (scale == 0) {
		return 0;
	}
	const uint32_t digits = rand() | 0x80000001u;
	return float(float(digits) * power_of_two(-32 - std::countl_zero(scale)));
}

double PcgGenerator::randd() {
	const uint32_t scale = rand();
	if (scale == 0) {
		return 0;
	}
	const uint64_t high = rand();
	const uint64_t digits = high << 32 | rand() | 0x8000000000000001u;
	return double(digits) * power_of_two(-64 - std::countl_zero(scale));
}

float PcgGenerator::randfn(float p_mean, float p_deviation) {
	const double angle = randf() * Math_TAU;
	double u = randf();
	while (u == 0) {
		u = randf();
	}
	return float(std::sqrt(-2.0 * std::log(u)) * std::cos(angle) * p_deviation + p_mean);
}

int PcgGenerator::random(int p_from, int p_to) {
	const uint32_t drawn = rand();
	const uint32_t low = uint32_t(MIN(p_from, p_to));
	// 0 when the range is all of the type.
	const uint32_t count = uint32_t(MAX(p_from, p_to)) - low + 1;
	return int(low + (count ? drawn % count : drawn));
}
