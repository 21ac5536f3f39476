// What is shared of a scene, and how it travels.

#include "core/engine/os.h"
#include "core/resources/named_resource.h"
#include "modules/visual_script/task_flow/shared_scene_message.h"
#include "scene/2d/node_2d.h"
#include "scene/3d/drawing/mesh_instance.h"
#include "scene/gui/controls/control.h"
#include "scene/textures/texture.h"

using SharedScene = HVKVisualScriptNodeInstanceCustomMultiPlayer;

// The sizes are compared first, so the loops below may index the other's colours, and looking up
// paths one way is enough: with equal counts, a surface that only the other has means that one of
// ours is missing there. {0: a} and {1: a} have the same size, but surface 0 isn't found, so they
// differ.
bool SharedScene::SyncDataInfo::operator==(const SyncDataInfo &p_other) const {
	if (transform != p_other.transform || transform_2d != p_other.transform_2d || visible != p_other.visible ||
			albedo_colors.size() != p_other.albedo_colors.size() || albedo_texture_paths.size() != p_other.albedo_texture_paths.size()) {
		return false;
	}
	for (int i = 0; i < albedo_colors.size(); ++i) {
		if (albedo_colors[i] != p_other.albedo_colors[i]) {
			return false;
		}
	}
	for (const auto &[surface, path] : albedo_texture_paths) {
		const auto *other = p_other.albedo_texture_paths.find(surface);
		if (!other || other->value() != path) {
			return false;
		}
	}
	return true;
}

// What a flag leaves out keeps a fixed value here (identity, visible, no colours, no paths), so a
// change in it never makes two snapshots differ. A Spatial gives its global transform and so
// changes when a parent moves; a CanvasItem gives the one relative to its parent and doesn't.
SharedScene::SyncDataInfo SharedScene::_take_snapshot(const Node *p_node) {
	SyncDataInfo info;
	const bool has_transform = p_node->hvk_get_multiplayer_sync_transform_enable();
	const bool has_visible = p_node->hvk_get_multiplayer_sync_visible_enable();
	if (const Spatial *spatial = Object::cast_to<Spatial>(p_node)) {
		info.transform = has_transform ? spatial->get_global_transform() : Transform();
		info.visible = !has_visible || spatial->is_visible();
	} else if (const CanvasItem *item = Object::cast_to<CanvasItem>(p_node)) {
		info.transform_2d = has_transform ? item->get_transform() : Transform2D();
		info.visible = !has_visible || item->is_visible();
	}
	const MeshInstance *mesh_instance = Object::cast_to<MeshInstance>(p_node);
	for (int i = 0; mesh_instance && i < mesh_instance->get_surface_material_count(); ++i) {
		const Ref<SpatialMaterial> material = mesh_instance->get_surface_material(i);
		if (material.is_null()) {
			continue;
		}
		// The index in the list has to be the surface. With materials on surfaces 0 and 2 only,
		// the list has one colour when i is 2, so one white goes in before the colour of surface
		// 2. Nothing is added after the last material, so the list may be shorter than the number
		// of surfaces.
		if (p_node->hvk_get_multiplayer_sync_albedo_enable()) {
			// Receivers count the surfaces that have no such material, too.
			while (info.albedo_colors.size() < i) {
				info.albedo_colors.push_back(Color(1, 1, 1));
			}
			info.albedo_colors.push_back(material->get_albedo());
		}
		const Ref<Texture> texture = material->get_texture(SpatialMaterial::TEXTURE_ALBEDO);
		if (texture.is_valid() && p_node->hvk_get_multiplayer_sync_albedo_tex_enable()) {
			// An empty path is noted as well: the receiver removes its texture when the surface is
			// missing from the map, but leaves it alone when the path is empty.
			info.albedo_texture_paths[i] = texture->get_path();
		}
	}
	return info;
}

