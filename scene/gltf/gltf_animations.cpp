// Animations: the document's channels, and tracks with keys at even distances made of them.
#include "core/text/print_string.h"
#include "scene/3d/drawing/mesh_instance.h"
#include "scene/3d/skeletons/skeleton.h"
#include "scene/animation/animation_player.h"
#include "scene/gltf/custom_editor_scene_importer_gltf.h"

#include <numeric>

// Channels pass through here twice. First _parse_animations has _parse_channel check the keys and
// copy them into state.animations, gathered in one Track per target node; the nodes and meshes
// must have been parsed by then. Later _import_animation turns one entry into an Animation for the
// player, and for that the scene nodes and mesh instances must exist. Movement is sampled through
// ChannelSampler and _interpolate_track at the times that bake gives out, because position,
// rotation and scale share one key. Weights with step or linear keys are copied as they are, other
// weights are sampled too.
String CustomEditorSceneImporterGLTF::_gen_unique_animation_name(GLTFState &state, const String &p_name) {
	return state.unique_animation_names.take(p_name.validate_node_name().replace(",", "").replace("[", ""), "");
}

template <typename T>
struct CustomEditorSceneImporterGLTFInterpolate {
	static T lerp(const T &p_a, const T &p_b, float p_c) { return p_a + (p_b - p_a) * p_c; }
	// The curve runs from p_1 at 0 to p_2 at 1, and the outer two values just shape its slopes.
	// Halfway through 0, 1, 3, 4 it gives 0.5 * (2 + 1.5 + 0.75 - 0.25) = 2.
	static T catmull_rom(const T &p_0, const T &p_1, const T &p_2, const T &p_3, float p_t) {
		const float t2 = p_t * p_t;
		return 0.5f *
				(2.0f * p_1 + (p_2 - p_0) * p_t + (2.0f * p_0 - 5.0f * p_1 + 4.0f * p_2 - p_3) * t2 +
						(3.0f * p_1 - p_0 - 3.0f * p_2 + p_3) * t2 * p_t);
	}
	// The four factors add up to 1, so the result is a weighted mean: at 0.5 they are 1/8, 3/8,
	// 3/8 and 1/8.
	static T bezier(const T &p_start, const T &p_control_1, const T &p_control_2, const T &p_end, float p_t) {
		const float omt = 1 - p_t;
		return p_start * (omt * omt * omt) + p_control_1 * (omt * omt * p_t * 3) + p_control_2 * (omt * p_t * p_t * 3) +
				p_end * (p_t * p_t * p_t);
	}
};

// Curves between rotations are arcs.
template <>
struct CustomEditorSceneImporterGLTFInterpolate<Quat> {
	static Quat lerp(const Quat &p_a, const Quat &p_b, float p_c) { return p_a.slerp(p_b, p_c).normalized(); }
	// The outer keys, and the tangents in bezier below, are ignored. Splined rotations still meet
	// their keys, but turn at an even speed between two of them.
	static Quat catmull_rom(const Quat &, const Quat &p_1, const Quat &p_2, const Quat &, float p_t) { return lerp(p_1, p_2, p_t); }
	static Quat bezier(const Quat &p_start, const Quat &, const Quat &, const Quat &p_end, float p_t) { return lerp(p_start, p_end, p_t); }
};

