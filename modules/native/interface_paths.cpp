// Node paths, and the handles of what the servers keep.
#include "core/object/resource.h"
#include "core/text/node_path.h"
#include "modules/native/interface.h"
#include "modules/native/value_adapters.h"

static void fill_node_paths(quenra_core_api_1_0 &r_core) {
	// The types after the class choose which of its constructors the slot calls: here from text,
	// below from another path.
	r_core.quenra_node_path_new = construct<NodePath, const String &>;
	r_core.quenra_node_path_new_copy = construct<NodePath, const NodePath &>;
	r_core.quenra_node_path_destroy = destructor<NodePath>;
	r_core.quenra_node_path_as_string = to_text<NodePath>;
	// method<> takes a pointer to the member and suits methods whose arguments and result can be
	// passed on as they are. Where a result has to become a String first, a lambda does it.
	r_core.quenra_node_path_is_absolute = method<&NodePath::is_absolute>;
	r_core.quenra_node_path_get_name_count = method<&NodePath::get_name_count>;
	// The index goes to the path as it came; no range check is made here.
	r_core.quenra_node_path_get_name = from([](const NodePath &p_path, int p_index) { return String(p_path.get_name(p_index)); });
	r_core.quenra_node_path_get_subname_count = method<&NodePath::get_subname_count>;
	r_core.quenra_node_path_get_subname = from([](const NodePath &p_path, int p_index) { return String(p_path.get_subname(p_index)); });
	r_core.quenra_node_path_get_concatenated_subnames =
			from([](const NodePath &p_path) { return String(p_path.get_concatenated_subnames()); });
	r_core.quenra_node_path_is_empty = method<&NodePath::is_empty>;
	r_core.quenra_node_path_operator_equal = is_equal<NodePath>;
}

static void fill_rids(quenra_core_api_1_0 &r_core) {
	r_core.quenra_rid_new = construct<RID>;
	r_core.quenra_rid_get_id = method<&RID::get_id>;
	r_core.quenra_rid_new_with_resource = constructor([](Object *p_object) {
		// An object that is no Resource gives an empty RID rather than an error, so a library has
		// to test the handle it gets.
		const Resource *resource = Object::cast_to<Resource>(p_object);
		return resource ? resource->get_rid() : RID();
	});
	r_core.quenra_rid_operator_equal = is_equal<RID>;
	r_core.quenra_rid_operator_less = is_less<RID>;
}

void fill_paths(NativeInterface &r_interface) {
	fill_node_paths(r_interface.core);
	fill_rids(r_interface.core);
	// This slot belongs to the 1.1 table, so it is filled here and not in fill_node_paths, which
	// sees only the 1.0 table.
	r_interface.core_1_1.quenra_node_path_get_as_property_path = method<&NodePath::get_as_property_path>;
}
