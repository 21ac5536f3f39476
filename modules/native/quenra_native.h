/*
 * What a native extension library in C or C++ needs to know of the player. It links against nothing: the player opens the
 * library, looks its entry points up by name and hands it tables of functions.
 *
 *	#include "quenra_native.h"
 *
 *	static const quenra_core_api_1_0 *api;
 *
 *	void quenra_zbnative_init(const quenra_library_init_info *info) {
 *		api = info->core_api;
 *	}
 *	void quenra_zbnative_terminate(const quenra_library_terminate_info *info) {}
 *
 *	quenra_variant quenra_answer(quenra_array *args) {
 *		quenra_variant result;
 *		api->quenra_variant_new_int(&result, 42);
 *		return result;
 *	}
 *
 * A `ZBNativeLibrary` resource, a file `thing.zbnlib`, names the shared object for each platform; scripts reach it through
 * `ZBNative`, and call the function above with `call_native("standard_varcall", "quenra_answer", [])`. The names begin with the
 * resource's "symbol_prefix", here "quenra_".
 *
 * The product's own twin has its own resource (`QNRNativeLibrary`, `thing.qrnlib`) and object (`QNRNative`), the entry points
 * "qnr_native_init" and "qnr_native_terminate", and the same tables with the same functions in the same places.
 *
 * Values
 * - A block holds one value of the engine's. Never look inside. Blocks may lie anywhere, aligned or not, and may be moved
 *   byte by byte.
 * - `_new` functions fill memory that holds nothing yet. Who gets a block, from them or as a result, owns it: variants, strings,
 *   string names, arrays, dictionaries, pool arrays and node paths go back through their `_destroy` function, once. What a library
 *   returns to the player is the player's.
 * - Arguments are pointers to blocks, which are read and not kept; `self` without `const` is changed. A string that is passed as a
 *   block stays the caller's.
 * - Pointers into a value hold until the value changes or goes.
 * - 8-bit text ends in a zero and is read one byte a character, unless it is called UTF-8. Wide text has 16 bits a character.
 * - Objects are plain pointers. Nothing here takes a reference for you.
 *
 * Records of functions
 * - The player keeps the pointers that it gets. When it closes the library it lets go of them first: headsets are switched off,
 *   films end, and connections are as if nobody had ever given them a record. Only then comes the entry point for the end.
 */
#ifndef QUENRA_NATIVE_H
#define QUENRA_NATIVE_H

#include <stdbool.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Values. */

typedef bool quenra_bool;
/* Integers of this interface have 32 bits, while a variant holds 64: quenra_variant_new_int takes
   an int64_t and quenra_variant_as_int returns one. Putting the latter into a quenra_int drops the
   upper half: 4294967297, which is 2^32 + 1, becomes 1. Sizes, indices and ids here are all of
   this narrower type. */
typedef int32_t quenra_int;
/* Single precision, and the sizes of the mathematical blocks below count on it: two numbers make
   the 8 bytes of a quenra_vector2, twelve make the 48 of a quenra_transform. Variants take and
   give a double instead, so a number that passes through this type on its way is rounded to a
   float first. */
typedef float quenra_real;
/* One of the engine's error codes; 0 is success. */
typedef int32_t quenra_error;

/* Structs of bytes, so that every compiler passes and returns them in the same registers. */
#define QUENRA_BLOCK(name, size)                                                                                                           \
	typedef struct name {                                                                                                                  \
		uint8_t bytes[size];                                                                                                               \
	} name

/* 24 bytes can't hold a quenra_transform of 48 and a type besides, so a variant's content may lie
   elsewhere. Copying the bytes therefore moves a variant and doesn't make a second one: of two
   such copies one may be destroyed, not both. Use quenra_variant_new_copy when both are to live. */
QUENRA_BLOCK(quenra_variant, 24);
/* As wide as a pointer: 8 bytes in a 64-bit build, 4 in a 32-bit one. A library must be built for
   the same width as the player. An array of bytes has an alignment of 1, so don't cast a block to
   a pointer type and read through it. */
QUENRA_BLOCK(quenra_string, sizeof(void *));
QUENRA_BLOCK(quenra_char_string, sizeof(void *));
QUENRA_BLOCK(quenra_string_name, sizeof(void *));
QUENRA_BLOCK(quenra_array, sizeof(void *));
QUENRA_BLOCK(quenra_dictionary, sizeof(void *));
QUENRA_BLOCK(quenra_node_path, sizeof(void *));
/* 8 bytes on every platform, unlike the blocks around it that follow the size of a pointer. */
QUENRA_BLOCK(quenra_rid, 8);
/* The block is as small as a pointer however many elements there are: they lie elsewhere, and
   their address comes from a read or write access object, not from the block. */
QUENRA_BLOCK(quenra_pool_byte_array, sizeof(void *));
QUENRA_BLOCK(quenra_pool_int_array, sizeof(void *));
QUENRA_BLOCK(quenra_pool_real_array, sizeof(void *));
QUENRA_BLOCK(quenra_pool_string_array, sizeof(void *));
QUENRA_BLOCK(quenra_pool_vector2_array, sizeof(void *));
QUENRA_BLOCK(quenra_pool_vector3_array, sizeof(void *));
QUENRA_BLOCK(quenra_pool_color_array, sizeof(void *));
/* From here on the sizes follow from the parts, each number having 4 bytes: a rectangle is two 2D
   vectors, 2 * 8 = 16; a plane is a normal and a distance, 12 + 4 = 16; a box is two 3D vectors,
   24; a basis is three of them, 36; a transform is a basis and an origin, 36 + 12 = 48. None of
   these has a `_destroy` function, so they may be dropped or copied as bytes. */
QUENRA_BLOCK(quenra_vector2, 8);
QUENRA_BLOCK(quenra_vector3, 12);
QUENRA_BLOCK(quenra_color, 16);
QUENRA_BLOCK(quenra_rect2, 16);
QUENRA_BLOCK(quenra_plane, 16);
QUENRA_BLOCK(quenra_quat, 16);
QUENRA_BLOCK(quenra_aabb, 24);
QUENRA_BLOCK(quenra_transform2d, 24);
QUENRA_BLOCK(quenra_basis, 36);
QUENRA_BLOCK(quenra_transform, 48);

/* Declared and not defined, so a library can pass the pointer on but can't look into the object or
   make one on its stack. New ones come from a quenra_class_constructor, existing ones from
   arguments, variants or quenra_global_get_singleton. */
typedef struct quenra_object quenra_object;
/* What quenra_method_bind_get_method finds for a class and a method. The tables have no function
   that gives it back, so it is not the library's to free. */
typedef struct quenra_method_bind quenra_method_bind;
/* The access types are handled by pointer alone. One comes from the array's `_read` or `_write`
   function, or from `_copy` of another access, and goes back through the `_destroy` function of
   its own type. Read and write accesses are separate types, so that the compiler notices when they
   are mixed up. */
typedef struct quenra_pool_byte_array_read_access quenra_pool_byte_array_read_access;
typedef struct quenra_pool_byte_array_write_access quenra_pool_byte_array_write_access;
typedef struct quenra_pool_int_array_read_access quenra_pool_int_array_read_access;
typedef struct quenra_pool_int_array_write_access quenra_pool_int_array_write_access;
typedef struct quenra_pool_real_array_read_access quenra_pool_real_array_read_access;
typedef struct quenra_pool_real_array_write_access quenra_pool_real_array_write_access;
typedef struct quenra_pool_string_array_read_access quenra_pool_string_array_read_access;
typedef struct quenra_pool_string_array_write_access quenra_pool_string_array_write_access;
typedef struct quenra_pool_vector2_array_read_access quenra_pool_vector2_array_read_access;
typedef struct quenra_pool_vector2_array_write_access quenra_pool_vector2_array_write_access;
typedef struct quenra_pool_vector3_array_read_access quenra_pool_vector3_array_read_access;
typedef struct quenra_pool_vector3_array_write_access quenra_pool_vector3_array_write_access;
typedef struct quenra_pool_color_array_read_access quenra_pool_color_array_read_access;
typedef struct quenra_pool_color_array_write_access quenra_pool_color_array_write_access;

/* A fixed 32-bit integer with a nameless enumeration for its values. A C compiler may choose the
   size of an enumeration itself, and then records such as quenra_variant_call_error could differ
   between the library and the player. */
typedef int32_t quenra_variant_type;
enum {
	/* The values count up from 0 and are compiled into libraries: nil is 0, an integer 2, a string
	   4, an object 17. A new type inserted in the middle would shift all that follow and make
	   existing libraries misread them. */
	QUENRA_VARIANT_TYPE_NIL,
	QUENRA_VARIANT_TYPE_BOOL,
	QUENRA_VARIANT_TYPE_INT,
	QUENRA_VARIANT_TYPE_REAL,
	QUENRA_VARIANT_TYPE_STRING,
	QUENRA_VARIANT_TYPE_VECTOR2,
	QUENRA_VARIANT_TYPE_RECT2,
	QUENRA_VARIANT_TYPE_VECTOR3,
	QUENRA_VARIANT_TYPE_TRANSFORM2D,
	QUENRA_VARIANT_TYPE_PLANE,
	QUENRA_VARIANT_TYPE_QUAT,
	QUENRA_VARIANT_TYPE_AABB,
	QUENRA_VARIANT_TYPE_BASIS,
	QUENRA_VARIANT_TYPE_TRANSFORM,
	QUENRA_VARIANT_TYPE_COLOR,
	QUENRA_VARIANT_TYPE_NODE_PATH,
	QUENRA_VARIANT_TYPE_RID,
	QUENRA_VARIANT_TYPE_OBJECT,
	QUENRA_VARIANT_TYPE_DICTIONARY,
	QUENRA_VARIANT_TYPE_ARRAY,
	/* The pool arrays have the seven numbers from 20 to 26, so a variant holds one exactly when
	   its type lies in that range. */
	QUENRA_VARIANT_TYPE_POOL_BYTE_ARRAY,
	QUENRA_VARIANT_TYPE_POOL_INT_ARRAY,
	QUENRA_VARIANT_TYPE_POOL_REAL_ARRAY,
	QUENRA_VARIANT_TYPE_POOL_STRING_ARRAY,
	QUENRA_VARIANT_TYPE_POOL_VECTOR2_ARRAY,
	QUENRA_VARIANT_TYPE_POOL_VECTOR3_ARRAY,
	QUENRA_VARIANT_TYPE_POOL_COLOR_ARRAY
};

/* Given to quenra_variant_evaluate and quenra_variant_get_operator_name of core 1.1. A 32-bit
   integer for the same reason as quenra_variant_type. */
typedef int32_t quenra_variant_operator;
enum {
	/* Numbered from 0 by position, with no values written out: adding is 6, negation 10,
	   containment 24. The order is part of the binary interface, as it is for the variant types. */
	QUENRA_VARIANT_OP_EQUAL,
	QUENRA_VARIANT_OP_NOT_EQUAL,
	QUENRA_VARIANT_OP_LESS,
	QUENRA_VARIANT_OP_LESS_EQUAL,
	QUENRA_VARIANT_OP_GREATER,
	QUENRA_VARIANT_OP_GREATER_EQUAL,
	QUENRA_VARIANT_OP_ADD,
	QUENRA_VARIANT_OP_SUBTRACT,
	QUENRA_VARIANT_OP_MULTIPLY,
	QUENRA_VARIANT_OP_DIVIDE,
	QUENRA_VARIANT_OP_NEGATE,
	QUENRA_VARIANT_OP_POSITIVE,
	QUENRA_VARIANT_OP_MODULE,
	QUENRA_VARIANT_OP_STRING_CONCAT,
	QUENRA_VARIANT_OP_SHIFT_LEFT,
	QUENRA_VARIANT_OP_SHIFT_RIGHT,
	QUENRA_VARIANT_OP_BIT_AND,
	QUENRA_VARIANT_OP_BIT_OR,
	QUENRA_VARIANT_OP_BIT_XOR,
	QUENRA_VARIANT_OP_BIT_NEGATE,
	QUENRA_VARIANT_OP_AND,
	QUENRA_VARIANT_OP_OR,
	QUENRA_VARIANT_OP_XOR,
	QUENRA_VARIANT_OP_NOT,
	QUENRA_VARIANT_OP_IN
};

/* The values of `error` in quenra_variant_call_error. Success is 0, so the field can be tested
   like a truth value, where true means that the call failed. */
enum {
	QUENRA_CALL_OK,
	QUENRA_CALL_ERROR_INVALID_METHOD,
	QUENRA_CALL_ERROR_INVALID_ARGUMENT,
	QUENRA_CALL_ERROR_TOO_MANY_ARGUMENTS,
	QUENRA_CALL_ERROR_TOO_FEW_ARGUMENTS,
	QUENRA_CALL_ERROR_INSTANCE_IS_NULL
};

/* Three 32-bit numbers, 12 bytes with no gaps. Whoever is called fills them in, and `error`
   decides what the other two mean, so look at it before you read them. For
   QUENRA_CALL_ERROR_TOO_FEW_ARGUMENTS with `argument` 3, the method wants 3 arguments; for
   QUENRA_CALL_ERROR_INVALID_ARGUMENT the same 3 names the argument at fault. */
typedef struct quenra_variant_call_error {
	/* One of the QUENRA_CALL_ values; 0 means that the call took place. */
	int32_t error;
	/* Which argument is at fault, or how many are wanted. */
	int32_t argument;
	/* The type that it should have had. */
	quenra_variant_type expected;
} quenra_variant_call_error;

/* Calls `procedure`, a symbol of the library, in the library's own way. */
typedef quenra_variant (*quenra_native_call_handler)(void *procedure, quenra_array *args);
/* Makes an object of the class that was asked for with quenra_get_class_constructor. The caller
   gets a plain pointer and has to see to its end: by quenra_object_destroy, or, for a `Reference`,
   by handing the first reference to a variant with quenra_variant_new_object. */
typedef quenra_object *(*quenra_class_constructor)(void);

/* Tables. Each kind is a chain from the oldest version on: check `version` before you use what a later one adds. */

typedef struct quenra_api_version {
	/* Compare this first, and `minor` only between equal majors: 3.1 is newer than 1.2 although
	   its minor is smaller. The chains start at different numbers, for example the one for
	   networks at 3.1 and the one for video at 0.1, so compare versions within one kind only. */
	uint32_t major;
	uint32_t minor;
} quenra_api_version;

/* The numbers also give the places in `extensions` of the core table, which leaves out the core: a
   kind's index there is its number less one. QUENRA_EXT_NATIVESCRIPT is 1 and stands at index 0,
   QUENRA_EXT_NET is 6 and stands at index 5. A kind that is added must go to the end. */
typedef enum quenra_api_type {
	QUENRA_API_CORE,
	QUENRA_EXT_NATIVESCRIPT,
	QUENRA_EXT_PLUGINSCRIPT,
	QUENRA_EXT_TYPE3,
	QUENRA_EXT_ARVR,
	QUENRA_EXT_VIDEODECODER,
	QUENRA_EXT_NET
} quenra_api_type;

/* The first member of every table, so a pointer to a table and one to its header are the same
   address. That is how a chain is used: follow `next`, compare `type` and `version`, then cast the
   header's pointer to the struct of that version. Casting without the comparison would read
   functions past the end of a smaller table. */
typedef struct quenra_api_header {
	/* A quenra_api_type. */
	uint32_t type;
	/* The version of this one table, not the newest that the player has; for that, follow `next`
	   to the end. */
	quenra_api_version version;
	/* The next version of the same kind; null at the newest. */
	const struct quenra_api_header *next;
} quenra_api_header;

/* Libraries call these functions by their place in the struct, which is fixed when the library is
   compiled. Adding, removing or moving a member would make existing libraries call a neighbouring
   function with the wrong arguments. That is why later additions have structs of their own,
   quenra_core_api_1_1 and quenra_core_api_1_2, which are reached from `header.next`. */
