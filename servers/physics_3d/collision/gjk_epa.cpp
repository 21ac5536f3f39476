#include "servers/physics_3d/collision/gjk_epa.h"

#include "servers/physics_3d/collision/shape_sw.h"

namespace {

constexpr int next_of_three[3] = { 1, 2, 0 };
constexpr int previous_of_three[3] = { 2, 0, 1 };

constexpr real_t triple_product(const Vector3 &p_a, const Vector3 &p_b, const Vector3 &p_c) { return p_a.dot(p_b.cross(p_c)); }

// A point of the difference A - B, and the point of A that it comes from.
struct GjkSupportVertex {
	Vector3 on_a;
	Vector3 w;
};

struct GjkEpaShapePair {
	const ShapeSW *shape_a;
	const Transform &transform_a;
	real_t margin_a;
	const ShapeSW *shape_b;
	const Transform &transform_b;
	real_t margin_b;

	// In the world. Directions may have any length.
	static Vector3 get_support(const ShapeSW *p_shape, const Transform &p_transform, real_t p_margin, const Vector3 &p_direction) {
		Vector3 local = p_transform.basis.xform_inv(p_direction).normalized();
		if (p_margin == 0) {
			return p_transform.xform(p_shape->get_support(local));
		}
		if (local == Vector3()) {
			local = Vector3(-1, -1, -1).normalized();
		}
		return p_transform.xform(p_shape->get_support(local) + local * p_margin);
	}

