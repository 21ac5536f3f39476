/* A library in plain C that tries the interface from the other side. It knows nothing of the player but the header. */
#include "check.h"

#include <stddef.h>

/* Lets a script try the player's core interface from native code. An init function has to store
   the tables first, since the other functions reach the player through core. The check functions
   start failures as a new string, run a row of conditions and hand back the text of those that did
   not hold, so an empty result means that they all did. The remaining functions give a script
   something to observe: how often the library was opened, what a call by name returns, and an
   object held in a new variant. */
static int opened = 0;

/* Entry points. */

void quenra_zbnative_init(const quenra_library_init_info *info) {
	find_tables(info->core_api);
	/* Counts in the library's own memory: two openings without an unloading between them give 2,
	   while a fresh load starts at 0 again. */
	++opened;
	say(core->quenra_string_is_abs_path(info->library_path) ? "opened" : "opened by a path that leads nowhere");
}
void quenra_zbnative_terminate(const quenra_library_terminate_info *info) { say(info->editor_mode ? "an editor" : "closed"); }

void qnr_native_init(const quenra_library_init_info *info) {
	find_tables(info->core_api);
	say("opened by the twin");
}
void qnr_native_terminate(const quenra_library_terminate_info *info) { say("closed by the twin"); }

/* Calls of scripts. */

quenra_variant count_openings(quenra_array *args) {
	quenra_variant result;
	core->quenra_variant_new_int(&result, opened);
	return result;
}

/* Calls the method that the arguments name on the object before it. */
quenra_variant call_method(quenra_array *args) {
	quenra_variant object = core->quenra_array_get(args, 0), name = core->quenra_array_get(args, 1);
	quenra_string method = core->quenra_variant_as_string(&name);
	quenra_variant_call_error error;
	quenra_variant result = core->quenra_variant_call(&object, &method, NULL, 0, &error);
	if (error.error) {
		/* A refused call shows as a negative number: error 1 becomes -1. A negative result of the
		   method's own would look the same to the script. */
		core->quenra_variant_new_int(&result, -error.error);
	}
	core->quenra_string_destroy(&method);
	core->quenra_variant_destroy(&name);
	core->quenra_variant_destroy(&object);
	return result;
}

/* Of the functions behind a table's header. */
static int count_empty_slots(const void *table, size_t header_size, size_t size) {
	/* Treats everything from header_size on as a row of pointers. With 8-byte pointers, a header
	   of 16 and a size of 40, it looks at offsets 16, 24 and 32. Any other field in that range
	   would spoil the count. */
	int count = 0;
	for (size_t offset = header_size; offset < size; offset += sizeof(void *)) {
		count += !*(void *const *)((const char *)table + offset);
	}
	return count;
}

quenra_variant check_tables(quenra_array *args) {
	static const uint32_t versions[][2] = { { 1, 0 }, { 1, 0 }, { 1, 1 }, { 1, 1 }, { 0, 1 }, { 3, 1 } };
	/* Sizes of an extension's first and second table; a missing second one is 0, which the loop
	   below uses as a sign. A new extension needs a row here and in versions. */
	static const size_t extension_sizes[][2] = { { sizeof(quenra_ext_nativescript_api_1_0), sizeof(quenra_ext_nativescript_api_1_1) },
		{ sizeof(quenra_ext_pluginscript_api_1_0) }, { sizeof(quenra_ext_type3_api_1_1) },
		{ sizeof(quenra_ext_arvr_api_1_1), sizeof(quenra_ext_arvr_api_1_2) }, { sizeof(quenra_ext_videodecoder_api_0_1) },
		{ sizeof(quenra_ext_net_api_3_1), sizeof(quenra_ext_net_api_3_2) } };
	core->quenra_string_new(&failures);
	CHECK(core->header.type == QUENRA_API_CORE && core_1_1->header.version.minor == 1 && core_1_2->header.version.minor == 2);
	CHECK(!core_1_2->header.next);
	/* Starts further in than the two below, because core also holds fields that are no functions,
	   such as the number of extensions. */
	CHECK(!count_empty_slots(core, offsetof(quenra_core_api_1_0, quenra_color_new_rgba), sizeof(*core)));
	CHECK(!count_empty_slots(core_1_1, sizeof(quenra_api_header), sizeof(*core_1_1)));
	CHECK(!count_empty_slots(core_1_2, sizeof(quenra_api_header), sizeof(*core_1_2)));
	CHECK(core->num_extensions == 6);
	for (uint32_t i = 0; i < core->num_extensions; ++i) {
		const quenra_api_header *header = core->extensions[i];
		CHECK(header->type == i + 1 && header->version.major == versions[i][0] && header->version.minor == versions[i][1]);
		for (; header; header = header->next) {
			/* The last table of a chain takes the second size if there is one. For extension 0, a
			   table with a successor takes index 0 and the one after it index 1; for extension 1
			   the second size is 0, so the index stays 0. */
			CHECK(!count_empty_slots(header, sizeof(*header), extension_sizes[i][header->next == NULL && extension_sizes[i][1]]));
		}
	}
	const quenra_ext_type3_api_1_1 *type3 = (const quenra_ext_type3_api_1_1 *)core->extensions[2];
	CHECK(!type3->quenra_type3_0() && !type3->quenra_type3_2() && !type3->quenra_type3_3());
	return take_failures();
}

