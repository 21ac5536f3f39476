// Fills the render list: an element for each surface in sight and each of its materials, with all that decides how it is drawn in one
// number.
#include "core/containers/sort_array.h"
#include "drivers/gles3/rasterizer_scene_gles3.h"
#include "servers/visual/visual_server_globals.h"

#include <bit>

using RenderList = RasterizerSceneGLES3::RenderList;

// A number that grows with the distance.
static uint32_t _get_depth_bits(float p_depth) {
	const uint32_t bits = std::bit_cast<uint32_t>(p_depth);
	return bits & 0x80000000 ? ~bits : bits | 0x80000000;
}

void RenderList::sort_by_key() {
	for (int i = 0; i < element_count; ++i) {
		elements[i].key = base_elements[elements[i].index].sort_key;
	}
	SortArray<Order>().sort(elements.ptr(), element_count);
}

void RenderList::sort_by_depth() {
	for (int i = 0; i < element_count; ++i) {
		elements[i].key = _get_depth_bits(base_elements[elements[i].index].instance->depth);
	}
	SortArray<Order>().sort(elements.ptr(), element_count);
}

void RenderList::sort_alpha_by_reverse_depth_and_priority() {
	Order *alpha_elements = get_alpha_elements();
	for (int i = 0; i < alpha_element_count; ++i) {
		const Element &element = base_elements[alpha_elements[i].index];
		const uint64_t priority = element.sort_key >> SortKey::PRIORITY_SHIFT;
		alpha_elements[i].key = priority << 32 | ~_get_depth_bits(element.instance->depth);
	}
	SortArray<Order>().sort(alpha_elements, alpha_element_count);
}

void RasterizerSceneGLES3::_fill_render_list(InstanceBase **p_instances, int p_count, bool p_depth_pass, bool p_shadow_pass) {
	current_material_index = 0;
	current_geometry_index = 0;
	state.used_sss = false;
	state.used_screen_texture = false;
	state.used_depth_texture = false;

	const auto add_surfaces = [&](const Storage::Mesh *p_mesh, const InstanceBase *p_instance, Storage::Instantiable *p_owner) {
		for (Storage::Geometry *surface : p_mesh->surfaces) {
			_add_geometry(surface, p_instance, p_owner, -1, p_depth_pass, p_shadow_pass);
		}
	};
	for (int i = 0; i < p_count; ++i) {
		const InstanceBase *instance = p_instances[i];
		switch (instance->base_type) {
			case VisualServer::INSTANCE_MESH: {
				const Storage::Mesh *mesh = storage->get_mesh(instance->base);
				CONTINUE_IF(!mesh);
				for (int j = 0; j < mesh->surfaces.size(); ++j) {
					const bool has_material = j < instance->materials.size() && instance->materials[j].is_valid();
					_add_geometry(mesh->surfaces[j], instance, nullptr, has_material ? j : -1, p_depth_pass, p_shadow_pass);
				}
				break;
			}
			case VisualServer::INSTANCE_MULTIMESH: {
				Storage::MultiMesh *multi_mesh = storage->get_multimesh(instance->base);
				CONTINUE_IF(!multi_mesh);
				if (multi_mesh->size > 0 && multi_mesh->visible_instances != 0 && multi_mesh->mesh.is_valid()) {
					if (const Storage::Mesh *mesh = storage->get_mesh(multi_mesh->mesh)) {
						add_surfaces(mesh, instance, multi_mesh);
					}
				}
				break;
			}
			case VisualServer::INSTANCE_IMMEDIATE: {
				Storage::Immediate *immediate = storage->get_immediate(instance->base);
				CONTINUE_IF(!immediate);
				_add_geometry(immediate, instance, nullptr, -1, p_depth_pass, p_shadow_pass);
				break;
			}
			case VisualServer::INSTANCE_PARTICLES: {
				Storage::Particles *particles = storage->get_particles(instance->base);
				CONTINUE_IF(!particles);
				for (const RID &draw_pass : particles->draw_passes) {
					if (const Storage::Mesh *mesh = storage->get_mesh(draw_pass)) {
						add_surfaces(mesh, instance, particles);
					}
				}
				break;
			}
			default: break;
		}
	}
}

