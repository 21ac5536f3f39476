// What items are like, and what they draw.
#include "core/geometry/geometry.h"
#include "servers/visual/outline.h"
#include "servers/visual/rasterizer/rasterizer_storage.h"
#include "servers/visual/visual_server_canvas.h"
#include "servers/visual/visual_server_globals.h"

using Item = VisualServerCanvas::Item;

// Stores what items are like and queues what they draw; nothing is drawn here. Each method finds
// the item by its handle, then either changes its state for the next walk over the canvas or adds
// a command with `add_command` and fills it in. Input is checked before a command is added, so a
// refused call leaves no half-filled one behind. Local helpers prepare colours for points, ribbons
// for wide lines, and flags from negative sizes. The order of calls counts, because `filter_clip`
// is copied into regions as they are added.
void VisualServerCanvas::canvas_item_set_visible(const RID &p_item, bool p_visible) {
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	canvas_item->visible = p_visible;
}

void VisualServerCanvas::canvas_item_set_light_mask(const RID &p_item, int p_mask) {
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	canvas_item->light_mask = p_mask;
}

void VisualServerCanvas::canvas_item_set_update_when_visible(const RID &p_item, bool p_enabled) {
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	canvas_item->update_when_visible = p_enabled;
}

void VisualServerCanvas::canvas_item_set_transform(const RID &p_item, const Transform2D &p_transform) {
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	canvas_item->xform = p_transform;
}

void VisualServerCanvas::canvas_item_set_clip(const RID &p_item, bool p_clip) {
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	canvas_item->clip = p_clip;
}

void VisualServerCanvas::canvas_item_set_distance_field_mode(const RID &p_item, bool p_enabled) {
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	canvas_item->distance_field = p_enabled;
}

void VisualServerCanvas::canvas_item_set_modulate(const RID &p_item, const Color &p_color) {
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	canvas_item->modulate = p_color;
}

void VisualServerCanvas::canvas_item_set_self_modulate(const RID &p_item, const Color &p_color) {
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	canvas_item->self_modulate = p_color;
}

void VisualServerCanvas::canvas_item_set_draw_behind_parent(const RID &p_item, bool p_enabled) {
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	canvas_item->behind = p_enabled;
}

void VisualServerCanvas::canvas_item_set_sort_children_by_y(const RID &p_item, bool p_enabled) {
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	// Only a flag: `child_items` keeps its order by draw index, and the walk sorts by y on stacks
	// of its own.
	canvas_item->sort_y = p_enabled;
}

void VisualServerCanvas::canvas_item_set_z_as_relative_to_parent(const RID &p_item, bool p_enabled) {
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	canvas_item->z_relative = p_enabled;
}

void VisualServerCanvas::canvas_item_set_custom_rect(const RID &p_item, bool p_use_custom_rect, const Rect2 &p_rect) {
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	canvas_item->set_custom_rect(p_use_custom_rect, p_rect);
}

void VisualServerCanvas::canvas_item_set_z_index(const RID &p_item, int p_z) {
	// Both ends are allowed, and `z_lists` has room for exactly this range. Only the item's own
	// value is checked, not what comes of it together with the z of a parent.
	FAIL_IF(p_z < VisualServer::CANVAS_ITEM_Z_MIN || p_z > VisualServer::CANVAS_ITEM_Z_MAX);
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	canvas_item->z_index = p_z;
}

void VisualServerCanvas::canvas_item_set_copy_to_backbuffer(const RID &p_item, bool p_enabled, const Rect2 &p_rect) {
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	if (!p_enabled) {
		// Having the record at all is what turns copying on.
		canvas_item->copy_back_buffer.reset();
		return;
	}
	if (!canvas_item->copy_back_buffer) {
		canvas_item->copy_back_buffer = std::make_unique<Item::CopyBackBuffer>();
	}
	canvas_item->copy_back_buffer->rect = p_rect;
	// Only a rectangle of zeros sets `full`; one without size at (5, 5) doesn't.
	canvas_item->copy_back_buffer->full = p_rect == Rect2();
}

void VisualServerCanvas::canvas_item_attach_skeleton(const RID &p_item, const RID &p_skeleton) {
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	canvas_item->skeleton = p_skeleton;
	// Bones move what the item draws, so the rectangle kept for it has to be worked out anew.
	canvas_item->rect_dirty = true;
}

void VisualServerCanvas::canvas_item_set_material(const RID &p_item, const RID &p_material) {
	Item *canvas_item = canvas_item_owner.get(p_item);
	FAIL_IF(!canvas_item);
	canvas_item->material = p_material;
}

