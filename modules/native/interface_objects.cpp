// Objects, their methods, and what there is one of.
#include "core/containers/local_vector.h"
#include "core/engine/engine.h"
#include "core/object/class_record.h"
#include "core/object/global_constants.h"
#include "core/text/print_string.h"
#include "modules/native/interface.h"
#include "modules/native/native_module.h"
#include "modules/native/value_adapters.h"

static constexpr char NO_METHOD[] = "A library calls a method that it hasn't found.";

// The call with variants: the bind checks the arguments itself and describes a failure in error.
// p_object is passed on without the class check that call_with_pointers makes.
static quenra_variant call(quenra_method_bind *p_bind, quenra_object *p_object, const quenra_variant **p_args, quenra_int p_count,
		quenra_variant_call_error *r_error) {
	// r_error must be filled before FAIL_NULL_V, which leaves the function. The library still gets
	// a valid block, holding an empty Variant.
	if (unlikely(!p_bind)) {
		if (r_error) {
			*r_error = { Variant::CallError::CALL_ERROR_INVALID_METHOD, 0, 0 };
		}
		FAIL_NULL_V(p_bind, to_block(Variant()), NO_METHOD);
	}
	Variant::CallError error;
	// The BlockArguments object is a temporary that lives until the end of this statement, so the
	// arguments it provides stay valid for the whole call.
	Variant result = reinterpret_cast<MethodBind *>(p_bind)->call(
			reinterpret_cast<Object *>(p_object), BlockArguments(p_args, p_count), p_count, error);
	// Copied after every call, successful or not, so a library can test the error field each time.
	// Passing null for r_error is allowed.
	if (r_error) {
		*r_error = { error.error, error.argument, error.expected };
	}
	return to_block(std::move(result));
}

// How many bytes a pointer call reads and writes for a value of the type; 0 for what is no block.
static size_t get_block_size(Variant::Type p_type) {
	switch (p_type) {
		case Variant::BOOL:
		case Variant::INT:
		case Variant::REAL:
		case Variant::OBJECT: return 0;
		// NIL stands for a whole Variant here, not for the lack of a value, so all its bytes have
		// to be copied.
		case Variant::NIL: return sizeof(Variant);
		case Variant::VECTOR2: return sizeof(Vector2);
		case Variant::RECT2: return sizeof(Rect2);
		case Variant::VECTOR3: return sizeof(Vector3);
		case Variant::TRANSFORM2D: return sizeof(Transform2D);
		case Variant::PLANE: return sizeof(Plane);
		case Variant::QUAT: return sizeof(Quat);
		case Variant::AABB: return sizeof(AABB);
		case Variant::BASIS: return sizeof(Basis);
		case Variant::TRANSFORM: return sizeof(Transform);
		case Variant::COLOR: return sizeof(Color);
		// One pointer or number.
		default: return sizeof(void *);
	}
}

// Methods take their arguments where they lie, and blocks may lie anywhere.
static NEVER_INLINE void call_unaligned(const MethodBind *p_bind, Object *p_object, const void **p_args, void *r_result) {
	// Raw bytes with a Variant's alignment and room for a Transform. A larger type added to
	// get_block_size would be written past the end, so this size has to grow with it.
	struct alignas(Variant) Copy {
		uint8_t bytes[sizeof(Transform)];
	};
	const int count = p_bind->get_argument_count();
	LocalVector<Copy> copies;
	// One more than there are arguments: with two arguments, copies 0 and 1 hold them and copy 2
	// holds the result. The vector must not be resized after this, because arguments keeps
	// addresses inside it.
	copies.resize(count + 1);
	LocalVector<const void *> arguments;
	arguments.resize(count);
	for (int i = 0; i < count; ++i) {
		const size_t size = get_block_size(p_bind->get_argument_type(i));
		// memcpy returns its destination, so the aligned copy becomes the argument. The copy is
		// bitwise and Copy has no destructor: no reference is counted, and the value stays the
		// library's. Size 0 passes the original address on.
		arguments[i] = size ? memcpy(copies[i].bytes, p_args[i], size) : p_args[i];
	}
	// Index -1 asks for the type of the return value. A size of 0, for no return or for a plain
	// number or object, lets ptrcall write straight to r_result.
	const size_t result_size = p_bind->has_return() ? get_block_size(p_bind->get_argument_type(-1)) : 0;
	uint8_t *const result = copies[count].bytes;
	if (result_size) {
		// What lies at r_result goes in first, since the call may assign to a value that exists
		// already, and assigning over random bytes could release something that was never there.
		memcpy(result, r_result, result_size);
	}
	p_bind->ptrcall(p_object, arguments.ptr(), result_size ? result : r_result);
	if (result_size) {
		// Bitwise again: the value moves back to the library's memory, and nothing destroys the
		// copy that is left behind.
		memcpy(r_result, result, result_size);
	}
}