	void support(const Vector3 &p_direction, GjkSupportVertex &r_vertex) const {
		r_vertex.on_a = get_support(shape_a, transform_a, margin_a, p_direction);
		r_vertex.w = r_vertex.on_a - get_support(shape_b, transform_b, margin_b, -p_direction);
	}
};

// Up to four vertices, with the weights that make their closest point to the origin.
struct GjkSimplex {
	GjkSupportVertex *c[4];
	real_t p[4];
	int rank = 0;
};

// The point of a simplex that is closest to the origin; its squared distance, -1 for a simplex that is flat; the weights of the vertices; a
// bit for each vertex that takes part. The point is truer than what the weights make of vertices that lie far apart.
struct Projection {
	real_t squared_distance = -1;
	Vector3 point;
	real_t weights[4] = {};
	int mask = 0;
};

Projection closest_to_origin_segment(const Vector3 &p_a, const Vector3 &p_b) {
	const Vector3 edge = p_b - p_a;
	const real_t length_squared = edge.length_squared();
	if (!(length_squared > 0)) {
		return {};
	}
	const real_t t = -p_a.dot(edge) / length_squared;
	if (t >= 1) {
		return { p_b.length_squared(), p_b, { 0, 1 }, 2 };
	}
	if (t <= 0) {
		return { p_a.length_squared(), p_a, { 1, 0 }, 1 };
	}
	Vector3 point = p_a + edge * t;
	point -= edge * (point.dot(edge) / length_squared);
	return { point.length_squared(), point, { 1 - t, t }, 3 };
}

Projection closest_to_origin_triangle(const Vector3 &p_a, const Vector3 &p_b, const Vector3 &p_c) {
	const Vector3 *vertices[] = { &p_a, &p_b, &p_c };
	const Vector3 edges[] = { p_a - p_b, p_b - p_c, p_c - p_a };
	const Vector3 n = edges[0].cross(edges[1]);
	const real_t length_squared = n.length_squared();
	Projection best;
	if (!(length_squared > 0)) {
		return best;
	}
	for (int i = 0; i < 3; ++i) {
		if (vertices[i]->dot(edges[i].cross(n)) <= 0) {
			continue;
		}
		const int j = next_of_three[i];
		const Projection side = closest_to_origin_segment(*vertices[i], *vertices[j]);
		if (best.squared_distance < 0 || side.squared_distance < best.squared_distance) {
			best.squared_distance = side.squared_distance;
			best.point = side.point;
			best.mask = (side.mask & 1 ? 1 << i : 0) + (side.mask & 2 ? 1 << j : 0);
			best.weights[i] = side.weights[0];
			best.weights[j] = side.weights[1];
			best.weights[next_of_three[j]] = 0;
		}
	}
	if (best.squared_distance < 0) {
		const real_t length = std::sqrt(length_squared);
		const Vector3 point = n * (p_a.dot(n) / length_squared);
		best.squared_distance = point.length_squared();
		best.point = point;
		best.mask = 7;
		best.weights[0] = edges[1].cross(p_b - point).length() / length;
		best.weights[1] = edges[2].cross(p_c - point).length() / length;
		best.weights[2] = 1 - (best.weights[0] + best.weights[1]);
	}
	return best;
}

Projection closest_to_origin_tetrahedron(const Vector3 &p_a, const Vector3 &p_b, const Vector3 &p_c, const Vector3 &p_d) {
	const Vector3 *vertices[] = { &p_a, &p_b, &p_c, &p_d };
	const Vector3 edges[] = { p_a - p_d, p_b - p_d, p_c - p_d };
	const real_t volume = triple_product(edges[0], edges[1], edges[2]);
	Projection best;
	if (!(volume * p_a.dot((p_b - p_c).cross(p_a - p_b)) <= 0 && std::abs(volume) > 0)) {
		return best;
	}
	for (int i = 0; i < 3; ++i) {
		const int j = next_of_three[i];
		if (volume * p_d.dot(edges[i].cross(edges[j])) <= 0) {
			continue;
		}
		const Projection side = closest_to_origin_triangle(*vertices[i], *vertices[j], p_d);
		if (best.squared_distance < 0 || side.squared_distance < best.squared_distance) {
			best.squared_distance = side.squared_distance;
			best.point = side.point;
			best.mask = (side.mask & 1 ? 1 << i : 0) + (side.mask & 2 ? 1 << j : 0) + (side.mask & 4 ? 8 : 0);
			best.weights[i] = side.weights[0];
			best.weights[j] = side.weights[1];
			best.weights[next_of_three[j]] = 0;
			best.weights[3] = side.weights[2];
		}
	}
	if (best.squared_distance < 0) {
		best.squared_distance = 0;
		best.mask = 15;
		best.weights[0] = triple_product(p_c, p_b, p_d) / volume;
		best.weights[1] = triple_product(p_a, p_c, p_d) / volume;
		best.weights[2] = triple_product(p_b, p_a, p_d) / volume;
		best.weights[3] = 1 - (best.weights[0] + best.weights[1] + best.weights[2]);
	}
	return best;
}

class GjkSolver {
	static constexpr int MAX_ITERATIONS = 128;
	// Distances below it are none; relative, it ends the search.
	static constexpr double ACCURACY = 1e-4;
	// Support points nearer to each other than the square root are the same.
	static constexpr double MIN_SQUARED_STEP = 1e-4;

	GjkSupportVertex store[4];
	GjkSupportVertex *_free[4];
	int free_count = 0;
	GjkSimplex simplices[2];

public:
	enum Status {
		VALID,
		// The origin lies in or on the difference: the shapes touch.
		INSIDE,
		FAILED,
	};

	const GjkEpaShapePair &pair;
	// The final one.
	GjkSimplex *simplex = &simplices[0];

	explicit GjkSolver(const GjkEpaShapePair &p_pair) : pair(p_pair) {}

	void push_support_vertex(const Vector3 &p_direction) {
		simplex->p[simplex->rank] = 0;
		simplex->c[simplex->rank] = _free[--free_count];
		pair.support(p_direction, *simplex->c[simplex->rank++]);
	}
	void pop_vertex() { _free[free_count++] = simplex->c[--simplex->rank]; }

