/*
 * Builds the source text of a spatial shader from a packed key of settings. A writer is made for
 * one call, works out a few answers that several sections need, and then appends each section to
 * one growing string: render modes, uniforms, the vertex function, a sampling helper and the
 * fragment function. The sections meet only through names inside the text, so a uniform, varying
 * or local has to be declared under a condition at least as wide as the one under which it is
 * read. Triplanar weights and positions are worked out per vertex and reach the fragment code as
 * varyings.
 */
#include "scene/materials/spatial_shader.h"

#include "scene/materials/spatial_material.h"

using M = SpatialMaterial;

namespace {

// Projects count on the code as it is: they copy it into shaders of their own.
class SpatialShaderWriter {
	// Has to stay the first member: members are initialised in the order they are declared, and
	// the ones below read the key through `_has`.
	const SpatialShaderKey key;
	const bool is_low_feature;
	const bool is_uv1_triplanar = _has(M::FLAG_UV1_USE_TRIPLANAR);
	const bool is_uv2_triplanar = _has(M::FLAG_UV2_USE_TRIPLANAR);
	const bool is_detail_on_uv2 = _has(M::FEATURE_DETAIL) && key.detail_uv == M::DETAIL_UV_2;
	// Only ever appended to, so a second `write()` on the same object would put a second shader
	// behind the first.
	String code;

	// The shift binds tighter than the `&`: flags of binary 101 asked for bit 2 give 1, and asked
	// for bit 1 give 0. The type of the enum picks the overload and so the field that is read.
	bool _has(M::Flags p_flag) const { return key.flags >> p_flag & 1; }
	bool _has(M::Feature p_feature) const { return key.features >> p_feature & 1; }

	// A mode that has no word adds none.
	template <size_t N>
	void _add_word(const char *const (&p_words)[N], uint64_t p_mode) {
		// `N` is the length of the table. `cull_words` has 3 entries while the two bits of
		// `cull_mode` can hold 3, which would read past the end without this test.
		if (p_mode < N) {
			code += p_words[p_mode];
		}
	}

	// Reads a picture at the place that the first or second coordinates give.
	String _sample(const char *p_texture, bool p_on_uv2 = false) const {
		// The prefix must match the varyings that `_write_uniforms` declares. `texture_rim`
		// becomes `texture(texture_rim,base_uv)`, or with triplanar mapping
		// `triplanar_texture(texture_rim,uv1_power_normal,uv1_triplanar_pos)`.
		const String uv = p_on_uv2 ? "uv2" : "uv1";
		if (p_on_uv2 ? is_uv2_triplanar : is_uv1_triplanar) {
			return String("triplanar_texture(") + p_texture + "," + uv + "_power_normal," + uv + "_triplanar_pos)";
		}
		// `base_uv` and `base_uv2` are locals of the fragment function, so this text works only
		// there, and only where `_write_fragment` has declared them.
		return String("texture(") + p_texture + (p_on_uv2 ? ",base_uv2)" : ",base_uv)");
	}

	void _write_render_modes() {
		// The words stand in the order of the enum's numbers. These have no comma in front because
		// they open the list. Two bits and four words mean that one of them is written every time,
		// so the commas of the later words always follow something.
		static constexpr const char *blend_words[] = { "blend_mix", "blend_add", "blend_sub", "blend_mul" };
		static constexpr const char *depth_words[] = { ",depth_draw_opaque", ",depth_draw_always", ",depth_draw_never",
			",depth_draw_alpha_prepass" };
		static constexpr const char *cull_words[] = { ",cull_back", ",cull_front", ",cull_disabled" };
		static constexpr const char *diffuse_words[] = { ",diffuse_burley", ",diffuse_lambert", ",diffuse_lambert_wrap",
			",diffuse_oren_nayar", ",diffuse_toon" };
		static constexpr const char *specular_words[] = { ",specular_schlick_ggx", ",specular_blinn", ",specular_phong", ",specular_toon",
			",specular_disabled" };
		code += "shader_type spatial;\nrender_mode ";
		_add_word(blend_words, key.blend_mode);
		// Refraction overrides the chosen depth mode. `_write_alpha` gives such a surface an alpha
		// of 1 and paints the scene behind it into the surface itself.
		_add_word(depth_words, _has(M::FEATURE_REFRACTION) ? uint64_t(M::DEPTH_DRAW_ALWAYS) : key.depth_draw_mode);
		_add_word(cull_words, key.cull_mode);
		_add_word(diffuse_words, key.diffuse_mode);
		_add_word(specular_words, key.specular_mode);
		if (_has(M::FLAG_UNSHADED)) {
			code += ",unshaded";
		}
		if (_has(M::FLAG_DISABLE_DEPTH_TEST)) {
			code += ",depth_test_disable";
		}
		if (_has(M::FLAG_DISABLE_STENCIL_TEST)) {
			code += ",stencil_test_disable";
		}
		if (_has(M::FLAG_USE_VERTEX_LIGHTING)) {
			code += ",vertex_lighting";
		}
		// In this mode `VERTEX` and `NORMAL` reach the vertex function in world space, so
		// `_write_triplanar_vertex` gets world positions without any change of its own. Without
		// triplanar mapping the flag has no effect.
		if (_has(M::FLAG_TRIPLANAR_USE_WORLD) && (is_uv1_triplanar || is_uv2_triplanar)) {
			code += ",world_vertex_coords";
		}
		if (_has(M::FLAG_DONT_RECEIVE_SHADOWS)) {
			code += ",shadows_disabled";
		}
		if (_has(M::FLAG_DISABLE_AMBIENT_LIGHT)) {
			code += ",ambient_light_disabled";
		}
		if (_has(M::FLAG_ENSURE_CORRECT_NORMALS)) {
			code += ",ensure_correct_normals";
		}
		if (_has(M::FLAG_USE_SHADOW_TO_OPACITY)) {
			code += ",shadow_to_opacity";
		}
		code += ";\n";
	}

