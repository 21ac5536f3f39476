/*
 * Checks the code that single nodes of the shader graph write. One group of tests builds small
 * graphs around a node, with its outputs read by an expression that leads to the output node, and
 * lets the shading language compile the result. Another calls generate_code() directly with
 * made-up names for the ports and compares the text. The rest cover default values, port lists
 * kept as strings and port names in expressions. The compiling tests must keep a ShaderTypes
 * object alive, as the search for faults reaches it through its singleton.
 */
#include "core/object/class_db.h"
#include "scene/shader_graph/visual_shader_node_builtins.h"
#include "scene/shader_graph/visual_shader_node_conditions.h"
#include "scene/shader_graph/visual_shader_node_expression.h"
#include "scene/shader_graph/visual_shader_node_textures.h"
#include "servers/visual/shader_language/shader_types.h"
#include "tests/reports.h"
#include "tests/scene/scene_stage.h"

#include <gtest/gtest.h>

using PortType = VisualShaderNode::PortType;

// The fault that the shading language finds in a shader; empty when there is none.
static String find_fault(const Ref<VisualShader> &p_shader) {
	// The mode is carried over by number, so both enums must list the modes in the same order.
	const VisualServer::ShaderMode mode = VisualServer::ShaderMode(p_shader->get_mode());
	ShaderTypes *types = ShaderTypes::get_singleton();
	ShaderLanguage parser;
	const String code = p_shader->get_code();
	const Error err = parser.compile_source(code, types->get_functions(mode), types->get_modes(mode), types->get_types());
	// The fault comes with its line and the whole source, so a failed check can be understood
	// without running the shader again.
	return err == OK ? String() : parser.get_error_text() + " in line " + itos(parser.get_error_line()) + " of\n" + code;
}

static Ref<VisualShaderNode> make_node(const StringName &p_class) {
	// The cast gives null for a class that isn't a shader node, and the reference is then empty.
	return Ref<VisualShaderNode>(Object::cast_to<VisualShaderNode>(ClassDB::instance(p_class)));
}

// Ids of the node under test and of the expression behind it. Tests that need further nodes use 4
// and 9 to stay clear of these.
static constexpr int SOURCE = 2, CONSUMER = 3;

// Wires every output of `p_node` to what takes it: an expression with ports of the same types, behind which the output node stands.
static void use_outputs(const Ref<VisualShader> &p_shader, VisualShader::Type p_type, const Ref<VisualShaderNode> &p_node) {
	Ref<VisualShaderNodeExpression> consumer(memnew(VisualShaderNodeExpression));
	for (int i = 0; i < p_node->get_output_port_count(); ++i) {
		// Taking over the type of each output means that no conversion can hide a wrong one.
		consumer->add_input_port(i, p_node->get_output_port_type(i), "i" + itos(i));
	}
	// The expression text stays empty. That is enough, since an expression sets its outputs to
	// zero before its own block.
	consumer->add_output_port(0, VisualShaderNode::PORT_TYPE_VECTOR, "result");
	p_shader->add_node(p_type, p_node, Vector2(), SOURCE);
	p_shader->add_node(p_type, consumer, Vector2(), CONSUMER);
	for (int i = 0; i < p_node->get_output_port_count(); ++i) {
		EXPECT_EQ(p_shader->connect_nodes(p_type, SOURCE, i, CONSUMER, i), OK);
	}
	// An output node may have no ports in some modes and functions, and then there is nothing to
	// connect the expression to.
	if (p_shader->get_node(p_type, VisualShader::NODE_ID_OUTPUT)->get_input_port_count() > 0) {
		EXPECT_EQ(p_shader->connect_nodes(p_type, CONSUMER, 0, VisualShader::NODE_ID_OUTPUT, 0), OK);
	}
}

