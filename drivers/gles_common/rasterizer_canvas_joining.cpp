// Which items can be drawn as one.
#include "drivers/gles_common/rasterizer_canvas_batcher.h"

using BatchFlags = RasterizerStorageGLES::Shader::BatchFlags;

// Neighbours join when all of this is the same, but for what is told at the end.
struct RasterizerCanvasBatcher::JoinTraits {
	// Compared by address, so two items join only if they share the very same clip owner.
	const Item *clip = nullptr;
	RID material;
	bool distance_field = false;
	// BATCH_GENERIC also stands for "no kind found yet" while _get_traits goes through the
	// commands.
	BatchKind kind = BATCH_GENERIC;
	// A bit for each light that reaches the item, and for each that throws shadows there.
	uint64_t light_bits = 0;
	// A subset of light_bits, as a shadow is looked for only where the light reaches the item.
	uint64_t shadow_bits = 0;
	// Left out of the comparison when batch_state.join_across_z_indices is set.
	int z_index = 0;

	// Stays false on each early return of _get_traits. A default JoinTraits therefore joins with
	// nothing.
	bool is_joinable = false;
	// Not compared: join_items gathers the flags of all joined items with OR.
	uint32_t flags = 0;
	Color final_modulate;
};

// Chooses how one command could be batched, from its own data and the room in the vertex buffer.
// BATCH_GENERIC means that it can't be, which keeps the whole item from being joined.
RasterizerCanvasBatcher::BatchKind RasterizerCanvasBatcher::_get_kind(const Item *p_item, const Item::Command *p_command) const {
	const bool has_room_for_shapes = batch_state.vertex_buffer_units >= MAX_SHAPE_VERTICES;
	switch (p_command->type) {
		case Item::Command::TYPE_LINE: {
			const auto *line = static_cast<const Item::CommandLine *>(p_command);
			// A line wider than one pixel is an area and goes with the rectangles, but has no
			// smooth form there.
			if (line->width > 1) {
				return line->antialiased ? BATCH_GENERIC : BATCH_RECT;
			}
			return line->antialiased ? BATCH_LINE_SMOOTH : BATCH_LINE;
		}
		case Item::Command::TYPE_POLYLINE: {
			const auto *polyline = static_cast<const Item::CommandPolyLine *>(p_command);
			const bool is_thin = polyline->triangles.empty();
			const uint32_t point_count = is_thin ? polyline->lines.size() : polyline->triangles.size();
			const int color_count = is_thin ? polyline->line_colors.size() : polyline->triangle_colors.size();
			// Only a single color for the whole line is accepted; an empty list or one color per
			// point is generic. The points are counted twice, so at most MAX_SHAPE_VERTICES / 2 of
			// them fit.
			if (polyline->antialiased || color_count != 1 || point_count * 2 > MAX_SHAPE_VERTICES || !has_room_for_shapes) {
				return BATCH_GENERIC;
			}
			return is_thin ? BATCH_LINE : BATCH_RECT;
		}
		case Item::Command::TYPE_CIRCLE: return has_room_for_shapes ? BATCH_RECT : BATCH_GENERIC;
		case Item::Command::TYPE_RECT: {
			// Only a shader can leave the source, and then the program needs to know where that ends.
			const auto *rect = static_cast<const Item::CommandRect *>(p_command);
			if (rect->flags & Item::RECT_FLAG_CLIP_FILTER && batch_state.vertex_buffer_units < NINEPATCH_VERTICES) {
				return BATCH_GENERIC;
			}
			const RID &material = _get_material_rid(p_item);
			if (snaps_vertices && rect->flags & Item::RECT_FLAG_CLIP_FILTER) {
				// Its pieces would move apart.
				const Texture *texture = _storage->get_canvas_texture(rect->texture);
				if (texture && clips_filter(*rect, texture->flags, _storage->get_material(material))) {
					return BATCH_GENERIC;
				}
			}
			// A shader that writes UV could leave the source rectangle. With no material, or no
			// such shader, the rectangle can still be batched.
			if (rect->flags & Item::RECT_FLAG_CLIP_UV && material.is_valid()) {
				const Shader *shader = _get_shader(_storage->get_material(material));
				return shader && shader->canvas_item.writes_uv ? BATCH_GENERIC : BATCH_RECT;
			}
			return BATCH_RECT;
		}
		case Item::Command::TYPE_NINE_PATCH: {
			const auto *patch = static_cast<const Item::CommandNinePatch *>(p_command);
			const bool stretches = patch->axis_x == VisualServer::NINE_PATCH_STRETCH && patch->axis_y == VisualServer::NINE_PATCH_STRETCH;
			return stretches && batch_state.vertex_buffer_units >= NINEPATCH_VERTICES ? BATCH_RECT : BATCH_GENERIC;
		}
		case Item::Command::TYPE_POLYGON: {
			const auto *polygon = static_cast<const Item::CommandPolygon *>(p_command);
			const bool needs_program = polygon->antialiased || polygon->normal_map.is_valid() ||
					(!use_software_skinning && !polygon->bones.empty() && p_item->skeleton.is_valid());
			// A polygon has to fit into the vertex buffer as a whole. The cast turns a negative
			// count into a huge one, which is generic too.
			return needs_program || uint32_t(polygon->count) > batch_state.vertex_buffer_units ? BATCH_GENERIC : BATCH_POLYGON;
		}
		default: return BATCH_GENERIC;
	}
}

