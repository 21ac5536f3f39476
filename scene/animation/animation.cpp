// Tracks and their keys.
#include "scene/animation/animation.h"

#include "core/containers/local_vector.h"
#include "core/object/class_db.h"
#include "scene/tree/scene_string_names.h"

// The key must be there, whatever the track's kind. Reports name the list that was looked at.
#define CHECK_KEY(m_index, m_value, m_bezier, m_audio, m_animation)                                                                        \
	switch (t->type) {                                                                                                                     \
		case TYPE_VALUE: {                                                                                                                 \
			const ValueTrack *vt = static_cast<const ValueTrack *>(t);                                                                     \
			FAIL_INDEX_V(m_index, vt->values.size(), m_value);                                                                             \
			break;                                                                                                                         \
		}                                                                                                                                  \
		case TYPE_TRANSFORM: {                                                                                                             \
			const TransformTrack *tt = static_cast<const TransformTrack *>(t);                                                             \
			FAIL_INDEX_V(m_index, tt->transforms.size(), m_value);                                                                         \
			break;                                                                                                                         \
		}                                                                                                                                  \
		case TYPE_METHOD: {                                                                                                                \
			const MethodTrack *mt = static_cast<const MethodTrack *>(t);                                                                   \
			FAIL_INDEX_V(m_index, mt->methods.size(), m_value);                                                                            \
			break;                                                                                                                         \
		}                                                                                                                                  \
		case TYPE_BEZIER: {                                                                                                                \
			const BezierTrack *m_bezier = static_cast<const BezierTrack *>(t);                                                             \
			FAIL_INDEX_V(m_index, m_bezier->values.size(), m_value);                                                                       \
			break;                                                                                                                         \
		}                                                                                                                                  \
		case TYPE_AUDIO: {                                                                                                                 \
			const AudioTrack *m_audio = static_cast<const AudioTrack *>(t);                                                                \
			FAIL_INDEX_V(m_index, m_audio->values.size(), m_value);                                                                        \
			break;                                                                                                                         \
		}                                                                                                                                  \
		case TYPE_ANIMATION: {                                                                                                             \
			const AnimationTrack *m_animation = static_cast<const AnimationTrack *>(t);                                                    \
			FAIL_INDEX_V(m_index, m_animation->values.size(), m_value);                                                                    \
			break;                                                                                                                         \
		}                                                                                                                                  \
	}

// The animation owns its tracks through plain pointers, so whatever drops one from the list has to
// delete it too, as `remove_track` and `clear` do.
Animation::~Animation() {
	for (Track *track : tracks) {
		memdelete(track);
	}
}

// For changes to the list of tracks, their order or their paths, which listeners of
// `tracks_changed` need to know of. Edits of keys and of the other settings send at most the plain
// change signal.
void Animation::_changed_tracks() {
	emit_changed();
	emit_signal(SceneStringNames::get_singleton()->tracks_changed);
}

// The list of tracks.

int Animation::add_track(TrackType p_type, int p_at_position) {
	// A negative position, or one past the end, appends. With 3 tracks, -1, 3 and 9 all become 3,
	// while 1 stays 1 and moves the later tracks up by one.
	const int position = p_at_position < 0 || p_at_position >= tracks.size() ? tracks.size() : p_at_position;
	Track *track = nullptr;
	switch (p_type) {
		case TYPE_VALUE: track = memnew(ValueTrack); break;
		case TYPE_TRANSFORM: track = memnew(TransformTrack); break;
		case TYPE_METHOD: track = memnew(MethodTrack); break;
		case TYPE_BEZIER: track = memnew(BezierTrack); break;
		case TYPE_AUDIO: track = memnew(AudioTrack); break;
		case TYPE_ANIMATION: track = memnew(AnimationTrack); break;
	}
	// Null when the number given is none of the kinds above, which can happen since an enum
	// parameter may hold other values.
	if (track) {
		tracks.insert(position, track);
	} else {
		PRINT_ERROR("Unknown track type");
	}
	_changed_tracks();
	return position;
}

void Animation::remove_track(int p_track) {
	FAIL_INDEX(p_track, tracks.size());
	// The pointer has to be deleted while the list still has it. The signals wait until it is out
	// of the list as well, so that no listener meets a deleted track.
	memdelete(std::as_const(tracks)[p_track]);
	tracks.remove(p_track);
	_changed_tracks();
}

