// The walk over the items of a layer.
#include "drivers/gles_common/rasterizer_canvas_batcher.h"

#include "core/engine/engine.h"
#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "core/text/print_string.h"
#include "servers/visual/visual_server_globals.h"

using CanvasItem = RasterizerStorageGLES::Shader::CanvasItem;

// Reads the project's settings into the members and limits those that later code counts or
// multiplies with. Sizes that depend on them are set here too, so changing a setting later has no
// effect until this runs again.
void RasterizerCanvasBatcher::load_batching_settings() {
	const auto get = [](const char *p_name) -> Variant { return ProjectSettings::get_singleton()->get(p_name); };
	use_batching = get("rendering/batching/options/use_batching");
	max_join_item_commands = CLAMP(int(get("rendering/batching/parameters/max_join_item_commands")), 0, 65535);
	colored_vertex_format_threshold = CLAMP(float(get("rendering/batching/parameters/colored_vertex_format_threshold")), 0.0f, 1.0f);
	item_reordering_lookahead = CLAMP(int(get("rendering/batching/parameters/item_reordering_lookahead")), 0, 65535);
	light_max_join_items = CLAMP(int(get("rendering/batching/lights/max_join_items")), 0, 65535);
	single_rect_fallback = get("rendering/batching/options/single_rect_fallback");
	snaps_vertices = get("rendering/2d/snapping/use_gpu_pixel_snap");
	use_software_skinning = get("rendering/2d/options/use_software_skinning");
	scales_ninepatches = int(get("rendering/2d/options/ninepatch_mode")) == 1;
	contracts_uvs = get("rendering/batching/precision/uv_contract");
	// The setting counts in millionths: 100 becomes 0.0001.
	uv_contract_amount = int(get("rendering/batching/precision/uv_contract_amount")) / real_t(1000000);
	light_scissor_area_threshold = get("rendering/batching/lights/scissor_area_threshold");
	uses_light_scissor = light_scissor_area_threshold <= 0.999f;
	if (uses_light_scissor) {
		// The fourth power gives small areas a finer scale: a setting of 0.5 becomes 0.0625, a
		// sixteenth of the screen. `begin_layer` turns that into pixels.
		light_scissor_area_threshold = CLAMP(std::pow(light_scissor_area_threshold, 4.0f), 0.0f, 1.0f);
	}
	batch_buffer_size = get("rendering/batching/parameters/batch_buffer_size");
	// Flashing depends on the setting as it is read here, since `begin_layer` overwrites
	// `use_batching` afterwards. A project without batching has no room for quads and must not be
	// switched to it.
	debug_flash = use_batching && get("rendering/batching/debug/flash_batching");
	diagnose_frame = use_batching && get("rendering/batching/debug/diagnose_frame");

	// Indices have 16 bits.
	batch_state.max_quads = use_batching ? CLAMP(batch_buffer_size / 4, 8, 16383) : 0;
	// Four vertices for each quad. A buffer size of 100000 would give 25000 quads and is held at
	// 16383, so 65532 vertices, the last with index 65531. A size of 10 is raised to 8 quads, or
	// 32 vertices.
	batch_state.vertex_buffer_units = batch_state.max_quads * 4;
	batch_state.vertices.reserve(batch_state.vertex_buffer_units);

	if (use_batching) {
		String text = "OpenGL ES Batching: ON";
		if (OS::get_singleton()->is_stdout_verbose()) {
			const std::pair<const char *, Variant> OPTIONS[] = {
				{ "max_join_item_commands", max_join_item_commands },
				{ "colored_vertex_format_threshold", colored_vertex_format_threshold },
				{ "batch_buffer_size", batch_buffer_size },
				{ "light_scissor_area_threshold", light_scissor_area_threshold },
				{ "item_reordering_lookahead", item_reordering_lookahead },
				{ "light_max_join_items", light_max_join_items },
				{ "single_rect_fallback", single_rect_fallback },
				{ "debug_flash", debug_flash },
				{ "diagnose_frame", diagnose_frame },
			};
			text += "\n\tOPTIONS";
			for (const auto &[name, value] : OPTIONS) {
				text += String("\n\t") + name + " " + String(value);
			}
		}
		print_line(text);
	}
	// This comes after the options are printed, so they show the project's value and not the
	// replacement.
	if (colored_vertex_format_threshold > 0.995f) {
		// Never, not even when every quad has a colour of its own.
		colored_vertex_format_threshold = 1.01f;
	}
}

// An item that borrows its material from another takes that one's, even if it has a material
// itself. The result is a reference into one of the two items and lasts no longer than they do.
const RID &RasterizerCanvasBatcher::_get_material_rid(const Item *p_item) {
	return p_item->material_owner ? p_item->material_owner->material : p_item->material;
}