// Whether the item is drawn only where its bounds are, and looks the same whatever else was drawn already.
bool RasterizerCanvasBatcher::_can_reorder(const Item *p_item) const {
	const RID &material = _get_material_rid(p_item);
	const Shader *shader = material.is_valid() ? _get_shader(_storage->get_material(material)) : nullptr;
	// A shader that moves vertices could draw outside global_rect_cache, and then the overlap
	// tests in reorder_items would prove nothing.
	return !p_item->copy_back_buffer && !(shader && (shader->canvas_item.uses_screen_texture || shader->canvas_item.uses_vertex));
}

// The texture of an item that is a single rectangle, or null.
static const RID *_get_only_texture(const RasterizerCanvas::Item *p_item) {
	if (p_item->commands.size() != 1 || p_item->commands[0]->type != RasterizerCanvas::Item::Command::TYPE_RECT) {
		return nullptr;
	}
	return &static_cast<const RasterizerCanvas::Item::CommandRect *>(p_item->commands[0])->texture;
}

// Brings rectangles of the same texture together where those between them lie elsewhere.
void RasterizerCanvasBatcher::reorder_items() {
	LocalVector<SortEntry> &entries = batch_state.sort_entries;
	// The size is unsigned: with fewer than two entries, the subtraction in the loop below would
	// wrap around.
	if (item_reordering_lookahead == 0 || entries.size() < 3) {
		return;
	}
	for (uint32_t start = 0; start < entries.size() - 2; ++start) {
		const RID *texture = _get_only_texture(entries[start].item);
		SortEntry &second = entries[start + 1];
		const int z = entries[start].z_index;
		if (!texture || second.z_index != z) {
			continue;
		}
		const RID *second_texture = _get_only_texture(second.item);
		const Rect2 second_rect = second.item->global_rect_cache;
		// The second entry is the one that makes way, so it must be free to move back. If it has
		// the texture already, there is nothing to gain.
		if ((second_texture && *second_texture == *texture) || second_rect.intersects(entries[start].item->global_rect_cache) ||
				!_can_reorder(second.item)) {
			continue;
		}
		// Exclusive. With a lookahead of 4 and start 0, entries 2 to 5 are tried.
		const uint32_t end = MIN(start + 2 + item_reordering_lookahead, entries.size());
		for (uint32_t i = start + 2; i < end; ++i) {
			const Item *item = entries[i].item;
			const Rect2 &rect = item->global_rect_cache;
			// The second entry would have to move past this one, so an overlap, another z index or
			// an item that must keep its place ends the search for good.
			if (entries[i].z_index != z || rect.intersects(second_rect) || !_can_reorder(item)) {
				break;
			}
			const RID *item_texture = _get_only_texture(item);
			if (!item_texture || *item_texture != *texture) {
				continue;
			}
			bool is_free = true;
			// Entry i would be drawn before those between, so it may not touch them. The second
			// entry was tested above.
			for (uint32_t between = start + 2; between < i && is_free; ++between) {
				is_free = !rect.intersects(entries[between].item->global_rect_cache);
			}
			if (is_free) {
				// Textures A B C A become A A C B. The next round starts at the second A and can
				// bring a third one forward.
				std::swap(second, entries[i]);
				break;
			}
		}
	}
}

