// Basis, quaternion, transforms in space and in the plane, and the camera's matrix.
#include "core/containers/vector.h"
#include "core/math/camera_matrix.h"
#include "core/math/quat.h"
#include "core/math/transform_2d.h"
#include "tests/core/math/near.h"
#include "tests/reports.h"

static const Vector3 X(1, 0, 0), Y(0, 1, 0), Z(0, 0, 1);
static constexpr real_t QUARTER = Math_PI / 2;

TEST(Basis, EulerAngles) {
	// Angles are in radians, and x stays within a quarter turn, where the decomposition gives the
	// same three numbers back.
	for (const Vector3 &euler : { Vector3(0.1, 0.2, 0.3), Vector3(-1.5, 3, -3), Vector3(1.2, -2, 0) }) {
		const Basis basis(euler);
		EXPECT_TRUE(is_near(basis.get_euler_yxz(), euler));
		// The rightmost factor acts first: z, then x, then y.
		EXPECT_TRUE(is_near(Basis(Y, euler.y) * Basis(X, euler.x) * Basis(Z, euler.z), basis));
		// These angles differ from those put in, so the rebuilt basis is compared and not the
		// numbers.
		const Vector3 xyz = basis.get_euler_xyz();
		EXPECT_TRUE(is_near(Basis(X, xyz.x) * Basis(Y, xyz.y) * Basis(Z, xyz.z), basis));
		EXPECT_TRUE(is_near(Quat(euler).get_euler_yxz(), euler));
	}
	// At the poles y takes over the whole turn.
	EXPECT_TRUE(is_near(Basis(Vector3(QUARTER, 0.5, 0)).get_euler_yxz(), Vector3(QUARTER, 0.5, 0)));
	EXPECT_TRUE(is_near(Basis(Vector3(-QUARTER, 0.5, 0)).get_euler_yxz(), Vector3(-QUARTER, 0.5, 0)));
	// About x alone the angle survives beyond a quarter turn.
	EXPECT_TRUE(is_near(Basis(Vector3(2, 0, 0)).get_euler_yxz(), Vector3(2, 0, 0)));
}

TEST(Basis, ScalesAndFrames) {
	const Basis mirrored(2, 0, 0, 0, 3, 0, 0, 0, -4);
	// The determinant is negative, but the matrix does not tell which axis was mirrored, so all
	// three scales get the minus sign.
	EXPECT_EQ(mirrored.get_scale(), Vector3(-2, -3, -4));
	EXPECT_EQ(mirrored.get_scale_abs(), Vector3(2, 3, 4));

	const Basis turned(Z, QUARTER), scale(2, 0, 0, 0, 1, 0, 0, 0, 1);
	// scaled() and rotated() act after the basis, as a factor on the left. The local forms act
	// before it, as a factor on the right.
	EXPECT_TRUE(is_near(turned.scaled(Vector3(2, 1, 1)), scale * turned));
	Basis local = turned;
	local.scale_local(Vector3(2, 1, 1));
	EXPECT_TRUE(is_near(local, turned * scale));
	EXPECT_TRUE(is_near(turned.rotated(X, 1), Basis(X, 1) * turned));
	local = turned;
	local.rotate_local(X, 1);
	EXPECT_TRUE(is_near(local, turned * Basis(X, 1)));
	// Built from a rotation and a scale, a basis scales first and turns afterwards.
	EXPECT_TRUE(is_near(Basis(Quat(Z, QUARTER), Vector3(2, 1, 1)), turned * scale));
	EXPECT_TRUE(is_near(Basis(Vector3(0, 0, QUARTER), Vector3(2, 1, 1)), turned * scale));

	// What turns a little in each frame keeps its size.
	Basis mill, wheel;
	Transform moon(Basis(), X);
	// About 265 full turns in small steps, enough for rounding errors to pile up if nothing
	// corrected them. All turns are about y, so the order of factors makes no difference and the
	// three must agree.
	for (int i = 0; i < 200000; ++i) {
		mill.rotate(Y, 0.5 / 60);
		wheel.rotate_local(Y, 0.5 / 60);
		moon.rotate(Y, 0.5 / 60);
	}
	EXPECT_NEAR(mill.determinant(), 1, 1e-4);
	EXPECT_NEAR(moon.origin.length(), 1, 1e-4);
	EXPECT_TRUE(is_near(moon.basis, mill));
	EXPECT_TRUE(is_near(mill, wheel));

	// The determinant is -24 + 40 - 15 = 1, which is why the inverse has whole numbers.
	const Basis skewed(1, 2, 3, 0, 1, 4, 5, 6, 0);
	EXPECT_TRUE(is_near(skewed.inverse(), Basis(-24, 18, 5, 20, -15, -4, -5, 4, 1)));
	EXPECT_TRUE(skewed.orthonormalized().is_orthogonal());
	Reports reports;
	// The second row is twice the first, so the determinant is 0 and the basis comes back
	// unchanged.
	EXPECT_EQ(Basis(1, 2, 3, 2, 4, 6, 0, 0, 1).inverse(), Basis(1, 2, 3, 2, 4, 6, 0, 0, 1));
	EXPECT_EQ(reports.take(), "Basis::invert: Condition \"det == 0\" is true.");
}

