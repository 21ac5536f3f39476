// How bodies that scripts move go through the world: up to the first contact, or sliding along whatever they meet, which then counts as
// floor, wall or ceiling.
//
// The body gives what differs between the dimensions: `_test_motion`, `_get_floor_carry` and `_hold_locked_axes`.
#pragma once

#include "core/containers/local_vector.h"
#include "core/engine/engine.h"
#include "core/object/class_db.h"
#include "scene/tree/scene_tree.h"

inline void move_origin(Transform2D &r_transform, const Vector2 &p_way) { r_transform.set_origin(r_transform.get_origin() + p_way); }
inline void move_origin(Transform &r_transform, const Vector3 &p_way) { r_transform.origin += p_way; }
inline Vector2 get_origin(const Transform2D &p_transform) { return p_transform.get_origin(); }
inline Vector3 get_origin(const Transform &p_transform) { return p_transform.origin; }

template <typename VectorClass>
struct KinematicContact {
	VectorClass position;
	VectorClass normal;
	VectorClass collider_velocity;
	ObjectID collider_id = 0;
	RID collider_rid;
	// In the server's lists of shapes, as is the body's own.
	int collider_shape_index = 0;
	Variant collider_metadata;
	// What is left of the motion, and what was travelled.
	VectorClass remainder;
	VectorClass travel;
	int local_shape = 0;
};

// The object that shows scripts a contact. The body fills it anew whenever it hands it out.
template <typename CollisionObjectClass, typename VectorClass>
class KinematicContactView {
public:
	ObjectID body = 0;
	KinematicContact<VectorClass> contact;

	Object *get_local_shape() const { return _find_shape(ObjectDB::get_instance(body), contact.local_shape); }
	Object *get_collider() const { return ObjectDB::get_instance(contact.collider_id); }
	Object *get_collider_shape() const { return _find_shape(get_collider(), contact.collider_shape_index); }

	// For the class `T` that scripts know it by.
	template <typename T>
	static void bind(Variant::Type p_vector_type) {
		using self_type = T;
		ClassDB::bind_method({ "get_position" }, &T::get_position);
		ClassDB::bind_method({ "get_normal" }, &T::get_normal);
		ClassDB::bind_method({ "get_travel" }, &T::get_travel);
		ClassDB::bind_method({ "get_remainder" }, &T::get_remainder);
		ClassDB::bind_method({ "get_local_shape" }, &T::get_local_shape);
		ClassDB::bind_method({ "get_collider" }, &T::get_collider);
		ClassDB::bind_method({ "get_collider_id" }, &T::get_collider_id);
		ClassDB::bind_method({ "get_collider_shape" }, &T::get_collider_shape);
		ClassDB::bind_method({ "get_collider_shape_index" }, &T::get_collider_shape_index);
		ClassDB::bind_method({ "get_collider_velocity" }, &T::get_collider_velocity);
		ClassDB::bind_method({ "get_collider_metadata" }, &T::get_collider_metadata);

		BIND_PROPERTY(PropertyInfo(p_vector_type, "position"), "", "get_position");
		BIND_PROPERTY(PropertyInfo(p_vector_type, "normal"), "", "get_normal");
		BIND_PROPERTY(PropertyInfo(p_vector_type, "travel"), "", "get_travel");
		BIND_PROPERTY(PropertyInfo(p_vector_type, "remainder"), "", "get_remainder");
		BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "local_shape"), "", "get_local_shape");
		BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "collider"), "", "get_collider");
		BIND_PROPERTY(PropertyInfo(Variant::INT, "collider_id"), "", "get_collider_id");
		BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "collider_shape"), "", "get_collider_shape");
		BIND_PROPERTY(PropertyInfo(Variant::INT, "collider_shape_index"), "", "get_collider_shape_index");
		BIND_PROPERTY(PropertyInfo(p_vector_type, "collider_velocity"), "", "get_collider_velocity");
		BIND_PROPERTY(PropertyInfo(Variant::NIL, "collider_metadata", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_ANY_TYPE), "",
				"get_collider_metadata");
	}

private:
	static Object *_find_shape(Object *p_object, int p_shape) {
		const CollisionObjectClass *object = Object::cast_to<CollisionObjectClass>(p_object);
		return object ? object->shape_owner_get_owner(object->shape_find_owner(p_shape)) : nullptr;
	}
};

template <typename Body, typename Server, typename VectorClass>
class KinematicMotion {
public:
	using Contact = KinematicContact<VectorClass>;

