#include "scene/2d/audio/audio_stream_player_2d.h"

#include "core/object/object_guard.h"
#include "scene/2d/physics/area_2d.h"
#include "scene/tree/viewport.h"
#include "scene/worlds/world_2d.h"
#include "servers/physics_2d/physics_2d_server.h"

AudioStreamPlayer2D::AudioStreamPlayer2D() {
	if (AudioServer *server = AudioServer::get_singleton()) {
		server->connect("bus_layout_changed", this, "_bus_layout_changed");
	}
}

void AudioStreamPlayer2D::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			AudioServer::get_singleton()->add_callback(_mix_player, this);
			if (autoplay) {
				play();
			}
			break;
		case NOTIFICATION_EXIT_TREE: AudioServer::get_singleton()->remove_callback(_mix_player, this); break;
		case NOTIFICATION_INTERNAL_PHYSICS_PROCESS: _physics_step(); break;
		case NOTIFICATION_PAUSED:
			if (!can_process()) {
				set_stream_paused(true);
			}
			break;
		case NOTIFICATION_UNPAUSED: set_stream_paused(false); break;
	}
}

void AudioStreamPlayer2D::_physics_step() {
	if (playback.wants_outputs()) {
		const Ref<World2D> world_2d = get_world_2d();
		FAIL_IF(world_2d.is_null());
		_write_outputs(world_2d.ptr(), playback.get_written_table());
		playback.publish_outputs();
	}
	if (!playback.advance()) {
		set_physics_process_internal(false);
		const ObjectGuard guard(this);
		emit_signal(SceneStringNames::get_singleton()->finished);
		if (guard && loop) {
			play();
		}
	}
}

int AudioStreamPlayer2D::_find_bus_index(const World2D *p_world) const {
	constexpr int MAX_AREAS = 32;
	const AudioServer *server = AudioServer::get_singleton();
	if (Physics2DDirectSpaceState *state = p_world->get_direct_space_state()) {
		Physics2DDirectSpaceState::ShapeResult areas[MAX_AREAS];
		const int count = state->intersect_point(get_global_position(), areas, MAX_AREAS, Set<RID>(), area_mask, false, true);
		for (int i = 0; i < count; ++i) {
			const Area2D *area = cast_to<Area2D>(areas[i].collider);
			if (area && area->is_overriding_audio_bus()) {
				return server->find_bus_index(area->get_audio_bus_name());
			}
		}
	}
	return server->find_bus_index(bus);
}

void AudioStreamPlayer2D::_write_outputs(const World2D *p_world, OutputTable &r_table) const {
	const Vector2 position = get_global_position();
	const int bus_index = _find_bus_index(p_world);
	const float gain = get_audio_gain(volume_db);
	r_table.count = 0;
	for (const auto &[viewport, sight] : p_world->get_indexer().get_viewports()) {
		if (r_table.count == OutputTable::MAX_OUTPUTS) {
			break;
		}
		if (!viewport->is_audio_listener_2d()) {
			continue;
		}
		const Transform2D to_screen = viewport->get_global_canvas_transform() * viewport->get_canvas_transform();
		const Vector2 screen_size = viewport->get_visible_rect().size;
		const float distance = position.distance_to(to_screen.affine_inverse().xform(screen_size * 0.5));
		if (distance > max_distance) {
			continue;
		}
		const float multiplier = std::pow(1.0f - distance / max_distance, attenuation) * gain;
		const float pan = CLAMP(to_screen.xform(position).x / screen_size.x, 0.0f, 1.0f);
		const AudioFrame volume(multiplier * (1 - pan), multiplier * pan);
		const bool is_finite = std::isfinite(volume.l) && std::isfinite(volume.r);
		r_table.outputs[r_table.count++] = { is_finite ? volume : AudioFrame(), bus_index, viewport };
	}
}

void AudioStreamPlayer2D::play(float p_from_position) {
	if (hvk_get_function_property_enable() && playback.play(p_from_position)) {
		set_physics_process_internal(true);
	}
}

void AudioStreamPlayer2D::stop() {
	if (playback.stop()) {
		set_physics_process_internal(false);
	}
}

void AudioStreamPlayer2D::set_pitch_scale(float p_pitch_scale) {
	FAIL_IF(p_pitch_scale <= 0.0);
	playback.set_pitch_scale(p_pitch_scale);
}

