// Single nodes in the smallest graph that shows what they do:
//
//	const Ref<QNRVisualScriptNode> node = make("QNRVisualScriptOperator", { { "operator", Variant::OP_ADD } });
//	EXPECT_EQ(describe_ports(node), "A:Nil B:Nil -> :Nil");
//	EXPECT_EQ(run(node, { 1, 2 }), "int 3");
#pragma once

#include "modules/visual_script/register_types.h"
#include "tests/core/text/text_cases.h"
#include "tests/core/variant/value_text.h"
#include "tests/modules/visual_script_graph.h"
#include "tests/reports.h"
#include "tests/scene/scene_types.h"

#include <gtest/gtest.h>

struct Setting {
	const char *name;
	Variant value;
};
using Settings = std::vector<Setting>;

// The class must be registered, which the fixture below sees to. Settings are applied in the order
// given, which matters where one changes what another may be. A setting the node refuses fails the
// test, but the node is still returned.
inline Ref<QNRVisualScriptNode> make(const char *p_class, const Settings &p_settings = {}) {
	Ref<QNRVisualScriptNode> node(Object::cast_to<QNRVisualScriptNode>(ClassDB::instance(p_class)));
	for (const Setting &setting : p_settings) {
		bool is_valid = false;
		node->set(setting.name, setting.value, &is_valid);
		EXPECT_TRUE(is_valid) << setting.name;
	}
	return node;
}

class VisualScriptNodes : public testing::Test {
protected:
	Silence silence;
	std::string log;

	void SetUp() override {
		register_visual_script_types();
		ClassDB::register_class<StepNode>();
	}
	void TearDown() override { unregister_visual_script_types(); }

	std::string take_log() { return std::exchange(log, std::string()); }

	// Runs a function with that node alone and gives its outputs, or what it reports.
	std::string run(const Ref<QNRVisualScriptNode> &p_node, const Array &p_inputs, Object *p_object = nullptr) {
		Graph graph("f", p_inputs.size());
		const int id = graph.add(p_node);
		const int output_count = p_node->get_output_value_port_count();
		std::string outputs;
		const int reader = graph.flow(output_count, 1, [&](Step &s) {
			for (int i = 0; i < output_count; ++i) {
				outputs += (i ? ", " : "") + describe(s.in(i));
			}
			return 0;
		});
		Vector<const Variant *> args;
		for (int i = 0; i < p_inputs.size(); ++i) {
			graph.feed({ 0, i }, { id, i });
			args.push_back(&p_inputs[i]);
		}
		for (int i = 0; i < output_count; ++i) {
			graph.feed({ id, i }, { reader, i });
		}
		// A node in the flow has to be passed on the way to the reader. A data node is left out of
		// the chain and runs because the reader needs its outputs.
		p_node->has_input_sequence_port() ? graph.chain({ 0, id, reader }) : graph.chain({ 0, reader });
		Ref<Reference> own;
		own.instance();
		Object *object = p_object ? p_object : own.ptr();
		object->set_script(graph.script);
		// Starts after the graph is built, so it hears what the call itself reports.
		Reports reports;
		Variant::CallError error;
		object->call("f", args.ptrw(), args.size(), error);
		// A caller's own object outlives this call and must not keep a script whose reader points
		// at locals that are gone.
		object->set_script(RefPtr());
		// A report replaces the outputs, even if the reader had collected some.
		return reports.empty() ? outputs : reports.take();
	}
};

inline std::string describe_ports(const Ref<QNRVisualScriptNode> &p_node) {
	std::string text;
	for (int i = 0; i < p_node->get_input_value_port_count(); ++i) {
		const PropertyInfo info = p_node->get_input_value_port_info(i);
		text += plain(info.name) + ":" + plain(Variant::get_type_name(info.type)) + " ";
	}
	// "=>" marks a node in the flow and "->" a data node. Without inputs the text starts with the
	// arrow.
	text += p_node->has_input_sequence_port() ? "=>" : "->";
	for (int i = 0; i < p_node->get_output_value_port_count(); ++i) {
		const PropertyInfo info = p_node->get_output_value_port_info(i);
		text += " " + plain(info.name) + ":" + plain(Variant::get_type_name(info.type));
	}
	return text;
}
