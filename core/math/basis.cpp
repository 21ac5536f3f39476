/*
 * Builds 3x3 matrices from axis and angle, quaternion, Euler angles or grid index, and takes them
 * apart again. Setters replace the whole matrix; those that also take a scale put it on the right
 * of the rotation, so it acts along the basis's own axes. The way back is stricter: `get_quat`
 * accepts only a pure rotation, so for scaled or mirrored input the `get_rotation_` methods first
 * orthonormalize and remove the mirroring. Scale is read from column lengths and the sign of the
 * determinant.
 */
#include "core/math/basis.h"

#include "core/base/error_macros.h"
#include "core/math/quat.h"
#include "core/text/ustring.h"

#include <iterator>

// Beyond this sine an angle of 90 degrees leaves the other two undetermined.
static constexpr double POLE = 1.0 - CMP_EPSILON;

// The place in this table is the index that `get_orthogonal_index` returns and
// `set_orthogonal_index` takes, so a new order would change the meaning of stored indices. Every
// entry has determinant 1.
static constexpr Basis ORTHOGONAL_BASES[] = {
	Basis(1, 0, 0, 0, 1, 0, 0, 0, 1),
	Basis(0, -1, 0, 1, 0, 0, 0, 0, 1),
	Basis(-1, 0, 0, 0, -1, 0, 0, 0, 1),
	Basis(0, 1, 0, -1, 0, 0, 0, 0, 1),
	Basis(1, 0, 0, 0, 0, -1, 0, 1, 0),
	Basis(0, 0, 1, 1, 0, 0, 0, 1, 0),
	Basis(-1, 0, 0, 0, 0, 1, 0, 1, 0),
	Basis(0, 0, -1, -1, 0, 0, 0, 1, 0),
	Basis(1, 0, 0, 0, -1, 0, 0, 0, -1),
	Basis(0, 1, 0, 1, 0, 0, 0, 0, -1),
	Basis(-1, 0, 0, 0, 1, 0, 0, 0, -1),
	Basis(0, -1, 0, -1, 0, 0, 0, 0, -1),
	Basis(1, 0, 0, 0, 0, 1, 0, -1, 0),
	Basis(0, 0, -1, 1, 0, 0, 0, -1, 0),
	Basis(-1, 0, 0, 0, 0, -1, 0, -1, 0),
	Basis(0, 0, 1, -1, 0, 0, 0, -1, 0),
	Basis(0, 0, 1, 0, 1, 0, -1, 0, 0),
	Basis(0, -1, 0, 0, 0, 1, -1, 0, 0),
	Basis(0, 0, -1, 0, -1, 0, -1, 0, 0),
	Basis(0, 1, 0, 0, 0, -1, -1, 0, 0),
	Basis(0, 0, 1, 0, -1, 0, 1, 0, 0),
	Basis(0, 1, 0, 0, 0, 1, 1, 0, 0),
	Basis(0, 0, -1, 0, 1, 0, 1, 0, 0),
	Basis(0, -1, 0, 0, 0, -1, 1, 0, 0),
};

// The product holds the dot products of the rows, so they must have length 1 as well as be
// perpendicular: a uniform scale of 2 gives 4 on the diagonal and fails. Mirroring passes.
bool Basis::is_orthogonal() const { return (*this * transposed()).is_equal_approx(Basis()); }

bool Basis::is_diagonal() const {
	const Vector3 &x = elements[0], &y = elements[1], &z = elements[2];
	for (real_t off_diagonal : { x.y, x.z, y.x, y.z, z.x, z.y }) {
		// Written as a negation so that NaN, which fails every comparison, makes the matrix count
		// as not diagonal.
		if (!(std::abs(off_diagonal) < CMP_EPSILON2)) {
			return false;
		}
	}
	return true;
}

bool Basis::is_symmetric() const {
	return Math::is_equal_approx_ratio(elements[0].y, elements[1].x) && Math::is_equal_approx_ratio(elements[0].z, elements[2].x) &&
			Math::is_equal_approx_ratio(elements[1].z, elements[2].y);
}

bool Basis::is_rotation() const { return Math::is_unit_squared_length(determinant()) && is_orthogonal(); }

