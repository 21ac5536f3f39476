// What tracks say at a time, and which keys a time has passed.
#include "core/object/class_db.h"
#include "core/variant/variant.h"
#include "scene/animation/animation.h"

// Keys behind the end don't count.
template <typename K>
int Animation::_count_keys_in_range(const Vector<K> &p_keys) const {
	// _find gives the last key at or before a time, or -1 if there is none, so one more is the
	// count. With keys at 0, 0.5 and 1.2 and a length of 1 it finds index 1, which makes two keys.
	// This needs the keys sorted by time.
	return _find(p_keys, length) + 1;
}

// Between keys.

Animation::TransformKey Animation::_interpolate_linear(const TransformKey &p_a, const TransformKey &p_b, float p_c) {
	// Rotations are blended along the sphere, since mixing their four numbers one by one would not
	// keep them unit quaternions.
	return { p_a.location.linear_interpolate(p_b.location, p_c), p_a.rotation.slerp(p_b.rotation, p_c),
		p_a.scale.linear_interpolate(p_b.scale, p_c) };
}

Variant Animation::_interpolate_linear(const Variant &p_a, const Variant &p_b, float p_c) {
	Variant result;
	Variant::interpolate(p_a, p_b, p_c, result);
	return result;
}

Animation::TransformKey Animation::_interpolate_cubic(
		const TransformKey &p_pre, const TransformKey &p_a, const TransformKey &p_b, const TransformKey &p_post, float p_c) {
	return { p_a.location.cubic_interpolate(p_b.location, p_pre.location, p_post.location, p_c),
		p_a.rotation.cubic_slerp(p_b.rotation, p_pre.rotation, p_post.rotation, p_c),
		p_a.scale.cubic_interpolate(p_b.scale, p_pre.scale, p_post.scale, p_c) };
}

Variant Animation::_interpolate_cubic(const Variant &p_pre, const Variant &p_a, const Variant &p_b, const Variant &p_post, float p_c) {
	const auto bit = [](Variant::Type p_type) { return uint32_t(1) << p_type; };
	// Each type sets one bit, so a single set bit means that all four values share a type.
	const uint32_t types = bit(p_pre.get_type()) | bit(p_a.get_type()) | bit(p_b.get_type()) | bit(p_post.get_type());
	// Whole numbers count as real as long as at least one of the four is real. Four INT values go
	// on to the switch and are interpolated linearly.
	if (types == bit(Variant::REAL) || types == (bit(Variant::REAL) | bit(Variant::INT))) {
		const float p0 = p_pre, p1 = p_a, p2 = p_b, p3 = p_post;
		const float c2 = p_c * p_c;
		const float c3 = c2 * p_c;
		// A Catmull-Rom curve that is p1 at 0 and p2 at 1, while p0 and p3 only bend it. For 0, 0,
		// 1, 1 at 0.25 it is 0.5 * (0.25 + 0.1875 - 0.03125), about 0.203, where a straight line
		// gives 0.25.
		return 0.5f * ((p1 * 2) + (-p0 + p2) * p_c + (2 * p0 - 5 * p1 + 4 * p2 - p3) * c2 + (-p0 + 3 * p1 - 3 * p2 + p3) * c3);
	}
	// Clears the lowest set bit; if another one is left, there is a second type.
	if (types & (types - 1)) {
		// Values of several types don't mix.
		return p_a;
	}
	switch (p_a.get_type()) {
		case Variant::VECTOR2: return Vector2(p_a).cubic_interpolate(p_b, p_pre, p_post, p_c);
		case Variant::VECTOR3: return Vector3(p_a).cubic_interpolate(p_b, p_pre, p_post, p_c);
		case Variant::QUAT: return Quat(p_a).cubic_slerp(p_b, p_pre, p_post, p_c);
		case Variant::RECT2: {
			const Rect2 pre = p_pre, a = p_a, b = p_b, post = p_post;
			return Rect2(a.position.cubic_interpolate(b.position, pre.position, post.position, p_c),
					a.size.cubic_interpolate(b.size, pre.size, post.size, p_c));
		}
		case Variant::AABB: {
			const AABB pre = p_pre, a = p_a, b = p_b, post = p_post;
			return AABB(a.position.cubic_interpolate(b.position, pre.position, post.position, p_c),
					a.size.cubic_interpolate(b.size, pre.size, post.size, p_c));
		}
		default: return _interpolate_linear(p_a, p_b, p_c);
	}
}

