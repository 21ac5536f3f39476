/*
 * Builds the shading language text with which graph nodes sample 2D textures, cube maps and
 * texture uniforms. Where a node has a sampler of its own, the global text declares it, and the
 * code text reads it and splits the pixel into colour and alpha. Both have to arrive at the same
 * sampler name, through `unique_name_for_node` or through the name of the uniform. An empty string
 * among the input variables stands for a port with nothing connected, and the code then falls back
 * to a default. The nodes keep no generated text, so it follows from the fields at the time of the
 * call.
 */
#include "scene/shader_graph/visual_shader_node_textures.h"

#include "core/object/class_db.h"
#include "core/object/object_guard.h"

// The uniform that a node declares for a picture of its own.
static String unique_name_for_node(VisualShader::Type p_type, int p_id, const char *p_name) {
	// Indexed by `p_type`, so the entries have to stay in the order of `VisualShader::Type`.
	static constexpr const char *FUNCTIONS[VisualShader::TYPE_MAX] = { "vtx", "frg", "lgt" };
	// For "tex", node 5 and the function at index 1 this gives "tex_frg_5". The function belongs
	// in the name because each graph has its own ids, and the same id can occur in two of them.
	return String(p_name) + "_" + FUNCTIONS[p_type] + "_" + itos(p_id);
}

// `p_type` is the `TextureType` of either class.
static String declare_sampler(const char *p_sampler_type, const String &p_name, int p_type) {
	// Compares with the constants of one class only. This holds for cube maps because both enums
	// number colour as 1 and normal map as 2, and it would break if one of them were reordered.
	// Data gets no hint.
	const char *hint = p_type == VisualShaderNodeTexture::TYPE_COLOR ? " : hint_albedo"
			: p_type == VisualShaderNodeTexture::TYPE_NORMALMAP		 ? " : hint_normal"
																	 : "";
	// A colour texture named "tex_frg_5" becomes "uniform sampler2D tex_frg_5 : hint_albedo;".
	return "uniform " + String(p_sampler_type) + " " + p_name + hint + ";\n";
}

// A pixel of a 2D sampler, at the level of detail if there is one.
static String read_texture(const String &p_sampler, const String &p_uv, const String &p_lod) {
	// The swizzle is needed because the uv port carries a vector of three components, while a 2D
	// sampler takes two. It follows the whole of `p_uv`, or the built-in UV if that is empty.
	const String start = "(" + p_sampler + ", " + (p_uv.empty() ? "UV" : p_uv) + ".xy";
	// With the sampler "TEXTURE" and nothing else this gives "texture(TEXTURE, UV.xy)", and with a
	// level of "2.0" it gives "textureLod(TEXTURE, UV.xy, 2.0)".
	return p_lod.empty() ? "texture" + start + ")" : "textureLod" + start + ", " + p_lod + ")";
}

// Reads within a block, since the variable has the same name in every node. Both outputs were declared before.
static String read_in_block(const String &p_variable, const String &p_value, const String *p_output_vars) {
	// Output 0 has to be a three-component vector and output 1 a scalar. A declaration inside the
	// braces would end with them, which is why nodes that use this keep
	// `inline_output_declaration` false.
	return "\t{\n\t\tvec4 " + p_variable + " = " + p_value + ";\n\t\t" + p_output_vars[0] + " = " + p_variable + ".rgb;\n\t\t" +
			p_output_vars[1] + " = " + p_variable + ".a;\n\t}\n";
}

// VisualShaderNodeTexture

VisualShaderNode::PortType VisualShaderNodeTexture::get_input_port_type(int p_port) const {
	// Port 1, the level of detail, is the scalar that remains.
	return p_port == 0 ? PORT_TYPE_VECTOR : p_port == 2 ? PORT_TYPE_SAMPLER : PORT_TYPE_SCALAR;
}

String VisualShaderNodeTexture::get_input_port_name(int p_port) const {
	return p_port == 0 ? "uv" : p_port == 1 ? "lod" : p_port == 2 ? "sampler2D" : "";
}

VisualShaderNode::PortType VisualShaderNodeTexture::get_output_port_type(int p_port) const {
	// Depth is a single number, so the type of port 0 changes with the source. `generate_code` has
	// to assign a matching type in each of its branches.
	return p_port == 0 && source != SOURCE_DEPTH ? PORT_TYPE_VECTOR : PORT_TYPE_SCALAR;
}

