// The base of every control that holds a number between two bounds: progress bars, sliders, scroll bars, spin boxes.
//
// Several of them can share one value with its bounds. Each of them that is in the tree hears of every change.
#pragma once

#include "core/containers/set.h"
#include "scene/gui/controls/control.h"

class Range : public Control {
	OBJECT_CLASS(Range, Control);

	// Goes with the last of its owners.
	struct RangeShared {
		double value = 0;
		double min = 0;
		double max = 100;
		// Values are whole multiples of it, counted from 0.
		double step = 1;
		// The value stays as far below the maximum.
		double page = 0;
		// Ratios are those of logarithms.
		bool exp_ratio = false;
		bool allow_greater = false;
		bool allow_lesser = false;
		Set<Range *> owners;
	};

	// Never null.
	RangeShared *shared;
	bool rounded_values = false;

	void notify_value_changed();
	void notify_changed();
	template <typename Notify>
	void _notify_owners(Notify p_notify);
	void _set_bound(double &r_bound, double p_value);
	void attach_shared(RangeShared *p_shared);
	void detach_shared();
	void _share(Node *p_with);
	bool _uses_exponents() const;

protected:
	static void _bind_methods();

	// Before the signal "value_changed".
	virtual void _value_changed(double p_value) {}

public:
	Range();
	~Range() override;

	// Rounded to the step and kept within the bounds; the minimum wins.
	void set_value(double p_value);
	double get_value() const { return shared->value; }
	void set_min(double p_minimum) { _set_bound(shared->min, p_minimum); }
	double get_min() const { return shared->min; }
	void set_max(double p_maximum) { _set_bound(shared->max, p_maximum); }
	double get_max() const { return shared->max; }
	void set_page(double p_pagesize) { _set_bound(shared->page, p_pagesize); }
	double get_page() const { return shared->page; }
	void set_step(double p_step);
	double get_step() const { return shared->step; }
	// From 0 to 1; 1 when there is no room between the bounds.
	void set_as_ratio(double p_value);
	double get_as_ratio() const;

	// Of this control alone.
	void set_use_rounded_values(bool p_enabled) { rounded_values = p_enabled; }
	bool is_using_rounded_values() const { return rounded_values; }
	void set_exp_ratio(bool p_enabled) { shared->exp_ratio = p_enabled; }
	bool is_ratio_exp() const { return shared->exp_ratio; }
	void set_allow_greater(bool p_allow) { shared->allow_greater = p_allow; }
	bool is_greater_allowed() const { return shared->allow_greater; }
	void set_allow_lesser(bool p_allow) { shared->allow_lesser = p_allow; }
	bool is_lesser_allowed() const { return shared->allow_lesser; }

	// The other one takes this one's value.
	void share(Range *p_range);
	void unshare();

	String get_configuration_warning() const override;
};
