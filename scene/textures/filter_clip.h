// While this lives, what a canvas item gets of textures with `clip_uv` is filtered without the pixels around it, for those who have
// asked for that by a property of theirs.
#pragma once

#include "servers/visual/visual_server.h"

class FilterClip {
	const RID item;

public:
	FilterClip(const RID &p_canvas_item, bool p_enabled) : item(p_enabled ? p_canvas_item : RID()) {
		if (item.is_valid()) {
			VisualServer::get_singleton()->canvas_item_set_filter_clip(item, true);
		}
	}
	~FilterClip() {
		if (item.is_valid()) {
			VisualServer::get_singleton()->canvas_item_set_filter_clip(item, false);
		}
	}
	FilterClip(const FilterClip &) = delete;
	FilterClip &operator=(const FilterClip &) = delete;
};