String VisualShaderNodeTexture::get_output_port_name(int p_port) const {
	return p_port != 0 ? "alpha" : source == SOURCE_DEPTH ? "depth" : "rgb";
}

Vector<StringName> VisualShaderNodeTexture::get_inline_properties() const {
	// The texture and its type are used only for a sampler that the node declares itself, so the
	// other sources offer nothing but the choice of source.
	return source == SOURCE_TEXTURE ? Vector<StringName>{ "source", "texture", "texture_type" } : Vector<StringName>{ "source" };
}

Vector<VisualShader::DefaultTextureParam> VisualShaderNodeTexture::collect_default_texture_params(
		VisualShader::Type p_type, int p_id) const {
	// The name has to equal the one declared in `generate_global_per_instance`, or the texture
	// would not reach its uniform. The entry is returned whatever the source is.
	return { { unique_name_for_node(p_type, p_id, "tex"), texture } };
}

String VisualShaderNodeTexture::generate_global_per_instance(Shader::Mode, VisualShader::Type p_type, int p_id) const {
	// The other sources read a built-in sampler or one that comes in through a port, so they have
	// nothing to declare.
	return source == SOURCE_TEXTURE ? declare_sampler("sampler2D", unique_name_for_node(p_type, p_id, "tex"), texture_type) : String();
}

String VisualShaderNodeTexture::generate_code(Shader::Mode p_mode, VisualShader::Type p_type, int p_id, const String *p_input_vars,
		const String *p_output_vars, bool p_for_preview) const {
	// The third input is not a value but the name of a sampler, and only `SOURCE_PORT` looks at
	// it.
	const String &uv = p_input_vars[0], &lod = p_input_vars[1], &sampler = p_input_vars[2];
	const bool is_item_fragment = p_mode == Shader::MODE_CANVAS_ITEM && p_type == VisualShader::TYPE_FRAGMENT;
	const bool is_surface_fragment = p_mode == Shader::MODE_SPATIAL && p_type == VisualShader::TYPE_FRAGMENT;
	const bool is_plain = uv.empty() && lod.empty();
	switch (source) {
		case SOURCE_TEXTURE: {
			// The variable is named after the node, as in "tex_frg_5_read", so it needs no block
			// to keep it apart from those of other nodes. That leaves the outputs free to be
			// declared where they are assigned.
			const String name = unique_name_for_node(p_type, p_id, "tex"), pixel = name + "_read";
			return "\tvec4 " + pixel + " = " + read_texture(name, uv, lod) + ";\n\t" + p_output_vars[0] + " = " + pixel + ".rgb;\n\t" +
					p_output_vars[1] + " = " + pixel + ".a;\n";
		}
		case SOURCE_SCREEN:
			// The screen can be read only in the fragment function of surfaces and canvas items.
			// Elsewhere the break leads to the opaque black at the end.
			if (is_item_fragment || is_surface_fragment) {
				// A copy of the screen has levels of detail, of which the first is meant.
				const String place = p_for_preview ? String() : uv;
				// Since the level is never empty, `read_texture` always picks "textureLod" here.
				// The space after the number changes the text but not its meaning. In a preview
				// the connected uv is ignored and the plain UV is used.
				const String level = !lod.empty() ? lod : place.empty() ? "0.0 " : "0.0";
				return read_in_block("_tex_read", read_texture("SCREEN_TEXTURE", place, level), p_output_vars);
			}
			break;
		case SOURCE_2D_TEXTURE:
			if (is_item_fragment) {
				// The space after the name has no meaning in the shading language. With no inputs
				// the result is "texture(TEXTURE , UV.xy)".
				return read_in_block("_tex_read", read_texture(is_plain ? "TEXTURE " : "TEXTURE", uv, lod), p_output_vars);
			}
			break;
		case SOURCE_2D_NORMAL:
			if (is_item_fragment) {
				return read_in_block("_tex_read", read_texture("NORMAL_TEXTURE", uv, lod), p_output_vars);
			}
			break;
		case SOURCE_DEPTH:
			// A preview has no depth to show and takes the constant below, as do the other
			// functions and modes.
			if (is_surface_fragment && !p_for_preview) {
				return "\t{\n\t\tfloat _depth = " + read_texture("DEPTH_TEXTURE", uv, lod) + ".r;\n\t\t" + p_output_vars[0] +
						" = _depth;\n\t\t" + p_output_vars[1] + " = 1.0;\n\t}\n";
			}
			// Returns here instead of breaking, because the shared fallback assigns a vec3 and
			// output 0 is a scalar for this source.
			return "\t" + p_output_vars[0] + " = 0.0;\n\t" + p_output_vars[1] + " = 1.0;\n";
		case SOURCE_PORT:
			// A sampler called "albedo" gives the variable "albedo_tex_read". Without a sampler
			// all four components are zero, so alpha is 0 here, while the fallback below gives 1.
			return read_in_block(sampler + "_tex_read", sampler.empty() ? "vec4(0.0)" : read_texture(sampler, uv, lod), p_output_vars);
	}
	// Reached when the function or the mode lacks the sampler that was asked for. The outputs
	// still get values, so nodes further on can use them.
	return "\t" + p_output_vars[0] + " = vec3(0.0);\n\t" + p_output_vars[1] + " = 1.0;\n";
}

