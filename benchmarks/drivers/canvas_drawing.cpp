// How long a frame of sprites takes, against a program that knows what it draws and does nothing else.
#include "benchmarks/benchmark.h"
#include "core/engine/engine.h"
#include "core/engine/project_settings.h"
#include "core/register_core_types.h"
#include "core/text/print_string.h"
#include "drivers/gles3/rasterizer_gles3.h"
#include "servers/visual/shader_language/shader_types.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/gl_context.h"
#include "tests/headless_os.h"

// The bare program's shader has half of this written into it as 500, so the two must change
// together.
static constexpr int SIZE = 1000;
static constexpr int SPRITE_COUNT = 10000;

// Lays the sprites out in rows of 100, ten pixels apart, so that 10,000 of them fill the target:
// sprite 1234 lies at (340, 120).
static Vector2 get_place(int p_sprite) { return Vector2(p_sprite % 100 * 10, p_sprite / 100 * 10); }

// A program that draws its sprites from one buffer, which it writes anew for each frame.
class BareProgram {
	// Four floats in a row, which the shader reads as one vec4: the place in xy and the texture
	// coordinates in zw.
	struct Vertex {
		float x, y, u, v;
	};
	// Only refers to the caller's list, which must outlive this object.
	const std::vector<GLuint> &_textures;
	GLuint _program = 0;
	GLuint _framebuffer = 0;
	GLuint _target = 0;
	GLuint _array = 0;
	GLuint _buffer = 0;
	std::vector<Vertex> _vertices;

	// Attaches to _program, so the program must be created before this and linked after both
	// shaders.
	GLuint _compile(GLenum p_type, const char *p_text) const {
		const GLuint shader = gl::CreateShader(p_type);
		gl::ShaderSource(shader, 1, &p_text, nullptr);
		gl::CompileShader(shader);
		gl::AttachShader(_program, shader);
		return shader;
	}

public:
	explicit BareProgram(const std::vector<GLuint> &p_textures) : _textures(p_textures) {
		_program = gl::CreateProgram();
		// Maps pixels to clip space: 0 becomes -1, 500 becomes 0 and 1000 becomes 1.
		_compile(GL_VERTEX_SHADER,
				"#version 330\nlayout(location = 0) in vec4 vertex; out vec2 uv; void main() { uv = vertex.zw; "
				"gl_Position = vec4(vertex.xy / 500.0 - 1.0, 0.0, 1.0); }");
		_compile(GL_FRAGMENT_SHADER,
				"#version 330\nin vec2 uv; uniform sampler2D image; out vec4 color; void main() { color = texture(image, uv); }");
		gl::LinkProgram(_program);
		gl::GenTextures(1, &_target);
		gl::BindTexture(GL_TEXTURE_2D, _target);
		gl::TexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, SIZE, SIZE, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
		gl::GenFramebuffers(1, &_framebuffer);
		gl::BindFramebuffer(GL_FRAMEBUFFER, _framebuffer);
		gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, _target, 0);
		gl::GenVertexArrays(1, &_array);
		gl::GenBuffers(1, &_buffer);
		gl::BindVertexArray(_array);
		gl::BindBuffer(GL_ARRAY_BUFFER, _buffer);
		gl::EnableVertexAttribArray(0);
		// The vertex array remembers the buffer bound at this moment, so the binding above has to
		// come first. draw() can then refill the same buffer without describing it again.
		gl::VertexAttribPointer(0, 4, GL_FLOAT, GL_FALSE, sizeof(Vertex), nullptr);
		gl::BindVertexArray(0);
	}

	void draw() {
		// Keeps the memory of the last frame, so only the first one has to grow the list.
		_vertices.clear();
		for (int i = 0; i < SPRITE_COUNT; ++i) {
			const Vector2 from = get_place(i);
			const Vector2 to = from + Vector2(8, 8);
			// Two triangles that share a diagonal, so sprite i owns the vertices from i * 6 to i *
			// 6 + 5.
			for (const Vertex &vertex : { Vertex{ from.x, from.y, 0, 0 }, { to.x, from.y, 1, 0 }, { to.x, to.y, 1, 1 },
						 { from.x, from.y, 0, 0 }, { to.x, to.y, 1, 1 }, { from.x, to.y, 0, 1 } }) {
				_vertices.push_back(vertex);
			}
		}
		gl::BindFramebuffer(GL_FRAMEBUFFER, _framebuffer);
		gl::Viewport(0, 0, SIZE, SIZE);
		gl::ClearColor(0, 0, 0, 1);
		gl::Clear(GL_COLOR_BUFFER_BIT);
		gl::Enable(GL_BLEND);
		gl::BlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
		// The renderer relies on its own staying where it is.
		GLint last_program = 0;
		gl::GetIntegerv(GL_CURRENT_PROGRAM, &last_program);
		gl::UseProgram(_program);
		gl::BindVertexArray(_array);
		gl::BindBuffer(GL_ARRAY_BUFFER, _buffer);
		gl::BufferData(GL_ARRAY_BUFFER, _vertices.size() * sizeof(Vertex), _vertices.data(), GL_STREAM_DRAW);
		// With one texture, a single call draws all 60,000 vertices. With several, neighbouring
		// sprites differ, so each needs its own binding and a call for 6 vertices.
		const int run = _textures.size() == 1 ? SPRITE_COUNT : 1;
		for (int i = 0; i < SPRITE_COUNT; i += run) {
			gl::BindTexture(GL_TEXTURE_2D, _textures[i % _textures.size()]);
			gl::DrawArrays(GL_TRIANGLES, i * 6, run * 6);
		}
		gl::BindVertexArray(0);
		gl::UseProgram(last_program);
		// Waits until the drawing is done. Otherwise the time would cover little more than
		// queueing it, and the rest could fall into the engine's next turn.
		gl::Finish();
	}
};

