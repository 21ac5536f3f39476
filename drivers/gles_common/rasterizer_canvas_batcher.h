// How a canvas is drawn, for all OpenGL renderers: the walk over its items with their clips, materials, blending and lights, and the
// joining of items and commands into few draws. There is no call of OpenGL in it: a renderer derives from this and from
// `RasterizerCanvas`, passes the latter's calls on, and brings what draws.
//
// With batching on, the items of a layer are only collected. At its end, neighbours that need the same state become one joined item
// (rasterizer_canvas_joining.cpp). Its commands are written into one array of vertices, as batches that take a draw each
// (rasterizer_canvas_filling.cpp). Without batching each item is drawn alone, command by command. Either way the picture is the same:
// whatever could change it keeps items from joining.
#pragma once

#include "core/containers/local_vector.h"
#include "drivers/gles_common/rasterizer_storage_gles.h"
#include "servers/visual/rasterizer/rasterizer_canvas.h"

#include <array>

class RasterizerCanvasBatcher {
public:
	using Item = RasterizerCanvas::Item;
	using Light = RasterizerCanvas::Light;
	using Shader = RasterizerStorageGLES::Shader;
	using Material = RasterizerStorageGLES::Material;
	using Texture = RasterizerStorageMemory::Texture;

	enum BatchKind : uint16_t {
		// Commands of an item that are drawn one by one.
		BATCH_GENERIC,
		BATCH_RECT,
		BATCH_LINE,
		BATCH_LINE_SMOOTH,
		BATCH_POLYGON,
	};

	struct BatchRecord {
		BatchKind kind = BATCH_GENERIC;
		// In `batch_textures`; -1 for lines.
		int texture_slot = -1;
		// Of a generic batch.
		const Item *item = nullptr;
		uint32_t command_start = 0;
		// Commands, quads, lines, or the vertices of polygons.
		uint32_t num_commands = 0;
		uint32_t vertex_start = 0;
		Color color;

		uint32_t get_vertex_count() const {
			constexpr uint32_t VERTICES[] = { 0, 4, 2, 2, 1 };
			return num_commands * VERTICES[kind];
		}
	};

	struct BatchTex {
		enum TileMode : int {
			TILE_OFF,
			TILE_ON,
			// The texture can't repeat by itself.
			TILE_FORCED_REPEAT,
		};

		RID texture;
		RID normal_map;
		TileMode tile_mode = TILE_OFF;
		Vector2 texpixel_size{ 1, 1 };
		// Of the texture that is shown.
		uint32_t flags = 0;
	};

	// Each has what the one before it has.
	enum VertexFormat : int {
		VF_PLAIN = 1,
		VF_COLORED,
		VF_LIGHT_ANGLE,
		VF_MODULATED,
		VF_LARGE,
		VF_MAX,
	};
	struct PlainVertex {
		Vector2 position;
		Vector2 uv;
	};
	struct ColoredVertex : PlainVertex {
		Color color;
	};
	struct LightAngleVertex : ColoredVertex {
		// As canvas.glsl has it.
		float light_angle;
	};
	struct ModulatedVertex : LightAngleVertex {
		Color modulate;
	};
	struct VertexTransform {
		Vector2 translation;
		Vector2 x_basis;
		Vector2 y_basis;
	};
	struct LargeVertex : ModulatedVertex {
		VertexTransform transform;
	};
	static_assert(sizeof(PlainVertex) == 16 && sizeof(ColoredVertex) == 32 && sizeof(LightAngleVertex) == 36);
	static_assert(sizeof(ModulatedVertex) == 52 && sizeof(LargeVertex) == 76);

protected:
	// Beside what a shader forbids: how a run of items is drawn.
	enum JoinFlags : uint32_t {
		// Modulation travels with the vertices.
		BATCH_USE_MODULATE_FORMAT = 8,
		// The transform travels with them, too.
		BATCH_USE_LARGE_FORMAT = 16,
	};

	// Neighbours in `item_refs` that are drawn together.
	struct JoinedItem {
		uint32_t first_ref = 0;
		uint32_t ref_count = 1;
		// In the viewport, around all of them.
		Rect2 bounds;
		int z_index = 0;
		uint32_t flags = 0;
	};
	struct ItemRef {
		const Item *item;
		// With that of the layer, unless the item is unshaded.
		Color final_modulate;
	};
	struct SortEntry {
		const Item *item;
		int z_index;
	};

	struct Layer {
		Color modulate;
		const Light *lights = nullptr;
		Transform2D base_transform;
	};

	// What the last item left.
	struct ItemRenderState {
		const Item *current_clip = nullptr;
		RID canvas_last_material;
		bool rebind_shader = true;
		bool can_draw = true;
		bool prev_distance_field = false;
		RID prev_skeleton;
		int last_blend_mode = -1;
	};

