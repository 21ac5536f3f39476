// The stored form: "tracks/NUMBER/FIELD", in the order in which the fields have to come back.
#include "core/object/class_db.h"
#include "scene/animation/animation.h"

// The place in this list is the number of the track type: _get looks names up by it and _set casts
// it back. The order must therefore follow TrackType, and a changed name would no longer match
// stored animations.
static constexpr const char *TYPE_NAMES[] = { "value", "transform", "method", "bezier", "audio", "animation" };

// Time, transition, location, rotation, scale.
static constexpr int TRANSFORM_FLOATS = 12;

static Array to_array(const Vector<Variant> &p_list) {
	Array array;
	for (const Variant &value : p_list) {
		array.push_back(value);
	}
	return array;
}

// Transform tracks become one flat run of numbers. All others become a dictionary of lists running
// side by side, in which entry i of each belongs to key i. _set_keys reads both forms back, so the
// two have to change together.
Variant Animation::_get_keys(int p_track) const {
	Track *track = tracks[p_track];
	if (track->type == TYPE_TRANSFORM) {
		PoolRealArray keys;
		for (const TKey<TransformKey> &key : static_cast<const TransformTrack *>(track)->transforms) {
			const auto &[location, rotation, scale] = key.value;
			// Time comes before transition here, though the key itself holds them the other way
			// round.
			for (real_t number : { real_t(key.time), real_t(key.transition), location.x, location.y, location.z, rotation.x, rotation.y,
						 rotation.z, rotation.w, scale.x, scale.y, scale.z }) {
				keys.push_back(number);
			}
		}
		return keys;
	}

	PoolRealArray times;
	PoolRealArray transitions;
	// The key types differ, but each has a time and a transition, so one generic function serves
	// them all.
	_with_keys(track, [&](const auto &p_keys) {
		for (const auto &key : p_keys) {
			times.push_back(key.time);
			transitions.push_back(key.transition);
		}
	});
	Dictionary d;
	d["times"] = times;
	switch (track->type) {
		case TYPE_VALUE:
		case TYPE_METHOD: {
			Vector<Variant> values;
			for (int i = 0; i < times.size(); ++i) {
				values.push_back(track_get_key_value(p_track, i));
			}
			d["transitions"] = transitions;
			d["values"] = to_array(values);
			if (track->type == TYPE_VALUE) {
				d["update"] = int(static_cast<const ValueTrack *>(track)->update_mode);
			}
			break;
		}
		case TYPE_BEZIER: {
			PoolRealArray points;
			for (const TKey<BezierKey> &key : static_cast<const BezierTrack *>(track)->values) {
				const auto &[in_handle, out_handle, value] = key.value;
				// The value goes first, then the handles, unlike the order in the key. Transitions
				// aren't stored for this type.
				for (real_t number : { real_t(value), in_handle.x, in_handle.y, out_handle.x, out_handle.y }) {
					points.push_back(number);
				}
			}
			d["points"] = points;
			break;
		}
		case TYPE_AUDIO: {
			Array clips;
			for (int i = 0; i < times.size(); ++i) {
				clips.push_back(track_get_key_value(p_track, i));
			}
			d["clips"] = clips;
			break;
		}
		default: {
			PoolStringArray clips;
			for (const TKey<StringName> &key : static_cast<const AnimationTrack *>(track)->values) {
				clips.push_back(key.value);
			}
			d["clips"] = clips;
		}
	}
	return d;
}

