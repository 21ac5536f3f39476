// Skies, shaders, and the materials that give shaders their values.
#include "servers/visual/rasterizer/rasterizer_storage_memory.h"
#include "servers/visual/rasterizer/storage_accessors.h"
#include "servers/visual/shader_language/shader_types.h"

using Uniform = ShaderLanguage::ShaderNode::Uniform;

RID RasterizerStorageMemory::sky_create() { return sky_owner.make_rid(memnew(Sky)); }

void RasterizerStorageMemory::sky_set_texture(const RID &p_sky, const RID &p_cube_map, int p_radiance_size) {
	Sky *sky = sky_owner.getornull(p_sky);
	FAIL_IF(!sky);
	sky->panorama = p_cube_map;
	sky->radiance_size = p_radiance_size;
}

RID RasterizerStorageMemory::shader_create() { return shader_owner.make_rid(memnew(Shader)); }

// Stores the code and derives the mode from its type; any type other than the two named ones
// counts as spatial. Nothing is compiled here: _update_shader does that when someone asks for the
// uniforms, and it needs the mode to pick the built-in functions.
void RasterizerStorageMemory::shader_set_code(const RID &p_shader, const String &p_code) {
	Shader *shader = shader_owner.get(p_shader);
	FAIL_IF(!shader);
	const String type = ShaderLanguage::get_shader_type(p_code);
	shader->code = p_code;
	shader->mode = type == "canvas_item" ? VisualServer::SHADER_CANVAS_ITEM
			: type == "particles"		 ? VisualServer::SHADER_PARTICLES
										 : VisualServer::SHADER_SPATIAL;
	_shader_changed(shader);
}

String RasterizerStorageMemory::shader_get_code(const RID &p_shader) const {
	const Shader *shader = shader_owner.get(p_shader);
	FAIL_IF_V(!shader, String());
	return shader->code;
}

// Reads the uniforms of a new code, and leaves none when it is wrong.
void RasterizerStorageMemory::_update_shader(Shader *p_shader) {
	// The flag is cleared before compiling, so wrong code is compiled and reported once, not at
	// each question about its uniforms.
	if (!std::exchange(p_shader->is_dirty, false)) {
		return;
	}
	// Cleared ahead of the early return and of the compile, so that uniforms of the former code
	// can't outlive it.
	p_shader->uniforms.clear();
	ShaderTypes *types = ShaderTypes::get_singleton();
	if (p_shader->code.empty() || !types) {
		return;
	}
	ShaderLanguage parser;
	const Error error = parser.compile_source(
			p_shader->code, types->get_functions(p_shader->mode), types->get_modes(p_shader->mode), types->get_types());
	if (error == OK) {
		p_shader->uniforms = parser.get_shader()->uniforms;
	} else {
		parser.report_error(String());
	}
}

