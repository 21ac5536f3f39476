// The view that is drawn, where uniforms don't come in blocks.
uniform mat4 camera_matrix;
uniform mat4 camera_inverse_matrix;
uniform mat4 projection_matrix;
uniform mat4 projection_inverse_matrix;
uniform mat4 world_transform;
uniform float time;
uniform vec2 viewport_size;
uniform vec2 screen_pixel_size;

#if (defined(FOG_DEPTH_ENABLED) || defined(FOG_HEIGHT_ENABLED)) && !defined(RENDER_DEPTH)
#define USE_FOG
// The alpha is the density.
uniform vec4 fog_color_base;
uniform vec4 fog_sun_color_amount;
uniform bool fog_transmit_enabled;
uniform float fog_transmit_curve;
uniform float fog_depth_begin;
uniform float fog_depth_curve;
uniform float fog_max_distance;
uniform float fog_height_min;
uniform float fog_height_max;
uniform float fog_height_curve;
#ifdef FOG_DEPTH_ENABLED
const bool fog_depth_enabled = true;
#else
const bool fog_depth_enabled = false;
#endif
#ifdef FOG_HEIGHT_ENABLED
const bool fog_height_enabled = true;
#else
const bool fog_height_enabled = false;
#endif
#endif