// What the channel says at a time. Later times follow earlier ones: `r_next_key` is the first key behind the last time, 0 at the start.
template <typename T>
static T _interpolate_track(const GLTFAnimation::Channel<T> &p_channel, float p_time, int &r_next_key) {
	using Interpolate = CustomEditorSceneImporterGLTFInterpolate<T>;
	// The channel must have at least one key, or the reads below would leave the arrays.
	// ChannelSampler::sample sees to that.
	const LocalVector<float> &times = p_channel.times;
	const T *values = p_channel.values.ptr();
	const int count = int(times.size());
	// A key exactly at p_time counts as passed, and of several keys at one time the last is used:
	// with times 0, 1, 1, 2 and p_time 1 the search stops at 3. The next key is therefore later
	// than p_time, and the division below can't be by zero.
	while (r_next_key < count && times[r_next_key] <= p_time) {
		++r_next_key;
	}
	// Between this key and the next one, or at the only one that counts.
	const int idx = r_next_key - 1;
	// Before the first key idx is -1 and the first value holds; behind the last key the last value
	// holds.
	const int nearest = MAX(idx, 0);
	const bool is_between = idx >= 0 && idx < count - 1;
	// The share of the way to the next key: with keys at 0 and 0.5, time 0.125 gives 0.25.
	const float c = is_between ? (p_time - times[idx]) / (times[idx + 1] - times[idx]) : 0;
	switch (p_channel.interpolation) {
		case GLTFAnimation::INTERP_STEP: return values[nearest];
		// These channels have one more value before the first key and one behind the last, so the
		// value of key idx is at idx + 1. The highest index read is count + 1, which is why
		// set_channel asks for two extra values.
		case GLTFAnimation::INTERP_CATMULLROMSPLINE:
			return is_between ? Interpolate::catmull_rom(values[idx], values[idx + 1], values[idx + 2], values[idx + 3], c)
							  : values[nearest + 1];
		// Three values per key: the tangent coming in, the value itself, the tangent going out.
		// For idx 0 that makes 1 and 4 the values, 2 the tangent leaving the first key and 3 the
		// one reaching the second.
		case GLTFAnimation::INTERP_CUBIC_SPLINE: {
			if (!is_between) {
				return values[nearest * 3 + 1];
			}
			const T &from = values[idx * 3 + 1], &to = values[idx * 3 + 4];
			// Tangents are slopes per second, both of them onward.
			const float reach = (times[idx + 1] - times[idx]) / 3;
			// A curve given by end slopes is a Bezier curve whose inner points lie a third of the
			// interval along those slopes. With a slope of 3 and keys 0.5 seconds apart, the first
			// inner point is from + 0.5.
			return Interpolate::bezier(from, from + values[idx * 3 + 2] * reach, to - values[idx * 3 + 3] * reach, to, c);
		}
		default: return is_between ? Interpolate::lerp(values[idx], values[idx + 1], c) : values[nearest];
	}
}

template <typename T>
static void set_channel(GLTFAnimation::Interpolation p_interpolation, const PoolVector<float> &p_times, const PoolVector<T> &p_values,
		GLTFAnimation::Channel<T> &r_channel) {
	// Emptied before the check, so a refused channel has no keys and ChannelSampler falls back to
	// the node's own value. A later channel for the same node and path replaces the earlier one.
	r_channel = GLTFAnimation::Channel<T>();
	const int count = p_times.size();
	const int needed = p_interpolation == GLTFAnimation::INTERP_CUBIC_SPLINE ? 3 : 1;
	const int around = p_interpolation == GLTFAnimation::INTERP_CATMULLROMSPLINE ? 2 : 0;
	// Four keys need 4 values when linear or stepped, 6 for Catmull-Rom and 12 for cubic splines.
	// The product is 64 bits wide, so that a large count can't overflow. Failing here ends just
	// this channel, not the import.
	FAIL_IF(count == 0 || p_values.size() < int64_t(count) * needed + around, "There isn't a value for each time.");
	r_channel.interpolation = p_interpolation;
	for (const float time : p_times.read()) {
		r_channel.times.push_back(time);
	}
	for (const T &value : p_values.read()) {
		r_channel.values.push_back(value);
	}
}

