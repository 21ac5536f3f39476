// The interface of the 3D physics engines. Spaces, areas, bodies, shapes and joints live in the server; outside they are `RID`s.
//
// What can be asked of the server stands in physics_calls.inc.
//
// One server exists while the engine runs: `PhysicsServerManager` makes it from the project's setting, the main loop steps it.
// Other threads may make things, use what they have made, and ask and move bodies in any space; direct states of bodies belong to the main
// thread. A call with a `RID` of the wrong kind, or of something freed, reports and returns the empty value of its result.
#pragma once

#include "core/containers/set.h"
#include "core/math/transform.h"
#include "core/object/resource.h"
#include "servers/physics_common/physics_server_registry.h"

class PhysicsDirectSpaceState;
class SoftBodyVisualServerHandler;

// The view of one body, for its force integration callback and for `PhysicsServer::body_get_direct_state`. The server owns it and
// may show another body through it later.
class PhysicsDirectBodyState : public Object {
	OBJECT_CLASS(PhysicsDirectBodyState, Object);

protected:
	static void _bind_methods();

public:
	PhysicsDirectBodyState();

	virtual Vector3 get_total_gravity() const = 0;
	virtual real_t get_total_angular_damp() const = 0;
	virtual real_t get_total_linear_damp() const = 0;
	virtual Vector3 get_center_of_mass() const = 0;
	virtual Basis get_principal_inertia_axes() const = 0;
	virtual real_t get_inverse_mass() const = 0;
	virtual Vector3 get_inverse_inertia() const = 0;
	virtual Basis get_inverse_inertia_tensor() const = 0;
	virtual void set_linear_velocity(const Vector3 &p_velocity) = 0;
	virtual Vector3 get_linear_velocity() const = 0;
	virtual void set_angular_velocity(const Vector3 &p_velocity) = 0;
	virtual Vector3 get_angular_velocity() const = 0;
	virtual void set_transform(const Transform &p_transform) = 0;
	virtual Transform get_transform() const = 0;
	virtual void add_central_force(const Vector3 &p_force) = 0;
	virtual void add_force(const Vector3 &p_force, const Vector3 &p_position) = 0;
	virtual void add_torque(const Vector3 &p_torque) = 0;
	virtual void apply_central_impulse(const Vector3 &p_j) = 0;
	virtual void apply_impulse(const Vector3 &p_position, const Vector3 &p_j) = 0;
	virtual void apply_torque_impulse(const Vector3 &p_j) = 0;
	virtual void set_sleep_state(bool p_enabled) = 0;
	virtual bool is_sleeping() const = 0;
	virtual int get_contact_count() const = 0;
	virtual Vector3 get_contact_local_position(int p_contact_idx) const = 0;
	virtual Vector3 get_contact_local_normal(int p_contact_idx) const = 0;
	virtual real_t get_contact_impulse(int p_contact_idx) const = 0;
	virtual int get_contact_local_shape(int p_contact_idx) const = 0;
	virtual RID get_contact_collider(int p_contact_idx) const = 0;
	virtual Vector3 get_contact_collider_position(int p_contact_idx) const = 0;
	virtual ObjectID get_contact_collider_id(int p_contact_idx) const = 0;
	virtual Object *get_contact_collider_object(int p_contact_idx) const;
	virtual int get_contact_collider_shape(int p_contact_idx) const = 0;
	virtual Vector3 get_contact_collider_velocity_at_position(int p_contact_idx) const = 0;
	virtual real_t get_step() const = 0;
	virtual void integrate_forces();
	virtual PhysicsDirectSpaceState *get_space_state() = 0;
};

// What a query of a space looks for: a shape, where it is, and what counts.
class PhysicsShapeQueryParameters : public Reference {
	OBJECT_CLASS(PhysicsShapeQueryParameters, Reference);

	friend class PhysicsDirectSpaceState;

