/*
 * Runs animation nodes placed on a plane, either blending the three corners of a triangle or
 * playing one node. Edits to the points keep the corner indices of the triangles right. With
 * auto_triangles on, adding or moving a point only marks the triangles as pending;
 * _update_triangles rebuilds them from the message queue, or earlier when process, add_triangle or
 * get_triangle_point calls it. process then hands the place to one of two paths, which run the
 * points through _blend_point and return the time left.
 */
#include "scene/animation/tree/animation_node_blend_space_2d.h"

#include "core/geometry/delaunay.h"
#include "core/geometry/geometry.h"
#include "core/object/class_db.h"
#include "core/object/message_queue.h"

// Points.

void AnimationNodeBlendSpace2D::add_blend_point(const Ref<AnimationRootNode> &p_node, const Vector2 &p_position, int p_at_index) {
	const int blend_points_used = get_blend_point_count();
	FAIL_IF(blend_points_used >= MAX_BLEND_POINTS);
	FAIL_IF(p_node.is_null());
	FAIL_IF(p_at_index < -1 || p_at_index > blend_points_used);
	// A node that holds this one would make process call itself without end.
	FAIL_IF(p_node->holds(this), "The graph would hold itself.");
	const int index = p_at_index < 0 ? blend_points_used : p_at_index;
	blend_points.insert(index, { p_node, p_position });
	// Corners at or behind the new point move up by one: a point put in at 1 turns the triangle 0,
	// 1, 2 into 0, 2, 3, which is still ascending.
	for (BlendTriangle &triangle : triangles) {
		for (int &point : triangle.points) {
			point += point >= index;
		}
	}
	// Names stay when points are removed, so one is added only when the count reaches a new high.
	// The fourth point adds "3", its own index.
	if (point_names.size() < blend_points.size()) {
		point_names.push_back(itos(blend_points_used));
	}
	// One node may sit at several points, so the connection is counted, and each point that lets
	// go of the node disconnects once.
	p_node->connect("tree_changed", this, "_tree_changed", Vector<Variant>(), CONNECT_REFERENCE_COUNTED);
	_queue_auto_triangles();
	_tree_changed();
}

// Setter for the stored nodes. The index just past the end adds a point at the origin, a lower one
// replaces a node, and a higher one is refused by set_blend_point_node, so the nodes have to
// arrive in ascending order.
void AnimationNodeBlendSpace2D::_add_blend_point(int p_index, const Ref<AnimationRootNode> &p_node) {
	if (p_index == get_blend_point_count()) {
		add_blend_point(p_node, Vector2());
	} else {
		set_blend_point_node(p_index, p_node);
	}
}

void AnimationNodeBlendSpace2D::set_blend_point_position(int p_point, const Vector2 &p_position) {
	const int blend_points_used = get_blend_point_count();
	FAIL_INDEX(p_point, blend_points_used);
	blend_points[p_point].position = p_position;
	_queue_auto_triangles();
}

Vector2 AnimationNodeBlendSpace2D::get_blend_point_position(int p_point) const {
	const int blend_points_used = get_blend_point_count();
	FAIL_INDEX_V(p_point, blend_points_used, Vector2());
	return blend_points[p_point].position;
}

// The checks come before the disconnect, so a refused call leaves the old node in place and
// connected.
void AnimationNodeBlendSpace2D::set_blend_point_node(int p_point, const Ref<AnimationRootNode> &p_node) {
	const int blend_points_used = get_blend_point_count();
	FAIL_INDEX(p_point, blend_points_used);
	FAIL_IF(p_node.is_null());
	FAIL_IF(p_node->holds(this), "The graph would hold itself.");
	blend_points[p_point].node->disconnect("tree_changed", this, "_tree_changed");
	blend_points[p_point].node = p_node;
	p_node->connect("tree_changed", this, "_tree_changed", Vector<Variant>(), CONNECT_REFERENCE_COUNTED);
	_tree_changed();
}

Ref<AnimationRootNode> AnimationNodeBlendSpace2D::get_blend_point_node(int p_point) const {
	const int blend_points_used = get_blend_point_count();
	FAIL_INDEX_V(p_point, blend_points_used, Ref<AnimationRootNode>());
	return blend_points[p_point].node;
}

