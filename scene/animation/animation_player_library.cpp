// The library of animations, and what scripts and files see of the player.
#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/animation/animation_player.h"
#include "scene/tree/scene_string_names.h"

// Keeps the player's named animations and the blend times between them, and opens both to scripts
// and to stored properties. Names such as "anims/walk" are taken apart by `_set` and `_get` and
// handed to the same methods that scripts call, so loaded data meets the same checks. An animation
// is watched while it is in the library, and a change that makes resolved targets stale ends in
// `clear_caches`. Removing and renaming stop playback first, because playback states point into
// `animation_set`. Stopping can run outside code, so the player and the entry are checked again
// before the entry is touched.
void AnimationPlayer::_watch_animation(const Ref<Animation> &p_animation) {
	Ref<Animation>(p_animation)
			->connect(SceneStringNames::get_singleton()->tracks_changed, this, "_animation_changed", Vector<Variant>(),
					CONNECT_REFERENCE_COUNTED);
}

void AnimationPlayer::_unwatch_animation(const Ref<Animation> &p_animation) {
	Ref<Animation>(p_animation)->disconnect(SceneStringNames::get_singleton()->tracks_changed, this, "_animation_changed");
}

Error AnimationPlayer::add_animation(const StringName &p_name, const Ref<Animation> &p_animation) {
	// These characters have a meaning of their own where names are stored or listed: `_set` cuts
	// "anims/walk" at the slash, and `validate_property_info` joins the names with commas.
	FAIL_IF_V(String(p_name).find("/") != -1 || String(p_name).find(":") != -1 || String(p_name).find(",") != -1 ||
					String(p_name).find("[") != -1,
			ERR_INVALID_PARAMETER, "Invalid animation name: " + p_name + ".");
	FAIL_IF_V(p_animation.is_null(), ERR_INVALID_PARAMETER);
	++added_animation_count;
	if (auto *E = animation_set.find(p_name)) {
		// The old animation is let go before the new one is watched, so the connections stay
		// paired with the entries. They are counted because one animation may stand in the library
		// under two names, and removing one name must leave the other watched.
		_unwatch_animation(E->value().animation);
		E->value().animation = p_animation;
		_watch_animation(p_animation);
		// The targets in this entry were resolved for the tracks of the old animation. The rest of
		// the entry, such as `next`, stays. Playback is not stopped either: a pass under way finds
		// out by comparing the entry's animation with the one it began with.
		clear_caches();
		return OK;
	}
	// A new entry has no targets yet, so no caches have to be cleared. `_ensure_node_caches` fills
	// them in when the animation is first processed.
	AnimationData &data = animation_set[p_name];
	data.name = p_name;
	data.animation = p_animation;
	_watch_animation(p_animation);
	return OK;
}

void AnimationPlayer::remove_animation(const StringName &p_name) {
	FAIL_IF(!animation_set.has(p_name));
	const ObjectGuard guard(this);
	stop();
	// What runs during `stop` may free the player or remove this very animation. The guard is
	// asked first, since reading `animation_set` of a freed player would be invalid.
	if (!guard || !animation_set.has(p_name)) {
		return;
	}
	// The entry holds the reference through which the signal is disconnected, so this has to come
	// before the erase.
	_unwatch_animation(animation_set.find(p_name)->value().animation);
	animation_set.erase(p_name);
	clear_caches();
}

void AnimationPlayer::rename_animation(const StringName &p_name, const StringName &p_new_name) {
	FAIL_IF(!animation_set.has(p_name));
	FAIL_IF(String(p_new_name).find("/") != -1 || String(p_new_name).find(":") != -1);
	// This also turns away renaming an animation to the name it already has.
	FAIL_IF(animation_set.has(p_new_name));
	const ObjectGuard guard(this);
	stop();
	if (!guard || !animation_set.has(p_name)) {
		return;
	}
	// A copy, because the entry itself goes away with the old name. The animation stays the same
	// object and its connection does not depend on the name, so it needs no new watching.
	AnimationData data = animation_set.find(p_name)->value();
	data.name = p_new_name;
	animation_set.erase(p_name);
	animation_set.insert(p_new_name, data);

	// The keys hold the names, so a new map is built instead of changing keys during the walk.
	// Pairs that don't mention the old name go in first.
	Map<BlendKey, float> renamed;
	for (const auto &[key, time] : blend_times) {
		if (key.from != p_name && key.to != p_name) {
			renamed.insert(key, time);
		}
	}
	for (const auto &[key, time] : blend_times) {
		if (key.from == p_name || key.to == p_name) {
			// Written second and by assignment, so a renamed pair wins over one that already stood
			// under the new name. With idle to walk at 0.5 and a leftover idle to run at 0.2,
			// renaming walk to run leaves idle to run at 0.5. Both ends are checked, so a pair
			// from walk to walk becomes run to run.
			renamed[BlendKey{ key.from == p_name ? p_new_name : key.from, key.to == p_name ? p_new_name : key.to }] = time;
		}
	}
	blend_times = renamed;
	if (autoplay == String(p_name)) {
		autoplay = p_new_name;
	}
	// The copied entry brought along its targets, which are resolved anew on the next use.
	clear_caches();
}