TEST(VisualShaderNodes, AllWriteCodeThatCompiles) {
	const ShaderTypes types;
	SceneStage stage;
	List<StringName> classes;
	ClassDB::get_inheriters_from_class("VisualShaderNode", &classes);
	int count = 0;
	for (const StringName &name : classes) {
		if (!ClassDB::can_instance(name) || name == "VisualShaderNodeCustom") {
			continue;
		}
		++count;
		// The choices that the node offers, each tried on its own.
		Vector<std::pair<StringName, int>> choices = { { StringName(), 0 } };
		List<PropertyInfo> properties;
		ClassDB::get_property_list(name, &properties, true);
		for (const PropertyInfo &property : properties) {
			// A hint such as "Add,Sub,Mul" adds the values 1 and 2. A hint without a comma adds
			// nothing. The first entry of the list, with its empty name, stands for the node as it
			// is made.
			for (int i = 1; property.type == Variant::INT && i < property.hint_string.get_slice_count(","); ++i) {
				choices.push_back({ property.name, i });
			}
		}
		// One index runs over modes and functions: the quotient is the mode and the remainder the
		// function. With three functions, 4 means mode 1 and function 1.
		for (int i = 0; i < int(Shader::MODE_MAX) * VisualShader::TYPE_MAX; ++i) {
			const Shader::Mode mode = Shader::Mode(i / VisualShader::TYPE_MAX);
			const VisualShader::Type type = VisualShader::Type(i % VisualShader::TYPE_MAX);
			if (mode == Shader::MODE_PARTICLES && type != VisualShader::TYPE_VERTEX) {
				continue; // there is nothing to give back
			}
			const bool has_view = mode == Shader::MODE_SPATIAL && type != VisualShader::TYPE_VERTEX;
			if ((name == "VisualShaderNodeFresnel" && !has_view) ||
					(name == "VisualShaderNodeTextureUniformTriplanar" && mode != Shader::MODE_SPATIAL)) {
				continue; // reads by itself what this function doesn't have
			}
			// Only what reads pictures writes something else in another function.
			const bool is_picture = String(name).find("Texture") >= 0;
			for (const auto &[property, value] : choices) {
				// The index equals TYPE_FRAGMENT only in the first mode, so nodes that don't read
				// pictures have their further choices tried there alone. Leaving the loop is
				// enough, because every entry after the first has a value above 0.
				if (value > 0 && i != VisualShader::TYPE_FRAGMENT && !is_picture) {
					break;
				}
				Ref<VisualShader> shader(memnew(VisualShader));
				shader->set_mode(mode);
				const Ref<VisualShaderNode> node = make_node(name);
				if (!(property == StringName())) {
					node->set(property, value);
				}
				// A reference needs a uniform of that name somewhere in the shader. It is put in
				// the light function, so in the other functions the reference has to find it
				// across the border.
				if (name == "VisualShaderNodeUniformRef") {
					node->set("uniform_name", "strength");
					const Ref<VisualShaderNode> uniform = make_node("VisualShaderNodeScalarUniform");
					uniform->set("uniform_name", "strength");
					shader->add_node(VisualShader::TYPE_LIGHT, uniform, Vector2(), 9);
				}
				use_outputs(shader, type, node);
				// Left unconnected, input 0 would fall back on UV, which particles don't have, so
				// a constant vector feeds it.
				if (mode == Shader::MODE_PARTICLES && node->get_input_port_fallback_hint(0).find("UV") >= 0) {
					shader->add_node(type, make_node("VisualShaderNodeVec3Constant"), Vector2(), 4);
					shader->connect_nodes(type, 4, 0, SOURCE, 0);
				}
				EXPECT_EQ(find_fault(shader), "")
						<< String(name).utf8().get_data() << " " << String(property).utf8().get_data() << " " << value << " in " << i;
			}
		}
	}
	// Fails when a node class is added or removed, so that a new one gets looked at here.
	EXPECT_EQ(count, 52 + 5);
}