typedef struct quenra_core_api_1_0 {
	/* Its `next` leads to the header of quenra_core_api_1_1, and that one's to
	   quenra_core_api_1_2. Keep a pointer to each table that you use: the later structs hold only
	   what they add and don't repeat these functions. */
	quenra_api_header header;
	/* How many entries `extensions` has. Check it before you index the list: with 6 entries the
	   last one is at index 5. */
	uint32_t num_extensions;
	/* The oldest table of each kind but the core, in the order of quenra_api_type. */
	const quenra_api_header *const *extensions;

	/* Colors. */
	void (*quenra_color_new_rgba)(quenra_color *dest, quenra_real r, quenra_real g, quenra_real b, quenra_real a);
	void (*quenra_color_new_rgb)(quenra_color *dest, quenra_real r, quenra_real g, quenra_real b);
	/* Colours, vectors and the other blocks of numbers are read and changed through functions like
	   this one and the next, since the layout of the bytes is no part of the interface. */
	quenra_real (*quenra_color_get_r)(const quenra_color *self);
	void (*quenra_color_set_r)(quenra_color *self, quenra_real value);
	quenra_real (*quenra_color_get_g)(const quenra_color *self);
	void (*quenra_color_set_g)(quenra_color *self, quenra_real value);
	quenra_real (*quenra_color_get_b)(const quenra_color *self);
	void (*quenra_color_set_b)(quenra_color *self, quenra_real value);
	quenra_real (*quenra_color_get_a)(const quenra_color *self);
	void (*quenra_color_set_a)(quenra_color *self, quenra_real value);
	/* Hue, saturation and value can be read but have no setters here. To build a colour from them,
	   use quenra_color_from_hsv of core 1.1. */
	quenra_real (*quenra_color_get_h)(const quenra_color *self);
	quenra_real (*quenra_color_get_s)(const quenra_color *self);
	quenra_real (*quenra_color_get_v)(const quenra_color *self);
	/* The result is a new string that the caller owns, so it needs quenra_string_destroy even when
	   it was only printed. The same goes for the other functions that return a quenra_string by
	   value. */
	quenra_string (*quenra_color_as_string)(const quenra_color *self);
	/* Four channels of 8 bits fill all 32 bits of a signed number, so the result may be negative:
	   the pattern 0xff0000ff comes out as -16776961. Convert it to uint32_t before you shift it,
	   or the sign is dragged along. The 64-bit forms in core 1.1 return an unsigned number. */
	quenra_int (*quenra_color_to_rgba32)(const quenra_color *self);
	quenra_int (*quenra_color_to_argb32)(const quenra_color *self);
	quenra_real (*quenra_color_gray)(const quenra_color *self);
	quenra_color (*quenra_color_inverted)(const quenra_color *self);
	quenra_color (*quenra_color_contrasted)(const quenra_color *self);
	/* `t` is the weight of `b`: 0 gives `self`, 1 gives `b`. From a red of 0.2 to one of 0.6, a
	   `t` of 0.5 gives 0.4. */
	quenra_color (*quenra_color_linear_interpolate)(const quenra_color *self, const quenra_color *b, quenra_real t);
	quenra_color (*quenra_color_blend)(const quenra_color *self, const quenra_color *over);
	quenra_string (*quenra_color_to_html)(const quenra_color *self, quenra_bool with_alpha);
	quenra_bool (*quenra_color_operator_equal)(const quenra_color *self, const quenra_color *b);
	quenra_bool (*quenra_color_operator_less)(const quenra_color *self, const quenra_color *b);

	/* 2D vectors. */
	void (*quenra_vector2_new)(quenra_vector2 *dest, quenra_real x, quenra_real y);
	quenra_string (*quenra_vector2_as_string)(const quenra_vector2 *self);
	/* `self` is const and stays as it was; the result is a new block. A call whose result is
	   dropped does nothing useful. This holds for all functions here that take a const `self` and
	   return a block. */
	quenra_vector2 (*quenra_vector2_normalized)(const quenra_vector2 *self);
	quenra_real (*quenra_vector2_length)(const quenra_vector2 *self);
	quenra_real (*quenra_vector2_angle)(const quenra_vector2 *self);
	/* Saves the square root when lengths are only compared; compare with the square of the limit
	   then. The vector (3, 4) gives 25, so to test for a length above 4, compare with 16. */
	quenra_real (*quenra_vector2_length_squared)(const quenra_vector2 *self);
	quenra_bool (*quenra_vector2_is_normalized)(const quenra_vector2 *self);
	quenra_real (*quenra_vector2_distance_to)(const quenra_vector2 *self, const quenra_vector2 *to);
	quenra_real (*quenra_vector2_distance_squared_to)(const quenra_vector2 *self, const quenra_vector2 *to);
	quenra_real (*quenra_vector2_angle_to)(const quenra_vector2 *self, const quenra_vector2 *to);
	quenra_real (*quenra_vector2_angle_to_point)(const quenra_vector2 *self, const quenra_vector2 *to);
	quenra_vector2 (*quenra_vector2_linear_interpolate)(const quenra_vector2 *self, const quenra_vector2 *b, quenra_real t);
	/* The order of the arguments isn't the order along the curve. The points follow each other as
	   `pre_a`, `self`, `b`, `post_b`, and the result lies between the middle two; the outer two
	   only shape the curve. Swapping them bends it the wrong way without any error. */
	quenra_vector2 (*quenra_vector2_cubic_interpolate)(
			const quenra_vector2 *self, const quenra_vector2 *b, const quenra_vector2 *pre_a, const quenra_vector2 *post_b, quenra_real t);
	quenra_vector2 (*quenra_vector2_rotated)(const quenra_vector2 *self, quenra_real phi);
	quenra_vector2 (*quenra_vector2_tangent)(const quenra_vector2 *self);
	quenra_vector2 (*quenra_vector2_floor)(const quenra_vector2 *self);
	quenra_vector2 (*quenra_vector2_snapped)(const quenra_vector2 *self, const quenra_vector2 *by);
	quenra_real (*quenra_vector2_aspect)(const quenra_vector2 *self);
	quenra_real (*quenra_vector2_dot)(const quenra_vector2 *self, const quenra_vector2 *with);
	quenra_vector2 (*quenra_vector2_slide)(const quenra_vector2 *self, const quenra_vector2 *n);
	quenra_vector2 (*quenra_vector2_bounce)(const quenra_vector2 *self, const quenra_vector2 *n);
	quenra_vector2 (*quenra_vector2_reflect)(const quenra_vector2 *self, const quenra_vector2 *n);
	quenra_vector2 (*quenra_vector2_abs)(const quenra_vector2 *self);
	quenra_vector2 (*quenra_vector2_clamped)(const quenra_vector2 *self, quenra_real length);
	quenra_vector2 (*quenra_vector2_operator_add)(const quenra_vector2 *self, const quenra_vector2 *b);
	quenra_vector2 (*quenra_vector2_operator_subtract)(const quenra_vector2 *self, const quenra_vector2 *b);
	/* C has no overloading, so the kind of the right operand is part of the name. This one
	   multiplies component by component: (2, 3) and (4, 5) give (8, 15). The next takes a plain
	   number, and quenra_vector2_dot gives the sum of the products, here 23. */
	quenra_vector2 (*quenra_vector2_operator_multiply_vector)(const quenra_vector2 *self, const quenra_vector2 *b);
	quenra_vector2 (*quenra_vector2_operator_multiply_scalar)(const quenra_vector2 *self, quenra_real s);
	quenra_vector2 (*quenra_vector2_operator_divide_vector)(const quenra_vector2 *self, const quenra_vector2 *b);
	quenra_vector2 (*quenra_vector2_operator_divide_scalar)(const quenra_vector2 *self, quenra_real s);
	quenra_bool (*quenra_vector2_operator_equal)(const quenra_vector2 *self, const quenra_vector2 *b);
	quenra_bool (*quenra_vector2_operator_less)(const quenra_vector2 *self, const quenra_vector2 *b);
	quenra_vector2 (*quenra_vector2_operator_neg)(const quenra_vector2 *self);
	/* Changes the block in place, as the missing const shows. A 2D vector has setters by name,
	   while a 3D vector takes the number of the axis, see quenra_vector3_set_axis. */
	void (*quenra_vector2_set_x)(quenra_vector2 *self, quenra_real x);
	void (*quenra_vector2_set_y)(quenra_vector2 *self, quenra_real y);
	quenra_real (*quenra_vector2_get_x)(const quenra_vector2 *self);
	quenra_real (*quenra_vector2_get_y)(const quenra_vector2 *self);

	/* Quaternions. */
	void (*quenra_quat_new)(quenra_quat *dest, quenra_real x, quenra_real y, quenra_real z, quenra_real w);
	/* The four numbers of a quaternion are not an axis and an angle, although both make four. Use
	   this function for the latter; quenra_quat_new takes the components as they are. */
	void (*quenra_quat_new_with_axis_angle)(quenra_quat *dest, const quenra_vector3 *axis, quenra_real angle);
	quenra_real (*quenra_quat_get_x)(const quenra_quat *self);
	void (*quenra_quat_set_x)(quenra_quat *self, quenra_real value);
	quenra_real (*quenra_quat_get_y)(const quenra_quat *self);
	void (*quenra_quat_set_y)(quenra_quat *self, quenra_real value);
	quenra_real (*quenra_quat_get_z)(const quenra_quat *self);
	void (*quenra_quat_set_z)(quenra_quat *self, quenra_real value);
	quenra_real (*quenra_quat_get_w)(const quenra_quat *self);
	void (*quenra_quat_set_w)(quenra_quat *self, quenra_real value);
	quenra_string (*quenra_quat_as_string)(const quenra_quat *self);
	quenra_real (*quenra_quat_length)(const quenra_quat *self);
	quenra_real (*quenra_quat_length_squared)(const quenra_quat *self);
	/* Products of many rotations drift away from a length of 1 through rounding, and what is no
	   longer of unit length is no pure rotation. Normalise from time to time when you accumulate
	   them. */
	quenra_quat (*quenra_quat_normalized)(const quenra_quat *self);
	quenra_bool (*quenra_quat_is_normalized)(const quenra_quat *self);
	quenra_quat (*quenra_quat_inverse)(const quenra_quat *self);
	quenra_real (*quenra_quat_dot)(const quenra_quat *self, const quenra_quat *b);
	/* Turns a vector by this rotation and returns the turned one. Note the mixed types: a
	   quaternion of 16 bytes goes in with a vector of 12, and a vector comes out. */
	quenra_vector3 (*quenra_quat_xform)(const quenra_quat *self, const quenra_vector3 *v);
	quenra_quat (*quenra_quat_slerp)(const quenra_quat *self, const quenra_quat *b, quenra_real t);
	quenra_quat (*quenra_quat_slerpni)(const quenra_quat *self, const quenra_quat *b, quenra_real t);
	/* The neighbours come last here too: along the motion the order is `pre_a`, `self`, `b`,
	   `post_b`. */
	quenra_quat (*quenra_quat_cubic_slerp)(
			const quenra_quat *self, const quenra_quat *b, const quenra_quat *pre_a, const quenra_quat *post_b, quenra_real t);
	quenra_quat (*quenra_quat_operator_multiply)(const quenra_quat *self, quenra_real s);
	quenra_quat (*quenra_quat_operator_add)(const quenra_quat *self, const quenra_quat *b);
	quenra_quat (*quenra_quat_operator_subtract)(const quenra_quat *self, const quenra_quat *b);
	quenra_quat (*quenra_quat_operator_divide)(const quenra_quat *self, quenra_real s);
	quenra_bool (*quenra_quat_operator_equal)(const quenra_quat *self, const quenra_quat *b);
	quenra_quat (*quenra_quat_operator_neg)(const quenra_quat *self);

	/* Bases. */
	void (*quenra_basis_new_with_rows)(
			quenra_basis *dest, const quenra_vector3 *x_axis, const quenra_vector3 *y_axis, const quenra_vector3 *z_axis);
	/* An axis must have a direction to turn about, so don't pass a zero vector. */
	void (*quenra_basis_new_with_axis_and_angle)(quenra_basis *dest, const quenra_vector3 *axis, quenra_real phi);
	void (*quenra_basis_new_with_euler)(quenra_basis *dest, const quenra_vector3 *euler);
	quenra_string (*quenra_basis_as_string)(const quenra_basis *self);
	/* The transposed basis below equals the inverse only while the axes are of unit length and at
	   right angles. With a scale of 2 along every axis the inverse scales by 0.5, while the
	   transposed one still scales by 2. */
	quenra_basis (*quenra_basis_inverse)(const quenra_basis *self);
	quenra_basis (*quenra_basis_transposed)(const quenra_basis *self);
	/* Makes the axes perpendicular and of unit length again. A scale in the basis is lost by that:
	   read it with quenra_basis_get_scale first if you need it later. */
	quenra_basis (*quenra_basis_orthonormalized)(const quenra_basis *self);
	quenra_real (*quenra_basis_determinant)(const quenra_basis *self);
	quenra_basis (*quenra_basis_rotated)(const quenra_basis *self, const quenra_vector3 *axis, quenra_real phi);
	quenra_basis (*quenra_basis_scaled)(const quenra_basis *self, const quenra_vector3 *scale);
	quenra_vector3 (*quenra_basis_get_scale)(const quenra_basis *self);
	quenra_vector3 (*quenra_basis_get_euler)(const quenra_basis *self);
	quenra_real (*quenra_basis_tdotx)(const quenra_basis *self, const quenra_vector3 *with);
	quenra_real (*quenra_basis_tdoty)(const quenra_basis *self, const quenra_vector3 *with);
	quenra_real (*quenra_basis_tdotz)(const quenra_basis *self, const quenra_vector3 *with);
	quenra_vector3 (*quenra_basis_xform)(const quenra_basis *self, const quenra_vector3 *v);
	quenra_vector3 (*quenra_basis_xform_inv)(const quenra_basis *self, const quenra_vector3 *v);
	quenra_int (*quenra_basis_get_orthogonal_index)(const quenra_basis *self);
	void (*quenra_basis_new)(quenra_basis *dest);
	/* Takes a quaternion, whatever the name of the parameter says: the block has 16 bytes. Three
	   angles in a quenra_vector3 have only 12 and belong to quenra_basis_new_with_euler. */
	void (*quenra_basis_new_with_euler_quat)(quenra_basis *dest, const quenra_quat *euler);
	/* Writes more than one vector and isn't told how many fit. A basis of 36 bytes is three
	   vectors of 12, so `elements` must have room for three. */
	void (*quenra_basis_get_elements)(const quenra_basis *self, quenra_vector3 *elements);
	/* Indices run from 0 to 2. Axes and rows are two different ways to cut up the same nine
	   numbers, so what quenra_basis_set_row has written isn't what this function returns for the
	   same index, unless the matrix happens to be symmetric. */
	quenra_vector3 (*quenra_basis_get_axis)(const quenra_basis *self, quenra_int axis);
	void (*quenra_basis_set_axis)(quenra_basis *self, quenra_int axis, const quenra_vector3 *value);
	quenra_vector3 (*quenra_basis_get_row)(const quenra_basis *self, quenra_int row);
	void (*quenra_basis_set_row)(quenra_basis *self, quenra_int row, const quenra_vector3 *value);
	quenra_bool (*quenra_basis_operator_equal)(const quenra_basis *self, const quenra_basis *b);
	quenra_basis (*quenra_basis_operator_add)(const quenra_basis *self, const quenra_basis *b);
	quenra_basis (*quenra_basis_operator_subtract)(const quenra_basis *self, const quenra_basis *b);
	/* The right operand is a basis, not a vector, in spite of the name: this is the product of two
	   matrices, and swapping the operands gives another result in general. For a basis times a
	   vector use quenra_basis_xform. */
	quenra_basis (*quenra_basis_operator_multiply_vector)(const quenra_basis *self, const quenra_basis *b);
	quenra_basis (*quenra_basis_operator_multiply_scalar)(const quenra_basis *self, quenra_real s);

	/* 3D vectors. */
	void (*quenra_vector3_new)(quenra_vector3 *dest, quenra_real x, quenra_real y, quenra_real z);
	quenra_string (*quenra_vector3_as_string)(const quenra_vector3 *self);
	/* Returns the number of an axis, not a value: for (3, 1, 2) it is 1, the y axis. Pass the
	   number to quenra_vector3_get_axis to get the component. */
	quenra_int (*quenra_vector3_min_axis)(const quenra_vector3 *self);
	quenra_int (*quenra_vector3_max_axis)(const quenra_vector3 *self);
	quenra_real (*quenra_vector3_length)(const quenra_vector3 *self);
	quenra_real (*quenra_vector3_length_squared)(const quenra_vector3 *self);
	quenra_bool (*quenra_vector3_is_normalized)(const quenra_vector3 *self);
	quenra_vector3 (*quenra_vector3_normalized)(const quenra_vector3 *self);
	quenra_vector3 (*quenra_vector3_inverse)(const quenra_vector3 *self);
	quenra_vector3 (*quenra_vector3_snapped)(const quenra_vector3 *self, const quenra_vector3 *by);
	quenra_vector3 (*quenra_vector3_rotated)(const quenra_vector3 *self, const quenra_vector3 *axis, quenra_real phi);
	quenra_vector3 (*quenra_vector3_linear_interpolate)(const quenra_vector3 *self, const quenra_vector3 *b, quenra_real t);
	quenra_vector3 (*quenra_vector3_cubic_interpolate)(
			const quenra_vector3 *self, const quenra_vector3 *b, const quenra_vector3 *pre_a, const quenra_vector3 *post_b, quenra_real t);
	quenra_real (*quenra_vector3_dot)(const quenra_vector3 *self, const quenra_vector3 *b);
	quenra_vector3 (*quenra_vector3_cross)(const quenra_vector3 *self, const quenra_vector3 *b);
	/* Nine products of two components each, so the result is a basis. Don't mistake it for
	   quenra_vector3_cross, which returns a vector, or quenra_vector3_dot, which returns a number. */
	quenra_basis (*quenra_vector3_outer)(const quenra_vector3 *self, const quenra_vector3 *b);
	quenra_basis (*quenra_vector3_to_diagonal_matrix)(const quenra_vector3 *self);
	quenra_vector3 (*quenra_vector3_abs)(const quenra_vector3 *self);
	quenra_vector3 (*quenra_vector3_floor)(const quenra_vector3 *self);
	quenra_vector3 (*quenra_vector3_ceil)(const quenra_vector3 *self);
	quenra_real (*quenra_vector3_distance_to)(const quenra_vector3 *self, const quenra_vector3 *b);
	quenra_real (*quenra_vector3_distance_squared_to)(const quenra_vector3 *self, const quenra_vector3 *b);
	quenra_real (*quenra_vector3_angle_to)(const quenra_vector3 *self, const quenra_vector3 *to);
	quenra_vector3 (*quenra_vector3_slide)(const quenra_vector3 *self, const quenra_vector3 *n);
	quenra_vector3 (*quenra_vector3_bounce)(const quenra_vector3 *self, const quenra_vector3 *n);
	quenra_vector3 (*quenra_vector3_reflect)(const quenra_vector3 *self, const quenra_vector3 *n);
	quenra_vector3 (*quenra_vector3_operator_add)(const quenra_vector3 *self, const quenra_vector3 *b);
	quenra_vector3 (*quenra_vector3_operator_subtract)(const quenra_vector3 *self, const quenra_vector3 *b);
	quenra_vector3 (*quenra_vector3_operator_multiply_vector)(const quenra_vector3 *self, const quenra_vector3 *b);
	quenra_vector3 (*quenra_vector3_operator_multiply_scalar)(const quenra_vector3 *self, quenra_real s);
	quenra_vector3 (*quenra_vector3_operator_divide_vector)(const quenra_vector3 *self, const quenra_vector3 *b);
	quenra_vector3 (*quenra_vector3_operator_divide_scalar)(const quenra_vector3 *self, quenra_real s);
	quenra_bool (*quenra_vector3_operator_equal)(const quenra_vector3 *self, const quenra_vector3 *b);
	quenra_bool (*quenra_vector3_operator_less)(const quenra_vector3 *self, const quenra_vector3 *b);
	quenra_vector3 (*quenra_vector3_operator_neg)(const quenra_vector3 *self);
	/* The components of a 3D vector are numbered: 0 is x, 1 is y, 2 is z. There are no setters by
	   name as for 2D vectors. */
	void (*quenra_vector3_set_axis)(quenra_vector3 *self, quenra_int axis, quenra_real value);
	quenra_real (*quenra_vector3_get_axis)(const quenra_vector3 *self, quenra_int axis);

	/* Pool arrays. */
	void (*quenra_pool_byte_array_new)(quenra_pool_byte_array *dest);
	/* `dest` becomes an array of its own as far as ownership goes: it and `src` each need
	   `_destroy`. As with all `_new` functions, `dest` must not hold a live array, since that
	   would be overwritten and not let go. */
	void (*quenra_pool_byte_array_new_copy)(quenra_pool_byte_array *dest, const quenra_pool_byte_array *src);
	/* A quenra_array holds variants, a pool array plain elements, so every element is converted.
	   The two kinds of block have the same size but can't be exchanged by a cast.
	   quenra_array_new_pool_byte_array goes the other way. */
	void (*quenra_pool_byte_array_new_with_array)(quenra_pool_byte_array *dest, const quenra_array *a);
	void (*quenra_pool_byte_array_append)(quenra_pool_byte_array *self, uint8_t value);
	void (*quenra_pool_byte_array_append_array)(quenra_pool_byte_array *self, const quenra_pool_byte_array *other);
	/* One of the few functions on pool arrays that report how they went: 0 is success.
	   `quenra_pool_byte_array_remove`, `_set` and `_resize` return nothing, so check an index
	   against `_size` before you use those. */
	quenra_error (*quenra_pool_byte_array_insert)(quenra_pool_byte_array *self, quenra_int idx, uint8_t value);
	void (*quenra_pool_byte_array_invert)(quenra_pool_byte_array *self);
	void (*quenra_pool_byte_array_push_back)(quenra_pool_byte_array *self, uint8_t value);
	void (*quenra_pool_byte_array_remove)(quenra_pool_byte_array *self, quenra_int idx);
	/* Can't tell whether it worked. Where that matters, read `_size` afterwards. Let go of the
	   read and write accesses to this array first, as they keep its size fixed. */
	void (*quenra_pool_byte_array_resize)(quenra_pool_byte_array *self, quenra_int size);
	/* The quick way to many elements. Get the access, ask `_read_access_ptr` for the address,
	   read, then give the access back with `_read_access_destroy`. The address carries no length,
	   so take that from `_size`: with 3 elements the indices 0 to 2 may be read. Forgetting the
	   last step leaves the array unable to change its size. */
	quenra_pool_byte_array_read_access *(*quenra_pool_byte_array_read)(const quenra_pool_byte_array *self);
	quenra_pool_byte_array_write_access *(*quenra_pool_byte_array_write)(quenra_pool_byte_array *self);
	void (*quenra_pool_byte_array_set)(quenra_pool_byte_array *self, quenra_int idx, uint8_t value);
	/* Returns the element itself, so there is no value left that could report an index out of
	   range. Compare the index with `_size` first. */
	uint8_t (*quenra_pool_byte_array_get)(const quenra_pool_byte_array *self, quenra_int idx);
	quenra_int (*quenra_pool_byte_array_size)(const quenra_pool_byte_array *self);
	void (*quenra_pool_byte_array_destroy)(quenra_pool_byte_array *self);
	/* The same functions for the other types of element follow in the same order. The elements
	   here are 32 bits wide, so a 64-bit integer from a variant is cut down when it goes in: 2^32
	   + 5 would be stored as 5. */
	void (*quenra_pool_int_array_new)(quenra_pool_int_array *dest);
	void (*quenra_pool_int_array_new_copy)(quenra_pool_int_array *dest, const quenra_pool_int_array *src);
	void (*quenra_pool_int_array_new_with_array)(quenra_pool_int_array *dest, const quenra_array *a);
	void (*quenra_pool_int_array_append)(quenra_pool_int_array *self, quenra_int value);
	void (*quenra_pool_int_array_append_array)(quenra_pool_int_array *self, const quenra_pool_int_array *other);
	quenra_error (*quenra_pool_int_array_insert)(quenra_pool_int_array *self, quenra_int idx, quenra_int value);
	void (*quenra_pool_int_array_invert)(quenra_pool_int_array *self);
	void (*quenra_pool_int_array_push_back)(quenra_pool_int_array *self, quenra_int value);
	void (*quenra_pool_int_array_remove)(quenra_pool_int_array *self, quenra_int idx);
	void (*quenra_pool_int_array_resize)(quenra_pool_int_array *self, quenra_int size);
	quenra_pool_int_array_read_access *(*quenra_pool_int_array_read)(const quenra_pool_int_array *self);
	quenra_pool_int_array_write_access *(*quenra_pool_int_array_write)(quenra_pool_int_array *self);
	void (*quenra_pool_int_array_set)(quenra_pool_int_array *self, quenra_int idx, quenra_int value);
	quenra_int (*quenra_pool_int_array_get)(const quenra_pool_int_array *self, quenra_int idx);
	quenra_int (*quenra_pool_int_array_size)(const quenra_pool_int_array *self);
	void (*quenra_pool_int_array_destroy)(quenra_pool_int_array *self);
	/* Elements are floats, not the doubles that variants take and give. A double such as 0.1 is
	   rounded when it is appended and doesn't compare equal to the original afterwards. */
	void (*quenra_pool_real_array_new)(quenra_pool_real_array *dest);
	void (*quenra_pool_real_array_new_copy)(quenra_pool_real_array *dest, const quenra_pool_real_array *src);
	void (*quenra_pool_real_array_new_with_array)(quenra_pool_real_array *dest, const quenra_array *a);
	void (*quenra_pool_real_array_append)(quenra_pool_real_array *self, quenra_real value);
	void (*quenra_pool_real_array_append_array)(quenra_pool_real_array *self, const quenra_pool_real_array *other);
	quenra_error (*quenra_pool_real_array_insert)(quenra_pool_real_array *self, quenra_int idx, quenra_real value);
	void (*quenra_pool_real_array_invert)(quenra_pool_real_array *self);
	void (*quenra_pool_real_array_push_back)(quenra_pool_real_array *self, quenra_real value);
	void (*quenra_pool_real_array_remove)(quenra_pool_real_array *self, quenra_int idx);
	void (*quenra_pool_real_array_resize)(quenra_pool_real_array *self, quenra_int size);
	quenra_pool_real_array_read_access *(*quenra_pool_real_array_read)(const quenra_pool_real_array *self);
	quenra_pool_real_array_write_access *(*quenra_pool_real_array_write)(quenra_pool_real_array *self);
	void (*quenra_pool_real_array_set)(quenra_pool_real_array *self, quenra_int idx, quenra_real value);
	quenra_real (*quenra_pool_real_array_get)(const quenra_pool_real_array *self, quenra_int idx);
	quenra_int (*quenra_pool_real_array_size)(const quenra_pool_real_array *self);
	void (*quenra_pool_real_array_destroy)(quenra_pool_real_array *self);
	void (*quenra_pool_string_array_new)(quenra_pool_string_array *dest);
	void (*quenra_pool_string_array_new_copy)(quenra_pool_string_array *dest, const quenra_pool_string_array *src);
	void (*quenra_pool_string_array_new_with_array)(quenra_pool_string_array *dest, const quenra_array *a);
	/* The string stays with the caller, who still has to destroy the block after appending it. To
	   fill an array with 3 strings you make 3 blocks and destroy 3, besides the array at its end. */
	void (*quenra_pool_string_array_append)(quenra_pool_string_array *self, const quenra_string *value);
	void (*quenra_pool_string_array_append_array)(quenra_pool_string_array *self, const quenra_pool_string_array *other);
	quenra_error (*quenra_pool_string_array_insert)(quenra_pool_string_array *self, quenra_int idx, const quenra_string *value);
	void (*quenra_pool_string_array_invert)(quenra_pool_string_array *self);
	void (*quenra_pool_string_array_push_back)(quenra_pool_string_array *self, const quenra_string *value);
	void (*quenra_pool_string_array_remove)(quenra_pool_string_array *self, quenra_int idx);
	void (*quenra_pool_string_array_resize)(quenra_pool_string_array *self, quenra_int size);
	quenra_pool_string_array_read_access *(*quenra_pool_string_array_read)(const quenra_pool_string_array *self);
	quenra_pool_string_array_write_access *(*quenra_pool_string_array_write)(quenra_pool_string_array *self);
	void (*quenra_pool_string_array_set)(quenra_pool_string_array *self, quenra_int idx, const quenra_string *value);
	/* Returns a string that the caller owns, unlike the getters for numbers: in a loop, destroy
	   each result before the next one overwrites it. To only look at the strings, a read access
	   spares these blocks. */
	quenra_string (*quenra_pool_string_array_get)(const quenra_pool_string_array *self, quenra_int idx);
	quenra_int (*quenra_pool_string_array_size)(const quenra_pool_string_array *self);
	void (*quenra_pool_string_array_destroy)(quenra_pool_string_array *self);
	void (*quenra_pool_vector2_array_new)(quenra_pool_vector2_array *dest);
	void (*quenra_pool_vector2_array_new_copy)(quenra_pool_vector2_array *dest, const quenra_pool_vector2_array *src);
	void (*quenra_pool_vector2_array_new_with_array)(quenra_pool_vector2_array *dest, const quenra_array *a);
	/* Takes a pointer to the block, while the arrays of bytes and numbers take the element by
	   value. The vector may be a local variable; it isn't kept. */
	void (*quenra_pool_vector2_array_append)(quenra_pool_vector2_array *self, const quenra_vector2 *value);
	void (*quenra_pool_vector2_array_append_array)(quenra_pool_vector2_array *self, const quenra_pool_vector2_array *other);
	quenra_error (*quenra_pool_vector2_array_insert)(quenra_pool_vector2_array *self, quenra_int idx, const quenra_vector2 *value);
	void (*quenra_pool_vector2_array_invert)(quenra_pool_vector2_array *self);
	void (*quenra_pool_vector2_array_push_back)(quenra_pool_vector2_array *self, const quenra_vector2 *value);
	void (*quenra_pool_vector2_array_remove)(quenra_pool_vector2_array *self, quenra_int idx);
	void (*quenra_pool_vector2_array_resize)(quenra_pool_vector2_array *self, quenra_int size);
	quenra_pool_vector2_array_read_access *(*quenra_pool_vector2_array_read)(const quenra_pool_vector2_array *self);
	quenra_pool_vector2_array_write_access *(*quenra_pool_vector2_array_write)(quenra_pool_vector2_array *self);
	void (*quenra_pool_vector2_array_set)(quenra_pool_vector2_array *self, quenra_int idx, const quenra_vector2 *value);
	quenra_vector2 (*quenra_pool_vector2_array_get)(const quenra_pool_vector2_array *self, quenra_int idx);
	quenra_int (*quenra_pool_vector2_array_size)(const quenra_pool_vector2_array *self);
	void (*quenra_pool_vector2_array_destroy)(quenra_pool_vector2_array *self);
	void (*quenra_pool_vector3_array_new)(quenra_pool_vector3_array *dest);
	void (*quenra_pool_vector3_array_new_copy)(quenra_pool_vector3_array *dest, const quenra_pool_vector3_array *src);
	void (*quenra_pool_vector3_array_new_with_array)(quenra_pool_vector3_array *dest, const quenra_array *a);
	void (*quenra_pool_vector3_array_append)(quenra_pool_vector3_array *self, const quenra_vector3 *value);
	void (*quenra_pool_vector3_array_append_array)(quenra_pool_vector3_array *self, const quenra_pool_vector3_array *other);
	/* Returns one of the engine's error codes, like the other `_insert` functions on pool arrays;
	   the vector is read through the pointer and remains the caller's. */
	quenra_error (*quenra_pool_vector3_array_insert)(quenra_pool_vector3_array *self, quenra_int idx, const quenra_vector3 *value);
	void (*quenra_pool_vector3_array_invert)(quenra_pool_vector3_array *self);
	void (*quenra_pool_vector3_array_push_back)(quenra_pool_vector3_array *self, const quenra_vector3 *value);
	void (*quenra_pool_vector3_array_remove)(quenra_pool_vector3_array *self, quenra_int idx);
	void (*quenra_pool_vector3_array_resize)(quenra_pool_vector3_array *self, quenra_int size);
	quenra_pool_vector3_array_read_access *(*quenra_pool_vector3_array_read)(const quenra_pool_vector3_array *self);
	quenra_pool_vector3_array_write_access *(*quenra_pool_vector3_array_write)(quenra_pool_vector3_array *self);
	void (*quenra_pool_vector3_array_set)(quenra_pool_vector3_array *self, quenra_int idx, const quenra_vector3 *value);
	quenra_vector3 (*quenra_pool_vector3_array_get)(const quenra_pool_vector3_array *self, quenra_int idx);
	quenra_int (*quenra_pool_vector3_array_size)(const quenra_pool_vector3_array *self);
	void (*quenra_pool_vector3_array_destroy)(quenra_pool_vector3_array *self);
	void (*quenra_pool_color_array_new)(quenra_pool_color_array *dest);
	void (*quenra_pool_color_array_new_copy)(quenra_pool_color_array *dest, const quenra_pool_color_array *src);
	void (*quenra_pool_color_array_new_with_array)(quenra_pool_color_array *dest, const quenra_array *a);
	void (*quenra_pool_color_array_append)(quenra_pool_color_array *self, const quenra_color *value);
	void (*quenra_pool_color_array_append_array)(quenra_pool_color_array *self, const quenra_pool_color_array *other);
	quenra_error (*quenra_pool_color_array_insert)(quenra_pool_color_array *self, quenra_int idx, const quenra_color *value);
	void (*quenra_pool_color_array_invert)(quenra_pool_color_array *self);
	void (*quenra_pool_color_array_push_back)(quenra_pool_color_array *self, const quenra_color *value);
	void (*quenra_pool_color_array_remove)(quenra_pool_color_array *self, quenra_int idx);
	void (*quenra_pool_color_array_resize)(quenra_pool_color_array *self, quenra_int size);
	quenra_pool_color_array_read_access *(*quenra_pool_color_array_read)(const quenra_pool_color_array *self);
	quenra_pool_color_array_write_access *(*quenra_pool_color_array_write)(quenra_pool_color_array *self);
	void (*quenra_pool_color_array_set)(quenra_pool_color_array *self, quenra_int idx, const quenra_color *value);
	/* Returns a colour block by value. It needs no `_destroy`, since a colour holds plain numbers;
	   of the pool arrays' getters only the one for strings has a result that must be let go. */
	quenra_color (*quenra_pool_color_array_get)(const quenra_pool_color_array *self, quenra_int idx);
	quenra_int (*quenra_pool_color_array_size)(const quenra_pool_color_array *self);
	void (*quenra_pool_color_array_destroy)(quenra_pool_color_array *self);

	/* What gives a library the address of the elements. The array can't change its size until it is destroyed. */
	quenra_pool_byte_array_read_access *(*quenra_pool_byte_array_read_access_copy)(const quenra_pool_byte_array_read_access *self);
	/* Borrowed memory, good while the access lives. Keep the access next to the pointer and
	   destroy it only when the last element has been read. */
	const uint8_t *(*quenra_pool_byte_array_read_access_ptr)(const quenra_pool_byte_array_read_access *self);
	/* Makes an existing access stand for the same array as `other`. It returns no new one, so each
	   of the two still needs exactly one `_destroy`. */
	void (*quenra_pool_byte_array_read_access_operator_assign)(
			quenra_pool_byte_array_read_access *self, const quenra_pool_byte_array_read_access *other);
	/* Lets the array change its size again; pointers from `_read_access_ptr` are dead from here
	   on. If the access was copied, every copy has to be destroyed as well. */
	void (*quenra_pool_byte_array_read_access_destroy)(quenra_pool_byte_array_read_access *self);
	quenra_pool_int_array_read_access *(*quenra_pool_int_array_read_access_copy)(const quenra_pool_int_array_read_access *self);
	const quenra_int *(*quenra_pool_int_array_read_access_ptr)(const quenra_pool_int_array_read_access *self);
	void (*quenra_pool_int_array_read_access_operator_assign)(
			quenra_pool_int_array_read_access *self, const quenra_pool_int_array_read_access *other);
	void (*quenra_pool_int_array_read_access_destroy)(quenra_pool_int_array_read_access *self);
	quenra_pool_real_array_read_access *(*quenra_pool_real_array_read_access_copy)(const quenra_pool_real_array_read_access *self);
	const quenra_real *(*quenra_pool_real_array_read_access_ptr)(const quenra_pool_real_array_read_access *self);
	void (*quenra_pool_real_array_read_access_operator_assign)(
			quenra_pool_real_array_read_access *self, const quenra_pool_real_array_read_access *other);
	void (*quenra_pool_real_array_read_access_destroy)(quenra_pool_real_array_read_access *self);
	quenra_pool_string_array_read_access *(*quenra_pool_string_array_read_access_copy)(const quenra_pool_string_array_read_access *self);
	/* Points to string blocks that belong to the array, so never destroy them. To keep a string
	   longer than the access, make a copy with quenra_string_new_copy and destroy that copy later. */
	const quenra_string *(*quenra_pool_string_array_read_access_ptr)(const quenra_pool_string_array_read_access *self);
	void (*quenra_pool_string_array_read_access_operator_assign)(
			quenra_pool_string_array_read_access *self, const quenra_pool_string_array_read_access *other);
	void (*quenra_pool_string_array_read_access_destroy)(quenra_pool_string_array_read_access *self);
	quenra_pool_vector2_array_read_access *(*quenra_pool_vector2_array_read_access_copy)(const quenra_pool_vector2_array_read_access *self);
	const quenra_vector2 *(*quenra_pool_vector2_array_read_access_ptr)(const quenra_pool_vector2_array_read_access *self);
	void (*quenra_pool_vector2_array_read_access_operator_assign)(
			quenra_pool_vector2_array_read_access *self, const quenra_pool_vector2_array_read_access *other);
	void (*quenra_pool_vector2_array_read_access_destroy)(quenra_pool_vector2_array_read_access *self);
	quenra_pool_vector3_array_read_access *(*quenra_pool_vector3_array_read_access_copy)(const quenra_pool_vector3_array_read_access *self);
	/* The elements lie one after the other without gaps, 12 bytes each: element 2 begins at byte
	   24. As the block is a struct of 12 bytes, indexing the pointer counts in these steps by
	   itself. */
	const quenra_vector3 *(*quenra_pool_vector3_array_read_access_ptr)(const quenra_pool_vector3_array_read_access *self);
	void (*quenra_pool_vector3_array_read_access_operator_assign)(
			quenra_pool_vector3_array_read_access *self, const quenra_pool_vector3_array_read_access *other);
	void (*quenra_pool_vector3_array_read_access_destroy)(quenra_pool_vector3_array_read_access *self);
	quenra_pool_color_array_read_access *(*quenra_pool_color_array_read_access_copy)(const quenra_pool_color_array_read_access *self);
	const quenra_color *(*quenra_pool_color_array_read_access_ptr)(const quenra_pool_color_array_read_access *self);
	void (*quenra_pool_color_array_read_access_operator_assign)(
			quenra_pool_color_array_read_access *self, const quenra_pool_color_array_read_access *other);
	void (*quenra_pool_color_array_read_access_destroy)(quenra_pool_color_array_read_access *self);
	quenra_pool_byte_array_write_access *(*quenra_pool_byte_array_write_access_copy)(const quenra_pool_byte_array_write_access *self);
	/* The same steps as for reading, but the memory may be changed: get the access, write through
	   the pointer, destroy the access. Writing past the last element isn't noticed by anything
	   here. */
	uint8_t *(*quenra_pool_byte_array_write_access_ptr)(const quenra_pool_byte_array_write_access *self);
	void (*quenra_pool_byte_array_write_access_operator_assign)(
			quenra_pool_byte_array_write_access *self, const quenra_pool_byte_array_write_access *other);
	void (*quenra_pool_byte_array_write_access_destroy)(quenra_pool_byte_array_write_access *self);
	quenra_pool_int_array_write_access *(*quenra_pool_int_array_write_access_copy)(const quenra_pool_int_array_write_access *self);
	quenra_int *(*quenra_pool_int_array_write_access_ptr)(const quenra_pool_int_array_write_access *self);
	void (*quenra_pool_int_array_write_access_operator_assign)(
			quenra_pool_int_array_write_access *self, const quenra_pool_int_array_write_access *other);
	void (*quenra_pool_int_array_write_access_destroy)(quenra_pool_int_array_write_access *self);
	quenra_pool_real_array_write_access *(*quenra_pool_real_array_write_access_copy)(const quenra_pool_real_array_write_access *self);
	quenra_real *(*quenra_pool_real_array_write_access_ptr)(const quenra_pool_real_array_write_access *self);
	void (*quenra_pool_real_array_write_access_operator_assign)(
			quenra_pool_real_array_write_access *self, const quenra_pool_real_array_write_access *other);
	void (*quenra_pool_real_array_write_access_destroy)(quenra_pool_real_array_write_access *self);
	quenra_pool_string_array_write_access *(*quenra_pool_string_array_write_access_copy)(const quenra_pool_string_array_write_access *self);
	/* The elements are live strings. Storing a new block over one would lose the old string
	   without destroying it, so replace elements with quenra_pool_string_array_set, or destroy the
	   old block first. */
	quenra_string *(*quenra_pool_string_array_write_access_ptr)(const quenra_pool_string_array_write_access *self);
	void (*quenra_pool_string_array_write_access_operator_assign)(
			quenra_pool_string_array_write_access *self, const quenra_pool_string_array_write_access *other);
	void (*quenra_pool_string_array_write_access_destroy)(quenra_pool_string_array_write_access *self);
	quenra_pool_vector2_array_write_access *(*quenra_pool_vector2_array_write_access_copy)(
			const quenra_pool_vector2_array_write_access *self);
	quenra_vector2 *(*quenra_pool_vector2_array_write_access_ptr)(const quenra_pool_vector2_array_write_access *self);
	void (*quenra_pool_vector2_array_write_access_operator_assign)(
			quenra_pool_vector2_array_write_access *self, const quenra_pool_vector2_array_write_access *other);
	void (*quenra_pool_vector2_array_write_access_destroy)(quenra_pool_vector2_array_write_access *self);
	quenra_pool_vector3_array_write_access *(*quenra_pool_vector3_array_write_access_copy)(
			const quenra_pool_vector3_array_write_access *self);
	quenra_vector3 *(*quenra_pool_vector3_array_write_access_ptr)(const quenra_pool_vector3_array_write_access *self);
	void (*quenra_pool_vector3_array_write_access_operator_assign)(
			quenra_pool_vector3_array_write_access *self, const quenra_pool_vector3_array_write_access *other);
	void (*quenra_pool_vector3_array_write_access_destroy)(quenra_pool_vector3_array_write_access *self);
	quenra_pool_color_array_write_access *(*quenra_pool_color_array_write_access_copy)(const quenra_pool_color_array_write_access *self);
	/* Elements are 16-byte colour blocks; change them with the quenra_color_set_ functions through
	   this pointer. */
	quenra_color *(*quenra_pool_color_array_write_access_ptr)(const quenra_pool_color_array_write_access *self);
	void (*quenra_pool_color_array_write_access_operator_assign)(
			quenra_pool_color_array_write_access *self, const quenra_pool_color_array_write_access *other);
	void (*quenra_pool_color_array_write_access_destroy)(quenra_pool_color_array_write_access *self);

	/* Arrays. */
	void (*quenra_array_new)(quenra_array *dest);
	/* Gives `dest` a block to own beside `src`, both to be destroyed. When the contents are to be
	   duplicated, with a say in whether nested ones are too, use quenra_array_duplicate of core
	   1.1. */
	void (*quenra_array_new_copy)(quenra_array *dest, const quenra_array *src);
	/* Turns plain elements into variants, one for each. The source stays as it is and still has to
	   be destroyed by its owner. The name carries the source's type because C can't choose by the
	   argument. */
	void (*quenra_array_new_pool_color_array)(quenra_array *dest, const quenra_pool_color_array *src);
	void (*quenra_array_new_pool_vector3_array)(quenra_array *dest, const quenra_pool_vector3_array *src);
	void (*quenra_array_new_pool_vector2_array)(quenra_array *dest, const quenra_pool_vector2_array *src);
	void (*quenra_array_new_pool_string_array)(quenra_array *dest, const quenra_pool_string_array *src);
	void (*quenra_array_new_pool_real_array)(quenra_array *dest, const quenra_pool_real_array *src);
	void (*quenra_array_new_pool_int_array)(quenra_array *dest, const quenra_pool_int_array *src);
	void (*quenra_array_new_pool_byte_array)(quenra_array *dest, const quenra_pool_byte_array *src);
	void (*quenra_array_set)(quenra_array *self, quenra_int idx, const quenra_variant *value);
	/* The result is a variant of the caller's own, to be destroyed with quenra_variant_destroy.
	   The two functions below give the address of the element instead, which must not be
	   destroyed. */
	quenra_variant (*quenra_array_get)(const quenra_array *self, quenra_int idx);
	/* The element in its place: what is written to it changes the array. The pointer is dead as
	   soon as the array changes, so don't append while you hold one. To store a value,
	   quenra_array_set is simpler, as the element already holds a constructed variant. */
	quenra_variant *(*quenra_array_operator_index)(quenra_array *self, quenra_int idx);
	const quenra_variant *(*quenra_array_operator_index_const)(const quenra_array *self, quenra_int idx);
	void (*quenra_array_append)(quenra_array *self, const quenra_variant *value);
	void (*quenra_array_clear)(quenra_array *self);
	quenra_int (*quenra_array_count)(const quenra_array *self, const quenra_variant *value);
	quenra_bool (*quenra_array_empty)(const quenra_array *self);
	/* Goes by value, while quenra_array_remove goes by position. In [10, 20, 1], erasing a variant
	   of 1 takes away the last element, and removing index 1 takes away the 20. */
	void (*quenra_array_erase)(quenra_array *self, const quenra_variant *value);
	/* Has a variant to return even when there is nothing at the front, so ask quenra_array_empty
	   first. The result is the caller's to destroy, and the array keeps its element. */
	quenra_variant (*quenra_array_front)(const quenra_array *self);
	quenra_variant (*quenra_array_back)(const quenra_array *self);
	/* The result is a position, so 0 means that the first element matches. Don't test it like a
	   truth value; quenra_array_has answers that question. */
	quenra_int (*quenra_array_find)(const quenra_array *self, const quenra_variant *what, quenra_int from);
	quenra_int (*quenra_array_find_last)(const quenra_array *self, const quenra_variant *what);
	quenra_bool (*quenra_array_has)(const quenra_array *self, const quenra_variant *value);
	quenra_int (*quenra_array_hash)(const quenra_array *self);
	void (*quenra_array_insert)(quenra_array *self, quenra_int pos, const quenra_variant *value);
	void (*quenra_array_invert)(quenra_array *self);
	/* The element leaves the array and the caller becomes its owner. It has to be destroyed even
	   when the value is of no interest, or it leaks. */
	quenra_variant (*quenra_array_pop_back)(quenra_array *self);
	quenra_variant (*quenra_array_pop_front)(quenra_array *self);
	void (*quenra_array_push_back)(quenra_array *self, const quenra_variant *value);
	void (*quenra_array_push_front)(quenra_array *self, const quenra_variant *value);
	void (*quenra_array_remove)(quenra_array *self, quenra_int idx);
	void (*quenra_array_resize)(quenra_array *self, quenra_int size);
	quenra_int (*quenra_array_rfind)(const quenra_array *self, const quenra_variant *what, quenra_int from);
	quenra_int (*quenra_array_size)(const quenra_array *self);
	void (*quenra_array_sort)(quenra_array *self);
	/* `func` is the name of a method on `obj` that compares two elements. Sorting calls it many
	   times, so the object must stay alive until this returns and the method must not change the
	   array. No reference is taken for you. */
	void (*quenra_array_sort_custom)(quenra_array *self, quenra_object *obj, const quenra_string *func);
	/* A binary search, so the array must already be sorted; otherwise the result means nothing.
	   Among equal elements `before` picks the side: for 3 in [1, 3, 3, 5] the place before them is
	   1, the place after them is 3. */
	quenra_int (*quenra_array_bsearch)(const quenra_array *self, const quenra_variant *value, quenra_bool before);
	/* The array must have been sorted by the same method, with quenra_array_sort_custom. A search
	   by another order than that of the sorting goes astray without an error. */
	quenra_int (*quenra_array_bsearch_custom)(
			const quenra_array *self, const quenra_variant *value, quenra_object *obj, const quenra_string *func, quenra_bool before);
	void (*quenra_array_destroy)(quenra_array *self);

	/* Dictionaries. */
	void (*quenra_dictionary_new)(quenra_dictionary *dest);
	/* `dest` is a block to own and destroy beside `src`. For a duplicate of the contents there is
	   quenra_dictionary_duplicate in core 1.2. */
	void (*quenra_dictionary_new_copy)(quenra_dictionary *dest, const quenra_dictionary *src);
	void (*quenra_dictionary_destroy)(quenra_dictionary *self);
	quenra_int (*quenra_dictionary_size)(const quenra_dictionary *self);
	quenra_bool (*quenra_dictionary_empty)(const quenra_dictionary *self);
	void (*quenra_dictionary_clear)(quenra_dictionary *self);
	quenra_bool (*quenra_dictionary_has)(const quenra_dictionary *self, const quenra_variant *key);
	quenra_bool (*quenra_dictionary_has_all)(const quenra_dictionary *self, const quenra_array *keys);
	/* Doesn't tell whether the key was there. quenra_dictionary_erase_with_return of core 1.1
	   does. */
	void (*quenra_dictionary_erase)(quenra_dictionary *self, const quenra_variant *key);
	quenra_int (*quenra_dictionary_hash)(const quenra_dictionary *self);
	/* Returns a new array that the caller destroys. For a mere walk through the keys,
	   quenra_dictionary_next needs no such array, but its pointers end when the dictionary
	   changes; take this list if you erase on the way. */
	quenra_array (*quenra_dictionary_keys)(const quenra_dictionary *self);
	quenra_array (*quenra_dictionary_values)(const quenra_dictionary *self);
	/* Inserts a nil under a key that is missing; quenra_dictionary_get_with_default does not. */
	quenra_variant (*quenra_dictionary_get)(quenra_dictionary *self, const quenra_variant *key);
	/* Key and value are read and not taken over: destroy both variants after the call, just as if
	   they hadn't been stored. */
	void (*quenra_dictionary_set)(quenra_dictionary *self, const quenra_variant *key, const quenra_variant *value);
	/* Points into the dictionary: don't destroy what it leads to, and don't keep it across a
	   change. `self` isn't const here, so take the const form below when you only read. */
	quenra_variant *(*quenra_dictionary_operator_index)(quenra_dictionary *self, const quenra_variant *key);
	const quenra_variant *(*quenra_dictionary_operator_index_const)(const quenra_dictionary *self, const quenra_variant *key);
	/* The first key for null, then the one after `key`; null after the last. */
	const quenra_variant *(*quenra_dictionary_next)(const quenra_dictionary *self, const quenra_variant *key);
	quenra_bool (*quenra_dictionary_operator_equal)(const quenra_dictionary *self, const quenra_dictionary *other);
	quenra_string (*quenra_dictionary_to_json)(const quenra_dictionary *self);

	/* Node paths. */
	void (*quenra_node_path_new)(quenra_node_path *dest, const quenra_string *from);
	void (*quenra_node_path_new_copy)(quenra_node_path *dest, const quenra_node_path *src);
	void (*quenra_node_path_destroy)(quenra_node_path *self);
	quenra_string (*quenra_node_path_as_string)(const quenra_node_path *self);
	quenra_bool (*quenra_node_path_is_absolute)(const quenra_node_path *self);
	quenra_int (*quenra_node_path_get_name_count)(const quenra_node_path *self);
	/* `idx` counts from 0 and must be below quenra_node_path_get_name_count. The subnames are
	   counted and numbered apart from the names, with their own pair of functions. */
	quenra_string (*quenra_node_path_get_name)(const quenra_node_path *self, quenra_int idx);
	quenra_int (*quenra_node_path_get_subname_count)(const quenra_node_path *self);
	quenra_string (*quenra_node_path_get_subname)(const quenra_node_path *self, quenra_int idx);
	/* All subnames in one string, which the caller destroys; it saves a loop over
	   quenra_node_path_get_subname. */
	quenra_string (*quenra_node_path_get_concatenated_subnames)(const quenra_node_path *self);
	quenra_bool (*quenra_node_path_is_empty)(const quenra_node_path *self);
	quenra_bool (*quenra_node_path_operator_equal)(const quenra_node_path *self, const quenra_node_path *b);

	/* Planes. */
	void (*quenra_plane_new_with_reals)(quenra_plane *dest, quenra_real a, quenra_real b, quenra_real c, quenra_real d);
	/* The order of the three points decides which way the normal faces: swapping two of them turns
	   the plane around, and quenra_plane_is_point_over then answers the opposite. The points must
	   not lie on one line, as they would fix no plane. */
	void (*quenra_plane_new_with_vectors)(quenra_plane *dest, const quenra_vector3 *p1, const quenra_vector3 *p2, const quenra_vector3 *p3);
	void (*quenra_plane_new_with_normal)(quenra_plane *dest, const quenra_vector3 *normal, quenra_real d);
	quenra_string (*quenra_plane_as_string)(const quenra_plane *self);
	quenra_plane (*quenra_plane_normalized)(const quenra_plane *self);
	quenra_vector3 (*quenra_plane_center)(const quenra_plane *self);
	quenra_vector3 (*quenra_plane_get_any_point)(const quenra_plane *self);
	quenra_bool (*quenra_plane_is_point_over)(const quenra_plane *self, const quenra_vector3 *point);
	quenra_real (*quenra_plane_distance_to)(const quenra_plane *self, const quenra_vector3 *point);
	/* Rounding hardly ever leaves a point exactly on a plane, so `epsilon` says how far away still
	   counts. It is a distance in the same units as the point: 0.01 accepts a point that is 0.005
	   off, and not one that is 0.02 off. */
	quenra_bool (*quenra_plane_has_point)(const quenra_plane *self, const quenra_vector3 *point, quenra_real epsilon);
	quenra_vector3 (*quenra_plane_project)(const quenra_plane *self, const quenra_vector3 *point);
	/* The returned truth value tells whether there is such a point: two parallel planes have none
	   in common with a third. Use `dest` only after true. */
	quenra_bool (*quenra_plane_intersect_3)(const quenra_plane *self, quenra_vector3 *dest, const quenra_plane *b, const quenra_plane *c);
	/* The ray starts at `from` and goes on without end in the direction `dir`, which is no second
	   point. quenra_plane_intersects_segment below takes two points and stops at the second. With
	   a floor at height 0, a start at 10 and the way going straight down, the ray hits; a segment
	   that ends at height 5 doesn't. */
	quenra_bool (*quenra_plane_intersects_ray)(
			const quenra_plane *self, quenra_vector3 *dest, const quenra_vector3 *from, const quenra_vector3 *dir);
	quenra_bool (*quenra_plane_intersects_segment)(
			const quenra_plane *self, quenra_vector3 *dest, const quenra_vector3 *begin, const quenra_vector3 *end);
	quenra_plane (*quenra_plane_operator_neg)(const quenra_plane *self);
	quenra_bool (*quenra_plane_operator_equal)(const quenra_plane *self, const quenra_plane *b);
	/* Changes the direction only; the distance has its own setter. To move a plane to a new place
	   you usually need both. */
	void (*quenra_plane_set_normal)(quenra_plane *self, const quenra_vector3 *normal);
	quenra_vector3 (*quenra_plane_get_normal)(const quenra_plane *self);
	quenra_real (*quenra_plane_get_d)(const quenra_plane *self);
	void (*quenra_plane_set_d)(quenra_plane *self, quenra_real d);

	/* 2D rectangles. */
	void (*quenra_rect2_new_with_position_and_size)(quenra_rect2 *dest, const quenra_vector2 *pos, const quenra_vector2 *size);
	/* Takes a width and a height, not the opposite corner. The rectangle from (10, 20) to (30, 50)
	   is 10, 20, 20, 30. */
	void (*quenra_rect2_new)(quenra_rect2 *dest, quenra_real x, quenra_real y, quenra_real width, quenra_real height);
	quenra_string (*quenra_rect2_as_string)(const quenra_rect2 *self);
	quenra_real (*quenra_rect2_get_area)(const quenra_rect2 *self);
	quenra_bool (*quenra_rect2_intersects)(const quenra_rect2 *self, const quenra_rect2 *b);
	quenra_bool (*quenra_rect2_encloses)(const quenra_rect2 *self, const quenra_rect2 *b);
	quenra_bool (*quenra_rect2_has_no_area)(const quenra_rect2 *self);
	quenra_rect2 (*quenra_rect2_clip)(const quenra_rect2 *self, const quenra_rect2 *b);
	quenra_rect2 (*quenra_rect2_merge)(const quenra_rect2 *self, const quenra_rect2 *b);
	quenra_bool (*quenra_rect2_has_point)(const quenra_rect2 *self, const quenra_vector2 *point);
	/* `by` is added on all four sides, so the size grows by twice as much: 10 by 10 at (0, 0),
	   grown by 2, is 14 by 14 at (-2, -2). For single sides there are quenra_rect2_grow_individual
	   and quenra_rect2_grow_margin in core 1.1. */
	quenra_rect2 (*quenra_rect2_grow)(const quenra_rect2 *self, quenra_real by);
	quenra_rect2 (*quenra_rect2_expand)(const quenra_rect2 *self, const quenra_vector2 *to);
	quenra_bool (*quenra_rect2_operator_equal)(const quenra_rect2 *self, const quenra_rect2 *b);
	quenra_vector2 (*quenra_rect2_get_position)(const quenra_rect2 *self);
	quenra_vector2 (*quenra_rect2_get_size)(const quenra_rect2 *self);
	void (*quenra_rect2_set_position)(quenra_rect2 *self, const quenra_vector2 *pos);
	void (*quenra_rect2_set_size)(quenra_rect2 *self, const quenra_vector2 *size);

	/* Axis-aligned boxes. */
	void (*quenra_aabb_new)(quenra_aabb *dest, const quenra_vector3 *pos, const quenra_vector3 *size);
	quenra_vector3 (*quenra_aabb_get_position)(const quenra_aabb *self);
	/* Position and size are kept apart: moving the box leaves its size alone, so the far corner
	   moves along. */
	void (*quenra_aabb_set_position)(quenra_aabb *self, const quenra_vector3 *pos);
	quenra_vector3 (*quenra_aabb_get_size)(const quenra_aabb *self);
	void (*quenra_aabb_set_size)(quenra_aabb *self, const quenra_vector3 *size);
	quenra_string (*quenra_aabb_as_string)(const quenra_aabb *self);
	quenra_real (*quenra_aabb_get_area)(const quenra_aabb *self);
	quenra_bool (*quenra_aabb_has_no_area)(const quenra_aabb *self);
	quenra_bool (*quenra_aabb_has_no_surface)(const quenra_aabb *self);
	quenra_bool (*quenra_aabb_intersects)(const quenra_aabb *self, const quenra_aabb *with);
	quenra_bool (*quenra_aabb_encloses)(const quenra_aabb *self, const quenra_aabb *with);
	quenra_aabb (*quenra_aabb_merge)(const quenra_aabb *self, const quenra_aabb *with);
	quenra_aabb (*quenra_aabb_intersection)(const quenra_aabb *self, const quenra_aabb *with);
	quenra_bool (*quenra_aabb_intersects_plane)(const quenra_aabb *self, const quenra_plane *plane);
	quenra_bool (*quenra_aabb_intersects_segment)(const quenra_aabb *self, const quenra_vector3 *from, const quenra_vector3 *to);
	quenra_bool (*quenra_aabb_has_point)(const quenra_aabb *self, const quenra_vector3 *point);
	quenra_vector3 (*quenra_aabb_get_support)(const quenra_aabb *self, const quenra_vector3 *dir);
	/* The longest side comes in three forms: as a vector, as the number of its axis and as its
	   length. A box of size (2, 5, 3) has the axis number 1 and the length 5. The shortest side
	   has the same three. */
	quenra_vector3 (*quenra_aabb_get_longest_axis)(const quenra_aabb *self);
	quenra_int (*quenra_aabb_get_longest_axis_index)(const quenra_aabb *self);
	quenra_real (*quenra_aabb_get_longest_axis_size)(const quenra_aabb *self);
	quenra_vector3 (*quenra_aabb_get_shortest_axis)(const quenra_aabb *self);
	quenra_int (*quenra_aabb_get_shortest_axis_index)(const quenra_aabb *self);
	quenra_real (*quenra_aabb_get_shortest_axis_size)(const quenra_aabb *self);
	quenra_aabb (*quenra_aabb_expand)(const quenra_aabb *self, const quenra_vector3 *to_point);
	quenra_aabb (*quenra_aabb_grow)(const quenra_aabb *self, quenra_real by);
	/* A box has eight corners, so `idx` runs from 0 to 7. */
	quenra_vector3 (*quenra_aabb_get_endpoint)(const quenra_aabb *self, quenra_int idx);
	quenra_bool (*quenra_aabb_operator_equal)(const quenra_aabb *self, const quenra_aabb *b);

	/* RIDs. */
	void (*quenra_rid_new)(quenra_rid *dest);
	/* The number has 32 bits and the block 64. To find out whether two RIDs are the same, compare
	   the blocks with quenra_rid_operator_equal and not these numbers. */
	quenra_int (*quenra_rid_get_id)(const quenra_rid *self);
	/* The RID doesn't keep the resource alive: a block without a `_destroy` function can't hold a
	   reference. Hold the object yourself for as long as the RID is in use. */
	void (*quenra_rid_new_with_resource)(quenra_rid *dest, quenra_object *from);
	quenra_bool (*quenra_rid_operator_equal)(const quenra_rid *self, const quenra_rid *b);
	quenra_bool (*quenra_rid_operator_less)(const quenra_rid *self, const quenra_rid *b);

	/* Transforms. */
	void (*quenra_transform_new_with_axis_origin)(quenra_transform *dest, const quenra_vector3 *x_axis, const quenra_vector3 *y_axis,
			const quenra_vector3 *z_axis, const quenra_vector3 *origin);
	/* A basis turns and scales, the origin moves: a point goes through the basis first, then the
	   origin is added. The form above takes the three axes one by one instead of a ready basis. */
	void (*quenra_transform_new)(quenra_transform *dest, const quenra_basis *basis, const quenra_vector3 *origin);
	quenra_basis (*quenra_transform_get_basis)(const quenra_transform *self);
	void (*quenra_transform_set_basis)(quenra_transform *self, const quenra_basis *basis);
	quenra_vector3 (*quenra_transform_get_origin)(const quenra_transform *self);
	void (*quenra_transform_set_origin)(quenra_transform *self, const quenra_vector3 *origin);
	quenra_string (*quenra_transform_as_string)(const quenra_transform *self);
	quenra_transform (*quenra_transform_inverse)(const quenra_transform *self);
	quenra_transform (*quenra_transform_affine_inverse)(const quenra_transform *self);
	quenra_transform (*quenra_transform_orthonormalized)(const quenra_transform *self);
	quenra_transform (*quenra_transform_rotated)(const quenra_transform *self, const quenra_vector3 *axis, quenra_real phi);
	quenra_transform (*quenra_transform_scaled)(const quenra_transform *self, const quenra_vector3 *scale);
	quenra_transform (*quenra_transform_translated)(const quenra_transform *self, const quenra_vector3 *ofs);
	/* The direction to `target` and `up` must not be parallel, since together they have to fix the
	   sideways axis. Nor may the target lie on the transform's own origin, which leaves no
	   direction at all. */
	quenra_transform (*quenra_transform_looking_at)(const quenra_transform *self, const quenra_vector3 *target, const quenra_vector3 *up);
	quenra_plane (*quenra_transform_xform_plane)(const quenra_transform *self, const quenra_plane *plane);
	quenra_plane (*quenra_transform_xform_inv_plane)(const quenra_transform *self, const quenra_plane *plane);
	void (*quenra_transform_new_identity)(quenra_transform *dest);
	quenra_bool (*quenra_transform_operator_equal)(const quenra_transform *self, const quenra_transform *b);
	/* The order matters: the product applies `b` first and `self` second. For a child inside a
	   parent that means parent times child. */
	quenra_transform (*quenra_transform_operator_multiply)(const quenra_transform *self, const quenra_transform *b);
	/* The origin counts, so this is for points: with an unturned basis and the origin (1, 0, 0),
	   the point (2, 0, 0) becomes (3, 0, 0). For a direction use the basis alone, with
	   quenra_transform_get_basis and quenra_basis_xform. */
	quenra_vector3 (*quenra_transform_xform_vector3)(const quenra_transform *self, const quenra_vector3 *v);
	quenra_vector3 (*quenra_transform_xform_inv_vector3)(const quenra_transform *self, const quenra_vector3 *v);
	/* The result is again a box along the axes, so for a turned box it has to be larger than the
	   original to enclose it. Transforming back and forth therefore doesn't return the box that
	   you started with. */
	quenra_aabb (*quenra_transform_xform_aabb)(const quenra_transform *self, const quenra_aabb *aabb);
	quenra_aabb (*quenra_transform_xform_inv_aabb)(const quenra_transform *self, const quenra_aabb *aabb);

	/* 2D transforms. */
	void (*quenra_transform2d_new)(quenra_transform2d *dest, quenra_real rot, const quenra_vector2 *pos);
	void (*quenra_transform2d_new_axis_origin)(
			quenra_transform2d *dest, const quenra_vector2 *x_axis, const quenra_vector2 *y_axis, const quenra_vector2 *origin);
	quenra_string (*quenra_transform2d_as_string)(const quenra_transform2d *self);
	quenra_transform2d (*quenra_transform2d_inverse)(const quenra_transform2d *self);
	quenra_transform2d (*quenra_transform2d_affine_inverse)(const quenra_transform2d *self);
	quenra_real (*quenra_transform2d_get_rotation)(const quenra_transform2d *self);
	quenra_vector2 (*quenra_transform2d_get_origin)(const quenra_transform2d *self);
	quenra_vector2 (*quenra_transform2d_get_scale)(const quenra_transform2d *self);
	quenra_transform2d (*quenra_transform2d_orthonormalized)(const quenra_transform2d *self);
	quenra_transform2d (*quenra_transform2d_rotated)(const quenra_transform2d *self, quenra_real phi);
	quenra_transform2d (*quenra_transform2d_scaled)(const quenra_transform2d *self, const quenra_vector2 *scale);
	quenra_transform2d (*quenra_transform2d_translated)(const quenra_transform2d *self, const quenra_vector2 *offset);
	quenra_vector2 (*quenra_transform2d_xform_vector2)(const quenra_transform2d *self, const quenra_vector2 *v);
	quenra_vector2 (*quenra_transform2d_xform_inv_vector2)(const quenra_transform2d *self, const quenra_vector2 *v);
	/* Leaves the origin out, so it is for directions and sizes. With an unturned transform at (5,
	   0), the vector (1, 2) stays (1, 2) here, while quenra_transform2d_xform_vector2 gives (6,
	   2). */
	quenra_vector2 (*quenra_transform2d_basis_xform_vector2)(const quenra_transform2d *self, const quenra_vector2 *v);
	quenra_vector2 (*quenra_transform2d_basis_xform_inv_vector2)(const quenra_transform2d *self, const quenra_vector2 *v);
	quenra_transform2d (*quenra_transform2d_interpolate_with)(const quenra_transform2d *self, const quenra_transform2d *m, quenra_real c);
	quenra_bool (*quenra_transform2d_operator_equal)(const quenra_transform2d *self, const quenra_transform2d *b);
	quenra_transform2d (*quenra_transform2d_operator_multiply)(const quenra_transform2d *self, const quenra_transform2d *b);
	void (*quenra_transform2d_new_identity)(quenra_transform2d *dest);
	/* A rectangle has no rotation, so the result is the upright one around the turned one: 10 by
	   10 turned by 45 degrees becomes about 14.1 by 14.1. */
	quenra_rect2 (*quenra_transform2d_xform_rect2)(const quenra_transform2d *self, const quenra_rect2 *rect);
	quenra_rect2 (*quenra_transform2d_xform_inv_rect2)(const quenra_transform2d *self, const quenra_rect2 *rect);

	/* Variants. */
	quenra_variant_type (*quenra_variant_get_type)(const quenra_variant *self);
	/* The way to keep a variant that you were only shown, such as an argument: the copy is yours
	   and lives until you destroy it. `dest` must hold nothing yet, so destroy a variant before
	   you copy over it. */
	void (*quenra_variant_new_copy)(quenra_variant *dest, const quenra_variant *src);
	/* Also makes a slot ready for functions that want a constructed variant to write to, such as
	   quenra_variant_evaluate. */
	void (*quenra_variant_new_nil)(quenra_variant *dest);
	void (*quenra_variant_new_bool)(quenra_variant *dest, quenra_bool value);
	/* There is one integer type, QUENRA_VARIANT_TYPE_INT, for signed and unsigned alike. The
	   variant doesn't remember which it was, so read a number of 2^63 or more back with
	   quenra_variant_as_uint. */
	void (*quenra_variant_new_uint)(quenra_variant *dest, uint64_t value);
	void (*quenra_variant_new_int)(quenra_variant *dest, int64_t value);
	void (*quenra_variant_new_real)(quenra_variant *dest, double value);
	/* The variant is a second owner: `value` remains the caller's. Returning a text from a native
	   function thus takes three steps: make the string, make the variant from it, destroy the
	   string; then return the variant and leave it alone. */
	void (*quenra_variant_new_string)(quenra_variant *dest, const quenra_string *value);
	void (*quenra_variant_new_vector2)(quenra_variant *dest, const quenra_vector2 *value);
	void (*quenra_variant_new_rect2)(quenra_variant *dest, const quenra_rect2 *value);
	void (*quenra_variant_new_vector3)(quenra_variant *dest, const quenra_vector3 *value);
	void (*quenra_variant_new_transform2d)(quenra_variant *dest, const quenra_transform2d *value);
	void (*quenra_variant_new_plane)(quenra_variant *dest, const quenra_plane *value);
	void (*quenra_variant_new_quat)(quenra_variant *dest, const quenra_quat *value);
	void (*quenra_variant_new_aabb)(quenra_variant *dest, const quenra_aabb *value);
	void (*quenra_variant_new_basis)(quenra_variant *dest, const quenra_basis *value);
	void (*quenra_variant_new_transform)(quenra_variant *dest, const quenra_transform *value);
	void (*quenra_variant_new_color)(quenra_variant *dest, const quenra_color *value);
	void (*quenra_variant_new_node_path)(quenra_variant *dest, const quenra_node_path *value);
	void (*quenra_variant_new_rid)(quenra_variant *dest, const quenra_rid *value);
	/* Takes over the first reference of a new `Reference`: destroying the variant then frees the object. */
	void (*quenra_variant_new_object)(quenra_variant *dest, quenra_object *object);
	/* As with strings, the caller still destroys its own dictionary block after this. It is easy
	   to forget, because the block has just been put into a variant that goes on living. */
	void (*quenra_variant_new_dictionary)(quenra_variant *dest, const quenra_dictionary *value);
	void (*quenra_variant_new_array)(quenra_variant *dest, const quenra_array *value);
	void (*quenra_variant_new_pool_byte_array)(quenra_variant *dest, const quenra_pool_byte_array *value);
	void (*quenra_variant_new_pool_int_array)(quenra_variant *dest, const quenra_pool_int_array *value);
	void (*quenra_variant_new_pool_real_array)(quenra_variant *dest, const quenra_pool_real_array *value);
	void (*quenra_variant_new_pool_string_array)(quenra_variant *dest, const quenra_pool_string_array *value);
	void (*quenra_variant_new_pool_vector2_array)(quenra_variant *dest, const quenra_pool_vector2_array *value);
	void (*quenra_variant_new_pool_vector3_array)(quenra_variant *dest, const quenra_pool_vector3_array *value);
	void (*quenra_variant_new_pool_color_array)(quenra_variant *dest, const quenra_pool_color_array *value);
	/* The `_as_` functions have no way to report that the variant held something else. When the
	   type isn't certain, as with arguments from scripts, ask quenra_variant_get_type first. */
	quenra_bool (*quenra_variant_as_bool)(const quenra_variant *self);
	uint64_t (*quenra_variant_as_uint)(const quenra_variant *self);
	int64_t (*quenra_variant_as_int)(const quenra_variant *self);
	double (*quenra_variant_as_real)(const quenra_variant *self);
	/* Makes a new string, to be destroyed apart from the variant. The same holds for the
	   dictionary, the arrays and the node path below; vectors, colours and other blocks of numbers
	   need nothing. */
	quenra_string (*quenra_variant_as_string)(const quenra_variant *self);
	quenra_vector2 (*quenra_variant_as_vector2)(const quenra_variant *self);
	quenra_rect2 (*quenra_variant_as_rect2)(const quenra_variant *self);
	quenra_vector3 (*quenra_variant_as_vector3)(const quenra_variant *self);
	quenra_transform2d (*quenra_variant_as_transform2d)(const quenra_variant *self);
	quenra_plane (*quenra_variant_as_plane)(const quenra_variant *self);
	quenra_quat (*quenra_variant_as_quat)(const quenra_variant *self);
	quenra_aabb (*quenra_variant_as_aabb)(const quenra_variant *self);
	quenra_basis (*quenra_variant_as_basis)(const quenra_variant *self);
	quenra_transform (*quenra_variant_as_transform)(const quenra_variant *self);
	quenra_color (*quenra_variant_as_color)(const quenra_variant *self);
	quenra_node_path (*quenra_variant_as_node_path)(const quenra_variant *self);
	quenra_rid (*quenra_variant_as_rid)(const quenra_variant *self);
	/* Takes no reference. If the variant was the last to hold a `Reference`, destroying it frees
	   the object and this pointer dangles, so keep the variant for as long as you use the object. */
	quenra_object *(*quenra_variant_as_object)(const quenra_variant *self);
	quenra_dictionary (*quenra_variant_as_dictionary)(const quenra_variant *self);
	quenra_array (*quenra_variant_as_array)(const quenra_variant *self);
	quenra_pool_byte_array (*quenra_variant_as_pool_byte_array)(const quenra_variant *self);
	quenra_pool_int_array (*quenra_variant_as_pool_int_array)(const quenra_variant *self);
	quenra_pool_real_array (*quenra_variant_as_pool_real_array)(const quenra_variant *self);
	quenra_pool_string_array (*quenra_variant_as_pool_string_array)(const quenra_variant *self);
	quenra_pool_vector2_array (*quenra_variant_as_pool_vector2_array)(const quenra_variant *self);
	quenra_pool_vector3_array (*quenra_variant_as_pool_vector3_array)(const quenra_variant *self);
	quenra_pool_color_array (*quenra_variant_as_pool_color_array)(const quenra_variant *self);
	/* `args` is a list of `argc` pointers to variants, not a list of variants. Look at
	   `r_error->error` before you trust the result: a nil may be what the method returned or the
	   sign that it was never run. The returned variant is the caller's to destroy. */
	quenra_variant (*quenra_variant_call)(quenra_variant *self, const quenra_string *method, const quenra_variant **args, quenra_int argc,
			quenra_variant_call_error *r_error);
	/* Worth asking before quenra_variant_call when a method is optional, so that a missing one
	   isn't mistaken for a failed call. */
	quenra_bool (*quenra_variant_has_method)(const quenra_variant *self, const quenra_string *method);
	quenra_bool (*quenra_variant_operator_equal)(const quenra_variant *self, const quenra_variant *other);
	quenra_bool (*quenra_variant_operator_less)(const quenra_variant *self, const quenra_variant *other);
	quenra_bool (*quenra_variant_hash_compare)(const quenra_variant *self, const quenra_variant *other);
	quenra_bool (*quenra_variant_booleanize)(const quenra_variant *self);
	/* The block is nil afterwards. */
	void (*quenra_variant_destroy)(quenra_variant *self);

	/* 8-bit strings. */
	quenra_int (*quenra_char_string_length)(const quenra_char_string *self);
	/* The bytes belong to the block. To hand text to a C function, make the block with
	   quenra_string_utf8, get this pointer, call the function, and destroy the block last;
	   destroying it earlier leaves the pointer dangling. */
	const char *(*quenra_char_string_get_data)(const quenra_char_string *self);
	/* These blocks are a type apart from quenra_string although both have the size of a pointer.
	   Each has its own `_destroy` function, and they can't be swapped. */
	void (*quenra_char_string_destroy)(quenra_char_string *self);

	/* Strings. */
	void (*quenra_string_new)(quenra_string *dest);
	void (*quenra_string_new_copy)(quenra_string *dest, const quenra_string *src);
	/* Characters are 16 bits wide. A C wchar_t has 16 bits on Windows but 32 on Linux, so a
	   literal with the prefix L fits only on the former. `size` counts characters, not bytes: 5
	   characters take 10 bytes. */
	void (*quenra_string_new_with_wide_string)(quenra_string *dest, const uint16_t *contents, quenra_int size);
	/* Points at the character itself, so writing changes the string. The const form below returns
	   a copy of the character instead and leaves no pointer that could go stale. */
	uint16_t *(*quenra_string_operator_index)(quenra_string *self, quenra_int idx);
	uint16_t (*quenra_string_operator_index_const)(const quenra_string *self, quenra_int idx);
	/* Borrowed from the string: don't free it, and fetch it again after each change of the string. */
	const uint16_t *(*quenra_string_wide_str)(const quenra_string *self);
	quenra_bool (*quenra_string_operator_equal)(const quenra_string *self, const quenra_string *text);
	quenra_bool (*quenra_string_operator_less)(const quenra_string *self, const quenra_string *text);
	quenra_string (*quenra_string_operator_plus)(const quenra_string *self, const quenra_string *text);
	quenra_int (*quenra_string_length)(const quenra_string *self);
	/* A comparison with three outcomes: 0 means equal, the sign tells the order. Used as a
	   condition it is true for strings that differ. */
	int8_t (*quenra_string_casecmp_to)(const quenra_string *self, const quenra_string *text);
	int8_t (*quenra_string_nocasecmp_to)(const quenra_string *self, const quenra_string *text);
	int8_t (*quenra_string_naturalnocasecmp_to)(const quenra_string *self, const quenra_string *text);
	quenra_bool (*quenra_string_begins_with)(const quenra_string *self, const quenra_string *text);
	quenra_bool (*quenra_string_begins_with_char_array)(const quenra_string *self, const char *text);
	quenra_array (*quenra_string_bigrams)(const quenra_string *self);
	/* Has no `self`: it makes a string from a character. One outside the first 65536, such as most
	   emoji, doesn't fit into the parameter. */
	quenra_string (*quenra_string_chr)(uint16_t character);
	quenra_bool (*quenra_string_ends_with)(const quenra_string *self, const quenra_string *text);
	/* Returns a position, so a hit at the very start is 0. Don't use the result as a truth value;
	   quenra_string_begins_with answers the question about the start directly. */
	quenra_int (*quenra_string_find)(const quenra_string *self, const quenra_string *what);
	quenra_int (*quenra_string_find_from)(const quenra_string *self, const quenra_string *what, quenra_int from);
	quenra_int (*quenra_string_findmk)(const quenra_string *self, const quenra_array *keys);
	quenra_int (*quenra_string_findmk_from)(const quenra_string *self, const quenra_array *keys, quenra_int from);
	/* The keys are an array of strings. Besides the position this tells which of them was found:
	   `r_key` receives its index in `keys`. */
	quenra_int (*quenra_string_findmk_from_in_place)(
			const quenra_string *self, const quenra_array *keys, quenra_int from, quenra_int *r_key);
	quenra_int (*quenra_string_findn)(const quenra_string *self, const quenra_string *what);
	quenra_int (*quenra_string_findn_from)(const quenra_string *self, const quenra_string *what, quenra_int from);
	quenra_int (*quenra_string_find_last)(const quenra_string *self, const quenra_string *what);
	quenra_string (*quenra_string_format)(const quenra_string *self, const quenra_variant *values);
	quenra_string (*quenra_string_format_with_custom_placeholder)(
			const quenra_string *self, const quenra_variant *values, const char *placeholder);
	/* Each byte becomes two digits, so 3 bytes give 6 characters. `length` counts the bytes of
	   `buffer`, which needn't end in a zero. */
	quenra_string (*quenra_string_hex_encode_buffer)(const uint8_t *buffer, quenra_int length);
	/* Both want "0x". */
	quenra_int (*quenra_string_hex_to_int)(const quenra_string *self);
	quenra_int (*quenra_string_hex_to_int_prefixed)(const quenra_string *self);
	/* `text` is passed as a block and not by pointer, and yet it isn't given away: the caller
	   destroys it afterwards. quenra_string_get_slice and quenra_string_get_slice_count take their
	   splitter in the same way. */
	quenra_string (*quenra_string_insert)(const quenra_string *self, quenra_int position, quenra_string text);
	quenra_bool (*quenra_string_is_numeric)(const quenra_string *self);
	quenra_bool (*quenra_string_is_subsequence_of)(const quenra_string *self, const quenra_string *text);
	quenra_bool (*quenra_string_is_subsequence_ofi)(const quenra_string *self, const quenra_string *text);
	quenra_string (*quenra_string_lpad)(const quenra_string *self, quenra_int min_length);
	quenra_string (*quenra_string_lpad_with_custom_character)(
			const quenra_string *self, quenra_int min_length, const quenra_string *character);
	quenra_bool (*quenra_string_match)(const quenra_string *self, const quenra_string *wildcard);
	quenra_bool (*quenra_string_matchn)(const quenra_string *self, const quenra_string *wildcard);
	/* Writes out a digest that was computed already, and isn't told its length: an MD5 digest has
	   16 bytes, and so many must be there. To hash a string use quenra_string_md5_text. */
	quenra_string (*quenra_string_md5)(const uint8_t *digest);
	quenra_string (*quenra_string_num)(double num);
	/* `base` is the base of the digits: 255 with base 16 gives "ff", and the next function "FF". */
	quenra_string (*quenra_string_num_int64)(int64_t num, quenra_int base);
	quenra_string (*quenra_string_num_int64_capitalized)(int64_t num, quenra_int base);
	quenra_string (*quenra_string_num_real)(double num);
	quenra_string (*quenra_string_num_scientific)(double num);
	quenra_string (*quenra_string_num_with_decimals)(double num, quenra_int decimals);
	quenra_string (*quenra_string_pad_decimals)(const quenra_string *self, quenra_int digits);
	quenra_string (*quenra_string_pad_zeros)(const quenra_string *self, quenra_int digits);
	quenra_string (*quenra_string_replace_first)(const quenra_string *self, const quenra_string *key, const quenra_string *with);
	quenra_string (*quenra_string_replace)(const quenra_string *self, const quenra_string *key, const quenra_string *with);
	quenra_string (*quenra_string_replacen)(const quenra_string *self, const quenra_string *key, const quenra_string *with);
	quenra_int (*quenra_string_rfind)(const quenra_string *self, const quenra_string *what);
	quenra_int (*quenra_string_rfindn)(const quenra_string *self, const quenra_string *what);
	quenra_int (*quenra_string_rfind_from)(const quenra_string *self, const quenra_string *what, quenra_int from);
	quenra_int (*quenra_string_rfindn_from)(const quenra_string *self, const quenra_string *what, quenra_int from);
	quenra_string (*quenra_string_rpad)(const quenra_string *self, quenra_int min_length);
	quenra_string (*quenra_string_rpad_with_custom_character)(
			const quenra_string *self, quenra_int min_length, const quenra_string *character);
	quenra_real (*quenra_string_similarity)(const quenra_string *self, const quenra_string *text);
	/* `self` is the format and `values` an array of variants, not C's variable arguments.
	   Formatting can fail, when the values don't fit the format; `r_error` tells, so look at it
	   before you use the text. */
	quenra_string (*quenra_string_sprintf)(const quenra_string *self, const quenra_array *values, quenra_bool *r_error);
	/* The second number is a count, not an end: from 2 with 3 characters, "abcdef" gives "cde". */
	quenra_string (*quenra_string_substr)(const quenra_string *self, quenra_int from, quenra_int chars);
	double (*quenra_string_to_double)(const quenra_string *self);
	quenra_real (*quenra_string_to_float)(const quenra_string *self);
	/* Reads into 32 bits; use quenra_string_to_int64 for larger numbers. Neither can report a text
	   that is no number, so test it with quenra_string_is_valid_integer where it comes from
	   outside. */
	quenra_int (*quenra_string_to_int)(const quenra_string *self);
	quenra_string (*quenra_string_camelcase_to_underscore)(const quenra_string *self);
	quenra_string (*quenra_string_camelcase_to_underscore_lowercased)(const quenra_string *self);
	quenra_string (*quenra_string_capitalize)(const quenra_string *self);
	double (*quenra_string_char_to_double)(const char *text);
	quenra_int (*quenra_string_char_to_int)(const char *text);
	int64_t (*quenra_string_wchar_to_int)(const uint16_t *text);
	/* Takes a length, so the text needn't end in a zero: good for a number in the middle of a
	   buffer. */
	quenra_int (*quenra_string_char_to_int_with_len)(const char *text, quenra_int length);
	int64_t (*quenra_string_wchar_to_int64_with_len)(const uint16_t *text, quenra_int length);
	int64_t (*quenra_string_hex_to_int64)(const quenra_string *self);
	int64_t (*quenra_string_hex_to_int64_with_prefix)(const quenra_string *self);
	int64_t (*quenra_string_to_int64)(const quenra_string *self);
	/* `r_end` receives the place in `text` where the number ended. For "12.5px" it points at the
	   "p", which lets a parser go on from there. It points into the caller's own text and is
	   nothing to free. */
	double (*quenra_string_unicode_char_to_double)(const uint16_t *text, const uint16_t **r_end);
	/* The number of parts, one more than there are splitters: "a,b,c" has 3 with ",".
	   quenra_string_get_slice then takes indices from 0, so index 1 gives "b". */
	quenra_int (*quenra_string_get_slice_count)(const quenra_string *self, quenra_string splitter);
	quenra_string (*quenra_string_get_slice)(const quenra_string *self, quenra_string splitter, quenra_int slice);
	quenra_string (*quenra_string_get_slicec)(const quenra_string *self, uint16_t splitter, quenra_int slice);
	/* The result is a quenra_array of variants that the caller destroys. The variant below keeps
	   empty parts: "a,,b" split at "," gives two parts here and three there. Take the latter when
	   the position of a part has a meaning. */
	quenra_array (*quenra_string_split)(const quenra_string *self, const quenra_string *splitter);
	quenra_array (*quenra_string_split_allow_empty)(const quenra_string *self, const quenra_string *splitter);
	quenra_array (*quenra_string_split_floats)(const quenra_string *self, const quenra_string *splitter);
	quenra_array (*quenra_string_split_floats_allow_empty)(const quenra_string *self, const quenra_string *splitter);
	/* The forms with `mk` take an array of splitters instead of a single string, and any of them
	   ends a part. */
	quenra_array (*quenra_string_split_floats_mk)(const quenra_string *self, const quenra_array *splitters);
	quenra_array (*quenra_string_split_floats_mk_allow_empty)(const quenra_string *self, const quenra_array *splitters);
	quenra_array (*quenra_string_split_ints)(const quenra_string *self, const quenra_string *splitter);
	quenra_array (*quenra_string_split_ints_allow_empty)(const quenra_string *self, const quenra_string *splitter);
	quenra_array (*quenra_string_split_ints_mk)(const quenra_string *self, const quenra_array *splitters);
	quenra_array (*quenra_string_split_ints_mk_allow_empty)(const quenra_string *self, const quenra_array *splitters);
	quenra_array (*quenra_string_split_spaces)(const quenra_string *self);
	uint16_t (*quenra_string_char_lowercase)(uint16_t character);
	uint16_t (*quenra_string_char_uppercase)(uint16_t character);
	quenra_string (*quenra_string_to_lower)(const quenra_string *self);
	quenra_string (*quenra_string_to_upper)(const quenra_string *self);
	quenra_string (*quenra_string_get_basename)(const quenra_string *self);
	quenra_string (*quenra_string_get_extension)(const quenra_string *self);
	quenra_string (*quenra_string_left)(const quenra_string *self, quenra_int position);
	uint16_t (*quenra_string_ord_at)(const quenra_string *self, quenra_int idx);
	quenra_string (*quenra_string_plus_file)(const quenra_string *self, const quenra_string *file);
	quenra_string (*quenra_string_right)(const quenra_string *self, quenra_int position);
	/* One flag for each end, so the blanks can be taken off the left, the right or both. */
	quenra_string (*quenra_string_strip_edges)(const quenra_string *self, quenra_bool left, quenra_bool right);
	quenra_string (*quenra_string_strip_escapes)(const quenra_string *self);
	/* Changes the string in place, where its neighbours return a new one. It takes a position and
	   a count: from "abcdef", 1 and 2 leave "adef". Pointers into the string are dead afterwards. */
	void (*quenra_string_erase)(quenra_string *self, quenra_int position, quenra_int chars);
	quenra_char_string (*quenra_string_ascii)(const quenra_string *self);
	quenra_char_string (*quenra_string_ascii_extended)(const quenra_string *self);
	/* The length of the result counts bytes, that of a string characters: "é" has 1 character and
	   2 bytes. Use quenra_char_string_length for buffers, and destroy the result with its own
	   `_destroy` function. */
	quenra_char_string (*quenra_string_utf8)(const quenra_string *self);
	/* Fills a string that exists already, so `self` must have been constructed.
	   quenra_string_from_utf8_chars returns a new string and needs no such preparation. */
	quenra_bool (*quenra_string_parse_utf8)(quenra_string *self, const char *utf8);
	quenra_bool (*quenra_string_parse_utf8_with_len)(quenra_string *self, const char *utf8, quenra_int length);
	quenra_string (*quenra_string_from_utf8_chars)(const char *utf8);
	quenra_string (*quenra_string_from_utf8_chars_with_len)(const char *utf8, quenra_int length);
	uint32_t (*quenra_string_hash)(const quenra_string *self);
	uint64_t (*quenra_string_hash64)(const quenra_string *self);
	uint32_t (*quenra_string_hash_chars)(const char *text);
	uint32_t (*quenra_string_hash_chars_with_len)(const char *text, quenra_int length);
	uint32_t (*quenra_string_hash_wide_chars)(const uint16_t *text);
	uint32_t (*quenra_string_hash_wide_chars_with_len)(const uint16_t *text, quenra_int length);
	/* The raw digest, 16 bytes for MD5 and 32 for SHA-256. The `_text` forms write the same in
	   hexadecimal, with 32 and 64 characters. Each result has the `_destroy` function of its type,
	   pool array or string. */
	quenra_pool_byte_array (*quenra_string_md5_buffer)(const quenra_string *self);
	quenra_string (*quenra_string_md5_text)(const quenra_string *self);
	quenra_pool_byte_array (*quenra_string_sha256_buffer)(const quenra_string *self);
	quenra_string (*quenra_string_sha256_text)(const quenra_string *self);
	quenra_bool (*quenra_string_empty)(const quenra_string *self);
	quenra_string (*quenra_string_get_base_dir)(const quenra_string *self);
	quenra_string (*quenra_string_get_file)(const quenra_string *self);
	quenra_string (*quenra_string_humanize_size)(uint64_t size);
	quenra_bool (*quenra_string_is_abs_path)(const quenra_string *self);
	quenra_bool (*quenra_string_is_rel_path)(const quenra_string *self);
	quenra_bool (*quenra_string_is_resource_file)(const quenra_string *self);
	quenra_string (*quenra_string_path_to)(const quenra_string *self, const quenra_string *path);
	quenra_string (*quenra_string_path_to_file)(const quenra_string *self, const quenra_string *path);
	quenra_string (*quenra_string_simplify_path)(const quenra_string *self);
	quenra_string (*quenra_string_c_escape)(const quenra_string *self);
	quenra_string (*quenra_string_c_escape_multiline)(const quenra_string *self);
	quenra_string (*quenra_string_c_unescape)(const quenra_string *self);
	quenra_string (*quenra_string_http_escape)(const quenra_string *self);
	quenra_string (*quenra_string_http_unescape)(const quenra_string *self);
	quenra_string (*quenra_string_json_escape)(const quenra_string *self);
	quenra_string (*quenra_string_word_wrap)(const quenra_string *self, quenra_int chars_per_line);
	quenra_string (*quenra_string_xml_escape)(const quenra_string *self);
	quenra_string (*quenra_string_xml_escape_with_quotes)(const quenra_string *self);
	quenra_string (*quenra_string_xml_unescape)(const quenra_string *self);
	quenra_string (*quenra_string_percent_decode)(const quenra_string *self);
	quenra_string (*quenra_string_percent_encode)(const quenra_string *self);
	/* The tests of this group go before a conversion: quenra_string_to_float and its like return a
	   number for any text and have no sign for an error. */
	quenra_bool (*quenra_string_is_valid_float)(const quenra_string *self);
	quenra_bool (*quenra_string_is_valid_hex_number)(const quenra_string *self, quenra_bool with_prefix);
	quenra_bool (*quenra_string_is_valid_html_color)(const quenra_string *self);
	quenra_bool (*quenra_string_is_valid_identifier)(const quenra_string *self);
	quenra_bool (*quenra_string_is_valid_integer)(const quenra_string *self);
	quenra_bool (*quenra_string_is_valid_ip_address)(const quenra_string *self);
	void (*quenra_string_destroy)(quenra_string *self);

	/* String names. */
	void (*quenra_string_name_new)(quenra_string_name *dest, const quenra_string *name);
	/* Straight from C text, without the detour over a string that would have to be made and
	   destroyed. The name itself still needs quenra_string_name_destroy. */
	void (*quenra_string_name_new_data)(quenra_string_name *dest, const char *name);
	quenra_string (*quenra_string_name_get_name)(const quenra_string_name *self);
	uint32_t (*quenra_string_name_get_hash)(const quenra_string_name *self);
	const void *(*quenra_string_name_get_data_unique_pointer)(const quenra_string_name *self);
	/* Two names are the same when this says so; the bytes of the blocks are not for comparing. */
	quenra_bool (*quenra_string_name_operator_equal)(const quenra_string_name *self, const quenra_string_name *other);
	quenra_bool (*quenra_string_name_operator_less)(const quenra_string_name *self, const quenra_string_name *other);
	void (*quenra_string_name_destroy)(quenra_string_name *self);

	/* Objects and what there is one of. */
	void (*quenra_object_destroy)(quenra_object *object);
	/* Looked up by name and borrowed: the engine owns it, so don't destroy it. */
	quenra_object *(*quenra_global_get_singleton)(const char *name);
	/* A lookup by two texts is slow beside the call itself. The usual way is to do it once for
	   each method and keep the pointer for as long as the library is open. */
	quenra_method_bind *(*quenra_method_bind_get_method)(const char *class_name, const char *method_name);
	/* Checks nothing. Numbers are int64_t and double, an object is its pointer itself. Assigns its result: `ret` must hold a
	   constructed value of the type that the method returns (an empty string, a nil and so on). Enumerations are 4 bytes: clear
	   the slot first. */
	void (*quenra_method_bind_ptrcall)(quenra_method_bind *method_bind, quenra_object *object, const void **args, void *ret);
	/* The careful counterpart to quenra_method_bind_ptrcall: arguments and result are variants,
	   and `r_error` says what was wrong with the call. Use it when types aren't known for certain.
	   The result must be destroyed, even when it is a nil that nobody looks at. */
	quenra_variant (*quenra_method_bind_call)(quenra_method_bind *method_bind, quenra_object *object, const quenra_variant **args,
			quenra_int argc, quenra_variant_call_error *r_error);
	/* Finds the function that makes objects of the class; it doesn't make one yet. Keep it if you
	   make many, as with quenra_method_bind_get_method. */
	quenra_class_constructor (*quenra_get_class_constructor)(const char *class_name);
	/* A dictionary that the caller destroys. As it is a result like any other, read what you need
	   and let it go. */
	quenra_dictionary (*quenra_get_global_constants)(void);
	/* Adds a first argument for `call_native`, beside "standard_varcall". When a script names
	   `call_type`, the player finds the symbol and passes it with the arguments to `handler`,
	   which casts it to its true type, calls it and returns a variant. Handler and symbol must
	   agree on that type, as nothing can check it. */
	void (*quenra_register_native_call_type)(const char *call_type, quenra_native_call_handler handler);
	/* These blocks belong to the engine: never give them to the C library. */
	void *(*quenra_alloc)(quenra_int bytes);
	/* The block may move: use the returned pointer and forget the old one. Only blocks from
	   quenra_alloc or from this function may go in. */
	void *(*quenra_realloc)(void *block, quenra_int bytes);
	void (*quenra_free)(void *block);
	/* The player can't know where the fault lies, so the library names the place: usually
	   `__func__`, `__FILE__` and `__LINE__`. These are plain C texts, while quenra_print takes a
	   string block. */
	void (*quenra_print_error)(const char *description, const char *function, const char *file, quenra_int line);
	void (*quenra_print_warning)(const char *description, const char *function, const char *file, quenra_int line);
	void (*quenra_print)(const quenra_string *message);
} quenra_core_api_1_0;