// No material, a material without a shader and a shader of another mode all give null. Callers
// then treat the item as one without a shader: mixed and lit.
const RasterizerCanvasBatcher::Shader *RasterizerCanvasBatcher::_get_shader(const Material *p_material) {
	const Shader *shader = p_material ? p_material->shader_record : nullptr;
	return shader && shader->mode == VisualServer::SHADER_CANVAS_ITEM ? shader : nullptr;
}

// Disabled blending is kept just where the target is transparent. On an opaque one it becomes
// mixing, which also keeps the item lit, as `_is_unshaded` gets the mode from here.
int RasterizerCanvasBatcher::_get_blend_mode(const Shader *p_shader) const {
	const int mode = p_shader ? p_shader->canvas_item.blend_mode : CanvasItem::BLEND_MODE_MIX;
	return mode == CanvasItem::BLEND_MODE_DISABLED && !_is_transparent() ? CanvasItem::BLEND_MODE_MIX : mode;
}

// Expects the result of `_get_blend_mode`, not the shader's own mode. An additive shader counts as
// unshaded even if it doesn't ask for it. One with disabled blending is unshaded on a transparent
// target, but can be lit on an opaque one.
bool RasterizerCanvasBatcher::_is_unshaded(const Shader *p_shader, int p_blend_mode) {
	return p_shader &&
			(p_shader->canvas_item.light_mode == CanvasItem::LIGHT_MODE_UNSHADED ||
					(p_blend_mode != CanvasItem::BLEND_MODE_MIX && p_blend_mode != CanvasItem::BLEND_MODE_PREMULTIPLIED_ALPHA));
}

bool RasterizerCanvasBatcher::_has_skeleton(const Item *p_item) const {
	if (p_item->skeleton.is_null()) {
		return false;
	}
	// A skeleton that is unknown, made for 3D or without bones counts as none.
	const RasterizerStorageMemory::Skeleton *skeleton = _storage->find_skeleton(p_item->skeleton);
	return skeleton && skeleton->use_2d && skeleton->size > 0;
}

// Both ends of the light's range belong to it: with -5 to 5, an item at 5 is lit and one at 6
// isn't.
bool RasterizerCanvasBatcher::_is_lit_by(const Item *p_item, int p_z, const Light *p_light) {
	return p_item->light_mask & p_light->item_mask && p_z >= p_light->z_min && p_z <= p_light->z_max;
}

bool RasterizerCanvasBatcher::_is_shadowed_by(const Item *p_item, const Light *p_light) {
	return p_light->shadow_buffer.is_valid() && p_item->light_mask & p_light->item_shadow_mask;
}

void RasterizerCanvasBatcher::begin_layer(const Color &p_modulate, const Light *p_lights, const Transform2D &p_base_transform) {
	// Even frames are batched and odd ones aren't. The choice must hold until `end_layer`, because
	// that and `add_layer_items` read it again to tell whether items were collected or drawn.
	if (debug_flash) {
		use_batching = Engine::get_singleton()->get_frames_drawn() % 2 == 0;
	}
	layer.modulate = p_modulate;
	layer.lights = p_lights;
	layer.base_transform = p_base_transform;
	if (!use_batching) {
		return;
	}
	// With -1 both tests in `_light_scissor` pass, so every light that may scissor does. Otherwise
	// this is in pixels: 0.0625 of a screen of 1000 by 800 is 50000.
	batch_state.scissor_threshold_area =
			light_scissor_area_threshold < 0.0001f ? -1 : light_scissor_area_threshold * _get_screen_size().x * _get_screen_size().y;
	// A joined item has one z index for the test in `_is_lit_by`. If a light covers just a part of
	// the range, items from different z indices could need different answers, so a single such
	// light forbids joining across them.
	batch_state.join_across_z_indices = true;
	batch_state.light_count = 0;
	for (const Light *light = p_lights; light; light = light->next_ptr) {
		++batch_state.light_count;
		if (light->z_min != VisualServer::CANVAS_ITEM_Z_MIN || light->z_max != VisualServer::CANVAS_ITEM_Z_MAX) {
			batch_state.join_across_z_indices = false;
		}
	}
}