TEST(Basis, AxisAndAngle) {
	// All ways through the conversion: identity, half turns about each axis and between them, and the rest.
	const struct {
		// A turn by 0 has no axis of its own; the first case expects y for it.
		Vector3 axis;
		real_t angle;
	} cases[] = { { Y, 0 }, { X, Math_PI }, { Y, Math_PI }, { Z, Math_PI }, { Vector3(0.6, 0.8, 0), Math_PI }, { Vector3(0, 0.6, 0.8), 2 },
		{ Vector3(0.36, 0.48, 0.8), 0.5 } };
	for (const auto &c : cases) {
		Vector3 axis;
		real_t angle;
		const Basis basis(c.axis, c.angle);
		basis.get_axis_angle(axis, angle);
		EXPECT_TRUE(is_near(axis, c.axis));
		EXPECT_NEAR(angle, c.angle, 1e-5);
		const Quat quat = basis.get_quat(), expected(c.axis, c.angle);
		// A quaternion and its negative are the same rotation, hence the absolute value.
		EXPECT_NEAR(std::abs(quat.dot(expected)), 1, 1e-6);
		EXPECT_TRUE(is_near(Basis(quat), basis));
	}
}

TEST(Basis, QuatsWantRotations) {
	const Basis doubled = Basis(Z, 1) * real_t(2);
	// Scale and mirroring are taken out before the conversion, whereas get_quat() refuses such a
	// basis and returns the identity.
	EXPECT_TRUE(is_near(doubled.get_rotation_quat(), Quat(Z, 1)));
	EXPECT_TRUE(is_near((doubled * real_t(-1)).get_rotation_quat(), Quat(Z, 1)));
	Reports reports;
	EXPECT_EQ(doubled.get_quat(), Quat());
	EXPECT_EQ(reports.take(),
			"Basis::get_quat: Condition \"!is_rotation()\" is true. Returned: Quat(): Basis must be normalized in order to be casted to a "
			"Quaternion. Use get_rotation_quat() or call orthonormalized() instead.");
}

TEST(Basis, OrthogonalIndices) {
	// A cube has 6 * 4 = 24 orientations without mirroring.
	for (int i = 0; i < 24; ++i) {
		Basis basis;
		basis.set_orthogonal_index(i);
		EXPECT_EQ(basis.determinant(), 1) << i;
		// Tilted by 0.4 about a slanted axis, the basis must still snap back to the orientation it
		// came from.
		basis.rotate(Vector3(0.36, 0.48, 0.8), 0.4);
		EXPECT_EQ(basis.get_orthogonal_index(), i);
	}
	EXPECT_EQ(Basis(Z, QUARTER).get_orthogonal_index(), 1);
	// A basis of ones equals none of the orientations, and the answer then is 0.
	EXPECT_EQ(Basis(1, 1, 1, 1, 1, 1, 1, 1, 1).get_orthogonal_index(), 0);
}