/* Reached from `header.next` of the 1.0 table, after its version was compared with 1.1. A player
   that stops at 1.0 has a null there, so don't follow it blindly. */
typedef struct quenra_core_api_1_1 {
	quenra_api_header header;

	quenra_int (*quenra_color_to_abgr32)(const quenra_color *self);
	/* Four channels of 16 bits. Unsigned, so unlike the 32-bit forms it can't turn negative. */
	uint64_t (*quenra_color_to_abgr64)(const quenra_color *self);
	uint64_t (*quenra_color_to_argb64)(const quenra_color *self);
	uint64_t (*quenra_color_to_rgba64)(const quenra_color *self);
	quenra_color (*quenra_color_darkened)(const quenra_color *self, quenra_real amount);
	quenra_color (*quenra_color_from_hsv)(const quenra_color *self, quenra_real h, quenra_real s, quenra_real v, quenra_real a);
	quenra_color (*quenra_color_lightened)(const quenra_color *self, quenra_real amount);
	/* `deep` decides about arrays and dictionaries inside: with true they are duplicated as well;
	   with false the new array holds the same ones, and a change to them shows in both. */
	quenra_array (*quenra_array_duplicate)(const quenra_array *self, quenra_bool deep);
	quenra_variant (*quenra_array_max)(const quenra_array *self);
	quenra_variant (*quenra_array_min)(const quenra_array *self);
	void (*quenra_array_shuffle)(quenra_array *self);
	quenra_basis (*quenra_basis_slerp)(const quenra_basis *self, const quenra_basis *b, quenra_real t);
	quenra_variant (*quenra_dictionary_get_with_default)(
			const quenra_dictionary *self, const quenra_variant *key, const quenra_variant *default_value);
	/* Tells whether the key was there, which the 1.0 function of nearly the same name doesn't. */
	quenra_bool (*quenra_dictionary_erase_with_return)(quenra_dictionary *self, const quenra_variant *key);
	quenra_node_path (*quenra_node_path_get_as_property_path)(const quenra_node_path *self);
	void (*quenra_quat_set_axis_angle)(quenra_quat *self, const quenra_vector3 *axis, quenra_real angle);
	/* One amount for each side; they may differ. With 1, 2, 3 and 4, a rectangle of 10 by 10 gets
	   1 + 3 wider and 2 + 4 higher, so 14 by 16. */
	quenra_rect2 (*quenra_rect2_grow_individual)(
			const quenra_rect2 *self, quenra_real left, quenra_real top, quenra_real right, quenra_real bottom);
	quenra_rect2 (*quenra_rect2_grow_margin)(const quenra_rect2 *self, quenra_int margin, quenra_real by);
	quenra_rect2 (*quenra_rect2_abs)(const quenra_rect2 *self);
	quenra_string (*quenra_string_dedent)(const quenra_string *self);
	quenra_string (*quenra_string_trim_prefix)(const quenra_string *self, const quenra_string *prefix);
	quenra_string (*quenra_string_trim_suffix)(const quenra_string *self, const quenra_string *suffix);
	quenra_string (*quenra_string_rstrip)(const quenra_string *self, const quenra_string *chars);
	/* Splits from the right, which matters when `maxsplit` is limited: "a,b,c" with one split
	   gives "a,b" and "c". The result is a pool array of strings, while quenra_string_split
	   returns an array of variants, so it takes another `_destroy` function. */
	quenra_pool_string_array (*quenra_string_rsplit)(
			const quenra_string *self, const quenra_string *divisor, quenra_bool allow_empty, quenra_int maxsplit);
	quenra_quat (*quenra_basis_get_quat)(const quenra_basis *self);
	void (*quenra_basis_set_quat)(quenra_basis *self, const quenra_quat *quat);
	/* Sets rotation and scale in one go and so replaces all that the basis held. `self` must be a
	   constructed basis. */
	void (*quenra_basis_set_axis_angle_scale)(quenra_basis *self, const quenra_vector3 *axis, quenra_real phi, const quenra_vector3 *scale);
	void (*quenra_basis_set_euler_scale)(quenra_basis *self, const quenra_vector3 *euler, const quenra_vector3 *scale);
	void (*quenra_basis_set_quat_scale)(quenra_basis *self, const quenra_quat *quat, const quenra_vector3 *scale);
	/* For a pointer that was kept while the object may have been freed elsewhere. Test it before
	   you pass such a pointer to anything that would use the object. */
	quenra_bool (*quenra_is_instance_valid)(const quenra_object *object);
	void (*quenra_quat_new_with_basis)(quenra_quat *dest, const quenra_basis *basis);
	void (*quenra_quat_new_with_euler)(quenra_quat *dest, const quenra_vector3 *euler);
	/* Makes a transform from a rotation alone; no origin is passed. Set one with
	   quenra_transform_set_origin if the transform is to be elsewhere. */
	void (*quenra_transform_new_with_quat)(quenra_transform *dest, const quenra_quat *quat);
	/* Takes one of the QUENRA_VARIANT_OP_ values and returns a string that the caller destroys,
	   good for messages. */
	quenra_string (*quenra_variant_get_operator_name)(quenra_variant_operator op);
	/* `result` must hold a constructed variant. */
	void (*quenra_variant_evaluate)(
			quenra_variant_operator op, const quenra_variant *a, const quenra_variant *b, quenra_variant *result, quenra_bool *r_valid);
} quenra_core_api_1_1;

