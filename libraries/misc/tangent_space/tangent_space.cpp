/*
 * Computes a tangent and a bitangent for the corners of triangles and quads from positions,
 * normals and texture coordinates, and hands them to the mesh. The faces are cut into triangles,
 * whose directions come from their texture and are mixed around each welded corner. run() sets the
 * order of the steps, which build on the shared list and triangles: triangle t owns the entries 3t
 * to 3t + 2, and both must be moved together. Results are stored in one row and found through the
 * numbers in spaces, which are read out in the order of the faces.
 */
#include "libraries/misc/tangent_space/tangent_space.h"

#include "libraries/misc/tangent_space/tangent_space_internal.h"

#include <algorithm>

// Triangles around a corner that are joined by edges.
struct VertexGroup {
	std::vector<int> members;
	int representative = 0;
	bool is_orientation_preserving = false;
};

struct TSpace {
	// These defaults serve as result 0, for corners that no group reaches.
	TangentVector tangent{ 1, 0, 0 };
	float tangent_mag = 1;
	TangentVector bitangent{ 0, 1, 0 };
	float bitangent_mag = 1;
	bool orientation = false;
};

class TangentSpaceGenerator {
	TangentSpaceInterface &mesh;
	// A larger angle has a smaller cosine, so directions join when their dot product is above
	// this.
	const float threshold_cos;
	// Of half the threshold, and some more to be sure.
	const float near_cos;

	int face_count = 0;
	int space_count = 0;
	// By their names.
	std::vector<TangentCorner> corners;
	CornerList list;
	std::vector<TriInfo> triangles;
	// Good triangles, which aren't degenerate, come first.
	int good_count = 0;
	// What was found, after the one for corners where nothing was; and for each corner of each face its number there.
	std::vector<TSpace> results{ TSpace() };
	// 0 also means that nothing was written yet, which _finish_group relies on.
	std::vector<int> spaces;

	// What is needed for one group at a time, kept for the sake of its memory.
	VertexGroup group;
	struct Member {
		int triangle;
		bool joins_any;
		TangentVector tangent;
		TangentVector bitangent;
	};
	std::vector<Member> members;
	struct SubGroup {
		std::vector<int> members;
		int space;
	};
	std::vector<SubGroup> sub_groups;
	std::vector<int> joined;
	std::vector<int> open;

	int _get_processed_corners(int p_face) const {
		const int count = mesh.get_num_vertices_of_face(p_face);
		return count == 3 || count == 4 ? count : 0;
	}
	// Expects the name to be in the triangle: without a match the answer is 2.
	int _get_corner_of(int p_triangle, int p_name) const {
		const int *names = &list[p_triangle * 3];
		return names[0] == p_name ? 0 : names[1] == p_name ? 1 : 2;
	}
	// Works while the halves of a quad lie side by side, and needs a triangle after this one.
	bool _is_same_face(int p_triangle) const { return triangles[p_triangle].org_face == triangles[p_triangle + 1].org_face; }

	void _add_triangle(int p_face, int a, int b, int c) {
		TriInfo triangle;
		triangle.org_face = p_face;
		// Both halves of a quad get the same value, because space_count grows only after they are
		// added.
		triangle.first_space = space_count;
		for (int i = 0; i < 3; ++i) {
			triangle.corner[i] = i == 0 ? a : i == 1 ? b : c;
			list.push_back(p_face * 4 + triangle.corner[i]);
		}
		triangles.push_back(triangle);
	}
	void _read_faces();
	void _order_triangles();
	float _get_texture_area(int p_triangle) const;
	void _find_directions();
	void _match_quads();
	void _mix_around_corners();
	void _gather(int p_triangle, int p_corner);
	TSpace _evaluate(const std::vector<int> &p_members, int p_representative) const;
	void _finish_group();
	void _repair_degenerate();

public:
	TangentSpaceGenerator(TangentSpaceInterface &r_mesh, float p_threshold) :
			mesh(r_mesh), threshold_cos(std::cos(double(p_threshold * float(M_PI) / 180))),
			near_cos(std::cos(p_threshold * M_PI / 360) + 0.05) {}
	bool run();
};

