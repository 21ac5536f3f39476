/*
 * Weighs or times the inputs of a blend tree node by one number that is read anew at each step. A
 * process() call reads its parameter, hands time and weight to the inputs through blend_input, and
 * answers what is left by the input that leads. The indices given to blend_input follow the order
 * of the add_input calls, so a constructor and its process() must change together.
 */
#include "scene/animation/tree/blending_nodes.h"

#include "core/object/class_db.h"

static void add_range(List<PropertyInfo> *r_list, const StringName &p_name, const char *p_range) {
	r_list->push_back(PropertyInfo(Variant::REAL, p_name, PROPERTY_HINT_RANGE, p_range));
}

// The pointers are cast to members of T because the pointer to an inherited method belongs to
// AmountNode, which scripts don't know. This way methods and property land on the node class
// itself.
template <typename T>
void AmountNode::_bind_sync() {
	ClassDB::bind_method({ "set_use_sync", "enable" }, static_cast<void (T::*)(bool)>(&T::set_use_sync));
	ClassDB::bind_method({ "is_using_sync" }, static_cast<bool (T::*)() const>(&T::is_using_sync));
	ClassDB::add_property(T::get_class_static(), PropertyInfo(Variant::BOOL, "sync"), "set_use_sync", "is_using_sync");
}

AnimationNodeAdd2::AnimationNodeAdd2() {
	add_input("in");
	add_input("add");
}

void AnimationNodeAdd2::get_parameter_list(List<PropertyInfo> *r_list) const { add_range(r_list, add_amount, "0,1,0.01"); }

float AnimationNodeAdd2::process(float p_time, bool p_seek) {
	const float amount = get_parameter(add_amount);
	// The base counts in full and alone tells the time left, however long the added animation is.
	const float left = blend_input(0, p_time, p_seek, 1, FILTER_IGNORE, !sync);
	blend_input(1, p_time, p_seek, amount, FILTER_PASS, !sync);
	return left;
}

void AnimationNodeAdd2::_bind_methods() { _bind_sync<AnimationNodeAdd2>(); }

AnimationNodeAdd3::AnimationNodeAdd3() {
	add_input("-add");
	add_input("in");
	add_input("+add");
}

void AnimationNodeAdd3::get_parameter_list(List<PropertyInfo> *r_list) const { add_range(r_list, add_amount, "-1,1,0.01"); }

float AnimationNodeAdd3::process(float p_time, bool p_seek) {
	const float amount = get_parameter(add_amount);
	// What comes first counts in full, so that has to be what the others are added to.
	const float left = blend_input(1, p_time, p_seek, 1, FILTER_IGNORE, !sync);
	// At most one side weighs anything: at -0.3 the first input gets 0.3 and the third 0, at 0
	// both get 0.
	blend_input(0, p_time, p_seek, MAX(0.0f, -amount), FILTER_PASS, !sync);
	blend_input(2, p_time, p_seek, MAX(0.0f, amount), FILTER_PASS, !sync);
	return left;
}

void AnimationNodeAdd3::_bind_methods() { _bind_sync<AnimationNodeAdd3>(); }

AnimationNodeBlend2::AnimationNodeBlend2() {
	add_input("in");
	add_input("blend");
}

void AnimationNodeBlend2::get_parameter_list(List<PropertyInfo> *r_list) const { add_range(r_list, blend_amount, "0,1,0.01"); }

float AnimationNodeBlend2::process(float p_time, bool p_seek) {
	const float amount = get_parameter(blend_amount);
	const float left = blend_input(0, p_time, p_seek, 1 - amount, FILTER_BLEND, !sync);
	const float blended_left = blend_input(1, p_time, p_seek, amount, FILTER_PASS, !sync);
	// At exactly 0.5 the first input still tells the time left.
	return amount > 0.5 ? blended_left : left;
}

void AnimationNodeBlend2::_bind_methods() { _bind_sync<AnimationNodeBlend2>(); }

AnimationNodeBlend3::AnimationNodeBlend3() {
	add_input("-blend");
	add_input("in");
	add_input("+blend");
}

void AnimationNodeBlend3::get_parameter_list(List<PropertyInfo> *r_list) const { add_range(r_list, blend_amount, "-1,1,0.01"); }

float AnimationNodeBlend3::process(float p_time, bool p_seek) {
	const float amount = get_parameter(blend_amount);
	const float minus_left = blend_input(0, p_time, p_seek, MAX(0.0f, -amount), FILTER_IGNORE, !sync);
	// Within -1 to 1 the three weights add up to 1: at -0.25 they are 0.25, 0.75 and 0.
	const float left = blend_input(1, p_time, p_seek, 1 - std::abs(amount), FILTER_IGNORE, !sync);
	const float plus_left = blend_input(2, p_time, p_seek, MAX(0.0f, amount), FILTER_IGNORE, !sync);
	return amount > 0.5 ? plus_left : amount < -0.5 ? minus_left : left;
}

void AnimationNodeBlend3::_bind_methods() { _bind_sync<AnimationNodeBlend3>(); }

void AnimationNodeTimeScale::get_parameter_list(List<PropertyInfo> *r_list) const { add_range(r_list, scale, "0,32,0.01,or_greater"); }

float AnimationNodeTimeScale::process(float p_time, bool p_seek) {
	// The time of a seek is a position, so only steps are scaled: 0.1 at scale 2 becomes 0.2.
	return blend_input(0, p_seek ? p_time : p_time * float(get_parameter(scale)), p_seek, 1, FILTER_IGNORE, false);
}

void AnimationNodeTimeSeek::get_parameter_list(List<PropertyInfo> *r_list) const {
	add_range(r_list, seek_position, "-1,3600,0.01,or_greater");
}

float AnimationNodeTimeSeek::process(float p_time, bool p_seek) {
	const float position = get_parameter(seek_position);
	// A seek from above goes first and leaves a waiting position for the next plain step. The
	// negated test also turns away NaN.
	if (p_seek || !(position >= 0)) {
		return blend_input(0, p_time, p_seek, 1, FILTER_IGNORE, false);
	}
	const float left = blend_input(0, position, true, 1, FILTER_IGNORE, false);
	// Negative means that nothing waits, so the jump isn't repeated at the next step.
	set_parameter(seek_position, -1.0);
	return left;
}