TEST(VisualShaderNodes, BuiltinsCompileInBothDirections) {
	const ShaderTypes types;
	SceneStage stage;
	for (int i = 0; i < int(Shader::MODE_MAX) * VisualShader::TYPE_MAX; ++i) {
		const VisualShader::Type type = VisualShader::Type(i % VisualShader::TYPE_MAX);
		Ref<VisualShader> shader(memnew(VisualShader));
		shader->set_mode(Shader::Mode(i / VisualShader::TYPE_MAX));
		const Ref<VisualShaderNode> output = shader->get_node(type, VisualShader::NODE_ID_OUTPUT);
		Ref<VisualShaderNodeInput> input(memnew(VisualShaderNodeInput));
		shader->add_node(type, input, Vector2(), SOURCE);
		List<PropertyInfo> properties;
		input->get_property_list(&properties);
		Vector<String> names = { "[None]" };
		for (const PropertyInfo &property : properties) {
			if (property.name == "input_name") {
				// The names are taken from the hint of the property, so a new builtin is tried
				// without a change to this test.
				names.append_array(property.hint_string.split(",", false));
			}
		}
		for (const String &name : names) {
			input->set_input_name(name);
			for (int port = 0; port < output->get_input_port_count(); ++port) {
				const PortType from = input->get_output_port_type(0), to = output->get_input_port_type(port);
				// Types below the transform turn into each other, so any pair of them may be
				// connected. From the transform on, both ends must have the same type.
				if (from < VisualShaderNode::PORT_TYPE_TRANSFORM ? to < VisualShaderNode::PORT_TYPE_TRANSFORM : from == to) {
					// The connection may still be there from the previous name if the type stayed
					// the same, and making it again would be refused as already existing.
					shader->disconnect_nodes(type, SOURCE, 0, VisualShader::NODE_ID_OUTPUT, port);
					EXPECT_EQ(shader->connect_nodes(type, SOURCE, 0, VisualShader::NODE_ID_OUTPUT, port), OK);
				}
			}
			// The input feeds all fitting ports at once, so one compilation checks it against each
			// of them.
			EXPECT_EQ(find_fault(shader), "") << name.utf8().get_data() << " in " << i;
		}
	}
}

TEST(VisualShaderNodes, PortsOfAnyTypeMeet) {
	const ShaderTypes types;
	SceneStage stage;
	static constexpr const char *SOURCES[] = { "Scalar", "Vec3", "Boolean" };
	static constexpr const char *TARGETS[] = { "ScalarOp", "VectorOp", "Compare", "Switch", "Fresnel" };
	for (const char *source : SOURCES) {
		for (const char *target : TARGETS) {
			Ref<VisualShader> shader(memnew(VisualShader));
			const Ref<VisualShaderNode> node = make_node("VisualShaderNode" + String(target));
			if (auto *compare = Object::cast_to<VisualShaderNodeCompare>(node.ptr())) {
				// Makes the compared ports boolean, so that scalars and vectors have to be
				// converted to reach them.
				compare->set_comparison_type(VisualShaderNodeCompare::CTYPE_BOOLEAN);
			}
			// Must come first, as it puts the node into the graph under the id SOURCE, which is
			// the receiving end of the connections below.
			use_outputs(shader, VisualShader::TYPE_FRAGMENT, node);
			shader->add_node(VisualShader::TYPE_FRAGMENT, make_node("VisualShaderNode" + String(source) + "Constant"), Vector2(), 4);
			for (int port = 0; port < node->get_input_port_count(); ++port) {
				EXPECT_EQ(shader->connect_nodes(VisualShader::TYPE_FRAGMENT, 4, 0, SOURCE, port), OK);
			}
			EXPECT_EQ(find_fault(shader), "") << source << " to " << target;
		}
	}
}

// What a node writes for inputs called A, B, C ... and outputs called X, Y, Z ...; "-" stands for an unconnected input.
static String write_code(const Ref<VisualShaderNode> &p_node, const char *p_inputs = "ABCDEF", Shader::Mode p_mode = Shader::MODE_SPATIAL,
		VisualShader::Type p_type = VisualShader::TYPE_FRAGMENT) {
	// There is room for six inputs, so the text of inputs may have at most six letters.
	String inputs[6], outputs[4] = { "X", "Y", "Z", "W" };
	for (int i = 0; p_inputs[i]; ++i) {
		// An empty string is how a node learns that an input is unconnected.
		inputs[i] = p_inputs[i] == '-' ? String() : String::chr(p_inputs[i]);
	}
	// The id 7 turns up in names that the nodes make up, such as tex_frg_7.
	return p_node->generate_code(p_mode, p_type, 7, inputs, outputs, false);
}

