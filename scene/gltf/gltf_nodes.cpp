// The document's tree. Each node has one parent at most afterwards, is in that one's list once, and no branch is endless.
#include "scene/gltf/custom_editor_scene_importer_gltf.h"

// Reads the name of the scene and builds the tree of nodes in state. _parse_nodes first creates
// all nodes with their transforms and raw child lists, then links parents and children, and last
// checks the depths that _compute_node_depths assigns. Nodes refer to each other, and to meshes,
// cameras, skins and lights, by index, with -1 for none. The small converters at the top turn
// number arrays of a fixed length into engine types and return a default value if the length is
// wrong.
static Vector3 _arr_to_vec3(const Array &p_array) {
	FAIL_IF_V(p_array.size() != 3, Vector3());
	return Vector3(p_array[0], p_array[1], p_array[2]);
}

static Quat _arr_to_quat(const Array &p_array) {
	FAIL_IF_V(p_array.size() != 4, Quat());
	return Quat(p_array[0], p_array[1], p_array[2], p_array[3]);
}

// Column after column, each with a fourth row.
static Transform _arr_to_xform(const Array &p_array) {
	FAIL_IF_V(p_array.size() != 16, Transform());
	const auto column = [&p_array](int p_column) {
		return Vector3(p_array[p_column * 4], p_array[p_column * 4 + 1], p_array[p_column * 4 + 2]);
	};
	// The first three columns are the axes and the last is the origin, taken from numbers 12, 13
	// and 14. Numbers 3, 7, 11 and 15 are left out.
	return Transform(Basis::from_columns(column(0), column(1), column(2)), column(3));
}

String CustomEditorSceneImporterGLTF::_gen_unique_name(GLTFState &state, const String &p_name) {
	// The name is cleaned first, so that two names that become equal by it are still told apart.
	return state.unique_names.take(p_name.validate_node_name(), " ");
}

Error CustomEditorSceneImporterGLTF::_parse_scenes(GLTFState &state) {
	FAIL_IF_V(!state.json.has("scenes"), ERR_FILE_CORRUPT);
	const Array scenes = state.json.get_valid("scenes");
	int loaded_scene = 0;
	if (state.json.has("scene")) {
		loaded_scene = state.json.get_valid("scene");
	} else {
		PRINT_WARNING("The load-time scene is not defined in the glTF2 file. Picking the first scene.");
	}
	// Leaves scene_name unset, and isn't an error.
	if (scenes.empty()) {
		return OK;
	}
	FAIL_IF_V(loaded_scene < 0, ERR_FILE_CORRUPT);
	FAIL_IF_V(loaded_scene >= scenes.size(), ERR_FILE_CORRUPT);
	const Dictionary s = scenes[loaded_scene];
	FAIL_IF_V(!s.has("nodes"), ERR_UNAVAILABLE);
	// All nodes without a parent are shown, whatever the scene lists.
	const String name = GLTFState::get<String>(s, "name");
	state.scene_name = _gen_unique_name(state, name == "" ? "Scene" : name);
	return OK;
}

Error CustomEditorSceneImporterGLTF::_parse_nodes(GLTFState &state) {
	FAIL_IF_V(!state.json.has("nodes"), ERR_FILE_CORRUPT);
	const Array nodes = state.json.get_valid("nodes");
	for (const Variant &entry : nodes) {
		const Dictionary n = entry;
		GLTFNode *node = memnew(GLTFNode);
		// Stored at once, so that the state has the node even if a later step returns an error.
		state.nodes.push_back(node);
		node->name = GLTFState::get<String>(n, "name");
		node->camera = GLTFState::get<int>(n, "camera", -1);
		node->mesh = GLTFState::get<int>(n, "mesh", -1);
		node->skin = GLTFState::get<int>(n, "skin", -1);
		// A matrix goes before translation, rotation and scale, which are then not read.
		if (n.has("matrix")) {
			node->xform = _arr_to_xform(n.get_valid("matrix"));
		} else {
			if (n.has("translation")) {
				node->translation = _arr_to_vec3(n.get_valid("translation"));
			}
			if (n.has("rotation")) {
				node->rotation = _arr_to_quat(n.get_valid("rotation"));
			}
			if (n.has("scale")) {
				node->scale = _arr_to_vec3(n.get_valid("scale"));
			}
			node->xform.basis.set_quat_scale(node->rotation, node->scale);
			node->xform.origin = node->translation;
		}
		const Dictionary extensions = GLTFState::get<Dictionary>(n, "extensions");
		const Dictionary lights = GLTFState::get<Dictionary>(extensions, "KHR_lights_punctual");
		node->light = GLTFState::get<int>(lights, "light", -1);
		const Array children = GLTFState::get<Array>(n, "children");
		for (const Variant &child : children) {
			node->children.push_back(child);
		}
	}

	// A second pass, because a child may come later in the list than its parent.
	for (int node_i = 0; node_i < int(state.nodes.size()); ++node_i) {
		LocalVector<int> kept;
		for (const int child_i : state.nodes[node_i]->children) {
			FAIL_INDEX_V(child_i, int(state.nodes.size()), ERR_FILE_CORRUPT);
			// The first parent to name a child keeps it, and repetitions are dropped. If node 0
			// lists 2, 2 and node 1 lists 2, node 0 keeps one 2 and node 1 none.
			CONTINUE_IF(state.nodes[child_i]->parent != -1);
			state.nodes[child_i]->parent = node_i;
			kept.push_back(child_i);
		}
		state.nodes[node_i]->children = std::move(kept);
	}

	_compute_node_depths(state);
	for (const GLTFNode *node : state.nodes) {
		// With one parent each, nodes in a circle can't be reached from a root, so their depth is
		// still -1.
		FAIL_IF_V(node->depth == -1, ERR_FILE_CORRUPT, "Nodes are their own ancestors.");
		FAIL_IF_V(node->depth >= MAX_DEPTH, ERR_FILE_CORRUPT, "The tree of nodes is too deep.");
	}
	return OK;
}

// Nodes that no root leads to keep -1.
void CustomEditorSceneImporterGLTF::_compute_node_depths(GLTFState &state) {
	state.root_nodes.clear();
	LocalVector<int> found;
	for (int i = 0; i < int(state.nodes.size()); ++i) {
		if (state.nodes[i]->parent == -1) {
			state.nodes[i]->depth = 0;
			state.root_nodes.push_back(i);
			found.push_back(i);
		}
	}
	// found is a queue that grows while it is read. The loop ends because each child has one
	// parent and is added once at most, so this has to run after the lists were cleared of
	// repetitions.
	for (uint32_t i = 0; i < found.size(); ++i) {
		const GLTFNode &node = *state.nodes[found[i]];
		for (const int child : node.children) {
			state.nodes[child]->depth = node.depth + 1;
			found.push_back(child);
		}
	}
}
