// Every call of the rendering server, for a `RandomCaller`.
#pragma once

#include "servers/visual/visual_server.h"
#include "tests/random_caller.h"

// A lambda without captures turns into a plain function pointer, and the comma at the end makes
// each expansion one element of the arrays below.
#define CALL(m_name) [](RandomCaller<VisualServer> &p_caller) { p_caller.call(#m_name, &VisualServer::m_name); },
#define CALL_create CALL
#define CALL_send CALL
#define CALL_lend CALL
#define CALL_ask CALL
#define CALL_direct CALL
// Expands to nothing, so calls of this route get no element in either table.
#define CALL_frame(m_name)
inline constexpr void (*RANDOM_CALLS[])(RandomCaller<VisualServer> &p_caller) = {
#define VISUAL_CALL(m_component, m_route, m_result, m_name, m_parameters, m_arguments) CALL_##m_route(m_name)
#include "servers/visual/visual_server_calls.inc"
};

inline constexpr void (*RANDOM_SCENE_CALLS[])(RandomCaller<VisualServer> &p_caller) = {
#define SCENE_CALL(m_route, m_result, m_name, m_parameters, m_arguments) CALL_##m_route(m_name)
#define STORAGE_CALL SCENE_CALL
#include "servers/visual/visual_server_calls.inc"
};
