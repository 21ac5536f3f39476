/*
 * Connects baked light data with the nodes it was made for, by telling the rendering server which
 * lightmap, slice and rectangle an instance uses. set_light_data undoes the old data's assignments
 * before it takes on the new, and notifications repeat both halves as the node enters, leaves,
 * hides or shows. The data's list of node ids is shared, so it is changed only under
 * SharedListsLock.
 */
#include "scene/3d/lights/baked_lightmap.h"

#include "core/engine/os.h"
#include "core/object/shared_lists_lock.h"
#include "scene/tree/scene_tree.h"

BakedLightmap::~BakedLightmap() {
	if (light_data.is_valid()) {
		const SharedListsLock lock;
		light_data->nodes.erase(get_instance_id());
	}
}

void BakedLightmap::set_bounces(int p_bounces) {
	FAIL_IF(p_bounces < 0 || p_bounces > 16);
	bounces = p_bounces;
}

void BakedLightmap::set_bias(float p_bias) {
	FAIL_AS("Condition \"p_bias < 0.00001\" is true.", p_bias < 0.00001f);
	bias = p_bias;
}

void BakedLightmap::set_default_texels_per_unit(float p_texels) { default_texels_per_unit = MAX(p_texels, 0.0f); }

void BakedLightmap::set_max_atlas_size(int p_size) {
	FAIL_IF(p_size < 2048);
	atlas_max_size = p_size;
}

void BakedLightmap::set_capture_cell_size(float p_cell_size) { capture_cell_size = float(MAX(double(p_cell_size), 0.1)); }

void BakedLightmap::set_light_data(const Ref<BakedLightmapData> &p_data) {
	// An own reference, because p_data may refer to a Ref that changes while _clear_lightmaps
	// calls into other nodes.
	const Ref<BakedLightmapData> data = p_data;
	if (light_data.is_valid()) {
		if (is_inside_tree()) {
			// Has to come before light_data is replaced, as it reads the old users from there.
			_clear_lightmaps();
		}
		set_base(RID());
		const SharedListsLock lock;
		light_data->nodes.erase(get_instance_id());
	}
	light_data = data;
	if (light_data.is_valid()) {
		{
			// The inner block releases the lock before _assign_lightmaps, which may run scripts.
			// Setting the same data again erased the id first, so it is still listed once.
			const SharedListsLock lock;
			light_data->nodes.push_back(get_instance_id());
		}
		set_base(light_data->get_rid());
		if (is_inside_tree()) {
			_assign_lightmaps();
		}
	}
}

// Of a node that draws several meshes. Empty when it has no such instance.
static RID get_bake_mesh_instance(Node *p_node, int p_index) {
	// Called by name, so it works for any class that offers such a method.
	return p_node ? RID(p_node->call("get_bake_mesh_instance", p_index)) : RID();
}

// Returns whether the node has the instance that was baked.
bool BakedLightmap::_assign_lightmap(int p_user, Node *p_node) {
	const Ref<Resource> lightmap = light_data->get_user_lightmap(p_user);
	const int slice = light_data->get_user_lightmap_slice(p_user);
	const Rect2 rect = light_data->get_user_lightmap_uv_rect(p_user);
	const int index = light_data->get_user_instance(p_user);
	const VisualInstance *vi = Object::cast_to<VisualInstance>(p_node);
	// An index of 0 or more picks one of the node's several meshes; a negative one means the node
	// itself, which then has to be a VisualInstance.
	const RID instance = index >= 0 ? get_bake_mesh_instance(p_node, index) : vi ? vi->get_instance() : RID();
	if (instance.is_null() || lightmap.is_null()) {
		return false;
	}
	VisualServer::get_singleton()->instance_set_use_lightmap(instance, get_instance(), lightmap->get_rid(), slice, rect);
	return true;
}

void BakedLightmap::_assign_lightmaps() {
	FAIL_IF(!light_data.is_valid());
	if (!is_visible()) {
		return;
	}
	bool is_atlas_on_gles2 = false;
	// A script that is asked for an instance may take the data away.
	const Ref<BakedLightmapData> data = light_data;
	// Stops as soon as light_data is another object, since the remaining users belong to data that
	// is no longer shown.
	for (int i = 0; i < data->get_user_count() && light_data == data; ++i) {
		const Ref<Resource> lightmap = data->get_user_lightmap(i);
		CONTINUE_IF(!lightmap.is_valid());
		CONTINUE_IF(!Object::cast_to<Texture>(lightmap.ptr()) && !Object::cast_to<TextureLayered>(lightmap.ptr()));
		const int slice = data->get_user_lightmap_slice(i);
		Node *node = get_node(data->get_user_path(i));
		if (data->get_user_instance(i) < 0) {
			const VisualInstance *vi = Object::cast_to<VisualInstance>(node);
			CONTINUE_IF(!vi);
		}
		if (_assign_lightmap(i, node) && slice != -1 && OS::get_singleton()->get_current_video_driver() == OS::VIDEO_DRIVER_GLES2) {
			is_atlas_on_gles2 = true;
		}
	}
	// Reported once after the loop rather than for each user that has a slice.
	if (is_atlas_on_gles2) {
		PRINT_ERROR("GLES2 doesn't support layered textures, so lightmap atlassing is not supported. Please re-bake the lightmap or "
					"switch to GLES3.");
	}
}

// Doesn't ask for visibility, unlike _assign_lightmaps, because it is also called just after the
// node was hidden.
void BakedLightmap::_clear_lightmaps() {
	FAIL_IF(!light_data.is_valid());
	const Ref<BakedLightmapData> data = light_data;
	for (int i = 0; i < data->get_user_count() && light_data == data; ++i) {
		Node *node = get_node(data->get_user_path(i));
		RID instance;
		if (const int index = data->get_user_instance(i); index >= 0) {
			instance = get_bake_mesh_instance(node, index);
			if (!instance.is_valid()) {
				continue;
			}
		} else {
			const VisualInstance *vi = Object::cast_to<VisualInstance>(node);
			CONTINUE_IF(!vi);
			instance = vi->get_instance();
		}
		// An empty RID with slice -1 and the full rectangle takes the lightmap off the instance.
		VisualServer::get_singleton()->instance_set_use_lightmap(instance, get_instance(), RID(), -1, Rect2(0, 0, 1, 1));
	}
}

void BakedLightmap::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_READY:
			if (light_data.is_valid()) {
				_assign_lightmaps();
			}
			// Makes READY come again at the next entry into a tree; without it, lightmaps cleared
			// on exit would not return.
			request_ready();
			break;
		case NOTIFICATION_ENTER_TREE:
			if (!is_inside_tree()) {
				break;
			}
			for (const auto &[signal, method] :
					{ std::pair("node_added", "_hvk_any_node_added"), std::pair("node_renamed", "_hvk_any_node_renamed") }) {
				// Leaving the tree doesn't disconnect these, so coming back to the same tree would
				// otherwise connect them twice.
				if (!get_tree()->is_connected(signal, this, method)) {
					get_tree()->connect(signal, this, method);
				}
			}
			break;
		case NOTIFICATION_EXIT_TREE:
			if (light_data.is_valid()) {
				_clear_lightmaps();
			}
			break;
		case NOTIFICATION_VISIBILITY_CHANGED:
			if (light_data.is_valid()) {
				if (is_visible()) {
					_assign_lightmaps();
				} else {
					_clear_lightmaps();
				}
			}
			break;
	}
}
