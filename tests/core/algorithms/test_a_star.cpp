#include "core/algorithms/a_star.h"
#include "core/object/class_db.h"
#include "core/script/script.h"
#include "core/variant/variant.h"
#include "tests/core/text/text_cases.h"
#include "tests/reports.h"

#include <functional>

// Goes through Variant, which knows how to write an array as text, and then to the `plain` for
// strings.
static std::string plain(const PoolIntArray &p_ids) { return plain(String(Variant(p_ids))); }

// A ladder: 0-1-2 below, 3-4-5 above, with rungs.
template <typename Graph, typename Position>
static void fill(Graph &r_graph) {
	// Three points to a row, so id 4 lies at (1, 1). Neighbours are 1 apart, which makes each step
	// cost 1 at the default weight.
	for (int id = 0; id < 6; ++id) {
		Position position;
		position.x = id % 3;
		position.y = id / 3;
		r_graph.add_point(id, position);
	}
	// 2 is left out, since it ends the lower row and 3 begins the upper one.
	for (const int id : { 0, 1, 3, 4 }) {
		r_graph.connect_points(id, id + 1);
	}
	for (int id = 0; id < 3; ++id) {
		r_graph.connect_points(id, id + 3);
	}
}

TEST(AStar, CheapestWay) {
	Ref<AStar> graph;
	graph.instance();
	fill<AStar, Vector3>(*graph.ptr());
	EXPECT_EQ(plain(graph->get_id_path(0, 2)), "[0, 1, 2]");
	EXPECT_EQ(plain(String(Variant(graph->get_point_path(0, 1)))), "[(0, 0, 0), (1, 0, 0)]");
	// Steps onto a heavy point cost more; one may start at a disabled point, but not enter it.
	graph->set_point_weight_scale(1, 4);
	graph->set_point_disabled(0);
	// Past 1 the way costs 1 * 4 + 1 = 5, while the detour over the upper row takes four steps of
	// 1 and costs 4.
	EXPECT_EQ(plain(graph->get_id_path(0, 2)), "[0, 3, 4, 5, 2]");
	EXPECT_EQ(plain(graph->get_id_path(2, 0)), "[]");
	// Start and end are the same here, so no point is entered and the disabled one still gives a
	// path.
	EXPECT_EQ(plain(graph->get_id_path(0, 0)), "[0]");
	graph->remove_point(4);
	// Without 4 the upper row is cut, so the heavy way remains although it costs 5.
	EXPECT_EQ(plain(graph->get_id_path(0, 2)), "[0, 1, 2]");
	graph->disconnect_points(1, 2);
	// 2 now leads only to 5, which lost its other neighbour with 4.
	EXPECT_EQ(plain(graph->get_id_path(0, 2)), "[]");
}

