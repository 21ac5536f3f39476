/*
 * Checks how resources are found by path, duplicated, tied to owners and shared between threads.
 * Recipe holds others through a plain property, through one that must not be shared on
 * duplication, and through an array. The duplication tests compare which of these are the same
 * object in the copy and which are new. Where resources hold each other, a test has to open the
 * ring at its end, since reference counts alone would keep them alive.
 */
#include "core/object/class_db.h"
#include "core/object/resource.h"
#include "tests/reports.h"

#include <gtest/gtest.h>
#include <thread>

namespace {

// Holds other resources in every way that a property can.
class Recipe : public Resource {
	OBJECT_CLASS(Recipe, Resource);
	RESOURCE_EXTENSION("recipe");

	Ref<Resource> _sauce;
	Ref<Resource> _own_sauce;
	Array _steps;

protected:
	static void _bind_methods() {
		ClassDB::bind_method({ "set_sauce", "sauce" }, &Recipe::set_sauce);
		ClassDB::bind_method({ "get_sauce" }, &Recipe::get_sauce);
		ClassDB::bind_method({ "set_own_sauce", "sauce" }, &Recipe::set_own_sauce);
		ClassDB::bind_method({ "get_own_sauce" }, &Recipe::get_own_sauce);
		ClassDB::bind_method({ "set_steps", "steps" }, &Recipe::set_steps);
		ClassDB::bind_method({ "get_steps" }, &Recipe::get_steps);
		BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "sauce", PROPERTY_HINT_RESOURCE_TYPE, "Recipe"), "set_sauce", "get_sauce");
		// The extra flag makes a duplicate get its own copy here, even when the duplication is
		// shallow.
		BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "own_sauce", PROPERTY_HINT_RESOURCE_TYPE, "Recipe",
							  PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_DO_NOT_SHARE_ON_DUPLICATE),
				"set_own_sauce", "get_own_sauce");
		BIND_PROPERTY(PropertyInfo(Variant::ARRAY, "steps"), "set_steps", "get_steps");
	}

public:
	void set_sauce(const Ref<Resource> &p_sauce) { _sauce = p_sauce; }
	Ref<Resource> get_sauce() const { return _sauce; }
	void set_own_sauce(const Ref<Resource> &p_sauce) { _own_sauce = p_sauce; }
	Ref<Resource> get_own_sauce() const { return _own_sauce; }
	void set_steps(const Array &p_steps) { _steps = p_steps; }
	Array get_steps() const { return _steps; }
};

class Cook : public Object {
	OBJECT_CLASS(Cook, Object);

protected:
	// Owners are told through this name, so the method has to be bound.
	static void _bind_methods() { ClassDB::bind_method({ "resource_changed", "resource" }, &Cook::resource_changed); }

public:
	Ref<Resource> changed;
	void resource_changed(const Ref<Resource> &p_resource) { changed = p_resource; }
};

// The using declaration makes notify_change_to_owners public, so that the test can call it
// directly.
class OwnedRecipe : public Recipe {
	OBJECT_CLASS(OwnedRecipe, Recipe);

public:
	using Recipe::notify_change_to_owners;
};

// Registers the class on each call, so tests can run alone or in any order. It relies on
// register_class accepting a class that it knows already.
Ref<Recipe> make_recipe() {
	ClassDB::register_class<Recipe>();
	Ref<Recipe> recipe;
	recipe.instance();
	return recipe;
}

} // namespace

