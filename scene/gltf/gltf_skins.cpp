// Which nodes become bones, and of which skeleton. Skins name their joints one by one, anywhere in the tree; a skeleton has all bones of
// the skins that touch, and no gaps.
#include "core/containers/disjoint_set.h"
#include "core/text/print_string.h"
#include "scene/gltf/custom_editor_scene_importer_gltf.h"

// The nodes of one skin at a time.
class SkinMembers {
	const LocalVector<GLTFNode *> &nodes;
	// The last skin that took the node, counted from 1, and the last one that climbed up to it.
	LocalVector<int> taken_by;
	LocalVector<int> climbed_by;
	int skin_number = 0;

public:
	explicit SkinMembers(const GLTFState &state) : nodes(state.nodes) {
		// Sized once, so nodes appended to the state later have no entry and must not be asked
		// about.
		taken_by.resize(nodes.size());
		climbed_by.resize(nodes.size());
	}

	// A new number makes all marks of earlier skins stale at once, so nothing has to be cleared
	// between skins.
	void begin_skin() { ++skin_number; }
	// Accepts -1, so the parent of a root can be passed unchecked.
	bool has(int p_node) const { return p_node != -1 && taken_by[p_node] == skin_number; }
	// True only the first time within a skin, which keeps a node from being listed twice. In skin
	// 2, a mark of 1 gives true and becomes 2; the next call gives false.
	bool take(int p_node) { return std::exchange(taken_by[p_node], skin_number) != skin_number; }
	// False when that is done already, and with it all the way up from there.
	bool climb(int p_node) { return std::exchange(climbed_by[p_node], skin_number) != skin_number; }
};

// Takes what lies between the joints, up to where all of them hang below one parent, or are roots.
static bool expand_skin(GLTFState &state, GLTFSkin &skin, SkinMembers &r_members) {
	// Needs parents and depths to be set. Suppose joints 3 and 2 have depths 2 and 1, 3 hangs
	// below 1, and both 1 and 2 hang below 0. Then 3 climbs to 1, which is taken, and 1 and 2 are
	// siblings. The roots are 1 and 2; 0 stays outside.
	const LocalVector<GLTFNode *> &nodes = state.nodes;
	// Moves r_node itself to its parent, even when the result is false. Both loops below call it
	// only for nodes that have a parent: the first stops at the smallest depth, and tops without
	// parents already count as siblings.
	const auto climb = [&](int &r_node) {
		r_node = nodes[r_node]->parent;
		if (!r_members.climb(r_node)) {
			return false;
		}
		if (r_members.take(r_node)) {
			(nodes[r_node]->joint ? skin.joints : skin.non_joints).push_back(r_node);
		}
		return true;
	};

	r_members.begin_skin();
	for (const int node : skin.declared_joints) {
		if (r_members.take(node)) {
			skin.joints.push_back(node);
		}
	}
	// One set for each connected piece of declared joints. With a single piece there is nothing to
	// connect, and no climbing takes place.
	DisjointSet<int> subtrees;
	for (const int node : skin.joints) {
		subtrees.insert(node);
		if (r_members.has(nodes[node]->parent)) {
			subtrees.merge(nodes[node]->parent, node);
		}
	}
	const Vector<int> starts = subtrees.get_roots();
	int depth = INT32_MAX;
	for (const int start : starts) {
		depth = MIN(depth, nodes[start]->depth);
	}
	LocalVector<int> tops;
	// Lifts every piece to the smallest depth. One that meets the path of an earlier climb is
	// dropped, as that climb already covers the rest of the way.
	for (int top : starts) {
		bool is_first = true;
		while (is_first && starts.size() > 1 && nodes[top]->depth > depth) {
			is_first = climb(top);
		}
		if (is_first) {
			tops.push_back(top);
		}
	}
	const auto are_siblings = [&] {
		return std::all_of(tops.begin(), tops.end(), [&](int p_top) { return nodes[p_top]->parent == nodes[tops[0]]->parent; });
	};
	// All tops have the same depth and rise together by one level a round. Those that meet in one
	// parent leave a single entry: tops with parents 2, 2 and 3 become 2 and 3.
	while (!are_siblings()) {
		LocalVector<int> parents;
		for (int top : tops) {
			if (climb(top)) {
				parents.push_back(top);
			}
		}
		tops = std::move(parents);
	}

	for (const LocalVector<int> *list : { &skin.joints, &skin.non_joints }) {
		for (const int node : *list) {
			if (!r_members.has(nodes[node]->parent)) {
				skin.roots.push_back(node);
			}
		}
	}
	skin.roots.sort();
	return state.take_bytes(int64_t(skin.joints.size() + skin.non_joints.size()) * 64);
}

