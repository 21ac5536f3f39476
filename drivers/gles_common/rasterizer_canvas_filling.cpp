// How commands become vertices and batches.
#include "drivers/gles_common/rasterizer_canvas_batcher.h"

#include <bit>

using BatchFlags = RasterizerStorageGLES::Shader::BatchFlags;

// Shared by the fill methods for one call of `fill_joined_item`. The item fields are set anew for
// each item, while `sequence_kinds` and `texture_slot` describe what is in the arrays since the
// last flush and are reset by `flush_batches`.
struct RasterizerCanvasBatcher::FillContext {
	// The item whose commands are being written.
	const Item *item = nullptr;
	const Item *clip_owner = nullptr;
	// The program places and colours it. Otherwise its vertices come with both.
	bool is_single_item = false;
	// Batches must then keep their colours apart, so `flush_batches` doesn't move them into the
	// vertices on account of their number.
	bool bars_color_baking = false;
	// The program may ask where a normal points.
	bool needs_light_angles = false;
	// Goes into the vertices as an attribute with `VF_MODULATED` and `VF_LARGE`. `baked_modulate`
	// is white then, so that it isn't applied twice.
	Color final_modulate;
	// What colours are multiplied with here.
	Color baked_modulate{ 1, 1, 1, 1 };

	// What vertices are transformed with, unless that is an attribute.
	Transform2D transform_combined;
	// False means that `place` leaves points as they are: the matrix comes from the program or
	// from the vertex attribute.
	bool bakes_transform = false;
	// The program has the matrix of the last transform command.
	bool extra_matrix_sent = false;
	// Number of the last transform command, plus 1, when it was applied here instead.
	uint32_t pending_extra_command = 0;

	// Since the last flush: bits of `BatchKind`.
	uint32_t sequence_kinds = 0;
	// Index into `batch_state.batch_textures`, or -1 for none. It is also the first guess of the
	// next texture lookup, so it must not outlive a flush, which empties that array.
	int texture_slot = -1;

	Vector2 place(const Vector2 &p_point) const { return bakes_transform ? transform_combined.xform(p_point) : p_point; }
};

static constexpr Color WHITE(1, 1, 1, 1);

// Writes the commands of all items in order and flushes whenever one doesn't fit. `_fill_command`
// returning false means that nothing of the command was written, so the same command is tried
// again with empty arrays.
void RasterizerCanvasBatcher::fill_joined_item(const JoinedItem &p_joined, const Item *p_clip_owner, bool p_lit) {
	FillContext context;
	context.clip_owner = p_clip_owner;
	context.is_single_item = p_joined.ref_count == 1;
	context.bars_color_baking = p_joined.flags & BatchFlags::BATCH_NO_COLOR_BAKING;
	VertexFormat &format = batch_state.format;
	format = VF_PLAIN;
	if (context.is_single_item) {
		// Starting with true sends transform commands to the program from the beginning, as
		// vertices may not be changed here. With false they are applied here until a generic
		// command needs the matrix.
		context.extra_matrix_sent = p_joined.flags & (BatchFlags::BATCH_NO_VERTEX_BAKING | BatchFlags::BATCH_NO_ITEM_JOINING);
	} else if (p_joined.flags & BATCH_USE_LARGE_FORMAT) {
		format = VF_LARGE;
	} else if (p_joined.flags & BATCH_USE_MODULATE_FORMAT) {
		format = VF_MODULATED;
	}
	for (uint32_t i = 0; i < p_joined.ref_count; ++i) {
		const ItemRef &ref = batch_state.item_refs[p_joined.first_ref + i];
		context.item = ref.item;
		context.needs_light_angles = p_lit && _get_material_rid(ref.item).is_valid();
		context.final_modulate = p_lit ? ref.item->final_modulate : ref.final_modulate;
		// Formats from `VF_MODULATED` on carry the modulate in each vertex and a single item gets
		// it from the program. In the remaining case, joined items in a smaller format, it is
		// multiplied into the colours.
		context.baked_modulate = context.is_single_item || format >= VF_MODULATED ? WHITE : context.final_modulate;
		// A single item starts with identity, since its own transform is left to the program.
		// Joined items share one draw, so each brings its final transform along.
		context.transform_combined = context.is_single_item ? Transform2D() : ref.item->final_transform;
		context.bakes_transform = !context.is_single_item && format != VF_LARGE;
		// A transform command holds for the rest of its own item, so nothing may be pending when
		// the next one starts.
		context.pending_extra_command = 0;
		for (uint32_t command = 0; command < ref.item->commands.size();) {
			if (_fill_command(context, command)) {
				++command;
			} else {
				flush_batches(context, p_clip_owner);
			}
		}
	}
	// What the last commands left in the arrays is still to be drawn. With empty arrays this
	// merely resets the state.
	flush_batches(context, p_clip_owner);
}