/* The third link of the core chain: the 1.0 header's `next`, then that one's `next`. Compare the
   version at both steps. */
typedef struct quenra_core_api_1_2 {
	quenra_api_header header;

	quenra_dictionary (*quenra_dictionary_duplicate)(const quenra_dictionary *self, quenra_bool deep);
	/* Goes at most `delta` and doesn't shoot past the goal. From (0, 0, 0) to (10, 0, 0) a `delta`
	   of 3 gives (3, 0, 0), and one of 20 gives the goal itself. Unlike an interpolation the
	   amount is a distance, not a fraction. */
	quenra_vector3 (*quenra_vector3_move_toward)(const quenra_vector3 *self, const quenra_vector3 *to, quenra_real delta);
	quenra_vector2 (*quenra_vector2_move_toward)(const quenra_vector2 *self, const quenra_vector2 *to, quenra_real delta);
	quenra_int (*quenra_string_count)(const quenra_string *self, const quenra_string *text, quenra_int from, quenra_int to);
	quenra_int (*quenra_string_countn)(const quenra_string *self, const quenra_string *text, quenra_int from, quenra_int to);
	/* A vector of length 1 that points from `self` to `to`, so the order counts. In two
	   dimensions, from (1, 1) to (4, 5) the difference is (3, 4) with the length 5, which gives
	   (0.6, 0.8). */
	quenra_vector3 (*quenra_vector3_direction_to)(const quenra_vector3 *self, const quenra_vector3 *to);
	quenra_vector2 (*quenra_vector2_direction_to)(const quenra_vector2 *self, const quenra_vector2 *to);
	quenra_array (*quenra_array_slice)(const quenra_array *self, quenra_int begin, quenra_int end, quenra_int step, quenra_bool deep);
	quenra_bool (*quenra_pool_byte_array_empty)(const quenra_pool_byte_array *self);
	quenra_bool (*quenra_pool_int_array_empty)(const quenra_pool_int_array *self);
	quenra_bool (*quenra_pool_real_array_empty)(const quenra_pool_real_array *self);
	quenra_bool (*quenra_pool_string_array_empty)(const quenra_pool_string_array *self);
	quenra_bool (*quenra_pool_vector2_array_empty)(const quenra_pool_vector2_array *self);
	quenra_bool (*quenra_pool_vector3_array_empty)(const quenra_pool_vector3_array *self);
	quenra_bool (*quenra_pool_color_array_empty)(const quenra_pool_color_array *self);
	/* The first half of a cast: look the tag up by the name of the class, keep it, and give it to
	   quenra_object_cast_to. The tag is the engine's and only meant to be passed on. */
	void *(*quenra_get_class_tag)(const quenra_string_name *class_name);
	/* Returns a plain pointer and takes no reference. Check it for null before use, as an object
	   needn't be of the class that the tag stands for. */
	quenra_object *(*quenra_object_cast_to)(const quenra_object *object, void *class_tag);
	/* Ids above 31 bits can not be expressed. */
	quenra_object *(*quenra_instance_from_id)(quenra_int instance_id);
} quenra_core_api_1_2;

