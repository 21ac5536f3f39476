// How long a view of many cubes takes, against a program that knows what it draws and does nothing else, and against one instance that has
// them all.
#include "benchmarks/benchmark.h"
#include "core/engine/engine.h"
#include "core/engine/project_settings.h"
#include "core/register_core_types.h"
#include "core/text/print_string.h"
#include "drivers/gles2/rasterizer_gles2.h"
#include "drivers/gles3/rasterizer_gles3.h"
#include "servers/visual/shader_language/shader_types.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/gl_context.h"
#include "tests/headless_os.h"

static constexpr int SIZE = 512;
static constexpr int CUBE_COUNT = 10000;

// A grid of 100 by 100 around the origin, one unit apart: cube 250 has x = 250 % 100 - 50 = 0 and
// y = 250 / 100 - 50 = -48. The mesh reaches from -1 to 1, so a turned cube reaches at most about
// 0.42 sideways and cannot touch its neighbour.
static Transform get_transform(int p_cube) {
	return Transform(
			Basis(Vector3(0, 1, 0), p_cube * 0.1f).scaled(Vector3(0.3, 0.3, 0.3)), Vector3(p_cube % 100 - 50, p_cube / 100 - 50, 0));
}

// Has to agree with the angle and the near and far planes that measure() gives the server's
// camera, and with the square viewport; otherwise the two sides draw different pictures.
static CameraMatrix get_projection() {
	CameraMatrix projection;
	projection.set_perspective(60, 1, 0.1, 200);
	return projection;
}
// From 90 units away, half of a 60 degree view covers 90 * tan(30°) = 52 units at the grid, whose
// cubes end at about 50.4, so no cube falls outside the view.
static const Transform CAMERA(Basis(), Vector3(0, 0, 90));

// A matrix and a draw for each cube, and light for each pixel: a sun, and as many lamps as reach it.
class BareScene {
	GLuint _program = 0;
	GLuint _framebuffer = 0;
	GLuint _array = 0;
	std::vector<CameraMatrix> _matrices;

	void _compile(GLenum p_type, const char *p_text) const {
		const GLuint shader = gl::CreateShader(p_type);
		gl::ShaderSource(shader, 1, &p_text, nullptr);
		gl::CompileShader(shader);
		gl::AttachShader(_program, shader);
	}

public:
	// Of the mesh.
	BareScene(GLuint p_vertices, GLuint p_indices, bool p_is_lit, int p_lamp_count) {
		// The two buffers belong to the server's mesh and are only referenced here, so the mesh
		// has to live as long as this object draws.
		_program = gl::CreateProgram();
		_compile(GL_VERTEX_SHADER,
				"#version 330\nlayout(location = 0) in vec4 vertex; layout(location = 1) in vec3 normal; uniform mat4 world;"
				" uniform mat4 camera; out vec3 place; out vec3 side; void main() { vec4 p = world * vertex; place = p.xyz;"
				" side = mat3(world) * normal; gl_Position = camera * p; }");
		// A lamp fades linearly to nothing at 10 units, the range of the server's lamps: at a
		// distance of 5 its factor is 1 - 5 / 10 = 0.5. The plain version has no loop at all.
		_compile(GL_FRAGMENT_SHADER,
				p_is_lit ? "#version 330\nin vec3 place; in vec3 side; uniform int lamps; out vec4 color; void main() {"
						   " vec3 n = normalize(side); float light = max(n.z, 0.0); for (int i = 0; i < lamps; i++) {"
						   " vec3 way = vec3(float(i), 0.0, 3.0) - place; light += max(dot(n, normalize(way)), 0.0)"
						   " * max(1.0 - length(way) / 10.0, 0.0); } color = vec4(vec3(light), 1.0); }"
						 : "#version 330\nout vec4 color; void main() { color = vec4(1.0); }");
		gl::LinkProgram(_program);
		gl::UseProgram(_program);
		// Sets a uniform of the program in use, hence the call before it. The plain program has no
		// such uniform; its location is then -1, which OpenGL ignores.
		gl::Uniform1i(gl::GetUniformLocation(_program, "lamps"), p_lamp_count);
		GLuint target = 0;
		gl::GenTextures(1, &target);
		gl::BindTexture(GL_TEXTURE_2D, target);
		gl::TexImage2D(GL_TEXTURE_2D, 0, GL_RGBA16F, SIZE, SIZE, 0, GL_RGBA, GL_HALF_FLOAT, nullptr);
		GLuint depth = 0;
		gl::GenRenderbuffers(1, &depth);
		gl::BindRenderbuffer(GL_RENDERBUFFER, depth);
		gl::RenderbufferStorage(GL_RENDERBUFFER, GL_DEPTH24_STENCIL8, SIZE, SIZE);
		gl::GenFramebuffers(1, &_framebuffer);
		gl::BindFramebuffer(GL_FRAMEBUFFER, _framebuffer);
		gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, target, 0);
		gl::FramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_RENDERBUFFER, depth);
		gl::GenVertexArrays(1, &_array);
		gl::BindVertexArray(_array);
		gl::BindBuffer(GL_ARRAY_BUFFER, p_vertices);
		// Each vertex takes 24 bytes: three floats of place, then from byte 12 on three floats of
		// normal. This rests on the mesh being added with flags of 0, thus without compressed
		// attributes.
		gl::VertexAttribPointer(0, 3, GL_FLOAT, GL_FALSE, 24, nullptr);
		gl::VertexAttribPointer(1, 3, GL_FLOAT, GL_FALSE, 24, reinterpret_cast<const void *>(12));
		gl::EnableVertexAttribArray(0);
		gl::EnableVertexAttribArray(1);
		// The vertex array remembers this binding, so it has to be made while _array is bound;
		// draw() then needs to bind the array alone.
		gl::BindBuffer(GL_ELEMENT_ARRAY_BUFFER, p_indices);
		gl::BindVertexArray(0);
		for (int i = 0; i < CUBE_COUNT; ++i) {
			_matrices.push_back(CameraMatrix(get_transform(i)));
		}
	}
	void draw() const {
		gl::BindFramebuffer(GL_FRAMEBUFFER, _framebuffer);
		gl::Viewport(0, 0, SIZE, SIZE);
		// Has to precede the clear, which leaves the depths as they are while writing them is off.
		gl::DepthMask(GL_TRUE);
		gl::Clear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
		gl::Enable(GL_DEPTH_TEST);
		gl::Enable(GL_CULL_FACE);
		gl::Disable(GL_BLEND);
		gl::UseProgram(_program);
		const CameraMatrix camera = get_projection() * CameraMatrix(CAMERA.affine_inverse());
		gl::UniformMatrix4fv(gl::GetUniformLocation(_program, "camera"), 1, GL_FALSE, camera.matrix[0]);
		const GLint world = gl::GetUniformLocation(_program, "world");
		gl::BindVertexArray(_array);
		// The second pass meets the same depths that the first has written; with GL_LESS it would
		// drop every pixel.
		gl::DepthFunc(GL_LEQUAL);
		// First their depths alone, as projects have it unless they say otherwise.
		for (const bool has_color : { false, true }) {
			// The first pass writes no color, so in the second only the nearest surfaces pass and
			// show their light. Together they make 20,000 draws.
			gl::ColorMask(has_color, has_color, has_color, has_color);
			for (const CameraMatrix &matrix : _matrices) {
				gl::UniformMatrix4fv(world, 1, GL_FALSE, matrix.matrix[0]);
				gl::DrawElements(GL_TRIANGLES, 36, GL_UNSIGNED_SHORT, nullptr);
			}
		}
		gl::BindVertexArray(0);
		gl::UseProgram(0);
		gl::Finish();
	}
};

