/*
 * Turns the draw_*() calls of a CanvasItem into commands attached to its item_rid. Shapes, meshes
 * and transforms go straight to the VisualServer, while textures, style boxes and fonts get the
 * RID and add their own commands. Nothing is painted on the spot: the server keeps the commands in
 * the order of the calls, so later ones land over earlier ones. draw_arc() works out points and
 * leaves the rest to draw_polyline(). A transform set here holds for the commands that follow it,
 * not for those already added.
 */
#include "core/math/math_funcs.h"
#include "scene/2d/canvas_item.h"
#include "scene/fonts/font.h"
#include "scene/gui/styles/style_box.h"
#include "scene/meshes/mesh.h"
#include "scene/meshes/multimesh.h"

// An arc with more points than that looks no different.
static constexpr int MAX_ARC_POINTS = 1 << 16;

// Printed by the methods that test `drawing`; they return right after it, so a call at the wrong
// time adds no command.
#define DRAWING_MESSAGE "Drawing is only allowed inside NOTIFICATION_DRAW, _draw() function or 'draw' signal."

// Textures and normal maps may be left out where this is used. A null reference then becomes an
// empty RID instead of being dereferenced.
template <typename T>
static RID get_rid_or_none(const Ref<T> &p_resource) {
	return p_resource.is_valid() ? p_resource->get_rid() : RID();
}

void CanvasItem::draw_line(const Vector2 &p_from, const Vector2 &p_to, const Color &p_color, float p_width, bool p_antialiased) {
	FAIL_IF(!drawing, DRAWING_MESSAGE);
	VisualServer::get_singleton()->canvas_item_add_line(item_rid, p_from, p_to, p_color, p_width, p_antialiased);
}

// The server call takes a list of colors, so the single color goes in as a list of one and holds
// for the whole line.
void CanvasItem::draw_polyline(const Vector<Vector2> &p_points, const Color &p_color, float p_width, bool p_antialiased) {
	FAIL_IF(!drawing, DRAWING_MESSAGE);
	VisualServer::get_singleton()->canvas_item_add_polyline(item_rid, p_points, { p_color }, p_width, p_antialiased);
}

// Hands over the caller's colors as they are. A list with one color gives the same command as
// draw_polyline().
void CanvasItem::draw_polyline_colors(const Vector<Vector2> &p_points, const Vector<Color> &p_colors, float p_width, bool p_antialiased) {
	FAIL_IF(!drawing, DRAWING_MESSAGE);
	VisualServer::get_singleton()->canvas_item_add_polyline(item_rid, p_points, p_colors, p_width, p_antialiased);
}

// Approximates the arc by straight segments between points spread evenly over the angle, both ends
// included. Angles are in radians, and an end angle below the start angle simply walks the other
// way.
void CanvasItem::draw_arc(const Vector2 &p_center, float p_radius, float p_start_angle, float p_end_angle, int p_point_count,
		const Color &p_color, float p_width, bool p_antialiased) {
	const int count = MIN(p_point_count, MAX_ARC_POINTS);
	Vector<Vector2> points;
	// The points are written only once the list really has `count` elements, since the loop writes
	// through a raw pointer.
	if (points.resize(count) == OK) {
		Vector2 *write = points.ptrw();
		// There is one segment less than there are points. As a float it also keeps `i / last`
		// below from being an integer division.
		const float last = float(count - 1);
		for (int i = 0; i < count; ++i) {
			// Runs from the start angle at i = 0 to the end angle at i = count - 1. With 5 points
			// from 0 to PI, `last` is 4 and the angles are 0, PI/4, PI/2, 3*PI/4 and PI.
			const float angle = i / last * (p_end_angle - p_start_angle) + p_start_angle;
			write[i] = p_center + Vector2(std::cos(angle), std::sin(angle)) * p_radius;
		}
	}
	// The test of `drawing` for arcs sits in draw_polyline(), so outside the draw pass the points
	// are computed but not drawn.
	draw_polyline(points, p_color, p_width, p_antialiased);
}

// Unlike in draw_polyline(), the points are taken in pairs, each pair being a segment of its own:
// 4 points give 2 separate lines, not 3 joined ones.
void CanvasItem::draw_multiline(const Vector<Vector2> &p_points, const Color &p_color, float p_width, bool p_antialiased) {
	FAIL_IF(!drawing, DRAWING_MESSAGE);
	VisualServer::get_singleton()->canvas_item_add_multiline(item_rid, p_points, { p_color }, p_width, p_antialiased);
}

void CanvasItem::draw_multiline_colors(const Vector<Vector2> &p_points, const Vector<Color> &p_colors, float p_width, bool p_antialiased) {
	FAIL_IF(!drawing, DRAWING_MESSAGE);
	VisualServer::get_singleton()->canvas_item_add_multiline(item_rid, p_points, p_colors, p_width, p_antialiased);
}