// Puts length and loop back to 1 and off as well, but leaves `step` as it was.
void Animation::clear() {
	for (Track *track : tracks) {
		memdelete(track);
	}
	tracks.clear();
	loop = false;
	length = 1;
	_changed_tracks();
}

// Up means towards the higher index. Of three tracks, 0 changes places with 1, while 2 is the last
// and stays. The signals go out even when nothing moved.
void Animation::track_move_up(int p_track) {
	if (p_track >= 0 && p_track < tracks.size() - 1) {
		SWAP(tracks.write[p_track], tracks.write[p_track + 1]);
	}
	_changed_tracks();
}

// The mirror of `track_move_up`: towards index 0, where the first track stays put.
void Animation::track_move_down(int p_track) {
	if (p_track > 0 && p_track < tracks.size()) {
		SWAP(tracks.write[p_track], tracks.write[p_track - 1]);
	}
	_changed_tracks();
}

void Animation::track_move_to(int p_track, int p_to_index) {
	FAIL_INDEX(p_track, tracks.size());
	// The target is a gap between tracks rather than a track, so it may equal the number of
	// tracks, which means after the last one.
	FAIL_INDEX(p_to_index, tracks.size() + 1);
	// The gaps just before and just after the track are where it already is. Nothing changes, so
	// nothing is announced.
	if (p_to_index == p_track || p_to_index == p_track + 1) {
		return;
	}
	Track *track = tracks[p_track];
	tracks.remove(p_track);
	// Taking the track out moves those behind it down by one. In A, B, C, D, moving 0 to gap 3
	// leaves B, C, D and inserts at 2, which gives B, C, A, D: still right before D, as asked.
	tracks.insert(p_to_index > p_track ? p_to_index - 1 : p_to_index, track);
	_changed_tracks();
}

void Animation::track_swap(int p_track, int p_with_track) {
	FAIL_INDEX(p_track, tracks.size());
	FAIL_INDEX(p_with_track, tracks.size());
	if (p_track != p_with_track) {
		SWAP(tracks.write[p_track], tracks.write[p_with_track]);
		_changed_tracks();
	}
}

// Compares paths one by one from the start, so of several tracks with the same path the lowest
// index wins. -1 means that there is none.
int Animation::find_track(const NodePath &p_path) const {
	for (int i = 0; i < tracks.size(); ++i) {
		if (tracks[i]->path == p_path) {
			return i;
		}
	}
	return -1;
}

// Appends a copy of the track to the other animation, which may also be this one. Everything is
// read out before the first change, since listeners run between the steps and could alter or
// delete the source track.
void Animation::copy_track(int p_track, Ref<Animation> p_to_animation) {
	FAIL_IF(p_to_animation.is_null());
	FAIL_INDEX(p_track, get_track_count());
	// Each step is announced, and who hears of it may change either animation. Of the track itself, only what all kinds have is copied.
	const Track from = *tracks[p_track];
	// Only value tracks have an update mode, and asking another kind for it would be reported as
	// an error. The constant is not used for them later on.
	const UpdateMode update_mode = from.type == TYPE_VALUE ? value_track_get_update_mode(p_track) : UPDATE_CONTINUOUS;
	LocalVector<TKey<Variant>> keys;
	// Values travel in the general form that `track_get_key_value` gives and `track_insert_key`
	// takes. The two have to agree for each kind of track, or copies lose data.
	for (int i = 0; i < track_get_key_count(p_track); ++i) {
		keys.push_back({ { track_get_key_transition(p_track, i), track_get_key_time(p_track, i) }, track_get_key_value(p_track, i) });
	}

	// The new track goes to the end, so the count before adding it is its index.
	const int copy = p_to_animation->get_track_count();
	p_to_animation->add_track(from.type);
	p_to_animation->track_set_path(copy, from.path);
	p_to_animation->track_set_imported(copy, from.imported);
	p_to_animation->track_set_enabled(copy, from.enabled);
	p_to_animation->track_set_interpolation_type(copy, from.interpolation);
	p_to_animation->track_set_interpolation_loop_wrap(copy, from.loop_wrap);
	if (from.type == TYPE_VALUE) {
		p_to_animation->value_track_set_update_mode(copy, update_mode);
	}
	for (const TKey<Variant> &key : keys) {
		p_to_animation->track_insert_key(copy, key.time, key.value, key.transition);
	}
}