// Returns false if the arrays must be flushed first, and true if the command is done with, which
// includes being skipped or handed over as generic.
bool RasterizerCanvasBatcher::_fill_command(FillContext &r_context, uint32_t p_command) {
	const Item::Command *command = r_context.item->commands[p_command];
	// Handled before the kind is looked up, because a transform adds no vertices of its own and
	// changes how later ones are placed.
	if (command->type == Item::Command::TYPE_TRANSFORM) {
		_fill_transform(r_context, p_command);
		return true;
	}
	const BatchKind kind = _get_kind(r_context.item, command);
	if (kind == BATCH_GENERIC || _is_quicker_alone(r_context, kind, p_command)) {
		_fill_generic(r_context, p_command);
		return true;
	}
	switch (command->type) {
		case Item::Command::TYPE_LINE: return _fill_line(r_context, *static_cast<const Item::CommandLine *>(command), kind, p_command);
		case Item::Command::TYPE_POLYLINE:
			return _fill_polyline(r_context, *static_cast<const Item::CommandPolyLine *>(command), kind, p_command);
		case Item::Command::TYPE_CIRCLE: return _fill_circle(r_context, *static_cast<const Item::CommandCircle *>(command), p_command);
		case Item::Command::TYPE_NINE_PATCH:
			return _fill_ninepatch(r_context, *static_cast<const Item::CommandNinePatch *>(command), p_command);
		case Item::Command::TYPE_POLYGON: return _fill_polygon(r_context, *static_cast<const Item::CommandPolygon *>(command), p_command);
		default: break;
	}
	// A lone rectangle doesn't earn an upload of vertices. It goes out as generic if no rectangles
	// were batched since the flush and the next command is neither a rectangle nor a transform,
	// after which more rectangles may come.
	if (single_rect_fallback && r_context.is_single_item && !(r_context.sequence_kinds & 1u << BATCH_RECT)) {
		const Item::Commands &commands = r_context.item->commands;
		const bool is_last = p_command + 1 == commands.size();
		if (is_last ||
				(commands[p_command + 1]->type != Item::Command::TYPE_RECT &&
						commands[p_command + 1]->type != Item::Command::TYPE_TRANSFORM)) {
			_fill_generic(r_context, p_command);
			return true;
		}
	}
	return _fill_rect(r_context, *static_cast<const Item::CommandRect *>(command), p_command);
}

// Commands of different kinds don't share an array of vertices. For a few lines or circles between others a new one doesn't pay.
bool RasterizerCanvasBatcher::_is_quicker_alone(const FillContext &p_context, BatchKind p_kind, uint32_t p_command) const {
	const Item::Commands &commands = p_context.item->commands;
	const Item::Command::Type type = commands[p_command]->type;
	// Joined items must be batched, as generic commands are for single ones. If the arrays hold no
	// other kind, adding to them needs no flush, so there is nothing to gain either.
	if (!p_context.is_single_item || !(p_context.sequence_kinds & ~(1u << p_kind)) ||
			(type != Item::Command::TYPE_LINE && type != Item::Command::TYPE_POLYLINE && type != Item::Command::TYPE_CIRCLE)) {
		return false;
	}
	int neighbour_count = 0;
	for (uint32_t i = p_command + 1; i < commands.size() && neighbour_count < 3; ++i) {
		// Transforms between the shapes are passed over and don't count as neighbours. Three
		// followers of the same kind make a new array worthwhile: a line followed by three lines
		// is batched, but one followed by two lines and a rectangle is drawn alone.
		if (commands[i]->type != Item::Command::TYPE_TRANSFORM) {
			if (_get_kind(p_context.item, commands[i]) != p_kind) {
				return true;
			}
			++neighbour_count;
		}
	}
	return neighbour_count < 3;
}

// Either hands the matrix to the program or multiplies it into the vertices that follow. A new
// matrix replaces the last one and isn't combined with it.
void RasterizerCanvasBatcher::_fill_transform(FillContext &r_context, uint32_t p_command) {
	if (r_context.extra_matrix_sent) {
		_fill_generic(r_context, p_command);
		return;
	}
	const Transform2D &matrix = static_cast<const Item::CommandTransform *>(r_context.item->commands[p_command])->xform;
	// The matrix is applied here for now, and its command is remembered in case a generic command
	// comes later that needs it in the program. The 1 is added so that command 0 differs from
	// "none".
	if (r_context.is_single_item) {
		r_context.transform_combined = matrix;
		r_context.bakes_transform = true;
		r_context.pending_extra_command = p_command + 1;
	} else {
		r_context.transform_combined = r_context.item->final_transform * matrix;
	}
}

// Only items that are drawn alone have such commands.
void RasterizerCanvasBatcher::_fill_generic(FillContext &r_context, uint32_t p_command) {
	// Generic commands are placed by the program, so it must first get the matrix that was applied
	// here until now. From then on `bakes_transform` is off, as vertices would otherwise be
	// transformed twice.
	if (r_context.pending_extra_command != 0) {
		// From now on the program transforms.
		const uint32_t transform_command = r_context.pending_extra_command - 1;
		// Must be cleared before the call below, which would otherwise come back here without end.
		r_context.pending_extra_command = 0;
		r_context.extra_matrix_sent = true;
		r_context.bakes_transform = false;
		r_context.transform_combined = Transform2D();
		_fill_generic(r_context, transform_command);
	}
	LocalVector<BatchRecord> &batches = batch_state.batches;
	if (!batches.empty()) {
		BatchRecord &last = batches[batches.size() - 1];
		// A run of generic commands shares a record while their numbers follow each other. With
		// commands 4 and 5 in it, 6 is added, but 8 starts a new one, since 7 went elsewhere and
		// would be drawn twice.
		if (last.kind == BATCH_GENERIC && last.command_start + last.num_commands == p_command) {
			++last.num_commands;
			return;
		}
	}
	BatchRecord batch;
	batch.item = r_context.item;
	batch.command_start = p_command;
	batch.num_commands = 1;
	batches.push_back(batch);
}

