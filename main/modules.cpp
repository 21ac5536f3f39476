// The modules are registered in an order that stays: among loaders that know a kind of file the first one reads it, and `ClassDB`
// lists classes and numbers their methods as they come, which projects and tools see. A new module comes last.
#include "main/modules.h"

#include "modules/audio_generic/register_types.h"
#include "modules/bmp/register_types.h"
#include "modules/bullet/register_types.h"
#include "modules/camera/register_types.h"
#include "modules/csg/register_types.h"
#include "modules/dds/register_types.h"
#include "modules/enet/register_types.h"
#include "modules/ffmpeg/register_types.h"
#include "modules/gif/register_types.h"
#include "modules/gltf_importer/register_types.h"
#include "modules/gridmap/register_types.h"
#include "modules/hdr/register_types.h"
#include "modules/hvk_seewo_stereo/register_types.h"
#include "modules/hvk_stereo/register_types.h"
#include "modules/hvk_voxelsense_stereo/register_types.h"
#include "modules/hvk_vrpn/register_types.h"
#include "modules/jpg/register_types.h"
#include "modules/jsonrpc/register_types.h"
#include "modules/mbedtls/register_types.h"
#include "modules/mobile_vr/register_types.h"
#include "modules/multi_player/register_types.h"
#include "modules/opensimplex/register_types.h"
#include "modules/ppt/register_types.h"
#include "modules/pvr/register_types.h"
#include "modules/qnrnative/register_types.h"
#include "modules/regex/register_types.h"
#include "modules/squish/register_types.h"
#include "modules/stb_vorbis/register_types.h"
#include "modules/svg/register_types.h"
#include "modules/tga/register_types.h"
#include "modules/tiff/register_types.h"
#include "modules/upnp/register_types.h"
#include "modules/vhacd/register_types.h"
#include "modules/visual_script/register_types.h"
#include "modules/webm/register_types.h"
#include "modules/webp/register_types.h"
#include "modules/webrtc/register_types.h"
#include "modules/websocket/register_types.h"
#include "modules/webxr/register_types.h"
#include "modules/zbnative/register_types.h"
#include "modules/zbscript/register_types.h"
#include "modules/zspace/register_types.h"

namespace {

// Holds the two functions of a module together, so that one entry in the table is enough to have
// it both set up and taken down. A new module needs its header included above and one pair in the
// table; the loops below take their length from the table and need no change.
struct Module {
	// Takes nothing and returns nothing, so a module has no way to tell the loop that it failed,
	// and the modules after it are registered all the same. Neither pointer may be null, because
	// the loops call them without a check.
	void (*register_types)();
	void (*unregister_types)();
};

// In the order in which they come, and go.
constexpr Module MODULES[] = {
	{ register_audio_generic_types, unregister_audio_generic_types },
	{ register_bmp_types, unregister_bmp_types },
	{ register_bullet_types, unregister_bullet_types },
	{ register_camera_types, unregister_camera_types },
	{ register_csg_types, unregister_csg_types },
	{ register_dds_types, unregister_dds_types },
	{ register_dynamic_gltf_loader_types, unregister_dynamic_gltf_loader_types },
	{ register_dynamic_loader_types, unregister_dynamic_loader_types },
	{ register_dynamic_pck_loader_types, unregister_dynamic_pck_loader_types },
	{ register_enet_types, unregister_enet_types },
	{ register_ffmpeg_types, unregister_ffmpeg_types },
	{ register_gltf_importer_types, unregister_gltf_importer_types },
	{ register_hvk_seewo_stereo_types, unregister_hvk_seewo_stereo_types },
	{ register_hvk_stereo_types, unregister_hvk_stereo_types },
	{ register_tiff_types, unregister_tiff_types },
	{ register_hvk_voxelsense_stereo_types, unregister_hvk_voxelsense_stereo_types },
	{ register_hvk_vrpn_types, unregister_hvk_vrpn_types },
	{ register_zspace_types, unregister_zspace_types },
	{ register_zbnative_types, unregister_zbnative_types },
	{ register_zbscript_types, unregister_zbscript_types },
	{ register_gif_types, unregister_gif_types },
	{ register_gridmap_types, unregister_gridmap_types },
	{ register_hdr_types, unregister_hdr_types },
	{ register_qnrnative_types, unregister_qnrnative_types },
	{ register_jpg_types, unregister_jpg_types },
	{ register_jsonrpc_types, unregister_jsonrpc_types },
	{ register_mbedtls_types, unregister_mbedtls_types },
	{ register_mobile_vr_types, unregister_mobile_vr_types },
	{ register_multi_player_types, unregister_multi_player_types },
	{ register_opensimplex_types, unregister_opensimplex_types },
	{ register_ppt_types, unregister_ppt_types },
	{ register_pvr_types, unregister_pvr_types },
	{ register_regex_types, unregister_regex_types },
	{ register_squish_types, unregister_squish_types },
	{ register_stb_vorbis_types, unregister_stb_vorbis_types },
	{ register_svg_types, unregister_svg_types },
	{ register_tga_types, unregister_tga_types },
	{ register_upnp_types, unregister_upnp_types },
	{ register_vhacd_types, unregister_vhacd_types },
	{ register_visual_script_types, unregister_visual_script_types },
	{ register_webm_types, unregister_webm_types },
	{ register_webp_types, unregister_webp_types },
	{ register_webrtc_types, unregister_webrtc_types },
	{ register_websocket_types, unregister_websocket_types },
	{ register_webxr_types, unregister_webxr_types },
};

} // namespace

// Runs the table from front to back on the calling thread. A module can therefore count on those
// above it being registered already, but not on those below: when `register_bmp_types` runs,
// `register_audio_generic_types` has returned and `register_bullet_types` has not been called.
// Nothing here remembers that the modules are registered, so a second call would run all the
// functions again.
void register_module_types() {
	for (const Module &module : MODULES) {
		module.register_types();
	}
}

// Goes through the table in the same direction as registration, not backwards. The module that
// came first also goes first, so the function that takes a module down must not need anything from
// a module above it: by the time `unregister_bmp_types` runs, `unregister_audio_generic_types` is
// done, while the modules below are still registered. Moving an entry changes both orders at once,
// so check what its neighbours need at the start and at the end.
void unregister_module_types() {
	for (const Module &module : MODULES) {
		module.unregister_types();
	}
}
