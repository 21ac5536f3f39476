/*
 * Moves properties of other objects, or feeds their methods, from one value to another over time,
 * and calls methods after a while. A step first runs the commands put off earlier, then takes the
 * active records through _advance: begin, move, end. A value is split into floats, each goes
 * through an easing curve, and join puts them together again. Setters, methods and signal handlers
 * run in between and may even free the tween. So walks hold a Busy, which makes removals wait, and
 * the helpers of a step answer false once the tween is gone, after which no member may be touched.
 */
#include "scene/animation/tween.h"

#include "core/object/class_db.h"
#include "core/object/message_queue.h"
#include "core/object/object_guard.h"
#include "libraries/misc/easing/easing_equations.h"

// The enum values go straight to easing::run, so both sides must list the same curves in the same
// order. Only the counts are compared here.
static_assert(Tween::TRANS_COUNT == easing::TRANSITION_COUNT && int(Tween::EASE_COUNT) == easing::EASE_COUNT);

// Counts the walks over the records that are under way. It is a count and not a flag because a
// handler called from one walk may begin another, such as seek() during a step, and the end of the
// inner one mustn't open the records to removal. The depth lives in the tween, so it is only
// lowered while that exists.
class Tween::Busy {
	int &depth;
	const ObjectGuard _guard;

public:
	explicit Busy(Tween *p_tween) : depth(p_tween->update_depth), _guard(p_tween) { ++depth; }
	~Busy() {
		if (_guard) {
			--depth;
		}
	}
	Busy(const Busy &) = delete;
	Busy &operator=(const Busy &) = delete;

	// False when the tween is gone.
	explicit operator bool() const { return bool(_guard); }
};

// Values as numbers.

constexpr int MOST_COMPONENTS = 12;

// Goes row by row: component 5 is elements[1][2]. make_basis reads them back in the same order.
static int read_transform(const Basis &p_basis, const Vector3 &p_origin, float *r_components) {
	for (int i = 0; i < 9; ++i) {
		r_components[i] = p_basis.elements[i / 3][i % 3];
	}
	for (int i = 0; i < 3; ++i) {
		r_components[9 + i] = p_origin[i];
	}
	return 12;
}

static Basis make_basis(const float *p_components) {
	Basis basis;
	for (int i = 0; i < 9; ++i) {
		basis.elements[i / 3][i % 3] = p_components[i];
	}
	return basis;
}

// Writes the components that a value has when it is read as one of this type, and returns their number: 0 for what has none.
static int split(Variant::Type p_type, const Variant &p_value, float *r_components) {
	const auto set = [&](std::initializer_list<float> p_components) {
		std::copy(p_components.begin(), p_components.end(), r_components);
		return int(p_components.size());
	};
	switch (p_type) {
		case Variant::BOOL:
		case Variant::INT: return set({ float(int(p_value)) });
		case Variant::REAL: return set({ p_value });
		case Variant::VECTOR2: {
			const Vector2 v = p_value;
			return set({ v.x, v.y });
		}
		case Variant::RECT2: {
			const Rect2 r = p_value;
			return set({ r.position.x, r.position.y, r.size.x, r.size.y });
		}
		case Variant::VECTOR3: {
			const Vector3 v = p_value;
			return set({ v.x, v.y, v.z });
		}
		case Variant::TRANSFORM2D: {
			const Transform2D t = p_value;
			return set({ t[0].x, t[0].y, t[1].x, t[1].y, t[2].x, t[2].y });
		}
		case Variant::QUAT: {
			const Quat q = p_value;
			return set({ q.x, q.y, q.z, q.w });
		}
		case Variant::AABB: {
			const AABB b = p_value;
			return set({ b.position.x, b.position.y, b.position.z, b.size.x, b.size.y, b.size.z });
		}
		// Twelve places are written, the last three from the empty origin, so the buffer needs
		// room for them though only nine count.
		case Variant::BASIS: read_transform(p_value, Vector3(), r_components); return 9;
		case Variant::TRANSFORM: {
			const Transform t = p_value;
			return read_transform(t.basis, t.origin, r_components);
		}
		case Variant::COLOR: {
			const Color c = p_value;
			return set({ c.r, c.g, c.b, c.a });
		}
		default: return 0;
	}
}

