/*
 * Checks how two script language classes pass work to native libraries through tables of C
 * callbacks, and how per-object bindings follow reference counts. The plugin language tests build
 * a description, hand it to the language and compare what the engine side gets back, first with
 * the callbacks left null and then with some filled in. The profiling test adds times and moves
 * them along with frame(). The binding tests register callback sets, attach bindings to a
 * Reference and then copy and drop holders. What those callbacks see goes into static variables,
 * because lambdas without captures are the only ones that convert to C function pointers.
 */
#include "core/object/reference.h"
#include "core/script/code_completion_option.h"
#include "core/variant/property_info.h"
#include "modules/native/adapters.h"
#include "modules/native/scripts/native_script_language.h"
#include "modules/native/scripts/plugin_script_language.h"
#include "tests/reports.h"

#include <thread>

// The null entry ends the list and isn't counted, so two extensions come out of these three
// entries.
static const char *const EXTENSIONS[] = { "tally", "tl", nullptr };

// Value initialisation leaves every callback null, so a test sets just the ones it needs. The
// description stores a pointer to EXTENSIONS, which is why that array is static.
static quenra_pluginscript_language_desc make_description() {
	quenra_pluginscript_language_desc desc = {};
	desc.name = "Tally";
	desc.extension = "tally";
	desc.recognized_extensions = EXTENSIONS;
	return desc;
}

TEST(PluginScriptLanguage, AnswersForWhatALibraryLeavesOut) {
	PluginScriptLanguage language(NativeTwin::QNRNATIVE, make_description());
	EXPECT_EQ(language.get_name(), "Tally");
	EXPECT_EQ(language.get_type(), "QNRPluginScript");
	List<String> texts;
	language.get_reserved_words(&texts);
	EXPECT_TRUE(texts.empty());
	language.get_recognized_extensions(&texts);
	EXPECT_EQ(texts.size(), 2);

	int line = 7, column = 7;
	String text;
	EXPECT_TRUE(language.validate("x", line, column, text));
	EXPECT_EQ(language.find_function("f", "x"), -1);
	EXPECT_EQ(language.make_function("C", "f", Vector<String>()), "");
	bool force = false;
	List<ScriptCodeCompletionOption> options;
	EXPECT_EQ(language.complete_code("x", "", nullptr, &options, force, text), ERR_UNAVAILABLE);
	EXPECT_EQ(language.debug_get_stack_level_count(), 1);
	EXPECT_EQ(language.debug_get_stack_level_line(0), 1);
	EXPECT_EQ(language.debug_get_stack_level_source(0) + language.debug_get_error(), "NothingNothing");
	ScriptLanguage::ProfilingInfo info[1];
	EXPECT_EQ(language.profiling_get_frame_data(info, 1), 0);
}

TEST(PluginScriptLanguage, TurnsWhatALibraryGivesIntoTheEnginesLists) {
	quenra_pluginscript_language_desc desc = make_description();
	// The column is deliberately not written: the caller's 7 has to survive next to the 3 set
	// here, giving 3 * 10 + 7 = 37. The script text comes back as a function name, which shows
	// that both string and array cross over intact.
	desc.validate = [](void *, const quenra_string *p_script, quenra_int *r_line, quenra_int *, quenra_string *r_error,
							const quenra_string *, quenra_pool_string_array *r_functions) {
		*r_line = 3;
		*reinterpret_cast<String *>(r_error) = "bad";
		reinterpret_cast<PoolStringArray *>(r_functions)->push_back(*reinterpret_cast<const String *>(p_script));
		return false;
	};
	desc.complete_code = [](void *, const quenra_string *, const quenra_string *, quenra_object *, quenra_array *r_options,
								 quenra_bool *r_force, quenra_string *) -> quenra_error {
		// The option is a number, not a string. It is expected as "5" in both display and
		// insert_text, hence "55" when they are joined.
		reinterpret_cast<Array *>(r_options)->push_back(5);
		*r_force = true;
		// Even with an error the option and the force flag must reach the caller, so the test
		// checks all three.
		return ERR_BUSY;
	};
	desc.debug_get_globals = [](void *, quenra_pool_string_array *r_names, quenra_array *r_values, quenra_int p_subitems,
									 quenra_int p_depth) {
		reinterpret_cast<PoolStringArray *>(r_names)->push_back("limits");
		// Packs both limits into one value, so swapped arguments would show: 4 subitems and depth
		// 2 give 42, the other way round 24.
		reinterpret_cast<Array *>(r_values)->push_back(p_subitems * 10 + p_depth);
	};
	desc.get_public_constants = [](void *, quenra_dictionary *r_constants) { (*reinterpret_cast<Dictionary *>(r_constants))[1] = "one"; };
	// Behaves properly for a capacity of 2, with one record. For any other capacity it claims one
	// record too many, so 3 yields 4, and the language must report that and return 0.
	desc.profiling_get_frame_data = [](void *, quenra_pluginscript_profiling_data *r_info, quenra_int p_capacity) {
		if (p_capacity == 2) {
			r_info[0] = { to_block(StringName("f")), 4, 30, -1 };
			return 1;
		}
		return p_capacity + 1;
	};
	PluginScriptLanguage language(NativeTwin::ZBNATIVE, desc);

	int line = 0, column = 7;
	String text;
	List<String> names;
	EXPECT_FALSE(language.validate("run", line, column, text, "", &names));
	EXPECT_EQ(line * 10 + column, 37);
	EXPECT_EQ(text + names.front()->get(), "badrun");
	bool force = false;
	List<ScriptCodeCompletionOption> options;
	EXPECT_EQ(language.complete_code("x", "", nullptr, &options, force, text), ERR_BUSY);
	EXPECT_TRUE(force);
	EXPECT_EQ(options.front()->get().display + options.front()->get().insert_text, "55");
	List<Variant> values;
	names.clear();
	language.debug_get_globals(&names, &values, 4, 2);
	EXPECT_EQ(names.front()->get() + String(values.front()->get()), "limits42");
	List<Pair<String, Variant>> constants;
	language.get_public_constants(&constants);
	EXPECT_EQ(constants.front()->get().first + String(constants.front()->get().second), "1one");

	ScriptLanguage::ProfilingInfo info[3];
	ASSERT_EQ(language.profiling_get_frame_data(info, 2), 1);
	EXPECT_EQ(info[0].signature, StringName("f"));
	EXPECT_EQ(info[0].total_time, 30u);
	const Reports reports;
	EXPECT_EQ(language.profiling_get_frame_data(info, 3), 0);
	EXPECT_TRUE(reports.has("more records than it had room for"));
}

