// How a joint follows when its bodies are mirrored, for both 3D engines. It is part of the joint.
//
// What hangs on a mirrored body stays upright. Between two mirrored bodies, as in a ragdoll, the whole joint is mirrored, and its angles
// mean what they did. The joint's frames lie along the axes of its bodies, so the former takes another one, and the latter the old ones.
#pragma once

// `M` is the engine's 3x3 matrix.
template <typename M>
class JointMirror {
	// Since the joint was made, one of the bodies has been mirrored and the other one hasn't.
	bool is_one_mirrored = false;
	// Of the frames, from when both bodies were alike.
	M own_bases[2];

public:
	// A body was mirrored, or mirrored back. The turn leads from its old axes to the new ones.
	void mirror_body(int p_index, const M &p_turn, M &r_basis_a, M &r_basis_b) {
		is_one_mirrored = !is_one_mirrored;
		if (is_one_mirrored) {
			own_bases[0] = r_basis_a;
			own_bases[1] = r_basis_b;
			M &r_basis = p_index == 0 ? r_basis_a : r_basis_b;
			r_basis = p_turn * r_basis;
		} else {
			r_basis_a = own_bases[0];
			r_basis_b = own_bases[1];
		}
	}
};
