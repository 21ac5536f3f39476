// Fills the render list: all surfaces in sight, each with the materials that it is drawn with.
#include "core/containers/sort_array.h"
#include "drivers/gles_common/rasterizer_scene_gles.h"
#include "servers/visual/visual_server_globals.h"

#include <bit>

using RenderList = RasterizerSceneGLES::RenderList;

// A number that grows with the distance.
static uint32_t _get_depth_bits(float p_depth) {
	// The bits of a positive float, read as an integer, already grow with its value; those of a
	// negative one grow as it falls.
	const uint32_t bits = std::bit_cast<uint32_t>(p_depth);
	// Negative numbers are inverted and positive ones get the top bit, so they come after: -1
	// gives 0x407FFFFF, 1 gives 0xBF800000 and 2 gives 0xC0000000.
	return bits & 0x80000000 ? ~bits : bits | 0x80000000;
}

// The orders point into base_elements by index, so the three lists have to be emptied together.
void RenderList::clear() {
	base_elements.clear();
	elements.clear();
	alpha_elements.clear();
}

// Once max_elements is reached, further elements are dropped without a word. The key of an order
// stays 0 until one of the sorts fills it in.
void RenderList::add(const Element &p_element, bool p_is_transparent) {
	const uint32_t index = base_elements.size();
	if (index < max_elements) {
		base_elements.push_back(p_element);
		(p_is_transparent ? alpha_elements : elements).push_back({ 0, index });
	}
}

// Works out each key once and then moves the small orders about, while the elements stay where
// they are and the indices remain right.
template <typename F>
static void _sort(LocalVector<RenderList::Order> &r_elements, F p_get_key) {
	for (uint32_t i = 0; i < r_elements.size(); ++i) {
		r_elements[i].key = p_get_key(r_elements[i].index);
	}
	SortArray<RenderList::Order>().sort(r_elements.ptr(), r_elements.size());
}

// Brings elements with the same state next to each other; _count_copies joins neighbours and
// nothing else.
void RenderList::sort_by_key() {
	_sort(elements, [this](uint32_t p_index) { return base_elements[p_index].sort_key; });
}

// The nearest come first, so that what lies behind them can fail the depth test before it is
// shaded.
void RenderList::sort_by_depth() {
	_sort(elements, [this](uint32_t p_index) { return uint64_t(_get_depth_bits(base_elements[p_index].instance->depth)); });
}

void RenderList::sort_alpha_by_reverse_depth_and_priority() {
	_sort(alpha_elements, [this](uint32_t p_index) {
		const Element &element = base_elements[p_index];
		// The priority lies in the upper half and outweighs any distance. The inverted depth puts
		// the farthest first: 2 gives 0x3FFFFFFF and 1 gives 0x407FFFFF. Transparent surfaces need
		// this order, as each is blended over what is behind it.
		return element.sort_key >> SortKey::PRIORITY_SHIFT << 32 | ~_get_depth_bits(element.instance->depth);
	});
}

// Starts the list afresh. The used_ flags are gathered from the materials on the way, and tell
// afterwards what the elements in sight ask for.
void RasterizerSceneGLES::_fill_render_list(InstanceBase **p_instances, int p_count, bool p_depth_pass, bool p_shadow_pass) {
	render_list.clear();
	current_material_index = 0;
	current_geometry_index = 0;
	used_sss = false;
	used_screen_texture = false;
	used_depth_texture = false;
	for (int i = 0; i < p_count; ++i) {
		_add_instance(p_instances[i], p_depth_pass, p_shadow_pass);
	}
}

void RasterizerSceneGLES::_add_instance(const InstanceBase *p_instance, bool p_depth_pass, bool p_shadow_pass) {
	switch (p_instance->base_type) {
		case VisualServer::INSTANCE_MESH: {
			const RasterizerStorageGLES::Mesh *mesh = storage->get_mesh(p_instance->base);
			FAIL_IF(!mesh);
			for (int i = 0; i < mesh->surfaces.size(); ++i) {
				// The instance may have fewer materials than the mesh has surfaces, or empty ones.
				// -1 leaves the choice to the surface.
				const bool has_material = i < p_instance->materials.size() && p_instance->materials[i].is_valid();
				_add_geometry(mesh->surfaces[i], p_instance, nullptr, has_material ? i : -1, p_depth_pass, p_shadow_pass);
			}
			break;
		}
		case VisualServer::INSTANCE_MULTIMESH: {
			RasterizerStorageGLES::MultiMesh *multi_mesh = storage->get_multimesh(p_instance->base);
			FAIL_IF(!multi_mesh);
			// With no copy to show, the surfaces would take up room in the list for nothing.
			if (multi_mesh->get_visible_count() > 0) {
				_add_surfaces(multi_mesh->mesh, p_instance, multi_mesh, p_depth_pass, p_shadow_pass);
			}
			break;
		}
		case VisualServer::INSTANCE_IMMEDIATE: {
			RasterizerStorageGLES::Immediate *immediate = storage->get_immediate(p_instance->base);
			FAIL_IF(!immediate);
			_add_geometry(immediate, p_instance, nullptr, -1, p_depth_pass, p_shadow_pass);
			break;
		}
		default: break;
	}
}

