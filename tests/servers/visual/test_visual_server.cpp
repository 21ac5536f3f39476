/*
 * Runs the raster visual server on the headless rasterizer, so that no window is needed, and
 * checks what it keeps: textures made from images, the mark that something has changed since the
 * last frame, and the defaults it gives to project settings. Both tests make the rasterizer
 * current before they build the server.
 */
#include "core/engine/project_settings.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

TEST(VisualServer, KeepsTexturesWithoutAWindow) {
	RasterizerHeadless::make_current();
	VisualServerRaster server;
	Ref<Image> image(memnew(Image(4, 2, false, Image::FORMAT_RGB8)));
	image->fill(Color(1, 0, 0));
	const RID texture = server.texture_create_from_image(image, VisualServer::TEXTURE_FLAG_FILTER);
	EXPECT_EQ(server.texture_get_width(texture), 4u);
	EXPECT_EQ(server.texture_get_flags(texture), 4u);
	EXPECT_TRUE(server.has_changed());

	// What is painted afterwards stays with the painter.
	image->fill(Color(0, 0, 1));
	// The first byte is the red of the first pixel. It would be 0 if the texture shared its pixels
	// with the image that was just painted blue.
	EXPECT_EQ(server.texture_get_data(texture, 0)->get_data().get(0), 255);

	{
		const Silence silence;
		Reports reports;
		// The texture is RGB8 with a single layer, so neither L8 pixels nor layer 1 fit it.
		server.texture_set_data(texture, Ref<Image>(memnew(Image(4, 2, false, Image::FORMAT_L8))), 0);
		server.texture_set_data(texture, image, 1);
		server.texture_set_proxy(texture, texture);
		server.free(texture);
		server.free(texture);
		EXPECT_EQ(server.texture_get_data(texture, 0), Ref<Image>());
		for (const char *part : { "texture->format != p_image->get_format()", "p_layer", "proxy == texture", "!texture" }) {
			EXPECT_TRUE(reports.has(part)) << part;
		}
	}
	server.draw(true, 0.1);
	EXPECT_FALSE(server.has_changed());
}

TEST(VisualServer, DefinesWhatProjectsSetForRenderers) {
	ProjectSettings *settings = ProjectSettings::get_singleton();
	settings->set_setting("rendering/quality/shadow_atlas/size", 8192);
	RasterizerHeadless::make_current();
	const VisualServerRaster server;
	// The size was set before the server was built, and filling in defaults must not overwrite it.
	EXPECT_EQ(settings->get_setting("rendering/quality/shadow_atlas/size"), Variant(8192));
	EXPECT_EQ(settings->get_setting("rendering/limits/time/time_rollover_secs").get_type(), Variant::INT);
	EXPECT_EQ(settings->get_setting("rendering/quality/shadows/msm_shadow_bias"), Variant(0.003));
	EXPECT_TRUE(settings->has_setting("rendering/batching/precision/uv_contract_amount"));
	List<PropertyInfo> properties;
	settings->get_property_list(&properties);
	int shown = 0;
	for (const PropertyInfo &property : properties) {
		shown += property.name.begins_with("rendering/quality/");
		if (property.name == "rendering/quality/shadows/filter_mode") {
			EXPECT_EQ(property.hint_string, "Disabled,PCF5,PCF13,MSM(Normal),MSM(High)");
		}
	}
	// Counts by prefix, so a setting added to or removed from this group changes the number.
	EXPECT_EQ(shown, 17);
}
