// A space of the built-in 3D physics without its server: makes bodies and areas, steps, and cleans up.
//
//	PhysicsWorld world;
//	world.add_body(PhysicsServer::BODY_MODE_STATIC, world.box(10, 1, 10), Vector3(0, -1, 0));
//	BodySW *box = world.add_body(PhysicsServer::BODY_MODE_RIGID, world.box(1, 1, 1), Vector3(0, 5, 0));
//	world.step(60);
#pragma once

#include "servers/physics_3d/broad_phase_bvh.h"
#include "servers/physics_3d/direct_body_state_sw.h"
#include "servers/physics_3d/stepper_sw.h"

#include <vector>

// Owns the space and whatever its methods hand out. The pointers stay valid until free() or the
// end of the world, and callers must not delete them.
class PhysicsWorld {
	RID_Owner<CollisionObjectSW> object_owner;
	RID_Owner<ShapeSW> shape_owner;
	std::vector<ShapeSW *> shapes;
	std::vector<CollisionObjectSW *> objects;

	// Gives the object its id and notes it for the destructor. The default area comes without a
	// shape.
	void _add(CollisionObjectSW *p_object, ShapeSW *p_shape) {
		p_object->set_self(object_owner.make_rid(p_object));
		objects.push_back(p_object);
		if (p_shape) {
			p_object->add_shape(p_shape);
		}
	}

public:
	static constexpr real_t STEP = real_t(1) / 60;

	SpaceSW *space;
	AreaSW *default_area;
	StepperSW stepper;
	PhysicsDirectBodyStateSW *direct_state = memnew(PhysicsDirectBodyStateSW);

	explicit PhysicsWorld(BroadPhaseSW::CreateFunction p_broad_phase = BroadPhaseBVH::_create) {
		// Set before the space is made, because the space builds its broad phase with this
		// function. It is static, so each world sets it anew.
		BroadPhaseSW::create_func = p_broad_phase;
		space = memnew(SpaceSW);
		default_area = memnew(AreaSW);
		_add(default_area, nullptr);
		default_area->set_space(space);
		// Round gravity and no damping keep expected values simple: a free body gains 10 / 60 of
		// speed a step, 10 in 60 steps.
		default_area->set_param(PhysicsServer::AREA_PARAM_GRAVITY, 10);
		default_area->set_param(PhysicsServer::AREA_PARAM_LINEAR_DAMP, 0);
		default_area->set_param(PhysicsServer::AREA_PARAM_ANGULAR_DAMP, 0);
		space->set_default_area(default_area);
	}
	// Objects go first, since leaving the space needs the space alive. They go from the back, so
	// the default area, added first, is last. Shapes follow once no object uses them.
	~PhysicsWorld() {
		while (!objects.empty()) {
			free(objects.back());
		}
		memdelete(space);
		for (ShapeSW *shape : shapes) {
			shape_owner.free(shape->get_self());
			memdelete(shape);
		}
		memdelete(direct_state);
	}

	template <typename T>
	ShapeSW *shape(const Variant &p_data) {
		ShapeSW *made = memnew(T);
		made->set_self(shape_owner.make_rid(made));
		made->set_data(p_data);
		shapes.push_back(made);
		return made;
	}
	ShapeSW *box(real_t p_x, real_t p_y, real_t p_z) { return shape<BoxShapeSW>(Vector3(p_x, p_y, p_z)); }
	ShapeSW *sphere(real_t p_radius) { return shape<SphereShapeSW>(p_radius); }

	BodySW *add_body(PhysicsServer::BodyMode p_mode, ShapeSW *p_shape, const Vector3 &p_origin = Vector3()) {
		return add_body(p_mode, p_shape, Transform(Basis(), p_origin));
	}
	// The body gets its shape, mode and place before it enters the space, so it never appears
	// there at the origin first.
	BodySW *add_body(PhysicsServer::BodyMode p_mode, ShapeSW *p_shape, const Transform &p_transform) {
		BodySW *body = memnew(BodySW);
		_add(body, p_shape);
		body->set_mode(p_mode);
		body->set_state(PhysicsServer::BODY_STATE_TRANSFORM, p_transform);
		body->set_space(space);
		return body;
	}
	AreaSW *add_area(ShapeSW *p_shape, const Vector3 &p_origin = Vector3()) {
		AreaSW *area = memnew(AreaSW);
		_add(area, p_shape);
		area->set_transform(Transform(Basis(), p_origin));
		area->set_space(space);
		return area;
	}
	// In the way of the server.
	void free(CollisionObjectSW *p_object) {
		// Carries out shape updates still waiting while the object is alive, before it leaves the
		// space and is deleted.
		CollisionObjectSW::update_pending_shapes();
		p_object->set_space(nullptr);
		p_object->clear_shapes();
		object_owner.free(p_object->get_self());
		// The object must come from this world and not have been freed yet, as erase needs an
		// element that was found.
		objects.erase(std::find(objects.begin(), objects.end(), p_object));
		memdelete(p_object);
	}

	// Waiting shape updates are carried out before each step, so shapes added or changed since the
	// last one take part. With the default length, step(60) is one second.
	void step(int p_count = 1, real_t p_step = STEP) {
		for (int i = 0; i < p_count; ++i) {
			CollisionObjectSW::update_pending_shapes();
			direct_state->step = p_step;
			stepper.step(space, p_step, 8);
		}
	}
};