TEST(Resource, IsFoundByItsPathWhileItLives) {
	Ref<Recipe> first = make_recipe();
	Ref<Recipe> second = make_recipe();
	first->set_path("res://soup");
	EXPECT_EQ(ResourceCache::get("res://soup"), first);
	// The cache finds the resource without holding it. Otherwise the count would be 2 and the
	// resource would outlive its users.
	EXPECT_EQ(first->get_reference_count(), 1);
	{
		Reports reports;
		// The path is taken, so this is refused with a report and second keeps its empty path.
		second->set_path("res://soup");
		EXPECT_TRUE(reports.has("Another resource is loaded from path 'res://soup'"));
	}
	EXPECT_EQ(second->get_path(), "");
	// With true, second takes the path over from first instead of being refused.
	second->set_path("res://soup", true);
	EXPECT_EQ(ResourceCache::get("res://soup"), second);
	// It no longer stands in the cache, so it takes nothing with it.
	first.unref();
	EXPECT_TRUE(ResourceCache::has("res://soup"));
	// An empty path takes the resource out of the cache while it is still alive.
	second->set_path("");
	EXPECT_FALSE(ResourceCache::has("res://soup"));
}

TEST(Resource, DuplicatesShareOrCopyWhatTheyHold) {
	const Ref<Recipe> recipe = make_recipe();
	recipe->set_path("res://dish");
	recipe->set_name("dish");
	recipe->set_sauce(make_recipe());
	recipe->set_own_sauce(make_recipe());
	Array inner, steps;
	inner.push_back(1);
	steps.push_back(inner);
	recipe->set_steps(steps);

	// A shallow copy shares the sauce and the inner array with the original, a deep one has its
	// own. Independent of that, the name is copied, the path stays empty so that the original
	// keeps its place in the cache, and the own sauce and the outer array are new.
	for (const bool is_deep : { false, true }) {
		const Ref<Recipe> copy = recipe->duplicate(is_deep);
		ASSERT_TRUE(copy.is_valid());
		EXPECT_EQ(copy->get_name(), "dish");
		EXPECT_EQ(copy->get_path(), "");
		EXPECT_EQ(copy->get_sauce() == recipe->get_sauce(), !is_deep);
		EXPECT_TRUE(copy->get_own_sauce().is_valid());
		EXPECT_FALSE(copy->get_own_sauce() == recipe->get_own_sauce());
		EXPECT_NE(copy->get_steps().id(), steps.id());
		// The ids tell whether it is the same array. The contents are equal in both cases and
		// would show nothing.
		EXPECT_EQ(copy->get_steps()[0].operator Array().id() == inner.id(), !is_deep);
	}
}

TEST(Resource, DeepDuplicatesOfWhatHoldsItselfComeToAnEnd) {
	const Ref<Recipe> recipe = make_recipe();
	const Ref<Recipe> sauce = make_recipe();
	recipe->set_sauce(sauce);
	sauce->set_sauce(recipe);

	// The sauce leads back to the recipe, so the duplication has to remember what it has copied
	// already. Otherwise it would go round without end.
	const Ref<Recipe> copy = recipe->duplicate(true);
	const Ref<Recipe> sauce_copy = copy->get_sauce();
	EXPECT_FALSE(sauce_copy == sauce);
	// The ring is closed among the copies and doesn't lead back to the original recipe.
	EXPECT_EQ(sauce_copy->get_sauce(), copy);

	// There are two rings now, one of originals and one of copies. Each is opened, or its members
	// would hold each other for ever.
	sauce->set_sauce(Ref<Resource>());
	sauce_copy->set_sauce(Ref<Resource>());
}

TEST(Resource, SceneCopiesKeepTheShapeOfWhatTheyCopy) {
	const Ref<Recipe> recipe = make_recipe();
	const Ref<Recipe> sauce = make_recipe();
	sauce->set_local_to_scene(true);
	recipe->set_local_to_scene(true);
	recipe->set_sauce(sauce);
	// The same sauce stands in both properties, and the copy has to have one new sauce in both,
	// not two.
	recipe->set_own_sauce(sauce);
	// Each holds the other.
	sauce->set_sauce(recipe);

	// Leads from an original to its copy, so that what is met again, like the sauce or the recipe
	// itself, gets the copy made before.
	Map<Ref<Resource>, Ref<Resource>> remap;
	const Ref<Recipe> copy = recipe->duplicate_for_local_scene(nullptr, remap);
	const Ref<Recipe> copied_sauce = copy->get_sauce();
	EXPECT_FALSE(copied_sauce == sauce);
	EXPECT_TRUE(copied_sauce == copy->get_own_sauce());
	EXPECT_TRUE(copied_sauce->get_sauce() == copy);
	// Opens both rings, so that the reference counts can reach 0.
	sauce->set_sauce(Ref<Resource>());
	copied_sauce->set_sauce(Ref<Resource>());
}