// Translates a uniform into the property that an editor can show, choosing the Variant type that
// holds its value.
PropertyInfo RasterizerStorageMemory::_get_uniform_info(const StringName &p_name, const Uniform &p_uniform) {
	PropertyInfo info;
	info.name = p_name;
	const auto set_object = [&info](const char *p_class) {
		info.type = Variant::OBJECT;
		info.hint = PROPERTY_HINT_RESOURCE_TYPE;
		info.hint_string = p_class;
	};
	// A vector of bools becomes one integer with a bit for each component, x being the lowest:
	// (true, false, true) is 1 + 4 = 5.
	const auto set_flags = [&info](const char *p_names) {
		info.type = Variant::INT;
		info.hint = PROPERTY_HINT_FLAGS;
		info.hint_string = p_names;
	};
	// The range hint is written as minimum, maximum and step, so 0, 1 and 0.25 become "0,1,0.25".
	// Only single numbers come through here; vectors get no range.
	const auto set_number = [&info, &p_uniform](Variant::Type p_type) {
		info.type = p_type;
		if (p_uniform.hint == Uniform::HINT_RANGE) {
			const float *range = p_uniform.hint_range;
			info.hint = PROPERTY_HINT_RANGE;
			info.hint_string = rtos(range[0]) + "," + rtos(range[1]) + "," + rtos(range[2]);
		}
	};
	switch (p_uniform.type) {
		case ShaderLanguage::TYPE_BOOL: info.type = Variant::BOOL; break;
		case ShaderLanguage::TYPE_BVEC2: set_flags("x,y"); break;
		case ShaderLanguage::TYPE_BVEC3: set_flags("x,y,z"); break;
		case ShaderLanguage::TYPE_BVEC4: set_flags("x,y,z,w"); break;
		case ShaderLanguage::TYPE_INT:
		case ShaderLanguage::TYPE_UINT: set_number(Variant::INT); break;
		case ShaderLanguage::TYPE_IVEC2:
		case ShaderLanguage::TYPE_IVEC3:
		case ShaderLanguage::TYPE_IVEC4:
		case ShaderLanguage::TYPE_UVEC2:
		case ShaderLanguage::TYPE_UVEC3:
		// Variant has no integer vectors, so these travel as an array of integers.
		case ShaderLanguage::TYPE_UVEC4: info.type = Variant::POOL_INT_ARRAY; break;
		case ShaderLanguage::TYPE_FLOAT: set_number(Variant::REAL); break;
		case ShaderLanguage::TYPE_VEC2: info.type = Variant::VECTOR2; break;
		case ShaderLanguage::TYPE_VEC3: info.type = Variant::VECTOR3; break;
		// Four floats are shown as a colour only if the shader asks for it with its hint;
		// otherwise a plane serves as the plain holder of four numbers.
		case ShaderLanguage::TYPE_VEC4: info.type = p_uniform.hint == Uniform::HINT_COLOR ? Variant::COLOR : Variant::PLANE; break;
		case ShaderLanguage::TYPE_MAT2: info.type = Variant::TRANSFORM2D; break;
		case ShaderLanguage::TYPE_MAT3: info.type = Variant::BASIS; break;
		case ShaderLanguage::TYPE_MAT4: info.type = Variant::TRANSFORM; break;
		case ShaderLanguage::TYPE_SAMPLER2D:
		case ShaderLanguage::TYPE_ISAMPLER2D:
		case ShaderLanguage::TYPE_USAMPLER2D:
		case ShaderLanguage::TYPE_SAMPLEREXT: set_object("Texture"); break;
		case ShaderLanguage::TYPE_SAMPLER2DARRAY:
		case ShaderLanguage::TYPE_ISAMPLER2DARRAY:
		case ShaderLanguage::TYPE_USAMPLER2DARRAY: set_object("TextureArray"); break;
		case ShaderLanguage::TYPE_SAMPLER3D:
		case ShaderLanguage::TYPE_ISAMPLER3D:
		case ShaderLanguage::TYPE_USAMPLER3D: set_object("Texture3D"); break;
		case ShaderLanguage::TYPE_SAMPLERCUBE: set_object("CubeMap"); break;
		default: break;
	}
	return info;
}

// The plain ones first, then the samplers, each in the order of the source.
void RasterizerStorageMemory::shader_get_param_list(const RID &p_shader, List<PropertyInfo> *r_params) const {
	Shader *shader = shader_owner.get(p_shader);
	FAIL_IF(!shader);
	// The uniforms may still be those of older code, so this must run before they are read. It
	// means that even this const question can compile the shader.
	_update_shader(shader);
	Map<int64_t, PropertyInfo> order;
	for (const auto &[name, uniform] : shader->uniforms) {
		// The map sorts by this key, and the offset of 2^32 puts samplers behind all plain
		// uniforms. A plain uniform with index 3 gets the key 3, the first sampler 4294967296 and
		// the second 4294967297. The 1 has to be widened before the shift, as a 32-bit int can't
		// hold the result.
		const int64_t place = uniform.texture_index >= 0 ? (int64_t(1) << 32) + uniform.texture_index : uniform.value_index;
		order[place] = _get_uniform_info(name, uniform);
	}
	// Entries are added behind whatever the caller's list already holds.
	for (const auto &item : order) {
		r_params->push_back(item.value);
	}
}

void RasterizerStorageMemory::shader_set_default_texture_param(const RID &p_shader, const StringName &p_name, const RID &p_texture) {
	Shader *shader = shader_owner.get(p_shader);
	FAIL_IF(!shader);
	// An empty RID is allowed and takes the default away; any other must belong to a texture.
	FAIL_IF(p_texture.is_valid() && !texture_owner.owns(p_texture));
	if (p_texture.is_valid()) {
		shader->default_textures[p_name] = p_texture;
	} else {
		shader->default_textures.erase(p_name);
	}
	_shader_changed(shader);
}

RID RasterizerStorageMemory::shader_get_default_texture_param(const RID &p_shader, const StringName &p_name) const {
	const Shader *shader = shader_owner.get(p_shader);
	FAIL_IF_V(!shader, RID());
	const auto *texture = shader->default_textures.find(p_name);
	return texture ? texture->value() : RID();
}