/* Opening and closing a library. */

typedef struct quenra_library_init_info {
	/* Whether the library was opened by the editor rather than by a running project.
	   quenra_library_terminate_info repeats it, so it needn't be kept for the end. */
	quenra_bool editor_mode;
	/* Change whenever bound classes do. */
	uint64_t core_classes_hash;
	/* One hash for each group of classes. Bindings that were generated from a list of classes can
	   store the hashes of that time and compare them here: if one differs, signatures may have
	   changed, which is a danger above all to quenra_method_bind_ptrcall. */
	uint64_t editor_classes_hash;
	uint64_t other_classes_hash;
	/* Both report that the library can't be used; give them `library_object`. */
	void (*report_extension_version)(
			const quenra_object *library_object, const char *extension, quenra_api_version want, quenra_api_version have);
	/* Takes a finished text with no values to fill in, so put the message together first. It only
	   reports: the entry point still has to return by itself. */
	void (*report_load_error)(const quenra_object *library_object, const char *message);
	/* The `ZBNativeLibrary`. */
	quenra_object *library_object;
	/* The way into everything else: all other tables hang on this one, through `header.next` and
	   `extensions`. The record around it is for the duration of the entry point, so store this
	   pointer, as the example at the top does. */
	const quenra_core_api_1_0 *core_api;
	/* The file's absolute path; gone when the entry point returns. */
	const quenra_string *library_path;
} quenra_library_init_info;

