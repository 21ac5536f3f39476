// Shows an object of the scene as an exhibit: after a double click on it a camera of its own flies there, which the middle button takes
// around the object and the wheel nearer or farther. The right button gives the scene's camera back.
//
// One object in the whole process is viewed at a time.
#pragma once

#include "modules/visual_script/task_flow/custom_node_base.h"

class QNRVisualScriptCustomNodeMouseDragViewer : public HVKCustomNodeBase {
	OBJECT_CLASS(QNRVisualScriptCustomNodeMouseDragViewer, QNRVisualScriptNode);

	// How near the camera comes, in sizes of the object.
	float min_distance_rate_of_view = 1;
	// Whether everything else is hidden meanwhile.
	bool view_obj_alone = false;

protected:
	static void _bind_methods();

public:
	int get_output_sequence_port_count() const override { return 1; }
	int get_input_value_port_count() const override { return 1; }
	int get_output_value_port_count() const override { return 0; }
	PropertyInfo get_input_value_port_info(int p_port) const override {
		return p_port == 0 ? PropertyInfo(Variant::OBJECT, "") : PropertyInfo();
	}
	PropertyInfo get_output_value_port_info(int p_port) const override { return PropertyInfo(); }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;

	void set_min_distance_rate_of_view(float p_rate) { min_distance_rate_of_view = p_rate; }
	float get_min_distance_rate_of_view() const { return min_distance_rate_of_view; }
	void set_view_obj_alone_flag(bool p_alone) { view_obj_alone = p_alone; }
	bool get_view_obj_alone_flag() const { return view_obj_alone; }
};