	struct BatchState {
		// What the arrays hold between two flushes; 0 without batching.
		uint32_t max_quads = 0;
		uint32_t vertex_buffer_units = 0;

		LocalVector<PlainVertex> vertices;
		// Each of these is empty, or has one for each vertex.
		LocalVector<float> light_angles;
		LocalVector<Color> vertex_colors;
		LocalVector<Color> vertex_modulates;
		LocalVector<VertexTransform> vertex_transforms;
		// The vertices once more, in a larger format.
		LocalVector<uint8_t> unit_vertices;
		LocalVector<BatchRecord> batches;
		LocalVector<BatchTex> batch_textures;
		VertexFormat format = VF_PLAIN;
		uint32_t total_quads = 0;
		uint32_t total_color_changes = 0;

		LocalVector<SortEntry> sort_entries;
		LocalVector<JoinedItem> joined_items;
		LocalVector<ItemRef> item_refs;
		// What `vertices` are made of where an item has a skeleton.
		LocalVector<Vector2> skinned_points;
		LocalVector<Transform2D> bone_transforms;
		// In pixels, of a light pass.
		real_t scissor_threshold_area = -1;
		// No light leaves out any of them.
		bool join_across_z_indices = true;
		int light_count = 0;
	};
	BatchState batch_state;

	// The project's settings.
	bool use_batching = false;
	int max_join_item_commands = 0;
	float colored_vertex_format_threshold = 0.25;
	int batch_buffer_size = 0;
	float light_scissor_area_threshold = 1;
	bool uses_light_scissor = false;
	int item_reordering_lookahead = 0;
	int light_max_join_items = 16;
	bool single_rect_fallback = false;
	bool debug_flash = false;
	bool diagnose_frame = false;
	// Programs move all vertices to whole pixels.
	bool snaps_vertices = false;
	bool use_software_skinning = true;
	bool scales_ninepatches = false;
	bool contracts_uvs = false;
	real_t uv_contract_amount = 0;
	// Textures of any size can repeat.
	bool npot_repeat_supported = true;

	// The commands that are drawn were told to leave their clip rectangle.
	bool is_clip_ignored = false;

	// Clockwise from the top left.
	struct RectCorners {
		Vector2 points[4];
		Vector2 uvs[4];
		bool flips_h = false;
		bool flips_v = false;
	};
	// The source shrinks by the inset on each side.
	static RectCorners get_rect_corners(const Item::CommandRect &p_rect, const Vector2 &p_texpixel_size, real_t p_inset = 0);
	// Whether the filter must take nothing from around the source. Shaders that work with places or texture coordinates get them as they
	// are.
	static bool clips_filter(const Item::CommandRect &p_rect, uint32_t p_texture_flags, const Material *p_material);
	// What such a rectangle is in a batch. Texture coordinates end half a pixel inside of the source.
	static std::array<RectCorners, 9> get_clipped_pieces(const Item::CommandRect &p_rect, const RectCorners &p_corners);
	// Around a line that is wider than a pixel.
	static std::array<Vector2, 4> get_line_corners(const Item::CommandLine &p_line);
	static constexpr int CIRCLE_CORNERS = 32;
	// For a radius of 1.
	static const std::array<Vector2, CIRCLE_CORNERS> &get_circle_corners();
	// How vertices tell where normals point, as canvas.glsl has it.
	static float get_light_angle(bool p_flips_h, bool p_flips_v, const Transform2D &p_transform = Transform2D());

	explicit RasterizerCanvasBatcher(RasterizerStorageGLES *p_storage) : _storage(p_storage) {}
	~RasterizerCanvasBatcher() = default;

	// Once, before the renderer makes its buffers.
	void load_batching_settings();

	// The calls around a layer.
	void begin_layer(const Color &p_modulate, const Light *p_lights, const Transform2D &p_base_transform);
	void add_layer_items(const Item *p_items, int p_z);
	void end_layer();