// Quads are cut along the diagonal that is shorter in the texture.
void TangentSpaceGenerator::_read_faces() {
	// Four places for any face, so that face 2, corner 3 is at 11; a triangle leaves its fourth
	// unused.
	corners.resize(size_t(face_count) * 4);
	triangles.reserve(face_count);
	list.reserve(size_t(face_count) * 3);
	for (int face = 0; face < face_count; ++face) {
		const int count = _get_processed_corners(face);
		TangentCorner *c = &corners[size_t(face) * 4];
		for (int i = 0; i < count; ++i) {
			float numbers[3];
			mesh.get_position(numbers, face, i);
			c[i].position = { numbers[0], numbers[1], numbers[2] };
			mesh.get_normal(numbers, face, i);
			c[i].normal = { numbers[0], numbers[1], numbers[2] };
			mesh.get_tex_coord(numbers, face, i);
			c[i].u = numbers[0];
			c[i].v = numbers[1];
		}
		if (count == 3) {
			_add_triangle(face, 0, 1, 2);
		} else if (count == 4) {
			const auto get_texture_distance = [c](int p_a, int p_b) {
				const float u = c[p_b].u - c[p_a].u, v = c[p_b].v - c[p_a].v;
				return u * u + v * v;
			};
			const auto get_distance = [c](int p_a, int p_b) {
				const TangentVector way = c[p_b].position - c[p_a].position;
				return way.dot(way);
			};
			// In a square texture both diagonals are equally long; then the shorter one in space
			// wins, and a further tie takes 0 to 2.
			const float distance_02 = get_texture_distance(0, 2), distance_13 = get_texture_distance(1, 3);
			const bool is_cut_02 =
					distance_02 < distance_13 || (!(distance_13 < distance_02) && !(get_distance(1, 3) < get_distance(0, 2)));
			_add_triangle(face, 0, 1, is_cut_02 ? 2 : 3);
			_add_triangle(face, is_cut_02 ? 0 : 1, 2, 3);
		}
		space_count += count;
	}
}

void TangentSpaceGenerator::_order_triangles() {
	const int total = int(triangles.size());
	good_count = total;
	for (int t = 0; t < total; ++t) {
		// Positions are compared, not names, since corners in one place keep separate names when
		// their normals or texture coordinates differ.
		const TangentVector &a = corners[list[t * 3]].position, &b = corners[list[t * 3 + 1]].position,
							&c = corners[list[t * 3 + 2]].position;
		if (a == b || a == c || b == c) {
			triangles[t].flag |= TriInfo::DEGENERATE;
			--good_count;
		}
	}
	// Must come before the reordering below, which can part the halves of a quad.
	for (int t = 0; t < total - 1; ++t) {
		if (_is_same_face(t)) {
			if ((triangles[t].flag ^ triangles[t + 1].flag) & TriInfo::DEGENERATE) {
				triangles[t].flag |= TriInfo::QUAD_ONE_DEGENERATE;
				triangles[t + 1].flag |= TriInfo::QUAD_ONE_DEGENERATE;
			}
			++t;
		}
	}
	// Degenerate triangles change places towards the back, so that the order of the good ones stays.
	for (int t = 0, search = 1; t < good_count; ++t) {
		if (!(triangles[t].flag & TriInfo::DEGENERATE)) {
			search = std::max(search, t + 2);
			continue;
		}
		while (search < total && triangles[search].flag & TriInfo::DEGENERATE) {
			++search;
		}
		if (search == total) {
			break;
		}
		// For good, bad, bad, good, good, the first swap is 1 with 3 and the second 2 with 4.
		// search stays ahead of t and doesn't go back, so the pass is linear.
		std::swap(triangles[t], triangles[search]);
		std::swap_ranges(&list[t * 3], &list[t * 3] + 3, &list[search * 3]);
		++search;
	}
}

// Twice the area, negative where the texture is mirrored.
float TangentSpaceGenerator::_get_texture_area(int p_triangle) const {
	const TangentCorner &a = corners[list[p_triangle * 3]], &b = corners[list[p_triangle * 3 + 1]], &c = corners[list[p_triangle * 3 + 2]];
	// Corners (0, 0), (1, 0), (0, 1) give 1; with the last two exchanged, -1.
	return (b.u - a.u) * (c.v - a.v) - (b.v - a.v) * (c.u - a.u);
}