	RID shape;
	// Keeps it. Null when just the `RID` was given.
	Ref<Resource> shape_resource;
	Transform transform;
	real_t margin = 0;
	Set<RID> exclude;
	uint32_t collision_mask = 0x7FFFFFFF;
	bool collide_with_bodies = true;
	bool collide_with_areas = false;

protected:
	static void _bind_methods();

public:
	void set_shape(const Ref<Resource> &p_shape);
	void set_shape_rid(const RID &p_shape);
	RID get_shape_rid() const { return shape; }
	void set_transform(const Transform &p_transform) { transform = p_transform; }
	Transform get_transform() const { return transform; }
	void set_margin(real_t p_margin) { margin = p_margin; }
	real_t get_margin() const { return margin; }
	void set_collision_mask(int p_collision_mask) { collision_mask = p_collision_mask; }
	int get_collision_mask() const { return collision_mask; }
	void set_exclude(const Vector<RID> &p_exclude);
	// In ascending order.
	Vector<RID> get_exclude() const;
	void set_collide_with_bodies(bool p_enable) { collide_with_bodies = p_enable; }
	bool is_collide_with_bodies_enabled() const { return collide_with_bodies; }
	void set_collide_with_areas(bool p_enable) { collide_with_areas = p_enable; }
	bool is_collide_with_areas_enabled() const { return collide_with_areas; }
};

// The queries of one space; it lives as long as the space. Not to be used while the space is stepped.
//
// All queries leave out what is in `p_exclude` and what shares no bit with `p_collision_mask` on its collision layer.
class PhysicsDirectSpaceState : public Object {
	OBJECT_CLASS(PhysicsDirectSpaceState, Object);

	Dictionary _intersect_ray(const Vector3 &p_from, const Vector3 &p_to, const Vector<RID> &p_exclude, uint32_t p_collision_mask,
			bool p_collide_with_bodies, bool p_collide_with_areas);
	Array _intersect_shape(const Ref<PhysicsShapeQueryParameters> &p_shape_query, int p_max_results);
	Array _cast_motion(const Ref<PhysicsShapeQueryParameters> &p_shape_query, const Vector3 &p_motion);
	Array _collide_shape(const Ref<PhysicsShapeQueryParameters> &p_shape_query, int p_max_results);
	Dictionary _get_rest_info(const Ref<PhysicsShapeQueryParameters> &p_shape_query);

protected:
	static void _bind_methods();

public:
	struct RayResult {
		Vector3 position;
		Vector3 normal;
		RID rid;
		ObjectID collider_id = 0;
		// The object of `collider_id`, null when there is none.
		Object *collider = nullptr;
		int shape = 0;
	};
	struct ShapeResult {
		RID rid;
		ObjectID collider_id = 0;
		Object *collider = nullptr;
		int shape = 0;
	};
	struct ShapeRestInfo {
		Vector3 point;
		Vector3 normal;
		RID rid;
		ObjectID collider_id = 0;
		int shape = 0;
		// Of the other object, at the point.
		Vector3 linear_velocity;
	};

	PhysicsDirectSpaceState();

	// Queries with an array return how many results they wrote.
	virtual int intersect_point(const Vector3 &p_point, ShapeResult *r_results, int p_result_max, const Set<RID> &p_exclude = Set<RID>(),
			uint32_t p_collision_mask = 0xFFFFFFFF, bool p_collide_with_bodies = true, bool p_collide_with_areas = false) = 0;
	virtual bool intersect_ray(const Vector3 &p_from, const Vector3 &p_to, RayResult &r_result, const Set<RID> &p_exclude = Set<RID>(),
			uint32_t p_collision_mask = 0xFFFFFFFF, bool p_collide_with_bodies = true, bool p_collide_with_areas = false,
			bool p_pick_ray = false) = 0;
	virtual int intersect_shape(const RID &p_shape, const Transform &p_transform, real_t p_margin, ShapeResult *r_results, int p_result_max,
			const Set<RID> &p_exclude = Set<RID>(), uint32_t p_collision_mask = 0xFFFFFFFF, bool p_collide_with_bodies = true,
			bool p_collide_with_areas = false) = 0;
	// How far the shape can go without touching, and where it surely touches, as fractions of the motion. `r_rest_info` may be null.
	virtual bool cast_motion(const RID &p_shape, const Transform &p_transform, const Vector3 &p_motion, real_t p_margin,
			real_t &r_closest_safe, real_t &r_closest_unsafe, const Set<RID> &p_exclude = Set<RID>(),
			uint32_t p_collision_mask = 0xFFFFFFFF, bool p_collide_with_bodies = true, bool p_collide_with_areas = false,
			ShapeRestInfo *r_rest_info = nullptr) = 0;
	// Contacts are pairs of points: `r_results` holds twice `p_result_max` points, `r_result_count` counts pairs.
	virtual bool collide_shape(const RID &p_shape, const Transform &p_transform, real_t p_margin, Vector3 *r_results, int p_result_max,
			int &r_result_count, const Set<RID> &p_exclude = Set<RID>(), uint32_t p_collision_mask = 0xFFFFFFFF,
			bool p_collide_with_bodies = true, bool p_collide_with_areas = false) = 0;
	virtual bool rest_info(const RID &p_shape, const Transform &p_transform, real_t p_margin, ShapeRestInfo *r_rest_info,
			const Set<RID> &p_exclude = Set<RID>(), uint32_t p_collision_mask = 0xFFFFFFFF, bool p_collide_with_bodies = true,
			bool p_collide_with_areas = false) = 0;
	virtual Vector3 get_closest_point_to_object_volume(const RID &p_object, const Vector3 &p_point) const = 0;
};

