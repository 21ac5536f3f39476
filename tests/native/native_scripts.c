/* Script classes in plain C: creatures, wolves that are creatures, and what goes wrong on the way. */
#include "check.h"

/* Registers script classes with the player's native script extension and tells, through say and
   returned values, how the player treats them. quenra_zbnative_init has to run first, because it
   fetches the function tables the rest calls through; quenra_nativescript_init then ties names to
   the callbacks. create hands out a slot of a static table, and that pointer comes back as
   userdata in the later callbacks. The counters alive, freed and bindings are shared by the
   callbacks and printed when the scripts end and when the library closes. The faulty functions
   fetch the same tables but register broken classes. */
static const quenra_ext_nativescript_api_1_0 *scripts;
static const quenra_ext_nativescript_api_1_1 *scripts_1_1;
/* create and destroy move alive up and down, alloc_binding and free_binding do the same for
   bindings, while freed only grows. binding_index has its meaning from quenra_nativescript_init
   on. */
static int alive = 0, freed = 0, bindings = 0, binding_index;

/* is_alive marks a slot as taken; clearing it gives the slot back, and the old health and is_wolf
   stay until create overwrites them. */
typedef struct {
	int health;
	bool is_wolf, is_alive;
} creature;
/* No memory of the player: some of them outlive it. */
static creature creatures[8];

static quenra_variant number(int64_t value) {
	quenra_variant result;
	core->quenra_variant_new_int(&result, value);
	return result;
}

/* The variant is built before the temporary string is destroyed. The caller owns the result. */
static quenra_variant to_variant(const char *utf8) {
	quenra_variant result;
	quenra_string string = text(utf8);
	core->quenra_variant_new_string(&result, &string);
	core->quenra_string_destroy(&string);
	return result;
}

/* Wraps the object in a variant so that the method can be found by name. The arguments stay the
   caller's; the answer is dropped, and with NULL for the error a failed call goes unnoticed here. */
static void call_object(quenra_object *object, const char *method, const quenra_variant **args, int count) {
	quenra_variant self;
	quenra_string name = text(method);
	core->quenra_variant_new_object(&self, object);
	quenra_variant result = core->quenra_variant_call(&self, &name, args, count, NULL);
	core->quenra_variant_destroy(&result);
	core->quenra_string_destroy(&name);
	core->quenra_variant_destroy(&self);
}

/* Registered data is NULL or the address of something static, so there is nothing to release and
   counting is enough. */
static void count_free(void *data) { ++freed; }

/* The creatures. `method_data` tells wolves from others. */

static void *create(quenra_object *owner, void *method_data) {
	creature *self = creatures;
	/* Takes the first free slot, so one has to be free among the eight. With slots 0 and 1 taken
	   and 0 given back, the next creature lands in slot 0 again. */
	while (self->is_alive) {
		++self;
	}
	*self = (creature){ 10, method_data != NULL, true };
	++alive;
	return self;
}

/* An object that doesn't live to see its script. */
static void *burst(quenra_object *owner, void *method_data) {
	/* From here on the owner pointer is dead. create ignores it and just fills a slot, so the
	   userdata is still good and alive rises as for other creatures. */
	core->quenra_object_destroy(owner);
	return create(owner, method_data);
}

static void destroy(quenra_object *owner, void *method_data, void *userdata) {
	--alive;
	((creature *)userdata)->is_alive = false;
}

/* Stores what the variant converts to, without a limit: the "0,10" given in add_property is a hint
   and isn't enforced here. */
static void set_health(quenra_object *owner, void *method_data, void *userdata, quenra_variant *value) {
	((creature *)userdata)->health = core->quenra_variant_as_int(value);
}
static quenra_variant get_health(quenra_object *owner, void *method_data, void *userdata) { return number(((creature *)userdata)->health); }

/* Wolf has a describe of its own, so the first answer appears when Creature's version runs on the
   userdata of a wolf. */