// With batching, only pointers are kept, so the items must live unchanged until `end_layer`.
// Without it they are drawn before this returns.
void RasterizerCanvasBatcher::add_layer_items(const Item *p_items, int p_z) {
	if (use_batching) {
		for (const Item *item = p_items; item; item = item->next) {
			batch_state.sort_entries.push_back({ item, p_z });
		}
		return;
	}
	_begin_items();
	// The new state claims that there is no clip, distance field or skeleton. `_begin_items` has
	// to leave OpenGL like that, as the first item reports only what differs.
	ItemRenderState state;
	for (const Item *item = p_items; item; item = item->next) {
		JoinedItem single;
		single.bounds = item->global_rect_cache;
		single.z_index = p_z;
		_draw_item(single, item, state);
	}
	_end_items();
}

void RasterizerCanvasBatcher::end_layer() {
	if (!use_batching) {
		return;
	}
	join_items();
	_begin_items();
	ItemRenderState state;
	for (const JoinedItem &joined : batch_state.joined_items) {
		// The first item stands for the whole run where state is chosen. Its neighbours are
		// reached through `item_refs`.
		_draw_item(joined, batch_state.item_refs[joined.first_ref].item, state);
	}
	_end_items();
	// Cleared after drawing, which still reads them, so that the next layer doesn't draw these
	// items again.
	batch_state.sort_entries.clear();
	batch_state.joined_items.clear();
	batch_state.item_refs.clear();
}

// All that are joined need the same as the first one.
void RasterizerCanvasBatcher::_draw_item(const JoinedItem &p_joined, const Item *p_item, ItemRenderState &r_state) {
	++_storage->info.render.item_2d_count;
	// Each piece of state is compared with what the last item left. The distance field and the
	// skeleton come before the material, because a change of either asks for the material to be
	// bound again.
	if (p_item->distance_field != r_state.prev_distance_field) {
		r_state.prev_distance_field = p_item->distance_field;
		_use_distance_field(p_item->distance_field);
		r_state.rebind_shader = true;
	}
	if (p_item->final_clip_owner != r_state.current_clip) {
		r_state.current_clip = p_item->final_clip_owner;
		_use_clip(r_state.current_clip);
	}
	if (const Item::CopyBackBuffer *copy = p_item->copy_back_buffer.get()) {
		// A copy that is neither full nor has an area is skipped, because an empty rectangle would
		// mean the whole screen to `_copy_screen`.
		if (copy->full || !copy->screen_rect.has_no_area()) {
			_copy_screen(copy->full ? Rect2() : copy->screen_rect);
			// Copying may change the blending, so no mode counts as set and the one below is sent
			// again.
			r_state.last_blend_mode = -1;
		}
	}

	// What is written as vertices was moved by its bones already.
	RID skeleton;
	if (p_joined.ref_count == 1 && _has_skeleton(p_item)) {
		// One command that is drawn as generic is enough to need the bones. An item without
		// commands gets no skeleton, and the empty RID ends the one before.
		for (const Item::Command *command : p_item->commands) {
			if (!use_batching || _get_kind(p_item, command) == BATCH_GENERIC) {
				skeleton = p_item->skeleton;
				break;
			}
		}
	}
	if (skeleton != r_state.prev_skeleton) {
		r_state.prev_skeleton = skeleton;
		_use_skeleton(skeleton, layer.base_transform);
		r_state.rebind_shader = true;
	}

	const RID &material_rid = _get_material_rid(p_item);
	const Material *material = _storage->get_material(material_rid);
	const Shader *shader = _get_shader(material);
	if (material_rid != r_state.canvas_last_material || r_state.rebind_shader) {
		// The copy must exist before the material that reads it is bound. One that was already
		// made is used again.
		if (shader && shader->canvas_item.uses_screen_texture && !_is_screen_copied()) {
			_copy_screen(Rect2());
			r_state.last_blend_mode = -1;
		}
		if (shader && shader->canvas_item.uses_time) {
			// The picture changes with time even if nothing in the scene does, so another frame is
			// needed.
			VSG::request_redraw();
		}
		r_state.canvas_last_material = material_rid;
		r_state.rebind_shader = false;
		// The answer is kept for following items with the same material, which skip this block. A
		// shader without code can be drawn; one whose code failed can't.
		r_state.can_draw = !shader || shader->valid || shader->code.empty();
		_use_material(material, shader);
	}
	// Leaving this late keeps `r_state` true for the next item, as clip, skeleton and material
	// were already handed over.
	if (!r_state.can_draw) {
		return;
	}

	const int blend_mode = _get_blend_mode(shader);
	const bool is_unshaded = _is_unshaded(shader, blend_mode);
	if (blend_mode != r_state.last_blend_mode) {
		r_state.last_blend_mode = blend_mode;
		_use_blend_mode(blend_mode);
	}

	Color modulate(1, 1, 1, 1);
	// A single item gets its transform and colour from here. For a joined one these are neutral,
	// because its vertices carry their own, and applying them here as well would count them twice.
	if (p_joined.ref_count == 1) {
		modulate = is_unshaded ? p_item->final_modulate : p_item->final_modulate * layer.modulate;
		_use_transform(p_item->final_transform, modulate);
	} else {
		_use_transform(Transform2D(), modulate);
	}
	const bool is_light_only = shader && shader->canvas_item.light_mode == CanvasItem::LIGHT_MODE_LIGHT_ONLY;
	// The pass without lights is left out if nothing would be seen of it, or if the item shows
	// only where light falls. Unshaded items are drawn here whatever their alpha, as they get no
	// other pass. The alpha of a joined item is 1 here, so it passes that test.
	if (is_unshaded || (modulate.a > 0.001f && !is_light_only && !p_item->light_masked)) {
		_draw_geometry(p_joined, p_item, r_state.current_clip, false);
	}
	if (!is_unshaded && layer.lights) {
		_draw_lights(p_joined, p_item, r_state);
	}
}