static void call_with_pointers(quenra_method_bind *p_bind, quenra_object *p_object, const void **p_args, void *r_result) {
	FAIL_NULL(p_bind, NO_METHOD);
	const MethodBind *const bind = reinterpret_cast<MethodBind *>(p_bind);
	Object *const object = reinterpret_cast<Object *>(p_object);
	// A mistake that is easily made, and would write into somebody else's memory.
	FAIL_IF(!object || !object->is_class_token(bind->get_instance_class_marker()),
			vformat("A library calls \"%s\" of the class \"%s\" on %s.", bind->get_name(), bind->get_instance_class(),
					object ? "an object of the class \"" + object->get_class() + "\"" : String("no object")));
	// Joins all the addresses with OR, so a low bit set in one of them shows in the sum. With an
	// alignment of 8, 0x1000 and 0x2004 give 0x3004, which leaves 4. A null r_result adds no bits,
	// and without arguments p_args isn't read.
	uintptr_t addresses = uintptr_t(r_result);
	for (int i = 0; i < bind->get_argument_count(); ++i) {
		addresses |= uintptr_t(p_args[i]);
	}
	// One test covers every address, as alignments are powers of two. A single misaligned number
	// is enough for the slower way, even though call_unaligned passes numbers on where they lie.
	if (likely(addresses % alignof(Variant) == 0)) {
		bind->ptrcall(object, p_args, r_result);
	} else {
		call_unaligned(bind, object, p_args, r_result);
	}
}

static void fill_methods(quenra_core_api_1_0 &r_core) {
	r_core.quenra_method_bind_get_method =
			from([](const char *p_class, const char *p_method) { return ClassDB::get_method(p_class, p_method); });
	r_core.quenra_method_bind_ptrcall = call_with_pointers;
	r_core.quenra_method_bind_call = call;
}

static void fill_classes(NativeInterface &r_interface) {
	// Null for an unknown class, and also for a class whose record has no creation_func.
	r_interface.core.quenra_get_class_constructor = [](const char *p_class) -> quenra_class_constructor {
		const ClassDB::ClassInfo *record = get_class_record(p_class);
		return record ? reinterpret_cast<quenra_class_constructor>(record->creation_func) : nullptr;
	};
	// The tag is the class marker, opaque to libraries. It is meant to be handed back to
	// quenra_object_cast_to, which makes the same is_class_token test as call_with_pointers.
	r_interface.core_1_2.quenra_get_class_tag = from([](const StringName &p_class) -> void * {
		const ClassDB::ClassInfo *record = get_class_record(p_class);
		return record ? record->class_marker : nullptr;
	});
	r_interface.core_1_2.quenra_object_cast_to = from([](const Object *p_object, void *p_tag) {
		// A null object or one of another class gives null. The const is cast away because the
		// library gets the same object back to work with.
		return p_object && p_object->is_class_token(static_cast<ClassMarker *>(p_tag)) ? const_cast<Object *>(p_object) : nullptr;
	});
}

static void fill_instances(NativeInterface &r_interface) {
	r_interface.core.quenra_object_destroy = from([](Object *p_object) { memdelete(p_object); });
	r_interface.core.quenra_global_get_singleton =
			from([](const char *p_name) { return Engine::get_singleton()->get_singleton_object(p_name); });
	r_interface.core_1_1.quenra_is_instance_valid = from([](const Object *p_object) { return ObjectDB::is_valid_instance(p_object); });
	r_interface.core_1_2.quenra_instance_from_id = from([](int p_id) { return ObjectDB::get_instance(ObjectID(int64_t(p_id))); });
}

static Dictionary get_global_constants() {
	// Built anew at each call. Of two constants with the same name, the later would replace the
	// earlier.
	Dictionary constants;
	for (int i = 0; i < GlobalConstants::get_global_constant_count(); ++i) {
		constants[GlobalConstants::get_global_constant_name(i)] = GlobalConstants::get_global_constant_value(i);
	}
	return constants;
}

static void fill_services(quenra_core_api_1_0 &r_core) {
	r_core.quenra_get_global_constants = from([] { return get_global_constants(); });
	// These three slots share one allocator: a block from quenra_alloc has to be resized and freed
	// through the other two, not through the library's own heap.
	r_core.quenra_alloc = from([](int p_bytes) { return Memory::alloc_static(p_bytes); });
	r_core.quenra_realloc = from([](void *p_block, int p_bytes) { return Memory::realloc_static(p_block, p_bytes); });
	r_core.quenra_free = from([](void *p_block) { Memory::free_static(p_block); });
	r_core.quenra_print_error = [](const char *p_text, const char *p_function, const char *p_file, quenra_int p_line) {
		// Libraries pass the text first, while err_print_error takes it after the function, file
		// and line.
		err_print_error(p_function, p_file, p_line, p_text, "", ERROR_TYPE_ERROR);
	};
	r_core.quenra_print_warning = [](const char *p_text, const char *p_function, const char *p_file, quenra_int p_line) {
		err_print_error(p_function, p_file, p_line, p_text, "", ERROR_TYPE_WARNING);
	};
	r_core.quenra_print = from([](const String &p_text) { print_line(p_text); });
}

// A slot holds a plain function pointer, so the lambda can't capture the twin. As a template
// parameter it is built into a separate function for each twin.
template <NativeTwin TWIN>
static void fill_call_types(quenra_core_api_1_0 &r_core) {
	r_core.quenra_register_native_call_type = [](const char *p_name, quenra_native_call_handler p_handler) {
		// Without a module for this twin the registration is dropped without a word.
		if (NativeModule *module = NativeModule::get(TWIN)) {
			module->register_call_type(p_name, p_handler);
		}
	};
}

void fill_objects(NativeInterface &r_interface, NativeTwin p_twin) {
	fill_methods(r_interface.core);
	fill_classes(r_interface);
	fill_instances(r_interface);
	fill_services(r_interface.core);
	// p_twin is known only at run time; the macro picks the instance of fill_call_types that fits
	// it.
	FILL_FOR_TWIN(fill_call_types, r_interface.core, p_twin);
}
