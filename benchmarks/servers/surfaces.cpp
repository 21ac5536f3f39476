/*
 * Times packing a million vertices from separate arrays into one buffer, and unpacking them again,
 * against plain copies of the same arrays. Packing ends in the mesh_add_surface() of the local
 * Server, which keeps the buffer; unpacking gets it back through the getters. The comparisons
 * therefore have to run in this order, or there would be nothing to unpack.
 */
#include "benchmarks/benchmark.h"
#include "core/register_core_types.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"

#include <cstring>

BENCHMARK(surfaces) {
	register_core_types();
	{
		constexpr int COUNT = 1'000'000;
		PoolVector<Vector3> points;
		PoolVector<real_t> tangents;
		PoolVector<Vector2> uvs;
		points.resize(COUNT);
		tangents.resize(COUNT * 4);
		uvs.resize(COUNT);
		// A grid of 1000 by 1000 points between 0 and 1: vertex 234,567 is at (0.567, 0.234,
		// 0.0005), with (0.567, 0.234) as its UV.
		for (int i = 0; i < COUNT; ++i) {
			points.write()[i] = Vector3(i % 1000, i / 1000, 0.5f) / 1000;
			uvs.write()[i] = Vector2(i % 1000, i / 1000) / 1000;
		}
		std::fill_n(tangents.write().ptr(), COUNT * 4, 0.5f);
		Array arrays;
		arrays.resize(VisualServer::ARRAY_MAX);
		// The points serve as normals as well, which is why copy() below lists them twice.
		arrays[VisualServer::ARRAY_VERTEX] = points;
		arrays[VisualServer::ARRAY_NORMAL] = points;
		arrays[VisualServer::ARRAY_TANGENT] = tangents;
		arrays[VisualServer::ARRAY_TEX_UV] = uvs;

		// Keeps what it is given, as a renderer without a window does.
		struct Server : VisualServerRaster {
			// The buffer of the last surface added. The getters ignore which mesh and surface they
			// are asked for, so there is room for just one.
			PoolVector<uint8_t> vertices;
			void mesh_add_surface(const RID &, uint32_t, PrimitiveType, const Array &, const PoolVector<uint8_t> &p_array, int,
					const PoolVector<uint8_t> &, int, const AABB &, const Vector<PoolVector<uint8_t>> &, const Vector<AABB> &) override {
				vertices = p_array;
			}
			PoolVector<uint8_t> mesh_surface_get_array(const RID &, int) const override { return vertices; }
			int mesh_surface_get_array_len(const RID &, int) const override { return COUNT; }
			// Tells the unpacking how the stored bytes are laid out. It has to name the arrays
			// filled above, and has to change with them.
			uint32_t mesh_surface_get_format(const RID &, int) const override {
				return ARRAY_FORMAT_VERTEX | ARRAY_FORMAT_NORMAL | ARRAY_FORMAT_TANGENT | ARRAY_FORMAT_TEX_UV | ARRAY_COMPRESS_DEFAULT;
			}
		};
		RasterizerHeadless::make_current();
		Server server;
		// Into fresh memory, like what is packed.
		const auto copy = [&] {
			// Bytes per vertex: three floats each for place and normal, four for the tangent, two
			// for the UV. That is 48 per vertex and 48 million in a round.
			const std::pair<const void *, size_t> sources[] = { { points.read().ptr(), 12 }, { points.read().ptr(), 12 },
				{ tangents.read().ptr(), 16 }, { uvs.read().ptr(), 8 } };
			for (const auto &[numbers, size] : sources) {
				void *memory = malloc(size * COUNT);
				memcpy(memory, numbers, size * COUNT);
				keep(memory);
				free(memory);
			}
		};
		compare(
				"pack a million vertices / copy their arrays", 6,
				[&] { server.mesh_add_surface_from_arrays(RID(), VisualServer::PRIMITIVE_TRIANGLES, arrays); }, copy);
		compare(
				"unpack a million vertices / copy their arrays", 6, [&] { keep(server.mesh_surface_get_arrays(RID(), 0)); }, copy);
	}
	unregister_core_types();
}
