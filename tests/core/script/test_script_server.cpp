/*
 * Exercises the list of script languages, the table of named script classes and the debugger on
 * the console. TestLanguage gives fixed answers for stack, locals and profile, so the text that
 * the debugger prints can be predicted to the letter. Typed commands come from the queue of
 * HeadlessOS, and the output ends up in Transcript. The languages are local variables of the
 * tests, so each registered one must be unregistered before its test ends.
 */
#include "core/engine/project_settings.h"
#include "core/files/logger.h"
#include "core/script/script.h"
#include "core/script/script_debugger_local.h"
#include "tests/headless_os.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

namespace {

// Stopped in `inner`, called by `outer`.
class TestLanguage : public ScriptLanguage {
public:
	// Tells a test how often the server has started this language.
	int initialized = 0;

	String get_name() const override { return "Test"; }
	void init() override { ++initialized; }
	String get_type() const override { return "TestScript"; }
	String get_extension() const override { return "test"; }
	Error execute_file(const String &p_path) override { return OK; }
	void finish() override {}
	void get_reserved_words(List<String> *p_words) const override {}
	void get_comment_delimiters(List<String> *p_delimiters) const override {}
	void get_string_delimiters(List<String> *p_delimiters) const override {}
	Ref<Script> get_template(const String &p_class_name, const String &p_base_class_name) const override { return Ref<Script>(); }
	bool validate(const String &p_script, int &r_line_error, int &r_col_error, String &r_test_error, const String &p_path,
			List<String> *r_functions, List<Warning> *r_warnings, Set<int> *r_safe_lines) const override {
		return true;
	}
	Script *create_script() const override { return nullptr; }
	bool has_named_classes() const override { return false; }
	bool supports_builtin_mode() const override { return false; }
	int find_function(const String &p_function, const String &p_code) const override { return -1; }
	String make_function(const String &p_class, const String &p_name, const Vector<String> &p_args) const override { return ""; }
	void auto_indent_code(String &p_code, int p_from_line, int p_to_line) const override {}
	void add_global_constant(const StringName &p_variable, const Variant &p_value) override {}

	String debug_get_error() const override { return "Breakpoint"; }
	int debug_get_stack_level_count() const override { return 2; }
	// Makes the levels tell apart by line as well: 10 for "inner" and 11 for "outer".
	int debug_get_stack_level_line(int p_level) const override { return 10 + p_level; }
	String debug_get_stack_level_function(int p_level) const override { return p_level ? "outer" : "inner"; }
	String debug_get_stack_level_source(int p_level) const override { return "res://a.qs"; }
	void debug_get_stack_level_locals(
			int p_level, List<String> *p_locals, List<Variant> *p_values, int p_max_subitems, int p_max_depth) override {
		p_locals->push_back("text");
		// The line break shows how the debugger prints a value of several lines, with and without
		// a prefix.
		p_values->push_back("two\nlines");
	}
	void debug_get_stack_level_members(
			int p_level, List<String> *p_members, List<Variant> *p_values, int p_max_subitems, int p_max_depth) override {}
	void debug_get_globals(List<String> *p_globals, List<Variant> *p_values, int p_max_subitems, int p_max_depth) override {}
	String debug_parse_stack_level_expression(int p_level, const String &p_expression, int p_max_subitems, int p_max_depth) override {
		// Echoes the level, so that the answer reveals which frame the debugger had selected.
		return p_expression + "@" + itos(p_level);
	}
	void reload_all_scripts() override {}
	void reload_tool_script(const Ref<Script> &p_script, bool p_soft_reload) override {}
	void get_recognized_extensions(List<String> *p_extensions) const override {}
	void get_public_functions(List<MethodInfo> *p_functions) const override {}
	void get_public_constants(List<Pair<String, Variant>> *p_constants) const override {}
	void profiling_start() override {}
	void profiling_stop() override {}
	int profiling_get_accumulated_data(ProfilingInfo *p_info_arr, int p_info_max) override {
		// After the name come the number of calls, the total time and the time of the function
		// itself. The shorter one is listed first, so that the order in the report has to come
		// from sorting.
		p_info_arr[0] = { "short", 1, 1000, 1000 };
		p_info_arr[1] = { "long", 2, 4000, 3000 };
		return 2;
	}
	int profiling_get_frame_data(ProfilingInfo *p_info_arr, int p_info_max) override { return 0; }
};

// Keeps what is printed.
class Transcript : public Logger {
public:
	// Static, so that a test can read and clear it without keeping a pointer to the logger it has
	// handed over.
	static inline std::string text;
	void logv(const char *p_format, va_list p_args, bool p_err) override {
		char line[1024];
		// A piece longer than the buffer is cut off, not written past its end.
		vsnprintf(line, sizeof(line), p_format, p_args);
		text += line;
	}
};

}

