// The shapes of a collision object, in groups. The nodes that give it shapes own a group each, with one transform and one set of flags
// for all its shapes. The server keeps the shapes in one list; each shape knows its place in it.
//
// Ids grow by one from the greatest in use, so the id of the last group comes back when the group is gone.
#pragma once

#include "core/containers/local_vector.h"
#include "core/containers/map.h"
#include "core/object/class_db.h"

template <typename Server, typename ShapeClass, typename TransformClass>
class ShapeOwners {
	struct Entry {
		Ref<ShapeClass> shape;
		// The shape's place in the server's list. Grows within a group, with gaps where other groups have theirs.
		int index = 0;
	};
	struct Group {
		// Of the node that made it; the node may be gone.
		ObjectID owner = 0;
		TransformClass transform;
		LocalVector<Entry> shapes;
		bool is_disabled = false;
		bool is_one_way = false;
		float one_way_margin = 0;
	};

	const RID rid;
	const bool is_area;
	int total_subshapes = 0;
	Map<uint32_t, Group> shapes;

	void _remove_from_server(int p_index) {
		if (is_area) {
			Server::get_singleton()->area_remove_shape(rid, p_index);
		} else {
			Server::get_singleton()->body_remove_shape(rid, p_index);
		}
	}

	// The server closes the gaps that the removed shapes left.
	void _close_gaps(const int *p_removed, int p_count) {
		total_subshapes -= p_count;
		if (p_removed[0] == total_subshapes) {
			return;
		}
		for (auto &[id, group] : shapes) {
			for (Entry &entry : group.shapes) {
				entry.index -= int(std::lower_bound(p_removed, p_removed + p_count, entry.index) - p_removed);
			}
		}
	}

	void _send_one_way(const Group &p_group) {
		for (const Entry &entry : p_group.shapes) {
			Server::get_singleton()->body_set_shape_as_one_way_collision(rid, entry.index, p_group.is_one_way, p_group.one_way_margin);
		}
	}

public:
	ShapeOwners(const RID &p_rid, bool p_is_area) : rid(p_rid), is_area(p_is_area) {}

	bool empty() const { return shapes.empty(); }
	bool has(uint32_t p_owner) const { return shapes.has(p_owner); }

	uint32_t create(const Object *p_owner) {
		const uint32_t id = shapes.empty() ? 0 : shapes.back()->key() + 1;
		shapes[id].owner = p_owner ? p_owner->get_instance_id() : 0;
		return id;
	}

	void remove(uint32_t owner) {
		FAIL_IF(!shapes.has(owner));
		clear_shapes(owner);
		shapes.erase(owner);
	}

	// The ids, in ascending order.
	Array get_ids() const {
		Array ids;
		for (const auto &[id, group] : shapes) {
			ids.push_back(id);
		}
		return ids;
	}

	void set_transform(uint32_t p_owner, const TransformClass &p_transform) {
		FAIL_IF(!shapes.has(p_owner));
		Group &group = shapes[p_owner];
		group.transform = p_transform;
		for (const Entry &entry : group.shapes) {
			if (is_area) {
				Server::get_singleton()->area_set_shape_transform(rid, entry.index, p_transform);
			} else {
				Server::get_singleton()->body_set_shape_transform(rid, entry.index, p_transform);
			}
		}
	}
	TransformClass get_transform(uint32_t p_owner) const {
		FAIL_IF_V(!shapes.has(p_owner), TransformClass());
		return shapes[p_owner].transform;
	}

	// Null when it is gone.
	Object *get_owner(uint32_t p_owner) const {
		FAIL_IF_V(!shapes.has(p_owner), 0);
		return ObjectDB::get_instance(shapes[p_owner].owner);
	}

	void set_disabled(uint32_t p_owner, bool p_disabled) {
		FAIL_IF(!shapes.has(p_owner));
		Group &group = shapes[p_owner];
		group.is_disabled = p_disabled;
		for (const Entry &entry : group.shapes) {
			if (is_area) {
				Server::get_singleton()->area_set_shape_disabled(rid, entry.index, p_disabled);
			} else {
				Server::get_singleton()->body_set_shape_disabled(rid, entry.index, p_disabled);
			}
		}
	}
	bool is_disabled(uint32_t p_owner) const {
		FAIL_IF_V(!shapes.has(p_owner), false);
		return shapes[p_owner].is_disabled;
	}

	// For the shapes that are there; areas have no such thing.
	void set_one_way(uint32_t p_owner, bool p_enable) {
		if (!is_area) {
			FAIL_IF(!shapes.has(p_owner));
			shapes[p_owner].is_one_way = p_enable;
			_send_one_way(shapes[p_owner]);
		}
	}
	bool is_one_way(uint32_t p_owner) const {
		FAIL_IF_V(!shapes.has(p_owner), false);
		return shapes[p_owner].is_one_way;
	}
	void set_one_way_margin(uint32_t p_owner, float p_margin) {
		if (!is_area) {
			FAIL_IF(!shapes.has(p_owner));
			shapes[p_owner].one_way_margin = p_margin;
			_send_one_way(shapes[p_owner]);
		}
	}
	float get_one_way_margin(uint32_t p_owner) const {
		FAIL_IF_V(!shapes.has(p_owner), 0);
		return shapes[p_owner].one_way_margin;
	}

