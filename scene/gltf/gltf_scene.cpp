// The tree of scene nodes. A node of the document becomes one of these, but all bones of a skeleton are one `Skeleton`.
#include "core/text/print_string.h"
#include "scene/3d/drawing/mesh_instance.h"
#include "scene/3d/skeletons/bone_attachment.h"
#include "scene/animation/animation_player.h"
#include "scene/gltf/custom_editor_scene_importer_gltf.h"

// Bones are skipped because their names are the ones a Skeleton knows them by, and
// _generate_bone_attachment looks them up by exactly that name.
void CustomEditorSceneImporterGLTF::_assign_scene_names(GLTFState &state) {
	for (GLTFNode *n : state.nodes) {
		if (n->skeleton >= 0) {
			continue;
		}
		// A name that validation leaves empty is replaced by one for what the node shows; with
		// both a mesh and a camera, the mesh decides.
		if (n->name.validate_node_name() == "") {
			n->name = n->mesh >= 0 ? "Mesh" : (n->camera >= 0 ? "Camera" : "Node");
		}
		n->name = _gen_unique_name(state, n->name);
	}
}

// Needs the parent to be a bone that already has its final name from _create_skeletons. The caller
// adds the result to the skeleton and hangs the node below it.
BoneAttachment *CustomEditorSceneImporterGLTF::_generate_bone_attachment(GLTFState &state, int p_node) {
	const GLTFNode *gltf_node = state.nodes[p_node];
	print_verbose("glTF: Creating bone attachment for: " + gltf_node->name);
	BoneAttachment *bone_attachment = memnew(BoneAttachment);
	bone_attachment->set_bone_name(state.nodes[gltf_node->parent]->name);
	bone_attachment->set_name(_gen_unique_name(state, "BoneAttachment"));
	return bone_attachment;
}

// Leaves name, transform and parent to the caller. Returns null for a bad mesh index or when the
// budget in the state runs out, so callers must cope without an instance.
Spatial *CustomEditorSceneImporterGLTF::_generate_mesh_instance(GLTFState &state, int p_node) {
	GLTFNode *gltf_node = state.nodes[p_node];
	FAIL_INDEX_V(gltf_node->mesh, int(state.meshes.size()), nullptr);
	const GLTFMesh &m = state.meshes[gltf_node->mesh];
	// Every instance is charged, even of a shared mesh: 2 surfaces and 3 blend weights cost (2 +
	// 3) * 64 = 320 bytes.
	const bool is_too_large = !state.take_bytes((m.mesh->get_surface_count() + m.blend_weights.size()) * 64);
	FAIL_IF_V(is_too_large, nullptr, "The file asks for too much.");
	print_verbose("glTF: Creating mesh for: " + gltf_node->name);
	MeshInstance *mi = memnew(MeshInstance);
	gltf_node->mesh_instance = mi;
	mi->set_mesh(m.mesh);
	for (int i = 0; i < m.mesh->get_surface_count(); ++i) {
		mi->set_surface_material(i, m.mesh->surface_get_material(i));
	}
	// The mesh may be shared by several nodes; the first one to use it unnamed gives it a name,
	// and later ones find it set.
	if (m.mesh->get_name() == "") {
		m.mesh->set_name(gltf_node->name);
	}
	for (int i = 0; i < m.blend_weights.size(); ++i) {
		mi->set("blend_shapes/" + String(m.mesh->get_blend_shape_name(i)), m.blend_weights[i]);
	}
	return mi;
}

