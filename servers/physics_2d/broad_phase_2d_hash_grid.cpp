/*
 * Keeps track of which collision objects have overlapping rectangles and answers queries by
 * rectangle or segment. Elements are filed in hashed square cells, or in a list when they are
 * large, under a reach that is wider than their rectangle. As long as a moving rectangle stays
 * within its reach, grid and pairs can stay as they are. Pairs are made from reaches, but the
 * callbacks are told of overlaps between the true rectangles, which move checks each time. Leaving
 * the grid has to come before entering it again, since it relies on the cells and the static flag
 * of the last entry.
 */
#include "servers/physics_2d/broad_phase_2d_hash_grid.h"

#include "core/engine/project_settings.h"
#include "servers/physics_2d/collision_object_2d_sw.h"

BroadPhase2DSW *(*BroadPhase2DSW::factory)() = nullptr;

// Cells further out than this are one with the outermost.
static constexpr int MAX_CELL = 1 << 30;
// Along either side. What is longer is large, however thin.
static constexpr real_t MAX_CELLS_ALONG = 4096;
// Queries over more cells than this, and more than there are elements, go through the elements instead.
static constexpr double MAX_QUERY_CELLS = 1024;

static bool _is_finite(const Vector2 &p_v) { return std::isfinite(p_v.x) && std::isfinite(p_v.y); }

// The range text is a hint for the editor; the limits that hold are p_min and p_max. They are
// applied in 64 bits, so that a huge value ends at the limit instead of wrapping when it becomes
// an int.
static int _get_setting(const char *p_name, int p_default, const char *p_range, int p_min, int p_max) {
	const int64_t value = global_def_hidden(p_name, 2, p_default);
	ProjectSettings::get_singleton()->set_custom_property_info(p_name, PropertyInfo(Variant::INT, p_name, PROPERTY_HINT_RANGE, p_range));
	return int(CLAMP(value, int64_t(p_min), int64_t(p_max)));
}

BroadPhase2DHashGrid::BroadPhase2DHashGrid() {
	// A setting of 0 still gives a usable divisor, as the count is raised to a larger prime. The
	// cell size has a minimum of 1 because coordinates are divided by it.
	bucket_count = HashDivisor(Math::larger_prime(_get_setting("physics/2d/bp_hash_table_size", 4096, "0,8192,1,or_greater", 0, 1 << 20)));
	cell_size = _get_setting("physics/2d/cell_size", 128, "0,512,1,or_greater", 1, INT32_MAX);
	large_object_threshold = _get_setting("physics/2d/large_object_surface_threshold_in_cells", 512, "0,1024,1,or_greater", 0, INT32_MAX);
	buckets = memnew_arr(CellBin *, bucket_count.value());
	CRASH_IF(!buckets, "Out of memory.");
	std::fill_n(buckets, bucket_count.value(), nullptr);
}

BroadPhase2DHashGrid::~BroadPhase2DHashGrid() {
	// Takes the first element until none is left, and so relies on the link leaving the list when
	// its element is destroyed. No unpair callback is called from here.
	while (SelfList<Element> *link = element_list.first()) {
		element_pool.destroy(link->self());
	}
	pair_pool.free_blocks();
	const auto free_chain = [](CellBin *p_bin) {
		while (p_bin) {
			// Steps to the next bin before the present one is deleted.
			memdelete(std::exchange(p_bin, p_bin->next));
		}
	};
	std::for_each_n(buckets, bucket_count.value(), free_chain);
	free_chain(free_bins);
	memdelete_arr(buckets);
}

// ---- Cells

static uint64_t _get_key(int p_x, int p_y) { return uint64_t(uint32_t(p_y)) << 32 | uint32_t(p_x); }

int BroadPhase2DHashGrid::_get_cell(real_t p_coordinate) const {
	// Rounds down, not towards zero, so that cells on both sides of the origin are equally wide:
	// with a size of 128, -1 lies in cell -1 and 130 in cell 1. The limit comes before the
	// conversion, because a number too large for an int has no defined result.
	return int(CLAMP(std::floor(p_coordinate / real_t(cell_size)), real_t(-MAX_CELL), real_t(MAX_CELL)));
}