static quenra_variant describe(quenra_object *owner, void *method_data, void *userdata, quenra_int num_args, quenra_variant **args) {
	return to_variant(((creature *)userdata)->is_wolf ? "a wolf seen as a creature" : "a creature");
}
/* Compares two ways to the same slot: the userdata passed in and the one the library finds for the
   owner. */
static quenra_variant describe_wolf(quenra_object *owner, void *method_data, void *userdata, quenra_int num_args, quenra_variant **args) {
	return to_variant(scripts->quenra_nativescript_get_userdata(owner) == userdata ? "a wolf" : "a stranger");
}

/* Tells by a signal, and lets go of its object when it is dead: the rest runs without. */
static quenra_variant hit(quenra_object *owner, void *method_data, void *userdata, quenra_int num_args, quenra_variant **args) {
	creature *self = userdata;
	self->health -= core->quenra_variant_as_int(args[0]);
	/* Kept apart from self, because handlers of the signal may change the creature, and taking the
	   script away may run destroy and free the slot. From health 10, a hit of 4 returns 6; a
	   further hit of 7 returns -1 and drops the script. */
	const int health = self->health;
	quenra_variant signal = to_variant("hurt"), nothing;
	/* The name of the signal comes first, then the amount. args[0] is borrowed from the caller, so
	   only the name is destroyed below. */
	const quenra_variant *signal_args[] = { &signal, args[0] };
	call_object(owner, "emit_signal", signal_args, 2);
	core->quenra_variant_destroy(&signal);
	if (health <= 0) {
		core->quenra_variant_new_nil(&nothing);
		const quenra_variant *no_script[] = { &nothing };
		call_object(owner, "set_script", no_script, 1);
	}
	return number(health);
}

static quenra_variant vanish(quenra_object *owner, void *method_data, void *userdata, quenra_int num_args, quenra_variant **args) {
	/* The count is read after the object is destroyed, so it shows whether destroy has run by
	   then. Neither owner nor userdata may be used after this line. */
	core->quenra_object_destroy(owner);
	return number(alive);
}

static quenra_variant notify(quenra_object *owner, void *method_data, void *userdata, quenra_int num_args, quenra_variant **args) {
	if (core->quenra_variant_as_int(args[0]) == 13) {
		/* Creature and Wolf register this same function; the data given with it is NULL for one
		   and the address of alive for the other. */
		say(method_data ? "a wolf is ready" : "a creature is ready");
	}
	return number(0);
}

/* Properties that no class declares: all wolves know their mood. */
static quenra_variant set_any(quenra_object *owner, void *method_data, void *userdata, quenra_int num_args, quenra_variant **args) {
	quenra_variant result;
	/* Answers true for "mood" and false for other names. The new value isn't kept, so get_any goes
	   on answering "hungry". */
	core->quenra_variant_new_bool(&result, is_text(core->quenra_variant_as_string(args[0]), "mood"));
	return result;
}
static quenra_variant get_any(quenra_object *owner, void *method_data, void *userdata, quenra_int num_args, quenra_variant **args) {
	quenra_variant result;
	core->quenra_variant_new_nil(&result);
	return is_text(core->quenra_variant_as_string(args[0]), "mood") ? to_variant("hungry") : result;
}

/* Its last words: nobody can hold it any more, but it still answers. */
static quenra_variant notify_spirit(quenra_object *owner, void *method_data, void *userdata, quenra_int num_args, quenra_variant **args) {
	if (core->quenra_variant_as_int(args[0]) == 1) {
		quenra_variant self;
		quenra_string method = text("get_class");
		/* A new variant on an object that is about to go must still lead to that object, and a
		   call through it must still reach the class. */
		core->quenra_variant_new_object(&self, owner);
		quenra_variant answer = core->quenra_variant_call(&self, &method, NULL, 0, NULL);
		say(core->quenra_variant_as_object(&self) == owner && is_variant_text(answer, "Reference") ? "a spirit leaves"
																								   : "a spirit is lost");
		core->quenra_string_destroy(&method);
		core->quenra_variant_destroy(&self);
	}
	return number(0);
}

