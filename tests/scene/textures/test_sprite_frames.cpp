/*
 * Exercises the list of named animations that SpriteFrames keeps: the order of frames, the
 * companion animations that hold normal maps, and the arrays it is stored as. The fixture sets up
 * a headless renderer, three textures to tell apart and a SpriteFrames that starts with the
 * animation "default". Tests change it, then compare the frames, the number of "changed" signals
 * and the text of the error reports. Both counters are emptied by take(), so each check covers
 * what happened since the one before.
 */
#include "scene/textures/sprite_frames.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/reports.h"
#include "tests/scene/scene_types.h"
#include "tests/scene/signal_counter.h"

class SpriteFramesTest : public testing::Test {
	// Members are built in the order they are declared, so this makes the headless rasterizer
	// current before the server and the textures need it. The comma expression merely gives the
	// call a value to initialise a member with.
	const bool made_current = (RasterizerHeadless::make_current(), true);

protected:
	Silence silence;
	Reports reports;
	VisualServerRaster server;
	const Ref<Texture> a{ memnew(ImageTexture) }, b{ memnew(ImageTexture) }, c{ memnew(ImageTexture) };
	const Ref<SpriteFrames> sprites{ memnew(SpriteFrames) };

	// Spells an animation as one letter per frame, with '-' for a null frame, so that order and
	// gaps show in one string.
	std::string get_frames(const char *p_anim) const {
		std::string names;
		for (int i = 0; i < sprites->get_frame_count(p_anim); ++i) {
			const Ref<Texture> frame = sprites->get_frame(p_anim, i);
			names += frame == a ? 'a' : frame == b ? 'b' : frame == c ? 'c' : '-';
		}
		return names;
	}
};

TEST_F(SpriteFramesTest, KeepsFramesInOrder) {
	SignalCounter *changes = memnew(SignalCounter);
	sprites->connect("changed", changes, "count");
	sprites->add_frame("default", a);
	// The position is where the new frame ends up: "a", then "ba", then "bac", then "b-ac".
	sprites->add_frame("default", b, 0);
	sprites->add_frame("default", c, 2);
	sprites->add_frame("default", Ref<Texture>(), 1);
	EXPECT_EQ(get_frames("default"), "b-ac");
	sprites->set_frame("default", 1, c);
	// Index 4 is one past the last frame. The call is ignored without a report or a signal, so the
	// count is four additions plus one replacement.
	sprites->set_frame("default", 4, c);
	EXPECT_EQ(changes->take(), 5);
	sprites->remove_frame("default", 0);
	EXPECT_EQ(get_frames("default"), "cac");
	EXPECT_EQ(reports.take(), "");
	sprites->remove_frame("default", 3);
	// The two removals account for two signals, although index 3 is refused with a report because
	// only three frames are left.
	EXPECT_EQ(changes->take(), 2);
	EXPECT_FALSE(reports.take().empty());
	sprites->clear("default");
	EXPECT_EQ(get_frames("default"), "");
	sprites->set("animations", sprites->get("animations"));
	EXPECT_EQ(changes->take(), 2);
	memdelete(changes);
}

TEST_F(SpriteFramesTest, FindsNormalMapsByName) {
	sprites->add_animation("walk");
	sprites->add_animation("walk_normal");
	sprites->add_frame("walk", a);
	sprites->add_frame("walk_normal", b);
	sprites->set_animation_speed("walk", 2);
	// The normal map is looked up as the same frame index in the animation named with "_normal"
	// added. The duplicate has to find its own in the same way.
	EXPECT_EQ(sprites->get_normal_frame("walk", 0), b);
	EXPECT_EQ(Ref<SpriteFrames>(sprites->duplicate())->get_normal_frame("walk", 0), b);
	// A missing normal frame or a missing companion animation is an ordinary case: null comes back
	// and nothing is reported.
	EXPECT_TRUE(sprites->get_normal_frame("walk", 1).is_null());
	EXPECT_TRUE(sprites->get_normal_frame("default", 0).is_null());
	// The speed and the frames move to the new name, but the link to "walk_normal" breaks, because
	// the lookup now asks for "run_normal".
	sprites->rename_animation("walk", "run");
	EXPECT_TRUE(sprites->get_normal_frame("run", 0).is_null());
	EXPECT_EQ(sprites->get_animation_speed("run"), 2);
	EXPECT_EQ(get_frames("run"), "a");
	EXPECT_EQ(String(", ").join(sprites->get_animation_names()), "default, run, walk_normal");
	EXPECT_EQ(reports.take(), "");

	// Six calls but five reports, since removing an unknown animation is silent. The speed of -2.5
	// is printed as -2.
	sprites->add_animation("run");
	sprites->rename_animation("walk", "run");
	sprites->rename_animation("run", "run");
	sprites->set_animation_speed("run", -2.5f);
	sprites->get_frame("walk", 0);
	sprites->remove_animation("walk");
	EXPECT_EQ(reports.take(),
			"SpriteFrames::add_animation: Condition \"animations.has(p_anim)\" is true.: SpriteFrames already has animation 'run'.\n"
			"SpriteFrames::rename_animation: Condition \"!animations.has(p_prev)\" is true.: SpriteFrames doesn't have animation 'walk'.\n"
			"SpriteFrames::rename_animation: Condition \"animations.has(p_next)\" is true.: Animation 'run' already exists.\n"
			"SpriteFrames::set_animation_speed: Condition \"p_fps < 0\" is true.: Animation speed cannot be negative (-2).\n"
			"SpriteFrames::get_frame: Condition \"!E\" is true. Returned: Ref<Texture>(): Animation 'walk' doesn't exist.");
}

TEST_F(SpriteFramesTest, IsSavedAsAList) {
	sprites->add_frame("default", a);
	sprites->add_frame("default", Ref<Texture>());
	sprites->set_animation_loop("default", false);
	Array animations = sprites->get("animations");
	EXPECT_EQ(Variant(Dictionary(animations[0]).keys()), Variant(Array{ "name", "speed", "loop", "frames" }));

	// An entry without a name is reported and skipped while its neighbours still load. The list
	// replaces what was there, so "gone" disappears, and the null frame keeps its place in the
	// count.
	animations.push_back(Dictionary());
	const Ref<SpriteFrames> other(memnew(SpriteFrames));
	other->add_animation("gone");
	other->set("animations", animations);
	EXPECT_TRUE(reports.has("!d.has(\"name\")"));
	EXPECT_EQ(String(",").join(other->get_animation_names()), "default");
	EXPECT_FALSE(other->get_animation_loop("default"));
	EXPECT_EQ(other->get_frame("default", 0), a);
	EXPECT_EQ(other->get_frame_count("default"), 2);

	// Writing "frames" replaces the frames of "default". An element that isn't a texture becomes
	// null but keeps its index, and reading the property gives an empty array.
	other->set("frames", Array{ b, Variant(), sprites });
	EXPECT_EQ(other->get_frame("default", 0), b);
	EXPECT_TRUE(other->get_frame("default", 2).is_null());
	EXPECT_EQ(other->get_frame_count("default"), 3);
	EXPECT_EQ(Array(other->get("frames")).size(), 0);
	// An empty list removes "default" too.
	other->set("animations", Array());
	EXPECT_EQ(other->get_animation_names().size(), 0);
}
