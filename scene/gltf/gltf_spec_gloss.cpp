/*
 * Turns a glTF material described by diffuse colour, specular colour and glossiness into one with
 * base colour, metallic and roughness. _parse_spec_gloss collects the extension's values in a
 * GLTFSpecGloss and already sets on the material what needs no conversion. _convert_spec_gloss
 * then works pixel by pixel, but only when both images are there; otherwise the values set during
 * parsing stand. The mathematics runs on linear colours, while the albedo colour and texture are
 * kept in sRGB.
 */
#include "scene/gltf/gltf_spec_gloss.h"

#include "core/object/class_db.h"
#include "scene/gltf/custom_editor_scene_importer_gltf.h"
#include "scene/gltf/gltf_colors.h"
#include "scene/materials/spatial_material.h"

void GLTFSpecGloss::_bind_methods() {
	ClassDB::bind_method({ "get_diffuse_img" }, &GLTFSpecGloss::get_diffuse_img);
	ClassDB::bind_method({ "set_diffuse_img", "diffuse_img" }, &GLTFSpecGloss::set_diffuse_img);
	ClassDB::bind_method({ "get_diffuse_factor" }, &GLTFSpecGloss::get_diffuse_factor);
	ClassDB::bind_method({ "set_diffuse_factor", "diffuse_factor" }, &GLTFSpecGloss::set_diffuse_factor);
	ClassDB::bind_method({ "get_gloss_factor" }, &GLTFSpecGloss::get_gloss_factor);
	ClassDB::bind_method({ "set_gloss_factor", "gloss_factor" }, &GLTFSpecGloss::set_gloss_factor);
	ClassDB::bind_method({ "get_specular_factor" }, &GLTFSpecGloss::get_specular_factor);
	ClassDB::bind_method({ "set_specular_factor", "specular_factor" }, &GLTFSpecGloss::set_specular_factor);
	ClassDB::bind_method({ "get_spec_gloss_img" }, &GLTFSpecGloss::get_spec_gloss_img);
	ClassDB::bind_method({ "set_spec_gloss_img", "spec_gloss_img" }, &GLTFSpecGloss::set_spec_gloss_img);

	// Properties refer to their accessors by name, so the methods have to be bound first.
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "diffuse_img"), "set_diffuse_img", "get_diffuse_img");
	BIND_PROPERTY(PropertyInfo(Variant::COLOR, "diffuse_factor"), "set_diffuse_factor", "get_diffuse_factor");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "gloss_factor"), "set_gloss_factor", "get_gloss_factor");
	BIND_PROPERTY(PropertyInfo(Variant::COLOR, "specular_factor"), "set_specular_factor", "get_specular_factor");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "spec_gloss_img"), "set_spec_gloss_img", "get_spec_gloss_img");
}

// What a surface that is no metal reflects.
static constexpr float DIELECTRIC_SPECULAR = 0.04f;

// The weights add up to 1, so white gives 1 and a grey gives its own value; pure green gives about
// 0.77.
static float get_perceived_brightness(const Color &p_color) {
	return std::sqrt(0.299f * p_color.r * p_color.r + 0.587f * p_color.g * p_color.g + 0.114f * p_color.b * p_color.b);
}

// Solves 0.04 * m * m + b * m + (0.04 - p_specular) = 0 for the metallic value m. Black diffuse
// with full specular and p_one_minus_specular 0 gives b = 0.92 and a discriminant of 1, so m = (1
// - 0.92) / 0.08 = 1.
static float solve_metallic(float p_diffuse, float p_specular, float p_one_minus_specular) {
	// Past this point the last term of the equation is negative, so the discriminant is at least b
	// * b and the square root is defined.
	if (p_specular <= DIELECTRIC_SPECULAR) {
		return 0;
	}
	const float b = p_diffuse * p_one_minus_specular / (1 - DIELECTRIC_SPECULAR) + p_specular - 2 * DIELECTRIC_SPECULAR;
	const float discriminant = b * b - 4 * DIELECTRIC_SPECULAR * (DIELECTRIC_SPECULAR - p_specular);
	return CLAMP((std::sqrt(discriminant) - b) / (2 * DIELECTRIC_SPECULAR), 0.0f, 1.0f);
}

