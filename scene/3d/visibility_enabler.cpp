/*
 * Binds what a notifier sees to a list of resting nodes: the list is collected on entering the
 * tree, released on leaving it, and woken or put to rest as the box comes into sight and goes. The
 * table below says which classes take part, under which switch, and how each is told.
 */
#include "scene/3d/visibility_enabler.h"

#include "core/object/class_db.h"

// The nodes are reached by class name and by `call`, so their headers aren't needed. The flag is
// turned round for bodies, which are told to sleep, while players are told to be active.
static constexpr RestingNodes::Kind KINDS[] = {
	{ "RigidBody", VisibilityEnabler::ENABLER_FREEZE_BODIES,
			[](Node *p_node, bool p_is_awake) { p_node->call("set_sleeping", !p_is_awake); }, true },
	{ "AnimationPlayer", VisibilityEnabler::ENABLER_PAUSE_ANIMATIONS,
			[](Node *p_node, bool p_is_awake) { p_node->call("set_active", p_is_awake); } },
};

// `enabler` is declared before `nodes`, so it already holds its defaults when it is passed on
// here.
VisibilityEnabler::VisibilityEnabler() : nodes(this, KINDS, enabler) {}

void VisibilityEnabler::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE: nodes.collect(); break;
		case NOTIFICATION_EXIT_TREE: nodes.release(); break;
	}
}

void VisibilityEnabler::set_enabler(Enabler p_enabler, bool p_enabled) {
	FAIL_INDEX(p_enabler, ENABLER_MAX);
	enabler[p_enabler] = p_enabled;
}

bool VisibilityEnabler::is_enabler_enabled(Enabler p_enabler) const {
	FAIL_INDEX_V(p_enabler, ENABLER_MAX, false);
	return enabler[p_enabler];
}

void VisibilityEnabler::_bind_methods() {
	ClassDB::bind_method({ "set_enabler", "enabler", "enabled" }, &VisibilityEnabler::set_enabler);
	ClassDB::bind_method({ "is_enabler_enabled", "enabler" }, &VisibilityEnabler::is_enabler_enabled);
	ClassDB::bind_method({ "_node_removed" }, &VisibilityEnabler::_node_removed);

	// Both properties share one setter and getter; the last argument is the index handed to them.
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "pause_animations"), "set_enabler", "is_enabler_enabled", ENABLER_PAUSE_ANIMATIONS);
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "freeze_bodies"), "set_enabler", "is_enabler_enabled", ENABLER_FREEZE_BODIES);

	BIND_ENUM_CONSTANT(ENABLER_PAUSE_ANIMATIONS);
	BIND_ENUM_CONSTANT(ENABLER_FREEZE_BODIES);
	BIND_ENUM_CONSTANT(ENABLER_MAX);
}
