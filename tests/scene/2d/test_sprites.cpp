/*
 * Checks the rectangles, frames and signals of still and animated sprites. The still ones get a
 * texture of known size, and the expected parts of it follow from the grid, the region and the
 * flags. The animated ones share a fixture with two animations of four frames, whose time moves
 * only when pass() hands a number of seconds to the tree. Counters connected to the sprite tell
 * how often a frame changed or an animation ended, and take() starts their count again.
 */
#include "scene/2d/drawing/animated_sprite.h"
#include "scene/2d/drawing/sprite.h"
#include "tests/reports.h"
#include "tests/scene/drawn_item.h"
#include "tests/scene/scene_stage.h"

#include <gtest/gtest.h>

using CommandRect = RasterizerCanvas::Item::CommandRect;

// The last argument turns off the default texture flags, such as filtering and repeating.
static Ref<ImageTexture> make_texture(int p_width, int p_height) {
	const Ref<ImageTexture> texture(memnew(ImageTexture));
	texture->create(p_width, p_height, Image::FORMAT_RGBA8, 0);
	return texture;
}

TEST(Sprite, DrawsTheFrameOfItsGrid) {
	SceneStage stage;
	Sprite *sprite = stage.add<Sprite>();
	EXPECT_EQ(sprite->get_rect(), Rect2(0, 0, 1, 1));
	sprite->set_texture(make_texture(90, 40));
	sprite->set_hframes(3);
	sprite->set_vframes(2);
	sprite->set_frame(4);
	sprite->set_flip_h(true);
	stage.step();
	const CommandRect &first = get_only_command<CommandRect>(sprite->get_canvas_item());
	// Frame 4 of a grid of 3 by 2 is column 1 of row 1, and each frame measures 30 by 20. Flipping
	// doesn't move the source, it only sets a flag.
	EXPECT_EQ(first.source, Rect2(30, 20, 30, 20));
	EXPECT_EQ(first.rect, Rect2(-15, -10, 30, 20));
	EXPECT_TRUE(first.flags & RasterizerCanvas::Item::RECT_FLAG_FLIP_H);
	EXPECT_FALSE(first.flags & RasterizerCanvas::Item::RECT_FLAG_CLIP_UV);

	// A frame stays when the grid shrinks. What is drawn is divided exactly, the rectangle in whole pixels.
	sprite->set_vframes(1);
	sprite->set_hframes(4);
	sprite->set_region(true);
	sprite->set_region_rect(Rect2(10, 0, 30, 10));
	sprite->set_region_filter_clip(true);
	stage.step();
	const CommandRect &command = get_only_command<CommandRect>(sprite->get_canvas_item());
	// Frame 4 of a single row of four counts as column 0 of row 1, so the source starts 10 below
	// the region's top. A frame is 30 / 4 = 7.5 wide, which get_rect() rounds down to 7.
	EXPECT_EQ(command.source, Rect2(10, 10, 7.5f, 10));
	EXPECT_TRUE(command.flags & RasterizerCanvas::Item::RECT_FLAG_CLIP_UV);
	EXPECT_EQ(sprite->get_rect(), Rect2(-3.5f, -5, 7, 10));
	EXPECT_EQ(sprite->get_frame(), 4);
}

TEST(Sprite, RefusesFramesOutsideItsGrid) {
	SceneStage stage;
	SignalCounter *changes = stage.add<SignalCounter>(), *rects = stage.add<SignalCounter>();
	Sprite *sprite = stage.add<Sprite>();
	sprite->connect("frame_changed", changes, "count");
	sprite->connect("item_rect_changed", rects, "count");
	sprite->set_hframes(3);
	sprite->set_vframes(2);
	// Changing the grid sends this signal too, so what came until now is dropped.
	rects->take();
	sprite->set_frame(5);
	sprite->set_frame(5);
	// Setting the same frame again still sends "frame_changed", but the rectangle is reported only
	// once.
	EXPECT_EQ(changes->take(), 2);
	EXPECT_EQ(rects->take(), 1);
	// The fractions are cut off towards zero, which gives column 1 of row 0.
	sprite->set_frame_coords(Vector2(1.9f, -0.5f));
	EXPECT_EQ(sprite->get_frame(), 1);

	const Silence silence;
	Reports reports;
	changes->take();
	sprite->set_frame(6);
	sprite->set_frame_coords(Vector2(3, 0));
	sprite->set_hframes(0);
	// The three refusals in their order. 6 is the first frame past 3 * 2, and 3 the first column
	// past the last.
	EXPECT_EQ(reports.take(),
			"Sprite::set_frame: Index p_frame = 6 is out of bounds (vframes * hframes = 6).\n"
			"Sprite::set_frame_coords: Index int(p_coord.x) = 3 is out of bounds (hframes = 3).\n"
			"Sprite::set_hframes: Condition \"p_amount < 1\" is true.: Amount of hframes cannot be smaller than 1.");
	EXPECT_EQ(changes->take(), 0);
	// More frames than 32 bits count.
	sprite->set_hframes(1 << 20);
	sprite->set_vframes(1 << 20);
	sprite->set_frame(1 << 30);
	// The product of the grid is 2 to the 40th, so the bounds check needs 64 bits. Frame 2 to the
	// 30th begins row 1024, as each row holds 2 to the 20th.
	EXPECT_EQ(sprite->get_frame_coords(), Vector2(0, 1024));
	sprite->set_frame_coords(Vector2(5, 2));
	EXPECT_EQ(sprite->get_frame(), (2 << 20) + 5);
	EXPECT_TRUE(reports.empty());
	// C++ doesn't define what NaN or 1e30 become as an int, so neither may reach the conversion
	// unchecked. The frame has to stay as it was.
	sprite->set_frame_coords(Vector2(NAN, 0));
	sprite->set_frame_coords(Vector2(0, 1e30f));
	EXPECT_EQ(sprite->get_frame(), (2 << 20) + 5);
	EXPECT_FALSE(reports.empty());
}

