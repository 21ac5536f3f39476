/* Functions on values. Scripts call those without owners by name, and compare what they get with their own results. */
#include "check.h"

/* Runs the player's functions on values from native code. The tables fetched here are needed by
   everything below. call_function takes a name and arguments from a script, and evaluate finds the
   matching case, built by macros that unpack the arguments, make the call and pack the result. The
   check functions instead run fixed sequences, in which later steps depend on what earlier ones
   left behind; each begins with a new failures string and returns what take_failures makes of it. */
void quenra_zbnative_init(const quenra_library_init_info *info) { find_tables(info->core_api); }
void quenra_zbnative_terminate(const quenra_library_terminate_info *info) {}

/* The macro would be replaced before it reaches the names below. */
#undef bool
/* F1 and the others hand the type on to GIVE and TAKE, and a macro argument is expanded on the
   way. With bool still a macro for _Bool, the pasted name would become quenra__Bool. */
typedef _Bool bool;

/* clang-format off */
/* Blocks are passed by address, numbers as they are. */
#define PASS_bool
#define PASS_int
#define PASS_real
/* PASS_##a v0 becomes &v0 for a color and plain v0 for a real. A type that is new to the table
   below needs its own line here, or the pasted name stays undefined. */
#define PASS_color &
#define PASS_vector2 &
#define PASS_vector3 &
#define PASS_quat &
#define PASS_basis &
#define PASS_transform &
#define PASS_transform2d &
#define PASS_plane &
#define PASS_rect2 &
#define PASS_aabb &

/* TAKE(real, 1) declares v1 and fills it from args[1], converting whatever the variant holds. */
#define TAKE(type, i) const quenra_##type v##i = core->quenra_variant_as_##type(&args[i]);
/* Contains the return, so a matching case ends evaluate. The variant is constructed in place,
   which is why result must not hold a value yet. */
#define GIVE(type, ...) \
	const quenra_##type value = __VA_ARGS__; \
	core->quenra_variant_new_##type(result, PASS_##type value); \
	return true;
/* Compares with the name as written in the table, without the quenra_ prefix: scripts ask for
   "vector2_bounce". */
#define CASE(name) if (!strcmp(function, #name))

/* The type of the result, the name, the types of the arguments. */
#define F1(api, type, name, a) CASE(name) { TAKE(a, 0) GIVE(type, api->quenra_##name(PASS_##a v0)) }
/* The first parameter picks the table of functions, so that newer ones can come from core_1_1 or
   core_1_2. The braces give each case its own v0, v1 and value. For color_operator_less this reads
   two colors, passes both by address and gives back a bool. */
