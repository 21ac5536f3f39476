# Shaders and materials as scripts set them and read them back.
extends MainLoop

func show(shader):
	for param in VisualServer.shader_get_param_list(shader):
		print("  ", param.name, " ", param.type, " ", param.hint, " ", param.hint_string)

func _initialize():
	var shader = VisualServer.shader_create()
	show(shader)
	VisualServer.shader_set_code(shader, """shader_type spatial;
		uniform sampler2D picture : hint_albedo;
		uniform vec4 tint : hint_color = vec4(1.0, 0.5, 0.0, 1.0);
		uniform int count : hint_range(0, 10);
		uniform mat4 place;
		void fragment() { if (count > 3) { return; } ALBEDO = tint.rgb - -texture(picture, UV).rgb; }""")
	show(shader)

	var material = VisualServer.material_create()
	VisualServer.material_set_shader(material, shader)
	VisualServer.material_set_param(material, "count", 4)
	VisualServer.material_set_param(material, "tint", Color(0, 0, 1))
	print(VisualServer.material_get_param(material, "count"), " ", VisualServer.material_get_param(material, "tint"))
	VisualServer.material_set_param(material, "tint", null)
	print(VisualServer.material_get_param(material, "tint"), " ", VisualServer.material_get_param(material, "place"))
	VisualServer.force_draw(false)

	# Another kind of shader under the same handle, and one that is wrong.
	VisualServer.shader_set_code(shader, "shader_type particles; uniform float speed = 2.5; void vertex() { VELOCITY.x = speed; }")
	VisualServer.force_draw(false)
	print(VisualServer.material_get_param(material, "speed"), " ", VisualServer.material_get_param(material, "tint"))
	VisualServer.shader_set_code(shader, "shader_type particles;\nuniform float speed\nvoid vertex() {}")
	show(shader)
	VisualServer.force_draw(false)
	VisualServer.free_rid(shader)
	print(VisualServer.material_get_shader(material).get_id(), " ", VisualServer.material_get_param(material, "count"))
	VisualServer.free_rid(material)

func _idle(_delta):
	return true