/* Given to the last entry point that is called. Whatever the library still holds of the engine's,
   such as strings and variants in static variables, has to be destroyed here, while the tables can
   still be called. */
typedef struct quenra_library_terminate_info {
	quenra_bool editor_mode;
} quenra_library_terminate_info;

/* Script classes.
 *
 * A library registers them while its entry point "nativescript_init" runs. The handle that this gets is good until it returns.
 * `free_func` is called with `method_data` when the classes go, and may be null; the other functions may not. */

typedef struct quenra_instance_create_func {
	/* Returns the instance's user data. */
	void *(*create_func)(quenra_object *owner, void *method_data);
	/* Passed to `create_func` as it is. It lets one C function serve many classes: each
	   registration carries its own pointer to a description of the class. */
	void *method_data;
	void (*free_func)(void *method_data);
} quenra_instance_create_func;

/* `owner` is null when the function for new instances has freed it. */
typedef struct quenra_instance_destroy_func {
	/* Ends what `create_func` began: `userdata` is the pointer that it returned, and here is the
	   place to free it. `method_data` is this record's own, which may differ from the one for
	   creating. */
	void (*destroy_func)(quenra_object *owner, void *method_data, void *userdata);
	void *method_data;
	void (*free_func)(void *method_data);
} quenra_instance_destroy_func;