// Colours of light. The base colour is mixed from what both colours say of it.
static void _compute_base_color_and_metallic(const Color &p_specular, const Color &p_diffuse, Color &r_base_color, float &r_metallic) {
	const float one_minus_specular = 1 - MAX(p_specular.r, MAX(p_specular.g, p_specular.b));
	r_metallic = solve_metallic(get_perceived_brightness(p_diffuse), get_perceived_brightness(p_specular), one_minus_specular);
	// The lower bound avoids a division by zero for a pure metal; the bound on r_metallic below
	// does the same for a surface without metal.
	const Color from_diffuse = p_diffuse * float(one_minus_specular / (1 - DIELECTRIC_SPECULAR) / MAX(1.0 - r_metallic, 0.00001));
	for (int i = 0; i < 3; ++i) {
		const float from_specular = (p_specular[i] - DIELECTRIC_SPECULAR * (1 - r_metallic)) / MAX(r_metallic, 0.00001f);
		// The square of the metallic value is the weight of the specular side: 0 uses only the
		// diffuse colour, 0.5 takes a quarter from the specular one, and 1 uses that alone.
		const float mixed = from_diffuse[i] + r_metallic * r_metallic * (from_specular - from_diffuse[i]);
		r_base_color[i] = CLAMP(mixed, 0.0f, 1.0f);
	}
	r_base_color.a = CLAMP(p_diffuse.a, 0.0f, 1.0f);
}

// A copy: the texture keeps its pixels.
static Ref<Image> get_pixels(const Ref<Texture> &p_texture) {
	const Ref<Image> image = p_texture->get_data();
	// A texture without image data gives a null reference, and _convert_spec_gloss then leaves the
	// material as it is.
	return image.is_valid() ? Ref<Image>(image->duplicate()) : image;
}

Error CustomEditorSceneImporterGLTF::_parse_spec_gloss(
		const GLTFState &state, const Dictionary &p_extension, const Ref<SpatialMaterial> &p_material) {
	PRINT_WARNING("Material uses a specular and glossiness workflow. Textures will be converted to roughness and metallic workflow, which "
				  "may not be 100% accurate.");
	const Ref<GLTFSpecGloss> spec_gloss(memnew(GLTFSpecGloss));
	const Dictionary diffuse_texture = GLTFState::get<Dictionary>(p_extension, "diffuseTexture");
	if (diffuse_texture.has("index")) {
		const Ref<Texture> texture = _get_texture(state, GLTFState::get<int>(diffuse_texture, "index"));
		if (texture.is_valid()) {
			spec_gloss->set_diffuse_img(get_pixels(texture));
			// The unconverted texture serves as albedo until _convert_spec_gloss replaces it, and
			// stays if the conversion doesn't take place.
			p_material->set_texture(SpatialMaterial::TEXTURE_ALBEDO, texture);
		}
	}
	if (p_extension.has("diffuseFactor")) {
		const Array arr = p_extension.get_valid("diffuseFactor");
		FAIL_IF_V(arr.size() != 4, ERR_PARSE_ERROR);
		// The document gives the factor in linear light, while the material's albedo is in sRGB.
		spec_gloss->set_diffuse_factor(to_srgb(Color(arr[0], arr[1], arr[2], arr[3])));
		p_material->set_albedo(spec_gloss->get_diffuse_factor());
	}
	if (p_extension.has("specularFactor")) {
		const Array arr = p_extension.get_valid("specularFactor");
		FAIL_IF_V(arr.size() != 3, ERR_PARSE_ERROR);
		// Stays linear, because the conversion multiplies it with specular pixels that are already
		// linear.
		spec_gloss->set_specular_factor(Color(arr[0], arr[1], arr[2]));
	}
	if (p_extension.has("glossinessFactor")) {
		spec_gloss->set_gloss_factor(GLTFState::get<float>(p_extension, "glossinessFactor"));
		// Roughness is the opposite of glossiness: 0.25 becomes 0.75. Only the material gets the
		// clamped value; spec_gloss keeps the one read.
		p_material->set_roughness(1 - CLAMP(spec_gloss->get_gloss_factor(), 0.0f, 1.0f));
	}
	const Dictionary spec_gloss_texture = GLTFState::get<Dictionary>(p_extension, "specularGlossinessTexture");
	if (spec_gloss_texture.has("index")) {
		const Ref<Texture> texture = _get_texture(state, GLTFState::get<int>(spec_gloss_texture, "index"));
		if (texture.is_valid()) {
			spec_gloss->set_spec_gloss_img(get_pixels(texture));
		}
	}
	// Comes last, as it reads the factors and images gathered above.
	_convert_spec_gloss(spec_gloss, p_material);
	return OK;
}

