/*
 * Keeps a graph of points that scripts can edit and finds the cheapest way through it with an A*
 * search. The graph owns its points; each connection is recorded twice, in the link tables of both
 * points and in `segments`, and the editing methods keep these in step. A path request looks up
 * both ends, `_search_route` leaves costs and `came_from` in the points, and `_get_path` walks
 * those back from the goal. While `search` is set, methods that would change the tables refuse to
 * run. `AStar2D` wraps a graph and passes itself as the searcher, so that its own cost methods are
 * asked.
 */
#include "core/algorithms/a_star.h"

#include "core/containers/local_vector.h"
#include "core/geometry/geometry.h"
#include "core/object/class_db.h"
#include "core/script/script_language.h"

// What one search shares with the cost methods. It lives on the stack of `_search_route`, and
// `search` points to it only while that runs; `_call_script_cost` also makes a temporary one when
// a cost is asked for outside a search.
struct AStar::Search {
	// The cost methods of the object's script, looked up once. Without a name there is none.
	StringName names[COST_METHOD_MAX];
	// The points whose ids the cost methods get.
	const Point *from = nullptr;
	const Point *to = nullptr;

	// Without a script the loop doesn't run and all names stay empty, which `_call_script_cost`
	// takes as a sign to fall back on the distance.
	explicit Search(const Object &p_searcher) {
		const ScriptInstance *script = p_searcher.get_script_instance();
		const StringName known[COST_METHOD_MAX] = { "_estimate_cost", "_compute_cost" };
		for (int i = 0; script && i < COST_METHOD_MAX; ++i) {
			names[i] = script->has_method(known[i]) ? known[i] : StringName();
		}
	}
};

// Returns whether the id is known; for an unknown id `r_point` becomes null rather than keeping
// its old value.
bool AStar::_find_point(int p_id, Point *&r_point) const {
	Point *const *point = points.getptr(p_id);
	r_point = point ? *point : nullptr;
	return point != nullptr;
}

// Returns false, with `r_cost` left unset, when the object has no script or the script lacks the
// method. Callers must then use the distance instead of reading `r_cost`.
bool AStar::_call_script_cost(const Object &p_searcher, CostMethod p_method, int p_from_id, int p_to_id, real_t &r_cost) const {
	ScriptInstance *script = p_searcher.get_script_instance();
	if (!script) {
		return false;
	}
	// During a search the names come from the lookup made at its start, so the script isn't asked
	// again for each step.
	const StringName name = search ? search->names[p_method] : Search(p_searcher).names[p_method];
	if (!name) {
		return false;
	}
	const Variant from_id = p_from_id, to_id = p_to_id;
	const Variant *args[] = { &from_id, &to_id };
	Variant::CallError error;
	r_cost = script->call(name, args, 2, error);
	return true;
}

real_t AStar::_get_distance(int p_from_id, int p_to_id) const {
	// `_search_route` sets these two points before it asks for a cost, so the usual call needs no
	// lookup in the table. A cost method may still ask about other ids, which are looked up below.
	if (search && search->from->id == p_from_id && search->to->id == p_to_id) {
		return search->from->position.distance_to(search->to->position);
	}
	Point *from = nullptr, *to = nullptr;
	const bool from_exists = _find_point(p_from_id, from), to_exists = _find_point(p_to_id, to);
	FAIL_IF_V(!from_exists, 0);
	FAIL_IF_V(!to_exists, 0);
	return from->position.distance_to(to->position);
}

real_t AStar::_estimate_cost(int p_from_id, int p_to_id) {
	real_t cost;
	return _call_script_cost(*this, ESTIMATE_COST, p_from_id, p_to_id, cost) ? cost : _get_distance(p_from_id, p_to_id);
}

real_t AStar::_compute_cost(int p_from_id, int p_to_id) {
	real_t cost;
	return _call_script_cost(*this, COMPUTE_COST, p_from_id, p_to_id, cost) ? cost : _get_distance(p_from_id, p_to_id);
}

// The table holds bare pointers, so the points must be deleted here.
AStar::~AStar() { clear(); }