// Known to scripts, but no query fills one.
class PhysicsShapeQueryResult : public Reference {
	OBJECT_CLASS(PhysicsShapeQueryResult, Reference);

	Vector<PhysicsDirectSpaceState::ShapeResult> result;

protected:
	static void _bind_methods();

public:
	int get_result_count() const { return result.size(); }
	RID get_result_rid(int p_idx) const;
	ObjectID get_result_object_id(int p_idx) const;
	Object *get_result_object(int p_idx) const;
	int get_result_object_shape(int p_idx) const;
};

class PhysicsServer : public Object {
	OBJECT_CLASS(PhysicsServer, Object);

	static PhysicsServer *singleton;

protected:
	static void _bind_methods();

public:
	enum JointType : int {
		JOINT_PIN,
		JOINT_HINGE,
		JOINT_SLIDER,
		JOINT_CONE_TWIST,
		JOINT_6DOF,
	};
	enum PinJointParam : int {
		PIN_JOINT_BIAS,
		PIN_JOINT_DAMPING,
		PIN_JOINT_IMPULSE_CLAMP,
	};
	enum HingeJointParam : int {
		HINGE_JOINT_BIAS,
		HINGE_JOINT_LIMIT_UPPER,
		HINGE_JOINT_LIMIT_LOWER,
		HINGE_JOINT_LIMIT_BIAS,
		HINGE_JOINT_LIMIT_SOFTNESS,
		HINGE_JOINT_LIMIT_RELAXATION,
		HINGE_JOINT_MOTOR_TARGET_VELOCITY,
		HINGE_JOINT_MOTOR_MAX_IMPULSE,
	};
	enum HingeJointFlag : int {
		HINGE_JOINT_FLAG_USE_LIMIT,
		HINGE_JOINT_FLAG_ENABLE_MOTOR,
	};
	enum SliderJointParam : int {
		SLIDER_JOINT_LINEAR_LIMIT_UPPER,
		SLIDER_JOINT_LINEAR_LIMIT_LOWER,
		SLIDER_JOINT_LINEAR_LIMIT_SOFTNESS,
		SLIDER_JOINT_LINEAR_LIMIT_RESTITUTION,
		SLIDER_JOINT_LINEAR_LIMIT_DAMPING,
		SLIDER_JOINT_LINEAR_MOTION_SOFTNESS,
		SLIDER_JOINT_LINEAR_MOTION_RESTITUTION,
		SLIDER_JOINT_LINEAR_MOTION_DAMPING,
		SLIDER_JOINT_LINEAR_ORTHOGONAL_SOFTNESS,
		SLIDER_JOINT_LINEAR_ORTHOGONAL_RESTITUTION,
		SLIDER_JOINT_LINEAR_ORTHOGONAL_DAMPING,
		SLIDER_JOINT_ANGULAR_LIMIT_UPPER,
		SLIDER_JOINT_ANGULAR_LIMIT_LOWER,
		SLIDER_JOINT_ANGULAR_LIMIT_SOFTNESS,
		SLIDER_JOINT_ANGULAR_LIMIT_RESTITUTION,
		SLIDER_JOINT_ANGULAR_LIMIT_DAMPING,
		SLIDER_JOINT_ANGULAR_MOTION_SOFTNESS,
		SLIDER_JOINT_ANGULAR_MOTION_RESTITUTION,
		SLIDER_JOINT_ANGULAR_MOTION_DAMPING,
		SLIDER_JOINT_ANGULAR_ORTHOGONAL_SOFTNESS,
		SLIDER_JOINT_ANGULAR_ORTHOGONAL_RESTITUTION,
		SLIDER_JOINT_ANGULAR_ORTHOGONAL_DAMPING,
		SLIDER_JOINT_MAX,
	};
	enum ConeTwistJointParam : int {
		CONE_TWIST_JOINT_SWING_SPAN,
		CONE_TWIST_JOINT_TWIST_SPAN,
		CONE_TWIST_JOINT_BIAS,
		CONE_TWIST_JOINT_SOFTNESS,
		CONE_TWIST_JOINT_RELAXATION,
	};
	enum G6DOFJointAxisParam : int {
		G6DOF_JOINT_LINEAR_LOWER_LIMIT,
		G6DOF_JOINT_LINEAR_UPPER_LIMIT,
		G6DOF_JOINT_LINEAR_LIMIT_SOFTNESS,
		G6DOF_JOINT_LINEAR_RESTITUTION,
		G6DOF_JOINT_LINEAR_DAMPING,
		G6DOF_JOINT_LINEAR_MOTOR_TARGET_VELOCITY,
		G6DOF_JOINT_LINEAR_MOTOR_FORCE_LIMIT,
		G6DOF_JOINT_ANGULAR_LOWER_LIMIT = 10,
		G6DOF_JOINT_ANGULAR_UPPER_LIMIT,
		G6DOF_JOINT_ANGULAR_LIMIT_SOFTNESS,
		G6DOF_JOINT_ANGULAR_DAMPING,
		G6DOF_JOINT_ANGULAR_RESTITUTION,
		G6DOF_JOINT_ANGULAR_FORCE_LIMIT,
		G6DOF_JOINT_ANGULAR_ERP,
		G6DOF_JOINT_ANGULAR_MOTOR_TARGET_VELOCITY,
		G6DOF_JOINT_ANGULAR_MOTOR_FORCE_LIMIT,
	};
	enum G6DOFJointAxisFlag : int {
		G6DOF_JOINT_FLAG_ENABLE_LINEAR_LIMIT,
		G6DOF_JOINT_FLAG_ENABLE_ANGULAR_LIMIT,
		G6DOF_JOINT_FLAG_ENABLE_MOTOR = 4,
		G6DOF_JOINT_FLAG_ENABLE_LINEAR_MOTOR,
	};
	enum ShapeType : int {
		SHAPE_PLANE,
		SHAPE_RAY,
		SHAPE_SPHERE,
		SHAPE_BOX,
		SHAPE_CAPSULE,
		SHAPE_CYLINDER,
		SHAPE_CONVEX_POLYGON,
		SHAPE_CONCAVE_POLYGON,
		SHAPE_HEIGHTMAP,
		SHAPE_CUSTOM,
	};
	enum AreaParameter : int {
		AREA_PARAM_GRAVITY,
		AREA_PARAM_GRAVITY_VECTOR,
		AREA_PARAM_GRAVITY_IS_POINT,
		AREA_PARAM_GRAVITY_DISTANCE_SCALE,
		AREA_PARAM_GRAVITY_POINT_ATTENUATION,
		AREA_PARAM_LINEAR_DAMP,
		AREA_PARAM_ANGULAR_DAMP,
		AREA_PARAM_PRIORITY,
	};
	enum AreaSpaceOverrideMode : int {
		AREA_SPACE_OVERRIDE_DISABLED,
		AREA_SPACE_OVERRIDE_COMBINE,
		AREA_SPACE_OVERRIDE_COMBINE_REPLACE,
		AREA_SPACE_OVERRIDE_REPLACE,
		AREA_SPACE_OVERRIDE_REPLACE_COMBINE,
	};
	enum BodyMode : int {
		BODY_MODE_STATIC,
		BODY_MODE_KINEMATIC,
		BODY_MODE_RIGID,
		BODY_MODE_CHARACTER,
	};
	enum BodyParameter : int {
		BODY_PARAM_BOUNCE,
		BODY_PARAM_FRICTION,
		BODY_PARAM_MASS,
		BODY_PARAM_GRAVITY_SCALE,
		BODY_PARAM_LINEAR_DAMP,
		BODY_PARAM_ANGULAR_DAMP,
		BODY_PARAM_MAX,
	};
	enum BodyState : int {
		BODY_STATE_TRANSFORM,
		BODY_STATE_LINEAR_VELOCITY,
		BODY_STATE_ANGULAR_VELOCITY,
		BODY_STATE_SLEEPING,
		BODY_STATE_CAN_SLEEP,
	};
	enum AreaBodyStatus : int {
		AREA_BODY_ADDED,
		AREA_BODY_REMOVED,
	};
	enum ProcessInfo : int {
		INFO_ACTIVE_OBJECTS,
		INFO_COLLISION_PAIRS,
		INFO_ISLAND_COUNT,
	};
	enum SpaceParameter : int {
		SPACE_PARAM_CONTACT_RECYCLE_RADIUS,
		SPACE_PARAM_CONTACT_MAX_SEPARATION,
		SPACE_PARAM_BODY_MAX_ALLOWED_PENETRATION,
		SPACE_PARAM_BODY_LINEAR_VELOCITY_SLEEP_THRESHOLD,
		SPACE_PARAM_BODY_ANGULAR_VELOCITY_SLEEP_THRESHOLD,
		SPACE_PARAM_BODY_TIME_TO_SLEEP,
		SPACE_PARAM_BODY_ANGULAR_VELOCITY_DAMP_RATIO,
		SPACE_PARAM_CONSTRAINT_DEFAULT_BIAS,
		SPACE_PARAM_TEST_MOTION_MIN_CONTACT_DEPTH,
	};
	enum BodyAxis : int {
		BODY_AXIS_LINEAR_X = 1 << 0,
		BODY_AXIS_LINEAR_Y = 1 << 1,
		BODY_AXIS_LINEAR_Z = 1 << 2,
		BODY_AXIS_ANGULAR_X = 1 << 3,
		BODY_AXIS_ANGULAR_Y = 1 << 4,
		BODY_AXIS_ANGULAR_Z = 1 << 5,
	};