quenra_variant check_strings(quenra_array *args) {
	core->quenra_string_new(&failures);
	/* Blocks need no alignment. */
	uint8_t room[sizeof(quenra_string) * 2 + 1];
	quenra_string *string = (quenra_string *)(room + 1), *copy = string + 1;
	*string = text("a,,b");
	/* The copy is changed below while the original has to keep its 4 characters: erasing one at 1
	   makes a,b of a,,b, and writing index 0 makes that x,b. */
	core->quenra_string_new_copy(copy, string);
	core->quenra_string_new(NULL);
	core->quenra_string_erase(copy, 1, 1);
	*core->quenra_string_operator_index(copy, 0) = 'x';
	CHECK(core->quenra_string_length(string) == 4);
	CHECK(core->quenra_string_operator_index_const(string, 4) == 0);
	CHECK(is_text(*copy, "x,b"));

	quenra_string comma = text(",");
	CHECK(is_array_text(core->quenra_string_split(string, &comma), "[a, b]"));
	CHECK(is_array_text(core->quenra_string_split_allow_empty(string, &comma), "[a, , b]"));
	CHECK(core->quenra_string_get_slice_count(string, comma) == 3);
	quenra_array keys;
	core->quenra_array_new(&keys);
	quenra_variant key;
	core->quenra_variant_new_string(&key, &comma);
	core->quenra_array_push_back(&keys, &key);
	int32_t found = -1;
	/* In a,,b the commas are at 1 and 2. Searching from 2 finds the second, and found becomes the
	   index of the matching key. */
	CHECK(core->quenra_string_findmk_from_in_place(string, &keys, 2, &found) == 2 && found == 0);
	/* One cut from the right: the first part keeps a comma of its own, the second is b, and
	   together they print as [a,, b]. */
	quenra_pool_string_array parts = core_1_1->quenra_string_rsplit(string, &comma, true, 1);
	quenra_variant parts_variant;
	core->quenra_variant_new_pool_string_array(&parts_variant, &parts);
	CHECK(is_variant_text(parts_variant, "[a,, b]"));
	core->quenra_pool_string_array_destroy(&parts);
	core->quenra_array_destroy(&keys);
	core->quenra_variant_destroy(&key);
	core->quenra_string_destroy(&comma);

	quenra_string number = text("0x1f"), plain = text("1f");
	CHECK(core->quenra_string_hex_to_int(&number) == 31 && core->quenra_string_hex_to_int(&plain) == 0);
	CHECK(core->quenra_string_hex_to_int_prefixed(&plain) == 0 && core->quenra_string_hex_to_int64(&plain) == 31);
	CHECK(is_text(core->quenra_string_num_int64(255, 16), "ff") && is_text(core->quenra_string_num_int64_capitalized(255, 16), "FF"));
	CHECK(core->quenra_string_hash_chars("0x1f") == core->quenra_string_hash(&number));
	core->quenra_string_destroy(&number);
	core->quenra_string_destroy(&plain);

	static const uint16_t wide[] = { 0xe9, 't', 0xe9, ' ', '2', '.', '5', 'x', 0 };
	quenra_string summer;
	core->quenra_string_new_with_wide_string(&summer, wide, 3);
	quenra_char_string utf8 = core->quenra_string_utf8(&summer);
	CHECK(core->quenra_char_string_length(&utf8) == 5 && !strcmp(core->quenra_char_string_get_data(&utf8), "\xc3\xa9t\xc3\xa9"));
	core->quenra_char_string_destroy(&utf8);
	core->quenra_string_destroy(&summer);
	const uint16_t *end = NULL;
	/* Reading from index 4 takes in three units and stops at the x, so end points to index 7. */
	CHECK(core->quenra_string_unicode_char_to_double(wide + 4, &end) == 2.5 && end == wide + 7);

	quenra_string_name a, b, none;
	core->quenra_string_name_new(&a, string);
	core->quenra_string_name_new_data(&b, "a,,b");
	core->quenra_string_name_new_data(&none, "");
	CHECK(core->quenra_string_name_operator_equal(&a, &b) && !core->quenra_string_name_operator_equal(&a, &none));
	CHECK(core->quenra_string_name_get_data_unique_pointer(&a) == core->quenra_string_name_get_data_unique_pointer(&b));
	CHECK(!core->quenra_string_name_get_data_unique_pointer(&none) && !core->quenra_string_name_get_hash(&none));
	CHECK(is_text(core->quenra_string_name_get_name(&a), "a,,b"));
	core->quenra_string_name_destroy(&a);
	core->quenra_string_name_destroy(&b);
	core->quenra_string_name_destroy(&none);
	/* copy is gone already: is_text took it over in the check for x,b. */
	core->quenra_string_destroy(string);
	return take_failures();
}

