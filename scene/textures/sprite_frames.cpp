/*
 * Keeps animations by name, each with its frames, speed and loop flag. Most methods look the name
 * up first and report one that is missing. Changes to frames send the changed signal, while speed,
 * loop and names change without it. For storage all animations pass through _get_animations() and
 * _set_animations() as an array of dictionaries.
 */
#include "scene/textures/sprite_frames.h"

#include "core/object/class_db.h"
#include "scene/tree/scene_string_names.h"

// Reports an animation that doesn't exist.
#define FAIL_IF_MISSING(m_element, m_anim) FAIL_IF(!m_element, "Animation '" + String(m_anim) + "' doesn't exist.")
// For methods that return a value. The element is null when Map::find() found nothing, so this
// must come before it is used.
#define FAIL_IF_MISSING_V(m_element, m_anim, m_value) FAIL_IF_V(!m_element, m_value, "Animation '" + String(m_anim) + "' doesn't exist.")

// Turns "walk" into "walk_normal". Normal maps are an ordinary animation of that name, which
// get_normal_frame() looks up.
static StringName get_normal_name(const StringName &p_anim) { return String(p_anim) + "_normal"; }

SpriteFrames::SpriteFrames() { add_animation(SceneStringNames::get_singleton()->_default); }

void SpriteFrames::add_animation(const StringName &p_anim) {
	FAIL_IF(animations.has(p_anim), "SpriteFrames already has animation '" + String(p_anim) + "'.");
	// The [] creates the entry, with defaults for the rest.
	animations[p_anim].normal_animation = get_normal_name(p_anim);
}

void SpriteFrames::rename_animation(const StringName &p_prev, const StringName &p_next) {
	FAIL_IF(!animations.has(p_prev), "SpriteFrames doesn't have animation '" + String(p_prev) + "'.");
	FAIL_IF(animations.has(p_next), "Animation '" + String(p_next) + "' already exists.");
	// A copy, as erase() destroys the element. The animation with the normal maps isn't renamed
	// along: after "walk" becomes "run", "run_normal" is looked for. Renaming to the same name is
	// refused, since it exists.
	Anim anim = animations[p_prev];
	anim.normal_animation = get_normal_name(p_next);
	animations.erase(p_prev);
	animations.insert(p_next, anim);
}

Vector<String> SpriteFrames::get_animation_names() const {
	Vector<String> names;
	for (const auto &[name, anim] : animations) {
		names.push_back(name);
	}
	// Sorted as strings, so the result doesn't depend on the map's order, which
	// collect_animation_names() passes on as it is.
	names.sort();
	return names;
}

void SpriteFrames::collect_animation_names(List<StringName> *r_names) const {
	for (const auto &[name, anim] : animations) {
		r_names->push_back(name);
	}
}

void SpriteFrames::set_animation_speed(const StringName &p_anim, float p_fps) {
	// 0 is allowed. The MAX keeps a huge negative speed within what int64_t can hold, as the
	// conversion would be undefined beyond that; -2.5 is reported as -2.
	FAIL_IF(p_fps < 0, "Animation speed cannot be negative (" + itos(int64_t(MAX(p_fps, -1e18f))) + ").");
	Map<StringName, Anim>::Element *E = animations.find(p_anim);
	FAIL_IF_MISSING(E, p_anim);
	E->value().speed = p_fps;
}

float SpriteFrames::get_animation_speed(const StringName &p_anim) const {
	const Map<StringName, Anim>::Element *E = animations.find(p_anim);
	FAIL_IF_MISSING_V(E, p_anim, 0);
	return E->value().speed;
}

void SpriteFrames::set_animation_loop(const StringName &p_anim, bool p_loop) {
	Map<StringName, Anim>::Element *E = animations.find(p_anim);
	FAIL_IF_MISSING(E, p_anim);
	E->value().loop = p_loop;
}

bool SpriteFrames::get_animation_loop(const StringName &p_anim) const {
	const Map<StringName, Anim>::Element *E = animations.find(p_anim);
	FAIL_IF_MISSING_V(E, p_anim, false);
	return E->value().loop;
}