void RasterizerStorageMemory::shader_add_custom_define(const RID &p_shader, const String &p_define) {
	Shader *shader = shader_owner.get(p_shader);
	FAIL_IF(!shader);
	// Defines are kept for each mode, not for each shader: one added through a spatial shader is
	// listed for all spatial shaders. A shader whose new code changes its mode sees the list of
	// that mode from then on. Adding the same define twice keeps it twice.
	custom_defines[shader->mode].push_back(p_define);
	_shader_changed(shader);
}

void RasterizerStorageMemory::shader_get_custom_defines(const RID &p_shader, Vector<String> *r_defines) const {
	const Shader *shader = shader_owner.get(p_shader);
	FAIL_IF(!shader);
	r_defines->append_array(custom_defines[shader->mode]);
}

void RasterizerStorageMemory::shader_remove_custom_define(const RID &p_shader, const String &p_define) {
	Shader *shader = shader_owner.get(p_shader);
	FAIL_IF(!shader);
	custom_defines[shader->mode].erase(p_define);
	_shader_changed(shader);
}

RID RasterizerStorageMemory::material_create() { return material_owner.make_rid(memnew(Material)); }

// These only store their value; unlike the shader and the parameters, they don't go through
// _material_changed.
STORAGE_SETTER(material_set_line_width, float, material, line_width, )
STORAGE_SETTER(hvk_material_set_no_stencil_test, bool, material, no_stencil_test, )
STORAGE_SETTER(hvk_material_set_stencil_func, int, material, stencil_func, )
STORAGE_SETTER(hvk_material_set_stencil_op, int, material, stencil_op, )
STORAGE_SETTER(hvk_material_set_polygon_mode, int, material, polygon_mode, )
STORAGE_SETTER(hvk_material_set_is_additional_material, bool, material, is_additional_material, )

// The shader may have gone since.
RID RasterizerStorageMemory::material_get_shader(const RID &p_material) const {
	const Material *material = material_owner.get(p_material);
	FAIL_IF_V(!material, RID());
	return shader_owner.owns(material->shader) ? material->shader : RID();
}

void RasterizerStorageMemory::material_set_shader(const RID &p_material, const RID &p_shader) {
	Material *material = material_owner.get(p_material);
	FAIL_IF(!material);
	// A RID that is no living shader is stored as an empty one, so the material then has no
	// shader. Parameters are left alone and may outlive a change of shader.
	material->shader = shader_owner.getornull(p_shader) ? p_shader : RID();
	// The empty name stands for no single parameter, where material_set_param passes the one it
	// changed.
	_material_changed(material, StringName());
}

// A null value removes the material's own value, after which material_get_param answers with the
// shader's default again. The name isn't checked against the uniforms, so values can be set before
// the shader is.
void RasterizerStorageMemory::material_set_param(const RID &p_material, const StringName &p_parameter, const Variant &p_value) {
	Material *material = material_owner.get(p_material);
	FAIL_IF(!material);
	if (p_value.get_type() == Variant::NIL) {
		material->params.erase(p_parameter);
	} else {
		material->params[p_parameter] = p_value;
	}
	_material_changed(material, p_parameter);
}

Variant RasterizerStorageMemory::material_get_param(const RID &p_material, const StringName &p_parameter) const {
	const Material *material = material_owner.get(p_material);
	FAIL_IF_V(!material, Variant());
	const auto *param = material->params.find(p_parameter);
	// The material's own value wins, then the default from the shader, then a null Variant.
	return param ? param->value() : material_get_param_default(p_material, p_parameter);
}

// Lists just the values set on this material, without shader defaults; a name may be one that the
// current shader doesn't declare.
Vector<StringName> RasterizerStorageMemory::material_get_own_params(const RID &p_material) const {
	const Material *material = material_owner.get(p_material);
	FAIL_IF_V(!material, Vector<StringName>());
	Vector<StringName> names;
	for (const auto &[name, value] : material->params) {
		names.push_back(name);
	}
	return names;
}