TEST(AStar, LikeTheSlowWay) {
	// Distances by repeated relaxation, against the length of the path found.
	constexpr int COUNT = 60;
	Ref<AStar> graph;
	graph.instance();
	real_t distances[COUNT][COUNT];
	for (int i = 0; i < COUNT; ++i) {
		// 61 is a prime, so the x of all 60 points differ and no two share a place. The weights
		// run from 1 to 4, as less than 1 would be refused.
		graph->add_point(i, Vector3(i * 37 % 61, i * 17 % 53, i * 7 % 13), 1 + i % 4);
		// Stands for "no way yet". Two of them still add up to a finite number, even in a float.
		std::fill_n(distances[i], COUNT, 1e20);
		distances[i][i] = 0;
	}
	// The weight is that of the point stepped onto, so the same connection may cost differently in
	// each direction.
	const auto step = [&](int p_from, int p_to) {
		return graph->get_point_position(p_from).distance_to(graph->get_point_position(p_to)) * graph->get_point_weight_scale(p_to);
	};
	for (int i = 0; i < COUNT; ++i) {
		// The last of the three closes a ring through all points, so each can be reached from
		// each, even where connections go one way only.
		for (const int other : { (i * 5 + 1) % COUNT, (i * 11 + 7) % COUNT, (i + 1) % COUNT }) {
			if (other != i) {
				graph->connect_points(i, other, i % 3 == 0);
				distances[i][other] = step(i, other);
				// A one-way connection must not wipe out a way back that an earlier round has
				// made, so the old distance stays.
				distances[other][i] = i % 3 == 0 ? step(other, i) : distances[other][i];
			}
		}
	}
	// `k` has to be the outermost loop: after its round, each distance is the shortest with no
	// points but 0 to `k` in between, and the next round builds on that.
	for (int k = 0; k < COUNT; ++k) {
		for (int i = 0; i < COUNT; ++i) {
			for (int j = 0; j < COUNT; ++j) {
				distances[i][j] = MIN(distances[i][j], distances[i][k] + distances[k][j]);
			}
		}
	}
	for (int from = 0; from < COUNT; from += 7) {
		for (int to = 0; to < COUNT; ++to) {
			const PoolIntArray path = graph->get_id_path(from, to);
			ASSERT_GT(path.size(), 0);
			real_t length = 0;
			for (int i = 1; i < path.size(); ++i) {
				length += step(path[i - 1], path[i]);
			}
			// Lengths are compared instead of ids, because two different ways may be equally
			// short. The tolerance takes up the rounding of sums made in a different order.
			EXPECT_NEAR(length, distances[from][to], 1e-3) << from << " to " << to;
		}
	}
}

TEST(AStar, ConnectionsHaveDirections) {
	Ref<AStar> graph;
	graph.instance();
	for (int id = 1; id <= 2; ++id) {
		graph->add_point(id, Vector3(id, 0, 0));
	}
	// Each step is followed by whether 1 leads to 2 and 2 to 1.
	const struct {
		// `connect` chooses between connecting and disconnecting; `forward` and `backward` are
		// what must hold afterwards.
		bool connect;
		int from, to;
		bool bidirectional, forward, backward;
	} steps[] = {
		{ true, 1, 2, false, true, false },
		{ true, 2, 1, false, true, true },
		{ false, 1, 2, false, false, true },
		{ false, 1, 2, false, false, true },
		{ true, 1, 2, true, true, true },
		{ false, 2, 1, false, true, false },
		{ false, 2, 1, true, false, false },
		{ true, 2, 1, false, false, true },
		{ false, 2, 1, false, false, false },
	};
	// The graph isn't reset between the steps, so each row builds on the one before. The fourth
	// repeats the third to show that taking away a missing connection changes nothing.
	for (const auto &s : steps) {
		s.connect ? graph->connect_points(s.from, s.to, s.bidirectional) : graph->disconnect_points(s.from, s.to, s.bidirectional);
		EXPECT_EQ(graph->are_points_connected(1, 2, false), s.forward) << &s - steps;
		EXPECT_EQ(graph->are_points_connected(2, 1, false), s.backward) << &s - steps;
		EXPECT_EQ(graph->are_points_connected(2, 1), s.forward || s.backward);
		// Only connections that lead away from 1 are counted, so the size is 1 or 0, just as
		// `forward` is.
		EXPECT_EQ(graph->get_point_connections(1).size(), s.forward);
		EXPECT_EQ(graph->get_id_path(2, 1).size() > 0, s.backward);
	}
	// One-way connections go with either of their points.
	graph->connect_points(1, 2, false);
	// The connection belongs to 1 and leads to 2, so removing 2 has to clear it from the other
	// point's list.
	graph->remove_point(2);
	EXPECT_EQ(graph->get_point_connections(1).size(), 0);
	EXPECT_FALSE(graph->are_points_connected(1, 2));
}

