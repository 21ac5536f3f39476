/*
 * Keeps a number within bounds and tells every control that shares it about changes. The number,
 * its bounds and the set of owners live in one `RangeShared`, which `attach_shared()` and
 * `detach_shared()` hand around and which the last owner deletes. Setters write there first and
 * then go through `_notify_owners()`, which calls each owner's hook and signals. Those handlers
 * may free controls, so nothing of an object is touched after a notification unless a guard has
 * confirmed that it still exists.
 */
#include "scene/gui/controls/range.h"

#include "core/object/class_db.h"
#include "core/object/object_guard.h"

// Half away from zero, as users see it: 2.5 becomes 3.
static double round_value(double p_value) { return p_value < 0 ? -Math::floor(0.5 - p_value) : Math::floor(p_value + 0.5); }

// The minimum wins where the bounds cross.
static double clamp_value(double p_value, double p_min, double p_max) {
	return p_value < p_min ? p_min : p_value > p_max ? p_max : p_value;
}

Range::Range() : shared(memnew(RangeShared)) { shared->owners.insert(this); }
Range::~Range() { detach_shared(); }

// The hook may free this control or set another value. The signal reads the value again and so
// carries the latest one.
void Range::notify_value_changed() {
	const ObjectGuard guard(this);
	_value_changed(shared->value);
	if (guard) {
		update();
		emit_signal("value_changed", shared->value);
	}
}

void Range::notify_changed() {
	update();
	emit_signal("changed");
}

// Calls for those sharing the values that are in the tree. Handlers may free any of them, or let them share something else.
template <typename Notify>
void Range::_notify_owners(Notify p_notify) {
	// Ids are gathered first, since handlers may change the set of owners while it would be
	// walked.
	Vector<ObjectID> owners;
	for (const Range *owner : shared->owners) {
		owners.push_back(owner->get_instance_id());
	}
	// Only compared and never followed, because the last owner may have deleted it by then.
	const RangeShared *const told = shared;
	for (const ObjectID id : owners) {
		Range *owner = cast_to<Range>(ObjectDB::get_instance(id));
		if (owner && owner->shared == told && owner->is_inside_tree()) {
			p_notify(owner);
		}
	}
}

// Bounds come after rounding, so the ends can be reached even when they are no multiple of the
// step: with a step of 3 and a maximum of 100, 101 becomes 102 and then 100. The minimum is
// checked last and wins: with bounds 0 and 10 and a page of 20, the upper limit is -10, but the
// result is 0.
void Range::set_value(double p_value) {
	if (shared->step > 0) {
		p_value = round_value(p_value / shared->step) * shared->step;
	}
	if (rounded_values) {
		p_value = round_value(p_value);
	}
	if (!shared->allow_greater && p_value > shared->max - shared->page) {
		p_value = shared->max - shared->page;
	}
	if (!shared->allow_lesser && p_value < shared->min) {
		p_value = shared->min;
	}
	// What is no number differs from itself, too: two that follow each other would never come to rest.
	const bool is_same = shared->value == p_value || (Math::is_nan(shared->value) && Math::is_nan(p_value));
	if (!is_same) {
		// Stored before anyone is told, so a handler that sets the same value again ends the
		// exchange.
		shared->value = p_value;
		_notify_owners([](Range *p_owner) { p_owner->notify_value_changed(); });
	}
}

// `r_bound` lies within the shared values, which handlers may delete, so it is written first and
// not used later. Lowering the maximum from 100 to 50 at a value of 80 sends "value_changed" with
// 50, then "changed".
void Range::_set_bound(double &r_bound, double p_value) {
	r_bound = p_value;
	const ObjectGuard guard(this);
	set_value(shared->value);
	if (guard) {
		_notify_owners([](Range *p_owner) { p_owner->notify_changed(); });
	}
}

// The current value stays as it is; the new step counts from the next `set_value()`.
void Range::set_step(double p_step) {
	shared->step = p_step;
	_notify_owners([](Range *p_owner) { p_owner->notify_changed(); });
}

// Where the logarithm of the maximum isn't the larger one, or there is none, only plain ratios tell where a value is.
bool Range::_uses_exponents() const {
	// A minimum of 0 has no logarithm and counts as 1, whose exponent is 0. The maximum must then
	// be above 1, which keeps the divisor in `get_as_ratio()` above 0.
	const double lowest = shared->min == 0 ? 1 : shared->min;
	return shared->exp_ratio && shared->min >= 0 && shared->max > lowest;
}

static double exponent(double p_value) { return p_value == 0 ? 0 : Math::log(p_value) / Math::log(2.0); }

// With exponents, 0.5 between 1 and 1024 is 2^5 = 32.
void Range::set_as_ratio(double p_value) {
	double value;
	if (_uses_exponents()) {
		const double exp_min = exponent(shared->min);
		value = Math::pow(2.0, exp_min + (exponent(shared->max) - exp_min) * p_value);
	} else {
		const double distance = (shared->max - shared->min) * p_value;
		value = (shared->step > 0 ? Math::round(distance / shared->step) * shared->step : distance) + shared->min;
	}
	// Rounding can pass the maximum: a ratio of 1 from 0 to 50 with a step of 30 gives 60. It is
	// cut to 50 here even if `allow_greater` would let it through.
	set_value(clamp_value(value, shared->min, shared->max));
}

