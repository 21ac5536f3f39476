// Lights the items of its canvas where its texture lies. It owns a light of the rendering server and hands everything on as it is set;
// the server alone judges the values.
#pragma once

#include "scene/2d/node_2d.h"

class Light2D : public Node2D {
	OBJECT_CLASS(Light2D, Node2D);

public:
	enum Mode : int {
		MODE_ADD = VisualServer::CANVAS_LIGHT_MODE_ADD,
		MODE_SUB = VisualServer::CANVAS_LIGHT_MODE_SUB,
		MODE_MIX = VisualServer::CANVAS_LIGHT_MODE_MIX,
		MODE_MASK = VisualServer::CANVAS_LIGHT_MODE_MASK,
	};

	enum ShadowFilter : int {
		SHADOW_FILTER_NONE = VisualServer::CANVAS_LIGHT_FILTER_NONE,
		SHADOW_FILTER_PCF3 = VisualServer::CANVAS_LIGHT_FILTER_PCF3,
		SHADOW_FILTER_PCF5 = VisualServer::CANVAS_LIGHT_FILTER_PCF5,
		SHADOW_FILTER_PCF7 = VisualServer::CANVAS_LIGHT_FILTER_PCF7,
		SHADOW_FILTER_PCF9 = VisualServer::CANVAS_LIGHT_FILTER_PCF9,
		SHADOW_FILTER_PCF13 = VisualServer::CANVAS_LIGHT_FILTER_PCF13,
	};

private:
	// Empty only without a rendering server. What follows is what a new one has.
	RID light_rid;
	bool enabled = true;
	// A light for editors is never on here.
	bool editor_only = false;
	bool shadow_enabled = false;
	Color color = Color(1, 1, 1);
	Color shadow_color = Color(0, 0, 0, 0);
	float height = 0;
	float texture_scale = 1;
	float energy = 1;
	// What the light reaches, ends included: by the items' z, by the number of their layer, and by their light masks.
	int z_range_min = -1024;
	int z_range_max = 1024;
	int layer_range_min = 0;
	int layer_range_max = 0;
	int item_cull_mask = 1;
	// Of the items and occluders that take part in its shadows.
	int item_shadow_cull_mask = 1;
	int shadow_buffer_size = 2048;
	float shadow_smooth = 0;
	float shadow_gradient_length = 0;
	Mode mode = MODE_ADD;
	Ref<Texture> texture;
	Vector2 texture_offset;
	ShadowFilter shadow_filter = SHADOW_FILTER_NONE;

	void _update_light_enabled();

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	Light2D();
	~Light2D() override;

	void set_enabled(bool p_enabled);
	bool is_enabled() const { return enabled; }
	void set_editor_only(bool p_editor_only);
	bool is_editor_only() const { return editor_only; }
	// The light's shape; without one it lights nothing.
	void set_texture(const Ref<Texture> &p_texture);
	Ref<Texture> get_texture() const { return texture; }
	void set_texture_offset(const Vector2 &p_offset);
	Vector2 get_texture_offset() const { return texture_offset; }
	void set_texture_scale(float p_scale);
	float get_texture_scale() const { return texture_scale; }
	void set_color(const Color &p_color);
	Color get_color() const { return color; }
	void set_height(float p_height);
	float get_height() const { return height; }
	void set_energy(float p_energy);
	float get_energy() const { return energy; }
	void set_z_range_min(int p_z);
	int get_z_range_min() const { return z_range_min; }
	void set_z_range_max(int p_z);
	int get_z_range_max() const { return z_range_max; }
	void set_layer_range_min(int p_layer);
	int get_layer_range_min() const { return layer_range_min; }
	void set_layer_range_max(int p_layer);
	int get_layer_range_max() const { return layer_range_max; }
	void set_item_cull_mask(int p_mask);
	int get_item_cull_mask() const { return item_cull_mask; }
	void set_item_shadow_cull_mask(int p_mask);
	int get_item_shadow_cull_mask() const { return item_shadow_cull_mask; }
	void set_mode(Mode p_mode);
	Mode get_mode() const { return mode; }

	void set_shadow_enabled(bool p_enabled);
	bool is_shadow_enabled() const { return shadow_enabled; }
	// The server takes the next power of two.
	void set_shadow_buffer_size(int p_size);
	int get_shadow_buffer_size() const { return shadow_buffer_size; }
	void set_shadow_smooth(float p_smooth);
	float get_shadow_smooth() const { return shadow_smooth; }
	void set_shadow_gradient_length(float p_length);
	float get_shadow_gradient_length() const { return shadow_gradient_length; }
	void set_shadow_filter(ShadowFilter p_filter);
	ShadowFilter get_shadow_filter() const { return shadow_filter; }
	void set_shadow_color(const Color &p_color);
	Color get_shadow_color() const { return shadow_color; }

	Rect2 get_anchoring_rect() const override;
};