// Settings.

void Animation::set_length(float p_length) {
	// Keeps the length above zero: 0 or a negative value becomes 0.001.
	length = MAX(p_length, 0.001f);
	emit_changed();
}

void Animation::set_loop(bool p_enabled) {
	loop = p_enabled;
	emit_changed();
}

void Animation::set_step(float p_step) {
	step = p_step;
	emit_changed();
}

Animation::TrackType Animation::track_get_type(int p_track) const {
	// A bad index is answered with TYPE_TRANSFORM, which is also a real answer, so callers can't
	// tell a failure by the result.
	FAIL_INDEX_V(p_track, tracks.size(), TYPE_TRANSFORM);
	return tracks[p_track]->type;
}

void Animation::track_set_path(int p_track, const NodePath &p_path) {
	FAIL_INDEX(p_track, tracks.size());
	tracks[p_track]->path = p_path;
	_changed_tracks();
}

NodePath Animation::track_get_path(int p_track) const {
	FAIL_INDEX_V(p_track, tracks.size(), NodePath());
	return tracks[p_track]->path;
}

void Animation::track_set_interpolation_type(int p_track, InterpolationType p_interp) {
	FAIL_INDEX(p_track, tracks.size());
	// Accepts 0 to 2; a number from outside the enum is refused before it is stored.
	FAIL_INDEX(p_interp, 3);
	tracks[p_track]->interpolation = p_interp;
	emit_changed();
}

Animation::InterpolationType Animation::track_get_interpolation_type(int p_track) const {
	FAIL_INDEX_V(p_track, tracks.size(), INTERPOLATION_NEAREST);
	return tracks[p_track]->interpolation;
}

void Animation::track_set_interpolation_loop_wrap(int p_track, bool p_enable) {
	FAIL_INDEX(p_track, tracks.size());
	tracks[p_track]->loop_wrap = p_enable;
	emit_changed();
}

bool Animation::track_get_interpolation_loop_wrap(int p_track) const {
	FAIL_INDEX_V(p_track, tracks.size(), false);
	return tracks[p_track]->loop_wrap;
}

void Animation::track_set_imported(int p_track, bool p_imported) {
	FAIL_INDEX(p_track, tracks.size());
	// A mark on the track that is changed without a signal.
	tracks[p_track]->imported = p_imported;
}

bool Animation::track_is_imported(int p_track) const {
	FAIL_INDEX_V(p_track, tracks.size(), false);
	return tracks[p_track]->imported;
}

void Animation::track_set_enabled(int p_track, bool p_enabled) {
	FAIL_INDEX(p_track, tracks.size());
	tracks[p_track]->enabled = p_enabled;
	emit_changed();
}

bool Animation::track_is_enabled(int p_track) const {
	FAIL_INDEX_V(p_track, tracks.size(), false);
	return tracks[p_track]->enabled;
}

void Animation::value_track_set_update_mode(int p_track, UpdateMode p_mode) {
	FAIL_INDEX(p_track, tracks.size());
	Track *t = tracks[p_track];
	// `static_cast` checks nothing at run time, so the kind has to be known before the cast. The
	// methods below that serve a single kind follow the same order: index, kind, cast.
	FAIL_IF(t->type != TYPE_VALUE);
	FAIL_INDEX((int)p_mode, 4);
	static_cast<ValueTrack *>(t)->update_mode = p_mode;
}

Animation::UpdateMode Animation::value_track_get_update_mode(int p_track) const {
	FAIL_INDEX_V(p_track, tracks.size(), UPDATE_CONTINUOUS);
	const Track *t = tracks[p_track];
	FAIL_IF_V(t->type != TYPE_VALUE, UPDATE_CONTINUOUS);
	return static_cast<const ValueTrack *>(t)->update_mode;
}

// Keys of any kind.

