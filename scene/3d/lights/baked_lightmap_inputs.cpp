// What a bake of lightmaps looks at: meshes with their materials, lights, and what is around.

#include "core/engine/project_settings.h"
#include "scene/3d/drawing/mesh_instance.h"
#include "scene/3d/lights/baked_lightmap.h"
#include "scene/3d/lights/light.h"
#include "scene/3d/lights/nodes_to_bake.h"
#include "scene/materials/shader_material.h"
#include "scene/materials/spatial_material.h"
#include "scene/worlds/environment.h"
#include "scene/worlds/panorama_sky.h"
#include "scene/worlds/procedural_sky.h"

// Has triangles, and all of them can be lit.
static bool can_have_lightmap(const Ref<Mesh> &p_mesh) {
	bool has_triangles = false;
	for (int i = 0; i < p_mesh->get_surface_count(); ++i) {
		// Surfaces of lines or points are passed over, but a single surface of triangles without a
		// second UV set or normals refuses the whole mesh.
		if (p_mesh->surface_get_primitive_type(i) != Mesh::PRIMITIVE_TRIANGLES) {
			continue;
		}
		constexpr uint32_t needed = Mesh::ARRAY_FORMAT_TEX_UV2 | Mesh::ARRAY_FORMAT_NORMAL;
		if ((p_mesh->surface_get_format(i) & needed) != needed) {
			return false;
		}
		has_triangles = true;
	}
	return has_triangles;
}

void BakedLightmap::_add_mesh_found(
		Spatial *p_node, const Ref<Mesh> &p_mesh, const Transform &p_xform, int p_subindex, Vector<MeshesFound> &r_meshes) const {
	// `p_xform` leads into the space of this node, where its box is too. A mesh that only reaches
	// into the box is taken whole.
	if (!get_aabb().intersects(p_xform.xform(p_mesh->get_aabb()))) {
		return;
	}
	MeshesFound found;
	found.xform = p_xform;
	found.node_path = get_path_to(p_node);
	found.subindex = p_subindex;
	found.mesh = p_mesh;
	Ref<Material> override_material;
	if (GeometryInstance *geometry = Object::cast_to<GeometryInstance>(p_node)) {
		found.cast_shadows = geometry->get_cast_shadows_setting() != GeometryInstance::SHADOW_CASTING_SETTING_OFF;
		found.generate_lightmap = geometry->get_generate_lightmap();
		override_material = geometry->get_material_override();
	}
	const MeshInstance *instance = Object::cast_to<MeshInstance>(p_node);
	if (instance) {
		found.lightmap_scale = 1 << instance->get_lightmap_scale();
	}
	for (int i = 0; i < p_mesh->get_surface_count(); ++i) {
		// One entry per surface, null ones included, since `_collect_material_textures` looks them
		// up by the surface's number and goes on to the mesh's own material where there is none.
		// An override on the node wins over its surface materials.
		found.materials.push_back(instance && override_material.is_null() ? instance->get_surface_material(i) : override_material);
	}
	r_meshes.push_back(found);
}

void BakedLightmap::_gather_meshes_and_lights(Node *p_node, Vector<MeshesFound> &r_meshes, Vector<LightsFound> &r_lights) {
	const Transform to_own = get_global_transform().affine_inverse();
	Vector<ObjectID> nodes;
	// IDs are listed rather than pointers because the scripts called below may free nodes that are
	// still to come; those then give null and are skipped.
	list_nodes_to_bake(p_node, true, nodes);
	for (const ObjectID id : nodes) {
		Spatial *node = Object::cast_to<Spatial>(ObjectDB::get_instance(id));
		if (!node) {
			continue;
		}
		const Transform xform = to_own * node->get_global_transform();
		if (const MeshInstance *instance = Object::cast_to<MeshInstance>(node)) {
			const Ref<Mesh> mesh = instance->get_mesh();
			if (instance->get_flag(GeometryInstance::FLAG_USE_BAKED_LIGHT) && instance->is_visible_in_tree() && mesh.is_valid() &&
					can_have_lightmap(mesh)) {
				_add_mesh_found(node, mesh, xform, -1, r_meshes);
			}
			// A `MeshInstance` stops here, taken or not, and is never asked for further meshes. A
			// light goes on to be asked.
			continue;
		}
		if (const Light *light = Object::cast_to<Light>(node); light && light->get_bake_mode() != Light::BAKE_DISABLED) {
			r_lights.push_back({ xform, id });
		}
		// Pairs of a mesh and then its transform; `get_meshes`, which `GIProbe` asks for, has them
		// the other way round. An odd length drops the whole list.
		const Array meshes = node->call("get_bake_meshes");
		if (meshes.size() % 2 != 0) {
			continue;
		}
		// The script may have freed it, or this one.
		for (int i = 0; i < meshes.size() && ObjectDB::get_instance(id); i += 2) {
			if (const Ref<Mesh> mesh = meshes[i]; mesh.is_valid()) {
				_add_mesh_found(node, mesh, xform * Transform(meshes[i + 1]), i / 2, r_meshes);
			}
		}
	}
}

