// The interface of the 2D physics engines. Spaces, areas, bodies, shapes and joints live in the server; outside they are `RID`s.
//
// What can be asked of the server stands in physics_2d_calls.inc.
//
// One server exists while the engine runs: `Physics2DServerManager` makes it from the project's setting, the main loop steps it.
// Everything here belongs to the main thread, unless the server is wrapped to run on a thread of its own. A call with a `RID` of the
// wrong kind, or of something freed, reports and returns the empty value of its result.
#pragma once

#include "core/containers/set.h"
#include "core/math/transform_2d.h"
#include "core/object/resource.h"
#include "servers/physics_common/physics_server_registry.h"

class Physics2DDirectSpaceState;
class Physics2DTestMotionResult;

// The view of one body, for its force integration callback and for `Physics2DServer::body_get_direct_state`. The server owns it and
// may show another body through it later.
class Physics2DDirectBodyState : public Object {
	OBJECT_CLASS(Physics2DDirectBodyState, Object);

protected:
	static void _bind_methods();

public:
	Physics2DDirectBodyState();

	virtual Vector2 get_total_gravity() const = 0;
	virtual real_t get_total_linear_damp() const = 0;
	virtual real_t get_total_angular_damp() const = 0;
	virtual real_t get_inverse_mass() const = 0;
	virtual real_t get_inverse_inertia() const = 0;
	virtual void set_linear_velocity(const Vector2 &p_velocity) = 0;
	virtual Vector2 get_linear_velocity() const = 0;
	virtual void set_angular_velocity(real_t p_velocity) = 0;
	virtual real_t get_angular_velocity() const = 0;
	virtual void set_transform(const Transform2D &p_transform) = 0;
	virtual Transform2D get_transform() const = 0;
	virtual void add_central_force(const Vector2 &p_force) = 0;
	virtual void add_force(const Vector2 &p_offset, const Vector2 &p_force) = 0;
	virtual void add_torque(real_t p_torque) = 0;
	virtual void apply_central_impulse(const Vector2 &p_impulse) = 0;
	virtual void apply_torque_impulse(real_t p_impulse) = 0;
	virtual void apply_impulse(const Vector2 &p_offset, const Vector2 &p_impulse) = 0;
	virtual void set_sleep_state(bool p_enabled) = 0;
	virtual bool is_sleeping() const = 0;
	virtual int get_contact_count() const = 0;
	virtual Vector2 get_contact_local_position(int p_contact_idx) const = 0;
	virtual Vector2 get_contact_local_normal(int p_contact_idx) const = 0;
	virtual int get_contact_local_shape(int p_contact_idx) const = 0;
	virtual RID get_contact_collider(int p_contact_idx) const = 0;
	virtual Vector2 get_contact_collider_position(int p_contact_idx) const = 0;
	virtual ObjectID get_contact_collider_id(int p_contact_idx) const = 0;
	virtual Object *get_contact_collider_object(int p_contact_idx) const;
	virtual int get_contact_collider_shape(int p_contact_idx) const = 0;
	virtual Variant get_contact_collider_shape_metadata(int p_contact_idx) const = 0;
	virtual Vector2 get_contact_collider_velocity_at_position(int p_contact_idx) const = 0;
	virtual real_t get_step() const = 0;
	virtual void integrate_forces();
	virtual Physics2DDirectSpaceState *get_space_state() = 0;
};

// What a query of a space looks for: a shape, where it is and how it moves, and what counts.
class Physics2DShapeQueryParameters : public Reference {
	OBJECT_CLASS(Physics2DShapeQueryParameters, Reference);

	friend class Physics2DDirectSpaceState;

