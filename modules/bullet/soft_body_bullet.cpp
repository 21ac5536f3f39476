/*
 * Builds a Bullet soft body from the first surface of an indexed mesh and carries its moving
 * points back to the mesh's vertices. Vertices at the same place share one node, and indices_table
 * lists the vertices of each node for the way back. A new mesh releases the old body, then builds
 * nodes, links and faces, then configures them, and only then does the body enter the space. Mass,
 * parameters, pins and space are kept outside the Bullet body, so they can be set before there is
 * one and are applied again to the next.
 */
#include "modules/bullet/soft_body_bullet.h"

#include "core/containers/map.h"
#include "modules/bullet/space_bullet.h"
#include "scene/3d/physics/soft_body.h"

#include <BulletSoftBody/btSoftBodyHelpers.h>
#include <algorithm>
#include <set>

// The mesh.

void SoftBodyBullet::set_soft_mesh(const Ref<Mesh> &p_mesh) {
	// The old body goes before any check, so an early return leaves none behind.
	release_soft_body();
	rest_vertices = PoolVector<Vector3>();
	if (p_mesh.is_null() || p_mesh->get_surface_count() == 0) {
		return;
	}
	const Ref<Mesh> soft_mesh = p_mesh;
	FAIL_IF(!(soft_mesh->surface_get_format(0) & VisualServer::ARRAY_FORMAT_INDEX));
	const Array arrays = soft_mesh->surface_get_arrays(0);
	FAIL_IF(arrays.size() <= Mesh::ARRAY_INDEX);
	rest_vertices = arrays[Mesh::ARRAY_VERTEX];
	build_soft_mesh_body(arrays[Mesh::ARRAY_INDEX]);
}

void SoftBodyBullet::release_soft_body() {
	if (bt_soft_body) {
		if (space) {
			// The space must let go of the body before it is destroyed. The member space stays
			// set, so that the next body is added to it.
			space->remove_soft_body(this);
		}
		destroy_bullet_object();
		bt_soft_body = nullptr;
	}
	// Its length stands for the number of nodes in later loops, so it must not outlive them.
	indices_table.clear();
}

void SoftBodyBullet::build_soft_mesh_body(const PoolVector<int> &p_indices) {
	const PoolVector<int>::Read indices = p_indices.read();
	// Indices left over are dropped: 8 of them make 2 triangles.
	const int triangle_count = p_indices.size() / 3;
	FAIL_IF(triangle_count == 0 || rest_vertices.empty(), "A soft body needs triangles.");
	for (int i = 0; i < triangle_count * 3; ++i) {
		FAIL_INDEX(indices[i], rest_vertices.size());
		FAIL_IF(!is_finite(rest_vertices[indices[i]]));
	}
	LocalVector<btVector3> nodes;
	LocalVector<int> vertex_to_node;
	Map<Vector3, int> node_at;
	// Without the merging, a mesh would come apart wherever its triangles have corners of their
	// own. Vertices A B C A C D give nodes 0 1 2 0 2 3, and node 0 lists vertices 0 and 3.
	for (const Vector3 &vertex : rest_vertices.read()) {
		const Map<Vector3, int>::Element *known = node_at.find(vertex);
		const int node = known ? known->value() : int(nodes.size());
		if (!known) {
			node_at[vertex] = node;
			nodes.push_back(to_bullet(vertex));
			indices_table.push_back({});
		}
		indices_table[node].push_back(int(vertex_to_node.size()));
		vertex_to_node.push_back(node);
	}

	// The body keeps a pointer to this local, which configure_soft_body clears before it goes out
	// of scope.
	btSoftBodyWorldInfo no_world;
	bt_soft_body = new btSoftBody(&no_world, int(nodes.size()), &nodes[0], nullptr);
	// A closed surface has this many edges.
	bt_soft_body->m_links.reserve(triangle_count * 3 / 2);
	bt_soft_body->m_faces.reserve(triangle_count);
	std::set<std::pair<int, int>> links;
	for (int i = 0; i < triangle_count * 3; i += 3) {
		// Bullet's front is the other side.
		const int corners[3] = { vertex_to_node[indices[i + 2]], vertex_to_node[indices[i + 1]], vertex_to_node[indices[i]] };
		// Goes along the edges 2-0, 0-1 and 1-2. Neighbouring triangles name their common edge in
		// opposite order, so the pair is sorted to find it again and link it once.
		for (int from = 2, to = 0; to < 3; from = to++) {
			if (links.insert(std::minmax(corners[from], corners[to])).second) {
				bt_soft_body->appendLink(corners[from], corners[to]);
			}
		}
		bt_soft_body->appendFace(corners[0], corners[1], corners[2]);
	}
	configure_soft_body();
}

