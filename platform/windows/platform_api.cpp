/*
 * Keeps two singletons, one for Java and one for JavaScript, whose methods ignore their arguments
 * and return empty values. The register function makes them and gives them to the engine under the
 * names that scripts use. The unregister function frees them through the same two pointers, so it
 * has to come later, and once.
 */
#include "platform/windows/platform_api.h"

#include "core/engine/engine.h"
#include "core/object/class_db.h"
#include "core/object/reference.h"

class JNISingleton : public Object {
	OBJECT_CLASS(JNISingleton, Object);
};

class JavaClass : public Reference {
	OBJECT_CLASS(JavaClass, Reference);

public:
	// Any method name with any arguments counts as a successful call, so the caller sees a null
	// result and no error about an unknown method.
	Variant call(const StringName &p_method, const Variant **p_args, int p_argcount, Variant::CallError &r_error) override {
		r_error.error = Variant::CallError::CALL_OK;
		return Variant();
	}
};

class JavaClassWrapper : public Object {
	OBJECT_CLASS(JavaClassWrapper, Object);

protected:
	static void _bind_methods() { ClassDB::bind_method({ "wrap", "name" }, &JavaClassWrapper::wrap); }

public:
	// What comes back is a null reference, not an empty JavaClass.
	Ref<JavaClass> wrap(const String &p_name) { return Ref<JavaClass>(); }
};

class JavaScript : public Object {
	OBJECT_CLASS(JavaScript, Object);

protected:
	static void _bind_methods() { ClassDB::bind_method({ "eval", "code", "use_global_execution_context" }, &JavaScript::eval, false); }

public:
	Variant eval(const String &p_code, bool p_use_global_execution_context) { return Variant(); }
};

static JavaClassWrapper *java_class_wrapper = nullptr;
static JavaScript *java_script = nullptr;

void register_platform_api_singletons() {
	ClassDB::register_class<JNISingleton>();
	ClassDB::register_class<JavaClass>();
	ClassDB::register_class<JavaClassWrapper>();
	java_class_wrapper = memnew(JavaClassWrapper);
	Engine::get_singleton()->add_singleton({ "JavaClassWrapper", java_class_wrapper });

	ClassDB::register_virtual_class<JavaScript>();
	java_script = memnew(JavaScript);
	Engine::get_singleton()->add_singleton({ "JavaScript", java_script });
}

void unregister_platform_api_singletons() {
	memdelete(java_class_wrapper);
	memdelete(java_script);
}