// Takes the components in the order in which split gave them, so a change to one needs the same
// change in the other. A bool turns halfway, 0.5 being true and 0.49 false, and an int loses its
// fraction, 2.9 becoming 2.
static Variant join(Variant::Type p_type, const float *c) {
	switch (p_type) {
		case Variant::BOOL: return c[0] >= 0.5f;
		case Variant::INT: return int(c[0]);
		case Variant::REAL: return c[0];
		case Variant::VECTOR2: return Vector2(c[0], c[1]);
		case Variant::RECT2: return Rect2(c[0], c[1], c[2], c[3]);
		case Variant::VECTOR3: return Vector3(c[0], c[1], c[2]);
		case Variant::TRANSFORM2D: return Transform2D(c[0], c[1], c[2], c[3], c[4], c[5]);
		case Variant::QUAT: return Quat(c[0], c[1], c[2], c[3]);
		case Variant::AABB: return AABB(Vector3(c[0], c[1], c[2]), Vector3(c[3], c[4], c[5]));
		case Variant::BASIS: return make_basis(c);
		case Variant::TRANSFORM: return Transform(make_basis(c), Vector3(c[9], c[10], c[11]));
		case Variant::COLOR: return Color(c[0], c[1], c[2], c[3]);
		default: return Variant();
	}
}

// The type of the initial value decides how both are read. From Vector2(1, 2) to Vector2(4, 6) the
// difference is (3, 4). With an unsupported type it prints an error and leaves r_delta_val as it
// was.
bool Tween::_calc_delta_val(const Variant &p_initial_val, const Variant &p_final_val, Variant &r_delta_val) {
	const Variant::Type type = p_initial_val.get_type();
	float from[MOST_COMPONENTS], to[MOST_COMPONENTS];
	const int count = split(type, p_initial_val, from);
	if (count == 0) {
		String text = "Invalid parameter type. Supported types are: ";
		constexpr Variant::Type supported[] = { Variant::BOOL, Variant::INT, Variant::REAL, Variant::VECTOR2, Variant::RECT2,
			Variant::VECTOR3, Variant::TRANSFORM2D, Variant::QUAT, Variant::AABB, Variant::BASIS, Variant::TRANSFORM, Variant::COLOR };
		for (Variant::Type each : supported) {
			// The last entry closes the sentence, so COLOR has to stay at the end of the list.
			text += Variant::get_type_name(each) + (each == Variant::COLOR ? "." : ", ");
		}
		PRINT_ERROR(text);
		return false;
	}
	split(type, p_final_val, to);
	for (int i = 0; i < count; ++i) {
		to[i] -= from[i];
	}
	// From false to true is 1, back is -1.
	r_delta_val = type == Variant::BOOL ? Variant(int(to[0])) : join(type, to);
	return true;
}

// Whole numbers move as reals.
void Tween::_make_real(Variant &r_value) {
	// An int would be cut by join at each step: on a linear way from 0 to 1 it would stay 0 until
	// the end.
	if (r_value.get_type() == Variant::INT) {
		r_value = float(int64_t(r_value));
	}
}

// What the other object of a record has or answers now.
bool Tween::_read_target(const InterpolateData &p_data, Variant &r_value) {
	const ObjectHolder target(p_data.target_id);
	FAIL_IF_V(!target, false);
	// A method is called without arguments and its answer is the value. What is in r_value only
	// counts when true comes back.
	if (p_data.is_method()) {
		Variant::CallError error;
		r_value = target->call(p_data.target_key[0], nullptr, 0, error);
		FAIL_IF_V(error.error != Variant::CallError::CALL_OK, false);
	} else {
		bool valid = false;
		r_value = target->get_indexed(p_data.target_key, &valid);
		FAIL_IF_V(!valid, false);
	}
	return true;
}

// Only a targeting record starts from the other object. If that can't be read, the stored start
// serves.
Variant Tween::_get_initial_val(const InterpolateData &p_data) {
	Variant value;
	return p_data.is_targeting() && _read_target(p_data, value) ? value : p_data.initial_val;
}

