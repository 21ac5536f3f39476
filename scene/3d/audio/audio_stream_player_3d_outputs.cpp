/*
 * Computes what each listening viewport hears of the sound. `_update_listener_outputs` gathers
 * what is the same for all, such as position, velocity, area and bus, and then fills one table
 * entry for each camera whose viewport listens. For each entry, `_write_output` takes the source
 * into the listener's space and derives volumes, damping, echo and Doppler pitch from there. The
 * echo builds on the finished direct volumes, so it has to come after them.
 */
#include "core/math/math_funcs.h"
#include "scene/3d/audio/audio_stream_player_3d.h"
#include "scene/3d/audio/listener.h"
#include "scene/3d/audio/speaker_panning.h"
#include "scene/3d/camera.h"
#include "scene/3d/physics/area.h"
#include "scene/viewport/viewport.h"
#include "scene/worlds/world.h"
#include "servers/physics_3d/physics_server.h"

// Of a speaker between its neighbours: 1 / sqrt(2).
static constexpr float DIAGONAL = 0.70710677f;

static bool is_finite(const AudioFrame &p_frame) { return std::isfinite(p_frame.l) && std::isfinite(p_frame.r); }

float AudioStreamPlayer3D::_get_attenuation_db(float p_distance) const {
	constexpr double NEAREST = 0.00001;
	// All models work on the distance in units. At 2 units the inverse model gives about -6 dB,
	// the inverse square about -12 dB and the logarithmic, which uses the natural logarithm, about
	// -14 dB.
	const float units = p_distance / unit_size;
	float attenuation = 0;
	switch (attenuation_model) {
		// `NEAREST` keeps the result finite at distance 0: there it is +100 dB, which `max_db`
		// then cuts down.
		case ATTENUATION_INVERSE_DISTANCE: attenuation = float(Math::linear2db(1.0 / (units + NEAREST))); break;
		case ATTENUATION_INVERSE_SQUARE_DISTANCE: attenuation = float(Math::linear2db(1.0 / (units * units + NEAREST))); break;
		case ATTENUATION_LOGARITHMIC: attenuation = float(-20.0 * std::log(units + NEAREST)); break;
		case ATTENUATION_DISABLED: break;
		default: PRINT_ERROR("Unknown attenuation type");
	}
	const float level = attenuation + unit_db;
	// What is no number stays none, and is silent.
	return level > max_db ? max_db : level;
}

const Area *AudioStreamPlayer3D::_find_area(const Source &p_source) const {
	constexpr int MAX_AREAS = 32;
	if (!p_source.space) {
		return nullptr;
	}
	PhysicsDirectSpaceState::ShapeResult results[MAX_AREAS];
	// The last two arguments leave out bodies and ask for areas.
	const int count = p_source.space->intersect_point(p_source.position, results, MAX_AREAS, Set<RID>(), area_mask, false, true);
	for (int i = 0; i < count; ++i) {
		const Area *area = cast_to<Area>(results[i].collider);
		// The first area that has something to say about buses wins; others that overlap the point
		// are passed over. No more than 32 hits are looked at.
		if (area && (area->is_overriding_audio_bus() || area->is_using_reverb_bus())) {
			return area;
		}
	}
	return nullptr;
}

bool AudioStreamPlayer3D::_update_listener_outputs(OutputTable &r_table) {
	const Ref<World> world = get_world();
	// Without a world the table is left untouched, and false tells the caller so.
	FAIL_IF_V(world.is_null(), false);
	const AudioServer *server = AudioServer::get_singleton();
	Source source;
	source.position = get_global_transform().origin;
	if (doppler_tracking != DOPPLER_TRACKING_DISABLED) {
		source.velocity = position_tracker->get_tracked_linear_velocity();
	}
	source.space = world->get_direct_space_state();
	source.area = _find_area(source);
	// An area that only adds an echo is also found, but then the direct sound stays on the node's
	// own bus.
	source.bus_index = server->find_bus_index(source.area && source.area->is_overriding_audio_bus() ? source.area->get_audio_bus() : bus);

	r_table.count = 0;
	List<Camera *> cameras;
	world->get_indexer().collect_cameras(&cameras);
	for (const Camera *camera : cameras) {
		if (r_table.count == OutputTable::MAX_OUTPUTS) {
			break;
		}
		const Viewport *viewport = camera->get_viewport();
		// The entry is written in place and counts only when the listener hears something;
		// otherwise the next camera writes over it.
		if (viewport && viewport->is_audio_listener() && _write_output(source, camera, r_table.outputs[r_table.count])) {
			++r_table.count;
		}
	}
	return true;
}

