/*
 * Draws a filled polygon, whole, in parts or inverted, and lets it bend with the bones of a
 * skeleton. Setters that change how it looks only store and call `update()`; with each draw
 * `_draw_polygon` makes all arrays anew. It attaches the skeleton, moves the points by the offset,
 * turns the outline inside out if asked, triangulates, and then adds colours, texture coordinates
 * and weights. These arrays go by the index of a point, so each of them has to fit the points as
 * they are after the inversion. The skeleton is looked up by its path in each draw and remembered
 * only by its object ID.
 */
#include "scene/2d/drawing/polygon_2d.h"

#include "core/geometry/geometry.h"
#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/2d/drawing/bone_2d.h"
#include "scene/2d/drawing/skeleton_2d.h"

void Polygon2D::_notification(int p_what) {
	if (p_what == NOTIFICATION_DRAW && polygon.size() >= 3) {
		_draw_polygon();
	}
}

void Polygon2D::_draw_polygon() {
	// Attaching the skeleton sends signals, and a listener may free this node. After that no
	// member may be touched, so the guard is asked first.
	const ObjectGuard guard(this);
	Skeleton2D *skeleton_node = _attach_skeleton();
	if (!guard) {
		return;
	}
	// Internal vertices stand at the end of `polygon` and don't belong to the outline, so they are
	// left out when it is triangulated as a whole: of 10 points with 3 internal ones, 7 stay.
	// Parts refer to points by index and may use them all. An inverted polygon is treated as whole
	// even if it has parts.
	const bool is_whole = invert || polygons.empty();
	const int count = polygon.size() - (is_whole ? MAX(internal_vertex_count, 0) : 0);
	Vector<Vector2> points;
	if (count <= 0 || points.resize(count) != OK) {
		return;
	}
	std::transform(polygon.read().begin(), polygon.read().begin() + count, points.ptrw(), [&](const Vector2 &p) { return p + offset; });
	if (invert && !_invert_outline(points)) {
		return;
	}
	const Vector<int> indices = is_whole ? Geometry::triangulate_polygon(points) : _triangulate_parts(points);
	if (indices.empty()) {
		return;
	}
	Vector<int> bones;
	Vector<float> weights;
	// Inverting inserts points in the middle of the outline, after which the weights would no
	// longer belong to the points with their index. An inverted polygon is therefore drawn without
	// bones.
	if (skeleton_node && !invert && !bone_weights.empty()) {
		_collect_weights(skeleton_node, points.size(), bones, weights);
	}
	VisualServer::get_singleton()->canvas_item_add_triangle_array(get_canvas_item(), indices, points, _get_colors(points.size()),
			_get_uvs(points), bones, weights, texture.is_valid() ? texture->get_rid() : RID(), -1, RID(), antialiased);
}

// Gives the canvas item the skeleton found at the path, or takes the old one off with an empty
// `RID`. Returns null if there is none or if it was freed during its setup.
Skeleton2D *Polygon2D::_attach_skeleton() {
	Skeleton2D *skeleton_node = cast_to<Skeleton2D>(get_node_or_null(skeleton));
	VisualServer::get_singleton()->canvas_item_attach_skeleton(get_canvas_item(), skeleton_node ? skeleton_node->get_skeleton() : RID());
	const ObjectID new_id = skeleton_node ? skeleton_node->get_instance_id() : 0;
	// This runs with each draw, so the signal is connected only when another skeleton is found;
	// otherwise there would be one attempt to connect per draw.
	if (new_id != current_skeleton_id) {
		// The old skeleton may be gone by now. An ID can be looked up without harm, where a kept
		// pointer would dangle.
		if (Object *old_skeleton = ObjectDB::get_instance(current_skeleton_id)) {
			old_skeleton->disconnect("bone_setup_changed", this, "_skeleton_bone_setup_changed");
		}
		if (skeleton_node) {
			skeleton_node->connect("bone_setup_changed", this, "_skeleton_bone_setup_changed");
		}
		current_skeleton_id = new_id;
	}
	if (!skeleton_node) {
		return nullptr;
	}
	// The bones must have their numbers. Who hears of that may free the skeleton.
	const ObjectGuard guard(skeleton_node);
	skeleton_node->_update_bone_setup();
	return guard ? skeleton_node : nullptr;
}