void AudioStreamPlayer2D::set_max_distance(float p_pixels) {
	FAIL_IF(p_pixels <= 0.0);
	max_distance = p_pixels;
}

StringName AudioStreamPlayer2D::get_bus() const { return get_heard_bus(bus); }

void AudioStreamPlayer2D::_set_playing(bool p_enable) {
	if (!hvk_get_function_property_enable()) {
		return;
	}
	if (p_enable) {
		play();
	} else {
		stop();
	}
}

void AudioStreamPlayer2D::_mix_player(void *p_player) { static_cast<AudioStreamPlayer2D *>(p_player)->_mix(); }

void AudioStreamPlayer2D::_mix() {
	Playback::Block block;
	if (!playback.begin_block(block)) {
		return;
	}
	playback.fill_block(block, 1);
	if (block.forgets_ramps) {
		ramp_table.count = 0;
	}
	for (int i = 0; i < block.table->count; ++i) {
		const ListenerOutput &output = block.table->outputs[i];
		AudioFrame start = output.volume;
		for (int j = 0; j < ramp_table.count; ++j) {
			if (ramp_table.outputs[j].viewport == output.viewport) {
				start = ramp_table.outputs[j].volume;
			}
		}
		_add_output(output, block, block.is_fading_in ? AudioFrame() : start);
	}
	ramp_table = *block.table;
	playback.end_block();
}

void AudioStreamPlayer2D::_add_output(const ListenerOutput &p_output, const Playback::Block &p_block, const AudioFrame &p_start) const {
	AudioServer *server = AudioServer::get_singleton();
	const AudioFrame target = p_block.is_fading_out ? AudioFrame() : p_output.volume;
	for (int channel = 0; channel < server->get_channel_count(); ++channel) {
		// The buses may have changed since the last physics step.
		if (!server->thread_has_channel_mix_buffer(p_output.bus_index, channel)) {
			return;
		}
		AudioFrame *sum = server->thread_get_channel_mix_buffer(p_output.bus_index, channel);
		add_ramped_frames(sum, p_block.frames, p_block.count, p_start, target);
	}
}

void AudioStreamPlayer2D::validate_property_info(PropertyInfo &r_property) const {
	Node2D::validate_property_info(r_property);
	list_buses(r_property);
}

void AudioStreamPlayer2D::_bind_methods() {
	bind_audio_player_methods<AudioStreamPlayer2D>();
	ClassDB::bind_method({ "_set_playing", "enable" }, &AudioStreamPlayer2D::_set_playing);
	ClassDB::bind_method({ "_is_active" }, &AudioStreamPlayer2D::_is_active);
	ClassDB::bind_method({ "set_max_distance", "pixels" }, &AudioStreamPlayer2D::set_max_distance);
	ClassDB::bind_method({ "get_max_distance" }, &AudioStreamPlayer2D::get_max_distance);
	ClassDB::bind_method({ "set_attenuation", "curve" }, &AudioStreamPlayer2D::set_attenuation);
	ClassDB::bind_method({ "get_attenuation" }, &AudioStreamPlayer2D::get_attenuation);
	ClassDB::bind_method({ "set_area_mask", "mask" }, &AudioStreamPlayer2D::set_area_mask);
	ClassDB::bind_method({ "get_area_mask" }, &AudioStreamPlayer2D::get_area_mask);
	ClassDB::bind_method({ "set_stream_paused", "pause" }, &AudioStreamPlayer2D::set_stream_paused);
	ClassDB::bind_method({ "get_stream_paused" }, &AudioStreamPlayer2D::get_stream_paused);
	ClassDB::bind_method({ "get_stream_playback" }, &AudioStreamPlayer2D::get_stream_playback);
	ClassDB::bind_method({ "_bus_layout_changed" }, &AudioStreamPlayer2D::_bus_layout_changed);

	bind_audio_player_properties<AudioStreamPlayer2D>();
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "max_distance", PROPERTY_HINT_EXP_RANGE, "1,4096,1,or_greater"), "set_max_distance",
			"get_max_distance");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "attenuation", PROPERTY_HINT_EXP_EASING, "attenuation",
						  PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_BIT_27),
			"set_attenuation", "get_attenuation");
	bind_audio_player_bus<AudioStreamPlayer2D>();
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "area_mask", PROPERTY_HINT_LAYERS_2D_PHYSICS, "", PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_BIT_27),
			"set_area_mask", "get_area_mask");
}