TEST(Basis, Decompositions) {
	const Basis symmetric(4, 1, 2, 1, 3, 0, 2, 0, 5);
	Basis diagonal = symmetric;
	// diagonalize() leaves the diagonal form in the object and returns the rotation. Transposed
	// rotation * diagonal * rotation gives the symmetric matrix again, as checked below.
	const Basis turned = diagonal.diagonalize();
	EXPECT_TRUE(turned.is_orthogonal());
	EXPECT_NEAR(diagonal[0].y + diagonal[0].z + diagonal[1].z, 0, 1e-4);
	EXPECT_TRUE((turned.transposed() * diagonal * turned - symmetric).get_scale_abs().length() < 1e-4);

	Reports reports;
	Basis skewed(1, 2, 0, 0, 1, 0, 0, 0, 1), rotref;
	EXPECT_EQ(skewed.diagonalize(), Basis());
	EXPECT_EQ(reports.take(), "Basis::diagonalize: Condition \"!is_symmetric()\" is true. Returned: Basis()");
	// The columns (1, 0, 0) and (2, 1, 0) are not perpendicular, so no rotation with a scale can
	// produce this basis.
	EXPECT_EQ(skewed.rotref_posscale_decomposition(rotref), Vector3());
	EXPECT_EQ(reports.take(), "Basis::rotref_posscale_decomposition: Condition \"!m.is_diagonal()\" is true. Returned: Vector3()");

	EXPECT_EQ(Basis(0, -3, 0, 2, 0, 0, 0, 0, -4).rotref_posscale_decomposition(rotref), Vector3(2, 3, 4));
	EXPECT_EQ(rotref, Basis(0, 1, 0, -1, 0, 0, 0, 0, 1));
}

TEST(Quat, Products) {
	// The order of factors matters: x * y is z, while y * x is -z.
	EXPECT_EQ(Quat(1, 0, 0, 0) * Quat(0, 1, 0, 0), Quat(0, 0, 1, 0));
	EXPECT_EQ(Quat(0, 1, 0, 0) * Quat(1, 0, 0, 0), Quat(0, 0, -1, 0));
	// Products are not normalized, the lengths multiply: 2 * 3 = 6.
	EXPECT_EQ(Quat(0, 0, 0, 2) * Quat(0, 0, 0, 3), Quat(0, 0, 0, 6));
	const Quat a(X, 0.3), b(Vector3(0.6, 0, 0.8), 1.1);
	EXPECT_TRUE(is_near(Basis(a * b), Basis(a) * Basis(b)));
	EXPECT_TRUE(is_near(b.xform(Vector3(1, 2, 3)), Basis(b).xform(Vector3(1, 2, 3))));
}

TEST(Quat, Interpolation) {
	// end and opposite are the same rotation with different signs. slerp() picks the sign that
	// gives the shorter way, so both lead to a quarter of 2, which is 0.5.
	const Quat start, end(Y, 2), opposite = -end;
	EXPECT_TRUE(is_near(start.slerp(end, 0.25), Quat(Y, 0.5)));
	EXPECT_TRUE(is_near(start.slerp(opposite, 0.25), Quat(Y, 0.5)));
	EXPECT_EQ(start.slerp(-start, 0.3), start);
	// Without a change of sign the way is the longer one.
	EXPECT_TRUE(is_near(start.slerpni(opposite, 0.25), Quat(Y, (2 - Math_TAU) / 4)));
	EXPECT_EQ(start.slerpni(-start, 0.3), start);
	// The neighbours are 0 and 3 around 1 and 2, evenly spaced, so halfway lies 1.5.
	EXPECT_TRUE(is_near(Quat(Y, 1).cubic_slerp(Quat(Y, 2), start, Quat(Y, 3), 0.5), Quat(Y, 1.5)));

	Reports reports;
	// A quaternion of length 2 is refused: slerp() then returns the identity, xform() the vector
	// as it came, and set_axis_angle() leaves the object alone when its axis is too long.
	EXPECT_EQ(start.slerp(Quat(0, 0, 0, 2), 0.5), Quat());
	EXPECT_EQ(reports.take(),
			"Quat::slerp: Condition \"!q.is_normalized()\" is true. Returned: Quat(): The end quaternion must be normalized.");
	EXPECT_EQ(Quat(0, 0, 0, 2).xform(X), X);
	EXPECT_EQ(reports.take(), "Quat::xform: Condition \"!is_normalized()\" is true. Returned: v: The quaternion must be normalized.");
	Quat kept = end;
	kept.set_axis_angle(Vector3(0, 2, 0), 1);
	EXPECT_EQ(kept, end);
	EXPECT_EQ(reports.take(), "Quat::set_axis_angle: Condition \"!axis.is_normalized()\" is true.: The axis Vector3 must be normalized.");
}

