/*
 * Copies a mesh into one without bones, then bends the copy's vertices on the processor. The
 * constructor settles for each surface whether it can be bent and what has to be turned besides
 * the positions, keeps the vertices at rest, and fetches the copy's vertex buffer with its layout.
 * `update` reads the bones from the server, lets `_bend` write into that buffer, and sends it
 * back. Each update starts from the vertices at rest, so errors don't add up from frame to frame.
 */
#include "scene/3d/drawing/software_skinning.h"

#include "core/engine/project_settings.h"
#include "scene/materials/spatial_material.h"
#include "servers/visual/rasterizer/rasterizer.h"
#include "servers/visual/visual_server_globals.h"

bool SoftwareSkinning::is_enabled() {
	static const bool enabled = [] {
		const ProjectSettings *settings = ProjectSettings::get_singleton();
		// The first setting is enough by itself. The second counts only where the server reports
		// the feature "skinning_fallback".
		return settings->get("rendering/quality/skinning/force_software_skinning") ||
				(settings->get("rendering/quality/skinning/software_skinning_fallback") &&
						VisualServer::get_singleton()->has_os_feature("skinning_fallback"));
	}();
	return enabled;
}

// `p_materials` needs an entry for each surface of the source, though the entry may be empty.
// Surfaces keep their index from the source, as `surfaces`, `p_materials` and the copy are all
// addressed by it.
SoftwareSkinning::SoftwareSkinning(const Ref<Mesh> &p_source, const Vector<Ref<Material>> &p_materials, bool p_transform_normals) {
	// Only reported: the copy is still made, but without blend shapes.
	if (p_source->get_blend_shape_count() > 0) {
		PRINT_ERROR("Blend shapes are not supported for software skinning.");
	}
	constexpr uint32_t NEEDED = Mesh::ARRAY_FORMAT_VERTEX | Mesh::ARRAY_FORMAT_BONES | Mesh::ARRAY_FORMAT_WEIGHTS;
	surfaces.resize(p_source->get_surface_count());
	for (int i = 0; i < int(surfaces.size()); ++i) {
		Surface &surface = surfaces[i];
		Array arrays = p_source->surface_get_arrays(i);
		uint32_t format = p_source->surface_get_format(i);
		// A surface that fails this test is copied unchanged. Its `vertices` stay empty, which
		// makes `update` pass over it.
		const bool is_bent = p_source->surface_get_primitive_type(i) == Mesh::PRIMITIVE_TRIANGLES && (format & NEEDED) == NEEDED;
		if (!is_bent) {
			PRINT_ERROR("Software skinning bends only triangles with bones and weights.");
		} else {
			// Tangents are turned only where normals are, and only when the material asks for them
			// and the surface has them.
			surface.transform_normals = p_transform_normals && (format & Mesh::ARRAY_FORMAT_NORMAL);
			if (const Ref<Material> material = p_materials[i]; surface.transform_normals && material.is_valid()) {
				// A spatial material can answer for itself. For other materials the renderer's
				// storage is asked.
				if (const SpatialMaterial *spatial = Object::cast_to<SpatialMaterial>(material.ptr())) {
					surface.transform_tangents = spatial->get_feature(SpatialMaterial::FEATURE_NORMAL_MAPPING);
					surface.ensure_correct_normals = spatial->get_flag(SpatialMaterial::FLAG_ENSURE_CORRECT_NORMALS);
				} else {
					// After what is still on its way to a server on another thread.
					VisualServer::get_singleton()->sync();
					surface.transform_tangents = VSG::storage->material_uses_tangents(material->get_rid());
					surface.ensure_correct_normals = VSG::storage->material_uses_ensure_correct_normals(material->get_rid());
				}
				surface.transform_tangents &= (format & Mesh::ARRAY_FORMAT_TANGENT) != 0;
			}
			// Has to come before the bones and weights are taken out of `arrays`, since it reads
			// them there. The copy goes without them so that the renderer doesn't try to bend it
			// as well.
			_read_vertices(p_source.ptr(), arrays, i);
			arrays[Mesh::ARRAY_BONES] = Variant();
			arrays[Mesh::ARRAY_WEIGHTS] = Variant();
			// What is written anew is written as it is.
			format |= Mesh::ARRAY_FLAG_USE_DYNAMIC_BUFFERS;
			// `_bend` writes three plain floats for each value, so the arrays it writes must not
			// be compressed. The others keep their compression.
			format &= ~(Mesh::ARRAY_COMPRESS_VERTEX | (surface.transform_normals ? Mesh::ARRAY_COMPRESS_NORMAL : 0) |
					(surface.transform_tangents ? Mesh::ARRAY_COMPRESS_TANGENT : 0));
		}
		mesh->add_surface_from_arrays(p_source->surface_get_primitive_type(i), arrays, Array(), format);
		FAIL_IF(mesh->get_surface_count() != i + 1);
		mesh->surface_set_material(i, p_source->surface_get_material(i));
		if (is_bent) {
			const VisualServer *server = VisualServer::get_singleton();
			// Fetched from the finished copy, so that what `_bend` doesn't write, such as texture
			// coordinates, is already in place. The layout follows the format the copy really has.
			surface.buffer = server->mesh_surface_get_array(mesh->get_rid(), i);
			surface.stride = server->mesh_surface_make_offsets_from_format(
					mesh->surface_get_format(i), mesh->surface_get_array_len(i), mesh->surface_get_array_index_len(i), surface.offsets);
		}
	}
}