TEST(Sprite, IsOpaqueWhereItsTextureIs) {
	SceneStage stage;
	Sprite *sprite = stage.add<Sprite>();
	EXPECT_FALSE(sprite->is_pixel_opaque(Vector2()));
	const Ref<Image> image(memnew(Image));
	image->create(8, 4, false, Image::FORMAT_RGBA8);
	// Pixels can be set only while the image is locked. Just the top left one becomes opaque, the
	// others keep the zero alpha of a new image.
	image->lock();
	image->set_pixel(0, 0, Color(1, 1, 1));
	image->unlock();
	const Ref<ImageTexture> texture(memnew(ImageTexture));
	texture->create_from_image(image, 0);
	sprite->set_texture(texture);
	// Without centring, a point in the sprite is also a point in the texture, as long as there is
	// no region.
	sprite->set_centered(false);
	const auto list_opaque = [&](const std::vector<Vector2> &p_points) {
		std::string list;
		for (const Vector2 &point : p_points) {
			list += sprite->is_pixel_opaque(point) ? '#' : '.';
		}
		return list;
	};
	// Points are rounded down to their pixel. Cutting -0.1 off towards zero would wrongly hit
	// pixel 0.
	EXPECT_EQ(list_opaque({ Vector2(0, 0), Vector2(0.9f, 0.9f), Vector2(1, 0), Vector2(-0.1f, 0), Vector2(0, 4) }), "##...");
	sprite->set_flip_h(true);
	// Mirrored in a width of 8, the point 7.5 reads at 0.5, which is the opaque pixel. The right
	// edge at 8 is already outside.
	EXPECT_EQ(list_opaque({ Vector2(0, 0), Vector2(7.5f, 0), Vector2(8, 0) }), ".#.");
	// Beside the texture: its last pixel, the repeated one, the mirrored one.
	sprite->set_flip_h(false);
	sprite->set_region(true);
	sprite->set_region_rect(Rect2(8, 0, 8, 4));
	const std::vector<Vector2> corners = { Vector2(0.5f, 0), Vector2(7.5f, 0) };
	// The region begins where the texture ends, so these points fall on columns 8 and 15. Held at
	// the edge, both read column 7. Repeated, they read 0 and 7, and mirrored 7 and 0.
	EXPECT_EQ(list_opaque(corners), "..");
	texture->set_flags(Texture::FLAG_REPEAT);
	EXPECT_EQ(list_opaque(corners), "#.");
	texture->set_flags(Texture::FLAG_REPEAT | Texture::FLAG_MIRRORED_REPEAT);
	EXPECT_EQ(list_opaque(corners), ".#");
}

namespace {

struct Animations : testing::Test {
	SceneStage stage;
	Ref<SpriteFrames> frames{ memnew(SpriteFrames) };
	AnimatedSprite *sprite = stage.add<AnimatedSprite>();
	SignalCounter *changes = stage.add<SignalCounter>(), *ends = stage.add<SignalCounter>();

	Animations() {
		frames->add_animation("run");
		for (int i = 0; i < 4; ++i) {
			frames->add_frame("default", make_texture(5, 3));
			frames->add_frame("run", make_texture(8, 8));
		}
		sprite->set_sprite_frames(frames);
		sprite->connect("frame_changed", changes, "count");
		sprite->connect("animation_finished", ends, "count");
	}
	// One idle step of this length, however many frames fit into it.
	void pass(float p_seconds) { stage.tree->idle(p_seconds); }
};

// Drops what the sprite plays in the middle of a step, or the sprite itself.
class Dropper : public Node {
	OBJECT_CLASS(Dropper, Node);

protected:
	static void _bind_methods() { ClassDB::bind_method({ "drop" }, &Dropper::drop); }

public:
	AnimatedSprite *sprite = nullptr;
	Node *victim = nullptr;