// Different kinds of batches don't share an array of vertices.
bool RasterizerCanvasBatcher::_has_room(const FillContext &p_context, BatchKind p_kind, uint32_t p_vertices) const {
	// The first part is false as soon as a bit of another kind is set. The second lets the array
	// become exactly full: with 100 units and 96 vertices four more fit, five don't.
	return !(p_context.sequence_kinds & ~(1u << p_kind)) && batch_state.vertices.size() + p_vertices <= batch_state.vertex_buffer_units;
}

// The one to extend with the vertices that come next.
RasterizerCanvasBatcher::BatchRecord &RasterizerCanvasBatcher::_get_batch(
		FillContext &r_context, BatchKind p_kind, uint32_t p_command, int p_texture_slot, const Color &p_color) {
	// Marks the kind before vertices are written, so that `_has_room` turns away other kinds until
	// the next flush. Callers add to `num_commands` themselves, in the unit of the kind: quads for
	// rectangles, vertices for polygons, and pairs of points for lines.
	r_context.sequence_kinds |= 1u << p_kind;
	LocalVector<BatchRecord> &batches = batch_state.batches;
	if (!batches.empty()) {
		BatchRecord &last = batches[batches.size() - 1];
		if (last.kind == p_kind && last.texture_slot == p_texture_slot) {
			if (last.color == p_color) {
				return last;
			}
			// Counts batches that were split by colour alone. `flush_batches` compares the number
			// with that of the quads to choose the format.
			++batch_state.total_color_changes;
		}
	}
	BatchRecord batch;
	batch.kind = p_kind;
	batch.texture_slot = p_texture_slot;
	batch.command_start = p_command;
	// This is the length before the new vertices, so callers have to ask for the batch first and
	// append afterwards.
	batch.vertex_start = batch_state.vertices.size();
	batch.color = p_color;
	batches.push_back(batch);
	return batches[batches.size() - 1];
}

// Returns the slot of a texture, normal map and tiling that are in use since the last flush, or
// adds one. Batches compare slots instead of textures, so equal combinations must never get two
// slots.
int RasterizerCanvasBatcher::_find_or_add_batch_texture(const RID &p_texture, const RID &p_normal_map, bool p_tile, int p_previous) {
	LocalVector<BatchTex> &textures = batch_state.batch_textures;
	const auto matches = [&](const BatchTex &p_entry) {
		// Both tiling modes count as tiled, because `TILE_FORCED_REPEAT` is chosen below and isn't
		// known to the caller.
		return p_entry.texture == p_texture && p_entry.normal_map == p_normal_map && (p_entry.tile_mode != BatchTex::TILE_OFF) == p_tile;
	};
	// Neighbouring commands often share a texture, which saves the search.
	if (p_previous >= 0 && matches(textures[p_previous])) {
		return p_previous;
	}
	for (uint32_t i = 0; i < textures.size(); ++i) {
		if (matches(textures[i])) {
			return i;
		}
	}
	BatchTex entry;
	entry.texture = p_texture;
	entry.normal_map = p_normal_map;
	entry.tile_mode = p_tile ? BatchTex::TILE_ON : BatchTex::TILE_OFF;
	if (const Texture *texture = _storage->get_canvas_texture(p_texture)) {
		// Without a size `texpixel_size` keeps its default, as the division would have no finite
		// result.
		if (texture->width != 0 && texture->height != 0) {
			entry.texpixel_size = Vector2(1, 1) / Vector2(texture->width, texture->height);
		}
		entry.flags = texture->flags;
		const auto is_odd = [](uint32_t p_size) { return p_size != 0 && !std::has_single_bit(p_size); };
		if (p_tile && !npot_repeat_supported && is_odd(texture->alloc_width) && is_odd(texture->alloc_height)) {
			entry.tile_mode = BatchTex::TILE_FORCED_REPEAT;
		}
	}
	textures.push_back(entry);
	return textures.size() - 1;
}

// Brings the arrays beside `vertices` to its length.
void RasterizerCanvasBatcher::_fill_attributes(
		const FillContext &p_context, uint32_t p_first_vertex, bool p_has_normal_map, bool p_flips_h, bool p_flips_v) {
	const uint32_t count = batch_state.vertices.size();
	if (batch_state.format >= VF_MODULATED) {
		while (batch_state.vertex_modulates.size() < count) {
			batch_state.vertex_modulates.push_back(p_context.final_modulate);
		}
	}
	const Transform2D &transform = p_context.transform_combined;
	if (batch_state.format == VF_LARGE) {
		while (batch_state.vertex_transforms.size() < count) {
			batch_state.vertex_transforms.push_back({ transform[2], transform[0], transform[1] });
		}
	}
	// Leaves `light_angles` empty if nobody needs them, as one entry is enough to make
	// `flush_batches` choose the larger `VF_LIGHT_ANGLE`.
	if (!p_has_normal_map && !p_context.needs_light_angles) {
		return;
	}
	// With a transform that isn't baked, the angle covers the flips alone.
	const float angle = get_light_angle(p_flips_h, p_flips_v, p_context.bakes_transform ? transform : Transform2D());
	while (batch_state.light_angles.size() < count) {
		// Earlier vertices that needed no angle get 1, which stands for no turn and no flip, so
		// that the index stays that of the vertex.
		batch_state.light_angles.push_back(batch_state.light_angles.size() < p_first_vertex ? 1 : angle);
	}
}

