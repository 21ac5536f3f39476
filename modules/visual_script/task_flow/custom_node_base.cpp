/*
 * Small helpers for task nodes: they find the current scene, end a call with a result, read the
 * mouse wheel and test ancestry.
 */
#include "modules/visual_script/task_flow/custom_node_base.h"

#include "core/input/input.h"
#include "core/input/input_codes.h"
#include "scene/tree/scene_tree.h"

Node *find_current_scene(const Node *p_node) {
	const SceneTree *tree = p_node->get_tree();
	return tree ? tree->get_current_scene() : nullptr;
}

int CustomNodeInstance::end_call(const Variant **p_inputs, Variant *p_working_memory) {
	// Without working memory the inputs aren't read.
	if (p_working_memory) {
		*p_working_memory = *p_inputs[0];
	}
	return STEP_EXIT_FUNCTION_BIT;
}

int CustomNodeInstance::end_call(
		const Variant **p_inputs, Variant *p_working_memory, Variant::CallError &r_error, String &r_error_text, const char *p_text) {
	fail_step(r_error, r_error_text, p_text);
	return end_call(p_inputs, p_working_memory);
}

int get_wheel_turn() {
	const int pressed = Input::get_singleton()->get_frame_mouse_button_mask();
	// Button n has bit n - 1. Up wins if both came in one frame.
	if (pressed & (1 << (BUTTON_WHEEL_UP - 1))) {
		return 1;
	}
	return (pressed & (1 << (BUTTON_WHEEL_DOWN - 1))) ? -1 : 0;
}

// A node is in its own subtree; null on either side gives false.
bool is_in_subtree(const Node *p_node, const Node *p_root) {
	while (p_node && p_node != p_root) {
		p_node = p_node->get_parent();
	}
	return p_node != nullptr;
}