void Basis::invert() {
	const auto cofactor = [this](int p_row1, int p_column1, int p_row2, int p_column2) {
		return elements[p_row1][p_column1] * elements[p_row2][p_column2] - elements[p_row1][p_column2] * elements[p_row2][p_column1];
	};
	// Cofactors of the first row. The column order carries the alternating sign, so no minus is
	// needed. They serve twice: dotted with the row they give the determinant, and divided by it
	// they are the first column of the inverse. For a diagonal of 2, 4, 5 that is 20 / 40 = 0.5 at
	// the top left.
	const Vector3 co(cofactor(1, 1, 2, 2), cofactor(1, 2, 2, 0), cofactor(1, 0, 2, 1));
	const real_t det = elements[0].dot(co);
	FAIL_IF(det == 0);
	const real_t s = 1 / det;
	*this = Basis(co.x * s, cofactor(0, 2, 2, 1) * s, cofactor(0, 1, 1, 2) * s, co.y * s, cofactor(0, 0, 2, 2) * s,
			cofactor(0, 2, 1, 0) * s, co.z * s, cofactor(0, 1, 2, 0) * s, cofactor(0, 0, 1, 1) * s);
}

Basis Basis::inverse() const {
	Basis basis = *this;
	basis.invert();
	return basis;
}

void Basis::orthonormalize() {
	const Vector3 x = get_axis(0).normalized();
	Vector3 y = get_axis(1);
	// Gram-Schmidt: takes away the part that lies along x, so (1, 1, 0) beside an x axis of (1, 0,
	// 0) becomes (0, 1, 0). z then loses its parts along both but stays on its side, which is why
	// a mirrored basis remains mirrored.
	y = (y - x * x.dot(y)).normalized();
	Vector3 z = get_axis(2);
	z = (z - x * x.dot(z) - y * y.dot(z)).normalized();
	*this = from_columns(x, y, z);
}

Basis Basis::orthonormalized() const {
	Basis basis = *this;
	basis.orthonormalize();
	return basis;
}

Basis Basis::unmirrored() const {
	Basis basis = *this;
	if (determinant() < 0) {
		basis.set_axis(0, -get_axis(0));
	}
	return basis;
}

Basis Basis::get_turn() const {
	const Vector3 z = get_axis(2).normalized();
	Vector3 y = get_axis(1);
	y = (y - z * z.dot(y)).normalized();
	// The x axis is made from the other two, never read, so the result is right-handed even for a
	// basis that mirrors. `get_turned_scale` holds the sign lost here.
	return from_columns(y.cross(z), y, z);
}

// Lengths can't tell which axis was mirrored, so all three take the sign. This matches
// `get_rotation_quat`, which negates the whole matrix: for perpendicular axes, that rotation times
// this scale gives the basis back.
Vector3 Basis::get_scale() const { return get_scale_abs() * SIGN(determinant()); }

Vector3 Basis::get_scale_abs() const { return Vector3(get_axis(0).length(), get_axis(1).length(), get_axis(2).length()); }

Vector3 Basis::get_turned_scale() const { return get_scale_abs() * Vector3(SIGN(determinant()), 1, 1); }

Vector3 Basis::get_scale_local() const {
	return Vector3(elements[0].length(), elements[1].length(), elements[2].length()) * SIGN(determinant());
}

void Basis::set_axis_angle(const Vector3 &p_axis, real_t p_phi) {
	FAIL_IF(!p_axis.is_normalized(), "The axis Vector3 must be normalized.");
	// Rodrigues' formula. A quarter turn about z has c = 0 and s = 1 and yields the rows (0, -1,
	// 0), (1, 0, 0), (0, 0, 1).
	const Vector3 squared = p_axis * p_axis;
	const real_t c = std::cos(p_phi), s = std::sin(p_phi), t = 1 - c;
	const real_t xy = p_axis.x * p_axis.y * t, xz = p_axis.x * p_axis.z * t, yz = p_axis.y * p_axis.z * t;
	const real_t xs = p_axis.x * s, ys = p_axis.y * s, zs = p_axis.z * s;
	*this = Basis(squared.x + c * (1 - squared.x), xy - zs, xz + ys, xy + zs, squared.y + c * (1 - squared.y), yz - xs, xz - ys, yz + xs,
			squared.z + c * (1 - squared.z));
}

void Basis::set_axis_angle_scale(const Vector3 &p_axis, real_t p_phi, const Vector3 &p_scale) {
	// The scale has to come first: `rotate` multiplies from the left, which leaves the column
	// lengths equal to `p_scale`.
	set_diagonal(p_scale);
	rotate(p_axis, p_phi);
}

