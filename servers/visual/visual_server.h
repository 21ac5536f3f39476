// The rendering server: whatever is drawn lives in it and is named by handles. Scripts reach it as "VisualServer".
//
// The platform makes it once the project's settings exist, calls `init` when there is something to draw on and `finish` before
// that goes away. What can be asked of it stands in visual_server_calls.inc.
//
// Sources: visual_server.cpp, visual_server_settings.cpp (the project's rendering settings), visual_server_surfaces.cpp (packing and
// unpacking of vertices), visual_server_defaults.cpp (built-in textures and meshes), visual_server_bindings*.cpp (what scripts see).
#pragma once

#include "core/containers/list.h"
#include "core/containers/rid.h"
#include "core/geometry/convex_mesh.h"
#include "core/image/image.h"
#include "core/math/transform_2d.h"
#include "core/object/object.h"

struct Hvk_Cave_Info;

class VisualServer : public Object {
	OBJECT_CLASS(VisualServer, Object);

	static VisualServer *singleton;

	bool render_loop_enabled = true;
	// Null until somebody asks for them.
	RID test_texture;
	RID white_texture;
	// Never made so far.
	RID cube_material;

	Error _surface_set_data(const Array &p_arrays, uint32_t p_format, const uint32_t *p_offsets, uint32_t p_stride,
			PoolVector<uint8_t> &r_vertex_array, int p_vertex_array_len, PoolVector<uint8_t> &r_index_array, int p_index_array_len,
			AABB &r_aabb, Vector<AABB> &r_bone_aabb);
	Array _get_array_from_surface(uint32_t p_format, const PoolVector<uint8_t> &p_vertex_data, int p_vertex_len,
			const PoolVector<uint8_t> &p_index_data, int p_index_len) const;

	static void _define_settings();

	// For scripts, which can't hold what these calls deal in.
	Array _texture_debug_usage_bind();
	Array _shader_get_param_list_bind(const RID &p_shader) const;
	Array _mesh_surface_get_skeleton_aabb_bind(const RID &p_mesh, int p_surface) const;
	Array _instances_cull_aabb_bind(const AABB &p_aabb, const RID &p_scenario = RID()) const;
	Array _instances_cull_ray_bind(const Vector3 &p_from, const Vector3 &p_to, const RID &p_scenario = RID()) const;
	Array _instances_cull_convex_bind(const Array &p_convex, const RID &p_scenario = RID()) const;

	static void _bind_storage_methods();
	static void _bind_scene_methods();
	static void _bind_canvas_methods();
	static void _bind_constants();

protected:
	static void _bind_methods();

public:
	static constexpr int NO_INDEX_ARRAY = -1;
	// Bones that move a vertex, each with its weight.
	static constexpr int ARRAY_WEIGHTS_SIZE = 4;
	static constexpr int CANVAS_ITEM_Z_MIN = -4096;
	static constexpr int CANVAS_ITEM_Z_MAX = 4096;
	static constexpr int MAX_GLOW_LEVELS = 7;
	static constexpr int MAX_CURSORS = 8;
	static constexpr int MATERIAL_RENDER_PRIORITY_MIN = -128;
	static constexpr int MATERIAL_RENDER_PRIORITY_MAX = 127;

	enum CubeMapSide : int {
		CUBEMAP_LEFT,
		CUBEMAP_RIGHT,
		CUBEMAP_BOTTOM,
		CUBEMAP_TOP,
		CUBEMAP_FRONT,
		CUBEMAP_BACK,
	};

	enum TextureType : int {
		TEXTURE_TYPE_2D,
		// The pixels come from outside; scripts don't see this type.
		TEXTURE_TYPE_EXTERNAL,
		TEXTURE_TYPE_CUBEMAP,
		TEXTURE_TYPE_2D_ARRAY,
		TEXTURE_TYPE_3D,
	};

	enum TextureFlags : int {
		TEXTURE_FLAG_MIPMAPS = 1 << 0,
		TEXTURE_FLAG_REPEAT = 1 << 1,
		TEXTURE_FLAG_FILTER = 1 << 2,
		TEXTURE_FLAG_ANISOTROPIC_FILTER = 1 << 3,
		TEXTURE_FLAG_CONVERT_TO_LINEAR = 1 << 4,
		TEXTURE_FLAG_MIRRORED_REPEAT = 1 << 5,
		TEXTURE_FLAG_USED_FOR_STREAMING = 1 << 11,
		TEXTURE_FLAGS_DEFAULT = TEXTURE_FLAG_MIPMAPS | TEXTURE_FLAG_REPEAT | TEXTURE_FLAG_FILTER,
	};

