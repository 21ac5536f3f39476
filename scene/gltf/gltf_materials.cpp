// Images, textures and materials. Images are decoded while the document is read; what shows them is made later.
#include "core/files/file_access.h"
#include "core/text/print_string.h"
#include "scene/gltf/custom_editor_scene_importer_gltf.h"
#include "scene/gltf/gltf_colors.h"
#include "scene/gltf/gltf_uri.h"
#include "scene/materials/spatial_material.h"

// Null when the bytes are no such picture. ERR_UNAVAILABLE: nobody can tell.
static Error decode_image(const uint8_t *p_bytes, int p_size, const String &p_mime_type, Ref<Image> &r_image) {
	// An empty or unknown type is tried with both loaders, PNG first and JPEG only when that gave
	// nothing. A stated type narrows this: "image/png" never reaches the JPEG loader and
	// "image/jpeg" skips the PNG one. A loader that isn't registered gives an error instead of a
	// null picture, because the caller skips null pictures but stops at errors.
	if (p_mime_type != "image/jpeg") {
		FAIL_IF_V(Image::_png_mem_loader_func == nullptr, ERR_UNAVAILABLE);
		r_image = Image::_png_mem_loader_func(p_bytes, p_size);
	}
	if (p_mime_type != "image/png" && r_image.is_null()) {
		FAIL_IF_V(Image::_jpg_mem_loader_func == nullptr, ERR_UNAVAILABLE);
		r_image = Image::_jpg_mem_loader_func(p_bytes, p_size);
	}
	return OK;
}