void TangentSpaceGenerator::_find_directions() {
	for (int t = 0; t < good_count; ++t) {
		TriInfo &triangle = triangles[t];
		// Set in advance and removed only at the end, so each early way out leaves the triangle
		// without a direction of its own.
		triangle.flag |= TriInfo::JOIN_ANY_GROUP;
		const TangentCorner &a = corners[list[t * 3]], &b = corners[list[t * 3 + 1]], &c = corners[list[t * 3 + 2]];
		const TangentVector e1 = b.position - a.position, e2 = c.position - a.position;
		const float area = _get_texture_area(t);
		// Solves for the directions in which u and v grow, times the area. Positions (0, 0, 0),
		// (2, 0, 0), (0, 2, 0) with texture (0, 0), (1, 0), (0, 1) give ds = (2, 0, 0) and area 1,
		// hence the tangent (1, 0, 0) with magnitude 2.
		const TangentVector ds = e1 * (c.v - a.v) - e2 * (b.v - a.v);
		const TangentVector dt = e1 * -(c.u - a.u) + e2 * (b.u - a.u);
		if (area > 0) {
			triangle.flag |= TriInfo::ORIENT_PRESERVING;
		}
		if (!TangentVector::is_nonzero(area)) {
			continue;
		}
		const float s = area > 0 ? 1 : -1;
		const float ds_length = ds.length(), dt_length = dt.length();
		if (ds.is_nonzero()) {
			triangle.tangent = ds * (s / ds_length);
		}
		if (dt.is_nonzero()) {
			triangle.bitangent = dt * (s / dt_length);
		}
		triangle.tangent_mag = ds_length / std::fabs(area);
		triangle.bitangent_mag = dt_length / std::fabs(area);
		if (TangentVector::is_nonzero(triangle.tangent_mag) && TangentVector::is_nonzero(triangle.bitangent_mag)) {
			triangle.flag &= ~TriInfo::JOIN_ANY_GROUP;
		}
	}
}

// Both triangles of a quad have the same orientation: that of the one with more texture.
void TangentSpaceGenerator::_match_quads() {
	for (int t = 0; t < good_count - 1; ++t) {
		if (!_is_same_face(t)) {
			continue;
		}
		TriInfo &a = triangles[t], &b = triangles[t + 1];
		// Flipping the weaker one makes them equal, so that the diagonal doesn't stop _gather
		// between them. With equal areas the first one prevails.
		if (!((a.flag | b.flag) & TriInfo::DEGENERATE) && (a.flag ^ b.flag) & TriInfo::ORIENT_PRESERVING) {
			const bool is_first =
					b.flag & TriInfo::JOIN_ANY_GROUP || std::fabs(_get_texture_area(t)) >= std::fabs(_get_texture_area(t + 1));
			(is_first ? b : a).flag ^= TriInfo::ORIENT_PRESERVING;
		}
		++t;
	}
}

// Walks around a corner from triangle to triangle, first one way and then the other, as far as the texture runs on.
void TangentSpaceGenerator::_gather(int p_triangle, int p_corner) {
	group.members.clear();
	group.representative = list[p_triangle * 3 + p_corner];
	group.is_orientation_preserving = triangles[p_triangle].flag & TriInfo::ORIENT_PRESERVING;
	const int orientation = group.is_orientation_preserving ? TriInfo::ORIENT_PRESERVING : 0;
	const auto add = [&](int p_member, int p_member_corner) {
		group.members.push_back(p_member);
		TriInfo &member = triangles[p_member];
		member.has_group[p_member_corner] = true;
		// Corner 0 touches edges 2 and 0. The one pushed last is followed first, so the walk goes
		// on in one direction before it turns to the other.
		for (int edge : { (p_member_corner + 2) % 3, p_member_corner }) {
			if (member.neighbour[edge] >= 0) {
				open.push_back(member.neighbour[edge]);
			}
		}
	};
	add(p_triangle, p_corner);
	while (!open.empty()) {
		const int t = open.back();
		open.pop_back();
		TriInfo &triangle = triangles[t];
		const int corner = _get_corner_of(t, group.representative);
		// A triangle can be waiting twice, once from each side; has_group also ends the walk when
		// it closes a circle.
		if (triangle.has_group[corner]) {
			continue;
		}
		// One without a direction takes that of the first group to reach it.
		const bool *has_group = triangle.has_group;
		if (triangle.flag & TriInfo::JOIN_ANY_GROUP && !has_group[0] && !has_group[1] && !has_group[2]) {
			triangle.flag = (triangle.flag & ~TriInfo::ORIENT_PRESERVING) | orientation;
		}
		// Across a mirrored seam nothing is added; that triangle is left for another group.
		if ((triangle.flag & TriInfo::ORIENT_PRESERVING) == orientation) {
			add(t, corner);
		}
	}
}

void TangentSpaceGenerator::_mix_around_corners() {
	for (int f = 0; f < good_count; ++f) {
		for (int i = 0; i < 3; ++i) {
			// A group starts from a triangle with a direction, so its first member has one, which
			// _finish_group compares the others against. Triangles without one join when they are
			// reached.
			if (!(triangles[f].flag & TriInfo::JOIN_ANY_GROUP) && !triangles[f].has_group[i]) {
				_gather(f, i);
				_finish_group();
			}
		}
	}
}