void Basis::get_axis_angle(Vector3 &r_axis, real_t &r_angle) const {
	// Half turns are numerically weak, so what counts as one is wide.
	constexpr double epsilon = 0.01, epsilon2 = 0.1;
	const Vector3 &row0 = elements[0], &row1 = elements[1], &row2 = elements[2];
	const real_t trace = row0.x + row1.y + row2.z;

	// The differences are twice the sine of the angle times the axis. When all are near 0 the
	// angle is near 0 or a half turn, and they no longer give a usable axis.
	if (std::abs(row1.x - row0.y) < epsilon && std::abs(row2.x - row0.z) < epsilon && std::abs(row2.y - row1.z) < epsilon) {
		if (std::abs(row0.y + row1.x) < epsilon2 && std::abs(row0.z + row2.x) < epsilon2 && std::abs(row1.z + row2.y) < epsilon2 &&
				std::abs(trace - 3) < epsilon2) {
			// Without a turn any axis would do; this one has length 1.
			r_axis = Vector3(0, 1, 0);
			r_angle = 0;
			return;
		}

		r_angle = Math_PI;
		// A half turn is twice the axis's outer product with itself minus the identity, so these
		// are squares and products of the axis's components. Dividing by the root of the largest
		// square keeps the division stable: a diagonal of -1, 1, -1 gives yy = 1 and the axis (0,
		// 1, 0).
		const real_t xx = (row0.x + 1) / 2, yy = (row1.y + 1) / 2, zz = (row2.z + 1) / 2;
		const real_t xy = (row1.x + row0.y) / 4, xz = (row2.x + row0.z) / 4, yz = (row2.y + row1.z) / 4;
		if (xx > yy && xx > zz) {
			const real_t x = std::sqrt(xx);
			r_axis = xx < epsilon ? Vector3(0, Math_SQRT12, Math_SQRT12) : Vector3(x, xy / x, xz / x);
		} else if (yy > zz) {
			const real_t y = std::sqrt(yy);
			r_axis = yy < epsilon ? Vector3(Math_SQRT12, 0, Math_SQRT12) : Vector3(xy / y, y, yz / y);
		} else {
			const real_t z = std::sqrt(zz);
			r_axis = zz < epsilon ? Vector3(Math_SQRT12, Math_SQRT12, 0) : Vector3(xz / z, yz / z, z);
		}
		return;
	}

	// A quarter turn about z has trace 1, hence acos(0), and `turn` = (0, 0, 2), which is divided
	// by its length. `acos` gives 0 to pi, so the sense of the turn lies in the axis.
	const Vector3 turn(row2.y - row1.z, row0.z - row2.x, row1.x - row0.y);
	r_angle = std::acos((trace - 1) / 2);
	r_axis = turn / turn.length();
}

void Basis::rotate(const Vector3 &p_axis, real_t p_phi) { *this = rotated(p_axis, p_phi); }

Basis Basis::rotated(const Vector3 &p_axis, real_t p_phi) const {
	// The failed constructor leaves an identity, so the product is this basis unchanged.
	if (!p_axis.is_normalized()) {
		// Reports it.
		return Basis(p_axis, p_phi) * *this;
	}
	return from_columns(get_axis(0).rotated(p_axis, p_phi), get_axis(1).rotated(p_axis, p_phi), get_axis(2).rotated(p_axis, p_phi));
}

void Basis::rotate(const Quat &p_quat) { *this = rotated(p_quat); }

Basis Basis::rotated(const Quat &p_quat) const { return Basis(p_quat) * *this; }

// The rows turn the other way.
void Basis::rotate_local(const Vector3 &p_axis, real_t p_phi) { *this = transposed().rotated(p_axis, -p_phi).transposed(); }

void Basis::set_quat(const Quat &p_quat) {
	// Dividing by the squared length lets a quaternion of another length give the same rotation:
	// x, y, z, w of 0, 0, 1, 1 is a quarter turn about z. All zeros would divide by 0.
	const real_t s = 2 / p_quat.length_squared();
	const real_t xs = p_quat.x * s, ys = p_quat.y * s, zs = p_quat.z * s;
	const real_t wx = p_quat.w * xs, wy = p_quat.w * ys, wz = p_quat.w * zs;
	const real_t xx = p_quat.x * xs, xy = p_quat.x * ys, xz = p_quat.x * zs;
	const real_t yy = p_quat.y * ys, yz = p_quat.y * zs, zz = p_quat.z * zs;
	*this = Basis(1 - (yy + zz), xy - wz, xz + wy, xy + wz, 1 - (xx + zz), yz - wx, xz - wy, yz + wx, 1 - (xx + yy));
}

