// Nodes of a blend tree that weigh or time what feeds them by one parameter.
#pragma once

#include "scene/animation/tree/animation_node.h"

// What those have in common that weigh several inputs by an amount. No class of its own for scripts.
class AmountNode : public AnimationNode {
protected:
	// Inputs that weigh nothing move on all the same, to stay in step.
	bool sync = false;

	template <typename T>
	static void _bind_sync();

public:
	void set_use_sync(bool p_enable) { sync = p_enable; }
	bool is_using_sync() const { return sync; }

	Variant get_parameter_default_value(const StringName &) const override { return 0; }
};

// Lays one animation over another, by the amount.
class AnimationNodeAdd2 : public AmountNode {
	OBJECT_CLASS(AnimationNodeAdd2, AnimationNode);

	const StringName add_amount = "add_amount";

protected:
	static void _bind_methods();

public:
	void get_parameter_list(List<PropertyInfo> *r_list) const override;
	float process(float p_time, bool p_seek) override;
	String get_caption() const override { return "Add2"; }
	bool uses_filters() const override { return true; }

	AnimationNodeAdd2();
};

// Lays one of two animations over a third: which one is told by the sign of the amount.
class AnimationNodeAdd3 : public AmountNode {
	OBJECT_CLASS(AnimationNodeAdd3, AnimationNode);

	const StringName add_amount = "add_amount";

protected:
	static void _bind_methods();

public:
	void get_parameter_list(List<PropertyInfo> *r_list) const override;
	float process(float p_time, bool p_seek) override;
	String get_caption() const override { return "Add3"; }
	bool uses_filters() const override { return true; }

	AnimationNodeAdd3();
};

// Fades from one animation to another, by the amount.
class AnimationNodeBlend2 : public AmountNode {
	OBJECT_CLASS(AnimationNodeBlend2, AnimationNode);

	const StringName blend_amount = "blend_amount";

protected:
	static void _bind_methods();

public:
	void get_parameter_list(List<PropertyInfo> *r_list) const override;
	float process(float p_time, bool p_seek) override;
	String get_caption() const override { return "Blend2"; }
	bool uses_filters() const override { return true; }

	AnimationNodeBlend2();
};

class AnimationNodeBlend3 : public AmountNode {
	OBJECT_CLASS(AnimationNodeBlend3, AnimationNode);

	const StringName blend_amount = "blend_amount";

protected:
	static void _bind_methods();

public:
	void get_parameter_list(List<PropertyInfo> *r_list) const override;
	float process(float p_time, bool p_seek) override;
	String get_caption() const override { return "Blend3"; }

	AnimationNodeBlend3();
};

class AnimationNodeTimeScale : public AnimationNode {
	OBJECT_CLASS(AnimationNodeTimeScale, AnimationNode);

	const StringName scale = "scale";

public:
	void get_parameter_list(List<PropertyInfo> *r_list) const override;
	Variant get_parameter_default_value(const StringName &) const override { return 1.0; }
	float process(float p_time, bool p_seek) override;
	String get_caption() const override { return "TimeScale"; }

	AnimationNodeTimeScale() { add_input("in"); }
};

// Jumps once when its parameter isn't negative.
class AnimationNodeTimeSeek : public AnimationNode {
	OBJECT_CLASS(AnimationNodeTimeSeek, AnimationNode);

	const StringName seek_position = "seek_position";

public:
	void get_parameter_list(List<PropertyInfo> *r_list) const override;
	Variant get_parameter_default_value(const StringName &) const override { return 1.0; }
	float process(float p_time, bool p_seek) override;
	String get_caption() const override { return "Seek"; }

	AnimationNodeTimeSeek() { add_input("in"); }
};
