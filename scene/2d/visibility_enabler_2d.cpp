/*
 * Puts nodes to rest and wakes them as the notifier's rectangle goes out of sight and comes back.
 * Entering the tree collects the nodes, and leaving it releases them. In between, the base class
 * calls `_enter_screen` and `_exit_screen`, which both lead to `_set_all_enabled`. The parent
 * isn't among the collected nodes' kinds: its processing is switched directly, by two flags of its
 * own.
 */
#include "scene/2d/visibility_enabler_2d.h"

#include "core/object/class_db.h"
#include "scene/tree/scene_string_names.h"

// Each row ties a node class to its flag and to the call that switches it. Bodies are told whether
// to sleep, so their value is negated; animated sprites have two methods instead of one with an
// argument.
static constexpr RestingNodes::Kind KINDS[] = {
	{ "RigidBody2D", VisibilityEnabler2D::ENABLER_FREEZE_BODIES,
			[](Node *p_node, bool p_is_awake) { p_node->call("set_sleeping", !p_is_awake); }, true },
	{ "AnimationPlayer", VisibilityEnabler2D::ENABLER_PAUSE_ANIMATIONS,
			[](Node *p_node, bool p_is_awake) { p_node->call("set_active", p_is_awake); } },
	{ "Particles2D", VisibilityEnabler2D::ENABLER_PAUSE_PARTICLES,
			[](Node *p_node, bool p_is_awake) { p_node->call("set_emitting", p_is_awake); } },
	{ "AnimatedSprite", VisibilityEnabler2D::ENABLER_PAUSE_ANIMATED_SPRITES,
			[](Node *p_node, bool p_is_awake) { p_node->call(p_is_awake ? "play" : "stop"); } },
};

// `enabler` is declared before `nodes`, so its defaults are already set when `nodes` receives it.
// Keep that order.
VisibilityEnabler2D::VisibilityEnabler2D() : nodes(this, KINDS, enabler) {}

void VisibilityEnabler2D::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE: {
			nodes.collect();
			if (enabler[ENABLER_PARENT_PHYSICS_PROCESS]) {
				_rest_when_ready("set_physics_process");
			}
			if (enabler[ENABLER_PARENT_PROCESS]) {
				_rest_when_ready("set_process");
			}
			break;
		}
		case NOTIFICATION_EXIT_TREE: nodes.release(); break;
	}
}

// Once, before the first news from the screen.
void VisibilityEnabler2D::_rest_when_ready(const char *p_method) {
	Node *parent = get_parent();
	const StringName &ready = SceneStringNames::get_singleton()->ready;
	// Two enablers below one parent would ask for the same connection; the second finds it made.
	if (parent && !parent->is_connected(ready, parent, p_method)) {
		// The parent is both sender and receiver: its `ready` calls the given method on itself
		// with the bound `false`.
		parent->connect(ready, parent, p_method, { false }, CONNECT_ONESHOT);
	}
}

void VisibilityEnabler2D::_set_all_enabled(bool p_enabled) {
	// A `false` from `nodes` ends the call before anything else of this object is used.
	if (!nodes.set_awake(p_enabled)) {
		return;
	}
	Node *parent = get_parent();
	if (parent && enabler[ENABLER_PARENT_PHYSICS_PROCESS]) {
		parent->set_physics_process(p_enabled);
	}
	if (parent && enabler[ENABLER_PARENT_PROCESS]) {
		parent->set_process(p_enabled);
	}
}

void VisibilityEnabler2D::set_enabler(Enabler p_enabler, bool p_enabled) {
	// Only 0 to 5 pass, as `ENABLER_MAX` itself is no place in the array.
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
	// One setter and one getter serve all the properties, with the enumerator as first argument:
	// setting `freeze_bodies` calls `set_enabler(1, value)`.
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