// Times added during a frame can be read only after frame() closes it: 5 + 7 gives 12 in one
// record for "f". A further frame() without new data empties the frame's list, while the
// accumulated record keeps its 2 calls until profiling_start() clears it.
TEST(NativeScriptLanguage, CountsTheTimesThatLibrariesReport) {
	NativeScriptLanguage language(NativeTwin::ZBNATIVE);
	language.profiling_add_data("f", 5);
	language.profiling_add_data("f", 7);
	ScriptLanguage::ProfilingInfo info[2];
	EXPECT_EQ(language.profiling_get_frame_data(info, 2), 0);
	language.frame();
	ASSERT_EQ(language.profiling_get_frame_data(info, 2), 1);
	EXPECT_EQ(info[0].total_time, 12u);
	language.frame();
	EXPECT_EQ(language.profiling_get_frame_data(info, 2), 0);
	ASSERT_EQ(language.profiling_get_accumulated_data(info, 2), 1);
	EXPECT_EQ(info[0].call_count, 2u);
	language.profiling_start();
	EXPECT_EQ(language.profiling_get_accumulated_data(info, 2), 0);
}

// What happened to the bindings, a letter each after the name of their library.
static std::string events;

// The name serves as the library's data and is returned as the binding too, so each callback can
// log whose it is. The pointer is kept, not the text, so pass a literal. The marks are + for
// allocated, - for freed, > for incremented and < for decremented.
static quenra_instance_binding_functions make_functions(const char *p_name, bool p_keeps) {
	quenra_instance_binding_functions functions = {};
	functions.data = const_cast<char *>(p_name);
	functions.alloc_instance_binding_data = [](void *p_data, const void *, quenra_object *) {
		events += std::string(static_cast<char *>(p_data)) + "+ ";
		return p_data;
	};
	functions.free_instance_binding_data = [](void *, void *p_binding) { events += std::string(static_cast<char *>(p_binding)) + "- "; };
	functions.refcount_incremented_instance_binding = [](void *p_binding, quenra_object *) {
		events += std::string(static_cast<char *>(p_binding)) + "> ";
	};
	functions.refcount_decremented_instance_binding = [](void *p_binding, quenra_object *) -> quenra_bool {
		events += std::string(static_cast<char *>(p_binding)) + "< ";
		return true;
	};
	// Returning false asks for the object to stay alive. This variant logs nothing when asked.
	if (p_keeps) {
		functions.refcount_decremented_instance_binding = [](void *, quenra_object *) -> quenra_bool { return false; };
	}
	return functions;
}