// A following record has a fixed start and a moving end, a targeting one the reverse. So the
// difference is worked out again at each call and kept in the record for the time when the other
// object can't be read.
Variant Tween::_get_delta_val(InterpolateData &r_data) {
	Variant value;
	// Without the other object the last difference goes on.
	if ((r_data.is_following() || r_data.is_targeting()) && _read_target(r_data, value)) {
		_make_real(value);
		if (r_data.is_following()) {
			_calc_delta_val(r_data.initial_val, value, r_data.delta_val);
		} else {
			_calc_delta_val(value, r_data.final_val, r_data.delta_val);
		}
	}
	return r_data.delta_val;
}

Variant Tween::_get_final_val(const InterpolateData &p_data) {
	if (!p_data.is_following()) {
		return p_data.final_val;
	}
	Variant value;
	if (_read_target(p_data, value)) {
		_make_real(value);
		return value;
	}
	// The other object couldn't be read, so the end is the start plus the last known difference:
	// 10 and 4 make 14.
	const Variant::Type type = p_data.initial_val.get_type();
	float end[MOST_COMPONENTS], delta[MOST_COMPONENTS];
	const int count = split(type, p_data.initial_val, end);
	split(type, p_data.delta_val, delta);
	for (int i = 0; i < count; ++i) {
		end[i] += delta[i];
	}
	return join(type, end);
}

Variant Tween::_interpolate_value(InterpolateData &r_data) {
	if (r_data.duration == 0) {
		// Curves divide by it.
		return _get_final_val(r_data);
	}
	const Variant initial = _get_initial_val(r_data);
	const Variant delta = _get_delta_val(r_data);
	const Variant::Type type = initial.get_type();
	float from[MOST_COMPONENTS], change[MOST_COMPONENTS];
	const int count = split(type, initial, from);
	if (count == 0) {
		return initial;
	}
	split(type == Variant::BOOL ? Variant::INT : type, delta, change);
	// Curves count from the end of the delay. With delay 1, duration 2 and elapsed 1.5 the time is
	// 0.5, and a linear move from 10 by 8 gives 12.
	const float time = r_data.elapsed - r_data.delay;
	for (int i = 0; i < count; ++i) {
		from[i] = easing::run(r_data.trans_type, r_data.ease_type, time, from[i], change[i], r_data.duration);
	}
	return join(type, from);
}

bool Tween::_apply_tween_value(const InterpolateData &p_data, const Variant &p_value) {
	const ObjectHolder object(p_data.object_id);
	FAIL_IF_V(!object, false);
	// _begin and _rewind come here with callbacks too, which have no value to write.
	if (p_data.kind == INTERPOLATE_CALLBACK) {
		return true;
	}
	if (p_data.is_method()) {
		const Variant *arguments[] = { &p_value };
		Variant::CallError error;
		// A null value means a call without arguments.
		object->call(p_data.key[0], arguments, p_value.get_type() == Variant::NIL ? 0 : 1, error);
		return error.error == Variant::CallError::CALL_OK;
	}
	bool valid = false;
	object->set_indexed(p_data.key, p_value, &valid);
	return valid;
}

// A step.

void Tween::InterpolateData::rewind() {
	elapsed = 0;
	started = false;
	finished = false;
}

// Takes the object back to the initial value. Returns false when that has freed the tween.
bool Tween::_rewind(InterpolateData &r_data) {
	const ObjectGuard guard(this);
	r_data.rewind();
	// With a delay, the initial value is left to _begin, which writes it once the delay is over.
	if (r_data.delay == 0) {
		_apply_tween_value(r_data, r_data.initial_val);
	}
	return bool(guard);
}

bool Tween::_begin(InterpolateData &r_data) {
	const ObjectGuard guard(this);
	// Marked first, because the setter and the signal may free the tween and the record with it.
	r_data.started = true;
	_apply_tween_value(r_data, r_data.initial_val);
	if (guard) {
		emit_signal("tween_started", ObjectDB::get_instance(r_data.object_id), r_data.path);
	}
	return bool(guard);
}