// Fills state.pictures, which _create_textures turns into state.images later. The bytes come from
// a buffer view, a data URI or a file. A picture that can't be read or decoded becomes a null
// entry, while a broken buffer reference, a missing loader or an exhausted byte budget ends the
// call with an error.
Error CustomEditorSceneImporterGLTF::_parse_images(GLTFState &state) {
	if (!state.json.has("images")) {
		return OK;
	}
	// Pictures that were read already, in case they are named again.
	HashMap<String, Ref<Image>> known;
	const Array images = state.json.get_valid("images");
	for (int i = 0; i < images.size(); ++i) {
		const Dictionary d = images[i];
		const bool has_view = d.has("bufferView");
		if (!d.has("uri") && !has_view) {
			PRINT_ERROR("Invalid image definition in glTF file, it should specific an 'uri' or 'bufferView'.");
			continue;
		}
		if (d.has("uri") && has_view) {
			PRINT_WARNING("Invalid image definition in glTF file using both 'uri' and 'bufferView'. 'bufferView' will take precedence.");
		}
		String mimetype = GLTFState::get<String>(d, "mimeType");
		String source;
		Vector<uint8_t> data;
		int from = 0;
		int length = 0;
		Ref<Image> img;
		if (has_view) {
			FAIL_IF_V(mimetype == "", ERR_FILE_CORRUPT,
					vformat("glTF: Image index '%d' specifies 'bufferView' but no 'mimeType', which is invalid.", i));
			const int bvi = d.get_valid("bufferView");
			FAIL_INDEX_V(bvi, int(state.buffer_views.size()), ERR_PARAMETER_RANGE_ERROR);
			const GLTFBufferView &bv = state.buffer_views[bvi];
			const int bi = bv.buffer;
			FAIL_INDEX_V(bi, state.buffers.size(), ERR_PARAMETER_RANGE_ERROR);
			FAIL_IF_V(bv.byte_offset < 0 || bv.byte_length < 0, ERR_FILE_CORRUPT);
			// The sum is made in 64 bits, since an offset and a length of 2000000000 each would
			// overflow an int and could then pass as small.
			FAIL_IF_V(int64_t(bv.byte_offset) + bv.byte_length > state.buffers[bi].size(), ERR_FILE_CORRUPT);
			data = state.buffers[bi];
			from = bv.byte_offset;
			length = bv.byte_length;
			// The MIME type belongs to the key because it decides how the view is decoded: view 3
			// as PNG is remembered as "3image/png", apart from the same view as JPEG.
			source = itos(bvi) + mimetype;
		} else if (const String uri = d.get_valid("uri"); uri.begins_with("data:")) {
			const bool is_png = uri.begins_with("data:image/png;base64");
			const bool is_jpeg = uri.begins_with("data:image/jpeg;base64");
			if (!is_png && !is_jpeg && !uri.begins_with("data:application/octet-stream;base64") &&
					!uri.begins_with("data:application/gltf-buffer;base64")) {
				PRINT_WARNING(vformat("glTF: Image index '%d' uses an unsupported URI data type: %s. Skipping it.", i, uri));
				// The null entry holds the place, so that the images after this one keep their
				// positions.
				state.pictures.push_back(Ref<Image>());
				continue;
			}
			// A type stated by the image goes before the one in the URI. With the two general
			// prefixes it may stay empty, and decode_image then tries both formats.
			if (mimetype == "") {
				mimetype = is_png ? "image/png" : (is_jpeg ? "image/jpeg" : "");
			}
			// source stays empty for data URIs, so these pictures are neither looked up in known
			// nor stored there.
			data = _parse_base64_uri(uri);
			length = data.size();
		} else {
			source = get_path_of_gltf_uri(state.base_path, uri);
			// A file that is known already isn't loaded again. img stays null and length 0, which
			// leads to the lookup below.
			if (source != "" && !known.has(source)) {
				img.instance();
				if (img->load(source) != OK) {
					img.unref();
					// After a failed load the raw bytes are left to decode_image, but only if the
					// image states one of the two types.
					if (mimetype == "image/png" || mimetype == "image/jpeg") {
						Error err = OK;
						data = FileAccess::get_file_as_array(source, &err);
						length = data.size();
						if (length == 0) {
							PRINT_WARNING(vformat("glTF: Image index '%d' couldn't be loaded as a buffer of MIME type '%s' from URI: %s. "
												  "Skipping it.",
									i, mimetype, source));
						}
					} else {
						PRINT_WARNING(vformat("glTF: Image index '%d' couldn't be loaded from URI: %s. Skipping it.", i, source));
					}
				}
			}
			// Two cases meet here: a file read before, whose picture is pushed again, and one that
			// couldn't be read, which becomes a null entry. Failures aren't put into known, so the
			// next image with that path tries once more.
			if (img.is_null() && length == 0) {
				const Ref<Image> *same = known.getptr(source);
				state.pictures.push_back(same ? *same : Ref<Image>());
				continue;
			}
		}

		// Only a repeated buffer view can be found here: known files have left the loop above, and
		// data URIs have no source.
		if (const Ref<Image> *same = source == "" ? nullptr : known.getptr(source)) {
			state.pictures.push_back(*same);
			continue;
		}
		if (img.is_null()) {
			// For a buffer view, data is the whole buffer and from leads to the picture inside it.
			// In the other cases from is 0.
			const Error err = decode_image(data.ptr() + from, length, mimetype, img);
			if (err != OK) {
				return err;
			}
		}
		if (img.is_null()) {
			PRINT_WARNING(vformat("glTF: Couldn't load image index '%d' with its given mimetype: %s. Skipping it.", i, mimetype));
			state.pictures.push_back(img);
			continue;
		}
		// Counts the decoded size, and only once for each picture: repeated ones were pushed above
		// without coming here.
		const bool is_too_large = !state.take_bytes(img->get_data().size());
		FAIL_IF_V(is_too_large, ERR_FILE_CORRUPT, "The file asks for too much.");
		if (source != "") {
			known.set(source, img);
		}
		state.pictures.push_back(img);
	}
	print_verbose("glTF: Total images: " + itos(state.pictures.size()));
	return OK;
}

// Has to run after _parse_images and before _parse_materials, because _get_texture reads the
// state.images filled here. Both lists have the same order, null entries included.
void CustomEditorSceneImporterGLTF::_create_textures(GLTFState &state) {
	Map<const Image *, Ref<Texture>> textures;
	for (const Ref<Image> &picture : state.pictures) {
		// The key is the image's address, so entries that share an image share one texture. Null
		// pictures meet under the null key, whose texture stays null.
		Ref<Texture> &texture = textures[picture.ptr()];
		if (picture.is_valid() && texture.is_null()) {
			const Ref<ImageTexture> made(memnew(ImageTexture));
			made->create_from_image(picture, Texture::FLAGS_DEFAULT);
			texture = made;
		}
		state.images.push_back(texture);
	}
	// The images may go only now: until here pictures kept them alive, and with them the addresses
	// used as keys.
	state.pictures.clear();
}