// Goes up from the hint to the first id that isn't taken and remembers it. With the ids 0, 1 and 2
// and a hint of 0 the answer is 3. An empty graph answers 1, whatever the hint is.
int AStar::get_available_point_id() const {
	if (points.empty()) {
		return 1;
	}
	while (points.has(next_id_hint)) {
		// Ids can't be negative, so after the highest one the count goes on at 0 instead of
		// overflowing.
		next_id_hint = next_id_hint == INT32_MAX ? 0 : next_id_hint + 1;
	}
	return next_id_hint;
}

// The search goes through link tables and holds pointers to points, so a cost method that added,
// removed or linked points could pull them away from under it.
static const char *const IS_SEARCHING = "Points and connections can't change while a way through them is searched.";

void AStar::add_point(int p_id, const Vector3 &p_position, real_t p_weight_scale) {
	FAIL_IF(search, IS_SEARCHING);
	FAIL_IF(p_id < 0);
	// With a weight below 1 a step could cost less than its distance. The plain distance would
	// then guess too much as an estimate, and the way found might not be the cheapest.
	FAIL_IF(p_weight_scale < 1);
	Point *point = nullptr;
	if (!_find_point(p_id, point)) {
		point = memnew(Point);
		point->id = p_id;
		points.insert(p_id, point);
		// Doubles once more than nine tenths are taken: at a capacity of 64, 57 points still fit
		// (570 against 576) and the 58th makes it 128. The 64-bit products can't overflow.
		if (10 * uint64_t(points.size()) > 9 * uint64_t(point_capacity)) {
			point_capacity *= 2;
		}
	}
	point->position = p_position;
	point->weight_scale = p_weight_scale;
}

void AStar::remove_point(int p_id) {
	FAIL_IF(search, IS_SEARCHING);
	Point *point = nullptr;
	FAIL_AS("Condition \"!p_exists\" is true.", !_find_point(p_id, point));
	// The two tables together name every neighbor, whichever way the connection goes. No point is
	// linked to itself, so the erasing below never touches the table being walked.
	for (const OAHashMap<int, Point *> *links : { &point->out_links, &point->in_only_links }) {
		for (const auto &[id, neighbor] : *links) {
			segments.erase(_get_segment_key(p_id, id));
			neighbor->out_links.erase(p_id);
			neighbor->in_only_links.erase(p_id);
		}
	}
	points.erase(p_id);
	memdelete(point);
	// The freed id is the first that `get_available_point_id` tries next, as long as other points
	// remain.
	next_id_hint = p_id;
}

// As they would stand in a table with a slot for each remainder, where 0 shares that of 1; in one slot as they were added.
Array AStar::get_points() {
	struct Place {
		uint32_t slot;
		int id;
		bool operator<(const Place &p_other) const { return slot < p_other.slot; }
	};
	LocalVector<Place> places;
	places.reserve(points.size());
	for (const auto &[id, point] : points) {
		// With a capacity of 64, the ids 3, 64, 65 and 0 get the slots 3, 0, 1 and 1, so they are
		// returned as 64, 65, 0, 3.
		places.push_back({ uint32_t(MAX(point->id, 1)) % point_capacity, point->id });
	}
	// The sort must be stable, because points in the same slot compare as equal and have to keep
	// their order.
	std::stable_sort(places.begin(), places.end());
	Array ids;
	for (const Place &place : places) {
		ids.push_back(place.id);
	}
	return ids;
}

