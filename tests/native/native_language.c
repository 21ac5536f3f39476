/* A small script language in plain C. Its scripts are lines such as
 *
 *	extends Node
 *	apples = 3
 *	func add
 *
 * Functions return the sum of the script's numbers and of their arguments. */
#include "check.h"

/* Plugs a line-based script language into the player. Once init has found the tables,
   quenra_zbnative_singleton registers the callbacks; the player then has compile turn source into
   a tally_script and create make a tally from it, whose values set_prop, get_prop and call_method
   work on. Scripts and instances live in fixed static arrays, where a slot is free while users is
   0 or script is null. finish prints the counts of both, so whatever was not let go shows there.
   The terminate function then tries to get one more object out of a script that is left. */
enum { MAX_MEMBERS = 8, MAX_SCRIPTS = 16 };

typedef struct {
	/* The player, and each instance: these may live on when a script is compiled anew. */
	int users;
	int property_count, method_count;
	char properties[MAX_MEMBERS][32], methods[MAX_MEMBERS][32];
	/* Starting values, under the same index as properties; create copies them into the instance. */
	int values[MAX_MEMBERS];
} tally_script;

typedef struct {
	tally_script *script;
	quenra_object *owner;
	int values[MAX_MEMBERS];
} tally;

/* No memory of the player: some of them outlive it. */
static tally_script all_scripts[MAX_SCRIPTS];
static tally all_instances[MAX_SCRIPTS];
static int scripts = 0, instances = 0;

static void *init(void) {
	say("the language starts");
	return &scripts;
}
static void finish(void *data) {
	char line[100];
	snprintf(line, sizeof(line), "the language ends: %d scripts, %d instances", scripts, instances);
	say(data == &scripts ? line : "the language ends without its data");
}
static void add_global_constant(void *data, const quenra_string *name, const quenra_variant *value) {}

/* An array of dictionaries with names, and with modes for remote calls. */
static void add_member(quenra_array *members, const char *name, const char *mode_key) {
	quenra_dictionary member;
	core->quenra_dictionary_new(&member);
	quenra_variant key, value;
	quenra_string string = text("name"), value_string = text(name);
	core->quenra_variant_new_string(&key, &string);
	core->quenra_variant_new_string(&value, &value_string);
	core->quenra_dictionary_set(&member, &key, &value);
	core->quenra_variant_destroy(&key);
	core->quenra_variant_destroy(&value);
	core->quenra_string_destroy(&string);
	core->quenra_string_destroy(&value_string);
	string = text(mode_key);
	core->quenra_variant_new_string(&key, &string);
	core->quenra_variant_new_int(&value, 1);
	core->quenra_dictionary_set(&member, &key, &value);
	core->quenra_variant_destroy(&key);
	core->quenra_string_destroy(&string);
	/* value is built anew from the finished dictionary. The array has to keep a hold of its own,
	   since both are destroyed right after. */
	core->quenra_variant_new_dictionary(&value, &member);
	core->quenra_array_push_back(members, &value);
	core->quenra_variant_destroy(&value);
	core->quenra_dictionary_destroy(&member);
}

static quenra_pluginscript_script_manifest compile(
		void *data, const quenra_string *path, const quenra_string *source, quenra_error *r_error) {
	/* Null where there is nothing to tell. */
	quenra_pluginscript_script_manifest manifest = { 0 };
	quenra_char_string utf8 = core->quenra_string_utf8(source);
	tally_script *script = all_scripts;
	/* Finds the first slot without users. It is claimed further down by users = 1, so a script
	   that fails to compile leaves it free. */
	while (script->users) {
		++script;
	}
	memset(script, 0, sizeof(*script));
	/* Made before the first line is read, so the manifest has its arrays and its name on the early
	   return too. */
	core->quenra_array_new(&manifest.methods);
	core->quenra_array_new(&manifest.properties);
	core->quenra_string_name_new_data(&manifest.name, "Tally");
	/* Goes on to the next newline or the end, then over the newline if there is one: extends Node
	   takes 12 characters and 1 more. */
	for (const char *line = core->quenra_char_string_get_data(&utf8); *line; line += strcspn(line, "\n"), line += *line == '\n') {
		char base[64];
		if (sscanf(line, "extends %63s", base) == 1) {
			core->quenra_string_name_new_data(&manifest.base, base);
		} else if (sscanf(line, "func %31s", script->methods[script->method_count]) == 1) {
			add_member(&manifest.methods, script->methods[script->method_count++], "rpc_mode");
		} else if (sscanf(line, "%31s = %d", script->properties[script->property_count], &script->values[script->property_count]) == 2) {
			/* Both parts have to match: apples = 3 gives the name and the 3. The count grows after
			   that, so a name from a half match stays in a slot that does not count. */
			add_member(&manifest.properties, script->properties[script->property_count++], "rset_mode");
		} else {
			*r_error = 43;
			core->quenra_char_string_destroy(&utf8);
			return manifest;
		}
	}
	core->quenra_char_string_destroy(&utf8);
	manifest.data = script;
	script->users = 1;
	++scripts;
	return manifest;
}

static void finish_script(void *data) {
	tally_script *script = data;
	/* Takes one user away and, if that was the last, one script: from 2 to 1 leaves scripts alone,
	   from 1 to 0 lowers it. */
	scripts -= --script->users == 0;
}

