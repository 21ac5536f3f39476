#include "scene/2d/visibility_enabler_2d.h"

#include "core/object/object_guard.h"
#include "scene/2d/drawing/animated_sprite.h"
#include "scene/tree/scene_string_names.h"

// What puts a node to rest and wakes it, by its class. Their own headers needn't be known for that.
static constexpr struct {
	const char *class_name;
	VisibilityEnabler2D::Enabler enabler;
	const char *setter;
	bool awake_value;
} SLEEPERS[] = {
	{ "RigidBody2D", VisibilityEnabler2D::ENABLER_FREEZE_BODIES, "set_sleeping", false },
	{ "AnimationPlayer", VisibilityEnabler2D::ENABLER_PAUSE_ANIMATIONS, "set_active", true },
	{ "Particles2D", VisibilityEnabler2D::ENABLER_PAUSE_PARTICLES, "set_emitting", true },
};

void VisibilityEnabler2D::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE: {
			Node *scene = this;
			while (scene->get_parent() && scene->get_filename().empty()) {
				scene = scene->get_parent();
			}
			_collect_nodes(scene);
			if (enabler[ENABLER_PARENT_PHYSICS_PROCESS]) {
				_rest_when_ready("set_physics_process");
			}
			if (enabler[ENABLER_PARENT_PROCESS]) {
				_rest_when_ready("set_process");
			}
			break;
		}
		case NOTIFICATION_EXIT_TREE: _release_nodes(); break;
	}
}

bool VisibilityEnabler2D::_can_rest(const Node *p_node) {
	if (p_node->is_class("RigidBody2D")) {
		// Neither static nor moved by others.
		const int mode = p_node->get("mode");
		return mode == 0 || mode == 2;
	}
	return p_node->is_class("AnimationPlayer") || p_node->is_class("Particles2D") || cast_to<AnimatedSprite>(p_node);
}

void VisibilityEnabler2D::_collect_nodes(Node *p_node) {
	if (_can_rest(p_node)) {
		p_node->connect(SceneStringNames::get_singleton()->tree_exiting, this, "_node_removed", { p_node }, CONNECT_ONESHOT);
		nodes.insert(p_node->get_instance_id());
		_change_node_state(p_node, false);
	}
	for (int i = 0; i < p_node->get_child_count(); ++i) {
		if (p_node->get_child(i)->get_filename().empty()) {
			_collect_nodes(p_node->get_child(i));
		}
	}
}

// Once, before the first news from the screen.
void VisibilityEnabler2D::_rest_when_ready(const char *p_method) {
	Node *parent = get_parent();
	const StringName &ready = SceneStringNames::get_singleton()->ready;
	if (parent && !parent->is_connected(ready, parent, p_method)) {
		parent->connect(ready, parent, p_method, { false }, CONNECT_ONESHOT);
	}
}

void VisibilityEnabler2D::_change_node_state(Node *p_node, bool p_enabled) {
	for (const auto &sleeper : SLEEPERS) {
		if (enabler[sleeper.enabler] && p_node->is_class(sleeper.class_name)) {
			p_node->call(sleeper.setter, p_enabled == sleeper.awake_value);
		}
	}
	AnimatedSprite *sprite = cast_to<AnimatedSprite>(p_node);
	if (sprite && enabler[ENABLER_PAUSE_ANIMATED_SPRITES]) {
		if (p_enabled) {
			sprite->play();
		} else {
			sprite->stop();
		}
	}
}

void VisibilityEnabler2D::_set_all_enabled(bool p_enabled) {
	const ObjectGuard guard(this);
	const Set<ObjectID> changed_nodes = nodes;
	for (const ObjectID id : changed_nodes) {
		if (Node *node = cast_to<Node>(ObjectDB::get_instance(id))) {
			_change_node_state(node, p_enabled);
			if (!guard) {
				return;
			}
		}
	}
	Node *parent = get_parent();
	if (parent && enabler[ENABLER_PARENT_PHYSICS_PROCESS]) {
		parent->set_physics_process(p_enabled);
	}
	if (parent && enabler[ENABLER_PARENT_PROCESS]) {
		parent->set_process(p_enabled);
	}
	visible = p_enabled;
}

void VisibilityEnabler2D::_release_nodes() {
	const Set<ObjectID> released_nodes = std::exchange(nodes, Set<ObjectID>());
	for (const ObjectID id : released_nodes) {
		if (Node *node = cast_to<Node>(ObjectDB::get_instance(id))) {
			node->disconnect(SceneStringNames::get_singleton()->tree_exiting, this, "_node_removed");
			if (!visible) {
				_change_node_state(node, true);
			}
		}
	}
}

void VisibilityEnabler2D::_node_removed(Node *p_node) {
	FAIL_NULL(p_node);
	FAIL_IF(!nodes.has(p_node->get_instance_id()));
	nodes.erase(p_node->get_instance_id());
	if (!visible) {
		_change_node_state(p_node, true);
	}
}

void VisibilityEnabler2D::set_enabler(Enabler p_enabler, bool p_enabled) {
	FAIL_INDEX(p_enabler, ENABLER_MAX);
	enabler[p_enabler] = p_enabled;
}

bool VisibilityEnabler2D::is_enabler_enabled(Enabler p_enabler) const {
	FAIL_INDEX_V(p_enabler, ENABLER_MAX, false);
	return enabler[p_enabler];
}

void VisibilityEnabler2D::_bind_methods() {
	ClassDB::bind_method({ "set_enabler", "enabler", "enabled" }, &VisibilityEnabler2D::set_enabler);
	ClassDB::bind_method({ "is_enabler_enabled", "enabler" }, &VisibilityEnabler2D::is_enabler_enabled);
	ClassDB::bind_method({ "_node_removed" }, &VisibilityEnabler2D::_node_removed);

	static constexpr struct {
		const char *name;
		Enabler enabler;
	} PROPERTIES[] = {
		{ "pause_animations", ENABLER_PAUSE_ANIMATIONS },
		{ "freeze_bodies", ENABLER_FREEZE_BODIES },
		{ "pause_particles", ENABLER_PAUSE_PARTICLES },
		{ "pause_animated_sprites", ENABLER_PAUSE_ANIMATED_SPRITES },
		{ "process_parent", ENABLER_PARENT_PROCESS },
		{ "physics_process_parent", ENABLER_PARENT_PHYSICS_PROCESS },
	};
	for (const auto &property : PROPERTIES) {
		BIND_PROPERTY(PropertyInfo(Variant::BOOL, property.name), "set_enabler", "is_enabler_enabled", property.enabler);
	}

	BIND_ENUM_CONSTANT(ENABLER_PAUSE_ANIMATIONS);
	BIND_ENUM_CONSTANT(ENABLER_FREEZE_BODIES);
	BIND_ENUM_CONSTANT(ENABLER_PAUSE_PARTICLES);
	BIND_ENUM_CONSTANT(ENABLER_PARENT_PROCESS);
	BIND_ENUM_CONSTANT(ENABLER_PARENT_PHYSICS_PROCESS);
	BIND_ENUM_CONSTANT(ENABLER_PAUSE_ANIMATED_SPRITES);
	BIND_ENUM_CONSTANT(ENABLER_MAX);
}