// Packs a turn and a mirroring into one number. The angle is brought into 0 to `Math_TAU` and
// raised by 1, so that it is never zero and the sign is free to tell whether it is mirrored. No
// turn gives 1, a horizontal flip about -4.14, and both flips about 4.14, half a turn without
// mirroring.
float RasterizerCanvasBatcher::get_light_angle(bool p_flips_h, bool p_flips_v, const Transform2D &p_transform) {
	// A horizontal flip is half a turn and a vertical flip.
	const bool is_mirrored = (p_flips_h != p_flips_v) != (p_transform.basis_determinant() < 0);
	const float angle = p_transform[0].angle() + (p_flips_h ? float(Math_PI) : 0);
	return (Math::fposmod(angle, float(Math_TAU)) + 1) * (is_mirrored ? -1 : 1);
}

// Gives the corners clockwise from the top left, with y pointing down, and their texture
// coordinates in the same order. Flips and transposition move the coordinates between corners and
// leave the points alone.
RasterizerCanvasBatcher::RectCorners RasterizerCanvasBatcher::get_rect_corners(
		const Item::CommandRect &p_rect, const Vector2 &p_texpixel_size, real_t p_inset) {
	RectCorners corners;
	// A negative size is turned round, so that point 0 is the smallest corner and 2 the largest.
	const Rect2 rect = p_rect.rect.abs();
	const Vector2 end = rect.get_end();
	corners.points[0] = rect.position;
	corners.points[1] = Vector2(end.x, rect.position.y);
	corners.points[2] = end;
	corners.points[3] = Vector2(rect.position.x, end.y);

	Vector2 source_begin(0, 0);
	Vector2 source_end(1, 1);
	// The source is in texels. With a texture of 64 by 64, a region at (16, 0) of size (16, 16)
	// runs from (0.25, 0) to (0.5, 0.25). The inset is already in texture coordinates and moves
	// both ends inwards.
	if (p_rect.flags & Item::RECT_FLAG_REGION) {
		source_begin = p_rect.source.position * p_texpixel_size + Vector2(p_inset, p_inset);
		source_end = p_rect.source.get_end() * p_texpixel_size - Vector2(p_inset, p_inset);
	}
	Vector2(&uvs)[4] = corners.uvs;
	uvs[0] = source_begin;
	uvs[1] = Vector2(source_end.x, source_begin.y);
	uvs[2] = source_end;
	uvs[3] = Vector2(source_begin.x, source_end.y);
	corners.flips_h = p_rect.flags & Item::RECT_FLAG_FLIP_H;
	corners.flips_v = p_rect.flags & Item::RECT_FLAG_FLIP_V;
	// Has to come before the flips, which act on the rectangle as it is seen. Flipped first, a
	// transposed rectangle would be mirrored along the other axis.
	if (p_rect.flags & Item::RECT_FLAG_TRANSPOSE) {
		std::swap(uvs[1], uvs[3]);
	}
	if (corners.flips_h) {
		std::swap(uvs[0], uvs[1]);
		std::swap(uvs[2], uvs[3]);
	}
	if (corners.flips_v) {
		std::swap(uvs[0], uvs[3]);
		std::swap(uvs[1], uvs[2]);
	}
	return corners;
}

// Tells whether to cut a rectangle into nine pieces that keep filtering within its region.
// Unfiltered textures don't read neighbouring texels, and a shader that deals with UV or vertices
// itself would notice the additional corners.
bool RasterizerCanvasBatcher::clips_filter(const Item::CommandRect &p_rect, uint32_t p_texture_flags, const Material *p_material) {
	if (!(p_rect.flags & Item::RECT_FLAG_CLIP_FILTER) || !(p_texture_flags & VisualServer::TEXTURE_FLAG_FILTER)) {
		return false;
	}
	const Shader *shader = _get_shader(p_material);
	return !shader || !(shader->canvas_item.uses_uv || shader->canvas_item.writes_uv || shader->canvas_item.uses_vertex);
}

// Cuts off a border of half a texel, in which the texture coordinates stand still. Filtering in
// the middle of the outermost texels doesn't reach beyond the region, and the border repeats what
// is found there.
std::array<RasterizerCanvasBatcher::RectCorners, 9> RasterizerCanvasBatcher::get_clipped_pieces(
		const Item::CommandRect &p_rect, const RectCorners &p_corners) {
	// Lines through the rectangle, and where the texture coordinates are between those of its corners.
	real_t places[2][4];
	real_t weights[2][4];
	for (int axis = 0; axis < 2; ++axis) {
		const bool is_transposed = p_rect.flags & Item::RECT_FLAG_TRANSPOSE;
		// With transposition the x axis of the rectangle runs along the height of the source.
		// Sizes below one texel count as one, which avoids a division by zero and keeps the weight
		// at no more than 0.5, so the lines don't cross.
		const real_t half_texel = 0.5f / MAX(p_rect.source.size[is_transposed ? 1 - axis : axis], real_t(1));
		const real_t begin = p_corners.points[0][axis];
		const real_t end = p_corners.points[2][axis];
		for (int line = 0; line < 4; ++line) {
			// Outer and inner line of a side share a weight but not a place. For a source 16
			// texels wide drawn from 0 to 32, half a texel is 1/32: the lines are at 0, 1, 31 and
			// 32, with weights 1/32, 1/32, 31/32 and 31/32.
			weights[axis][line] = line < 2 ? half_texel : 1 - half_texel;
			places[axis][line] = line == 0 ? begin : line == 3 ? end : begin + (end - begin) * weights[axis][line];
		}
	}
	const Vector2(&uvs)[4] = p_corners.uvs;
	// Taken from the corners after flipping and transposing, so the pieces follow both without
	// treating them again.
	const Vector2 to_right = uvs[1] - uvs[0];
	const Vector2 down = uvs[3] - uvs[0];
	std::array<RectCorners, 9> pieces;
	for (int i = 0; i < 9; ++i) {
		for (int corner = 0; corner < 4; ++corner) {
			const int x = i % 3 + (corner == 1 || corner == 2);
			const int y = i / 3 + (corner >= 2);
			pieces[i].points[corner] = Vector2(places[0][x], places[1][y]);
			pieces[i].uvs[corner] = uvs[0] + to_right * weights[0][x] + down * weights[1][y];
		}
	}
	return pieces;
}