// A window-sized viewport with one canvas, ready to be filled with items and measured. The order
// of the members matters: the context is made first and destroyed last, so the server has one for
// its whole life, and the canvas and viewport are made from a server that already exists.
struct DrawingStage {
	const GLContext context{ 64, 64 };
	const ShaderTypes types;
	VisualServerRaster server;
	const RID canvas = server.canvas_create();
	const RID viewport = server.viewport_create();
	std::vector<RID> textures;
	std::vector<GLuint> texture_names;

	explicit DrawingStage(int p_texture_count) {
		// A global switch that stays off for the rest of the process, so the server's messages
		// don't mix with the figures.
		print_line_enabled = false;
		server.init();
		// Eight bits for each channel, which software draws quickest.
		server.viewport_set_hdr(viewport, false);
		server.viewport_set_size(viewport, SIZE, SIZE);
		server.viewport_attach_canvas(viewport, canvas);
		server.viewport_set_update_mode(viewport, VisualServer::VIEWPORT_UPDATE_ALWAYS);
		server.viewport_set_active(viewport, true);
		const Ref<Image> image(memnew(Image(8, 8, false, Image::FORMAT_RGBA8)));
		image->fill(Color(1, 0.5, 0));
		for (int i = 0; i < p_texture_count; ++i) {
			const RID texture = server.texture_create();
			server.texture_allocate(texture, 8, 8, 0, Image::FORMAT_RGBA8, VisualServer::TEXTURE_TYPE_2D, 0);
			server.texture_set_data(texture, image);
			textures.push_back(texture);
			// Passes on the GL names of the server's textures, so that the bare program draws with
			// the very same ones.
			texture_names.push_back(server.texture_get_texid(texture));
		}
	}
	void measure(const char *p_name, double p_limit) {
		BareProgram bare(texture_names);
		compare(
				p_name, p_limit, [this] { server.draw(false, 0.016); }, [&bare] { bare.draw(); });
		// Shuts the server down, so a stage can be measured only once, after all its items have
		// been added.
		server.finish();
	}
};

BENCHMARK(canvas_drawing) {
	register_core_types();
	HeadlessOS *os = memnew(HeadlessOS);
	Engine *engine = memnew(Engine);
	memnew(ProjectSettings);
	// Comes before the first stage, whose server is built as one of its members.
	RasterizerGLES3::make_current();
	for (const int texture_count : { 1, 100 }) {
		// Each pass has its own stage, and the old one with its context is gone before the next is
		// made.
		DrawingStage stage(texture_count);
		for (int i = 0; i < SPRITE_COUNT; ++i) {
			const RID item = stage.server.canvas_item_create();
			stage.server.canvas_item_set_parent(item, stage.canvas);
			stage.server.canvas_item_set_transform(item, Transform2D(0, get_place(i)));
			// The same choice by remainder as in the bare program: with 100 textures, sprite 250
			// takes texture 50 on both sides.
			stage.server.canvas_item_add_texture_rect(item, Rect2(0, 0, 8, 8), stage.textures[i % texture_count]);
		}
		stage.measure(texture_count == 1 ? "10,000 sprites of one texture" : "10,000 sprites of 100 textures by turns", 1.3);
	}
	{
		DrawingStage stage(1);
		for (int i = 0; i < SPRITE_COUNT / 10; ++i) {
			const RID item = stage.server.canvas_item_create();
			stage.server.canvas_item_set_parent(item, stage.canvas);
			// Label 3 holds the letters 30 to 39. They are placed by their own rectangles, as the
			// item gets no transform, and together they cover the same 10,000 squares that the
			// bare program draws.
			for (int letter = i * 10; letter < i * 10 + 10; ++letter) {
				stage.server.canvas_item_add_texture_rect_region(item, Rect2(get_place(letter), Size2(8, 8)), stage.textures[0],
						Rect2(0, 0, 8, 8), Color(1, 1, 1), false, RID(), false);
			}
		}
		stage.measure("1,000 labels of ten letters", 1.3);
	}
	{
		DrawingStage stage(1);
		for (int i = 0; i < SPRITE_COUNT / 10; ++i) {
			const RID item = stage.server.canvas_item_create();
			stage.server.canvas_item_set_parent(item, stage.canvas);
			for (int line = i * 10; line < i * 10 + 10; ++line) {
				const Vector2 from = get_place(line);
				stage.server.canvas_item_add_line(item, from + Vector2(0, 4), from + Vector2(8, 4), Color(1, 0.5, 0), 8);
			}
		}
		stage.measure("1,000 drawings of ten thick lines", 2.5);
	}
	// The stages are gone by now, as their scopes have ended, so nothing still draws when the
	// settings and the engine go.
	memdelete(ProjectSettings::get_singleton());
	memdelete(engine);
	memdelete(os);
	unregister_core_types();
}
