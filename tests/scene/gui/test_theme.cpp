/*
 * Exercises a Theme through its public calls: a default shared by threads, the "changed" signal,
 * items listed and set as properties, and copying. The fixture connects a counter to one theme's
 * "changed". Taking the count also resets it, so a take whose result is dropped separates one step
 * from the next.
 */
#include "scene/gui/styles/style_box_flat.h"
#include "scene/gui/theme.h"
#include "tests/reports.h"
#include "tests/scene/drawn_item.h"
#include "tests/scene/scene_types.h"
#include "tests/scene/signal_counter.h"

#include <thread>

class Themes : public testing::Test {
protected:
	DrawnItem item;
	const Ref<Theme> theme{ memnew(Theme) };
	SignalCounter *const changes = memnew(SignalCounter);

	void SetUp() override { theme->connect("changed", changes, "count"); }
	void TearDown() override { memdelete(changes); }
};

TEST_F(Themes, HaveOneDefaultForAllThreads) {
	const Ref<Theme> previous = Theme::get_default();
	Theme::set_default(Ref<Theme>());
	// The maker flips the default: a null one becomes a theme, a set one becomes null. So a second
	// run would undo the first, and the sleep gives other threads time to start one. Finding a
	// theme in all four calls takes a single run that the others wait for.
	Theme::set_default_maker([] {
		std::this_thread::sleep_for(std::chrono::milliseconds(5));
		Theme::set_default(Theme::get_default().is_null() ? Ref<Theme>(memnew(Theme)) : Ref<Theme>());
	});
	std::atomic<int> found = 0;
	std::thread threads[3];
	for (std::thread &thread : threads) {
		thread = std::thread([&] { found += Theme::get_default().is_valid(); });
	}
	found += Theme::get_default().is_valid();
	for (std::thread &thread : threads) {
		thread.join();
	}
	EXPECT_EQ(found, 4);
	Theme::set_default(previous);
}

TEST_F(Themes, AnnounceItems) {
	const Ref<StyleBoxFlat> box(memnew(StyleBoxFlat));
	const Ref<ImageTexture> icon(memnew(ImageTexture));
	theme->set_color("font_color", "Button", Color(1, 0, 0));
	// Replacing a colour is silent, so these two calls count once, whereas giving the same
	// stylebox again below counts both times.
	theme->set_color("font_color", "Button", Color(0, 1, 0));
	EXPECT_EQ(changes->take(), 1);
	EXPECT_EQ(theme->get_color("font_color", "Button"), Color(0, 1, 0));
	theme->set_stylebox("normal", "Button", box);
	theme->set_stylebox("normal", "Button", box);
	EXPECT_EQ(changes->take(), 2);

	// A resource under two names counts until both are gone.
	theme->set_icon("a", "Button", icon);
	theme->set_icon("b", "Button", icon);
	theme->clear_icon("a", "Button");
	changes->take();
	icon->emit_changed();
	EXPECT_EQ(changes->take(), 1);
	theme->clear_icon("b", "Button");
	changes->take();
	icon->emit_changed();
	EXPECT_EQ(changes->take(), 0);

	Reports reports;
	const Silence silence;
	// No font was set for Label yet, so the lookup fails at the type. The empty font set next
	// creates the type, and the same call then fails at the name.
	theme->clear_font("x", "Label");
	EXPECT_EQ(reports.take(), "Theme::clear_font: Condition \"!font_map.has(p_node_type)\" is true.");
	theme->set_font("a", "Label", Ref<Font>());
	theme->clear_font("x", "Label");
	EXPECT_EQ(reports.take(), "Theme::clear_font: Condition \"!font_map[p_node_type].has(p_name)\" is true.");
}

TEST_F(Themes, AreSavedAsProperties) {
	theme->set_constant("hseparation", "Button", 4);
	theme->set_stylebox("normal", "Button", Ref<StyleBox>());
	theme->set_color("font_color", "Button", Color(1, 1, 1));
	List<PropertyInfo> properties;
	theme->get_property_list(&properties);
	std::string items;
	for (const PropertyInfo &property : properties) {
		if (property.name.find("/") != -1) {
			items += std::string(property.name.utf8().get_data()) + ":" + std::to_string(property.usage) + " ";
		}
	}
	// 16391 is 7 + 16384, so the stylebox carries one more usage flag than the colour and the
	// constant.
	EXPECT_EQ(items, "Button/colors/font_color:7 Button/constants/hseparation:7 Button/styles/normal:16391 ");

	bool valid = false;
	theme->set("Label/constants/spacing", 3, &valid);
	EXPECT_TRUE(valid);
	EXPECT_EQ(theme->get_constant("spacing", "Label"), 3);
	theme->set("Label/shaders/x", 3, &valid);
	EXPECT_FALSE(valid);
	// An empty item is there and yet stands for nothing.
	EXPECT_FALSE(theme->has_stylebox("normal", "Button"));
	EXPECT_EQ(PoolStringArray(theme->call("get_stylebox_list", "Button")).size(), 1);
	EXPECT_EQ(PoolStringArray(theme->call("get_type_list", "")).size(), 2);
}

// Clears the theme that is being copied as soon as it hears of the first item.
class ThemeClearer : public Node {
	OBJECT_CLASS(ThemeClearer, Node);

protected:
	static void _bind_methods() { ClassDB::bind_method({ "clear" }, &ThemeClearer::clear); }

public:
	Ref<Theme> theme;
	void clear() { theme->clear(); }
};

TEST_F(Themes, AreCopiedWhileHandlersChangeThem) {
	const Ref<Theme> copy(memnew(Theme));
	for (int i = 0; i < 20; ++i) {
		theme->set_icon(itos(i), "Button", Ref<ImageTexture>(memnew(ImageTexture)));
	}
	theme->set_color("font_color", "Button", Color(1, 0, 0));
	copy->set_color("old", "Button", Color());
	copy->set_icon("old", "Button", Ref<ImageTexture>(memnew(ImageTexture)));
	ThemeClearer *clearer = memnew(ThemeClearer);
	clearer->theme = theme;
	copy->connect("changed", clearer, "clear");
	copy->copy_theme(theme);
	memdelete(clearer);
	List<StringName> icons;
	copy->get_icon_list("Button", &icons);
	// Icons are merged: 20 from the theme and the copy's own "old" make 21, though the handler
	// empties the source during the copy. Colours are replaced, so "old" is gone from them.
	EXPECT_EQ(icons.size(), 21);
	EXPECT_EQ(copy->get_color("font_color", "Button"), Color(1, 0, 0));
	EXPECT_FALSE(copy->has_color("old", "Button"));
	// Copying from null empties the theme, icons included.
	copy->copy_theme(Ref<Theme>());
	EXPECT_FALSE(copy->has_icon("old", "Button"));
}
