// The calls that a part of the rendering server doesn't know yet: they change nothing and answer an empty value. A part derives from
// its list and hides what it can do itself.
#pragma once

#include "servers/visual_server.h"

template <typename T>
T empty_answer() {
	return T();
}

struct CanvasCalls {
#define CANVAS_CALL(route, result, name, params, args)                                                                                     \
	result name params { return empty_answer<result>(); }
#include "servers/visual/visual_server_calls.inc"
};

struct ViewportCalls {
#define VIEWPORT_CALL(route, result, name, params, args)                                                                                   \
	result name params { return empty_answer<result>(); }
#include "servers/visual/visual_server_calls.inc"
};

struct SceneCalls {
#define SCENE_CALL(route, result, name, params, args)                                                                                      \
	result name params { return empty_answer<result>(); }
#include "servers/visual/visual_server_calls.inc"
};

struct SceneRenderCalls {
#define SCENE_RENDER_CALL(route, result, name, params, args)                                                                               \
	result name params { return empty_answer<result>(); }
#include "servers/visual/visual_server_calls.inc"
};