// A filled rectangle is a single server command, an outline is four separate lines centered on the
// edges, so half of the width lies outside p_rect.
void CanvasItem::draw_rect(const Rect2 &p_rect, const Color &p_color, bool p_filled, float p_width, bool p_antialiased) {
	FAIL_IF(!drawing, DRAWING_MESSAGE);
	VisualServer *server = VisualServer::get_singleton();
	if (p_filled) {
		// A width of exactly 1 passes silently, as it cannot be told from one that was not chosen
		// on purpose. The warnings do not stop the rectangle from being drawn.
		if (p_width != 1.0f) {
			PRINT_WARNING("The draw_rect() \"width\" argument has no effect when \"filled\" is \"true\".");
		}
		if (p_antialiased) {
			PRINT_WARNING("The draw_rect() \"antialiased\" argument has no effect when \"filled\" is \"true\".");
		}
		server->canvas_item_add_rect(item_rid, p_rect, p_color);
		return;
	}
	// The horizontal lines cover the corners, the others end below them.
	const float reach = p_width >= 2 ? p_width * 0.5f : 0;
	// `reach` is half the line width, which is how far a line spreads to either side of its edge.
	// Below a width of 2 it is 0 and the lines just run from corner to corner.
	const Vector2 begin = p_rect.position, end = begin + p_rect.size;
	// For a 10 x 10 rectangle at the origin with width 4, `reach` is 2: the top line goes from
	// (-2, 0) to (12, 0) and covers y from -2 to 2, the right one goes from (10, 2) to (10, 8).
	// The lines meet without overlapping, so a translucent color is not blended twice at the
	// corners.
	const Vector2 corners[][2] = {
		{ Vector2(begin.x - reach, begin.y), Vector2(end.x + reach, begin.y) },
		{ Vector2(end.x, begin.y + reach), Vector2(end.x, end.y - reach) },
		{ Vector2(end.x + reach, end.y), Vector2(begin.x - reach, end.y) },
		{ Vector2(begin.x, end.y - reach), Vector2(begin.x, begin.y + reach) },
	};
	for (const auto &[from, to] : corners) {
		server->canvas_item_add_line(item_rid, from, to, p_color, p_width, p_antialiased);
	}
}

void CanvasItem::draw_circle(const Vector2 &p_position, float p_radius, const Color &p_color) {
	FAIL_IF(!drawing, DRAWING_MESSAGE);
	VisualServer::get_singleton()->canvas_item_add_circle(item_rid, p_position, p_radius, p_color);
}

// The texture adds the command itself, so each kind of texture can decide how it is drawn. It is
// called through the reference, hence the null test first; the normal map is only passed along and
// may be null.
void CanvasItem::draw_texture(
		const Ref<Texture> &p_texture, const Vector2 &p_position, const Color &p_modulate, const Ref<Texture> &p_normal_map) {
	FAIL_IF(!drawing, DRAWING_MESSAGE);
	FAIL_IF(p_texture.is_null());
	p_texture->draw(item_rid, p_position, p_modulate, false, p_normal_map);
}

void CanvasItem::draw_texture_rect(const Ref<Texture> &p_texture, const Rect2 &p_rect, bool p_tile, const Color &p_modulate,
		bool p_transpose, const Ref<Texture> &p_normal_map) {
	FAIL_IF(!drawing, DRAWING_MESSAGE);
	FAIL_IF(p_texture.is_null());
	p_texture->draw_rect(item_rid, p_rect, p_tile, p_modulate, p_transpose, p_normal_map);
}

// p_src_rect picks the part of the texture, p_rect the place in the item where that part is
// stretched to.
void CanvasItem::draw_texture_rect_region(const Ref<Texture> &p_texture, const Rect2 &p_rect, const Rect2 &p_src_rect,
		const Color &p_modulate, bool p_transpose, const Ref<Texture> &p_normal_map, bool p_clip_uv) {
	FAIL_IF(!drawing, DRAWING_MESSAGE);
	FAIL_IF(p_texture.is_null());
	p_texture->draw_rect_region(item_rid, p_rect, p_src_rect, p_modulate, p_transpose, p_normal_map, p_clip_uv);
}

void CanvasItem::draw_style_box(const Ref<StyleBox> &p_style_box, const Rect2 &p_rect) {
	FAIL_IF(!drawing, DRAWING_MESSAGE);
	FAIL_IF(p_style_box.is_null());
	p_style_box->draw(item_rid, p_rect);
}

// The texture and the normal map are both optional here and reach the server as RIDs, not as
// objects.
void CanvasItem::draw_primitive(const Vector<Vector2> &p_points, const Vector<Color> &p_colors, const Vector<Vector2> &p_uvs,
		const Ref<Texture> &p_texture, float p_width, const Ref<Texture> &p_normal_map) {
	FAIL_IF(!drawing, DRAWING_MESSAGE);
	VisualServer::get_singleton()->canvas_item_add_primitive(
			item_rid, p_points, p_colors, p_uvs, get_rid_or_none(p_texture), p_width, get_rid_or_none(p_normal_map));
}