// Draws the geometry once more for each light that reaches it, after the pass without lights.
// `last_mode` stays -1 until the first of them, which therefore counts as a new mode.
void RasterizerCanvasBatcher::_draw_lights(const JoinedItem &p_joined, const Item *p_item, ItemRenderState &r_state) {
	int last_mode = -1;
	for (const Light *light = layer.lights; light; light = light->next_ptr) {
		if (!_is_lit_by(p_item, p_joined.z_index, light) ||
				!p_joined.bounds.intersects_transformed(light->xform_cache, light->rect_cache)) {
			continue;
		}
		_use_light(light, _is_shadowed_by(p_item, light), light->mode != last_mode);
		if (last_mode < 0) {
			// The canvas's own colour doesn't darken what is lit.
			_use_transform(p_joined.ref_count == 1 ? p_item->final_transform : Transform2D(),
					p_joined.ref_count == 1 ? p_item->final_modulate : Color(1, 1, 1, 1));
		}
		last_mode = light->mode;
		// What is outside of a light that masks is drawn too.
		const bool can_scissor =
				use_batching && uses_light_scissor && !r_state.current_clip && light->mode != VisualServer::CANVAS_LIGHT_MODE_MASK;
		// Tried only without a clip rectangle, which the scissor would replace. That is also why
		// ending it with a null clip restores the right state.
		const bool is_scissored = can_scissor && _light_scissor(p_joined.bounds, light);
		_draw_geometry(p_joined, p_item, r_state.current_clip, true);
		if (is_scissored) {
			_use_clip(nullptr);
		}
	}
	// Lights bring their own blending, so the next item must set its mode again. If no light
	// reached this one, nothing was changed.
	if (last_mode >= 0) {
		_end_lights();
		r_state.last_blend_mode = -1;
	}
}

void RasterizerCanvasBatcher::_draw_geometry(const JoinedItem &p_joined, const Item *p_item, const Item *p_clip_owner, bool p_lit) {
	_reset_extra_matrix();
	if (use_batching) {
		fill_joined_item(p_joined, p_clip_owner, p_lit);
	} else {
		// One generic batch from command 0 covers the whole item, so `render_batches` serves both
		// ways of drawing.
		BatchRecord batch;
		batch.item = p_item;
		batch.num_commands = p_item->commands.size();
		batch_state.batches.push_back(batch);
		render_batches(p_clip_owner);
		batch_state.batches.clear();
	}
	// A command can drop the clip while it is drawn. It is put back after each pass, or the next
	// pass and later items with the same owner would be drawn without it.
	if (is_clip_ignored) {
		is_clip_ignored = false;
		_use_clip(p_clip_owner);
	}
}

// Where much of an item is out of a light's reach, the rest isn't drawn at all. False when it doesn't pay.
bool RasterizerCanvasBatcher::_light_scissor(const Rect2 &p_item_rect, const Light *p_light) {
	const real_t area = p_item_rect.get_area();
	const Rect2 lit = p_item_rect.clip(p_light->xform_cache.xform(p_light->rect_cache));
	// What counts is the area that is saved. With a threshold of 50000, an item of 400 by 300 has
	// 120000 pixels: lit on 200 by 300 it saves 60000 and is scissored, lit on 300 by 300 it saves
	// 30000 and isn't.
	if (area < batch_state.scissor_threshold_area || area - lit.get_area() < batch_state.scissor_threshold_area) {
		return false;
	}
	// One pixel more on each side keeps edges that fall between pixels. The caller must end the
	// scissor when this returns true.
	_use_scissor(lit.grow(1));
	return true;
}