// Leads the outline from its greatest y to the border, around that and back along a slit, so that it encloses what was outside.
bool Polygon2D::_invert_outline(Vector<Vector2> &r_points) const {
	// Starts at the first point instead of the origin, which would otherwise always lie within the
	// border.
	Rect2 border(r_points[0], Size2());
	float greatest_y = -1e20f;
	int bridge = -1;
	float turn = 0;
	for (int i = 0; i < r_points.size(); ++i) {
		const Vector2 point = r_points[i], next = r_points[(i + 1) % r_points.size()];
		border.expand_to(point);
		// The sum is twice the area, with a sign that tells which way the outline turns. The
		// square (0, 0), (10, 0), (10, 10), (0, 10) gives -10 * 20 = -200.
		turn += (next.x - point.x) * (next.y + point.y);
		if (point.y > greatest_y) {
			greatest_y = point.y;
			bridge = i;
		}
	}
	// Happens if no y is above the start value, as with NaN; then there is no point from which to
	// lead the way.
	if (bridge < 0) {
		return false;
	}
	border = border.grow(invert_border);
	const Vector2 begin = border.position, end = border.get_end();
	const Vector2 point = r_points[bridge];
	// The way back runs slightly to the left of the way out, so that the two sides of the slit
	// don't coincide.
	const float slit_x = float(point.x - 0.00001);
	// Goes against the turn of an outline with a negative sum. For the square above and a border
	// of 100 it leaves at (10, 10), passes (10, 110), (110, 110), (110, -100), (-100, -100) and
	// (-100, 110), and comes back to the same place. An outline that turns the other way needs it
	// reversed.
	Vector2 way[] = { point, Vector2(point.x, point.y + invert_border), end, Vector2(end.x, begin.y), begin, Vector2(begin.x, end.y),
		Vector2(slit_x, point.y + invert_border), Vector2(slit_x, point.y) };
	if (turn > 0) {
		std::reverse(std::begin(way), std::end(way));
	}
	// The way has eight points and its first takes the place of the bridge point, so seven are
	// added: the square's 4 points become 11.
	const int rest = r_points.size() - bridge - 1;
	const int added = int(std::size(way)) - 1;
	if (r_points.resize(r_points.size() + added) != OK) {
		return false;
	}
	// Taken after the resize, which may move the array. The points behind the bridge are then
	// moved from the back, since the old and new ranges can overlap.
	Vector2 *points = r_points.ptrw() + bridge;
	std::copy_backward(points + 1, points + 1 + rest, points + 1 + rest + added);
	std::copy(std::begin(way), std::end(way), points);
	return true;
}

// Triangulates each part on its own. The triangulation numbers the corners within the part, and
// `corners` leads from there to the polygon's points: in a part of 4, 7, 9 the triangle 0, 1, 2
// becomes 4, 7, 9. Parts with fewer than three corners are passed over.
Vector<int> Polygon2D::_triangulate_parts(const Vector<Vector2> &points) const {
	Vector<int> indices;
	for (int i = 0; i < polygons.size(); ++i) {
		const PoolIntArray part = polygons[i];
		const PoolIntArray::Read corners = part.read();
		Vector<Vector2> outline;
		if (part.size() < 3 || outline.resize(part.size()) != OK) {
			continue;
		}
		const auto is_inside = [&](int idx) { return idx >= 0 && idx < points.size(); };
		for (int j = 0; j < part.size(); ++j) {
			const int idx = corners[j];
			CONTINUE_IF(idx < 0 || idx >= points.size());
			outline.set(j, points[idx]);
		}
		const Vector<int> triangles = Geometry::triangulate_polygon(outline);
		for (int j = 0; j + 2 < triangles.size(); j += 3) {
			const int triangle[] = { corners[triangles[j]], corners[triangles[j + 1]], corners[triangles[j + 2]] };
			// Drops the triangles that have an index without a point and keeps the rest of the
			// part.
			if (std::all_of(std::begin(triangle), std::end(triangle), is_inside)) {
				indices.append_array({ triangle[0], triangle[1], triangle[2] });
			}
		}
	}
	return indices;
}

