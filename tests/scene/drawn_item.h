// An item of a rendering server without a window, and what was drawn on it.
#pragma once

#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"

// The only command of class T among those that an item shows; until it is drawn anew.
template <typename T>
const T &get_only_command(const RID &p_item) {
	static const T NONE;
	const T *only = nullptr;
	for (const RasterizerCanvas::Item::Command *command : VSG::canvas->canvas_item_owner.getornull(p_item)->commands) {
		if (command->type == NONE.type) {
			EXPECT_FALSE(only);
			only = static_cast<const T *>(command);
		}
	}
	EXPECT_TRUE(only);
	return only ? *only : NONE;
}

class DrawnItem {
	const bool _is_current = (RasterizerHeadless::make_current(), true);

public:
	VisualServerRaster server;
	const RID rid = server.canvas_item_create();

	~DrawnItem() { server.free(rid); }

	// The commands since the last call; all must be of class T.
	template <typename T>
	std::vector<T> take() {
		std::vector<T> commands;
		for (const RasterizerCanvas::Item::Command *command : VSG::canvas->canvas_item_owner.getornull(rid)->commands) {
			if (command->type != T().type) {
				ADD_FAILURE() << "Command of type " << command->type;
				break;
			}
			commands.push_back(*static_cast<const T *>(command));
		}
		server.canvas_item_clear(rid);
		return commands;
	}
};
