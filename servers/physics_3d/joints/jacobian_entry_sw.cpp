/*
 * Fills in a row, linear or angular, from the state of both bodies, so that solving needs only the
 * stored products. B's parts use the negated axis, since it receives the opposite impulse. Members
 * are initialized in the order the struct declares them, and each builds on earlier ones, so that
 * order must stay.
 */
#include "servers/physics_3d/joints/jacobian_entry_sw.h"

#include "core/base/error_macros.h"

JacobianEntrySW::JacobianEntrySW(const Basis &p_world_to_a, const Basis &p_world_to_b, const Vector3 &p_rel_pos_a,
		const Vector3 &p_rel_pos_b, const Vector3 &p_axis, const Vector3 &p_inv_inertia_a, real_t p_inv_mass_a,
		const Vector3 &p_inv_inertia_b, real_t p_inv_mass_b) :
		m_linearAxis(p_axis),
		m_angularA(p_world_to_a.xform(p_rel_pos_a.cross(p_axis))), m_angularB(p_world_to_b.xform(p_rel_pos_b.cross(-p_axis))),
		m_invInertiaAngularA(p_inv_inertia_a * m_angularA), m_invInertiaAngularB(p_inv_inertia_b * m_angularB),
		m_Adiag(p_inv_mass_a + m_invInertiaAngularA.dot(m_angularA) + p_inv_mass_b + m_invInertiaAngularB.dot(m_angularB)) {
	// Only checks: the row is already filled, and a diagonal of 0 yields an effective mass of 0.
	FAIL_IF(m_Adiag <= real_t(0.0));
}

JacobianEntrySW::JacobianEntrySW(const Vector3 &p_axis, const Basis &p_world_to_a, const Basis &p_world_to_b,
		const Vector3 &p_inv_inertia_a, const Vector3 &p_inv_inertia_b) :
		m_angularA(p_world_to_a.xform(p_axis)),
		m_angularB(p_world_to_b.xform(-p_axis)), m_invInertiaAngularA(p_inv_inertia_a * m_angularA),
		m_invInertiaAngularB(p_inv_inertia_b * m_angularB),
		m_Adiag(m_invInertiaAngularA.dot(m_angularA) + m_invInertiaAngularB.dot(m_angularB)) {
	FAIL_IF(m_Adiag <= real_t(0.0));
}
