// Nodes that read pictures, and uniforms that are pictures. A sampler is passed between ports by its name.
#pragma once

#include "scene/shader_graph/visual_shader_node_uniform.h"
#include "scene/textures/cube_map.h"
#include "scene/textures/texture.h"

// Reads a 2D sampler that `source` selects: a texture of the node's own, a built-in of the shader,
// or a sampler from port 2. The source also decides the type and name of output 0, the inline
// properties, and whether a uniform is declared.
class VisualShaderNodeTexture : public VisualShaderNode {
	OBJECT_CLASS(VisualShaderNodeTexture, VisualShaderNode);

public:
	// The numbers are the values of the "source" property, and the labels in `_bind_methods`
	// follow the same order.
	enum Source : int {
		SOURCE_TEXTURE,
		SOURCE_SCREEN,
		SOURCE_2D_TEXTURE,
		SOURCE_2D_NORMAL,
		SOURCE_DEPTH,
		// Has to stay last, since `set_source` takes it for the upper end of the range.
		SOURCE_PORT,
	};
	// Has to be numbered like the enum of `VisualShaderNodeCubeMap`, because one helper turns both
	// into hints.
	enum TextureType : int {
		TYPE_DATA,
		TYPE_COLOR,
		TYPE_NORMALMAP,
	};

private:
	// May be null. It is handed out as the default of the uniform and does not affect the
	// generated text.
	Ref<Texture> texture;
	// Change it through `set_source`, which keeps `inline_output_declaration` in step.
	Source source = SOURCE_TEXTURE;
	// Becomes the hint of the node's own uniform and has no effect with other sources.
	TextureType texture_type = TYPE_DATA;

protected:
	static void _bind_methods();

public:
	String get_caption() const override { return "Texture"; }
	int get_input_port_count() const override { return 3; }
	PortType get_input_port_type(int p_port) const override;
	String get_input_port_name(int p_port) const override;
	int get_output_port_count() const override { return 2; }
	PortType get_output_port_type(int p_port) const override;
	String get_output_port_name(int p_port) const override;
	// Names what the generated code uses when uv is not connected, so it has to follow the
	// fallback in `read_texture`.
	String get_input_port_fallback_hint(int p_port) const override { return p_port == 0 ? "UV.xy" : ""; }
	Vector<StringName> get_inline_properties() const override;
	Vector<VisualShader::DefaultTextureParam> collect_default_texture_params(VisualShader::Type p_type, int p_id) const override;
	String generate_global_per_instance(Shader::Mode p_mode, VisualShader::Type p_type, int p_id) const override;
	// `p_input_vars` needs three entries and `p_output_vars` two, as the port counts say. An input
	// without a connection is an empty string.
	String generate_code(Shader::Mode p_mode, VisualShader::Type p_type, int p_id, const String *p_input_vars, const String *p_output_vars,
			bool p_for_preview) const override;

	// Asks the editor for a refresh as well, since the ports and inline properties may differ
	// afterwards.
	void set_source(Source p_source);
	Source get_source() const { return source; }
	void set_texture(const Ref<Texture> &p_texture);
	Ref<Texture> get_texture() const { return texture; }
	void set_texture_type(TextureType p_type);
	TextureType get_texture_type() const { return texture_type; }
};

// The counterpart for cube maps, with only two sources: a cube map of its own or a sampler from
// port 2. Its ports stay the same whichever is chosen.
class VisualShaderNodeCubeMap : public VisualShaderNode {
	OBJECT_CLASS(VisualShaderNodeCubeMap, VisualShaderNode);

public:
	// Not interchangeable with the enum of the 2D node: `SOURCE_PORT` is 1 here and 5 there.
	enum Source : int {
		SOURCE_TEXTURE,
		SOURCE_PORT,
	};
	enum TextureType : int {
		TYPE_DATA,
		TYPE_COLOR,
		TYPE_NORMALMAP,
	};

private:
	// Handed out as the default of the uniform, which is declared only while the source is
	// `SOURCE_TEXTURE`.
	Ref<CubeMap> cube_map;
	Source source = SOURCE_TEXTURE;
	TextureType texture_type = TYPE_DATA;

protected:
	static void _bind_methods();

public:
	// The code assigns its outputs inside a block for both sources, so they have to be declared
	// ahead of it. The flag is set once and no setter touches it.
	VisualShaderNodeCubeMap() { inline_output_declaration = false; }

	String get_caption() const override { return "CubeMap"; }
	int get_input_port_count() const override { return 3; }
	PortType get_input_port_type(int p_port) const override;
	String get_input_port_name(int p_port) const override;
	int get_output_port_count() const override { return 2; }
	PortType get_output_port_type(int p_port) const override { return p_port == 0 ? PORT_TYPE_VECTOR : PORT_TYPE_SCALAR; }
	String get_output_port_name(int p_port) const override { return p_port == 0 ? "rgb" : "alpha"; }
	// Matches the vector that `generate_code` puts in for a missing uv.
	String get_input_port_fallback_hint(int p_port) const override { return p_port == 0 ? "vec3(UV, 0.0)" : ""; }
	Vector<StringName> get_inline_properties() const override;
	Vector<VisualShader::DefaultTextureParam> collect_default_texture_params(VisualShader::Type p_type, int p_id) const override;
	String generate_global_per_instance(Shader::Mode p_mode, VisualShader::Type p_type, int p_id) const override;
	String generate_code(Shader::Mode p_mode, VisualShader::Type p_type, int p_id, const String *p_input_vars, const String *p_output_vars,
			bool p_for_preview) const override;

	void set_source(Source p_source);
	Source get_source() const { return source; }
	void set_cube_map(const Ref<CubeMap> &p_cube_map);
	Ref<CubeMap> get_cube_map() const { return cube_map; }
	void set_texture_type(TextureType p_type);
	TextureType get_texture_type() const { return texture_type; }
};

