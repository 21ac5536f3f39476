// Lets what moves by itself in its scene rest while nobody sees it: rigid bodies, animations, particles, and the processing of its own
// parent. It finds them once, when it enters the tree, and leaves scenes within its scene alone. Whoever leaves the tree goes awake.
#pragma once

#include "scene/2d/visibility_notifier_2d.h"
#include "scene/tree/resting_nodes.h"

class VisibilityEnabler2D : public VisibilityNotifier2D {
	OBJECT_CLASS(VisibilityEnabler2D, VisibilityNotifier2D);

public:
	enum Enabler : int {
		ENABLER_PAUSE_ANIMATIONS,
		ENABLER_FREEZE_BODIES,
		ENABLER_PAUSE_PARTICLES,
		ENABLER_PARENT_PROCESS,
		ENABLER_PARENT_PHYSICS_PROCESS,
		ENABLER_PAUSE_ANIMATED_SPRITES,
		ENABLER_MAX,
	};

private:
	// What is set counts from the next change on.
	bool enabler[ENABLER_MAX] = { true, true, true, false, false, true };
	RestingNodes nodes;

	void _rest_when_ready(const char *p_method);
	void _set_all_enabled(bool p_enabled);
	void _node_removed(Node *p_node) { nodes.remove(p_node); }

protected:
	static void _bind_methods();
	void _notification(int p_what);
	void _enter_screen() override { _set_all_enabled(true); }
	void _exit_screen() override { _set_all_enabled(false); }

public:
	VisibilityEnabler2D();

	void set_enabler(Enabler p_enabler, bool p_enabled);
	bool is_enabler_enabled(Enabler p_enabler) const;
};
