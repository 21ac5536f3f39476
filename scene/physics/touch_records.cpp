#include "scene/physics/touch_records.h"

#include "core/engine/engine.h"
#include "core/object/class_db.h"
#include "scene/tree/leaving_node.h"

const TouchRecords::Words TouchRecords::BODIES = { &SceneStringNames::body_entered, &SceneStringNames::body_exited,
	&SceneStringNames::body_shape_entered, &SceneStringNames::body_shape_exited, &SceneStringNames::_body_enter_tree,
	&SceneStringNames::_body_exit_tree };
const TouchRecords::Words TouchRecords::AREAS = { &SceneStringNames::area_entered, &SceneStringNames::area_exited,
	&SceneStringNames::area_shape_entered, &SceneStringNames::area_shape_exited, &SceneStringNames::_area_enter_tree,
	&SceneStringNames::_area_exit_tree };

static const SceneStringNames &names() { return *SceneStringNames::get_singleton(); }

// Counts both kinds of frames: either may stand still while the other goes on.
static uint64_t get_frame() { return Engine::get_singleton()->get_physics_frames() + Engine::get_singleton()->get_idle_frames(); }

// Many handlers let a frame pass before they move what they hear of.
static bool was_just_told(const TouchRecords::Record &p_record) { return get_frame() - p_record.told_in_frame <= 6; }

// With a node above it, too: what it leaves it doesn't come back to.
static bool is_dying(const Node *p_node) {
	while (p_node && !Parting::is_dying(p_node)) {
		p_node = p_node->get_parent();
	}
	return p_node;
}

Node *TouchRecords::find_node(ObjectID p_id) { return Object::cast_to<Node>(ObjectDB::get_instance(p_id)); }

TouchRecords::Records::Element *TouchRecords::add(ObjectID p_id) {
	Records::Element *E = records.insert(p_id, Record());
	if (Node *node = find_node(p_id)) {
		E->value().in_tree = E->value().is_told = node->is_inside_tree();
		const Vector<Variant> binds = { p_id };
		node->connect(names().tree_entered, _node, names().*words.enter_tree, binds);
		node->connect(names().tree_exiting, _node, names().*words.exit_tree, binds);
	}
	return E;
}

void TouchRecords::forget_freed() {
	if (records.size() < _search_size) {
		return;
	}
	// Other engines tell it in the next step. Until then the record must stay, as it says which signals the area gets.
	constexpr uint64_t FRAMES_TO_WAIT = 600;
	for (Records::Element *E = records.front(); E;) {
		Records::Element *next = E->next();
		const Record &record = E->value();
		if (record.told_count > 0 && get_frame() - record.told_in_frame > FRAMES_TO_WAIT && !ObjectDB::get_instance(E->key())) {
			records.erase(E);
		}
		E = next;
	}
	_search_size = MAX(64, records.size() * 2);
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
	Record &record = E->value();
	const bool in_tree = record.in_tree;
	FAIL_IF(in_tree == p_enters);
	record.in_tree = p_enters;

	// The default 3D engine takes longest to tell where a thing is now: in the step after the next.
	constexpr int STEPS_TO_SETTLE = 3;
	// Two moves, or four when frames have passed: games take things out in the frame after they have moved them, and must hear of that.
	const int max_told = record.told_in_frame == get_frame() ? 4 : 8;
	const bool is_tossed = record.told_count >= max_told && was_just_told(record);
	if (p_enters ? record.is_told : is_tossed && !is_dying(node)) {
		record.steps_to_settle = STEPS_TO_SETTLE;
		_has_unsettled = true;
	} else {
		tell_tree_change(p_id, p_enters);
	}
}

LocalVector<ObjectID> TouchRecords::take_settled() {
	LocalVector<ObjectID> settled;
	if (std::exchange(_has_unsettled, false)) {
		for (auto &[id, record] : records) {
			if (record.steps_to_settle > 0 && --record.steps_to_settle == 0) {
				settled.push_back(id);
			}
			_has_unsettled |= record.steps_to_settle > 0;
		}
	}
	return settled;
}

bool TouchRecords::tell_tree_change(ObjectID p_id, bool p_enters) {
	Record &record = records.find(p_id)->value();
	record.is_told = p_enters;
	record.told_count = was_just_told(record) ? record.told_count + 1 : 1;
	record.told_in_frame = get_frame();
	// Handlers may change the record.
	const int told_count = record.told_count;
	const VSet<ShapePair> pairs = record.pairs;
	if (!tell(p_enters ? words.entered : words.exited, ObjectDB::get_instance(p_id))) {
		return false;
	}
	for (const ShapePair &pair : pairs) {
		const Records::Element *E = records.find(p_id);
		if (!E || E->value().told_count != told_count) {
			return true;
		}
		if (!tell_pair(p_enters ? words.shape_entered : words.shape_exited, p_id, pair)) {
			return false;
		}
	}
	return true;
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