bool RasterizerCanvasBatcher::_fill_rect(FillContext &r_context, const Item::CommandRect &p_rect, uint32_t p_command) {
	const bool may_clip = p_rect.flags & Item::RECT_FLAG_CLIP_FILTER;
	// Whether the rectangle is really cut depends on the flags of its texture, which are looked up
	// later. Room is therefore asked for the larger case, before anything is changed.
	if (!_has_room(r_context, BATCH_RECT, may_clip ? NINEPATCH_VERTICES : 4)) {
		return false;
	}
	const bool tiles = p_rect.flags & Item::RECT_FLAG_TILE;
	r_context.texture_slot = _find_or_add_batch_texture(p_rect.texture, p_rect.normal_map, tiles, r_context.texture_slot);
	// Taken after the lookup, which may add an entry and thereby move the array.
	const BatchTex &texture = batch_state.batch_textures[r_context.texture_slot];
	const bool is_clipped = may_clip && clips_filter(p_rect, texture.flags, _storage->get_material(_get_material_rid(r_context.item)));
	const int quad_count = is_clipped ? 9 : 1;
	_get_batch(r_context, BATCH_RECT, p_command, r_context.texture_slot, p_rect.modulate * r_context.baked_modulate).num_commands +=
			quad_count;
	batch_state.total_quads += quad_count;

	// Pulls the coordinates in slightly for unfiltered textures, so that rounding at the edge
	// doesn't pick a texel from outside the region.
	const bool is_contracted = contracts_uvs && !(texture.flags & VisualServer::TEXTURE_FLAG_FILTER);
	const RectCorners corners = get_rect_corners(p_rect, texture.texpixel_size, is_contracted ? uv_contract_amount : 0);
	const auto add = [&](const RectCorners &p_quad) {
		for (int i = 0; i < 4; ++i) {
			batch_state.vertices.push_back({ r_context.place(p_quad.points[i]), p_quad.uvs[i] });
		}
	};
	if (is_clipped) {
		for (const RectCorners &piece : get_clipped_pieces(p_rect, corners)) {
			add(piece);
		}
	} else {
		add(corners);
	}
	// The flips matter for the light angle, as normals turn with the picture. The first of the new
	// vertices is found by counting back, now that all are appended.
	_fill_attributes(
			r_context, batch_state.vertices.size() - quad_count * 4, p_rect.normal_map.is_valid(), corners.flips_h, corners.flips_v);
	return true;
}

// Splits the patch into up to nine rectangles and lets `_fill_rect` write them. Patches that can't
// be drawn return true, since trying again after a flush wouldn't help.
bool RasterizerCanvasBatcher::_fill_ninepatch(FillContext &r_context, const Item::CommandNinePatch &p_patch, uint32_t p_command) {
	const Texture *texture = _storage->get_canvas_texture(p_patch.texture);
	if (!texture) {
		PRINT_WARNING("NinePatch without texture not supported yet, skipping.");
		return true;
	}
	if (texture->width == 0 || texture->height == 0) {
		PRINT_WARNING("Cannot set empty texture to NinePatch.");
		return true;
	}
	if (p_patch.rect.get_area() <= 0) {
		return true;
	}
	// Asks for all cells at once. If one of them failed halfway, the whole command would be
	// repeated after the flush and the first cells drawn twice.
	if (!_has_room(r_context, BATCH_RECT, NINEPATCH_VERTICES)) {
		return false;
	}
	Rect2 source = p_patch.source;
	// No source size means that of the texture.
	if (source.size == Size2()) {
		source.size = Size2(texture->width, texture->height);
	}
	// Margins shrink with rectangles that are smaller than the texture.
	real_t scale = 1;
	if (scales_ninepatches && source.size.x != 0 && source.size.y != 0) {
		// A source of 64 by 64 drawn into 32 by 48 gives min(1, 0.5, 0.75) = 0.5. A margin of 16
		// texels then covers 8 units, while the texels it is read from stay the same. The smaller
		// ratio is used for both axes, so corners keep their proportions.
		scale = MIN(real_t(1), MIN(p_patch.rect.size.x / source.size.x, p_patch.rect.size.y / source.size.y));
	}
	Vector2 places[4];
	Vector2 sources[4];
	for (int axis = 0; axis < 2; ++axis) {
		const real_t begin = p_patch.rect.position[axis];
		const real_t size = p_patch.rect.size[axis];
		const real_t margin_begin = p_patch.margin[axis];
		// `margin` holds the two begins, x and y, and then the two ends.
		const real_t margin_end = p_patch.margin[axis + 2];
		places[0][axis] = begin;
		places[1][axis] = MIN(begin + margin_begin * scale, begin + size);
		places[2][axis] = MIN(begin + size - margin_end * scale, begin + size);
		places[3][axis] = begin + size;
		sources[0][axis] = source.position[axis];
		sources[1][axis] = source.position[axis] + margin_begin;
		sources[2][axis] = source.position[axis] + source.size[axis] - margin_end;
		sources[3][axis] = source.position[axis] + source.size[axis];
	}

	Item::CommandRect cell;
	// Without `RECT_FLAG_CLIP_FILTER` each cell stays a single quad, which the room asked for
	// above is counted in.
	cell.flags = Item::RECT_FLAG_REGION;
	cell.texture = p_patch.texture;
	cell.normal_map = p_patch.normal_map;
	cell.modulate = p_patch.color;
	for (int row = 0; row < 3; ++row) {
		for (int column = 0; column < 3; ++column) {
			if (row == 1 && column == 1 && !p_patch.draw_center) {
				continue;
			}
			const Vector2 begin(places[column].x, places[row].y);
			const Vector2 source_begin(sources[column].x, sources[row].y);
			cell.rect = Rect2(begin, Vector2(places[column + 1].x, places[row + 1].y) - begin);
			cell.source = Rect2(source_begin, Vector2(sources[column + 1].x, sources[row + 1].y) - source_begin);
			_fill_rect(r_context, cell, p_command);
		}
	}
	return true;
}