void VisualShaderNodeTexture::set_source(Source p_source) {
	source = p_source;
	if (source >= SOURCE_TEXTURE && source <= SOURCE_PORT) {
		// Only the code for the node's own texture assigns its outputs outside of a block. The
		// flag is updated before the signals, so that a listener who generates code at once finds
		// it in step with the source.
		inline_output_declaration = source == SOURCE_TEXTURE;
	}
	// A listener of the first signal may free this node, so the guard is asked before the second
	// one touches it.
	const ObjectGuard guard(this);
	emit_changed();
	if (guard) {
		emit_signal("editor_refresh_request");
	}
}

void VisualShaderNodeTexture::set_texture(const Ref<Texture> &p_texture) {
	// Neither ports nor inline properties depend on the texture, so this needs no
	// "editor_refresh_request" as `set_source` does.
	texture = p_texture;
	emit_changed();
}

void VisualShaderNodeTexture::set_texture_type(TextureType p_type) {
	texture_type = p_type;
	emit_changed();
}

void VisualShaderNodeTexture::_bind_methods() {
	ClassDB::bind_method({ "set_source", "value" }, &VisualShaderNodeTexture::set_source);
	ClassDB::bind_method({ "get_source" }, &VisualShaderNodeTexture::get_source);
	ClassDB::bind_method({ "set_texture", "value" }, &VisualShaderNodeTexture::set_texture);
	ClassDB::bind_method({ "get_texture" }, &VisualShaderNodeTexture::get_texture);
	ClassDB::bind_method({ "set_texture_type", "value" }, &VisualShaderNodeTexture::set_texture_type);
	ClassDB::bind_method({ "get_texture_type" }, &VisualShaderNodeTexture::get_texture_type);

	// The labels are matched to the enum by position: `SOURCE_DEPTH` is 4 and "Depth" is the fifth
	// label. A new source has to be added at the same place in both.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "source", PROPERTY_HINT_ENUM, "Texture,Screen,Texture2D,NormalMap2D,Depth,SamplerPort"),
			"set_source", "get_source");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "texture", PROPERTY_HINT_RESOURCE_TYPE, "Texture"), "set_texture", "get_texture");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "texture_type", PROPERTY_HINT_ENUM, "Data,Color,Normalmap"), "set_texture_type", "get_texture_type");

	BIND_ENUM_CONSTANT(SOURCE_TEXTURE);
	BIND_ENUM_CONSTANT(SOURCE_SCREEN);
	BIND_ENUM_CONSTANT(SOURCE_2D_TEXTURE);
	BIND_ENUM_CONSTANT(SOURCE_2D_NORMAL);
	BIND_ENUM_CONSTANT(SOURCE_DEPTH);
	BIND_ENUM_CONSTANT(SOURCE_PORT);
	BIND_ENUM_CONSTANT(TYPE_DATA);
	BIND_ENUM_CONSTANT(TYPE_COLOR);
	BIND_ENUM_CONSTANT(TYPE_NORMALMAP);
}