// Vertex colours are used only if there is exactly one for each drawn point. Otherwise, and also
// if memory runs out, a single colour goes for all.
Vector<Color> Polygon2D::_get_colors(int p_point_count) const {
	Vector<Color> colors;
	if (vertex_colors.size() != p_point_count || colors.resize(p_point_count) != OK) {
		return { color };
	}
	const PoolColorArray::Read read = vertex_colors.read();
	std::copy(read.begin(), read.end(), colors.ptrw());
	return colors;
}

// Coordinates are given in pixels of the texture and divided by its size: with 64 x 32 and no
// further transform, (32, 16) becomes (0.5, 0.5). If `uv` doesn't have one entry per point, the
// points' own positions are used, which include the offset. Without a texture the result is empty.
Vector<Vector2> Polygon2D::_get_uvs(const Vector<Vector2> &p_points) const {
	Vector<Vector2> uvs;
	if (texture.is_null() || uvs.resize(p_points.size()) != OK) {
		return uvs;
	}
	const Transform2D transform = Transform2D(texture_rotation, texture_offset).scaled(texture_scale);
	const Vector2 size = texture->get_size();
	const PoolVector2Array::Read read = uv.read();
	const Vector2 *sources = uv.size() == p_points.size() ? read.ptr() : p_points.ptr();
	std::transform(sources, sources + p_points.size(), uvs.ptrw(), [&](const Vector2 &p) { return transform.xform(p) / size; });
	return uvs;
}

// Fills four places for each point, so those of point 3 begin at 12, with bone numbers and weights
// side by side in two arrays. Places that stay free have bone 0 with a weight of 0. If either
// array can't be made, both are left empty.
void Polygon2D::_collect_weights(Skeleton2D *p_skeleton, int p_point_count, Vector<int> &r_bones, Vector<float> &r_weights) const {
	constexpr int BONES = 4;
	if (r_bones.resize(p_point_count * BONES) != OK || r_weights.resize(p_point_count * BONES) != OK) {
		r_bones.clear();
		r_weights.clear();
		return;
	}
	int *bones = r_bones.ptrw();
	float *weights = r_weights.ptrw();
	std::fill_n(bones, r_bones.size(), 0);
	std::fill_n(weights, r_weights.size(), 0.0f);
	for (const Bone &entry : bone_weights) {
		// A bone is skipped if it doesn't have one weight for each point, or if its path, seen
		// from the skeleton, leads to no `Bone2D`.
		Bone2D *bone = entry.weights.size() == p_point_count ? cast_to<Bone2D>(p_skeleton->get_node_or_null(entry.path)) : nullptr;
		const int index = bone ? bone->get_index_in_skeleton() : -1;
		// A bone may belong to another skeleton.
		if (index < 0 || index >= p_skeleton->get_bone_count() || p_skeleton->get_bone(index) != bone) {
			continue;
		}
		const PoolRealArray::Read read = entry.weights.read();
		for (int i = 0; i < p_point_count; ++i) {
			const float weight = read[i];
			float *strongest = weights + i * BONES;
			// The four places are sorted from the strongest down. A weight goes before the first
			// one that is smaller and pushes the rest back, so the weakest falls out: 0.4 put into
			// 0.5, 0.3, 0, 0 gives 0.5, 0.4, 0.3, 0. Negative weights find no place, because free
			// ones hold 0.
			const int place = int(std::find_if(strongest, strongest + BONES, [&](float p) { return p < weight; }) - strongest);
			if (weight == 0 || place == BONES) {
				continue;
			}
			int *indices = bones + i * BONES;
			// Weights and bone numbers have to be shifted alike, or a weight would end up with
			// another bone.
			std::copy_backward(strongest + place, strongest + BONES - 1, strongest + BONES);
			std::copy_backward(indices + place, indices + BONES - 1, indices + BONES);
			strongest[place] = weight;
			indices[place] = index;
		}
	}
	for (int i = 0; i < p_point_count; ++i) {
		float *strongest = weights + i * BONES;
		// Makes the weights of a point add up to 1, also after weaker bones fell out: 0.6 and 0.2
		// become 0.75 and 0.25. A point without weights keeps its zeros, as there is nothing to
		// divide by.
		const float sum = strongest[0] + strongest[1] + strongest[2] + strongest[3];
		for (int j = 0; sum != 0 && j < BONES; ++j) {
			strongest[j] /= sum;
		}
	}
}