void AStar::reserve_space(int p_num_nodes) {
	FAIL_IF(search, IS_SEARCHING);
	FAIL_IF(p_num_nodes <= 0, "New capacity must be greater than 0, was: " + String::num_int64(p_num_nodes) + ".");
	// The cast to unsigned is sound only because zero and negative numbers were refused above.
	// Asking for exactly the current capacity passes.
	FAIL_AS("Condition \"(uint32_t)p_num_nodes < points.get_capacity()\" is true.", uint32_t(p_num_nodes) < point_capacity,
			"New capacity must be greater than current capacity: " + String::num_int64(point_capacity) +
					", new was: " + String::num_int64(p_num_nodes) + ".");
	// Room alone for more would take gigabytes.
	static constexpr int MAX_RESERVED = 1 << 26;
	FAIL_IF(p_num_nodes > MAX_RESERVED,
			"New capacity must not be greater than " + itos(MAX_RESERVED) + ", was: " + itos(p_num_nodes) + ".");
	points.reserve(p_num_nodes);
	// The number is taken as it is, not rounded up. It also changes the order of `get_points`: id
	// 100 has slot 36 at a capacity of 64, but slot 0 at 100.
	point_capacity = p_num_nodes;
}

// Deletes the points before the table forgets them. `point_capacity` stays as it was, and so does
// `search_pass`, whose numbers must keep growing.
void AStar::clear() {
	FAIL_IF(search, IS_SEARCHING);
	next_id_hint = 0;
	for (const auto &[id, point] : points) {
		memdelete(point);
	}
	points.clear();
	segments.clear();
}

Vector3 AStar::get_point_position(int p_id) const {
	Point *point = nullptr;
	FAIL_AS_V("Condition \"!p_exists\" is true. Returned: Vector3()", !_find_point(p_id, point), Vector3());
	return point->position;
}

void AStar::set_point_position(int p_id, const Vector3 &p_position) {
	Point *point = nullptr;
	FAIL_AS("Condition \"!p_exists\" is true.", !_find_point(p_id, point));
	point->position = p_position;
}

real_t AStar::get_point_weight_scale(int p_id) const {
	Point *point = nullptr;
	FAIL_AS_V("Condition \"!p_exists\" is true. Returned: 0", !_find_point(p_id, point), 0);
	return point->weight_scale;
}

void AStar::set_point_weight_scale(int p_id, real_t p_weight_scale) {
	Point *point = nullptr;
	FAIL_AS("Condition \"!p_exists\" is true.", !_find_point(p_id, point));
	FAIL_IF(p_weight_scale < 1);
	point->weight_scale = p_weight_scale;
}

// A running search reads the flag whenever it looks at a link. A point that a cost method disables
// is no longer entered from then on, but if it already waits in the heap it is still expanded.
void AStar::set_point_disabled(int p_id, bool p_disabled) {
	Point *point = nullptr;
	FAIL_AS("Condition \"!p_exists\" is true.", !_find_point(p_id, point));
	point->enabled = !p_disabled;
}

bool AStar::is_point_disabled(int p_id) const {
	Point *point = nullptr;
	FAIL_AS_V("Condition \"!p_exists\" is true. Returned: false", !_find_point(p_id, point), false);
	return !point->enabled;
}

// Adds to what is there and never takes a direction away: a one-way call on a connection that goes
// both ways leaves it so.
void AStar::connect_points(int p_id, int p_with_id, bool p_bidirectional) {
	FAIL_IF(search, IS_SEARCHING);
	FAIL_IF(p_id == p_with_id);
	Point *a = nullptr, *b = nullptr;
	const bool from_exists = _find_point(p_id, a), to_exists = _find_point(p_with_id, b);
	FAIL_IF(!from_exists);
	FAIL_IF(!to_exists);

	a->out_links.set(p_with_id, b);
	(p_bidirectional ? b->out_links : b->in_only_links).set(p_id, a);
	uint8_t &directions = segments[_get_segment_key(p_id, p_with_id)];
	// Connecting 7 to 3 one way sets HIGH_TO_LOW (2); connecting 3 to 7 later adds LOW_TO_HIGH
	// (1), which makes BOTH_WAYS (3).
	directions |= p_bidirectional ? uint8_t(BOTH_WAYS) : _get_direction(p_id, p_with_id);
	// A neighbor stands in `out_links` or in `in_only_links`, never in both. Once both ways are
	// open, each point has the other in `out_links`, so the entries for one way must go.
	if (directions == BOTH_WAYS) {
		a->in_only_links.erase(p_with_id);
		b->in_only_links.erase(p_id);
	}
}