// The mean of the members' directions, each with the angle that it has at the corner.
TSpace TangentSpaceGenerator::_evaluate(const std::vector<int> &p_members, int p_representative) const {
	TSpace space;
	space.tangent = space.bitangent = TangentVector();
	space.tangent_mag = space.bitangent_mag = 0;
	float angle_sum = 0;
	for (int f : p_members) {
		const TriInfo &triangle = triangles[f];
		if (triangle.flag & TriInfo::JOIN_ANY_GROUP) {
			continue;
		}
		const int i = _get_corner_of(f, p_representative);
		const TangentCorner &corner = corners[list[f * 3 + i]];
		const TangentVector &n = corner.normal;
		const TangentVector tangent = triangle.tangent.on_plane(n), bitangent = triangle.bitangent.on_plane(n);
		const TangentVector e1 = (corners[list[f * 3 + (i + 2) % 3]].position - corner.position).on_plane(n);
		const TangentVector e2 = (corners[list[f * 3 + (i + 1) % 3]].position - corner.position).on_plane(n);
		const float dot = e1.dot(e2);
		// Rounding can push the dot product past 1, where acos would give NaN.
		const float angle = std::acos(double(dot > 1 ? 1 : dot < -1 ? -1 : dot));
		// A member with 90 degrees here counts three times as much as one with 30.
		space.tangent = space.tangent + tangent * angle;
		space.bitangent = space.bitangent + bitangent * angle;
		space.tangent_mag += angle * triangle.tangent_mag;
		space.bitangent_mag += angle * triangle.bitangent_mag;
		angle_sum += angle;
	}
	space.tangent = space.tangent.normalized();
	space.bitangent = space.bitangent.normalized();
	space.orientation = group.is_orientation_preserving;
	// The members may add no angle at all, and then the magnitudes stay 0 rather than becoming
	// NaN.
	if (angle_sum > 0) {
		space.tangent_mag /= angle_sum;
		space.bitangent_mag /= angle_sum;
	}
	return space;
}

static TSpace average(const TSpace &p_a, const TSpace &p_b) {
	TSpace space = p_a;
	space.orientation = p_b.orientation;
	// Equal ones are passed through as they are, since normalising again could change them by
	// rounding.
	if (p_a.tangent_mag != p_b.tangent_mag || p_a.bitangent_mag != p_b.bitangent_mag || !(p_a.tangent == p_b.tangent) ||
			!(p_a.bitangent == p_b.bitangent)) {
		space.tangent_mag = 0.5f * (p_a.tangent_mag + p_b.tangent_mag);
		space.bitangent_mag = 0.5f * (p_a.bitangent_mag + p_b.bitangent_mag);
		space.tangent = (p_a.tangent + p_b.tangent).normalized();
		space.bitangent = (p_a.bitangent + p_b.bitangent).normalized();
	}
	return space;
}

// Each member is mixed with those whose directions don't differ too much from its own.
void TangentSpaceGenerator::_finish_group() {
	const TangentVector n = corners[group.representative].normal;
	members.clear();
	for (int t : group.members) {
		members.push_back({ t, bool(triangles[t].flag & TriInfo::JOIN_ANY_GROUP), triangles[t].tangent.on_plane(n),
				triangles[t].bitangent.on_plane(n) });
	}
	// Two that differ from the first by less than half the threshold are close enough to each other. That spares large groups, like the
	// tip of a cone, a look at all pairs.
	const Member &first = members[0];
	// At a threshold of 60 degrees near_cos is about 0.916, or 24 degrees: two that are within
	// that of the first are at most 48 apart. Below a threshold of about 36 degrees it exceeds 1,
	// and the pairs are compared.
	const bool is_uniform = std::all_of(members.begin(), members.end(), [&](const Member &p_member) {
		return p_member.joins_any || (p_member.tangent.dot(first.tangent) > near_cos && p_member.bitangent.dot(first.bitangent) > near_cos);
	});

	sub_groups.clear();
	for (const Member &member : members) {
		auto sub_group = sub_groups.begin();
		// A uniform group has one result, found for its first member and reused through begin() by
		// the rest.
		if (!is_uniform || sub_groups.empty()) {
			joined.clear();
			for (const Member &other : members) {
				// A member joins itself through its face. Joining isn't passed on: with directions
				// at 0, 40 and 80 degrees and a threshold of 60, the middle one mixes all three
				// and the outer ones two each, which makes three sub-groups.
				if (is_uniform || member.joins_any || other.joins_any ||
						triangles[member.triangle].org_face == triangles[other.triangle].org_face ||
						(member.tangent.dot(other.tangent) > threshold_cos && member.bitangent.dot(other.bitangent) > threshold_cos)) {
					joined.push_back(other.triangle);
				}
			}
			std::sort(joined.begin(), joined.end());
			sub_group = std::find_if(
					sub_groups.begin(), sub_groups.end(), [&](const SubGroup &p_sub_group) { return p_sub_group.members == joined; });
			if (sub_group == sub_groups.end()) {
				results.push_back(_evaluate(joined, group.representative));
				sub_group = sub_groups.insert(sub_groups.end(), { joined, int(results.size()) - 1 });
			}
		}

		const TriInfo &triangle = triangles[member.triangle];
		int &space = spaces[triangle.first_space + triangle.corner[_get_corner_of(member.triangle, group.representative)]];
		if (space == 0) {
			space = sub_group->space;
		} else {
			// On the diagonal of a quad, both of its triangles come here.
			results.push_back(average(results[space], results[sub_group->space]));
			// The mean is stored as a new result, because other corners may share either of the
			// two.
			space = int(results.size()) - 1;
		}
	}
}