	void drop() {
		if (victim) {
			// The pointer is emptied before the node is freed, so it never refers to a freed node.
			// Tests also read from it whether drop() was called.
			memdelete(std::exchange(victim, nullptr));
		} else {
			sprite->set_sprite_frames(Ref<SpriteFrames>());
		}
	}
};

}

TEST_F(Animations, ShowEachFrameForItsTime) {
	sprite->play();
	pass(0.5f);
	EXPECT_EQ(sprite->get_frame(), 2);
	// At five frames a second each lasts 0.2 seconds. Half a second passes two of them and leaves
	// 0.1 of the third.
	EXPECT_EQ(changes->take(), 2);
	// Drawn in whole pixels.
	const CommandRect &command = get_only_command<CommandRect>(sprite->get_canvas_item());
	EXPECT_EQ(command.rect, Rect2(-2, -1, 5, 3));
	EXPECT_EQ(sprite->get_anchoring_rect(), Rect2(-2.5f, -1.5f, 5, 3));
	// The time that is left stays the same at another pace.
	sprite->set_speed_scale(0);
	pass(10);
	sprite->set_speed_scale(1);
	pass(0.09f);
	EXPECT_EQ(sprite->get_frame(), 2);
	// 0.09 and 0.02 together exceed the 0.1 that was left. The 10 seconds at speed 0 used up none
	// of it.
	pass(0.02f);
	EXPECT_EQ(sprite->get_frame(), 3);
	pass(0.2f);
	EXPECT_EQ(sprite->get_frame(), 0);
	EXPECT_EQ(ends->take(), 1);

	frames->set_animation_loop("run", false);
	sprite->play("run", true);
	EXPECT_EQ(sprite->get_frame(), 3);
	changes->take();
	pass(1.1f);
	EXPECT_EQ(sprite->get_frame(), 0);
	EXPECT_TRUE(sprite->is_playing());
	EXPECT_EQ(ends->take(), 1);
	// The time holds five whole frames of 0.2 seconds, and each sends the signal, though only
	// three of them lead to another frame. The end is told once.
	EXPECT_EQ(changes->take(), 5);
}

TEST_F(Animations, EndEachStep) {
	sprite->play();
	// A frame now lasts next to no time, yet the step has to return instead of going through all
	// the frames that would fit.
	frames->set_animation_speed("default", 1e30f);
	pass(1);
	pass(1);
	// Files may say that.
	Array animations = frames->get("animations");
	for (int i = 0; i < animations.size(); ++i) {
		Dictionary animation = animations[i];
		// A Dictionary shares its content when copied, so this write reaches the one inside the
		// array.
		animation["speed"] = -5;
	}
	frames->set("animations", animations);
	sprite->set_frame(2);
	pass(1);
	// With a speed below zero the frame stays put.
	EXPECT_EQ(sprite->get_frame(), 2);
	// The end of nothing.
	frames->clear("default");
	frames->set_animation_speed("default", 5);
	pass(1);
	EXPECT_EQ(sprite->get_frame(), 0);
	frames->set_animation_loop("default", false);
	pass(1);
	EXPECT_EQ(sprite->get_frame(), -1);
}

TEST_F(Animations, OutliveTheirHandlers) {
	const Silence silence;
	Dropper *dropper = stage.add<Dropper>();
	dropper->sprite = sprite;
	sprite->connect("frame_changed", dropper, "drop");
	sprite->play();
	// One second holds several frames, and the first change already takes the frames away, so the
	// rest of the step has to do without them.
	pass(1);
	EXPECT_TRUE(sprite->get_sprite_frames().is_null());

	Node *parent = stage.add<Node>();
	AnimatedSprite *doomed = stage.add<AnimatedSprite>(parent);
	// The fixture's own reference has kept the frames alive, although the first sprite let go of
	// them.
	doomed->set_sprite_frames(frames);
	doomed->play();
	doomed->connect("frame_changed", dropper, "drop");
	dropper->victim = parent;
	// The parent takes the sprite along while the sprite is still sending its signal.
	pass(1);
	EXPECT_FALSE(dropper->victim);
}

TEST_F(Animations, AreChosenByName) {
	const Silence silence;
	Reports reports;
	sprite->set_frame(100);
	// A frame that is too high becomes the last one instead of being refused.
	EXPECT_EQ(sprite->get_frame(), 3);
	sprite->set_animation("default");
	EXPECT_EQ(sprite->get_frame(), 3);
	sprite->set_animation("jump");
	EXPECT_TRUE(reports.has("There is no animation with name 'jump'."));
	EXPECT_EQ(sprite->get_animation(), "default");
	List<PropertyInfo> properties;
	sprite->get_property_list(&properties);
	String hints;
	for (const PropertyInfo &property : properties) {
		if (property.name == "animation" || property.name == "frame") {
			hints += property.hint_string + ";";
		}
	}
	// The editor's choices follow the content: the names of the animations, then a range up to the
	// last frame in steps of 1.
	EXPECT_EQ(hints, "default,run;0,3,1;");
}
