// Lets the rigid bodies and animations of its scene rest while nobody sees its box. It finds them once, when it enters the tree.
#pragma once

#include "scene/3d/visibility_notifier.h"
#include "scene/tree/resting_nodes.h"

class VisibilityEnabler : public VisibilityNotifier {
	OBJECT_CLASS(VisibilityEnabler, VisibilityNotifier);

public:
	enum Enabler : int {
		ENABLER_PAUSE_ANIMATIONS,
		ENABLER_FREEZE_BODIES,
		ENABLER_MAX,
	};

private:
	// What is set counts from the next change on.
	bool enabler[ENABLER_MAX] = { true, true };
	RestingNodes nodes;

	void _node_removed(Node *p_node) { nodes.remove(p_node); }

protected:
	static void _bind_methods();
	void _notification(int p_what);
	void _screen_enter() override { nodes.set_awake(true); }
	void _screen_exit() override { nodes.set_awake(false); }

public:
	VisibilityEnabler();

	void set_enabler(Enabler p_enabler, bool p_enabled);
	bool is_enabler_enabled(Enabler p_enabler) const;
};