Error CustomEditorSceneImporterGLTF::_parse_channel(
		GLTFState &state, const Dictionary &c, const Array &samplers, GLTFAnimation &r_animation) {
	const Dictionary t = GLTFState::get<Dictionary>(c, "target");
	// A channel without a target is skipped, while broken indices further down end the whole
	// import with an error.
	if (!t.has("node") || !t.has("path")) {
		return OK;
	}
	FAIL_IF_V(!c.has("sampler"), ERR_PARSE_ERROR);
	const int sampler = c.get_valid("sampler");
	FAIL_INDEX_V(sampler, samplers.size(), ERR_PARSE_ERROR);
	const int node = t.get_valid("node");
	const String path = t.get_valid("path");
	FAIL_INDEX_V(node, int(state.nodes.size()), ERR_PARSE_ERROR);
	// The entry is made when a node is first mentioned, and further channels of that node fill the
	// same Track.
	GLTFAnimation::Track &track = r_animation.tracks[node];

	const Dictionary s = samplers[sampler];
	FAIL_IF_V(!s.has("input"), ERR_PARSE_ERROR);
	FAIL_IF_V(!s.has("output"), ERR_PARSE_ERROR);
	const int output = s.get_valid("output");
	const String interpolation_name = GLTFState::get<String>(s, "interpolation");
	// Stays linear when the name is absent or unknown.
	GLTFAnimation::Interpolation interpolation = GLTFAnimation::INTERP_LINEAR;
	int output_count = 1;
	if (interpolation_name == "STEP") {
		interpolation = GLTFAnimation::INTERP_STEP;
	} else if (interpolation_name == "CATMULLROMSPLINE") {
		interpolation = GLTFAnimation::INTERP_CATMULLROMSPLINE;
		output_count = 3;
	} else if (interpolation_name == "CUBICSPLINE") {
		interpolation = GLTFAnimation::INTERP_CUBIC_SPLINE;
		output_count = 3;
	}
	const PoolVector<float> times = _decode_accessor_as_float(state, s.get_valid("input"), false);
	const PoolVector<float>::Read read_times = times.read();
	// NaN compares false with everything: it would stall the key search in _interpolate_track and
	// break the sort in bake_weights. An infinite time would make the animation's length infinite.
	const bool is_endless = std::any_of(read_times.begin(), read_times.end(), [](float p_time) { return !std::isfinite(p_time); });
	FAIL_IF_V(is_endless, ERR_PARSE_ERROR);

	if (path == "translation") {
		set_channel(interpolation, times, _decode_accessor_as_vec3(state, output, false), track.translation_track);
	} else if (path == "rotation") {
		set_channel(interpolation, times, _decode_accessor_as_quat(state, output, false), track.rotation_track);
	} else if (path == "scale") {
		set_channel(interpolation, times, _decode_accessor_as_vec3(state, output, false), track.scale_track);
	} else if (path == "weights") {
		const PoolVector<float> weights = _decode_accessor_as_float(state, output, false);
		// How many weights belong to a key is known from the mesh alone, so the node must have
		// one, and it must have blend weights.
		FAIL_INDEX_V(state.nodes[node]->mesh, int(state.meshes.size()), ERR_PARSE_ERROR);
		const GLTFMesh *mesh = &state.meshes[state.nodes[node]->mesh];
		FAIL_IF_V(mesh->blend_weights.size() == 0, ERR_PARSE_ERROR);
		const int wc = mesh->blend_weights.size();
		// For example, 5 linear keys for 4 blend shapes need 20 values, and with cubic splines 60.
		const int64_t expected_value_count = int64_t(times.size()) * output_count * wc;
		FAIL_IF_V(weights.size() != expected_value_count, ERR_PARSE_ERROR,
				"Invalid weight data, expected " + itos(expected_value_count) + " weight values, got " + itos(weights.size()) +
						" instead.");
		track.weight_tracks.clear();
		if (times.empty()) {
			return OK;
		}
		// All weights of the first key, then those of the next.
		const PoolVector<float>::Read read = weights.read();
		track.weight_tracks.resize(wc);
		for (int k = 0; k < wc; ++k) {
			GLTFAnimation::Channel<float> &channel = track.weight_tracks[k];
			channel.interpolation = interpolation;
			for (const float time : read_times) {
				channel.times.push_back(time);
			}
			// Picks every wc-th value from k on. For two shapes and one cubic key the values are
			// in0, in1, value0, value1, out0, out1; k = 1 takes 1, 3 and 5, which is the order of
			// three that _interpolate_track reads.
			for (int i = k; i < weights.size(); i += wc) {
				channel.values.push_back(read[i]);
			}
		}
	} else {
		// An unknown path costs this channel its effect, but the import goes on.
		PRINT_WARNING("Invalid path '" + path + "'.");
	}
	return OK;
}

Error CustomEditorSceneImporterGLTF::_parse_animations(GLTFState &state) {
	if (!state.json.has("animations")) {
		return OK;
	}
	const Array animations = state.json.get_valid("animations");
	for (const Variant &entry : animations) {
		const Dictionary d = entry;
		if (!d.has("channels") || !d.has("samplers")) {
			continue;
		}
		GLTFAnimation animation;
		if (d.has("name")) {
			const String name = d.get_valid("name");
			// The start or end of the document's own name decides, before it is made valid and
			// unique: "walk_loop" loops, "walk_loop_2" doesn't.
			animation.loop = name.begins_with("loop") || name.ends_with("loop") || name.begins_with("cycle") || name.ends_with("cycle");
			// Without a name it stays empty here, and _import_animation finds one.
			animation.name = _gen_unique_animation_name(state, name);
		}
		const Array channels = d.get_valid("channels");
		const Array samplers = d.get_valid("samplers");
		for (const Variant &channel : channels) {
			const Error err = _parse_channel(state, channel, samplers, animation);
			if (err != OK) {
				return err;
			}
		}
		state.animations.push_back(std::move(animation));
	}
	print_verbose("glTF: Total animations '" + itos(state.animations.size()) + "'.");
	return OK;
}

