/*
 * Turns the graphs of a visual shader into shader text and passes that to the inherited
 * `_send_code`. `_update_shader` decides whether there is work, `_write_code` gathers the header,
 * uniforms and global expressions, and a `VisualShaderCode` then walks each graph from its output
 * node back to the sources and appends the code of the nodes it meets. Global, per-kind and
 * per-function text goes into separate builders, which are joined at the end. Scripts can change
 * or free the shader midway, so the result is stored only if the guard and `update_count` still
 * agree.
 */
#include "core/base/patient_lock.h"
#include "core/object/object_guard.h"
#include "core/text/string_builder.h"
#include "scene/shader_graph/visual_shader_node_custom.h"
#include "scene/shader_graph/visual_shader_node_expression.h"
#include "scene/shader_graph/visual_shader_node_uniform.h"
#include "servers/visual/shader_language/shader_types.h"

using PortType = VisualShaderNode::PortType;

// How variables of a port's type are declared; nothing for samplers.
static const char *get_type_word(PortType p_type) {
	// The order follows `PortType`, whose value is the index. The blank at the end lets a variable
	// name be appended directly.
	static constexpr const char *WORDS[] = { "float ", "vec3 ", "bool ", "mat4 " };
	return p_type >= 0 && p_type < VisualShaderNode::PORT_TYPE_SAMPLER ? WORDS[p_type] : "";
}

// The node that assigns an output and those that read it both get the name here, so that they
// agree: port 1 of node 5 is `n_out5p1`.
static String output_variable(int p_node, int p_port) { return "n_out" + itos(p_node) + "p" + itos(p_port); }

// An expression of the input's type; nothing when there is no way from one type to the other.
static String convert_value(const String &p_value, PortType p_from, PortType p_to) {
	if (p_from == p_to) {
		return p_value;
	}
	const bool is_from_vector = p_from == VisualShaderNode::PORT_TYPE_VECTOR,
			   is_from_boolean = p_from == VisualShaderNode::PORT_TYPE_BOOLEAN;
	if (!is_from_vector && !is_from_boolean && p_from != VisualShaderNode::PORT_TYPE_SCALAR) {
		return String();
	}
	// A vector becomes a scalar as the mean of its components, so (0.3, 0.6, 0.9) gives about 0.6,
	// and a boolean that is true if none of them is zero. A scalar is true above zero, hence -1.0
	// is false. `VisualShaderNode::as_operand` looks for the ending ` ? true : false`, so the two
	// must change together.
	switch (p_to) {
		case VisualShaderNode::PORT_TYPE_SCALAR:
			return is_from_vector ? "dot(" + p_value + ", vec3(0.333333, 0.333333, 0.333333))" : "(" + p_value + " ? 1.0 : 0.0)";
		case VisualShaderNode::PORT_TYPE_VECTOR: return is_from_boolean ? "vec3(" + p_value + " ? 1.0 : 0.0)" : "vec3(" + p_value + ")";
		case VisualShaderNode::PORT_TYPE_BOOLEAN: return is_from_vector ? "all(bvec3(" + p_value + "))" : p_value + " > 0.0 ? true : false";
		default: return String();
	}
}

// What a connected sampler port stands for.
static String get_sampler_name(const Ref<VisualShaderNode> &p_node) {
	// Asked by name, so the class of the node doesn't matter: an input node answers with a
	// built-in such as `SCREEN_TEXTURE`, a uniform with its own name.
	for (const char *method : { "get_input_real_name", "get_uniform_name" }) {
		if (p_node->has_method(method)) {
			return p_node->call(method);
		}
	}
	return String();
}

// "float n_in5p0 = 0.50000;", by the type of the value; nothing for a type that ports don't have.
static String declare_default_value(const String &p_variable, const Variant &p_value) {
	switch (p_value.get_type()) {
		case Variant::INT:
		case Variant::REAL: return "\tfloat " + p_variable + " = " + vformat("%.5f", float(p_value)) + ";\n";
		case Variant::BOOL: return "\tbool " + p_variable + " = " + (p_value ? "true" : "false") + ";\n";
		case Variant::VECTOR3: {
			const Vector3 vector = p_value;
			return "\tvec3 " + p_variable + " = " + vformat("vec3(%.5f, %.5f, %.5f);\n", vector.x, vector.y, vector.z);
		}
		case Variant::TRANSFORM: {
			// `mat4` takes columns. The three axes end in 0.0 and the origin in 1.0, which makes
			// the matrix an affine transform.
			const Transform transform = p_value;
			String columns;
			for (int i = 0; i < 3; ++i) {
				const Vector3 axis = transform.basis.get_axis(i);
				columns += vformat("vec4(%.5f, %.5f, %.5f, 0.0), ", axis.x, axis.y, axis.z);
			}
			const Vector3 &origin = transform.origin;
			return "\tmat4 " + p_variable + " = mat4(" + columns + vformat("vec4(%.5f, %.5f, %.5f, 1.0));\n", origin.x, origin.y, origin.z);
		}
		default: return String();
	}
}