// The owner goes along with each surface, so that its copies can be found when the element is
// drawn. Materials set on the instance for single surfaces are not looked at here.
void RasterizerSceneGLES::_add_surfaces(
		const RID &p_mesh, const InstanceBase *p_instance, Instantiable *p_owner, bool p_depth_pass, bool p_shadow_pass) {
	if (const RasterizerStorageGLES::Mesh *mesh = storage->get_mesh(p_mesh)) {
		for (Geometry *surface : mesh->surfaces) {
			_add_geometry(surface, p_instance, p_owner, -1, p_depth_pass, p_shadow_pass);
		}
	}
}

// Null when it can't be drawn with.
static RasterizerSceneGLES::Material *_get_drawable(const RasterizerStorageGLES *p_storage, const RID &p_material) {
	RasterizerSceneGLES::Material *material = p_storage->get_material(p_material);
	return material && material->shader_record && material->shader_record->valid ? material : nullptr;
}

// An override on the instance goes before the material it has for the surface, and that before the
// surface's own. The overdraw view puts its material in place of them all. If the choice can't be
// drawn with, the default material steps in.
void RasterizerSceneGLES::_add_geometry(Geometry *p_geometry, const InstanceBase *p_instance, Instantiable *p_owner, int p_material,
		bool p_depth_pass, bool p_shadow_pass) {
	RID source = p_instance->material_override;
	if (source.is_null()) {
		source = p_material >= 0 ? p_instance->materials[p_material] : p_geometry->material;
	}
	if (debug_draw == VisualServer::VIEWPORT_DEBUG_DRAW_OVERDRAW) {
		source = default_overdraw_material.material;
	}
	Material *m = _get_drawable(storage, source);
	if (!m) {
		m = _get_drawable(storage, default_material.material);
	}
	FAIL_IF(!m);

	// A chain that leads back to itself has an end too.
	constexpr int MAX_PASSES = 256;
	// Each further pass of a material becomes an element of its own. The chain ends at the first
	// one that is missing or can't be drawn with.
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

void RasterizerSceneGLES::_add_element(Geometry *p_geometry, const InstanceBase *p_instance, Instantiable *p_owner, Material *p_material,
		bool p_depth_pass, bool p_shadow_pass) {
	const Shader::Spatial &spatial = p_material->shader_record->spatial;
	// Alpha scissor keeps or drops whole pixels, so it counts as opaque. What reads the screen or
	// the depth needs the other surfaces to be there first, and so goes with the transparent ones.
	const bool has_base_alpha =
			(spatial.uses_alpha && !spatial.uses_alpha_scissor) || spatial.uses_screen_texture || spatial.uses_depth_texture;
	const bool has_blend_alpha = spatial.blend_mode != Shader::Spatial::BLEND_MODE_MIX;
	bool has_alpha = has_base_alpha || has_blend_alpha;
	const bool has_prepass = spatial.depth_draw_mode == Shader::Spatial::DEPTH_DRAW_ALPHA_PREPASS;

	// Billboards and the many copies of a mesh may be none the less as they were made: only their vertices know.
	const bool has_mirrored_copies = p_instance->base_type == VisualServer::INSTANCE_MULTIMESH &&
			static_cast<const RasterizerStorageGLES::MultiMesh *>(p_owner)->has_mirrored_copies;
	// The culled side is set once for an element, but here it could differ from copy to copy.
	// Culling back faces might then remove the wrong ones, so both sides are drawn.
	const bool may_be_mirrored = (p_instance->mirror || has_mirrored_copies) && spatial.cull_mode == Shader::Spatial::CULL_MODE_BACK &&
			(spatial.writes_modelview_or_projection || p_instance->base_type == VisualServer::INSTANCE_MULTIMESH ||
					p_instance->base_type == VisualServer::INSTANCE_PARTICLES);
	bool no_cull = may_be_mirrored || spatial.cull_mode == Shader::Spatial::CULL_MODE_DISABLED;
	// A mirrored instance whose material culls front faces is back to normal, as two reversals
	// cancel out. Without culling the flag stays off, so that it doesn't part elements that could
	// be drawn alike.
	bool mirror = !no_cull && p_instance->mirror != (spatial.cull_mode == Shader::Spatial::CULL_MODE_FRONT);
	used_sss |= spatial.uses_sss;
	used_screen_texture |= spatial.uses_screen_texture;
	used_depth_texture |= spatial.uses_depth_texture;

	Material *material = p_material;
	if (p_depth_pass) {
		const bool casts_shadows = p_instance->cast_shadows != VisualServer::SHADOW_CASTING_SETTING_OFF;
		// Blended surfaces leave no depth, and neither do those with plain alpha or those that
		// read the depth texture. A material with an alpha prepass gets in despite its alpha.
		if (has_blend_alpha || spatial.uses_depth_texture || ((has_base_alpha || !casts_shadows) && !has_prepass) ||
				spatial.depth_test_disabled) {
			return;
		}
		// Holds for shaders that neither move vertices nor drop pixels. If they write their own
		// depth they keep their material, except in a shadow pass.
		if (!spatial.uses_alpha_scissor && !spatial.writes_modelview_or_projection && !spatial.writes_vertex && !spatial.uses_discard &&
				!has_prepass && (p_shadow_pass || !spatial.writes_depth)) {
			// All that matters is where it is: thousands of surfaces can share a program.
			// What throws shadows with both sides may still show one alone.
			const bool is_two_sided = p_shadow_pass && p_instance->cast_shadows == VisualServer::SHADOW_CASTING_SETTING_DOUBLE_SIDED;
			const bool is_world = !p_shadow_pass && spatial.world_vertex_coords;
			const DefaultMaterial &generic = is_two_sided ? default_material_twosided
					: is_world							  ? default_worldcoord_material
														  : default_material;
			material = storage->get_material(generic.material);
			if (is_two_sided) {
				no_cull = true;
				mirror = false;
			}
		}
		// In a depth pass what is left is treated as opaque, so it is sorted with the solid
		// surfaces.
		has_alpha = false;
	}

	// Numbers each geometry when it is first met in a pass, and each material likewise below. The
	// counters begin at 0 with every fill, so render_pass needs a new value each time, or old
	// numbers would be taken for new ones.
	if (p_geometry->last_pass != render_pass) {
		p_geometry->last_pass = render_pass;
		p_geometry->index = current_geometry_index++;
	}
	if (material->last_pass != render_pass) {
		material->last_pass = render_pass;
		material->pass_index = current_material_index++;
	}
	// Four bits are kept, so layers go from 0 to 15.
	uint64_t key = uint64_t(p_instance->depth_layer & 15) << SortKey::DEPTH_LAYER_SHIFT;
	key |= mirror ? SortKey::MIRROR : 0;
	key |= no_cull ? SortKey::CULL_DISABLED : 0;
	if (!p_depth_pass) {
		// Moves the priority from -128 to 127 up to 0 to 255, so that it sorts as an unsigned
		// number: -1 becomes 127 and 0 becomes 128.
		key |= uint64_t(uint8_t(p_material->render_priority + 128)) << SortKey::PRIORITY_SHIFT;
	} else if (has_prepass) {
		key |= SortKey::OPAQUE_PREPASS;
	}
	// A shader that uses the time looks different in the next frame even if nothing in the scene
	// has changed.
	if (spatial.uses_time) {
		VSG::request_redraw();
	}
	const bool is_transparent = has_alpha || material->shader_record->spatial.depth_test_disabled;
	// The element gets the material that may have been replaced above, while spatial still
	// describes the one it came with.
	_add_pass({ p_instance, p_geometry, material, p_owner, key }, spatial, is_transparent, p_depth_pass);
}

// If there is no mesh to be found, both numbers stay as the caller set them. The copies of a
// multimesh are not multiplied in: its mesh counts once.
void RasterizerSceneGLES::geometry_get_draw_counts(const InstanceBase *p_instance, int &r_vertices, int &r_primitives) {
	const RasterizerStorageGLES::Mesh *mesh = nullptr;
	if (p_instance->base_type == VisualServer::INSTANCE_MESH) {
		mesh = storage->get_mesh(p_instance->base);
	} else if (p_instance->base_type == VisualServer::INSTANCE_MULTIMESH) {
		const RasterizerStorageGLES::MultiMesh *multimesh = storage->get_multimesh(p_instance->base);
		mesh = multimesh ? storage->get_mesh(multimesh->mesh) : nullptr;
	}
	if (!mesh) {
		return;
	}
	r_vertices = 0;
	r_primitives = 0;
	for (const RasterizerStorageMemory::Surface *surface : mesh->surfaces) {
		// Relies on the order of the primitive types, in which points and lines come before
		// triangles.
		if (surface->primitive >= VisualServer::PRIMITIVE_TRIANGLES) {
			r_vertices += surface->array_len;
			r_primitives +=
					get_primitive_count(surface->primitive, surface->index_array_len > 0 ? surface->index_array_len : surface->array_len);
		}
	}
}
