#include "scene/3d/lights/baked_lightmap.h"

// Out of the tree, where it was last.
NodePath BakedLightmap::_get_own_path() const { return is_inside_tree() ? get_path() : get_previous_path(); }

// The node is somewhere else now. Of several users that it is, only the first one goes along.
void BakedLightmap::_follow_user(const VisualInstance *p_node, const NodePath &p_own_path) {
	const NodePath previous_path = p_node->get_previous_path();
	if (previous_path.is_empty() || p_own_path.is_empty()) {
		return;
	}
	const NodePath old_path = p_own_path.rel_path_to(previous_path);
	for (int i = 0; i < light_data->get_user_count(); ++i) {
		if (light_data->get_user_path(i) == old_path) {
			light_data->hvk_set_user_path(i, p_own_path.rel_path_to(p_node->get_path()));
			return;
		}
	}
}

void BakedLightmap::_follow_users_below(const Node *p_node, const NodePath &p_own_path) {
	if (const VisualInstance *instance = Object::cast_to<VisualInstance>(p_node)) {
		_follow_user(instance, p_own_path);
	}
	for (int i = 0; i < p_node->get_child_count(); ++i) {
		_follow_users_below(p_node->get_child(i), p_own_path);
	}
}

// For when this node is somewhere else, and the users are where they were unless they came along.
void BakedLightmap::_rebase_users() {
	const NodePath previous_path = get_previous_path();
	const NodePath path = get_path();
	if (previous_path.is_empty() || previous_path == path) {
		return;
	}
	for (int i = 0; i < light_data->get_user_count(); ++i) {
		const NodePath user = light_data->get_user_path(i);
		if (user.is_empty() || user.is_absolute()) {
			continue;
		}
		const NodePath old_path = previous_path.hvk_abs_path_from(user);
		const Node *node = get_node_or_null(user);
		if (!node || node->get_previous_path() != old_path) {
			light_data->hvk_set_user_path(i, path.rel_path_to(old_path));
		}
	}
}

void BakedLightmap::_hvk_any_node_added(Node *p_node) {
	if (light_data.is_null() || !p_node || p_node->get_previous_path().is_empty() || !p_node->is_inside_tree()) {
		return;
	}
	if (p_node == this) {
		_rebase_users();
	} else if (const VisualInstance *instance = Object::cast_to<VisualInstance>(p_node)) {
		_follow_user(instance, _get_own_path());
	}
}

void BakedLightmap::_hvk_any_node_renamed(Node *p_node) {
	if (light_data.is_null() || !p_node || !p_node->is_inside_tree()) {
		return;
	}
	// From here, everything is still where it was when a node above takes all of it along.
	if (p_node != this && !p_node->is_a_parent_of(this)) {
		_follow_users_below(p_node, _get_own_path());
	}
}