static quenra_variant count_alive(quenra_object *owner, void *method_data, void *userdata, quenra_int num_args, quenra_variant **args) {
	return number(alive);
}

/* What the library keeps for any object. */

static void *alloc_binding(void *data, const void *type_tag, quenra_object *object) {
	++bindings;
	/* The binding is a string literal, either the tag set for the class of the object or the data
	   given at registration, so free_binding has no memory to release. */
	return (void *)(type_tag ? type_tag : data);
}
static void free_binding(void *data, void *binding) { --bindings; }

static quenra_variant bind(quenra_object *owner, void *method_data, void *userdata, quenra_int num_args, quenra_variant **args) {
	quenra_object *object = core->quenra_variant_as_object(args[0]);
	/* Asking twice must give the same pointer and make one binding. The index after it isn't
	   registered here, so asking with that must add none. If bindings is then 1, the text of the
	   binding is returned, otherwise the count, which also happens while another object is bound. */
	const char *binding = scripts_1_1->quenra_nativescript_get_instance_binding_data(binding_index, object);
	const bool is_same = binding == scripts_1_1->quenra_nativescript_get_instance_binding_data(binding_index, object);
	scripts_1_1->quenra_nativescript_get_instance_binding_data(binding_index + 1, object);
	return is_same && bindings == 1 ? to_variant(binding) : number(bindings);
}

/* Registration. */

static void add_method(void *handle, const char *class_name, const char *name,
		quenra_variant (*method)(quenra_object *, void *, void *, quenra_int, quenra_variant **), void *data) {
	const quenra_method_attributes attributes = { 1 };
	/* Each method brings count_free along, so its release shows up in freed even when its data is
	   NULL. */
	const quenra_instance_method callback = { method, data, count_free };
	scripts->quenra_nativescript_register_method(handle, class_name, name, attributes, callback);
}

static void add_property(void *handle, const char *class_name, const char *name) {
	/* Starts from zeros so that fields not set below are defined. The hint string and the default
	   are made here and destroyed here once the property is registered; the default of 10 equals
	   the health that create gives. */
	quenra_property_attributes description = { 0 };
	description.type = QUENRA_VARIANT_TYPE_INT;
	description.usage = 7;
	description.hint = 1;
	description.hint_string = text("0,10");
	description.default_value = number(10);
	const quenra_property_set_func setter = { set_health, NULL, count_free };
	const quenra_property_get_func getter = { get_health, NULL, count_free };
	scripts->quenra_nativescript_register_property(handle, class_name, name, &description, setter, getter);
	core->quenra_variant_destroy(&description.default_value);
	core->quenra_string_destroy(&description.hint_string);
}

static void add_signal(void *handle) {
	quenra_signal_argument argument = { 0 };
	argument.name = text("amount");
	argument.type = QUENRA_VARIANT_TYPE_INT;
	argument.default_value = number(1);
	/* More defaults than arguments. */
	quenra_signal signal = { text("hurt"), 1, &argument, 3, NULL };
	scripts->quenra_nativescript_register_signal(handle, "Creature", &signal);
	core->quenra_string_destroy(&signal.name);
	core->quenra_string_destroy(&argument.name);
	core->quenra_variant_destroy(&argument.default_value);
}

/* A class is registered before those that derive from it and before its own methods. count_free
   goes along 21 times: 7 with the classes, as Bubble's create has none, 2 with the property, 11
   with the methods and 1 with the bindings. Adding a registration changes the printed count. */