void VisualServerCanvas::canvas_item_set_use_parent_material(const RID &p_item, bool p_enabled) {
	Item *canvas_item = canvas_item_owner.get(p_item);
	FAIL_IF(!canvas_item);
	canvas_item->use_parent_material = p_enabled;
}

void VisualServerCanvas::canvas_item_clear(const RID &p_item) {
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	canvas_item->clear();
}

void VisualServerCanvas::canvas_item_add_line(
		const RID &p_item, const Vector2 &p_from, const Vector2 &p_to, const Color &p_color, float p_width, bool p_antialiased) {
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	Item::CommandLine *line = canvas_item->add_command<Item::CommandLine>();
	line->from = p_from;
	line->to = p_to;
	line->color = p_color;
	line->width = p_width;
	line->antialiased = p_antialiased;
}

// One for each point, or one for all: white when there are none, the first when there are neither one nor enough.
static Vector<Color> _get_line_colors(const Vector<Color> &p_colors, int p_point_count) {
	// The result is never empty, and callers take more than one entry to mean one for each point.
	// For 4 points, 4 colours or 1 come back as they are, while 3 or 5 shrink to the first.
	if (p_colors.size() == 1 || (p_colors.size() == p_point_count)) {
		return p_colors;
	}
	return { p_colors.empty() ? Color(1, 1, 1, 1) : p_colors[0] };
}

// Pushes each point to both sides, along the average of the normals of the lines that meet there.
static void _thicken_line(
		const Vector<Vector2> &p_points, const Vector<Color> &p_colors, float p_width, Item::CommandPolyLine *r_polyline) {
	// At least 2, which the caller has checked: the first point takes its normal from the line
	// that follows it.
	const int count = p_points.size();
	const bool antialiased = r_polyline->antialiased;
	const Vector<Color> colors = _get_line_colors(p_colors, count);
	const bool has_point_colors = colors.size() > 1;
	const Vector2 *points = p_points.ptr();

	r_polyline->triangles.resize(count * 2);
	r_polyline->lines.resize(antialiased ? count * 2 : 0);
	// A single colour stays single and serves all points. Otherwise the vector doubles, and the
	// loop writes every entry of it.
	r_polyline->triangle_colors = colors;
	if (has_point_colors) {
		r_polyline->triangle_colors.resize(count * 2);
	}
	if (antialiased) {
		r_polyline->line_colors = r_polyline->triangle_colors;
	}
	// Fetched after all resizing and copying, since a resize can move the data. A null pointer
	// below means that this part isn't wanted.
	Vector2 *triangles = r_polyline->triangles.ptrw();
	Vector2 *lines = antialiased ? r_polyline->lines.ptrw() : nullptr;
	Color *triangle_colors = has_point_colors ? r_polyline->triangle_colors.ptrw() : nullptr;
	Color *line_colors = has_point_colors && antialiased ? r_polyline->line_colors.ptrw() : nullptr;

	Vector2 previous_normal;
	for (int i = 0; i < count; ++i) {
		// The last point has no line after it and keeps the normal of the one before.
		Vector2 normal = previous_normal;
		if (i < count - 1) {
			const Vector2 direction = (points[i + 1] - points[i]).normalized();
			// The direction turned by a quarter: (1, 0) gives (0, -1).
			normal = Vector2(direction.y, -direction.x);
		}
		// The first point has no line before it, so its own normal counts twice.
		if (i == 0) {
			previous_normal = normal;
		}
		// For (0, 0), (10, 0), (10, 10) and a width of 2, the normals are (0, -1) and (1, 0). The
		// ends move by just these, the corner by about (0.71, -0.71). The offset there is still
		// half the width long, so the ribbon gets a little narrower at corners.
		const Vector2 offset = (normal + previous_normal).normalized() * p_width * 0.5;
		previous_normal = normal;

		triangles[i * 2] = points[i] + offset;
		triangles[i * 2 + 1] = points[i] - offset;
		if (lines) {
			// The outline runs along one side and back along the other: with 3 points, one side
			// fills 0, 1, 2 and the other 5, 4, 3.
			lines[i] = points[i] + offset;
			lines[count * 2 - 1 - i] = points[i] - offset;
		}
		if (triangle_colors) {
			triangle_colors[i * 2] = triangle_colors[i * 2 + 1] = colors[i];
		}
		// Follows the order of `lines` round the outline, whereas `triangle_colors` goes in pairs
		// like `triangles`.
		if (line_colors) {
			line_colors[i] = line_colors[count * 2 - 1 - i] = colors[i];
		}
	}
}