Ref<Animation> AnimationPlayer::get_animation(const StringName &p_name) const {
	FAIL_IF_V(!animation_set.has(p_name), Ref<Animation>());
	return animation_set.find(p_name)->value().animation;
}

Vector<String> AnimationPlayer::_get_sorted_names() const {
	Vector<String> names;
	for (const auto &[name, data] : animation_set) {
		names.push_back(name);
	}
	// Sorted as text, so that lists, hints and stored properties come in an order that doesn't
	// depend on how the map arranges its keys.
	names.sort();
	return names;
}

void AnimationPlayer::get_animation_list(List<StringName> *r_animations) const {
	for (const String &name : _get_sorted_names()) {
		r_animations->push_back(name);
	}
}

PoolStringArray AnimationPlayer::_get_animation_list() const {
	PoolStringArray names;
	for (const String &name : _get_sorted_names()) {
		names.push_back(name);
	}
	return names;
}

StringName AnimationPlayer::find_animation(const Ref<Animation> &p_animation) const {
	for (const auto &[name, data] : animation_set) {
		// Compares references, not contents. If the same animation is in the library under several
		// names, the first in the map's order is returned, and an empty name if there is none.
		if (data.animation == p_animation) {
			return name;
		}
	}
	return StringName();
}

void AnimationPlayer::animation_set_next(const StringName &p_animation, const StringName &p_next) {
	FAIL_IF(!animation_set.has(p_animation));
	// The following animation is not looked up here, so it may be set before that one has been
	// added. The first one must exist already, which is why `_get_property_list` puts all "anims/"
	// entries ahead of the "next/" ones.
	animation_set.find(p_animation)->value().next = p_next;
}

StringName AnimationPlayer::animation_get_next(const StringName &p_animation) const {
	const auto *E = animation_set.find(p_animation);
	return E ? E->value().next : StringName();
}

void AnimationPlayer::set_blend_time(const StringName &p_animation1, const StringName &p_animation2, float p_time) {
	FAIL_IF(p_time < 0, "Blend time cannot be smaller than 0.");
	// A pair has a direction: the time from idle to run says nothing about the time from run to
	// idle.
	const BlendKey key{ p_animation1, p_animation2 };
	if (p_time == 0) {
		// Zero is what `get_blend_time` answers for an unknown pair, so storing it would only
		// lengthen the saved array.
		blend_times.erase(key);
	} else {
		blend_times[key] = p_time;
	}
}

float AnimationPlayer::get_blend_time(const StringName &p_animation1, const StringName &p_animation2) const {
	const auto *E = blend_times.find(BlendKey{ p_animation1, p_animation2 });
	return E ? E->value() : 0;
}

void AnimationPlayer::set_root(const NodePath &p_root) {
	root = p_root;
	// Track paths start at the root, so every target found from the old one has to be looked up
	// again.
	clear_caches();
}

// Properties.

