// What the vertices of a surface tell its pixels.
#if defined(ENABLE_TANGENT_INTERP) || defined(ENABLE_NORMALMAP) || defined(LIGHT_USE_ANISOTROPY)
#define USE_TANGENTS
#endif

// In the view.
VARYING vec3 vertex_interp;
VARYING vec3 normal_interp;
#ifdef USE_TANGENTS
VARYING vec3 tangent_interp;
VARYING vec3 binormal_interp;
#endif
#ifdef DO_SIDE_CHECK
// Below 0 for what is mirrored: its triangles go round the other way.
VARYING float winding_interp;
#endif
#ifdef ENABLE_COLOR_INTERP
VARYING vec4 color_interp;
#endif
#ifdef ENABLE_UV_INTERP
VARYING vec2 uv_interp;
#endif
#if defined(ENABLE_UV2_INTERP) || defined(USE_LIGHTMAP)
VARYING vec2 uv2_interp;
#endif
#ifdef RENDER_DEPTH_DUAL_PARABOLOID
VARYING float dp_clip;
#endif