// Calls the function with the times of the keys: one at the start, one at the end, and the others at even distances.
template <typename F>
static void bake(float p_length, int p_fps, F p_insert_key) {
	p_insert_key(0.0f);
	// Times are divided out of i and not summed up, so rounding errors don't grow. One second at 4
	// keys per second gives 0, 0.25, 0.5, 0.75 and 1. Without a positive p_fps just the first and
	// last key remain. ChannelSampler relies on the rising order.
	for (int i = 1; p_fps > 0 && double(i) / p_fps < p_length; ++i) {
		p_insert_key(float(double(i) / p_fps));
	}
	p_insert_key(p_length);
}

// Follows a channel, or stays at one value without it.
template <typename T>
class ChannelSampler {
	// Held by reference, so the channel must outlive the sampler.
	const GLTFAnimation::Channel<T> &channel;
	const T base;
	// Moves forward only, so each run over the times needs a new sampler.
	int next_key = 0;

public:
	ChannelSampler(const GLTFAnimation::Channel<T> &p_channel, const T &p_base) : channel(p_channel), base(p_base) {}
	T sample(float p_time) { return channel.times.empty() ? base : _interpolate_track(channel, p_time, next_key); }
};

static bool is_invertible(const Basis &p_basis) {
	const real_t determinant = p_basis.determinant();
	// Only an exact zero counts as flat; the finite test also turns away NaN and infinity.
	return std::isfinite(determinant) && determinant != 0;
}

static void bake_movement(const Ref<Animation> &animation, int p_track, const GLTFNode &p_node, const GLTFAnimation::Track &p_channels,
		float p_length, int p_fps) {
	// A rotation of length zero can't be normalized; the check two lines below then puts no
	// rotation in its place.
	const Quat rotation = p_node.rotation.normalized();
	ChannelSampler<Vector3> translations(p_channels.translation_track, p_node.translation);
	ChannelSampler<Quat> rotations(p_channels.rotation_track, rotation.is_normalized() ? rotation : Quat());
	ChannelSampler<Vector3> scales(p_channels.scale_track, p_node.scale);
	const bool is_bone = p_node.skeleton >= 0;
	// Undoes the rest: with an unrotated, unscaled rest at height 2, a key at height 3 becomes a
	// pose of 1. A rest that can't be inverted is left out, and the keys stay as they are.
	const Transform from_rest = is_bone && is_invertible(p_node.xform.basis) ? p_node.xform.affine_inverse() : Transform();
	bake(p_length, p_fps, [&](float p_time) {
		Vector3 pos = translations.sample(p_time);
		Quat rot = rotations.sample(p_time);
		Vector3 scale = scales.sample(p_time);
		if (is_bone) {
			// Poses are relative to the bone's rest.
			Transform xform;
			xform.basis.set_quat_scale(rot, scale);
			xform.origin = pos;
			xform = from_rest * xform;
			// What is scaled to nothing is turned all the same.
			rot = (is_invertible(xform.basis) ? xform.basis : from_rest.basis * Basis(rot)).get_rotation_quat().normalized();
			scale = xform.basis.get_scale();
			pos = xform.origin;
		}
		animation->transform_track_insert_key(p_track, p_time, pos, rot, scale);
	});
}

static void bake_weights(
		const Ref<Animation> &animation, int p_track, const GLTFAnimation::Channel<float> &p_channel, float p_length, int p_fps) {
	const bool is_step = p_channel.interpolation == GLTFAnimation::INTERP_STEP;
	// The engine knows these two kinds itself, so the keys keep their own times and p_fps has no
	// part in it.
	if (is_step || p_channel.interpolation == GLTFAnimation::INTERP_LINEAR) {
		animation->track_set_interpolation_type(p_track, is_step ? Animation::INTERPOLATION_NEAREST : Animation::INTERPOLATION_LINEAR);
		// Keys in any other order would make room for each other.
		LocalVector<int> order;
		order.resize(p_channel.times.size());
		std::iota(order.begin(), order.end(), 0);
		// Indices are sorted because times and values lie in separate arrays. A stable sort keeps
		// keys of equal time in the document's order.
		std::stable_sort(order.begin(), order.end(), [&](int p_a, int p_b) { return p_channel.times[p_a] < p_channel.times[p_b]; });
		for (const int j : order) {
			animation->track_insert_key(p_track, p_channel.times[j], p_channel.values[j]);
		}
		return;
	}
	ChannelSampler<float> weights(p_channel, 0);
	bake(p_length, p_fps, [&](float p_time) { animation->track_insert_key(p_track, p_time, weights.sample(p_time)); });
}