void CustomEditorSceneImporterGLTF::_convert_spec_gloss(const Ref<GLTFSpecGloss> &p_spec_gloss, const Ref<SpatialMaterial> &p_material) {
	const Ref<Image> spec_gloss_img = p_spec_gloss->get_spec_gloss_img();
	const Ref<Image> diffuse_img = p_spec_gloss->get_diffuse_img();
	if (spec_gloss_img.is_null() || diffuse_img.is_null()) {
		return;
	}
	for (const Ref<Image> &image : { spec_gloss_img, diffuse_img }) {
		// Pixels can't be read or written one by one in a compressed image. If unpacking fails,
		// the material keeps what parsing has set.
		if (image->is_compressed() && image->decompress() != OK) {
			return;
		}
	}
	const int width = spec_gloss_img->get_width();
	const int height = spec_gloss_img->get_height();
	// The diffuse image is fitted to the other one, so that one x and y address the same spot in
	// both.
	if (diffuse_img->get_width() != width || diffuse_img->get_height() != height) {
		diffuse_img->resize(width, height, Image::INTERPOLATE_LANCZOS);
	}
	// One image serves two textures: green holds roughness and blue holds metallic.
	const Ref<Image> rm_img(memnew(Image(width, height, false, Image::FORMAT_RGBA8)));

	bool has_roughness = false;
	bool has_metal = false;
	// Pixel access needs locked images; they are unlocked again before mipmaps are made.
	spec_gloss_img->lock();
	diffuse_img->lock();
	rm_img->lock();
	for (int y = 0; y < height; ++y) {
		for (int x = 0; x < width; ++x) {
			const Color pixel = spec_gloss_img->get_pixel(x, y);
			Color specular = to_linear(pixel);
			// Alpha holds the glossiness and is no part of the colour; it is read from the
			// untouched pixel below.
			specular.a = 1;
			specular *= p_spec_gloss->get_specular_factor();
			Color base_color;
			float metallic = 0;
			_compute_base_color_and_metallic(specular, to_linear(diffuse_img->get_pixel(x, y)), base_color, metallic);
			// Notes whether any pixel's glossiness differs from 1. If none does, the roughness
			// from the factor alone is right for the whole surface.
			has_roughness |= !Math::is_equal_approx(pixel.a, 1);
			has_metal |= !Math::is_equal_approx(metallic, 0);
			// An alpha of 0.5 with a gloss factor of 0.8 gives a roughness of 1 - 0.4 = 0.6.
			rm_img->set_pixel(x, y, Color(1, 1 - pixel.a * p_spec_gloss->get_gloss_factor(), metallic));
			// The result overwrites the diffuse pixel just read, so no further image is needed.
			diffuse_img->set_pixel(x, y, to_srgb(base_color));
		}
	}
	spec_gloss_img->unlock();
	diffuse_img->unlock();
	rm_img->unlock();
	rm_img->generate_mipmaps();
	diffuse_img->generate_mipmaps();

	const Ref<ImageTexture> diffuse_image_texture(memnew(ImageTexture));
	diffuse_image_texture->create_from_image(diffuse_img, Texture::FLAGS_DEFAULT);
	p_material->set_texture(SpatialMaterial::TEXTURE_ALBEDO, diffuse_image_texture);
	const Ref<ImageTexture> rm_image_texture(memnew(ImageTexture));
	rm_image_texture->create_from_image(rm_img, Texture::FLAGS_DEFAULT);
	// A value that is the same everywhere stays a number.
	if (has_roughness) {
		// The material multiplies the texture by this number. The pixels already contain the gloss
		// factor, so anything but 1 would apply it twice.
		p_material->set_roughness(1);
		p_material->set_texture(SpatialMaterial::TEXTURE_ROUGHNESS, rm_image_texture);
		p_material->set_roughness_texture_channel(SpatialMaterial::TEXTURE_CHANNEL_GREEN);
	}
	if (has_metal) {
		// Here too 1 lets the pixels' values through unchanged.
		p_material->set_metallic(1);
		p_material->set_texture(SpatialMaterial::TEXTURE_METALLIC, rm_image_texture);
		p_material->set_metallic_texture_channel(SpatialMaterial::TEXTURE_CHANNEL_BLUE);
	}
}