	// Whoever only asks whether there is a gap gets the answer with the first direction that shows one.
	Status solve(const Vector3 &p_guess, bool p_seeks_gap = false);
	// Adds vertices until the simplex has a volume that the polytope can grow from.
	bool grow_to_tetrahedron();
};

GjkSolver::Status GjkSolver::solve(const Vector3 &p_guess, bool p_seeks_gap) {
	for (GjkSupportVertex &vertex : store) {
		_free[free_count++] = &vertex;
	}
	const Vector3 first_direction = p_guess.length_squared() > 0 ? -p_guess : Vector3(1, 0, 0);
	push_support_vertex(first_direction);
	simplex->p[0] = 1;
	Vector3 ray = simplex->c[0]->w;
	if (p_seeks_gap && ray.dot(first_direction) < -ACCURACY * first_direction.length()) {
		return VALID;
	}
	Vector3 last_points[4] = { ray, ray, ray, ray };
	int last_point = 0;
	// Without a gap in sight, only what is the same is no progress.
	const double min_squared_step = p_seeks_gap ? 1e-10 : MIN_SQUARED_STEP;
	// How far the shapes are apart at least.
	real_t alpha = 0;
	for (int i = 0; i < MAX_ITERATIONS; ++i) {
		const real_t distance = ray.length();
		if (distance < ACCURACY) {
			return INSIDE;
		}
		push_support_vertex(-ray);
		const Vector3 w = simplex->c[simplex->rank - 1]->w;
		alpha = MAX(ray.dot(w) / distance, alpha);
		if (p_seeks_gap && alpha > ACCURACY) {
			return VALID;
		}
		bool is_repeated = false;
		for (const Vector3 &point : last_points) {
			is_repeated = is_repeated || (w - point).length_squared() < min_squared_step;
		}
		if (is_repeated) {
			pop_vertex();
			return p_seeks_gap ? INSIDE : VALID;
		}
		last_point = (last_point + 1) & 3;
		last_points[last_point] = w;

		if ((distance - alpha) - ACCURACY * distance <= 0) {
			pop_vertex();
			return VALID;
		}

		GjkSupportVertex *const *c = simplex->c;
		const Projection closest = simplex->rank == 2 ? closest_to_origin_segment(c[0]->w, c[1]->w)
				: simplex->rank == 3				  ? closest_to_origin_triangle(c[0]->w, c[1]->w, c[2]->w)
													  : closest_to_origin_tetrahedron(c[0]->w, c[1]->w, c[2]->w, c[3]->w);
		// A simplex that is flat, or so thin that it seems to come nearer than the gap that was found.
		if (!(closest.squared_distance >= 0) || (alpha > ACCURACY && closest.squared_distance < alpha * alpha * real_t(0.25))) {
			pop_vertex();
			return VALID;
		}
		GjkSimplex *next = simplex == &simplices[0] ? &simplices[1] : &simplices[0];
		next->rank = 0;
		ray = closest.point;
		for (int j = 0; j < simplex->rank; ++j) {
			if (closest.mask & 1 << j) {
				next->c[next->rank] = c[j];
				next->p[next->rank++] = closest.weights[j];
			} else {
				_free[free_count++] = c[j];
			}
		}
		simplex = next;
		if (closest.mask == 15) {
			return INSIDE;
		}
	}
	return alpha > ACCURACY ? VALID : FAILED;
}

bool GjkSolver::grow_to_tetrahedron() {
	const auto grows_along = [&](const Vector3 &p_direction) {
		for (const Vector3 &direction : { p_direction, -p_direction }) {
			push_support_vertex(direction);
			if (grow_to_tetrahedron()) {
				return true;
			}
			pop_vertex();
		}
		return false;
	};
	GjkSupportVertex *const *c = simplex->c;
	static constexpr Vector3 axes[] = { Vector3(1, 0, 0), Vector3(0, 1, 0), Vector3(0, 0, 1) };
	switch (simplex->rank) {
		case 1:
			for (const Vector3 &axis : axes) {
				if (grows_along(axis)) {
					return true;
				}
			}
			return false;
		case 2:
			for (const Vector3 &axis : axes) {
				const Vector3 direction = (c[1]->w - c[0]->w).cross(axis);
				if (direction.length_squared() > 0 && grows_along(direction)) {
					return true;
				}
			}
			return false;
		case 3: {
			const Vector3 direction = (c[1]->w - c[0]->w).cross(c[2]->w - c[0]->w);
			return direction.length_squared() > 0 && grows_along(direction);
		}
		case 4: return std::abs(triple_product(c[0]->w - c[3]->w, c[1]->w - c[3]->w, c[2]->w - c[3]->w)) > 0;
	}
	return false;
}

// A face of the polytope. Edge i runs from vertex i to the next one, counter-clockwise seen from outside.
struct EpaFace {
	Vector3 n;
	// From the origin.
	real_t d;
	GjkSupportVertex *c[3];
	// The neighbour at each edge, and which of its edges that is.
	EpaFace *f[3];
	uint8_t e[3];
	// The last expansion that saw the face.
	uint8_t pass;
	EpaFace *previous;
	EpaFace *next;
};

struct EpaFaceList {
	EpaFace *root = nullptr;
	int count = 0;