bool Tween::_move(InterpolateData &r_data) {
	const ObjectGuard guard(this);
	const Variant value = _interpolate_value(r_data);
	// What was asked for the value may have freed the object that is moved.
	if (guard && ObjectDB::get_instance(r_data.object_id)) {
		_apply_tween_value(r_data, value);
	}
	if (guard) {
		// The signal carries the value even when the object was freed meanwhile and nothing was
		// written.
		emit_signal("tween_step", ObjectDB::get_instance(r_data.object_id), r_data.path, r_data.elapsed, value);
	}
	return bool(guard);
}

bool Tween::_call_back(const InterpolateData &p_data) {
	const ObjectGuard guard(this);
	const Variant *args = p_data.args;
	const Variant *arguments[] = { &args[0], &args[1], &args[2], &args[3], &args[4] };
	Object *receiver = ObjectDB::get_instance(p_data.object_id);
	if (receiver && p_data.deferred) {
		// A deferred call hands over all five places instead of arg_count.
		MessageQueue::get_singleton()->push_call_up_to_null(p_data.object_id, p_data.key[0], arguments, 5);
	} else if (receiver) {
		Variant::CallError error;
		receiver->call(p_data.key[0], arguments, p_data.arg_count, error);
		// Nulls at the end may be meant, too, when the method asks for them.
		if (error.error == Variant::CallError::CALL_ERROR_TOO_FEW_ARGUMENTS && error.argument <= 5) {
			// The error tells how many arguments the method wants: with one given and two wanted,
			// the second try adds one of the unused places.
			receiver->call(p_data.key[0], arguments, error.argument, error);
		}
	}
	return bool(guard);
}

bool Tween::_end(InterpolateData &r_data) {
	const ObjectGuard guard(this);
	if (r_data.kind != INTERPOLATE_CALLBACK && ObjectDB::get_instance(r_data.object_id)) {
		// The end is written for itself and not taken from the curve, so rounding there doesn't
		// matter. For a following record this asks the other object once more, hence the new look
		// at guard and object.
		const Variant end = _get_final_val(r_data);
		if (guard && ObjectDB::get_instance(r_data.object_id)) {
			_apply_tween_value(r_data, end);
		}
		if (!guard) {
			return false;
		}
	}
	r_data.elapsed = 0;
	if (!repeat) {
		// Removal waits because the step is still walking over the records. It goes by uid and not
		// by pointer: if the record has been erased by then, nothing is found and nothing happens.
		call_deferred("_remove_by_uid", r_data.uid);
	}
	emit_signal("tween_completed", ObjectDB::get_instance(r_data.object_id), r_data.path);
	return bool(guard);
}

bool Tween::_advance(InterpolateData &r_data, float p_delta, bool &r_all_finished) {
	const ObjectHolder object(r_data.object_id);
	if (!object) {
		// It went before its end. The others don't wait for it.
		r_data.finished = true;
		call_deferred("_remove_by_uid", r_data.uid);
		return true;
	}
	r_data.elapsed += p_delta;
	if (r_data.elapsed < r_data.delay) {
		return true;
	}
	if (!r_data.started && !_begin(r_data)) {
		return false;
	}
	// What goes past the end is cut off, so no curve gets a time beyond the duration: with delay 1
	// and duration 2, 3.2 becomes 3. Landing exactly on 3 doesn't finish the record yet, a later
	// step does.
	if (r_data.elapsed > r_data.delay + r_data.duration) {
		r_data.elapsed = r_data.delay + r_data.duration;
		r_data.finished = true;
	}
	// A callback has nothing to move. It waits for its end and is called there, before
	// tween_completed.
	if (r_data.kind != INTERPOLATE_CALLBACK) {
		if (!_move(r_data)) {
			return false;
		}
	} else if (r_data.finished && !_call_back(r_data)) {
		return false;
	}
	if (r_data.finished) {
		return _end(r_data);
	}
	r_all_finished &= repeat;
	return true;
}