	enum ShaderMode : int {
		SHADER_SPATIAL,
		SHADER_CANVAS_ITEM,
		SHADER_PARTICLES,
		SHADER_MAX,
	};

	// The arrays that a surface is made from. All but the indices have an entry, or four numbers, for each vertex.
	enum ArrayType : int {
		ARRAY_VERTEX,
		ARRAY_NORMAL,
		ARRAY_TANGENT,
		ARRAY_COLOR,
		ARRAY_TEX_UV,
		ARRAY_TEX_UV2,
		ARRAY_BONES,
		ARRAY_WEIGHTS,
		ARRAY_INDEX,
		ARRAY_MAX,
	};

	// What a packed surface holds and how. The arrays of a vertex lie one behind the other in the order of `ArrayType`, each of them a
	// multiple of 4 bytes long:
	//
	//	array      compressed                            else
	//	vertex     halves: x, y, z, 1 or x, y            floats: x, y, z or x, y
	//	normal     signed bytes of 127: x, y, z, 0       floats: x, y, z
	//	tangent    signed bytes of 127: x, y, z, w       floats: x, y, z, w
	//	colour     bytes of 255: r, g, b, a              floats: r, g, b, a
	//	uv, uv2    halves: u, v                          floats: u, v
	//	bones      four bytes; shorts with the flag for 16-bit bones
	//	weights    four shorts of 65535                  four floats
	//
	// Indices have a buffer of their own: shorts for less than 65536 vertices, else ints.
	enum ArrayFormat : int {
		ARRAY_FORMAT_VERTEX = 1 << ARRAY_VERTEX,
		ARRAY_FORMAT_NORMAL = 1 << ARRAY_NORMAL,
		ARRAY_FORMAT_TANGENT = 1 << ARRAY_TANGENT,
		ARRAY_FORMAT_COLOR = 1 << ARRAY_COLOR,
		ARRAY_FORMAT_TEX_UV = 1 << ARRAY_TEX_UV,
		ARRAY_FORMAT_TEX_UV2 = 1 << ARRAY_TEX_UV2,
		ARRAY_FORMAT_BONES = 1 << ARRAY_BONES,
		ARRAY_FORMAT_WEIGHTS = 1 << ARRAY_WEIGHTS,
		ARRAY_FORMAT_INDEX = 1 << ARRAY_INDEX,

		// The bit of an array shifted by `ARRAY_MAX`. Those of bones and indices change nothing.
		ARRAY_COMPRESS_VERTEX = 1 << (ARRAY_VERTEX + ARRAY_MAX),
		ARRAY_COMPRESS_NORMAL = 1 << (ARRAY_NORMAL + ARRAY_MAX),
		ARRAY_COMPRESS_TANGENT = 1 << (ARRAY_TANGENT + ARRAY_MAX),
		ARRAY_COMPRESS_COLOR = 1 << (ARRAY_COLOR + ARRAY_MAX),
		ARRAY_COMPRESS_TEX_UV = 1 << (ARRAY_TEX_UV + ARRAY_MAX),
		ARRAY_COMPRESS_TEX_UV2 = 1 << (ARRAY_TEX_UV2 + ARRAY_MAX),
		ARRAY_COMPRESS_BONES = 1 << (ARRAY_BONES + ARRAY_MAX),
		ARRAY_COMPRESS_WEIGHTS = 1 << (ARRAY_WEIGHTS + ARRAY_MAX),
		ARRAY_COMPRESS_INDEX = 1 << (ARRAY_INDEX + ARRAY_MAX),

		ARRAY_FLAG_USE_2D_VERTICES = 1 << 18,
		ARRAY_FLAG_USE_16_BIT_BONES = 1 << 19,

		ARRAY_COMPRESS_DEFAULT = ARRAY_COMPRESS_NORMAL | ARRAY_COMPRESS_TANGENT | ARRAY_COMPRESS_COLOR | ARRAY_COMPRESS_TEX_UV |
				ARRAY_COMPRESS_TEX_UV2 | ARRAY_COMPRESS_WEIGHTS,
	};

	enum PrimitiveType : int {
		PRIMITIVE_POINTS,
		PRIMITIVE_LINES,
		PRIMITIVE_LINE_STRIP,
		PRIMITIVE_LINE_LOOP,
		PRIMITIVE_TRIANGLES,
		PRIMITIVE_TRIANGLE_STRIP,
		PRIMITIVE_TRIANGLE_FAN,
		PRIMITIVE_MAX,
	};