// Finds the key before the time and the one after it, turns the time into a share c of the way
// between them and blends by that. r_ok becomes false, with a default value returned, if no key is
// in range or if an animation that doesn't loop hasn't reached its first key.
template <typename T>
T Animation::_interpolate(
		const Vector<TKey<T>> &p_keys, float p_time, InterpolationType p_interpolation, bool p_loop_wrap, bool &r_ok) const {
	const int count = _count_keys_in_range(p_keys);
	r_ok = count > 0;
	if (!r_ok) {
		return T();
	}
	const TKey<T> *keys = p_keys.ptr();
	// A lone key holds for all times, even those before it. Format 1 goes on, as a second key may
	// lie behind the end.
	if (count == 1 && import_file_format != 1) {
		return keys[0].value;
	}

	int idx = _find(p_keys, p_time);
	int next = 0;
	float span = 0;
	float offset = 0;
	// A foreign file may have its last key just behind the end.
	const bool has_next = idx + 1 < count || (import_file_format == 1 && idx + 1 == count && idx + 1 < p_keys.size());
	if (idx >= 0 && has_next) {
		next = idx + 1;
		span = keys[next].time - keys[idx].time;
		offset = p_time - keys[idx].time;
	} else if (loop && p_loop_wrap) {
		if (idx >= 0) {
			// The way from the last key over the end to the first. With a length of 1 and keys at
			// 0.2 and 0.8, time 0.9 gives a span of 0.4 and an offset of 0.1, so c is 0.25.
			span = length - keys[idx].time + keys[0].time;
			offset = p_time - keys[idx].time;
		} else {
			// Before the first key, the way began at the last key of the round before. In the same
			// example time 0.1 gives an end of 0.2, a span of 0.4 and an offset of 0.3, so c is
			// 0.75.
			idx = count - 1;
			const float end = MAX(length - keys[idx].time, 0.0f);
			span = end + keys[0].time;
			offset = end + p_time;
		}
	} else if (idx >= 0) {
		// Equal indices make the key's value hold, with no span to divide by.
		next = idx;
	} else if (loop) {
		// Without wrapping, a loop shows its first key from the start on; next is 0 already.
		idx = 0;
	} else {
		r_ok = false;
		return T();
	}

	const float transition = keys[idx].transition;
	if (transition == 0 || idx == next) {
		return keys[idx].value;
	}
	// Keys at practically the same time would mean dividing by almost zero, so the earlier one
	// counts.
	float c = std::abs(double(span)) < 1.0000000000000002e-10 ? 0 : offset / span;
	if (transition != 1) {
		// The easing is that of the key being left, not of the one ahead.
		c = Math::ease(c, transition);
	}
	switch (p_interpolation) {
		case INTERPOLATION_LINEAR: return _interpolate_linear(keys[idx].value, keys[next].value, c);
		case INTERPOLATION_CUBIC: {
			// At either end of the list a key stands in for its missing neighbour, even in a loop:
			// for idx 0, pre is 0 again and not the last key.
			const int pre = MAX(idx - 1, 0);
			const int post = next + 1 < count ? next + 1 : next;
			return _interpolate_cubic(keys[pre].value, keys[idx].value, keys[next].value, keys[post].value, c);
		}
		default: return keys[idx].value;
	}
}

Error Animation::transform_track_interpolate(int p_track, float p_time, Vector3 *r_location, Quat *r_rotation, Vector3 *r_scale) const {
	FAIL_INDEX_V(p_track, tracks.size(), ERR_INVALID_PARAMETER);
	const Track *t = tracks[p_track];
	FAIL_IF_V(t->type != TYPE_TRANSFORM, ERR_INVALID_PARAMETER);
	bool ok;
	const TransformKey key = _interpolate(static_cast<const TransformTrack *>(t)->transforms, p_time, t->interpolation, t->loop_wrap, ok);
	// On failure the caller's values stay untouched.
	if (!ok) {
		return ERR_UNAVAILABLE;
	}
	if (r_location) {
		*r_location = key.location;
	}
	if (r_rotation) {
		*r_rotation = key.rotation;
	}
	if (r_scale) {
		*r_scale = key.scale;
	}
	return OK;
}

