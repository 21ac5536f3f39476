// How a canvas is drawn: its items are walked from parents to children, those that may be seen are strung together by z, and the
// renderer gets one list after the other.
#include "servers/visual/rasterizer/rasterizer_storage.h"
#include "servers/visual/visual_server_canvas.h"
#include "servers/visual/visual_server_globals.h"

#include <algorithm>

using Item = VisualServerCanvas::Item;
using Light = RasterizerCanvas::Light;

// Whatever is less opaque can't be seen.
static constexpr double MIN_ALPHA = 0.007;

void VisualServerCanvas::render_canvas(Canvas *p_canvas, const Transform2D &p_transform, Light *p_lights, Light *p_masked_lights,
		const Rect2 &p_clip_rect, int p_canvas_layer) {
	clip_rect = p_clip_rect;
	VSG::canvas_render->canvas_begin();
	const LocalVector<Item *> &items = p_canvas->child_items.get_sorted();
	if (p_canvas->may_mirror) {
		// The flag is a hint that may be out of date: while set, it is worked out again, but it
		// isn't raised from false here, so whatever gives an item a mirror has to raise it.
		p_canvas->may_mirror = false;
		for (const Item *item : items) {
			p_canvas->may_mirror |= item->mirror != Vector2();
		}
	}
	if (!p_canvas->may_mirror) {
		_render_items(items.ptr(), items.size(), p_transform, p_canvas->modulate, p_lights, p_masked_lights, p_canvas_layer);
	} else {
		// Copy by copy, so that the items of one never lie between those of another.
		for (Item *const &item : items) {
			// Bit 0 shifts by x and bit 1 by y. A mirror of (100, 0) draws copies 0 and 1; 2 and 3
			// need a y and are left out, as they would fall on the first two.
			for (int copy = 0; copy < 4; ++copy) {
				const Vector2 offset(copy & 1 ? item->mirror.x : 0, copy & 2 ? item->mirror.y : 0);
				if ((copy & 1 && offset.x == 0) || (copy & 2 && offset.y == 0)) {
					continue;
				}
				_render_items(&item, 1, p_transform.translated(offset), p_canvas->modulate, p_lights, nullptr, p_canvas_layer);
			}
		}
	}
	VSG::canvas_render->canvas_end();
}

void VisualServerCanvas::_render_items(Item *const *p_items, uint32_t p_count, const Transform2D &p_transform, const Color &p_modulate,
		Light *p_lights, Light *p_masked_lights, int p_canvas_layer) {
	canvas_xform_inverse = p_transform.basis_determinant() != 0 ? p_transform.affine_inverse() : Transform2D();
	Inherited from_canvas;
	// The canvas colour isn't put in here but goes to the renderer, so it plays no part in the
	// opacity test of _render_item.
	from_canvas.xform = p_transform;
	for (uint32_t i = 0; i < p_count; ++i) {
		_render_item(p_items[i], from_canvas);
	}

	RasterizerCanvas *renderer = VSG::canvas_render;
	renderer->canvas_render_items_begin(p_modulate, p_lights, p_transform);
	for (int i = z_first; i <= z_last; ++i) {
		// Taking the list leaves an empty one behind for the next call.
		RasterizerCanvas::Item *first = std::exchange(z_lists[i], ZList()).first;
		if (first) {
			const int z = i + VisualServer::CANVAS_ITEM_Z_MIN;
			if (p_masked_lights) {
				_mask_lights(first, z, p_masked_lights, p_canvas_layer);
			}
			renderer->canvas_render_items(first, z, p_modulate, p_lights, p_transform);
		}
	}
	renderer->canvas_render_items_end();
	// This is the empty range: the first item strung takes both ends by MIN and MAX, and if there
	// is none, the loop above has nothing to run over.
	z_first = Z_COUNT;
	z_last = -1;
}