// The code of one shader while it is written. Works on copies of the graphs: nodes with scripts may change the shader meanwhile.
struct VisualShaderCode {
	using Connection = VisualShader::Connection;
	// By the node and the port that it enters.
	using ConnectionKey = std::pair<int, int>;

	const Shader::Mode mode;
	StringBuilder global_code;
	StringBuilder class_code;
	StringBuilder function_code[VisualShader::TYPE_MAX];
	// Kept apart from `function_code`, as a node in one function may add to the end of another.
	StringBuilder epilogues[VisualShader::TYPE_MAX];
	Vector<VisualShader::DefaultTextureParam> default_textures;
	// What has its common code written: classes by name, kinds of nodes that a script defines by that.
	Set<StringName> classes;
	Set<ObjectID> scripts;

	explicit VisualShaderCode(Shader::Mode p_mode) : mode(p_mode) {}

	Error write_function(VisualShader::Type p_type, const VisualShader::TypeGraph &p_graph);

private:
	static Error _sort_nodes(const VisualShader::TypeGraph &p_graph, const Map<ConnectionKey, Connection> &p_sources, Vector<int> &r_order);
	bool _is_first_of_kind(const VisualShaderNode &p_node);
	void append_node_code(
			VisualShader::Type p_type, const VisualShader::TypeGraph &p_graph, const Map<ConnectionKey, Connection> &p_sources, int p_id);
};

Error VisualShaderCode::write_function(VisualShader::Type p_type, const VisualShader::TypeGraph &p_graph) {
	Map<ConnectionKey, Connection> sources;
	for (const Connection &connection : p_graph.connections) {
		// A later connection into the same port overwrites the earlier one, so the order of the
		// list decides.
		sources[{ connection.to_node, connection.to_port }] = connection;
	}
	Vector<int> order;
	const Error err = _sort_nodes(p_graph, sources, order);
	for (const int id : order) {
		append_node_code(p_type, p_graph, sources, id);
	}
	return err;
}

// What the output node needs, each node behind its sources. Without recursion: a chain may be as long as a file makes it.
Error VisualShaderCode::_sort_nodes(
		const VisualShader::TypeGraph &p_graph, const Map<ConnectionKey, Connection> &p_sources, Vector<int> &r_order) {
	struct Step {
		int node;
		int port_count;
		int port = 0;
	};
	List<Step> path;
	// Whether the node is in the order already, and not just on the path.
	HashMap<int, bool> is_done;
	const auto enter = [&](int p_node) {
		is_done[p_node] = false;
		path.push_back({ p_node, p_graph.nodes[p_node].node->get_input_port_count() });
	};
	enter(VisualShader::NODE_ID_OUTPUT);
	while (!path.empty()) {
		Step &step = path.back()->get();
		if (step.port == step.port_count) {
			is_done[step.node] = true;
			r_order.push_back(step.node);
			path.pop_back();
			continue;
		}
		// `port` moves on before the source is entered, so the node continues with its next input
		// once the source is done. With node 3 feeding 2 and 2 feeding the output, the order
		// becomes 3, 2, 0.
		const auto *source = p_sources.find({ step.node, step.port++ });
		if (!source) {
			continue;
		}
		const bool *state = is_done.getptr(source->value().from_node);
		// No entry means not visited yet. True means already in the order, as with a node that
		// feeds two others, and needs nothing more. False means that the source is itself waiting
		// for this node, which is a ring.
		if (!state) {
			enter(source->value().from_node);
		} else if (!*state) {
			r_order.clear();
			return ERR_CYCLIC_LINK;
		}
	}
	return OK;
}

// Custom nodes can share a class, so they are told apart by script; one without a script falls
// back on its class name. Asking also registers the kind, so a second call for the same node
// returns false.
bool VisualShaderCode::_is_first_of_kind(const VisualShaderNode &p_node) {
	const Ref<Reference> script = Object::cast_to<VisualShaderNodeCustom>(&p_node) ? Ref<Reference>(p_node.get_script()) : Ref<Reference>();
	if (script.is_valid()) {
		const bool is_first = !scripts.has(script->get_instance_id());
		scripts.insert(script->get_instance_id());
		return is_first;
	}
	const bool is_first = !classes.has(p_node.get_class());
	classes.insert(p_node.get_class());
	return is_first;
}