	enum BlendShapeMode : int {
		BLEND_SHAPE_MODE_NORMALIZED,
		BLEND_SHAPE_MODE_RELATIVE,
	};

	enum LightType : int {
		LIGHT_DIRECTIONAL,
		LIGHT_OMNI,
		LIGHT_SPOT,
	};

	enum LightParam : int {
		LIGHT_PARAM_ENERGY,
		// Scripts have no name for it.
		LIGHT_PARAM_INDIRECT_ENERGY,
		LIGHT_PARAM_SPECULAR,
		LIGHT_PARAM_RANGE,
		LIGHT_PARAM_ATTENUATION,
		LIGHT_PARAM_SPOT_ANGLE,
		LIGHT_PARAM_SPOT_ATTENUATION,
		LIGHT_PARAM_CONTACT_SHADOW_SIZE,
		LIGHT_PARAM_SHADOW_MAX_DISTANCE,
		LIGHT_PARAM_SHADOW_SPLIT_1_OFFSET,
		LIGHT_PARAM_SHADOW_SPLIT_2_OFFSET,
		LIGHT_PARAM_SHADOW_SPLIT_3_OFFSET,
		LIGHT_PARAM_SHADOW_NORMAL_BIAS,
		LIGHT_PARAM_SHADOW_BIAS,
		LIGHT_PARAM_SHADOW_BIAS_SPLIT_SCALE,
		LIGHT_PARAM_MAX,
	};

	enum LightBakeMode : int {
		LIGHT_BAKE_DISABLED,
		LIGHT_BAKE_INDIRECT,
		LIGHT_BAKE_ALL,
	};

	enum LightOmniShadowMode : int {
		LIGHT_OMNI_SHADOW_DUAL_PARABOLOID,
		LIGHT_OMNI_SHADOW_CUBE,
	};

	enum LightOmniShadowDetail : int {
		LIGHT_OMNI_SHADOW_DETAIL_VERTICAL,
		LIGHT_OMNI_SHADOW_DETAIL_HORIZONTAL,
	};

	enum LightDirectionalShadowMode : int {
		LIGHT_DIRECTIONAL_SHADOW_ORTHOGONAL,
		LIGHT_DIRECTIONAL_SHADOW_PARALLEL_2_SPLITS,
		LIGHT_DIRECTIONAL_SHADOW_PARALLEL_4_SPLITS,
	};

	enum LightDirectionalShadowDepthRangeMode : int {
		LIGHT_DIRECTIONAL_SHADOW_DEPTH_RANGE_STABLE,
		LIGHT_DIRECTIONAL_SHADOW_DEPTH_RANGE_OPTIMIZED,
	};

	enum ViewportUpdateMode : int {
		VIEWPORT_UPDATE_DISABLED,
		VIEWPORT_UPDATE_ONCE,
		VIEWPORT_UPDATE_WHEN_VISIBLE,
		VIEWPORT_UPDATE_ALWAYS,
	};

	enum ViewportClearMode : int {
		VIEWPORT_CLEAR_ALWAYS,
		VIEWPORT_CLEAR_NEVER,
		VIEWPORT_CLEAR_ONLY_NEXT_FRAME,
	};

	enum ViewportMSAA : int {
		VIEWPORT_MSAA_DISABLED,
		VIEWPORT_MSAA_2X,
		VIEWPORT_MSAA_4X,
		VIEWPORT_MSAA_8X,
		VIEWPORT_MSAA_16X,
		VIEWPORT_MSAA_EXT_2X,
		VIEWPORT_MSAA_EXT_4X,
	};

	enum ViewportUsage : int {
		VIEWPORT_USAGE_2D,
		VIEWPORT_USAGE_2D_NO_SAMPLING,
		VIEWPORT_USAGE_3D,
		VIEWPORT_USAGE_3D_NO_EFFECTS,
	};

	enum ViewportRenderInfo : int {
		VIEWPORT_RENDER_INFO_OBJECTS_IN_FRAME,
		VIEWPORT_RENDER_INFO_VERTICES_IN_FRAME,
		// Scripts have no name for it.
		VIEWPORT_RENDER_INFO_TRIANGLES_IN_FRAME,
		VIEWPORT_RENDER_INFO_MATERIAL_CHANGES_IN_FRAME,
		VIEWPORT_RENDER_INFO_SHADER_CHANGES_IN_FRAME,
		VIEWPORT_RENDER_INFO_SURFACE_CHANGES_IN_FRAME,
		VIEWPORT_RENDER_INFO_DRAW_CALLS_IN_FRAME,
		VIEWPORT_RENDER_INFO_2D_ITEMS_IN_FRAME,
		VIEWPORT_RENDER_INFO_2D_DRAW_CALLS_IN_FRAME,
		VIEWPORT_RENDER_INFO_MAX,
	};

