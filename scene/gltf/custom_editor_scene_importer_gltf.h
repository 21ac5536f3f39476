// Turns glTF 2.0 files, text (".gltf") or binary (".glb"), into trees of nodes with meshes, materials, skeletons, cameras, lights and an
// `AnimationPlayer`.
//
//	Ref<CustomEditorSceneImporterGLTF> importer(memnew(CustomEditorSceneImporterGLTF));
//	Node *model = importer->import_scene(path, CustomEditorSceneImporter::IMPORT_SCENE, 15);
//
// Whoever reads on a thread of their own calls the halves: `read_document` there and `create_scene` on the thread of the scene tree.
// The files may come from anybody: what they name must lie in the document's folder, and what they ask for is bounded.
//
// Sources, by what they read: gltf_file.cpp, gltf_accessors.cpp, gltf_nodes.cpp, gltf_meshes.cpp, gltf_materials.cpp,
// gltf_spec_gloss.cpp, gltf_skins.cpp, gltf_animations.cpp; and by what they make: gltf_skeletons.cpp, gltf_scene.cpp.
#pragma once

#include "scene/gltf/custom_resource_importer_scene.h"
#include "scene/gltf/gltf_state.h"

class AnimationPlayer;
class BoneAttachment;
class GLTFSpecGloss;
class Range;
class Spatial;
class SpatialMaterial;

class CustomEditorSceneImporterGLTF : public CustomEditorSceneImporter {
	OBJECT_CLASS(CustomEditorSceneImporterGLTF, CustomEditorSceneImporter);

	// Deeper trees are refused: nodes and their walks take stack for each level.
	static constexpr int MAX_DEPTH = 1000;
	// Of each animated node.
	static constexpr int MAX_KEYS = 1000000;

	ObjectID progress = 0;
	double progress_steps = 20;
	// Negative until the bar is asked.
	double progress_step = -1;
	// Steps that the bar doesn't show yet: those of another thread wait.
	int new_steps = 0;

	void _progress_step();

	// Names that nothing else has. Those of animations form a set of their own.
	static String _gen_unique_name(GLTFState &state, const String &p_name);
	static String _gen_unique_animation_name(GLTFState &state, const String &p_name);

	// The file, its buffers and what lies in them.
	Error _parse_text(const String &p_path, const Vector<uint8_t> &p_text, GLTFState &state);
	Error _parse_glb(const String &p_path, GLTFState &state);
	Error _parse_json(const String &p_path, GLTFState &state);
	Error _parse_buffers(GLTFState &state);
	Error _parse_buffer_views(GLTFState &state);
	Error _parse_accessors(GLTFState &state);

	// What an accessor says, empty after a report. Vertices are stored in steps of four bytes.
	template <typename T, typename N>
	PoolVector<T> _decode_accessor(GLTFState &state, int p_accessor, bool p_for_vertex);
	PoolVector<int> _decode_accessor_as_int(GLTFState &state, int p_accessor, bool p_for_vertex);
	PoolVector<float> _decode_accessor_as_float(GLTFState &state, int p_accessor, bool p_for_vertex);
	PoolVector<Vector2> _decode_accessor_as_vec2(GLTFState &state, int p_accessor, bool p_for_vertex);
	PoolVector<Vector3> _decode_accessor_as_vec3(GLTFState &state, int p_accessor, bool p_for_vertex);
	PoolVector<Color> _decode_accessor_as_color(GLTFState &state, int p_accessor, bool p_for_vertex);
	// Of unit length.
	PoolVector<Quat> _decode_accessor_as_quat(GLTFState &state, int p_accessor, bool p_for_vertex);
	PoolVector<Transform> _decode_accessor_as_xform(GLTFState &state, int p_accessor, bool p_for_vertex);

	// Nodes.
	Error _parse_scenes(GLTFState &state);
	Error _parse_nodes(GLTFState &state);
	// Finds the roots, too.
	void _compute_node_depths(GLTFState &state);
	Error _parse_cameras(GLTFState &state);
	Error _parse_lights(GLTFState &state);

	// What things look like.
	Error _parse_images(GLTFState &state);
	Error _parse_textures(GLTFState &state);
	Error _parse_materials(GLTFState &state);
	Error _parse_meshes(GLTFState &state);
	Error _parse_primitive(GLTFState &state, const Dictionary &p, GLTFMesh::Surface &r_surface);
	Error _parse_target(GLTFState &state, const Dictionary &t, bool p_makes_tangents, GLTFMesh::Surface &r_surface);
	void _create_textures(GLTFState &state);
	Error _create_meshes(GLTFState &state);
	Ref<Texture> _get_texture(const GLTFState &state, int p_texture);
	Error _parse_spec_gloss(const GLTFState &state, const Dictionary &p_extension, const Ref<SpatialMaterial> &p_material);
	void _convert_spec_gloss(const Ref<GLTFSpecGloss> &p_spec_gloss, const Ref<SpatialMaterial> &p_material);

	// Bones.
	Error _parse_skins(GLTFState &state);
	Error _determine_skeletons(GLTFState &state);
	void _reparent_to_fake_joint(GLTFState &state, GLTFSkeleton &skeleton, int p_node);
	Error _create_skeletons(GLTFState &state);
	Error _create_skins(GLTFState &state);
	void _share_duplicate_skins(GLTFState &state);

	// Movement.
	Error _parse_animations(GLTFState &state);
	Error _parse_channel(GLTFState &state, const Dictionary &p_channel, const Array &p_samplers, GLTFAnimation &r_animation);
	void _import_animation(GLTFState &state, AnimationPlayer *ap, int p_index, int p_bake_fps);

	// The tree.
	void _assign_scene_names(GLTFState &state);
	Spatial *_generate_scene(GLTFState &state, int p_bake_fps);
	void _generate_scene_node(GLTFState &state, Node *p_scene_parent, int p_node);
	BoneAttachment *_generate_bone_attachment(GLTFState &state, int p_node);
	Spatial *_generate_mesh_instance(GLTFState &state, int p_node);
	Spatial *_generate_camera(GLTFState &state, int p_node);
	Spatial *_generate_light(GLTFState &state, int p_node);
	void _process_mesh_instances(GLTFState &state);

protected:
	static void _bind_methods() {}

public:
	// For models that come while the game goes on. Most tools write 24 to 30 keys a second.
	static constexpr int KEYS_PER_SECOND = 30;

	uint32_t get_import_flags() const override { return IMPORT_SCENE | IMPORT_ANIMATION; }
	void get_extensions(List<String> *r_extensions) const override;
	// Null after a report. Of the flags, `IMPORT_USE_COMPRESSION` packs the vertices, and 4096 lets skins name their bones.
	Node *import_scene(const String &p_path, uint32_t p_flags, int p_bake_fps, List<String> *r_missing_deps = nullptr,
			Error *r_err = nullptr) override;
	Ref<Animation> import_animation(const String &p_path, uint32_t p_flags, int p_bake_fps) override { return Ref<Animation>(); }

	Error read_document(const String &p_path, uint32_t p_flags, GLTFState &state);
	// Once for each document. `p_bake_fps` is how many keys a second movements get.
	Node *create_scene(GLTFState &state, int p_bake_fps);

	// Moves on by a twentieth of the way that is left, 19 times.
	void set_progress(Range *p_progress);
};