void VisualServerCanvas::_render_item(Item *p_item, const Inherited &p_from_parent) {
	if (!p_item->visible) {
		return;
	}
	Inherited own;
	own.modulate = p_item->modulate * p_from_parent.modulate;
	// Opacity is multiplied on the way down and the whole branch is dropped: 0.1 below a parent of
	// 0.05 leaves 0.005. self_modulate doesn't count here, since children don't inherit it.
	if (own.modulate.a < MIN_ALPHA) {
		return;
	}
	own.xform = p_from_parent.xform * p_item->xform;
	const Rect2 global_rect =
			own.xform.xform(unlikely(p_item->skeleton.is_valid()) ? _get_skinned_rect(p_item, own.xform) : p_item->get_rect());

	const bool has_parent_material = p_item->use_parent_material && p_from_parent.material_owner;
	// Null stands for the item's own material. If a child and its grandchild both use the
	// parent's, both get the same owner above them.
	p_item->material_owner = has_parent_material ? p_from_parent.material_owner : nullptr;
	own.material_owner = has_parent_material ? p_from_parent.material_owner : p_item;

	own.clip_owner = p_from_parent.clip_owner;
	if (p_item->clip) {
		const Rect2 clipped = own.clip_owner ? own.clip_owner->final_clip_rect.clip(global_rect) : global_rect;
		p_item->final_clip_rect = Rect2(clipped.position.round(), clipped.size.round());
		own.clip_owner = p_item;
	}
	p_item->final_clip_owner = own.clip_owner;

	own.z = p_item->z_index;
	if (p_item->z_relative) {
		// The index into z_lists comes from this, so the sum is held within the limits. A z that
		// isn't relative passes as it is and must lie within them already.
		own.z = CLAMP(own.z + p_from_parent.z, VisualServer::CANVAS_ITEM_Z_MIN, VisualServer::CANVAS_ITEM_Z_MAX);
	}

	// y_sorted and y_keys are stacks shared by nested calls: this call uses the part from here to
	// y_sorted_end and cuts it off again when it is done.
	const uint32_t y_sorted_first = y_sorted.size();
	if (p_item->sort_y) {
		_collect_y_sorted(p_item, Transform2D(), own.material_owner, Color(1, 1, 1, 1));
		_sort_by_y(y_keys.begin() + y_sorted_first, y_keys.end());
	}
	const uint32_t y_sorted_end = y_sorted.size();
	const auto render_children = [&](bool p_behind) {
		if (p_item->sort_y) {
			for (uint32_t i = y_sorted_first; i < y_sorted_end; ++i) {
				// Drawing an item may append entries and move the array, so this reference must
				// not be used after the call.
				const YSorted &entry = y_sorted[y_keys[i].index];
				// What is below another one that sorts by y is among the entries itself.
				if (entry.item->behind == p_behind && !entry.item->sort_y) {
					_render_item(entry.item,
							{ own.xform * entry.xform, own.modulate * entry.modulate, own.z, own.clip_owner, entry.material_owner });
				}
			}
		} else {
			for (Item *child : p_item->child_items.get_sorted()) {
				if (child->behind == p_behind) {
					_render_item(child, own);
				}
			}
		}
	};

	render_children(true);
	if (p_item->copy_back_buffer) {
		p_item->copy_back_buffer->screen_rect = clip_rect.clip(own.xform.xform(p_item->copy_back_buffer->rect));
	}
	if (p_item->update_when_visible) {
		VSG::request_redraw();
	}
	// Children are walked even if the item itself is out of sight, as they may lie outside its
	// rectangle.
	if ((!p_item->commands.empty() && clip_rect.intersects(global_rect, true)) || p_item->copy_back_buffer) {
		// These fields and next exist once per item, so it can be in one list at a time. Mirrored
		// copies work because each is handed to the renderer before the next one is walked.
		p_item->final_transform = own.xform;
		p_item->final_modulate = own.modulate * p_item->self_modulate;
		p_item->global_rect_cache = global_rect;
		p_item->light_masked = false;
		p_item->next = nullptr;
		const int index = own.z - VisualServer::CANVAS_ITEM_Z_MIN;
		ZList &list = z_lists[index];
		(list.last ? list.last->next : list.first) = p_item;
		list.last = p_item;
		z_first = MIN(z_first, index);
		z_last = MAX(z_last, index);
	}
	render_children(false);

	y_sorted.resize(y_sorted_first);
	y_keys.resize(y_sorted_first);
}