BroadPhase2DHashGrid::CellRange BroadPhase2DHashGrid::_get_cells(const Rect2 &p_rect) const {
	const Vector2 end = p_rect.get_end();
	// Both ends belong to the range. A rectangle from 0 to 128 covers cells 0 and 1 when cells are
	// 128 wide.
	return { _get_cell(p_rect.position.x), _get_cell(p_rect.position.y), _get_cell(end.x), _get_cell(end.y) };
}

bool BroadPhase2DHashGrid::_is_large(const Rect2 &p_rect) const {
	// Rectangles lie across the borders of cells, and so cover a little more.
	constexpr real_t OVERHANG = 1.0123981;
	const real_t x = p_rect.size.x / cell_size * OVERHANG, y = p_rect.size.y / cell_size * OVERHANG;
	// With cells of 128 and a threshold of 512, a square of 2560 counts as about 410 cells and
	// goes into the grid, while one of 3200 counts as about 641 and is large.
	return x * y > large_object_threshold || x > MAX_CELLS_ALONG || y > MAX_CELLS_ALONG;
}

// Gives the link that leads to the bin, or the end of the chain where it would be.
BroadPhase2DHashGrid::CellBin **BroadPhase2DHashGrid::_find_bin(int p_x, int p_y) const {
	// Different cells can share a bucket, so the whole key is compared along the chain. Giving the
	// link rather than the bin lets callers add or take out a bin without going through the chain
	// again.
	const uint64_t key = _get_key(p_x, p_y);
	CellBin **bin = &buckets[bucket_count.remainder(hash_one_uint64(key))];
	while (*bin && (*bin)->key != key) {
		bin = &(*bin)->next;
	}
	return bin;
}

// ---- Pairs

// Nothing is told here: the next refresh of either element does that.
void BroadPhase2DHashGrid::_pair_attempt(Element *p_elem, Element *p_with) {
	// Shapes of the same object aren't paired, and neither are two static elements.
	if (p_elem->owner == p_with->owner || (p_elem->_static && p_with->_static)) {
		return;
	}
	// Whichever has fewer pairs tells sooner whether there is one already.
	const bool is_elem_shorter = p_elem->pairs.size() < p_with->pairs.size();
	const Element *wanted = is_elem_shorter ? p_with : p_elem;
	for (const PairEntry &entry : is_elem_shorter ? p_elem->pairs : p_with->pairs) {
		if (entry.other == wanted) {
			return;
		}
	}
	PairData *pair = pair_pool.create();
	FAIL_NULL(pair);
	pair->elements[0] = p_elem;
	pair->elements[1] = p_with;
	for (int i = 0; i < 2; ++i) {
		Element *element = pair->elements[i];
		// Notes where the pair will stand in the element's list, so that _unpair can take it out
		// without a search.
		pair->indices[i] = element->pairs.size();
		element->pairs.push_back({ pair->elements[1 - i], pair });
	}
}

void BroadPhase2DHashGrid::_unpair(Element *p_elem, uint32_t p_index) {
	// Copies are needed: the pair is destroyed and the entry overwritten before the callback gets
	// their contents. From then on data serves for comparing addresses only.
	const auto [other, data] = p_elem->pairs[p_index];
	const PairData pair = *data;
	pair_pool.destroy(data);
	for (int i = 0; i < 2; ++i) {
		LocalVector<PairEntry> &pairs = pair.elements[i]->pairs;
		// The last entry moves into the gap, so its pair has to learn the new place. In a list of
		// five, taking out index 1 moves entry 4 there, and its index becomes 1. If the pair is
		// itself the last, nothing moves.
		PairData *last = pairs[pairs.size() - 1].data;
		if (last != data) {
			last->indices[last->elements[0] == pair.elements[i] ? 0 : 1] = pair.indices[i];
		}
		pairs.remove_unordered(pair.indices[i]);
	}
	// Comes after both lists are in order, and only for overlaps that were not yet ended by a
	// refresh.
	if (pair.overlapping && unpair_callback) {
		unpair_callback(p_elem->owner, p_elem->subindex, other->owner, other->subindex, pair.user_data, unpair_user_data);
	}
}

