/*
 * Exercises the shader graph as a whole: tests add and connect nodes in the vertex, fragment and
 * light functions, then compare the shader code written from them. The fixture gives each test a
 * new shader, and its helpers work on the fragment function unless told otherwise. Reading the
 * code brings it up to date, so a test can change the graph and look at the result at once, while
 * the change signal waits for a step of the stage. Other tests cover refused connections, unique
 * uniform names, saving and copying, and damaged stored properties.
 */
#include "core/resources/resource_loader.h"
#include "core/resources/resource_saver.h"
#include "scene/shader_graph/visual_shader_node_builtins.h"
#include "scene/shader_graph/visual_shader_node_conditions.h"
#include "scene/shader_graph/visual_shader_node_constants.h"
#include "scene/shader_graph/visual_shader_node_expression.h"
#include "scene/shader_graph/visual_shader_node_formulas.h"
#include "scene/shader_graph/visual_shader_node_textures.h"
#include "servers/visual/shader_language/shader_types.h"
#include "tests/reports.h"
#include "tests/scene/scene_stage.h"
#include "tests/scene/signal_counter.h"
#include "tests/temporary_dir.h"

#include <gtest/gtest.h>

class VisualShaders : public testing::Test {
protected:
	static constexpr VisualShader::Type VERTEX = VisualShader::TYPE_VERTEX, FRAGMENT = VisualShader::TYPE_FRAGMENT;

	// Members are destroyed in reverse order, so the shader goes first, while the stage and the
	// types still exist.
	const ShaderTypes types;
	SceneStage stage;
	Ref<VisualShader> shader{ memnew(VisualShader) };

	// The id is also the x position, so node 5 stands at (5, 0), which the test of copies relies
	// on. The graph holds the returned object itself, so setting its properties later changes the
	// graph.
	template <typename T>
	Ref<T> add(int p_id, VisualShader::Type p_type = FRAGMENT) {
		const Ref<T> node(memnew(T));
		shader->add_node(p_type, node, Vector2(p_id, 0), p_id);
		return node;
	}
	Error connect(int p_from, int p_from_port, int p_to, int p_to_port, VisualShader::Type p_type = FRAGMENT) {
		return shader->connect_nodes(p_type, p_from, p_from_port, p_to, p_to_port);
	}
	// What stands in the fragment function.
	String get_fragment_code() { return shader->get_code().get_slice("void fragment() {\n", 1).get_slice("}\n\nvoid light", 0); }
};

TEST_F(VisualShaders, WriteAnEmptyGraph) {
	shader->set_mode(Shader::MODE_CANVAS_ITEM);
	EXPECT_EQ(shader->get_code(),
			"shader_type canvas_item;\n\n\n\nvoid vertex() {\n// Output:0\n\n}\n\nvoid fragment() {\n// Output:0\n\n}\n"
			"\nvoid light() {\n// Output:0\n\n}\n");
	EXPECT_EQ(shader->get_node_position(VERTEX, 0), Vector2(400, 150));
	// Id 0 is the output node and remove_node() refuses ids below 2, so the first id handed out is
	// 2.
	EXPECT_EQ(shader->get_valid_node_id(VERTEX), 2);
}

TEST_F(VisualShaders, NameTheirRenderModes) {
	// The rows build on each other, as the shader isn't reset between them: blend_add from the
	// second row stays until blend becomes 9. That value has no name, so it is stored and read
	// back but adds nothing to the line.
	static constexpr struct {
		const char *property;
		int value;
		const char *modes;
	} CASES[] = {
		{ "modes/blend", 0, "specular_schlick_ggx" },
		{ "modes/blend", 1, "blend_add, specular_schlick_ggx" },
		{ "flags/unshaded", true, "blend_add, specular_schlick_ggx, unshaded" },
		{ "modes/cull", 2, "blend_add, cull_disabled, specular_schlick_ggx, unshaded" },
		{ "modes/blend", 9, "cull_disabled, specular_schlick_ggx, unshaded" },
		{ "modes/specular", 3, "cull_disabled, specular_toon, unshaded" },
		{ "flags/unshaded", false, "cull_disabled, specular_toon" },
	};
	for (const auto &[property, value, modes] : CASES) {
		shader->set(property, value);
		EXPECT_EQ(int(shader->get(property)), value) << property;
		EXPECT_TRUE(shader->get_code().begins_with("shader_type spatial;\nrender_mode " + String(modes) + ";\n\n")) << modes;
	}
	// The modes set above belong to the spatial shader, so none may show up here and the whole
	// render_mode line is gone.
	shader->set_mode(Shader::MODE_PARTICLES);
	EXPECT_TRUE(shader->get_code().begins_with("shader_type particles;\n\n\n"));
}