TEST(AStar, IdsAndClosestPoints) {
	Ref<AStar> graph;
	graph.instance();
	EXPECT_EQ(graph->get_available_point_id(), 1);
	EXPECT_EQ(graph->get_closest_point(Vector3()), -1);
	graph->add_point(5, Vector3(1, 0, 0));
	// An empty graph offers 1, but with only 5 taken the offer is 0.
	EXPECT_EQ(graph->get_available_point_id(), 0);
	graph->add_point(3, Vector3(-1, 0, 0));
	graph->add_point(0, Vector3(0, 0.5, 0));
	graph->set_point_disabled(0);
	// 0 is nearest but disabled. 3 and 5 are both 1 away, and 3 is expected although 5 was added
	// first.
	EXPECT_EQ(graph->get_closest_point(Vector3()), 3);
	EXPECT_EQ(graph->get_closest_point(Vector3(), true), 0);
	// There are points but no connections yet, so there is no segment to be close to and the
	// origin comes back.
	EXPECT_EQ(graph->get_closest_position_in_segment(Vector3(0.5, 2, 0)), Vector3());
	graph->connect_points(3, 5);
	EXPECT_EQ(graph->get_closest_position_in_segment(Vector3(0.5, 2, 0)), Vector3(0.5, 0, 0));
	// Adding an id that exists changes the point but must keep its connections.
	graph->add_point(3, Vector3(-9, 0, 0), 2);
	EXPECT_TRUE(graph->are_points_connected(3, 5));
	graph->remove_point(3);
	// The id just freed is offered, although 1 and 2 are free as well.
	EXPECT_EQ(graph->get_available_point_id(), 3);

	graph->clear();
	for (const int id : { 1, 70, 0, 3, 67 }) {
		graph->add_point(id, Vector3());
	}
	// This is neither the order of adding nor that of the ids. A change in how points are stored
	// may show here first.
	EXPECT_EQ(plain(String(Variant(graph->get_points()))), "[1, 0, 3, 67, 70]");
	EXPECT_EQ(graph->get_point_capacity(), 64);
	graph->reserve_space(200);
	// Clearing drops the points but keeps the reserved room.
	graph->clear();
	EXPECT_EQ(graph->get_point_capacity(), 200);
	EXPECT_EQ(graph->get_available_point_id(), 1);
	EXPECT_EQ(graph->get_points().size(), 0);

	Reports reports;
	const struct {
		std::function<void()> call;
		const char *report;
	} refused[] = {
		{ [&] { graph->add_point(-1, Vector3()); }, "AStar::add_point: Condition \"p_id < 0\" is true." },
		{ [&] { graph->add_point(1, Vector3(), 0.5); }, "AStar::add_point: Condition \"p_weight_scale < 1\" is true." },
		{ [&] { graph->get_point_position(1); }, "AStar::get_point_position: Condition \"!p_exists\" is true. Returned: Vector3()" },
		{ [&] { graph->connect_points(1, 1); }, "AStar::connect_points: Condition \"p_id == p_with_id\" is true." },
		{ [&] { graph->get_id_path(1, 2); }, "AStar::get_id_path: Condition \"!from_exists\" is true. Returned: PoolVector<int>()" },
		{ [&] { graph->reserve_space(INT_MAX); },
				"AStar::reserve_space: Condition \"p_num_nodes > MAX_RESERVED\" is true.: New capacity must not be greater than 67108864, "
				"was: 2147483647." },
		{ [&] { graph->reserve_space(0); },
				"AStar::reserve_space: Condition \"p_num_nodes <= 0\" is true.: New capacity must be greater than 0, was: 0." },
	};
	// The report must match as a whole, so each call may report only once. The graph is empty
	// here, so connecting 1 to itself also shows that equal ids are checked before the points are
	// looked up.
	for (const auto &c : refused) {
		c.call();
		EXPECT_EQ(reports.take(), c.report);
	}
	EXPECT_EQ(graph->get_point_count(), 0);
}

