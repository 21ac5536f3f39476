// What one glTF import knows: the document's lists, digested, and later what was made of them. Indices between the lists are those of
// the document; -1 is none.
//
// `CustomEditorSceneImporterGLTF` fills it in two halves. The first one reads the files and may run on any thread: it makes neither
// nodes nor anything that the rendering server keeps. The second one makes those, on the thread of the scene tree.
#pragma once

#include "core/containers/hash_map.h"
#include "core/containers/local_vector.h"
#include "core/containers/map.h"
#include "core/image/image.h"
#include "core/math/transform.h"
#include "scene/3d/skeletons/skin.h"
#include "scene/materials/material.h"
#include "scene/meshes/array_mesh.h"
#include "scene/textures/texture.h"

class MeshInstance;
class Skeleton;

struct GLTFNode {
	int parent = -1;
	// 0 for a root.
	int depth = -1;
	Transform xform;
	// A bone's name once there are skeletons.
	String name;
	int mesh = -1;
	int camera = -1;
	int skin = -1;
	int light = -1;
	// Of a bone: its skeleton, and its number there.
	int skeleton = -1;
	int bone = -1;
	bool joint = false;
	// The defaults when the document has a matrix.
	Vector3 translation;
	Quat rotation;
	Vector3 scale{ 1, 1, 1 };
	LocalVector<int> children;
	// What shows the mesh. Its place in the scene is another one when bones bend it.
	MeshInstance *mesh_instance = nullptr;
	// The bone that took this node's place in a skeleton, and is its parent now.
	int fake_joint = -1;
	// Of a bone: the child that has its mesh, camera or light.
	int shown_by = -1;
};

struct GLTFBufferView {
	int buffer = -1;
	int byte_offset = 0;
	int byte_length = 0;
	// 0: the elements lie side by side.
	int byte_stride = 0;
	// Holds indices rather than vertices.
	bool indices = false;
};

enum GLTFAccessorType : int {
	TYPE_SCALAR,
	TYPE_VEC2,
	TYPE_VEC3,
	TYPE_VEC4,
	TYPE_MAT2,
	TYPE_MAT3,
	TYPE_MAT4,
};

struct GLTFAccessor {
	// -1 when all elements are zero, but for those that are replaced.
	int buffer_view = -1;
	int byte_offset = 0;
	int component_type = 0;
	bool normalized = false;
	int count = 0;
	GLTFAccessorType type = TYPE_SCALAR;
	// Elements that are replaced.
	int sparse_count = 0;
	int sparse_indices_buffer_view = 0;
	int sparse_indices_byte_offset = 0;
	int sparse_indices_component_type = 0;
	int sparse_values_buffer_view = 0;
	int sparse_values_byte_offset = 0;
};

struct GLTFTexture {
	int source_image = -1;
};

struct GLTFMesh {
	// Waits for the mesh to be made.
	struct Surface {
		Mesh::PrimitiveType primitive = Mesh::PRIMITIVE_TRIANGLES;
		Array arrays;
		// The last vertices aren't in the file: they are copies of these, which are.
		LocalVector<int> copied_vertices;
		// Arrays for each blend shape.
		Array blend_shapes;
		int material = -1;
	};
	LocalVector<Surface> surfaces;
	bool has_targets = false;
	Vector<String> blend_shape_names;

	// One for each blend shape.
	Vector<float> blend_weights;
	Ref<ArrayMesh> mesh;
};

struct GLTFCamera {
	bool perspective = true;
	// Degrees, or units from top to bottom.
	float fov_or_size = 10;
	float zfar = 500;
	float znear = 0.1f;
};

struct GLTFLight {
	Color color{ 1, 1, 1, 1 };
	float intensity = 1;
	// "directional", "point" or "spot".
	String type;
	float range = INFINITY;
	// Radians, from the middle of the cone.
	float inner_cone_angle = 0;
	float outer_cone_angle = float(Math_PI / 4);
};

struct GLTFSkin {
	// Vertices name bones by their place in this list.
	Vector<int> declared_joints;
	// One for each of them, or none.
	PoolVector<Transform> inverse_binds;
	// The declared joints with the joints of other skins between them, and the other nodes that lie there.
	LocalVector<int> joints;
	LocalVector<int> non_joints;
	// Joints without a parent in the skin, ascending: siblings.
	LocalVector<int> roots;
	int skeleton = -1;
	// Shared by skins that are equal.
	Ref<Skin> skin_resource;
};