void VisualShaderCode::append_node_code(
		VisualShader::Type p_type, const VisualShader::TypeGraph &p_graph, const Map<ConnectionKey, Connection> &p_sources, int p_id) {
	const Ref<VisualShaderNode> node = p_graph.nodes[p_id].node;
	for (const VisualShader::DefaultTextureParam &param : node->collect_default_texture_params(p_type, p_id)) {
		default_textures.push_back(param);
	}
	// A uniform that a reference names was already declared by `_write_code`. Adding it here as
	// well would declare it twice.
	const VisualShaderNodeUniform *uniform = Object::cast_to<VisualShaderNodeUniform>(node.ptr());
	if (!uniform || !uniform->declaration_emitted) {
		global_code.append_string(node->generate_global_per_instance(mode, p_type, p_id));
	}
	// A kind counts as new once in the whole shader, so its epilogues for all three functions are
	// fetched now, whichever function is being written.
	if (_is_first_of_kind(*node.ptr())) {
		class_code.append_string(node->generate_global_per_node(mode, p_type, p_id));
		for (int i = 0; i < VisualShader::TYPE_MAX; ++i) {
			epilogues[i].append_string(node->generate_function_epilogue(mode, VisualShader::Type(i), p_id));
		}
	}
	if (!node->produces_code()) {
		return;
	}

	StringBuilder &code = function_code[p_type];
	code.append_string("// " + node->get_caption() + ":" + itos(p_id) + "\n");
	Vector<String> inputs, outputs;
	// An entry stays empty if the input has neither connection nor default value, or if a forced
	// connection joins types that don't convert.
	for (int i = 0; i < node->get_input_port_count(); ++i) {
		String input;
		if (const auto *source = p_sources.find({ p_id, i })) {
			const Connection &connection = source->value();
			const Ref<VisualShaderNode> from = p_graph.nodes[connection.from_node].node;
			const PortType from_type = from->get_output_port_type(connection.from_port), type = node->get_input_port_type(i);
			const bool is_sampler = from_type == VisualShaderNode::PORT_TYPE_SAMPLER && type == from_type;
			input = is_sampler ? get_sampler_name(from)
							   : convert_value(output_variable(connection.from_node, connection.from_port), from_type, type);
		} else if (node->writes_default_input_variable(i)) {
			const String variable = "n_in" + itos(p_id) + "p" + itos(i);
			const String declaration = declare_default_value(variable, node->get_input_port_default_value(i));
			if (!declaration.empty()) {
				code.append_string(declaration);
				input = variable;
			}
		}
		inputs.push_back(input);
	}
	for (int i = 0; i < node->get_output_port_count(); ++i) {
		const String variable = output_variable(p_id, i), type_word = get_type_word(node->get_output_port_type(i));
		// Inline, the node's first assignment doubles as the declaration. Otherwise the variable
		// is declared ahead, so the node can assign it inside a block and later nodes can still
		// read it.
		if (node->inline_output_declaration) {
			outputs.push_back(type_word.empty() ? String() : type_word + variable);
			continue;
		}
		if (!type_word.empty()) {
			code.append_string("\t" + type_word + variable + ";\n");
		}
		outputs.push_back(variable);
	}
	code.append_string(node->generate_code(mode, p_type, p_id, inputs.ptr(), outputs.ptr(), false));
	code.append_cstring("\n");
}

// One of each group that was chosen from, then the flags. A surface always names how it shines.
String VisualShader::_get_render_modes() const {
	const Vector<StringName> &names = ShaderTypes::get_singleton()->get_modes(VisualServer::ShaderMode(shader_mode));
	Vector<String> modes;
	// `blend` is a prefix in two modes, so the group's mode is compared as well. A group without a
	// choice is left out, except for `specular`, where the first name is written.
	for (const RenderModeGroup &group : render_mode_groups) {
		const int *choice = mode_choices.getptr(group.prefix);
		if (group.mode != shader_mode || (!choice && strcmp(group.prefix, "specular") != 0)) {
			continue;
		}
		// Counts down over the names with this prefix: with 2, two are passed over and the third
		// is taken. A number beyond the last one adds nothing.
		int number = choice ? *choice : 0;
		for (const String name : names) {
			if (name.begins_with(group.prefix) && number-- == 0) {
				modes.push_back(name);
				break;
			}
		}
	}
	// Walking the list of the mode instead of the set gives a fixed order and drops flags that
	// this mode doesn't have.
	for (const StringName &name : names) {
		if (mode_flags.has(name)) {
			modes.push_back(name);
		}
	}
	return String(", ").join(modes);
}