TEST(ScriptServer, LanguagesComeAndGo) {
	// One more than the server has room for, so the last registration is reported and dropped.
	TestLanguage languages[17];
	Reports reports;
	for (TestLanguage &language : languages) {
		ScriptServer::register_language(&language);
	}
	EXPECT_NE(reports.take(), "");
	EXPECT_EQ(ScriptServer::get_language_count(), 16);
	ScriptServer::unregister_language(&languages[0]);
	// The last language moves into the gap, so the order isn't kept and indices change on removal.
	EXPECT_EQ(ScriptServer::get_language(0), &languages[15]);
	// Only 15 are left, so index 15 is out of range now: it gives null and a report.
	EXPECT_EQ(ScriptServer::get_language(15), nullptr);
	EXPECT_NE(reports.take(), "");
	// This one never got in; removing it must leave the others alone. The loop below likewise
	// meets languages that are already gone.
	ScriptServer::unregister_language(&languages[16]);
	for (TestLanguage &language : languages) {
		ScriptServer::unregister_language(&language);
	}
	EXPECT_EQ(ScriptServer::get_language_count(), 0);
}

TEST(ScriptServer, ReadsTheProjectsNamedClasses) {
	Array classes;
	for (const char *name : { "Incomplete", "Hero" }) {
		Dictionary entry;
		entry["class"] = name;
		entry["language"] = "Test";
		entry["path"] = "res://hero.qs";
		// Still empty for the first name, so "Incomplete" gets no base and has to be left out of
		// the table.
		if (classes.size()) {
			entry["base"] = "Node";
		}
		classes.push_back(entry);
	}
	ProjectSettings::get_singleton()->set_setting("_global_script_classes", classes);
	TestLanguage language;
	ScriptServer::register_language(&language);
	// Starts the registered languages and also reads the classes from the settings, which is why
	// both are prepared before it.
	ScriptServer::init_languages();
	ScriptServer::unregister_language(&language);
	ProjectSettings::get_singleton()->set_setting("_global_script_classes", Variant());
	EXPECT_EQ(language.initialized, 1);
	EXPECT_FALSE(ScriptServer::is_global_class("Incomplete"));
	EXPECT_EQ(ScriptServer::get_global_class_path("Hero"), "res://hero.qs");
	// Reading again replaces the table. The setting is empty by now, so the class from the first
	// reading disappears.
	ScriptServer::init_languages();
	EXPECT_FALSE(ScriptServer::is_global_class("Hero"));
}

TEST(ScriptServer, NamedClassesNeverFormACircle) {
	Reports reports;
	// The base "C" isn't known yet: classes may arrive in any order, and the chain from A over B
	// and C to Node is complete only after the third call.
	ScriptServer::add_global_class("B", "C", "Test", "res://b");
	ScriptServer::add_global_class("A", "B", "Test", "res://a");
	ScriptServer::add_global_class("C", "Node", "Test", "res://c");
	EXPECT_EQ(ScriptServer::get_global_class_native_base("A"), StringName("Node"));
	EXPECT_EQ(reports.take(), "");
	// Closes the circle over two classes, over one and directly on itself. Each attempt is refused
	// and leaves the old entry of C, so the native base of A is still Node.
	for (const char *base : { "A", "B", "C" }) {
		ScriptServer::add_global_class("C", base, "Test", "res://c");
		EXPECT_NE(reports.take().find("Cyclic inheritance in script class."), std::string::npos) << base;
	}
	EXPECT_EQ(ScriptServer::get_global_class_native_base("A"), StringName("Node"));
	EXPECT_EQ(ScriptServer::get_global_class_path("Missing"), "");
	List<StringName> names;
	ScriptServer::get_global_class_list(&names);
	// Refused entries add nothing, and no class may be left over from another test.
	EXPECT_EQ(names.size(), 3);
	// Comes first although B was added before it.
	EXPECT_EQ(names.front()->get(), "A");
}