// Triangles with this corner go too, and the others are renumbered: removing point 1 drops 0, 1, 2
// and turns 0, 2, 3 into 0, 1, 2.
void AnimationNodeBlendSpace2D::remove_blend_point(int p_point) {
	const int blend_points_used = get_blend_point_count();
	FAIL_INDEX(p_point, blend_points_used);
	blend_points[p_point].node->disconnect("tree_changed", this, "_tree_changed");
	for (uint32_t i = 0; i < triangles.size();) {
		bool is_gone = false;
		for (int &point : triangles[i].points) {
			// Compare before lowering, or the corner p_point + 1 would be taken for the removed
			// point.
			is_gone = is_gone || point == p_point;
			point -= point > p_point;
		}
		// After a removal the next triangle is at i, so i moves on only when nothing was removed.
		if (is_gone) {
			triangles.remove(i);
		} else {
			++i;
		}
	}
	blend_points.remove(p_point);
	_tree_changed();
}

// Triangles.

void AnimationNodeBlendSpace2D::_queue_auto_triangles() {
	// The flag stays set until the rebuild, so many edits in a row push a single call.
	if (auto_triangles && !triangles_pending) {
		triangles_pending = true;
		MessageQueue::get_singleton()->push_call(get_instance_id(), "_update_triangles", nullptr, 0);
	}
}

// Does nothing unless a rebuild is pending, so callers can put it before each use, and a queued
// call that comes too late has no effect.
void AnimationNodeBlendSpace2D::_update_triangles() {
	if (!auto_triangles || !triangles_pending) {
		return;
	}
	// Cleared before the loop because add_triangle calls this method again; with the flag still
	// set the two would recurse without end.
	triangles_pending = false;
	triangles.clear();
	if (blend_points.size() >= 3) {
		Vector<Vector2> points;
		for (const BlendPointSlot &point : blend_points) {
			points.push_back(point.position);
		}
		const auto found = Delaunay2D::triangulate(points);
		for (int i = 0; i < found.size(); ++i) {
			add_triangle(found[i].points[0], found[i].points[1], found[i].points[2]);
		}
	}
	emit_signal("triangles_updated");
}

// Switching on queues a rebuild that replaces triangles set by hand; switching off keeps those
// that are there.
void AnimationNodeBlendSpace2D::set_auto_triangles(bool p_enable) {
	if (auto_triangles != p_enable) {
		auto_triangles = p_enable;
		_queue_auto_triangles();
	}
}

void AnimationNodeBlendSpace2D::add_triangle(int p_x, int p_y, int p_z, int p_at_index) {
	const int blend_points_used = get_blend_point_count();
	FAIL_INDEX(p_x, blend_points_used);
	FAIL_INDEX(p_y, blend_points_used);
	FAIL_INDEX(p_z, blend_points_used);
	// A pending rebuild clears the list, so it has to run before the new triangle goes in.
	_update_triangles();
	BlendTriangle triangle{ { p_x, p_y, p_z } };
	// Sorted corners can be compared one by one: 2, 0, 1 and 1, 2, 0 both become 0, 1, 2 and count
	// as the same triangle.
	std::sort(std::begin(triangle.points), std::end(triangle.points));
	for (const BlendTriangle &other : triangles) {
		const bool all_equal = std::equal(std::begin(triangle.points), std::end(triangle.points), other.points);
		FAIL_IF(all_equal);
	}
	const int p_pos = p_at_index == -1 ? get_triangle_count() : p_at_index;
	FAIL_INDEX(p_pos, get_triangle_count() + 1);
	triangles.insert(p_pos, triangle);
}

// Not const, since a pending rebuild runs before the index is checked. A bad index gives -1.
int AnimationNodeBlendSpace2D::get_triangle_point(int p_triangle, int p_point) {
	_update_triangles();
	FAIL_INDEX_V(p_point, 3, -1);
	FAIL_INDEX_V(p_triangle, triangles.size(), -1);
	return triangles[p_triangle].points[p_point];
}