	// Of the last slide.
	VectorClass floor_normal;
	VectorClass floor_velocity;
	RID floor_body;
	ObjectID floor_id = 0;
	bool on_floor = false;
	bool on_ceiling = false;
	bool on_wall = false;
	// In how many more steps the snap may look for the floor that was left over an edge, and how fast the body rose there.
	int edge_steps = 0;
	float edge_rise = 0;
	LocalVector<Contact> contacts;

	explicit KinematicMotion(Body *p_body) : body(p_body) {}

	// Keeps the floor's normal.
	void reset() {
		on_floor = false;
		on_ceiling = false;
		on_wall = false;
		floor_body = RID();
		floor_id = 0;
		floor_velocity = VectorClass();
		edge_steps = 0;
		contacts.clear();
	}

	// Goes as far as the server lets it. Returns whether there was a contact.
	bool move(const VectorClass &p_motion, bool p_infinite_inertia, Contact &r_contact, bool p_exclude_rays, bool p_test_only) {
		FAIL_IF_V(!body->is_inside_tree(), false);
		auto transform = body->get_global_transform();
		typename Server::MotionResult result;
		const bool is_colliding = body->_test_motion(transform, p_motion, p_infinite_inertia, result, p_exclude_rays);
		body->_hold_locked_axes(result.motion);
		if (is_colliding) {
			_take(result, r_contact);
			r_contact.travel = result.motion;
			r_contact.remainder = result.remainder;
		}
		if (!p_test_only) {
			_go(transform, result.motion);
		}
		return is_colliding;
	}

	// Up and floor angle as in `move_and_slide`. Returns what is left of the velocity.
	VectorClass slide(const VectorClass &p_velocity, const VectorClass &p_up_direction, bool p_stop_on_slope, int p_max_slides,
			float p_floor_max_angle, bool p_infinite_inertia) {
		FAIL_IF_V(!body->is_inside_tree(), p_velocity);
		const VectorClass direction = p_velocity.normalized();
		const VectorClass up = p_up_direction.normalized();
		const float time =
				Engine::get_singleton()->is_in_physics_frame() ? body->get_physics_process_delta_time() : body->get_process_delta_time();
		VectorClass velocity = p_velocity;
		body->_hold_locked_axes(velocity);
		const VectorClass floor_carry = body->_get_floor_carry();
		const VectorClass carry = floor_carry != VectorClass() && _begin_carry() ? floor_carry : VectorClass();
		const float rise = MAX(float(floor_carry.dot(up)) * time, 0.0f);
		VectorClass motion = (carry + velocity) * time;
		// How much of the floor's way is left to go.
		float carry_share = 1;
		const VectorClass start = get_origin(body->get_global_transform());
		const bool may_stand = p_stop_on_slope && (direction + up).length() < 0.01;
		const bool was_on_floor = on_floor;
		reset();
		floor_normal = VectorClass();

		// Returns false when the body stops on a slope.
		const auto take = [&](const Contact &p_contact) {
			contacts.push_back(p_contact);
			const float length = motion.length();
			motion = p_contact.remainder;
			if (up == VectorClass()) {
				on_wall = true;
			} else if (_is_within(p_contact.normal, up, p_floor_max_angle)) {
				_land(p_contact);
				if (may_stand && p_contact.travel.length() < 1) {
					_go(body->get_global_transform(), -p_contact.travel.slide(up));
					// It stays where it is on a floor that may itself move.
					const VectorClass ride = (carry * time * carry_share).slide(up);
					if (Contact ignored; ride != VectorClass()) {
						move(ride, p_infinite_inertia, ignored, true, false);
					}
					return false;
				}
			} else if (_is_within(p_contact.normal, -up, p_floor_max_angle)) {
				on_ceiling = true;
			} else {
				on_wall = true;
			}
			carry_share *= length > 0 ? MIN(motion.length() / length, 1.0f) : 0.0f;
			motion = motion.slide(p_contact.normal);
			velocity = velocity.slide(p_contact.normal);
			body->_hold_locked_axes(velocity);
			return true;
		};

		for (int i = 0; i < p_max_slides; ++i) {
			Contact contact;
			const bool has_hit = move(motion, p_infinite_inertia, contact, true, false);
			if (!has_hit) {
				motion = VectorClass();
				carry_share = 0;
			} else if (rise > 0 && contact.remainder == motion && i + 1 < p_max_slides &&
					MIN(velocity.dot(up), velocity.dot(contact.normal)) * time > body->get_safe_margin()) {
				// Who jumps off a floor that has risen deeper into him than the server pushes him out at once.
				continue;
			} else if (!take(contact)) {
				return VectorClass();
			}
			const bool has_ray_hit = _separate_rays(p_infinite_inertia, contact);
			if (has_ray_hit) {
				contact.remainder = motion;
				contact.travel = VectorClass();
				if (!take(contact)) {
					return VectorClass();
				}
			}
			if ((!has_hit && !has_ray_hit) || motion == VectorClass()) {
				break;
			}
		}

		// A floor that rises is left behind when the body rises with it, and pushes it once more in the next step. Between walls the slides
		// can be used up above the floor, and of a wall and a floor within the margin the server tells only one. In slow motion, a step's
		// fall is less than the server counts as a contact.
		const bool may_have_missed_floor =
				!on_floor && (rise > 0 || ((on_wall || was_on_floor) && p_max_slides > 0 && up != VectorClass()));
		// By rounding, who walks along the floor rises by up to this share of his way.
		constexpr float MAX_RISE = 0.001f;
		if (Contact floor; may_have_missed_floor &&
				move(-up * (rise + 2 * body->get_safe_margin()), p_infinite_inertia, floor, false, true) &&
				_is_within(floor.normal, up, p_floor_max_angle) &&
				velocity.dot(floor.normal) <= MAX_RISE * velocity.length() + CMP_EPSILON) {
			auto transform = body->get_global_transform();
			// What a slope has pushed it aside.
			const VectorClass drift = may_stand && !on_wall ? (get_origin(transform) - start - carry * time).slide(up) : VectorClass();
			_go(transform, -up * CLAMP(-float(floor.travel.dot(up)), 0.0f, rise) - drift);
			floor.travel = VectorClass();
			floor.remainder = VectorClass();
			carry_share = 0;
			const VectorClass unhindered = velocity;
			if (!take(floor)) {
				return VectorClass();
			}
			// The edge of the next tile, which he only comes close to, must not throw him up.
			if (velocity.dot(up) > MAX(float(unhindered.dot(up)), 0.0f)) {
				velocity = unhindered;
			}
		}
		return velocity;
	}

