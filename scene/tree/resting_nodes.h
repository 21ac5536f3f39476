// The nodes of a scene that rest while nobody sees them: what `VisibilityEnabler` and `VisibilityEnabler2D` share.
//
// They are found once, and rest from then on until they are woken. Scenes within the scene are left alone. Whoever goes, goes awake.
#pragma once

#include "core/containers/set.h"
#include "scene/tree/node.h"

class RestingNodes {
public:
	struct Kind {
		const char *class_name;
		// The place of the owner's switch for this kind.
		int enabler;
		void (*set_awake)(Node *p_node, bool p_is_awake);
		// Bodies that stand still, or are moved by others, don't count.
		bool is_body = false;
	};

private:
	// Hears of nodes that leave, as "_node_removed".
	Node *const owner;
	const Kind *const kinds;
	const int kind_count;
	// What is switched counts from the next change on.
	const bool *const enablers;
	Set<ObjectID> nodes;
	bool is_awake = false;

	bool _can_rest(const Node *p_node) const;
	void _collect(Node *p_node);
	void _set_awake(Node *p_node, bool p_is_awake) const;

public:
	template <size_t N>
	RestingNodes(Node *p_owner, const Kind (&p_kinds)[N], const bool *p_enablers) :
			owner(p_owner), kinds(p_kinds), kind_count(N), enablers(p_enablers) {}

	// Looks through the scene that the owner belongs to.
	void collect();
	void release();
	void remove(Node *p_node);
	// Returns whether the owner has survived it.
	bool set_awake(bool p_is_awake);
};