void BroadPhase2DHashGrid::_refresh_pairs(Element *p_elem) {
	// The callbacks must not add or end pairs of this element, as its list is being walked.
	for (const auto &[other, pair] : p_elem->pairs) {
		const bool overlaps = p_elem->rect.intersects(other->rect);
		if (!overlaps && !pair->overlapping) {
			continue;
		}
		const bool is_logical = overlaps && p_elem->owner->test_collision_mask(other->owner);
		// A new overlap is told whatever the masks say. Later, a pair without user data is told
		// again at each refresh while the mask allows it, so a callback that gave null gets
		// another chance. If the mask stops allowing a pair that has data, the pair is ended for
		// the callback but goes on counting as overlapping.
		if (overlaps && (!pair->overlapping || (is_logical && !pair->user_data))) {
			pair->user_data =
					pair_callback ? pair_callback(p_elem->owner, p_elem->subindex, other->owner, other->subindex, pair_user_data) : nullptr;
		} else if (!overlaps || (!is_logical && pair->user_data)) {
			if (unpair_callback) {
				unpair_callback(p_elem->owner, p_elem->subindex, other->owner, other->subindex, pair->user_data, unpair_user_data);
			}
			pair->user_data = nullptr;
		}
		pair->overlapping = overlaps;
	}
}

// ---- Elements

// Takes the element out of the grid, but leaves its pairs.
void BroadPhase2DHashGrid::_exit_grid(Element *p_elem) {
	if (p_elem->place == PLACE_LARGE_OBJECTS) {
		large_objects.erase(p_elem);
	} else if (p_elem->place == PLACE_CELLS) {
		// Uses the range stored on entry, which comes from the reach and not from the present
		// rectangle.
		for (int x = p_elem->cells.from_x; x <= p_elem->cells.to_x; ++x) {
			for (int y = p_elem->cells.from_y; y <= p_elem->cells.to_y; ++y) {
				CellBin **link = _find_bin(x, y);
				CellBin *pb = *link;
				CONTINUE_IF(!pb);
				LocalVector<Occupant> &set = p_elem->_static ? pb->static_set : pb->dynamic_set;
				for (uint32_t i = 0; i < set.size(); ++i) {
					if (set[i].element == p_elem) {
						set.remove_unordered(i);
						break;
					}
				}
				// Empty bins leave their chain, or lookups would slow down as things wander, and
				// wait in free_bins to be used again.
				if (pb->dynamic_set.empty() && pb->static_set.empty()) {
					*link = pb->next;
					pb->next = free_bins;
					free_bins = pb;
				}
			}
		}
	}
	p_elem->place = PLACE_NONE;
}