// Does nothing, without an error, when the points exist but aren't connected.
void AStar::disconnect_points(int p_id, int p_with_id, bool p_bidirectional) {
	FAIL_IF(search, IS_SEARCHING);
	Point *a = nullptr, *b = nullptr;
	const bool a_exists = _find_point(p_id, a), b_exists = _find_point(p_with_id, b);
	FAIL_IF(!a_exists);
	FAIL_IF(!b_exists);
	Map<uint64_t, uint8_t>::Element *segment = segments.find(_get_segment_key(p_id, p_with_id));
	if (!segment) {
		return;
	}

	segment->value() &= ~(p_bidirectional ? uint8_t(BOTH_WAYS) : _get_direction(p_id, p_with_id));
	a->out_links.erase(p_with_id);
	// Only the way back is left, so the first point keeps the second as one it can be reached
	// from. With 3 and 7 connected both ways, disconnecting 3 from 7 one way leaves 2: 7 moves to
	// the `in_only_links` of 3, and 7 keeps 3 in `out_links`.
	if (segment->value() != NO_DIRECTION) {
		a->in_only_links.set(p_with_id, b);
		return;
	}
	b->out_links.erase(p_id);
	a->in_only_links.erase(p_with_id);
	b->in_only_links.erase(p_id);
	// An entry without directions must not stay, since `are_points_connected` takes the mere
	// presence of one as a connection.
	segments.erase(segment);
}

// Asks only `segments`, so ids that don't exist give false without an error.
bool AStar::are_points_connected(int p_id, int p_with_id, bool p_bidirectional) const {
	const Map<uint64_t, uint8_t>::Element *segment = segments.find(_get_segment_key(p_id, p_with_id));
	return segment && (p_bidirectional || segment->value() & _get_direction(p_id, p_with_id));
}

PoolIntArray AStar::get_point_connections(int p_id) {
	Point *point = nullptr;
	FAIL_AS_V("Condition \"!p_exists\" is true. Returned: PoolVector<int>()", !_find_point(p_id, point), PoolVector<int>());
	PoolIntArray ids;
	for (const auto &[id, neighbor] : point->out_links) {
		ids.push_back(id);
	}
	return ids;
}

int AStar::get_closest_point(const Vector3 &p_position, bool p_include_disabled) const {
	int closest = -1;
	// Distances are compared squared, so a point farther away than about 1e10 is not found and the
	// result stays -1.
	real_t smallest = 1e20;
	for (const auto &[id, point] : points) {
		if (!point->enabled && !p_include_disabled) {
			continue;
		}
		const real_t distance = p_position.distance_squared_to(point->position);
		// The comparison of ids makes the result independent of the order in which the table is
		// walked.
		if (distance < smallest || (distance == smallest && id <= closest)) {
			smallest = distance;
			closest = id;
		}
	}
	return closest;
}

// Gives a default `Vector3` when no connection has two enabled ends. Of several equally close
// positions the first one met stays.
Vector3 AStar::get_closest_position_in_segment(const Vector3 &p_position) const {
	Vector3 closest;
	real_t smallest = 1e20;
	for (const auto &[ids, directions] : segments) {
		// Undoes `_get_segment_key`: the lower half holds the smaller id, the upper half the
		// larger. Both points exist, because `remove_point` erases the segments of the point it
		// deletes.
		const Point *from = points[uint32_t(ids)], *to = points[ids >> 32];
		if (!from->enabled || !to->enabled) {
			continue;
		}
		const Vector3 position = Geometry::get_closest_point_to_segment(p_position, from->position, to->position);
		const real_t distance = p_position.distance_squared_to(position);
		if (distance < smallest) {
			smallest = distance;
			closest = position;
		}
	}
	return closest;
}