void SpriteFrames::add_frame(const StringName &p_anim, const Ref<Texture> &p_frame, int p_at_position) {
	Map<StringName, Anim>::Element *E = animations.find(p_anim);
	FAIL_IF_MISSING(E, p_anim);
	Vector<Ref<Texture>> &frames = E->value().frames;
	// Any position that isn't an existing frame appends. With three frames, 1 inserts before the
	// second, while -1, 3 and 10 add at the end.
	const bool is_inside = p_at_position >= 0 && p_at_position < frames.size();
	frames.insert(is_inside ? p_at_position : frames.size(), p_frame);
	emit_changed();
}

int SpriteFrames::get_frame_count(const StringName &p_anim) const {
	const Map<StringName, Anim>::Element *E = animations.find(p_anim);
	FAIL_IF_MISSING_V(E, p_anim, 0);
	return E->value().frames.size();
}

Ref<Texture> SpriteFrames::get_frame(const StringName &p_anim, int p_idx) const {
	const Map<StringName, Anim>::Element *E = animations.find(p_anim);
	FAIL_IF_MISSING_V(E, p_anim, Ref<Texture>());
	FAIL_IF_V(p_idx < 0, Ref<Texture>());
	const Vector<Ref<Texture>> &frames = E->value().frames;
	// Past the end is a quiet null, unlike a negative index, which is reported.
	return p_idx < frames.size() ? frames[p_idx] : Ref<Texture>();
}

Ref<Texture> SpriteFrames::get_normal_frame(const StringName &p_anim, int p_idx) const {
	const Map<StringName, Anim>::Element *E = animations.find(p_anim);
	FAIL_IF_MISSING_V(E, p_anim, Ref<Texture>());
	FAIL_IF_V(p_idx < 0, Ref<Texture>());
	const StringName &normal = E->value().normal_animation;
	// Having no normal maps is no error, so has() is asked first; get_frame() would report the
	// missing animation. If there are fewer normal maps than frames, the rest give null.
	return animations.has(normal) ? get_frame(normal, p_idx) : Ref<Texture>();
}

void SpriteFrames::set_frame(const StringName &p_anim, int p_idx, const Ref<Texture> &p_frame) {
	Map<StringName, Anim>::Element *E = animations.find(p_anim);
	FAIL_IF_MISSING(E, p_anim);
	FAIL_IF(p_idx < 0);
	Vector<Ref<Texture>> &frames = E->value().frames;
	// An index past the end is ignored: the list doesn't grow and no signal is sent.
	if (p_idx < frames.size()) {
		frames.set(p_idx, p_frame);
		emit_changed();
	}
}

void SpriteFrames::remove_frame(const StringName &p_anim, int p_idx) {
	Map<StringName, Anim>::Element *E = animations.find(p_anim);
	FAIL_IF_MISSING(E, p_anim);
	E->value().frames.remove(p_idx);
	emit_changed();
}

void SpriteFrames::clear(const StringName &p_anim) {
	Map<StringName, Anim>::Element *E = animations.find(p_anim);
	FAIL_IF_MISSING(E, p_anim);
	// The animation itself stays, with its speed and loop flag.
	E->value().frames.clear();
	emit_changed();
}

// Leaves the same state as the constructor: one empty default animation. Sends no signal itself.
void SpriteFrames::clear_all() {
	animations.clear();
	add_animation(SceneStringNames::get_singleton()->_default);
}

static Vector<Ref<Texture>> to_textures(const Array &p_values) {
	Vector<Ref<Texture>> textures;
	for (int i = 0; i < p_values.size(); ++i) {
		// One entry out for each one in, so frame numbers stay the same.
		textures.push_back(p_values[i]);
	}
	return textures;
}

// How older files stored the only animation.
void SpriteFrames::_set_frames(const Array &p_frames) {
	clear_all();
	animations[SceneStringNames::get_singleton()->_default].frames = to_textures(p_frames);
	emit_changed();
}