void VisualShader::_update_shader() const {
	if (code_state == CODE_CURRENT || !VisualServer::get_singleton()) {
		return;
	}
	VisualShader *self = const_cast<VisualShader *>(this);
	const ObjectGuard guard(self);
	uint32_t update = 0;
	int change_count = 0;
	Error err = OK;
	{
		// Not the shader's own, which may go while scripts write code.
		static const Mutex first_use;
		const PatientLock lock(first_use);
		if (code_state != CODE_STALE) {
			// Made meanwhile, or under way on this very thread.
			return;
		}
		// Set before nodes are asked. If the state is changed while they write, the exchange below
		// finds another value and leaves it, so that change isn't covered up.
		code_state = CODE_UNDER_WAY;
		update = ++update_count;
		err = self->_write_code(guard, update, change_count);
		if (guard) {
			CodeState old_state = CODE_UNDER_WAY;
			code_state.compare_exchange_strong(old_state, CODE_CURRENT);
		}
	}
	FAIL_IF(err != OK, "The connections of the visual shader form a ring.");
	// Listeners are told after the lock is released. They may free the shader or start another
	// update, so both are checked before each signal, the guard first because `update_count` is a
	// member. A newer update does its own telling.
	for (; change_count > 0 && guard && update_count == update; --change_count) {
		self->emit_changed();
	}
}

Error VisualShader::_write_code(const ObjectGuard &p_guard, uint32_t p_update, int &r_change_count) {
	static constexpr const char *MODE_WORDS[MODE_MAX] = { "spatial", "canvas_item", "particles" };
	VisualShaderCode code(shader_mode);
	code.global_code.append_string("shader_type " + String(MODE_WORDS[shader_mode]) + ";\n");
	const String render_modes = _get_render_modes();
	if (!render_modes.empty()) {
		code.global_code.append_string("render_mode " + render_modes + ";\n\n");
	}

	// What counts without being connected.
	StringBuilder global_expressions;
	int expression_count = 0;
	// Collected over all graphs before a uniform is looked at, as a reference may stand in another
	// function than its uniform.
	Set<String> referenced_uniforms;
	for (int i = 0; i < TYPE_MAX; ++i) {
		for (const auto &[id, node] : graphs[i].nodes) {
			if (const auto *expression = Object::cast_to<VisualShaderNodeGlobalExpression>(node.node.ptr())) {
				const String text = "// " + expression->get_caption() + ":" + itos(expression_count++) + "\n" +
						expression->generate_global_per_instance(shader_mode, Type(i), NODE_ID_INVALID);
				global_expressions.append_string(text.replace("\n", "\n\t") + "\n");
			} else if (const auto *reference = Object::cast_to<VisualShaderNodeUniformRef>(node.node.ptr())) {
				referenced_uniforms.insert(reference->get_uniform_name());
			}
		}
	}
	for (int i = 0; i < TYPE_MAX; ++i) {
		for (const auto &[id, node] : graphs[i].nodes) {
			if (const auto *uniform = Object::cast_to<VisualShaderNodeUniform>(node.node.ptr())) {
				// Set on every update, so that a reference removed since then leaves no old mark.
				uniform->declaration_emitted = referenced_uniforms.has(uniform->get_uniform_name());
				if (uniform->declaration_emitted) {
					code.global_code.append_string(uniform->generate_global_per_instance(shader_mode, Type(i), NODE_ID_INVALID));
				}
			}
		}
	}

	// From here on, scripts are asked: this shader may change or go.
	const TypeGraph copies[TYPE_MAX] = { graphs[TYPE_VERTEX], graphs[TYPE_FRAGMENT], graphs[TYPE_LIGHT] };
	for (int i = 0; i < TYPE_MAX; ++i) {
		const Error err = code.write_function(Type(i), copies[i]);
		// Nothing has been sent yet, so the previous code stays in use.
		if (err != OK) {
			return err;
		}
	}
	StringBuilder text;
	text.append_string(code.global_code.build()).append_cstring("\n\n").append_string(code.class_code.build());
	text.append_string(global_expressions.build());
	for (int i = 0; i < TYPE_MAX; ++i) {
		text.append_string("\nvoid " + String(type_names[i]) + "() {\n").append_string(code.function_code[i].build());
		text.append_string(code.epilogues[i].build()).append_cstring("}\n");
	}
	// A dead guard ends the test before the member is read. If a newer update has run, this older
	// text is dropped.
	if (!p_guard || update_count != p_update) {
		return OK;
	}
	const String new_code = text.build();
	// Adds one to the number of signals: two textures and a new text make 1 + 2 + 1 = 4, an
	// unchanged text without textures makes 1.
	const bool is_changed = new_code != last_code;
	last_code = new_code;
	_send_code(new_code);
	for (const DefaultTextureParam &param : code.default_textures) {
		_send_default_texture(param.name, param.texture);
	}
	// Each of them is a change, and so is the whole.
	r_change_count = 1 + int(code.default_textures.size()) + is_changed;
	return OK;
}