	struct MotionResult {
		// What can be travelled, and what is left after the collision.
		Vector3 motion;
		Vector3 remainder;
		Vector3 collision_point;
		Vector3 collision_normal;
		Vector3 collider_velocity;
		// The moving body's shape.
		int collision_local_shape = 0;
		ObjectID collider_id = 0;
		RID collider;
		int collider_shape = 0;
		Variant collider_metadata;
	};
	struct SeparationResult {
		real_t collision_depth = 0;
		Vector3 collision_point;
		Vector3 collision_normal;
		Vector3 collider_velocity;
		int collision_local_shape = 0;
		ObjectID collider_id = 0;
		RID collider;
		int collider_shape = 0;
		Variant collider_metadata;
	};

	// Null while there is no server.
	static PhysicsServer *get_singleton() { return singleton; }

	PhysicsServer();
	~PhysicsServer() override;

#define PHYSICS_CALL(m_result, m_name, m_parameters) virtual m_result m_name m_parameters = 0;
#define IDLE_CALL(m_result, m_name, m_parameters)                                                                                          \
	virtual m_result m_name m_parameters { return m_result(); }
#include "servers/physics_3d/physics_calls.inc"
};

using PhysicsServerCreator = PhysicsServer *(*)();

// The 3D engines that the program has. They register before the server is made and stay until the program ends.
class PhysicsServerManager : public PhysicsServerRegistry<PhysicsServer> {
	// The names become the choices of the setting.
	static void update_engine_setting_hint() { _offer_in_setting(engine_setting_name); }

public:
	// The project setting that names the engine; any other value than a registered name means the default.
	static constexpr const char *engine_setting_name = "physics/3d/physics_engine";

	static void register_server(const String &p_name, PhysicsServerCreator p_creat_callback);
	// The highest priority wins, among equals the first.
	static void set_default_server(const String &p_name, int p_priority = 0);
	static String get_server_name(int p_id);
	// The caller owns the new server. Null when there is no such engine.
	static PhysicsServer *new_default_server();
	static PhysicsServer *new_named_server(const String &p_name) { return _make(p_name); }
};