// VisualShaderNodeCubeMap

VisualShaderNode::PortType VisualShaderNodeCubeMap::get_input_port_type(int p_port) const {
	// Here uv is a direction, so all three components count.
	return p_port == 0 ? PORT_TYPE_VECTOR : p_port == 2 ? PORT_TYPE_SAMPLER : PORT_TYPE_SCALAR;
}

String VisualShaderNodeCubeMap::get_input_port_name(int p_port) const {
	return p_port == 0 ? "uv" : p_port == 1 ? "lod" : p_port == 2 ? "samplerCube" : "";
}

Vector<StringName> VisualShaderNodeCubeMap::get_inline_properties() const {
	return source == SOURCE_TEXTURE ? Vector<StringName>{ "source", "cube_map", "texture_type" } : Vector<StringName>{ "source" };
}

Vector<VisualShader::DefaultTextureParam> VisualShaderNodeCubeMap::collect_default_texture_params(
		VisualShader::Type p_type, int p_id) const {
	// The prefix "cube" has to be the same here, in the declaration and in `generate_code`.
	return { { unique_name_for_node(p_type, p_id, "cube"), cube_map } };
}

String VisualShaderNodeCubeMap::generate_global_per_instance(Shader::Mode, VisualShader::Type p_type, int p_id) const {
	// With the source set to the port, the sampler is declared by the node that it comes from.
	return source == SOURCE_TEXTURE ? declare_sampler("samplerCube", unique_name_for_node(p_type, p_id, "cube"), texture_type) : String();
}

String VisualShaderNodeCubeMap::generate_code(
		Shader::Mode, VisualShader::Type p_type, int p_id, const String *p_input_vars, const String *p_output_vars, bool) const {
	// A value outside of the enum yields no code at all.
	if (source != SOURCE_TEXTURE && source != SOURCE_PORT) {
		return String();
	}
	// Either the node's own uniform or the name that arrives through the sampler port, which is
	// empty if nothing is connected.
	const String id = source == SOURCE_TEXTURE ? unique_name_for_node(p_type, p_id, "cube") : p_input_vars[2];
	const String &uv = p_input_vars[0], &lod = p_input_vars[1];
	// Stays in place when there is no sampler to read, so both outputs become zero.
	String value = "vec4(0.0)";
	// UV has two components and a cube map needs three, so z is filled with 0. Node 3 in the
	// fragment function gives "texture(cube_frg_3 , vec3(UV, 0.0))". The spaces before the commas
	// carry no meaning.
	if (!id.empty() && uv.empty()) {
		value = lod.empty() ? "texture(" + id + " , vec3(UV, 0.0))" : "textureLod(" + id + " , vec3(UV, 0.0) , " + lod + " )";
	} else if (!id.empty()) {
		// Unlike in `read_texture`, the uv gets no swizzle, which would cut off the third
		// component.
		value = lod.empty() ? "texture(" + id + ", " + uv + ")" : "textureLod(" + id + ", " + uv + ", " + lod + ")";
	}
	return read_in_block(id + "_read", value, p_output_vars);
}

void VisualShaderNodeCubeMap::set_source(Source p_source) {
	source = p_source;
	// Guards against a listener that frees the node, as in the 2D node. The output flag needs no
	// update, since every source is read within a block.
	const ObjectGuard guard(this);
	emit_changed();
	if (guard) {
		emit_signal("editor_refresh_request");
	}
}

void VisualShaderNodeCubeMap::set_cube_map(const Ref<CubeMap> &p_cube_map) {
	cube_map = p_cube_map;
	emit_changed();
}

void VisualShaderNodeCubeMap::set_texture_type(TextureType p_type) {
	texture_type = p_type;
	emit_changed();
}