Variant RasterizerStorageMemory::material_get_param_default(const RID &p_material, const StringName &p_parameter) const {
	const Material *material = material_owner.get(p_material);
	FAIL_IF_V(!material, Variant());
	// Going through material_get_shader turns a freed shader into an empty RID. Without a shader,
	// or with a name it doesn't declare, the answer is a null Variant.
	if (Shader *shader = shader_owner.getornull(material_get_shader(p_material))) {
		_update_shader(shader);
		if (const auto *found = shader->uniforms.find(p_parameter)) {
			const Uniform &uniform = found->value();
			return ShaderLanguage::constant_value_to_variant(uniform.default_value, uniform.type, uniform.hint);
		}
	}
	return Variant();
}

void RasterizerStorageMemory::material_set_render_priority(const RID &p_material, int priority) {
	// Both limits are themselves allowed. A priority outside them is refused rather than clamped,
	// and the old one stays.
	FAIL_IF(priority < VisualServer::MATERIAL_RENDER_PRIORITY_MIN);
	FAIL_IF(priority > VisualServer::MATERIAL_RENDER_PRIORITY_MAX);
	Material *material = material_owner.get(p_material);
	FAIL_IF(!material);
	material->render_priority = priority;
}

void RasterizerStorageMemory::material_set_next_pass(const RID &p_material, const RID &p_next_material) {
	Material *material = material_owner.get(p_material);
	FAIL_IF(!material);
	// A circle would be drawn without end.
	for (RID pass = p_next_material; material_owner.owns(pass); pass = material_owner.getornull(pass)->next_pass) {
		// Walks the chain that would follow this material and refuses if it leads back. If B
		// already continues with A, giving A the next pass B visits B, then A, and stops here with
		// nothing changed. A material as its own next pass is caught at the first step. The walk
		// itself ends because each link was checked this way when it was set.
		FAIL_IF(pass == p_material);
	}
	material->next_pass = p_next_material;
	_material_answers_changed(material);
}

void RasterizerStorageMemory::material_add_instance_owner(const RID &p_material, InstanceBase *p_instance) {
	Material *material = material_owner.getornull(p_material);
	FAIL_IF(!material);
	// Counts uses, since one instance can use the same material in several places. Each add needs
	// its own remove.
	++material->instance_owners[p_instance];
}

void RasterizerStorageMemory::material_remove_instance_owner(const RID &p_material, InstanceBase *p_instance) {
	Material *material = material_owner.getornull(p_material);
	FAIL_IF(!material);
	auto *E = material->instance_owners.find(p_instance);
	FAIL_IF(!E);
	// The instance stays listed until its last use is gone, so dropping one of two uses still
	// leaves it informed of changes.
	if (--E->value() == 0) {
		material->instance_owners.erase(p_instance);
	}
}

// Puts a material into a field of its owner and keeps the counts of both materials right. The
// place is a reference to that field, so the old material is read from it before it is
// overwritten. If a mesh uses a material on two surfaces its count is 2; replacing one leaves 1
// and the mesh is still told of changes, replacing the other removes it.
void RasterizerStorageMemory::_replace_material(const RID &p_owner, RID &r_place, const RID &p_material) {
	// The old material may be empty or freed already, and then there is no count left to lower.
	if (material_owner.owns(r_place)) {
		Map<RID, int> &owners = material_owner.getornull(r_place)->geometry_owners;
		// Indexing creates a missing entry at 0, which the decrement takes to -1; testing for zero
		// or less removes that one too.
		if (--owners[p_owner] <= 0) {
			owners.erase(p_owner);
		}
	}
	r_place = p_material;
	// A RID that is no living material is still stored, but nothing is counted for it.
	if (material_owner.owns(p_material)) {
		++material_owner.getornull(p_material)->geometry_owners[p_owner];
	}
}

// Passes a change on to everything that uses the material: meshes and immediates by their RID,
// instances directly. Each gets the flags for a material change without a geometry change.
void RasterizerStorageMemory::_material_answers_changed(const Material *p_material) {
	for (const auto &owner : p_material->geometry_owners) {
		// The RID doesn't tell what kind of owner it is, so the owners are asked in turn. One that
		// is neither, such as a mesh freed since, is passed over.
		if (mesh_owner.owns(owner.key)) {
			_mesh_changed(mesh_owner.getornull(owner.key), false, true);
		} else if (immediate_owner.owns(owner.key)) {
			immediate_owner.getornull(owner.key)->instance_change_notify(false, true);
		}
	}
	// The keys are bare pointers that get called here, so an instance has to take back all its
	// uses through material_remove_instance_owner before it is destroyed.
	for (const auto &owner : p_material->instance_owners) {
		owner.key->base_changed(false, true);
	}
}
