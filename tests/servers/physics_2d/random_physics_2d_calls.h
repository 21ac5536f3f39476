// Every call of the 2D physics server but for those of the main loop.
#pragma once

#include "servers/physics_2d/physics_2d_server.h"
#include "tests/random_caller.h"

struct RandomPhysics2DCaller : RandomCaller<Physics2DServer> {
	RandomPhysics2DCaller(int p_seed, Object *p_receiver) : RandomCaller(p_seed) {
		makes_families = false;
		partners = { "shape", "space", "area", "body", "body" };
		receiver = p_receiver;
	}
};

// The included list expands to one captureless lambda per call, each stored as a plain function
// pointer. All routes end in CALL except frame, which expands to nothing and so leaves its calls
// out. A new route in the list needs its own CALL_ macro here.
inline constexpr void (*RANDOM_PHYSICS_2D_CALLS[])(RandomCaller<Physics2DServer> &p_caller) = {
#define CALL(m_name) [](RandomCaller<Physics2DServer> &p_caller) { p_caller.call(#m_name, &Physics2DServer::m_name); },
#define CALL_direct CALL
#define CALL_send CALL
#define CALL_listen CALL
#define CALL_ask CALL
#define CALL_hold CALL
#define CALL_own CALL
#define CALL_frame(m_name)
#define PHYSICS_CALL(m_route, m_result, m_name, ...) CALL_##m_route(m_name)
#include "servers/physics_2d/physics_2d_calls.inc"
};