	void push_front(EpaFace *p_face) {
		p_face->previous = nullptr;
		p_face->next = root;
		if (root) {
			root->previous = p_face;
		}
		root = p_face;
		++count;
	}
	void remove(EpaFace *p_face) {
		(p_face->previous ? p_face->previous->next : root) = p_face->next;
		if (p_face->next) {
			p_face->next->previous = p_face->previous;
		}
		--count;
	}
};

// The ring of new faces around a new vertex.
struct EpaHorizon {
	EpaFace *current = nullptr;
	EpaFace *first = nullptr;
	int count = 0;
};

class EpaSolver {
	static constexpr int MAX_VERTICES = 128;
	static constexpr int MAX_FACES = MAX_VERTICES * 2;
	static constexpr int MAX_ITERATIONS = 255;
	static constexpr double ACCURACY = 1e-5;

	// Filled as far as they are used: most bodies need a few of them.
	// Not `char`: that would be the engine's `new` with a description, which takes memory.
	alignas(GjkSupportVertex) uint8_t _vertices[MAX_VERTICES * sizeof(GjkSupportVertex)];
	alignas(EpaFace) uint8_t _faces[MAX_FACES * sizeof(EpaFace)];
	int vertex_count = 0;
	int face_count = 0;
	EpaFaceList hull;
	EpaFaceList stock;

	static void _bind(EpaFace *p_a, int p_edge_a, EpaFace *p_b, int p_edge_b) {
		p_a->f[p_edge_a] = p_b;
		p_a->e[p_edge_a] = uint8_t(p_edge_b);
		p_b->f[p_edge_b] = p_a;
		p_b->e[p_edge_b] = uint8_t(p_edge_a);
	}
	void _retire(EpaFace *p_face) {
		hull.remove(p_face);
		stock.push_front(p_face);
	}

	EpaFace *make_face(GjkSupportVertex *p_a, GjkSupportVertex *p_b, GjkSupportVertex *p_c, bool p_is_forced);
	static bool outside_edge_distance(const EpaFace *p_face, GjkSupportVertex *p_a, GjkSupportVertex *p_b, real_t &r_distance);
	bool grow_horizon(uint8_t p_pass, GjkSupportVertex *p_vertex, EpaFace *p_face, int p_edge, EpaHorizon &r_horizon);
	EpaFace *closest_face() const;

public:
	// The face of the difference that is closest to the origin: its vertices with the weights of the closest point, where it looks
	// and how far it lies. Without a polytope, one vertex and no depth.
	GjkSimplex result;
	Vector3 normal;
	real_t depth = 0;