TEST_F(VisualShaders, WriteNodesBehindTheirSources) {
	add<VisualShaderNodeScalarConstant>(2);
	add<VisualShaderNodeVectorScalarMix>(4);
	add<VisualShaderNodeColorConstant>(5); // leads nowhere
	EXPECT_EQ(connect(2, 0, 4, 0), OK);
	EXPECT_EQ(connect(2, 0, 4, 2), OK);
	EXPECT_EQ(connect(4, 0, 0, 1), OK);
	// Sources come before what reads them, and node 2 is written once although it feeds two ports.
	// Port 1 of the mix is unconnected, so its default value is declared as n_in4p1. A scalar
	// going into a vector port is spread with vec3(), and a vector going into a scalar port
	// becomes the mean of its parts: (0.3, 0.6, 0.9) gives about 0.6. Node 5 doesn't lead to the
	// output and is left out.
	EXPECT_EQ(get_fragment_code(),
			"// Scalar:2\n\tfloat n_out2p0 = 0.000000;\n\n"
			"// VectorScalarMix:4\n\tvec3 n_in4p1 = vec3(1.00000, 1.00000, 1.00000);\n"
			"\tvec3 n_out4p0 = mix(vec3(n_out2p0), n_in4p1, n_out2p0);\n\n"
			"// Output:0\n\tALPHA = dot(n_out4p0, vec3(0.333333, 0.333333, 0.333333));\n\n");

	// Of two connections into one port the later counts.
	EXPECT_EQ(connect(5, 1, 0, 1), OK);
	EXPECT_TRUE(get_fragment_code().find("ALPHA = n_out5p1;") > 0);
	// The earlier connection was only covered, not replaced, so it counts again once the later one
	// is gone.
	shader->disconnect_nodes(FRAGMENT, 5, 1, 0, 1);
	EXPECT_TRUE(get_fragment_code().find("ALPHA = dot(n_out4p0") > 0);
}

TEST_F(VisualShaders, WriteWhatClassesShareOnce) {
	for (const VisualShader::Type type : { VERTEX, FRAGMENT }) {
		for (int id = 2; id < 4; ++id) {
			// The shift by type gives the same two ids other names in each function, which makes
			// four different uniforms.
			add<VisualShaderNodeTextureUniformTriplanar>(id, type)->set_uniform_name("cloth" + itos(id + type * 2));
			EXPECT_EQ(connect(id, 0, 0, id - 2, type), OK);
		}
	}
	const String code = shader->get_code();
	// Four nodes in two functions need the helper, yet the shading code may define it only once.
	EXPECT_EQ(code.count("vec4 triplanar_texture("), 1);
	EXPECT_EQ(code.count("triplanar_pos *="), 1);
	// The fragment nodes need the position too, but it is prepared at the end of vertex(), once
	// for both functions.
	EXPECT_TRUE(code.find("\t\ttriplanar_pos *= vec3(1.0, -1.0, 1.0);\n}\n\nvoid fragment()") > 0);
	EXPECT_EQ(code.count("uniform sampler2D cloth"), 4);
}