// Leaves the way found in `came_from` of the points, to be read from the end back to the
// beginning. A disabled end is refused at once, while the beginning isn't checked.
template <typename Searcher>
bool AStar::_search_route(Searcher &p_searcher, Point *p_begin, Point *p_end) {
	FAIL_IF_V(search, false, "A method that computes costs can't search for a way itself.");
	// Marks of earlier searches become stale by this alone. Points start with 0 and the first
	// search has number 2, so a new point never counts as opened or closed.
	++search_pass;
	if (!p_end->enabled) {
		return false;
	}
	Search current(p_searcher);
	search = &current;

	// A heap with the most promising point in front; of equal ones the farthest from the start.
	LocalVector<Point *> open;
	// The heap functions put the greatest element in front, so the worse point must count as the
	// smaller one. Of the totals 10 and 12, 10 comes first; of two totals of 10 with costs of 4
	// and 7 so far, the one with 7.
	const auto is_worse = [](const Point *p_a, const Point *p_b) {
		return p_a->estimated_total > p_b->estimated_total ||
				(p_a->estimated_total == p_b->estimated_total && p_a->cost_from_start < p_b->cost_from_start);
	};
	p_begin->cost_from_start = 0;
	current.from = p_begin;
	current.to = p_end;
	p_begin->estimated_total = p_searcher._estimate_cost(p_begin->id, p_end->id);
	open.push_back(p_begin);
	bool is_found = false;
	while (!open.empty()) {
		Point *point = open[0];
		// The goal counts only when it comes to the front, not when it is first reached, because a
		// cheaper way to it may turn up while it waits in the heap.
		if (point == p_end) {
			is_found = true;
			break;
		}
		std::pop_heap(open.begin(), open.end(), is_worse);
		open.resize(open.size() - 1);
		// A closed point is not looked at again in this search. This also keeps the start from
		// being entered, as it is the first to be closed.
		point->closed_in_pass = search_pass;

		for (const auto &[id, neighbor] : point->out_links) {
			if (!neighbor->enabled || neighbor->closed_in_pass == search_pass) {
				continue;
			}
			current.from = point;
			current.to = neighbor;
			// The weight is that of the point being entered: 2 so far, a distance of 3 and a
			// weight of 1.5 give 6.5.
			const real_t cost = point->cost_from_start + p_searcher._compute_cost(point->id, id) * neighbor->weight_scale;
			Point **place;
			if (neighbor->opened_in_pass != search_pass) {
				neighbor->opened_in_pass = search_pass;
				open.push_back(neighbor);
				// Taken after the insertion, which may move the whole array.
				place = open.end() - 1;
			} else if (cost >= neighbor->cost_from_start) {
				continue;
			} else {
				place = std::find(open.begin(), open.end(), neighbor);
			}
			neighbor->came_from = point;
			neighbor->cost_from_start = cost;
			current.from = neighbor;
			current.to = p_end;
			neighbor->estimated_total = p_searcher._estimate_cost(id, p_end->id) + cost;
			// Lets the point rise from its place. The parts before it already form a heap, and a
			// lower cost with the same estimate can only move it forward, so what lies behind
			// needs no change.
			std::push_heap(open.begin(), place + 1, is_worse);
		}
	}
	// Must happen on every way out after `search` was set; otherwise it would point to a dead
	// object and the graph would refuse all further changes and searches.
	search = nullptr;
	return is_found;
}

template <typename T, typename Searcher, typename GetValue>
PoolVector<T> AStar::_get_path(Searcher &p_searcher, Point *p_begin, Point *p_end, GetValue p_get_value) {
	PoolVector<T> path;
	// From a point to itself no search is needed, and the path is that one point, even if it is
	// disabled.
	if (p_begin != p_end && !_search_route(p_searcher, p_begin, p_end)) {
		return path;
	}
	int count = 1;
	for (const Point *point = p_end; point != p_begin; point = point->came_from) {
		++count;
	}
	if (path.resize(count) != OK) {
		return path;
	}
	const typename PoolVector<T>::Write w = path.write();
	// Fills from the back, as the links lead from the end to the beginning: for the way 1, 4, 9 it
	// writes 9 at index 2, 4 at 1 and 1 at 0. The count ends the loop, so the `came_from` of the
	// beginning, which may be left from an older search, is never followed.
	for (const Point *point = p_end; count > 0; point = point->came_from) {
		w[--count] = p_get_value(*point);
	}
	return path;
}