	enum ViewportDebugDraw : int {
		VIEWPORT_DEBUG_DRAW_DISABLED,
		VIEWPORT_DEBUG_DRAW_UNSHADED,
		VIEWPORT_DEBUG_DRAW_OVERDRAW,
		VIEWPORT_DEBUG_DRAW_WIREFRAME,
	};

	enum ScenarioDebugMode : int {
		SCENARIO_DEBUG_DISABLED,
		SCENARIO_DEBUG_WIREFRAME,
		SCENARIO_DEBUG_OVERDRAW,
		SCENARIO_DEBUG_SHADELESS,
	};

	enum InstanceType : int {
		INSTANCE_NONE,
		INSTANCE_MESH,
		INSTANCE_MULTIMESH,
		INSTANCE_IMMEDIATE,
		INSTANCE_PARTICLES,
		INSTANCE_LIGHT,
		INSTANCE_REFLECTION_PROBE,
		INSTANCE_GI_PROBE,
		INSTANCE_LIGHTMAP_CAPTURE,
		INSTANCE_MAX,
		// A bit for each type whose instances have surfaces.
		INSTANCE_GEOMETRY_MASK = 1 << INSTANCE_MESH | 1 << INSTANCE_MULTIMESH | 1 << INSTANCE_IMMEDIATE | 1 << INSTANCE_PARTICLES,
	};

	enum InstanceFlags : int {
		INSTANCE_FLAG_USE_BAKED_LIGHT,
		INSTANCE_FLAG_DRAW_NEXT_FRAME_IF_VISIBLE,
		INSTANCE_FLAG_MAX,
	};

	enum ShadowCastingSetting : int {
		SHADOW_CASTING_SETTING_OFF,
		SHADOW_CASTING_SETTING_ON,
		SHADOW_CASTING_SETTING_DOUBLE_SIDED,
		SHADOW_CASTING_SETTING_SHADOWS_ONLY,
	};

	enum NinePatchAxisMode : int {
		NINE_PATCH_STRETCH,
		NINE_PATCH_TILE,
		NINE_PATCH_TILE_FIT,
	};

	enum CanvasLightMode : int {
		CANVAS_LIGHT_MODE_ADD,
		CANVAS_LIGHT_MODE_SUB,
		CANVAS_LIGHT_MODE_MIX,
		CANVAS_LIGHT_MODE_MASK,
	};

	enum CanvasLightShadowFilter : int {
		CANVAS_LIGHT_FILTER_NONE,
		CANVAS_LIGHT_FILTER_PCF3,
		CANVAS_LIGHT_FILTER_PCF5,
		CANVAS_LIGHT_FILTER_PCF7,
		CANVAS_LIGHT_FILTER_PCF9,
		CANVAS_LIGHT_FILTER_PCF13,
	};

	enum CanvasOccluderPolygonCullMode : int {
		CANVAS_OCCLUDER_POLYGON_CULL_DISABLED,
		CANVAS_OCCLUDER_POLYGON_CULL_CLOCKWISE,
		CANVAS_OCCLUDER_POLYGON_CULL_COUNTER_CLOCKWISE,
	};

	enum RenderInfo : int {
		INFO_OBJECTS_IN_FRAME,
		INFO_VERTICES_IN_FRAME,
		// Scripts have no name for it.
		INFO_TRIANGLES_IN_FRAME,
		INFO_MATERIAL_CHANGES_IN_FRAME,
		INFO_SHADER_CHANGES_IN_FRAME,
		INFO_SURFACE_CHANGES_IN_FRAME,
		INFO_DRAW_CALLS_IN_FRAME,
		INFO_2D_ITEMS_IN_FRAME,
		INFO_2D_DRAW_CALLS_IN_FRAME,
		INFO_USAGE_VIDEO_MEM_TOTAL,
		INFO_VIDEO_MEM_USED,
		INFO_TEXTURE_MEM_USED,
		INFO_VERTEX_MEM_USED,
	};

	enum Features : int {
		FEATURE_SHADERS,
		FEATURE_MULTITHREADED,
	};

	enum MultimeshTransformFormat : int {
		MULTIMESH_TRANSFORM_2D,
		MULTIMESH_TRANSFORM_3D,
	};