// Null when it can't be drawn with.
static RasterizerSceneGLES3::Material *_get_drawable(RasterizerStorageGLES3 *p_storage, const RID &p_material) {
	RasterizerSceneGLES3::Material *material = p_storage->get_material(p_material);
	return material && material->shader_record && material->shader_record->valid ? material : nullptr;
}

void RasterizerSceneGLES3::_add_geometry(Storage::Geometry *p_geometry, const InstanceBase *p_instance, Storage::Instantiable *p_owner,
		int p_material, bool p_depth_pass, bool p_shadow_pass) {
	RID source = p_instance->material_override;
	if (source.is_null()) {
		source = p_material >= 0 ? p_instance->materials[p_material] : p_geometry->material;
	}
	if (state.debug_draw == VisualServer::VIEWPORT_DEBUG_DRAW_OVERDRAW) {
		source = default_overdraw_material.material;
	}
	Material *m = _get_drawable(storage, source);
	if (!m) {
		m = _get_drawable(storage, default_material.material);
	}
	FAIL_IF(!m);

	// A chain that leads back to itself has an end too.
	constexpr int MAX_PASSES = 256;
	for (int i = 0; m && i < MAX_PASSES; ++i) {
		_add_element(p_geometry, p_instance, p_owner, m, p_depth_pass, p_shadow_pass);
		m = _get_drawable(storage, m->next_pass);
	}
	if (p_instance->outline) {
		if (Material *outline = _get_drawable(storage, p_instance->additional_material)) {
			_add_element(p_geometry, p_instance, p_owner, outline, p_depth_pass, p_shadow_pass);
		}
	}
}

