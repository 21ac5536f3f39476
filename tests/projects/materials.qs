extends MainLoop

# Shaders and materials as a project makes, saves and loads them.
const SHADER = "res://script_glow.shader"
const MATERIALS = ["res://script_metal.material", "res://script_metal.tresource", "res://script_glow.tresource"]

func _initialize():
	var shader = Shader.new()
	shader.code = "shader_type spatial;\nuniform vec4 tint : hint_color = vec4(1.0, 0.5, 0.0, 1.0);\nuniform float strength = 2.0;\nvoid fragment() { EMISSION = tint.rgb * strength; }\n"
	print(ResourceSaver.save(SHADER, shader))
	var glow = ShaderMaterial.new()
	glow.shader = load(SHADER)
	glow.set_shader_param("strength", 4.5)
	for property in glow.get_property_list():
		if property.name.begins_with("shader_param/"):
			print(property.name, " ", glow.get(property.name), " ", glow.property_can_revert(property.name))
	print(ResourceSaver.save(MATERIALS[2], glow))
	print(load(MATERIALS[2]).shader == glow.shader)

	var metal = SpatialMaterial.new()
	metal.albedo_color = Color(0.8, 0.7, 0.2)
	metal.metallic = 1
	metal.flags_transparent = true
	metal.uv1_scale = Vector3(2, 2, 2)
	metal.next_pass = glow
	metal.normal_enabled = true
	print(metal.get_feature(SpatialMaterial.FEATURE_NORMAL_MAPPING), " ", metal.get_flag(SpatialMaterial.FLAG_UNSHADED))
	for path in MATERIALS.slice(0, 1):
		print(ResourceSaver.save(path, metal))
		var loaded = load(path)
		print(loaded.get_class(), " ", loaded.albedo_color, " ", loaded.flags_transparent, " ", loaded.uv1_scale, " ", loaded.next_pass.get_shader_param("strength"))
	print(ClassDB.instance("FixedSpatialMaterial").get_class())

func _idle(_delta):
	for path in MATERIALS + [SHADER]:
		Directory.new().remove(path)
	return true