PoolVector3Array AStar::get_point_path(int p_from_id, int p_to_id) {
	Point *from = nullptr, *to = nullptr;
	const bool from_exists = _find_point(p_from_id, from), to_exists = _find_point(p_to_id, to);
	FAIL_IF_V(!from_exists, PoolVector<Vector3>());
	FAIL_IF_V(!to_exists, PoolVector<Vector3>());
	return _get_path<Vector3>(*this, from, to, [](const Point &p_point) { return p_point.position; });
}

PoolIntArray AStar::get_id_path(int p_from_id, int p_to_id) {
	Point *from = nullptr, *to = nullptr;
	const bool from_exists = _find_point(p_from_id, from), to_exists = _find_point(p_to_id, to);
	FAIL_IF_V(!from_exists, PoolVector<int>());
	FAIL_IF_V(!to_exists, PoolVector<int>());
	return _get_path<int>(*this, from, to, [](const Point &p_point) { return p_point.id; });
}

// Passes this object and not `graph`, since the script with the cost methods is attached to the
// wrapper.
real_t AStar2D::_estimate_cost(int p_from_id, int p_to_id) {
	real_t cost;
	return graph._call_script_cost(*this, AStar::ESTIMATE_COST, p_from_id, p_to_id, cost) ? cost : graph._get_distance(p_from_id, p_to_id);
}

real_t AStar2D::_compute_cost(int p_from_id, int p_to_id) {
	real_t cost;
	return graph._call_script_cost(*this, AStar::COMPUTE_COST, p_from_id, p_to_id, cost) ? cost : graph._get_distance(p_from_id, p_to_id);
}

PoolVector2Array AStar2D::get_point_path(int p_from_id, int p_to_id) {
	AStar::Point *from = nullptr, *to = nullptr;
	const bool from_exists = graph._find_point(p_from_id, from), to_exists = graph._find_point(p_to_id, to);
	FAIL_IF_V(!from_exists, PoolVector<Vector2>());
	FAIL_IF_V(!to_exists, PoolVector<Vector2>());
	// With `*this` as the searcher, the search calls the virtual cost methods of `AStar2D`, which
	// a subclass may override.
	return graph._get_path<Vector2>(*this, from, to, [](const AStar::Point &p_point) { return _to_2d(p_point.position); });
}

PoolIntArray AStar2D::get_id_path(int p_from_id, int p_to_id) {
	AStar::Point *from = nullptr, *to = nullptr;
	const bool from_exists = graph._find_point(p_from_id, from), to_exists = graph._find_point(p_to_id, to);
	FAIL_IF_V(!from_exists, PoolVector<int>());
	FAIL_IF_V(!to_exists, PoolVector<int>());
	return graph._get_path<int>(*this, from, to, [](const AStar::Point &p_point) { return p_point.id; });
}

