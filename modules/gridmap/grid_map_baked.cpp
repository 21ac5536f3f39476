/*
 * Merges the cells of an octant into one mesh in the map's own space and keeps the results, with
 * an instance for each, in `baked_meshes`. Whether that vector is empty decides if
 * `_octant_update` builds multimeshes, so baking and clearing both end by marking all octants
 * dirty.
 */
#include "modules/gridmap/grid_map.h"
#include "scene/meshes/surface_tool.h"

void GridMap::_add_baked_mesh(const Ref<Mesh> &p_mesh) {
	VisualServer *visual = VisualServer::get_singleton();
	const RID instance = visual->instance_create();
	visual->instance_set_base(instance, p_mesh->get_rid());
	visual->instance_attach_object_instance_id(instance, get_instance_id());
	// Outside a world the instance stays without a scenario until `_enter_world` places it.
	if (is_inside_world()) {
		_place_instance(instance);
		visual->instance_set_visible(instance, is_visible_in_tree());
	}
	baked_meshes.push_back({ p_mesh, instance });
}

void GridMap::_free_baked_meshes() {
	for (const BakedMesh &baked : baked_meshes) {
		VisualServer::get_singleton()->free(baked.instance);
	}
	baked_meshes.clear();
}

void GridMap::clear_baked_meshes() {
	_free_baked_meshes();
	_mark_all_dirty();
}

void GridMap::make_baked_meshes(bool p_gen_lightmap_uv, float p_lightmap_uv_texel_size) {
	for (const auto &[octant_key, octant] : octant_map) {
		struct Surface {
			Ref<Material> material;
			Ref<SurfaceTool> tool;
		};
		// By the material that came first.
		Vector<Surface> surfaces;
		bool has_mesh = false;
		for (const IndexKey &key : octant.cells) {
			const Cell &cell = cell_map[key];
			const Ref<Mesh> mesh = _get_cell_mesh(cell);
			has_mesh |= mesh.is_valid();
			for (int i = 0; mesh.is_valid() && i < mesh->get_surface_count(); ++i) {
				if (mesh->surface_get_primitive_type(i) != Mesh::PRIMITIVE_TRIANGLES) {
					continue;
				}
				const Ref<Material> material = mesh->surface_get_material(i);
				int place = 0;
				// Surfaces with the same material share one tool: a mesh with materials A and B
				// and another with B and A give two surfaces, not four.
				while (place < surfaces.size() && surfaces[place].material != material) {
					++place;
				}
				if (place == surfaces.size()) {
					const Ref<SurfaceTool> tool(memnew(SurfaceTool));
					tool->begin(Mesh::PRIMITIVE_TRIANGLES);
					tool->set_material(material);
					surfaces.push_back({ material, tool });
				}
				surfaces[place].tool->append_from(mesh, i, _get_cell_transform(key, cell));
			}
		}
		// Octants without a mesh add no entry, so an index into `baked_meshes` does not count
		// octants.
		if (!has_mesh) {
			continue;
		}
		const Ref<ArrayMesh> baked(memnew(ArrayMesh));
		for (const Surface &surface : surfaces) {
			surface.tool->commit(baked);
		}
		_add_baked_mesh(baked);
		if (p_gen_lightmap_uv) {
			baked->lightmap_unwrap(is_inside_tree() ? get_global_transform() : get_transform(), p_lightmap_uv_texel_size);
		}
	}
	_mark_all_dirty();
}

Array GridMap::get_bake_meshes() {
	Array meshes;
	if (!use_in_baked_light) {
		return meshes;
	}
	if (baked_meshes.empty()) {
		make_baked_meshes(true);
	}
	for (const BakedMesh &baked : baked_meshes) {
		meshes.push_back(baked.mesh);
		// The cells' transforms are already in the vertices, hence the identity.
		meshes.push_back(Transform());
	}
	return meshes;
}

RID GridMap::get_bake_mesh_instance(int p_idx) const {
	// Index 1 belongs to the mesh at place 2 in the array of `get_bake_meshes`, as transforms
	// stand between the meshes.
	FAIL_INDEX_V(p_idx, baked_meshes.size(), RID());
	return baked_meshes[p_idx].instance;
}
