// Canvases, and how items hang together.
#include "servers/visual/visual_server_canvas.h"

#include "servers/visual/delete_records.h"
#include "servers/visual/rasterizer/rasterizer_storage.h"
#include "servers/visual/visual_server_globals.h"
#include "servers/visual/visual_server_viewport.h"

using Item = VisualServerCanvas::Item;
using Children = VisualServerCanvas::Children;

// Keeps the lists of plain pointers that tie items to the canvas or item above them, and carries
// out changes and freeing by handle. The tie runs both ways: `siblings` and `place` of an item
// tell where `items` holds it, so each step that moves or drops an entry has to keep both true.
// Changes mark a list as unsorted or leave holes in it, and the sorting waits for `get_sorted`.
// `free` unties a record from viewports, lights and occluders before its memory goes.
Children::~Children() {
	for (Item *item : items) {
		if (item) {
			item->siblings = nullptr;
		}
	}
}

// The item must be in no list by now: its `siblings` and `place` are overwritten without a look,
// and an old list would keep the pointer.
void Children::add(Item *p_item) {
	p_item->siblings = this;
	p_item->place = items.size();
	items.push_back(p_item);
	is_sorted = false;
}

void Children::remove(Item *p_item) {
	items[p_item->place] = nullptr;
	p_item->siblings = nullptr;
	// Nobody may ever ask for them.
	if (++hole_count > 16 && hole_count * 2 > items.size()) {
		// With 20 places the 17th hole gets here (34 > 20), with 40 places the 21st (42 > 40), so
		// the cost is spread over many removals.
		_close_holes();
	}
}

void Children::_close_holes() {
	uint32_t count = 0;
	for (Item *item : items) {
		if (item) {
			// `count` never passes the place being read, so nothing unread is overwritten: A,
			// hole, C becomes A, C with C at place 1.
			item->place = count;
			items[count++] = item;
		}
	}
	items.resize(count);
	hole_count = 0;
}

// Items of equal index keep their order.
struct ByIndex {
	// `place` breaks ties, so the sort needn't be stable: indexes 5, 0, 5 end up at places 1, 0,
	// 2.
	bool operator()(const Item *p_left, const Item *p_right) const {
		return p_left->index != p_right->index ? p_left->index < p_right->index : p_left->place < p_right->place;
	}
};

void Children::_sort() {
	// Holes go first, since `ByIndex` reads through each pointer.
	if (hole_count > 0) {
		_close_holes();
	}
	if (!is_sorted) {
		if (!std::is_sorted(items.begin(), items.end(), ByIndex())) {
			items.sort_custom<ByIndex>();
			// Only now, because the comparison reads the old places while the sort runs.
			for (uint32_t i = 0; i < items.size(); ++i) {
				items[i]->place = i;
			}
		}
		is_sorted = true;
	}
}

// Runs before `child_items` is destroyed, which then leaves the children alive and without
// `siblings`.
Item::~Item() {
	if (siblings) {
		siblings->remove(this);
	}
}

VisualServerCanvas::VisualServerCanvas() { z_lists.resize(Z_COUNT); }

VisualServerCanvas::~VisualServerCanvas() {
	delete_records(canvas_item_owner);
	delete_records(canvas_light_owner);
	delete_records(canvas_light_occluder_owner);
	delete_records(canvas_light_occluder_polygon_owner);
	delete_records(canvas_owner);
}

RID VisualServerCanvas::canvas_create() { return canvas_owner.make_rid(memnew(Canvas)); }

void VisualServerCanvas::canvas_set_item_mirroring(const RID &p_canvas, const RID &p_item, const Vector2 &p_mirroring) {
	Canvas *canvas = canvas_owner.getornull(p_canvas);
	FAIL_IF(!canvas);
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	const int64_t idx = canvas_item->siblings == &canvas->child_items ? int64_t(canvas_item->place) : -1;
	FAIL_IF(idx == -1);
	canvas_item->mirror = p_mirroring;
	canvas->may_mirror = true;
}

void VisualServerCanvas::canvas_set_modulate(const RID &p_canvas, const Color &p_color) {
	Canvas *canvas = canvas_owner.getornull(p_canvas);
	FAIL_IF(!canvas);
	canvas->modulate = p_color;
}

void VisualServerCanvas::canvas_set_parent(const RID &p_canvas, const RID &p_parent, float p_scale) {
	Canvas *canvas = canvas_owner.getornull(p_canvas);
	FAIL_IF(!canvas);
	canvas->parent = p_parent;
	canvas->parent_scale = p_scale;
}

