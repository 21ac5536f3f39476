// The 2D half of a renderer, and the records that tell it what to draw: items with their commands, lights, and what throws shadows.
//
// The records belong to `VisualServerCanvas`, whose walk fills in everything named `final_…` or `…_cache` before it hands them over.
// A renderer only reads them. An operation that a renderer leaves out does nothing and answers an empty value.
#pragma once

#include "core/containers/local_vector.h"
#include "core/containers/rid.h"
#include "core/containers/vector.h"
#include "core/math/camera_matrix.h"
#include "core/math/transform_2d.h"
#include "servers/visual/visual_server.h"

#include <memory>

class RasterizerCanvas {
public:
	struct Light : RID_Data {
		bool enabled = true;
		Color color{ 1, 1, 1, 1 };
		// In the canvas.
		Transform2D xform;
		float height = 0;
		float energy = 1;
		// Of the texture.
		float scale = 1;
		// What it reaches: z values of items, layers of canvases, and the items and occluders whose masks share a bit.
		int z_min = -1024;
		int z_max = 1024;
		int layer_min = 0;
		int layer_max = 0;
		int item_mask = 1;
		int item_shadow_mask = 1;
		VisualServer::CanvasLightMode mode = VisualServer::CANVAS_LIGHT_MODE_ADD;
		// Without one the light isn't drawn.
		RID texture;
		// From the light's origin to the middle of its texture.
		Vector2 texture_offset;
		RID canvas;
		// Valid while the light throws shadows. A power of two from 32 to 16384 wide.
		RID shadow_buffer;
		int shadow_buffer_size = 2048;
		float shadow_gradient_length = 0;
		VisualServer::CanvasLightShadowFilter shadow_filter = VisualServer::CANVAS_LIGHT_FILTER_NONE;
		Color shadow_color{ 0, 0, 0, 0 };
		float shadow_smooth = 0;
		// What the renderer made of it.
		RID light_internal;

		// For the viewport that is being drawn. The rectangle is that of the texture, in the light's space.
		Rect2 rect_cache;
		Transform2D xform_cache;
		// How far its shadows reach.
		float radius_cache = 0;
		CameraMatrix shadow_matrix_cache;
		// From the viewport into the rectangle, and the light's place in the viewport.
		Transform2D light_shader_xform;
		Vector2 light_shader_pos;

		// Lists of a viewport: those in sight, and those of them with shadows.
		Light *filter_next_ptr = nullptr;
		Light *shadows_next_ptr = nullptr;
		// Lists of a canvas: those that reach it, and those of them that mask.
		Light *next_ptr = nullptr;
		Light *mask_next_ptr = nullptr;
	};

	struct Item : RID_Data {
		// A command is plain data of one of the classes below, which `type` tells. The item owns it.
		struct Command {
			enum Type : int {
				TYPE_LINE,
				TYPE_POLYLINE,
				TYPE_RECT,
				TYPE_NINE_PATCH,
				TYPE_PRIMITIVE,
				TYPE_POLYGON,
				TYPE_MESH,
				TYPE_MULTIMESH,
				TYPE_PARTICLES,
				TYPE_CIRCLE,
				TYPE_TRANSFORM,
				TYPE_CLIP_IGNORE,
			};

			const Type type;

		protected:
			explicit Command(Type p_type) : type(p_type) {}
		};

		struct CommandLine : Command {
			Vector2 from;
			Vector2 to;
			Color color;
			float width = 1;
			bool antialiased = false;

			CommandLine() : Command(TYPE_LINE) {}
		};

		// Colours are one for each point, or one for all.
		struct CommandPolyLine : Command {
			bool antialiased = false;
			// Each pair of points is a line of its own.
			bool multiline = false;
			// A thick line is a strip of triangles, two points for each one of the line. Thin lines leave it empty.
			Vector<Vector2> triangles;
			Vector<Color> triangle_colors;
			// The points of a thin line, or the closed outline around a thick one that is antialiased.
			Vector<Vector2> lines;
			Vector<Color> line_colors;

			CommandPolyLine() : Command(TYPE_POLYLINE) {}
		};

		enum RectFlags : uint8_t {
			// Only `source` of the texture is drawn.
			RECT_FLAG_REGION = 1,
			RECT_FLAG_TILE = 2,
			RECT_FLAG_FLIP_H = 4,
			RECT_FLAG_FLIP_V = 8,
			// The texture's axes change places. Width and height of `rect` have done so already.
			RECT_FLAG_TRANSPOSE = 16,
			// Texture coordinates stay within `source`, whatever a shader makes of them.
			RECT_FLAG_CLIP_UV = 32,
			// Filtering takes no pixels from outside of `source`.
			RECT_FLAG_CLIP_FILTER = 64,
		};
		struct CommandRect : Command {
			uint8_t flags = 0;
			// With a texture, its size is never negative.
			Rect2 rect;
			RID texture;
			RID normal_map;
			Color modulate;
			// In pixels of the texture.
			Rect2 source;

