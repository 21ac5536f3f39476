// The storage of the OpenGL 3.3 renderer on a real context. Each message of OpenGL fails the test.
#pragma once

#include "drivers/gles3/rasterizer_storage_gles3.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/shader_language/shader_types.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/gl_context.h"
#include "tests/reports.h"

#include <gtest/gtest.h>
#include <memory>

class GLES3Storage : public testing::Test {
	struct Shared {
		const ShaderTypes types;
		// Settings, and the way in which surfaces are packed, are the server's.
		VisualServerRaster server;
		GLContext context;
		RasterizerStorageGLES3 storage;

		Shared() { storage.initialize(); }
	};
	// A context takes its time: the tests of a suite share one.
	static inline std::unique_ptr<Shared> shared;

protected:
	VisualServer &server = shared->server;
	GLContext &context = shared->context;
	RasterizerStorageGLES3 &storage = shared->storage;

	static void SetUpTestSuite() {
		RasterizerHeadless::make_current();
		shared = std::make_unique<Shared>();
	}
	static void TearDownTestSuite() { shared.reset(); }
	~GLES3Storage() override { EXPECT_EQ(context.take_messages(), ""); }

	template <typename T = uint8_t>
	static std::vector<T> read_buffer(GLuint p_buffer, size_t p_count) {
		std::vector<T> data(p_count);
		gl::BindBuffer(GL_ARRAY_BUFFER, p_buffer);
		gl::GetBufferSubData(GL_ARRAY_BUFFER, 0, p_count * sizeof(T), data.data());
		return data;
	}
};