bool AudioStreamPlayer3D::_write_output(const Source &p_source, const Camera *p_camera, ListenerOutput3D &r_output) const {
	const Viewport *viewport = p_camera->get_viewport();
	const Listener *listener_node = viewport->get_listener();
	Transform listener = listener_node ? listener_node->get_global_transform() : p_camera->get_global_transform();
	listener.basis = listener.basis.unmirrored();
	// The ear has no scale, so that lengths in its space are still world units, as the attenuation
	// and `max_distance` expect.
	const Transform ear = listener.orthonormalized();
	const Vector3 local_position = ear.affine_inverse().xform(p_source.position);
	const Vector3 direction = local_position.normalized();
	const float distance = local_position.length();

	Vector3 area_point;
	// The nearest point of the area matters only for the uniform part of the echo, so the physics
	// query is skipped when there is none. `_write_reverb` makes the same distinction and doesn't
	// use the point then.
	if (p_source.area && p_source.area->is_using_reverb_bus() && p_source.area->get_reverb_uniformity() > 0) {
		const Vector3 nearest = p_source.space->get_closest_point_to_object_volume(p_source.area->get_rid(), listener.origin);
		area_point = listener.affine_inverse().xform(nearest);
		// The listener may be too far from the echoes, too.
		if (max_distance > 0 && area_point.length() > max_distance) {
			return false;
		}
	}

	float multiplier = get_audio_gain(_get_attenuation_db(distance));
	if (max_distance > 0) {
		// On top of the model, the sound fades evenly to 0 at the greatest distance: with a limit
		// of 20, a listener at 5 keeps 0.75 of the gain. Beyond the limit the listener still has
		// an output, but a silent one.
		multiplier = float(multiplier * MAX(0.0, 1.0 - distance / max_distance));
	}
	r_output = ListenerOutput3D();
	r_output.listener_viewport = viewport;
	r_output.bus_index = p_source.bus_index;
	// This vector stays in world space, because it is compared with the node's global axis.
	r_output.shelf_gain = _get_shelf_gain(p_source.position - listener.origin, multiplier);
	_compute_speaker_volumes(direction, 4, r_output);
	for (AudioFrame &volume : r_output.volumes) {
		volume *= multiplier;
	}
	if (p_source.area && p_source.area->is_using_reverb_bus()) {
		_write_reverb(p_source.area, area_point, r_output);
	}

	if (doppler_tracking != DOPPLER_TRACKING_DISABLED) {
		constexpr float SPEED_OF_SOUND = 343;
		// A listener node counts as standing still; only a camera has a velocity here.
		const Vector3 listener_velocity = listener_node ? Vector3() : p_camera->get_doppler_velocity();
		const Vector3 velocity = ear.basis.xform_inv(p_source.velocity - listener_velocity);
		if (velocity != Vector3()) {
			// The part of the velocity along the line to the source, positive when the two move
			// apart. At 34.3 the pitch is 343 / 377.3, about 0.91; at -34.3 it is about 1.11.
			const float leaving = velocity.length() * direction.dot(velocity.normalized());
			const float pitch = SPEED_OF_SOUND / (SPEED_OF_SOUND + leaving);
			// At exactly -343 the division gives infinity, which the clamp turns into 8.
			r_output.doppler_pitch = std::isnan(pitch) ? 1 : CLAMP(pitch, 0.125f, 8.0f);
		}
	}

	// What is no number would stay in the echoes for ever, once it was mixed.
	for (int i = 0; i < MAX_PAIRS; ++i) {
		if (!is_finite(r_output.volumes[i])) {
			r_output.volumes[i] = AudioFrame();
		}
		if (!is_finite(r_output.reverb_volumes[i])) {
			r_output.reverb_volumes[i] = AudioFrame();
		}
	}
	return true;
}

float AudioStreamPlayer3D::_get_shelf_gain(const Vector3 &p_from_listener, float p_multiplier) const {
	// The damping follows the loss of volume: at a multiplier of 0.25 and -24 dB it is -18 dB.
	// Multipliers above 1 count as 1, so that high frequencies are never raised by it.
	float shelf_db = float((1.0 - MIN(1.0f, p_multiplier)) * attenuation_filter_db);
	if (emission_angle_enabled) {
		const Vector3 axis = get_global_transform().basis.get_axis(2).normalized();
		// The vector runs from the listener to the source, so the angle is 0 for a listener on the
		// side of the negative Z axis. Rounding can push the product slightly past 1, where `acos`
		// has no result, hence the clamp.
		const float angle = Math::rad2deg(std::acos(CLAMP(p_from_listener.normalized().dot(axis), -1.0f, 1.0f)));
		if (angle > emission_angle_degrees) {
			shelf_db += emission_angle_filter_attenuation_db;
		}
	}
	return get_audio_gain(shelf_db);
}