bool AnimationPlayer::_set(const StringName &p_name, const Variant &p_value) {
	const String name = p_name;
	if (name.begins_with("playback/play")) {
		set_current_animation(p_value);
	} else if (name.begins_with("anims/")) {
		// The name is the part after the slash, "walk" in "anims/walk". It can't be cut short, as
		// `add_animation` accepts no slash in a name.
		add_animation(name.get_slicec('/', 1), p_value);
	} else if (name.begins_with("next/")) {
		animation_set_next(name.get_slicec('/', 1), p_value);
	} else if (p_name == SceneStringNames::get_singleton()->blend_times) {
		const Array array = p_value;
		const int len = array.size();
		// The array is flat, with three values for each pair: from, to, time. Six values make two
		// pairs, read at 0 and 3. Any other length is refused before the first pair is set. Pairs
		// that the array doesn't mention keep their times.
		FAIL_IF_V(len % 3, false);
		for (int i = 0; i < len; i += 3) {
			set_blend_time(array[i], array[i + 1], array[i + 2]);
		}
	} else if (name == "import_file_format") {
		import_file_format = p_value;
		set_import_format_tag(import_file_format);
	} else if (name == "special_skeleton_vec") {
		special_skeleton_vec = p_value;
	} else if (name == "edit_tracks") {
		edit_tracks = p_value;
	} else {
		// False means that the name is none of these properties. True means only that it was
		// recognised, even if the method behind it turned the value down.
		return false;
	}
	return true;
}

bool AnimationPlayer::_get(const StringName &p_name, Variant &r_value) const {
	const String name = p_name;
	if (name == "playback/play") {
		r_value = get_current_animation();
	} else if (name.begins_with("anims/")) {
		r_value = get_animation(name.get_slicec('/', 1));
	} else if (name.begins_with("next/")) {
		r_value = String(animation_get_next(name.get_slicec('/', 1)));
	} else if (p_name == SceneStringNames::get_singleton()->blend_times) {
		Array array;
		// Writes the same flat triples that `_set` reads, so the two must change together.
		for (const auto &[key, time] : blend_times) {
			array.push_back(key.from);
			array.push_back(key.to);
			array.push_back(time);
		}
		r_value = array;
	} else if (name == "import_file_format") {
		r_value = get_import_format_tag();
	} else if (name == "special_skeleton_vec") {
		r_value = special_skeleton_vec;
	} else if (name == "edit_tracks") {
		r_value = edit_tracks;
	} else {
		return false;
	}
	return true;
}

void AnimationPlayer::_get_property_list(List<PropertyInfo> *p_list) const {
	const Vector<String> names = _get_sorted_names();
	constexpr uint32_t stored = PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL;
	for (const String &name : names) {
		p_list->push_back(PropertyInfo(Variant::OBJECT, "anims/" + name, PROPERTY_HINT_RESOURCE_TYPE, "Animation",
				stored | PROPERTY_USAGE_DO_NOT_SHARE_ON_DUPLICATE));
	}
	for (const String &name : names) {
		// Only animations with a successor get this property, which keeps empty entries out of
		// stored scenes.
		if (!animation_get_next(name).empty()) {
			p_list->push_back(PropertyInfo(Variant::STRING, "next/" + name, PROPERTY_HINT_NONE, "", stored));
		}
	}
	p_list->push_back(PropertyInfo(Variant::ARRAY, "blend_times", PROPERTY_HINT_NONE, "", stored));
	p_list->push_back(PropertyInfo(Variant::BOOL, "edit_tracks", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_DEFAULT | 1 << 16));
	p_list->push_back(PropertyInfo(Variant::INT, "import_file_format", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR));
	p_list->push_back(PropertyInfo(Variant::ARRAY, "special_skeleton_vec", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR));
}

void AnimationPlayer::validate_property_info(PropertyInfo &r_property) const {
	Node::validate_property_info(r_property);
	if (r_property.name == "current_assigned") {
		// The choices depend on the library, so they are filled in whenever the property is
		// described. Names "idle" and "run" give "idle,run".
		r_property.hint_string = String(",").join(_get_sorted_names());
	}
}

void AnimationPlayer::get_argument_hints(const StringName &p_function, int p_index, List<String> *r_hints) const {
	const String function = p_function;
	if (p_index == 0 &&
			(function == "play" || function == "play_backwards" || function == "remove_animation" || function == "has_animation" ||
					function == "queue")) {
		for (const String &name : _get_sorted_names()) {
			// The quotes make the hint a finished string literal that can be put into a script as
			// it is.
			r_hints->push_back("\"" + name + "\"");
		}
	}
	Node::get_argument_hints(p_function, p_index, r_hints);
}