	void add_shape(uint32_t p_owner, const Ref<ShapeClass> &p_shape) {
		FAIL_IF(!shapes.has(p_owner));
		FAIL_IF(p_shape.is_null());
		Group &group = shapes[p_owner];
		if (is_area) {
			Server::get_singleton()->area_add_shape(rid, p_shape->get_rid(), group.transform, group.is_disabled);
		} else {
			Server::get_singleton()->body_add_shape(rid, p_shape->get_rid(), group.transform, group.is_disabled);
		}
		group.shapes.push_back({ p_shape, total_subshapes++ });
	}

	int get_shape_count(uint32_t p_owner) const {
		FAIL_IF_V(!shapes.has(p_owner), 0);
		return int(shapes[p_owner].shapes.size());
	}
	Ref<ShapeClass> get_shape(uint32_t p_owner, int p_shape) const {
		FAIL_IF_V(!shapes.has(p_owner), Ref<ShapeClass>());
		FAIL_INDEX_V(p_shape, shapes[p_owner].shapes.size(), Ref<ShapeClass>());
		return shapes[p_owner].shapes[p_shape].shape;
	}
	int get_shape_index(uint32_t p_owner, int p_shape) const {
		FAIL_IF_V(!shapes.has(p_owner), -1);
		FAIL_INDEX_V(p_shape, shapes[p_owner].shapes.size(), -1);
		return shapes[p_owner].shapes[p_shape].index;
	}

	void remove_shape(uint32_t p_owner, int p_shape) {
		FAIL_IF(!shapes.has(p_owner));
		FAIL_INDEX(p_shape, shapes[p_owner].shapes.size());
		Group &group = shapes[p_owner];
		const int index = group.shapes[p_shape].index;
		_remove_from_server(index);
		group.shapes.remove(p_shape);
		_close_gaps(&index, 1);
	}

	// From the back, and numbered anew only once: tile maps clear thousands.
	void clear_shapes(uint32_t p_owner) {
		FAIL_IF(!shapes.has(p_owner));
		Group &group = shapes[p_owner];
		if (group.shapes.empty()) {
			return;
		}
		LocalVector<int> removed;
		removed.reserve(group.shapes.size());
		for (const Entry &entry : group.shapes) {
			removed.push_back(entry.index);
		}
		for (uint32_t i = removed.size(); i-- > 0;) {
			_remove_from_server(removed[i]);
		}
		group.shapes.clear();
		_close_gaps(removed.ptr(), int(removed.size()));
	}

	// The group that has the shape at that place of the server's list.
	uint32_t find(int p_shape_index) const {
		FAIL_INDEX_V(p_shape_index, total_subshapes, 0);
		for (const auto &[id, group] : shapes) {
			for (const Entry &entry : group.shapes) {
				if (entry.index == p_shape_index) {
					return id;
				}
			}
		}
		return 0;
	}
};

// What collision objects of both dimensions show to scripts, in two runs: 2D has the one-way calls in between.
template <typename T>
void bind_shape_owner_settings() {
	ClassDB::bind_method({ "create_shape_owner", "owner" }, &T::create_shape_owner);
	ClassDB::bind_method({ "remove_shape_owner", "owner_id" }, &T::remove_shape_owner);
	ClassDB::bind_method({ "get_shape_owners" }, &T::get_shape_owners);
	ClassDB::bind_method({ "shape_owner_set_transform", "owner_id", "transform" }, &T::shape_owner_set_transform);
	ClassDB::bind_method({ "shape_owner_get_transform", "owner_id" }, &T::shape_owner_get_transform);
	ClassDB::bind_method({ "shape_owner_get_owner", "owner_id" }, &T::shape_owner_get_owner);
	ClassDB::bind_method({ "shape_owner_set_disabled", "owner_id", "disabled" }, &T::shape_owner_set_disabled);
	ClassDB::bind_method({ "is_shape_owner_disabled", "owner_id" }, &T::is_shape_owner_disabled);
}

template <typename T>
void bind_shape_owner_shapes() {
	ClassDB::bind_method({ "shape_owner_add_shape", "owner_id", "shape" }, &T::shape_owner_add_shape);
	ClassDB::bind_method({ "shape_owner_get_shape_count", "owner_id" }, &T::shape_owner_get_shape_count);
	ClassDB::bind_method({ "shape_owner_get_shape", "owner_id", "shape_id" }, &T::shape_owner_get_shape);
	ClassDB::bind_method({ "shape_owner_get_shape_index", "owner_id", "shape_id" }, &T::shape_owner_get_shape_index);
	ClassDB::bind_method({ "shape_owner_remove_shape", "owner_id", "shape_id" }, &T::shape_owner_remove_shape);
	ClassDB::bind_method({ "shape_owner_clear_shapes", "owner_id" }, &T::shape_owner_clear_shapes);
	ClassDB::bind_method({ "shape_find_owner", "shape_index" }, &T::shape_find_owner);
}