TEST(VisualShaderNodes, WriteTheirFormula) {
	// Each row sets one property on a new node; rows with an empty property name test the node as
	// it is made. Some values lie outside the choices: ColorOp and Compare then write nothing,
	// while TransformMult still writes a product. Comparing scalars for inequality uses the third
	// input as tolerance, so with C = 0.1 the values 1.0 and 1.05 count as equal.
	static constexpr struct {
		const char *node;
		const char *property;
		int value;
		const char *code;
	} CASES[] = {
		{ "ScalarOp", "operator", 9, "\tX = step(A, B);\n" },
		{ "VectorOp", "operator", 9, "\tX = atan(A, B);\n" },
		{ "ColorOp", "operator", 0, "\tX = vec3(1.0) - (vec3(1.0) - A) * (vec3(1.0) - B);\n" },
		{ "ColorOp", "operator", 100, "" },
		{ "TransformMult", "operator", -1, "\tX = matrixCompMult(B, A);\n" },
		{ "TransformVecMult", "operator", 1, "\tX = (vec4(B, 1.0) * A).xyz;\n" },
		{ "ScalarFunc", "function", 18, "\tX = min(max(A, 0.0), 1.0);\n" },
		{ "VectorFunc", "function", 5,
				"\t{\n\t\tvec3 c = A;\n\t\tvec4 K = vec4(1.0, 2.0 / 3.0, 1.0 / 3.0, 3.0);\n"
				"\t\tvec3 p = abs(fract(c.xxx + K.xyz) * 6.0 - K.www);\n"
				"\t\tX = c.z * mix(K.xxx, clamp(p - K.xxx, 0.0, 1.0), c.y);\n\t}\n" },
		{ "Is", "function", 1, "\tX = isnan(A);\n" },
		{ "VectorDecompose", "", 0, "\tX = A.x;\n\tY = A.y;\n\tZ = A.z;\n" },
		{ "Compare", "function", 1, "\tX = !(abs(A - B) < C);" },
		{ "Compare", "function", 5, "\tX = A<=B;\n" },
		{ "Compare", "type", 1, "\t{\n\t\tbvec3 _bv = equal(A, B);\n\t\tX = all(_bv);\n\t}\n" },
		{ "Compare", "type", 3, "\tX = A == B;\n" },
		{ "Compare", "type", 4, "" },
		{ "Compare", "function", 6, "" },
		{ "ScalarConstant", "constant", -2, "\tX = -2.000000;\n" },
		{ "ColorConstant", "", 0, "\tX = vec3(1.000000, 1.000000, 1.000000);\n\tY = 1.000000;\n" },
		{ "Fresnel", "", 0, "\tX = pow(1.0 - clamp(dot(A, B), 0.0, 1.0), D);\n" },
	};
	for (const auto &[name, property, value, code] : CASES) {
		const Ref<VisualShaderNode> node = make_node("VisualShaderNode" + String(name));
		node->set(property, value);
		EXPECT_EQ(write_code(node), code) << name << " " << property << " " << value;
	}
	// A block assigns what was declared before it.
	const Ref<VisualShaderNode> blend = make_node("VisualShaderNodeColorOp");
	// A variable declared within braces would end with them, so operators 4 and 9, which write a
	// block, need the declaration ahead of it. Operator 5 and the unknown -1 can declare their
	// output in the line itself.
	for (const auto &[value, is_inline] : { std::pair(4, false), std::pair(9, false), std::pair(5, true), std::pair(-1, true) }) {
		blend->set("operator", value);
		EXPECT_EQ(blend->inline_output_declaration, is_inline) << value;
	}

	const Ref<VisualShaderNode> matrix = make_node("VisualShaderNodeTransformConstant");
	// The numbers are given row by row with the origin last, whereas mat4 takes columns. The first
	// column is therefore 1, 4, 7, and the origin 10, 11, 12 becomes the last one, ending in 1.0.
	matrix->set("constant", Transform(1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12));
	EXPECT_EQ(write_code(matrix),
			"\tX = mat4(vec4(1.000000, 4.000000, 7.000000, 0.0), vec4(2.000000, 5.000000, 8.000000, 0.0), "
			"vec4(3.000000, 6.000000, 9.000000, 0.0), vec4(10.000000, 11.000000, 12.000000, 1.0));\n");
}