void VisualShaderNodeCubeMap::_bind_methods() {
	ClassDB::bind_method({ "set_source", "value" }, &VisualShaderNodeCubeMap::set_source);
	ClassDB::bind_method({ "get_source" }, &VisualShaderNodeCubeMap::get_source);
	ClassDB::bind_method({ "set_cube_map", "value" }, &VisualShaderNodeCubeMap::set_cube_map);
	ClassDB::bind_method({ "get_cube_map" }, &VisualShaderNodeCubeMap::get_cube_map);
	ClassDB::bind_method({ "set_texture_type", "value" }, &VisualShaderNodeCubeMap::set_texture_type);
	ClassDB::bind_method({ "get_texture_type" }, &VisualShaderNodeCubeMap::get_texture_type);

	// The labels follow the order of this class's own `Source`, where the port is 1 and not 5.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "source", PROPERTY_HINT_ENUM, "Texture,SamplerPort"), "set_source", "get_source");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "cube_map", PROPERTY_HINT_RESOURCE_TYPE, "CubeMap"), "set_cube_map", "get_cube_map");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "texture_type", PROPERTY_HINT_ENUM, "Data,Color,Normalmap"), "set_texture_type", "get_texture_type");

	BIND_ENUM_CONSTANT(SOURCE_TEXTURE);
	BIND_ENUM_CONSTANT(SOURCE_PORT);
	BIND_ENUM_CONSTANT(TYPE_DATA);
	BIND_ENUM_CONSTANT(TYPE_COLOR);
	BIND_ENUM_CONSTANT(TYPE_NORMALMAP);
}

// VisualShaderNodeTextureUniform

VisualShaderNode::PortType VisualShaderNodeTextureUniform::get_output_port_type(int p_port) const {
	// Port 2 hands on the sampler. `generate_code` assigns only ports 0 and 1.
	return p_port == 0 ? PORT_TYPE_VECTOR : p_port == 2 ? PORT_TYPE_SAMPLER : PORT_TYPE_SCALAR;
}

String VisualShaderNodeTextureUniform::get_output_port_name(int p_port) const {
	return p_port == 0 ? "rgb" : p_port == 1 ? "alpha" : p_port == 2 ? "sampler2D" : "";
}

String VisualShaderNodeTextureUniform::get_declaration(const char *p_sampler_type) const {
	// The default colour matters for data and colour only. Normal maps and anisotropy maps have
	// one fixed hint each.
	const bool is_black = color_default == COLOR_DEFAULT_BLACK;
	const char *hint = "";
	switch (texture_type) {
		case TYPE_DATA: hint = is_black ? " : hint_black" : ""; break;
		case TYPE_COLOR: hint = is_black ? " : hint_black_albedo" : " : hint_albedo"; break;
		case TYPE_NORMALMAP: hint = " : hint_normal"; break;
		case TYPE_ANISO: hint = " : hint_aniso"; break;
	}
	// A colour texture with the black default and the name "skin" becomes "uniform sampler2D skin
	// : hint_black_albedo;".
	return "uniform " + String(p_sampler_type) + " " + get_uniform_name() + hint + ";\n";
}

String VisualShaderNodeTextureUniform::generate_code(
		Shader::Mode, VisualShader::Type, int, const String *p_input_vars, const String *p_output_vars, bool) const {
	// The sampler goes by the uniform's name and not by the node's id, so this must be the name
	// that `get_declaration` writes.
	return read_in_block("n_tex_read", read_texture(get_uniform_name(), p_input_vars[0], p_input_vars[1]), p_output_vars);
}

void VisualShaderNodeTextureUniform::set_texture_type(TextureType p_type) {
	texture_type = p_type;
	emit_changed();
}

void VisualShaderNodeTextureUniform::set_color_default(ColorDefault p_default) {
	color_default = p_default;
	emit_changed();
}

void VisualShaderNodeTextureUniform::_bind_methods() {
	ClassDB::bind_method({ "set_texture_type", "type" }, &VisualShaderNodeTextureUniform::set_texture_type);
	ClassDB::bind_method({ "get_texture_type" }, &VisualShaderNodeTextureUniform::get_texture_type);
	ClassDB::bind_method({ "set_color_default", "type" }, &VisualShaderNodeTextureUniform::set_color_default);
	ClassDB::bind_method({ "get_color_default" }, &VisualShaderNodeTextureUniform::get_color_default);

	// Both lists of labels are matched by position to the enums of this class, whose `TextureType`
	// has one entry more than those of the other nodes.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "texture_type", PROPERTY_HINT_ENUM, "Data,Color,Normalmap,Aniso"), "set_texture_type",
			"get_texture_type");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "color_default", PROPERTY_HINT_ENUM, "White Default,Black Default"), "set_color_default",
			"get_color_default");

	BIND_ENUM_CONSTANT(TYPE_DATA);
	BIND_ENUM_CONSTANT(TYPE_COLOR);
	BIND_ENUM_CONSTANT(TYPE_NORMALMAP);
	BIND_ENUM_CONSTANT(TYPE_ANISO);
	BIND_ENUM_CONSTANT(COLOR_DEFAULT_WHITE);
	BIND_ENUM_CONSTANT(COLOR_DEFAULT_BLACK);
}