Error CustomEditorSceneImporterGLTF::_parse_skins(GLTFState &state) {
	if (!state.json.has("skins")) {
		return OK;
	}
	const Array skins = state.json.get_valid("skins");
	for (const Variant &entry : skins) {
		const Dictionary d = entry;
		GLTFSkin skin;
		FAIL_IF_V(!d.has("joints"), ERR_PARSE_ERROR);
		const Array joints = d.get_valid("joints");
		if (d.has("inverseBindMatrices")) {
			skin.inverse_binds = _decode_accessor_as_xform(state, d.get_valid("inverseBindMatrices"), false);
			// _create_skins reads one matrix for each declared joint, so the counts must agree.
			FAIL_IF_V(skin.inverse_binds.size() != joints.size(), ERR_PARSE_ERROR);
		}
		for (const Variant &joint : joints) {
			const int node = joint;
			FAIL_INDEX_V(node, int(state.nodes.size()), ERR_PARSE_ERROR);
			skin.declared_joints.push_back(node);
			state.nodes[node]->joint = true;
		}
		state.skins.push_back(std::move(skin));
	}

	// Expansion waits until all skins are read: a node it passes may be a joint of a later skin,
	// and the joint flag decides which list it goes to.
	SkinMembers members(state);
	for (GLTFSkin &skin : state.skins) {
		const bool is_too_large = !expand_skin(state, skin, members);
		FAIL_IF_V(is_too_large, ERR_PARSE_ERROR, "The file asks for too much.");
		// Besides rejecting an empty skin, this lets _determine_skeletons use roots[0] unchecked.
		FAIL_IF_V(skin.roots.size() == 0, ERR_PARSE_ERROR, "A skin needs joints.");
	}
	print_verbose("glTF: Total skins: " + itos(state.skins.size()));
	return OK;
}

// Merges groups whose highest nodes are siblings, and one that hangs below a node of another with that one, if the other comes first.
static void merge_touching_groups(const LocalVector<GLTFNode *> &p_nodes, DisjointSet<int> &r_sets) {
	// A snapshot: the indices below refer to these groups even while r_sets is being merged.
	const Vector<Vector<int>> groups = r_sets.get_groups();
	LocalVector<int> tops;
	// By the parent of the highest node, and by any node.
	Map<int, LocalVector<int>> siblings;
	Map<int, int> group_of;
	for (int i = 0; i < groups.size(); ++i) {
		int top = groups[i][0];
		for (const int node : groups[i]) {
			group_of[node] = i;
			top = p_nodes[node]->depth < p_nodes[top]->depth ? node : top;
		}
		tops.push_back(top);
		// Groups topped by root nodes meet under the key -1 and so count as siblings too.
		siblings[p_nodes[top]->parent].push_back(top);
	}
	for (int i = 0; i < groups.size(); ++i) {
		const int parent = p_nodes[tops[i]]->parent;
		const LocalVector<int> &others = siblings[parent];
		// Only the group with the first top of the list does the merging. With tops 4, 6 and 9
		// below one parent, that of 4 merges 6 and 9, and the others do nothing.
		for (uint32_t j = 1; others[0] == tops[i] && j < others.size(); ++j) {
			r_sets.merge(tops[i], others[j]);
		}
		if (const auto *group = group_of.find(parent); group && group->get() < i) {
			r_sets.merge(tops[i], tops[group->get()]);
		}
	}
}

// A node with something to show stays a node, below a new bone that takes its place, its name and its children. Lists of children keep
// what isn't theirs any more until the end.
void CustomEditorSceneImporterGLTF::_reparent_to_fake_joint(GLTFState &state, GLTFSkeleton &skeleton, int p_node) {
	GLTFNode *node = state.nodes[p_node];
	if (node->skin == -1 && node->mesh == -1 && node->camera == -1) {
		node->joint = true;
		skeleton.joints.push_back(p_node);
		return;
	}
	const int fake_i = int(state.nodes.size());
	GLTFNode *fake = memnew(GLTFNode);
	state.nodes.push_back(fake);
	fake->joint = true;
	fake->name = node->name;
	fake->translation = std::exchange(node->translation, Vector3());
	fake->rotation = std::exchange(node->rotation, Quat());
	fake->scale = std::exchange(node->scale, Vector3(1, 1, 1));
	fake->xform = std::exchange(node->xform, Transform());
	// A child that already got a bone above it has that bone as parent and stays with it; the bone
	// itself is in this list and moves.
	for (const int child : node->children) {
		if (state.nodes[child]->parent == p_node) {
			state.nodes[child]->parent = fake_i;
		}
	}
	fake->children = std::exchange(node->children, LocalVector<int>());
	// The bone takes the node's old parent while the node gets the bone as its own. The old
	// parent's list still names the node until _determine_skeletons tidies up.
	fake->parent = std::exchange(node->parent, fake_i);
	if (fake->parent != -1) {
		state.nodes[fake->parent]->children.push_back(fake_i);
	}
	fake->children.push_back(p_node);
	node->fake_joint = fake_i;
	skeleton.joints.push_back(fake_i);
}

