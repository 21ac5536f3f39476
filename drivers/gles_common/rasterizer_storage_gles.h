// What both OpenGL renderers work out of shaders and materials, without a call of OpenGL: the GLSL of a shader and what it says of how
// to draw, the textures of a material, and whether it throws shadows or moves.
//
// A change only queues a record. `update_dirty_resources` brings all of them up to date before a frame, shaders first; who asks
// earlier for something that depends on it gets it then.
#pragma once

#include "drivers/gles_common/shader_compiler.h"
#include "servers/visual/rasterizer/rasterizer_storage_memory.h"

class RasterizerStorageGLES : public RasterizerStorageMemory {
public:
	struct Material;

	struct Shader : RasterizerStorageMemory::Shader {
		// What joining items of a canvas must leave alone.
		enum BatchFlags : uint32_t {
			BATCH_NO_COLOR_BAKING = 1,
			BATCH_NO_VERTEX_BAKING = 2,
			BATCH_NO_ITEM_JOINING = 4,
		};

		struct CanvasItem {
			enum BlendMode : int {
				BLEND_MODE_MIX,
				BLEND_MODE_ADD,
				BLEND_MODE_SUB,
				BLEND_MODE_MUL,
				BLEND_MODE_PREMULTIPLIED_ALPHA,
				BLEND_MODE_DISABLED,
			};
			enum LightMode : int {
				LIGHT_MODE_NORMAL,
				LIGHT_MODE_UNSHADED,
				LIGHT_MODE_LIGHT_ONLY,
			};

			int blend_mode = BLEND_MODE_MIX;
			int light_mode = LIGHT_MODE_NORMAL;
			uint32_t batch_flags = 0;
			bool uses_screen_texture = false;
			bool uses_screen_uv = false;
			bool uses_time = false;
			bool uses_modulate = false;
			bool uses_color = false;
			bool uses_vertex = false;
			bool writes_uv = false;
			bool uses_world_matrix = false;
			bool uses_extra_matrix = false;
			bool uses_projection_matrix = false;
			bool uses_instance_custom = false;
		};

		struct Spatial {
			enum BlendMode : int {
				BLEND_MODE_MIX,
				BLEND_MODE_ADD,
				BLEND_MODE_SUB,
				BLEND_MODE_MUL,
			};
			enum DepthDrawMode : int {
				DEPTH_DRAW_OPAQUE,
				DEPTH_DRAW_ALWAYS,
				DEPTH_DRAW_NEVER,
				DEPTH_DRAW_ALPHA_PREPASS,
			};
			enum CullMode : int {
				CULL_MODE_FRONT,
				CULL_MODE_BACK,
				CULL_MODE_DISABLED,
			};

			int blend_mode = BLEND_MODE_MIX;
			int depth_draw_mode = DEPTH_DRAW_OPAQUE;
			int cull_mode = CULL_MODE_BACK;
			bool uses_alpha = false;
			bool uses_alpha_scissor = false;
			bool unshaded = false;
			bool depth_test_disabled = false;
			bool writes_vertex = false;
			bool uses_discard = false;
			bool uses_sss = false;
			bool uses_screen_texture = false;
			bool uses_depth_texture = false;
			bool uses_time = false;
			bool uses_tangent = false;
			bool ensure_correct_normals = false;
			bool writes_modelview_or_projection = false;
			bool vertex_lighting = false;
			bool world_vertex_coords = false;
		};

		// The last compilation succeeded. Otherwise nothing is drawn with it, and materials stay as they were.
		bool valid = false;
		// Grows with each.
		uint32_t version = 1;
		CanvasItem canvas_item;
		Spatial spatial;
		bool vertex_uses_time = false;
		// `light` counts in.
		bool fragment_uses_time = false;

		// By the uniform's `texture_index`.
		Vector<ShaderLanguage::DataType> sampler_types;
		Vector<ShaderLanguage::ShaderNode::Uniform::Hint> sampler_hints;
		// Places in bytes in the block of the other uniforms, by `value_index`.
		Vector<uint32_t> material_offsets;
		uint32_t material_block_size = 0;

		// Its code in the program of its kind; 0 for none. The kind may have changed since.
		uint32_t custom_code_id = 0;
		VisualServer::ShaderMode custom_code_mode = VisualServer::SHADER_SPATIAL;

		SelfList<Material>::List materials;
		SelfList<Shader> dirty_item{ this };
	};

	struct Material : RasterizerStorageMemory::Material {
		// What `shader` names; null for none.
		Shader *shader_record = nullptr;
		SelfList<Material> shader_item{ this };
		SelfList<Material> dirty_item{ this };

		// By the shader's `texture_index`; empty where neither the material nor the shader has one.
		Vector<RID> textures;
		// OpenGL's name of the block of the other uniforms, 0 for none, and its size in bytes.
		uint32_t uniform_buffer = 0;
		uint32_t uniform_buffer_size = 0;

		// Of this one alone, without its next passes.
		bool casts_shadows_cache = false;
		bool is_animated_cache = false;

		// The scene renderer's: a number that is the material's own within a pass, and that pass.
		uint32_t pass_index = 0;
		uint64_t last_pass = 0;
	};

	RID shader_create() override { return shader_owner.make_rid(memnew(Shader)); }
	RID material_create() override { return material_owner.make_rid(memnew(Material)); }
	bool material_is_animated(const RID &p_material) override;
	bool material_casts_shadows(const RID &p_material) override;
	bool material_uses_tangents(const RID &p_material) override;
	bool material_uses_ensure_correct_normals(const RID &p_material) override;

	// For drawing. Null for an empty RID; null with a report for an unknown one.
	Shader *get_shader(const RID &p_shader) const { return static_cast<Shader *>(shader_owner.getornull(p_shader)); }
	Material *get_material(const RID &p_material) const { return static_cast<Material *>(material_owner.getornull(p_material)); }

	// The one whose pixels canvases show, which may be named by a chain of others. Null for an empty RID; null with a report for an unknown
	// one.
	RasterizerStorageMemory::Texture *get_canvas_texture(const RID &p_texture) const;
	// Null for one that doesn't exist.
	const RasterizerStorageMemory::Skeleton *find_skeleton(const RID &p_skeleton) const {
		return skeleton_owner.owns(p_skeleton) ? skeleton_owner.getornull(p_skeleton) : nullptr;
	}

	void update_dirty_resources() override;
	~RasterizerStorageGLES() override;

protected:
	SelfList<Shader>::List _shader_dirty_list;
	SelfList<Material>::List _material_dirty_list;

	void _shader_changed(RasterizerStorageMemory::Shader *p_shader) override;
	void _update_shader(RasterizerStorageMemory::Shader *p_shader) override;
	void _material_changed(RasterizerStorageMemory::Material *p_material) override;
	void _update_material(Material *p_material);
	void _forget(const RID &p_rid) override;

	// What a renderer does. Custom code belongs to the program that draws the kind of shader, and its id is never 0.
	virtual ShaderCompiler &_get_compiler() = 0;
	virtual uint32_t _create_custom_code(VisualServer::ShaderMode p_mode) = 0;
	virtual void _set_custom_code(const Shader *p_shader, const ShaderCompiler::GeneratedShader &p_code) = 0;
	virtual void _free_custom_code(VisualServer::ShaderMode p_mode, uint32_t p_id) = 0;
	// Makes the material's block of uniforms what its shader and parameters say, or deletes it when it has no shader.
	virtual void _update_uniform_buffer(Material *p_material) = 0;

private:
	template <typename F>
	bool _any_pass(const RID &p_material, F p_has);
	const Shader *_get_updated_shader(const Material *p_material);
};