void VisualServerCanvas::canvas_item_add_polyline(
		const RID &p_item, const Vector<Vector2> &p_points, const Vector<Color> &p_colors, float p_width, bool p_antialiased) {
	FAIL_IF(p_points.size() < 2);
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	Item::CommandPolyLine *pline = canvas_item->add_command<Item::CommandPolyLine>();
	// Set before the branch below, since `_thicken_line` reads it from the command to decide
	// whether to build an outline.
	pline->antialiased = p_antialiased;
	if (p_width <= 1) {
		pline->lines = p_points;
		pline->line_colors = _get_line_colors(p_colors, p_points.size());
	} else {
		_thicken_line(p_points, p_colors, p_width, pline);
	}
}

void VisualServerCanvas::canvas_item_add_multiline(
		const RID &p_item, const Vector<Vector2> &p_points, const Vector<Color> &p_colors, float p_width, bool p_antialiased) {
	FAIL_IF(p_points.size() < 2);
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	const Vector<Color> colors = _get_line_colors(p_colors, p_points.size());
	if (p_width > 1) {
		// Each pair becomes a command of its own in the colour of its first point. With 5 points
		// that gives 0 to 1 and 2 to 3; the last one has no partner and is left out.
		for (int i = 0; i + 1 < p_points.size(); i += 2) {
			canvas_item_add_line(p_item, p_points[i], p_points[i + 1], colors[colors.size() > 1 ? i : 0], p_width, p_antialiased);
		}
		return;
	}
	// Thin ones are drawn all at once, and not smoothed.
	Item::CommandPolyLine *pline = canvas_item->add_command<Item::CommandPolyLine>();
	// Tells the renderer that the points are pairs, not one connected line.
	pline->multiline = true;
	pline->lines = p_points;
	pline->line_colors = colors;
}

void VisualServerCanvas::canvas_item_add_rect(const RID &p_item, const Rect2 &p_rect, const Color &p_color) {
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	Item::CommandRect *rect = canvas_item->add_command<Item::CommandRect>();
	rect->rect = p_rect;
	rect->modulate = p_color;
}

void VisualServerCanvas::canvas_item_add_circle(const RID &p_item, const Vector2 &p_pos, float p_radius, const Color &p_color) {
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	Item::CommandCircle *circle = canvas_item->add_command<Item::CommandCircle>();
	circle->pos = p_pos;
	circle->radius = p_radius;
	circle->color = p_color;
}

// A negative size means that the picture is mirrored.
static void _flip_negative(Size2 &r_size, uint8_t &r_flags) {
	// The flags are toggled, not set, so that a second call can undo the first. The position
	// stays: x 10 with width -20 becomes 10 with 20 and covers 10 to 30.
	if (r_size.x < 0) {
		r_flags ^= Item::RECT_FLAG_FLIP_H;
		r_size.x = -r_size.x;
	}
	if (r_size.y < 0) {
		r_flags ^= Item::RECT_FLAG_FLIP_V;
		r_size.y = -r_size.y;
	}
}

void VisualServerCanvas::canvas_item_add_texture_rect(const RID &p_item, const Rect2 &p_rect, const RID &p_texture, bool p_tile,
		const Color &p_modulate, bool p_transpose, const RID &p_normal_map) {
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	Item::CommandRect *rect = canvas_item->add_command<Item::CommandRect>();
	rect->rect = p_rect;
	rect->texture = p_texture;
	rect->normal_map = p_normal_map;
	rect->modulate = p_modulate;
	// Comes before the source is set, which takes its size from here and mustn't be negative.
	_flip_negative(rect->rect.size, rect->flags);
	if (p_tile) {
		rect->flags |= Item::RECT_FLAG_REGION | Item::RECT_FLAG_TILE;
		// A source as large as the target, so that the texture repeats instead of being stretched.
		// Taken before the sides are swapped: 64 by 32, transposed, ends with a `rect` of 32 by 64
		// and a source of 64 by 32.
		rect->source = Rect2(Vector2(), rect->rect.size);
	}
	if (p_transpose) {
		rect->flags |= Item::RECT_FLAG_TRANSPOSE;
		SWAP(rect->rect.size.x, rect->rect.size.y);
	}
}

