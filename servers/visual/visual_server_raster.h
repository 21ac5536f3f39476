// The rendering server as it stands in front of a renderer: keeps no pixels itself.
#pragma once

#include "servers/visual/rasterizer.h"
#include "servers/visual/visual_server_viewport.h"

#include <memory>

class VisualServerRaster : public VisualServer {
	const std::unique_ptr<Rasterizer> rasterizer{ Rasterizer::create() };
	RasterizerStorage *const storage = rasterizer->get_storage();
	const std::unique_ptr<SceneRenderCalls> scene_render{ new SceneRenderCalls };

	const std::unique_ptr<VisualServerCanvas> canvas{ new VisualServerCanvas };
	const std::unique_ptr<VisualServerViewport> viewport{ new VisualServerViewport(*canvas) };
	const std::unique_ptr<SceneCalls> scene{ new SceneCalls };

	WindowMargins black_bars;
	RID black_bar_images[4];
	// Null until somebody asks for it.
	RID test_cube;

	struct FrameDrawnCallback {
		ObjectID object;
		StringName method;
		Variant param;
	};
	Vector<FrameDrawnCallback> frame_drawn_callbacks;

	Color default_clear_color;

	// What was changed since the last frame began.
	static inline int change_count = 0;
	// Whether calls by that route count.
	static constexpr bool CHANGES_create = false;
	static constexpr bool CHANGES_send = true;
	static constexpr bool CHANGES_ask = false;
	static constexpr bool CHANGES_direct = false;

	void _call_frame_drawn_callbacks();

public:
#define VISUAL_CALL(component, route, result, name, params, args)                                                                          \
	result name params override {                                                                                                          \
		change_count += CHANGES_##route;                                                                                                   \
		return component->name args;                                                                                                       \
	}
#define SERVER_CALL(route, result, name, params, args) result name params override;
#include "servers/visual/visual_server_calls.inc"

	const VisualServerViewport &get_viewports() const { return *viewport; }
};