// 24 vertices with a place and a normal, and 36 indices.
static Array make_cube() {
	PoolVector<Vector3> vertices;
	PoolVector<Vector3> normals;
	PoolVector<int> indices;
	for (int side = 0; side < 6; ++side) {
		Vector3 normal;
		// Two sides for each axis: side 3 has axis 3 / 2 = 1 and sign +1, so its normal is (0, 1,
		// 0).
		normal[side / 2] = side % 2 ? 1 : -1;
		// Moving the components round by one gives another axis, at right angles to the normal:
		// (0, 1, 0) becomes (1, 0, 0), and up is then (0, 0, 1).
		const Vector3 right(normal.y, normal.z, normal.x);
		const Vector3 up = right.cross(normal);
		for (const Vector2 &corner : { Vector2(-1, -1), Vector2(-1, 1), Vector2(1, 1), Vector2(1, -1) }) {
			vertices.push_back(normal + right * corner.x + up * corner.y);
			normals.push_back(normal);
		}
		// Two triangles that share the diagonal from corner 0 to corner 2; side 3 yields 12, 13,
		// 14 and 12, 14, 15.
		for (const int index : { 0, 1, 2, 0, 2, 3 }) {
			indices.push_back(side * 4 + index);
		}
	}
	Array arrays;
	arrays.resize(VisualServer::ARRAY_MAX);
	arrays[VisualServer::ARRAY_VERTEX] = vertices;
	arrays[VisualServer::ARRAY_NORMAL] = normals;
	arrays[VisualServer::ARRAY_INDEX] = indices;
	return arrays;
}