TEST(Transform, MovingAndInverting) {
	const Transform turned(Basis(Y, QUARTER), Vector3(1, 0, 0));
	// translated() moves along the own axes: x turned by a quarter about y is (0, 0, -1), added to
	// (1, 0, 0). rotated() below turns the origin as well.
	EXPECT_TRUE(is_near(turned.translated(X).origin, Vector3(1, 0, -1)));
	EXPECT_TRUE(is_near(Transform(Basis(), X).rotated(Y, QUARTER).origin, Vector3(0, 0, -1)));
	// The two inverses agree because this basis is a pure rotation. The scaled one needs
	// affine_inverse().
	EXPECT_TRUE(is_near(turned.inverse(), turned.affine_inverse()));
	const Transform scaled = turned.scaled(Vector3(2, 3, 4));
	EXPECT_TRUE(is_near(scaled.affine_inverse() * scaled, Transform()));
	EXPECT_TRUE(is_near(turned.xform_inv(turned.xform(Vector3(1, 2, 3))), Vector3(1, 2, 3)));

	// The target is turned, scaled and moved, so both ends of the interpolation have to carry all
	// three parts.
	const Transform target(Basis(Vector3(0.4, 1, 0), Vector3(1, 2, 3)), Vector3(4, 5, 6));
	EXPECT_TRUE(is_near(turned.interpolate_with(target, 0), turned));
	EXPECT_TRUE(is_near(turned.interpolate_with(target, 1), target));
}

TEST(Transform, LookingAt) {
	EXPECT_TRUE(is_near(Transform().looking_at(Vector3(0, 0, -1), Y), Transform()));
	const Transform view = Transform(Basis(), Vector3(1, 1, 1)).looking_at(Vector3(4, 1, 1), Y);
	// Forward is -z: the target lies at +x from the origin (1, 1, 1).
	EXPECT_TRUE(is_near(view.basis.xform(-Z), X));
	EXPECT_TRUE(is_near(view.basis.xform(Y), Y));

	Reports reports;
	// Three views without a direction: no distance to the target, no up vector, and an up vector
	// parallel to the line of sight, whose cross product is 0. Each time the transform comes back
	// as it was.
	EXPECT_EQ(view.looking_at(view.origin, Y), view);
	EXPECT_EQ(reports.take(), "Transform::set_look_at: Condition \"p_eye == p_target\" is true.");
	EXPECT_EQ(view.looking_at(Vector3(), Vector3()), view);
	EXPECT_EQ(reports.take(), "Transform::set_look_at: Condition \"p_up.length() == 0\" is true.");
	EXPECT_EQ(view.looking_at(view.origin + Y, Y), view);
	EXPECT_EQ(reports.take(), "Transform::set_look_at: Condition \"v_x.length() == 0\" is true.");
}

