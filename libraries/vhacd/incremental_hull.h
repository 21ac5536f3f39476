// A convex hull that grows by one point at a time, always by the one that adds most:
//
//	IncrementalHull hull;
//	hull.AddPoints(points);
//	hull.Process(64, 0.1);           at most 64 corners, each worth a volume of 0.1 or more
//	hull.Export(mesh);
//
// Corners, edges and triangles lie in rings whose order decides which of equals comes first.
#pragma once

#include "libraries/vhacd/hull_mesh.h"

namespace VHACD {

template <typename T>
class CircularList {
public:
	struct Node : T {
		Node *next;
		Node *prev;
	};

private:
	Node *_head = nullptr;
	size_t _size = 0;

public:
	CircularList() = default;
	CircularList(const CircularList &) = delete;
	CircularList &operator=(const CircularList &) = delete;
	~CircularList() { Clear(); }

	Node *GetHead() const { return _head; }
	void SetHead(Node *p_node) { _head = p_node; }
	void Next() { _head = _head->next; }
	size_t GetSize() const { return _size; }

	// Comes behind the head and takes its place.
	Node *Add() {
		Node *node = new Node();
		if (_head) {
			node->next = _head->next;
			node->prev = _head;
			_head->next->prev = node;
			_head->next = node;
		} else {
			node->next = node->prev = node;
		}
		_head = node;
		++_size;
		return node;
	}
	// The one behind a deleted head becomes the head.
	void Delete(Node *p_node) {
		if (_size == 1) {
			_head = nullptr;
		} else {
			p_node->prev->next = p_node->next;
			p_node->next->prev = p_node->prev;
			if (_head == p_node) {
				_head = p_node->next;
			}
		}
		delete p_node;
		--_size;
	}
	void Clear() {
		while (_head) {
			Delete(_head);
		}
	}
	// Once round from the head; what is added or deleted on the way may be so only behind the visitor.
	template <typename F>
	void ForEach(const F &p_visit) const {
		Node *node = _head;
		for (size_t i = _size; i > 0; --i) {
			Node *next = node->next;
			p_visit(node);
			node = next;
		}
	}
};

class IncrementalHull {
public:
	enum Result {
		SUCCESS,
		ALL_ON_ONE_LINE,
		INCONSISTENT,
		TOO_FEW_POINTS,
	};

private:
	struct MeshEdge;
	struct MeshTriangle;
	using Edge = CircularList<MeshEdge>::Node;
	using Face = CircularList<MeshTriangle>::Node;
	struct MeshVertex {
		Vec3 m_pos;
		uint32_t m_id = 0;
		// The new edge from here to the point that is being added.
		Edge *m_duplicate = nullptr;
		bool m_onHull = false;
		// Whether it has had its turn.
		bool m_tag = false;
		// Stands above flat points while their hull grows.
		bool m_isApex = false;
	};
	using Vertex = CircularList<MeshVertex>::Node;
	struct MeshEdge {
		Face *m_triangles[2] = {};
		Vertex *m_vertices[2] = {};
		Face *m_newFace = nullptr;
	};
	struct MeshTriangle {
		Edge *m_edges[3] = {};
		Vertex *m_vertices[3] = {};
		bool m_visible = false;
	};

	CircularList<MeshVertex> m_vertices;
	CircularList<MeshEdge> m_edges;
	CircularList<MeshTriangle> m_triangles;
	std::vector<Edge *> m_edgesToDelete, m_edgesToUpdate;
	std::vector<Face *> m_trianglesToDelete;
	bool m_isFlat = false;

	static void Exchange(Vertex *p_a, Vertex *p_b);
	Face *AddFace(Vertex *p_a, Vertex *p_b, Vertex *p_c);
	Face *MakeFace(Vertex *p_a, Vertex *p_b, Vertex *p_c, const Face *p_fold);
	bool BuildInitialPolytope();
	double ComputeVisibleVolume(bool p_mark);
	bool SelectFarthestPoint(double p_min_volume);
	bool ProcessPoint();
	Face *MakeConeFace(Edge *p_edge, Vertex *p_vertex);
	void CleanEdges();
	void CleanTriangles();
	void CleanUp(uint32_t &r_added);
	bool CheckConsistency() const;
	void FinishFlat();

public:
	void AddPoints(const std::vector<Vec3> &p_points);
	// Once.
	Result Process(uint32_t p_limit, double p_min_volume);
	void Export(HullMesh &r_mesh) const;
};

} // namespace VHACD
