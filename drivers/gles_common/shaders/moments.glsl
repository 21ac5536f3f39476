// Shadow maps that can be blurred: instead of a depth they keep its first four powers, of which shadows are worked out again.
// With MOMENTS_QUANTIZED they are stored so that 16 bits are enough.

vec4 encode_moments(float depth) {
	float square = depth * depth;
	vec4 moments = vec4(depth, square, square * depth, square * square);
#ifdef MOMENTS_QUANTIZED
	moments = mat4(-2.07224649, 13.7948857237, 0.105877704, 9.7924062118, //
					  32.23703778, -59.4683975703, -1.9077466311, -33.7652110555, //
					  -68.571074599, 82.0359750338, 9.3496555107, 47.9456096605, //
					  39.3703274134, -35.364903257, -6.6543490743, -23.9728048165) *
			moments;
	moments.x += 0.035955884801;
#endif
	return moments;
}

vec4 decode_moments(vec4 stored) {
#ifdef MOMENTS_QUANTIZED
	stored.x -= 0.035955884801;
	return mat4(0.2227744146, 0.1549679261, 0.1451988946, 0.163127443, //
				   0.0771972861, 0.1394629426, 0.2120202157, 0.2591432266, //
				   0.7926986636, 0.7963415838, 0.7258694464, 0.6539092497, //
				   0.0319417555, -0.1722823173, -0.2758014811, -0.3376131734) *
			stored;
#else
	return stored;
#endif
}

// How much light arrives at a depth at least, whatever lies in front. Lifted by a bias against noise; what is below `light_bleed` counts
// as dark.
float get_moments_light(vec4 moments, float depth, float bias, float light_bleed) {
	vec4 b = mix(moments, vec4(0.5), bias);
	vec3 z;
	z.x = depth;

	// The Cholesky factors of the matrix of the moments, and the polynomial whose roots are the other two depths that explain them.
	float l32_d22 = b.z - b.x * b.y;
	float d22 = b.y - b.x * b.x;
	float squared_depth_variance = b.w - b.y * b.y;
	float d33_d22 = dot(vec2(squared_depth_variance, -l32_d22), vec2(d22, l32_d22));
	float inverse_d22 = 1.0 / d22;
	float l32 = l32_d22 * inverse_d22;
	vec3 c = vec3(1.0, z.x, z.x * z.x);
	c.y -= b.x;
	c.z -= b.y + l32 * c.y;
	c.y *= inverse_d22;
	c.z *= d22 / d33_d22;
	c.y -= l32 * c.z;
	c.x -= dot(c.yz, b.xy);
	float p = c.y / c.z;
	float q = c.x / c.z;
	float r = sqrt(max(p * p * 0.25 - q, 0.0));
	z.y = -p * 0.5 - r;
	z.z = -p * 0.5 + r;

	vec4 s = z.z < z.x ? vec4(z.y, z.x, 1.0, 1.0) : (z.y < z.x ? vec4(z.x, z.y, 0.0, 1.0) : vec4(0.0));
	float quotient = (s.x * z.z - b.x * (s.x + z.z) + b.y) / ((z.z - s.y) * (z.x - z.y));
	float light = 1.0 - clamp(s.z + s.w * quotient, 0.0, 1.0);
	return clamp((light - light_bleed) / (1.0 - light_bleed), 0.0, 1.0);
}

// Of a spot light, whose map is only smoothed by looking around.
float get_moments_spot_light(sampler2D map, vec3 place, vec2 pixel_size) {
	vec2 taps[5] = vec2[5](vec2(0.0), vec2(1.0, 0.0), vec2(-1.0, 0.0), vec2(0.0, 1.0), vec2(0.0, -1.0));
	float light = 0.0;
	for (int i = 0; i < 5; i++) {
		light += decode_moments(texture2D(map, place.xy + taps[i] * pixel_size)).x >= place.z ? 0.2 : 0.0;
	}
	return light;
}