void Animation::track_insert_key(int p_track, float p_time, const Variant &p_key, float p_transition) {
	FAIL_INDEX(p_track, tracks.size());
	Track *t = tracks[p_track];
	// Each kind expects its value in its own form: a dictionary for transforms, method calls and
	// audio, an array of five numbers for Bezier keys, and the bare value for the rest. A value
	// that fails a check returns from the whole method, so no key is added and no change is
	// announced.
	switch (t->type) {
		case TYPE_VALUE: {
			_insert_key(p_time, static_cast<ValueTrack *>(t)->values, { { p_transition, p_time }, p_key });
			break;
		}
		case TYPE_TRANSFORM: {
			const Dictionary d = p_key;
			// Entries that are left out take these defaults, so a dictionary with just a location
			// still makes a key.
			const Vector3 location = d.get("location", Vector3());
			const Quat rotation = d.get("rotation", Quat());
			const Vector3 scale = d.get("scale", Vector3());
			// The inner call adds the key with a transition of 1 and returns its index, which the
			// outer one needs to set the real transition. Each of them announces a change, and so
			// does the end of this method, which makes three for one key.
			track_set_key_transition(p_track, transform_track_insert_key(p_track, p_time, location, rotation, scale), p_transition);
			break;
		}
		case TYPE_METHOD: {
			FAIL_IF(p_key.get_type() != Variant::DICTIONARY);
			Dictionary d = p_key;
			// Both entries are needed, and the method's name has to be a string. All of this is
			// checked before the key is built.
			FAIL_IF(!d.has("method") || d["method"].get_type() != Variant::STRING);
			FAIL_IF(!d.has("args") || !d["args"].is_array());
			MethodKey key;
			key.transition = p_transition;
			key.time = p_time;
			key.method = d["method"];
			const Array arguments = d["args"];
			for (const Variant &argument : arguments) {
				key.params.push_back(argument);
			}
			_insert_key(p_time, static_cast<MethodTrack *>(t)->methods, key);
			break;
		}
		case TYPE_BEZIER: {
			const Array arr = p_key;
			// The order is value, in handle x and y, out handle x and y. So [2, -0.1, 0, 0.3, 1]
			// is a key of value 2 with handles (-0.1, 0) and (0.3, 1).
			FAIL_IF(arr.size() != 5);
			_insert_key(p_time, static_cast<BezierTrack *>(t)->values,
					{ { 1, p_time }, BezierKey{ Vector2(arr[1], arr[2]), Vector2(arr[3], arr[4]), arr[0] } });
			break;
		}
		case TYPE_AUDIO: {
			Dictionary k = p_key;
			FAIL_IF(!k.has("start_offset"));
			FAIL_IF(!k.has("end_offset"));
			FAIL_IF(!k.has("stream"));
			// Like Bezier and animation keys, audio keys are stored with a transition of 1,
			// whatever was passed in. `track_get_key_transition` answers 1 for these kinds too.
			_insert_key(p_time, static_cast<AudioTrack *>(t)->values,
					{ { 1, p_time }, AudioKey{ k["stream"], k["start_offset"], k["end_offset"] } });
			break;
		}
		case TYPE_ANIMATION: {
			_insert_key(p_time, static_cast<AnimationTrack *>(t)->values, { { 1, p_time }, p_key });
			break;
		}
	}
	emit_changed();
}

void Animation::track_remove_key(int p_track, int p_idx) {
	FAIL_INDEX(p_track, tracks.size());
	Track *t = tracks[p_track];
	// The macro looks at a local variable that must be called `t`. Its second argument is what it
	// returns on failure; left empty, it makes a plain `return` for a method without a result.
	CHECK_KEY(p_idx, , bz, ad, an)
	_with_keys(t, [&](auto &r_keys) { r_keys.remove(p_idx); });
	emit_changed();
}

void Animation::track_remove_key_at_position(int p_track, float p_pos) {
	// Only a key at exactly this time is removed. One close by isn't taken instead; the call fails
	// and the animation stays as it was.
	const int idx = track_find_key(p_track, p_pos, true);
	FAIL_IF(idx < 0);
	track_remove_key(p_track, idx);
}