	void solve(GjkSolver &p_gjk, const Vector3 &p_guess, real_t p_accuracy);
};

EpaFace *EpaSolver::make_face(GjkSupportVertex *p_a, GjkSupportVertex *p_b, GjkSupportVertex *p_c, bool p_is_forced) {
	EpaFace *face = stock.root;
	if (face) {
		stock.remove(face);
	} else if (face_count < MAX_FACES) {
		face = new (static_cast<void *>(_faces + sizeof(EpaFace) * face_count++)) EpaFace;
	} else {
		return nullptr;
	}
	face->pass = 0;
	face->c[0] = p_a;
	face->c[1] = p_b;
	face->c[2] = p_c;
	face->n = (p_b->w - p_a->w).cross(p_c->w - p_a->w);
	const real_t length = face->n.length();
	if (length > ACCURACY) {
		if (!outside_edge_distance(face, p_a, p_b, face->d) && !outside_edge_distance(face, p_b, p_c, face->d) &&
				!outside_edge_distance(face, p_c, p_a, face->d)) {
			face->d = p_a->w.dot(face->n) / length;
		}
		face->n /= length;
		if (p_is_forced || face->d >= -ACCURACY) {
			hull.push_front(face);
			return face;
		}
	}
	stock.push_front(face);
	return nullptr;
}

// When the origin lies beyond an edge, the face is as far as that edge.
bool EpaSolver::outside_edge_distance(const EpaFace *p_face, GjkSupportVertex *p_a, GjkSupportVertex *p_b, real_t &r_distance) {
	const Vector3 &a = p_a->w, &b = p_b->w;
	const Vector3 edge = b - a;
	if (!(a.dot(edge.cross(p_face->n)) < 0)) {
		return false;
	}
	if (a.dot(edge) > 0) {
		r_distance = a.length();
	} else if (b.dot(edge) < 0) {
		r_distance = b.length();
	} else {
		const real_t ab = a.dot(b);
		r_distance = std::sqrt(double(MAX((a.length_squared() * b.length_squared() - ab * ab) / edge.length_squared(), real_t(0))));
	}
	return true;
}

// Takes away the faces that the new vertex sees, from this one on, and closes the rim with new ones.
bool EpaSolver::grow_horizon(uint8_t p_pass, GjkSupportVertex *p_vertex, EpaFace *p_face, int p_edge, EpaHorizon &r_horizon) {
	if (p_face->pass == p_pass) {
		return false;
	}
	const int next = next_of_three[p_edge], previous = previous_of_three[p_edge];
	if (p_face->n.dot(p_vertex->w) - p_face->d < -ACCURACY) {
		EpaFace *face = make_face(p_face->c[next], p_face->c[p_edge], p_vertex, false);
		if (!face) {
			return false;
		}
		_bind(face, 0, p_face, p_edge);
		if (r_horizon.current) {
			_bind(r_horizon.current, 1, face, 2);
		} else {
			r_horizon.first = face;
		}
		r_horizon.current = face;
		++r_horizon.count;
		return true;
	}
	p_face->pass = p_pass;
	if (!grow_horizon(p_pass, p_vertex, p_face->f[next], p_face->e[next], r_horizon) ||
			!grow_horizon(p_pass, p_vertex, p_face->f[previous], p_face->e[previous], r_horizon)) {
		return false;
	}
	_retire(p_face);
	return true;
}

EpaFace *EpaSolver::closest_face() const {
	EpaFace *closest = hull.root;
	for (EpaFace *face = closest->next; face; face = face->next) {
		if (face->d * face->d < closest->d * closest->d) {
			closest = face;
		}
	}
	return closest;
}

void EpaSolver::solve(GjkSolver &p_gjk, const Vector3 &p_guess, real_t p_accuracy) {
	GjkSimplex &simplex = *p_gjk.simplex;
	EpaFace *faces[4] = {};
	if (simplex.rank > 1 && p_gjk.grow_to_tetrahedron()) {
		GjkSupportVertex **c = simplex.c;
		if (triple_product(c[0]->w - c[3]->w, c[1]->w - c[3]->w, c[2]->w - c[3]->w) < 0) {
			SWAP(c[0], c[1]);
		}
		faces[0] = make_face(c[0], c[1], c[2], true);
		faces[1] = make_face(c[1], c[0], c[3], true);
		faces[2] = make_face(c[2], c[1], c[3], true);
		faces[3] = make_face(c[0], c[2], c[3], true);
	}
	if (hull.count != 4) {
		const real_t length = p_guess.length();
		normal = length > 0 ? -p_guess / length : Vector3(1, 0, 0);
		result.rank = 1;
		result.c[0] = simplex.c[0];
		result.p[0] = 1;
		return;
	}
	_bind(faces[0], 0, faces[1], 0);
	_bind(faces[0], 1, faces[2], 0);
	_bind(faces[0], 2, faces[3], 0);
	_bind(faces[1], 1, faces[3], 2);
	_bind(faces[1], 2, faces[2], 1);
	_bind(faces[2], 2, faces[3], 1);

	EpaFace *best = closest_face();
	EpaFace outer = *best;
	for (int i = 0; i < MAX_ITERATIONS && vertex_count < MAX_VERTICES; ++i) {
		auto *vertex = new (static_cast<void *>(_vertices + sizeof(GjkSupportVertex) * vertex_count++)) GjkSupportVertex;
		const uint8_t pass = uint8_t(i + 1);
		best->pass = pass;
		p_gjk.pair.support(best->n, *vertex);
		if (!(best->n.dot(vertex->w) - best->d > p_accuracy)) {
			break;
		}
		EpaHorizon horizon;
		bool is_valid = true;
		for (int j = 0; j < 3 && is_valid; ++j) {
			is_valid = grow_horizon(pass, vertex, best->f[j], best->e[j], horizon);
		}
		if (!is_valid || horizon.count < 3) {
			break;
		}
		_bind(horizon.current, 1, horizon.first, 2);
		_retire(best);
		best = closest_face();
		outer = *best;
	}

	normal = outer.n;
	depth = outer.d;
	const Vector3 point = normal * depth;
	real_t sum = 0;
	result.rank = 3;
	for (int i = 0; i < 3; ++i) {
		result.c[i] = outer.c[i];
		result.p[i] = (outer.c[next_of_three[i]]->w - point).cross(outer.c[previous_of_three[i]]->w - point).length();
		sum += result.p[i];
	}
	for (int i = 0; i < 3; ++i) {
		result.p[i] /= sum;
	}
}

} // namespace

