// Curves of values, paths in the plane and in space, gradients.
#include "core/object/class_db.h"
#include "scene/curves/curve.h"
#include "scene/curves/curve_2d.h"
#include "scene/curves/curve_3d.h"
#include "scene/curves/gradient.h"
#include "tests/reports.h"
#include "tests/scene/signal_counter.h"

#include <gtest/gtest.h>

TEST(Curve, FollowsItsPoints) {
	const Ref<Curve> curve(memnew(Curve));
	SignalCounter *changes = memnew(SignalCounter);
	curve->connect("changed", changes, "count");
	EXPECT_EQ(curve->interpolate_baked(0.5f), 0);
	// Offsets are held within 0 to 1, so 1.5 becomes 1 and -1 becomes 0. The second point sorts
	// before the first and gets index 0, and 0.5 then lies halfway between the values 1 and 2.
	EXPECT_EQ(curve->add_point(Vector2(1.5f, 2)), 0);
	EXPECT_EQ(curve->add_point(Vector2(-1, 1)), 0);
	EXPECT_EQ(curve->interpolate(0.5f), 1.5f);
	EXPECT_FLOAT_EQ(curve->interpolate_baked(0.5f), 1.5f);
	EXPECT_EQ(curve->interpolate_baked(NAN), 1);
	EXPECT_EQ(curve->interpolate_baked(1e30f), 2);

	// Linear sides follow their neighbours, and a point takes its slopes along.
	EXPECT_EQ(curve->add_point(Vector2(0.5f, 0), 0, 0, Curve::TANGENT_LINEAR, Curve::TANGENT_LINEAR), 1);
	// From (0, 1) to (0.5, 0) the slope is -1 / 0.5 = -2. Once the neighbour's value is 3 it is -3
	// / 0.5 = -6.
	EXPECT_FLOAT_EQ(curve->get_point_left_tangent(1), -2);
	curve->set_point_value(0, 3);
	EXPECT_FLOAT_EQ(curve->get_point_left_tangent(1), -6);
	// Throws away the changes counted so far, so that the 2 below comes from the move alone.
	changes->take();
	EXPECT_EQ(curve->set_point_offset(1, 1), 1);
	EXPECT_EQ(changes->take(), 2);
	// Above its neighbour there is no slope, and no value that is none.
	EXPECT_EQ(curve->get_point_right_tangent(1), 0);
	EXPECT_EQ(curve->interpolate(1), 2);
	curve->clean_dupes();
	EXPECT_EQ(curve->get_point_count(), 2);

	const Ref<Curve> copy(memnew(Curve));
	copy->set_data(curve->get_data());
	EXPECT_EQ(copy->get_data(), curve->get_data());
	const Reports reports;
	// The third entry is a whole number where a real one is asked for. Refused data leaves the
	// copy empty; the two points it had aren't kept.
	copy->set_data(Array{ Vector2(), 0, 0, 0, 0 });
	EXPECT_TRUE(reports.has("input[i + 2].get_type() != Variant::REAL"));
	EXPECT_EQ(copy->get_point_count(), 0);
	memdelete(changes);
}

TEST(Curve2D, IsFollowedByDistance) {
	Curve2D *path = memnew(Curve2D);
	const Ref<Curve2D> holder(path);
	path->add_point(Vector2(0, 0));
	path->add_point(Vector2(12, 0));
	// Two whole gaps of 5 and one of about 2.
	EXPECT_EQ(path->get_baked_points().size(), 4);
	EXPECT_NEAR(path->get_baked_length(), 12, 0.05);
	EXPECT_NEAR(path->interpolate_baked(11).x, 11, 0.05);
	EXPECT_NEAR(path->interpolate_baked(11, true).x, 11, 0.4);
	// One place in each baked gap: 0 to 5, 5 to 10 and 10 to 12. The nearest point lies straight
	// across, so its distance along the path is x.
	for (float x : { 3.0f, 7.0f, 11.5f }) {
		EXPECT_NEAR(path->get_closest_offset(Vector2(x, 4)), x, 0.05);
		EXPECT_NEAR(path->get_closest_point(Vector2(x, 4)).x, x, 0.05);
	}
	EXPECT_EQ(path->interpolatef(0.5f), Vector2(6, 0));
	EXPECT_EQ(path->tessellate().size(), 2);

	path->set_point_out(0, Vector2(0, 20));
	const PoolVector2Array drawn = path->tessellate();
	EXPECT_GT(drawn.size(), 5);
	EXPECT_LT(drawn.size(), 66);
	// No bend is flat enough for a tolerance of -1, so a limit on the depth has to end the
	// halving: 2^17 pieces at most, which have 131073 ends.
	EXPECT_LE(path->tessellate(1000, -1).size(), (1 << 17) + 1);
}