// Nodes that are new are only remembered: the other machines have them, too.
void SharedScene::_collect_changes(const Node *p_node, Vector<SyncEntry> &r_changes) {
	if (p_node->hvk_get_multiplayer_sync_enable()) {
		const SyncDataInfo info = _take_snapshot(p_node);
		auto *known = synced_nodes.find(p_node->get_instance_id());
		if (!known) {
			synced_nodes[p_node->get_instance_id()] = info;
		} else if (!(known->value() == info)) {
			// Remembered at once, so that the next pass reports only what changes after this one.
			known->value() = info;
			r_changes.push_back({ p_node->get_instance_id(), p_node->get_name(), info });
		}
	}
	// Children are visited even if their parent takes no part. They also come after it in the
	// list: applied in this order, a parent's global transform moves its children along first, and
	// their own entries then put them in place.
	for (int i = 0; i < p_node->get_child_count(); ++i) {
		_collect_changes(p_node->get_child(i), r_changes);
	}
}

static void apply_albedo_texture(SpatialMaterial &r_material, const String *p_path) {
	const Ref<Texture> texture = r_material.get_texture(SpatialMaterial::TEXTURE_ALBEDO);
	// No path means that the sender has no texture on this surface, so the one here goes, too.
	if (!p_path) {
		if (texture.is_valid()) {
			r_material.set_texture(SpatialMaterial::TEXTURE_ALBEDO, Ref<Texture>());
		}
		return;
	}
	// The sender may name files of the project and nothing else.
	if ((texture.is_valid() && texture->get_path() == *p_path) || !p_path->begins_with("res://") || p_path->find("..") >= 0) {
		return;
	}
	// If nothing can be loaded, the texture that was there stays.
	const Ref<Texture> other = NamedResource::load(*p_path, "Texture");
	if (other.is_valid()) {
		r_material.set_texture(SpatialMaterial::TEXTURE_ALBEDO, other);
	}
}

void SharedScene::_apply_materials(const NodeLink<Node> &p_node, const SyncDataInfo &p_info) {
	const MeshInstance *mesh_instance = Object::cast_to<MeshInstance>(p_node.get());
	if (!mesh_instance) {
		return;
	}
	// The surfaces counted are those of this machine, so entries for surfaces that it doesn't have
	// are ignored. A surface past the end of the colours keeps its own.
	for (int i = 0; i < mesh_instance->get_surface_material_count(); ++i) {
		const Ref<SpatialMaterial> material = mesh_instance->get_surface_material(i);
		if (material.is_null()) {
			continue;
		}
		if (mesh_instance->hvk_get_multiplayer_sync_albedo_tex_enable()) {
			const auto *path = p_info.albedo_texture_paths.find(i);
			apply_albedo_texture(*material, path ? &path->value() : nullptr);
		}
		if (mesh_instance->hvk_get_multiplayer_sync_albedo_enable() && i < p_info.albedo_colors.size()) {
			material->set_albedo(p_info.albedo_colors[i]);
		}
	}
}

// The node turns and grows around its pivot.
template <typename T>
static void apply_2d(T *p_node, const Transform2D &p_transform, const Vector2 &p_pivot) {
	p_node->set_scale(p_transform.get_scale());
	// The transform maps the pivot to position + pivot, whatever the turn and scale, so taking the
	// pivot off again leaves the position. With position (10, 20) and pivot (5, 5), xform gives
	// (15, 25) and the result is (10, 20). With a zero pivot it is just the origin.
	p_node->set_position(p_transform.xform(p_pivot) - p_pivot);
	p_node->set_rotation(p_transform.get_rotation());
}