void SpriteFrames::_set_animations(const Array &p_animations) {
	// The default animation isn't put back here; it exists afterwards just if the array has it.
	animations.clear();
	for (int i = 0; i < p_animations.size(); ++i) {
		Dictionary d = p_animations[i];
		// An entry that lacks one of the four keys is skipped, and the others are still taken.
		CONTINUE_IF(!d.has("name"));
		CONTINUE_IF(!d.has("speed"));
		CONTINUE_IF(!d.has("loop"));
		CONTINUE_IF(!d.has("frames"));
		Anim anim;
		anim.speed = d["speed"];
		anim.loop = d["loop"];
		anim.frames = to_textures(d["frames"]);
		// Not part of the stored data, but made anew from the name.
		anim.normal_animation = get_normal_name(d["name"]);
		animations.insert(d["name"], anim);
	}
	emit_changed();
}

// Writes the four keys that _set_animations() asks for, and must be kept in step with it.
Array SpriteFrames::_get_animations() const {
	Array list;
	for (const auto &[name, anim] : animations) {
		Array frames;
		for (const Ref<Texture> &frame : anim.frames) {
			frames.push_back(frame);
		}
		Dictionary d;
		d["name"] = String(name);
		d["speed"] = anim.speed;
		d["loop"] = anim.loop;
		d["frames"] = frames;
		list.push_back(d);
	}
	return list;
}

void SpriteFrames::_bind_methods() {
	ClassDB::bind_method({ "add_animation", "anim" }, &SpriteFrames::add_animation);
	ClassDB::bind_method({ "has_animation", "anim" }, &SpriteFrames::has_animation);
	ClassDB::bind_method({ "remove_animation", "anim" }, &SpriteFrames::remove_animation);
	ClassDB::bind_method({ "rename_animation", "anim", "newname" }, &SpriteFrames::rename_animation);
	ClassDB::bind_method({ "get_animation_names" }, &SpriteFrames::get_animation_names);
	ClassDB::bind_method({ "set_animation_speed", "anim", "speed" }, &SpriteFrames::set_animation_speed);
	ClassDB::bind_method({ "get_animation_speed", "anim" }, &SpriteFrames::get_animation_speed);
	ClassDB::bind_method({ "set_animation_loop", "anim", "loop" }, &SpriteFrames::set_animation_loop);
	ClassDB::bind_method({ "get_animation_loop", "anim" }, &SpriteFrames::get_animation_loop);
	// The default of -1 makes a script's call without a position append.
	ClassDB::bind_method({ "add_frame", "anim", "frame", "at_position" }, &SpriteFrames::add_frame, -1);
	ClassDB::bind_method({ "get_frame_count", "anim" }, &SpriteFrames::get_frame_count);
	ClassDB::bind_method({ "get_frame", "anim", "idx" }, &SpriteFrames::get_frame);
	ClassDB::bind_method({ "set_frame", "anim", "idx", "txt" }, &SpriteFrames::set_frame);
	ClassDB::bind_method({ "remove_frame", "anim", "idx" }, &SpriteFrames::remove_frame);
	ClassDB::bind_method({ "clear", "anim" }, &SpriteFrames::clear);
	ClassDB::bind_method({ "clear_all" }, &SpriteFrames::clear_all);
	ClassDB::bind_method({ "_set_frames" }, &SpriteFrames::_set_frames);
	ClassDB::bind_method({ "_get_frames" }, &SpriteFrames::_get_frames);
	ClassDB::bind_method({ "_set_animations" }, &SpriteFrames::_set_animations);
	ClassDB::bind_method({ "_get_animations" }, &SpriteFrames::_get_animations);

	// With a usage of 0 this is neither stored nor shown in the editor, but setting it by name
	// still works.
	BIND_PROPERTY(PropertyInfo(Variant::ARRAY, "frames", PROPERTY_HINT_NONE, "", 0), "_set_frames", "_get_frames");
	BIND_PROPERTY(
			PropertyInfo(Variant::ARRAY, "animations", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL),
			"_set_animations", "_get_animations");
}