// Corners of degenerate triangles take what others have at the same corner.
void TangentSpaceGenerator::_repair_degenerate() {
	// By the names of corners: the first good triangle's entry in the list.
	std::vector<int> first_entries(good_count < int(triangles.size()) ? corners.size() : 0, -1);
	// Going backwards lets the lowest entry be written last.
	for (int i = good_count * 3 - 1; i >= 0 && !first_entries.empty(); --i) {
		first_entries[list[i]] = i;
	}
	const auto get_space = [this](int p_entry) -> int & {
		const TriInfo &triangle = triangles[p_entry / 3];
		return spaces[triangle.first_space + triangle.corner[p_entry % 3]];
	};
	for (int i = good_count * 3; i < int(list.size()); ++i) {
		// Where no good triangle has the corner, its number stays as it is. Quads with one
		// degenerate half are left for the loop below.
		if (!(triangles[i / 3].flag & TriInfo::QUAD_ONE_DEGENERATE) && first_entries[list[i]] >= 0) {
			get_space(i) = get_space(first_entries[list[i]]);
		}
	}

	for (int t = 0; t < good_count; ++t) {
		const TriInfo &triangle = triangles[t];
		if (!(triangle.flag & TriInfo::QUAD_ONE_DEGENERATE)) {
			continue;
		}
		// The corner that only the degenerate half has lies where another one is.
		const int missing = 6 - triangle.corner[0] - triangle.corner[1] - triangle.corner[2];
		// The numbers 0 to 3 add up to 6: a half with 0, 1 and 3 gives 2 as the missing one.
		const TangentCorner *face_corners = &corners[size_t(triangle.org_face) * 4];
		for (int corner : triangle.corner) {
			if (face_corners[corner].position == face_corners[missing].position) {
				spaces[triangle.first_space + missing] = spaces[triangle.first_space + corner];
				break;
			}
		}
	}
}

bool TangentSpaceGenerator::run() {
	face_count = mesh.get_num_faces();
	_read_faces();
	// Without a triangle or quad the mesh gets no call to set_tangent.
	if (triangles.empty()) {
		return false;
	}
	float first_position[3];
	mesh.get_position(first_position, 0, 0);
	weld_corners(corners, { first_position[0], first_position[1], first_position[2] }, list);
	_order_triangles();
	_find_directions();
	_match_quads();
	// Neighbours are stored as triangle numbers, so the order must be final by now; only the good
	// ones take part.
	build_neighbours(triangles, list, good_count);
	spaces.resize(space_count);
	results.reserve(space_count + 1);
	_mix_around_corners();
	_repair_degenerate();

	// Faces come in the same order and with the same counts as in _read_faces, so one pointer
	// steps through all the numbers.
	const int *number = spaces.data();
	for (int face = 0; face < face_count; ++face) {
		const int count = _get_processed_corners(face);
		for (int i = 0; i < count; ++i) {
			const TSpace *space = &results[*number++];
			const float tangent[3] = { space->tangent.x, space->tangent.y, space->tangent.z };
			const float bitangent[3] = { space->bitangent.x, space->bitangent.y, space->bitangent.z };
			mesh.set_tangent(tangent, bitangent, space->tangent_mag, space->bitangent_mag, space->orientation, face, i);
		}
	}
	return true;
}

bool generate_tangent_space(TangentSpaceInterface &r_mesh, float p_angular_threshold) {
	return TangentSpaceGenerator(r_mesh, p_angular_threshold).run();
}
