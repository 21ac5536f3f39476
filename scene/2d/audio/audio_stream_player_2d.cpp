/*
 * Works out how loud each listening viewport hears the sound left and right, and mixes it into a
 * bus with these gains. `_update_listener_outputs` fills a table from the places of the node and
 * the viewports, with one bus from `_find_bus_index` for all of them. `_mix_output` takes one
 * output and one block of sound and ramps from the last gains to the new ones, so that a moving
 * sound doesn't jump between blocks.
 */
#include "scene/2d/audio/audio_stream_player_2d.h"

#include "scene/2d/physics/area_2d.h"
#include "scene/tree/canvas_layer.h"
#include "scene/viewport/viewport.h"
#include "scene/worlds/world_2d.h"
#include "servers/physics_2d/physics_2d_server.h"

// The layer on which the item stays where it is on the screen, wherever the camera goes. Null for the level, and for layers that follow.
static const CanvasLayer *find_fixed_layer(const CanvasItem *p_item) {
	const CanvasLayer *layer = Object::cast_to<CanvasLayer>(ObjectDB::get_instance(p_item->get_canvas_layer_id()));
	return layer && !layer->is_following_viewport() ? layer : nullptr;
}

// Takes the bus of the first area at the node's position that overrides it and shares the node's
// fixed layer, or has none if the node has none. At most 32 areas are looked at, including those
// that override nothing. Without a match it is the player's own bus.
int AudioStreamPlayer2D::_find_bus_index(const World2D *p_world) const {
	constexpr int MAX_AREAS = 32;
	const AudioServer *server = AudioServer::get_singleton();
	if (Physics2DDirectSpaceState *state = p_world->get_direct_space_state()) {
		Physics2DDirectSpaceState::ShapeResult areas[MAX_AREAS];
		const int count = state->intersect_point(get_global_position(), areas, MAX_AREAS, Set<RID>(), area_mask, false, true);
		for (int i = 0; i < count; ++i) {
			const Area2D *area = cast_to<Area2D>(areas[i].collider);
			// Another layer only has the same numbers for its places.
			if (area && area->is_overriding_audio_bus() && find_fixed_layer(area) == find_fixed_layer(this)) {
				return server->find_bus_index(area->get_audio_bus_name());
			}
		}
	}
	return server->find_bus_index(bus);
}

// False, with the table untouched, when the node has no world; otherwise true, even if no viewport
// hears the sound and the table stays empty.
bool AudioStreamPlayer2D::_update_listener_outputs(OutputTable &r_table) {
	const Ref<World2D> world_2d = get_world_2d();
	FAIL_IF_V(world_2d.is_null(), false);
	const Vector2 position = get_global_position();
	const int bus_index = _find_bus_index(world_2d.ptr());
	const float gain = get_audio_gain(volume_db);
	const CanvasLayer *layer = find_fixed_layer(this);
	r_table.count = 0;
	for (const auto &[viewport, sight] : world_2d->get_indexer().get_viewports()) {
		if (r_table.count == OutputTable::MAX_OUTPUTS) {
			break;
		}
		if (!viewport->is_audio_listener_2d()) {
			continue;
		}
		const bool is_on_layer = layer && viewport == get_viewport();
		const Transform2D to_viewport = is_on_layer ? layer->get_transform() : viewport->get_canvas_transform();
		// Such a layer can't be inverted below, so it gives no output.
		if (is_on_layer && to_viewport.basis_determinant() == 0) {
			continue;
		}
		const Transform2D to_screen = viewport->get_global_canvas_transform() * to_viewport;
		const Vector2 screen_size = viewport->get_visible_rect().size;
		// The screen's centre is brought back into the node's coordinates, so that the distance
		// has the same units as max_distance at any zoom.
		const float distance = position.distance_to(to_screen.affine_inverse().xform(screen_size * 0.5));
		if (distance > max_distance) {
			continue;
		}
		// With max_distance 2000, a node 500 away gets 0.75 of the gain at attenuation 1, and 0.75
		// squared, 0.5625, at attenuation 2.
		const float multiplier = std::pow(1.0f - distance / max_distance, attenuation) * gain;
		// On a screen 1000 wide, a node shown at x = 250 has pan 0.25: 0.75 goes left and 0.25
		// right. Beyond an edge it is heard on that side alone.
		const float pan = CLAMP(to_screen.xform(position).x / screen_size.x, 0.0f, 1.0f);
		const AudioFrame volume(multiplier * (1 - pan), multiplier * pan);
		// A screen without width, or a negative attenuation at exactly max_distance, can give
		// gains that aren't finite. They become silence before they reach a bus.
		const bool is_finite = std::isfinite(volume.l) && std::isfinite(volume.r);
		r_table.outputs[r_table.count++] = { is_finite ? volume : AudioFrame(), bus_index, viewport };
	}
	return true;
}