// The track must already exist with its final type, since that alone decides how the value is
// read. Returns false if a needed list is absent or the lengths don't fit. Most lists are written
// without sorting, so the times have to come in rising order.
bool Animation::_set_keys(int p_track, const Variant &p_value) {
	Track *track = tracks[p_track];
	if (track->type == TYPE_TRANSFORM) {
		const PoolRealArray keys = p_value;
		const int vcount = keys.size();
		// Checked before anything is resized: 24 numbers are two keys, while 30 are refused and
		// leave the track as it was.
		FAIL_IF_V(vcount % 12, false);
		Vector<TKey<TransformKey>> &transforms = static_cast<TransformTrack *>(track)->transforms;
		transforms.resize(vcount / TRANSFORM_FLOATS);
		// The read access has to outlive f, which points into the pool's memory.
		const PoolRealArray::Read r = keys.read();
		const real_t *f = r.ptr();
		for (int i = 0; i < transforms.size(); ++i, f += TRANSFORM_FLOATS) {
			transforms.set(i,
					{ { f[1], f[0] },
							TransformKey{ Vector3(f[2], f[3], f[4]), Quat(f[5], f[6], f[7], f[8]), Vector3(f[9], f[10], f[11]) } });
		}
		return true;
	}

	Dictionary d = p_value;
	FAIL_IF_V(!d.has("times"), false);
	const PoolRealArray times = d["times"];
	switch (track->type) {
		case TYPE_VALUE: {
			ValueTrack *vt = static_cast<ValueTrack *>(track);
			FAIL_IF_V(!d.has("values"), false);
			const Array values = d["values"];
			// A plain yes or no is accepted, too. If both fields are there, "update" wins because
			// it is read later.
			if (d.has("cont")) {
				vt->update_mode = d["cont"] ? UPDATE_CONTINUOUS : UPDATE_DISCRETE;
			}
			if (d.has("update")) {
				// Numbers outside the range go to its nearer end, so 7 becomes 3 and -1 becomes 0.
				vt->update_mode = UpdateMode(CLAMP(int(d["update"]), 0, 3));
			}
			FAIL_IF_V(times.size() != values.size(), false);
			const int valcount = times.size();
			if (valcount > 0) {
				vt->values.resize(valcount);
				for (int i = 0; i < valcount; ++i) {
					vt->values.write[i].time = times[i];
					vt->values.write[i].value = values[i];
				}
			}
			// Transitions may be left out; the keys then keep those they have after the resize.
			if (d.has("transitions")) {
				const PoolRealArray transitions = d["transitions"];
				FAIL_IF_V(transitions.size() != valcount, false);
				for (int i = 0; i < valcount; ++i) {
					vt->values.write[i].transition = transitions[i];
				}
			}
			return true;
		}
		case TYPE_METHOD: {
			// Cleared first, because the insertions below add to what is already there.
			static_cast<MethodTrack *>(track)->methods.clear();
			FAIL_IF_V(!d.has("values"), false);
			const Array values = d["values"];
			FAIL_IF_V(times.size() != values.size(), false);
			const int valcount = times.size();
			for (int i = 0; i < valcount; ++i) {
				track_insert_key(p_track, times[i], values[i]);
			}
			if (d.has("transitions")) {
				const PoolRealArray transitions = d["transitions"];
				FAIL_IF_V(transitions.size() != valcount, false);
				// Malformed calls were left out.
				for (int i = 0; i < MIN(valcount, track_get_key_count(p_track)); ++i) {
					track_set_key_transition(p_track, i, transitions[i]);
				}
			}
			return true;
		}
		case TYPE_BEZIER: {
			FAIL_IF_V(!d.has("points"), false);
			const PoolRealArray values = d["points"];
			// Five numbers to a key, so two times need ten. The second key then has its value at
			// 5, its in handle at 6 and 7 and its out handle at 8 and 9.
			FAIL_IF_V(times.size() * 5 != values.size(), false);
			Vector<TKey<BezierKey>> keys;
			for (int i = 0; i < times.size(); ++i) {
				const BezierKey key{ Vector2(values[5 * i + 1], values[5 * i + 2]), Vector2(values[5 * i + 3], values[5 * i + 4]),
					values[5 * i] };
				// The first number is the transition, which the sampling of bezier tracks doesn't
				// use.
				keys.push_back({ { 0, times[i] }, key });
			}
			if (!keys.empty()) {
				static_cast<BezierTrack *>(track)->values = keys;
			}
			return true;
		}
		case TYPE_AUDIO: {
			FAIL_IF_V(!d.has("clips"), false);
			const Array clips = d["clips"];
			FAIL_IF_V(clips.size() != times.size(), false);
			Vector<TKey<AudioKey>> keys;
			for (int i = 0; i < times.size(); ++i) {
				Dictionary clip = clips[i];
				// An incomplete clip is dropped together with its time, so the remaining clips
				// keep their own times.
				if (clip.has("start_offset") && clip.has("end_offset") && clip.has("stream")) {
					keys.push_back({ { 1, times[i] }, AudioKey{ clip["stream"], clip["start_offset"], clip["end_offset"] } });
				}
			}
			// Asks for times rather than keys: if every clip was incomplete, the track ends up
			// empty.
			if (times.size() > 0) {
				static_cast<AudioTrack *>(track)->values = keys;
			}
			return true;
		}
		default: {
			FAIL_IF_V(!d.has("clips"), false);
			const PoolStringArray clips = d["clips"];
			FAIL_IF_V(clips.size() != times.size(), false);
			Vector<TKey<StringName>> keys;
			for (int i = 0; i < times.size(); ++i) {
				// As with audio, no transition is stored, so each key gets 1.
				keys.push_back({ { 1, times[i] }, StringName(clips[i]) });
			}
			if (!keys.empty()) {
				static_cast<AnimationTrack *>(track)->values = keys;
			}
			return true;
		}
	}
}