TEST(Transform, CarriesPlanesAndBoxes) {
	const Transform moved(Basis(), Vector3(1, 2, 3)), turned(Basis(Y, QUARTER), Vector3(1, 0, 0));
	// The plane y = 0 moved up by 2 has the distance 2; the shift along x and z does not matter to
	// it.
	EXPECT_EQ(moved.xform(Plane(0, 1, 0, 0)), Plane(0, 1, 0, 2));
	EXPECT_EQ(moved.xform_inv(Plane(0, 1, 0, 2)), Plane(0, 1, 0, 0));
	const AABB box(Vector3(), Vector3(1, 2, 3));
	// The turn takes (x, y, z) to (z, y, -x). x then runs from 0 to 3 and z from -1 to 0, and the
	// origin adds 1 to x.
	EXPECT_TRUE(is_near(turned.xform(box), AABB(Vector3(1, 0, -1), Vector3(3, 2, 1))));
	EXPECT_TRUE(is_near(turned.xform_inv(turned.xform(box)), box));
	// Mirroring moves the position to -1 and keeps the size positive.
	EXPECT_EQ(Transform().scaled(Vector3(-1, 1, 1)).xform(box), AABB(Vector3(-1, 0, 0), Vector3(1, 2, 3)));
}

TEST(Transform, PoseAlignment) {
	const Transform aligned = Transform(Basis(), Vector3(1, 2, 3)).hvk_kelto_pose_align();
	// The origin turns half way round y: x and z change their sign, y stays.
	EXPECT_TRUE(is_near(aligned, Transform(Basis(), Vector3(-1, 2, -3))));
	// The rotation's x and z components change their sign.
	const Quat rotation(Vector3(0.36, 0.48, 0.8), 0.7);
	const Quat mirrored(-rotation.x, rotation.y, -rotation.z, rotation.w);
	EXPECT_TRUE(is_near(Transform(Basis(rotation)).hvk_kelto_pose_align().basis, Basis(mirrored)));
}

TEST(Transform2D, PartsOfAPlacement) {
	// A negative determinant is read as a mirrored y axis. With both axes negative it is positive,
	// so the next case is a half turn with positive scales.
	EXPECT_EQ(Transform2D(2, 0, 0, -3, 0, 0).get_scale(), Vector2(2, -3));
	const Transform2D half_turn(-2, 0, 0, -3, 0, 0);
	EXPECT_EQ(half_turn.get_scale(), Vector2(2, 3));
	EXPECT_FLOAT_EQ(half_turn.get_rotation(), Math_PI);

	Transform2D placed(0, Vector2(5, 6));
	placed.scale_basis(Vector2(2, -3));
	// Setting the rotation rebuilds the axes and must keep the scale, its negative y included, and
	// the origin.
	placed.set_rotation(0.5);
	EXPECT_TRUE(is_near(placed.get_scale(), Vector2(2, -3)));
	EXPECT_FLOAT_EQ(placed.get_rotation(), 0.5);
	EXPECT_EQ(placed.get_origin(), Vector2(5, 6));
	EXPECT_TRUE(is_near(placed.affine_inverse() * placed, Transform2D()));
}

TEST(Transform2D, OrderOfProducts) {
	const Transform2D moved(0, Vector2(1, 0)), turned(QUARTER, Vector2());
	// The right factor acts first: (1, 0) turns to (0, 1) and moves to (1, 1). The other way round
	// it moves to (2, 0) and turns to (0, 2).
	EXPECT_TRUE(is_near((moved * turned).xform(Vector2(1, 0)), Vector2(1, 1)));
	EXPECT_TRUE(is_near((turned * moved).xform(Vector2(1, 0)), Vector2(0, 2)));
	EXPECT_TRUE(is_near(turned.translated(Vector2(1, 0)).get_origin(), Vector2(0, 1)));
	EXPECT_TRUE(is_near(moved.rotated(QUARTER).get_origin(), Vector2(0, 1)));
	// (x, y) becomes (-y, x), so the rectangle spans -1 to 0 in x and 0 to 2 in y.
	EXPECT_TRUE(is_near(turned.xform(Rect2(0, 0, 2, 1)), Rect2(-1, 0, 1, 2)));
	EXPECT_TRUE(is_near(turned.xform_inv(Rect2(-1, 0, 1, 2)), Rect2(0, 0, 2, 1)));

	Reports reports;
	const Transform2D flat(0, 0, 0, 0, 1, 2);
	EXPECT_EQ(flat.affine_inverse(), flat);
	EXPECT_EQ(reports.take(), "Transform2D::affine_invert: Condition \"det == 0\" is true.");
}