	RID shape;
	// Keeps it. Null when just the `RID` was given.
	Ref<Resource> shape_resource;
	Transform2D transform;
	Vector2 motion;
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
	void set_transform(const Transform2D &p_transform) { transform = p_transform; }
	Transform2D get_transform() const { return transform; }
	void set_motion(const Vector2 &p_motion) { motion = p_motion; }
	Vector2 get_motion() const { return motion; }
	void set_margin(real_t p_margin) { margin = p_margin; }
	real_t get_margin() const { return margin; }
	void set_collision_layer(int p_collision_layer) { collision_mask = p_collision_layer; }
	int get_collision_layer() const { return collision_mask; }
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
// All queries leave out what is in `p_exclude` and what shares no bit with `p_collision_layer` on its collision layer.
class Physics2DDirectSpaceState : public Object {
	OBJECT_CLASS(Physics2DDirectSpaceState, Object);

	// Takes any canvas when `p_on_canvas` is off.
	Array _intersect_point_filtered(const Vector2 &p_point, int p_max_results, const Vector<RID> &p_exclude, uint32_t p_collision_layer,
			bool p_collide_with_bodies, bool p_collide_with_areas, bool p_on_canvas, ObjectID p_canvas_instance_id);
	Array _intersect_point(const Vector2 &p_point, int p_max_results, const Vector<RID> &p_exclude, uint32_t p_collision_layer,
			bool p_collide_with_bodies, bool p_collide_with_areas);
	Array _intersect_point_on_canvas(const Vector2 &p_point, ObjectID p_canvas_instance_id, int p_max_results, const Vector<RID> &p_exclude,
			uint32_t p_collision_layer, bool p_collide_with_bodies, bool p_collide_with_areas);
	Dictionary _intersect_ray(const Vector2 &p_from, const Vector2 &p_to, const Vector<RID> &p_exclude, uint32_t p_collision_layer,
			bool p_collide_with_bodies, bool p_collide_with_areas);
	Array _intersect_shape(const Ref<Physics2DShapeQueryParameters> &p_shape_query, int p_max_results);
	Array _cast_motion(const Ref<Physics2DShapeQueryParameters> &p_shape_query);
	Array _collide_shape(const Ref<Physics2DShapeQueryParameters> &p_shape_query, int p_max_results);
	Dictionary _get_rest_info(const Ref<Physics2DShapeQueryParameters> &p_shape_query);

protected:
	static void _bind_methods();

public:
	struct RayResult {
		Vector2 position;
		Vector2 normal;
		RID rid;
		ObjectID collider_id = 0;
		// The object of `collider_id`, null when there is none.
		Object *collider = nullptr;
		int shape = 0;
		Variant metadata;
	};
	struct ShapeResult {
		RID rid;
		ObjectID collider_id = 0;
		Object *collider = nullptr;
		int shape = 0;
		Variant metadata;
	};
	struct ShapeRestInfo {
		Vector2 point;
		Vector2 normal;
		RID rid;
		ObjectID collider_id = 0;
		int shape = 0;
		// Of the other object, at the point.
		Vector2 linear_velocity;
		Variant metadata;
	};

	Physics2DDirectSpaceState();

