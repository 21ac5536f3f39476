/*
 * Blends nodes that stand at points along a line, by where the blend_position parameter lies
 * between them. The points are in blend_points, and point_names holds a name for each index, under
 * which a point's node runs. A node's tree_changed signal is passed on as this node's own, so
 * connections are made and dropped along with the points. Weight goes to at most two neighbours,
 * but process runs the others too.
 */
#include "scene/animation/tree/animation_node_blend_space_1d.h"

#include "core/object/class_db.h"

// An index of -1 appends; any other moves the points from there on up by one. The checks come
// first, so a refused point changes nothing.
void AnimationNodeBlendSpace1D::add_blend_point(const Ref<AnimationRootNode> &p_node, float p_position, int p_at_index) {
	const int blend_points_used = get_blend_point_count();
	FAIL_IF(blend_points_used >= MAX_BLEND_POINTS);
	FAIL_IF(p_node.is_null());
	FAIL_IF(p_at_index < -1 || p_at_index > blend_points_used);
	FAIL_IF(p_node->holds(this), "The graph would hold itself.");
	blend_points.insert(p_at_index < 0 ? blend_points_used : p_at_index, { p_node, p_position });
	// Names belong to indexes, not to nodes: the one at index 2 is "2". They stay when points are
	// removed, so a new one is needed only when there are more points than ever before.
	if (point_names.size() < blend_points.size()) {
		point_names.push_back(itos(blend_points_used));
	}
	// One node may stand at several points. Counting its connections lets each removal drop just
	// one of them.
	p_node->connect("tree_changed", this, "_tree_changed", Vector<Variant>(), CONNECT_REFERENCE_COUNTED);
	_tree_changed();
}

// The setter of the node properties. Setting 0, 1 and 2 in turn on an empty space appends three
// points at position 0, which their pos properties then move. A lower index replaces a node, and
// one beyond the count fails.
void AnimationNodeBlendSpace1D::_add_blend_point(int p_index, const Ref<AnimationRootNode> &p_node) {
	if (p_index == get_blend_point_count()) {
		add_blend_point(p_node, 0);
	} else {
		set_blend_point_node(p_index, p_node);
	}
}

void AnimationNodeBlendSpace1D::set_blend_point_position(int p_point, float p_position) {
	const int blend_points_used = get_blend_point_count();
	FAIL_INDEX(p_point, blend_points_used);
	blend_points[p_point].position = p_position;
}

float AnimationNodeBlendSpace1D::get_blend_point_position(int p_point) const {
	const int blend_points_used = get_blend_point_count();
	FAIL_INDEX_V(p_point, blend_points_used, 0);
	return blend_points[p_point].position;
}

void AnimationNodeBlendSpace1D::set_blend_point_node(int p_point, const Ref<AnimationRootNode> &p_node) {
	const int blend_points_used = get_blend_point_count();
	FAIL_INDEX(p_point, blend_points_used);
	FAIL_IF(p_node.is_null());
	FAIL_IF(p_node->holds(this), "The graph would hold itself.");
	blend_points[p_point].node->disconnect("tree_changed", this, "_tree_changed");
	blend_points[p_point].node = p_node;
	p_node->connect("tree_changed", this, "_tree_changed", Vector<Variant>(), CONNECT_REFERENCE_COUNTED);
	_tree_changed();
}

Ref<AnimationRootNode> AnimationNodeBlendSpace1D::get_blend_point_node(int p_point) const {
	const int blend_points_used = get_blend_point_count();
	FAIL_INDEX_V(p_point, blend_points_used, Ref<AnimationRootNode>());
	return blend_points[p_point].node;
}

void AnimationNodeBlendSpace1D::remove_blend_point(int p_point) {
	const int blend_points_used = get_blend_point_count();
	FAIL_INDEX(p_point, blend_points_used);
	blend_points[p_point].node->disconnect("tree_changed", this, "_tree_changed");
	// Later points move down by one, and so run under the names that the points before them had.
	blend_points.remove(p_point);
	_tree_changed();
}

// The minimum stays below the maximum: with a maximum of 1, a minimum of 5 becomes 0.
void AnimationNodeBlendSpace1D::set_min_space(float p_min) { min_space = p_min >= max_space ? max_space - 1 : p_min; }

void AnimationNodeBlendSpace1D::set_max_space(float p_max) { max_space = min_space >= p_max ? min_space + 1 : p_max; }

void AnimationNodeBlendSpace1D::get_parameter_list(List<PropertyInfo> *r_list) const {
	r_list->push_back(PropertyInfo(Variant::REAL, blend_position));
}

void AnimationNodeBlendSpace1D::get_child_nodes(List<ChildNode> *r_child_nodes) const {
	for (int i = 0; i < get_blend_point_count(); ++i) {
		r_child_nodes->push_back({ point_names[i], blend_points[i].node });
	}
}

Ref<AnimationNode> AnimationNodeBlendSpace1D::get_child_by_name(const StringName &p_name) const {
	// Works because the names are the indexes as text. An index out of range gives null.
	return get_blend_point_node(String(p_name).to_int());
}

