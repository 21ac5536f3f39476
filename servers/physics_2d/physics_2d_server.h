// The interface of the 2D physics engines. Spaces, areas, bodies, shapes and joints live in the server; outside they are `RID`s.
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

	// Shapes start without data; what `shape_set_data` expects stands with the shapes of the engine.
	virtual RID line_shape_create() = 0;
	virtual RID ray_shape_create() = 0;
	virtual RID segment_shape_create() = 0;
	virtual RID circle_shape_create() = 0;
	virtual RID rectangle_shape_create() = 0;
	virtual RID capsule_shape_create() = 0;
	virtual RID convex_polygon_shape_create() = 0;
	virtual RID concave_polygon_shape_create() = 0;
	virtual void shape_set_data(RID p_shape, const Variant &p_data) = 0;
	virtual void shape_set_custom_solver_bias(RID p_shape, real_t p_bias) = 0;
	virtual ShapeType shape_get_type(RID p_shape) const = 0;
	virtual Variant shape_get_data(RID p_shape) const = 0;
	virtual real_t shape_get_custom_solver_bias(RID p_shape) const = 0;
	// Whether the moving shapes touch. Contacts are pairs of points: `r_results` holds twice `p_result_max` points.
	virtual bool shape_collide(RID p_shape_a, const Transform2D &p_xform_a, const Vector2 &p_motion_a, RID p_shape_b,
			const Transform2D &p_xform_b, const Vector2 &p_motion_b, Vector2 *r_results, int p_result_max, int &r_result_count) = 0;

	// Spaces: worlds apart from each other. Only active ones are stepped. Debug contacts are the points of the last step, for drawing.
	virtual RID space_create() = 0;
	virtual void space_set_active(RID p_space, bool p_active) = 0;
	virtual bool space_is_active(RID p_space) const = 0;
	virtual void space_set_param(RID p_space, SpaceParameter p_param, real_t p_value) = 0;
	virtual real_t space_get_param(RID p_space, SpaceParameter p_param) const = 0;
	virtual Physics2DDirectSpaceState *space_get_direct_state(RID p_space) = 0;
	virtual void space_set_debug_contacts(RID p_space, int p_max_contacts) = 0;
	virtual Vector<Vector2> space_get_contacts(RID p_space) const = 0;
	virtual int space_get_contact_count(RID p_space) const = 0;

	// Areas change the forces on bodies inside them and tell of what comes and goes. The highest priority counts first. The space's own RID
	// names its default area in the calls for parameters and instance ids. Monitor callbacks get: status, RID, instance id and shape index
	// of the other object, shape index of the area.
	virtual RID area_create() = 0;
	virtual void area_set_space(RID p_area, RID p_space) = 0;
	virtual RID area_get_space(RID p_area) const = 0;
	virtual void area_set_space_override_mode(RID p_area, AreaSpaceOverrideMode p_mode) = 0;
	virtual AreaSpaceOverrideMode area_get_space_override_mode(RID p_area) const = 0;
	virtual void area_add_shape(RID p_area, RID p_shape, const Transform2D &p_transform = Transform2D(), bool p_disabled = false) = 0;
	virtual void area_set_shape(RID p_area, int p_shape_idx, RID p_shape) = 0;
	virtual void area_set_shape_transform(RID p_area, int p_shape_idx, const Transform2D &p_transform) = 0;
	virtual int area_get_shape_count(RID p_area) const = 0;
	virtual RID area_get_shape(RID p_area, int p_shape_idx) const = 0;
	virtual Transform2D area_get_shape_transform(RID p_area, int p_shape_idx) const = 0;
	virtual void area_remove_shape(RID p_area, int p_shape_idx) = 0;
	virtual void area_clear_shapes(RID p_area) = 0;
	virtual void area_set_shape_disabled(RID p_area, int p_shape_idx, bool p_disabled) = 0;
	virtual void area_attach_object_instance_id(RID p_area, ObjectID p_id) = 0;
	virtual ObjectID area_get_object_instance_id(RID p_area) const = 0;
	virtual void area_attach_canvas_instance_id(RID p_area, ObjectID p_id) = 0;
	virtual ObjectID area_get_canvas_instance_id(RID p_area) const = 0;
	virtual void area_set_param(RID p_area, AreaParameter p_param, const Variant &p_value) = 0;
	virtual void area_set_transform(RID p_area, const Transform2D &p_transform) = 0;
	virtual Variant area_get_param(RID p_area, AreaParameter p_param) const = 0;
	virtual Transform2D area_get_transform(RID p_area) const = 0;
	virtual void area_set_collision_mask(RID p_area, uint32_t p_mask) = 0;
	virtual void area_set_collision_layer(RID p_area, uint32_t p_layer) = 0;
	virtual void area_set_monitorable(RID p_area, bool p_monitorable) = 0;
	virtual void area_set_pickable(RID p_area, bool p_pickable) = 0;
	virtual void area_set_monitor_callback(RID p_area, Object *p_receiver, const StringName &p_method) = 0;
	virtual void area_set_area_monitor_callback(RID p_area, Object *p_receiver, const StringName &p_method) = 0;

	// Bodies. Positions of forces and impulses are relative to the body's origin, in the axes of the world.
	virtual RID body_create() = 0;
	virtual void body_set_space(RID p_body, RID p_space) = 0;
	virtual RID body_get_space(RID p_body) const = 0;
	virtual void body_set_mode(RID p_body, BodyMode p_mode) = 0;
	virtual BodyMode body_get_mode(RID p_body) const = 0;
	virtual void body_add_shape(RID p_body, RID p_shape, const Transform2D &p_transform = Transform2D(), bool p_disabled = false) = 0;
	virtual void body_set_shape(RID p_body, int p_shape_idx, RID p_shape) = 0;
	virtual void body_set_shape_transform(RID p_body, int p_shape_idx, const Transform2D &p_transform) = 0;
	virtual void body_set_shape_metadata(RID p_body, int p_shape_idx, const Variant &p_metadata) = 0;
	virtual int body_get_shape_count(RID p_body) const = 0;
	virtual RID body_get_shape(RID p_body, int p_shape_idx) const = 0;
	virtual Transform2D body_get_shape_transform(RID p_body, int p_shape_idx) const = 0;
	virtual Variant body_get_shape_metadata(RID p_body, int p_shape_idx) const = 0;
	virtual void body_set_shape_disabled(RID p_body, int p_shape_idx, bool p_disabled) = 0;
	virtual void body_set_shape_as_one_way_collision(RID p_body, int p_shape_idx, bool p_enable, real_t p_margin) = 0;
	virtual void body_remove_shape(RID p_body, int p_shape_idx) = 0;
	virtual void body_clear_shapes(RID p_body) = 0;
	virtual void body_attach_object_instance_id(RID p_body, ObjectID p_id) = 0;
	virtual ObjectID body_get_object_instance_id(RID p_body) const = 0;
	virtual void body_attach_canvas_instance_id(RID p_body, ObjectID p_id) = 0;
	virtual ObjectID body_get_canvas_instance_id(RID p_body) const = 0;
	virtual void body_set_continuous_collision_detection_mode(RID p_body, CCDMode p_mode) = 0;
	virtual CCDMode body_get_continuous_collision_detection_mode(RID p_body) const = 0;
	virtual void body_set_collision_layer(RID p_body, uint32_t p_layer) = 0;
	virtual uint32_t body_get_collision_layer(RID p_body) const = 0;
	virtual void body_set_collision_mask(RID p_body, uint32_t p_mask) = 0;
	virtual uint32_t body_get_collision_mask(RID p_body) const = 0;
	virtual void body_set_param(RID p_body, BodyParameter p_param, real_t p_value) = 0;
	virtual real_t body_get_param(RID p_body, BodyParameter p_param) const = 0;
	virtual void body_set_state(RID p_body, BodyState p_state, const Variant &p_value) = 0;
	virtual Variant body_get_state(RID p_body, BodyState p_state) const = 0;
	virtual void body_set_applied_force(RID p_body, const Vector2 &p_force) = 0;
	virtual Vector2 body_get_applied_force(RID p_body) const = 0;
	virtual void body_set_applied_torque(RID p_body, real_t p_torque) = 0;
	virtual real_t body_get_applied_torque(RID p_body) const = 0;
	virtual void body_add_central_force(RID p_body, const Vector2 &p_force) = 0;
	virtual void body_add_force(RID p_body, const Vector2 &p_offset, const Vector2 &p_force) = 0;
	virtual void body_add_torque(RID p_body, real_t p_torque) = 0;
	virtual void body_apply_central_impulse(RID p_body, const Vector2 &p_impulse) = 0;
	virtual void body_apply_torque_impulse(RID p_body, real_t p_impulse) = 0;
	virtual void body_apply_impulse(RID p_body, const Vector2 &p_position, const Vector2 &p_impulse) = 0;
	virtual void body_set_axis_velocity(RID p_body, const Vector2 &p_axis_velocity) = 0;
	virtual void body_add_collision_exception(RID p_body, RID p_excepted_body) = 0;
	virtual void body_remove_collision_exception(RID p_body, RID p_excepted_body) = 0;
	virtual void body_get_collision_exceptions(RID p_body, List<RID> *r_exceptions) const = 0;
	virtual void body_set_max_contacts_reported(RID p_body, int p_amount) = 0;
	virtual int body_get_max_contacts_reported(RID p_body) const = 0;
	virtual void body_set_contacts_reported_depth_threshold(RID p_body, real_t p_threshold) = 0;
	virtual real_t body_get_contacts_reported_depth_threshold(RID p_body) const = 0;
	virtual void body_set_omit_force_integration(RID p_body, bool p_enable) = 0;
	virtual bool body_is_omitting_force_integration(RID p_body) const = 0;
	// The method gets the body's direct state, and the user data unless it is nil.
	virtual void body_set_force_integration_callback(
			RID p_body, Object *p_receiver, const StringName &p_method, const Variant &p_userdata = Variant()) = 0;
	// As `shape_collide`.
	virtual bool body_collide_shape(RID p_body, int p_body_shape, RID p_shape, const Transform2D &p_shape_xform, const Vector2 &p_motion,
			Vector2 *r_results, int p_result_max, int &r_result_count) = 0;
	virtual void body_set_pickable(RID p_body, bool p_pickable) = 0;
	// Valid for the call that asked for it: all bodies may share one.
	virtual Physics2DDirectBodyState *body_get_direct_state(RID p_body) = 0;
	// Whether the motion from `p_from` collides; `r_result` may be null.
	virtual bool body_test_motion(RID p_body, const Transform2D &p_from, const Vector2 &p_motion, bool p_infinite_inertia,
			real_t p_margin = 0.08f, MotionResult *r_result = nullptr, bool p_exclude_ray_shapes = true) = 0;
	// How the body's rays part from what they touch; the number of results written.
	virtual int body_test_ray_separation(RID p_body, const Transform2D &p_transform, bool p_infinite_inertia, Vector2 &r_recover_motion,
			SeparationResult *r_results, int p_result_max, real_t p_margin) = 0;

	// Joints. An empty RID stands for a missing body; the pin joint's only parameter is 0, its softness.
	virtual void joint_set_param(RID p_joint, JointParam p_param, real_t p_value) = 0;
	virtual real_t joint_get_param(RID p_joint, JointParam p_param) const = 0;
	virtual void joint_disable_collisions_between_bodies(RID p_joint, bool p_disable) = 0;
	virtual bool joint_is_disabled_collisions_between_bodies(RID p_joint) const = 0;
	virtual RID pin_joint_create(const Vector2 &p_anchor, RID p_body_a, RID p_body_b = RID()) = 0;
	virtual RID groove_joint_create(const Vector2 &p_groove1_a, const Vector2 &p_groove2_a, const Vector2 &p_anchor_b, RID p_body_a = RID(),
			RID p_body_b = RID()) = 0;
	virtual RID damped_spring_joint_create(const Vector2 &p_anchor_a, const Vector2 &p_anchor_b, RID p_body_a, RID p_body_b = RID()) = 0;
	virtual void pin_joint_set_param(RID p_joint, int p_param, real_t p_value) = 0;
	virtual real_t pin_joint_get_param(RID p_joint, int p_param) const = 0;
	virtual void damped_string_joint_set_param(RID p_joint, DampedStringParam p_param, real_t p_value) = 0;
	virtual real_t damped_string_joint_get_param(RID p_joint, DampedStringParam p_param) const = 0;
	virtual JointType joint_get_type(RID p_joint) const = 0;

	// Anything that this server made.
	virtual void free(RID p_rid) = 0;
	// An inactive server neither steps nor calls back: the tree is paused.
	virtual void set_active(bool p_active) = 0;
	// Once after the server was made and once before it is deleted: `init`, `finish`. In every physics frame `sync`, then
	// `flush_queries` calls back for the last step, then the scene acts, then `end_sync`, and `step` simulates so many seconds.
	virtual void init() = 0;
	virtual void step(real_t p_step) = 0;
	virtual void sync() = 0;
	virtual void flush_queries() = 0;
	virtual void end_sync() = 0;
	virtual void finish() = 0;
	virtual bool is_flushing_queries() const = 0;
	virtual int get_process_info(ProcessInfo p_process_info) = 0;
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