static double get_triangle_area(const Vector3 p_corners[3]) {
	// Heron's formula, from the lengths of the sides: 3, 4 and 5 give a half of 6, and 6 * 3 * 2 *
	// 1 = 36 has the root 6.
	const float a = p_corners[0].distance_to(p_corners[1]);
	const float b = p_corners[1].distance_to(p_corners[2]);
	const float c = p_corners[2].distance_to(p_corners[0]);
	const float half = (a + b + c) / 2;
	const double squared = double(half) * (half - a) * (half - b) * (half - c);
	// Rounding can push the product of a very thin triangle below zero, where the root would be
	// NaN and spoil the whole sum.
	return squared > 0 ? std::sqrt(squared) : 0;
}

// As many texels as the surface has room for, at the share of the lightmap that it covers.
Vector2 BakedLightmap::_compute_lightmap_size(const MeshesFound &p_found) const {
	double area = 0, uv_area = 0;
	for (int surface = 0; surface < p_found.mesh->get_surface_count(); ++surface) {
		const Array arrays = p_found.mesh->surface_get_arrays(surface);
		const PoolVector<Vector3> vertices = arrays[Mesh::ARRAY_VERTEX];
		const PoolVector<Vector2> uv2 = arrays[Mesh::ARRAY_TEX_UV2];
		const PoolVector<int> indices = arrays[Mesh::ARRAY_INDEX];
		// One surface without vertices or UV2 makes the size of the whole mesh zero, so a caller
		// has to reckon with that.
		FAIL_IF_V(vertices.size() == 0, Vector2());
		FAIL_IF_V(uv2.size() == 0, Vector2());
		const auto vertex = vertices.read();
		const auto uv = uv2.read();
		const auto index = indices.read();
		const int corner_count = MIN(vertices.size(), uv2.size());
		const int face_count = (indices.size() > 0 ? indices.size() : vertices.size()) / 3;
		for (int i = 0; i < face_count; ++i) {
			Vector3 corners[3], uv_corners[3];
			for (int j = 0; j < 3; ++j) {
				const int corner = indices.size() > 0 ? index[i * 3 + j] : i * 3 + j;
				// An index beyond either array leaves the corner at the origin instead of reading
				// past the end.
				if (corner >= 0 && corner < corner_count) {
					corners[j] = p_found.xform.xform(vertex[corner]);
					uv_corners[j] = Vector3(uv[corner].x, uv[corner].y, 0);
				}
			}
			area += get_triangle_area(corners);
			uv_area += get_triangle_area(uv_corners);
		}
	}
	// UVs that cover almost nothing would make the size explode, so they count as the full
	// picture.
	if (uv_area < double(0.0001f)) {
		uv_area = 1;
	}
	// The setting counts texels per unit of area. An area of 4 at 16 texels needs 64, a square of
	// 8; when the UVs cover a quarter of the picture, 8 / 0.5 gives 16 pixels a side.
	const double pixels = std::ceil(std::sqrt(area * default_texels_per_unit) / std::sqrt(uv_area));
	const real_t size = real_t(CLAMP(pixels, 2.0, 4096.0));
	return Vector2(size, size);
}

template <typename T>
static Ref<T> find_material(const Ref<Material> &p_first, const Ref<Material> &p_second) {
	T *material = Object::cast_to<T>(p_first.ptr());
	return Ref<T>(material ? material : Object::cast_to<T>(p_second.ptr()));
}

