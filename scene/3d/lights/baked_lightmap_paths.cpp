#include "core/object/shared_lists_lock.h"
#include "scene/3d/lights/baked_lightmap.h"

// Out of the tree, where it was last.
NodePath BakedLightmap::_get_own_path() const { return is_inside_tree() ? get_path() : get_previous_path(); }

void BakedLightmap::_set_user_path(int p_user, const NodePath &p_path) {
	// What has a path is shared with the other copies of a scene, and with all that are loaded later.
	if (!light_data->get_path().empty()) {
		const Ref<BakedLightmapData> own(memnew(BakedLightmapData));
		own->_take_over(*light_data);
		own->set_energy(light_data->get_energy());
		own->set_interior(light_data->is_interior());
		{
			const SharedListsLock lock;
			light_data->nodes.erase(get_instance_id());
			own->nodes.push_back(get_instance_id());
		}
		set_base(own->get_rid());
		light_data = own;
	}
	light_data->hvk_set_user_path(p_user, p_path);
}

// The node is somewhere else now. Of several users that it is, only the first one goes along, and is returned; -1 when it is none.
int BakedLightmap::_follow_user(const VisualInstance *p_node, const NodePath &p_own_path) {
	const NodePath previous_path = p_node->get_previous_path();
	if (previous_path.is_empty() || p_own_path.is_empty()) {
		return -1;
	}
	const NodePath old_path = p_own_path.rel_path_to(previous_path);
	for (int i = 0; i < light_data->get_user_count(); ++i) {
		if (light_data->get_user_path(i) == old_path) {
			if (const NodePath path = p_own_path.rel_path_to(p_node->get_path()); path != old_path) {
				_set_user_path(i, path);
			}
			return i;
		}
	}
	return -1;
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
			_set_user_path(i, path.rel_path_to(old_path));
		}
	}
}

// The change to data of its own has let go of all that were lit. Those that aren't in the tree then get their light when they come back.
void BakedLightmap::_light_users(const Ref<BakedLightmapData> &p_previous_data, int p_moved_user) {
	const Ref<BakedLightmapData> data = light_data;
	for (int i = 0; light_data == data && i < data->get_user_count() && is_inside_tree() && is_visible(); ++i) {
		if (data != p_previous_data || i == p_moved_user) {
			_assign_lightmap(i, get_node_or_null(data->get_user_path(i)));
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
		const Ref<BakedLightmapData> data = light_data;
		const int user = _follow_user(instance, _get_own_path());
		_light_users(data, user);
	}
}

void BakedLightmap::_hvk_any_node_renamed(Node *p_node) {
	if (light_data.is_null() || !p_node || !p_node->is_inside_tree()) {
		return;
	}
	// From here, everything is still where it was when a node above takes all of it along.
	if (p_node != this && !p_node->is_a_parent_of(this)) {
		const Ref<BakedLightmapData> data = light_data;
		_follow_users_below(p_node, _get_own_path());
		_light_users(data);
	}
}