	// What the renderer does. Each brings OpenGL into the state that the next draws need, and is called when that may have changed.
	//
	// Before the first item of a layer, and after the last.
	virtual void _begin_items() = 0;
	virtual void _end_items() = 0;
	virtual void _use_distance_field(bool p_use) = 0;
	// The item whose `final_clip_rect` holds, or null.
	virtual void _use_clip(const Item *p_owner) = 0;
	virtual void _use_scissor(const Rect2 &p_rect) = 0;
	// An empty RID ends the use of one.
	virtual void _use_skeleton(const RID &p_skeleton, const Transform2D &p_transform) = 0;
	// Both may be null.
	virtual void _use_material(const Material *p_material, const Shader *p_shader) = 0;
	// As `Shader::CanvasItem::BlendMode`.
	virtual void _use_blend_mode(int p_mode) = 0;
	virtual void _use_light(const Light *p_light, bool p_has_shadow, bool p_is_new_mode) = 0;
	virtual void _end_lights() = 0;
	virtual void _use_transform(const Transform2D &p_transform, const Color &p_modulate) = 0;
	// The commands begin anew, without the matrix of a transform command.
	virtual void _reset_extra_matrix() = 0;
	// All of the screen for an empty rectangle.
	virtual void _copy_screen(const Rect2 &p_rect) = 0;
	virtual bool _is_screen_copied() const = 0;
	virtual bool _is_transparent() const = 0;
	virtual Vector2 _get_screen_size() const = 0;
	// In `batch_state.format`.
	virtual void _upload_batch_vertices(const void *p_vertices, uint32_t p_size) = 0;
	// All of `batch_state.batches`. The item is the one whose clip rectangle holds, or null.
	virtual void render_batches(const Item *p_clip_owner) = 0;

private:
	// Nine rectangles.
	static constexpr uint32_t NINEPATCH_VERTICES = 36;
	// Of a circle. Longer lines are quicker to draw alone.
	static constexpr uint32_t MAX_SHAPE_VERTICES = CIRCLE_CORNERS * 2;

	struct FillContext;
	struct JoinTraits;

	RasterizerStorageGLES *_storage;
	Layer layer;

	static const RID &_get_material_rid(const Item *p_item);
	// Null unless it is for canvases.
	static const Shader *_get_shader(const Material *p_material);
	int _get_blend_mode(const Shader *p_shader) const;
	static bool _is_unshaded(const Shader *p_shader, int p_blend_mode);
	bool _has_skeleton(const Item *p_item) const;
	// `BATCH_GENERIC` when the command can't be written as vertices.
	BatchKind _get_kind(const Item *p_item, const Item::Command *p_command) const;
	static bool _is_lit_by(const Item *p_item, int p_z, const Light *p_light);
	static bool _is_shadowed_by(const Item *p_item, const Light *p_light);

	// Joining.
	bool _can_reorder(const Item *p_item) const;
	void reorder_items();
	void join_items();
	JoinTraits _get_traits(const SortEntry &p_entry) const;
	bool can_join_item(const Item *p_item, const JoinTraits &p_traits, const JoinTraits &p_previous) const;

	// Drawing.
	void _draw_item(const JoinedItem &p_joined, const Item *p_item, ItemRenderState &r_state);
	void _draw_lights(const JoinedItem &p_joined, const Item *p_item, ItemRenderState &r_state);
	void _draw_geometry(const JoinedItem &p_joined, const Item *p_item, const Item *p_clip_owner, bool p_lit);
	bool _light_scissor(const Rect2 &p_item_rect, const Light *p_light);

	// Filling. Those that answer false found no room: what is there is drawn, and the command comes again.
	void fill_joined_item(const JoinedItem &p_joined, const Item *p_clip_owner, bool p_lit);
	bool _fill_command(FillContext &r_context, uint32_t p_command);
	bool _is_quicker_alone(const FillContext &p_context, BatchKind p_kind, uint32_t p_command) const;
	void _fill_transform(FillContext &r_context, uint32_t p_command);
	void _fill_generic(FillContext &r_context, uint32_t p_command);
	bool _fill_rect(FillContext &r_context, const Item::CommandRect &p_rect, uint32_t p_command);
	bool _fill_ninepatch(FillContext &r_context, const Item::CommandNinePatch &p_patch, uint32_t p_command);
	bool _fill_polygon(FillContext &r_context, const Item::CommandPolygon &p_polygon, uint32_t p_command);
	bool _fill_polyline(FillContext &r_context, const Item::CommandPolyLine &p_polyline, BatchKind p_kind, uint32_t p_command);
	bool _fill_line(FillContext &r_context, const Item::CommandLine &p_line, BatchKind p_kind, uint32_t p_command);
	bool _fill_circle(FillContext &r_context, const Item::CommandCircle &p_circle, uint32_t p_command);
	bool _fill_shape(FillContext &r_context, BatchKind p_kind, const Vector2 *p_points, uint32_t p_point_count, const Color &p_color,
			uint32_t p_command);
	const Vector2 *_skin_polygon_on_cpu(const Item::CommandPolygon &p_polygon, const Item *p_item);
	bool _has_room(const FillContext &p_context, BatchKind p_kind, uint32_t p_vertices) const;
	BatchRecord &_get_batch(FillContext &r_context, BatchKind p_kind, uint32_t p_command, int p_texture_slot, const Color &p_color);
	int _find_or_add_batch_texture(const RID &p_texture, const RID &p_normal_map, bool p_tile, int p_previous);
	void _fill_attributes(const FillContext &p_context, uint32_t p_first_vertex, bool p_has_normal_map = false, bool p_flips_h = false,
			bool p_flips_v = false);

	void flush_batches(FillContext &r_context, const Item *p_clip_owner);
	template <typename Vertex>
	void _convert_vertices();
};
