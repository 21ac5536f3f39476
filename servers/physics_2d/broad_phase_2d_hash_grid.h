// Broad phase on a grid of square cells without bounds, of which only the occupied ones exist. The project's settings give the size
// of a cell, the number of hash buckets, and the size from which on an object is kept beside the grid.
//
// In the grid an element stands for more than its rectangle: it reaches a little further, and further still where it is going. Two
// elements are a pair while their reaches overlap, so the grid need not be searched again before an element leaves its reach. Only
// the rectangles themselves decide whether a pair overlaps.
#pragma once

#include "core/containers/element_pool.h"
#include "core/containers/local_vector.h"
#include "core/containers/oa_hash_map.h"
#include "core/containers/self_list.h"
#include "servers/physics_2d/broad_phase_2d_sw.h"

class BroadPhase2DHashGrid : public BroadPhase2DSW {
	struct Element;

	struct PairData {
		Element *elements[2];
		// Where the pair stands in each element's own list.
		uint32_t indices[2];
		bool overlapping = false;
		// What the pair callback returned.
		void *user_data = nullptr;
	};

	struct PairEntry {
		Element *other;
		PairData *data;
	};

	enum Place : int {
		PLACE_NONE,
		PLACE_CELLS,
		PLACE_LARGE_OBJECTS,
	};

	// Both ends included.
	struct CellRange {
		int from_x = 0;
		int from_y = 0;
		int to_x = 0;
		int to_y = 0;

		double get_count() const { return (double(to_x) - from_x + 1) * (double(to_y) - from_y + 1); }
	};

	struct Element {
		const ID id;
		CollisionObject2DSW *const owner;
		const int subindex;
		bool _static = false;
		Place place = PLACE_NONE;
		Rect2 rect;
		Rect2 reach;
		// The cells that the reach covers.
		CellRange cells;
		// The last query that found it.
		uint64_t query_pass = 0;
		LocalVector<PairEntry> pairs;
		SelfList<Element> link{ this };

		Element(ID p_id, CollisionObject2DSW *p_owner, int p_subindex) : id(p_id), owner(p_owner), subindex(p_subindex) {}
	};

	struct Occupant {
		Rect2 reach;
		Element *element;
	};

	struct CellBin {
		uint64_t key;
		LocalVector<Occupant> dynamic_set;
		LocalVector<Occupant> static_set;
		CellBin *next;
	};

	// Elements by number, and in the order of their numbers.
	OAHashMap<ID, Element *> elements;
	SelfList<Element>::List element_list;
	LocalVector<Element *> large_objects;
	ElementPool<Element> element_pool;
	ElementPool<PairData> pair_pool;
	ID last_id = 0;
	uint64_t query_pass = 1;

	int cell_size;
	// In cells.
	int large_object_threshold;
	HashDivisor bucket_count;
	CellBin **buckets;
	// Emptied bins, which keep their memory for the next cells.
	CellBin *free_bins = nullptr;

	PairCallback pair_callback = nullptr;
	void *pair_user_data = nullptr;
	UnpairCallback unpair_callback = nullptr;
	void *unpair_user_data = nullptr;

	Element *_find(ID p_id) const {
		Element *const *element = elements.lookup_ptr(p_id);
		return element ? *element : nullptr;
	}

	int _get_cell(real_t p_coordinate) const;
	CellRange _get_cells(const Rect2 &p_rect) const;
	bool _is_large(const Rect2 &p_rect) const;
	CellBin **_find_bin(int p_x, int p_y) const;

	void _pair_attempt(Element *p_elem, Element *p_with);
	void _unpair(Element *p_elem, uint32_t p_index);
	void _refresh_pairs(Element *p_elem);
	void _enter_grid(Element *p_elem, Place p_place, const Rect2 &p_reach);
	void _exit_grid(Element *p_elem);

	template <typename Test, typename Walk>
	int _query(const Test &p_test, double p_cell_count, const Walk &p_walk, CollisionObject2DSW **r_objects, int p_max_results,
			int *r_subindices);

public:
	BroadPhase2DHashGrid();
	~BroadPhase2DHashGrid() override;

	static BroadPhase2DSW *new_instance() { return memnew(BroadPhase2DHashGrid); }

	ID create(CollisionObject2DSW *p_object, int p_subindex) override;
	void move(ID p_id, const Rect2 &p_aabb) override;
	void set_static(ID p_id, bool p_static) override;
	void remove(ID p_id) override;

	CollisionObject2DSW *get_object(ID p_id) const override;
	bool is_static(ID p_id) const override;
	int get_subindex(ID p_id) const override;

	int query_segment(
			const Vector2 &p_from, const Vector2 &p_to, CollisionObject2DSW **r_objects, int p_max_results, int *r_subindices) override;
	int query_rect(const Rect2 &p_aabb, CollisionObject2DSW **r_objects, int p_max_results, int *r_subindices) override;

	void set_pair_callback(PairCallback p_callback, void *p_userdata) override;
	void set_unpair_callback(UnpairCallback p_callback, void *p_userdata) override;

	// Everything is told at once.
	void update() override {}
};