void AnimationPlayer::_bind_methods() {
	// This and the next one are bound because signals are connected to them by name.
	ClassDB::bind_method({ "_node_removed" }, &AnimationPlayer::_node_removed);
	ClassDB::bind_method({ "_animation_changed" }, &AnimationPlayer::_animation_changed);
	ClassDB::bind_method({ "add_animation", "name", "animation" }, &AnimationPlayer::add_animation);
	ClassDB::bind_method({ "remove_animation", "name" }, &AnimationPlayer::remove_animation);
	ClassDB::bind_method({ "rename_animation", "name", "newname" }, &AnimationPlayer::rename_animation);
	ClassDB::bind_method({ "has_animation", "name" }, &AnimationPlayer::has_animation);
	ClassDB::bind_method({ "get_animation", "name" }, &AnimationPlayer::get_animation);
	ClassDB::bind_method({ "get_animation_list" }, &AnimationPlayer::_get_animation_list);
	ClassDB::bind_method({ "animation_set_next", "anim_from", "anim_to" }, &AnimationPlayer::animation_set_next);
	ClassDB::bind_method({ "animation_get_next", "anim_from" }, &AnimationPlayer::animation_get_next);
	ClassDB::bind_method({ "set_blend_time", "anim_from", "anim_to", "sec" }, &AnimationPlayer::set_blend_time);
	ClassDB::bind_method({ "get_blend_time", "anim_from", "anim_to" }, &AnimationPlayer::get_blend_time);
	ClassDB::bind_method({ "set_default_blend_time", "sec" }, &AnimationPlayer::set_default_blend_time);
	ClassDB::bind_method({ "get_default_blend_time" }, &AnimationPlayer::get_default_blend_time);
	// Defaults belong to the last parameters. Here all four have one, so a script may call
	// `play()` with nothing at all.
	ClassDB::bind_method({ "play", "name", "custom_blend", "custom_speed", "from_end" }, &AnimationPlayer::play, "", -1, 1.0, false);
	ClassDB::bind_method({ "play_backwards", "name", "custom_blend" }, &AnimationPlayer::play_backwards, "", -1);
	ClassDB::bind_method({ "stop", "reset" }, &AnimationPlayer::stop, true);
	ClassDB::bind_method({ "is_playing" }, &AnimationPlayer::is_playing);
	ClassDB::bind_method({ "set_current_animation", "anim" }, &AnimationPlayer::set_current_animation);
	ClassDB::bind_method({ "get_current_animation" }, &AnimationPlayer::get_current_animation);
	ClassDB::bind_method({ "set_current_assigned", "anim" }, &AnimationPlayer::set_current_assigned);
	ClassDB::bind_method({ "get_current_assigned" }, &AnimationPlayer::get_current_assigned);
	ClassDB::bind_method({ "hvk_set_anim_pause_flag", "flag" }, &AnimationPlayer::hvk_set_anim_pause_flag);
	ClassDB::bind_method({ "hvk_get_anim_pause_flag" }, &AnimationPlayer::hvk_get_anim_pause_flag);
	ClassDB::bind_method({ "set_assigned_animation", "anim" }, &AnimationPlayer::set_assigned_animation);
	ClassDB::bind_method({ "get_assigned_animation" }, &AnimationPlayer::get_assigned_animation);
	ClassDB::bind_method({ "queue", "name" }, &AnimationPlayer::queue);
	ClassDB::bind_method({ "get_queue" }, &AnimationPlayer::get_queue);
	ClassDB::bind_method({ "clear_queue" }, &AnimationPlayer::clear_queue);
	ClassDB::bind_method({ "set_active", "active" }, &AnimationPlayer::set_active);
	ClassDB::bind_method({ "is_active" }, &AnimationPlayer::is_active);
	ClassDB::bind_method({ "set_speed_scale", "speed" }, &AnimationPlayer::set_speed_scale);
	ClassDB::bind_method({ "get_speed_scale" }, &AnimationPlayer::get_speed_scale);
	ClassDB::bind_method({ "get_playing_speed" }, &AnimationPlayer::get_playing_speed);
	ClassDB::bind_method({ "set_autoplay", "name" }, &AnimationPlayer::set_autoplay);
	ClassDB::bind_method({ "get_autoplay" }, &AnimationPlayer::get_autoplay);
	ClassDB::bind_method({ "set_root", "path" }, &AnimationPlayer::set_root);
	ClassDB::bind_method({ "get_root" }, &AnimationPlayer::get_root);
	ClassDB::bind_method({ "find_animation", "animation" }, &AnimationPlayer::find_animation);
	ClassDB::bind_method({ "clear_caches" }, &AnimationPlayer::clear_caches);
	ClassDB::bind_method({ "set_animation_process_mode", "mode" }, &AnimationPlayer::set_animation_process_mode);
	ClassDB::bind_method({ "get_animation_process_mode" }, &AnimationPlayer::get_animation_process_mode);
	ClassDB::bind_method({ "set_method_call_mode", "mode" }, &AnimationPlayer::set_method_call_mode);
	ClassDB::bind_method({ "get_method_call_mode" }, &AnimationPlayer::get_method_call_mode);
	ClassDB::bind_method({ "get_current_animation_position" }, &AnimationPlayer::get_current_animation_position);
	ClassDB::bind_method({ "get_current_animation_length" }, &AnimationPlayer::get_current_animation_length);
	// The one default goes to `update`; `seconds` must be given.
	ClassDB::bind_method({ "seek", "seconds", "update" }, &AnimationPlayer::seek, false);
	ClassDB::bind_method({ "advance", "delta" }, &AnimationPlayer::advance);

	// Properties refer to their accessors by bound name, so a method renamed above has to be
	// renamed here too.
	BIND_PROPERTY(PropertyInfo(Variant::NODE_PATH, "root_node"), "set_root", "get_root");
	// The enum hint is left empty because `validate_property_info` fills in the names.
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "current_assigned", PROPERTY_HINT_ENUM, "", PROPERTY_USAGE_EDITOR | 1 << 15),
			"set_current_assigned", "get_current_assigned");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "pause"), "hvk_set_anim_pause_flag", "hvk_get_anim_pause_flag");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "assigned_animation", PROPERTY_HINT_NONE, "", 0), "set_assigned_animation",
			"get_assigned_animation");
	BIND_PROPERTY(
			PropertyInfo(Variant::STRING, "autoplay", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR), "set_autoplay", "get_autoplay");
	// Without a setter the property is read-only, and with usage 0 it is neither stored nor shown
	// in the editor. Scripts can still read it.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "current_animation_length", PROPERTY_HINT_NONE, "", 0), "", "get_current_animation_length");
	BIND_PROPERTY(
			PropertyInfo(Variant::REAL, "current_animation_position", PROPERTY_HINT_NONE, "", 0), "", "get_current_animation_position");
	// Properties that begin with this prefix are gathered under the heading and shown without the
	// prefix.
	BIND_GROUP("Playback Options", "playback_");
	// The words of an enum hint stand for 0, 1, 2 in turn, so their order has to follow the values
	// of the constants.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "playback_process_mode", PROPERTY_HINT_ENUM, "Physics,Idle,Manual", PROPERTY_USAGE_MARKED),
			"set_animation_process_mode", "get_animation_process_mode");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "playback_default_blend_time", PROPERTY_HINT_RANGE, "0,4096,0.01", PROPERTY_USAGE_MARKED),
			"set_default_blend_time", "get_default_blend_time");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "playback_active", PROPERTY_HINT_NONE, "", 0), "set_active", "is_active");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "playback_speed", PROPERTY_HINT_RANGE, "-64,64,0.01", PROPERTY_USAGE_MARKED),
			"set_speed_scale", "get_speed_scale");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "method_call_mode", PROPERTY_HINT_ENUM, "Deferred,Immediate", PROPERTY_USAGE_MARKED),
			"set_method_call_mode", "get_method_call_mode");

	BIND_SIGNAL(MethodInfo("animation_finished", PropertyInfo(Variant::STRING, "anim_name")));
	BIND_SIGNAL(MethodInfo("animation_changed", PropertyInfo(Variant::STRING, "old_name"), PropertyInfo(Variant::STRING, "new_name")));
	BIND_SIGNAL(MethodInfo("animation_started", PropertyInfo(Variant::STRING, "anim_name")));
	BIND_SIGNAL(MethodInfo("caches_cleared"));
	BIND_SIGNAL(MethodInfo("hvk_current_assign_changed", PropertyInfo(Variant::INT, "p_which")));

	BIND_ENUM_CONSTANT(ANIMATION_PROCESS_PHYSICS);
	BIND_ENUM_CONSTANT(ANIMATION_PROCESS_IDLE);
	BIND_ENUM_CONSTANT(ANIMATION_PROCESS_MANUAL);
	BIND_ENUM_CONSTANT(ANIMATION_METHOD_CALL_DEFERRED);
	BIND_ENUM_CONSTANT(ANIMATION_METHOD_CALL_IMMEDIATE);
}
