// Base of the five joints. The server makes them, keeps them by RID, and takes them out of their bodies before it deletes them.
#pragma once

#include "servers/physics/body_sw.h"
#include "servers/physics/constraint_sw.h"
#include "servers/physics_server.h"

class JointSW : public ConstraintSW {
protected:
	// Registers the joint with both bodies, which are never null and never the same. `bodies[0]` is A and `bodies[1]` is B.
	JointSW(BodySW *p_body_a, BodySW *p_body_b) : ConstraintSW(p_body_a, p_body_b) {
		p_body_a->add_constraint(this, 0);
		p_body_b->add_constraint(this, 1);
	}

public:
	virtual PhysicsServer::JointType get_type() const = 0;
};