// Between nodes that have a neighbour in common. Bullet does the same in a table of all pairs of nodes.
void SoftBodyBullet::_generate_bending_constraints() {
	std::vector<std::vector<int>> neighbours(bt_soft_body->m_nodes.size());
	const btSoftBody::Node *first = &bt_soft_body->m_nodes[0];
	for (int i = 0; i < bt_soft_body->m_links.size(); ++i) {
		// Links point into the array of nodes, so the distance from its start is a node's number.
		const int a = int(bt_soft_body->m_links[i].m_n[0] - first), b = int(bt_soft_body->m_links[i].m_n[1] - first);
		neighbours[a].push_back(b);
		neighbours[b].push_back(a);
	}
	for (std::vector<int> &known : neighbours) {
		// The searches by halves below need sorted lists.
		std::sort(known.begin(), known.end());
	}
	std::vector<std::pair<int, int>> pairs;
	std::vector<int> others;
	for (int node = 0; node < int(neighbours.size()); ++node) {
		const std::vector<int> &known = neighbours[node];
		others.clear();
		for (const int neighbour : known) {
			const std::vector<int> &next = neighbours[neighbour];
			// Only higher numbers are taken, so a pair comes up from its lower node alone. In a
			// square 0 1 2 3 with the diagonal 0-2, node 1 finds 2 and 3 through 0, and 3 again
			// through 2. Node 2 is a direct neighbour, which leaves the pair 3 and 1.
			others.insert(others.end(), std::upper_bound(next.begin(), next.end(), node), next.end());
		}
		std::sort(others.begin(), others.end());
		others.erase(std::unique(others.begin(), others.end()), others.end());
		for (const int other : others) {
			if (!std::binary_search(known.begin(), known.end(), other)) {
				pairs.push_back({ other, node });
			}
		}
	}
	// Links are large, and there are several times as many as before.
	bt_soft_body->m_links.reserve(bt_soft_body->m_links.size() + int(pairs.size()));
	for (const auto &[other, node] : pairs) {
		bt_soft_body->appendLink(other, node, mat0);
		bt_soft_body->m_links[bt_soft_body->m_links.size() - 1].m_bbending = 1;
	}
}

void SoftBodyBullet::configure_soft_body() {
	setup_bullet_object(bt_soft_body);
	bt_soft_body->m_worldInfo = nullptr;
	bt_soft_body->getCollisionShape()->setMargin(0.01f);
	bt_soft_body->setCollisionFlags(
			bt_soft_body->getCollisionFlags() & ~(btCollisionObject::CF_STATIC_OBJECT | btCollisionObject::CF_KINEMATIC_OBJECT));
	// Must exist before the bending links, which are made with it.
	mat0 = bt_soft_body->appendMaterial();
	_generate_bending_constraints();
	bt_soft_body->setTotalMass(total_mass);
	// This changes the order of the links, so it comes after the last one is appended.
	btSoftBodyHelpers::ReoptimizeLinkOrder(bt_soft_body);
	bt_soft_body->updateBounds();
	btVector3 min, max;
	bt_soft_body->getAabb(min, max);
	const btScalar size = (max - min).length();
	// Measured against the size, so that scale doesn't matter: a cube with sides of 1 has a volume
	// of 1 and a limit of about 0.00005, while a level sheet has a volume of 0.
	is_flat = btFabs(bt_soft_body->getVolume()) < size * size * size * btScalar(1e-5);
	_apply_parameters();
	// Pins follow the total mass, which is shared among all nodes first: of 10 nodes with 1 in
	// all, pinning 2 leaves 0.8. A mass of 0 makes a node immovable.
	for (uint32_t i = pinned_nodes.size(); i-- > 0;) {
		if (_has_node(pinned_nodes[i])) {
			bt_soft_body->setMass(pinned_nodes[i], 0);
		}
	}
	if (space) {
		space->add_soft_body(this);
	}
}

void SoftBodyBullet::_apply_parameters() {
	if (!bt_soft_body) {
		return;
	}
	mat0->m_kLST = parameters.linear_stiffness;
	mat0->m_kAST = parameters.areaAngular_stiffness;
	mat0->m_kVST = parameters.volume_stiffness;
	btSoftBody::Config &config = bt_soft_body->m_cfg;
	config.piterations = config.viterations = config.diterations = config.citerations = parameters.simulation_precision;
	config.kDP = parameters.damping_coefficient;
	config.kDG = parameters.drag_coefficient;
	// Bullet divides the pressure by the volume, so a flat body would be torn apart by huge
	// forces.
	config.kPR = is_flat ? 0 : parameters.pressure_coefficient;
	config.kMT = parameters.pose_matching_coefficient;
}

void SoftBodyBullet::set_total_mass(real_t p_mass) {
	FAIL_IF(!std::isfinite(p_mass));
	total_mass = p_mass > 0 ? p_mass : 1;
	if (bt_soft_body) {
		_change_masses([this] { bt_soft_body->setTotalMass(total_mass); });
	}
}

void SoftBodyBullet::prepare_for_ray() {
	// The tree of faces is built for the first ray and then kept until set_soft_transform clears
	// it. The caller must make sure that there is a body.
	if (!bt_soft_body->m_fdbvt.empty()) {
		return;
	}
	for (int i = 0; i < bt_soft_body->m_faces.size(); ++i) {
		btSoftBody::Face &face = bt_soft_body->m_faces[i];
		const btVector3 corners[3] = { face.m_n[0]->m_x, face.m_n[1]->m_x, face.m_n[2]->m_x };
		// Bullet needs the leaf to move it along with its face in later steps.
		face.m_leaf = bt_soft_body->m_fdbvt.insert(btDbvtVolume::FromPoints(corners, 3), &face);
	}
}

