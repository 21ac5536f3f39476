// The 2D half of the rendering server: canvases, the items that are drawn on them, lights, and what throws shadows.
//
// An item hangs under a canvas or under another item. Neither owns it: every record lives until it is freed by its handle, and
// nothing else keeps pointers to it. Sources: _items, _lights and _rendering, which is the walk that turns a canvas into calls of
// the renderer.
#pragma once

#include "core/containers/set.h"
#include "servers/visual/rasterizer/rasterizer_canvas.h"

class VisualServerCanvas {
public:
	struct Item;

	// The items under a canvas or another item, in the order in which they came until they are sorted by draw index. Leaving takes no
	// search: it makes a hole, which the next sorting closes.
	class Children {
		LocalVector<Item *> items;
		uint32_t hole_count = 0;
		bool is_sorted = true;

		void _close_holes();

	public:
		// Null for a canvas.
		Item *const owner;

		explicit Children(Item *p_owner = nullptr) : owner(p_owner) {}
		// Leaves them alive.
		~Children();
		void add(Item *p_item);
		void remove(Item *p_item);
		void need_sorting() { is_sorted = false; }
		const LocalVector<Item *> &get_sorted() {
			if (unlikely(!is_sorted || hole_count > 0)) {
				_sort();
			}
			return items;
		}

	private:
		void _sort();
	};

	struct Item : RasterizerCanvas::Item {
		// The list that it is in, and where.
		Children *siblings = nullptr;
		uint32_t place = 0;
		// The draw index.
		int index = 0;
		int z_index = 0;
		bool z_relative = true;
		bool sort_y = false;
		bool use_parent_material = false;
		// For the regions that come next.
		bool filter_clip = false;
		// The second one doesn't reach the children.
		Color modulate{ 1, 1, 1, 1 };
		Color self_modulate{ 1, 1, 1, 1 };
		// For the top items of a canvas: how far away copies of it are drawn.
		Vector2 mirror;
		Children child_items{ this };

		~Item() override;
	};

	// In the order of creation, so that pictures don't depend on addresses.
	struct ById {
		bool operator()(const RID_Data *p_left, const RID_Data *p_right) const { return p_left->get_id() < p_right->get_id(); }
	};

	struct Canvas : RID_Data {
		// Viewports that show the canvas; `VisualServerViewport` keeps the two sides together.
		Set<RID> viewports;
		Set<RasterizerCanvas::Light *, ById> lights;
		Set<RasterizerCanvas::LightOccluderInstance *, ById> occluders;
		Children child_items;
		Color modulate{ 1, 1, 1, 1 };
		// What it moves with in viewports that show both, and how much larger it is drawn there.
		RID parent;
		float parent_scale = 1;
		// Whether copies of items may have to be drawn.
		bool may_mirror = false;
	};

	// A shape that occluders share.
	struct LightOccluderPolygon : RID_Data {
		Rect2 aabb;
		VisualServer::CanvasOccluderPolygonCullMode cull_mode = VisualServer::CANVAS_OCCLUDER_POLYGON_CULL_DISABLED;
		// What the renderer made of it.
		RID occluder;
		Set<RasterizerCanvas::LightOccluderInstance *, ById> owners;
	};

	RID_Owner<LightOccluderPolygon> canvas_light_occluder_polygon_owner;
	RID_Owner<RasterizerCanvas::LightOccluderInstance> canvas_light_occluder_owner;
	RID_Owner<Canvas> canvas_owner;
	RID_Owner<Item> canvas_item_owner;
	RID_Owner<RasterizerCanvas::Light> canvas_light_owner;

	// Canvases keep their size whatever the scale of their parents.
	bool disable_scale = false;

	VisualServerCanvas();
	VisualServerCanvas(const VisualServerCanvas &) = delete;
	VisualServerCanvas &operator=(const VisualServerCanvas &) = delete;
	~VisualServerCanvas();

#define CANVAS_CALL(m_route, m_result, m_name, m_parameters, m_arguments) m_result m_name m_parameters;
#include "servers/visual/visual_server_calls.inc"

	// False, without a report, when the handle names nothing of the above.
	bool free(const RID &p_rid);

	// Draws a canvas into the current render target. The transform leads from the canvas into the viewport, of which only the clip
	// rectangle shows. Lights are those that reach the canvas, masked lights all those of the viewport that mask.
	void render_canvas(Canvas *p_canvas, const Transform2D &p_transform, RasterizerCanvas::Light *p_lights,
			RasterizerCanvas::Light *p_masked_lights, const Rect2 &p_clip_rect, int p_canvas_layer);

private:
	static constexpr int Z_COUNT = VisualServer::CANVAS_ITEM_Z_MAX - VisualServer::CANVAS_ITEM_Z_MIN + 1;

	// The first and the last item of a z value.
	struct ZList {
		RasterizerCanvas::Item *first = nullptr;
		RasterizerCanvas::Item *last = nullptr;
	};
	// What an item passes on to those under it.
	struct Inherited {
		Transform2D xform;
		Color modulate{ 1, 1, 1, 1 };
		int z = 0;
		Item *clip_owner = nullptr;
		Item *material_owner = nullptr;
	};
	// Something below an item that sorts by y, with what it would have inherited from there.
	struct YSorted {
		Item *item;
		Item *material_owner;
		Transform2D xform;
		Color modulate;
	};
	struct YKey {
		float y;
		// Of the entry.
		uint32_t index;
	};
	struct YSort {
		bool operator()(const YKey &p_left, const YKey &p_right) const;
	};

	// Empty between two walks; a walk clears what it used, from `z_first` to `z_last`.
	LocalVector<ZList> z_lists;
	int z_first = Z_COUNT;
	int z_last = -1;
	Rect2 clip_rect;
	Transform2D canvas_xform_inverse;
	// Stacks: an item that sorts by y puts its entries on top and takes them away when it is done.
	LocalVector<YSorted> y_sorted;
	LocalVector<YKey> y_keys;

	void _render_items(Item *const *p_items, uint32_t p_count, const Transform2D &p_transform, const Color &p_modulate,
			RasterizerCanvas::Light *p_lights, RasterizerCanvas::Light *p_masked_lights, int p_canvas_layer);
	void _render_item(Item *p_item, const Inherited &p_from_parent);
	Rect2 _get_skinned_rect(Item *p_item, const Transform2D &p_global_transform) const;
	static void _sort_by_y(YKey *p_begin, YKey *p_end);
	void _collect_y_sorted(Item *p_item, const Transform2D &p_transform, Item *p_material_owner, const Color &p_modulate);
	void _mask_lights(RasterizerCanvas::Item *p_items, int p_z, RasterizerCanvas::Light *p_masked_lights, int p_canvas_layer) const;
};