// Puts the element in and pairs it with everything in its reach.
void BroadPhase2DHashGrid::_enter_grid(Element *p_elem, Place p_place, const Rect2 &p_reach) {
	p_elem->place = p_place;
	p_elem->reach = p_reach;
	// Goes backwards because _unpair fills the gap with the last entry, which has been checked by
	// then. Pairs whose reaches still meet keep their user data.
	for (uint32_t i = p_elem->pairs.size(); i-- > 0;) {
		if (p_place == PLACE_NONE || !p_reach.intersects(p_elem->pairs[i].other->reach)) {
			_unpair(p_elem, i);
		}
	}
	if (p_place == PLACE_NONE) {
		return;
	}

	if (p_place == PLACE_LARGE_OBJECTS) {
		// A large element isn't in any cell, so it is compared with all those that are. The large
		// ones follow in the loop further down.
		for (SelfList<Element> *link = element_list.first(); link; link = link->next()) {
			if (link->self()->place == PLACE_CELLS && p_reach.intersects(link->self()->reach)) {
				_pair_attempt(p_elem, link->self());
			}
		}
	} else {
		p_elem->cells = _get_cells(p_reach);
		// The reach is stored beside the element in each cell, so that most misses can be told
		// without reading the element itself. Two elements may meet in several cells;
		// _pair_attempt ignores the repeats.
		const auto pair_with = [&](const LocalVector<Occupant> &p_set) {
			for (const Occupant &occupant : p_set) {
				if (p_reach.intersects(occupant.reach)) {
					_pair_attempt(p_elem, occupant.element);
				}
			}
		};
		for (int x = p_elem->cells.from_x; x <= p_elem->cells.to_x; ++x) {
			for (int y = p_elem->cells.from_y; y <= p_elem->cells.to_y; ++y) {
				// A reference to the link, so that setting it below hangs the new bin onto the end
				// of the chain.
				CellBin *&bin = *_find_bin(x, y);
				if (!bin) {
					CellBin *unused = free_bins ? free_bins : memnew(CellBin);
					CRASH_IF(!unused, "Out of memory.");
					free_bins = free_bins ? free_bins->next : nullptr;
					unused->key = _get_key(x, y);
					unused->next = nullptr;
					bin = unused;
				}
				pair_with(bin->dynamic_set);
				// Static elements don't pair with each other, so a static one can skip that set.
				if (!p_elem->_static) {
					pair_with(bin->static_set);
				}
				(p_elem->_static ? bin->static_set : bin->dynamic_set).push_back({ p_reach, p_elem });
			}
		}
	}
	for (Element *large : large_objects) {
		if (p_reach.intersects(large->reach)) {
			_pair_attempt(large, p_elem);
		}
	}
	// Added after the loop above, so that it doesn't meet itself there.
	if (p_place == PLACE_LARGE_OBJECTS) {
		large_objects.push_back(p_elem);
	}
}

BroadPhase2DSW::ID BroadPhase2DHashGrid::create(CollisionObject2DSW *p_object, int p_subindex) {
	// The element isn't put into the grid here; the first move with a usable rectangle does that.
	Element *element = element_pool.create(++last_id, p_object, p_subindex);
	CRASH_IF(!element, "Out of memory.");
	elements.insert(last_id, element);
	element_list.add_last(&element->link);
	return last_id;
}

void BroadPhase2DHashGrid::move(ID p_id, const Rect2 &p_aabb) {
	Element *E = _find(p_id);
	FAIL_IF(!E);
	// What has no numbers for its place is nowhere.
	const Rect2 rect = _is_finite(p_aabb.position) && _is_finite(p_aabb.get_end()) ? p_aabb : Rect2();
	// An empty rectangle at the origin stands for no place: the element leaves the grid and all
	// its pairs end.
	const Place place = rect == Rect2() ? PLACE_NONE : _is_large(rect) ? PLACE_LARGE_OBJECTS : PLACE_CELLS;
	if (place != E->place || (place != PLACE_NONE && !E->reach.encloses(rect))) {
		// A long, thin body would else cover thousands of rows.
		const real_t margin = (rect.size.x + rect.size.y) * real_t(0.05);
		// The margin is a twentieth of width plus height: 3 on each side for 40 by 20. For 10000
		// by 10 it would be 500.5, but with cells of 128 it is held to 128 across the thin side.
		const Vector2 margins(MIN(margin, MAX(rect.size.x, real_t(cell_size))), MIN(margin, MAX(rect.size.y, real_t(cell_size))));
		Rect2 reach(rect.position - margins, rect.size + margins * 2);
		if (E->place != PLACE_NONE) {
			// Four more moves like this one, as long as it didn't jump.
			const Vector2 way = rect.position - E->rect.position;
			if (std::abs(way.x) < MIN(rect.size.x, real_t(cell_size)) && std::abs(way.y) < MIN(rect.size.y, real_t(cell_size))) {
				// Stretches the reach ahead in the direction of travel. A body that has moved 5 to
				// the right gets 20 more on that side, and may go on for some steps without being
				// filed anew.
				reach = reach.merge(Rect2(reach.position + way * 4, reach.size));
			}
		}
		_exit_grid(E);
		_enter_grid(E, place, reach);
	}
	// Set only now, because the way above is measured from the old rectangle. The refresh is
	// needed even when the reach still holds, since overlaps can begin or end within it.
	E->rect = rect;
	_refresh_pairs(E);
}