// Changes a key in place and leaves its time and transition alone, so its index stays valid. The
// value has the same form as in `track_insert_key`.
void Animation::track_set_key_value(int p_track, int p_key_idx, const Variant &p_value) {
	FAIL_INDEX(p_track, tracks.size());
	Track *t = tracks[p_track];
	CHECK_KEY(p_key_idx, , bt, at, at)
	switch (t->type) {
		case TYPE_VALUE: static_cast<ValueTrack *>(t)->values.write[p_key_idx].value = p_value; break;
		case TYPE_TRANSFORM: {
			TransformKey &key = static_cast<TransformTrack *>(t)->transforms.write[p_key_idx].value;
			const Dictionary d = p_value;
			// Entries that are left out keep what the key has, unlike on insertion, where fixed
			// defaults fill in. A dictionary with just a scale changes just the scale.
			key.location = d.get("location", key.location);
			key.rotation = d.get("rotation", key.rotation);
			key.scale = d.get("scale", key.scale);
			break;
		}
		case TYPE_METHOD: {
			MethodKey &key = static_cast<MethodTrack *>(t)->methods.write[p_key_idx];
			Dictionary d = p_value;
			// Either entry may be missing and then stays as it is. Arguments are replaced as a
			// whole: with two arguments before and one given, the key ends up with one.
			if (d.has("method")) {
				key.method = d["method"];
			}
			if (d.has("args")) {
				const Array arguments = d["args"];
				key.params.clear();
				for (const Variant &argument : arguments) {
					key.params.push_back(argument);
				}
			}
			break;
		}
		case TYPE_BEZIER: {
			const Array arr = p_value;
			// A wrong size returns before the key is touched, and no change is announced. The
			// audio checks below do the same.
			FAIL_IF(arr.size() != 5);
			static_cast<BezierTrack *>(t)->values.write[p_key_idx].value = { Vector2(arr[1], arr[2]), Vector2(arr[3], arr[4]), arr[0] };
			break;
		}
		case TYPE_AUDIO: {
			Dictionary k = p_value;
			FAIL_IF(!k.has("start_offset"));
			FAIL_IF(!k.has("end_offset"));
			FAIL_IF(!k.has("stream"));
			static_cast<AudioTrack *>(t)->values.write[p_key_idx].value = { k["stream"], k["start_offset"], k["end_offset"] };
			break;
		}
		case TYPE_ANIMATION: static_cast<AnimationTrack *>(t)->values.write[p_key_idx].value = p_value; break;
	}
	emit_changed();
}

// Packs a key into the general form that `track_insert_key` and `track_set_key_value` read,
// without its time and transition, which have getters of their own.
Variant Animation::track_get_key_value(int p_track, int p_key_idx) const {
	FAIL_INDEX_V(p_track, tracks.size(), Variant());
	const Track *t = tracks[p_track];
	CHECK_KEY(p_key_idx, Variant(), bt, at, at)
	switch (t->type) {
		case TYPE_VALUE: return static_cast<const ValueTrack *>(t)->values[p_key_idx].value;
		case TYPE_TRANSFORM: {
			const TransformKey &key = static_cast<const TransformTrack *>(t)->transforms[p_key_idx].value;
			Dictionary d;
			d["location"] = key.location;
			d["rotation"] = key.rotation;
			d["scale"] = key.scale;
			return d;
		}
		case TYPE_METHOD: {
			const MethodKey &key = static_cast<const MethodTrack *>(t)->methods[p_key_idx];
			Array arguments;
			for (const Variant &argument : key.params) {
				arguments.push_back(argument);
			}
			Dictionary d;
			d["method"] = key.method;
			d["args"] = arguments;
			return d;
		}
		case TYPE_BEZIER: {
			const BezierKey &key = static_cast<const BezierTrack *>(t)->values[p_key_idx].value;
			// The order has to match the indices that are read when a key is inserted or set.
			return Array{ key.value, key.in_handle.x, key.in_handle.y, key.out_handle.x, key.out_handle.y };
		}
		case TYPE_AUDIO: {
			const AudioKey &key = static_cast<const AudioTrack *>(t)->values[p_key_idx].value;
			Dictionary k;
			k["start_offset"] = key.start_offset;
			k["end_offset"] = key.end_offset;
			k["stream"] = key.stream;
			return k;
		}
		case TYPE_ANIMATION: return static_cast<const AnimationTrack *>(t)->values[p_key_idx].value;
	}
	return Variant();
}