	void _write_uniforms() {
		// Values are set by these names, so renaming one here cuts it off from whoever sets it,
		// besides breaking the sections below that read it.
		code += R"(uniform vec4 albedo : hint_color;
uniform sampler2D texture_albedo : hint_albedo;
uniform float specular;
uniform float metallic;
)";
		if (key.grow) {
			code += "uniform float grow;\n";
		}
		if (key.proximity_fade) {
			code += "uniform float proximity_fade_distance;\n";
		}
		if (key.distance_fade != M::DISTANCE_FADE_DISABLED) {
			code += "uniform float distance_fade_min;\n"
					"uniform float distance_fade_max;\n";
		}
		if (_has(M::FLAG_USE_ALPHA_SCISSOR)) {
			code += "uniform float alpha_scissor_threshold;\n";
		}
		code += "uniform float roughness : hint_range(0,1);\n"
				"uniform float point_size : hint_range(0,128);\n";
		// The channel is a mask for a dot product: (0,1,0,0) picks green. `_write_fragment` tests
		// the same bit before it reads either uniform.
		if (key.texture_metallic) {
			code += "uniform sampler2D texture_metallic : hint_white;\n"
					"uniform vec4 metallic_texture_channel;\n";
		}
		if (key.texture_roughness) {
			code += "uniform sampler2D texture_roughness : hint_white;\n"
					"uniform vec4 roughness_texture_channel;\n";
		}
		if (key.billboard_mode == M::BILLBOARD_PARTICLES) {
			code += R"(uniform int particles_anim_h_frames;
uniform int particles_anim_v_frames;
uniform bool particles_anim_loop;
)";
		}
		// Black stands in for a picture that isn't set, so with the adding operator the plain
		// colour is left as it is.
		if (_has(M::FEATURE_EMISSION)) {
			code += R"(uniform sampler2D texture_emission : hint_black_albedo;
uniform vec4 emission : hint_color;
uniform float emission_energy;
)";
		}
		if (_has(M::FEATURE_REFRACTION)) {
			code += R"(uniform sampler2D texture_refraction;
uniform float refraction : hint_range(-16,16);
uniform vec4 refraction_texture_channel;
)";
		}
		if (_has(M::FEATURE_NORMAL_MAPPING)) {
			code += "uniform sampler2D texture_normal : hint_normal;\n"
					"uniform float normal_scale : hint_range(-16,16);\n";
		}
		// The picture is multiplied in, so the white default leaves `rim` and `rim_tint` unchanged
		// when none is set. Clearcoat works the same way.
		if (_has(M::FEATURE_RIM)) {
			code += R"(uniform float rim : hint_range(0,1);
uniform float rim_tint : hint_range(0,1);
uniform sampler2D texture_rim : hint_white;
)";
		}
		if (_has(M::FEATURE_CLEARCOAT)) {
			code += R"(uniform float clearcoat : hint_range(0,1);
uniform float clearcoat_gloss : hint_range(0,1);
uniform sampler2D texture_clearcoat : hint_white;
)";
		}
		if (_has(M::FEATURE_ANISOTROPY)) {
			code += "uniform float anisotropy_ratio : hint_range(0,256);\n"
					"uniform sampler2D texture_flowmap : hint_aniso;\n";
		}
		if (_has(M::FEATURE_AMBIENT_OCCLUSION)) {
			code += R"(uniform sampler2D texture_ambient_occlusion : hint_white;
uniform vec4 ao_texture_channel;
uniform float ao_light_affect;
)";
		}
		if (_has(M::FEATURE_DETAIL)) {
			code += R"(uniform sampler2D texture_detail_albedo : hint_albedo;
uniform sampler2D texture_detail_normal : hint_normal;
uniform sampler2D texture_detail_mask : hint_white;
)";
		}
		if (_has(M::FEATURE_SUBSURACE_SCATTERING)) {
			code += "uniform float subsurface_scattering_strength : hint_range(0,1);\n"
					"uniform sampler2D texture_subsurface_scattering : hint_white;\n";
		}
		// Black by default, not white, because the fragment code adds this picture to the colour
		// instead of multiplying by it.
		if (_has(M::FEATURE_TRANSMISSION)) {
			code += "uniform vec4 transmission : hint_color;\n"
					"uniform sampler2D texture_transmission : hint_black;\n";
		}
		// Declared for the feature alone, though `_write_fragment` leaves out the code that reads
		// them for low-feature renderers and for triplanar first coordinates. The layer counts
		// matter only to deep parallax.
		if (_has(M::FEATURE_DEPTH_MAPPING)) {
			code += R"(uniform sampler2D texture_depth : hint_black;
uniform float depth_scale;
uniform int depth_min_layers;
uniform int depth_max_layers;
uniform vec2 depth_flip;
)";
		}
		if (is_uv1_triplanar) {
			code += "varying vec3 uv1_triplanar_pos;\n";
		}
		if (is_uv2_triplanar) {
			code += "varying vec3 uv2_triplanar_pos;\n";
		}
		if (is_uv1_triplanar) {
			code += "uniform float uv1_blend_sharpness;\n"
					"varying vec3 uv1_power_normal;\n";
		}
		if (is_uv2_triplanar) {
			code += "uniform float uv2_blend_sharpness;\n"
					"varying vec3 uv2_power_normal;\n";
		}
		code += R"(uniform vec3 uv1_scale;