// Walks the tree depth first. A bone passes its Skeleton on as the scene parent, so a child
// recognises from the type of p_scene_parent that it hangs below a bone.
void CustomEditorSceneImporterGLTF::_generate_scene_node(GLTFState &state, Node *p_scene_parent, int p_node) {
	const GLTFNode *gltf_node = state.nodes[p_node];
	Node *current_node = nullptr;
	Skeleton *active_skeleton = Object::cast_to<Skeleton>(p_scene_parent);
	// Captures p_scene_parent by reference, so once a bone attachment has replaced it below, the
	// node lands under the attachment.
	const auto add_node = [&](Spatial *p_added, const Transform &p_transform, const String &p_name) {
		p_added->set_transform(p_transform);
		p_added->set_name(p_name);
		p_scene_parent->add_child(p_added);
		return p_added;
	};

	if (gltf_node->skeleton >= 0) {
		Skeleton *skeleton = state.skeletons[gltf_node->skeleton].skeleton_node;
		if (skeleton != active_skeleton) {
			FAIL_IF(active_skeleton != nullptr, "glTF: Generating scene detected direct parented Skeletons");
			// Each root bone of a skeleton comes through here with the same Skeleton; only the
			// first may add it, as a node can have one parent.
			if (!skeleton->get_parent()) {
				p_scene_parent->add_child(skeleton);
			}
		}
		current_node = skeleton;
	} else {
		const bool is_skinned = gltf_node->skin >= 0 && gltf_node->mesh >= 0;
		if (is_skinned) {
			// The skeleton may be reached later in the walk, so the mesh waits for
			// _process_mesh_instances. The parent is kept for the case that no skeleton turns up.
			state.skinned_nodes.insert(p_node, p_scene_parent);
			if (gltf_node->children.empty()) {
				return;
			}
		}
		if (active_skeleton) {
			BoneAttachment *bone_attachment = _generate_bone_attachment(state, p_node);
			p_scene_parent->add_child(bone_attachment);
			p_scene_parent = bone_attachment;
		}
		Spatial *made = nullptr;
		if (is_skinned) {
			// The children stay where they are when the mesh goes to its skeleton.
		} else if (gltf_node->mesh >= 0) {
			made = _generate_mesh_instance(state, p_node);
		} else if (gltf_node->camera >= 0) {
			made = _generate_camera(state, p_node);
		} else if (gltf_node->light >= 0) {
			made = _generate_light(state, p_node);
		} else {
			print_verbose("glTF: Creating spatial for: " + gltf_node->name);
		}
		// After a report, too: something must hold the children.
		current_node = add_node(
				made ? made : memnew(Spatial), gltf_node->xform, is_skinned ? _gen_unique_name(state, gltf_node->name) : gltf_node->name);
	}

	state.scene_nodes.insert(p_node, current_node);
	for (const int child : gltf_node->children) {
		_generate_scene_node(state, current_node, child);
	}
}

// A mesh that bones bend hangs below their skeleton, wherever the document has it.
void CustomEditorSceneImporterGLTF::_process_mesh_instances(GLTFState &state) {
	// Has to run after the whole walk: only then does a skeleton without a parent mean that no
	// bone of it was reached.
	for (const auto &[node_i, scene_parent] : state.skinned_nodes) {
		const GLTFNode *node = state.nodes[node_i];
		Spatial *made = _generate_mesh_instance(state, node_i);
		if (!made) {
			continue;
		}
		MeshInstance *mi = node->mesh_instance;
		mi->set_name(node->name);
		const int skin_i = node->skin;
		Skeleton *skeleton = nullptr;
		if (skin_i < int(state.skins.size())) {
			skeleton = state.skeletons[state.skins[skin_i].skeleton].skeleton_node;
		}
		// Without a usable skeleton the mesh is still shown, unskinned, at the node's own
		// transform below the remembered parent.
		if (!skeleton || !skeleton->get_parent()) {
			PRINT_ERROR("glTF: There is no skeleton for: " + node->name);
			mi->set_transform(node->xform);
			scene_parent->add_child(mi);
			continue;
		}
		// The node's transform is not applied here, since the bones alone place a skinned mesh.
		// Adding comes before get_path_to, which needs both nodes in one tree.
		skeleton->add_child(mi);
		mi->set_skin(state.skins[skin_i].skin_resource);
		mi->set_skeleton_path(mi->get_path_to(skeleton));
	}
}

// Leaves p_node itself alone, as a node can't own itself. Nodes without an owner are not saved
// with a packed scene.
static void set_owner_below(Node *p_node, Node *p_owner) {
	for (int i = 0; i < p_node->get_child_count(); ++i) {
		p_node->get_child(i)->set_owner(p_owner);
		set_owner_below(p_node->get_child(i), p_owner);
	}
}

// Owners are set last, so that the skinned meshes and the AnimationPlayer get one too. The caller
// owns the returned root.
Spatial *CustomEditorSceneImporterGLTF::_generate_scene(GLTFState &state, int p_bake_fps) {
	Spatial *root = memnew(Spatial);
	if (state.scene_name != "") {
		root->set_name(state.scene_name);
	}
	for (const int root_node : state.root_nodes) {
		_generate_scene_node(state, root, root_node);
	}
	_process_mesh_instances(state);
	if (!state.animations.empty()) {
		AnimationPlayer *ap = memnew(AnimationPlayer);
		ap->set_name("AnimationPlayer");
		root->add_child(ap, true);
		for (int i = 0; i < int(state.animations.size()); ++i) {
			_import_animation(state, ap, i, p_bake_fps);
		}
	}
	set_owner_below(root, root);
	for (GLTFSkeleton &skeleton : state.skeletons) {
		// The others are nobody's but the state's.
		if (skeleton.skeleton_node->get_parent()) {
			// The tree frees this skeleton from now on, so the state gives up its pointer.
			skeleton.skeleton_node = nullptr;
		}
	}
	return root;
}
