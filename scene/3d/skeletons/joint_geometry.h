// What turned joints and triangles have in common, for solvers that move bones as points.
//
// Directions need not have length 1. Where one has no length or a triangle no area, the result is the nearest thing that makes sense.
#pragma once

#include "core/math/quat.h"
#include "core/math/transform.h"

// A joint that lets its bone swing within a cone around the line from its parent's joint. The cone's width differs by quarter.
struct ConeLimit {
	// Half angles, in degrees: up, right, down and left as seen along that line. 180 everywhere is no limit.
	float angles[4] = { 180, 180, 180, 180 };
	// Turns the quarters about the line, in degrees.
	float rotate = 0;

	bool is_free() const;
	// Where the bone of that length ends that would like to end at `p_candidate`. `p_from_world` takes directions of the world, which
	// says what is up, to those of the other arguments.
	Vector3 constrain_to_cone(
			const Vector3 &p_candidate, float p_length, const Vector3 &p_parent, const Vector3 &p_joint, const Basis &p_from_world) const;
};

struct Triangle {
	Vector3 origin;
	Vector3 first;
	Vector3 second;
};

// The shortest way; none between opposite directions.
Quat rotation_between(const Vector3 &p_from, const Vector3 &p_to);
Quat average_rotation(const Quat *p_rotations, int p_count);

// Takes one triangle's origin, first edge and plane to the other's without stretching anything.
Transform get_transfer(const Triangle &p_from, const Triangle &p_to);
// The first triangle at another origin, turned part of the way to how the second one lies.
Triangle blend_triangles(const Triangle &p_from, const Triangle &p_to, const Vector3 &p_origin, float p_weight);
// The current triangle; where it is turned too far from the captured one, that one instead, turned as far as allowed.
Triangle limit_loop_rotation(const Triangle &p_captured, const Triangle &p_current, float p_max_degrees);