	virtual bool intersect_ray(const Vector2 &p_from, const Vector2 &p_to, RayResult &r_result, const Set<RID> &p_exclude = Set<RID>(),
			uint32_t p_collision_layer = 0xFFFFFFFF, bool p_collide_with_bodies = true, bool p_collide_with_areas = false) = 0;
	// Queries with an array return how many results they wrote. With `p_pick_point` only what can be picked counts.
	virtual int intersect_point(const Vector2 &p_point, ShapeResult *r_results, int p_result_max, const Set<RID> &p_exclude = Set<RID>(),
			uint32_t p_collision_layer = 0xFFFFFFFF, bool p_collide_with_bodies = true, bool p_collide_with_areas = false,
			bool p_pick_point = false) = 0;
	virtual int intersect_point_on_canvas(const Vector2 &p_point, ObjectID p_canvas_instance_id, ShapeResult *r_results, int p_result_max,
			const Set<RID> &p_exclude = Set<RID>(), uint32_t p_collision_layer = 0xFFFFFFFF, bool p_collide_with_bodies = true,
			bool p_collide_with_areas = false, bool p_pick_point = false) = 0;
	virtual int intersect_shape(const RID &p_shape, const Transform2D &p_xform, const Vector2 &p_motion, real_t p_margin,
			ShapeResult *r_results, int p_result_max, const Set<RID> &p_exclude = Set<RID>(), uint32_t p_collision_layer = 0xFFFFFFFF,
			bool p_collide_with_bodies = true, bool p_collide_with_areas = false) = 0;
	// How far the shape can go without touching, and where it surely touches, as fractions of the motion.
	virtual bool cast_motion(const RID &p_shape, const Transform2D &p_xform, const Vector2 &p_motion, real_t p_margin,
			real_t &r_closest_safe, real_t &r_closest_unsafe, const Set<RID> &p_exclude = Set<RID>(),
			uint32_t p_collision_layer = 0xFFFFFFFF, bool p_collide_with_bodies = true, bool p_collide_with_areas = false) = 0;
	// Contacts are pairs of points: `r_results` holds twice `p_result_max` points, `r_result_count` counts pairs.
	virtual bool collide_shape(const RID &p_shape, const Transform2D &p_xform, const Vector2 &p_motion, real_t p_margin, Vector2 *r_results,
			int p_result_max, int &r_result_count, const Set<RID> &p_exclude = Set<RID>(), uint32_t p_collision_layer = 0xFFFFFFFF,
			bool p_collide_with_bodies = true, bool p_collide_with_areas = false) = 0;
	virtual bool rest_info(const RID &p_shape, const Transform2D &p_xform, const Vector2 &p_motion, real_t p_margin, ShapeRestInfo *r_info,
			const Set<RID> &p_exclude = Set<RID>(), uint32_t p_collision_layer = 0xFFFFFFFF, bool p_collide_with_bodies = true,
			bool p_collide_with_areas = false) = 0;
};

// Known to scripts, but no query fills one.
class Physics2DShapeQueryResult : public Reference {
	OBJECT_CLASS(Physics2DShapeQueryResult, Reference);

	Vector<Physics2DDirectSpaceState::ShapeResult> result;

protected:
	static void _bind_methods();

public:
	int get_result_count() const { return result.size(); }
	RID get_result_rid(int p_idx) const;
	ObjectID get_result_object_id(int p_idx) const;
	Object *get_result_object(int p_idx) const;
	int get_result_object_shape(int p_idx) const;
};

class Physics2DServer : public Object {
	OBJECT_CLASS(Physics2DServer, Object);

	static Physics2DServer *singleton;

	// For scripts: rays are left out, and `p_result` may be empty.
	bool _body_test_motion(RID p_body, const Transform2D &p_from, const Vector2 &p_motion, bool p_infinite_inertia, real_t p_margin,
			const Ref<Physics2DTestMotionResult> &p_result);

protected:
	static void _bind_methods();

public:
	enum ShapeType : int {
		SHAPE_LINE,
		SHAPE_RAY,
		SHAPE_SEGMENT,
		SHAPE_CIRCLE,
		SHAPE_RECTANGLE,
		SHAPE_CAPSULE,
		SHAPE_CONVEX_POLYGON,
		SHAPE_CONCAVE_POLYGON,
		SHAPE_CUSTOM,
	};
	enum SpaceParameter : int {
		SPACE_PARAM_CONTACT_RECYCLE_RADIUS,
		SPACE_PARAM_CONTACT_MAX_SEPARATION,
		SPACE_PARAM_BODY_MAX_ALLOWED_PENETRATION,
		SPACE_PARAM_BODY_LINEAR_VELOCITY_SLEEP_THRESHOLD,
		SPACE_PARAM_BODY_ANGULAR_VELOCITY_SLEEP_THRESHOLD,
		SPACE_PARAM_BODY_TIME_TO_SLEEP,
		SPACE_PARAM_CONSTRAINT_DEFAULT_BIAS,
		SPACE_PARAM_TEST_MOTION_MIN_CONTACT_DEPTH,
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
		BODY_PARAM_INERTIA,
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
	enum JointType : int {
		JOINT_PIN,
		JOINT_GROOVE,
		JOINT_DAMPED_SPRING,
	};
	enum JointParam : int {
		JOINT_PARAM_BIAS,
		JOINT_PARAM_MAX_BIAS,
		JOINT_PARAM_MAX_FORCE,
	};
	enum DampedStringParam : int {
		DAMPED_STRING_REST_LENGTH,
		DAMPED_STRING_STIFFNESS,
		DAMPED_STRING_DAMPING,
	};
	enum CCDMode : int {
		CCD_MODE_DISABLED,
		CCD_MODE_CAST_RAY,
		CCD_MODE_CAST_SHAPE,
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