bool gjk_epa_calculate_distance(const ShapeSW *p_shape_a, const Transform &p_transform_a, const ShapeSW *p_shape_b,
		const Transform &p_transform_b, Vector3 &r_point_a, Vector3 &r_point_b, real_t p_margin_a, real_t p_margin_b) {
	const GjkEpaShapePair pair = { p_shape_a, p_transform_a, p_margin_a, p_shape_b, p_transform_b, p_margin_b };
	GjkSolver gjk(pair);
	if (gjk.solve(p_transform_b.origin - p_transform_a.origin) != GjkSolver::VALID) {
		return false;
	}
	r_point_a = r_point_b = Vector3();
	for (int i = 0; i < gjk.simplex->rank; ++i) {
		const GjkSupportVertex &vertex = *gjk.simplex->c[i];
		r_point_a += vertex.on_a * gjk.simplex->p[i];
		r_point_b += (vertex.on_a - vertex.w) * gjk.simplex->p[i];
	}
	return true;
}

bool gjk_epa_is_apart(const ShapeSW *p_shape_a, const Transform &p_transform_a, const ShapeSW *p_shape_b, const Transform &p_transform_b,
		const Vector3 &p_way_to_b) {
	const GjkEpaShapePair pair = { p_shape_a, p_transform_a, 0, p_shape_b, p_transform_b, 0 };
	return GjkSolver(pair).solve(-p_way_to_b, true) == GjkSolver::VALID;
}

bool gjk_epa_calculate_penetration(const ShapeSW *p_shape_a, const Transform &p_transform_a, const ShapeSW *p_shape_b,
		const Transform &p_transform_b, CollisionSolverSW::ContactResultFunction p_result_function, void *p_userdata, bool p_swap,
		real_t p_margin_a, real_t p_margin_b, real_t p_accuracy) {
	const GjkEpaShapePair pair = { p_shape_a, p_transform_a, p_margin_a, p_shape_b, p_transform_b, p_margin_b };
	const Vector3 guess = p_transform_a.origin - p_transform_b.origin;
	GjkSolver gjk(pair);
	if (gjk.solve(guess) != GjkSolver::INSIDE) {
		return false;
	}
	EpaSolver epa;
	epa.solve(gjk, guess, p_accuracy);
	Vector3 point_a;
	for (int i = 0; i < epa.result.rank; ++i) {
		point_a += epa.result.c[i]->on_a * epa.result.p[i];
	}
	const Vector3 point_b = point_a - epa.normal * epa.depth;
	if (p_result_function) {
		p_result_function(p_swap ? point_b : point_a, p_swap ? point_a : point_b, p_swap ? epa.normal : -epa.normal, p_userdata);
	}
	return true;
}