// Keeps only the image index of each texture. Its range is checked in _get_texture, when a
// material asks for it.
Error CustomEditorSceneImporterGLTF::_parse_textures(GLTFState &state) {
	const Array textures = GLTFState::get<Array>(state.json, "textures");
	for (const Variant &entry : textures) {
		const Dictionary d = entry;
		FAIL_IF_V(!d.has("source"), ERR_PARSE_ERROR);
		state.textures.push_back(GLTFTexture{ d.get_valid("source") });
	}
	return OK;
}

// Goes from texture to image in two steps: if texture 5 has source 2, the result is
// state.images[2]. An index outside either list gives null, and so does an image that couldn't be
// read.
Ref<Texture> CustomEditorSceneImporterGLTF::_get_texture(const GLTFState &state, int p_texture) {
	FAIL_INDEX_V(p_texture, int(state.textures.size()), Ref<Texture>());
	const int image = state.textures[p_texture].source_image;
	FAIL_INDEX_V(image, state.images.size(), Ref<Texture>());
	return state.images[image];
}

// The material has one transform for its first UV set and not one for each texture, so these
// values also move other textures on that set. An array that is absent or not of size 2 changes
// nothing; a scale of [2, 3] becomes (2, 3, 1).
static void set_texture_transform(const Dictionary &p_texture_info, const Ref<SpatialMaterial> &p_material) {
	const Dictionary extensions = GLTFState::get<Dictionary>(p_texture_info, "extensions");
	const Dictionary transform = GLTFState::get<Dictionary>(extensions, "KHR_texture_transform");
	const Array offset = GLTFState::get<Array>(transform, "offset");
	if (offset.size() == 2) {
		p_material->set_uv1_offset(Vector3(offset[0], offset[1], 0));
	}
	const Array scale = GLTFState::get<Array>(transform, "scale");
	if (scale.size() == 2) {
		p_material->set_uv1_scale(Vector3(scale[0], scale[1], 1));
	}
}

