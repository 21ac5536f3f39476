/*
 * Grows a convex hull from a triangle with two sides: each step takes the untried point that sees
 * the most volume, removes the triangles it sees and closes the hole with a cone of new ones.
 * Process runs SelectFarthestPoint, ProcessPoint and CleanUp in turn, after AddPoints and before
 * Export. The head of the vertex ring is a shared cursor: the steps act on the point that stands
 * there. Between steps the tagged vertices form one unbroken run that ends just before the head,
 * so a walk may stop where the tag changes.
 */
#include "libraries/vhacd/incremental_hull.h"

#include <utility>

namespace VHACD {

// Of a tetrahedron; what has less counts as flat.
static constexpr double NO_VOLUME = 1e-15;

void IncrementalHull::AddPoints(const std::vector<Vec3> &p_points) {
	for (const Vec3 &point : p_points) {
		m_vertices.Add()->m_pos = point;
	}
}

// Swaps what the nodes hold and leaves the nodes in place, so the run of tagged ones stays
// unbroken. Neither may be a corner of a triangle yet, as that triangle would change its shape.
void IncrementalHull::Exchange(Vertex *p_a, Vertex *p_b) {
	std::swap(p_a->m_pos, p_b->m_pos);
	std::swap(p_a->m_isApex, p_b->m_isApex);
}

// Without edges.
IncrementalHull::Face *IncrementalHull::AddFace(Vertex *p_a, Vertex *p_b, Vertex *p_c) {
	Face *face = m_triangles.Add();
	face->m_vertices[0] = p_a;
	face->m_vertices[1] = p_b;
	face->m_vertices[2] = p_c;
	return face;
}

// `p_fold` is the same triangle seen from behind, which it shares its edges with.
IncrementalHull::Face *IncrementalHull::MakeFace(Vertex *p_a, Vertex *p_b, Vertex *p_c, const Face *p_fold) {
	Face *face = AddFace(p_a, p_b, p_c);
	for (int i = 0; i < 3; ++i) {
		// Both faces of a fold have the same three edges, so it does no harm that an edge's ends
		// are overwritten here with another side of the triangle.
		Edge *edge = p_fold ? p_fold->m_edges[2 - i] : m_edges.Add();
		edge->m_vertices[0] = face->m_vertices[i];
		edge->m_vertices[1] = face->m_vertices[(i + 1) % 3];
		edge->m_triangles[p_fold ? 1 : 0] = face;
		face->m_edges[i] = edge;
	}
	return face;
}

// A triangle with two sides. False when all points lie on one line.
bool IncrementalHull::BuildInitialPolytope() {
	Vertex *a = m_vertices.GetHead();
	while (Cross(a->next->m_pos - a->m_pos, a->next->next->m_pos - a->m_pos) == Vec3()) {
		if (a->next == m_vertices.GetHead()) {
			return false;
		}
		a = a->next;
	}
	Vertex *b = a->next;
	Vertex *c = b->next;
	a->m_tag = b->m_tag = c->m_tag = true;
	MakeFace(c, b, a, MakeFace(a, b, c, nullptr));

	Vertex *d = c->next;
	m_vertices.SetHead(d);
	const auto is_flat = [&] { return std::abs(ComputeVolume4(a->m_pos, b->m_pos, c->m_pos, d->m_pos)) < NO_VOLUME; };
	// The untried points end where the ring comes round to `a`, which is tagged.
	while (is_flat() && !d->next->m_tag) {
		d = d->next;
	}
	if (!is_flat()) {
		if (d != m_vertices.GetHead()) {
			Exchange(d, m_vertices.GetHead());
		}
		return true;
	}
	// Points in one plane get another one above it for a while.
	m_isFlat = true;
	Vec3 middle;
	m_vertices.ForEach([&](const Vertex *p_vertex) { middle += p_vertex->m_pos; });
	middle = middle / double(m_vertices.GetSize());
	// Added behind `c`, the apex becomes the head and follows the tagged corners directly. The
	// flat points see no triangle until it is part of the hull, so it gets the first turn.
	m_vertices.SetHead(c);
	Vertex *apex = m_vertices.Add();
	apex->m_pos = middle + Normalized(Cross(b->m_pos - a->m_pos, c->m_pos - a->m_pos));
	apex->m_isApex = true;
	return true;
}

// What the head adds to the hull: the room below the triangles that it sees. A point that sees all of them sees none.
double IncrementalHull::ComputeVisibleVolume(bool p_mark) {
	double total = 0;
	size_t visible_count = 0;
	m_triangles.ForEach([&](Face *p_face) {
		Vertex *const *corners = p_face->m_vertices;
		// Negative when the head is on the outer side of the triangle: -0.6 adds 0.6 to the total,
		// which is six times the real room.
		const double volume = ComputeVolume4(corners[0]->m_pos, corners[1]->m_pos, corners[2]->m_pos, m_vertices.GetHead()->m_pos);
		if (volume < -NO_VOLUME) {
			total -= volume;
			++visible_count;
			if (p_mark) {
				p_face->m_visible = true;
				m_trianglesToDelete.push_back(p_face);
			}
		}
	});
	// With all triangles gone there would be no rim to build a cone on. The marks are taken back,
	// and ProcessPoint finds an empty list.
	if (p_mark && visible_count == m_triangles.GetSize()) {
		for (Face *face : m_trianglesToDelete) {
			face->m_visible = false;
		}
		m_trianglesToDelete.clear();
	}
	return total;
}

// Moves the farthest point to the head of the list of vertices.
bool IncrementalHull::SelectFarthestPoint(double p_min_volume) {
	Vertex *const first = m_vertices.GetHead();
	Vertex *best = nullptr;
	double largest = p_min_volume;
	for (; !m_vertices.GetHead()->m_tag; m_vertices.Next()) {
		// Only a larger volume replaces the best, so the first of equals wins.
		if (const double volume = ComputeVisibleVolume(false); volume > largest) {
			largest = volume;
			best = m_vertices.GetHead();
		}
	}
	m_vertices.SetHead(first);
	if (!best) {
		return false;
	}
	if (best != first) {
		Exchange(best, first);
	}
	return true;
}

// False for a point inside, which is gone then.
bool IncrementalHull::ProcessPoint() {
	ComputeVisibleVolume(true);
	Vertex *vertex = m_vertices.GetHead();
	if (m_trianglesToDelete.empty()) {
		// This moves the head on to the next vertex, so Process goes on without calling Next.
		m_vertices.Delete(vertex);
		return false;
	}
	m_edgesToDelete.clear();
	m_edgesToUpdate.clear();
	// An edge between two seen triangles goes; one with a single seen triangle is on the rim of
	// the hole. Edges made on the way land right behind the old head, where the walk has already
	// been, so it doesn't meet them while they lack a triangle.
	m_edges.ForEach([&](Edge *p_edge) {
		const int visible_count = p_edge->m_triangles[0]->m_visible + p_edge->m_triangles[1]->m_visible;
		if (visible_count == 2) {
			m_edgesToDelete.push_back(p_edge);
		} else if (visible_count == 1) {
			p_edge->m_newFace = MakeConeFace(p_edge, vertex);
			m_edgesToUpdate.push_back(p_edge);
		}
	});
	return true;
}

// From an edge that the point sees one side of up to the point. It runs against the triangle that it replaces.
IncrementalHull::Face *IncrementalHull::MakeConeFace(Edge *p_edge, Vertex *p_vertex) {
	Edge *sides[2];
	for (int i = 0; i < 2; ++i) {
		Edge *&side = p_edge->m_vertices[i]->m_duplicate;
		// Two rim edges meet at a corner. The first makes the side edge and the second finds it
		// here, which joins the neighbouring faces of the cone.
		if (!side) {
			side = m_edges.Add();
			side->m_vertices[0] = p_edge->m_vertices[i];
			side->m_vertices[1] = p_vertex;
		}
		sides[i] = side;
	}
	const Face *seen = p_edge->m_triangles[0]->m_visible ? p_edge->m_triangles[0] : p_edge->m_triangles[1];
	Vertex *first = p_edge->m_vertices[0];
	Vertex *second = p_edge->m_vertices[1];
	int place = 0;
	while (seen->m_vertices[place] != first) {
		++place;
	}
	Face *face;
	// A seen triangle (first, second, x) is replaced by (first, second, point), and one that runs
	// from second to first by (second, first, point). The direction along the edge is kept, so the
	// new face looks outwards too.
	if (seen->m_vertices[(place + 1) % 3] != second) {
		face = AddFace(second, first, p_vertex);
		face->m_edges[0] = p_edge;
		face->m_edges[1] = sides[0];
	} else {
		face = AddFace(first, second, p_vertex);
		face->m_edges[0] = sides[0];
		face->m_edges[1] = p_edge;
	}
	face->m_edges[2] = sides[1];
	for (Edge *side : sides) {
		side->m_triangles[side->m_triangles[0] ? 1 : 0] = face;
	}
	return face;
}

void IncrementalHull::CleanEdges() {
	for (Edge *edge : m_edgesToUpdate) {
		// The new face takes the slot of the seen triangle. The mark is read from that triangle,
		// so this must happen before CleanTriangles deletes it.
		edge->m_triangles[edge->m_triangles[0]->m_visible ? 0 : 1] = edge->m_newFace;
		edge->m_newFace = nullptr;
	}
	for (Edge *edge : m_edgesToDelete) {
		m_edges.Delete(edge);
	}
	m_edgesToUpdate.clear();
	m_edgesToDelete.clear();
}

void IncrementalHull::CleanTriangles() {
	for (Face *face : m_trianglesToDelete) {
		m_triangles.Delete(face);
	}
	m_trianglesToDelete.clear();
}

// Drops corners that the new point has swallowed.
void IncrementalHull::CleanUp(uint32_t &r_added) {
	CleanEdges();
	CleanTriangles();
	m_edges.ForEach([](const Edge *p_edge) { p_edge->m_vertices[0]->m_onHull = p_edge->m_vertices[1]->m_onHull = true; });
	Vertex *vertex = m_vertices.GetHead()->prev;
	while (vertex->m_tag && vertex != m_vertices.GetHead()) {
		Vertex *before = vertex->prev;
		if (vertex->m_onHull) {
			// Otherwise the next point would get a side edge that leads to the present one.
			vertex->m_duplicate = nullptr;
			vertex->m_onHull = false;
		} else {
			m_vertices.Delete(vertex);
			// A swallowed corner frees its place under the limit: a point that swallows two takes
			// the count from 10 to 11 and then to 9.
			--r_added;
		}
		vertex = before;
	}
}

// Every edge has two triangles, and these have the edge.
bool IncrementalHull::CheckConsistency() const {
	bool is_consistent = true;
	m_edges.ForEach([&](const Edge *p_edge) { is_consistent &= p_edge->m_triangles[0] && p_edge->m_triangles[1]; });
	m_triangles.ForEach([&](const Face *p_face) {
		for (const Edge *edge : p_face->m_edges) {
			// Exactly one slot must hold the face; both or neither is a failure.
			is_consistent &= (edge->m_triangles[0] == p_face) != (edge->m_triangles[1] == p_face);
		}
	});
	return is_consistent;
}

// Takes away the point above the plane, with its triangles; the others get a twin that is seen from behind.
void IncrementalHull::FinishFlat() {
	std::vector<const Face *> faces;
	m_triangles.ForEach([&](Face *p_face) {
		if (!p_face->m_vertices[0]->m_isApex && !p_face->m_vertices[1]->m_isApex && !p_face->m_vertices[2]->m_isApex) {
			faces.push_back(p_face);
			return;
		}
		m_trianglesToDelete.push_back(p_face);
	});
	CleanTriangles();
	// The faces that stay now point to edges that are gone, so the hull can't grow any more.
	// Export needs only their corners.
	m_edges.Clear();
	m_vertices.ForEach([this](Vertex *p_vertex) {
		if (p_vertex->m_isApex) {
			m_vertices.Delete(p_vertex);
		}
	});
	for (const Face *face : faces) {
		AddFace(face->m_vertices[1], face->m_vertices[0], face->m_vertices[2]);
	}
}

IncrementalHull::Result IncrementalHull::Process(uint32_t p_limit, double p_min_volume) {
	if (p_limit <= 2 || m_vertices.GetSize() <= 2) {
		return TOO_FEW_POINTS;
	}
	if (m_vertices.GetSize() == 3) {
		Vertex *a = m_vertices.GetHead();
		// Three points need no growing: one triangle for each side, without edges.
		AddFace(a, a->next, a->next->next);
		AddFace(a->next, a, a->next->next);
		return SUCCESS;
	}
	if (!BuildInitialPolytope()) {
		return ALL_ON_ONE_LINE;
	}
	uint32_t added = 3;
	// Below five corners any volume above 0 will do; from then on `p_min_volume` decides.
	while (!m_vertices.GetHead()->m_tag && added < p_limit && SelectFarthestPoint(added < 5 ? 0 : p_min_volume)) {
		m_vertices.GetHead()->m_tag = true;
		if (!ProcessPoint()) {
			continue;
		}
		++added;
		CleanUp(added);
		if (!CheckConsistency()) {
			// The apex is none of the caller's points, so it must go after a failure too.
			if (m_isFlat) {
				FinishFlat();
			}
			return INCONSISTENT;
		}
		m_vertices.Next();
	}
	// Points that never had a turn are no corners. The loop ends because tagged ones remain.
	while (!m_vertices.GetHead()->m_tag) {
		m_vertices.Delete(m_vertices.GetHead());
	}
	if (m_isFlat) {
		FinishFlat();
	}
	return SUCCESS;
}

void IncrementalHull::Export(HullMesh &r_mesh) const {
	r_mesh.Clear();
	m_vertices.ForEach([&](Vertex *p_vertex) {
		// The triangles look these numbers up, so all vertices are numbered first, from 0 in the
		// order of the ring.
		p_vertex->m_id = uint32_t(r_mesh.m_points.size());
		r_mesh.m_points.push_back(p_vertex->m_pos);
	});
	m_triangles.ForEach([&](const Face *p_face) {
		r_mesh.m_triangles.push_back({ p_face->m_vertices[0]->m_id, p_face->m_vertices[1]->m_id, p_face->m_vertices[2]->m_id });
	});
}

} // namespace VHACD
