// What `Curve2D` and `Curve3D` have in common: points joined by cubic pieces, and the even steps into which the path is baked, so that
// it has a length and can be followed by distance.
//
// Baked points lie `gap` apart, the last one less. Its curve bakes it once, and makes another one after a change.
#pragma once

#include "core/containers/local_vector.h"
#include "core/containers/pool_vector.h"
#include "core/containers/vector.h"
#include "core/math/math_funcs.h"

#include <bit>
#include <limits>

template <typename V>
class BakedPath {
public:
	struct Point {
		// Handles towards the neighbours, relative to the position.
		V in;
		V out;
		V position;
		// In radians about the path's direction; unused in the plane.
		float tilt = 0;
	};

	// A place on the baked path: between the point and the next one.
	struct Place {
		int index = 0;
		float fraction = 0;
	};

private:
	// No interval is smaller, whatever was asked for, and no path has more points.
	static constexpr float SMALLEST_GAP = 0.01f;
	static constexpr float MOST_POINTS = 1 << 20;
	// Pieces are cut in half that often at most, and less often when there are many.
	static constexpr int MOST_STAGES = 16;
	static constexpr int MOST_STAGES_OF_ALL = 21;

	struct Piece {
		V a, a_control, b_control, b;

		Piece(const Point &p_from, const Point &p_to) :
				a(p_from.position), a_control(p_from.position + p_from.out), b_control(p_to.position + p_to.in), b(p_to.position) {}

		V get_point(float t) const {
			const float rest = 1 - t;
			return a * (rest * rest * rest) + a_control * (3 * rest * rest * t) + b_control * (3 * rest * t * t) + b * (t * t * t);
		}
		// At least the length of the piece.
		float get_polygon_length() const { return a.distance_to(a_control) + a_control.distance_to(b_control) + b_control.distance_to(b); }

		void subdivide(LocalVector<V> &r_points, float p_begin, float p_end, int p_depth, int p_max_stages, float p_tolerance) const {
			const float middle = p_begin + (p_end - p_begin) * 0.5f;
			const V point = get_point(middle);
			const V before = (point - get_point(p_begin)).normalized();
			const V after = (get_point(p_end) - point).normalized();
			const bool is_deeper = p_depth < p_max_stages;
			if (is_deeper) {
				subdivide(r_points, p_begin, middle, p_depth + 1, p_max_stages, p_tolerance);
			}
			if (before.dot(after) < p_tolerance) {
				r_points.push_back(point);
			}
			if (is_deeper) {
				subdivide(r_points, middle, p_end, p_depth + 1, p_max_stages, p_tolerance);
			}
		}
	};

	void _add(const V &p_point, float p_tilt) {
		baked_points.push_back(p_point);
		baked_tilts.push_back(p_tilt);
	}

public:
	LocalVector<V> baked_points;
	LocalVector<float> baked_tilts;
	float baked_length = 0;
	float gap = SMALLEST_GAP;

	void bake(const Vector<Point> &p_points, float p_interval) {
		baked_points.clear();
		baked_tilts.clear();
		baked_length = 0;
		if (p_points.empty()) {
			return;
		}
		float longest = 0;
		for (int i = 0; i + 1 < p_points.size(); ++i) {
			longest += Piece(p_points[i], p_points[i + 1]).get_polygon_length();
		}
		V place = p_points[0].position;
		if (!std::isfinite(longest) || !std::isfinite(place.length_squared())) {
			// Points without a place, or beyond all numbers: there is no path.
			_add(V(), 0);
			return;
		}
		_add(place, p_points[0].tilt);
		if (p_points.size() == 1) {
			return;
		}
		// Finite, as lengths are counted in gaps, also in none.
		const float interval = MIN(p_interval, std::numeric_limits<float>::max());
		gap = MAX(interval > SMALLEST_GAP ? interval : SMALLEST_GAP, longest / MOST_POINTS);

		for (int i = 0; i + 1 < p_points.size(); ++i) {
			const Piece piece(p_points[i], p_points[i + 1]);
			float t = 0;
			while (t < 1) {
				const float next = MIN(t + 0.1f, 1.0f);
				if (!(place.distance_to(piece.get_point(next)) > gap)) {
					t = next;
					continue;
				}
				// The last try counts, not the best one: stored offsets of followers were made with it.
				float low = t;
				float high = next;
				float middle = low + (high - low) * 0.5f;
				V found;
				for (int step = 0; step < 10; ++step) {
					found = piece.get_point(middle);
					(place.distance_to(found) > gap ? high : low) = middle;
					middle = low + (high - low) * 0.5f;
				}
				place = found;
				// Where numbers are too coarse for another step.
				t = middle > t ? middle : next;
				_add(place, Math::lerp(p_points[i].tilt, p_points[i + 1].tilt, t));
			}
		}
		const Point &last = p_points[p_points.size() - 1];
		baked_length = (baked_points.size() - 1) * gap + place.distance_to(last.position);
		_add(last.position, last.tilt);
	}