TEST_F(VisualShaders, DeclareReferencedUniformsOnce) {
	const Ref<VisualShaderNodeUniform> uniform = add<VisualShaderNodeScalarUniform>(2, VERTEX);
	uniform->set_uniform_name("wind");
	EXPECT_EQ(connect(2, 0, 0, 8, VERTEX), OK);
	// The uniform itself stands in the vertex function; this node in the fragment function only
	// refers to it by name, so no second declaration may appear.
	add<VisualShaderNodeUniformRef>(2)->set_uniform_name("wind");
	EXPECT_EQ(connect(2, 0, 0, 1), OK);
	add<VisualShaderNodeGlobalExpression>(3)->set_expression("float f() {\n\treturn 1.0;\n}");
	const String code = shader->get_code();
	// The global expression is connected to nothing but is written all the same, ahead of the
	// functions. The 0 in its heading is not its node id, which is 3.
	EXPECT_TRUE(code.begins_with("shader_type spatial;\nrender_mode specular_schlick_ggx;\n\nuniform float wind;\n\n\n"
								 "// GlobalExpression:0\n\tfloat f() {\n\t\treturn 1.0;\n\t}\n\nvoid vertex"));
	EXPECT_EQ(code.count("uniform float wind"), 1);
}

TEST_F(VisualShaders, GiveUniformsNamesOfTheirOwn) {
	// Spaces become underscores, digits and underscores at the front are dropped, and so are other
	// signs. A name that is taken gets a number from 2 upwards in place of the digits at its end:
	// a second "tex7" becomes "tex2". When nothing is left, the kind of node gives the name.
	static constexpr const char *NAMES[][2] = {
		{ "my value", "my_value" },
		{ "my value", "my_value2" },
		{ "my value", "my_value3" },
		{ "3d_pos", "d_pos" },
		{ "_x", "x" },
		{ "a-b.c", "abc" },
		{ "tex7", "tex7" },
		{ "tex7", "tex2" },
		{ "", "ScalarUniform" },
		{ "???", "ScalarUniform2" },
	};
	int id = 2;
	for (const auto &[name, unique_name] : NAMES) {
		Ref<VisualShaderNodeScalarUniform> uniform(memnew(VisualShaderNodeScalarUniform));
		uniform->set_uniform_name(name);
		// The name is made unique when the node joins the shader, so it is set before. The ids 2,
		// 3, 4 go to functions 2, 0, 1 and so on, which shows that names are unique across the
		// whole shader and not just in one function.
		shader->add_node(VisualShader::Type(id % 3), uniform, Vector2(), id);
		EXPECT_EQ(uniform->get_uniform_name(), unique_name);
		++id;
	}
}

TEST_F(VisualShaders, RefuseWhatDoesNotFit) {
	add<VisualShaderNodeTransformConstant>(2);
	add<VisualShaderNodeScalarConstant>(3);
	// Fills the connection that is tried a second time below.
	EXPECT_EQ(connect(3, 0, 0, 0), OK);

	const Silence silence;
	Reports reports;
	// The call in the first argument has run before the body starts. Emptying the reports at the
	// end keeps one refusal from answering for the next. Methods that return no error pass OK
	// twice and are judged by their report alone.
	const auto refused = [&](Error p_error, Error p_expected, const char *p_report) {
		EXPECT_EQ(p_error, p_expected);
		EXPECT_TRUE(reports.has(p_report)) << reports.take();
		reports.take();
	};
	refused(connect(2, 0, 0, 0), ERR_INVALID_PARAMETER, "Incompatible port types (scalar/vec/bool) with transform.");
	refused(connect(3, 0, 0, 0), ERR_ALREADY_EXISTS, "Method failed. Returning: ERR_ALREADY_EXISTS");
	refused(connect(9, 0, 0, 0), ERR_INVALID_PARAMETER,
			"Condition \"!g->nodes.has(p_from_node)\" is true. Returned: ERR_INVALID_PARAMETER");
	refused(connect(3, 1, 0, 0), ERR_INVALID_PARAMETER, "p_from_port");
	refused(connect(3, 0, 0, 20), ERR_INVALID_PARAMETER, "p_to_port");
	refused(connect(3, 0, 0, 0, VisualShader::TYPE_MAX), ERR_CANT_CONNECT, "p_type");
	// Node 0 is the output node, which the graph can't do without.
	shader->remove_node(FRAGMENT, 0);
	refused(OK, OK, "remove_node: Condition \"p_id < 2\" is true.");
	add<VisualShaderNodeScalarConstant>(3);
	refused(OK, OK, "add_node: Condition \"g->nodes.has(p_id)\" is true.");
	shader->set_mode(Shader::Mode(3));
	refused(OK, OK, "Invalid shader mode: 3.");
}

