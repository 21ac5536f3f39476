// The storage of an OpenGL renderer on a real context. Each message of OpenGL fails the test.
#pragma once

#include "drivers/gles2/rasterizer_storage_gles2.h"
#include "drivers/gles3/rasterizer_storage_gles3.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/shader_language/shader_types.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/gl_context.h"
#include "tests/reports.h"

#include <gtest/gtest.h>
#include <memory>

template <typename Storage, gl::Version VERSION>
class GLESStorage : public testing::Test {
	struct Shared {
		const ShaderTypes types;
		// Settings, and the way in which surfaces are packed, are the server's.
		VisualServerRaster server;
		GLContext context{ 64, 64, VERSION };
		Storage storage;

		Shared() { storage.initialize(); }
	};
	// A context takes its time: the tests of a suite share one.
	static inline std::unique_ptr<Shared> shared;

protected:
	VisualServer &server = shared->server;
	GLContext &context = shared->context;
	Storage &storage = shared->storage;

	static void SetUpTestSuite() {
		RasterizerHeadless::make_current();
		shared = std::make_unique<Shared>();
	}
	static void TearDownTestSuite() { shared.reset(); }
	~GLESStorage() override { EXPECT_EQ(context.take_messages(), ""); }

	template <typename T = uint8_t>
	static std::vector<T> read_buffer(GLuint p_buffer, size_t p_count) {
		std::vector<T> data(p_count);
		gl::BindBuffer(GL_ARRAY_BUFFER, p_buffer);
		gl::GetBufferSubData(GL_ARRAY_BUFFER, 0, p_count * sizeof(T), data.data());
		return data;
	}
};

using GLES3Storage = GLESStorage<RasterizerStorageGLES3, gl::Version::OPENGL_3_3>;
using GLES2Storage = GLESStorage<RasterizerStorageGLES2, gl::Version::OPENGL_2_1>;