void BroadPhase2DHashGrid::set_static(ID p_id, bool p_static) {
	Element *E = _find(p_id);
	FAIL_IF(!E);
	if (E->_static == p_static) {
		return;
	}
	// All pairs end, and those that are still allowed begin anew.
	const Place place = E->place;
	// Must come before the flag changes: the flag tells in which set of each cell the element is
	// looked for.
	_exit_grid(E);
	_enter_grid(E, PLACE_NONE, Rect2());
	E->_static = p_static;
	if (place != PLACE_NONE) {
		move(p_id, E->rect);
	}
}

void BroadPhase2DHashGrid::remove(ID p_id) {
	Element *E = _find(p_id);
	FAIL_IF(!E);
	// Pairs have to end while the element still exists, because the other elements and the
	// callback refer to it.
	_exit_grid(E);
	_enter_grid(E, PLACE_NONE, Rect2());
	elements.erase(p_id);
	element_pool.destroy(E);
}

CollisionObject2DSW *BroadPhase2DHashGrid::get_object(ID p_id) const {
	const Element *E = _find(p_id);
	FAIL_IF_V(!E, 0);
	return E->owner;
}

bool BroadPhase2DHashGrid::is_static(ID p_id) const {
	const Element *E = _find(p_id);
	FAIL_IF_V(!E, false);
	return E->_static;
}

int BroadPhase2DHashGrid::get_subindex(ID p_id) const {
	const Element *E = _find(p_id);
	FAIL_IF_V(!E, -1);
	return E->subindex;
}

void BroadPhase2DHashGrid::set_pair_callback(PairCallback p_callback, void *p_userdata) {
	pair_callback = p_callback;
	pair_user_data = p_userdata;
}

void BroadPhase2DHashGrid::set_unpair_callback(UnpairCallback p_callback, void *p_userdata) {
	unpair_callback = p_callback;
	unpair_user_data = p_userdata;
}

// ---- Queries

// Finds elements by the cells that p_walk visits, or among all when there are too many cells; large objects come last.
template <typename Test, typename Walk>
int BroadPhase2DHashGrid::_query(const Test &p_test, double p_cell_count, const Walk &p_walk, CollisionObject2DSW **r_objects,
		int p_max_results, int *r_subindices) {
	// A new number for each query marks what was already taken, so that an element lying in many
	// cells is returned once and no marks need clearing.
	++query_pass;
	int count = 0;
	const auto take = [&](Element *p_elem) {
		if (count < p_max_results && p_elem->query_pass != query_pass && p_test(p_elem->rect)) {
			p_elem->query_pass = query_pass;
			r_objects[count] = p_elem->owner;
			r_subindices[count++] = p_elem->subindex;
		}
	};
	// A query over 5000 cells among 300 elements goes through the elements; one over 3000 cells
	// among 5000 elements visits the cells.
	if (p_cell_count > MAX(MAX_QUERY_CELLS, double(elements.size()))) {
		for (SelfList<Element> *link = element_list.first(); link; link = link->next()) {
			if (link->self()->place == PLACE_CELLS) {
				take(link->self());
			}
		}
	} else {
		p_walk([&](int p_x, int p_y) {
			if (const CellBin *bin = *_find_bin(p_x, p_y)) {
				for (const LocalVector<Occupant> *set : { &bin->dynamic_set, &bin->static_set }) {
					for (const Occupant &occupant : *set) {
						// The reach holds the whole rectangle, so what fails here can't pass the
						// exact test in take.
						if (p_test(occupant.reach)) {
							take(occupant.element);
						}
					}
				}
			}
		});
	}
	for (Element *large : large_objects) {
		take(large);
	}
	return count;
}