void SharedScene::_apply(const SyncEntry &p_entry) {
	const NodeLink<Node> link = Object::cast_to<Node>(ObjectDB::get_instance(p_entry.id));
	Node *node = link.get();
	// The id alone could belong to any other object here, so the name must match, too, and
	// _collect_changes must have met the node before. An entry that fails is logged and skipped.
	if (!node || !synced_nodes.has(p_entry.id) || String(node->get_name()) != p_entry.name || !node->is_inside_tree() ||
			!node->hvk_get_multiplayer_sync_enable()) {
		OS::get_singleton()->print("server sync data failed, not found matched node, id[%lld], name[%s]\n", (long long)p_entry.id,
				p_entry.name.utf8().get_data());
		return;
	}
	const SyncDataInfo &info = p_entry.info;
	const bool has_transform = node->hvk_get_multiplayer_sync_transform_enable();
	const bool has_visible = node->hvk_get_multiplayer_sync_visible_enable();
	// Whoever hears of the change may free the node.
	if (Spatial *spatial = Object::cast_to<Spatial>(node)) {
		if (has_transform) {
			spatial->set_global_transform(info.transform);
		}
		if (has_visible && link) {
			spatial->set_visible(info.visible);
		}
	} else if (CanvasItem *item = Object::cast_to<CanvasItem>(node)) {
		if (has_visible) {
			item->set_visible(info.visible);
		}
		// Both casts start from the link again: if the change of visibility freed the node, they
		// give null and nothing more is set.
		if (Control *control = has_transform ? Object::cast_to<Control>(link.get()) : nullptr) {
			apply_2d(control, info.transform_2d, control->get_pivot_offset());
		} else if (Node2D *node_2d = has_transform ? Object::cast_to<Node2D>(link.get()) : nullptr) {
			apply_2d(node_2d, info.transform_2d, Vector2());
		}
	}
	_apply_materials(link, info);
	// What came from another machine isn't sent back.
	if (link && link.get()->is_inside_tree()) {
		// Taken from the node rather than copied from the message: local flags, setters or a
		// texture that wasn't loaded may leave it different from what was sent, and
		// _collect_changes would report that difference as a change made here. Global transforms
		// need the tree, hence the check.
		synced_nodes[p_entry.id] = _take_snapshot(link.get());
	}
}

// Messages

Array SharedScene::_write_sync(MessageKind p_kind, const Vector<SyncEntry> &p_entries) {
	// Values have no labels, so _read_sync must take them in just this order. An entry with one
	// colour and one texture takes 6 + 1 + 1 + 2 = 10 values, which makes 12 with the kind and the
	// count.
	Array message{ int(p_kind), p_entries.size() };
	for (const SyncEntry &entry : p_entries) {
		const SyncDataInfo &info = entry.info;
		for (const Variant &value : { Variant(int64_t(entry.id)), Variant(entry.name), Variant(info.transform), Variant(info.transform_2d),
					 Variant(info.visible), Variant(info.albedo_colors.size()) }) {
			message.push_back(value);
		}
		for (const Color &color : info.albedo_colors) {
			message.push_back(color);
		}
		message.push_back(info.albedo_texture_paths.size());
		for (const auto &[surface, path] : info.albedo_texture_paths) {
			message.push_back(surface);
			message.push_back(path);
		}
	}
	return message;
}

// The reader must be past the kind already. A count that isn't a number is taken as 0, and one
// that is too large ends with the message.
Vector<SharedScene::SyncEntry> SharedScene::_read_sync(MessageReader &r_reader) {
	Vector<SyncEntry> entries;
	for (int64_t i = r_reader.read_number(0); i > 0 && !r_reader.is_at_end(); --i) {
		SyncEntry entry;
		SyncDataInfo &info = entry.info;
		int64_t id = 0;
		bool is_valid = r_reader.read(Variant::INT, id);
		// The read stands left of && so that it happens even after a failure; otherwise the
		// position would stay behind and the later fields would be read from the wrong places.
		is_valid = r_reader.read(Variant::STRING, entry.name) && is_valid;
		is_valid = r_reader.read(Variant::TRANSFORM, info.transform) && is_valid;
		is_valid = r_reader.read(Variant::TRANSFORM2D, info.transform_2d) && is_valid;
		is_valid = r_reader.read(Variant::BOOL, info.visible) && is_valid;
		entry.id = id;
		for (int64_t n = r_reader.read_number(0); n > 0 && !r_reader.is_at_end(); --n) {
			Color color;
			if (r_reader.read(Variant::COLOR, color)) {
				info.albedo_colors.push_back(color);
			}
		}
		for (int64_t m = r_reader.read_number(0); m > 0 && !r_reader.is_at_end(); --m) {
			const int64_t surface = r_reader.read_number(-1);
			String path;
			// The path is read before the surface is checked, again to keep the position right.
			// The upper limit lets the number fit into the int key.
			if (r_reader.read(Variant::STRING, path) && surface >= 0 && surface <= INT32_MAX) {
				info.albedo_texture_paths[int(surface)] = path;
			}
		}
		// Dropped only now, when all its values have been passed, so that the next entry begins
		// where it should.
		if (is_valid) {
			entries.push_back(entry);
		}
	}
	return entries;
}