			CommandRect() : Command(TYPE_RECT) {}
		};

		struct CommandNinePatch : Command {
			bool draw_center = true;
			VisualServer::NinePatchAxisMode axis_x = VisualServer::NINE_PATCH_STRETCH;
			VisualServer::NinePatchAxisMode axis_y = VisualServer::NINE_PATCH_STRETCH;
			Rect2 rect;
			// In pixels of the texture, like the margins: left, top, right, bottom.
			Rect2 source;
			float margin[4] = {};
			RID texture;
			RID normal_map;
			Color color;

			CommandNinePatch() : Command(TYPE_NINE_PATCH) {}
		};

		// A point, line, triangle or quad, by the number of its points, which is 1 to 4. There are at least as many texture coordinates,
		// or none, and as many colours, one for all, or none.
		struct CommandPrimitive : Command {
			float width = 1;
			Vector<Vector2> points;
			Vector<Vector2> uvs;
			Vector<Color> colors;
			RID texture;
			RID normal_map;

			CommandPrimitive() : Command(TYPE_PRIMITIVE) {}
		};

		// Triangles. There is one texture coordinate for each point, or none.
		struct CommandPolygon : Command {
			bool antialiased = false;
			// Pairs of points to smooth. Without them all points are, in their order.
			Vector<int> edges;
			// Indices to draw, or points where there are no indices. Never more than there are, and every index names a point.
			int count = 0;
			Vector<int> indices;
			Vector<Vector2> points;
			Vector<Vector2> uvs;
			// One for each point, one for all, or none.
			Vector<Color> colors;
			// Four for each point, or none. Bones may be foreign to the skeleton.
			Vector<int> bones;
			Vector<float> weights;
			RID texture;
			RID normal_map;

			CommandPolygon() : Command(TYPE_POLYGON) {}
		};

		struct CommandMesh : Command {
			RID mesh;
			RID texture;
			RID normal_map;
			Transform2D transform;
			Color modulate;

			CommandMesh() : Command(TYPE_MESH) {}
		};

		struct CommandMultiMesh : Command {
			RID multimesh;
			RID texture;
			RID normal_map;

			CommandMultiMesh() : Command(TYPE_MULTIMESH) {}
		};

		struct CommandParticles : Command {
			RID particles;
			RID texture;
			RID normal_map;

			CommandParticles() : Command(TYPE_PARTICLES) {}
		};

		struct CommandCircle : Command {
			Vector2 pos;
			float radius = 0;
			Color color;

			CommandCircle() : Command(TYPE_CIRCLE) {}
		};

		// Places all commands that follow, until the next one.
		struct CommandTransform : Command {
			Transform2D xform;

			CommandTransform() : Command(TYPE_TRANSFORM) {}
		};

		// Lets the commands that follow be drawn outside of the item's clip rectangle, or ends that.
		struct CommandClipIgnore : Command {
			bool ignore = false;

			CommandClipIgnore() : Command(TYPE_CLIP_IGNORE) {}
		};

		// An item's commands in drawing order, one behind the other in memory that stays when the list is cleared: interfaces draw
		// their items anew all the time. Commands never move.
		class Commands {
			struct alignas(16) Block {
				Block *previous;
				// Bytes behind this header.
				uint32_t size;
			};
			static constexpr uint32_t FIRST_SIZE = 256 - sizeof(Block);

			LocalVector<Command *> _commands;
			// The newest one, which is the largest.
			Block *_block = nullptr;
			uint32_t used = 0;

			void *_allocate(uint32_t p_size);
			void _free_blocks(Block *p_newest);

		public:
			Commands() = default;
			Commands(const Commands &) = delete;
			Commands &operator=(const Commands &) = delete;
			~Commands();

			uint32_t size() const { return _commands.size(); }
			bool empty() const { return _commands.empty(); }
			Command *operator[](uint32_t p_index) const { return _commands[p_index]; }
			Command *const *begin() const { return _commands.begin(); }
			Command *const *end() const { return _commands.end(); }

			template <typename T>
			T *add() {
				T *command = new (_allocate(sizeof(T))) T;
				_commands.push_back(command);
				return command;
			}
			void clear();
		};

		// What the item draws over is copied first, so that its shader can read it.
		struct CopyBackBuffer {
			// In the item's space.
			Rect2 rect;
			// In the viewport's.
			Rect2 screen_rect;
			// All of the screen, whatever the rectangle.
			bool full = false;
		};