void AnimationNodeBlendSpace2D::remove_triangle(int p_triangle) {
	FAIL_INDEX(p_triangle, triangles.size());
	triangles.remove(p_triangle);
}

// Takes the flat form that _get_triangles returns, three indices to a triangle. The points must
// exist already, or add_triangle refuses them.
void AnimationNodeBlendSpace2D::_set_triangles(const PoolIntArray &p_triangles) {
	if (auto_triangles) {
		return;
	}
	FAIL_IF(p_triangles.size() % 3 != 0);
	for (int i = 0; i < p_triangles.size(); i += 3) {
		add_triangle(p_triangles[i], p_triangles[i + 1], p_triangles[i + 2]);
	}
}

// Being const, it cannot run the rebuild, so it returns an empty array while one is pending rather
// than outdated triangles.
PoolIntArray AnimationNodeBlendSpace2D::_get_triangles() const {
	PoolIntArray points;
	if (auto_triangles && triangles_pending) {
		return points;
	}
	for (const BlendTriangle &triangle : triangles) {
		for (int point : triangle.points) {
			points.push_back(point);
		}
	}
	return points;
}

// Finds the barycentric weights: they sum to 1, and the corners weighted by them give the place.
// r_weights must come in as zeros, because the early returns write only one of them.
void AnimationNodeBlendSpace2D::_blend_triangle(const Vector2 &p_place, const Vector2 (&p_points)[3], float (&r_weights)[3]) {
	for (int i = 0; i < 3; ++i) {
		// The limit is squared like the distance, so a corner takes all the weight from within
		// 1e-5.
		if (p_place.distance_squared_to(p_points[i]) < 1e-10) {
			r_weights[i] = 1;
			return;
		}
	}
	const Vector2 first = p_points[1] - p_points[0];
	const Vector2 second = p_points[2] - p_points[0];
	const Vector2 way = p_place - p_points[0];
	const float d00 = first.dot(first), d01 = first.dot(second), d11 = second.dot(second);
	const float d20 = way.dot(first), d21 = way.dot(second);
	// For the corners (0, 0), (2, 0), (0, 4) and the place (1, 1), d00 is 4, d01 is 0, d11 is 16,
	// d20 is 2 and d21 is 4. The denominator is 64, and the weights are 0.25, 0.5 and 0.25.
	const float denominator = d00 * d11 - d01 * d01;
	// Corners on one line span no area to divide by, so the first one plays alone.
	if (denominator == 0) {
		r_weights[0] = 1;
		return;
	}
	r_weights[1] = (d11 * d20 - d01 * d21) / denominator;
	r_weights[2] = (d00 * d21 - d01 * d20) / denominator;
	r_weights[0] = 1 - r_weights[1] - r_weights[2];
}

// The first triangle around the place wins at once; failing that, the nearest edge of all
// triangles does. Returns -1 when there are no triangles.
int AnimationNodeBlendSpace2D::_find_triangle(const Vector2 &p_place, float (&r_weights)[3]) const {
	int found = -1;
	float best = 0;
	for (int i = 0; i < get_triangle_count(); ++i) {
		Vector2 points[3];
		for (int j = 0; j < 3; ++j) {
			points[j] = blend_points[triangles[i].points[j]].position;
		}
		const Vector2 a = points[0] - p_place, b = points[1] - p_place, c = points[2] - p_place;
		// Inside, the three cross products have the same sign, whichever way the corners run. Zero
		// counts as not positive, so a place on an edge can fail here; the edge search then finds
		// it at distance 0.
		const bool side = a.cross(b) > 0;
		if ((b.cross(c) > 0) == side && (c.cross(a) > 0) == side) {
			// Earlier triangles may have left the weights of an edge here.
			r_weights[0] = r_weights[1] = r_weights[2] = 0;
			_blend_triangle(p_place, points, r_weights);
			return i;
		}
		for (int j = 0; j < 3; ++j) {
			const Vector2 &from = points[j], &to = points[(j + 1) % 3];
			const Vector2 nearest = Geometry::get_closest_point_to_segment_2d(p_place, from, to);
			const float distance = nearest.distance_to(p_place);
			// The first edge is taken at any distance, and on a tie the earlier edge stays.
			if (found >= 0 && distance >= best) {
				continue;
			}
			found = i;
			best = distance;
			const float length = from.distance_to(to);
			// For the edge from (0, 0) to (2, 0) and the place (0.5, -1), the nearest spot is
			// (0.5, 0), so the share is 0.25 and the ends weigh 0.75 and 0.25. An edge without
			// length gives all to its start instead of dividing by zero.
			const float share = length == 0 ? 0 : from.distance_to(nearest) / length;
			r_weights[j] = 1 - share;
			r_weights[(j + 1) % 3] = share;
			r_weights[(j + 2) % 3] = 0;
		}
	}
	return found;
}