RID VisualServerCanvas::canvas_item_create() { return canvas_item_owner.make_rid(memnew(Item)); }

void VisualServerCanvas::canvas_item_set_parent(const RID &p_item, const RID &p_parent) {
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	// Done before the new parent is looked at, so a null or refused parent leaves the item under
	// nothing.
	if (canvas_item->siblings) {
		canvas_item->siblings->remove(canvas_item);
	}
	if (p_parent.is_null()) {
		return;
	}
	Children *siblings = nullptr;
	if (canvas_owner.owns(p_parent)) {
		siblings = &canvas_owner.getornull(p_parent)->child_items;
	} else if (canvas_item_owner.owns(p_parent)) {
		siblings = &canvas_item_owner.getornull(p_parent)->child_items;
		// An item under itself would never be done with drawing.
		const Children *above = siblings;
		// Climbs from the new parent to the top. With A over B over C, putting A under C meets the
		// lists of C, B and then A, and is refused; A under A is found at once.
		while (above && above->owner != canvas_item) {
			above = above->owner ? above->owner->siblings : nullptr;
		}
		if (above) {
			siblings = nullptr;
		}
	}
	if (!siblings) {
		FAIL_NOW("Invalid parent.");
	}
	// Mirroring has to be set again after each move, even back to the same canvas.
	canvas_item->mirror = Vector2();
	siblings->add(canvas_item);
}

void VisualServerCanvas::canvas_item_set_draw_index(const RID &p_item, int p_index) {
	Item *canvas_item = canvas_item_owner.getornull(p_item);
	FAIL_IF(!canvas_item);
	canvas_item->index = p_index;
	if (canvas_item->siblings) {
		canvas_item->siblings->need_sorting();
	}
}

bool VisualServerCanvas::free(const RID &p_rid) {
	if (canvas_owner.owns(p_rid)) {
		Canvas *canvas = canvas_owner.getornull(p_rid);
		// Ends only when the set is empty, so each call has to take its viewport out, and the
		// handle must still name the canvas meanwhile.
		while (!canvas->viewports.empty()) {
			VSG::viewport->viewport_remove_canvas(canvas->viewports.front()->get(), p_rid);
		}
		for (RasterizerCanvas::Light *light : canvas->lights) {
			light->canvas = RID();
		}
		for (RasterizerCanvas::LightOccluderInstance *occluder : canvas->occluders) {
			occluder->canvas = RID();
		}
		canvas_owner.free(p_rid);
		memdelete(canvas);
	} else if (canvas_item_owner.owns(p_rid)) {
		Item *canvas_item = canvas_item_owner.getornull(p_rid);
		canvas_item_owner.free(p_rid);
		memdelete(canvas_item);
	} else if (canvas_light_owner.owns(p_rid)) {
		RasterizerCanvas::Light *canvas_light = canvas_light_owner.getornull(p_rid);
		canvas_light_attach_to_canvas(p_rid, RID());
		if (canvas_light->shadow_buffer.is_valid()) {
			VSG::storage->free(canvas_light->shadow_buffer);
		}
		VSG::canvas_render->light_internal_free(canvas_light->light_internal);
		canvas_light_owner.free(p_rid);
		memdelete(canvas_light);
	} else if (canvas_light_occluder_owner.owns(p_rid)) {
		RasterizerCanvas::LightOccluderInstance *occluder = canvas_light_occluder_owner.getornull(p_rid);
		// Both calls go by handle, so they come before it is freed.
		canvas_light_occluder_set_polygon(p_rid, RID());
		canvas_light_occluder_attach_to_canvas(p_rid, RID());
		canvas_light_occluder_owner.free(p_rid);
		memdelete(occluder);
	} else if (canvas_light_occluder_polygon_owner.owns(p_rid)) {
		LightOccluderPolygon *occluder_poly = canvas_light_occluder_polygon_owner.getornull(p_rid);
		VSG::storage->free(occluder_poly->occluder);
		for (RasterizerCanvas::LightOccluderInstance *owner : occluder_poly->owners) {
			owner->polygon = RID();
			owner->polygon_buffer = RID();
		}
		canvas_light_occluder_polygon_owner.free(p_rid);
		memdelete(occluder_poly);
	} else {
		return false;
	}
	return true;
}
