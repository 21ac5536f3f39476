#include "scene/physics/touch_records.h"

#include "core/object/class_db.h"
#include "scene/tree/node.h"

const TouchRecords::Words TouchRecords::BODIES = { &SceneStringNames::body_entered, &SceneStringNames::body_exited,
	&SceneStringNames::body_shape_entered, &SceneStringNames::body_shape_exited, &SceneStringNames::_body_enter_tree,
	&SceneStringNames::_body_exit_tree };
const TouchRecords::Words TouchRecords::AREAS = { &SceneStringNames::area_entered, &SceneStringNames::area_exited,
	&SceneStringNames::area_shape_entered, &SceneStringNames::area_shape_exited, &SceneStringNames::_area_enter_tree,
	&SceneStringNames::_area_exit_tree };

static const SceneStringNames &names() { return *SceneStringNames::get_singleton(); }

Node *TouchRecords::find_node(ObjectID p_id) { return Object::cast_to<Node>(ObjectDB::get_instance(p_id)); }

TouchRecords::Records::Element *TouchRecords::add(ObjectID p_id) {
	Records::Element *E = records.insert(p_id, Record());
	if (Node *node = find_node(p_id)) {
		E->value().in_tree = node->is_inside_tree();
		const Vector<Variant> binds = { p_id };
		node->connect(names().tree_entered, _node, names().*words.enter_tree, binds);
		node->connect(names().tree_exiting, _node, names().*words.exit_tree, binds);
	}
	return E;
}

void TouchRecords::unwatch(ObjectID p_id) {
	if (Node *node = find_node(p_id)) {
		node->disconnect(names().tree_entered, _node, names().*words.enter_tree);
		node->disconnect(names().tree_exiting, _node, names().*words.exit_tree);
	}
}

bool TouchRecords::tell(Name p_signal, Object *p_other) {
	const ObjectGuard guard(_node);
	_node->emit_signal(names().*p_signal, p_other);
	return bool(guard);
}

bool TouchRecords::tell_pair(Name p_signal, ObjectID p_id, const ShapePair &p_pair) {
	const ObjectGuard guard(_node);
	_node->emit_signal(names().*p_signal, p_id, ObjectDB::get_instance(p_id), p_pair.other_shape, p_pair.own_shape);
	return bool(guard);
}

void TouchRecords::follow(ObjectID p_id, bool p_enters) {
	const Node *node = find_node(p_id);
	FAIL_IF(!node);
	Records::Element *E = records.find(p_id);
	FAIL_IF(!E);
	const bool in_tree = E->value().in_tree;
	FAIL_IF(in_tree == p_enters);
	E->value().in_tree = p_enters;
	// Handlers may change the record.
	const VSet<ShapePair> pairs = E->value().pairs;
	if (!tell(p_enters ? words.entered : words.exited, ObjectDB::get_instance(p_id))) {
		return;
	}
	for (const ShapePair &pair : pairs) {
		E = records.find(p_id);
		if (!E || E->value().in_tree != p_enters) {
			return;
		}
		if (!tell_pair(p_enters ? words.shape_entered : words.shape_exited, p_id, pair)) {
			return;
		}
	}
}

Array TouchRecords::get_objects() const {
	Array objects;
	for (const auto &[id, record] : records) {
		if (Object *object = ObjectDB::get_instance(id)) {
			objects.push_back(object);
		}
	}
	return objects;
}

void TouchRecords::bind_signals(const StringName &p_owner, const String &p_word, const char *p_class) {
	const PropertyInfo other(Variant::OBJECT, p_word, PROPERTY_HINT_RESOURCE_TYPE, p_class);
	for (const char *event : { "_shape_entered", "_shape_exited" }) {
		ClassDB::add_signal(p_owner,
				MethodInfo(p_word + event, PropertyInfo(Variant::INT, p_word + "_id"), other, PropertyInfo(Variant::INT, p_word + "_shape"),
						PropertyInfo(Variant::INT, "local_shape")));
	}
	for (const char *event : { "_entered", "_exited" }) {
		ClassDB::add_signal(p_owner, MethodInfo(p_word + event, other));
	}
}