// Running.

float AnimationNodeBlendSpace2D::_blend_point(int p_point, float p_time, bool p_seek, float p_weight) {
	return blend_node(point_names[p_point], blend_points[p_point].node, p_time, p_seek, p_weight, FILTER_IGNORE, false);
}

// Returns the shortest time left among the corners; the other points do not count. Without a
// triangle no point runs.
float AnimationNodeBlendSpace2D::_process_interpolated(const Vector2 &p_place, float p_time, bool p_seek) {
	float weights[3] = {};
	const int found = _find_triangle(p_place, weights);
	if (found < 0) {
		return 0;
	}
	// All of them go on, whatever they weigh, so that they stay in step.
	const BlendTriangle triangle = triangles[found];
	float left = 0;
	bool is_first = true;
	for (int i = 0; i < get_blend_point_count(); ++i) {
		const int *corner = std::find(std::begin(triangle.points), std::end(triangle.points), i);
		const bool is_corner = corner != std::end(triangle.points);
		const float point_left = _blend_point(i, p_time, p_seek, is_corner ? weights[corner - triangle.points] : 0);
		// The first corner sets left, which would otherwise stay at its initial 0. Other points do
		// not use up is_first, as the && stops before the exchange.
		if (is_corner && (std::exchange(is_first, false) || point_left < left)) {
			left = point_left;
		}
	}
	return left;
}

// The index and length of the playing point are kept in parameters from call to call. A change of
// point starts the new one with a seek.
float AnimationNodeBlendSpace2D::_process_discrete(const Vector2 &p_place, float p_time, bool p_seek) {
	int playing = get_parameter(closest);
	float length = get_parameter(length_internal);
	int nearest = -1;
	// Squared distances are enough to compare. On a tie the lower index wins, and without points
	// nearest stays -1.
	float best = 1e20f;
	for (int i = 0; i < get_blend_point_count(); ++i) {
		const float distance = blend_points[i].position.distance_squared_to(p_place);
		if (distance < best) {
			nearest = i;
			best = distance;
		}
	}
	// The stored index is -1 at the start and can be past the end once points were removed.
	const bool is_playing = playing >= 0 && playing < get_blend_point_count();
	float left = 0;
	if (nearest < 0 || nearest == playing) {
		left = is_playing ? _blend_point(playing, p_time, p_seek, 1) : 0;
	} else {
		float from = 0;
		if (blend_mode == BLEND_MODE_DISCRETE_CARRY && is_playing) {
			// The old point runs at weight 0 to tell what it has left. With a length of 2 and 0.5
			// left, the new point starts at 1.5; if that has 1 left, the new length is 2.5.
			from = length - _blend_point(playing, p_time, p_seek, 0);
		}
		left = nearest < get_blend_point_count() ? _blend_point(nearest, from, true, 1) : 0;
		length = from + left;
		playing = nearest;
	}
	set_parameter(closest, playing);
	set_parameter(length_internal, length);
	return left;
}

float AnimationNodeBlendSpace2D::process(float p_time, bool p_seek) {
	// The queue may not have run since the last edit, and _find_triangle relies on current
	// triangles.
	_update_triangles();
	const Vector2 place = get_parameter(blend_position);
	return blend_mode == BLEND_MODE_INTERPOLATED ? _process_interpolated(place, p_time, p_seek) : _process_discrete(place, p_time, p_seek);
}