void Basis::set_quat_scale(const Quat &p_quat, const Vector3 &p_scale) {
	set_diagonal(p_scale);
	rotate(p_quat);
}

Quat Basis::get_quat() const {
	FAIL_IF_V(!is_rotation(), Quat(),
			"Basis must be normalized in order to be casted to a Quaternion. Use get_rotation_quat() or call orthonormalized() instead.");
	const Basis &m = *this;
	const real_t trace = m[0].x + m[1].y + m[2].z;
	// The trace is 4 * w * w - 1, so here w is above 1/2 and fit to divide by.
	if (trace > 0) {
		real_t s = std::sqrt(trace + 1);
		const real_t w = s / 2;
		s = real_t(0.5) / s;
		return Quat((m[2].y - m[1].z) * s, (m[0].z - m[2].x) * s, (m[1].x - m[0].y) * s, w);
	}

	// Otherwise w may be 0, so the largest diagonal element picks the component to start from. A
	// half turn about x has the diagonal 1, -1, -1: i = 0, s = 2 and x = 1. j and k follow in
	// cyclic order, which the sign of w relies on.
	const int i = m[0].x < m[1].y ? (m[1].y < m[2].z ? 2 : 1) : (m[0].x < m[2].z ? 2 : 0);
	const int j = (i + 1) % 3, k = (i + 2) % 3;
	real_t s = std::sqrt(m[i][i] - m[j][j] - m[k][k] + 1);
	Quat quat;
	quat[i] = s / 2;
	s = real_t(0.5) / s;
	quat[j] = (m[j][i] + m[i][j]) * s;
	quat[k] = (m[k][i] + m[i][k]) * s;
	quat.w = (m[k][j] - m[j][k]) * s;
	return quat;
}

// The basis without its scale and mirroring.
static Basis pure_rotation(const Basis &p_basis) {
	const Basis basis = p_basis.orthonormalized();
	// Negating three axes flips the sign of the determinant, turning -1 into 1 and keeping the
	// axes perpendicular.
	return basis.determinant() < 0 ? basis * real_t(-1) : basis;
}

Quat Basis::get_rotation_quat() const { return pure_rotation(*this).get_quat(); }

Vector3 Basis::get_rotation_euler() const { return pure_rotation(*this).get_euler_yxz(); }

void Basis::set_euler_yxz(const Vector3 &p_euler) {
	const real_t cx = std::cos(p_euler.x), sx = std::sin(p_euler.x);
	const real_t cy = std::cos(p_euler.y), sy = std::sin(p_euler.y);
	const real_t cz = std::cos(p_euler.z), sz = std::sin(p_euler.z);
	*this = Basis(cy, 0, sy, 0, 1, 0, -sy, 0, cy) * Basis(1, 0, 0, 0, cx, -sx, 0, sx, cx) * Basis(cz, -sz, 0, sz, cz, 0, 0, 0, 1);
}

void Basis::set_euler_scale(const Vector3 &p_euler, const Vector3 &p_scale) { *this = Basis(p_euler) * p_scale.to_diagonal_matrix(); }

Vector3 Basis::get_euler_yxz() const {
	const Basis &m = *this;
	const real_t m12 = m[1].z;
	// At a pole y and z turn about the same line and only their sum, or at the other pole their
	// difference, can be read. y takes it all: x = -90, y = 30, z = 20 degrees comes back as -90,
	// 50, 0.
	if (m12 >= POLE) {
		return Vector3(-Math_PI / 2, -std::atan2(m[0].y, m[0].x), 0);
	}
	if (m12 <= -POLE) {
		return Vector3(Math_PI / 2, std::atan2(m[0].y, m[0].x), 0);
	}
	// Turned about x alone: keeps the angle exact beyond 90 degrees.
	if (m[1].x == 0 && m[0].y == 0 && m[0].z == 0 && m[2].x == 0 && m[0].x == 1) {
		// `asin` ends at 90 degrees, so 120 about x would otherwise come back as 60 with half
		// turns about y and z.
		return Vector3(std::atan2(-m12, m[1].y), 0, 0);
	}
	return Vector3(std::asin(-m12), std::atan2(m[0].z, m[2].z), std::atan2(m[1].x, m[1].y));
}