// The points of a polygon where its bones have moved them, in the item's space.
const Vector2 *RasterizerCanvasBatcher::_skin_polygon_on_cpu(const Item::CommandPolygon &p_polygon, const Item *p_item) {
	const Vector2 *points = p_polygon.points.ptr();
	const int point_count = p_polygon.points.size();
	// Each point has four bones and four weights. Arrays of another length can't be matched to the
	// points.
	if (!use_software_skinning || p_polygon.bones.size() != point_count * 4 || p_polygon.weights.size() != point_count * 4 ||
			!_has_skeleton(p_item)) {
		return points;
	}
	const Transform2D skeleton = layer.base_transform * _storage->skeleton_get_base_transform_2d(p_item->skeleton);
	// Both matrices are inverted below, directly or as part of a product, which a zero determinant
	// rules out.
	if (skeleton.basis_determinant() == 0 || p_item->final_transform.basis_determinant() == 0) {
		return points;
	}
	// Bones work in the skeleton's space. Points go there, are moved, and come back to the item's
	// space, so that `place` can treat them like those of other polygons.
	const Transform2D to_skeleton = skeleton.affine_inverse() * p_item->final_transform;
	const Transform2D from_skeleton = to_skeleton.affine_inverse();
	LocalVector<Transform2D> &bones = batch_state.bone_transforms;
	bones.resize(_storage->skeleton_get_bone_count(p_item->skeleton));
	for (uint32_t i = 0; i < bones.size(); ++i) {
		bones[i] = _storage->skeleton_bone_get_transform_2d(p_item->skeleton, i);
	}

	LocalVector<Vector2> &skinned = batch_state.skinned_points;
	skinned.resize(point_count);
	for (int i = 0; i < point_count; ++i) {
		const Vector2 point = to_skeleton.xform(points[i]);
		Vector2 sum;
		real_t total_weight = 0;
		for (int j = i * 4; j < i * 4 + 4; ++j) {
			const real_t weight = p_polygon.weights[j];
			const uint32_t bone = p_polygon.bones[j];
			// Bones the skeleton doesn't have are left out, together with their weight.
			if (weight != 0 && bone < bones.size()) {
				sum += bones[bone].xform(point) * weight;
				total_weight += weight;
			}
		}
		// Dividing by the sum makes up for weights that don't add to 1: with 0.5 and 0.25 the sum
		// is divided by 0.75. Points with hardly any weight stay where they are, as the division
		// would be meaningless.
		skinned[i] = total_weight < 0.01f ? points[i] : from_skeleton.xform(sum / total_weight);
	}
	return skinned.ptr();
}

bool RasterizerCanvasBatcher::_fill_polygon(FillContext &r_context, const Item::CommandPolygon &p_polygon, uint32_t p_command) {
	if (p_polygon.count <= 0 || p_polygon.points.empty()) {
		return true;
	}
	if (!_has_room(r_context, BATCH_POLYGON, p_polygon.count)) {
		return false;
	}
	r_context.texture_slot = _find_or_add_batch_texture(p_polygon.texture, p_polygon.normal_map, false, r_context.texture_slot);
	// The batch is white because each vertex has its colour. Polygons of different colours
	// therefore share a batch if their texture is the same.
	_get_batch(r_context, BATCH_POLYGON, p_command, r_context.texture_slot, WHITE).num_commands += p_polygon.count;

	const Vector2 *points = _skin_polygon_on_cpu(p_polygon, r_context.item);
	const int *indices = p_polygon.indices.empty() ? nullptr : p_polygon.indices.ptr();
	const Vector2 *uvs = p_polygon.uvs.empty() ? nullptr : p_polygon.uvs.ptr();
	const Color *colors = p_polygon.colors.ptr();
	const int color_count = p_polygon.colors.size();
	for (int i = 0; i < p_polygon.count; ++i) {
		// Indices are resolved here, so a corner used by several triangles is written once for
		// each of them.
		const int index = indices ? indices[i] : i;
		batch_state.vertices.push_back({ r_context.place(points[index]), uvs ? uvs[index] : Vector2() });
		// If there are fewer colours than points, the last one serves for the rest. A single
		// colour thus covers the whole polygon.
		const Color color = color_count == 0 ? WHITE : colors[MIN(index, color_count - 1)];
		// Stays in step with `vertices`, because no other kind shares the array with polygons.
		// `_convert_vertices` relies on this when it reads both by the same index.
		batch_state.vertex_colors.push_back(color * r_context.baked_modulate);
	}
	_fill_attributes(r_context, batch_state.vertices.size() - p_polygon.count);
	return true;
}