void AnimationNodeBlendSpace2D::get_parameter_list(List<PropertyInfo> *r_list) const {
	r_list->push_back(PropertyInfo(Variant::VECTOR2, blend_position));
	// These two carry the state of _process_discrete, and usage 0 sets none of the usage flags.
	r_list->push_back(PropertyInfo(Variant::INT, closest, PROPERTY_HINT_NONE, "", 0));
	r_list->push_back(PropertyInfo(Variant::REAL, length_internal, PROPERTY_HINT_NONE, "", 0));
}

Variant AnimationNodeBlendSpace2D::get_parameter_default_value(const StringName &p_name) const {
	// No point has the index -1, so the first discrete call seeks the nearest point.
	if (p_name == closest) {
		return -1;
	}
	return p_name == length_internal ? Variant(0) : Variant(Vector2());
}

void AnimationNodeBlendSpace2D::get_child_nodes(List<ChildNode> *r_child_nodes) const {
	for (int i = 0; i < get_blend_point_count(); ++i) {
		r_child_nodes->push_back({ point_names[i], blend_points[i].node });
	}
}

// A child's name is its index in decimal, so "2" gives point 2; a number outside the points gives
// a null reference.
Ref<AnimationNode> AnimationNodeBlendSpace2D::get_child_by_name(const StringName &p_name) const {
	return get_blend_point_node(String(p_name).to_int());
}

// Settings.

void AnimationNodeBlendSpace2D::set_min_space(const Vector2 &p_min) {
	// Each axis keeps its minimum below its maximum: with a maximum of 1, a minimum of 3 becomes
	// 0. To move the range beyond its old maximum, set the maximum first.
	min_space.x = max_space.x <= p_min.x ? max_space.x - 1 : p_min.x;
	min_space.y = max_space.y <= p_min.y ? max_space.y - 1 : p_min.y;
}

void AnimationNodeBlendSpace2D::set_max_space(const Vector2 &p_max) {
	// Likewise, with a minimum of -1 a maximum of -3 becomes 0.
	max_space.x = min_space.x >= p_max.x ? min_space.x + 1 : p_max.x;
	max_space.y = min_space.y >= p_max.y ? min_space.y + 1 : p_max.y;
}

void AnimationNodeBlendSpace2D::validate_property_info(PropertyInfo &r_property) const {
	// All MAX_BLEND_POINTS slots are bound for the class, so those without a point are hidden
	// here. "blend_point_12/node" is cut to "blend_point_12" and then to "12".
	const bool is_free_point = r_property.name.begins_with("blend_point_") &&
			r_property.name.get_slicec('/', 0).get_slicec('_', 2).to_int() >= get_blend_point_count();
	if (is_free_point || (auto_triangles && r_property.name == "triangles")) {
		r_property.usage = 0;
	}
	AnimationRootNode::validate_property_info(r_property);
}