TEST(Transform2D, Interpolation) {
	const Transform2D from(0.2, Vector2(1, 1));
	for (real_t turn : { 0.01, 1.4, -2.5 }) {
		Transform2D to(0.2 + turn, Vector2(3, 5));
		// The target is mirrored and the start is not. Scales are mixed apart from the rotation:
		// halfway between 1 and -7 lies -3, while the angle goes half of the turn.
		to.set_scale(Vector2(3, -7));
		Transform2D middle(0.2 + turn / 2, Vector2(2, 3));
		middle.set_scale(Vector2(2, -3));
		EXPECT_TRUE(is_near(from.interpolate_with(to, 0.5), middle));
	}
}

TEST(CameraMatrix, Perspective) {
	CameraMatrix camera;
	camera.set_perspective(90, 1, 1, 100);
	// The cotangent of half of 90 degrees is 1. Depth follows from near 1 and far 100: -(100 + 1)
	// / (100 - 1) and -2 * 100 * 1 / (100 - 1).
	EXPECT_FLOAT_EQ(camera.matrix[0][0], 1);
	EXPECT_FLOAT_EQ(camera.matrix[2][2], -101.0 / 99);
	EXPECT_FLOAT_EQ(camera.matrix[3][2], -200.0 / 99);
	EXPECT_EQ(camera.matrix[2][3], -1);
	EXPECT_NEAR(camera.get_z_near(), 1, 1e-5);
	EXPECT_NEAR(camera.get_z_far(), 100, 0.01);
	EXPECT_NEAR(camera.get_fov(), 90, 1e-4);
	EXPECT_NEAR(camera.get_aspect(), 1, 1e-5);
	EXPECT_EQ(camera.get_pixels_per_meter(1000), 1000);
	EXPECT_FALSE(camera.is_orthogonal());

	const CameraMatrix kept = camera;
	// Equal near and far distances would divide by 0, so the call must leave the matrix untouched.
	camera.set_perspective(60, 1, 5, 5);
	EXPECT_EQ(memcmp(&camera, &kept, sizeof(camera)), 0);
	// With the last argument true, the 90 degrees are the angle that get_fov() returns, even at an
	// aspect of 2.
	camera.set_perspective(90, 2, 1, 100, true);
	EXPECT_NEAR(camera.get_fov(), 90, 1e-4);
	EXPECT_NEAR(camera.get_aspect(), 2, 1e-5);

	CameraMatrix left, right;
	left.set_for_hmd(1, 1, 6, 14, 4, 1.5, 0.1, 50);
	right.set_for_hmd(2, 1, 6, 14, 4, 1.5, 0.1, 50);
	// The two eyes see mirrored frustums, and the shift to the side must not be 0.
	EXPECT_FLOAT_EQ(left.matrix[2][0], -right.matrix[2][0]);
	EXPECT_NE(left.matrix[2][0], 0);
	// The sides are 3 / 4 = 0.75 and 4 / 4 = 1 before oversampling. The factor 1.5 adds 1.75 *
	// (1.5 - 1) / 2 = 0.4375 to each.
	EXPECT_NEAR(left.get_fov(), Math::rad2deg(std::atan(6.0 / 8 + 0.4375) + std::atan(8.0 / 8 + 0.4375)), 1e-3);
}

