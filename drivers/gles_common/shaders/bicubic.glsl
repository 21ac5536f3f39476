// A smoother filter than the linear one, made of four lookups with it: where they are (two columns, two rows), and the weight of the
// first column and of the first row.
void get_bicubic_taps(vec2 uv, vec2 texture_size, out vec4 places, out vec2 weights) {
	vec2 place = uv * texture_size + 0.5;
	vec2 f = fract(place);
	place -= f;
	vec2 f2 = f * f;
	vec2 f3 = f2 * f;
	vec2 w0 = (1.0 - 3.0 * f + 3.0 * f2 - f3) / 6.0;
	vec2 w1 = (4.0 - 6.0 * f2 + 3.0 * f3) / 6.0;
	vec2 w3 = f3 / 6.0;
	vec2 w2 = 1.0 - w0 - w1 - w3;
	weights = w0 + w1;
	vec2 first = place - 1.5 + w1 / weights;
	vec2 second = place + 0.5 + w3 / (w2 + w3);
	places = vec4(first.x, second.x, first.y, second.y) / texture_size.xxyy;
}
