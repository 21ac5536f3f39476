// Skeletons and skins, made of what gltf_skins.cpp has found out.
#include "scene/3d/skeletons/skeleton.h"
#include "scene/gltf/custom_editor_scene_importer_gltf.h"

// Both characters separate parts of a node path, so "arm:l/ik" becomes "arm_l_ik". An empty name
// becomes "bone".
static String _sanitize_bone_name(const String &p_name) {
	const String name = p_name.replace(":", "_").replace("/", "_");
	return name == "" ? "bone" : name;
}

// Bones show nothing themselves.
static void move_to_child(GLTFState &state, int p_bone) {
	GLTFNode *bone = state.nodes[p_bone];
	if (bone->mesh == -1 && bone->camera == -1 && bone->light == -1) {
		return;
	}
	// The new node gets no transform of the bone, as it hangs below it and moves along anyway.
	GLTFNode *child = memnew(GLTFNode);
	child->parent = p_bone;
	child->name = bone->name;
	child->mesh = std::exchange(bone->mesh, -1);
	// The skin goes with the mesh, because _generate_scene_node treats a node as skinned only if
	// it has both.
	child->skin = std::exchange(bone->skin, -1);
	child->camera = std::exchange(bone->camera, -1);
	child->light = std::exchange(bone->light, -1);
	// The index is taken before the append: with 10 nodes the child becomes number 10.
	bone->shown_by = int(state.nodes.size());
	bone->children.push_back(bone->shown_by);
	state.nodes.push_back(child);
}

// Numbers the bones of each skeleton and gives them their final names, so it has to run before
// _create_skins and the building of the scene. Until a walk adds it to the tree, each Skeleton
// belongs to the state.
Error CustomEditorSceneImporterGLTF::_create_skeletons(GLTFState &state) {
	for (int skel_i = 0; skel_i < int(state.skeletons.size()); ++skel_i) {
		GLTFSkeleton &gltf_skeleton = state.skeletons[skel_i];
		Skeleton *skeleton = memnew(Skeleton);
		gltf_skeleton.skeleton_node = skeleton;
		skeleton->set_name(_gen_unique_name(state, "Skeleton"));

		// Parents first, siblings ascending: the next one is at the end.
		LocalVector<int> bones = gltf_skeleton.roots;
		// The roots are sorted ascending, so reversing them puts the smallest at the end, where it
		// is taken first.
		std::reverse(bones.begin(), bones.end());
		while (!bones.empty()) {
			const int node_i = bones[bones.size() - 1];
			bones.resize(bones.size() - 1);
			GLTFNode *node = state.nodes[node_i];
			const uint32_t first_child = bones.size();
			for (const int child : node->children) {
				if (state.nodes[child]->skeleton == skel_i) {
					bones.push_back(child);
				}
			}
			// Sorts only the children just added. With 7 and 4 on the stack, 4 is taken; its
			// children 5 and 9 make it 7, 9, 5, so the order is 4, 5, 9, 7.
			std::sort(bones.begin() + first_child, bones.end(), std::greater<int>());

			// Comes before the renaming, so the child keeps the name from the document.
			move_to_child(state, node_i);
			node->bone = skeleton->get_bone_count();
			// Stored back in the node, since bone attachments and named binds refer to the bone by
			// this name.
			node->name = gltf_skeleton.bone_names.take(_sanitize_bone_name(node->name), "_");
			skeleton->add_bone(node->name);
			skeleton->set_bone_rest(node->bone, node->xform);
			// The parent's bone number is already set, because parents are taken first.
			if (node->parent != -1 && state.nodes[node->parent]->skeleton == skel_i) {
				skeleton->set_bone_parent(node->bone, state.nodes[node->parent]->bone);
			}
			state.scene_nodes.insert(node_i, skeleton);
		}
	}
	return OK;
}

Error CustomEditorSceneImporterGLTF::_create_skins(GLTFState &state) {
	for (GLTFSkin &gltf_skin : state.skins) {
		gltf_skin.skin_resource.instance();
		// Binds follow the declared order, repeated joints included, since the vertices refer to
		// joints by their position in this list. Without inverse bind matrices each pose is the
		// identity.
		for (int i = 0; i < gltf_skin.declared_joints.size(); ++i) {
			const GLTFNode *joint = state.nodes[gltf_skin.declared_joints[i]];
			const Transform pose = gltf_skin.inverse_binds.empty() ? Transform() : gltf_skin.inverse_binds[i];
			if (state.use_named_skin_binds) {
				gltf_skin.skin_resource->add_bind_by_name(joint->name, pose);
			} else {
				gltf_skin.skin_resource->add_bind(joint->bone, pose);
			}
		}
	}
	// Sharing comes before naming, so that skins with one resource use up only one name.
	_share_duplicate_skins(state);
	for (const GLTFSkin &gltf_skin : state.skins) {
		if (gltf_skin.skin_resource->get_name() == "") {
			gltf_skin.skin_resource->set_name(_gen_unique_name(state, "Skin"));
		}
	}
	return OK;
}

// A skin's bones and poses, one number after the other.
struct SkinNumbersComparator {
	// This is a valid order only without NaN, which is why _share_duplicate_skins sorts such skins
	// out before the lookup.
	bool operator()(const LocalVector<float> &p_a, const LocalVector<float> &p_b) const {
		return std::lexicographical_compare(p_a.begin(), p_a.end(), p_b.begin(), p_b.end());
	}
};

void CustomEditorSceneImporterGLTF::_share_duplicate_skins(GLTFState &state) {
	Map<LocalVector<float>, Ref<Skin>, SkinNumbersComparator> known;
	for (GLTFSkin &gltf_skin : state.skins) {
		const Skin &skin = *gltf_skin.skin_resource;
		// Where skins name their bones, those of another skeleton are others.
		LocalVector<float> numbers;
		// With binds by index the skeleton doesn't matter, so all skins start with 0 and may share
		// across skeletons. Each bind then adds 13 numbers, the bone and 12 of the pose: 2 binds
		// make 27.
		numbers.push_back(state.use_named_skin_binds ? gltf_skin.skeleton : 0);
		for (int i = 0; i < skin.get_bind_count(); ++i) {
			const Transform pose = skin.get_bind_pose(i);
			numbers.push_back(state.nodes[gltf_skin.declared_joints[i]]->bone);
			for (const Vector3 &row : { pose.basis[0], pose.basis[1], pose.basis[2], pose.origin }) {
				numbers.push_back(row.x);
				numbers.push_back(row.y);
				numbers.push_back(row.z);
			}
		}
		// What is no number equals nothing.
		if (std::any_of(numbers.begin(), numbers.end(), [](float p_number) { return std::isnan(p_number); })) {
			continue;
		}
		// A new key yields a null reference, which the first such skin fills with its own
		// resource; later equal skins take that one over.
		Ref<Skin> &first = known[numbers];
		if (first.is_null()) {
			first = gltf_skin.skin_resource;
		}
		gltf_skin.skin_resource = first;
	}
}