static void *create(void *script, quenra_object *owner) {
	/* One without properties has nothing to keep. */
	if (!((tally_script *)script)->property_count) {
		return NULL;
	}
	tally *self = all_instances;
	while (self->script) {
		++self;
	}
	*self = (tally){ script, owner };
	/* A copy of its own, so set_prop changes one instance and not the script. */
	memcpy(self->values, self->script->values, sizeof(self->values));
	/* Keeps the script's slot from being reused until destroy, even if the player is done with the
	   script before. */
	++self->script->users;
	++instances;
	return self;
}

static void destroy(void *self) {
	if (self) {
		/* Has to run while script is still set; clearing it afterwards is what frees the slot. A
		   null self comes from create, for a script without properties. */
		finish_script(((tally *)self)->script);
		((tally *)self)->script = NULL;
		--instances;
	}
}

static int find(const char (*names)[32], int count, quenra_string name) {
	quenra_char_string utf8 = core->quenra_string_utf8(&name);
	/* Runs from the back: with 2 names it tries 1, then 0, and ends at -1 if neither fits. Of
	   equal names the later one wins. */
	while (--count >= 0 && strcmp(names[count], core->quenra_char_string_get_data(&utf8))) {
	}
	core->quenra_char_string_destroy(&utf8);
	return count;
}

static quenra_bool set_prop(void *instance, const quenra_string *name, const quenra_variant *value) {
	tally *self = instance;
	const int found = find(self->script->properties, self->script->property_count, *name);
	if (found >= 0) {
		self->values[found] = core->quenra_variant_as_int(value);
	}
	return found >= 0;
}

static quenra_bool get_prop(void *instance, const quenra_string *name, quenra_variant *r_value) {
	const tally *self = instance;
	const int found = find(self->script->properties, self->script->property_count, *name);
	if (found >= 0) {
		/* r_value is treated as a live variant, so its content goes before the new one is written
		   over it. */
		core->quenra_variant_destroy(r_value);
		core->quenra_variant_new_int(r_value, self->values[found]);
	}
	return found >= 0;
}

static quenra_variant call_method(void *instance, const quenra_string_name *method, const quenra_variant **args, quenra_int argc,
		quenra_variant_call_error *r_error) {
	const tally *self = instance;
	quenra_variant result;
	quenra_string name = core->quenra_string_name_get_name(method);
	const int found = find(self->script->methods, self->script->method_count, name);
	core->quenra_string_destroy(&name);
	if (found < 0) {
		r_error->error = QUENRA_CALL_ERROR_INVALID_METHOD;
		core->quenra_variant_new_nil(&result);
		return result;
	}
	r_error->error = QUENRA_CALL_OK;
	int64_t sum = 0;
	for (int i = 0; i < self->script->property_count; ++i) {
		sum += self->values[i];
	}
	for (int i = 0; i < argc; ++i) {
		sum += core->quenra_variant_as_int(args[i]);
	}
	/* With apples = 3 and one argument of 4 this is 7. The method's name has no influence beyond
	   having to exist. */
	core->quenra_variant_new_int(&result, sum);
	return result;
}

static void notification(void *instance, quenra_int notification) {}

void quenra_zbnative_init(const quenra_library_init_info *info) { find_tables(info->core_api); }

void quenra_zbnative_singleton(void) {
	static const char *const extensions[] = { "tally", NULL };
	quenra_pluginscript_language_desc desc = { 0 };
	const quenra_ext_pluginscript_api_1_0 *api = (const quenra_ext_pluginscript_api_1_0 *)core->extensions[1];
	desc.name = "Tally";
	desc.type = "Tally";
	desc.extension = "tally";
	desc.recognized_extensions = extensions;
	desc.init = init;
	desc.finish = finish;
	/* Refused: most is missing. */
	api->quenra_pluginscript_register_language(&desc);
	desc.add_global_constant = add_global_constant;
	desc.script_desc.init = compile;
	desc.script_desc.finish = finish_script;
	desc.script_desc.instance_desc = (quenra_pluginscript_instance_desc){ create, destroy, set_prop, get_prop, call_method, notification };
	api->quenra_pluginscript_register_language(&desc);
}

static quenra_variant call_object(quenra_object *object, const char *method, const char *argument) {
	quenra_variant self, value;
	quenra_string name = text(method), string = text(argument);
	core->quenra_variant_new_object(&self, object);
	core->quenra_variant_new_string(&value, &string);
	const quenra_variant *args[] = { &value };
	/* The comparison is the number of arguments: 1 for a text, 0 for an empty one. */
	const quenra_variant result = core->quenra_variant_call(&self, &name, args, *argument != 0, NULL);
	core->quenra_variant_destroy(&value);
	core->quenra_variant_destroy(&self);
	core->quenra_string_destroy(&string);
	core->quenra_string_destroy(&name);
	return result;
}

void quenra_zbnative_terminate(const quenra_library_terminate_info *info) {
	say("the language's library ends");
	/* A script that has outlived the language makes no objects any more. */
	quenra_variant seeds = call_object(core->quenra_global_get_singleton("Engine"), "get_meta", "seeds");
	quenra_variant script = call_object(core->quenra_variant_as_object(&seeds), "get_script", "");
	quenra_variant more = call_object(core->quenra_variant_as_object(&script), "new", "");
	say(core->quenra_variant_get_type(&more) == QUENRA_VARIANT_TYPE_NIL ? "no more seeds" : "seeds without a language");
	/* Kept until here, since the later two calls work on a bare object pointer taken from the
	   variant before them. */
	core->quenra_variant_destroy(&more);
	core->quenra_variant_destroy(&script);
	core->quenra_variant_destroy(&seeds);
}