	// Keeps a body on the floor that it stood on before.
	VectorClass slide_with_snap(const VectorClass &p_velocity, const VectorClass &p_snap, const VectorClass &p_up_direction,
			bool p_stop_on_slope, int p_max_slides, float p_floor_max_angle, bool p_infinite_inertia) {
		const VectorClass up = p_up_direction.normalized();
		// Round bodies roll over the edges of stairs, which are too steep for a floor, and stand again a few steps later. Who rises faster
		// than at the edge has jumped.
		constexpr int MAX_EDGE_STEPS = 5;
		const bool has_jumped = p_velocity.dot(up) > edge_rise + CMP_EPSILON;
		const int steps_left = on_floor ? MAX_EDGE_STEPS : has_jumped ? 0 : edge_steps;
		const VectorClass velocity = slide(p_velocity, up, p_stop_on_slope, p_max_slides, p_floor_max_angle, p_infinite_inertia);
		Contact contact;
		if (steps_left == 0 || p_snap == VectorClass() || !move(p_snap, p_infinite_inertia, contact, false, true)) {
			return velocity;
		}
		if (up != VectorClass()) {
			if (!_is_within(contact.normal, up, p_floor_max_angle)) {
				constexpr float MIN_EDGE_DOT = 0.1f;
				edge_steps = contact.normal.dot(up) > MIN_EDGE_DOT ? steps_left - 1 : 0;
				edge_rise = MAX(float(velocity.dot(up)), 0.0f);
				return velocity;
			}
			_land(contact);
			// The floor pushes the body out along its normal. On a slope that would take it aside, faster or slower than it was told.
			constexpr float MIN_DOT = 0.01f;
			const VectorClass way = p_stop_on_slope ? up : p_snap.normalized();
			const float dot = way.dot(contact.normal);
			if (std::fabs(dot) >= MIN_DOT) {
				contact.travel = way * (contact.travel.dot(contact.normal) / dot);
			}
		}
		_go(body->get_global_transform(), contact.travel);
		return velocity;
	}

private:
	static constexpr uint64_t WITHIN_STEP = UINT64_MAX;

	Body *const body;
	// When a floor has last carried the body: in or after which physics step, and in which frame if it was after it.
	int64_t carried_step = -1;
	uint64_t carried_frame = WITHIN_STEP;

	// Whether the floor is still to carry the body. It does so once in a step and the frames that follow it, or else once in a frame,
	// although some walk and fall, or are knocked back, in calls of their own.
	bool _begin_carry() {
		const Engine *engine = Engine::get_singleton();
		const int64_t step = body->get_tree()->get_frame();
		const uint64_t frame = engine->is_in_physics_frame() ? WITHIN_STEP : engine->get_idle_frames();
		if (carried_step == step && (carried_frame == WITHIN_STEP || carried_frame == frame)) {
			return false;
		}
		carried_step = step;
		carried_frame = frame;
		return true;
	}

