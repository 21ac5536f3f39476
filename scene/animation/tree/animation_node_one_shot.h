// Plays one animation once, over or on top of another, when its parameter "active" is set.
#pragma once

#include "scene/animation/tree/animation_node.h"

class AnimationNodeOneShot : public AnimationNode {
	OBJECT_CLASS(AnimationNodeOneShot, AnimationNode);

public:
	enum MixMode : int {
		MIX_MODE_BLEND,
		MIX_MODE_ADD,
	};

private:
	// In seconds.
	float fadein_time = 0.1f;
	float fadeout_time = 0.1f;
	bool autorestart = false;
	float autorestart_delay = 1;
	// Each time a random part of this is added to the delay.
	float autorestart_random_delay = 0;
	MixMode mix_mode = MIX_MODE_BLEND;
	bool sync = false;

	const StringName active = "active";
	const StringName prev_active = "prev_active";
	const StringName time = "time";
	const StringName remaining = "remaining";
	const StringName time_to_restart = "time_to_restart";

protected:
	static void _bind_methods();

public:
	void set_fadein_time(float p_time) { fadein_time = p_time; }
	float get_fadein_time() const { return fadein_time; }
	void set_fadeout_time(float p_time) { fadeout_time = p_time; }
	float get_fadeout_time() const { return fadeout_time; }
	void set_autorestart(bool p_enable) { autorestart = p_enable; }
	bool has_autorestart() const { return autorestart; }
	void set_autorestart_delay(float p_delay) { autorestart_delay = p_delay; }
	float get_autorestart_delay() const { return autorestart_delay; }
	void set_autorestart_random_delay(float p_delay) { autorestart_random_delay = p_delay; }
	float get_autorestart_random_delay() const { return autorestart_random_delay; }
	void set_mix_mode(MixMode p_mode) { mix_mode = p_mode; }
	MixMode get_mix_mode() const { return mix_mode; }
	void set_use_sync(bool p_enable) { sync = p_enable; }
	bool is_using_sync() const { return sync; }

	void get_parameter_list(List<PropertyInfo> *r_list) const override;
	Variant get_parameter_default_value(const StringName &p_name) const override;
	float process(float p_time, bool p_seek) override;
	String get_caption() const override { return "OneShot"; }
	bool uses_filters() const override { return true; }

	AnimationNodeOneShot();
};
