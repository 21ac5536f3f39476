// Finds the bodies and constraints that have to be solved, and to sleep, as a whole: what a body reaches over contacts and joints. Static
// and kinematic bodies end an island.
//
// Islands of bodies are chains through the bodies themselves; where the constraints go is the caller's choice. What was gathered carries
// the number of the step: it never comes again, so nothing needs to be cleared. The last three arguments say where bodies and constraints
// have that number, and where a body has the next one of its island.
#pragma once

#include "servers/physics_common/constraint_map.h"

template <typename Body, typename Constraint, auto BODY_STEP, auto CONSTRAINT_STEP, auto NEXT_BODY>
class IslandGatherer {
	// What is left to walk of a body's constraints.
	struct Frame {
		const typename ConstraintMap<Constraint>::Entry *next;
		const typename ConstraintMap<Constraint>::Entry *end;
	};

	// Never 0, which is what new objects carry.
	uint64_t step_counter = 1;
	// Grows with the deepest chain met so far.
	LocalVector<Frame> frames;

	void _enter(Body *p_body, Body *&r_island) {
		p_body->*BODY_STEP = step_counter;
		p_body->*NEXT_BODY = r_island;
		r_island = p_body;
		const ConstraintMap<Constraint> &constraints = p_body->constraint_map;
		frames.push_back({ constraints.begin(), constraints.end() });
	}

public:
	void end_step() { ++step_counter; }

	bool has(const Body *p_body) const { return p_body->*BODY_STEP == step_counter; }
	// False when the step has it already.
	bool take(Constraint *p_constraint) { return std::exchange(p_constraint->*CONSTRAINT_STEP, step_counter) != step_counter; }

	// Returns the bodies; `p_add(Constraint *)` gets the constraints. Depth first, as a recursion would go, but heaps of many thousand
	// bodies would overflow the stack.
	template <typename Add>
	Body *gather(Body *p_body, const Add &p_add) {
		Body *island = nullptr;
		_enter(p_body, island);
		while (!frames.empty()) {
			Frame &frame = frames.end()[-1];
			if (frame.next == frame.end) {
				frames.remove_unordered(frames.size() - 1);
				continue;
			}
			const auto [constraint, index] = *frame.next++;
			if (!take(constraint)) {
				continue;
			}
			Body *other = nullptr;
			if (constraint->body_count == 2) {
				other = constraint->bodies[1 - index];
				// A joint outlives its bodies, and rests while they are not both in the space.
				if (!other || other->get_space() != p_body->get_space()) {
					continue;
				}
			}
			p_add(constraint);
			if (other && constraint->is_link && !has(other) && other->is_dynamic()) {
				_enter(other, island);
			}
		}
		return island;
	}

	// An island sleeps and wakes as a whole. `p_test(Body *)` tells whether a body is still enough.
	template <typename Test>
	static void put_to_sleep(Body *p_island, const Test &p_test) {
		bool can_sleep = true;
		// All are asked, because each counts its time.
		for (Body *body = p_island; body; body = body->*NEXT_BODY) {
			can_sleep = p_test(body) && can_sleep;
		}
		for (Body *body = p_island; body; body = body->*NEXT_BODY) {
			if (body->is_dynamic() && body->is_active() == can_sleep) {
				body->set_active(!can_sleep);
			}
		}
	}
};