// Reads a texture that is set from outside under the name of the uniform. Outputs 0 and 1 carry
// the pixel and output 2 the sampler itself, for nodes that read from a port.
class VisualShaderNodeTextureUniform : public VisualShaderNodeUniform {
	OBJECT_CLASS(VisualShaderNodeTextureUniform, VisualShaderNodeUniform);

public:
	enum TextureType : int {
		TYPE_DATA,
		TYPE_COLOR,
		TYPE_NORMALMAP,
		// Exists only here, so these values must not be passed to the helper that serves the other
		// two enums.
		TYPE_ANISO,
	};
	// What an unset texture counts as. It takes effect through the hint in the declaration.
	enum ColorDefault : int {
		COLOR_DEFAULT_WHITE,
		COLOR_DEFAULT_BLACK,
	};

private:
	TextureType texture_type = TYPE_DATA;
	ColorDefault color_default = COLOR_DEFAULT_WHITE;

protected:
	static void _bind_methods();

	// Shared with the cube map uniform, which differs only in the sampler type that it passes.
	String get_declaration(const char *p_sampler_type) const;

public:
	// The pixel is read inside a block, so outputs declared there would be lost to the nodes that
	// follow.
	VisualShaderNodeTextureUniform() { inline_output_declaration = false; }

	String get_caption() const override { return "TextureUniform"; }
	int get_input_port_count() const override { return 2; }
	PortType get_input_port_type(int p_port) const override { return p_port == 0 ? PORT_TYPE_VECTOR : PORT_TYPE_SCALAR; }
	String get_input_port_name(int p_port) const override { return p_port == 0 ? "uv" : "lod"; }
	int get_output_port_count() const override { return 3; }
	PortType get_output_port_type(int p_port) const override;
	String get_output_port_name(int p_port) const override;
	String get_input_port_fallback_hint(int p_port) const override { return p_port == 0 ? "UV.xy" : ""; }
	// Passing the sampler on needs only its declaration.
	bool produces_code() const override { return is_output_connected(0) || is_output_connected(1); }
	Vector<StringName> get_inline_properties() const override { return { "texture_type", "color_default" }; }
	// Independent of whether a pixel is read, so the sampler is declared even when `produces_code`
	// says no.
	String generate_global_per_instance(Shader::Mode, VisualShader::Type, int) const override { return get_declaration("sampler2D"); }
	String generate_code(Shader::Mode p_mode, VisualShader::Type p_type, int p_id, const String *p_input_vars, const String *p_output_vars,
			bool p_for_preview) const override;

	void set_texture_type(TextureType p_type);
	TextureType get_texture_type() const { return texture_type; }
	void set_color_default(ColorDefault p_default);
	ColorDefault get_color_default() const { return color_default; }
};

// Laid onto surfaces from three sides, by their place and normal instead of texture coordinates.
class VisualShaderNodeTextureUniformTriplanar : public VisualShaderNodeTextureUniform {
	// Inherits the declaration, the outputs and the texture settings. Only the inputs and the way
	// of reading differ.
	OBJECT_CLASS(VisualShaderNodeTextureUniformTriplanar, VisualShaderNodeTextureUniform);

public:
	String get_caption() const override { return "TextureUniformTriplanar"; }
	// Both ports that exist are vectors, whereas port 1 of the base class is a scalar.
	PortType get_input_port_type(int p_port) const override { return p_port == 0 || p_port == 1 ? PORT_TYPE_VECTOR : PORT_TYPE_SCALAR; }
	String get_input_port_name(int p_port) const override { return p_port == 0 ? "weights" : p_port == 1 ? "pos" : ""; }
	// "default" stands for the varyings that the vertex function fills in.
	String get_input_port_fallback_hint(int p_port) const override { return p_port == 0 || p_port == 1 ? "default" : ""; }
	// Declares the function, uniforms and varyings that the next two methods rely on.
	String generate_global_per_node(Shader::Mode p_mode, VisualShader::Type p_type, int p_id) const override;
	// Gives text for the vertex function only, where the varyings are assigned.
	String generate_function_epilogue(Shader::Mode p_mode, VisualShader::Type p_type, int p_id) const override;
	String generate_code(Shader::Mode p_mode, VisualShader::Type p_type, int p_id, const String *p_input_vars, const String *p_output_vars,
			bool p_for_preview) const override;
};

// Only passes the sampler on.
class VisualShaderNodeCubeMapUniform : public VisualShaderNodeTextureUniform {
	// Inherits the name, the texture type and the default colour, which go into its declaration.
	OBJECT_CLASS(VisualShaderNodeCubeMapUniform, VisualShaderNodeTextureUniform);

public:
	String get_caption() const override { return "CubeMapUniform"; }
	int get_input_port_count() const override { return 0; }
	PortType get_input_port_type(int) const override { return PORT_TYPE_SCALAR; }
	String get_input_port_name(int) const override { return String(); }
	int get_output_port_count() const override { return 1; }
	// The sampler is port 0 here, while it is port 2 in the base class.
	PortType get_output_port_type(int) const override { return PORT_TYPE_SAMPLER; }
	String get_output_port_name(int) const override { return "samplerCube"; }
	String get_input_port_fallback_hint(int) const override { return String(); }
	String generate_global_per_instance(Shader::Mode, VisualShader::Type, int) const override { return get_declaration("samplerCube"); }
	// The inherited `produces_code` is true as soon as port 0 is connected, which here is the
	// sampler. The base version would then read inputs that this node does not have.
	String generate_code(Shader::Mode, VisualShader::Type, int, const String *, const String *, bool) const override { return String(); }
};