void VisualServerCanvas::canvas_item_add_texture_rect_region(const RID &p_item, const Rect2 &p_rect, const RID &p_texture,
		const Rect2 &p_src_rect, const Color &p_modulate, bool p_transpose, const RID &p_normal_map, bool p_clip_uv) {
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	Item::CommandRect *rect = canvas_item->add_command<Item::CommandRect>();
	rect->rect = p_rect;
	rect->texture = p_texture;
	rect->normal_map = p_normal_map;
	rect->modulate = p_modulate;
	rect->source = p_src_rect;
	// An assignment, so it has to come before the flips, which it would wipe out.
	rect->flags = Item::RECT_FLAG_REGION;
	// Mirrored twice is as it was.
	_flip_negative(rect->rect.size, rect->flags);
	_flip_negative(rect->source.size, rect->flags);
	if (p_transpose) {
		rect->flags |= Item::RECT_FLAG_TRANSPOSE;
		SWAP(rect->rect.size.x, rect->rect.size.y);
	}
	if (p_clip_uv) {
		// The setting is copied as it is now: `canvas_item_set_filter_clip` changes regions added
		// later, not this one.
		rect->flags |= Item::RECT_FLAG_CLIP_UV | (canvas_item->filter_clip ? Item::RECT_FLAG_CLIP_FILTER : 0);
	}
}

void VisualServerCanvas::canvas_item_set_filter_clip(const RID &p_item, bool p_enabled) {
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	canvas_item->filter_clip = p_enabled;
}

void VisualServerCanvas::canvas_item_add_nine_patch(const RID &p_item, const Rect2 &p_rect, const Rect2 &p_source, const RID &p_texture,
		const Vector2 &p_topleft, const Vector2 &p_bottomright, VisualServer::NinePatchAxisMode p_x_axis_mode,
		VisualServer::NinePatchAxisMode p_y_axis_mode, bool p_draw_center, const Color &p_modulate, const RID &p_normal_map) {
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	Item::CommandNinePatch *style = canvas_item->add_command<Item::CommandNinePatch>();
	style->rect = p_rect;
	style->source = p_source;
	style->texture = p_texture;
	style->normal_map = p_normal_map;
	// Left, top, right, bottom: (4, 6) and (8, 10) become 4, 6, 8, 10.
	style->margin[0] = p_topleft.x;
	style->margin[1] = p_topleft.y;
	style->margin[2] = p_bottomright.x;
	style->margin[3] = p_bottomright.y;
	style->axis_x = p_x_axis_mode;
	style->axis_y = p_y_axis_mode;
	style->draw_center = p_draw_center;
	style->color = p_modulate;
}

void VisualServerCanvas::canvas_item_add_primitive(const RID &p_item, const Vector<Vector2> &p_points, const Vector<Color> &p_colors,
		const Vector<Vector2> &p_uvs, const RID &p_texture, float p_width, const RID &p_normal_map) {
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	const int pointcount = p_points.size();
	FAIL_IF(pointcount < 1 || pointcount > 4);
	// None, one for all, or enough: 4 points pass with 0, 1, 4 or 5 colours and fail with 2 or 3.
	// Texture coordinates have no such short form, so a single one passes only for a single point.
	FAIL_IF(p_colors.size() > 1 && p_colors.size() < pointcount);
	FAIL_IF(!p_uvs.empty() && p_uvs.size() < pointcount);
	Item::CommandPrimitive *prim = canvas_item->add_command<Item::CommandPrimitive>();
	prim->points = p_points;
	prim->colors = p_colors;
	prim->uvs = p_uvs;
	prim->texture = p_texture;
	prim->normal_map = p_normal_map;
	prim->width = p_width;
}

void VisualServerCanvas::canvas_item_add_polygon(const RID &p_item, const Vector<Vector2> &p_points, const Vector<Color> &p_colors,
		const Vector<Vector2> &p_uvs, const RID &p_texture, const RID &p_normal_map, bool p_antialiased) {
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	const int pointcount = p_points.size();
	FAIL_IF(pointcount < 3);
	const int color_size = p_colors.size();
	// Stricter than for primitives: surplus entries are refused too.
	FAIL_IF(color_size != 0 && color_size != 1 && color_size != pointcount);
	const int uv_size = p_uvs.size();
	FAIL_IF(uv_size != 0 && (uv_size != pointcount));
	// Done before the command is added, because an outline that can't be cut into triangles ends
	// the call.
	const Vector<int> indices = Geometry::triangulate_polygon(p_points);
	FAIL_IF(indices.empty(), "Invalid polygon data, triangulation failed.");

	Item::CommandPolygon *polygon = canvas_item->add_command<Item::CommandPolygon>();
	polygon->points = p_points;
	polygon->uvs = p_uvs;
	polygon->colors = p_colors;
	polygon->indices = indices;
	// Counts indices, not triangles: a square is cut into 2 triangles and gives 6.
	polygon->count = indices.size();
	polygon->texture = p_texture;
	polygon->normal_map = p_normal_map;
	polygon->antialiased = p_antialiased;
}