// Gathers what can_join_item compares. The color and the flags are set before the first early
// return, because join_items uses them for items that can't be joined as well.
RasterizerCanvasBatcher::JoinTraits RasterizerCanvasBatcher::_get_traits(const SortEntry &p_entry) const {
	const Item *item = p_entry.item;
	JoinTraits traits;
	traits.clip = item->final_clip_owner;
	traits.material = _get_material_rid(item);
	traits.distance_field = item->distance_field;
	traits.z_index = p_entry.z_index;
	const Shader *shader = _get_shader(_storage->get_material(traits.material));
	const bool is_unshaded = _is_unshaded(shader, _get_blend_mode(shader));
	traits.final_modulate = is_unshaded ? item->final_modulate : item->final_modulate * layer.modulate;

	const uint32_t forbidden = shader ? shader->canvas_item.batch_flags : 0;
	// Holds only if this is the sole flag; together with another one, the large format is taken.
	// If both modulations are white, baking changes no color and the flags stay 0.
	if (forbidden == BatchFlags::BATCH_NO_COLOR_BAKING) {
		const Color white(1, 1, 1, 1);
		if (traits.final_modulate != white || item->final_modulate != white) {
			traits.flags = forbidden | BATCH_USE_MODULATE_FORMAT;
		}
	} else if (forbidden) {
		traits.flags = forbidden | BATCH_USE_LARGE_FORMAT;
	}

	// What is as good as invisible alone must not show when it is joined.
	if (item->light_masked || item->copy_back_buffer || forbidden & BatchFlags::BATCH_NO_ITEM_JOINING || item->commands.empty() ||
			item->commands.size() > uint32_t(max_join_item_commands) || traits.final_modulate.a <= 0.001f ||
			(!use_software_skinning && _has_skeleton(item))) {
		return traits;
	}
	if (layer.lights && !is_unshaded) {
		// All that are joined are drawn before the first is lit, so none may cover another.
		if (light_max_join_items == 0 || batch_state.light_count > 64 || (shader && shader->canvas_item.uses_vertex)) {
			return traits;
		}
		// One bit per light in the order of the list, so the third light has bit 4. The limit of
		// 64 above keeps them all within the integer.
		uint64_t bit = 1;
		for (const Light *light = layer.lights; light; light = light->next_ptr, bit <<= 1) {
			if (_is_lit_by(item, p_entry.z_index, light)) {
				if (light->mode == VisualServer::CANVAS_LIGHT_MODE_MASK) {
					// A mask would draw once more what it doesn't reach.
					return traits;
				}
				traits.light_bits |= bit;
				traits.shadow_bits |= _is_shadowed_by(item, light) ? bit : 0;
			}
		}
	}
	// All commands must be of one kind, transforms aside. An item of nothing but transforms keeps
	// BATCH_GENERIC and is still joinable, though only with its like.
	for (const Item::Command *command : item->commands) {
		if (command->type == Item::Command::TYPE_TRANSFORM) {
			continue;
		}
		BatchKind kind = _get_kind(item, command);
		// Smooth and plain lines count as the same kind, so they don't keep items apart.
		if (kind == BATCH_LINE_SMOOTH) {
			kind = BATCH_LINE;
		}
		// Lines have neither modulation nor a transform of their own.
		const bool fits = kind != BATCH_GENERIC && (kind != BATCH_LINE || traits.flags == 0);
		if (!fits || (traits.kind != BATCH_GENERIC && kind != traits.kind)) {
			return traits;
		}
		traits.kind = kind;
	}
	traits.is_joinable = true;
	return traits;
}

// Comparing with the direct neighbour is enough for the traits, since equality carries through the
// whole joined item. Overlap doesn't carry, so lit items are tested against every member.
bool RasterizerCanvasBatcher::can_join_item(const Item *p_item, const JoinTraits &p_traits, const JoinTraits &p_previous) const {
	if (!p_traits.is_joinable || !p_previous.is_joinable || p_traits.clip != p_previous.clip || p_traits.material != p_previous.material ||
			p_traits.distance_field != p_previous.distance_field || p_traits.kind != p_previous.kind ||
			p_traits.light_bits != p_previous.light_bits || p_traits.shadow_bits != p_previous.shadow_bits ||
			(p_traits.z_index != p_previous.z_index && !batch_state.join_across_z_indices)) {
		return false;
	}
	// Without light the items are simply drawn in their order, and may cover each other.
	if (p_traits.light_bits == 0) {
		return true;
	}
	// There is a last one: p_previous is joinable only after join_items has added an entry.
	const JoinedItem &joined = batch_state.joined_items[batch_state.joined_items.size() - 1];
	if (joined.ref_count > uint32_t(light_max_join_items)) {
		return false;
	}
	for (uint32_t i = 0; i < joined.ref_count; ++i) {
		if (p_item->global_rect_cache.intersects(batch_state.item_refs[joined.first_ref + i].item->global_rect_cache)) {
			return false;
		}
	}
	return true;
}

// Turns the sorted entries into runs. Each entry adds one reference, in drawing order, so a joined
// item is a contiguous stretch of item_refs from first_ref on.
void RasterizerCanvasBatcher::join_items() {
	reorder_items();
	JoinTraits previous;
	for (const SortEntry &entry : batch_state.sort_entries) {
		const JoinTraits traits = _get_traits(entry);
		if (can_join_item(entry.item, traits, previous)) {
			JoinedItem &joined = batch_state.joined_items[batch_state.joined_items.size() - 1];
			++joined.ref_count;
			joined.bounds = joined.bounds.merge(entry.item->global_rect_cache);
			joined.flags |= traits.flags;
		} else {
			JoinedItem joined;
			// Taken before this entry's own reference is added, so it is the index that reference
			// will get. If the first two of three items join, the two joined items start at 0 and
			// 2.
			joined.first_ref = batch_state.item_refs.size();
			joined.bounds = entry.item->global_rect_cache;
			joined.z_index = entry.z_index;
			joined.flags = traits.flags;
			batch_state.joined_items.push_back(joined);
		}
		// The color is kept per item, so items of different modulation can still be joined.
		batch_state.item_refs.push_back({ entry.item, traits.final_modulate });
		previous = traits;
	}
}
