/*
 * Checks a bus layout as a set of properties named by bus and effect index, first set by hand,
 * then carried through a saved file by the audio server. Both tests flatten the layout into one
 * line of text and compare it whole, so a property that is missing, added or out of order shows up
 * too.
 */
#include "core/engine/project_settings.h"
#include "core/object/class_db.h"
#include "core/resources/resource_saver.h"
#include "servers/audio/audio_bus_layout.h"
#include "servers/audio/effects/audio_effect_amplify.h"
#include "tests/core/text/text_cases.h"
#include "tests/reports.h"
#include "tests/temporary_dir.h"
#include "tests/test_audio.h"

#include <gtest/gtest.h>

// The layout's own properties with their values.
static std::string describe(const Ref<AudioBusLayout> &p_layout) {
	List<PropertyInfo> properties;
	p_layout->get_property_list(&properties);
	std::string text;
	for (const PropertyInfo &property : properties) {
		if (property.name.begins_with("bus/")) {
			EXPECT_EQ(property.usage, 1048581u);
			const Variant value = p_layout->get(property.name);
			// An object property that holds nothing may read as NIL instead of its declared type.
			EXPECT_TRUE(value.get_type() == property.type || value.get_type() == Variant::NIL) << plain(property.name);
			// Cuts off "bus/". A live object is written as "object", since its own text carries an
			// id that differs between runs.
			text += plain(property.name).substr(4) + "=" + (static_cast<Object *>(value) ? "object" : plain(String(value))) + " ";
		}
	}
	return text;
}

TEST(AudioBusLayout, GrowsWithItsProperties) {
	const Ref<AudioBusLayout> layout(memnew(AudioBusLayout));
	const std::string master = "0/name=Master 0/solo=False 0/mute=False 0/bypass_fx=False 0/volume_db=0 0/send= ";
	EXPECT_EQ(describe(layout), master);

	// The refused steps come first and must leave no bus behind. After them, setting one property
	// of bus 1 creates the bus with defaults, and effect 1 brings an empty effect 0 along. An
	// object that is no effect is accepted but stored as null.
	struct {
		const char *name;
		Variant value;
		bool is_known;
	} const steps[] = {
		{ "bus/-1/name", "A", false },
		{ "bus/100000000/name", "A", false },
		{ "bus/0/effect/-1/enabled", true, false },
		{ "bus/0/effect/100000000/enabled", true, false },
		{ "bus/0/color", 1, false },
		{ "buses/0/name", "A", false },
		{ "bus/1/volume_db", -6, true },
		{ "bus/1/effect/1/enabled", true, true },
		// Not an effect.
		{ "bus/1/effect/0/effect", layout, true },
	};
	for (const auto &step : steps) {
		bool is_known = false;
		layout->set(step.name, step.value, &is_known);
		EXPECT_EQ(is_known, step.is_known) << step.name;
	}
	EXPECT_EQ(describe(layout),
			master +
					"1/name= 1/solo=False 1/mute=False 1/bypass_fx=False 1/volume_db=-6 1/send= "
					"1/effect/0/effect=[Object:null] 1/effect/0/enabled=False 1/effect/1/effect=[Object:null] 1/effect/1/enabled=True ");
	bool is_known = false;
	// Reading past the end fails and, unlike setting, adds no bus.
	layout->get("bus/2/name", &is_known);
	EXPECT_FALSE(is_known);
}

TEST(AudioBusLayout, ComesBackFromTheProjectsFile) {
	// The loader creates objects by class name, so both classes must be registered before the file
	// is read.
	ClassDB::register_class<AudioBusLayout>();
	ClassDB::register_class<AudioEffectAmplify>();
	TestAudio audio;
	TemporaryDir dir;
	AudioServer *server = audio.server;
	ProjectSettings::get_singleton()->set("audio/default_bus_layout", dir.path("layout.resource"));
	Reports reports;
	const Silence silence;
	server->load_default_bus_layout();
	server->set_bus_layout(nullptr);
	// Only the null layout is reported: that the default file doesn't exist yet is no error.
	EXPECT_EQ(reports.take(),
			"AudioServer::set_bus_layout: Condition \"p_bus_layout.is_null() || p_bus_layout->buses.size() == 0\" is true.");
	EXPECT_EQ(server->get_bus_count(), 1);

	server->set_bus_count(3);
	server->set_bus_name(2, "Music");
	server->set_bus_volume_db(2, -3.5);
	server->set_bus_mute(2, true);
	server->set_bus_bypass_effects(2, true);
	// Sends go by name, and this is the one that bus 1 was given when the count grew.
	server->set_bus_send(2, "New Bus");
	const Ref<AudioEffectAmplify> effect(memnew(AudioEffectAmplify));
	effect->set_volume_db(-12);
	server->add_bus_effect(2, effect);
	server->set_bus_effect_enabled(2, 0, false);
	const Ref<AudioBusLayout> layout = server->generate_bus_layout();
	EXPECT_TRUE(layout->get("bus/2/effect/0/effect") == Variant(effect));
	// An empty entry is left out by the server.
	layout->set("bus/1/effect/0/enabled", true);
	// Has no effect on the server: bus 0 is Master again in the result below.
	layout->set("bus/0/name", "First");
	ASSERT_EQ(ResourceSaver::save(dir.path("layout.resource"), layout), OK);

	// Drops the buses made above, so whatever is found afterwards came from the file.
	server->set_bus_count(1);
	server->load_default_bus_layout();
	EXPECT_EQ(server->find_bus_index("Music"), 2);
	const std::string result = describe(server->generate_bus_layout());
	EXPECT_EQ(result,
			"0/name=Master 0/solo=False 0/mute=False 0/bypass_fx=False 0/volume_db=0 0/send= "
			"1/name=New Bus 1/solo=False 1/mute=False 1/bypass_fx=False 1/volume_db=0 1/send=Master "
			"2/name=Music 2/solo=False 2/mute=True 2/bypass_fx=True 2/volume_db=-3.5 2/send=New Bus "
			"2/effect/0/effect=object 2/effect/0/enabled=False ");
	// The effect's own settings are saved with it, not just its place on the bus.
	EXPECT_EQ(Object::cast_to<AudioEffectAmplify>(server->get_bus_effect(2, 0).ptr())->get_volume_db(), -12);
	// A disabled effect has an instance all the same.
	EXPECT_TRUE(server->get_bus_effect_instance(2, 0).is_valid());
	EXPECT_TRUE(reports.empty());
}
