/*
 * Builds a Bullet transform with unit axes. Axes without length are rebuilt from those that have
 * one, then all three are normalized and, if mirrored, negated together. Where that fails the turn
 * becomes the identity, and the origin is kept.
 */
#include "modules/bullet/bullet_conversions.h"

// Negated so that a NaN length counts as degenerate too.
static bool _is_degenerate(const btVector3 &p_column) { return !(p_column.length2() >= BULLET_NO_LENGTH); }

// The wanted one may itself have no length, when the other axis lies badly.
static btVector3 _perpendicular(const btVector3 &p_wanted, const btVector3 &p_axis) {
	if (!_is_degenerate(p_wanted)) {
		return p_wanted;
	}
	btVector3 first, second;
	btPlaneSpace1(p_axis.normalized(), first, second);
	return first;
}

btTransform to_bullet_unscaled(const Transform &p_transform) {
	btTransform transform = to_bullet(p_transform);
	btMatrix3x3 &basis = transform.getBasis();
	btVector3 c0 = basis.getColumn(0), c1 = basis.getColumn(1), c2 = basis.getColumn(2);
	const int missing = _is_degenerate(c0) | _is_degenerate(c1) << 1 | _is_degenerate(c2) << 2;
	switch (missing) {
		case 0: break;
		case 1: c0 = c1.cross(c2); break;
		case 2: c1 = c2.cross(c0); break;
		case 4: c2 = c0.cross(c1); break;
		// Only c1 is left: (0, 2, 0) gives c0 = (2, 0, 0) and c2 = (0, 0, 4).
		case 5:
			c0 = _perpendicular(btVector3(c1.y(), -c1.x(), 0), c1);
			c2 = c0.cross(c1);
			break;
		case 3:
			c1 = _perpendicular(btVector3(0, c2.z(), -c2.y()), c2);
			c0 = c1.cross(c2);
			break;
		case 6:
			c2 = _perpendicular(btVector3(-c0.z(), 0, c0.x()), c0);
			c1 = c2.cross(c0);
			break;
	}
	// Parallel axes end here as well, as their cross product has no length.
	if (missing == 7 || _is_degenerate(c0) || _is_degenerate(c1) || _is_degenerate(c2)) {
		basis.setIdentity();
		return transform;
	}
	c0.normalize();
	c1.normalize();
	c2.normalize();
	basis.setValue(c0.x(), c1.x(), c2.x(), c0.y(), c1.y(), c2.y(), c0.z(), c1.z(), c2.z());
	if (basis.determinant() < 0) {
		basis = basis * btScalar(-1);
	}
	return transform;
}