TEST_F(VisualShaders, KnowWhatIsConnected) {
	const Ref<VisualShaderNode> source = add<VisualShaderNodeBooleanConstant>(2), fresnel = add<VisualShaderNodeFresnel>(3);
	add<VisualShaderNodeBooleanConstant>(4);
	const Ref<VisualShaderNodeInput> input = add<VisualShaderNodeInput>(5);
	input->set_input_name("front_facing");
	// Three sources now share port 2. The port must count as connected until the last of them is
	// gone, so the steps below take them away one by one.
	for (const int id : { 2, 4, 5 }) {
		EXPECT_EQ(connect(id, 0, 3, 2), OK);
	}
	EXPECT_EQ(connect(3, 0, 0, 1), OK);
	shader->remove_node(FRAGMENT, 4);
	EXPECT_TRUE(fresnel->is_input_connected(2));
	shader->disconnect_nodes(FRAGMENT, 2, 0, 3, 2);
	EXPECT_FALSE(source->is_output_connected(0));
	EXPECT_TRUE(fresnel->is_input_connected(2));
	// Only node 5 is left as a source. A connected boolean makes the node write a choice between
	// two formulas.
	EXPECT_TRUE(get_fragment_code().find("= n_out5p0 ? (pow(") > 0);

	// An input that gets another type loses what it was connected to.
	input->set_input_name("output_is_srgb");
	// Both names stand for booleans, so the type of the port stays the same and so does the
	// connection.
	EXPECT_TRUE(fresnel->is_input_connected(2));
	input->set_input_name("normal");
	// A vector may be connected to a boolean port, but the change of type drops the connection
	// even so.
	EXPECT_FALSE(fresnel->is_input_connected(2));
	EXPECT_TRUE(get_fragment_code().find("= pow(1.0 - clamp(dot(NORMAL, VIEW)") > 0);

	// So does everything at both ends when the kind of shader changes.
	EXPECT_EQ(connect(2, 0, 3, 2), OK);
	shader->set_mode(Shader::MODE_CANVAS_ITEM);
	// Neither of these two nodes depends on the mode. The output node does, so the connection into
	// it is lost.
	EXPECT_TRUE(shader->is_node_connection(FRAGMENT, 2, 0, 3, 2));
	EXPECT_FALSE(shader->is_node_connection(FRAGMENT, 3, 0, 0, 1));
	EXPECT_FALSE(fresnel->is_output_connected(0));
}

TEST_F(VisualShaders, SurviveRingsAndLongChains) {
	add<VisualShaderNodeScalarFunc>(2);
	EXPECT_EQ(connect(2, 0, 0, 1), OK);
	const String code = shader->get_code();
	add<VisualShaderNodeScalarFunc>(3);
	EXPECT_EQ(connect(2, 0, 3, 0), OK);
	EXPECT_EQ(connect(3, 0, 2, 0), OK);
	{
		const Silence silence;
		Reports reports;
		// Connecting lets the ring 2, 3, 2 come about; it is noticed when the code is written. The
		// shader then reports it and keeps the last code that worked.
		EXPECT_EQ(shader->get_code(), code);
		EXPECT_TRUE(reports.has("_update_shader: Condition \"err != OK\" is true."));
	}
	shader->disconnect_nodes(FRAGMENT, 3, 0, 2, 0);
	// Each node feeds the one before it, so the walk from the output to its sources goes thousands
	// of nodes deep. Ids 4 to 4999 are 4996 nodes, and node 2 makes 4997. Node 3 hangs on node 2
	// but no longer leads to the output, so it isn't counted.
	for (int id = 4; id < 5000; ++id) {
		add<VisualShaderNodeScalarFunc>(id);
		shader->connect_nodes_forced(FRAGMENT, id, 0, id == 4 ? 2 : id - 1, 0);
	}
	EXPECT_EQ(get_fragment_code().count("// ScalarFunc:"), 4997);
}