void Tween::_process_tweens(float p_delta) {
	// Commands that came while the records were walked over.
	List<PendingCommand> commands;
	// Taken into a local list, so that commands queued by these calls wait for the next step, and
	// so that the list outlives the tween if one of them frees it.
	SWAP(commands, pending_commands);
	for (const PendingCommand &command : commands) {
		// There is room for ten arguments, so no command may carry more.
		const Variant *arguments[10];
		for (uint32_t i = 0; i < command.args.size(); ++i) {
			arguments[i] = &command.args[i];
		}
		const ObjectGuard guard(this);
		Variant::CallError error;
		call(command.method, arguments, command.args.size(), error);
		if (!guard) {
			return;
		}
	}
	// At speed 0 the records stand still, but the commands above have taken effect.
	if (speed_scale == 0) {
		return;
	}

	bool all_finished = true;
	{
		const Busy busy(this);
		if (repeat) {
			// A new round begins for all records together: short ones stay finished until the
			// longest is through.
			bool is_round_over = true;
			for (const InterpolateData &data : interpolations) {
				is_round_over &= data.finished;
			}
			if (is_round_over) {
				for (InterpolateData &data : interpolations) {
					if (!_rewind(data)) {
						return;
					}
				}
			}
		}
		for (InterpolateData &data : interpolations) {
			// Read before the step, so a record that ends now still counts as unfinished and
			// tween_all_completed comes with a later step. A stopped record that isn't finished
			// holds that signal back, too.
			all_finished &= data.finished;
			if (data.active && !data.finished && !_advance(data, p_delta * speed_scale, all_finished)) {
				return;
			}
		}
	}
	if (all_finished) {
		// Switched off before the signal, so that a handler calling start() isn't undone. The walk
		// is closed by now and no longer puts off what handlers remove.
		set_active(false);
		emit_signal("tween_all_completed");
	}
}

void Tween::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			if (!is_active()) {
				set_physics_process_internal(false);
				set_process_internal(false);
			}
			break;
		// This clears the flag of each record as well. start() doesn't touch those flags, so going
		// on after a return to the tree takes a resume.
		case NOTIFICATION_EXIT_TREE: stop_all(); break;
		case NOTIFICATION_INTERNAL_PROCESS:
			if (tween_process_mode != TWEEN_PROCESS_PHYSICS && is_active()) {
				_process_tweens(get_process_delta_time());
			}
			break;
		case NOTIFICATION_INTERNAL_PHYSICS_PROCESS:
			if (tween_process_mode != TWEEN_PROCESS_IDLE && is_active()) {
				_process_tweens(get_physics_process_delta_time());
			}
			break;
	}
}

// Control.

void Tween::set_active(bool p_active) {
	if (is_active() == p_active) {
		return;
	}
	if (tween_process_mode == TWEEN_PROCESS_PHYSICS) {
		set_physics_process_internal(p_active);
	} else {
		set_process_internal(p_active);
	}
}

// Records of a living object, all of them or those of one key. The function answers false when the tween is gone.
template <typename F>
void Tween::_for_each(const Object *p_object, const StringName &p_key, F p_function) {
	if (!p_object) {
		return;
	}
	// p_function may run setters and their code. While the depth is raised, remove() is put off
	// and can't change the vector under the index.
	const Busy busy(this);
	const LocalVector<Record *> *records = records_by_object.getptr(p_object->get_instance_id());
	for (uint32_t i = 0; records && i < records->size(); ++i) {
		InterpolateData &data = (*records)[i]->get();
		if ((p_key.empty() || data.key_name == p_key) && !p_function(data)) {
			return;
		}
	}
}

bool Tween::start() {
	FAIL_IF_V(!is_inside_tree(), false, "Tween was not added to the SceneTree!");
	// The running step may still switch the tween off at its end, so the start is put off until
	// after it.
	if (update_depth != 0) {
		call_deferred("start");
	} else {
		set_active(true);
	}
	return true;
}

bool Tween::reset(Object *p_object, StringName p_key) {
	_for_each(p_object, p_key, [this](InterpolateData &r_data) { return _rewind(r_data); });
	return true;
}