// Values after the method pointer are defaults for the last parameters. The cost methods aren't
// bound, as a script provides them by name.
void AStar::_bind_methods() {
	ClassDB::bind_method({ "get_available_point_id" }, &AStar::get_available_point_id);
	ClassDB::bind_method({ "add_point", "id", "position", "weight_scale" }, &AStar::add_point, 1.0);
	ClassDB::bind_method({ "get_point_position", "id" }, &AStar::get_point_position);
	ClassDB::bind_method({ "set_point_position", "id", "position" }, &AStar::set_point_position);
	ClassDB::bind_method({ "get_point_weight_scale", "id" }, &AStar::get_point_weight_scale);
	ClassDB::bind_method({ "set_point_weight_scale", "id", "weight_scale" }, &AStar::set_point_weight_scale);
	ClassDB::bind_method({ "remove_point", "id" }, &AStar::remove_point);
	ClassDB::bind_method({ "has_point", "id" }, &AStar::has_point);
	ClassDB::bind_method({ "get_point_connections", "id" }, &AStar::get_point_connections);
	ClassDB::bind_method({ "get_points" }, &AStar::get_points);
	ClassDB::bind_method({ "set_point_disabled", "id", "disabled" }, &AStar::set_point_disabled, true);
	ClassDB::bind_method({ "is_point_disabled", "id" }, &AStar::is_point_disabled);
	ClassDB::bind_method({ "connect_points", "id", "to_id", "bidirectional" }, &AStar::connect_points, true);
	ClassDB::bind_method({ "disconnect_points", "id", "to_id", "bidirectional" }, &AStar::disconnect_points, true);
	ClassDB::bind_method({ "are_points_connected", "id", "to_id", "bidirectional" }, &AStar::are_points_connected, true);
	ClassDB::bind_method({ "get_point_count" }, &AStar::get_point_count);
	ClassDB::bind_method({ "get_point_capacity" }, &AStar::get_point_capacity);
	ClassDB::bind_method({ "reserve_space", "num_nodes" }, &AStar::reserve_space);
	ClassDB::bind_method({ "clear" }, &AStar::clear);
	ClassDB::bind_method({ "get_closest_point", "to_position", "include_disabled" }, &AStar::get_closest_point, false);
	ClassDB::bind_method({ "get_closest_position_in_segment", "to_position" }, &AStar::get_closest_position_in_segment);
	ClassDB::bind_method({ "get_point_path", "from_id", "to_id" }, &AStar::get_point_path);
	ClassDB::bind_method({ "get_id_path", "from_id", "to_id" }, &AStar::get_id_path);
}

void AStar2D::_bind_methods() {
	ClassDB::bind_method({ "get_available_point_id" }, &AStar2D::get_available_point_id);
	ClassDB::bind_method({ "add_point", "id", "position", "weight_scale" }, &AStar2D::add_point, 1.0);
	ClassDB::bind_method({ "get_point_position", "id" }, &AStar2D::get_point_position);
	ClassDB::bind_method({ "set_point_position", "id", "position" }, &AStar2D::set_point_position);
	ClassDB::bind_method({ "get_point_weight_scale", "id" }, &AStar2D::get_point_weight_scale);
	ClassDB::bind_method({ "set_point_weight_scale", "id", "weight_scale" }, &AStar2D::set_point_weight_scale);
	ClassDB::bind_method({ "remove_point", "id" }, &AStar2D::remove_point);
	ClassDB::bind_method({ "has_point", "id" }, &AStar2D::has_point);
	ClassDB::bind_method({ "get_point_connections", "id" }, &AStar2D::get_point_connections);
	ClassDB::bind_method({ "get_points" }, &AStar2D::get_points);
	ClassDB::bind_method({ "set_point_disabled", "id", "disabled" }, &AStar2D::set_point_disabled, true);
	ClassDB::bind_method({ "is_point_disabled", "id" }, &AStar2D::is_point_disabled);
	ClassDB::bind_method({ "connect_points", "id", "to_id", "bidirectional" }, &AStar2D::connect_points, true);
	// Without a parameter for the direction, this removes both directions, and
	// `are_points_connected` below accepts either.
	ClassDB::bind_method({ "disconnect_points", "id", "to_id" }, &AStar2D::disconnect_points);
	ClassDB::bind_method({ "are_points_connected", "id", "to_id" }, &AStar2D::are_points_connected);
	ClassDB::bind_method({ "get_point_count" }, &AStar2D::get_point_count);
	ClassDB::bind_method({ "get_point_capacity" }, &AStar2D::get_point_capacity);
	ClassDB::bind_method({ "reserve_space", "num_nodes" }, &AStar2D::reserve_space);
	ClassDB::bind_method({ "clear" }, &AStar2D::clear);
	ClassDB::bind_method({ "get_closest_point", "to_position", "include_disabled" }, &AStar2D::get_closest_point, false);
	ClassDB::bind_method({ "get_closest_position_in_segment", "to_position" }, &AStar2D::get_closest_position_in_segment);
	ClassDB::bind_method({ "get_point_path", "from_id", "to_id" }, &AStar2D::get_point_path);
	ClassDB::bind_method({ "get_id_path", "from_id", "to_id" }, &AStar2D::get_id_path);
}