// Whatever is set: a path ends, and its values are numbers.
TEST(Curve3D, BearsPathsThatAreNone) {
	// 1e38 is a number, but its square overflows a float. The last place lies along y, where the
	// default up vector points, too.
	const Vector3 places[] = { Vector3(), Vector3(1, 2, 3), Vector3(1e9f, 0, 0), Vector3(1e38f, 1e38f, 0), Vector3(NAN, 0, 0),
		Vector3(0, 50, 0) };
	for (const Vector3 &from : places) {
		for (const Vector3 &to : places) {
			// Steps of zero, below zero or no number would never reach the end of a path if they
			// were taken as they are.
			for (float interval : { -1.0f, 0.0f, 0.2f, 1e30f, INFINITY, NAN }) {
				const Ref<Curve3D> path(memnew(Curve3D));
				path->set_bake_interval(interval);
				path->add_point(from);
				path->add_point(to);
				path->add_point(to);
				const float length = path->get_baked_length();
				EXPECT_TRUE(std::isfinite(length));
				for (float offset : { 0.0f, length / 2, length, INFINITY, NAN }) {
					EXPECT_TRUE(std::isfinite(path->interpolate_baked(offset).length())) << from.x << " " << to.x << " " << interval;
					EXPECT_TRUE(std::isfinite(path->interpolate_baked_tilt(offset)));
					EXPECT_NEAR(path->interpolate_baked_up_vector(offset, true).length(), 1, 0.01);
				}
				EXPECT_TRUE(std::isfinite(path->get_closest_offset(Vector3(1, 1, 1))));
			}
		}
	}
}

TEST(Curve3D, CarriesItsUpVectorAlong) {
	const Ref<Curve3D> path(memnew(Curve3D));
	path->add_point(Vector3());
	path->add_point(Vector3(2, 0, 0));
	EXPECT_EQ(path->interpolate_baked_up_vector(1), Vector3(0, 1, 0));
	path->set_point_tilt(0, Math_PI / 2);
	path->set_point_tilt(1, Math_PI / 2);
	EXPECT_NEAR(path->interpolate_baked_up_vector(1, true).z, 1, 0.001);
	const Ref<Curve3D> copy(memnew(Curve3D));
	copy->set("_data", path->get("_data"));
	EXPECT_EQ(copy->get_point_tilt(1), path->get_point_tilt(1));
	// Replaces the two points from before, so the count stays 2. The second array gives incoming
	// handles and may be shorter than the first.
	path->hvk_add_points(PoolVector3Array{ Vector3(0, 0, 0), Vector3(0, 5, 0) }, PoolVector3Array{ Vector3(1, 0, 0) });
	EXPECT_EQ(path->get_point_count(), 2);
	EXPECT_EQ(path->get_point_in(0), Vector3(1, 0, 0));
	// The path climbs along y now, so up can't be y as well and has to stand square to it.
	EXPECT_EQ(path->interpolate_baked_up_vector(0), Vector3(0, 0, -1));
}

TEST(Gradient, BlendsItsStops) {
	const Ref<Gradient> gradient(memnew(Gradient));
	EXPECT_EQ(gradient->get_color_at_offset(0.5f), Color(0.5f, 0.5f, 0.5f));
	// A new stop waits at the end of the list until an order is needed. get_offset sorts the list
	// itself, so get_offsets shows 0.5 at index 2 before that call and 1 after it.
	gradient->add_point(0.5f, Color(1, 0, 0));
	EXPECT_EQ(gradient->get_offsets()[2], 0.5f);
	EXPECT_EQ(gradient->get_offset(2), 1);
	EXPECT_EQ(gradient->get_offsets()[2], 1);
	const struct {
		float offset;
		Color color;
	} cases[] = { { -1, Color(0, 0, 0) }, { 0.25f, Color(0.5f, 0, 0) }, { 0.5f, Color(1, 0, 0) }, { 0.75f, Color(1, 0.5f, 0.5f) },
		{ 2, Color(1, 1, 1) } };
	for (const auto &[offset, color] : cases) {
		EXPECT_EQ(gradient->get_color_at_offset(offset), color) << offset;
	}
	gradient->set_offsets(Vector<float>());
	EXPECT_EQ(gradient->get_color_at_offset(0.5f), Color(0, 0, 0, 1));
}
