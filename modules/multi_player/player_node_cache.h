// Keeps the scene that was made of each model file, so that players who show the same file share one. Main thread only, but for `has`.
#pragma once

#include "core/base/mutex.h"
#include "core/containers/map.h"
#include "core/object/reference.h"

class Node;

class PlayerNodeCache : public Reference {
	OBJECT_CLASS(PlayerNodeCache, Reference);

	mutable Mutex lock;
	// Owned, outside the tree. By the model's address, "_" and the digest of its file.
	Map<String, Node *> nodes;

protected:
	static void _bind_methods() {}

public:
	~PlayerNodeCache() override;

	// Any thread.
	bool has(const String &p_key) const { return get_node(p_key); }
	// Null when there is none.
	Node *get_node(const String &p_key) const;
	// A node that was there stays alive.
	void set_node(const String &p_key, Node *p_node);
};