// The key is taken out and inserted again rather than given a new time in place, because its
// position in the list depends on its time. Its index may change: with keys at 0, 1 and 2, moving
// the first to 1.5 makes it the second.
void Animation::track_set_key_time(int p_track, int p_key_idx, float p_time) {
	FAIL_INDEX(p_track, tracks.size());
	Track *t = tracks[p_track];
	CHECK_KEY(p_key_idx, , bt, at, at)
	_with_keys(t, [&](auto &r_keys) {
		// A copy, not a reference, as the entry it comes from is removed two lines below.
		auto key = std::as_const(r_keys)[p_key_idx];
		key.time = p_time;
		r_keys.remove(p_key_idx);
		_insert_key(p_time, r_keys, key);
	});
}

float Animation::track_get_key_time(int p_track, int p_key_idx) const {
	FAIL_INDEX_V(p_track, tracks.size(), -1);
	Track *t = tracks[p_track];
	CHECK_KEY(p_key_idx, -1, bt, at, at)
	return _with_keys(t, [&](const auto &p_keys) { return p_keys[p_key_idx].time; });
}

void Animation::track_set_key_transition(int p_track, int p_key_idx, float p_transition) {
	FAIL_INDEX(p_track, tracks.size());
	Track *t = tracks[p_track];
	// Relies on the order of the enum: the kinds up to TYPE_METHOD keep a transition for each key.
	// For the later ones the value is dropped without an error, and the change signal is still
	// sent.
	if (t->type <= TYPE_METHOD) {
		CHECK_KEY(p_key_idx, , bt, at, at)
		_with_keys(t, [&](auto &r_keys) { r_keys.write[p_key_idx].transition = p_transition; });
	}
	emit_changed();
}

float Animation::track_get_key_transition(int p_track, int p_key_idx) const {
	FAIL_INDEX_V(p_track, tracks.size(), -1);
	Track *t = tracks[p_track];
	// Kinds without transitions answer 1 before the key's index is looked at. The value -1 stands
	// for a bad track, or for a bad key of the other kinds.
	if (t->type > TYPE_METHOD) {
		return 1;
	}
	CHECK_KEY(p_key_idx, -1, bt, at, at)
	return _with_keys(t, [&](const auto &p_keys) { return p_keys[p_key_idx].transition; });
}

int Animation::track_get_key_count(int p_track) const {
	FAIL_INDEX_V(p_track, tracks.size(), -1);
	return _with_keys(tracks[p_track], [](const auto &p_keys) { return p_keys.size(); });
}

int Animation::track_find_key(int p_track, float p_time, bool p_exact) const {
	FAIL_INDEX_V(p_track, tracks.size(), -1);
	// `_with_keys` hands over the list that belongs to the track's kind. The generic lambda is
	// compiled for each key type, so one body serves them all.
	return _with_keys(tracks[p_track], [&](const auto &p_keys) {
		const int k = _find(p_keys, p_time);
		// An exact search compares the times with no tolerance. If `_find` settles on a key at 0.4
		// for a time of 0.5, an exact search gives -1 and a loose one gives that key's index.
		return k < 0 || (p_exact && p_keys[k].time != p_time) ? -1 : k;
	});
}

// Keys of one kind.

int Animation::transform_track_insert_key(
		int p_track, float p_time, const Vector3 &p_location, const Quat &p_rotation, const Vector3 &p_scale) {
	FAIL_INDEX_V(p_track, tracks.size(), -1);
	Track *t = tracks[p_track];
	FAIL_IF_V(t->type != TYPE_TRANSFORM, -1);
	// The key's place follows from its time, so the index is returned for callers that go on to
	// change the key, as `track_insert_key` does. The transition starts at 1.
	const int index = _insert_key(
			p_time, static_cast<TransformTrack *>(t)->transforms, { { 1, p_time }, TransformKey{ p_location, p_rotation, p_scale } });
	emit_changed();
	return index;
}

