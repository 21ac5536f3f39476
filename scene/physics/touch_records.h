// What a body or an area knows of the objects that touch it: which they are, through which shapes, and whether they are in the tree.
// Tells the node's signals, and again when such an object leaves the tree or comes back.
//
// Handlers may free anything, this included: every call that tells something returns false once the node is gone, and nothing may be
// touched then.
#pragma once

#include "core/containers/local_vector.h"
#include "core/containers/map.h"
#include "core/containers/vmap.h"
#include "core/containers/vset.h"
#include "core/object/object_guard.h"
#include "scene/tree/scene_string_names.h"

class Node;

class TouchRecords {
public:
	using Name = const StringName SceneStringNames::*;

	// What the signals of the node are called, and the methods that hear of the tree.
	struct Words {
		Name entered;
		Name exited;
		Name shape_entered;
		Name shape_exited;
		Name enter_tree;
		Name exit_tree;
	};
	static const Words BODIES;
	static const Words AREAS;

	struct ShapePair {
		int other_shape = 0;
		int own_shape = 0;
		// For a walk over all pairs.
		mutable bool is_seen = false;

		bool operator<(const ShapePair &p_pair) const {
			return other_shape != p_pair.other_shape ? other_shape < p_pair.other_shape : own_shape < p_pair.own_shape;
		}
	};
	struct Record {
		int count = 0;
		bool in_tree = false;
		// Whether its coming was told last, and not its going.
		bool is_told = false;
		// How often in a row either was told because the node left the tree or came back, and in which frame it was last, of both kinds.
		int told_count = 0;
		uint64_t told_in_frame = 0;
		// For so many more steps the server's reports wait.
		int steps_to_settle = 0;
		// Those that wait: 1 for a pair that begins, -1 for one that ends.
		VMap<ShapePair, int> late_reports;
		VSet<ShapePair> pairs;
	};
	using Records = Map<ObjectID, Record>;

	Records records;

	TouchRecords(Object *p_node, const Words &p_words) : _node(p_node), words(p_words) {}

	Object *get_node() const { return _node; }
	static Node *find_node(ObjectID p_id);

	// Listens to its tree signals when it is a node. Tells nothing yet.
	Records::Element *add(ObjectID p_id);
	// Lets go of nodes that were freed long ago: the default 3D engine never tells that they have gone. Costs next to nothing while there
	// are few of them.
	void forget_freed();
	void unwatch(ObjectID p_id);

	bool tell(Name p_signal, Object *p_other);
	bool tell_pair(Name p_signal, ObjectID p_id, const ShapePair &p_pair);
	bool tell_entered(ObjectID p_id) { return tell(words.entered, ObjectDB::get_instance(p_id)); }
	bool tell_exited(ObjectID p_id) { return tell(words.exited, ObjectDB::get_instance(p_id)); }
	bool tell_shape_entered(ObjectID p_id, const ShapePair &p_pair) { return tell_pair(words.shape_entered, p_id, p_pair); }
	bool tell_shape_exited(ObjectID p_id, const ShapePair &p_pair) { return tell_pair(words.shape_exited, p_id, p_pair); }

	// A recorded node has entered the tree, or is about to leave it. Handlers often give it another parent, be it a ferry, a magnet or the
	// next room, and would be called without end: after some moves in a row nothing more is told until it has settled.
	void follow(ObjectID p_id, bool p_enters);
	// Called in each step while some are unsettled. Gives those that have settled; now the server's reports count.
	LocalVector<ObjectID> take_settled();
	bool has_unsettled() const { return _has_unsettled; }
	// That it has entered the tree, or left it.
	bool tell_tree_change(ObjectID p_id, bool p_enters);

	// The recorded objects that still exist, in the order of their ids.
	Array get_objects() const;

	// The four signals about "body" or "area", objects of the class `p_class`.
	static void bind_signals(const StringName &p_owner, const String &p_word, const char *p_class);

private:
	Object *const _node;
	const Words &words;
	bool _has_unsettled = false;
	// How many records there must be before the next search for those of freed nodes.
	int _search_size = 64;
};