void AudioStreamPlayer2D::_mix_output(
		const StreamVoice::Block &p_block, const ListenerOutput2D &p_output, ListenerOutput2D &r_last, bool p_was_heard) {
	AudioServer *server = AudioServer::get_singleton();
	// A block that fades in starts from silence, and one that fades out ends there.
	const AudioFrame from = p_block.fades_in ? AudioFrame() : r_last.volume;
	const AudioFrame to = p_block.fades_out ? AudioFrame() : p_output.volume;
	for (int channel = 0; channel < server->get_channel_count(); ++channel) {
		// The buses may have changed since the last physics step.
		if (!server->thread_has_channel_mix_buffer(p_output.bus_index, channel)) {
			return;
		}
		add_ramped_frames(server->thread_get_channel_mix_buffer(p_output.bus_index, channel), p_block.frames, p_block.count, from, to);
	}
}

void AudioStreamPlayer2D::set_pitch_scale(float p_pitch_scale) {
	FAIL_IF(p_pitch_scale <= 0.0);
	voice.set_pitch_scale(p_pitch_scale);
}

void AudioStreamPlayer2D::set_max_distance(float p_pixels) {
	// `_update_listener_outputs` divides by this, so zero is refused and the old value stays.
	FAIL_IF(p_pixels <= 0.0);
	max_distance = p_pixels;
}

void AudioStreamPlayer2D::validate_property_info(PropertyInfo &r_property) const {
	PositionalPlayerNode::validate_property_info(r_property);
	list_buses(r_property);
}

void AudioStreamPlayer2D::_bind_methods() {
	constexpr InheritedMethodBinder<AudioStreamPlayer2D> bind;
	bind_sound_player_methods<AudioStreamPlayer2D>([&] {
		bind({ "set_volume_db", "volume_db" }, &AudioStreamPlayer2D::set_volume_db);
		bind({ "get_volume_db" }, &AudioStreamPlayer2D::get_volume_db);
	});
	bind({ "_set_playing", "enable" }, &AudioStreamPlayer2D::_set_playing);
	bind({ "_is_active" }, &AudioStreamPlayer2D::_is_active);
	bind({ "set_max_distance", "pixels" }, &AudioStreamPlayer2D::set_max_distance);
	bind({ "get_max_distance" }, &AudioStreamPlayer2D::get_max_distance);
	bind({ "set_attenuation", "curve" }, &AudioStreamPlayer2D::set_attenuation);
	bind({ "get_attenuation" }, &AudioStreamPlayer2D::get_attenuation);
	bind({ "set_area_mask", "mask" }, &AudioStreamPlayer2D::set_area_mask);
	bind({ "get_area_mask" }, &AudioStreamPlayer2D::get_area_mask);
	bind_sound_player_pause<AudioStreamPlayer2D>();
	bind({ "_bus_layout_changed" }, &AudioStreamPlayer2D::_bus_layout_changed);

	bind_sound_player_properties<AudioStreamPlayer2D>([] {
		// The range is a hint for the editor; the setter takes any value.
		BIND_PROPERTY(PropertyInfo(Variant::REAL, "volume_db", PROPERTY_HINT_RANGE, "-80,24"), "set_volume_db", "get_volume_db");
	});
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "max_distance", PROPERTY_HINT_EXP_RANGE, "1,4096,1,or_greater"), "set_max_distance",
			"get_max_distance");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "attenuation", PROPERTY_HINT_EXP_EASING, "attenuation", PROPERTY_USAGE_MARKED),
			"set_attenuation", "get_attenuation");
	bind_bus_property<AudioStreamPlayer2D>();
	BIND_PROPERTY(PropertyInfo(Variant::INT, "area_mask", PROPERTY_HINT_LAYERS_2D_PHYSICS, "", PROPERTY_USAGE_MARKED), "set_area_mask",
			"get_area_mask");
}
