// The light in a probe's cells, as a texture that is filled slice by slice.
#include "drivers/gles3/rasterizer_storage_gles3.h"

// The checks come before anything is allocated, so a refused size or compression returns an empty
// RID and leaves nothing behind.
RID RasterizerStorageGLES3::gi_probe_dynamic_data_create(int p_width, int p_height, int p_depth, GIProbeCompression p_compression) {
	GLint max_size = 0;
	gl::GetIntegerv(GL_MAX_3D_TEXTURE_SIZE, &max_size);
	FAIL_IF_V(p_width < 1 || p_height < 1 || p_depth < 1, RID());
	FAIL_IF_V(p_width > max_size || p_height > max_size || p_depth > max_size, RID());
	FAIL_IF_V(p_compression != GI_PROBE_UNCOMPRESSED, RID(), "OpenGL compresses flat textures only.");

	GIProbeData *gipd = memnew(GIProbeData);
	gipd->width = p_width;
	gipd->height = p_height;
	gipd->depth = p_depth;
	gl::ActiveTexture(GL_TEXTURE0);
	gl::BindTexture(GL_TEXTURE_3D, gipd->texture.make());
	int size = 0;
	// The chain ends once the shortest side is 1, since another shift would make it 0. For
	// 64x32x16 the shortest sides are 16, 8, 4, 2 and 1, which makes five levels, the last of them
	// 4x2x1.
	do {
		const int level = gipd->level_count++;
		const int width = p_width >> level;
		const int height = p_height >> level;
		const int depth = p_depth >> level;
		// A null pointer only reserves the level; its texels are undefined until
		// gi_probe_dynamic_data_update() writes them.
		gl::TexImage3D(GL_TEXTURE_3D, level, GL_RGBA8, width, height, depth, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
		size = MIN(width, MIN(height, depth));
	} while (size > 1);
	gl::TexParameteri(GL_TEXTURE_3D, GL_TEXTURE_MIN_FILTER, GL_LINEAR_MIPMAP_LINEAR);
	gl::TexParameteri(GL_TEXTURE_3D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
	gl::TexParameteri(GL_TEXTURE_3D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
	gl::TexParameteri(GL_TEXTURE_3D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
	gl::TexParameteri(GL_TEXTURE_3D, GL_TEXTURE_WRAP_R, GL_CLAMP_TO_EDGE);
	gl::TexParameteri(GL_TEXTURE_3D, GL_TEXTURE_BASE_LEVEL, 0);
	// The chain can stop short of 1x1x1, and without this limit OpenGL would hold the texture
	// incomplete for mipmap filtering.
	gl::TexParameteri(GL_TEXTURE_3D, GL_TEXTURE_MAX_LEVEL, gipd->level_count - 1);
	gl::BindTexture(GL_TEXTURE_3D, 0);
	return gi_probe_data_owner.make_rid(gipd);
}

// `p_texels` must hold four bytes for each cell of the given slices, at the size of that level and
// without padding.
void RasterizerStorageGLES3::gi_probe_dynamic_data_update(
		const RID &p_data, int p_depth_slice, int p_slice_count, int p_mipmap, const void *p_texels) {
	const GIProbeData *gipd = get_gi_probe_data(p_data);
	FAIL_IF(!gipd);
	FAIL_INDEX(p_mipmap, gipd->level_count);
	// Subtracting on the right keeps the sum of two large arguments from overflowing. With 8
	// slices in a level, two from slice 6 fit, two from slice 7 don't.
	FAIL_IF(p_depth_slice < 0 || p_slice_count < 1 || p_depth_slice > (gipd->depth >> p_mipmap) - p_slice_count);
	const int width = gipd->width >> p_mipmap;
	const int height = gipd->height >> p_mipmap;
	gl::ActiveTexture(GL_TEXTURE0);
	gl::BindTexture(GL_TEXTURE_3D, gipd->texture);
	gl::PixelStorei(GL_UNPACK_ALIGNMENT, 1);
	gl::TexSubImage3D(GL_TEXTURE_3D, p_mipmap, 0, 0, p_depth_slice, width, height, p_slice_count, GL_RGBA, GL_UNSIGNED_BYTE, p_texels);
	gl::BindTexture(GL_TEXTURE_3D, 0);
}
