// Plays a clip of one of the scene's animation players, and goes on once when it begins and once when it has ended.
#pragma once

#include "modules/visual_script/task_flow/custom_node_base.h"

class QNRVisualScriptCustomNodeAnimPlayer : public HVKCustomNodeBase {
	OBJECT_CLASS(QNRVisualScriptCustomNodeAnimPlayer, QNRVisualScriptNode);

	// From the current scene.
	NodePath anim_player_path;
	// Whether entering the node begins the clip anew while it plays.
	bool restart_allowed = false;

protected:
	static void _bind_methods();
	// Files may have the path under another name.
	bool _set(const StringName &p_name, const Variant &p_value);

public:
	int get_output_sequence_port_count() const override { return 2; }
	int get_input_value_port_count() const override { return 3; }
	int get_output_value_port_count() const override { return 2; }
	PropertyInfo get_input_value_port_info(int p_port) const override;
	PropertyInfo get_output_value_port_info(int p_port) const override;
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;

	void set_anim_player_path(const NodePath &p_path) { anim_player_path = p_path; }
	NodePath get_anim_player_path() const { return anim_player_path; }
	void set_restart_allowed(bool p_allowed) { restart_allowed = p_allowed; }
	bool is_restart_allowed() const { return restart_allowed; }
};
