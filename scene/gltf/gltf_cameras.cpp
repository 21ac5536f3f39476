// Cameras and lights: what the document says of them, and the nodes made of that.
#include "core/text/print_string.h"
#include "scene/3d/camera.h"
#include "scene/3d/lights/light.h"
#include "scene/gltf/custom_editor_scene_importer_gltf.h"
#include "scene/gltf/gltf_colors.h"

// Cameras and lights are first read into state.cameras and state.lights, in the document's order,
// and scene nodes refer to them by index. An entry that can't be read therefore ends the import,
// since skipping it would shift the indices behind it. Later _generate_camera and _generate_light
// build a new engine node for one scene node, which the caller takes over, or return null when the
// index is out of range.
Error CustomEditorSceneImporterGLTF::_parse_cameras(GLTFState &state) {
	if (!state.json.has("cameras")) {
		return OK;
	}
	const Array cameras = state.json.get_valid("cameras");
	for (const Variant &entry : cameras) {
		const Dictionary d = entry;
		FAIL_IF_V(!d.has("type"), ERR_PARSE_ERROR);
		const String type = d.get_valid("type");
		GLTFCamera camera;
		if (type == "orthographic") {
			camera.perspective = false;
			// Without this part the camera keeps the defaults of GLTFCamera.
			if (d.has("orthographic")) {
				const Dictionary og = d.get_valid("orthographic");
				camera.fov_or_size = GLTFState::get<float>(og, "ymag");
				camera.zfar = GLTFState::get<float>(og, "zfar");
				camera.znear = GLTFState::get<float>(og, "znear");
			}
		} else if (type == "perspective") {
			if (d.has("perspective")) {
				const Dictionary ppt = d.get_valid("perspective");
				// The document gives radians and the engine wants degrees: 0.7854 becomes 45.
				camera.fov_or_size = float(Math::rad2deg(GLTFState::get<double>(ppt, "yfov")));
				// A camera without a far end sees as far as it can.
				camera.zfar = GLTFState::get<float>(ppt, "zfar", camera.zfar);
				camera.znear = GLTFState::get<float>(ppt, "znear");
			}
		} else {
			FAIL_NOW_V(ERR_PARSE_ERROR, "Camera should be in 'orthographic' or 'perspective'");
		}
		state.cameras.push_back(camera);
	}
	print_verbose("glTF: Total cameras: " + itos(state.cameras.size()));
	return OK;
}

Error CustomEditorSceneImporterGLTF::_parse_lights(GLTFState &state) {
	// An absent extension reads as an empty dictionary, so a document without lights ends at the
	// check below with OK.
	const Dictionary extensions = GLTFState::get<Dictionary>(state.json, "extensions");
	const Dictionary lights_punctual = GLTFState::get<Dictionary>(extensions, "KHR_lights_punctual");
	if (!lights_punctual.has("lights")) {
		return OK;
	}
	const Array lights = lights_punctual.get_valid("lights");
	for (const Variant &entry : lights) {
		const Dictionary d = entry;
		FAIL_IF_V(!d.has("type"), ERR_PARSE_ERROR);
		GLTFLight light;
		light.type = d.get_valid("type");
		if (d.has("color")) {
			const Array arr = d.get_valid("color");
			FAIL_IF_V(arr.size() != 3, ERR_PARSE_ERROR);
			// The document's color is linear, the engine's setting is sRGB: 0.5 becomes about
			// 0.735.
			light.color = to_srgb(Color(arr[0], arr[1], arr[2]));
		}
		light.intensity = GLTFState::get<float>(d, "intensity", light.intensity);
		light.range = GLTFState::get<float>(d, "range", light.range);
		if (light.type == "spot") {
			const Dictionary spot = GLTFState::get<Dictionary>(d, "spot");
			light.inner_cone_angle = GLTFState::get<float>(spot, "innerConeAngle", light.inner_cone_angle);
			light.outer_cone_angle = GLTFState::get<float>(spot, "outerConeAngle", light.outer_cone_angle);
			// Equal angles would make _generate_light divide by zero when it works out the edge of
			// the cone.
			FAIL_IF_V(light.inner_cone_angle >= light.outer_cone_angle, ERR_PARSE_ERROR,
					"The inner angle must be smaller than the outer angle.");
		} else if (light.type != "point" && light.type != "directional") {
			FAIL_NOW_V(ERR_PARSE_ERROR, "Light type is unknown.");
		}
		state.lights.push_back(light);
	}
	print_verbose("glTF: Total lights: " + itos(state.lights.size()));
	return OK;
}

Spatial *CustomEditorSceneImporterGLTF::_generate_camera(GLTFState &state, int p_node) {
	const GLTFNode *gltf_node = state.nodes[p_node];
	// Checked before anything is allocated, so nothing has to be freed on failure.
	FAIL_INDEX_V(gltf_node->camera, int(state.cameras.size()), nullptr);
	print_verbose("glTF: Creating camera for: " + gltf_node->name);
	const GLTFCamera &c = state.cameras[gltf_node->camera];
	Camera *camera = memnew(Camera);
	if (c.perspective) {
		camera->set_perspective(c.fov_or_size, c.znear, c.zfar);
	} else {
		camera->set_orthogonal(c.fov_or_size, c.znear, c.zfar);
	}
	return camera;
}

Spatial *CustomEditorSceneImporterGLTF::_generate_light(GLTFState &state, int p_node) {
	const GLTFNode *gltf_node = state.nodes[p_node];
	FAIL_INDEX_V(gltf_node->light, int(state.lights.size()), nullptr);
	print_verbose("glTF: Creating light for: " + gltf_node->name);
	const GLTFLight &l = state.lights[gltf_node->light];
	// Some exporters write watts.
	const float intensity = l.intensity > 10 ? l.intensity / 100 : l.intensity;
	// Light from a direction has no distance to fade over, so the intensity goes straight into the
	// energy.
	if (l.type == "directional") {
		DirectionalLight *light = memnew(DirectionalLight);
		light->set_param(Light::PARAM_ENERGY, intensity);
		light->set_color(l.color);
		return light;
	}

	// An infinite range, too, becomes a number that the engine can work with.
	const float range = CLAMP(l.range, 0.0f, 4096.0f);
	// For these lights the intensity acts through the falloff and not through the energy: range 10
	// with intensity 5 gives 2, and a brighter light fades more slowly. The lower bound avoids
	// dividing by zero for a light of intensity 0.
	const float attenuation = range / MAX(intensity, 0.000001f);
	Light *light = nullptr;
	if (l.type == "spot") {
		light = memnew(SpotLight);
		light->set_param(Light::PARAM_SPOT_ANGLE, float(Math::rad2deg(double(l.outer_cone_angle))));
		const float angle_ratio = l.inner_cone_angle / l.outer_cone_angle;
		// The closer the inner angle is to the outer one, the harder the edge: an inner angle of 0
		// gives 0.1, half the outer angle 0.2 / 0.5 - 0.1 = 0.3.
		light->set_param(Light::PARAM_SPOT_ATTENUATION, float(0.2 / (1 - angle_ratio) - 0.1));
	} else {
		// Just "point" gets here, as _parse_lights refuses unknown types.
		light = memnew(OmniLight);
	}
	light->set_param(Light::PARAM_ATTENUATION, attenuation);
	light->set_param(Light::PARAM_RANGE, range);
	light->set_color(l.color);
	return light;
}