void CustomEditorSceneImporterGLTF::_import_animation(GLTFState &state, AnimationPlayer *ap, int p_index, int p_bake_fps) {
	const GLTFAnimation &anim = state.animations[p_index];
	String name = anim.name;
	// A name from the document was made unique while parsing and is kept. A nameless animation
	// draws new names until one isn't taken by another animation.
	while (name == "" || (anim.name == "" && state.unique_animation_names.has(name))) {
		name = _gen_unique_name(state, "Animation");
	}
	const Ref<Animation> animation(memnew(Animation));
	animation->set_name(name);
	animation->set_loop(anim.loop);

	const Node *root = ap->get_parent();
	// Paths start at the player's parent. The subname is a bone or a property, as in
	// "Body/Skeleton:Hand"; without one the plain path is used.
	const auto add_track = [&](Animation::TrackType p_type, const Node *p_target, const String &p_subname) {
		const int track_idx = animation->add_track(p_type);
		const NodePath path = root->get_path_to(p_target);
		animation->track_set_path(
				track_idx, p_subname == "" ? path : NodePath(path.get_names(), Vector<StringName>{ StringName(p_subname) }, false));
		return track_idx;
	};

	float length = 0;
	for (const auto &[node_i, track] : anim.tracks) {
		const GLTFNode &node = *state.nodes[node_i];
		for (const LocalVector<float> *times : { &track.rotation_track.times, &track.translation_track.times, &track.scale_track.times }) {
			// A running maximum over the nodes so far, which doesn't need sorted times. It covers
			// the current node's own keys before they are baked.
			length = std::accumulate(times->begin(), times->end(), length, MAX<float>);
		}
		for (const GLTFAnimation::Channel<float> &weights : track.weight_tracks) {
			length = std::accumulate(weights.times.begin(), weights.times.end(), length, MAX<float>);
		}
		const int64_t track_count = track.weight_tracks.size() + 1;
		// 10 seconds at 30 keys per second make 302, with the first and last key counted. As a
		// double, a huge length can be compared with MAX_KEYS before it is turned into an integer.
		const double keys = double(length) * MAX(p_bake_fps, 0) + 2;
		const bool is_too_long = keys > MAX_KEYS || !state.take_bytes(int64_t(keys) * track_count * sizeof(Animation::TransformKey));
		// Leaves before add_animation, so the player gets nothing of this animation.
		FAIL_IF(is_too_long, "The animation is too long: " + name);

		// A bone that took the node's place has its movement, too.
		const int moved_i = node.fake_joint >= 0 ? node.fake_joint : node_i;
		const GLTFNode &moved = *state.nodes[moved_i];
		const auto *scene_node = state.scene_nodes.find(moved_i);
		// Without this, a node that has just weights would get a transform track holding it in
		// place.
		const bool is_moved =
				!track.rotation_track.times.empty() || !track.translation_track.times.empty() || !track.scale_track.times.empty();
		// Where bones bend a mesh, its own place doesn't count.
		if (is_moved && scene_node && root->is_a_parent_of(scene_node->value())) {
			const int track_idx = add_track(Animation::TYPE_TRANSFORM, scene_node->value(), moved.skeleton >= 0 ? moved.name : String());
			animation->track_set_imported(track_idx, true);
			bake_movement(animation, track_idx, moved, track, length, p_bake_fps);
		}
		// The mesh may hang on another node's instance, and the weights must drive that one.
		const GLTFNode &shown = node.shown_by >= 0 ? *state.nodes[node.shown_by] : node;
		for (int i = 0; shown.mesh_instance && i < int(track.weight_tracks.size()); ++i) {
			const String prop = "blend_shapes/" + String(state.meshes[shown.mesh].mesh->get_blend_shape_name(i));
			const int track_idx = add_track(Animation::TYPE_VALUE, shown.mesh_instance, prop);
			bake_weights(animation, track_idx, track.weight_tracks[i], length, p_bake_fps);
		}
	}
	animation->set_length(length);
	ap->add_animation(name, animation);
}