// Methods that connect and push_call name by string have to be bound here. The order of the
// properties matters when they are set one after another: auto_triangles and the points come
// before triangles, which are ignored in automatic mode and refused without their points.
void AnimationNodeBlendSpace2D::_bind_methods() {
	using Self = AnimationNodeBlendSpace2D;
	ClassDB::bind_method({ "add_blend_point", "node", "pos", "at_index" }, &Self::add_blend_point, -1);
	ClassDB::bind_method({ "set_blend_point_position", "point", "pos" }, &Self::set_blend_point_position);
	ClassDB::bind_method({ "get_blend_point_position", "point" }, &Self::get_blend_point_position);
	ClassDB::bind_method({ "set_blend_point_node", "point", "node" }, &Self::set_blend_point_node);
	ClassDB::bind_method({ "get_blend_point_node", "point" }, &Self::get_blend_point_node);
	ClassDB::bind_method({ "remove_blend_point", "point" }, &Self::remove_blend_point);
	ClassDB::bind_method({ "get_blend_point_count" }, &Self::get_blend_point_count);
	ClassDB::bind_method({ "add_triangle", "x", "y", "z", "at_index" }, &Self::add_triangle, -1);
	ClassDB::bind_method({ "get_triangle_point", "triangle", "point" }, &Self::get_triangle_point);
	ClassDB::bind_method({ "remove_triangle", "triangle" }, &Self::remove_triangle);
	ClassDB::bind_method({ "get_triangle_count" }, &Self::get_triangle_count);
	ClassDB::bind_method({ "set_min_space", "min_space" }, &Self::set_min_space);
	ClassDB::bind_method({ "get_min_space" }, &Self::get_min_space);
	ClassDB::bind_method({ "set_max_space", "max_space" }, &Self::set_max_space);
	ClassDB::bind_method({ "get_max_space" }, &Self::get_max_space);
	ClassDB::bind_method({ "set_snap", "snap" }, &Self::set_snap);
	ClassDB::bind_method({ "get_snap" }, &Self::get_snap);
	ClassDB::bind_method({ "set_x_label", "text" }, &Self::set_x_label);
	ClassDB::bind_method({ "get_x_label" }, &Self::get_x_label);
	ClassDB::bind_method({ "set_y_label", "text" }, &Self::set_y_label);
	ClassDB::bind_method({ "get_y_label" }, &Self::get_y_label);
	ClassDB::bind_method({ "_add_blend_point", "index", "node" }, &Self::_add_blend_point);
	ClassDB::bind_method({ "_set_triangles", "triangles" }, &Self::_set_triangles);
	ClassDB::bind_method({ "_get_triangles" }, &Self::_get_triangles);
	ClassDB::bind_method({ "set_auto_triangles", "enable" }, &Self::set_auto_triangles);
	ClassDB::bind_method({ "get_auto_triangles" }, &Self::get_auto_triangles);
	ClassDB::bind_method({ "set_blend_mode", "mode" }, &Self::set_blend_mode);
	ClassDB::bind_method({ "get_blend_mode" }, &Self::get_blend_mode);
	ClassDB::bind_method({ "_tree_changed" }, static_cast<void (Self::*)()>(&Self::_tree_changed));
	ClassDB::bind_method({ "_update_triangles" }, &Self::_update_triangles);

	constexpr uint32_t INTERNAL = PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL;
	const auto bind_setting = [](Variant::Type p_type, const char *p_name, const char *p_setter, const char *p_getter) {
		BIND_PROPERTY(PropertyInfo(p_type, p_name, PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR), p_setter, p_getter);
	};
	bind_setting(Variant::BOOL, "auto_triangles", "set_auto_triangles", "get_auto_triangles");
	for (int i = 0; i < MAX_BLEND_POINTS; ++i) {
		const String prefix = "blend_point_" + itos(i) + "/";
		// The setter and getter get i as their first argument. The node comes before the position,
		// whose setter refuses a point that does not exist yet.
		BIND_PROPERTY(PropertyInfo(Variant::OBJECT, prefix + "node", PROPERTY_HINT_RESOURCE_TYPE, "AnimationRootNode", INTERNAL),
				"_add_blend_point", "get_blend_point_node", i);
		BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, prefix + "pos", PROPERTY_HINT_NONE, "", INTERNAL), "set_blend_point_position",
				"get_blend_point_position", i);
	}
	BIND_PROPERTY(PropertyInfo(Variant::POOL_INT_ARRAY, "triangles", PROPERTY_HINT_NONE, "", INTERNAL), "_set_triangles", "_get_triangles");
	bind_setting(Variant::VECTOR2, "min_space", "set_min_space", "get_min_space");
	bind_setting(Variant::VECTOR2, "max_space", "set_max_space", "get_max_space");
	bind_setting(Variant::VECTOR2, "snap", "set_snap", "get_snap");
	bind_setting(Variant::STRING, "x_label", "set_x_label", "get_x_label");
	bind_setting(Variant::STRING, "y_label", "set_y_label", "get_y_label");
	// The names in the hint follow the values of BlendMode, 0 to 2.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "blend_mode", PROPERTY_HINT_ENUM, "Interpolated,Discrete,Carry", PROPERTY_USAGE_NOEDITOR),
			"set_blend_mode", "get_blend_mode");

	BIND_SIGNAL(MethodInfo("triangles_updated"));
	BIND_ENUM_CONSTANT(BLEND_MODE_INTERPOLATED);
	BIND_ENUM_CONSTANT(BLEND_MODE_DISCRETE);
	BIND_ENUM_CONSTANT(BLEND_MODE_DISCRETE_CARRY);
}