TEST(NativeBindings, FollowTheirObjects) {
	NativeScriptLanguage language(NativeTwin::ZBNATIVE);
	language.add();
	NativeBindings &bindings = language.bindings;
	events.clear();
	EXPECT_EQ(bindings.register_binding_functions(make_functions("a", false)), 0);
	Ref<Reference> object(memnew(Reference));
	EXPECT_STREQ(static_cast<char *>(bindings.get_instance_binding_data(0, object.ptr())), "a");
	// More than an object's data begins with.
	for (int i = 1; i < 10; ++i) {
		EXPECT_EQ(bindings.register_binding_functions(make_functions("b", false)), i);
	}
	bindings.get_instance_binding_data(9, object.ptr());
	// Asking again must return the existing binding, so "b+ " appears once.
	bindings.get_instance_binding_data(9, object.ptr());
	EXPECT_EQ(events, "a+ b+ ");
	events.clear();
	{
		// Going from one holder to two is told, from two to three is not. On the way out the
		// callbacks hear of the drop from two to one, again once per binding.
		const Ref<Reference> second = object;
		const Ref<Reference> third = object;
		EXPECT_EQ(events, "a> b> ");
	}
	EXPECT_EQ(events, "a> b> a< b< ");
	events.clear();

	// The next one to come gets the place, but not what was there.
	bindings.unregister_binding_functions(0);
	EXPECT_EQ(bindings.register_binding_functions(make_functions("c", false)), 0);
	bindings.get_instance_binding_data(0, object.ptr());
	EXPECT_EQ(events, "a- c+ ");
	events.clear();
	// Dropping the last holder asks both bindings first and frees them only afterwards.
	object.unref();
	EXPECT_EQ(events, "c< b< c- b- ");

	// The first that wants to keep the object decides.
	bindings.unregister_binding_functions(0);
	EXPECT_EQ(bindings.register_binding_functions(make_functions("k", true)), 0);
	// The raw pointer is needed because the object outlives its last Ref here and must be deleted
	// by hand.
	Reference *kept = memnew(Reference);
	object = Ref<Reference>(kept);
	bindings.get_instance_binding_data(0, kept);
	bindings.get_instance_binding_data(1, kept);
	events.clear();
	object.unref();
	// Had "b" been asked after "k" refused, "b< " would be here.
	EXPECT_EQ(events, "");
	memdelete(kept);
	EXPECT_EQ(events, "k- b- ");
	language.remove();
}

// Of three holders two let go at once: whoever comes second has to tell that one is left.
TEST(NativeBindings, HearOfTheLastHolderWhenTheOthersGoAtOnce) {
	static std::atomic<bool> is_shared;
	NativeScriptLanguage language(NativeTwin::ZBNATIVE);
	language.add();
	quenra_instance_binding_functions functions = make_functions("a", false);
	functions.refcount_incremented_instance_binding = [](void *, quenra_object *) { is_shared = true; };
	functions.refcount_decremented_instance_binding = [](void *, quenra_object *) -> quenra_bool {
		is_shared = false;
		return true;
	};
	language.bindings.register_binding_functions(functions);
	Ref<Reference> object(memnew(Reference));
	language.bindings.get_instance_binding_data(0, object.ptr());

	constexpr int ROUNDS = 500;
	Ref<Reference> others[2];
	std::atomic<int> round = 0, dropped = 0;
	const auto drop = [&](Ref<Reference> &r_other) {
		for (int i = 1; i <= ROUNDS; ++i) {
			// Holds both threads back until the main thread has filled their Refs, so that the two
			// drops of a round fall as close together as possible.
			while (round < i) {
				std::this_thread::yield();
			}
			r_other.unref();
			++dropped;
		}
	};
	std::thread first([&] { drop(others[0]); }), second([&] { drop(others[1]); });
	int missed = 0;
	for (int i = 1; i <= ROUNDS; ++i) {
		// Raises the count from 1 to 3, and the first copy sets is_shared. The Refs are written
		// before round changes, and the threads touch them only after seeing that change.
		others[0] = others[1] = object;
		round = i;
		// Two drops per round, so after round i the total is 2 * i. Only then may the Refs be
		// filled again.
		while (dropped < 2 * i) {
			std::this_thread::yield();
		}
		// Only object holds the Reference now. If is_shared is still true, neither thread told of
		// the fall to one holder, and the round counts as missed.
		missed += is_shared;
	}
	first.join();
	second.join();
	EXPECT_EQ(missed, 0);
	object.unref();
	language.remove();
}

// As another thread may do at that moment.
TEST(NativeBindings, MayDropTheOtherHolderOfTheirObject) {
	static Ref<Reference> other;
	NativeScriptLanguage language(NativeTwin::ZBNATIVE);
	language.add();
	quenra_instance_binding_functions functions = make_functions("a", false);
	functions.refcount_decremented_instance_binding = [](void *, quenra_object *) -> quenra_bool {
		// Runs inside object.unref(), when other is the last holder left, so the object's end
		// comes while the outer call is still under way.
		other.unref();
		return true;
	};
	language.bindings.register_binding_functions(functions);
	Ref<Reference> object(memnew(Reference));
	language.bindings.get_instance_binding_data(0, object.ptr());
	other = object;
	events.clear();
	object.unref();
	// Exactly one "a- " means that the nested drops freed the binding once, not twice.
	EXPECT_EQ(events, "a- ");
	language.remove();
}
