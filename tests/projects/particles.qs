# Particles of all kinds as a project makes, stores and loads them.
extends SceneTree

const PATH = "res://script_particles.tscn"

func list_shown(object, prefix):
	var names = []
	for property in object.get_property_list():
		if property.name.begins_with(prefix) and property.usage & PROPERTY_USAGE_EDITOR:
			names.append(property.name.trim_prefix(prefix))
	return names

func _init():
	var smoke = CPUParticles2D.new()
	print(list_shown(smoke, "emission_"), " ", list_shown(smoke, "color"))
	smoke.emission_shape = CPUParticles2D.EMISSION_SHAPE_DIRECTED_POINTS
	smoke.color_ramp = Gradient.new()
	print(list_shown(smoke, "emission_"), " ", list_shown(smoke, "color"))
	smoke.damping_curve = Curve.new()
	print(smoke.damping_curve.max_value, " ", smoke.damping_curve.get_point_count())

	var material = ParticlesMaterial.new()
	print(list_shown(material, "orbit_"), " ", list_shown(material, "emission_"))
	var rain = Particles2D.new()
	rain.process_material = material
	print(list_shown(material, "orbit_"), " ", material.gravity)
	rain.max_amount = 20000
	rain.amount = 15000
	rain.one_shot = true

	var sparks = Particles.new()
	sparks.draw_passes = 2
	sparks.draw_pass_2 = QuadMesh.new()
	sparks.material_draw = SpatialMaterial.new()
	print(list_shown(sparks, "draw_pass"), " ", sparks.draw_pass_2.material == sparks.material_draw)
	var dust = CPUParticles.new()
	dust.convert_from_particles(sparks)
	print(dust.amount, " ", dust.lifetime, " ", dust.gravity)

	# A stored node gets its maximum before its amount.
	var level = Node.new()
	for node in [smoke, rain, sparks, dust]:
		level.add_child(node)
		node.name = node.get_class()
		node.owner = level
	var scene = PackedScene.new()
	scene.pack(level)
	print(ResourceSaver.save(PATH, scene))
	level.free()
	var loaded = ResourceLoader.load(PATH, "", true).instance()
	root.add_child(loaded)
	for node in loaded.get_children():
		print(node.name, " ", node.amount, " ", node.one_shot, " ", node.emitting)
	print(loaded.get_node("CPUParticles2D").damping_curve.max_value, " ", loaded.get_node("Particles").draw_pass_2.get_class())

func _idle(_delta):
	Directory.new().remove(PATH)
	quit()
