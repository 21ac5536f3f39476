// What GLSL 1.20 lacks and the code of materials may call. The compiler defines what is needed.
#if __VERSION__ < 130
#define FOR_ALL_SIZES(FUNCTION) FUNCTION(float) FUNCTION(vec2) FUNCTION(vec3) FUNCTION(vec4)

vec2 select2(vec2 a, vec2 b, bvec2 second) {
	return vec2(second.x ? b.x : a.x, second.y ? b.y : a.y);
}
vec3 select3(vec3 a, vec3 b, bvec3 second) {
	return vec3(select2(a.xy, b.xy, second.xy), second.z ? b.z : a.z);
}
vec4 select4(vec4 a, vec4 b, bvec4 second) {
	return vec4(select3(a.xyz, b.xyz, second.xyz), second.w ? b.w : a.w);
}

#ifdef SINH_USED
#define MAKE_SINH(type) type sinh(type x) { return (exp(x) - exp(-x)) * 0.5; }
FOR_ALL_SIZES(MAKE_SINH)
#endif
#ifdef COSH_USED
#define MAKE_COSH(type) type cosh(type x) { return (exp(x) + exp(-x)) * 0.5; }
FOR_ALL_SIZES(MAKE_COSH)
#endif
#ifdef TANH_USED
// Beyond 10 it is 1, and powers of e soon too large.
#define MAKE_TANH(type) type tanh(type x) { type power = exp(clamp(x, -10.0, 10.0) * 2.0); return (power - 1.0) / (power + 1.0); }
FOR_ALL_SIZES(MAKE_TANH)
#endif
#ifdef ASINH_USED
#define MAKE_ASINH(type) type asinh(type x) { return sign(x) * log(abs(x) + sqrt(x * x + 1.0)); }
FOR_ALL_SIZES(MAKE_ASINH)
#endif
#ifdef ACOSH_USED
#define MAKE_ACOSH(type) type acosh(type x) { return log(x + sqrt(x * x - 1.0)); }
FOR_ALL_SIZES(MAKE_ACOSH)
#endif
#ifdef ATANH_USED
#define MAKE_ATANH(type) type atanh(type x) { return log((1.0 + x) / (1.0 - x)) * 0.5; }
FOR_ALL_SIZES(MAKE_ATANH)
#endif
#ifdef ROUND_USED
#define MAKE_ROUND(type) type round(type x) { return floor(x + 0.5); }
FOR_ALL_SIZES(MAKE_ROUND)
#endif
#ifdef ROUND_EVEN_USED
#define MAKE_ROUND_EVEN(type) type roundEven(type x) { \
	return mix(2.0 * floor(x * 0.5 + 0.5), floor(x + 0.5), sign(abs(fract(x) - 0.5))); \
}
FOR_ALL_SIZES(MAKE_ROUND_EVEN)
#endif
#ifdef TRUNC_USED
#define MAKE_TRUNC(type) type trunc(type x) { return sign(x) * floor(abs(x)); }
FOR_ALL_SIZES(MAKE_TRUNC)
#endif

#ifdef IS_INF_USED
bool isinf(float x) { return x != 0.0 && x * 2.0 == x; }
bvec2 isinf(vec2 x) { return bvec2(isinf(x.x), isinf(x.y)); }
bvec3 isinf(vec3 x) { return bvec3(isinf(x.x), isinf(x.y), isinf(x.z)); }
bvec4 isinf(vec4 x) { return bvec4(isinf(x.x), isinf(x.y), isinf(x.z), isinf(x.w)); }
#endif
#ifdef IS_NAN_USED
bool isnan(float x) { return x != x; }
bvec2 isnan(vec2 x) { return notEqual(x, x); }
bvec3 isnan(vec3 x) { return notEqual(x, x); }
bvec4 isnan(vec4 x) { return notEqual(x, x); }
#endif