TEST(CameraMatrix, PlanesAndCorners) {
	CameraMatrix camera;
	camera.set_perspective(90, 1, 1, 10);
	const Vector<Plane> planes = camera.get_projection_planes(Transform());
	ASSERT_EQ(planes.size(), 6);
	// Normals point out of the frustum, so a point inside is over none of the planes.
	EXPECT_TRUE(is_near(planes[CameraMatrix::PLANE_NEAR], Plane(0, 0, 1, -1)));
	EXPECT_TRUE(is_near(planes[CameraMatrix::PLANE_LEFT], Plane(-Math_SQRT12, 0, Math_SQRT12, 0)));
	for (const Plane &plane : planes) {
		EXPECT_FALSE(plane.is_point_over(Vector3(0, 0, -5)));
	}

	Vector3 points[8];
	ASSERT_TRUE(camera.get_endpoints(Transform(Basis(), X), points));
	// The four far corners come first, then the near ones. At 90 degrees the half width equals the
	// distance, 10 and 1, and the transform adds 1 to x.
	const Vector3 expected[8] = { { -9, 10, -10 }, { -9, -10, -10 }, { 11, 10, -10 }, { 11, -10, -10 }, { 0, 1, -1 }, { 0, -1, -1 },
		{ 2, 1, -1 }, { 2, -1, -1 } };
	for (int i = 0; i < 8; ++i) {
		EXPECT_LT(points[i].distance_to(expected[i]), 1e-3) << i;
	}
}

TEST(CameraMatrix, Inverse) {
	CameraMatrix perspective, wide, singular;
	perspective.set_frustum(-1, 3, -2, 1, 1, 50);
	wide.set_orthogonal(-500, 500, -500, 500, 0, 10000);
	EXPECT_TRUE(wide.is_orthogonal());
	EXPECT_NEAR(wide.get_z_far(), 10000, 0.1);
	for (const CameraMatrix &matrix : { perspective, wide, CameraMatrix(Transform(Basis(Y, 1), Vector3(1, 2, 3))) }) {
		const CameraMatrix product = matrix.inverse() * matrix;
		for (int i = 0; i < 16; ++i) {
			// In a flat count of 16 the diagonal has the indices 0, 5, 10 and 15.
			EXPECT_NEAR(product.matrix[i / 4][i % 4], i % 5 == 0, 1e-5) << i;
		}
	}
	// A fresh matrix is the identity, so one 0 on its diagonal leaves a column empty and makes it
	// singular.
	singular.matrix[1][1] = 0;
	const CameraMatrix kept = singular;
	singular.invert();
	EXPECT_EQ(memcmp(&singular, &kept, sizeof(kept)), 0);

	CameraMatrix bias;
	bias.set_light_bias();
	// The bias takes -1 to 1 into 0 to 1, as in -1 * 0.5 + 0.5 = 0. Plane serves as a vector of
	// four numbers here.
	EXPECT_EQ(bias.xform4(Plane(-1, -1, -1, 1)), Plane(0, 0, 0, 1));
	EXPECT_EQ(bias.xform4(Plane(1, 1, 1, 1)), Plane(1, 1, 1, 1));
}

TEST(MathTypes, Texts) {
	const Basis counted(1, 2, 3, 4, 5, 6, 7, 8, 9.5);
	// A basis is written row by row, fractions stop after six decimals, and " - " separates a
	// basis from its origin and a box's position from its size.
	const struct {
		String text;
		const char *expected;
	} cases[] = { { Vector2(1, -0.5), "1, -0.5" }, { Rect2(1, 2, 3, 4), "1, 2, 3, 4" }, { Vector3(1, 2, 1.0 / 3), "1, 2, 0.333333" },
		{ Plane(1, 2, 3, 4), "1, 2, 3, 4" }, { Quat(), "0, 0, 0, 1" }, { AABB(X, Y), "1, 0, 0 - 0, 1, 0" },
		{ counted, "1, 2, 3, 4, 5, 6, 7, 8, 9.5" }, { Transform(counted, X), "1, 2, 3, 4, 5, 6, 7, 8, 9.5 - 1, 0, 0" },
		{ Transform2D(1, 2, 3, 4, 5, 6), "1, 2, 3, 4, 5, 6" } };
	for (const auto &c : cases) {
		EXPECT_STREQ(c.text.utf8().get_data(), c.expected);
	}
}
