// Ways to look at what the front end of the script language makes of a text.
#pragma once

#include "core/object/class_db.h"
#include "modules/zbscript/zbscript_language.h"

#include <gtest/gtest.h>
#include <string>

// An engine class for scripts to extend, name and call.
class ParsedLamp : public Resource {
	OBJECT_CLASS(ParsedLamp, Resource);

	int energy = 0;

protected:
	static void _bind_methods() {
		ClassDB::bind_method({ "set_energy", "energy" }, &ParsedLamp::set_energy);
		ClassDB::bind_method({ "get_energy" }, &ParsedLamp::get_energy);
		ClassDB::bind_method({ "get_node", "path" }, &ParsedLamp::get_node);
		BIND_PROPERTY(PropertyInfo(Variant::INT, "energy"), "set_energy", "get_energy");
		BIND_SIGNAL(MethodInfo("burnt_out"));
		BIND_VIRTUAL(MethodInfo("_flicker", PropertyInfo(Variant::INT, "times")));
		BIND_CONSTANT(BRIGHT);
	}

public:
	enum {
		BRIGHT = 100,
	};

	void set_energy(int p_energy) { energy = p_energy; }
	int get_energy() const { return energy; }
	Object *get_node(const NodePath &p_path) { return this; }
};

// The language as the engine starts it, with the class above among its names. For the tests of one suite.
class ScriptLanguageSuite : public testing::Test {
	static inline ZBScriptLanguage *language = nullptr;

protected:
	static void SetUpTestSuite() {
		ClassDB::register_class<Reference>();
		ClassDB::register_class<Resource>();
		ClassDB::register_virtual_class<Script>();
		ClassDB::register_class<ParsedLamp>();
		language = memnew(ZBScriptLanguage);
		language->init();
	}
	static void TearDownTestSuite() { memdelete(language); }
};

inline std::string to_std(const String &p_text) { return p_text.utf8().get_data(); }

// "line:column message", or nothing.
inline std::string describe_error(const ZBScriptParser &p_parser) {
	return p_parser.has_error() ? std::to_string(p_parser.get_error_line()) + ":" + std::to_string(p_parser.get_error_column()) + " " +
					to_std(p_parser.get_error())
								: "";
}