		// From the item's space into its parent's.
		Transform2D xform;
		bool visible = true;
		// Drawn before its parent.
		bool behind = false;
		// The item and what hangs under it show only inside of its bounds.
		bool clip = false;
		// The item asks for another frame whenever it is drawn.
		bool update_when_visible = false;
		// The texture's alpha is the distance from a shape's edge.
		bool distance_field = false;
		// A light that masks reaches it.
		bool light_masked = false;
		// The bounds must be worked out anew.
		bool rect_dirty = true;
		int light_mask = 1;
		Commands commands;
		RID material;
		// Moves the points of polygons that have bones.
		RID skeleton;
		std::unique_ptr<CopyBackBuffer> copy_back_buffer;

		// The next one with the same z.
		Item *next = nullptr;
		// In the viewport.
		Transform2D final_transform;
		Color final_modulate{ 1, 1, 1, 1 };
		// The item whose `final_clip_rect` holds for this one, or null.
		Item *final_clip_owner = nullptr;
		Rect2 final_clip_rect;
		// The item whose material this one draws with, or null for its own.
		Item *material_owner = nullptr;
		// The bounds in the viewport.
		Rect2 global_rect_cache;

		~Item() override = default;

		// The bounds of everything that the commands draw, in the item's space. Where the item has a skeleton, the transform leads from
		// there into the skeleton's space.
		const Rect2 &get_rect(const Transform2D &p_to_skeleton = Transform2D()) {
			if (unlikely((rect_dirty || rect_follows_storage) && !custom_rect)) {
				_update_rect(p_to_skeleton);
			}
			return rect;
		}
		void set_custom_rect(bool p_custom, const Rect2 &p_rect) {
			custom_rect = p_custom;
			rect = p_rect;
			rect_dirty = true;
		}

		template <typename T>
		T *add_command() {
			rect_dirty = true;
			return commands.add<T>();
		}
		// Ends clipping too; everything else that was set stays.
		void clear();

	private:
		Rect2 rect;
		// The bounds are those that were given, whatever the commands draw.
		bool custom_rect = false;
		// Meshes, particles and bones change without the item hearing of it.
		bool rect_follows_storage = false;

		void _update_rect(const Transform2D &p_to_skeleton);
	};

	struct LightOccluderInstance : RID_Data {
		bool enabled = true;
		RID canvas;
		RID polygon;
		// What the renderer made of the polygon.
		RID polygon_buffer;
		Rect2 aabb_cache;
		VisualServer::CanvasOccluderPolygonCullMode cull_cache = VisualServer::CANVAS_OCCLUDER_POLYGON_CULL_DISABLED;
		// In the canvas, and in the viewport that is being drawn.
		Transform2D xform;
		Transform2D xform_cache;
		int light_mask = 1;

		LightOccluderInstance *next = nullptr;
	};

	// What a renderer keeps for a light, brought up to date before each frame that the light is in.
	virtual RID light_internal_create() { return RID(); }
	virtual void light_internal_update(const RID &p_rid, Light *p_light) {}
	virtual void light_internal_free(const RID &p_rid) {}

	// Around everything that is drawn of one canvas, into the current render target.
	virtual void canvas_begin() {}
	virtual void canvas_end() {}

	// Around the calls of `canvas_render_items` for one canvas, which come with rising z. Lights are linked by `next_ptr`, items by
	// `next`; the transform is the canvas's.
	virtual void canvas_render_items_begin(const Color &p_modulate, Light *p_light, const Transform2D &p_base_transform) {}
	virtual void canvas_render_items_end() {}
	virtual void canvas_render_items(
			Item *p_item_list, int p_z, const Color &p_modulate, Light *p_light, const Transform2D &p_base_transform) {}

	// Shows the shadow buffers of lights linked by `shadows_next_ptr`.
	virtual void canvas_debug_viewport_shadows(Light *p_lights_with_shadow) {}
	// Draws what throws shadows as the light sees it. Occluders are linked by `next`; those that share no bit with the mask are left out.
	virtual void canvas_light_shadow_buffer_update(const RID &p_buffer, const Transform2D &p_light_xform, int p_light_mask, float p_near,
			float p_far, LightOccluderInstance *p_occluders, CameraMatrix *r_xform_cache) {}

	// Back to the state that 2D drawing begins with.
	virtual void reset_canvas() {}

	// Covers what of the window is outside of the picture: left, top, right and bottom, in pixels, with an image or black.
	virtual void draw_black_bars(const int p_margins[4], const RID p_images[4]) {}

	virtual ~RasterizerCanvas() = default;
};
