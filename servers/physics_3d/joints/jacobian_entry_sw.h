// One row of a joint: a direction in which two bodies may not move, or an axis about which they may not turn, against each other.
// The angular parts are kept in each body's frame of principal inertia, where the inertia is a diagonal.
#pragma once

#include "core/math/basis.h"

struct JacobianEntrySW {
	// Zero in an angular row.
	Vector3 m_linearAxis;
	Vector3 m_angularA;
	Vector3 m_angularB;
	Vector3 m_invInertiaAngularA;
	Vector3 m_invInertiaAngularB;
	// Inverse of the effective mass along the row: 0 when neither body gives way, and then there is nothing to solve.
	real_t m_Adiag = 0;

	JacobianEntrySW() = default;
	// Linear row. The relative positions go from the centre of mass to the anchor, along the world's axes.
	JacobianEntrySW(const Basis &p_world_to_a, const Basis &p_world_to_b, const Vector3 &p_rel_pos_a, const Vector3 &p_rel_pos_b,
			const Vector3 &p_axis, const Vector3 &p_inv_inertia_a, real_t p_inv_mass_a, const Vector3 &p_inv_inertia_b,
			real_t p_inv_mass_b);
	// Angular row.
	JacobianEntrySW(const Vector3 &p_axis, const Basis &p_world_to_a, const Basis &p_world_to_b, const Vector3 &p_inv_inertia_a,
			const Vector3 &p_inv_inertia_b);

	// What an impulse along the row is worth against a difference in velocity: 0 when neither body gives way.
	real_t get_effective_mass() const { return m_Adiag > 0 ? 1 / m_Adiag : 0; }
};