// Adds one material for each entry in the same order, because surfaces name their material by
// index.
Error CustomEditorSceneImporterGLTF::_parse_materials(GLTFState &state) {
	if (!state.json.has("materials")) {
		return OK;
	}
	const Array materials = state.json.get_valid("materials");
	for (int i = 0; i < materials.size(); ++i) {
		const Dictionary d = materials[i];
		const Ref<SpatialMaterial> material(memnew(SpatialMaterial));
		const String name = GLTFState::get<String>(d, "name");
		material->set_name(name != "" ? name : vformat("materials_%s", itos(i)));
		material->set_flag(SpatialMaterial::FLAG_ALBEDO_FROM_VERTEX_COLOR, true);

		// What there is of a texture's description is a texture or its numbers.
		const auto set_texture = [&](const Dictionary &p_info, SpatialMaterial::TextureParam p_param) {
			if (p_info.has("index")) {
				material->set_texture(p_param, _get_texture(state, GLTFState::get<int>(p_info, "index")));
			}
			// Tells whether a texture was named, not whether it was found: this is true even if
			// _get_texture returned null.
			return p_info.has("index");
		};

		const Dictionary extensions = GLTFState::get<Dictionary>(d, "extensions");
		// The extension goes before pbrMetallicRoughness, and the two are never mixed. What
		// follows this choice applies to either.
		if (extensions.has("KHR_materials_pbrSpecularGlossiness")) {
			const Error err = _parse_spec_gloss(state, extensions.get_valid("KHR_materials_pbrSpecularGlossiness"), material);
			if (err != OK) {
				return err;
			}
		} else if (d.has("pbrMetallicRoughness")) {
			const Dictionary mr = d.get_valid("pbrMetallicRoughness");
			if (mr.has("baseColorFactor")) {
				const Array arr = mr.get_valid("baseColorFactor");
				FAIL_IF_V(arr.size() != 4, ERR_PARSE_ERROR);
				// glTF states its factors as linear colours.
				material->set_albedo(to_srgb(Color(arr[0], arr[1], arr[2], arr[3])));
			}
			if (mr.has("baseColorTexture")) {
				const Dictionary info = mr.get_valid("baseColorTexture");
				// White leaves the texture's colours as they are, since the two are multiplied.
				if (set_texture(info, SpatialMaterial::TEXTURE_ALBEDO) && !mr.has("baseColorFactor")) {
					material->set_albedo(Color(1, 1, 1, 1));
				}
				set_texture_transform(info, material);
			}
			material->set_metallic(GLTFState::get<float>(mr, "metallicFactor", 1));
			material->set_roughness(GLTFState::get<float>(mr, "roughnessFactor", 1));
			const Dictionary info = GLTFState::get<Dictionary>(mr, "metallicRoughnessTexture");
			// One picture serves both: glTF keeps metalness in its blue channel and roughness in
			// its green one.
			if (set_texture(info, SpatialMaterial::TEXTURE_METALLIC)) {
				material->set_metallic_texture_channel(SpatialMaterial::TEXTURE_CHANNEL_BLUE);
				set_texture(info, SpatialMaterial::TEXTURE_ROUGHNESS);
				material->set_roughness_texture_channel(SpatialMaterial::TEXTURE_CHANNEL_GREEN);
			}
		}

		const Dictionary normal = GLTFState::get<Dictionary>(d, "normalTexture");
		if (set_texture(normal, SpatialMaterial::TEXTURE_NORMAL)) {
			material->set_feature(SpatialMaterial::FEATURE_NORMAL_MAPPING, true);
		}
		if (normal.has("scale")) {
			material->set_normal_scale(GLTFState::get<float>(normal, "scale"));
		}
		if (set_texture(GLTFState::get<Dictionary>(d, "occlusionTexture"), SpatialMaterial::TEXTURE_AMBIENT_OCCLUSION)) {
			material->set_ao_texture_channel(SpatialMaterial::TEXTURE_CHANNEL_RED);
			material->set_feature(SpatialMaterial::FEATURE_AMBIENT_OCCLUSION, true);
		}
		if (d.has("emissiveFactor")) {
			const Array arr = d.get_valid("emissiveFactor");
			FAIL_IF_V(arr.size() != 3, ERR_PARSE_ERROR);
			material->set_feature(SpatialMaterial::FEATURE_EMISSION, true);
			material->set_emission(to_srgb(Color(arr[0], arr[1], arr[2])));
		}
		if (set_texture(GLTFState::get<Dictionary>(d, "emissiveTexture"), SpatialMaterial::TEXTURE_EMISSION)) {
			// The picture is added to the colour.
			material->set_feature(SpatialMaterial::FEATURE_EMISSION, true);
			// Has to follow the emissiveFactor block, whose colour would otherwise be added to the
			// picture. Black adds nothing.
			material->set_emission(Color(0, 0, 0));
		}

		if (GLTFState::get<bool>(d, "doubleSided")) {
			material->set_cull_mode(SpatialMaterial::CULL_DISABLED);
		}
		const String am = GLTFState::get<String>(d, "alphaMode");
		if (am == "BLEND") {
			material->set_feature(SpatialMaterial::FEATURE_TRANSPARENT, true);
			material->set_depth_draw_mode(SpatialMaterial::DEPTH_DRAW_ALPHA_OPAQUE_PREPASS);
		} else if (am == "MASK") {
			material->set_flag(SpatialMaterial::FLAG_USE_ALPHA_SCISSOR, true);
			// The cutoff matters only for MASK, and 0.5 is glTF's default for it.
			material->set_alpha_scissor_threshold(GLTFState::get<float>(d, "alphaCutoff", 0.5f));
		}
		state.materials.push_back(material);
	}
	print_verbose("glTF: Total materials: " + itos(state.materials.size()));
	return OK;
}
