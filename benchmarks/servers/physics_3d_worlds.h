// The same scenes in one of our 3D physics engines and in the bare Bullet library, on one thread. Nothing sleeps.
#pragma once

#include "servers/physics_3d/physics_server.h"

#include <btBulletCollisionCommon.h>
#include <btBulletDynamicsCommon.h>
#include <memory>
#include <vector>

inline constexpr real_t STEP = 1 / 60.f;

// Owns the server and the RIDs made through it. Shapes have to be added before the bodies that use
// them, which also puts them in the right order for the destructor.
struct OurWorld3D {
	PhysicsServer *const server;
	std::vector<RID> made;
	RID space;

	// Takes the server over.
	explicit OurWorld3D(PhysicsServer *p_server) : server(p_server) {
		server->init();
		space = keep_until_end(server->space_create());
		server->space_set_active(space, true);
		// Only the strength is set, to match the yardstick's 10; the direction stays at the area's
		// default.
		server->area_set_param(space, PhysicsServer::AREA_PARAM_GRAVITY, 10);
		server->area_set_param(space, PhysicsServer::AREA_PARAM_LINEAR_DAMP, 0);
		server->area_set_param(space, PhysicsServer::AREA_PARAM_ANGULAR_DAMP, 0);
	}
	~OurWorld3D() {
		// Newest first: a body goes before its shape, and the space goes last. The server itself
		// is finished and deleted only when nothing of it is left.
		for (; !made.empty(); made.pop_back()) {
			server->free(made.back());
		}
		server->finish();
		memdelete(server);
	}
	RID keep_until_end(const RID &p_rid) {
		made.push_back(p_rid);
		return p_rid;
	}
	RID add_shape(PhysicsServer::ShapeType p_type, const Variant &p_data) {
		const RID shape = keep_until_end(server->shape_create(p_type));
		server->shape_set_data(shape, p_data);
		return shape;
	}
	void add_body(PhysicsServer::BodyMode p_mode, const RID &p_shape, const Vector3 &p_origin) {
		const RID body = keep_until_end(server->body_create(p_mode, false));
		server->body_add_shape(body, p_shape, Transform(), false);
		server->body_set_state(body, PhysicsServer::BODY_STATE_TRANSFORM, Transform(Basis(), p_origin));
		server->body_set_state(body, PhysicsServer::BODY_STATE_CAN_SLEEP, false);
		// Last, so that the body enters with its shape and its place and is never in the space at
		// the origin.
		server->body_set_space(body, space);
	}
	void step() {
		server->flush_queries();
		server->step(STEP);
	}
};

inline btVector3 _to_bullet(const Vector3 &p_v) { return btVector3(p_v.x, p_v.y, p_v.z); }

// The world points to the four members above it, so they are declared first and destroyed after
// it. The bodies are declared last and would be gone before the world, so the destructor takes
// them out of it first.
struct YardstickWorld3D {
	btDefaultCollisionConfiguration configuration;
	btCollisionDispatcher dispatcher{ &configuration };
	btDbvtBroadphase broadphase;
	btSequentialImpulseConstraintSolver solver;
	btDiscreteDynamicsWorld world{ &dispatcher, &broadphase, &solver, &configuration };
	std::vector<std::unique_ptr<btRigidBody>> bodies;

	YardstickWorld3D() {
		world.setGravity(btVector3(0, -10, 0));
		world.getSolverInfo().m_numIterations = 8;
	}
	~YardstickWorld3D() {
		for (const auto &body : bodies) {
			world.removeRigidBody(body.get());
		}
	}
	void add_body(real_t p_mass, btCollisionShape *p_shape, const Vector3 &p_origin) {
		btVector3 inertia(0, 0, 0);
		// To Bullet a mass of 0 means a static body, which keeps an inertia of zero.
		if (p_mass > 0) {
			p_shape->calculateLocalInertia(p_mass, inertia);
		}
		// Without a motion state the body takes its place from the start transform in this info.
		btRigidBody::btRigidBodyConstructionInfo info(p_mass, nullptr, p_shape, inertia);
		info.m_startWorldTransform.setOrigin(_to_bullet(p_origin));
		info.m_friction = 1;
		bodies.push_back(std::make_unique<btRigidBody>(info));
		bodies.back()->setActivationState(DISABLE_DEACTIVATION);
		// The world keeps a bare pointer. The body is allocated on its own, so its address holds
		// when the vector grows.
		world.addRigidBody(bodies.back().get());
	}
	// With no substeps allowed, Bullet makes one step of exactly this length and doesn't split
	// time into steps of its own.
	void step() { world.stepSimulation(STEP, 0); }
};
