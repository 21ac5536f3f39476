// What a `BakedLightmap` asks to work out the light on surfaces. There is none here: a host that has one puts a function that makes it
// into `creators`.
#pragma once

#include "core/image/image.h"
#include "core/math/basis.h"
#include "core/math/vector2.h"
#include "scene/textures/texture.h"

class Lightmapper : public Reference {
	OBJECT_CLASS(Lightmapper, Reference);

public:
	static constexpr int MAX_CREATORS = 3;
	static inline Lightmapper *(*creators[MAX_CREATORS])() = {};

	// Returns whether the bake shall end. The progress is from 0 to 1.
	using BakeStepFunc = bool (*)(float p_progress, const String &p_text, void *p_userdata, bool p_refresh);

	// What `bake` answers; everything else is another failure.
	enum BakeResult : int {
		RESULT_LIGHTMAP_TOO_SMALL = 0,
		RESULT_NO_MESHES = 2,
		RESULT_CANCELLED = 3,
		RESULT_SUCCESS = 5,
	};

	// Triangles: three places after the other, none is shared.
	struct MeshData {
		// Texture * multiply + add.
		struct TextureDef {
			RID texture;
			Color multiply{ 1, 1, 1, 1 };
			Color add;
		};

		Vector<Vector3> points;
		Vector<Vector2> uv2;
		Vector<Vector3> normals;
		// May be empty.
		Vector<Vector2> uv;
		// One for each surface.
		Vector<TextureDef> albedo;
		Vector<TextureDef> emission;
		// Of the surfaces that have faces here.
		Vector<int> surface_face_counts;
		Variant userdata;
	};

	static Ref<Lightmapper> create() {
		for (Lightmapper *(*creator)() : creators) {
			if (Lightmapper *lightmapper = creator ? creator() : nullptr) {
				return Ref<Lightmapper>(lightmapper);
			}
		}
		return Ref<Lightmapper>();
	}

	virtual void add_albedo_texture(const Ref<Texture> &p_texture) = 0;
	virtual void add_emission_texture(const Ref<Texture> &p_texture) = 0;
	virtual void add_mesh(const MeshData &p_mesh, const Vector2i &p_size) = 0;
	virtual void add_directional_light(
			bool p_bake_direct, const Vector3 &p_direction, const Color &p_color, float p_energy, float p_indirect_energy) = 0;
	virtual void add_omni_light(bool p_bake_direct, const Vector3 &p_position, const Color &p_color, float p_energy,
			float p_indirect_energy, float p_range, float p_attenuation) = 0;
	virtual void add_spot_light(bool p_bake_direct, const Vector3 &p_position, const Vector3 &p_direction, const Color &p_color,
			float p_energy, float p_indirect_energy, float p_range, float p_attenuation, float p_spot_angle, float p_spot_attenuation) = 0;
	// The quality is from 0 to 3. The substep function may be null.
	virtual int bake(int p_quality, bool p_use_denoiser, int p_bounces, float p_bias, bool p_generate_atlas, int p_max_atlas_size,
			const Ref<Image> &p_environment, const Basis &p_environment_transform, BakeStepFunc p_step_function, void *p_userdata,
			BakeStepFunc p_substep_function) = 0;

	// Afterwards: the layers of an atlas, all alike, or a picture for each mesh, with a name that is good for a file. The meshes are in the
	// order in which they were added.
	virtual int get_texture_count() const = 0;
	virtual Ref<Image> get_texture(int p_index) const = 0;
	virtual int get_mesh_count() const = 0;
	virtual Variant get_mesh_userdata(int p_index) const = 0;
	virtual Rect2 get_mesh_uv_rect(int p_index) const = 0;
	virtual int get_mesh_texture_slice(int p_index) const = 0;
};