void SoftwareSkinning::_read_vertices(const Mesh *p_source, const Array &p_arrays, int p_surface) {
	Surface &surface = surfaces[p_surface];
	const PoolVector3Array positions = p_arrays[Mesh::ARRAY_VERTEX], normals = p_arrays[Mesh::ARRAY_NORMAL];
	const PoolRealArray tangents = p_arrays[Mesh::ARRAY_TANGENT], weights = p_arrays[Mesh::ARRAY_WEIGHTS];
	const PoolIntArray bones = p_arrays[Mesh::ARRAY_BONES];
	const int count = positions.size();
	// Each vertex has four bones and four weights: 100 vertices need 400 of both. If something is
	// too short, `vertices` stays empty and the surface is shown at rest.
	FAIL_IF(bones.size() < count * 4 || weights.size() < count * 4);
	FAIL_IF(surface.transform_normals && normals.size() < count);
	FAIL_IF(surface.transform_tangents && tangents.size() < count * 4);
	surface.vertices.resize(count);
	for (int i = 0; i < count; ++i) {
		Vertex &vertex = surface.vertices[i];
		vertex.position = positions[i];
		if (surface.transform_normals) {
			vertex.normal = normals[i];
		}
		if (surface.transform_tangents) {
			vertex.tangent = Vector3(tangents[i * 4], tangents[i * 4 + 1], tangents[i * 4 + 2]);
		}
		for (int j = 0; j < 4; ++j) {
			// A bone of -1 becomes 65535 here, which `_bend` then treats like any other number
			// beyond the last bone.
			vertex.bones[j] = uint16_t(bones[i * 4 + j]);
			vertex.weights[j] = weights[i * 4 + j];
		}
	}
}

void SoftwareSkinning::update(const RID &p_skeleton) {
	VisualServer *server = VisualServer::get_singleton();
	const int bone_count = server->skeleton_get_bone_count(p_skeleton);
	// Without bones, the mesh keeps the shape it was last given.
	FAIL_IF(bone_count <= 0);
	// The last one is for vertices that name none of them.
	LocalVector<Transform> bones;
	bones.resize(bone_count + 1);
	for (int i = 0; i < bone_count; ++i) {
		bones[i] = server->skeleton_bone_get_transform(p_skeleton, i);
	}
	for (int i = 0; i < int(surfaces.size()); ++i) {
		Surface &surface = surfaces[i];
		if (!surface.vertices.empty() && surface.buffer.size() >= int(surface.vertices.size() * surface.stride)) {
			_bend(surface, bones);
			server->mesh_surface_update_region(mesh->get_rid(), i, 0, surface.buffer);
		}
	}
}

void SoftwareSkinning::_bend(Surface &r_surface, const LocalVector<Transform> &p_bones) {
	// The access to the buffer ends with this method, before `update` hands the buffer to the
	// server.
	const PoolVector<uint8_t>::Write write = r_surface.buffer.write();
	uint8_t *out = write.ptr();
	for (const Vertex &vertex : r_surface.vertices) {
		// Starts from zero, not from the identity, because the weighted bones are summed up in it.
		// With weights of 0.75 and 0.25 for bones moved by 0 and 4 along x, the origin ends at x =
		// 1.
		Transform blended(Basis(0, 0, 0, 0, 0, 0, 0, 0, 0));
		for (int i = 0; i < 4; ++i) {
			// With 30 bones there are 31 entries, so bone 40 is cut to index 30, the entry after
			// the last bone, which leaves a vertex where it is.
			const Transform &bone = p_bones[MIN(uint32_t(vertex.bones[i]), p_bones.size() - 1)];
			blended.basis += bone.basis * vertex.weights[i];
			blended.origin += bone.origin * vertex.weights[i];
		}
		const auto put = [&](Mesh::ArrayType p_array, const Vector3 &p_value) {
			memcpy(out + r_surface.offsets[p_array], &p_value, sizeof(p_value));
		};
		put(Mesh::ARRAY_VERTEX, blended.xform(vertex.position));
		if (r_surface.transform_normals) {
			if (r_surface.ensure_correct_normals) {
				// The inverse transpose keeps normals upright on surfaces that are stretched
				// unevenly: where x is stretched by 2, it scales x by 0.5. It replaces the blended
				// basis, so the position has to be written first.
				blended.basis = blended.basis.inverse().transposed();
			}
			put(Mesh::ARRAY_NORMAL, blended.basis.xform(vertex.normal));
		}
		if (r_surface.transform_tangents) {
			// Writes three of the tangent's four values. The fourth, the sign for the binormal,
			// keeps what the copy was made with.
			put(Mesh::ARRAY_TANGENT, blended.basis.xform(vertex.tangent));
		}
		out += r_surface.stride;
	}
}
