/*
 * Hands the renderer's handle of a multimesh to the instance as its base, and publishes the
 * multimesh as a property.
 */
#include "scene/3d/drawing/multimesh_instance.h"

#include "core/object/class_db.h"

void MultiMeshInstance::set_multimesh(const Ref<MultiMesh> &p_multimesh) {
	// The last one lives until the instance shows another.
	const Ref<MultiMesh> last = multimesh;
	multimesh = p_multimesh;
	// Without a multimesh the empty RID clears the base, so that nothing is drawn.
	set_base(multimesh.is_valid() ? multimesh->get_rid() : RID());
}

void MultiMeshInstance::_bind_methods() {
	ClassDB::bind_method({ "set_multimesh", "multimesh" }, &MultiMeshInstance::set_multimesh);
	ClassDB::bind_method({ "get_multimesh" }, &MultiMeshInstance::get_multimesh);

	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "multimesh", PROPERTY_HINT_RESOURCE_TYPE, "MultiMesh"), "set_multimesh", "get_multimesh");
}