void BakedLightmap::_collect_material_textures(const MeshesFound &p_found, Lightmapper::MeshData &r_data,
		Vector<Ref<Texture>> &r_albedo_textures, Vector<Ref<Texture>> &r_emission_textures) {
	for (int surface = 0; surface < p_found.mesh->get_surface_count(); ++surface) {
		const Ref<Material> own = p_found.mesh->surface_get_material(surface);
		Ref<Texture> albedo_texture, emission_texture;
		Lightmapper::MeshData::TextureDef albedo, emission;
		albedo.add = Color(1, 1, 1, 1);
		emission.add = Color(0, 0, 0, 0);
		if (const auto material = find_material<SpatialMaterial>(p_found.materials[surface], own); material.is_valid()) {
			albedo_texture = material->get_texture(SpatialMaterial::TEXTURE_ALBEDO);
			// With a texture the color goes into `multiply`, and `add` has to be black or the
			// white from above would stay on top. Without one, `add` carries the color alone.
			if (albedo_texture.is_valid()) {
				albedo.multiply = material->get_albedo();
				albedo.add = Color(0, 0, 0, 0);
			} else {
				albedo.add = material->get_albedo();
			}
			emission_texture = material->get_texture(SpatialMaterial::TEXTURE_EMISSION);
			const float energy = material->get_emission_energy();
			const Color color = material->get_emission() * energy;
			// Added, an emission of 0.5 at energy 2 scales the texture by 2 and puts 1 on top;
			// otherwise the texture is multiplied by that 1 and no color is added.
			if (material->get_emission_operator() == SpatialMaterial::EMISSION_OP_ADD) {
				emission.multiply = Color(1, 1, 1, 1) * energy;
				emission.add = color;
			} else {
				emission.multiply = color;
				emission.add = Color(0, 0, 0, 1);
			}
		} else if (const auto shaded = find_material<ShaderMaterial>(p_found.materials[surface], own); shaded.is_valid()) {
			// Found by this exact name only. A shader without such a texture stays white, and its
			// emission isn't looked at.
			albedo_texture = shaded->get_shader_param("Albedo");
			if (albedo_texture.is_valid()) {
				albedo.add = Color(0, 0, 0, 0);
			}
		}
		if (albedo_texture.is_valid()) {
			// The bake gets a RID, which doesn't keep a texture alive; the references in the list
			// do.
			albedo.texture = albedo_texture->get_rid();
			r_albedo_textures.push_back(albedo_texture);
		}
		if (emission_texture.is_valid()) {
			emission.texture = emission_texture->get_rid();
			r_emission_textures.push_back(emission_texture);
		}
		r_data.albedo.push_back(albedo);
		r_data.emission.push_back(emission);
	}
}

Ref<Image> BakedLightmap::_get_environment_panorama(const Ref<Environment> &p_environment, const Vector2i &p_size) {
	Color color;
	switch (p_environment->get_background()) {
		case Environment::BG_CLEAR_COLOR: color = ProjectSettings::get_singleton()->get("rendering/environment/default_clear_color"); break;
		case Environment::BG_COLOR: color = p_environment->get_bg_color(); break;
		case Environment::BG_SKY: return _get_sky_panorama(p_environment->get_sky(), Vector2i(128, 64));
		default: return Ref<Image>();
	}
	const float energy = p_environment->get_bg_energy();
	const Ref<Image> panorama(memnew(Image));
	panorama->create(p_size.x, p_size.y, false, Image::FORMAT_RGBF);
	// Only the colors are scaled, not alpha. The float format holds what goes above 1: 0.5 at
	// energy 4 becomes 2.
	panorama->fill(Color(color.r * energy, color.g * energy, color.b * energy, color.a));
	return panorama;
}

Ref<Image> BakedLightmap::_get_sky_panorama(const Ref<Sky> &p_sky, const Vector2i &p_size) {
	Ref<Image> panorama;
	if (const PanoramaSky *sky = Object::cast_to<PanoramaSky>(p_sky.ptr()); sky && sky->get_panorama().is_valid()) {
		panorama = sky->get_panorama()->get_data();
	} else if (const ProceduralSky *painted = Object::cast_to<ProceduralSky>(p_sky.ptr())) {
		panorama = painted->get_sky_image();
	}
	if (panorama.is_null() || panorama->is_empty()) {
		return Ref<Image>();
	}
	// The sky still needs its own.
	panorama = panorama->duplicate();
	// `convert` and `resize` don't work on compressed data, so this has to come first.
	if (panorama->is_compressed()) {
		panorama->decompress();
	}
	panorama->convert(Image::FORMAT_RGBF);
	panorama->resize(p_size.x, p_size.y, Image::INTERPOLATE_CUBIC);
	return panorama;
}
