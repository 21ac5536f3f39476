// Curves along which a value goes from one number to another in a given time. Pure functions, any thread.
#pragma once

namespace easing {

constexpr int TRANSITION_COUNT = 11;
constexpr int EASE_COUNT = 4;

// The value at the time `t` on the way from `b` to `b + c`, which takes the time `d`. Transitions in order: linear, sine, quint, quart,
// quad, expo, elastic, cubic, circ, bounce, back. Ease: in, out, in and out, out and in.
float run(int p_transition, int p_ease, float t, float b, float c, float d);

}
