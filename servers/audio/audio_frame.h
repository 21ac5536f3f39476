// One stereo frame; full scale is -1 to 1.
#pragma once

// A left and a right sample with arithmetic for each side on its own: a frame acts left on left
// and right on right, a single number acts on both. The compound operators compute, and the plain
// ones apply them to a copy, so their operands stay unchanged. For example, (1, 2) + 3 is (4, 5),
// and (0.5, 1) * (0.5, 0) is (0.25, 0). Which overload a plain operator ends in depends on the
// type of its argument.
struct AudioFrame {
	float l = 0;
	float r = 0;

	constexpr AudioFrame() = default;
	constexpr AudioFrame(float p_l, float p_r) : l(p_l), r(p_r) {}

	constexpr AudioFrame &operator+=(const AudioFrame &p_other) { return *this = { l + p_other.l, r + p_other.r }; }
	constexpr AudioFrame &operator-=(const AudioFrame &p_other) { return *this = { l - p_other.l, r - p_other.r }; }
	constexpr AudioFrame &operator*=(const AudioFrame &p_other) { return *this = { l * p_other.l, r * p_other.r }; }
	constexpr AudioFrame &operator/=(const AudioFrame &p_other) { return *this = { l / p_other.l, r / p_other.r }; }
	constexpr AudioFrame &operator+=(float p_value) { return *this += AudioFrame(p_value, p_value); }
	constexpr AudioFrame &operator-=(float p_value) { return *this -= AudioFrame(p_value, p_value); }
	constexpr AudioFrame &operator*=(float p_value) { return *this *= AudioFrame(p_value, p_value); }
	constexpr AudioFrame &operator/=(float p_value) { return *this /= AudioFrame(p_value, p_value); }

	template <typename T>
	constexpr AudioFrame operator+(const T &p_value) const {
		return AudioFrame(*this) += p_value;
	}
	template <typename T>
	constexpr AudioFrame operator-(const T &p_value) const {
		return AudioFrame(*this) -= p_value;
	}
	template <typename T>
	constexpr AudioFrame operator*(const T &p_value) const {
		return AudioFrame(*this) *= p_value;
	}
	template <typename T>
	constexpr AudioFrame operator/(const T &p_value) const {
		return AudioFrame(*this) /= p_value;
	}
	constexpr bool operator==(const AudioFrame &p_other) const = default;
};