TEST(VisualShaderNodes, ReadTextures) {
	using Texture = VisualShaderNodeTexture;
	Ref<Texture> node(memnew(Texture));
	// The three inputs are the place, the level of detail and a sampler. A missing place falls
	// back on UV, and a given level turns texture() into textureLod(). The depth source writes
	// constants here, since the loop below asks for a canvas item shader.
	static constexpr struct {
		Texture::Source source;
		const char *inputs;
		const char *read;
	} CASES[] = {
		{ Texture::SOURCE_TEXTURE, "---", "\tvec4 tex_frg_7_read = texture(tex_frg_7, UV.xy);\n" },
		{ Texture::SOURCE_TEXTURE, "AB-", "\tvec4 tex_frg_7_read = textureLod(tex_frg_7, A.xy, B);\n" },
		{ Texture::SOURCE_SCREEN, "---", "\t\tvec4 _tex_read = textureLod(SCREEN_TEXTURE, UV.xy, 0.0 );\n" },
		{ Texture::SOURCE_SCREEN, "A--", "\t\tvec4 _tex_read = textureLod(SCREEN_TEXTURE, A.xy, 0.0);\n" },
		{ Texture::SOURCE_2D_TEXTURE, "---", "\t\tvec4 _tex_read = texture(TEXTURE , UV.xy);\n" },
		{ Texture::SOURCE_2D_TEXTURE, "-B-", "\t\tvec4 _tex_read = textureLod(TEXTURE, UV.xy, B);\n" },
		{ Texture::SOURCE_2D_NORMAL, "A--", "\t\tvec4 _tex_read = texture(NORMAL_TEXTURE, A.xy);\n" },
		{ Texture::SOURCE_DEPTH, "---", "\tX = 0.0;\n\tY = 1.0;\n" },
		{ Texture::SOURCE_PORT, "---", "\t\tvec4 _tex_read = vec4(0.0);\n" },
		{ Texture::SOURCE_PORT, "--C", "\t\tvec4 C_tex_read = texture(C, UV.xy);\n" },
	};
	for (const auto &[source, inputs, read] : CASES) {
		// One node goes through all the sources, so nothing of an earlier source may linger in its
		// code.
		node->set_source(source);
		EXPECT_TRUE(write_code(node, inputs, Shader::MODE_CANVAS_ITEM).find(read) >= 0) << read;
	}
	node->set_source(Texture::SOURCE_2D_TEXTURE);
	// The spatial mode, the default here, has no TEXTURE of its own, so the node writes constants
	// that still compile.
	EXPECT_EQ(write_code(node, "---"), "\tX = vec3(0.0);\n\tY = 1.0;\n");

	const Ref<VisualShaderNode> cube_map = make_node("VisualShaderNodeCubeMap");
	EXPECT_TRUE(write_code(cube_map, "-B-").find("textureLod(cube_frg_7 , vec3(UV, 0.0) , B );") > 0);
	cube_map->set("source", VisualShaderNodeCubeMap::SOURCE_PORT);
	// Without a sampler at its port the cube map reads zeros, and the outputs are still assigned.
	EXPECT_EQ(write_code(cube_map, "---"), "\t{\n\t\tvec4 _read = vec4(0.0);\n\t\tX = _read.rgb;\n\t\tY = _read.a;\n\t}\n");
	// With its first input left out the node falls back on triplanar_power_normal, while B is
	// handed on as the place.
	EXPECT_TRUE(write_code(make_node("VisualShaderNodeTextureUniformTriplanar"), "-B")
						.find("triplanar_texture( , triplanar_power_normal,B );") > 0);
}

TEST(VisualShaderNodes, ComparisonsKeepValuesOfTheirType) {
	Ref<VisualShaderNodeCompare> node(memnew(VisualShaderNodeCompare));
	// The array holds pairs of port and value: port 0 gets (1, 2, 3) and port 1 a zero vector.
	node->set_default_input_values({ 0, Vector3(1, 2, 3), 1, Vector3() });
	node->set_comparison_type(VisualShaderNodeCompare::CTYPE_VECTOR);
	// The values already are vectors, so changing to the vector type must keep them.
	EXPECT_EQ(node->get_input_port_default_value(0), Variant(Vector3(1, 2, 3)));
	node->set_comparison_type(VisualShaderNodeCompare::CTYPE_BOOLEAN);
	// Vectors don't fit a boolean comparison, so both ports fall back to false. The tolerance at
	// port 2 stays in the list.
	EXPECT_EQ(node->get_default_input_values(), (Array{ 0, false, 1, false, 2, 0.00001 }));
}