void RasterizerSceneGLES3::_add_element(Storage::Geometry *p_geometry, const InstanceBase *p_instance, Storage::Instantiable *p_owner,
		Material *p_material, bool p_depth_pass, bool p_shadow_pass) {
	const Shader::Spatial &spatial = p_material->shader_record->spatial;
	const bool has_base_alpha =
			(spatial.uses_alpha && !spatial.uses_alpha_scissor) || spatial.uses_screen_texture || spatial.uses_depth_texture;
	const bool has_blend_alpha = spatial.blend_mode != Shader::Spatial::BLEND_MODE_MIX;
	bool has_alpha = has_base_alpha || has_blend_alpha;
	const bool has_prepass = spatial.depth_draw_mode == Shader::Spatial::DEPTH_DRAW_ALPHA_PREPASS;

	bool no_cull = spatial.cull_mode == Shader::Spatial::CULL_MODE_DISABLED;
	bool mirror = !no_cull && p_instance->mirror != (spatial.cull_mode == Shader::Spatial::CULL_MODE_FRONT);
	state.used_sss |= spatial.uses_sss;
	state.used_screen_texture |= spatial.uses_screen_texture;
	state.used_depth_texture |= spatial.uses_depth_texture;

	Material *material = p_material;
	if (p_depth_pass) {
		const bool casts_shadows = p_instance->cast_shadows != VisualServer::SHADOW_CASTING_SETTING_OFF;
		if (has_blend_alpha || spatial.uses_depth_texture || ((has_base_alpha || !casts_shadows) && !has_prepass) ||
				spatial.depth_draw_mode == Shader::Spatial::DEPTH_DRAW_NEVER || spatial.depth_test_disabled) {
			return;
		}
		if (!spatial.uses_alpha_scissor && !spatial.writes_modelview_or_projection && !spatial.writes_vertex && !spatial.uses_discard &&
				!has_prepass) {
			// All that matters is where it is: thousands of surfaces can share a program.
			const bool is_two_sided = p_instance->cast_shadows == VisualServer::SHADOW_CASTING_SETTING_DOUBLE_SIDED;
			const bool is_world = !p_shadow_pass && spatial.world_vertex_coords;
			const DefaultMaterial &generic = is_two_sided ? (is_world ? default_worldcoord_material_twosided : default_material_twosided)
														  : (is_world ? default_worldcoord_material : default_material);
			material = storage->get_material(generic.material);
			if (is_two_sided) {
				no_cull = true;
				mirror = false;
			}
		}
		has_alpha = false;
	}

	if (render_list.element_count + render_list.alpha_element_count >= render_list.max_elements) {
		return;
	}
	if (p_geometry->last_pass != render_pass) {
		p_geometry->last_pass = render_pass;
		p_geometry->index = current_geometry_index++;
	}
	if (material->last_pass != render_pass) {
		material->last_pass = render_pass;
		material->pass_index = current_material_index++;
	}

	uint64_t key = uint64_t(p_geometry->index) << SortKey::GEOMETRY_INDEX_SHIFT |
			uint64_t(p_instance->base_type) << SortKey::GEOMETRY_TYPE_SHIFT |
			uint64_t(material->pass_index) << SortKey::MATERIAL_INDEX_SHIFT |
			uint64_t(p_instance->depth_layer & 15) << SortKey::DEPTH_LAYER_SHIFT;
	const auto set = [&key](bool p_condition, uint64_t p_bit) { key |= p_condition ? p_bit : 0; };
	if (first_directional_light) {
		const Storage::Light *light = first_directional_light->light_ptr;
		set(!(light->cull_mask & p_instance->layer_mask) || (p_instance->baked_light && light->bake_mode == VisualServer::LIGHT_BAKE_ALL),
				SortKey::NO_DIRECTIONAL);
	}
	set(mirror, SortKey::MIRROR);
	set(no_cull, SortKey::CULL_DISABLED);
	if (p_depth_pass) {
		key |= SortKey::UNSHADED;
		set(has_prepass, SortKey::OPAQUE_PREPASS);
	} else {
		const bool has_lightmap = p_instance->lightmap.is_valid();
		set(!p_instance->gi_probe_instances.empty(), SortKey::GI_PROBES);
		set(has_lightmap, SortKey::LIGHTMAP);
		set(has_lightmap && p_instance->lightmap_slice != -1, SortKey::LIGHTMAP_LAYERED);
		set(!p_instance->lightmap_capture_data.empty(), SortKey::LIGHTMAP_CAPTURE);
		key |= uint64_t(uint8_t(p_material->render_priority + 128)) << SortKey::PRIORITY_SHIFT;
		set(spatial.unshaded || state.debug_draw == VisualServer::VIEWPORT_DEBUG_DRAW_UNSHADED, SortKey::UNSHADED);
		set(spatial.vertex_lighting || storage->config.force_vertex_shading, SortKey::VERTEX_LIT);
	}
	if (spatial.uses_time) {
		VSG::request_redraw();
	}

	const uint32_t index = render_list.element_count + render_list.alpha_element_count;
	render_list.base_elements[index] = { p_instance, p_geometry, material, p_owner, key };
	const bool is_transparent = has_alpha || material->shader_record->spatial.depth_test_disabled;
	const int place = is_transparent ? render_list.max_elements - 1 - render_list.alpha_element_count++ : render_list.element_count++;
	render_list.elements[place].index = index;
}

void RasterizerSceneGLES3::geometry_get_draw_counts(const InstanceBase *p_instance, int &r_vertices, int &r_primitives) {
	const Storage::Mesh *mesh = nullptr;
	if (p_instance->base_type == VisualServer::INSTANCE_MESH) {
		mesh = storage->get_mesh(p_instance->base);
	} else if (p_instance->base_type == VisualServer::INSTANCE_MULTIMESH) {
		const Storage::MultiMesh *multimesh = storage->get_multimesh(p_instance->base);
		mesh = multimesh ? storage->get_mesh(multimesh->mesh) : nullptr;
	}
	if (!mesh) {
		return;
	}
	r_vertices = 0;
	r_primitives = 0;
	for (const Storage::RasterizerStorageMemory::Surface *surface : mesh->surfaces) {
		if (surface->primitive >= VisualServer::PRIMITIVE_TRIANGLES) {
			r_vertices += surface->array_len;
			r_primitives +=
					get_primitive_count(surface->primitive, surface->index_array_len > 0 ? surface->index_array_len : surface->array_len);
		}
	}
}