// VisualShaderNodeTextureUniformTriplanar

String VisualShaderNodeTextureUniformTriplanar::generate_global_per_node(Shader::Mode, VisualShader::Type, int) const {
	// The names in this text are fixed, so it may stand in a shader only once, and all triplanar
	// nodes share the scale, offset and sharpness. Each plane is weighted by the axis that it
	// faces: xy by z, xz by y, and zy, mirrored along z, by x. The two varyings carry the defaults
	// for weights and position from the vertex function to the others.
	return "// TRIPLANAR FUNCTION GLOBAL CODE\n"
		   "\tvec4 triplanar_texture(sampler2D p_sampler, vec3 p_weights, vec3 p_triplanar_pos) {\n"
		   "\t\tvec4 samp = vec4(0.0);\n"
		   "\t\tsamp += texture(p_sampler, p_triplanar_pos.xy) * p_weights.z;\n"
		   "\t\tsamp += texture(p_sampler, p_triplanar_pos.xz) * p_weights.y;\n"
		   "\t\tsamp += texture(p_sampler, p_triplanar_pos.zy * vec2(-1.0, 1.0)) * p_weights.x;\n"
		   "\t\treturn samp;\n"
		   "\t}\n"
		   "\n"
		   "\tuniform vec3 triplanar_scale = vec3(1.0, 1.0, 1.0);\n"
		   "\tuniform vec3 triplanar_offset;\n"
		   "\tuniform float triplanar_sharpness = 0.5;\n"
		   "\n"
		   "\tvarying vec3 triplanar_power_normal;\n"
		   "\tvarying vec3 triplanar_pos;\n";
}

String VisualShaderNodeTextureUniformTriplanar::generate_function_epilogue(Shader::Mode, VisualShader::Type p_type, int) const {
	// The varyings are computed per vertex, so the other functions have nothing to add.
	if (p_type != VisualShader::TYPE_VERTEX) {
		return String();
	}
	// The division by the sum makes the weights add up to 1, so blending keeps the brightness.
	// With a sharpness of 0.5 the normal (0.6, 0.8, 0) becomes about (0.77, 0.89, 0) and then
	// (0.46, 0.54, 0). The flip of y comes last and therefore covers the offset too: a y of 2 with
	// scale 1 and offset 0.5 ends as -2.5.
	return "\t// TRIPLANAR FUNCTION VERTEX CODE\n"
		   "\t\ttriplanar_power_normal = pow(abs(NORMAL), vec3(triplanar_sharpness));\n"
		   "\t\ttriplanar_power_normal /= dot(triplanar_power_normal, vec3(1.0));\n"
		   "\t\ttriplanar_pos = VERTEX * triplanar_scale + triplanar_offset;\n"
		   "\t\ttriplanar_pos *= vec3(1.0, -1.0, 1.0);\n";
}

String VisualShaderNodeTextureUniformTriplanar::generate_code(
		Shader::Mode, VisualShader::Type, int, const String *p_input_vars, const String *p_output_vars, bool) const {
	// The two inputs replace the uv and lod of the base class, so this node has no choice of
	// level.
	const String &weights = p_input_vars[0], &pos = p_input_vars[1];
	// Only the spacing differs. With nothing connected, the call reads "triplanar_texture( skin,
	// triplanar_power_normal, triplanar_pos )" for a uniform named "skin".
	const char *comma = weights.empty() && !pos.empty() ? "," : ", ";
	return read_in_block("n_tex_read",
			"triplanar_texture( " + get_uniform_name() + ", " + (weights.empty() ? "triplanar_power_normal" : weights) + comma +
					(pos.empty() ? "triplanar_pos" : pos) + " )",
			p_output_vars);
}