uniform vec3 uv1_offset;
uniform vec3 uv2_scale;
uniform vec3 uv2_offset;


)";
	}

	// Upright, and turned to the camera about that axis.
	void _write_upright_billboard() {
		// The columns are the camera's right, the object's own up axis, a unit vector across both,
		// and the object's position. The up axis is taken with its length, so only the vertical
		// scale survives this line.
		code += "\tMODELVIEW_MATRIX = INV_CAMERA_MATRIX * mat4(CAMERA_MATRIX[0],WORLD_MATRIX[1],"
				"vec4(normalize(cross(CAMERA_MATRIX[0].xyz,WORLD_MATRIX[1].xyz)), 0.0),WORLD_MATRIX[3]);\n";
		// Both branches even out that mix. With a vertical scale of 2, keeping scale leaves y at 2
		// and restores x and z, while the other branch multiplies y by 1/2 so that all three axes
		// have length 1.
		if (_has(M::FLAG_BILLBOARD_KEEP_SCALE)) {
			code += "\tMODELVIEW_MATRIX = MODELVIEW_MATRIX * mat4(vec4(length(WORLD_MATRIX[0].xyz), 0.0, 0.0, 0.0),"
					"vec4(0.0, 1.0, 0.0, 0.0),vec4(0.0, 0.0, length(WORLD_MATRIX[2].xyz), 0.0), vec4(0.0, 0.0, 0.0, 1.0));\n";
		} else {
			code += "\tMODELVIEW_MATRIX = MODELVIEW_MATRIX * mat4(vec4(1.0, 0.0, 0.0, 0.0),"
					"vec4(0.0, 1.0/length(WORLD_MATRIX[1].xyz), 0.0, 0.0), vec4(0.0, 0.0, 1.0, 0.0),vec4(0.0, 0.0, 0.0 ,1.0));\n";
		}
	}

	// Replaces `MODELVIEW_MATRIX` outright, so whatever else adjusts that matrix has to be written
	// after it. A disabled billboard writes nothing.
	void _write_billboard() {
		if (key.billboard_mode == M::BILLBOARD_ENABLED) {
			code += "\tMODELVIEW_MATRIX = INV_CAMERA_MATRIX * "
					"mat4(CAMERA_MATRIX[0],CAMERA_MATRIX[1],CAMERA_MATRIX[2],WORLD_MATRIX[3]);\n";
			// The camera's axes carry no object scale. Multiplying on the right scales the local
			// axes before they are turned: an object scaled (2,3,1) gets those lengths back.
			if (_has(M::FLAG_BILLBOARD_KEEP_SCALE)) {
				code += "\tMODELVIEW_MATRIX = MODELVIEW_MATRIX * mat4(vec4(length(WORLD_MATRIX[0].xyz), 0.0, 0.0, 0.0),"
						"vec4(0.0, length(WORLD_MATRIX[1].xyz), 0.0, 0.0),vec4(0.0, 0.0, length(WORLD_MATRIX[2].xyz), 0.0),"
						"vec4(0.0, 0.0, 0.0, 1.0));\n";
			}
		} else if (key.billboard_mode == M::BILLBOARD_FIXED_Y) {
			_write_upright_billboard();
		} else if (key.billboard_mode == M::BILLBOARD_PARTICLES) {
			// The upright form doesn't read `INSTANCE_CUSTOM.x`, so particles kept vertical don't
			// spin; the other branch turns them by that angle, in radians, in the plane of the
			// screen.
			if (_has(M::FLAG_BILLBOARD_KEEP_VERTICAL)) {
				_write_upright_billboard();
			} else {
				code += "\tmat4 mat_world = mat4(normalize(CAMERA_MATRIX[0])*length(WORLD_MATRIX[0]),"
						"normalize(CAMERA_MATRIX[1])*length(WORLD_MATRIX[0]),normalize(CAMERA_MATRIX[2])*length(WORLD_MATRIX[2]),"
						"WORLD_MATRIX[3]);\n"
						"\tmat_world = mat_world * mat4( vec4(cos(INSTANCE_CUSTOM.x),-sin(INSTANCE_CUSTOM.x), 0.0, 0.0), "
						"vec4(sin(INSTANCE_CUSTOM.x), cos(INSTANCE_CUSTOM.x), 0.0, 0.0),vec4(0.0, 0.0, 1.0, 0.0),"
						"vec4(0.0, 0.0, 0.0, 1.0));\n"
						"\tMODELVIEW_MATRIX = INV_CAMERA_MATRIX * mat_world;\n";
			}
			// Picks one cell of a sheet of frames. With 4 by 2 frames and `INSTANCE_CUSTOM.z` at
			// 0.7, floor(5.6) gives frame 5, which is column 1 and row 1: `UV` is divided by (4,2)
			// and moved by (0.25,0.5). At 1.0 the frame would be 8, one past the end, so it is
			// held at 7, or wraps to 0 when looping.
			code += R"(	float h_frames = float(particles_anim_h_frames);
	float v_frames = float(particles_anim_v_frames);
	float particle_total_frames = float(particles_anim_h_frames * particles_anim_v_frames);
	float particle_frame = floor(INSTANCE_CUSTOM.z * float(particle_total_frames));
	if (!particles_anim_loop) {
		particle_frame = clamp(particle_frame, 0.0, particle_total_frames - 1.0);
	} else {
		particle_frame = mod(particle_frame, particle_total_frames);
	}	UV /= vec2(h_frames, v_frames);
	UV += vec2(mod(particle_frame, h_frames) / h_frames, floor(particle_frame / h_frames) / v_frames);
)";
		}
	}

	void _write_triplanar_vertex() {
		// Each axis of the normal contributes the tangent and binormal of the plane it faces, and
		// normalising blends them on slanted faces. A normal of (1,0,0) gives a tangent of
		// (0,0,-1) and a binormal of (0,-1,0).
		code += R"(	TANGENT = vec3(0.0,0.0,-1.0) * abs(NORMAL.x);
	TANGENT+= vec3(1.0,0.0,0.0) * abs(NORMAL.y);
	TANGENT+= vec3(1.0,0.0,0.0) * abs(NORMAL.z);
	TANGENT = normalize(TANGENT);
	BINORMAL = vec3(0.0,-1.0,0.0) * abs(NORMAL.x);
	BINORMAL+= vec3(0.0,0.0,1.0) * abs(NORMAL.y);
	BINORMAL+= vec3(0.0,-1.0,0.0) * abs(NORMAL.z);
	BINORMAL = normalize(BINORMAL);
)";
		if (is_uv1_triplanar) {
			// Dividing by the sum makes the weights add up to 1, so blending three samples keeps
			// the brightness. A normal of (0.6,0.8,0) gives about 0.43 and 0.57 at sharpness 1,
			// but 0.36 and 0.64 at 2: higher values favour the main axis. `abs` is needed because
			// `pow` is undefined for a negative base.
			code += R"(	uv1_power_normal=pow(abs(NORMAL),vec3(uv1_blend_sharpness));
	uv1_power_normal/=dot(uv1_power_normal,vec3(1.0));
	uv1_triplanar_pos = VERTEX * uv1_scale + uv1_offset;
	uv1_triplanar_pos *= vec3(1.0,-1.0, 1.0);
)";
		}
		if (is_uv2_triplanar) {
			code += R"(	uv2_power_normal=pow(abs(NORMAL), vec3(uv2_blend_sharpness));
	uv2_power_normal/=dot(uv2_power_normal,vec3(1.0));
	uv2_triplanar_pos = VERTEX * uv2_scale + uv2_offset;
	uv2_triplanar_pos *= vec3(1.0,-1.0, 1.0);
)";
		}
	}

	void _write_vertex() {
		code += "void vertex() {\n";
		// Turns sRGB colours into linear ones, channel by channel: 0.5 becomes about 0.214 by the
		// power curve, while 0.04 lies below the threshold and is divided by 12.92. `mix` with a
		// boolean vector selects, it doesn't blend.
		if (_has(M::FLAG_SRGB_VERTEX_COLOR)) {
			code += "\tif (!OUTPUT_IS_SRGB) {\n"
					"\t\tCOLOR.rgb = mix(pow((COLOR.rgb + vec3(0.055)) * (1.0 / (1.0 + 0.055)), vec3(2.4)), "
					"COLOR.rgb * (1.0 / 12.92), lessThan(COLOR.rgb, vec3(0.04045)));\n"
					"\t}\n";
		}
		if (_has(M::FLAG_USE_POINT_SIZE)) {
			code += "\tPOINT_SIZE=point_size;\n";
		}
		// With vertex lighting the light is worked out before the fragment function runs, so the
		// roughness set there would come too late.
		if (_has(M::FLAG_USE_VERTEX_LIGHTING)) {
			code += "\tROUGHNESS=roughness;\n";
		}
		if (!is_uv1_triplanar) {
			code += "\tUV=UV*uv1_scale.xy+uv1_offset.xy;\n";
		}
		_write_billboard();
		// Comes after the billboard, which would overwrite it. In perspective, an object 5 units
		// ahead is scaled by 5, which cancels the division by depth. An orthographic view, told by
		// a nonzero [3][3], scales by half its height instead. The position column stays
		// untouched, so the object grows in place.
		if (_has(M::FLAG_FIXED_SIZE)) {
			code += R"(	if (PROJECTION_MATRIX[3][3] != 0.0) {
		float h = abs(1.0 / (2.0 * PROJECTION_MATRIX[1][1]));
		float sc = (h * 2.0); //consistent with Y-fov
		MODELVIEW_MATRIX[0]*=sc;
		MODELVIEW_MATRIX[1]*=sc;
		MODELVIEW_MATRIX[2]*=sc;
	} else {
		float sc = -(MODELVIEW_MATRIX)[3].z;
		MODELVIEW_MATRIX[0]*=sc;
		MODELVIEW_MATRIX[1]*=sc;
		MODELVIEW_MATRIX[2]*=sc;
	}
)";
		}
		if (key.detail_uv == M::DETAIL_UV_2 && !is_uv2_triplanar) {
			code += "\tUV2=UV2*uv2_scale.xy+uv2_offset.xy;\n";
		}
		if (is_uv1_triplanar || is_uv2_triplanar) {
			_write_triplanar_vertex();
		}
		// Grows after the triplanar positions are taken, so a larger `grow` doesn't slide the
		// texture over the surface.
		if (key.grow) {
			code += "\tVERTEX+=NORMAL*grow;\n";
		}
		code += "}\n\n\n";
	}

	void _write_triplanar_function() {
		if (is_uv1_triplanar || is_uv2_triplanar) {
			// Each plane is weighted by the axis that it faces: the xy picture by z, xz by y and
			// zy by x. The text has to stand before the fragment function, which calls it.
			code += R"(vec4 triplanar_texture(sampler2D p_sampler,vec3 p_weights,vec3 p_triplanar_pos) {
	vec4 samp=vec4(0.0);
	samp+= texture(p_sampler,p_triplanar_pos.xy) * p_weights.z;
	samp+= texture(p_sampler,p_triplanar_pos.xz) * p_weights.y;
	samp+= texture(p_sampler,p_triplanar_pos.zy * vec2(-1.0,1.0)) * p_weights.x;
	return samp;
}
)";
		}
		code += "\n\n";
	}

	void _write_depth_mapping() {
		// The braces keep the helper names out of the rest of the function. A vector times a
		// matrix gives its dot product with each column, which takes the direction to the camera
		// from view space into tangent space.
		code += "\t{\n"
				"\t\tvec3 view_dir = normalize(normalize(-VERTEX)*mat3(TANGENT*depth_flip.x,-BINORMAL*depth_flip.y,NORMAL));\n";
		if (key.deep_parallax) {
			// Walks down in layers until the ray is below the surface, then interpolates between
			// the last two steps. With 8 to 32 layers, looking straight on takes 8 and a grazing
			// view nears 32. If the last step is 0.1 below and the one before 0.2 above, the
			// weight is 1/3 of the way back. `textureLod` is used since automatic mip levels are
			// undefined inside such a loop.
			code += R"(		float num_layers = mix(float(depth_max_layers),float(depth_min_layers), abs(dot(vec3(0.0, 0.0, 1.0), view_dir)));
		float layer_depth = 1.0 / num_layers;
		float current_layer_depth = 0.0;
		vec2 P = view_dir.xy * depth_scale;
		vec2 delta = P / num_layers;
		vec2  ofs = base_uv;
		float depth = textureLod(texture_depth, ofs,0.0).r;
		float current_depth = 0.0;
		while(current_depth < depth) {
			ofs -= delta;
			depth = textureLod(texture_depth, ofs,0.0).r;
			current_depth += layer_depth;
		}
		vec2 prev_ofs = ofs + delta;
		float after_depth  = depth - current_depth;
		float before_depth = textureLod(texture_depth, prev_ofs, 0.0).r - current_depth + layer_depth;
		float weight = after_depth / (after_depth - before_depth);
		ofs = mix(ofs,prev_ofs,weight);
)";
		} else {
			code += "\t\tfloat depth = texture(texture_depth, base_uv).r;\n"
					"\t\tvec2 ofs = base_uv - view_dir.xy / view_dir.z * (depth * depth_scale);\n";
		}
		// Shifts the second coordinates by the same offset. This must come before `base_uv` is
		// overwritten, or the difference would be zero.
		if (is_detail_on_uv2) {
			code += "\t\tbase_uv2+=ofs-base_uv;\n";
		}
		code += "\t\tbase_uv=ofs;\n";
		code += "\t}\n";
	}

	void _write_alpha() {
		if (_has(M::FEATURE_REFRACTION)) {
			if (_has(M::FEATURE_NORMAL_MAPPING)) {
				// Reads `NORMALMAP` and `NORMALMAP_DEPTH`, so the fragment function has to set
				// both before this section.
				code += "\tvec3 ref_normal = normalize( mix(NORMAL,TANGENT * NORMALMAP.x + BINORMAL * NORMALMAP.y + "
						"NORMAL * NORMALMAP.z,NORMALMAP_DEPTH) );\n";
			} else {
				code += "\tvec3 ref_normal = NORMAL;\n";
			}
			code += "\tvec2 ref_ofs = SCREEN_UV - ref_normal.xy * dot(" + _sample("texture_refraction") +
					",refraction_texture_channel) * refraction;\n";
			// With a combined alpha of 0.25, three quarters of the screen behind goes into
			// `EMISSION` and `ALBEDO` keeps one quarter. Alpha is then 1, since the background is
			// already mixed in. It adds to `EMISSION` and takes the blur from `ROUGHNESS`, so both
			// must be set earlier.
			code += R"(	float ref_amount = 1.0 - albedo.a * albedo_tex.a;
	EMISSION += textureLod(SCREEN_TEXTURE,ref_ofs,ROUGHNESS * 8.0).rgb * ref_amount;
	ALBEDO *= 1.0 - ref_amount;
	ALPHA = 1.0;
)";
		} else if (_has(M::FEATURE_TRANSPARENT) || _has(M::FLAG_USE_ALPHA_SCISSOR) || _has(M::FLAG_USE_SHADOW_TO_OPACITY) ||
				key.distance_fade == M::DISTANCE_FADE_PIXEL_ALPHA || key.proximity_fade) {
			// Written only when a setting needs it, because a shader that writes `ALPHA` is drawn
			// as transparent.
			code += "\tALPHA = albedo.a * albedo_tex.a;\n";
		}
		// Rebuilds the view position of what is already drawn at this pixel from the depth buffer.
		// It multiplies `ALPHA`, which is why proximity fade is among the conditions above.
		if (key.proximity_fade) {
			code += R"(	float depth_tex = textureLod(DEPTH_TEXTURE,SCREEN_UV,0.0).r;
	vec4 world_pos = INV_PROJECTION_MATRIX * vec4(SCREEN_UV*2.0-1.0,depth_tex*2.0-1.0,1.0);
	world_pos.xyz/=world_pos.w;
	ALPHA*=clamp(1.0-smoothstep(world_pos.z+proximity_fade_distance,world_pos.z,VERTEX.z),0.0,1.0);
)";
		}
	}

	void _write_distance_fade() {
		if (key.distance_fade == M::DISTANCE_FADE_PIXEL_ALPHA) {
			// Distances of 2 and 10 give a pixel 6 units away half of its alpha. `_write_alpha`
			// has set `ALPHA` for this mode.
			code += "\tALPHA*=clamp(smoothstep(distance_fade_min,distance_fade_max,-VERTEX.z),0.0,1.0);\n";
			return;
		}
		if (key.distance_fade == M::DISTANCE_FADE_DISABLED || is_low_feature) {
			return;
		}
		code += "\t{\n";
		// Object dither measures to the object's origin, so the whole object fades evenly; pixel
		// dither measures each pixel by itself.
		if (key.distance_fade == M::DISTANCE_FADE_OBJECT_DITHER) {
			code += "\t\tfloat fade_distance = abs((INV_CAMERA_MATRIX * WORLD_MATRIX[3]).z);\n";
		} else {
			code += "\t\tfloat fade_distance=-VERTEX.z;\n";
		}
		// Drops pixels by a repeating 4 by 4 pattern instead of blending. Pixel (5,2) has x 1, y 2
		// and index 9, so its limit is 0.75 and a fade of 0.6 discards it. A fade of 0 is below
		// every limit and drops all; a fade of 1 is below none and keeps all.
		code += R"(		float fade=clamp(smoothstep(distance_fade_min,distance_fade_max,fade_distance),0.0,1.0);
		int x = int(FRAGCOORD.x) % 4;
		int y = int(FRAGCOORD.y) % 4;
		int index = x + y * 4;
		float limit = 0.0;

		if (x < 8) {
			if (index == 0) limit = 0.0625;
			if (index == 1) limit = 0.5625;
			if (index == 2) limit = 0.1875;
			if (index == 3) limit = 0.6875;
			if (index == 4) limit = 0.8125;
			if (index == 5) limit = 0.3125;
			if (index == 6) limit = 0.9375;
			if (index == 7) limit = 0.4375;
			if (index == 8) limit = 0.25;
			if (index == 9) limit = 0.75;
			if (index == 10) limit = 0.125;
			if (index == 11) limit = 0.625;
			if (index == 12) limit = 1.0;
			if (index == 13) limit = 0.5;
			if (index == 14) limit = 0.875;
			if (index == 15) limit = 0.375;
		}

	if (fade < limit)
		discard;
	}

)";
	}

	void _write_detail() {
		const bool on_uv2 = key.detail_uv == M::DETAIL_UV_2;
		code += "\tvec4 detail_tex = " + _sample("texture_detail_albedo", on_uv2) + ";\n";
		code += "\tvec4 detail_norm_tex = " + _sample("texture_detail_normal", on_uv2) + ";\n";
		// The mask is read at the first coordinates even when the detail pictures use the second.
		code += "\tvec4 detail_mask_tex = " + _sample("texture_detail_mask") + ";\n";
		static constexpr const char *blend_lines[] = {
			"\tvec3 detail = mix(ALBEDO.rgb,detail_tex.rgb,detail_tex.a);\n",
			"\tvec3 detail = mix(ALBEDO.rgb,ALBEDO.rgb+detail_tex.rgb,detail_tex.a);\n",
			"\tvec3 detail = mix(ALBEDO.rgb,ALBEDO.rgb-detail_tex.rgb,detail_tex.a);\n",
			"\tvec3 detail = mix(ALBEDO.rgb,ALBEDO.rgb*detail_tex.rgb,detail_tex.a);\n",
		};
		// Two bits and four lines: `detail`, which the text below reads, is declared for every
		// value.
		_add_word(blend_lines, key.detail_blend_mode);
		code += R"(	vec3 detail_norm = mix(NORMALMAP,detail_norm_tex.rgb,detail_tex.a);
	NORMALMAP = mix(NORMALMAP,detail_norm,detail_mask_tex.r);
	ALBEDO.rgb = mix(ALBEDO.rgb,detail,detail_mask_tex.r);
)";
	}

	// The order matters: coordinates are settled before the first sample, and `ROUGHNESS`,
	// `NORMALMAP` and `EMISSION` are set before `_write_alpha`, which builds on them.
	void _write_fragment() {
		code += "void fragment() {\n";
		if (!is_uv1_triplanar) {
			code += "\tvec2 base_uv = UV;\n";
		}
		if (is_detail_on_uv2 || (_has(M::FEATURE_AMBIENT_OCCLUSION) && _has(M::FLAG_AO_ON_UV2)) ||
				(_has(M::FEATURE_EMISSION) && _has(M::FLAG_EMISSION_ON_UV2))) {
			code += "\tvec2 base_uv2 = UV2;\n";
		}
		// Depth mapping works by moving `base_uv`, which doesn't exist when the first coordinates
		// are triplanar.
		if (_has(M::FEATURE_DEPTH_MAPPING) && !is_low_feature && !is_uv1_triplanar) {
			_write_depth_mapping();
		}

		code += "\tvec4 albedo_tex = " +
				(_has(M::FLAG_USE_POINT_SIZE) ? String("texture(texture_albedo,POINT_COORD)") : _sample("texture_albedo")) + ";\n";
		// Converts before the vertex colour is multiplied in, so that only the picture goes
		// through the curve.
		if (_has(M::FLAG_ALBEDO_TEXTURE_FORCE_SRGB)) {
			code += "\talbedo_tex.rgb = mix(pow((albedo_tex.rgb + vec3(0.055)) * (1.0 / (1.0 + 0.055)),vec3(2.4)),"
					"albedo_tex.rgb.rgb * (1.0 / 12.92),lessThan(albedo_tex.rgb,vec3(0.04045)));\n";
		}
		if (_has(M::FLAG_ALBEDO_FROM_VERTEX_COLOR)) {
			code += "\talbedo_tex *= COLOR;\n";
		}
		code += "\tALBEDO = albedo.rgb * albedo_tex.rgb;\n";
		if (key.texture_metallic) {
			code += "\tfloat metallic_tex = dot(" + _sample("texture_metallic") + ",metallic_texture_channel);\n";
			code += "\tMETALLIC = metallic_tex * metallic;\n";
		} else {
			code += "\tMETALLIC = metallic;\n";
		}
		if (key.texture_roughness) {
			code += "\tfloat roughness_tex = dot(" + _sample("texture_roughness") + ",roughness_texture_channel);\n";
			code += "\tROUGHNESS = roughness_tex * roughness;\n";
		} else {
			code += "\tROUGHNESS = roughness;\n";
		}
		code += "\tSPECULAR = specular;\n";
		if (_has(M::FEATURE_NORMAL_MAPPING)) {
			code += "\tNORMALMAP = " + _sample("texture_normal") + ".rgb;\n";
			code += "\tNORMALMAP_DEPTH = normal_scale;\n";
		}
		if (_has(M::FEATURE_EMISSION)) {
			code += "\tvec3 emission_tex = " + _sample("texture_emission", _has(M::FLAG_EMISSION_ON_UV2)) + ".rgb;\n";
			code += key.emission_op == M::EMISSION_OP_ADD ? "\tEMISSION = (emission.rgb+emission_tex)*emission_energy;\n"
														  : "\tEMISSION = (emission.rgb*emission_tex)*emission_energy;\n";
		}
		_write_alpha();
		_write_distance_fade();

		if (_has(M::FEATURE_RIM)) {
			code += "\tvec2 rim_tex = " + _sample("texture_rim") + ".xy;\n";
			code += "\tRIM = rim*rim_tex.x;\tRIM_TINT = rim_tint*rim_tex.y;\n";
		}
		if (_has(M::FEATURE_CLEARCOAT)) {
			code += "\tvec2 clearcoat_tex = " + _sample("texture_clearcoat") + ".xy;\n";
			code += "\tCLEARCOAT = clearcoat*clearcoat_tex.x;\tCLEARCOAT_GLOSS = clearcoat_gloss*clearcoat_tex.y;\n";
		}
		if (_has(M::FEATURE_ANISOTROPY)) {
			// The swizzle moves the picture's alpha into `.b`, where it scales the strength. Red
			// and green hold a direction, stretched from 0..1 to -1..1, so 0.5 means no flow on
			// that axis.
			code += "\tvec3 anisotropy_tex = " + _sample("texture_flowmap") + ".rga;\n";
			code += "\tANISOTROPY = anisotropy_ratio*anisotropy_tex.b;\n"
					"\tANISOTROPY_FLOW = anisotropy_tex.rg*2.0-1.0;\n";
		}
		if (_has(M::FEATURE_AMBIENT_OCCLUSION)) {
			code += "\tAO = dot(" + _sample("texture_ambient_occlusion", _has(M::FLAG_AO_ON_UV2)) + ",ao_texture_channel);\n";
			code += "\tAO_LIGHT_AFFECT = ao_light_affect;\n";
		}
		if (_has(M::FEATURE_SUBSURACE_SCATTERING)) {
			code += "\tfloat sss_tex = " + _sample("texture_subsurface_scattering") + ".r;\n";
			code += "\tSSS_STRENGTH=subsurface_scattering_strength*sss_tex;\n";
		}
		if (_has(M::FEATURE_TRANSMISSION)) {
			code += "\tvec3 transmission_tex = " + _sample("texture_transmission") + ".rgb;\n";
			code += "\tTRANSMISSION = (transmission.rgb+transmission_tex);\n";
		}
		if (_has(M::FEATURE_DETAIL)) {
			_write_detail();
		}
		if (_has(M::FLAG_USE_ALPHA_SCISSOR)) {
			code += "\tALPHA_SCISSOR=alpha_scissor_threshold;\n";
		}
		code += "}\n";
	}

public:
	SpatialShaderWriter(const SpatialShaderKey &p_key, bool p_is_low_feature) : key(p_key), is_low_feature(p_is_low_feature) {}

	// Uniforms and varyings have to be declared before the functions that use them, and the
	// triplanar helper before the fragment function. Meant to be called once per object.
	String write() {
		_write_render_modes();
		_write_uniforms();
		_write_vertex();
		_write_triplanar_function();
		_write_fragment();
		return code;
	}
};

} // namespace

// The text depends on nothing but these two arguments, so equal keys with the same feature level
// give equal code.
String make_spatial_shader_code(const SpatialShaderKey &p_key, bool p_is_low_feature) {
	return SpatialShaderWriter(p_key, p_is_low_feature).write();
}