	struct MotionResult {
		// What can be travelled, and what is left after the collision.
		Vector2 motion;
		Vector2 remainder;
		Vector2 collision_point;
		Vector2 collision_normal;
		Vector2 collider_velocity;
		// The moving body's shape.
		int collision_local_shape = 0;
		ObjectID collider_id = 0;
		RID collider;
		int collider_shape = 0;
		Variant collider_metadata;
	};
	struct SeparationResult {
		real_t collision_depth = 0;
		Vector2 collision_point;
		Vector2 collision_normal;
		Vector2 collider_velocity;
		int collision_local_shape = 0;
		ObjectID collider_id = 0;
		RID collider;
		int collider_shape = 0;
		Variant collider_metadata;
	};

	// The last server made, so that a wrapper takes the place of what it wraps. Null while there is none.
	static Physics2DServer *get_singleton() { return singleton; }

	Physics2DServer();
	~Physics2DServer() override;

#define PHYSICS_CALL(m_route, m_result, m_name, m_parameters, ...) virtual m_result m_name m_parameters = 0;
#include "servers/physics_2d/physics_2d_calls.inc"
};

// Takes what a motion test found, for scripts.
class Physics2DTestMotionResult : public Reference {
	OBJECT_CLASS(Physics2DTestMotionResult, Reference);

	friend class Physics2DServer;

	Physics2DServer::MotionResult result;

protected:
	static void _bind_methods();

public:
	// For whoever makes the test.
	Physics2DServer::MotionResult *get_result() { return &result; }
	Vector2 get_motion() const { return result.motion; }
	Vector2 get_motion_remainder() const { return result.remainder; }
	Vector2 get_collision_point() const { return result.collision_point; }
	Vector2 get_collision_normal() const { return result.collision_normal; }
	Vector2 get_collider_velocity() const { return result.collider_velocity; }
	ObjectID get_collider_id() const { return result.collider_id; }
	RID get_collider_rid() const { return result.collider; }
	// Null when it is gone by now.
	Object *get_collider() const;
	int get_collider_shape() const { return result.collider_shape; }
};

using Physics2DServerCreator = Physics2DServer *(*)();

// The 2D engines that the program has. They register before the server is made and stay until the program ends.
class Physics2DServerManager : public PhysicsServerRegistry<Physics2DServer> {
	// The names become the choices of the setting.
	static void refresh_engine_setting_hint() { _offer_in_setting(engine_setting_name); }

public:
	// The project setting that names the engine; any other value than a registered name means the default.
	static constexpr const char *engine_setting_name = "physics/2d/physics_engine";

	static void register_server(const String &p_name, Physics2DServerCreator p_creat_callback);
	// The highest priority wins, among equals the first.
	static void set_default_server(const String &p_name, int p_priority = 0);
	static String get_server_name(int p_id);
	// The caller owns the new server. Null when there is no such engine.
	static Physics2DServer *new_default_server();
	static Physics2DServer *new_server_by_name(const String &p_name) { return _make(p_name); }
};