TEST_F(VisualShaders, UpdateOnceForManyChanges) {
	// Settles what building the shader left to do, so that the counter sees only the changes
	// below.
	shader->get_code();
	SignalCounter *counter = memnew(SignalCounter);
	shader->connect("changed", counter, "count");
	add<VisualShaderNodeScalarConstant>(2)->set_constant(0.5);
	EXPECT_EQ(connect(2, 0, 0, 1), OK);
	EXPECT_EQ(counter->count, 0);
	stage.step();
	// How many signals one update sends is left open; the number serves as the base for the check
	// after the move.
	const int update = counter->count;
	EXPECT_GT(update, 0);
	EXPECT_TRUE(get_fragment_code().find("= 0.500000;") > 0);
	// A position doesn't affect the code, so moving a node must not cause another update.
	shader->set_node_position(FRAGMENT, 2, Vector2(1, 1));
	stage.step();
	EXPECT_EQ(counter->count, update);
	memdelete(counter);
}

TEST_F(VisualShaders, CubeMapsReachTheServer) {
	const Ref<VisualShaderNodeCubeMap> node = add<VisualShaderNodeCubeMap>(2);
	Ref<CubeMap> cube_map(memnew(CubeMap));
	node->set_cube_map(cube_map);
	EXPECT_EQ(connect(2, 0, 0, 0), OK);
	// No step and no get_code() come before this, so asking for the RID must be enough to send the
	// code and its textures to the server.
	const RID rid = shader->get_rid();
	EXPECT_EQ(VisualServer::get_singleton()->shader_get_default_texture_param(rid, "cube_frg_2"), cube_map->get_rid());
}

TEST_F(VisualShaders, ListWhatTheyStore) {
	List<PropertyInfo> properties;
	shader->get_property_list(&properties);
	Vector<String> names;
	for (const PropertyInfo &property : properties) {
		if (property.name == "modes/diffuse") {
			EXPECT_EQ(property.hint_string, "lambert,lambert_wrap,oren_nayar,burley,toon");
		}
		// Keeps the shader's own properties and drops those of its base classes, which have no
		// slash behind the first character.
		if (property.name == "mode" || String(property.name).find("/") > 0) {
			names.push_back(property.name);
		}
	}
	const String text = String(" ").join(names);
	EXPECT_TRUE(
			text.begins_with("mode modes/blend modes/cull modes/depth_draw modes/diffuse modes/specular flags/ambient_light_disabled "));
	// The output node lists a position but no node property, as the shader makes that node itself.
	EXPECT_TRUE(text.ends_with("flags/world_vertex_coords nodes/vertex/0/position nodes/vertex/connections nodes/fragment/0/position "
							   "nodes/fragment/connections nodes/light/0/position nodes/light/connections"));
}