	enum MultimeshColorFormat : int {
		MULTIMESH_COLOR_NONE,
		MULTIMESH_COLOR_8BIT,
		MULTIMESH_COLOR_FLOAT,
	};

	enum MultimeshCustomDataFormat : int {
		MULTIMESH_CUSTOM_DATA_NONE,
		MULTIMESH_CUSTOM_DATA_8BIT,
		MULTIMESH_CUSTOM_DATA_FLOAT,
	};

	enum ReflectionProbeUpdateMode : int {
		REFLECTION_PROBE_UPDATE_ONCE,
		REFLECTION_PROBE_UPDATE_ALWAYS,
	};

	enum ParticlesDrawOrder : int {
		PARTICLES_DRAW_ORDER_INDEX,
		PARTICLES_DRAW_ORDER_LIFETIME,
		PARTICLES_DRAW_ORDER_VIEW_DEPTH,
	};

	enum EnvironmentBG : int {
		ENV_BG_CLEAR_COLOR,
		ENV_BG_COLOR,
		ENV_BG_SKY,
		ENV_BG_COLOR_SKY,
		ENV_BG_CANVAS,
		ENV_BG_KEEP,
		ENV_BG_MAX = 7,
	};

	enum EnvironmentDOFBlurQuality : int {
		ENV_DOF_BLUR_QUALITY_LOW,
		ENV_DOF_BLUR_QUALITY_MEDIUM,
		ENV_DOF_BLUR_QUALITY_HIGH,
	};

	enum EnvironmentGlowBlendMode : int {
		GLOW_BLEND_MODE_ADDITIVE,
		GLOW_BLEND_MODE_SCREEN,
		GLOW_BLEND_MODE_SOFTLIGHT,
		GLOW_BLEND_MODE_REPLACE,
	};

	enum EnvironmentToneMapper : int {
		ENV_TONE_MAPPER_LINEAR,
		ENV_TONE_MAPPER_REINHARD,
		ENV_TONE_MAPPER_FILMIC,
		ENV_TONE_MAPPER_ACES,
	};

	enum EnvironmentSSAOQuality : int {
		ENV_SSAO_QUALITY_LOW,
		ENV_SSAO_QUALITY_MEDIUM,
		ENV_SSAO_QUALITY_HIGH,
	};

	enum EnvironmentSSAOBlur : int {
		ENV_SSAO_BLUR_DISABLED,
		ENV_SSAO_BLUR_1x1,
		ENV_SSAO_BLUR_2x2,
		ENV_SSAO_BLUR_3x3,
	};

	// What one texture takes.
	struct TextureInfo {
		RID texture;
		uint32_t width = 0;
		uint32_t height = 0;
		uint32_t depth = 0;
		Image::Format format = Image::FORMAT_L8;
		int bytes = 0;
		String path;
	};

	// Told on the server's thread when a texture turns out to be drawn in a way that asks for another import.
	using TextureDetectCallback = void (*)(void *p_userdata);

	// Null before the server is made and after its end.
	static VisualServer *get_singleton() { return singleton; }

#define VISUAL_CALL(component, route, result, name, params, args) virtual result name params = 0;
#define BASE_CALL(result, name, params) virtual result name params;
#include "servers/visual/visual_server_calls.inc"

	// Whether `mesh_add_surface` takes a surface of a mesh with as many blend shapes. Reports what is wrong with it; all of it may come
	// from a file.
	bool mesh_is_surface_valid(uint32_t p_format, PrimitiveType p_primitive, const PoolVector<uint8_t> &p_array, int p_vertex_count,
			const PoolVector<uint8_t> &p_index_array, int p_index_count, const Vector<PoolVector<uint8_t>> &p_blend_shapes) const;

	// Not a null image.
	RID texture_create_from_image(const Ref<Image> &p_image, uint32_t p_flags = TEXTURE_FLAGS_DEFAULT);

	// A new one with each call.
	RID make_test_cube_mesh();

	// Whether the main loop asks for frames.
	bool is_render_loop_enabled() const { return render_loop_enabled; }
	void set_render_loop_enabled(bool p_enabled) { render_loop_enabled = p_enabled; }

private:
	void _mesh_add_surface_from_arrays_bind(
			const RID &p_mesh, PrimitiveType p_primitive, const Array &p_arrays, const Array &p_blend_shapes, uint32_t p_compress_format) {
		mesh_add_surface_from_arrays(p_mesh, p_primitive, p_arrays, p_blend_shapes, p_compress_format);
	}

public:
	VisualServer();
	~VisualServer() override { singleton = nullptr; }
};
