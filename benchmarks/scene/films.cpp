/*
 * Plays a short film that is made on the spot and compares this with decoding the same file
 * without showing it. play() goes the whole way through the engine's stream, while decode() calls
 * the demuxer and the decoder directly. Both start anew in each run, so preparing them counts on
 * both sides.
 */
#include "benchmarks/benchmark.h"
#include "core/engine/engine.h"
#include "core/engine/project_settings.h"
#include "core/register_core_types.h"
#include "drivers/windows/file_access_windows.h"
#include "modules/webm/video_stream_webm.h"
#include "scene/register_scene_types.h"
#include "servers/register_server_types.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/headless_os.h"
#include "tests/modules/film_maker.h"
#include "tests/temporary_dir.h"

namespace {

// From opening the file to the last picture in the texture.
void play(VideoStream &p_stream) {
	const Ref<VideoStreamPlayback> playback = p_stream.instance_playback();
	playback->play();
	while (playback->is_playing()) {
		// Steps by one picture at a time: 50 frames in 2 seconds make 25 a second.
		playback->update(1.0f / 25);
	}
}

// The library alone, without a pixel that one could show.
void decode(const String &p_path) {
	WebMDemuxer demuxer(p_path, 0, 0);
	WebMVideoDecoder decoder(demuxer, 1);
	WebMFrameBuffer frame;
	while (demuxer.read_frame(&frame, nullptr)) {
		decoder.decode(frame);
		WebMImage image;
		keep(decoder.get_image(image));
	}
}

} // namespace

BENCHMARK(films) {
	register_core_types();
	HeadlessOS *os = memnew(HeadlessOS);
	FileAccess::make_default<FileAccessWindows>();
	Engine *engine = memnew(Engine);
	memnew(ProjectSettings);
	global_def("audio/video_delay_compensation_ms", 0);
	register_server_types();
	register_scene_types();
	{
		// Chooses the rasterizer that the visual server creates, so it comes first.
		RasterizerHeadless::make_current();
		VisualServerRaster visual_server;
		// Declared before the stream and hence destroyed after it, so the film is there as long as
		// the stream may read it.
		const TemporaryDir dir;
		FilmMaker({ .video = "libvpx", .width = 1280, .height = 720, .frames = 50, .key_interval = 25, .is_busy = true })
				.write(dir.native("film.webm"));
		VideoStreamWebm stream;
		stream.set_file(dir.path("film.webm"));
		compare(
				"play 2 s of 1280 x 720, to decoding them", 0, [&] { play(stream); }, [&] { decode(stream.get_file()); });
	}
	unregister_scene_types();
	unregister_server_types();
	memdelete(ProjectSettings::get_singleton());
	memdelete(engine);
	unregister_core_types();
	memdelete(os);
}