float AnimationNodeBlendSpace1D::process(float p_time, bool p_seek) {
	const int count = get_blend_point_count();
	if (count == 0) {
		return 0;
	}
	if (count == 1) {
		return blend_node(point_names[0], blend_points[0].node, p_time, p_seek, 1, FILTER_IGNORE, false);
	}
	const float place = get_parameter(blend_position);
	// The nearest point at or below the place and the nearest above it, or -1 where there is none.
	// Of several at one position the first counts.
	int lower = -1;
	int higher = -1;
	for (int i = 0; i < count; ++i) {
		const float position = blend_points[i].position;
		if (position <= place) {
			lower = lower < 0 || position > blend_points[lower].position ? i : lower;
		} else {
			higher = higher < 0 || position < blend_points[higher].position ? i : higher;
		}
	}
	// Beyond the ends the outermost point gets the full weight: the higher one if the place is
	// below all points, the lower one if it is above them.
	float higher_weight = lower < 0 ? 1 : 0;
	if (lower >= 0 && higher >= 0) {
		const float from = blend_points[lower].position;
		// This can't divide by 0, since one point is at or below the place and the other above it.
		// With points at 0 and 2 and the place at 0.5, the higher one gets 0.25 and the lower one
		// 0.75.
		higher_weight = (place - from) / (blend_points[higher].position - from);
	}
	// All of them go on, whatever they weigh, so that they stay in step.
	float left = 0;
	// The count is asked again each time, as a node that runs may remove points.
	for (int i = 0; i < count && i < get_blend_point_count(); ++i) {
		const float weight = i == higher ? higher_weight : i == lower ? 1 - higher_weight : 0;
		left = MAX(left, blend_node(point_names[i], blend_points[i].node, p_time, p_seek, weight, FILTER_IGNORE, false));
	}
	return left;
}

void AnimationNodeBlendSpace1D::validate_property_info(PropertyInfo &r_property) const {
	// Hides unused slots: with three points, blend_point_7/node yields 7 and gets no usage.
	if (r_property.name.begins_with("blend_point_") &&
			r_property.name.get_slicec('/', 0).get_slicec('_', 2).to_int() >= get_blend_point_count()) {
		r_property.usage = 0;
	}
	AnimationRootNode::validate_property_info(r_property);
}

void AnimationNodeBlendSpace1D::_bind_methods() {
	using Self = AnimationNodeBlendSpace1D;
	ClassDB::bind_method({ "add_blend_point", "node", "pos", "at_index" }, &Self::add_blend_point, -1);
	ClassDB::bind_method({ "set_blend_point_position", "point", "pos" }, &Self::set_blend_point_position);
	ClassDB::bind_method({ "get_blend_point_position", "point" }, &Self::get_blend_point_position);
	ClassDB::bind_method({ "set_blend_point_node", "point", "node" }, &Self::set_blend_point_node);
	ClassDB::bind_method({ "get_blend_point_node", "point" }, &Self::get_blend_point_node);
	ClassDB::bind_method({ "remove_blend_point", "point" }, &Self::remove_blend_point);
	ClassDB::bind_method({ "get_blend_point_count" }, &Self::get_blend_point_count);
	ClassDB::bind_method({ "set_min_space", "min_space" }, &Self::set_min_space);
	ClassDB::bind_method({ "get_min_space" }, &Self::get_min_space);
	ClassDB::bind_method({ "set_max_space", "max_space" }, &Self::set_max_space);
	ClassDB::bind_method({ "get_max_space" }, &Self::get_max_space);
	ClassDB::bind_method({ "set_snap", "snap" }, &Self::set_snap);
	ClassDB::bind_method({ "get_snap" }, &Self::get_snap);
	ClassDB::bind_method({ "set_value_label", "text" }, &Self::set_value_label);
	ClassDB::bind_method({ "get_value_label" }, &Self::get_value_label);
	ClassDB::bind_method({ "_add_blend_point", "index", "node" }, &Self::_add_blend_point);
	// Bound because connect finds its handler by name. The cast turns the pointer to the inherited
	// method into one of this class.
	ClassDB::bind_method({ "_tree_changed" }, static_cast<void (Self::*)()>(&Self::_tree_changed));

	constexpr uint32_t INTERNAL = PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL;
	// Properties are registered once for the class, so there is a pair for each possible point;
	// validate_property_info hides those not in use.
	for (int i = 0; i < MAX_BLEND_POINTS; ++i) {
		const String prefix = "blend_point_" + itos(i) + "/";
		// The node comes before the position, whose setter fails for a point that isn't there yet.
		// The index is what tells the shared setters and getters which point is meant.
		BIND_PROPERTY(PropertyInfo(Variant::OBJECT, prefix + "node", PROPERTY_HINT_RESOURCE_TYPE, "AnimationRootNode", INTERNAL),
				"_add_blend_point", "get_blend_point_node", i);
		BIND_PROPERTY(PropertyInfo(Variant::REAL, prefix + "pos", PROPERTY_HINT_NONE, "", INTERNAL), "set_blend_point_position",
				"get_blend_point_position", i);
	}
	const auto bind_setting = [](Variant::Type p_type, const char *p_name, const char *p_setter, const char *p_getter) {
		BIND_PROPERTY(PropertyInfo(p_type, p_name, PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR), p_setter, p_getter);
	};
	bind_setting(Variant::REAL, "min_space", "set_min_space", "get_min_space");
	bind_setting(Variant::REAL, "max_space", "set_max_space", "get_max_space");
	bind_setting(Variant::REAL, "snap", "set_snap", "get_snap");
	bind_setting(Variant::STRING, "value_label", "set_value_label", "get_value_label");
}