quenra_variant check_variants(quenra_array *args) {
	core->quenra_string_new(&failures);
	uint8_t room[sizeof(quenra_variant) * 3 + 1];
	quenra_variant *a = (quenra_variant *)(room + 1), *b = a + 1, *result = a + 2;
	/* The 64 set bits come back as -1, since the integer of a variant is signed. */
	core->quenra_variant_new_uint(a, UINT64_MAX);
	core->quenra_variant_new_real(b, -1);
	CHECK(core->quenra_variant_get_type(a) == QUENRA_VARIANT_TYPE_INT && core->quenra_variant_as_int(a) == -1);
	/* Both stand for -1, but one is an integer and the other a real: they count as unequal, and
	   the integer sorts first. */
	CHECK(!core->quenra_variant_operator_equal(a, b) && core->quenra_variant_operator_less(a, b));
	core->quenra_variant_new_nil(result);
	bool is_valid = false;
	core_1_1->quenra_variant_evaluate(QUENRA_VARIANT_OP_ADD, a, b, result, &is_valid);
	CHECK(is_valid && core->quenra_variant_as_real(result) == -2);
	/* is_valid is still true from the addition, so the check after this shows that an unknown
	   operator resets it. */
	core_1_1->quenra_variant_evaluate(1000, a, b, result, &is_valid);
	CHECK(!is_valid);
	CHECK(is_text(core_1_1->quenra_variant_get_operator_name(QUENRA_VARIANT_OP_NEGATE), "- (negation)"));

	/* A call with arguments, through text that is shared. */
	quenra_string string = text("left,right"), method = text("split");
	core->quenra_variant_new_string(a, &string);
	quenra_string comma = text(",");
	core->quenra_variant_new_string(b, &comma);
	const quenra_variant *arguments[] = { b };
	quenra_variant_call_error error;
	/* The && fixes the order: the call fills error before it is read. */
	CHECK(is_variant_text(core->quenra_variant_call(a, &method, arguments, 1, &error), "[left, right]") && error.error == QUENRA_CALL_OK);
	CHECK(core->quenra_variant_has_method(a, &method) && !core->quenra_variant_has_method(a, &comma));
	*result = core->quenra_variant_call(a, &comma, arguments, 1, &error);
	CHECK(error.error == QUENRA_CALL_ERROR_INVALID_METHOD && core->quenra_variant_get_type(result) == QUENRA_VARIANT_TYPE_NIL);
	*result = core->quenra_variant_call(a, &comma, arguments, 1, NULL);
	core->quenra_string_destroy(&string);
	core->quenra_string_destroy(&method);
	core->quenra_string_destroy(&comma);
	core->quenra_variant_destroy(b);
	core->quenra_variant_destroy(a);
	/* The first destroy leaves nil behind, as the check below expects, so the second finds nothing
	   to let go of. */
	core->quenra_variant_destroy(a);
	CHECK(core->quenra_variant_get_type(a) == QUENRA_VARIANT_TYPE_NIL);

	/* Types that a variant holds in a block of its own. */
	quenra_variant transform = core->quenra_array_get(args, 0);
	const quenra_transform value = core->quenra_variant_as_transform(&transform);
	core->quenra_variant_new_transform(a, &value);
	CHECK(core->quenra_variant_hash_compare(a, &transform));
	core->quenra_variant_destroy(a);
	core->quenra_variant_destroy(&transform);
	return take_failures();
}

/* Holds its argument for a moment. */
quenra_variant hold_object(quenra_array *args) {
	quenra_variant object = core->quenra_array_get(args, 0), held;
	/* Made before object is destroyed, so a variant of this function has hold of the object
	   throughout; the caller takes over held. */
	core->quenra_variant_new_object(&held, core->quenra_variant_as_object(&object));
	core->quenra_variant_destroy(&object);
	return held;
}