static void measure(gl::Version p_version, const char *p_name, double p_limit, bool p_is_lit, int p_lamp_count) {
	// Declared first and hence destroyed last, so the context outlives the server and the bare
	// scene, which use it.
	const GLContext context(64, 64, p_version);
	(p_version == gl::Version::OPENGL_2_1 ? RasterizerGLES2::make_current : RasterizerGLES3::make_current)();
	const ShaderTypes types;
	VisualServerRaster server;
	server.init();
	const RID scenario = server.scenario_create();
	const RID camera = server.camera_create();
	server.camera_set_perspective(camera, 60, 0.1, 200);
	server.camera_set_transform(camera, CAMERA);
	const RID viewport = server.viewport_create();
	server.viewport_set_size(viewport, SIZE, SIZE);
	server.viewport_set_scenario(viewport, scenario);
	server.viewport_attach_camera(viewport, camera);
	server.viewport_set_update_mode(viewport, VisualServer::VIEWPORT_UPDATE_ALWAYS);
	server.viewport_set_active(viewport, true);
	const RID mesh = server.mesh_create();
	server.mesh_add_surface_from_arrays(mesh, VisualServer::PRIMITIVE_TRIANGLES, make_cube(), Array(), 0);
	// The counterpart of the bare program that writes plain white; lit cubes are given no material
	// of their own.
	if (!p_is_lit) {
		const RID shader = server.shader_create();
		server.shader_set_code(shader, "shader_type spatial; render_mode unshaded;");
		const RID material = server.material_create();
		server.material_set_shader(material, shader);
		server.mesh_surface_set_material(mesh, 0, material);
	}
	for (int i = 0; i < CUBE_COUNT; ++i) {
		server.instance_set_transform(server.instance_create2(mesh, scenario), get_transform(i));
	}
	const RID sun = server.directional_light_create();
	server.light_set_param(sun, VisualServer::LIGHT_PARAM_CONTACT_SHADOW_SIZE, 0);
	server.instance_create2(sun, scenario);
	for (int i = 0; i < p_lamp_count; ++i) {
		const RID light = server.omni_light_create();
		server.light_set_param(light, VisualServer::LIGHT_PARAM_RANGE, 10);
		server.light_set_param(light, VisualServer::LIGHT_PARAM_CONTACT_SHADOW_SIZE, 0);
		server.instance_set_transform(
				server.instance_create2(light, scenario), Transform(Basis(), Vector3(i % 10 * 10 - 45, i / 10 * 10 - 45, 3)));
	}
	const auto *surface = RasterizerStorageGLES::get_surface(static_cast<RasterizerStorageGLES *>(VSG::storage)->get_mesh(mesh), 0);
	// Each pixel of the hundred lamps sees about three.
	const BareScene bare(surface->vertex_id, surface->index_id, p_is_lit, p_lamp_count > 0 ? 3 : 0);
	compare(
			p_name, p_limit, [&] { server.draw(false, 0.016); }, [&] { bare.draw(); });
	if (p_is_lit) {
		server.finish();
		return;
	}

	const RID multimesh = server.multimesh_create();
	server.multimesh_allocate(multimesh, CUBE_COUNT, VisualServer::MULTIMESH_TRANSFORM_3D, VisualServer::MULTIMESH_COLOR_NONE);
	server.multimesh_set_mesh(multimesh, mesh);
	for (int i = 0; i < CUBE_COUNT; ++i) {
		server.multimesh_instance_set_transform(multimesh, i, get_transform(i));
	}
	// In a scenario of its own the multimesh is drawn without the single cubes. The sun is missing
	// there, too, but the unshaded material makes no use of it.
	const RID other_scenario = server.scenario_create();
	server.instance_create2(multimesh, other_scenario);
	const auto draw = [&](const RID &p_scenario) {
		server.viewport_set_scenario(viewport, p_scenario);
		server.draw(false, 0.016);
		// Without this, commands still queued from one side could be timed with the other.
		gl::Finish();
	};
	compare(
			"  against a multimesh of them", 1.5, [&] { draw(scenario); }, [&] { draw(other_scenario); });
	server.finish();
}

BENCHMARK(scene_drawing) {
	register_core_types();
	HeadlessOS *os = memnew(HeadlessOS);
	Engine *engine = memnew(Engine);
	ProjectSettings *settings = memnew(ProjectSettings);
	// Set before the first measure(), as each call makes a new server that is to find these
	// values.
	settings->set_setting("rendering/quality/directional_shadow/size", 256);
	settings->set_setting("rendering/quality/shadows/filter_mode", 1);
	print_line_enabled = false;
	measure(gl::Version::OPENGL_3_3, "10,000 plain cubes", 1.5, false, 0);
	// In software every branch of the scene's program takes its time for each pixel, whether it is needed or not.
	measure(gl::Version::OPENGL_3_3, "10,000 cubes in the sun", 0, true, 0);
	measure(gl::Version::OPENGL_3_3, "10,000 cubes among 100 lamps", 0, true, 100);
	measure(gl::Version::OPENGL_2_1, "the same with OpenGL 2.1: plain", 1.5, false, 0);
	measure(gl::Version::OPENGL_2_1, "in the sun", 0, true, 0);
	measure(gl::Version::OPENGL_2_1, "among 100 lamps", 0, true, 100);
	memdelete(settings);
	memdelete(engine);
	memdelete(os);
	unregister_core_types();
}
