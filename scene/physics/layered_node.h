// A node that is in collision layers and looks at those in its mask. Two things notice each other when the mask of either shares a bit with
// the layers of the other.
#pragma once

#include "scene/physics/collision_bits.h"
#include "scene/tree/inherited_method_binder.h"

template <typename Base>
class LayeredNode : public Base {
	uint32_t collision_layer = 1;
	uint32_t collision_mask = 1;

protected:
	using Base::Base;

	// To the physics server.
	virtual void _send_collision_layer(uint32_t p_layer) = 0;
	virtual void _send_collision_mask(uint32_t p_mask) = 0;

public:
	void set_collision_layer(uint32_t p_layer) {
		collision_layer = p_layer;
		_send_collision_layer(p_layer);
	}
	uint32_t get_collision_layer() const { return collision_layer; }
	void set_collision_mask(uint32_t p_mask) {
		collision_mask = p_mask;
		_send_collision_mask(p_mask);
	}
	uint32_t get_collision_mask() const { return collision_mask; }
	void set_collision_mask_bit(int p_bit, bool p_value) { set_collision_mask(with_bit(collision_mask, p_bit, p_value)); }
	bool get_collision_mask_bit(int p_bit) const { return has_bit(collision_mask, p_bit); }
	void set_collision_layer_bit(int p_bit, bool p_value) { set_collision_layer(with_bit(collision_layer, p_bit, p_value)); }
	bool get_collision_layer_bit(int p_bit) const { return has_bit(collision_layer, p_bit); }
};