void AudioStreamPlayer3D::_write_reverb(const Area *p_area, const Vector3 &p_area_point, ListenerOutput3D &r_output) const {
	// Of sound from everywhere, by the number of pairs.
	constexpr float CENTRE_LEVELS[MAX_PAIRS] = { 0.5f, 0.25f, 0.16666f, 0.125f };
	const AudioServer *server = AudioServer::get_singleton();
	const int pairs = CLAMP(server->get_channel_count(), 1, MAX_PAIRS);
	const float amount = p_area->get_reverb_amount();
	const float uniformity = p_area->get_reverb_uniformity();
	r_output.reverb_bus_index = server->find_bus_index(p_area->get_reverb_bus());
	// Written this way, the test also catches a uniformity that is no number. The echo is then the
	// direct sound, scaled by the amount.
	if (!(uniformity > 0)) {
		for (int i = 0; i < pairs; ++i) {
			r_output.reverb_volumes[i] = r_output.volumes[i] * amount;
		}
		return;
	}

	const float gain = get_audio_gain(_get_attenuation_db(p_area_point.length()));
	const AudioFrame centre(CENTRE_LEVELS[pairs - 1], CENTRE_LEVELS[pairs - 1]);
	AudioFrame echoes[MAX_PAIRS] = { centre, centre, centre, centre };
	// At full gain or more the echo comes evenly from everywhere, and the levels of `centre` stay.
	if (gain < 1) {
		// The farther the area, the more its echo comes from its side.
		const Vector3 direction = Vector3(p_area_point.x, 0, p_area_point.z).normalized();
		// Maps the side from -1..1 to 0..1: an area straight to the right gives 1, so the left
		// speaker gets 0 and the right one 1.
		const float right = float(direction.x * 0.5 + 0.5);
		echoes[0] = echoes[3] = AudioFrame(1 - right, right);
		if (pairs >= 3) {
			const float front_left = 0.5f + 0.5f * direction.dot(Vector3(-DIAGONAL, 0, -DIAGONAL));
			const float front_right = 0.5f + 0.5f * direction.dot(Vector3(DIAGONAL, 0, -DIAGONAL));
			echoes[1] = AudioFrame(front_left, front_right);
			// Each rear speaker lies opposite the front one on the other side, so its level is the
			// remainder of that one.
			echoes[2] = AudioFrame(1 - front_right, 1 - front_left);
		} else {
			echoes[1] = AudioFrame();
		}
		for (AudioFrame &echo : echoes) {
			// Moves the echo back to the even level as the area comes nearer: with four pairs and
			// a gain of 0.25, a level of 1 becomes 1 - 0.875 * 0.25, about 0.78.
			echo += (centre - echo) * gain;
		}
	}
	for (int i = 0; i < pairs; ++i) {
		const AudioFrame direct = r_output.volumes[i];
		// Uniformity blends from the direct sound at 0 to the area's echo alone at 1; the amount
		// scales the result.
		r_output.reverb_volumes[i] = (direct + (echoes[i] * gain - direct) * uniformity) * amount;
	}
}

void AudioStreamPlayer3D::_compute_speaker_volumes(const Vector3 &p_source_direction, float p_tightness, ListenerOutput3D &r_output) {
	// Front, centre, rear, sides.
	static const Vector3 speaker_direction_table[Spcap::MAX_SPEAKERS] = {
		Vector3(-DIAGONAL, 0, -DIAGONAL),
		Vector3(DIAGONAL, 0, -DIAGONAL),
		Vector3(0, 0, -1),
		Vector3(-DIAGONAL, 0, DIAGONAL),
		Vector3(DIAGONAL, 0, DIAGONAL),
		Vector3(-1, 0, 0),
		Vector3(1, 0, 0),
	};
	// Indexed by the speaker mode, so the order must be that of the modes. Being static, the
	// tables are built once, on the first call.
	static const Spcap panning[] = {
		Spcap(2, speaker_direction_table),
		Spcap(3, speaker_direction_table),
		Spcap(5, speaker_direction_table),
		Spcap(7, speaker_direction_table),
	};
	const int mode = AudioServer::get_singleton()->get_speaker_mode();
	// A mode without a table leaves the volumes as the caller set them, which is silence.
	if (mode < AudioServer::SPEAKER_MODE_STEREO || mode > AudioServer::SPEAKER_SURROUND_71) {
		return;
	}
	float volumes[Spcap::MAX_SPEAKERS] = {};
	panning[mode].compute_volumes(p_source_direction, p_tightness, Spcap::MAX_SPEAKERS, volumes);
	r_output.volumes[0] = AudioFrame(volumes[0], volumes[1]);
	if (mode >= AudioServer::SPEAKER_SURROUND_31) {
		// Low frequencies have no direction.
		r_output.volumes[1] = AudioFrame(volumes[2], 1);
	}
	r_output.volumes[2] = AudioFrame(volumes[3], volumes[4]);
	r_output.volumes[3] = AudioFrame(volumes[5], volumes[6]);
}