void VisualServerCanvas::canvas_item_add_triangle_array(const RID &p_item, const Vector<int> &p_indices, const Vector<Vector2> &p_points,
		const Vector<Color> &p_colors, const Vector<Vector2> &p_uvs, const Vector<int> &p_bones, const Vector<float> &p_weights,
		const RID &p_texture, int p_count, const RID &p_normal_map, bool p_antialiased, bool p_antialiasing_use_indices) {
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	const int vertex_count = p_points.size();
	FAIL_IF(vertex_count == 0);
	FAIL_IF(!p_colors.empty() && p_colors.size() != vertex_count && p_colors.size() != 1);
	FAIL_IF(!p_uvs.empty() && p_uvs.size() != vertex_count);
	// Four bones and four weights for each point, so 10 points need 40 entries.
	FAIL_IF(!p_bones.empty() && p_bones.size() != vertex_count * 4);
	FAIL_IF(!p_weights.empty() && p_weights.size() != vertex_count * 4);

	const Vector<int> &indices = p_indices;
	if (indices.empty()) {
		// Without indices, three points in a row make a triangle.
		FAIL_IF(vertex_count % 3 != 0);
	} else {
		FAIL_IF(indices.size() % 3 != 0);
	}
	// Renderers read what the indices name without asking.
	for (const int index : indices) {
		FAIL_INDEX(index, vertex_count);
	}
	const int available = indices.empty() ? vertex_count : indices.size();
	// `p_count` is in triangles, with -1 for all of them, so 12 indices allow up to 4. Dividing
	// `available` instead of multiplying `p_count` keeps a huge count from overflowing.
	FAIL_IF(p_count < -1 || p_count > available / 3);

	Item::CommandPolygon *polygon = canvas_item->add_command<Item::CommandPolygon>();
	polygon->points = p_points;
	polygon->uvs = p_uvs;
	polygon->colors = p_colors;
	polygon->bones = p_bones;
	polygon->weights = p_weights;
	polygon->indices = indices;
	// Back from triangles to entries: 2 triangles take 6 indices, or 6 points when there are no
	// indices.
	polygon->count = p_count == -1 ? available : p_count * 3;
	polygon->texture = p_texture;
	polygon->normal_map = p_normal_map;
	polygon->antialiased = p_antialiased;
	// The outline is looked for only among the triangles that are drawn, so `count` has to be set
	// by now. Without indices, `edges` stays as the new command has it.
	if (p_antialiased && p_antialiasing_use_indices && !indices.empty()) {
		polygon->edges = find_outline(p_points, indices, polygon->count);
	}
}

void VisualServerCanvas::canvas_item_add_mesh(const RID &p_item, const RID &p_mesh, const Transform2D &p_transform, const Color &p_modulate,
		const RID &p_texture, const RID &p_normal_map) {
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	Item::CommandMesh *m = canvas_item->add_command<Item::CommandMesh>();
	// Handles are stored as they come, so a mesh that doesn't exist isn't noticed here.
	m->mesh = p_mesh;
	m->texture = p_texture;
	m->normal_map = p_normal_map;
	m->transform = p_transform;
	m->modulate = p_modulate;
}

void VisualServerCanvas::canvas_item_add_multimesh(const RID &p_item, const RID &p_mesh, const RID &p_texture, const RID &p_normal_map) {
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	Item::CommandMultiMesh *mm = canvas_item->add_command<Item::CommandMultiMesh>();
	mm->multimesh = p_mesh;
	mm->texture = p_texture;
	mm->normal_map = p_normal_map;
}

void VisualServerCanvas::canvas_item_add_particles(
		const RID &p_item, const RID &p_particles, const RID &p_texture, const RID &p_normal_map) {
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	Item::CommandParticles *part = canvas_item->add_command<Item::CommandParticles>();
	part->particles = p_particles;
	part->texture = p_texture;
	part->normal_map = p_normal_map;
	// Particles take their first step before anybody sees them.
	VSG::storage->particles_request_process(p_particles);
}

void VisualServerCanvas::canvas_item_add_set_transform(const RID &p_item, const Transform2D &p_transform) {
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	// A command among the others, apart from the item's own `xform`, which
	// `canvas_item_set_transform` sets.
	canvas_item->add_command<Item::CommandTransform>()->xform = p_transform;
}

void VisualServerCanvas::canvas_item_add_clip_ignore(const RID &p_item, bool p_ignore) {
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	// Also a command and not a state of the item: `clip` stays as it is, and a later command with
	// false can end the ignoring.
	canvas_item->add_command<Item::CommandClipIgnore>()->ignore = p_ignore;
}