// No triangles are made here. Fewer than three points may be set, but then `_notification` draws
// nothing.
void Polygon2D::set_polygon(const PoolVector2Array &p_polygon) {
	polygon = p_polygon;
	update();
}

void Polygon2D::set_uv(const PoolVector2Array &p_uv) {
	uv = p_uv;
	update();
}

// Each entry is a list of indices into `polygon`. An empty array means that the outline is drawn
// as a whole.
void Polygon2D::set_polygons(const Array &p_polygons) {
	polygons = p_polygons;
	update();
}

void Polygon2D::set_color(const Color &p_color) {
	color = p_color;
	update();
}

void Polygon2D::set_vertex_colors(const PoolColorArray &p_colors) {
	vertex_colors = p_colors;
	update();
}

void Polygon2D::set_texture(const Ref<Texture> &p_texture) {
	texture = p_texture;
	update();
}

void Polygon2D::set_texture_offset(const Vector2 &p_offset) {
	texture_offset = p_offset;
	update();
}

void Polygon2D::set_texture_rotation(float p_radians) {
	texture_rotation = p_radians;
	update();
}

void Polygon2D::set_texture_scale(const Vector2 &p_scale) {
	texture_scale = p_scale;
	update();
}

// While this is on, the parts and the bones are kept but have no effect on the drawing.
void Polygon2D::set_invert(bool p_invert) {
	invert = p_invert;
	update();
}

void Polygon2D::set_invert_border(float p_border) {
	invert_border = p_border;
	update();
}

void Polygon2D::set_antialiased(bool p_antialiased) {
	antialiased = p_antialiased;
	update();
}

void Polygon2D::set_offset(const Vector2 &p_offset) {
	offset = p_offset;
	update();
}

NodePath Polygon2D::get_bone_path(int p_index) const {
	FAIL_INDEX_V(p_index, bone_weights.size(), NodePath());
	return bone_weights[p_index].path;
}

PoolRealArray Polygon2D::get_bone_weights(int p_index) const {
	FAIL_INDEX_V(p_index, bone_weights.size(), PoolRealArray());
	return bone_weights[p_index].weights;
}

void Polygon2D::erase_bone(int p_idx) {
	FAIL_INDEX(p_idx, bone_weights.size());
	bone_weights.remove(p_idx);
}

void Polygon2D::set_bone_path(int p_index, const NodePath &p_path) {
	FAIL_INDEX(p_index, bone_weights.size());
	bone_weights.write[p_index].path = p_path;
	update();
}

// The number of weights isn't checked here, as the polygon may be set later; `_collect_weights`
// passes over a bone whose number doesn't fit.
void Polygon2D::set_bone_weights(int p_index, const PoolRealArray &p_weights) {
	FAIL_INDEX(p_index, bone_weights.size());
	bone_weights.write[p_index].weights = p_weights;
	update();
}

// Keeps only the path. The node is looked up, and the signal moved from the old skeleton to the
// new one, in the next draw.
void Polygon2D::set_skeleton(const NodePath &p_skeleton) {
	if (p_skeleton != skeleton) {
		skeleton = p_skeleton;
		update();
	}
}