#if defined(DETERMINANT_USED) || defined(INVERSE_USED)
float determinant(mat2 m) { return m[0].x * m[1].y - m[1].x * m[0].y; }
float determinant(mat3 m) { return dot(m[0], cross(m[1], m[2])); }
float determinant(mat4 m) {
	vec4 minors = vec4(determinant(mat3(m[1].yzw, m[2].yzw, m[3].yzw)), determinant(mat3(m[1].xzw, m[2].xzw, m[3].xzw)),
			determinant(mat3(m[1].xyw, m[2].xyw, m[3].xyw)), determinant(mat3(m[1].xyz, m[2].xyz, m[3].xyz)));
	return dot(m[0] * vec4(1.0, -1.0, 1.0, -1.0), minors);
}
#endif
#ifdef INVERSE_USED
mat2 inverse(mat2 m) { return mat2(m[1].y, -m[0].y, -m[1].x, m[0].x) / determinant(m); }
mat3 inverse(mat3 m) { return transpose(mat3(cross(m[1], m[2]), cross(m[2], m[0]), cross(m[0], m[1]))) / determinant(m); }
mat4 inverse(mat4 m) {
	// In four quarters of 2 by 2.
	mat2 a = mat2(m[0].xy, m[1].xy), b = mat2(m[2].xy, m[3].xy), c = mat2(m[0].zw, m[1].zw), d = mat2(m[2].zw, m[3].zw);
	float det_a = determinant(a), det_b = determinant(b), det_c = determinant(c), det_d = determinant(d);
	mat2 adj_a = mat2(a[1].y, -a[0].y, -a[1].x, a[0].x), adj_b = mat2(b[1].y, -b[0].y, -b[1].x, b[0].x);
	mat2 adj_c = mat2(c[1].y, -c[0].y, -c[1].x, c[0].x), adj_d = mat2(d[1].y, -d[0].y, -d[1].x, d[0].x);
	mat2 ab = adj_a * b, dc = adj_d * c;
	float trace = ab[0].x * dc[0].x + ab[1].x * dc[0].y + ab[0].y * dc[1].x + ab[1].y * dc[1].y;
	mat2 x = det_d * a - b * dc, w = det_a * d - c * ab;
	mat2 y = det_b * c - d * mat2(ab[1].y, -ab[0].y, -ab[1].x, ab[0].x), z = det_c * b - a * mat2(dc[1].y, -dc[0].y, -dc[1].x, dc[0].x);
	mat2 inv_x = mat2(x[1].y, -x[0].y, -x[1].x, x[0].x), inv_y = mat2(y[1].y, -y[0].y, -y[1].x, y[0].x);
	mat2 inv_z = mat2(z[1].y, -z[0].y, -z[1].x, z[0].x), inv_w = mat2(w[1].y, -w[0].y, -w[1].x, w[0].x);
	return mat4(vec4(inv_x[0], inv_z[0]), vec4(inv_x[1], inv_z[1]), vec4(inv_y[0], inv_w[0]), vec4(inv_y[1], inv_w[1])) /
			(det_a * det_d + det_b * det_c - trace);
}
#endif

#ifdef REMAINDER_USED
int remainder(int a, int b) { return b == 0 ? 0 : a - b * (a / b); }
ivec2 remainder(ivec2 a, ivec2 b) { return ivec2(remainder(a.x, b.x), remainder(a.y, b.y)); }
ivec3 remainder(ivec3 a, ivec3 b) { return ivec3(remainder(a.xy, b.xy), remainder(a.z, b.z)); }
ivec4 remainder(ivec4 a, ivec4 b) { return ivec4(remainder(a.xyz, b.xyz), remainder(a.w, b.w)); }
ivec2 remainder(ivec2 a, int b) { return remainder(a, ivec2(b)); }
ivec3 remainder(ivec3 a, int b) { return remainder(a, ivec3(b)); }
ivec4 remainder(ivec4 a, int b) { return remainder(a, ivec4(b)); }
ivec2 remainder(int a, ivec2 b) { return remainder(ivec2(a), b); }
ivec3 remainder(int a, ivec3 b) { return remainder(ivec3(a), b); }
ivec4 remainder(int a, ivec4 b) { return remainder(ivec4(a), b); }
int set_remainder(inout int a, int b) { return a = remainder(a, b); }
ivec2 set_remainder(inout ivec2 a, ivec2 b) { return a = remainder(a, b); }
ivec3 set_remainder(inout ivec3 a, ivec3 b) { return a = remainder(a, b); }
ivec4 set_remainder(inout ivec4 a, ivec4 b) { return a = remainder(a, b); }
ivec2 set_remainder(inout ivec2 a, int b) { return a = remainder(a, b); }
ivec3 set_remainder(inout ivec3 a, int b) { return a = remainder(a, b); }
ivec4 set_remainder(inout ivec4 a, int b) { return a = remainder(a, b); }
#endif
#endif