Rect2 VisualServerCanvas::_get_skinned_rect(Item *p_item, const Transform2D &p_global_transform) const {
	if (!VSG::storage->has_skeleton(p_item->skeleton)) {
		// It was freed.
		p_item->skeleton = RID();
		p_item->rect_dirty = true;
		return p_item->get_rect();
	}
	const Transform2D skeleton = VSG::storage->skeleton_get_base_transform_2d(p_item->skeleton);
	// Read from right to left: out of the item's space with all transforms applied, back out of
	// the canvas transform, then into the space of the skeleton's base. A base without an inverse
	// falls back to the plain rectangle.
	return skeleton.basis_determinant() != 0 ? p_item->get_rect(skeleton.affine_inverse() * canvas_xform_inverse * p_global_transform)
											 : p_item->get_rect();
}

bool VisualServerCanvas::YSort::operator()(const YKey &p_left, const YKey &p_right) const {
	return Math::is_equal_approx(p_left.y, p_right.y) ? p_left.index < p_right.index : p_left.y < p_right.y;
}

// Maps come in order, and few walk about in them: only around these there is something to do.
void VisualServerCanvas::_sort_by_y(YKey *p_begin, YKey *p_end) {
	if (std::is_sorted(p_begin, p_end, YSort())) {
		return;
	}
	// With 256 keys and two neighbours swapped among the first 64, just those 64 are sorted here;
	// the next 64 and the other 128 return at once and are merged in.
	if (p_end - p_begin <= 64) {
		SortArray<YKey, YSort>().sort(p_begin, p_end - p_begin);
		return;
	}
	YKey *middle = p_begin + (p_end - p_begin) / 2;
	_sort_by_y(p_begin, middle);
	_sort_by_y(middle, p_end);
	std::inplace_merge(p_begin, middle, p_end, YSort());
}

void VisualServerCanvas::_collect_y_sorted(Item *p_item, const Transform2D &p_transform, Item *p_material_owner, const Color &p_modulate) {
	for (Item *child : p_item->child_items.get_sorted()) {
		if (!child->visible) {
			continue;
		}
		Item *inherited_owner = child->use_parent_material ? p_material_owner : nullptr;
		// The height is that of the child's origin in the space of the item that sorts: y 10 below
		// a sorting parent at y 100 gives 110 if nothing is turned or scaled. The index is taken
		// before the push below, so it names the entry that belongs to this key.
		y_keys.push_back({ p_transform.xform(child->xform.get_origin()).y, y_sorted.size() });
		// The child's own transform and colour are left out of the entry, as _render_item applies
		// them.
		y_sorted.push_back({ child, inherited_owner, p_transform, p_modulate });
		if (child->sort_y) {
			_collect_y_sorted(child, p_transform * child->xform, inherited_owner ? inherited_owner : child, p_modulate * child->modulate);
		}
	}
}

void VisualServerCanvas::_mask_lights(RasterizerCanvas::Item *p_items, int p_z, Light *p_masked_lights, int p_canvas_layer) const {
	for (const Light *light = p_masked_lights; light; light = light->mask_next_ptr) {
		if (p_canvas_layer < light->layer_min || p_canvas_layer > light->layer_max || p_z < light->z_min || p_z > light->z_max) {
			continue;
		}
		for (RasterizerCanvas::Item *item = p_items; item; item = item->next) {
			if (!item->light_masked && item->light_mask & light->item_mask) {
				// One light that reaches the item is enough; _render_item cleared the flag when it
				// strung the item.
				item->light_masked = item->global_rect_cache.intersects_transformed(light->xform_cache, light->rect_cache);
			}
		}
	}
}
