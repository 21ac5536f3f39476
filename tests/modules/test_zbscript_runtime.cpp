/*
 * Scripts are compiled from text, instanced and called, and the tests look at what they return,
 * what they report and what remains alive afterwards. Most tests go through the same path:
 * compile() makes a script, create() an object of it, and call() runs a method, with to_text() to
 * compare nested results. Each test has a language of its own, which must be there before the
 * first script and go after the last one. Errors that are expected are gathered by Reports and
 * compared as text. The debugger test replaces the language, since a debugger has to exist before
 * the language starts.
 */
#include "core/base/thread.h"
#include "core/files/file_access.h"
#include "core/files/file_access_encrypted.h"
#include "core/object/class_db.h"
#include "core/script/script_debugger.h"
#include "modules/zbscript/zbscript_language.h"
#include "modules/zbscript/zbscript_loader.h"
#include "tests/full_disk.h"
#include "tests/reports.h"
#include "tests/temporary_dir.h"

#include <gtest/gtest.h>
#include <sstream>

namespace {

class ScriptRuntime : public testing::Test {
protected:
	// Owned by the fixture. A test that deletes it has to put another in its place, because
	// TearDown deletes whatever it finds here.
	ZBScriptLanguage *language = nullptr;

	// Runs before each test. Base classes are registered before those derived from them, and all
	// of them before the language starts, since scripts extend these classes by name.
	void SetUp() override {
		ClassDB::register_class<Object>();
		ClassDB::register_class<Reference>();
		ClassDB::register_class<Resource>();
		ClassDB::register_class<QNRScript>();
		ClassDB::register_virtual_class<ZBScriptFunctionState>();
		language = memnew(ZBScriptLanguage);
		language->init();
	}
	void TearDown() override { memdelete(language); }

	// A source that doesn't compile is noted as a failure, but the script is returned all the
	// same, so the test goes on with a script that can't be used.
	static Ref<QNRScript> compile(const char *p_source) {
		Ref<QNRScript> script;
		script.instance();
		script->set_source_code(p_source);
		EXPECT_EQ(script->reload(), OK);
		return script;
	}
	// Passes no arguments, and the call error is dropped, so a failed construction shows only in
	// the returned value. An object whose script extends Object isn't counted by references and
	// has to be deleted by the test.
	static Variant create(const Ref<QNRScript> &p_script) {
		Variant::CallError error;
		return p_script->_new(nullptr, 0, error);
	}
	// The argument is handed on even when none was given. Functions without parameters are called
	// this way too, so the tests rely on a trailing null being taken for no argument. For the same
	// reason null can't be passed on purpose.
	static Variant call(const Variant &p_object, const char *p_method, const Variant &p_argument = Variant()) {
		return p_object.operator Object *()->call(p_method, p_argument);
	}
	static std::string to_text(const Variant &p_value) { return String(p_value).utf8().get_data(); }
};

} // namespace

TEST_F(ScriptRuntime, EndlessRecursionEndsWithAnError) {
	const Variant object = create(compile("var depth = 0\nfunc f():\n\tdepth += 1\n\treturn f()\n"));
	const Silence silence;
	Reports reports;
	EXPECT_EQ(call(object, "f"), Variant());
	EXPECT_TRUE(reports.has("Stack Overflow (Stack Size: "));
	// Each call adds one before it goes deeper, so the member tells how many calls there were
	// before the stack ended.
	EXPECT_GT(int(object.get("depth")), 100);
	// What all the calls would have reported in turn is left out.
	reports.take();
	// Each call on the way back would add 1 to null and complain about it. With thousands of calls
	// the one useful error would be buried, so none of them may go on computing.
	EXPECT_EQ(call(create(compile("func f():\n\treturn f() + 1\n")), "f"), Variant());
	EXPECT_EQ(reports.take().find("Invalid operands"), std::string::npos);
	// The function outside the recursion does go on: g receives null from f and still builds its
	// array around it.
	EXPECT_EQ(call(create(compile("func f(n):\n\treturn f(n + 1)\nfunc g(n):\n\treturn [f(n)]\n")), "g", 0), Variant(Array{ Variant() }));
	// Through native code, where each call makes two.
	reports.take();
	const Variant pairs = create(compile("func f():\n\treturn call('f') + call('f')\nfunc g():\n\treturn [call('f')]\n"));
	// If each level went on to its second call after the first had failed, the number of calls
	// would double with each level and the test would hardly end.
	EXPECT_EQ(call(pairs, "g"), Variant(Array{ Variant() }));
	EXPECT_EQ(reports.take().find('\n'), std::string::npos);
	// Only the outermost one still misses its text.
	to_text(create(compile("func _to_string():\n\treturn 'me: ' + str(self)\n")));
	const std::string about_text = reports.take();
	EXPECT_EQ(std::count(about_text.begin(), about_text.end(), '\n'), 1);
	// An ordinary call afterwards shows that the state of giving up doesn't outlast the recursion.
	EXPECT_EQ(call(create(compile("func f():\n\treturn str(1)\n")), "f"), Variant("1"));
}