void SoftBodyBullet::update_visual_server(SoftBodyVisualServerHandler *p_handler) const {
	if (!bt_soft_body) {
		return;
	}
	for (int i = 0; i < int(indices_table.size()); ++i) {
		const btSoftBody::Node &node = bt_soft_body->m_nodes[i];
		// All vertices of a node get the same place and normal, so seams stay shut.
		for (const int vertex : indices_table[i]) {
			p_handler->write_vertex(vertex, from_bullet(node.m_x));
			p_handler->write_normal(vertex, from_bullet(node.m_n));
		}
	}
	btVector3 min, max;
	bt_soft_body->getAabb(min, max);
	p_handler->write_aabb(AABB(from_bullet(min), from_bullet(max - min)));
}

// The body's place.

void SoftBodyBullet::set_space(SpaceBullet *p_space) {
	if (space) {
		space->remove_soft_body(this);
	}
	space = p_space;
	if (space) {
		space->add_soft_body(this);
	}
}

void SoftBodyBullet::apply_collision_filters() {
	if (space && bt_soft_body) {
		space->refresh_collision_filters(this);
	}
}

void SoftBodyBullet::restore_rest_positions() {
	for (int i = 0; i < int(indices_table.size()); ++i) {
		btSoftBody::Node &node = bt_soft_body->m_nodes[i];
		// Any vertex of the node would do, as they share their rest position. With m_q equal to
		// m_x, no movement is left over from before.
		node.m_x = node.m_q = to_bullet(rest_vertices[indices_table[i][0]]);
		node.m_v.setZero();
		node.m_f.setZero();
	}
}

void SoftBodyBullet::set_soft_transform(const Transform &p_transform) {
	const SpaceLock lock(space);
	FAIL_IF(!is_finite(p_transform));
	if (bt_soft_body) {
		// The transform counts from the rest shape, not from where the body is: setting 5 metres
		// twice gives 5, not 10. Bullet also takes the links' rest lengths from the positions it
		// finds, so a stretched body would stay stretched.
		restore_rest_positions();
		bt_soft_body->transform(to_bullet(p_transform));
		// The faces' leaves still lie at the old place.
		bt_soft_body->m_fdbvt.clear();
		bt_soft_body->activate();
	}
}

void SoftBodyBullet::set_activation_state(bool p_active) {
	if (bt_soft_body) {
		bt_soft_body->setActivationState(p_active ? ACTIVE_TAG : WANTS_DEACTIVATION);
	}
}

// Nodes.

Vector3 SoftBodyBullet::get_node_position(int p_node_index) const {
	return _has_node(p_node_index) ? from_bullet(bt_soft_body->m_nodes[p_node_index].m_x) : Vector3();
}

void SoftBodyBullet::set_node_position(int p_node_index, const Vector3 &p_global_position) {
	const SpaceLock lock(space);
	FAIL_IF(!is_finite(p_global_position));
	if (_has_node(p_node_index)) {
		btSoftBody::Node &node = bt_soft_body->m_nodes[p_node_index];
		node.m_q = node.m_x;
		node.m_x = to_bullet(p_global_position);
	}
}

Vector3 SoftBodyBullet::get_node_offset(int p_vertex_index) const {
	// This counts vertices, not nodes, and gives the rest position, so it needs no body.
	return p_vertex_index >= 0 && p_vertex_index < rest_vertices.size() ? rest_vertices[p_vertex_index] : Vector3();
}

void SoftBodyBullet::set_node_mass(int p_node_index, real_t p_mass) {
	// Zero, negative and NaN all pin the node. A pin is noted even when there is no such node yet;
	// other masses are not kept for the next body.
	const bool is_pinned = !(p_mass > 0);
	if (!is_pinned) {
		pinned_nodes.erase(p_node_index);
	} else if (pinned_nodes.find(p_node_index) < 0) {
		pinned_nodes.push_back(p_node_index);
	}
	if (_has_node(p_node_index)) {
		_change_masses([&] { bt_soft_body->setMass(p_node_index, is_pinned ? 0 : p_mass); });
		if (is_pinned) {
			// No force slows a pinned point: it would go on as it went.
			bt_soft_body->m_nodes[p_node_index].m_v.setZero();
		}
	}
}

real_t SoftBodyBullet::get_node_mass(int p_node_index) const {
	if (_has_node(p_node_index)) {
		return bt_soft_body->getMass(p_node_index);
	}
	// Without a node, the answer comes from the noted pins.
	return pinned_nodes.find(p_node_index) < 0 ? 1 : 0;
}

void SoftBodyBullet::restore_node_masses() {
	if (bt_soft_body) {
		_change_masses([this] {
			// Only pinned nodes get a mass of 1; the others keep theirs.
			for (const int node : pinned_nodes) {
				if (_has_node(node)) {
					bt_soft_body->setMass(node, 1);
				}
			}
		});
	}
	pinned_nodes.clear();
}
