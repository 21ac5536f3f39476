#include "tests/gles3_view.h"

class GLES3Scene : public GLES3View {};

TEST_F(GLES3Scene, lights_a_cube) {
	server.environment_set_bg_color(environment, Color(0.1, 0.3, 0.5));
	const RID sun = keep(server.directional_light_create());
	add(sun);
	add_cube(make_material("void fragment() { ALBEDO = vec3(0.5, 1.0, 0.0); SPECULAR = 0.0; }"));
	draw();
	// A surface that faces the sun sends back all that it gets; half of the light is lighter than half in sRGB.
	expect_color(32, 32, Color(0.735, 1, 0));
	expect_color(2, 32, Color(0.1, 0.3, 0.5));

	// Nothing of an equal frame is new.
	const int last_count = program_count;
	draw();
	EXPECT_EQ(program_count, last_count);
}

// A floor in front of the camera, lit from each kind of light.
TEST_F(GLES3Scene, knows_all_kinds_of_lights) {
	const RID white = make_material("void fragment() { SPECULAR = 0.0; }");
	add_cube(white, Vector3(0, 0, -1));
	const RID omni = keep(server.omni_light_create());
	server.light_set_param(omni, VisualServer::LIGHT_PARAM_RANGE, 4);
	server.light_set_color(omni, Color(1, 0, 0));
	const RID spot = keep(server.spot_light_create());
	server.light_set_color(spot, Color(0, 0, 1));
	server.light_set_param(spot, VisualServer::LIGHT_PARAM_RANGE, 10);
	server.light_set_param(spot, VisualServer::LIGHT_PARAM_SPOT_ANGLE, 10);
	add(omni, Transform(Basis(), Vector3(0, 0, 2)));
	add(spot, Transform(Basis(), Vector3(0.5, 0, 3)));
	draw();
	expect_color(32, 32, Color(0.9, 0, 0.9), 0.5);
}