TEST_F(VisualShaders, ComeBackFromFilesAndAsCopies) {
	shader->set_mode(Shader::MODE_CANVAS_ITEM);
	shader->set("modes/blend", 1);
	shader->set("flags/unshaded", true);
	add<VisualShaderNodeInput>(2)->set_input_name("uv");
	const Ref<VisualShaderNodeExpression> expression = add<VisualShaderNodeExpression>(5);
	expression->add_input_port(0, 1, "place");
	expression->add_output_port(0, 1, "color");
	expression->set_expression("color = place.yxz;");
	const Ref<VisualShaderNodeCompare> compare = add<VisualShaderNodeCompare>(7);
	compare->set_comparison_type(VisualShaderNodeCompare::CTYPE_VECTOR);
	compare->set_input_port_default_value(1, Vector3(0.5, 0.25, 0));
	EXPECT_EQ(connect(2, 0, 5, 0), OK);
	EXPECT_EQ(connect(5, 0, 0, 0), OK);
	EXPECT_EQ(connect(5, 0, 7, 0), OK);
	EXPECT_EQ(connect(7, 0, 0, 1), OK);
	const String code = shader->get_code();

	TemporaryDir dir;
	// The duplicate goes through the same checks as the two loaded files.
	Vector<Ref<VisualShader>> copies = { shader->duplicate() };
	for (const char *name : { "graph.tresource", "graph.resource" }) {
		const String path = dir.path(name);
		ASSERT_EQ(ResourceSaver::save(path, shader), OK) << name;
		copies.push_back(ResourceLoader::load(path, "", true));
	}
	for (const Ref<VisualShader> &copy : copies) {
		ASSERT_TRUE(copy.is_valid());
		EXPECT_EQ(copy->get_code(), code);
		EXPECT_EQ(copy->get_node_position(FRAGMENT, 5), Vector2(5, 0));
		EXPECT_EQ(copy->get("nodes/fragment/connections"), shader->get("nodes/fragment/connections"));
		// A copy needs nodes of its own; with shared ones, a change to one graph would alter the
		// other.
		EXPECT_FALSE(copy->get_node(FRAGMENT, 5) == shader->get_node(FRAGMENT, 5));
	}
}

TEST_F(VisualShaders, SurviveDamagedFiles) {
	add<VisualShaderNodeScalarConstant>(2);
	const Silence silence;
	// A plain resource is not a shader node, so the graph must not take it in.
	const Variant invalid = Ref<Resource>(memnew(Resource));
	for (const auto &[name, value] : std::initializer_list<std::pair<const char *, Variant>>{
				 { "mode", 17 },
				 { "modes/blend", -5 },
				 { "nodes/fragment/3/node", invalid },
				 { "nodes/fragment/1/node", Variant() },
				 { "nodes/fragment/connections", PoolVector<int>{ 2, 0, 0 } },
				 { "nodes/fragment/connections", PoolVector<int>{ 2, 0, 99, 0, 2, -1, 0, 0, 2, 0, 0, 1 << 30, 2, 0, 0, 1 } },
				 { "nodes/fragment/8/position", Vector2() },
		 }) {
		bool is_known = false;
		// These names are known, so they count as handled even when the value is of no use.
		shader->set(name, value, &is_known);
		EXPECT_TRUE(is_known) << name;
	}
	// Connections are stored in fours: source node, source port, target node, target port. The
	// list of three numbers is incomplete. Of the long list, 2, 0, 99, 0 names a node that doesn't
	// exist, the next two groups have ports out of range, and only the last group remains.
	EXPECT_EQ(shader->get("nodes/fragment/connections"), Variant(PoolVector<int>{ 2, 0, 0, 1 }));
	for (const char *name : { "nodes/fragment/2/size", "nodes/fragment/8/expression", "nodes/fragment/2/color", "nodes" }) {
		// Starts as the opposite of what is expected, so the check fails unless set() writes to
		// it.
		bool is_known = true;
		shader->set(name, 1, &is_known);
		EXPECT_FALSE(is_known) << name;
	}
	Ref<VisualShaderNode> last(memnew(VisualShaderNodeScalarConstant));
	// This is the largest 32-bit id, so the next free one can't be had by adding one. The shader
	// must say so rather than overflow.
	shader->set("nodes/fragment/2147483647/node", last);
	EXPECT_EQ(shader->get_valid_node_id(FRAGMENT), VisualShader::NODE_ID_INVALID);
	EXPECT_TRUE(get_fragment_code().find("ALPHA = n_out2p0;") > 0);
}