TEST(ScriptDebuggerLocal, AnswersCommands) {
	HeadlessOS *os = HeadlessOS::get();
	os->set_logger(memnew(CompositeLogger({ memnew(Transcript) })));
	TestLanguage language;
	ScriptDebuggerLocal debugger;
	// All commands run in one session, so their order matters. The frame chosen by "frame 1" holds
	// for "bt", for "p", whose answer ends in "@1", and for the empty command. The prefix, typed
	// as a backslash and a "t", becomes a tab and changes the second "lv". A breakpoint is split
	// at its last colon, since "C:/b.qs:12" has two.
	const struct {
		const char *command;
		const char *answer;
	} cases[] = {
		{ "fr 5", "Error: Invalid frame." },
		{ "frame 1", "*Frame 1 - res://a.qs:11 in function 'outer'" },
		{ "bt", " Frame 0 - res://a.qs:10 in function 'inner'\n*Frame 1 - res://a.qs:11 in function 'outer'" },
		{ "p x+1", "x+1@1" },
		{ "lv", "text: two\nlines" },
		{ "set variable_prefix=\\t", "" },
		{ "set", "\tvariable_prefix=\t" },
		{ "lv", "text:\n\ttwo\n\tlines" },
		{ "set other=1", "Error: Unknown option other" },
		{ "br C:/b.qs:12", "Added breakpoint at C:/b.qs:12" },
		{ "br", "Breakpoint(s): 1\n\tC:/b.qs:12" },
		{ "delete C:/b.qs:12", "Removed breakpoint at C:/b.qs:12" },
		{ "br", "No Breakpoints." },
		{ "br here", "Error: Invalid breakpoint format. Expected [source:line]" },
		{ "nonsense", "Error: Invalid command, enter \"help\" for assistance." },
		{ "", "\nDebugger Break, Reason: 'Breakpoint'\n*Frame 1 - res://a.qs:11 in function 'outer'\nEnter \"help\" for assistance." },
	};
	std::string expected = "\nDebugger Break, Reason: 'Breakpoint'\n*Frame 0 - res://a.qs:10 in function 'inner'\n"
						   "Enter \"help\" for assistance.\n";
	for (const auto &test : cases) {
		os->typed.push_back(test.command);
		// What is typed isn't echoed, so the answer follows the prompt directly. An empty answer
		// adds no line of its own.
		expected += "debug> " + std::string(test.answer) + (*test.answer ? "\n" : "");
	}
	// Leaves the command loop, which is why the output ends with a prompt without an answer.
	os->typed.push_back("fin");
	Transcript::text.clear();
	debugger.debug(&language);
	EXPECT_EQ(Transcript::text, expected + "debug> ");
	EXPECT_EQ(debugger.get_lines_left(), 1);

	// Not yet in the function that "finish" waits for.
	Transcript::text.clear();
	// Set to 0 so that the 1 below can come only from this call. The stack is as deep as before,
	// so the debugger asks to be called at the next line and returns without a prompt.
	debugger.set_lines_left(0);
	debugger.debug(&language);
	EXPECT_EQ(debugger.get_lines_left(), 1);
	EXPECT_EQ(Transcript::text, "");

	// Breaking received the language as an argument, but the profiler asks the registered ones.
	ScriptServer::register_language(&language);
	debugger.profiling_start();
	Transcript::text.clear();
	debugger.profiling_end();
	// Times are given in microseconds and printed in milliseconds. The percentages refer to 4000,
	// the sum of both own times: "long" has 4000 in total, 100%, and 3000 itself, 75%; "short" has
	// 1000 for both, 25%.
	EXPECT_EQ(Transcript::text,
			"0:long\n\ttotal_ms: 4\tself_ms: 3total%: 100\tself%: 75\tcalls: 2\n"
			"1:short\n\ttotal_ms: 1\tself_ms: 1total%: 25\tself%: 25\tcalls: 1\n");
	ScriptServer::unregister_language(&language);
	// Later tests print through the standard logger again.
	os->set_logger(memnew(CompositeLogger({ memnew(StdLogger) })));
}