bool Animation::_set(const StringName &p_name, const Variant &p_value) {
	const String name = p_name;
	// Sampling looks at the member, while _get answers from the tag, so both are set.
	if (name == "import_file_format") {
		import_file_format = p_value;
		set_import_format_tag(import_file_format);
		return true;
	}
	if (!name.begins_with("tracks/")) {
		return false;
	}
	const int track = name.get_slicec('/', 1).to_int();
	const String what = name.get_slicec('/', 2);
	// Only "type" creates a track, and only as the next one. With two tracks, "tracks/2/type" adds
	// the third, while "tracks/3/type" fails the index check below. The type of an existing track
	// can't be set this way and gives false.
	if (track == tracks.size() && what == "type") {
		const String type = p_value;
		for (int i = 0; i < int(std::size(TYPE_NAMES)); ++i) {
			if (type == TYPE_NAMES[i]) {
				add_track(TrackType(i));
				return true;
			}
		}
		return false;
	}
	FAIL_INDEX_V(track, tracks.size(), false);
	if (what == "path") {
		track_set_path(track, p_value);
	} else if (what == "interp") {
		track_set_interpolation_type(track, InterpolationType(int(p_value)));
	} else if (what == "loop_wrap") {
		track_set_interpolation_loop_wrap(track, p_value);
	} else if (what == "imported") {
		track_set_imported(track, p_value);
	} else if (what == "enabled") {
		track_set_enabled(track, p_value);
	} else if (what == "keys" || what == "key_values") {
		// Both names are read, but _get answers only to "keys". The result is passed on, so
		// refused data counts as a property not set.
		return _set_keys(track, p_value);
	} else {
		return false;
	}
	return true;
}

bool Animation::_get(const StringName &p_name, Variant &r_value) const {
	const String name = p_name;
	if (name == "import_file_format") {
		r_value = get_import_format_tag();
		return true;
	}
	if (!name.begins_with("tracks/")) {
		return false;
	}
	const int track = name.get_slicec('/', 1).to_int();
	const String what = name.get_slicec('/', 2);
	FAIL_INDEX_V(track, tracks.size(), false);
	const Track *t = tracks[track];
	if (what == "type") {
		// Stored by name, so a saved track doesn't depend on the number of its type.
		r_value = TYPE_NAMES[t->type];
	} else if (what == "path") {
		r_value = t->path;
	} else if (what == "interp") {
		r_value = int(t->interpolation);
	} else if (what == "loop_wrap") {
		r_value = t->loop_wrap;
	} else if (what == "imported") {
		r_value = t->imported;
	} else if (what == "enabled") {
		r_value = t->enabled;
	} else if (what == "keys") {
		r_value = _get_keys(track);
	} else {
		return false;
	}
	return true;
}

void Animation::_get_property_list(List<PropertyInfo> *p_list) const {
	// The type stands first because _set needs it to create the track before any other field can
	// land. The keys come after it, as their form depends on it.
	static constexpr struct {
		Variant::Type type;
		const char *name;
	} fields[] = { { Variant::STRING, "/type" }, { Variant::NODE_PATH, "/path" }, { Variant::INT, "/interp" },
		{ Variant::BOOL, "/loop_wrap" }, { Variant::BOOL, "/imported" }, { Variant::BOOL, "/enabled" }, { Variant::ARRAY, "/keys" } };
	for (int i = 0; i < tracks.size(); ++i) {
		for (const auto &[type, field] : fields) {
			// Kept out of the editor's property view; the names must be exactly those that _set
			// takes apart at the slashes.
			p_list->push_back(PropertyInfo(
					type, "tracks/" + itos(i) + field, PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL));
		}
	}
	p_list->push_back(PropertyInfo(Variant::INT, "import_file_format"));
}