// Merges the skins' nodes into groups, makes each group a skeleton whose nodes are all joints,
// then repairs child lists and depths before finding the roots. Needs the member lists and roots
// from _parse_skins.
Error CustomEditorSceneImporterGLTF::_determine_skeletons(GLTFState &state) {
	if (state.skins.empty()) {
		return OK;
	}
	const LocalVector<GLTFNode *> &nodes = state.nodes;
	DisjointSet<int> sets;
	SkinMembers members(state);
	for (const GLTFSkin &skin : state.skins) {
		members.begin_skin();
		for (const LocalVector<int> *list : { &skin.joints, &skin.non_joints }) {
			for (const int node : *list) {
				members.take(node);
			}
		}
		for (const LocalVector<int> *list : { &skin.joints, &skin.non_joints }) {
			for (const int node : *list) {
				sets.insert(node);
				if (members.has(nodes[node]->parent)) {
					sets.merge(nodes[node]->parent, node);
				}
			}
		}
		// Sibling roots share a parent outside the skin, so the parent links above don't join
		// them.
		for (const int root : skin.roots) {
			sets.merge(skin.roots[0], root);
		}
	}
	merge_touching_groups(nodes, sets);

	Map<int, int> skeleton_of;
	for (const Vector<int> &group : sets.get_groups()) {
		GLTFSkeleton skeleton;
		DisjointSet<int> subtrees;
		for (const int node : group) {
			// The skeleton is appended only at the end of this round, so the current size is the
			// index it will get.
			skeleton_of[node] = int(state.skeletons.size());
			if (nodes[node]->joint) {
				skeleton.joints.push_back(node);
			}
		}
		for (const int node : group) {
			if (!nodes[node]->joint) {
				subtrees.insert(node);
				const int parent = nodes[node]->parent;
				const auto *parent_skeleton = skeleton_of.find(parent);
				// A parent of -1 is in no skeleton, so the lookup fails before nodes[parent] is
				// read.
				if (parent_skeleton && parent_skeleton->get() == int(state.skeletons.size()) && !nodes[parent]->joint) {
					subtrees.merge(parent, node);
				}
			}
		}
		for (const Vector<int> &subtree : subtrees.get_groups()) {
			for (const int node : subtree) {
				_reparent_to_fake_joint(state, skeleton, node);
			}
		}
		state.skeletons.push_back(std::move(skeleton));
	}
	for (GLTFSkin &skin : state.skins) {
		skin.skeleton = skeleton_of[skin.roots[0]];
	}

	// Reparenting leaves outdated entries in the child lists; only children that name this node as
	// their parent are kept.
	for (int node_i = 0; node_i < int(nodes.size()); ++node_i) {
		LocalVector<int> kept;
		for (const int child : nodes[node_i]->children) {
			if (nodes[child]->parent == node_i) {
				kept.push_back(child);
			}
		}
		nodes[node_i]->children = std::move(kept);
	}
	// Inserted bones push their subtrees one level down, so the depths must be computed anew.
	_compute_node_depths(state);

	for (int skel_i = 0; skel_i < int(state.skeletons.size()); ++skel_i) {
		GLTFSkeleton &skeleton = state.skeletons[skel_i];
		// All joints are marked before roots are looked for, since a parent may come later in the
		// list than its child.
		for (const int node : skeleton.joints) {
			nodes[node]->skeleton = skel_i;
		}
		for (const int node : skeleton.joints) {
			const int parent = nodes[node]->parent;
			if (parent == -1 || nodes[parent]->skeleton != skel_i) {
				skeleton.roots.push_back(node);
			}
		}
		skeleton.roots.sort();
		// The whole Skeleton is added below the scene parent of the first root reached, which fits
		// the other roots only if they share that parent.
		for (const int root : skeleton.roots) {
			FAIL_IF_V(nodes[root]->parent != nodes[skeleton.roots[0]]->parent, ERR_PARSE_ERROR, "A skeleton's roots must be siblings.");
		}
	}
	return OK;
}