Error Animation::transform_track_get_key(int p_track, int p_key, Vector3 *r_location, Quat *r_rotation, Vector3 *r_scale) const {
	FAIL_INDEX_V(p_track, tracks.size(), ERR_INVALID_PARAMETER);
	const Track *t = tracks[p_track];
	FAIL_IF_V(t->type != TYPE_TRANSFORM, ERR_INVALID_PARAMETER);
	const TransformTrack *tt = static_cast<const TransformTrack *>(t);
	FAIL_INDEX_V(p_key, tt->transforms.size(), ERR_INVALID_PARAMETER);
	const TransformKey &key = tt->transforms[p_key].value;
	// Each output may be null when the caller doesn't want that part. On an error none of them is
	// written, so the result has to be checked before they are used.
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

// An empty name is returned for a bad index and for a track of another kind.
StringName Animation::method_track_get_name(int p_track, int p_key_idx) const {
	FAIL_INDEX_V(p_track, tracks.size(), StringName());
	const Track *t = tracks[p_track];
	FAIL_IF_V(t->type != TYPE_METHOD, StringName());
	const MethodTrack *pm = static_cast<const MethodTrack *>(t);
	FAIL_INDEX_V(p_key_idx, pm->methods.size(), StringName());
	return pm->methods[p_key_idx].method;
}

Vector<Variant> Animation::method_track_get_params(int p_track, int p_key_idx) const {
	FAIL_INDEX_V(p_track, tracks.size(), Vector<Variant>());
	const Track *t = tracks[p_track];
	FAIL_IF_V(t->type != TYPE_METHOD, Vector<Variant>());
	const MethodTrack *pm = static_cast<const MethodTrack *>(t);
	FAIL_INDEX_V(p_key_idx, pm->methods.size(), Vector<Variant>());
	return pm->methods[p_key_idx].params;
}

int Animation::bezier_track_insert_key(int p_track, float p_time, float p_value, const Vector2 &p_in_handle, const Vector2 &p_out_handle) {
	FAIL_INDEX_V(p_track, tracks.size(), -1);
	Track *t = tracks[p_track];
	FAIL_IF_V(t->type != TYPE_BEZIER, -1);
	// Keeps the in handle at or before the key in time and the out handle at or after it. An in
	// handle of (0.3, 1) becomes (0, 1), and an out handle of (-0.2, 1) becomes (0, 1); the
	// heights are left alone. The zero is cast so that both arguments have the type of the
	// coordinate.
	const BezierKey key{ Vector2(MIN(p_in_handle.x, real_t(0)), p_in_handle.y), Vector2(MAX(p_out_handle.x, real_t(0)), p_out_handle.y),
		p_value };
	const int index = _insert_key(p_time, static_cast<BezierTrack *>(t)->values, { { 1, p_time }, key });
	emit_changed();
	return index;
}

// The key of a track that must be of this kind, as `key`.
#define FIND_KEY(m_kind, m_class, m_name, m_index, m_value)                                                                                \
	FAIL_INDEX_V(p_track, tracks.size(), m_value);                                                                                         \
	Track *t = tracks[p_track];                                                                                                            \
	FAIL_IF_V(t->type != m_kind, m_value);                                                                                                 \
	m_class *m_name = static_cast<m_class *>(t);                                                                                           \
	FAIL_INDEX_V(m_index, m_name->values.size(), m_value)

void Animation::bezier_track_set_key_value(int p_track, int p_index, float p_value) {
	// Declares both `t` and the track under the name given here. The last argument is the result
	// on failure, left empty in methods that return nothing.
	FIND_KEY(TYPE_BEZIER, BezierTrack, bt, p_index, );
	// The outer `value` is what the key holds, with its handles; the inner one is the number on
	// the curve.
	bt->values.write[p_index].value.value = p_value;
	emit_changed();
}

void Animation::bezier_track_set_key_in_handle(int p_track, int p_index, const Vector2 &p_handle) {
	FIND_KEY(TYPE_BEZIER, BezierTrack, bt, p_index, );
	// The same limit as on insertion, so a later edit can't turn the handle past its key: an x of
	// 0.3 is stored as 0.
	bt->values.write[p_index].value.in_handle = Vector2(MIN(p_handle.x, real_t(0)), p_handle.y);
	emit_changed();
}

void Animation::bezier_track_set_key_out_handle(int p_track, int p_index, const Vector2 &p_handle) {
	FIND_KEY(TYPE_BEZIER, BezierTrack, bt, p_index, );
	// Limited the other way round from the in handle: an x below 0 is stored as 0.
	bt->values.write[p_index].value.out_handle = Vector2(MAX(p_handle.x, real_t(0)), p_handle.y);
	emit_changed();
}

float Animation::bezier_track_get_key_value(int p_track, int p_index) const {
	// A failure gives 0, which a real key may hold as well. Passing the const class makes the
	// track read-only here.
	FIND_KEY(TYPE_BEZIER, const BezierTrack, bt, p_index, 0);
	return bt->values[p_index].value.value;
}

Vector2 Animation::bezier_track_get_key_in_handle(int p_track, int p_index) const {
	FIND_KEY(TYPE_BEZIER, const BezierTrack, bt, p_index, Vector2());
	return bt->values[p_index].value.in_handle;
}

Vector2 Animation::bezier_track_get_key_out_handle(int p_track, int p_index) const {
	FIND_KEY(TYPE_BEZIER, const BezierTrack, bt, p_index, Vector2());
	return bt->values[p_index].value.out_handle;
}

int Animation::audio_track_insert_key(int p_track, float p_time, const Ref<Resource> &p_stream, float p_start_offset, float p_end_offset) {
	FAIL_INDEX_V(p_track, tracks.size(), -1);
	Track *t = tracks[p_track];
	FAIL_IF_V(t->type != TYPE_AUDIO, -1);
	// Offsets below zero are raised to 0, so -0.5 is stored as 0. The two setters below keep to
	// the same rule.
	const AudioKey key{ p_stream, MAX(p_start_offset, 0.0f), MAX(p_end_offset, 0.0f) };
	const int index = _insert_key(p_time, static_cast<AudioTrack *>(t)->values, { { 1, p_time }, key });
	emit_changed();
	return index;
}

void Animation::audio_track_set_key_stream(int p_track, int p_key, const Ref<Resource> &p_stream) {
	FIND_KEY(TYPE_AUDIO, AudioTrack, at, p_key, );
	// Replaces the stream alone; both offsets stay, even if they were chosen for the former
	// stream.
	at->values.write[p_key].value.stream = p_stream;
	emit_changed();
}

void Animation::audio_track_set_key_start_offset(int p_track, int p_key, float p_offset) {
	FIND_KEY(TYPE_AUDIO, AudioTrack, at, p_key, );
	at->values.write[p_key].value.start_offset = MAX(p_offset, 0.0f);
	emit_changed();
}

void Animation::audio_track_set_key_end_offset(int p_track, int p_key, float p_offset) {
	FIND_KEY(TYPE_AUDIO, AudioTrack, at, p_key, );
	at->values.write[p_key].value.end_offset = MAX(p_offset, 0.0f);
	emit_changed();
}

Ref<Resource> Animation::audio_track_get_key_stream(int p_track, int p_key) const {
	using RES = Ref<Resource>;
	// A failure gives a null reference, just as a key without a stream does.
	FIND_KEY(TYPE_AUDIO, const AudioTrack, at, p_key, RES());
	return at->values[p_key].value.stream;
}

float Animation::audio_track_get_key_start_offset(int p_track, int p_key) const {
	FIND_KEY(TYPE_AUDIO, const AudioTrack, at, p_key, 0);
	return at->values[p_key].value.start_offset;
}

float Animation::audio_track_get_key_end_offset(int p_track, int p_key) const {
	FIND_KEY(TYPE_AUDIO, const AudioTrack, at, p_key, 0);
	return at->values[p_key].value.end_offset;
}

int Animation::animation_track_insert_key(int p_track, float p_time, const StringName &p_animation) {
	FAIL_INDEX_V(p_track, tracks.size(), -1);
	Track *t = tracks[p_track];
	FAIL_IF_V(t->type != TYPE_ANIMATION, -1);
	// Stores the name as given. Whether an animation of that name exists isn't checked here.
	const int index = _insert_key(p_time, static_cast<AnimationTrack *>(t)->values, { { 1, p_time }, p_animation });
	emit_changed();
	return index;
}

void Animation::animation_track_set_key_animation(int p_track, int p_key, const StringName &p_animation) {
	FIND_KEY(TYPE_ANIMATION, AnimationTrack, at, p_key, );
	// The time isn't touched, so the key keeps its place and its index.
	at->values.write[p_key].value = p_animation;
	emit_changed();
}

StringName Animation::animation_track_get_key_animation(int p_track, int p_key) const {
	FIND_KEY(TYPE_ANIMATION, const AnimationTrack, at, p_key, StringName());
	return at->values[p_key].value;
}
