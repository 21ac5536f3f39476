/*
 * Looks nodes up and stores them by key under a lock that covers the map alone, not what callers
 * do with a returned node.
 */
#include "modules/multi_player/player_node_cache.h"

#include "scene/tree/node.h"

PlayerNodeCache::~PlayerNodeCache() {
	for (const auto &[key, node] : nodes) {
		memdelete(node);
	}
}

Node *PlayerNodeCache::get_node(const String &p_key) const {
	const MutexLock guard(lock);
	const auto *entry = nodes.find(p_key);
	return entry ? entry->value() : nullptr;
}

void PlayerNodeCache::set_node(const String &p_key, Node *p_node) {
	const MutexLock guard(lock);
	nodes.insert(p_key, p_node);
}