namespace {

// A script with one method.
class OneMethod : public ScriptInstance {
public:
	StringName method;
	std::function<Variant(int, int)> function;

	OneMethod(const StringName &p_method, const std::function<Variant(int, int)> &p_function) : method(p_method), function(p_function) {}

	bool set(const StringName &p_name, const Variant &p_value) override { return false; }
	bool get(const StringName &p_name, Variant &r_ret) const override { return false; }
	void get_property_list(List<PropertyInfo> *p_properties) const override {}
	Variant::Type get_property_type(const StringName &p_name, bool *r_is_valid) const override { return Variant::NIL; }
	void get_method_list(List<MethodInfo> *p_list) const override {}
	// Says yes to one name only, so a test can replace the cost or the estimate and leave the
	// other as it is.
	bool has_method(const StringName &p_method) const override { return p_method == method; }
	Variant call(const StringName &p_method, const Variant **p_args, int p_argcount, Variant::CallError &r_error) override {
		// Reads two arguments without looking at the name or the count, so it suits only methods
		// that are called with two ids.
		return function(*p_args[0], *p_args[1]);
	}
	void notification(int p_notification) override {}
	Ref<Script> get_script() const override { return Ref<Script>(); }
	RPCMode get_rpc_mode(const StringName &p_method) const override { return RPC_MODE_DISABLED; }
	RPCMode get_rset_mode(const StringName &p_variable) const override { return RPC_MODE_DISABLED; }
	ScriptLanguage *get_language() override { return nullptr; }
};

} // namespace

TEST(AStar, ScriptsDecideCosts) {
	Ref<AStar2D> graph;
	graph.instance();
	fill<AStar2D, Vector2>(*graph.ptr());
	EXPECT_EQ(plain(graph->get_id_path(0, 2)), "[0, 1, 2]");
	graph->set_script_instance(memnew(OneMethod("_compute_cost", [](int, int p_to) { return p_to == 1 ? 9.5 : 1.0; })));
	// Stepping onto 1 costs 9.5, so the short way comes to 10.5 and the detour to 4.
	EXPECT_EQ(plain(graph->get_id_path(0, 2)), "[0, 3, 4, 5, 2]");

	// What would break the search under way is refused.
	Reports reports;
	const std::function<void()> edits[] = {
		[&] { graph->clear(); },
		[&] { graph->remove_point(1); },
		[&] { graph->disconnect_points(0, 1); },
		[&] { graph->get_id_path(5, 0); },
	};
	for (const auto &edit : edits) {
		// Takes away the instance of the round before, whose function refers to that round's
		// `edit`.
		graph->set_script_instance(nullptr);
		graph->set_script_instance(memnew(OneMethod("_estimate_cost", [&](int, int) {
			edit();
			return 0;
		})));
		// An estimate of 0 is never too high, so the search still finds the cheapest way. That it
		// leads over 1 shows that neither the point nor its connection was lost to the edit.
		EXPECT_EQ(plain(graph->get_id_path(0, 2)), "[0, 1, 2]");
		EXPECT_FALSE(reports.take().empty());
	}
}

TEST(AStar, BoundMethods) {
	// Made by its name and used through `call`, so that the bound names and default arguments are
	// tested instead of the C++ methods.
	Ref<Reference> graph = Object::cast_to<Reference>(ClassDB::instance("AStar2D"));
	ASSERT_TRUE(graph.is_valid());
	graph->call("add_point", 1, Vector2(3, 4));
	graph->call("add_point", 2, Vector2(6, 8));
	graph->call("connect_points", 1, 2);
	// The way back exists because a connection goes both ways unless told otherwise.
	EXPECT_EQ(Variant(graph->call("get_point_path", 2, 1)), Variant(PoolVector2Array{ { 6, 8 }, { 3, 4 } }));
	graph->call("set_point_disabled", 2);
	EXPECT_EQ(int(graph->call("get_closest_point", Vector2(6, 8))), 1);
}