Vector3 Basis::get_euler_xyz() const {
	const Basis &m = *this;
	const real_t sy = m[0].z;
	// Here x and z merge at the poles, and x takes the whole angle.
	if (sy >= POLE) {
		return Vector3(std::atan2(m[2].y, m[1].y), Math_PI / 2, 0);
	}
	if (sy <= -POLE) {
		return Vector3(std::atan2(m[2].y, m[1].y), -Math_PI / 2, 0);
	}
	if (m[1].x == 0 && m[0].y == 0 && m[1].z == 0 && m[2].y == 0 && m[1].y == 1) {
		return Vector3(0, std::atan2(m[0].z, m[0].x), 0);
	}
	return Vector3(std::atan2(-m[1].z, m[2].z), std::asin(sy), std::atan2(-m[0].y, m[0].x));
}

int Basis::get_orthogonal_index() const {
	Basis rounded;
	for (int i = 0; i < 3; ++i) {
		for (int j = 0; j < 3; ++j) {
			const real_t v = elements[i][j];
			rounded[i][j] = v > 0.5 ? 1 : (v < -0.5 ? -1 : 0);
		}
	}
	for (size_t i = 0; i < std::size(ORTHOGONAL_BASES); ++i) {
		if (ORTHOGONAL_BASES[i] == rounded) {
			return int(i);
		}
	}
	// No match, as with a mirrored basis or one scaled below a half, gives the same 0 as the
	// identity.
	return 0;
}

void Basis::set_orthogonal_index(int p_index) {
	FAIL_INDEX(p_index, 24);
	*this = ORTHOGONAL_BASES[p_index];
}

Basis Basis::slerp(const Basis &p_target, real_t p_t) const {
	// `get_quat` reports a basis that is not a pure rotation and puts the identity in its place.
	Basis basis(get_quat().slerp(p_target.get_quat(), p_t));
	for (int i = 0; i < 3; ++i) {
		basis[i] *= Math::lerp(elements[i].length(), p_target[i].length(), p_t);
	}
	return basis;
}

// Jacobi's method: turns the largest element off the diagonal to 0 until none is left.
Basis Basis::diagonalize() {
	FAIL_IF_V(!is_symmetric(), Basis());
	constexpr int max_iterations = 1024;
	const auto squared = [this](int p_row, int p_column) { return elements[p_row][p_column] * elements[p_row][p_column]; };

	real_t rest = squared(0, 1) + squared(0, 2) + squared(1, 2);
	Basis turned;
	for (int iteration = 0; rest > CMP_EPSILON2 && iteration < max_iterations; ++iteration) {
		// Picks the largest of the three elements above the diagonal.
		int i = 0, j = squared(0, 1) > squared(0, 2) ? 1 : 2;
		if (squared(1, 2) > squared(0, j)) {
			i = 1;
			j = 2;
		}
		// Equal diagonal elements would divide by 0; 45 degrees is the answer there. With 2 on the
		// diagonal and 1 beside it the turn leaves 1 and 3.
		const real_t angle = Math::is_equal_approx(elements[j][j], elements[i][i])
				? real_t(Math_PI / 4)
				: real_t(0.5 * std::atan(2 * elements[i][j] / (elements[j][j] - elements[i][i])));
		Basis turn;
		turn[i][i] = turn[j][j] = std::cos(angle);
		turn[j][i] = std::sin(angle);
		turn[i][j] = -turn[j][i];

		// The turn clears this element and keeps the sum of the other two squares, so subtracting
		// suffices. It must come before the matrix changes, as `squared` reads the current
		// elements.
		rest -= squared(i, j);
		*this = turn * *this * turn.transposed();
		// Newest on the left, so `turned` * original * its transpose is the diagonal matrix, and
		// the rows of `turned` are the eigenvectors.
		turned = turn * turned;
	}
	return turned;
}

Vector3 Basis::rotref_posscale_decomposition(Basis &r_rotref) const {
	FAIL_IF_V(determinant() == 0, Vector3());
	// Holds the dot products of the columns; anything off the diagonal means shear, which a
	// rotation and a scale can't express.
	const Basis m = transposed() * *this;
	FAIL_IF_V(!m.is_diagonal(), Vector3());
	// The signed scale moves the mirroring out of the rotation: a diagonal of -2, 3, 4 leaves 1,
	// -1, -1 in `r_rotref` and returns (2, 3, 4).
	const Vector3 scale = get_scale();
	const Basis rotref = *this * scale.inverse().to_diagonal_matrix();
	r_rotref = rotref;
	FAIL_IF_V(!rotref.is_orthogonal(), Vector3());
	return scale.abs();
}

Basis::operator String() const { return String(elements[0]) + ", " + String(elements[1]) + ", " + String(elements[2]); }