typedef struct quenra_instance_method {
	/* `args` holds `num_args` pointers to variants that stay the player's; copy what you want to
	   keep. The returned variant goes over to the player. Compare `num_args` with what you need
	   before you read: with 2, only args[0] and args[1] are there. */
	quenra_variant (*method)(quenra_object *owner, void *method_data, void *userdata, quenra_int num_args, quenra_variant **args);
	void *method_data;
	void (*free_func)(void *method_data);
} quenra_instance_method;

typedef struct quenra_property_set_func {
	/* `value` is lent for the duration of the call. Make a copy with quenra_variant_new_copy, or
	   convert it, if the instance is to keep it. */
	void (*set_func)(quenra_object *owner, void *method_data, void *userdata, quenra_variant *value);
	void *method_data;
	void (*free_func)(void *method_data);
} quenra_property_set_func;

typedef struct quenra_property_get_func {
	/* Hands over a new variant each time, which the player destroys. To return one that the
	   instance holds, return a copy; otherwise the instance would be left with a destroyed block. */
	quenra_variant (*get_func)(quenra_object *owner, void *method_data, void *userdata);
	void *method_data;
	void (*free_func)(void *method_data);
} quenra_property_get_func;

typedef struct quenra_method_attributes {
	/* A mode of `MultiplayerAPI`. */
	quenra_int rpc_mode;
} quenra_method_attributes;

/* Holds two blocks that have to be constructed, `hint_string` and `default_value`, even when they
   have nothing to say: an empty string and a nil then. They are read and not taken over, so the
   library destroys them after registering. */
typedef struct quenra_property_attributes {
	quenra_int rset_mode;
	quenra_variant_type type;
	quenra_int hint;
	quenra_string hint_string;
	quenra_int usage;
	quenra_variant default_value;
} quenra_property_attributes;

/* One argument of a signal. It has its own string and variant blocks, which the library makes
   before registering and destroys after it, for each entry of the list. */
typedef struct quenra_signal_argument {
	quenra_string name;
	quenra_variant_type type;
	quenra_int hint;
	quenra_string hint_string;
	quenra_int usage;
	quenra_variant default_value;
} quenra_signal_argument;

typedef struct quenra_signal {
	quenra_string name;
	/* The length of `args`. With 3 arguments and `num_default_args` 2, the defaults are taken from
	   args[0] and args[1]. */
	quenra_int num_args;
	quenra_signal_argument *args;
	/* So many of the first arguments give their default values; at most `num_args`. */
	quenra_int num_default_args;
	/* Not read. */
	quenra_variant *default_args;
} quenra_signal;

/* Describes an argument of a method for quenra_nativescript_set_method_argument_information. It is
   smaller than quenra_signal_argument, with no usage and no default value, so the two can't stand
   in for each other in a list. */
typedef struct quenra_method_arg {
	quenra_string name;
	quenra_variant_type type;
	quenra_int hint;
	quenra_string hint_string;
} quenra_method_arg;

/* What a language binding attaches to the engine's objects. The functions may be taken back until the library has ended; none of them is
 * called after that. */
typedef struct quenra_instance_binding_functions {
	/* Returns the object's binding. The only one that must be there. */
	void *(*alloc_instance_binding_data)(void *data, const void *type_tag, quenra_object *object);
	/* Frees what `alloc_instance_binding_data` returned for one object, which comes back as
	   `binding`. `data` is the record's own pointer and outlives the single bindings. */
	void (*free_instance_binding_data)(void *data, void *binding);
	/* This function and the next get the binding but not `data`. What they need of the latter has
	   to be reachable from the binding. */
	void (*refcount_incremented_instance_binding)(void *binding, quenra_object *object);
	/* Whether the object may go as far as this binding is concerned. */
	quenra_bool (*refcount_decremented_instance_binding)(void *binding, quenra_object *object);
	/* The library's own pointer, shared by all bindings of this registration. `free_func` below
	   receives it when the registration ends, not when an object goes. */
	void *data;
	void (*free_func)(void *data);
} quenra_instance_binding_functions;

/* The functions take the `handle` that "nativescript_init" was given; it says for which library
   the class is registered. Register the class first, then its methods, properties and signals,
   which find it by `class_name`. */
typedef struct quenra_ext_nativescript_api_1_0 {
	quenra_api_header header;
	/* `create` and `destroy` are passed by value, so the records may be local variables; what
	   their `method_data` points to must last until `free_func` is called. */
	void (*quenra_nativescript_register_class)(
			void *handle, const char *name, const char *base, quenra_instance_create_func create, quenra_instance_destroy_func destroy);
	void (*quenra_nativescript_register_tool_class)(
			void *handle, const char *name, const char *base, quenra_instance_create_func create, quenra_instance_destroy_func destroy);
	void (*quenra_nativescript_register_method)(
			void *handle, const char *class_name, const char *name, quenra_method_attributes attributes, quenra_instance_method method);
	/* `attributes` comes by pointer, unlike in the function above, while setter and getter come by
	   value. Both functions must be given, even for a property that isn't meant to be written. */
	void (*quenra_nativescript_register_property)(void *handle, const char *class_name, const char *path,
			quenra_property_attributes *attributes, quenra_property_set_func setter, quenra_property_get_func getter);
	/* The signal and the list behind its `args` are described by pointers. Build both on the
	   stack, register, then destroy the strings and variants in them. */
	void (*quenra_nativescript_register_signal)(void *handle, const char *class_name, const quenra_signal *signal);
	/* Null for an object without an instance of this module's native scripts. */
	void *(*quenra_nativescript_get_userdata)(quenra_object *object);
} quenra_ext_nativescript_api_1_0;

/* Reached from the 1.0 table's `header.next`. What it adds to a class refers to things by name, so
   call it after the class and its methods, properties and signals have been registered. */
typedef struct quenra_ext_nativescript_api_1_1 {
	quenra_api_header header;
	void (*quenra_nativescript_set_method_argument_information)(
			void *handle, const char *class_name, const char *method_name, quenra_int num_args, const quenra_method_arg *args);
	/* The text is passed as a block and stays the caller's, who destroys it after the call. So it
	   is with the three functions below. */
	void (*quenra_nativescript_set_class_documentation)(void *handle, const char *class_name, quenra_string documentation);
	void (*quenra_nativescript_set_method_documentation)(
			void *handle, const char *class_name, const char *method_name, quenra_string documentation);
	void (*quenra_nativescript_set_property_documentation)(
			void *handle, const char *class_name, const char *path, quenra_string documentation);
	void (*quenra_nativescript_set_signal_documentation)(
			void *handle, const char *class_name, const char *signal_name, quenra_string documentation);
	/* Tags are the library's own pointers. These belong to an engine class and what a binding index stands for. */
	void (*quenra_nativescript_set_global_type_tag)(quenra_int idx, const char *class_name, const void *type_tag);
	/* Returns what the function above has stored for the same index and class. An index separates
	   language bindings from each other, so each has its own tag for one engine class. */
	const void *(*quenra_nativescript_get_global_type_tag)(quenra_int idx, const char *class_name);
	/* For a script class of a library, which is why it wants the handle and no index.
	   quenra_nativescript_get_type_tag reads the tag from an object; a binding compares it with
	   its own pointers before it casts the object's user data. */
	void (*quenra_nativescript_set_type_tag)(void *handle, const char *class_name, const void *type_tag);
	const void *(*quenra_nativescript_get_type_tag)(const quenra_object *object);
	/* Returns the binding index. */
	quenra_int (*quenra_nativescript_register_instance_binding_data_functions)(quenra_instance_binding_functions functions);
	/* Ends what registering began; `idx` is the index that was returned then. Don't use the index
	   afterwards. */
	void (*quenra_nativescript_unregister_instance_binding_data_functions)(quenra_int idx);
	/* Ties the parts together: `idx` picks the functions, `object` the object, and the result is
	   the binding that `alloc_instance_binding_data` made for it. It belongs to the registration
	   and is freed by its functions, not by the caller. */
	void *(*quenra_nativescript_get_instance_binding_data)(quenra_int idx, quenra_object *object);
	/* Any thread may call it. */
	void (*quenra_nativescript_profiling_add_data)(const char *signature, uint64_t time);
} quenra_ext_nativescript_api_1_1;

/* Script languages.
 *
 * The description is copied; the texts and lists that it points to must stay as long as the player runs. Lists of texts end in a
 * null. `data` is what `init` returned. Functions that are not called required may be null. */

typedef struct quenra_pluginscript_script_manifest {
	/* The script's data. All else goes over to the player. */
	void *data;
	/* Returned inside the manifest and thereby given away, so it must be a constructed name, and
	   the library doesn't destroy it. Every block in this struct has to hold a value, an empty one
	   if need be, as the player destroys them all. */
	quenra_string_name name;
	quenra_bool is_tool;
	/* An engine class or the path of a script; empty for none. */
	quenra_string_name base;
	/* Name to line. */
	quenra_dictionary member_lines;
	/* Dictionaries with "name", "args", "default_args", "return" and "flags"; methods may have "rpc_mode". */
	quenra_array methods;
	/* Like `methods`, an array of dictionaries; empty, but constructed, for a script without
	   signals. */
	quenra_array signals;
	/* Dictionaries with "type", "name", "class_name", "hint", "hint_string", "usage", "default_value" and "rset_mode". */
	quenra_array properties;
} quenra_pluginscript_script_manifest;

typedef struct quenra_pluginscript_instance_desc {
	/* Required down to `notification`. Returns the instance's data; null for a failure, and then `finish` gets that null. */
	void *(*init)(void *script_data, quenra_object *owner);
	/* Gets what `init` returned, which may be null after a failure, so test for that before
	   freeing anything. */
	void (*finish)(void *instance_data);
	/* Both tell whether there is such a property. */
	quenra_bool (*set_prop)(void *instance_data, const quenra_string *name, const quenra_variant *value);
	quenra_bool (*get_prop)(void *instance_data, const quenra_string *name, quenra_variant *r_value);
	/* The instance's answer to a call by name. The list of pointers and the variants behind it are
	   lent. Fill in `r_error`: QUENRA_CALL_ERROR_INVALID_METHOD for a name that the script doesn't
	   have, QUENRA_CALL_OK for success. A variant has to be returned in either case, a nil after a
	   failure. */
	quenra_variant (*call_method)(void *instance_data, const quenra_string_name *method, const quenra_variant **args, quenra_int argc,
			quenra_variant_call_error *r_error);
	void (*notification)(void *instance_data, quenra_int notification);
	/* Never called: the manifest has the modes. */
	void (*get_rpc_mode)(void);
	void (*get_rset_mode)(void);
	/* Tells the language that one more holds the owner. It goes with the next function, so give
	   either both or neither. */
	void (*refcount_incremented)(void *instance_data);
	/* Whether the owner may go. */
	quenra_bool (*refcount_decremented)(void *instance_data);
} quenra_pluginscript_instance_desc;

typedef struct quenra_pluginscript_script_desc {
	/* Both required. */
	quenra_pluginscript_script_manifest (*init)(void *data, const quenra_string *path, const quenra_string *source, quenra_error *r_error);
	/* Instances may be left when the source is compiled anew while they live. */
	void (*finish)(void *script_data);
	/* Part of the struct itself and not a pointer, so it is copied with the description and may be
	   built in a local variable. */
	quenra_pluginscript_instance_desc instance_desc;
} quenra_pluginscript_script_desc;

typedef struct quenra_pluginscript_profiling_data {
	/* Goes over to the player. */
	quenra_string_name signature;
	/* `self_time` leaves out the time in functions that were called from this one, `total_time`
	   includes it: the former is at most as large as the latter. All of these are 32-bit numbers. */
	quenra_int call_count;
	quenra_int total_time;
	quenra_int self_time;
} quenra_pluginscript_profiling_data;

typedef struct quenra_pluginscript_language_desc {
	/* Required down to `finish`. */
	const char *name;
	const char *type;
	/* Of the files that hold scripts, without a dot. */
	const char *extension;
	/* A list of texts with a null at its end, since there is no count: for a single extension it
	   has two entries, the text and the null. The lists of words and delimiters below have the
	   same form. */
	const char *const *recognized_extensions;
	/* Returns the language's own state. The player passes it as `data` to the functions below, so
	   the language needs no global variables. */
	void *(*init)(void);
	/* The counterpart of `init`: the state is let go here and must not be used afterwards. */
	void (*finish)(void *data);
	const char *const *reserved_words;
	const char *const *comment_delimiters;
	const char *const *string_delimiters;
	quenra_bool has_named_classes;
	quenra_bool supports_builtin_mode;
	/* The two names are lent; the returned string goes over to the player. */
	quenra_string (*get_template_source_code)(void *data, const quenra_string *class_name, const quenra_string *base_class_name);
	/* The return value says whether the script is in order; `r_line`, `r_column` and `r_error`
	   describe the first fault otherwise. They belong to the caller and hold constructed values,
	   so change the string and don't overwrite its bytes. */
	quenra_bool (*validate)(void *data, const quenra_string *script, quenra_int *r_line, quenra_int *r_column, quenra_string *r_error,
			const quenra_string *path, quenra_pool_string_array *r_functions);
	quenra_int (*find_function)(void *data, const quenra_string *function, const quenra_string *code);
	quenra_string (*make_function)(
			void *data, const quenra_string *class_name, const quenra_string *name, const quenra_pool_string_array *args);
	/* The answers leave by the three `r_` parameters, while the returned code says only whether
	   completion worked. */
	quenra_error (*complete_code)(void *data, const quenra_string *code, const quenra_string *path, quenra_object *owner,
			quenra_array *r_options, quenra_bool *r_force, quenra_string *r_call_hint);
	/* `code` goes in and comes out: it isn't const and is to be changed in place, between the two
	   lines that are given. */
	void (*auto_indent_code)(void *data, quenra_string *code, quenra_int from_line, quenra_int to_line);
	/* Required. */
	void (*add_global_constant)(void *data, const quenra_string *name, const quenra_variant *value);
	quenra_string (*debug_get_error)(void *data);
	quenra_int (*debug_get_stack_level_count)(void *data);
	/* `level` counts the frames of the call stack from 0 and stays below what
	   `debug_get_stack_level_count` returned. */
	quenra_int (*debug_get_stack_level_line)(void *data, quenra_int level);
	quenra_string (*debug_get_stack_level_function)(void *data, quenra_int level);
	quenra_string (*debug_get_stack_level_source)(void *data, quenra_int level);
	/* Names and values are two lists side by side: entry 2 of `r_names` belongs to entry 2 of
	   `r_values`, so add to both or to neither. `max_subitems` and `max_depth` are there to keep
	   large or nested values short. */
	void (*debug_get_stack_level_locals)(void *data, quenra_int level, quenra_pool_string_array *r_names, quenra_array *r_values,
			quenra_int max_subitems, quenra_int max_depth);
	void (*debug_get_stack_level_members)(void *data, quenra_int level, quenra_pool_string_array *r_names, quenra_array *r_values,
			quenra_int max_subitems, quenra_int max_depth);
	void (*debug_get_globals)(
			void *data, quenra_pool_string_array *r_names, quenra_array *r_values, quenra_int max_subitems, quenra_int max_depth);
	quenra_string (*debug_parse_stack_level_expression)(
			void *data, quenra_int level, const quenra_string *expression, quenra_int max_subitems, quenra_int max_depth);
	void (*get_public_functions)(void *data, quenra_array *r_functions);
	void (*get_public_constants)(void *data, quenra_dictionary *r_constants);
	void (*profiling_start)(void *data);
	void (*profiling_stop)(void *data);
	/* Both return how many records they wrote. */
	quenra_int (*profiling_get_accumulated_data)(void *data, quenra_pluginscript_profiling_data *r_info, quenra_int capacity);
	/* Like the function above, but for one frame. `capacity` is the number of records that fit
	   into `r_info`: write no more than that, and return the number that was written, not the
	   number that there would have been. */
	quenra_int (*profiling_get_frame_data)(void *data, quenra_pluginscript_profiling_data *r_info, quenra_int capacity);
	void (*profiling_frame)(void *data);
	/* The scripts' own functions, embedded by value: registering a language hands over everything
	   in one struct. */
	quenra_pluginscript_script_desc script_desc;
} quenra_pluginscript_language_desc;