// Quads or lines in one colour.
bool RasterizerCanvasBatcher::_fill_shape(FillContext &r_context, BatchKind p_kind, const Vector2 *p_points, uint32_t p_point_count,
		const Color &p_color, uint32_t p_command) {
	if (!_has_room(r_context, p_kind, p_point_count)) {
		return false;
	}
	// Lines have no texture and no attributes, so they return early. Quads take the slot of the
	// empty texture, which lets neighbouring ones without a texture share a batch.
	const bool is_line = p_kind != BATCH_RECT;
	r_context.texture_slot = is_line ? -1 : _find_or_add_batch_texture(RID(), RID(), false, r_context.texture_slot);
	BatchRecord &batch = _get_batch(r_context, p_kind, p_command, r_context.texture_slot, p_color * r_context.baked_modulate);
	const uint32_t first_vertex = batch_state.vertices.size();
	for (uint32_t i = 0; i < p_point_count; ++i) {
		batch_state.vertices.push_back({ r_context.place(p_points[i]), Vector2() });
	}
	if (is_line) {
		batch.num_commands += p_point_count / 2;
		return true;
	}
	batch.num_commands += p_point_count / 4;
	batch_state.total_quads += p_point_count / 4;
	_fill_attributes(r_context, first_vertex);
	return true;
}

// The kind decides on the shape: as `BATCH_RECT` the line becomes a quad with its width, otherwise
// just its two ends are written.
bool RasterizerCanvasBatcher::_fill_line(FillContext &r_context, const Item::CommandLine &p_line, BatchKind p_kind, uint32_t p_command) {
	if (p_kind == BATCH_RECT) {
		return _fill_shape(r_context, p_kind, get_line_corners(p_line).data(), 4, p_line.color, p_command);
	}
	const Vector2 points[] = { p_line.from, p_line.to };
	return _fill_shape(r_context, p_kind, points, 2, p_line.color, p_command);
}

// Works with one colour, the first in the list, which must exist. The vertices have to fit into
// `MAX_SHAPE_VERTICES`.
bool RasterizerCanvasBatcher::_fill_polyline(
		FillContext &r_context, const Item::CommandPolyLine &p_polyline, BatchKind p_kind, uint32_t p_command) {
	Vector2 vertices[MAX_SHAPE_VERTICES];
	uint32_t count = 0;
	if (p_kind == BATCH_LINE) {
		const Vector<Vector2> &points = p_polyline.lines;
		// Four points give three connected lines, or two separate ones with `multiline`. A last
		// point without a partner is dropped.
		for (int i = 0; i + 1 < points.size(); i += p_polyline.multiline ? 2 : 1) {
			vertices[count++] = points[i];
			vertices[count++] = points[i + 1];
		}
		return _fill_shape(r_context, p_kind, vertices, count, p_polyline.line_colors[0], p_command);
	}
	// With the triangles of the strip, in its order.
	const Vector<Vector2> &strip = p_polyline.triangles;
	// Each quad shares two points with the one before, so six points of the strip give two quads.
	// Corners 2, 0, 1, 3 go round the outline, where 0, 1, 2, 3 would cross it.
	for (int i = 0; i + 3 < strip.size(); i += 2) {
		for (const int corner : { 2, 0, 1, 3 }) {
			vertices[count++] = strip[i + corner];
		}
	}
	return _fill_shape(r_context, p_kind, vertices, count, p_polyline.triangle_colors[0], p_command);
}

bool RasterizerCanvasBatcher::_fill_circle(FillContext &r_context, const Item::CommandCircle &p_circle, uint32_t p_command) {
	// Two triangles of the fan each.
	const std::array<Vector2, CIRCLE_CORNERS> &corners = get_circle_corners();
	// Half as many quads as corners, with four vertices each. This needs `CIRCLE_CORNERS` to be
	// even.
	Vector2 vertices[CIRCLE_CORNERS * 2];
	Vector2 *next = vertices;
	for (int i = 0; i < CIRCLE_CORNERS; i += 2) {
		*next++ = p_circle.pos;
		// Three corners after the centre make two triangles, and the next quad starts with the
		// last of them. The remainder leads the final quad back to corner 0, which closes the
		// circle.
		for (int corner = i; corner <= i + 2; ++corner) {
			*next++ = p_circle.pos + corners[corner % CIRCLE_CORNERS] * p_circle.radius;
		}
	}
	return _fill_shape(r_context, BATCH_RECT, vertices, std::size(vertices), p_circle.color, p_command);
}

// Widens the line by half its width on both sides. From (0, 0) to (10, 0) with width 2, `side` is
// (0, 1) and the corners are (0, -1), (0, 1), (10, 1) and (10, -1). The ends aren't lengthened.
std::array<Vector2, 4> RasterizerCanvasBatcher::get_line_corners(const Item::CommandLine &p_line) {
	const Vector2 direction = (p_line.from - p_line.to).normalized();
	const Vector2 side = Vector2(direction.y, -direction.x) * p_line.width * 0.5;
	return { p_line.from - side, p_line.from + side, p_line.to + side, p_line.to - side };
}

