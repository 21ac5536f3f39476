/*
 * Builds the mesh a new particle node can start with, and tells whether a material counts as one
 * that plays picture frames.
 */
#include "scene/particles/particle_look.h"

#include "core/resources/resource_loader.h"
#include "scene/materials/shader_material.h"
#include "scene/meshes/flat_meshes.h"
#include "scene/textures/stream_texture.h"

Ref<Mesh> make_particle_quad() {
	const Ref<SpatialMaterial> material(memnew(SpatialMaterial));
	material->set_flag(SpatialMaterial::FLAG_UNSHADED, true);
	material->set_flag(SpatialMaterial::FLAG_ALBEDO_FROM_VERTEX_COLOR, true);
	material->set_feature(SpatialMaterial::FEATURE_TRANSPARENT, true);
	material->set_billboard_mode(SpatialMaterial::BILLBOARD_PARTICLES);
	const char *path = "res://DefaultRes/default_particle.png";
	// The loader is asked only for a file that exists. A resource that is no StreamTexture gives a
	// null reference, and the quad then stays without a picture.
	if (const Ref<StreamTexture> picture = ResourceLoader::exists(path) ? ResourceLoader::load(path) : Ref<Resource>();
			picture.is_valid()) {
		material->set_texture(SpatialMaterial::TEXTURE_ALBEDO, picture);
		material->set_albedo(Color(1, 1, 1, 1));
	}
	const Ref<QuadMesh> quad(memnew(QuadMesh));
	quad->set_material(material);
	return quad;
}

// The casts leave null what does not fit, so no material gives false. A shader material counts
// whatever its shader does; a spatial one needs the particle billboard mode.
bool animates_particles(const Ref<Material> &p_material) {
	const Ref<ShaderMaterial> shader_material = p_material;
	const Ref<SpatialMaterial> spatial_material = p_material;
	return shader_material.is_valid() ||
			(spatial_material.is_valid() && spatial_material->get_billboard_mode() == SpatialMaterial::BILLBOARD_PARTICLES);
}