TEST(Resource, TellsItsOwnersAndItsExtensions) {
	ClassDB::register_class<Resource>();
	ClassDB::register_class<OwnedRecipe>();
	Ref<OwnedRecipe> recipe;
	recipe.instance();
	Cook *cook = memnew(Cook);
	recipe->register_owner(cook);
	recipe->notify_change_to_owners();
	EXPECT_EQ(cook->changed, recipe);
	recipe->unregister_owner(cook);
	memdelete(cook);

	// OwnedRecipe names no extension of its own and gets that of Recipe. The list for the class
	// also holds the one of Resource.
	EXPECT_EQ(recipe->get_default_extension(), "recipe");
	List<String> extensions;
	ClassDB::get_extensions_for_class("OwnedRecipe", &extensions);
	EXPECT_TRUE(extensions.find("recipe"));
	EXPECT_TRUE(extensions.find("resource"));
}

TEST(Resource, IsSharedByThreadsThatListenAndLeave) {
	Ref<Recipe> recipe;
	recipe.instance();
	std::atomic<int> running = 3;
	std::thread threads[3];
	for (std::thread &thread : threads) {
		thread = std::thread([&] {
			for (int i = 0; i < 500; ++i) {
				Ref<Recipe> listener;
				listener.instance();
				recipe->connect("changed", listener.ptr(), "get_steps");
				recipe->register_owner(listener.ptr());
				EXPECT_TRUE(recipe->is_connected("changed", listener.ptr(), "get_steps"));
				recipe->unregister_owner(listener.ptr());
				// Odd rounds disconnect themselves. Even rounds leave the connection to the end of
				// the listener, which goes out of scope right after.
				if (i % 2) {
					recipe->disconnect("changed", listener.ptr(), "get_steps");
				}
			}
			--running;
		});
	}
	// Emits while the other threads connect, disconnect and destroy their listeners, so the list
	// of connections changes under the emission.
	while (running > 0) {
		recipe->emit_changed();
	}
	for (std::thread &thread : threads) {
		thread.join();
	}
	// All listeners are gone by now, and none may have left a connection behind.
	List<Object::Connection> left;
	recipe->get_all_signal_connections(&left);
	EXPECT_TRUE(left.empty());
}

// Each takes their connection away from the other.
TEST(Resource, GoesWhileItsListenerGoes) {
	constexpr int COUNT = 2000;
	// The sources are in the first, their listeners in the second. After the loop these vectors
	// are the only holders, so each unref below destroys a resource.
	std::vector<Ref<Recipe>> ends[2];
	for (int i = 0; i < COUNT; ++i) {
		const Ref<Recipe> source(memnew(Recipe)), listener(memnew(Recipe));
		source->connect("changed", listener.ptr(), "get_steps");
		ends[0].push_back(source);
		ends[1].push_back(listener);
	}
	std::atomic<int> arrived = 0;
	const auto let_go = [&](std::vector<Ref<Recipe>> &r_end) {
		for (int i = 0; i < COUNT; ++i) {
			// Both threads meet here before each pair. Each adds 1 per round, so round 0 starts
			// when arrived is 2, round 1 when it is 4. Source and listener of one pair are
			// therefore let go at nearly the same moment.
			for (++arrived; arrived < 2 * (i + 1);) {
				std::this_thread::yield();
			}
			r_end[i].unref();
		}
	};
	const Reports reports;
	std::thread other(let_go, std::ref(ends[0]));
	let_go(ends[1]);
	other.join();
	// Whichever end comes second must not complain that the connection is gone already.
	EXPECT_TRUE(reports.empty());
}