#define F2(api, type, name, a, b) CASE(name) { TAKE(a, 0) TAKE(b, 1) GIVE(type, api->quenra_##name(PASS_##a v0, PASS_##b v1)) }
#define F3(api, type, name, a, b, c) \
	CASE(name) { TAKE(a, 0) TAKE(b, 1) TAKE(c, 2) GIVE(type, api->quenra_##name(PASS_##a v0, PASS_##b v1, PASS_##c v2)) }
#define F5(api, type, name, a, b, c, d, e) \
	CASE(name) { \
		TAKE(a, 0) TAKE(b, 1) TAKE(c, 2) TAKE(d, 3) TAKE(e, 4) \
		GIVE(type, api->quenra_##name(PASS_##a v0, PASS_##b v1, PASS_##c v2, PASS_##d v3, PASS_##e v4)) \
	}
/* Functions that change their first argument or fill it: that is the result. */
#define C2(api, type, name, b) \
	CASE(name) { \
		quenra_##type self = core->quenra_variant_as_##type(&args[0]); \
		TAKE(b, 1) api->quenra_##name(&self, PASS_##b v1); \
		GIVE(type, self) \
	}
/* The digit counts self as well, so the script passes a first argument even to constructors:
   vector2_new wants a vector to overwrite, then x from args[1] and y from args[2]. self is a local
   copy, and the changed copy is the result. */
#define C3(api, type, name, b, c) \
	CASE(name) { \
		quenra_##type self = core->quenra_variant_as_##type(&args[0]); \
		TAKE(b, 1) TAKE(c, 2) api->quenra_##name(&self, PASS_##b v1, PASS_##c v2); \
		GIVE(type, self) \
	}
#define C4(api, type, name, b, c, d) \
	CASE(name) { \
		quenra_##type self = core->quenra_variant_as_##type(&args[0]); \
		TAKE(b, 1) TAKE(c, 2) TAKE(d, 3) api->quenra_##name(&self, PASS_##b v1, PASS_##c v2, PASS_##d v3); \
		GIVE(type, self) \
	}

/* Tries the names one after the other. Without a match it returns false and leaves result unset.
   The number of arguments isn't known here, so the caller must supply as many as the case reads,
   side by side in memory. */
static bool evaluate(const char *function, const quenra_variant *args, quenra_variant *result) {
	C4(core, color, color_new_rgb, real, real, real)
	C2(core, color, color_set_g, real)
	F1(core, real, color_get_a, color)
	F1(core, real, color_get_h, color)
	F1(core, color, color_contrasted, color)
	F2(core, color, color_blend, color, color)
	F3(core, color, color_linear_interpolate, color, color, real)
	F2(core, bool, color_operator_less, color, color)
	F1(core_1_1, int, color_to_abgr32, color)
	F2(core_1_1, color, color_lightened, color, real)

	C3(core, vector2, vector2_new, real, real)
	C2(core, vector2, vector2_set_y, real)
	F1(core, real, vector2_get_x, vector2)
	F2(core, real, vector2_angle_to_point, vector2, vector2)
	F5(core, vector2, vector2_cubic_interpolate, vector2, vector2, vector2, vector2, real)
	F2(core, vector2, vector2_bounce, vector2, vector2)
	F2(core, vector2, vector2_operator_divide_vector, vector2, vector2)
	F2(core, vector2, vector2_operator_divide_scalar, vector2, real)
	F3(core_1_2, vector2, vector2_move_toward, vector2, vector2, real)

	C3(core, vector3, vector3_set_axis, int, real)
	F2(core, real, vector3_get_axis, vector3, int)
	F1(core, int, vector3_min_axis, vector3)
	F3(core, vector3, vector3_rotated, vector3, vector3, real)
	F2(core, vector3, vector3_cross, vector3, vector3)
	F2(core, basis, vector3_outer, vector3, vector3)
	F2(core, bool, vector3_operator_less, vector3, vector3)
	F2(core_1_2, vector3, vector3_direction_to, vector3, vector3)

	C3(core, quat, quat_new_with_axis_angle, vector3, real)
	F2(core, vector3, quat_xform, quat, vector3)
	F3(core, quat, quat_slerp, quat, quat, real)
	F2(core, quat, quat_operator_divide, quat, real)
	C2(core_1_1, quat, quat_new_with_basis, basis)
	C2(core_1_1, quat, quat_new_with_euler, vector3)

	C4(core, basis, basis_new_with_rows, vector3, vector3, vector3)
	C2(core, basis, basis_new_with_euler_quat, quat)
	F1(core, vector3, basis_get_euler, basis)
	F2(core, vector3, basis_get_axis, basis, int)
	F2(core, vector3, basis_get_row, basis, int)
	C3(core, basis, basis_set_axis, int, vector3)
	C3(core, basis, basis_set_row, int, vector3)
	F3(core, basis, basis_rotated, basis, vector3, real)
	F2(core, basis, basis_operator_multiply_vector, basis, basis)
	F3(core_1_1, basis, basis_slerp, basis, basis, real)
	C4(core_1_1, basis, basis_set_axis_angle_scale, vector3, real, vector3)

	C3(core, transform, transform_new, basis, vector3)
	C2(core, transform, transform_set_origin, vector3)
	F3(core, transform, transform_looking_at, transform, vector3, vector3)
	F2(core, plane, transform_xform_inv_plane, transform, plane)
	F2(core, aabb, transform_xform_aabb, transform, aabb)
	F2(core, transform, transform_operator_multiply, transform, transform)
	C3(core, transform2d, transform2d_new, real, vector2)
	F1(core, vector2, transform2d_get_origin, transform2d)
	F2(core, vector2, transform2d_basis_xform_inv_vector2, transform2d, vector2)
	F2(core, rect2, transform2d_xform_rect2, transform2d, rect2)
	F3(core, transform2d, transform2d_interpolate_with, transform2d, transform2d, real)

	C4(core, plane, plane_new_with_vectors, vector3, vector3, vector3)
	F3(core, bool, plane_has_point, plane, vector3, real)
	F1(core, plane, plane_operator_neg, plane)
	F2(core, bool, rect2_encloses, rect2, rect2)
	F2(core, bool, rect2_has_point, rect2, vector2)
	F5(core_1_1, rect2, rect2_grow_individual, rect2, real, real, real, real)
	F3(core_1_1, rect2, rect2_grow_margin, rect2, int, real)
	F2(core, bool, aabb_encloses, aabb, aabb)
	F2(core, aabb, aabb_intersection, aabb, aabb)
	F3(core, bool, aabb_intersects_segment, aabb, vector3, vector3)
	F2(core, vector3, aabb_get_endpoint, aabb, int)
	return false;
}
/* clang-format on */

/* The name of a function, then its arguments. */
quenra_variant call_function(quenra_array *args) {
	/* Takes the name out of the caller's array, so that the first real argument moves to index 0,
	   where the cases expect it. */
	quenra_variant name = core->quenra_array_pop_front(args), result;
	quenra_string string = core->quenra_variant_as_string(&name);
	quenra_char_string function = core->quenra_string_utf8(&string);
	/* The name points into the buffer of function, which therefore lives until after this call.
	   The address of element 0 serves as the start of all the arguments. */
	if (!evaluate(core->quenra_char_string_get_data(&function), core->quenra_array_operator_index_const(args, 0), &result)) {
		/* evaluate hasn't touched result when the name is unknown, and returning it needs a
		   constructed variant. */
		core->quenra_variant_new_nil(&result);
	}
	core->quenra_char_string_destroy(&function);
	core->quenra_string_destroy(&string);
	core->quenra_variant_destroy(&name);
	return result;
}

static quenra_variant integer(int64_t value) {
	quenra_variant result;
	core->quenra_variant_new_int(&result, value);
	return result;
}

static quenra_variant string_variant(const char *utf8) {
	quenra_variant result;
	quenra_string string = text(utf8);
	core->quenra_variant_new_string(&result, &string);
	core->quenra_string_destroy(&string);
	return result;
}

/* What scripts don't have, or have in another form. */
quenra_variant check_plain_values(quenra_array *args) {
	core->quenra_string_new(&failures);
	quenra_color color, other;
	core->quenra_color_new_rgba(&color, 1, 0.5, 0, 2);
	/* The text keeps the alpha of 2, while the HTML form limits it: ff for alpha, then ff, 80 and
	   00 for red, green and blue. */
	CHECK(is_text(core->quenra_color_as_string(&color), "1, 0.5, 0, 2") && is_text(core->quenra_color_to_html(&color, true), "ffff8000"));
	/* Here alpha isn't limited but cut to 16 bits: 2 * 65535 is 0x1fffe, of which fffe remains.
	   Green is 0.5 * 65535, rounded to 8000. */
	CHECK(core_1_1->quenra_color_to_rgba64(&color) == 0xffff80000000fffe);
	/* Works without a color to call it on. Saturation 0 and value 1 make white, so blue must be 1. */
	other = core_1_1->quenra_color_from_hsv(NULL, 0, 0, 1, 1);
	CHECK(core->quenra_color_get_b(&other) == 1);

	quenra_vector3 zero, up, down, hit, rows[3];
	core->quenra_vector3_new(&zero, 0, 0, 0);
	core->quenra_vector3_new(&up, 0, 1, 0);
	core->quenra_vector3_new(&down, 0, -1, 0);
	/* Starts with a value that differs from the real intersection, so that a miss which writes to
	   it would be noticed. */
	hit = up;
	quenra_plane floor, wall, side;
	core->quenra_plane_new_with_normal(&floor, &up, 0);
	core->quenra_plane_new_with_reals(&wall, 1, 0, 0, 2);
	core->quenra_plane_new_with_reals(&side, 0, 0, 1, 3);
	/* A ray from (0, 1, 0) going up misses the floor at y = 0 and must leave hit alone. Going
	   down, the ray and then the segment meet the floor at the origin. */
	CHECK(!core->quenra_plane_intersects_ray(&floor, &hit, &up, &up) && core->quenra_vector3_operator_equal(&hit, &up));
	CHECK(core->quenra_plane_intersects_ray(&floor, &hit, &up, &down) && core->quenra_vector3_operator_equal(&hit, &zero));
	CHECK(core->quenra_plane_intersects_segment(&floor, &hit, &up, &down) && core->quenra_vector3_operator_equal(&hit, &zero));
	/* The floor has y = 0, the wall x = 2 and the side z = 3, so the three meet at (2, 0, 3). */
	CHECK(core->quenra_plane_intersect_3(&floor, &hit, &wall, &side));
	CHECK(core->quenra_vector3_get_axis(&hit, 0) == 2 && core->quenra_vector3_get_axis(&hit, 2) == 3);

	quenra_basis basis;
	core->quenra_basis_new_with_rows(&basis, &up, &down, &zero);
	/* Fills three vectors, so rows needs room for all of them. Were they columns, rows[1] would be
	   (1, -1, 0) and not down. */
	core->quenra_basis_get_elements(&basis, rows);
	CHECK(core->quenra_vector3_operator_equal(&rows[1], &down) && core->quenra_vector3_operator_equal(&rows[2], &zero));
	return take_failures();
}

quenra_variant check_pool_arrays(quenra_array *args) {
	core->quenra_string_new(&failures);
	quenra_pool_byte_array bytes, copy;
	core->quenra_pool_byte_array_new(&bytes);
	CHECK(core_1_2->quenra_pool_byte_array_empty(&bytes) && core->quenra_pool_byte_array_size(&bytes) == 0);
	/* An empty array still gives an access object, though its pointer is NULL. The object is kept,
	   to be assigned to further down. */
	quenra_pool_byte_array_read_access *nothing = core->quenra_pool_byte_array_read(&bytes);
	CHECK(!core->quenra_pool_byte_array_read_access_ptr(nothing));
	core->quenra_pool_byte_array_append(&bytes, 1);
	core->quenra_pool_byte_array_push_back(&bytes, 3);
	/* The first insert turns [1, 3] into [1, 2, 3]. Index 4 lies beyond the end, so the second
	   returns 31 and adds nothing. */
	CHECK(core->quenra_pool_byte_array_insert(&bytes, 1, 2) == 0 && core->quenra_pool_byte_array_insert(&bytes, 4, 9) == 31);
	core->quenra_pool_byte_array_new_copy(&copy, &bytes);

	/* Writing makes the elements the array's own; they stay in place as long as anything leads there. */
	quenra_pool_byte_array_write_access *write = core->quenra_pool_byte_array_write(&bytes);
	/* A second hold on the same elements: destroying the first doesn't end the writing. */
	quenra_pool_byte_array_write_access *second = core->quenra_pool_byte_array_write_access_copy(write);
	core->quenra_pool_byte_array_write_access_ptr(write)[0] = 200;
	core->quenra_pool_byte_array_write_access_destroy(write);
	CHECK(core->quenra_pool_byte_array_get(&bytes, 0) == 200 && core->quenra_pool_byte_array_get(&copy, 0) == 1);
	/* Refused while second is still held, because growing could move the elements. The size stays
	   3. */
	core->quenra_pool_byte_array_push_back(&bytes, 4);
	CHECK(core->quenra_pool_byte_array_size(&bytes) == 3);
	core->quenra_pool_byte_array_write_access_destroy(second);
	quenra_pool_byte_array_read_access *read = core->quenra_pool_byte_array_read(&copy);
	/* nothing now leads to the elements of copy. Assigning it to itself must not let go of them,
	   and they must stay readable after read is destroyed. */
	core->quenra_pool_byte_array_read_access_operator_assign(nothing, read);
	core->quenra_pool_byte_array_read_access_operator_assign(nothing, nothing);
	core->quenra_pool_byte_array_read_access_destroy(read);
	CHECK(core->quenra_pool_byte_array_read_access_ptr(nothing)[2] == 3);
	/* Has to go before copy is changed below, since an array with an open access can't be resized. */
	core->quenra_pool_byte_array_read_access_destroy(nothing);
	/* From [1, 2, 3] this makes [1, 2, 3, 1, 2, 3]; removing the first leaves [2, 3, 1, 2, 3], and
	   inverting gives [3, 2, 1, 3, 2]. Writing at -1 changes nothing, and reading at 5, just past
	   the end, gives 0. */
	core->quenra_pool_byte_array_append_array(&copy, &copy);
	core->quenra_pool_byte_array_remove(&copy, 0);
	core->quenra_pool_byte_array_invert(&copy);
	core->quenra_pool_byte_array_set(&copy, -1, 9);
	CHECK(core->quenra_pool_byte_array_get(&copy, 5) == 0);
	quenra_array array;
	core->quenra_array_new_pool_byte_array(&array, &copy);
	CHECK(is_array_text(array, "[3, 2, 1, 3, 2]"));
	core->quenra_pool_byte_array_destroy(&bytes);
	core->quenra_pool_byte_array_destroy(&copy);

	/* Of the script's [300, "12", ...]: each type makes of them what it can. */
	quenra_pool_string_array strings;
	/* bytes was destroyed above and is constructed anew. A byte keeps 300 - 256 = 44 of the
	   number, and the text "12" becomes 12. */
	core->quenra_pool_byte_array_new_with_array(&bytes, args);
	CHECK(core->quenra_pool_byte_array_get(&bytes, 0) == 44 && core->quenra_pool_byte_array_get(&bytes, 1) == 12);
	core->quenra_pool_byte_array_destroy(&bytes);
	core->quenra_pool_string_array_new_with_array(&strings, args);
	/* A string of its own, still compared after the array it came from is gone. */
	quenra_string first = core->quenra_pool_string_array_get(&strings, 0);
	quenra_pool_string_array_read_access *names = core->quenra_pool_string_array_read(&strings);
	/* Strings lie side by side, so one step on from the first is "12", of length 2. */
	CHECK(core->quenra_string_length(core->quenra_pool_string_array_read_access_ptr(names) + 1) == 2);
	core->quenra_pool_string_array_read_access_destroy(names);
	core->quenra_pool_string_array_destroy(&strings);
	CHECK(is_text(first, "300"));

	/* Elements of 12 bytes, at odd addresses. */
	uint8_t room[sizeof(quenra_pool_vector3_array) + sizeof(quenra_vector3) + 1];
	/* The spare byte shifts both objects by one: points begins at room + 1 and point follows
	   directly, which uses up the buffer. */
	quenra_pool_vector3_array *points = (quenra_pool_vector3_array *)(room + 1);
	quenra_vector3 *point = (quenra_vector3 *)(points + 1);
	core->quenra_pool_vector3_array_new(points);
	core->quenra_vector3_new(point, 1, 2, 3);
	core->quenra_pool_vector3_array_push_back(points, point);
	*point = core->quenra_pool_vector3_array_get(points, 0);
	CHECK(core->quenra_vector3_get_axis(point, 2) == 3);
	core->quenra_pool_vector3_array_destroy(points);
	return take_failures();
}

quenra_variant check_arrays(quenra_array *args) {
	core->quenra_string_new(&failures);
	quenra_array array, shared;
	core->quenra_array_new(&array);
	/* Reading from an empty array gives nil, or NULL where an address is asked for. Setting index
	   0 below adds no element, as the size checked later confirms. */
	quenra_variant value = core->quenra_array_front(&array);
	CHECK(core->quenra_variant_get_type(&value) == QUENRA_VARIANT_TYPE_NIL);
	value = core->quenra_array_pop_front(&array);
	CHECK(!core->quenra_array_operator_index(&array, 0));
	core->quenra_array_set(&array, 0, &value);
	/* A second handle on the same array, not a copy of the elements. What is done through array
	   shows in shared. */
	core->quenra_array_new_copy(&shared, &array);
	for (int i = 3; i > 0; --i) {
		value = integer(i);
		core->quenra_array_push_front(&array, &value);
	}
	/* The value is one of the array's own. */
	core->quenra_array_insert(&array, 1, core->quenra_array_operator_index_const(&array, 1));
	/* The address leads into the array that is growing, so the value must be copied before the
	   elements move. [1, 2, 2, 3] becomes [1, 2, 2, 3, 1], sorted [1, 1, 2, 2, 3]. */
	core->quenra_array_append(&array, core->quenra_array_operator_index(&array, 0));
	core->quenra_array_sort(&array);
	CHECK(core->quenra_array_size(&shared) == 5);
	value = integer(2);
	/* The 2s are at indices 2 and 3: searching for the place before them gives 2, after them 4. */
	CHECK(core->quenra_array_bsearch(&array, &value, true) == 2 && core->quenra_array_bsearch(&array, &value, false) == 4);
	CHECK(core->quenra_array_count(&array, &value) == 2 && core->quenra_array_rfind(&array, &value, -1) == 3);
	CHECK(core->quenra_array_find(&array, &value, 3) == 3);
	CHECK(is_variant_text(core_1_1->quenra_array_max(&array), "3"));
	/* The end -1 means the last element and is included, so step 2 takes indices 0, 2 and 4. */
	CHECK(is_array_text(core_1_2->quenra_array_slice(&array, 0, -1, 2, false), "[1, 2, 3]"));
	/* Unlike shared this has its own elements; clearing it must leave array as it was. */
	quenra_array own = core_1_1->quenra_array_duplicate(&array, false);
	core->quenra_array_clear(&own);
	core->quenra_array_destroy(&own);

	/* By a method of the script's, the other way round. */
	quenra_variant script = core->quenra_array_get(args, 0);
	/* The pointer is borrowed from the variant, so script is destroyed after the last sort that
	   uses it. */
	quenra_object *object = core->quenra_variant_as_object(&script);
	quenra_string method = text("is_greater");
	core->quenra_array_sort_custom(&array, object, &method);
	value = integer(3);
	/* The order is now [3, 2, 2, 1, 1], and the place after the single 3 is index 1. */
	CHECK(core->quenra_array_bsearch_custom(&array, &value, object, &method, false) == 1);
	/* Without an object there is nobody to compare, and the order must stay; the text of shared
	   shows that below, after array itself is destroyed. */
	core->quenra_array_sort_custom(&array, NULL, &method);
	core->quenra_string_destroy(&method);
	core->quenra_variant_destroy(&script);
	core->quenra_array_destroy(&array);
	CHECK(is_array_text(shared, "[3, 2, 2, 1, 1]"));
	return take_failures();
}

quenra_variant check_dictionaries(quenra_array *args) {
	core->quenra_string_new(&failures);
	quenra_dictionary dictionary, copy;
	core->quenra_dictionary_new(&dictionary);
	core->quenra_dictionary_new_copy(&copy, &dictionary);
	CHECK(!core->quenra_dictionary_next(&dictionary, NULL));
	quenra_variant b = string_variant("b"), a = string_variant("a"), missing = string_variant("c"), value = integer(1);
	core->quenra_dictionary_set(&dictionary, &b, &value);
	/* The value is read from inside the dictionary that is being extended, so it must be copied
	   before the entries move. */
	core->quenra_dictionary_set(&dictionary, &a, core->quenra_dictionary_operator_index(&dictionary, &b));
	/* NULL asks for the first key, and each key leads to the next in order of insertion: b, then
	   a, then NULL. A key that isn't there leads to NULL as well. */
	const quenra_variant *key = core->quenra_dictionary_next(&copy, NULL);
	CHECK(core->quenra_variant_operator_equal(key, &b));
	key = core->quenra_dictionary_next(&copy, key);
	CHECK(core->quenra_variant_operator_equal(key, &a) && !core->quenra_dictionary_next(&copy, key));
	CHECK(!core->quenra_dictionary_next(&copy, &missing));
	/* JSON sorts the keys, while the list of keys below keeps the order of insertion. */
	CHECK(is_text(core->quenra_dictionary_to_json(&copy), "{\"a\":1,\"b\":1}"));
	quenra_array keys = core->quenra_dictionary_keys(&copy);
	CHECK(core->quenra_dictionary_has_all(&copy, &keys) && is_array_text(keys, "[b, a]"));

	quenra_dictionary own = core_1_2->quenra_dictionary_duplicate(&copy, true);
	/* Equality asks whether both handles lead to the same dictionary, so a duplicate with equal
	   contents isn't equal. The hash goes by contents and does match. */
	CHECK(core->quenra_dictionary_operator_equal(&dictionary, &copy) && !core->quenra_dictionary_operator_equal(&own, &copy));
	CHECK(core->quenra_dictionary_hash(&own) == core->quenra_dictionary_hash(&copy));
	core->quenra_dictionary_destroy(&own);
	/* Falling back to a default adds no entry, which is why the size is still 2. */
	CHECK(is_variant_text(core_1_1->quenra_dictionary_get_with_default(&copy, &missing, &value), "1"));
	CHECK(core->quenra_dictionary_size(&copy) == 2);
	/* A plain get of a missing key adds it with nil. The size becomes 3, seen through the other
	   handle too. */
	quenra_variant nil = core->quenra_dictionary_get(&copy, &missing);
	CHECK(core->quenra_variant_get_type(&nil) == QUENRA_VARIANT_TYPE_NIL && core->quenra_dictionary_size(&dictionary) == 3);
	core->quenra_dictionary_erase(&copy, &missing);
	/* Even the const access adds the missing key, so has must come second in this condition. */
	CHECK(core->quenra_dictionary_operator_index_const(&copy, &missing) && core->quenra_dictionary_has(&copy, &missing));
	/* The first call finds the key and removes it, the second finds nothing: their order matters. */
	CHECK(core_1_1->quenra_dictionary_erase_with_return(&copy, &missing) &&
			!core_1_1->quenra_dictionary_erase_with_return(&copy, &missing));
	core->quenra_variant_destroy(&a);
	core->quenra_variant_destroy(&b);
	core->quenra_variant_destroy(&missing);
	core->quenra_dictionary_destroy(&copy);
	core->quenra_dictionary_destroy(&dictionary);
	return take_failures();
}

/* With a resource that has a handle. */
quenra_variant check_paths(quenra_array *args) {
	core->quenra_string_new(&failures);
	quenra_string string = text("/root/Main:position");
	quenra_node_path path, same;
	core->quenra_node_path_new(&path, &string);
	core->quenra_node_path_new(&same, &string);
	CHECK(core->quenra_node_path_operator_equal(&path, &same) && core->quenra_node_path_is_absolute(&path));
	core->quenra_node_path_destroy(&path);
	/* The names are "root" and "Main"; index 2 is past the end and gives an empty text. The part
	   after the colon is a subname and isn't counted among them. */
	CHECK(is_text(core->quenra_node_path_get_name(&same, 1), "Main") && is_text(core->quenra_node_path_get_name(&same, 2), ""));
	CHECK(is_text(core->quenra_node_path_get_concatenated_subnames(&same), "position"));
	/* The two node names are joined into one subname, which with "position" makes two, and no
	   names are left. */
	path = core_1_1->quenra_node_path_get_as_property_path(&same);
	CHECK(core->quenra_node_path_get_name_count(&path) == 0 && core->quenra_node_path_get_subname_count(&path) == 2);
	core->quenra_node_path_destroy(&path);
	core->quenra_node_path_destroy(&same);
	core->quenra_string_destroy(&string);

	quenra_rid none, rid;
	core->quenra_rid_new(&none);
	/* No resource gives the same handle as a new one, so neither sorts before the other. */
	core->quenra_rid_new_with_resource(&rid, NULL);
	CHECK(core->quenra_rid_operator_equal(&none, &rid) && !core->quenra_rid_operator_less(&none, &rid));
	quenra_variant resource = core->quenra_array_get(args, 0);
	core->quenra_rid_new_with_resource(&rid, core->quenra_variant_as_object(&resource));
	/* The array still holds the resource, so its handle can be examined after this variant is
	   gone. */
	core->quenra_variant_destroy(&resource);
	CHECK(core->quenra_rid_get_id(&rid) && core->quenra_rid_operator_less(&none, &rid));
	return take_failures();
}

static quenra_variant count_arguments(void *procedure, quenra_array *args) { return integer(core->quenra_array_size(args)); }

quenra_variant check_objects(quenra_array *args) {
	core->quenra_string_new(&failures);
	quenra_class_constructor constructor = core->quenra_get_class_constructor("Node2D");
	/* CanvasItem is a known class, as the tags below show, but can't be created by itself, so it
	   has no constructor either. */
	CHECK(constructor && !core->quenra_get_class_constructor("Nothing") && !core->quenra_get_class_constructor("CanvasItem"));
	quenra_object *node = constructor();
	CHECK(core_1_1->quenra_is_instance_valid(node));

	/* The order matters to the loop: the first three are Node2D and what it derives from, so the
	   cast succeeds. Sprite has a tag, but node isn't one. The last has no tag, and casting to
	   that gives NULL. */
	static const char *const classes[] = { "Object", "CanvasItem", "Node2D", "Sprite", "Nothing" };
	for (int i = 0; i < 5; ++i) {
		quenra_string_name name;
		core->quenra_string_name_new_data(&name, classes[i]);
		void *tag = core_1_2->quenra_get_class_tag(&name);
		CHECK(!tag == (i == 4));
		CHECK(core_1_2->quenra_object_cast_to(node, tag) == (i < 3 ? node : NULL) && !core_1_2->quenra_object_cast_to(NULL, tag));
		core->quenra_string_name_destroy(&name);
	}

	/* By address, aligned or not. */
	uint8_t room[sizeof(quenra_vector2) * 2 + 1];
	quenra_vector2 *position = (quenra_vector2 *)(room + 1), *result = position + 1;
	core->quenra_vector2_new(position, 3, 4);
	/* Differs from position, so the comparison below proves that the getter wrote here. */
	core->quenra_vector2_new(result, 0, 0);
	const void *arguments[] = { position };
	quenra_method_bind *set_position = core->quenra_method_bind_get_method("Node2D", "set_position");
	quenra_method_bind *get_position = core->quenra_method_bind_get_method("Node2D", "get_position");
	/* This way of calling takes the addresses of raw values instead of variants, and NULL where
	   nothing is returned. */
	core->quenra_method_bind_ptrcall(set_position, node, arguments, NULL);
	core->quenra_method_bind_ptrcall(get_position, node, NULL, result);
	CHECK(core->quenra_vector2_operator_equal(position, result));

	/* Mistakes. */
	quenra_object *other = core->quenra_get_class_constructor("Object")();
	/* A mark: none of the three wrong calls below may write to the result. */
	core->quenra_vector2_set_x(result, 7);
	core->quenra_method_bind_ptrcall(get_position, other, NULL, result);
	core->quenra_method_bind_ptrcall(get_position, NULL, NULL, result);
	core->quenra_method_bind_ptrcall(NULL, node, NULL, result);
	CHECK(core->quenra_vector2_get_x(result) == 7);
	quenra_variant none = core->quenra_method_bind_call(NULL, node, NULL, 0, NULL);
	CHECK(core->quenra_variant_get_type(&none) == QUENRA_VARIANT_TYPE_NIL);
	core->quenra_object_destroy(other);

	quenra_variant name = string_variant("Mine"), value;
	const quenra_variant *variants[] = { &name, &name };
	quenra_variant_call_error error;
	quenra_method_bind *set_name = core->quenra_method_bind_get_method("Node2D", "set_name");
	value = core->quenra_method_bind_call(set_name, node, variants, 2, &error);
	/* set_name takes one argument, and that number is reported along with the error. */
	CHECK(error.error == QUENRA_CALL_ERROR_TOO_MANY_ARGUMENTS && error.argument == 1);
	value = core->quenra_method_bind_call(set_position, node, variants, 1, &error);
	/* A text isn't a position; the error names the type that was wanted. */
	CHECK(error.error == QUENRA_CALL_ERROR_INVALID_ARGUMENT && error.expected == QUENRA_VARIANT_TYPE_VECTOR2);
	value = core->quenra_method_bind_call(set_name, node, variants, 1, NULL);
	CHECK(core->quenra_variant_get_type(&value) == QUENRA_VARIANT_TYPE_NIL);
	/* Constructed before the call, which assigns the name to it. The method is looked up in Node,
	   a base class of the object's own. */
	quenra_string text_result = text("");
	core->quenra_method_bind_ptrcall(core->quenra_method_bind_get_method("Node", "get_name"), node, NULL, &text_result);
	CHECK(is_text(text_result, "Mine"));
	core->quenra_variant_destroy(&name);
	CHECK(!core->quenra_method_bind_get_method("Node2D", "nothing"));
	core->quenra_object_destroy(node);
	/* The pointer is dead by now and may be asked about, but not used. */
	CHECK(!core_1_1->quenra_is_instance_valid(node) && !core_1_2->quenra_instance_from_id(-1));

	CHECK(core->quenra_global_get_singleton("Engine") && !core->quenra_global_get_singleton("Nothing"));
	quenra_dictionary constants = core->quenra_get_global_constants();
	quenra_variant key = string_variant("KEY_SPACE");
	CHECK(is_variant_text(core->quenra_dictionary_get(&constants, &key), "32"));
	core->quenra_variant_destroy(&key);
	core->quenra_dictionary_destroy(&constants);

	char *block = (char *)core->quenra_realloc(core->quenra_alloc(4), 4000);
	/* Writes to the full new length, not just to the 4 bytes first asked for. */
	memset(block, 1, 4000);
	core->quenra_free(block);
	core->quenra_register_native_call_type("count", count_arguments);
	/* What is printed from here on doesn't enter failures; it has to be looked for in the output. */
	core->quenra_print_error("It broke", "work", "native_values.c", 7);
	core->quenra_print_warning("It may break", "work", "native_values.c", 8);
	quenra_string line = text("a line");
	core->quenra_print(&line);
	core->quenra_string_destroy(&line);
	return take_failures();
}