	static bool _is_within(const VectorClass &p_normal, const VectorClass &p_direction, float p_max_angle) {
		constexpr double tolerance = 0.01;
		// Rounding makes the product of two equal directions greater than 1 at times.
		const float cosine = CLAMP(float(p_normal.dot(p_direction)), -1.0f, 1.0f);
		return std::acos(cosine) <= double(p_max_angle) + tolerance;
	}

	void _land(const Contact &p_contact) {
		on_floor = true;
		floor_normal = p_contact.normal;
		floor_body = p_contact.collider_rid;
		floor_id = p_contact.collider_id;
		floor_velocity = p_contact.collider_velocity;
	}

	template <typename TransformClass>
	void _go(TransformClass p_transform, const VectorClass &p_way) {
		move_origin(p_transform, p_way);
		body->set_global_transform(p_transform);
	}

	// What both kinds of results have.
	template <typename Result>
	static void _take(const Result &p_result, Contact &r_contact) {
		r_contact.position = p_result.collision_point;
		r_contact.normal = p_result.collision_normal;
		r_contact.collider_velocity = p_result.collider_velocity;
		r_contact.collider_id = p_result.collider_id;
		r_contact.collider_rid = p_result.collider;
		r_contact.collider_shape_index = p_result.collider_shape;
		r_contact.collider_metadata = p_result.collider_metadata;
		r_contact.local_shape = p_result.collision_local_shape;
	}

	// Pushes the body's ray shapes out of what they touch, which moves the body, and tells of the deepest.
	bool _separate_rays(bool p_infinite_inertia, Contact &r_contact) {
		constexpr int MAX_RESULTS = 8;
		typename Server::SeparationResult results[MAX_RESULTS];
		const auto transform = body->get_global_transform();
		VectorClass recover;
		const int count = Server::get_singleton()->body_test_ray_separation(
				body->get_rid(), transform, p_infinite_inertia, recover, results, MAX_RESULTS, body->get_safe_margin());
		body->_hold_locked_axes(recover);
		_go(transform, recover);
		const auto *deepest = std::max_element(
				results, results + count, [](const auto &p_a, const auto &p_b) { return p_a.collision_depth < p_b.collision_depth; });
		if (count == 0) {
			return false;
		}
		_take(*deepest, r_contact);
		r_contact.travel = recover;
		r_contact.remainder = VectorClass();
		return true;
	}
};

// The contacts as objects, each made when it is first asked for and used again from then on.
template <typename Collision, typename Contact>
Ref<Collision> show_contact(Ref<Collision> &r_object, const Object *p_body, const Contact &p_contact) {
	if (r_object.is_null()) {
		r_object = Ref<Collision>(memnew(Collision));
		r_object->view.body = p_body->get_instance_id();
	}
	r_object->view.contact = p_contact;
	return r_object;
}

// What kinematic bodies of both dimensions show to scripts of this.
template <typename T>
void bind_kinematic_motion() {
	ClassDB::bind_method({ "move_and_collide", "rel_vec", "infinite_inertia", "exclude_raycast_shapes", "test_only" }, &T::move_and_collide,
			true, true, false);
	ClassDB::bind_method(
			{ "move_and_slide", "linear_velocity", "up_direction", "stop_on_slope", "max_slides", "floor_max_angle", "infinite_inertia" },
			&T::move_and_slide, typename T::VectorClass(), false, 4, T::DEFAULT_FLOOR_ANGLE, true);
	ClassDB::bind_method({ "move_and_slide_with_snap", "linear_velocity", "snap", "up_direction", "stop_on_slope", "max_slides",
								 "floor_max_angle", "infinite_inertia" },
			&T::move_and_slide_with_snap, typename T::VectorClass(), false, 4, T::DEFAULT_FLOOR_ANGLE, true);
	ClassDB::bind_method({ "test_move", "from", "rel_vec", "infinite_inertia" }, &T::test_move, true);
	ClassDB::bind_method({ "is_on_floor" }, &T::is_on_floor);
	ClassDB::bind_method({ "is_on_ceiling" }, &T::is_on_ceiling);
	ClassDB::bind_method({ "is_on_wall" }, &T::is_on_wall);
	ClassDB::bind_method({ "get_floor_normal" }, &T::get_floor_normal);
	ClassDB::bind_method({ "get_floor_velocity" }, &T::get_floor_velocity);
}