Array Animation::_transform_track_interpolate(int p_track, float p_time) const {
	TransformKey key;
	// The error isn't passed on; after a failure the array holds the defaults of the key.
	transform_track_interpolate(p_track, p_time, &key.location, &key.rotation, &key.scale);
	return Array{ key.location, key.rotation, key.scale };
}

Variant Animation::value_track_interpolate(int p_track, float p_time) const {
	FAIL_INDEX_V(p_track, tracks.size(), 0);
	const Track *t = tracks[p_track];
	FAIL_IF_V(t->type != TYPE_VALUE, Variant());
	const ValueTrack *vt = static_cast<const ValueTrack *>(t);
	// The other modes jump from key to key, whatever interpolation the track has.
	const bool is_blended = vt->update_mode == UPDATE_CONTINUOUS || vt->update_mode == UPDATE_CAPTURE;
	bool ok;
	return _interpolate(vt->values, p_time, is_blended ? vt->interpolation : INTERPOLATION_NEAREST, vt->loop_wrap, ok);
}

float Animation::bezier_track_interpolate(int p_track, float p_time) const {
	FAIL_INDEX_V(p_track, tracks.size(), 0);
	const Track *track = tracks[p_track];
	FAIL_IF_V(track->type != TYPE_BEZIER, 0);
	const Vector<TKey<BezierKey>> &keys = static_cast<const BezierTrack *>(track)->values;
	const int count = _count_keys_in_range(keys);
	if (count <= 0) {
		return 0;
	}
	const int idx = _find(keys, p_time);
	if (count == 1 || idx < 0) {
		return keys[0].value.value;
	}
	// This looks at the whole list, not at count, so with two keys in range one behind the end can
	// still be the curve's target.
	if (idx >= keys.size() - 1) {
		return keys[keys.size() - 1].value.value;
	}

	// The curve's point at this time, by halving.
	const TKey<BezierKey> &from = keys[idx];
	const TKey<BezierKey> &to = keys[idx + 1];
	const Vector2 a(0, from.value.value);
	const Vector2 b(to.time - from.time, to.value.value);
	const Vector2 a_control = a + from.value.out_handle;
	const Vector2 b_control = b + to.value.in_handle;
	const auto get_point = [&](float t) {
		const float rest = 1.0 - t;
		return a * (rest * rest * rest) + a_control * (3 * rest * rest * t) + b_control * (3 * rest * t * t) + b * (t * t * t);
	};
	const float time = p_time - from.time;
	// The share t is not the time, so the t whose x is the time is searched for, which needs x to
	// rise with t. With keys a second apart, no handles and time 0.5, the first middle gives x
	// 0.5, which isn't smaller, so high becomes 0.5 and low climbs towards it.
	float low = 0;
	float high = 1;
	// Ten halves leave a thousandth of the way between the keys, which is then taken as straight.
	for (int i = 0; i < 10; ++i) {
		const float middle = (low + high) * 0.5f;
		(get_point(middle).x < time ? low : high) = middle;
	}
	const Vector2 before = get_point(low);
	const Vector2 after = get_point(high);
	// Two keys at one time have nothing between them.
	const float width = after.x - before.x;
	return width == 0 ? before.y : before.y + (after.y - before.y) * ((time - before.x) / width);
}

// Keys that were passed.

template <typename K>
void Animation::_track_get_key_indices_in_range(
		const Vector<K> &p_keys, float p_from, float p_to, bool p_is_value_track, List<int> *r_indices) const {
	// Otherwise p_from belongs to the range and p_to doesn't. A range that starts at the end is
	// not widened, or the last key would be passed again by the step that follows.
	if (p_from != length && p_to == length) {
		// A key at the very end is passed, too.
		p_to = length * (p_is_value_track ? 1.001 : 1.01);
	}
	int last = _find(p_keys, p_to);
	if (last < 0) {
		return;
	}
	// An empty range still finds the value key that lies exactly there; for other tracks it finds
	// nothing.
	if (p_is_value_track && p_from == p_to && p_keys[last].time == p_from) {
		r_indices->push_back(last);
		return;
	}
	// A key at p_to is left to the step that starts there. Keys at 0, 0.5 and 1 in an animation of
	// length 2 give only index 1 for the range from 0.5 to 1.
	if (p_keys[last].time >= p_to) {
		--last;
	}
	int first = _find(p_keys, p_from);
	if (first < 0) {
		first = 0;
	} else if (p_keys[first].time < p_from) {
		++first;
	}
	for (int i = first; i <= last; ++i) {
		r_indices->push_back(i);
	}
}