int BroadPhase2DHashGrid::query_rect(const Rect2 &p_aabb, CollisionObject2DSW **r_objects, int p_max_results, int *r_subindices) {
	if (!_is_finite(p_aabb.position) || !_is_finite(p_aabb.get_end())) {
		return 0;
	}
	const CellRange cells = _get_cells(p_aabb);
	const auto walk = [&](const auto &p_visit) {
		for (int x = cells.from_x; x <= cells.to_x; ++x) {
			for (int y = cells.from_y; y <= cells.to_y; ++y) {
				p_visit(x, y);
			}
		}
	};
	return _query([&](const Rect2 &p_rect) { return p_rect.intersects(p_aabb); }, cells.get_count(), walk, r_objects, p_max_results,
			r_subindices);
}

int BroadPhase2DHashGrid::query_segment(
		const Vector2 &p_from, const Vector2 &p_to, CollisionObject2DSW **r_objects, int p_max_results, int *r_subindices) {
	// A segment without length has no direction to walk in and finds nothing.
	if (p_from == p_to || !_is_finite(p_from) || !_is_finite(p_to)) {
		return 0;
	}
	int pos[2], end[2], step[2];
	// How far along the segment, from 0 to 1, the next border of each axis lies, and the one after that.
	double next[2], delta[2];
	for (int i = 0; i < 2; ++i) {
		const double way = double(p_to[i]) - p_from[i];
		pos[i] = _get_cell(p_from[i]);
		end[i] = _get_cell(p_to[i]);
		step[i] = way < 0 ? -1 : 1;
		// From 100 to 300 with cells of 128, the first border lies at (128 - 100) / 200 = 0.14 and
		// the next one 0.64 further, at 0.78. An axis without motion has its border at infinity
		// and is not chosen before the other.
		next[i] = way == 0 ? INFINITY : ((pos[i] + (way < 0 ? 0.0 : 1.0)) * cell_size - p_from[i]) / way;
		delta[i] = cell_size / std::abs(way);
	}
	// Each step crosses one border along one axis, so going 2 cells across and 1 down visits 2 + 1
	// + 1 = 4 cells.
	const double cell_count = std::abs(double(end[0]) - pos[0]) + std::abs(double(end[1]) - pos[1]) + 1;
	const auto walk = [&](const auto &p_visit) {
		p_visit(pos[0], pos[1]);
		for (int i = 1; i < cell_count; ++i) {
			// An axis that has arrived leaves the rest to the other.
			const int axis = pos[1] == end[1] || (pos[0] != end[0] && next[0] < next[1]) ? 0 : 1;
			next[axis] += delta[axis];
			pos[axis] += step[axis];
			p_visit(pos[0], pos[1]);
		}
	};
	const Vector2 way = p_to - p_from, width = Vector2(std::abs(way.y), std::abs(way.x)) * real_t(0.5);
	const Rect2 bounds = Rect2(p_from, Size2()).expand(p_to);
	// True when the rectangle's corners don't all lie on one side of the segment, and both overlap along x and y.
	const auto test = [&](const Rect2 &p_rect) {
		// Compares the distance of the middle from the line with the rectangle's half extent
		// across it, both multiplied by the segment's length. For a segment from (0, 0) to (10, 0)
		// and a 4 by 4 rectangle around (5, 1), that is 10 against 20, so the line crosses it.
		const real_t distance = way.cross(p_rect.position + p_rect.size * real_t(0.5) - p_from);
		// Borders count here, because the bounds of a level or upright segment have no height or
		// width.
		return std::abs(distance) <= width.dot(p_rect.size) && p_rect.intersects(bounds, true);
	};
	return _query(test, cell_count, walk, r_objects, p_max_results, r_subindices);
}