const std::array<Vector2, RasterizerCanvasBatcher::CIRCLE_CORNERS> &RasterizerCanvasBatcher::get_circle_corners() {
	// Computed at the first call and kept, for a radius of 1 around the origin. `_fill_circle`
	// scales and moves them.
	static const auto corners = [] {
		std::array<Vector2, CIRCLE_CORNERS> made;
		for (int i = 0; i < CIRCLE_CORNERS; ++i) {
			const real_t angle = i * real_t(Math_TAU) / CIRCLE_CORNERS;
			made[i] = Vector2(std::sin(angle), std::cos(angle));
		}
		return made;
	}();
	return corners;
}

// Writes all vertices with what else they have. Colours that batches differ by are then in the vertices.
template <typename Vertex>
void RasterizerCanvasBatcher::_convert_vertices() {
	LocalVector<uint8_t> &units = batch_state.unit_vertices;
	units.resize(batch_state.vertices.size() * sizeof(Vertex));
	Vertex *vertices = reinterpret_cast<Vertex *>(units.ptr());
	LocalVector<BatchRecord> &batches = batch_state.batches;
	uint32_t kept = 0;
	for (const BatchRecord &batch : batches) {
		const uint32_t end = batch.vertex_start + batch.get_vertex_count();
		for (uint32_t i = batch.vertex_start; i < end; ++i) {
			Vertex &vertex = vertices[i];
			static_cast<PlainVertex &>(vertex) = batch_state.vertices[i];
			vertex.color = batch_state.vertex_colors.empty() ? batch.color : batch_state.vertex_colors[i];
			if constexpr (std::is_base_of_v<LightAngleVertex, Vertex>) {
				// The array ends early if the last vertices needed no angle. They get 1, for no
				// turn.
				vertex.light_angle = i < batch_state.light_angles.size() ? batch_state.light_angles[i] : 1;
			}
			if constexpr (std::is_base_of_v<ModulatedVertex, Vertex>) {
				vertex.modulate = batch_state.vertex_modulates[i];
			}
			if constexpr (std::is_base_of_v<LargeVertex, Vertex>) {
				vertex.transform = batch_state.vertex_transforms[i];
			}
		}
		// Now that colours are in the vertices, neighbouring batches with the same texture can be
		// one draw. Three with one quad each in red, green and blue become one of three quads.
		// Their vertices already follow each other, so adding the numbers is enough.
		if (kept > 0 && batch.kind == BATCH_RECT) {
			BatchRecord &last = batches[kept - 1];
			if (last.kind == BATCH_RECT && last.texture_slot == batch.texture_slot) {
				last.num_commands += batch.num_commands;
				continue;
			}
		}
		// Moves batches forward within the same array. `kept` never passes the batch being read,
		// so none is overwritten before its turn.
		batches[kept++] = batch;
	}
	batches.resize(kept);
}

// Chooses the vertex format, converts and uploads the vertices, draws the batches and empties the
// arrays. The transform state in the context remains, since the item may go on after this.
void RasterizerCanvasBatcher::flush_batches(FillContext &r_context, const Item *p_clip_owner) {
	const VertexFormat item_format = batch_state.format;
	VertexFormat &format = batch_state.format;
	if (r_context.sequence_kinds & (1u << BATCH_LINE | 1u << BATCH_LINE_SMOOTH)) {
		format = VF_PLAIN;
	} else if (format == VF_PLAIN) {
		// Many colours are cheaper in the vertices than as draws of their own.
		const uint32_t quads = batch_state.total_quads;
		// The 1 keeps a few quads from being converted for a single change. Ten quads with six
		// changes give (6 - 1) / 10 = 0.5, which is compared with the threshold.
		const bool has_many_colors = quads > 0 && !r_context.bars_color_baking &&
				(float(batch_state.total_color_changes) - 1) / quads >= colored_vertex_format_threshold;
		// Asked first because this format contains the colour as well, so it also serves polygons
		// and quads with many colours.
		if (!batch_state.light_angles.empty()) {
			format = VF_LIGHT_ANGLE;
		} else if (has_many_colors || !batch_state.vertex_colors.empty()) {
			format = VF_COLORED;
		}
	}

	if (!batch_state.vertices.empty()) {
		switch (format) {
			case VF_COLORED: _convert_vertices<ColoredVertex>(); break;
			case VF_LIGHT_ANGLE: _convert_vertices<LightAngleVertex>(); break;
			case VF_MODULATED: _convert_vertices<ModulatedVertex>(); break;
			case VF_LARGE: _convert_vertices<LargeVertex>(); break;
			default: break;
		}
		if (format == VF_PLAIN) {
			_upload_batch_vertices(batch_state.vertices.ptr(), batch_state.vertices.size() * sizeof(PlainVertex));
		} else {
			_upload_batch_vertices(batch_state.unit_vertices.ptr(), batch_state.unit_vertices.size());
		}
	}
	if (!batch_state.batches.empty()) {
		// Comes after the upload, and also without vertices, as generic batches have none here.
		render_batches(p_clip_owner);
	}

	// The choice above was for this flush alone. `_fill_attributes` goes by the format of the
	// joined item when filling continues.
	format = item_format;
	batch_state.batches.clear();
	batch_state.batch_textures.clear();
	batch_state.vertices.clear();
	batch_state.light_angles.clear();
	batch_state.vertex_colors.clear();
	batch_state.vertex_modulates.clear();
	batch_state.vertex_transforms.clear();
	batch_state.total_quads = 0;
	batch_state.total_color_changes = 0;
	r_context.sequence_kinds = 0;
	r_context.texture_slot = -1;
}