	float get_gap_length(int p_index) const {
		return p_index + 2 < int(baked_points.size()) ? gap : baked_length - (int(baked_points.size()) - 2) * gap;
	}

	// Only when there are baked points.
	Place find_place(float p_offset) const {
		const int count = baked_points.size();
		if (count == 1 || !(p_offset > 0)) {
			return {};
		}
		if (p_offset >= baked_length) {
			return { count - 1, 0 };
		}
		const int index = MIN(int(double(p_offset) / gap), count - 2);
		const float length = get_gap_length(index);
		const float rest = p_offset - double(index) * gap;
		return { index, length > 0 ? CLAMP(rest / length, 0.0f, 1.0f) : 0 };
	}

	V get_point(float p_offset, bool p_cubic) const {
		const int count = baked_points.size();
		const auto [i, fraction] = find_place(p_offset);
		if (i == count - 1) {
			return baked_points[i];
		}
		const V &from = baked_points[i];
		const V &to = baked_points[i + 1];
		if (!p_cubic) {
			return from.linear_interpolate(to, fraction);
		}
		return from.cubic_interpolate(to, baked_points[MAX(i - 1, 0)], baked_points[MIN(i + 2, count - 1)], fraction);
	}

	// The nearest point of the path. There are baked points.
	V find_closest(const V &p_to, float &r_offset) const {
		V nearest = baked_points[0];
		r_offset = 0;
		float shortest = -1;
		for (int i = 0; i + 1 < int(baked_points.size()); ++i) {
			const V &from = baked_points[i];
			const V way = baked_points[i + 1] - from;
			const float square = way.length_squared();
			const float fraction = square > 0 ? CLAMP((p_to - from).dot(way) / square, real_t(0), real_t(1)) : 0;
			const V point = from + way * fraction;
			const float distance = point.distance_squared_to(p_to);
			if (shortest < 0 || distance < shortest) {
				shortest = distance;
				nearest = point;
				r_offset = i * gap + fraction * get_gap_length(i);
			}
		}
		return nearest;
	}

	// A point of the path as it was drawn, not as it is baked. There are points.
	static V interpolate(const Vector<Point> &p_points, int p_index, float p_t) {
		if (p_index < 0) {
			return p_points[0].position;
		}
		if (p_index >= p_points.size() - 1) {
			return p_points[p_points.size() - 1].position;
		}
		return Piece(p_points[p_index], p_points[p_index + 1]).get_point(p_t);
	}

	// More points where the path bends more than the tolerance, in degrees.
	static PoolVector<V> tessellate(const Vector<Point> &p_points, int p_max_stages, float p_tolerance) {
		LocalVector<V> found;
		const float tolerance = Math::cos(Math::deg2rad(p_tolerance));
		const int max_stages = MIN(p_max_stages, MIN(MOST_STAGES, MOST_STAGES_OF_ALL - int(std::bit_width(uint32_t(p_points.size())))));
		for (int i = 0; i < p_points.size(); ++i) {
			if (i > 0) {
				Piece(p_points[i - 1], p_points[i]).subdivide(found, 0, 1, 0, max_stages, tolerance);
			}
			found.push_back(p_points[i].position);
		}
		return to_pool(found);
	}

	template <typename T>
	static PoolVector<T> to_pool(const LocalVector<T> &p_list) {
		PoolVector<T> pool;
		pool.resize(p_list.size());
		std::copy(p_list.begin(), p_list.end(), pool.write().ptr());
		return pool;
	}
};