void quenra_nativescript_init(void *handle) {
	const quenra_instance_create_func creature_create = { create, NULL, count_free }, wolf_create = { create, &alive, count_free };
	const quenra_instance_create_func bubble_create = { burst, NULL, NULL };
	const quenra_instance_destroy_func last = { destroy, NULL, count_free };
	scripts->quenra_nativescript_register_class(handle, "Creature", "Node", creature_create, last);
	scripts->quenra_nativescript_register_class(handle, "Wolf", "Creature", wolf_create, last);
	scripts->quenra_nativescript_register_class(handle, "Spirit", "", creature_create, last);
	scripts->quenra_nativescript_register_class(handle, "Bubble", "Node", bubble_create, last);
	add_property(handle, "Creature", "health");
	add_signal(handle);
	add_method(handle, "Creature", "hit", hit, NULL);
	add_method(handle, "Creature", "vanish", vanish, NULL);
	add_method(handle, "Creature", "describe", describe, NULL);
	add_method(handle, "Creature", "_notification", notify, NULL);
	add_method(handle, "Creature", "bind", bind, NULL);
	add_method(handle, "Wolf", "_notification", notify, &alive);
	add_method(handle, "Wolf", "describe", describe_wolf, NULL);
	add_method(handle, "Wolf", "_set", set_any, NULL);
	add_method(handle, "Wolf", "_get", get_any, NULL);
	add_method(handle, "Spirit", "count_alive", count_alive, NULL);
	add_method(handle, "Spirit", "_notification", notify_spirit, NULL);

	quenra_string documentation = text("Howls.");
	scripts_1_1->quenra_nativescript_set_class_documentation(handle, "Wolf", documentation);
	core->quenra_string_destroy(&documentation);
	const quenra_instance_binding_functions functions = { alloc_binding, free_binding, NULL, NULL, "an object", count_free };
	/* The index has to be kept: the tag below, bind and the unregistering at the end need it. */
	binding_index = scripts_1_1->quenra_nativescript_register_instance_binding_data_functions(functions);
	scripts_1_1->quenra_nativescript_set_global_type_tag(binding_index, "Timer", "a timer");
}

static void say_counts(const char *event) {
	char line[100];
	snprintf(line, sizeof(line), "%s: %d alive, %d freed, %d bindings", event, alive, freed, bindings);
	say(line);
}

void quenra_nativescript_terminate(void *handle) {
	/* Printed before the unregistering, so what that releases can show no earlier than in the
	   "closed" line. */
	say_counts("the player ends");
	scripts_1_1->quenra_nativescript_unregister_instance_binding_data_functions(binding_index);
}

void quenra_zbnative_init(const quenra_library_init_info *info) {
	find_tables(info->core_api);
	/* Relies on the script extension being the first one listed, and on its next table being
	   version 1.1. find_tables comes before, as core is read here. */
	scripts = (const quenra_ext_nativescript_api_1_0 *)core->extensions[0];
	scripts_1_1 = (const quenra_ext_nativescript_api_1_1 *)scripts->header.next;
}
void quenra_zbnative_terminate(const quenra_library_terminate_info *info) { say_counts("closed"); }

/* Another library in the same file, full of faults. */

void faulty_zbnative_init(const quenra_library_init_info *info) { quenra_zbnative_init(info); }

void faulty_nativescript_init(void *handle) {
	const quenra_instance_create_func creature_create = { create, NULL, count_free }, no_create = { NULL, NULL, NULL };
	const quenra_instance_destroy_func last = { destroy, NULL, count_free };
	scripts->quenra_nativescript_register_class(handle, "Ghost", "Node", no_create, last);
	/* Follows a class registered without a create function, so the library has to cope with a
	   method for a class it may have turned down. */
	add_method(handle, "Ghost", "hit", hit, NULL);
	/* A class can't derive from one that derives from it. */
	scripts->quenra_nativescript_register_class(handle, "Egg", "Node", creature_create, last);
	scripts->quenra_nativescript_register_class(handle, "Hen", "Egg", creature_create, last);
	/* Would close the ring Egg, Hen, Egg, in which a walk up the base classes finds no end. */
	scripts->quenra_nativescript_register_class(handle, "Egg", "Hen", creature_create, last);
	/* The method has a name and a free function but nothing to call; the documentation below is
	   then set on it. */
	add_method(handle, "Egg", "hatch", NULL, NULL);
	quenra_string documentation = text("Hatches.");
	scripts_1_1->quenra_nativescript_set_method_documentation(handle, "Egg", "hatch", documentation);
	core->quenra_string_destroy(&documentation);
}
