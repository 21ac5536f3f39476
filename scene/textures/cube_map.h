// Six pictures as the sides of a cube, for shaders that look into a direction. The first one sets size and format of all.
#pragma once

#include "core/image/image.h"
#include "servers/visual/visual_server.h"

class CubeMap : public Resource {
	OBJECT_CLASS(CubeMap, Resource);
	RESOURCE_EXTENSION("cubemap");

public:
	enum Storage : int {
		STORAGE_RAW,
		STORAGE_COMPRESS_LOSSY,
		STORAGE_COMPRESS_LOSSLESS,
	};
	// -x, +x, -y, +y, -z, +z.
	enum Side : int {
		SIDE_LEFT,
		SIDE_RIGHT,
		SIDE_BOTTOM,
		SIDE_TOP,
		SIDE_FRONT,
		SIDE_BACK,
	};
	// Numbered as in the rendering server.
	enum Flags : int {
		FLAG_MIPMAPS = VisualServer::TEXTURE_FLAG_MIPMAPS,
		FLAG_REPEAT = VisualServer::TEXTURE_FLAG_REPEAT,
		FLAG_FILTER = VisualServer::TEXTURE_FLAG_FILTER,
		FLAGS_DEFAULT = FLAG_MIPMAPS | FLAG_REPEAT | FLAG_FILTER,
	};

private:
	static constexpr int SIDE_COUNT = 6;

	bool side_valid[SIDE_COUNT] = {};
	// Empty only without a rendering server.
	RID cube_texture;
	Image::Format format = Image::FORMAT_BPTC_RGBA;
	uint32_t flags = FLAGS_DEFAULT;
	int width = 0;
	int height = 0;
	// These two are kept and saved, and change nothing.
	Storage storage = STORAGE_RAW;
	float lossy_storage_quality = 0.7f;

	bool _is_allocated() const;

protected:
	static void _bind_methods();
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

public:
	CubeMap();
	~CubeMap() override;

	void set_side(Side p_side, const Ref<Image> &p_image);
	// Null for a side that was never set.
	Ref<Image> get_side(Side p_side) const;
	int get_width() const { return width; }
	int get_height() const { return height; }
	void set_flags(uint32_t p_flags);
	uint32_t get_flags() const { return flags; }
	void set_storage(Storage p_storage) { storage = p_storage; }
	Storage get_storage() const { return storage; }
	void set_lossy_storage_quality(float p_quality) { lossy_storage_quality = p_quality; }
	float get_lossy_storage_quality() const { return lossy_storage_quality; }

	RID get_rid() const override { return cube_texture; }
	bool try_set_path(const String &p_path, bool p_take_over = false) override;
};
