/* What the libraries here share: the core tables, text, and checks that tell a script what failed. */
#ifndef QUENRA_TESTS_CHECK_H
#define QUENRA_TESTS_CHECK_H

#include "quenra_native.h"

#include <stdio.h>
#include <string.h>

static const quenra_core_api_1_0 *core;
static const quenra_core_api_1_1 *core_1_1;
static const quenra_core_api_1_2 *core_1_2;

/* Strings of the library's own, that live as long as one check. */
static inline quenra_string text(const char *utf8) { return core->quenra_string_from_utf8_chars(utf8); }

/* In one stream with what the player prints. */
static inline void say(const char *line) {
	puts(line);
	fflush(stdout);
}

/* Both compare and take the string over. */
static inline bool is_text(quenra_string string, const char *utf8) {
	quenra_string expected = text(utf8);
	const bool is_equal = core->quenra_string_operator_equal(&string, &expected);
	core->quenra_string_destroy(&expected);
	core->quenra_string_destroy(&string);
	return is_equal;
}

static inline bool is_variant_text(quenra_variant variant, const char *utf8) {
	const quenra_string string = core->quenra_variant_as_string(&variant);
	core->quenra_variant_destroy(&variant);
	return is_text(string, utf8);
}

static inline bool is_array_text(quenra_array array, const char *utf8) {
	quenra_variant variant;
	core->quenra_variant_new_array(&variant, &array);
	core->quenra_array_destroy(&array);
	return is_variant_text(variant, utf8);
}

/* What failed, a line each. */
static quenra_string failures;

static inline void check(bool is_right, const char *condition) {
	if (!is_right) {
		quenra_string line = text(condition), all = core->quenra_string_operator_plus(&failures, &line);
		core->quenra_string_destroy(&line);
		core->quenra_string_destroy(&failures);
		failures = all;
	}
}
#define CHECK(...) check((__VA_ARGS__), #__VA_ARGS__ "\n")

static inline quenra_variant take_failures(void) {
	quenra_variant result;
	core->quenra_variant_new_string(&result, &failures);
	core->quenra_string_destroy(&failures);
	return result;
}

/* The object among the arguments of a call, which holds it on. */
static inline quenra_object *object_argument(const quenra_array *args, int index) {
	quenra_variant argument = core->quenra_array_get(args, index);
	quenra_object *object = core->quenra_variant_as_object(&argument);
	core->quenra_variant_destroy(&argument);
	return object;
}

static inline quenra_variant nothing(void) {
	quenra_variant result;
	core->quenra_variant_new_nil(&result);
	return result;
}

static inline void find_tables(const quenra_core_api_1_0 *api) {
	core = api;
	core_1_1 = (const quenra_core_api_1_1 *)api->header.next;
	core_1_2 = (const quenra_core_api_1_2 *)core_1_1->header.next;
}

#endif
