// What goes into the render list: an element for each surface in sight and each of its materials, with all that decides how it is drawn in
// one number.
#include "drivers/gles3/rasterizer_scene_gles3.h"

// Particles have no surfaces of their own: each draw pass names the geometry, and the particles go
// along as its owner.
void RasterizerSceneGLES3::_add_instance(const InstanceBase *p_instance, bool p_depth_pass, bool p_shadow_pass) {
	if (p_instance->base_type != VisualServer::INSTANCE_PARTICLES) {
		RasterizerSceneGLES::_add_instance(p_instance, p_depth_pass, p_shadow_pass);
		return;
	}
	Storage::Particles *particles = storage->get_particles(p_instance->base);
	FAIL_IF(!particles);
	for (const RID &draw_pass : particles->draw_passes) {
		_add_surfaces(draw_pass, p_instance, particles, p_depth_pass, p_shadow_pass);
	}
}

// Completes the sort key on a copy, so the caller can use the same element for further passes.
// Bits are only added, so the index and type fields must still be zero in the element passed in.
void RasterizerSceneGLES3::_add_pass(
		const RenderList::Element &p_element, const Shader::Spatial &p_spatial, bool p_is_transparent, bool p_depth_pass) {
	if (p_depth_pass && p_spatial.depth_draw_mode == Shader::Spatial::DEPTH_DRAW_NEVER) {
		return;
	}
	const InstanceBase *instance = p_element.instance;
	RenderList::Element element = p_element;
	// Widened to 64 bits before the shift, or high bits would be lost.
	element.sort_key |= uint64_t(element.geometry->index) << SortKey::GEOMETRY_INDEX_SHIFT |
			uint64_t(instance->base_type) << SortKey::GEOMETRY_TYPE_SHIFT |
			uint64_t(element.material->pass_index) << SortKey::MATERIAL_INDEX_SHIFT;
	const auto set = [&element](bool p_condition, uint64_t p_bit) { element.sort_key |= p_condition ? p_bit : 0; };
	// The sun is left out if no layer is shared, such as mask 1 against layer 2 (1 & 2 = 0), or if
	// its light is already baked in.
	if (first_directional_light) {
		const Storage::Light *light = first_directional_light->light_ptr;
		set(!(light->cull_mask & instance->layer_mask) || (instance->baked_light && light->bake_mode == VisualServer::LIGHT_BAKE_ALL),
				SortKey::NO_DIRECTIONAL);
	}
	// Depth needs no lighting, so none of the lighting bits set elements apart here.
	if (p_depth_pass) {
		element.sort_key |= SortKey::UNSHADED;
	} else {
		const bool has_lightmap = instance->lightmap.is_valid();
		set(!instance->gi_probe_instances.empty(), SortKey::GI_PROBES);
		set(has_lightmap, SortKey::LIGHTMAP);
		set(has_lightmap && instance->lightmap_slice != -1, SortKey::LIGHTMAP_LAYERED);
		set(!instance->lightmap_capture_data.empty(), SortKey::LIGHTMAP_CAPTURE);
		set(p_spatial.unshaded || debug_draw == VisualServer::VIEWPORT_DEBUG_DRAW_UNSHADED, SortKey::UNSHADED);
		set(p_spatial.vertex_lighting || storage->config.force_vertex_shading, SortKey::VERTEX_LIT);
	}
	render_list.add(element, p_is_transparent);
}