TEST_F(ScriptRuntime, ObjectsHearThatTheyDieWithAnEndlessRecursion) {
	const Variant object = create(compile(R"(
class Counted:
	var owner
	func _init(o):
		owner = o
		owner.count += 1
	func _notification(what):
		if what == NOTIFICATION_PREDELETE:
			owner.count -= 1
class Endless:
	func _notification(_what):
		_notification(1)
var count = 0
func f():
	var held = Counted.new(self)
	return f()
func g():
	var held = Endless.new()
	return g()
)"));
	const Silence silence;
	Reports reports;
	call(object, "f");
	// Each call holds one Counted, which adds one when made and takes one away when it dies. A
	// single object that goes without its notification while the stack unwinds would leave the
	// count above zero.
	EXPECT_EQ(object.get("count"), Variant(0));
	// One that fills the stack again is the last.
	reports.take();
	// Here each dying object starts an endless recursion of its own. Without an end to that, every
	// level of g would overflow the stack again and report it.
	call(object, "g");
	const std::string text = reports.take();
	// How many there are depends on which function the end of the stack meets.
	EXPECT_LE(std::count(text.begin(), text.end(), '\n'), 2) << text.substr(0, 1000);
}

TEST_F(ScriptRuntime, ReportsOfTheEngineNameTheScript) {
	const Variant object = create(compile("func f():\n\treturn g(self)\n"
										  "func g(a):\n\tvar b = 1\n\ta.emit_signal('b')\n\tpush_warning('c')\n\treturn b.c\n"));
	testing::internal::CaptureStderr();
	call(object, "f");
	PRINT_ERROR("outside");
	std::string places;
	std::istringstream text(testing::internal::GetCapturedStderr());
	for (std::string line; std::getline(text, line);) {
		places += line.starts_with("   Script: ") ? line + "\n" : "";
	}
	EXPECT_EQ(places, "   Script: <built-in>:5:g()\n   Script: <built-in>:6:g()\n");
}

// As generated code and tables of keys have them.
TEST_F(ScriptRuntime, LoadersHearOfEachFileOnce) {
	ClassDB::register_class<ResourceFormatLoader>();
	const Variant object = create(
			compile("extends ResourceFormatLoader\nvar heard = []\nfunc load(path, _original):\n\theard.append(path)\n\treturn 16\n"));
	Error err = OK;
	EXPECT_TRUE(Object::cast_to<ResourceFormatLoader>(object)->load("a", "a", &err).is_null());
	// The number 16 that the script returns instead of a resource arrives as the error code. The
	// list checked next has a single entry, so the script was asked once and not again after
	// failing.
	EXPECT_EQ(err, ERR_FILE_CORRUPT);
	EXPECT_EQ(to_text(object.get("heard")), "[a]");
}

TEST_F(ScriptRuntime, FlatCodeMayHaveAnyLength) {
	constexpr int COUNT = 3000;
	const auto repeat = [](const char *p_text) { return String(p_text).repeat(COUNT); };
	String branches = "\tif a == 0:\n\t\treturn 0\n", values = "0";
	for (int i = 1; i <= COUNT; ++i) {
		branches += vformat("\telif a == %d:\n\t\treturn %d\n", i, i * 2);
		values += ", " + itos(i);
	}
	// Each chain has COUNT links. With a = 5, one link of sum adds (5 - 1) * 2 - 5 = 3, so the
	// result is 5 + 3000 * 3 = 9005. The function calls arrives at the same number after 3000
	// calls of me(), each returning the object itself. The largest and a missing value are looked
	// up in branch and find, so that the whole chain of jumps is walked.
	const String source = "func me():\n\treturn self\n" //
						  "func sum(a):\n\treturn a" +
			repeat(" + (a - 1) * 2 - a") + "\nfunc both(a):\n\treturn a" + repeat(" and a") + "\nfunc calls(a):\n\treturn self" +
			repeat(".me()") + ".sum(a)\nfunc branch(a):\n" + branches + "\telse:\n\t\treturn 'none'\nfunc find(a):\n\tmatch a:\n\t\t" +
			values + ":\n\t\t\treturn 'known'\n\treturn 'unknown'\nfunc constant(_a):\n\treturn 1" + repeat(" + 1") + "\n";
	const Variant object = create(compile(source.utf8().get_data()));
	EXPECT_EQ(call(object, "sum", 5), Variant(5 + COUNT * 3));
	EXPECT_EQ(call(object, "both", 5), Variant(true));
	EXPECT_EQ(call(object, "calls", 5), Variant(5 + COUNT * 3));
	EXPECT_EQ(call(object, "branch", COUNT), Variant(COUNT * 2));
	EXPECT_EQ(call(object, "branch", -1), Variant("none"));
	EXPECT_EQ(call(object, "find", COUNT), Variant("known"));
	EXPECT_EQ(call(object, "find", -1), Variant("unknown"));
	EXPECT_EQ(call(object, "constant", 0), Variant(COUNT + 1));
}

// Calls between scripts, and what they hold meanwhile.
TEST_F(ScriptRuntime, ObjectsLiveThroughTheirOwnCalls) {
	const Variant object = create(compile(R"(
class Faulty:
	var x = 1
	func _init():
		x = 2
		x.missing()
class Waiting:
	var x = 1
	func _init():
		x = 3
		yield()
class Endless:
	var inner
	func _init():
		inner = Endless.new()
class Child:
	var name = "child"
	var log_of
	func _init(p_log, p_name = name):
		log_of = p_log
		name = p_name
	func leave(p_owner):
		p_owner.held = null
		log_of.append("dropped")
		return name
	func _notification(what):
		if what == NOTIFICATION_PREDELETE:
			log_of.append("gone")
	static func twice(n):
		return n * 2
var held
func f():
	var events = []
	held = Child.new(events)
	events.append(held.leave(self))
	return [Faulty.new().x, Waiting.new().x, Endless.new().inner.inner != null, Child.twice(4), events]
func g():
	return [Child][0].new()
)"));
	const Silence silence;
	Reports reports;
	// A constructor that fails or yields still leaves an object with what was set before, hence 2
	// and 3. In leave(), the object drops the last member that holds it, yet goes on to append and
	// return its name. It dies when the call ends, so "gone" comes after "dropped", and before
	// "child", which f appends only once it has the returned value.
	EXPECT_EQ(to_text(call(object, "f")), "[2, 3, True, 8, [dropped, gone, child]]");
	EXPECT_TRUE(reports.has("Stack Overflow (Stack Size: "));
	// Taking the class out of an array hides it from the parser, so the missing argument is
	// noticed only when the call runs.
	EXPECT_EQ(call(object, "g"), Variant());
	EXPECT_TRUE(reports.has("Invalid call to function 'new' in base 'QNRScript'. Expected 1 arguments."));
}

// What a place in the code has found out about one value must not be taken for the next.
TEST_F(ScriptRuntime, OnePlaceServesEveryKind) {
	const Variant object = create(compile(R"(
class Box:
	var items = []
	func size():
		return "own"
	func has(item):
		return "own " + str(item)
	func append(item):
		items.append(item)
		return size()
class Derived extends Box:
	func size():
		return "derived from " + .size()
class Kept extends Resource:
	var items = "no reference of its own"
func f():
	var seen = []
	for thing in [[1], {1: 2}, Box.new(), Derived.new(), Box.new()]:
		seen.append([thing.size(), thing.has(1)])
		if not thing is Dictionary:
			seen.append(thing.append(2))
	return [seen, PoolIntArray([1, 2]).size(), Kept.new().items, Kept.new() is Resource]
)"));
	// The loop sends an array, a dictionary and objects of two classes through the same three
	// calls. Box comes before and after Derived, so a method remembered from either would show in
	// the other. The append that Derived inherits calls size(), which has to find the override:
	// "derived from own".
	EXPECT_EQ(to_text(call(object, "f")),
			"[[[1, True], Null, [1, True], [own, own 1], own, [derived from own, own 1], derived from own, [own, own 1], own], 2, "
			"no reference of its own, True]");
}

TEST_F(ScriptRuntime, InnerClassesKeepTheirFile) {
	Ref<QNRScript> file = compile("const BONUS = 3\nclass First:\n\tfunc next():\n\t\treturn Second.new()\n"
								  "class Second extends First:\n\tvar value = BONUS\n\tfunc me(other: First):\n\t\treturn other\n");
	// An id doesn't keep the script alive, so it can tell at the end whether the script is gone.
	const ObjectID id = file->get_instance_id();
	Variant first = create(file->get_subclasses()["First"]);
	// From here on only an object of the inner class is left. Its method still needs Second and
	// BONUS from the outer script, so that has to stay, even while frame() gives the language the
	// chance to clean up.
	file.unref();
	for (int i = 0; i < 3; ++i) {
		language->frame();
		EXPECT_EQ(call(first, "next").get("value"), Variant(3));
	}
	// With the last object gone, the references among the script and its inner classes mustn't
	// keep each other alive.
	first = Variant();
	language->frame();
	EXPECT_EQ(ObjectDB::get_instance(id), nullptr);
}

TEST_F(ScriptRuntime, ObjectsShareNoExportedLists) {
	const Ref<QNRScript> script = compile("export(Array, int) var a = [1]\nexport var b = {'c': []}\nexport var d: Array = [2]\n"
										  "func f():\n\ta.append(d)\n\tb.c.append(a)\n\td.append(3)\n\treturn [a, b, d]\n");
	const std::string once = to_text(call(create(script), "f"));
	// The first object turns its d from [2] into [2, 3]. Were the initial list shared, the second
	// object would begin with that and end with [2, 3, 3].
	EXPECT_EQ(to_text(call(create(script), "f")), once);
}

TEST_F(ScriptRuntime, KnowsItsInstances) {
	const Ref<QNRScript> script = compile("");
	const Variant object = create(script);
	EXPECT_TRUE(script->instance_has(object));
	EXPECT_FALSE(script->instance_has(nullptr));
}

TEST_F(ScriptRuntime, ReloadKeepsMembersAndWhatStillRuns) {
	const Ref<QNRScript> script = compile(R"(
var gone = 1
var kept = [2]
func f(source):
	var local = "local "
	get_script().set_source_code(source)
	get_script().reload(true)
	return local + str(gone) + g()
func g():
	return " old"
func wait():
	yield()
)");
	const Variant object = create(script);
	const Variant state = call(object, "wait");
	const String changed = "var new_one\nvar kept\nfunc f(source):\n\treturn kept\nfunc g():\n\treturn ' new'\n";
	// The running f keeps its old code and still reads gone as 1, though the new source has no
	// such member. The call of g is looked up after the reload and finds the new function, hence "
	// new".
	EXPECT_EQ(to_text(call(object, "f", changed)), "local 1 new");
	// The second call runs the new f. The new source gives kept no value, so [2] can only have
	// come from the object as it was before.
	EXPECT_EQ(to_text(call(object, "f", changed)), "[2]");
	EXPECT_EQ(object.get("new_one"), Variant());
	const Silence silence;
	Reports reports;
	// This call was suspended before the reload. Its function no longer exists, so resuming
	// reports that and returns null.
	EXPECT_EQ(call(state, "resume"), Variant());
	EXPECT_TRUE(reports.has("Resumed function 'wait()' after yield, but script is gone."));
}

TEST_F(ScriptRuntime, ScriptsThatGoLeaveNothingBehind) {
	// One place in code meets them all, and the numbers tell whether it takes one for another.
	const Variant caller = create(compile("func ask(other):\n\treturn [other.first(), other.number, other.second(1)]\n"));
	uint64_t used = 0;
	for (int i = 0; i < 100; ++i) {
		// The sources repeat after ten rounds, so names and texts stop being new and memory should
		// stop growing.
		const String number = itos(i % 10);
		// The two kinds differ in whether number is a variable or a constant, in the order of the
		// functions and in the sign. Round 7 must give [7, 7, 1] and round 8 [-8, 8, -1]; anything
		// remembered from the script before would give a wrong number.
		const String source = i % 2
				? "var number = " + number + "\nfunc first():\n\treturn second(number)\nfunc second(x):\n\treturn x\n"
				: "const number = " + number + "\nfunc second(x):\n\treturn -x\nfunc first():\n\treturn second(number)\n";
		const Variant object = create(compile(source.utf8().get_data()));
		const int sign = i % 2 ? 1 : -1;
		EXPECT_EQ(call(caller, "ask", object), Variant(Array{ i % 10 * sign, i % 10, sign }));
		// By now each of the ten sources has been compiled twice, so what is made just once is
		// already counted. The 79 rounds that follow may add less than 1000 bytes together.
		if (i == 20) {
			used = Memory::get_mem_usage();
		}
	}
	EXPECT_LT(Memory::get_mem_usage(), used + 1000);
}

TEST_F(ScriptRuntime, DerivedScriptsFollowTheirBase) {
	const TemporaryDir dir;
	const String base_path = dir.path("base.qs"), path = dir.path("derived.qs"), last_path = dir.path("last.qs");
	// The file is closed when the reference goes out of scope, so the text is on disk before a
	// script is loaded from it.
	const auto write = [](const String &p_path, const String &p_text) {
		const FileAccessRef file = FileAccess::open(p_path, FileAccess::WRITE);
		file->store_string(p_text);
	};
	write(base_path, "const SPEED = 4\nvar a = 1\nfunc f():\n\treturn a\n");
	write(last_path, "extends '" + path + "'\nconst CHARGE = SPEED * 3\n");
	write(path, "extends '" + base_path + "'\nvar b = 2\nfunc f():\n\treturn [a, b, .f()]\n");
	// The loader is entered in a list that outlives the test, so it has to be removed at the end.
	// The block below makes sure that the scripts it loaded are let go first.
	const Ref<ResourceFormatLoaderZBScript> loader(memnew(ResourceFormatLoaderZBScript));
	ResourceLoader::add_resource_format_loader(loader);
	{
		const Variant object = create(ResourceLoader::load(path));
		EXPECT_EQ(to_text(call(object, "f")), "[1, 2, 1]");
		EXPECT_EQ(to_text(ResourceLoader::load(last_path)->get("CHARGE")), "12");
		const Ref<QNRScript> base = ResourceLoader::load(base_path);
		// The new members around a move it to another place within the object. The existing object
		// must still find 1 under a and its own b, while .f() already runs the new code: 1 + 10 =
		// 11.
		base->set_source_code("var before = 0\nvar a = 1\nvar after = 0\nfunc f():\n\treturn a + 10\n");
		EXPECT_EQ(base->reload(true), OK);
		EXPECT_EQ(to_text(call(object, "f")), "[1, 2, 11]");
		base->set_source_code("var a = 1\nfunc f():\n\treturn a\n");
		EXPECT_EQ(base->reload(true), OK);

		// Stored as tokens, plain and encrypted.
		const Ref<QNRScript> script = ResourceLoader::load(path);
		const Vector<uint8_t> tokens = script->get_as_byte_code();
		for (const char *name : { "plain.qsc", "secret.qse" }) {
			FileAccess *file = FileAccess::open(dir.path(name), FileAccess::WRITE);
			if (String(name).ends_with("qse")) {
				FileAccessEncrypted *encrypted = memnew(FileAccessEncrypted);
				ASSERT_EQ(encrypted->open_and_parse(file, ZBScriptLanguage::get_encryption_key(), FileAccessEncrypted::MODE_WRITE_AES256),
						OK);
				// The tokens are written through the wrapper from here on, and it is the wrapper
				// that gets deleted below. That has to complete the file, since it is loaded right
				// after.
				file = encrypted;
			}
			file->store_buffer(tokens.ptr(), tokens.size());
			memdelete(file);
			EXPECT_EQ(to_text(call(create(ResourceLoader::load(dir.path(name))), "f")), "[1, 2, 1]");
		}

		write(base_path, "func (");
		const Silence silence;
		// Set to a failure beforehand, so that OK must come from the loader. A file with a syntax
		// error counts as loaded: the script exists but says itself that it isn't valid.
		Error error = FAILED;
		const Ref<QNRScript> broken = loader->load(base_path, dir.path("other.qs"), &error);
		EXPECT_TRUE(broken.is_valid() && !broken->is_valid());
		EXPECT_EQ(error, OK);
	}
	ResourceLoader::remove_resource_format_loader(loader);
}

TEST_F(ScriptRuntime, InstancesMayGoUnderTheirOwnMethods) {
	const Variant object = create(compile(R"(
extends Object
var a = [1]
func drop():
	set_script(null)
	return a
func call_after():
	set_script(null)
	return drop()
func f():
	free()
)"));
	const Silence silence;
	Reports reports;
	// While its own method runs the object is locked, so free() is refused with a report. This
	// call has to come first, as drop() takes the script away.
	call(object, "f");
	EXPECT_TRUE(reports.has("Attempted to free a locked object"));
	// The script instance is removed in the middle of the method, yet the member a can still be
	// read for the return value.
	EXPECT_EQ(to_text(call(object, "drop")), "[1]");
	EXPECT_EQ(object.operator Object *()->get_script_instance(), nullptr);
	// The script extends Object, which no reference count frees.
	memdelete(object.operator Object *());
}

TEST_F(ScriptRuntime, ThreadsRunTheSameFunction) {
	// Static, so that the lambda can reach it without capturing anything.
	static Ref<QNRScript> script;
	script = compile(R"(
class Item:
	var value = 0
	func add(n):
		value += n
func f():
	var item = Item.new()
	for i in range(2000):
		item.add(i)
	return item.value
)");
	Thread threads[4];
	for (Thread &thread : threads) {
		// The threads have objects of their own but share the code of f and add. The sum of 0 to
		// 1999 is 1999 * 2000 / 2 = 1999000, and a lost or misdirected addition would change it.
		thread.start([](void *) { EXPECT_EQ(call(create(script), "f"), Variant(1999000)); }, nullptr);
	}
	for (Thread &thread : threads) {
		thread.wait_to_finish();
	}
	// A static reference would outlive the language that TearDown deletes, so it is let go here,
	// after the last thread has finished.
	script.unref();
}

namespace {

// Notes where execution stopped, and what was visible there.
class NotingDebugger : public ScriptDebugger {
public:
	std::string notes;
	// How many more stops to ask for, one line at a time, after the current one.
	int steps = 0;

	void debug(ScriptLanguage *p_script, bool, bool) override {
		List<String> names;
		List<Variant> values;
		notes += std::string(p_script->debug_get_error().utf8().get_data()) + " at " +
				std::to_string(p_script->debug_get_stack_level_line(0)) + " of " + std::to_string(p_script->debug_get_stack_level_count());
		// Members are added to the same lists as the locals, so a name and its value stay paired
		// by their index. Level 0 is the innermost function.
		p_script->debug_get_stack_level_locals(0, &names, &values);
		p_script->debug_get_stack_level_members(0, &names, &values);
		for (int i = 0; i < names.size(); ++i) {
			notes += " " + std::string((names[i] + "=" + String(values[i])).utf8().get_data());
		}
		notes += "\n";
		if (steps > 0) {
			--steps;
			// Asks for a stop at the next line of the same function. Calls made on the way are
			// stepped over.
			set_lines_left(1);
			set_depth(0);
		}
	}
	void send_message(const String &, const Array &) override {}
	void send_error(const String &, const String &, int, const String &, const String &, ErrorType,
			const Vector<ScriptLanguage::StackInfo> &) override {}
	bool is_profiling() const override { return false; }
	void add_profiling_frame_data(const StringName &, const Array &) override {}
	void profiling_start() override {}
	void profiling_end() override {}
	void profiling_set_frame_times(float, float, float, float) override {}
};

} // namespace

TEST_F(ScriptRuntime, StopsForTheDebugger) {
	// The language from SetUp started without a debugger. The new one is made after the debugger
	// and deleted before it, while the inner block lets the script and its objects go before the
	// language does.
	memdelete(language);
	{
		NotingDebugger debugger;
		language = memnew(ZBScriptLanguage);
		language->init();
		{
			const Ref<QNRScript> script = compile(R"(func f(a):
	var b = a + 1
	if b + 1 > 2:
		var a2 = 5
		g(a2)
	b = 0
	return 1 / b
func g(x):
	return x
func deep(n):
	return deep(n - 1) if n else "bottom"
class Inner:
	func h():
		return 1
class Parting:
	var a = 1
	func leave():
		breakpoint
		set_script(null)
		breakpoint
func in_one_line():
	for i in [7]: breakpoint
)");
			const Variant object = create(script);
			debugger.insert_breakpoint(4, StringName());
			debugger.steps = 2;
			language->profiling_start();
			call(object, "f", 2);
			EXPECT_EQ(debugger.notes,
					"Breakpoint at 4 of 1 a=2 b=3 a2=Null\n"
					"Breakpoint at 5 of 1 a=2 b=3 a2=5\n"
					"Breakpoint at 6 of 1 a=2 b=3\n"
					"Division By Zero in operator '/'. at 7 of 1 a=2 b=0\n");
			ScriptLanguage::ProfilingInfo profile[16];
			int calls = 0;
			for (int i = language->profiling_get_accumulated_data(profile, 16) - 1; i >= 0; --i) {
				// Calls of f count ten and others one, so 11 stands for one call of f and one of
				// g.
				calls += int(profile[i].call_count) * (String(profile[i].signature).ends_with("::f") ? 10 : 1);
			}
			EXPECT_EQ(calls, 11);
			language->profiling_stop();
			debugger.notes.clear();
			debugger.insert_breakpoint(14, StringName());
			call(object.operator Object *()->get("Inner").operator Object *()->call("new"), "h");
			EXPECT_EQ(debugger.notes, "Breakpoint at 14 of 1\n");
			debugger.notes.clear();
			call(object.operator Object *()->get("Parting").operator Object *()->call("new"), "leave");
			// After set_script(null) there is no instance to take members from. The second stop
			// must cope with that and shows none.
			EXPECT_EQ(debugger.notes, "Breakpoint Statement at 18 of 1 a=1\nBreakpoint Statement at 20 of 1\n");
			debugger.notes.clear();
			call(object, "in_one_line");
			EXPECT_EQ(debugger.notes, "Breakpoint Statement at 22 of 1 i=7\n");
			debugger.notes.clear();
			EXPECT_EQ(to_text(call(object, "deep", 3000)), "bottom");
			// The first of 1024 levels has n = 3000, so the last has 3000 - 1023 = 1977. The
			// debugger is told once that its levels are used up, but the recursion itself goes on
			// and returns "bottom".
			EXPECT_EQ(debugger.notes, "Stack Overflow (Stack Size: 1024) at 11 of 1024 n=1977\n");
			// Calls beyond the recorded levels must be left as evenly as they were entered, or the
			// count would not return to zero.
			EXPECT_EQ(language->debug_get_stack_level_count(), 0);
		}
		memdelete(language);
	}
	// Made so that TearDown has a language to delete.
	language = memnew(ZBScriptLanguage);
}

TEST_F(ScriptRuntime, ServesTools) {
	EXPECT_EQ(to_text(language->make_function("", "f", { "a:int", "b" })), "func f(a, b):\n\tpass # Replace with function body.\n");
	EXPECT_EQ(language->find_function("g", "class A:\n\tfunc g():\n\t\tpass\nfunc g():\n\tpass\n"), 4);
	String code = "if a:\n    b\n        # c\n    if d:\n        e\n";
	language->auto_indent_code(code, 0, 5);
	// Indentation becomes one tab per block, while the line with only a comment keeps its spaces.
	EXPECT_EQ(to_text(code), "if a:\n\tb\n        # c\n\tif d:\n\t\te\n");
	EXPECT_TRUE(to_text(language->get_template("", "Node")->get_source_code()).starts_with("extends Node\n\n\n# Declare"));

	// A full disk costs no script.
	TemporaryDir dir;
	dir.write("saved.qs", "var a\n");
	{
		const Silence silence;
		const FullDisk full_disk(10);
		const Ref<ResourceFormatSaver> saver(memnew(ResourceFormatSaverZBScript));
		EXPECT_EQ(saver->save(dir.path("saved.qs"), compile("var changed = 1\n")), ERR_CANT_CREATE);
	}
	// The save failed, and the old text is still whole, so the saver mustn't give up the old file
	// before the new one is written.
	EXPECT_EQ(dir.read("saved.qs"), "var a\n");

	int line = 0, column = 0;
	String error;
	List<String> functions;
	EXPECT_TRUE(language->validate("func f():\n\tpass\nclass B:\n\tfunc g():\n\t\tpass\n", line, column, error, "", &functions));
	// Functions are listed as name and line, those of inner classes with the class in front.
	EXPECT_EQ(to_text(functions[0]) + " " + to_text(functions[1]), "f:1 B.g:4");
	EXPECT_FALSE(language->validate("func f(:\n", line, column, error, "", &functions));
	EXPECT_EQ(line, 1);
}
