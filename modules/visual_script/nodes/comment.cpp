/*
 * Gives the note an instance whose step does nothing, and binds its title, description and size as
 * properties.
 */
#include "modules/visual_script/nodes/comment.h"

class VisualScriptNodeInstanceComment : public VisualScriptNodeInstance {
public:
	// No input is read, no output written and no error set, whatever the start mode.
	int step(const Variant **, Variant **, StartMode, Variant *, Variant::CallError &, String &) override { return 0; }
};

VisualScriptNodeInstance *QNRVisualScriptComment::create_node_instance(VisualScriptInstance *p_instance) {
	return memnew(VisualScriptNodeInstanceComment);
}

void QNRVisualScriptComment::_bind_methods() {
	// The properties below find their accessors by these names, so a renamed method must be
	// renamed in both places.
	ClassDB::bind_method({ "set_title", "title" }, &QNRVisualScriptComment::set_title);
	ClassDB::bind_method({ "get_title" }, &QNRVisualScriptComment::get_title);
	ClassDB::bind_method({ "set_description", "description" }, &QNRVisualScriptComment::set_description);
	ClassDB::bind_method({ "get_description" }, &QNRVisualScriptComment::get_description);
	ClassDB::bind_method({ "set_size", "size" }, &QNRVisualScriptComment::set_size);
	ClassDB::bind_method({ "get_size" }, &QNRVisualScriptComment::get_size);
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "title"), "set_title", "get_title");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "description", PROPERTY_HINT_MULTILINE_TEXT), "set_description", "get_description");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "size"), "set_size", "get_size");
}
