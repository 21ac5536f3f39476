// The rendering server as it stands in front of a renderer. It keeps next to nothing itself: it makes the parts of the server, passes
// every call on to the one that it concerns, and runs the frame.
#pragma once

#include "servers/visual/frame_drawn_callbacks.h"
#include "servers/visual/rasterizer/rasterizer.h"
#include "servers/visual/scene/visual_server_scene.h"
#include "servers/visual/visual_server_canvas.h"
#include "servers/visual/visual_server_globals.h"
#include "servers/visual/visual_server_viewport.h"

#include <memory>

class VisualServerRaster : public VisualServer {
	std::unique_ptr<Rasterizer> rasterizer{ Rasterizer::create() };
	std::unique_ptr<VisualServerScene> scene;
	std::unique_ptr<VisualServerCanvas> canvas;
	std::unique_ptr<VisualServerViewport> viewport;

	// Left, top, right and bottom.
	int black_bar_margins[4] = {};
	RID black_bar_images[4];
	// Null until somebody asks for it.
	RID test_cube;

	FrameDrawnCallbacks frame_drawn_callbacks;
	bool is_drawing = false;

	// Whether calls by that route count as changes.
	static constexpr bool CHANGES_create = false;
	static constexpr bool CHANGES_send = true;
	static constexpr bool CHANGES_lend = true;
	static constexpr bool CHANGES_ask = false;
	static constexpr bool CHANGES_direct = false;

public:
#define VISUAL_CALL(m_component, m_route, m_result, m_name, m_parameters, m_arguments)                                                     \
	m_result m_name m_parameters override {                                                                                                \
		if constexpr (CHANGES_##m_route) {                                                                                                 \
			++VSG::change_count;                                                                                                           \
		}                                                                                                                                  \
		return VSG::m_component->m_name m_arguments;                                                                                       \
	}
#define SERVER_CALL(m_route, m_result, m_name, m_parameters, m_arguments) m_result m_name m_parameters override;
#include "servers/visual/visual_server_calls.inc"

	const VisualServerViewport &get_viewports() const { return *viewport; }

	VisualServerRaster();
	~VisualServerRaster() override;
};