// Path and weights in turn.
void Polygon2D::_set_bones(const Array &p_bones) {
	// An odd count can't be made of pairs. It is refused before `clear_bones`, so the present
	// bones stay.
	FAIL_IF(p_bones.size() & 1);
	clear_bones();
	for (int i = 0; i < p_bones.size(); i += 2) {
		add_bone(p_bones[i], p_bones[i + 1]);
	}
}

// Gives the layout that `_set_bones` takes: two bones make four entries, path, weights, path,
// weights.
Array Polygon2D::_get_bones() const {
	Array bones;
	for (const Bone &bone : bone_weights) {
		bones.push_back(bone.path);
		bones.push_back(bone.weights);
	}
	return bones;
}

void Polygon2D::_bind_methods() {
	ClassDB::bind_method({ "set_polygon", "polygon" }, &Polygon2D::set_polygon);
	ClassDB::bind_method({ "get_polygon" }, &Polygon2D::get_polygon);
	ClassDB::bind_method({ "set_uv", "uv" }, &Polygon2D::set_uv);
	ClassDB::bind_method({ "get_uv" }, &Polygon2D::get_uv);
	ClassDB::bind_method({ "set_color", "color" }, &Polygon2D::set_color);
	ClassDB::bind_method({ "get_color" }, &Polygon2D::get_color);
	ClassDB::bind_method({ "set_polygons", "polygons" }, &Polygon2D::set_polygons);
	ClassDB::bind_method({ "get_polygons" }, &Polygon2D::get_polygons);
	ClassDB::bind_method({ "set_vertex_colors", "vertex_colors" }, &Polygon2D::set_vertex_colors);
	ClassDB::bind_method({ "get_vertex_colors" }, &Polygon2D::get_vertex_colors);
	ClassDB::bind_method({ "set_texture", "texture" }, &Polygon2D::set_texture);
	ClassDB::bind_method({ "get_texture" }, &Polygon2D::get_texture);
	ClassDB::bind_method({ "set_texture_offset", "texture_offset" }, &Polygon2D::set_texture_offset);
	ClassDB::bind_method({ "get_texture_offset" }, &Polygon2D::get_texture_offset);
	ClassDB::bind_method({ "set_texture_rotation", "texture_rotation" }, &Polygon2D::set_texture_rotation);
	ClassDB::bind_method({ "get_texture_rotation" }, &Polygon2D::get_texture_rotation);
	ClassDB::bind_method({ "set_texture_rotation_degrees", "texture_rotation" }, &Polygon2D::set_texture_rotation_degrees);
	ClassDB::bind_method({ "get_texture_rotation_degrees" }, &Polygon2D::get_texture_rotation_degrees);
	ClassDB::bind_method({ "set_texture_scale", "texture_scale" }, &Polygon2D::set_texture_scale);
	ClassDB::bind_method({ "get_texture_scale" }, &Polygon2D::get_texture_scale);
	ClassDB::bind_method({ "set_invert", "invert" }, &Polygon2D::set_invert);
	ClassDB::bind_method({ "get_invert" }, &Polygon2D::get_invert);
	ClassDB::bind_method({ "set_antialiased", "antialiased" }, &Polygon2D::set_antialiased);
	ClassDB::bind_method({ "get_antialiased" }, &Polygon2D::get_antialiased);
	ClassDB::bind_method({ "set_invert_border", "invert_border" }, &Polygon2D::set_invert_border);
	ClassDB::bind_method({ "get_invert_border" }, &Polygon2D::get_invert_border);
	ClassDB::bind_method({ "set_offset", "offset" }, &Polygon2D::set_offset);
	ClassDB::bind_method({ "get_offset" }, &Polygon2D::get_offset);
	ClassDB::bind_method({ "add_bone", "path", "weights" }, &Polygon2D::add_bone);
	ClassDB::bind_method({ "get_bone_count" }, &Polygon2D::get_bone_count);
	ClassDB::bind_method({ "get_bone_path", "index" }, &Polygon2D::get_bone_path);
	ClassDB::bind_method({ "get_bone_weights", "index" }, &Polygon2D::get_bone_weights);
	ClassDB::bind_method({ "erase_bone", "index" }, &Polygon2D::erase_bone);
	ClassDB::bind_method({ "clear_bones" }, &Polygon2D::clear_bones);
	ClassDB::bind_method({ "set_bone_path", "index", "path" }, &Polygon2D::set_bone_path);
	ClassDB::bind_method({ "set_bone_weights", "index", "weights" }, &Polygon2D::set_bone_weights);
	ClassDB::bind_method({ "set_skeleton", "skeleton" }, &Polygon2D::set_skeleton);
	ClassDB::bind_method({ "get_skeleton" }, &Polygon2D::get_skeleton);
	ClassDB::bind_method({ "set_internal_vertex_count", "internal_vertex_count" }, &Polygon2D::set_internal_vertex_count);
	ClassDB::bind_method({ "get_internal_vertex_count" }, &Polygon2D::get_internal_vertex_count);
	ClassDB::bind_method({ "_set_bones", "bones" }, &Polygon2D::_set_bones);
	ClassDB::bind_method({ "_get_bones" }, &Polygon2D::_get_bones);
	// `_attach_skeleton` connects this by name, so it has to be bound although it isn't meant for
	// scripts.
	ClassDB::bind_method({ "_skeleton_bone_setup_changed" }, &Polygon2D::_skeleton_bone_setup_changed);

	BIND_PROPERTY(PropertyInfo(Variant::COLOR, "color"), "set_color", "get_color");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "offset"), "set_offset", "get_offset");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "antialiased"), "set_antialiased", "get_antialiased");
	BIND_GROUP("Texture", "");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "texture", PROPERTY_HINT_RESOURCE_TYPE, "Texture"), "set_texture", "get_texture");
	BIND_GROUP("Texture", "texture_");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "texture_offset"), "set_texture_offset", "get_texture_offset");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "texture_scale"), "set_texture_scale", "get_texture_scale");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "texture_rotation_degrees", PROPERTY_HINT_RANGE, "-360,360,0.1,or_lesser,or_greater"),
			"set_texture_rotation_degrees", "get_texture_rotation_degrees");
	// Has no usage flags, unlike the angle in degrees above, which is the one offered for editing.
	BIND_PROPERTY(
			PropertyInfo(Variant::REAL, "texture_rotation", PROPERTY_HINT_NONE, "", 0), "set_texture_rotation", "get_texture_rotation");
	BIND_GROUP("Skeleton", "");
	BIND_PROPERTY(PropertyInfo(Variant::NODE_PATH, "skeleton", PROPERTY_HINT_NODE_PATH_VALID_TYPES, "Skeleton2D"), "set_skeleton",
			"get_skeleton");
	BIND_GROUP("Invert", "invert_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "invert_enable"), "set_invert", "get_invert");
	BIND_PROPERTY(
			PropertyInfo(Variant::REAL, "invert_border", PROPERTY_HINT_RANGE, "0.1,16384,0.1"), "set_invert_border", "get_invert_border");
	BIND_GROUP("Data", "");
	BIND_PROPERTY(PropertyInfo(Variant::POOL_VECTOR2_ARRAY, "polygon"), "set_polygon", "get_polygon");
	BIND_PROPERTY(PropertyInfo(Variant::POOL_VECTOR2_ARRAY, "uv"), "set_uv", "get_uv");
	BIND_PROPERTY(PropertyInfo(Variant::POOL_COLOR_ARRAY, "vertex_colors"), "set_vertex_colors", "get_vertex_colors");
	BIND_PROPERTY(PropertyInfo(Variant::ARRAY, "polygons"), "set_polygons", "get_polygons");
	// Stored with the scene but not shown in the inspector.
	BIND_PROPERTY(PropertyInfo(Variant::ARRAY, "bones", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR), "_set_bones", "_get_bones");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "internal_vertex_count", PROPERTY_HINT_RANGE, "0,1000"), "set_internal_vertex_count",
			"get_internal_vertex_count");
}
