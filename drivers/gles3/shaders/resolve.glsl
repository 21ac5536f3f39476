// What shines on surfaces, to be added to their own light.
[conditionals]
USE_SSR
[samplers]
source_specular 0
source_ssr 1
[vertex]
layout(location = 0) in vec2 vertex_attrib;
layout(location = 4) in vec2 uv_in;

out vec2 uv_interp;

void main() {
	uv_interp = uv_in;
	gl_Position = vec4(vertex_attrib, 0.0, 1.0);
}

[fragment]
in vec2 uv_interp;

layout(location = 0) out vec4 frag_color;

// The alpha is the metal.
uniform sampler2D source_specular;
#ifdef USE_SSR
uniform sampler2D source_ssr;
#endif

void main() {
	vec4 specular = textureLod(source_specular, uv_interp, 0.0);
#ifdef USE_SSR
	vec4 reflection = textureLod(source_ssr, uv_interp, 0.0);
	specular.rgb = mix(specular.rgb, reflection.rgb * specular.a, reflection.a);
#endif
	frag_color = vec4(specular.rgb, 1.0);
}