bool Tween::reset_all() {
	const Busy busy(this);
	for (InterpolateData &data : interpolations) {
		if (!_rewind(data)) {
			break;
		}
	}
	return true;
}

// Only holds the records back: elapsed stays as it is for resume(), and the tween itself keeps
// processing the others.
bool Tween::stop(Object *p_object, StringName p_key) {
	_for_each(p_object, p_key, [](InterpolateData &r_data) {
		r_data.active = false;
		return true;
	});
	return true;
}

bool Tween::stop_all() {
	set_active(false);
	for (InterpolateData &data : interpolations) {
		data.active = false;
	}
	return true;
}

bool Tween::resume(Object *p_object, StringName p_key) {
	set_active(true);
	_for_each(p_object, p_key, [](InterpolateData &r_data) {
		r_data.active = true;
		return true;
	});
	return true;
}

bool Tween::resume_all() {
	set_active(true);
	for (InterpolateData &data : interpolations) {
		data.active = true;
	}
	return true;
}

bool Tween::remove(Object *p_object, StringName p_key) {
	// Erasing now would pull a record out from under a running walk.
	if (update_depth != 0) {
		call_deferred("remove", p_object, p_key);
		return true;
	}
	if (!p_object) {
		return true;
	}
	if (const LocalVector<Record *> *found = records_by_object.getptr(p_object->get_instance_id())) {
		// Copied, because _erase changes the vector and drops it along with its last record.
		const LocalVector<Record *> records = *found;
		for (Record *record : records) {
			if (p_key.empty() || record->get().key_name == p_key) {
				_erase(record);
			}
		}
	}
	return true;
}

void Tween::_erase(Record *p_record) {
	// Copied first, since the record is destroyed in the last line while its id is still needed
	// before that. An object without records has no entry in the map.
	const ObjectID id = p_record->get().object_id;
	LocalVector<Record *> &records = records_by_object[id];
	records.erase(p_record);
	if (records.empty()) {
		records_by_object.erase(id);
	}
	interpolations.erase(p_record);
}

bool Tween::remove_all() {
	if (update_depth != 0) {
		call_deferred("remove_all");
		return true;
	}
	set_active(false);
	// The map points into the list, so both have to be emptied together.
	interpolations.clear();
	records_by_object.clear();
	return true;
}

void Tween::_remove_by_uid(int p_uid) {
	if (update_depth != 0) {
		call_deferred("_remove_by_uid", p_uid);
		return;
	}
	// Looks through all records, as the map knows objects and not uids. An unknown uid does
	// nothing.
	for (Record *record = interpolations.front(); record; record = record->next()) {
		if (record->get().uid == p_uid) {
			_erase(record);
			return;
		}
	}
}

bool Tween::seek(float p_time) {
	const Busy busy(this);
	for (InterpolateData &data : interpolations) {
		data.elapsed = p_time;
		data.finished = false;
		data.started = p_time > data.delay;
		if (p_time < data.delay) {
			continue;
		}
		// With delay 1 and duration 2, seek(5) leaves elapsed at 3 and the record finished.
		// Seeking calls no callbacks and emits none of the tween's signals.
		if (p_time >= data.delay + data.duration) {
			data.elapsed = data.delay + data.duration;
			data.finished = true;
		}
		if (data.kind != INTERPOLATE_CALLBACK) {
			const Variant value = _interpolate_value(data);
			// Working out the value may have freed the tween, and the record with it.
			if (busy) {
				_apply_tween_value(data, value);
			}
			if (!busy) {
				break;
			}
		}
	}
	return true;
}

// The furthest record tells the time, its delay included. Without records it is 0.
float Tween::tell() const {
	float time = 0;
	for (const InterpolateData &data : interpolations) {
		time = MAX(time, data.elapsed);
	}
	return time;
}

// Records run side by side, so the longest counts and not the sum: delay 1 and duration 3 at speed
// 2 take 2. At speed 0 the end never comes.
float Tween::get_runtime() const {
	if (speed_scale == 0) {
		return INFINITY;
	}
	float time = 0;
	for (const InterpolateData &data : interpolations) {
		time = MAX(time, data.delay + data.duration);
	}
	return time / speed_scale;
}