void CanvasItem::draw_polygon(const Vector<Vector2> &p_points, const Vector<Color> &p_colors, const Vector<Vector2> &p_uvs,
		const Ref<Texture> &p_texture, const Ref<Texture> &p_normal_map, bool p_antialiased) {
	FAIL_IF(!drawing, DRAWING_MESSAGE);
	VisualServer::get_singleton()->canvas_item_add_polygon(
			item_rid, p_points, p_colors, p_uvs, get_rid_or_none(p_texture), get_rid_or_none(p_normal_map), p_antialiased);
}

// Same command as draw_polygon(), with one color for all the points in place of a list.
void CanvasItem::draw_colored_polygon(const Vector<Vector2> &p_points, const Color &p_color, const Vector<Vector2> &p_uvs,
		const Ref<Texture> &p_texture, const Ref<Texture> &p_normal_map, bool p_antialiased) {
	FAIL_IF(!drawing, DRAWING_MESSAGE);
	VisualServer::get_singleton()->canvas_item_add_polygon(
			item_rid, p_points, { p_color }, p_uvs, get_rid_or_none(p_texture), get_rid_or_none(p_normal_map), p_antialiased);
}

void CanvasItem::draw_string(
		const Ref<Font> &p_font, const Vector2 &p_position, const String &p_text, const Color &p_modulate, int p_clip_w) {
	FAIL_IF(!drawing, DRAWING_MESSAGE);
	FAIL_IF(p_font.is_null());
	p_font->draw(item_rid, p_position, p_text, p_modulate, p_clip_w);
}

// Draws one character and returns the advance the font reports for it, so that a caller can place
// the next one. Returns 0 when nothing could be drawn.
float CanvasItem::draw_char(
		const Ref<Font> &p_font, const Vector2 &p_position, const String &p_char, const String &p_next, const Color &p_modulate) {
	FAIL_IF_V(!drawing, 0, DRAWING_MESSAGE);
	// Exactly one character is allowed: an empty string has no p_char[0] to read, and further
	// characters would be dropped.
	FAIL_IF_V(p_char.length() != 1, 0);
	FAIL_IF_V(p_font.is_null(), 0);
	// Only the first character of p_next counts, for the spacing between the two. 0 means that
	// nothing follows.
	const CharType next = p_next.empty() ? 0 : p_next[0];
	// The outline goes first so that the glyph lies on top of it. It is drawn in white, whatever
	// p_modulate is, and its advance is ignored, or the character would count twice.
	if (p_font->has_outline()) {
		p_font->draw_char(item_rid, p_position, p_char[0], next, Color(1, 1, 1), true);
	}
	return p_font->draw_char(item_rid, p_position, p_char[0], next, p_modulate, false);
}

// p_transform places the mesh within the item, and p_modulate tints it. The mesh is required, the
// textures are not.
void CanvasItem::draw_mesh(const Ref<Mesh> &p_mesh, const Ref<Texture> &p_texture, const Ref<Texture> &p_normal_map,
		const Transform2D &p_transform, const Color &p_modulate) {
	FAIL_IF(p_mesh.is_null());
	VisualServer::get_singleton()->canvas_item_add_mesh(
			item_rid, p_mesh->get_rid(), p_transform, p_modulate, get_rid_or_none(p_texture), get_rid_or_none(p_normal_map));
}

void CanvasItem::draw_multimesh(const Ref<MultiMesh> &p_multimesh, const Ref<Texture> &p_texture, const Ref<Texture> &p_normal_map) {
	FAIL_IF(p_multimesh.is_null());
	VisualServer::get_singleton()->canvas_item_add_multimesh(
			item_rid, p_multimesh->get_rid(), get_rid_or_none(p_texture), get_rid_or_none(p_normal_map));
}

// Builds the matrix by hand: the two axes are rotated first and then scaled component by
// component, so the scale acts along the item's axes and not along the rotated ones. With a
// quarter turn and a scale of (2, 1) the x axis becomes (0, 1) and the y axis (-2, 0).
void CanvasItem::draw_set_transform(const Vector2 &p_position, float p_rotation, const Vector2 &p_scale) {
	FAIL_IF(!drawing, DRAWING_MESSAGE);
	const float sine = std::sin(p_rotation), cosine = std::cos(p_rotation);
	VisualServer::get_singleton()->canvas_item_add_set_transform(
			item_rid, Transform2D(Vector2(cosine, sine) * p_scale, Vector2(-sine, cosine) * p_scale, p_position));
}

// Takes the matrix as it is, for transforms such as a skew that position, rotation and scale
// cannot express.
void CanvasItem::draw_set_transform_matrix(const Transform2D &p_xform) {
	FAIL_IF(!drawing, DRAWING_MESSAGE);
	VisualServer::get_singleton()->canvas_item_add_set_transform(item_rid, p_xform);
}