void Animation::_collect_key_indices(int p_track, float p_time, float p_delta, bool p_is_value_track, List<int> *r_indices) const {
	float from = p_time - p_delta;
	float to = p_time;
	// Playing backwards has a negative delta, but the range search needs its ends in rising order.
	if (from > to) {
		SWAP(from, to);
	}
	_with_keys(tracks[p_track], [&](const auto &p_keys) {
		if (loop) {
			for (float *end : { &from, &to }) {
				// For value tracks the end is the start of the next round, so the length itself
				// becomes 0. Other tracks keep it, so that a step arriving there passes the key at
				// the end.
				if (p_is_value_track || *end < 0 || *end > length) {
					*end = Math::fposmod(*end, length);
				}
			}
			// The step went over the end, so its rest up to there comes first, then the new round
			// from 0.
			if (from > to) {
				_track_get_key_indices_in_range(p_keys, from, length, p_is_value_track, r_indices);
				from = 0;
			}
		} else {
			from = CLAMP(from, 0.0f, length);
			to = CLAMP(to, 0.0f, length);
		}
		_track_get_key_indices_in_range(p_keys, from, to, p_is_value_track, r_indices);
	});
}

void Animation::track_get_passed_keys(int p_track, float p_from, float p_to, float p_delta, List<int> *r_indices) const {
	FAIL_INDEX(p_track, tracks.size());
	Track *t = tracks[p_track];
	const auto get_place = [&](float p_time) {
		const bool is_inside = p_time >= 0 && p_time <= length;
		return is_inside || !loop ? CLAMP(p_time, 0.0f, length) : float(Math::fposmod(p_time, length));
	};
	float from = get_place(p_from);
	float to = get_place(p_to);
	if (p_delta < 0) {
		SWAP(from, to);
	}
	const float way = std::abs(p_delta);
	// A full round or more passes each key once, however many rounds it was.
	if (loop && way >= length) {
		from = to;
	}
	// Equal places can mean standing still or a full round; the way covered tells which.
	const bool is_round = loop && from == to && way > length * 0.5f;
	_with_keys(t, [&](const auto &p_keys) {
		// Empty stretches are skipped here, or a value key lying exactly there would count as
		// passed.
		const auto collect = [&](float p_begin, float p_end) {
			if (p_begin < p_end) {
				_track_get_key_indices_in_range(p_keys, p_begin, p_end, t->type == TYPE_VALUE, r_indices);
			}
		};
		if (is_round || (loop && from > to)) {
			collect(from, length);
			collect(0, to);
		} else {
			collect(from, to);
		}
	});
}

void Animation::value_track_get_key_indices(int p_track, float p_time, float p_delta, List<int> *r_indices) const {
	FAIL_INDEX(p_track, tracks.size());
	const Track *t = tracks[p_track];
	FAIL_IF(t->type != TYPE_VALUE);
	_collect_key_indices(p_track, p_time, p_delta, true, r_indices);
}

void Animation::method_track_get_key_indices(int p_track, float p_time, float p_delta, List<int> *r_indices) const {
	FAIL_INDEX(p_track, tracks.size());
	const Track *t = tracks[p_track];
	FAIL_IF(t->type != TYPE_METHOD);
	_collect_key_indices(p_track, p_time, p_delta, false, r_indices);
}

static PoolIntArray to_pool(const List<int> &p_indices) {
	PoolIntArray pool;
	for (int index : p_indices) {
		pool.push_back(index);
	}
	return pool;
}

PoolIntArray Animation::_value_track_get_key_indices(int p_track, float p_time, float p_delta) const {
	List<int> indices;
	// A wrong track leaves the list empty, and so the returned pool.
	value_track_get_key_indices(p_track, p_time, p_delta, &indices);
	return to_pool(indices);
}

PoolIntArray Animation::_method_track_get_key_indices(int p_track, float p_time, float p_delta) const {
	List<int> indices;
	method_track_get_key_indices(p_track, p_time, p_delta, &indices);
	return to_pool(indices);
}