TEST(VisualShaderNodes, GroupsKeepTheirPortsInOrder) {
	Ref<VisualShaderNodeGroupBase> group(memnew(VisualShaderNodeGroupBase));
	group->add_input_port(group->get_free_input_port_id(), 1, "a2");
	// An id past the end puts the port at the end, so this one gets id 1 and not 7.
	group->add_input_port(7, 2, "b");
	// Adding at a taken id moves the ports from there on up by one, which makes "a2" port 1 and
	// "b" port 2.
	group->add_input_port(0, 0, "first");
	// A negative id is refused and leaves the list as it is.
	group->add_input_port(-1, 0, "nowhere");
	// Each port is written as id, type and name, closed by a semicolon.
	EXPECT_EQ(group->get_inputs(), "0,0,first;1,1,a2;2,2,b;");
	// The ports behind the removed one move down, so "b" is port 1 in the two calls that follow.
	group->remove_input_port(0);
	group->set_input_port_type(1, 3);
	group->set_input_port_name(1, "c");
	EXPECT_EQ(group->get_inputs(), "0,1,a2;1,3,c;");
	group->clear_input_ports();
	EXPECT_EQ(group->get_input_port_count(), 0);
	group->add_output_port(0, 0, "out");
	EXPECT_EQ(group->get_input_port_name(1), "c");

	const Silence silence;
	Reports reports;
	// Inputs and outputs share one set of names, so an input can't take the name of the output
	// "out".
	group->set_input_port_name(0, "out");
	EXPECT_TRUE(reports.has("set_input_port_name: Condition \"!is_valid_port_name(p_name)\" is true."));
	group->set_output_port_type(0, 5);
	EXPECT_TRUE(reports.has("Condition \"p_type < 0 || p_type >= PORT_TYPE_MAX\" is true."));
	group->remove_output_port(1);
	EXPECT_TRUE(reports.has("Condition \"!has_output_port(p_id)\" is true."));
	reports.take();
	group->add_input_port(1, 0, "x,y");
	EXPECT_TRUE(reports.has("Condition \"arr.size() != 3\" is true."));
	EXPECT_EQ(group->get_input_port_count(), 1);
	EXPECT_EQ(group->get_output_port_count(), 0);

	// As a file may have them.
	group->set_inputs("3,1,a;7,0,b;;8,0");
	EXPECT_TRUE(group->has_input_port(3) && group->has_input_port(7));
	EXPECT_EQ(group->get_input_port_count(), 2);
	// Ports are looked up by id and not by place in the list, so 0 finds nothing although there
	// are two ports.
	EXPECT_EQ(group->get_input_port_name(0), "");
	group->set_input_port_type(7, 4);
	// Only the entry of port 7 is changed. The incomplete one is written back as it was, while the
	// empty one is gone.
	EXPECT_EQ(group->get_inputs(), "3,1,a;7,4,b;8,0;");
}

TEST(VisualShaderNodes, ExpressionsNameTheirPorts) {
	Ref<VisualShaderNodeExpression> node(memnew(VisualShaderNodeExpression));
	node->add_input_port(0, 0, "a");
	node->add_output_port(0, 0, "b");
	// A port is replaced only where its name stands alone: alpha, a2 and v.a stay, and in a(a) the
	// outer name is a function, so only the inner one changes. Ports with a single sign between
	// them, as in a*a*a, must all be found.
	static constexpr struct {
		const char *expression;
		const char *code;
	} CASES[] = {
		{ "b = a;\nb += a.x;", "Y = A;\n\t\tY += A.x;" },
		{ "b = max(a,0.0);", "Y = max(A,0.0);" },
		{ "b=a<1.0?a:-a;", "Y=A<1.0?A:-A;" },
		{ "a*a*a", "A*A*A" },
		{ "b = alpha + a2 + v.a + a(a);", "Y = alpha + a2 + v.a + a(A);" },
		{ "", "" },
	};
	for (const auto &[expression, code] : CASES) {
		node->set_expression(expression);
		const String inputs[] = { "A" }, outputs[] = { "Y" };
		// The output is set to zero before the block, so it has a value even if the expression
		// never assigns it. Line breaks in the expression are indented to match the block.
		EXPECT_EQ(node->generate_code(Shader::MODE_SPATIAL, VisualShader::TYPE_VERTEX, 2, inputs, outputs, false),
				"\tY = 0.0;\n\t{\n\t\t" + String(code) + "\n\t}\n");
	}
}