double Range::get_as_ratio() const {
	// Without room between the bounds the divisions below would be by 0.
	if (Math::is_equal_approx(float(shared->min), float(shared->max))) {
		return 1;
	}
	const float value = clamp_value(shared->value, shared->min, shared->max);
	double ratio;
	if (_uses_exponents()) {
		const double exp_min = exponent(shared->min);
		ratio = (Math::log(value) / Math::log(2.0) - exp_min) / (exponent(shared->max) - exp_min);
	} else {
		ratio = (value - shared->min) / (shared->max - shared->min);
	}
	// Always a number, whatever the value is.
	return ratio > 0 ? MIN(ratio, 1.0) : 0;
}

void Range::attach_shared(RangeShared *p_shared) {
	// A sole owner that took its own values again would delete them first.
	if (shared != p_shared) {
		detach_shared();
		shared = p_shared;
		shared->owners.insert(this);
	}
}

// Leaves `shared` null, so a caller that lives on must set it at once, as `attach_shared()` does.
void Range::detach_shared() {
	shared->owners.erase(this);
	if (shared->owners.empty()) {
		memdelete(shared);
	}
	shared = nullptr;
}

void Range::_share(Node *p_with) {
	Range *r = cast_to<Range>(p_with);
	FAIL_IF(!r);
	share(r);
}

void Range::share(Range *p_range) {
	FAIL_NULL(p_range);
	p_range->attach_shared(shared);
	// Handlers of "changed" may free the other control before its second notification.
	const ObjectGuard guard(p_range);
	p_range->notify_changed();
	if (guard) {
		p_range->notify_value_changed();
	}
}

void Range::unshare() {
	RangeShared *copy = memnew(RangeShared(*shared));
	// The copied set names the old owners, who don't use the copy; with them in it, it would never
	// become empty and be deleted.
	copy->owners.clear();
	attach_shared(copy);
}

String Range::get_configuration_warning() const {
	String warning = Control::get_configuration_warning();
	if (shared->exp_ratio && shared->min <= 0) {
		if (!warning.empty()) {
			warning += "\n\n";
		}
		warning += "Ratios can follow logarithms only when \"min_value\" is above 0.";
	}
	return warning;
}

void Range::_bind_methods() {
	ClassDB::bind_method({ "get_value" }, &Range::get_value);
	ClassDB::bind_method({ "get_min" }, &Range::get_min);
	ClassDB::bind_method({ "get_max" }, &Range::get_max);
	ClassDB::bind_method({ "get_step" }, &Range::get_step);
	ClassDB::bind_method({ "get_page" }, &Range::get_page);
	ClassDB::bind_method({ "get_as_ratio" }, &Range::get_as_ratio);
	ClassDB::bind_method({ "set_value", "value" }, &Range::set_value);
	ClassDB::bind_method({ "set_min", "minimum" }, &Range::set_min);
	ClassDB::bind_method({ "set_max", "maximum" }, &Range::set_max);
	ClassDB::bind_method({ "set_step", "step" }, &Range::set_step);
	ClassDB::bind_method({ "set_page", "pagesize" }, &Range::set_page);
	ClassDB::bind_method({ "set_as_ratio", "value" }, &Range::set_as_ratio);
	ClassDB::bind_method({ "set_use_rounded_values", "enabled" }, &Range::set_use_rounded_values);
	ClassDB::bind_method({ "is_using_rounded_values" }, &Range::is_using_rounded_values);
	ClassDB::bind_method({ "set_exp_ratio", "enabled" }, &Range::set_exp_ratio);
	ClassDB::bind_method({ "is_ratio_exp" }, &Range::is_ratio_exp);
	ClassDB::bind_method({ "set_allow_greater", "allow" }, &Range::set_allow_greater);
	ClassDB::bind_method({ "is_greater_allowed" }, &Range::is_greater_allowed);
	ClassDB::bind_method({ "set_allow_lesser", "allow" }, &Range::set_allow_lesser);
	ClassDB::bind_method({ "is_lesser_allowed" }, &Range::is_lesser_allowed);
	ClassDB::bind_method({ "share", "with" }, &Range::_share);
	ClassDB::bind_method({ "unshare" }, &Range::unshare);

	// Before the bounds and the value, which copies and loaded scenes would fit to each other otherwise.
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "allow_greater"), "set_allow_greater", "is_greater_allowed");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "allow_lesser"), "set_allow_lesser", "is_lesser_allowed");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "min_value"), "set_min", "get_min");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "max_value"), "set_max", "get_max");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "step"), "set_step", "get_step");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "page"), "set_page", "get_page");
	// After the bounds: a value of 500 would be cut to the initial maximum of 100 if it came
	// first.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "value"), "set_value", "get_value");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "ratio", PROPERTY_HINT_RANGE, "0,1,0.01", 0), "set_as_ratio", "get_as_ratio");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "exp_edit"), "set_exp_ratio", "is_ratio_exp");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "rounded"), "set_use_rounded_values", "is_using_rounded_values");

	BIND_SIGNAL(MethodInfo("value_changed", PropertyInfo(Variant::REAL, "value")));
	BIND_SIGNAL(MethodInfo("changed"));
}