typedef struct quenra_ext_pluginscript_api_1_0 {
	quenra_api_header header;
	/* The struct may be a local variable, but its texts and lists may not. Set the members that
	   you don't provide to null, as a forgotten one would hold a random address. */
	void (*quenra_pluginscript_register_language)(const quenra_pluginscript_language_desc *desc);
} quenra_ext_pluginscript_api_1_0;

/* Does nothing and returns null and false. */
typedef struct quenra_ext_type3_api_1_1 {
	/* The table holds the place of its kind: QUENRA_EXT_TYPE3 is 3, so it stands at index 2 of
	   `extensions`, and the kinds after it keep theirs. */
	quenra_api_header header;
	void *(*quenra_type3_0)(void);
	void *(*quenra_type3_1)(void);
	void *(*quenra_type3_2)(void);
	quenra_bool (*quenra_type3_3)(void);
} quenra_ext_type3_api_1_1;

/* Headsets. The player keeps the pointer to the record, which must stay; it reads no further than `version` goes. */

typedef struct quenra_arvr_interface {
	/* States how far the record is filled in, so it must match the functions that are really
	   there. With 1.0 the members after `process` aren't read; with 1.1 those up to
	   `get_camera_feed_id` are, and must hold addresses. */
	quenra_api_version version;
	/* Returns `data`. */
	void *(*construct)(quenra_object *object);
	/* Gets the pointer that `construct` returned and frees it; `data` isn't valid in any function
	   after that. */
	void (*destruct)(void *data);
	/* Makes a new string for each call: it goes over to the player, so don't return a block that
	   is kept in `data` without copying it. */
	quenra_string (*get_name)(const void *data);
	quenra_int (*get_capabilities)(const void *data);
	quenra_bool (*get_anchor_detection_is_enabled)(const void *data);
	void (*set_anchor_detection_is_enabled)(void *data, quenra_bool enabled);
	quenra_bool (*is_stereo)(const void *data);
	quenra_bool (*is_initialized)(const void *data);
	/* Switches the headset on and says whether that worked; `is_initialized` must agree with it
	   afterwards. Keep this apart from `construct`, which only makes the data: a headset may be
	   switched on and off many times in between. */
	quenra_bool (*initialize)(void *data);
	void (*uninitialize)(void *data);
	quenra_vector2 (*get_render_targetsize)(const void *data);
	/* Called for each eye, with the number in `eye`. `camera_transform` is lent, and the result is
	   a new block by value. */
	quenra_transform (*get_transform_for_eye)(void *data, quenra_int eye, quenra_transform *camera_transform);
	/* 16 numbers, column by column. */
	void (*get_projection_for_eye)(
			void *data, quenra_real *r_projection, quenra_int eye, quenra_real aspect, quenra_real z_near, quenra_real z_far);
	/* The picture for this eye is ready in `render_target`. Its texture is found with
	   quenra_arvr_get_texture_id, or the picture can be drawn on the screen with quenra_arvr_blit. */
	void (*commit_for_eye)(void *data, quenra_int eye, quenra_rid *render_target, quenra_rect2 *screen_rect);
	void (*process)(void *data);
	/* From 1.1 on. */
	uint32_t (*get_external_texture_for_eye)(void *data, quenra_int eye);
	void (*notification)(void *data, quenra_int what);
	quenra_int (*get_camera_feed_id)(void *data);
	/* From 1.2 on. */
	uint32_t (*get_external_depth_for_eye)(void *data, quenra_int eye);
} quenra_arvr_interface;

/* The chain for headsets begins at 1.1, so there is no 1.0 table to look for. */
typedef struct quenra_ext_arvr_api_1_1 {
	quenra_api_header header;
	/* Keeps the pointer, so the record has to be a static variable or something that lives as
	   long. A local one would be gone when the calling function returns. */
	void (*quenra_arvr_register_interface)(const quenra_arvr_interface *interface);
	quenra_real (*quenra_arvr_get_worldscale)(void);
	quenra_transform (*quenra_arvr_get_reference_frame)(void);
	void (*quenra_arvr_blit)(quenra_int eye, quenra_rid *render_target, quenra_rect2 *screen_rect);
	uint32_t (*quenra_arvr_get_texture_id)(quenra_rid *render_target);
	/* Hands: 1 left, 2 right. Returns the controller's id, 0 for a failure. */
	quenra_int (*quenra_arvr_add_controller)(
			const char *device_name, quenra_int hand, quenra_bool tracks_orientation, quenra_bool tracks_position);
	/* `controller_id` is what quenra_arvr_add_controller returned. As 0 stands for a failure
	   there, don't pass it on as an id. Ids of trackers are handed out by a function of their own
	   and belong to the tracker functions. */
	void (*quenra_arvr_remove_controller)(quenra_int controller_id);
	void (*quenra_arvr_set_controller_transform)(
			quenra_int controller_id, quenra_transform *transform, quenra_bool tracks_orientation, quenra_bool tracks_position);
	void (*quenra_arvr_set_controller_button)(quenra_int controller_id, quenra_int button, quenra_bool is_pressed);
	/* `can_be_negative` tells a stick, which goes both ways from its rest, from a trigger, which
	   goes only one way. */
	void (*quenra_arvr_set_controller_axis)(quenra_int controller_id, quenra_int axis, quenra_real value, quenra_bool can_be_negative);
	quenra_real (*quenra_arvr_get_controller_rumble)(quenra_int controller_id);
	/* Returns the tracker's id, 0 for a failure. */
	quenra_int (*quenra_arvr_add_tracker)(
			const char *device_name, const char *device_kind, quenra_bool tracks_orientation, quenra_bool tracks_position);
	void (*quenra_arvr_remove_tracker)(quenra_int tracker_id);
	void (*quenra_arvr_set_tracker_transform)(
			quenra_int tracker_id, quenra_transform *transform, quenra_bool tracks_orientation, quenra_bool tracks_position);
	/* The longer names each take all that the shorter one takes and add to the end: first the two
	   velocities, then `press`, then `tracking_type`. C has no default arguments, so each step is
	   a function of its own. */
	void (*quenra_arvr_set_tracker_transform_with_velocity)(quenra_int tracker_id, quenra_transform *transform,
			quenra_vector3 *angular_velocity, quenra_vector3 *linear_velocity, quenra_bool tracks_orientation, quenra_bool tracks_position);
	void (*quenra_arvr_set_tracker_transform_with_velocity_with_press)(quenra_int tracker_id, quenra_transform *transform,
			quenra_vector3 *angular_velocity, quenra_vector3 *linear_velocity, quenra_bool tracks_orientation, quenra_bool tracks_position,
			quenra_real press);
	void (*quenra_arvr_set_tracker_transform_with_velocity_with_press_with_tracktype)(quenra_int tracker_id, quenra_transform *transform,
			quenra_vector3 *angular_velocity, quenra_vector3 *linear_velocity, quenra_bool tracks_orientation, quenra_bool tracks_position,
			quenra_real press, quenra_int tracking_type);
} quenra_ext_arvr_api_1_1;

/* The link after 1.1; compare the version before you use it. */
typedef struct quenra_ext_arvr_api_1_2 {
	quenra_api_header header;
	/* Gives the record to an object that exists already, whereas quenra_arvr_register_interface
	   takes no object. The record must stay here as well. */
	void (*quenra_arvr_set_interface)(quenra_object *object, const quenra_arvr_interface *interface);
	uint32_t (*quenra_arvr_get_depth_texture_id)(quenra_rid *render_target);
} quenra_ext_arvr_api_1_2;

/* Video decoders. The player keeps the pointer to the record, which must stay. Times are seconds. */

typedef struct quenra_videodecoder_interface {
	/* Neither is read. */
	quenra_api_version version;
	void *next;
	/* Returns the data of one playback. */
	void *(*constructor)(quenra_object *playback);
	/* Ends one playback and gets the data that `constructor` returned for it. Several may exist at
	   once, so nothing that belongs to a single film should lie in static variables. */
	void (*destructor)(void *data);
	const char *(*get_plugin_name)(void);
	/* In lower case. */
	const char **(*get_supported_extensions)(quenra_int *r_count);
	/* `file` is what quenra_videodecoder_read_file takes. */
	quenra_bool (*open_file)(void *data, void *file);
	/* In seconds, and so are the position and the argument of `seek`: a minute and a half is 90. */
	quenra_real (*get_length)(const void *data);
	quenra_real (*get_playback_position)(const void *data);
	void (*seek)(void *data, quenra_real time);
	void (*set_audio_track)(void *data, quenra_int track);
	/* `delta` is the time since the last call. Decoding should keep up with it, so that
	   `get_video_frame` and the position match the time that has passed. */
	void (*update)(void *data, quenra_real delta);
	/* 4 bytes a pixel: red, green, blue, alpha. Stays the library's; null at the end. */
	quenra_pool_byte_array *(*get_video_frame)(void *data);
	/* Returns how many frames it wrote, each of `get_channels` numbers. */
	quenra_int (*get_audio_frame)(void *data, quenra_real *r_frames, quenra_int max_frames);
	/* Decides how much `get_audio_frame` may write: its `max_frames` counts frames, not numbers.
	   For 512 frames of 2 channels, `r_frames` takes 1024 floats. */
	quenra_int (*get_channels)(const void *data);
	quenra_int (*get_mix_rate)(const void *data);
	/* The size in pixels that goes with the bytes of `get_video_frame`: at 640 by 360 the array
	   must have 640 * 360 * 4 = 921600 of them. */
	quenra_vector2 (*get_texture_size)(const void *data);
} quenra_videodecoder_interface;

/* `file` in these functions is the pointer that `open_file` received. It is opaque to the library
   and can be used with these two functions only, not with those of C. */
typedef struct quenra_ext_videodecoder_api_0_1 {
	quenra_api_header header;
	/* Returns how many bytes it read. */
	quenra_int (*quenra_videodecoder_read_file)(void *file, uint8_t *r_buffer, quenra_int size);
	/* `whence` as for fseek; returns the new position, -1 outside the file. */
	int64_t (*quenra_videodecoder_seek_file)(void *file, int64_t offset, quenra_int whence);
	/* Keeps the pointer, so use a static record. The extensions that it serves are asked for
	   through `get_supported_extensions`. */
	void (*quenra_videodecoder_add_decoder)(const quenra_videodecoder_interface *interface);
} quenra_ext_videodecoder_api_0_1;

/* Network peers. The player keeps the pointer to the record, which must stay. `version` is not read; every function gets `data`. */

typedef struct quenra_net_stream_peer_interface {
	quenra_api_version version;
	/* Passed back as the first argument of each function. These records have no function that
	   makes data, so `data` has to be set before the record is attached, and each connection needs
	   a record of its own. */
	void *data;
	/* Wants exactly `bytes` bytes, so it waits or fails when fewer are there. The partial form
	   below may deliver fewer and tells through `r_received` how many: asked for 100 when 40 have
	   come, it reports 40. */
	quenra_error (*get_data)(void *data, uint8_t *r_buffer, quenra_int bytes);
	quenra_error (*get_partial_data)(void *data, uint8_t *r_buffer, quenra_int bytes, quenra_int *r_received);
	quenra_error (*put_data)(void *data, const uint8_t *buffer, quenra_int bytes);
	/* May take fewer bytes than it was given and then sets `r_sent`; the caller sends the rest
	   later. Returning success without setting the number would leave the caller with a random
	   one. */
	quenra_error (*put_partial_data)(void *data, const uint8_t *buffer, quenra_int bytes, quenra_int *r_sent);
	quenra_int (*get_available_bytes)(const void *data);
} quenra_net_stream_peer_interface;

typedef struct quenra_net_packet_peer_interface {
	quenra_api_version version;
	void *data;
	/* The packet's bytes stay the library's, until the next call. */
	quenra_error (*get_packet)(void *data, const uint8_t **r_buffer, quenra_int *r_size);
	/* `buffer` belongs to the player and is lent for the call. Copy the bytes when they are sent
	   later. */
	quenra_error (*put_packet)(void *data, const uint8_t *buffer, quenra_int size);
	quenra_int (*get_available_packet_count)(const void *data);
	quenra_int (*get_max_packet_size)(const void *data);
} quenra_net_packet_peer_interface;

/* Begins with the four packet functions of quenra_net_packet_peer_interface, but is a type apart
   and is attached by its own function. The bytes from `get_packet` follow the same rule as there. */
typedef struct quenra_net_multiplayer_peer_interface {
	quenra_api_version version;
	void *data;
	quenra_error (*get_packet)(void *data, const uint8_t **r_buffer, quenra_int *r_size);
	quenra_error (*put_packet)(void *data, const uint8_t *buffer, quenra_int size);
	quenra_int (*get_available_packet_count)(const void *data);
	quenra_int (*get_max_packet_size)(const void *data);
	void (*set_transfer_mode)(void *data, quenra_int mode);
	quenra_int (*get_transfer_mode)(const void *data);
	/* A setting and not a part of the packet: it is made before `put_packet`, which has no
	   parameter for the receiver. So the record's data has to remember it. */
	void (*set_target_peer)(void *data, quenra_int peer);
	quenra_int (*get_packet_peer)(const void *data);
	quenra_bool (*is_server)(const void *data);
	/* Where the network gets its turn: receive here what has arrived, so that the count of packets
	   is up to date afterwards. It returns nothing, so a broken connection shows in
	   `get_connection_status`. */
	void (*poll)(void *data);
	quenra_int (*get_unique_id)(const void *data);
	void (*set_refuse_new_connections)(void *data, quenra_bool enable);
	quenra_bool (*is_refusing_new_connections)(const void *data);
	quenra_int (*get_connection_status)(const void *data);
} quenra_net_multiplayer_peer_interface;

/* The record for a single channel. Its first functions are again those for packets; the rest
   mirrors the properties of a WebRTC data channel, most of which are fixed when the channel is
   made. */
typedef struct quenra_net_webrtc_data_channel {
	quenra_api_version version;
	void *data;
	quenra_error (*get_packet)(void *data, const uint8_t **r_buffer, quenra_int *r_size);
	quenra_error (*put_packet)(void *data, const uint8_t *buffer, quenra_int size);
	quenra_int (*get_available_packet_count)(const void *data);
	quenra_int (*get_max_packet_size)(const void *data);
	void (*set_write_mode)(void *data, quenra_int mode);
	quenra_int (*get_write_mode)(const void *data);
	/* Speaks of the packet that was fetched last: WebRTC marks a message as text or binary, and
	   the bytes alone don't tell. */
	quenra_bool (*was_string_packet)(const void *data);
	quenra_int (*get_ready_state)(const void *data);
	/* Plain C text that remains the library's, as the player has no way to free it. Return
	   something that lives on, such as a text held in `data`, and no local buffer. */
	const char *(*get_label)(const void *data);
	quenra_bool (*is_ordered)(const void *data);
	quenra_int (*get_id)(const void *data);
	quenra_int (*get_max_packet_life_time)(const void *data);
	quenra_int (*get_max_retransmits)(const void *data);
	const char *(*get_protocol)(const void *data);
	quenra_bool (*is_negotiated)(const void *data);
	/* Returns an error code, while the function of the same name for multiplayer peers returns
	   nothing. */
	quenra_error (*poll)(void *data);
	void (*close)(void *data);
} quenra_net_webrtc_data_channel;

/* Texts are UTF-8. */
typedef struct quenra_net_webrtc_peer_connection {
	quenra_api_version version;
	void *data;
	quenra_int (*get_connection_state)(const void *data);
	/* `configuration` is lent; read the settings out of it or make a copy. */
	quenra_error (*initialize)(void *data, const quenra_dictionary *configuration);
	/* Returns a new data channel object, or null. */
	quenra_object *(*create_data_channel)(void *data, const char *label, const quenra_dictionary *options);
	/* Only starts the work: the code says whether it could begin, and there is no parameter for
	   the offer. By the rules of WebRTC the finished description then goes to
	   `set_local_description` and, over some other way, to the other side, which takes it with
	   `set_remote_description`. */
	quenra_error (*create_offer)(void *data);
	/* Never called. */
	void (*reserved)(void);
	quenra_error (*set_remote_description)(void *data, const char *type, const char *sdp);
	quenra_error (*set_local_description)(void *data, const char *type, const char *sdp);
	/* A way by which the other side can be reached. `media` and `index` say which part of the
	   session description it belongs to, and `name` is the candidate's own text. Candidates may
	   come one after the other while the connection is being made. */
	quenra_error (*add_ice_candidate)(void *data, const char *media, quenra_int index, const char *name);
	quenra_error (*poll)(void *data);
	void (*close)(void *data);
} quenra_net_webrtc_peer_connection;

/* Not one connection but the supplier of them. It has no `data`, so what the functions need must
   be static in the library. */
typedef struct quenra_net_webrtc_library {
	quenra_api_version version;
	/* Another library takes this one's place. */
	void (*unregistered)(void);
	/* Gets an object that exists and has nothing behind it yet. The library makes its data and a
	   quenra_net_webrtc_peer_connection, and attaches the record with
	   quenra_net_set_webrtc_peer_connection; 0 means that this worked. */
	quenra_error (*create_peer_connection)(quenra_object *object);
} quenra_net_webrtc_library;

/* These take objects of either module. A null record takes the present one back. */
typedef struct quenra_ext_net_api_3_1 {
	/* The chain for networks starts at 3.1 and not at 1.0, so a search for a major of 1 would find
	   nothing. */
	quenra_api_header header;
	/* Attach the record to the object, and take it back with a null before you free the record or
	   its `data`: the player calls through the pointer for as long as it has it. */
	void (*quenra_net_set_stream_peer_interface)(quenra_object *object, const quenra_net_stream_peer_interface *interface);
	void (*quenra_net_set_packet_peer_interface)(quenra_object *object, const quenra_net_packet_peer_interface *interface);
	void (*quenra_net_set_multiplayer_peer_interface)(quenra_object *object, const quenra_net_multiplayer_peer_interface *interface);
} quenra_ext_net_api_3_1;

/* Adds WebRTC to the chain. The functions of 3.1 aren't repeated here, so keep both tables. */
typedef struct quenra_ext_net_api_3_2 {
	quenra_api_header header;
	/* One library at a time serves WebRTC. Registering a second one calls `unregistered` of the
	   first; look at the returned code before you count on being the one in use. */
	quenra_error (*quenra_net_set_webrtc_library)(const quenra_net_webrtc_library *library);
	void (*quenra_net_set_webrtc_peer_connection)(quenra_object *object, const quenra_net_webrtc_peer_connection *connection);
	/* For a channel that the library made itself, in `create_data_channel` or when the other side
	   opened one: create the object, attach this record, then hand the object over. */
	void (*quenra_net_set_webrtc_data_channel)(quenra_object *object, const quenra_net_webrtc_data_channel *channel);
} quenra_ext_net_api_3_2;

#ifdef __cplusplus
}
#endif

#endif