// Hands out names that are taken only once: "Node", "Node 2", "Node 3".
class GLTFNames {
	// With the number to try for the next one of that name.
	HashMap<String, int> next_numbers;

public:
	bool has(const String &p_name) const { return next_numbers.has(p_name); }
	String take(const String &p_name, const char *p_separator) {
		String name = p_name;
		if (const int *next_number = next_numbers.getptr(p_name)) {
			int number = *next_number;
			do {
				name = p_name + p_separator + itos(number++);
			} while (has(name));
			next_numbers.set(p_name, number);
		}
		next_numbers.set(name, 2);
		return name;
	}
};

struct GLTFSkeleton {
	LocalVector<int> joints;
	// Siblings, ascending.
	LocalVector<int> roots;
	// Owned until the scene is finished.
	Skeleton *skeleton_node = nullptr;
	GLTFNames bone_names;
};

struct GLTFAnimation {
	enum Interpolation : int {
		INTERP_LINEAR,
		INTERP_STEP,
		// A value before the first key, and one behind the last.
		INTERP_CATMULLROMSPLINE,
		// For each key: the tangent that leads there, the value, the tangent that leads away.
		INTERP_CUBIC_SPLINE,
	};

	// Without times there is nothing.
	template <typename T>
	struct Channel {
		Interpolation interpolation = INTERP_LINEAR;
		// Seconds.
		LocalVector<float> times;
		LocalVector<T> values;
	};
	struct Track {
		Channel<Vector3> translation_track;
		Channel<Quat> rotation_track;
		Channel<Vector3> scale_track;
		// One for each blend shape of the node's mesh.
		LocalVector<Channel<float>> weight_tracks;
	};

	bool loop = false;
	// Empty when it gets one later.
	String name;
	// By node.
	Map<int, Track> tracks;
};

struct GLTFState {
	// Where everything that the document names must lie.
	String base_path;
	Dictionary json;
	int major_version = 0;
	int minor_version = 0;
	uint32_t import_flags = 0;
	bool use_named_skin_binds = false;
	// Of a file that brings its first buffer itself.
	Vector<uint8_t> glb_data;

	Vector<Vector<uint8_t>> buffers;
	LocalVector<GLTFBufferView> buffer_views;
	LocalVector<GLTFAccessor> accessors;
	// Owned.
	LocalVector<GLTFNode *> nodes;
	// All nodes without a parent, ascending.
	Vector<int> root_nodes;
	String scene_name;
	// Decoded, and what was made of them.
	Vector<Ref<Image>> pictures;
	Vector<Ref<Texture>> images;
	LocalVector<GLTFTexture> textures;
	Vector<Ref<Material>> materials;
	LocalVector<GLTFMesh> meshes;
	LocalVector<GLTFSkin> skins;
	LocalVector<GLTFSkeleton> skeletons;
	LocalVector<GLTFCamera> cameras;
	LocalVector<GLTFLight> lights;
	LocalVector<GLTFAnimation> animations;

	GLTFNames unique_names;
	GLTFNames unique_animation_names;
	// What moves with each node; for bones that is their skeleton.
	Map<int, Node *> scene_nodes;
	// Nodes whose meshes are bent by bones, and where they would hang without.
	Map<int, Node *> skinned_nodes;

	// A small file can name the same data again and again. Whatever grows with it is taken from here, in bytes.
	int64_t bytes_left = int64_t(4) << 30;
	// False when these are too many.
	bool take_bytes(int64_t p_bytes) {
		bytes_left = p_bytes > bytes_left ? -1 : bytes_left - p_bytes;
		return bytes_left >= 0;
	}

	GLTFState() = default;
	~GLTFState();
	GLTFState(const GLTFState &) = delete;
	GLTFState &operator=(const GLTFState &) = delete;

	// The entry as a T, or the default when there is none.
	template <typename T>
	static T get(const Dictionary &p_dictionary, const char *p_key, const T &p_default = T()) {
		const Variant *value = p_dictionary.getptr(p_key);
		return value ? T(*value) : p_default;
	}
};
