extends SceneTree

# Shaders drawn as graphs, with a kind of node that the project defines, on a surface and on a sprite.
const PATH = "res://script_graph.tresource"

const STRIPES_PATH = "res://script_stripes.qs"
const STRIPES = """extends VisualShaderNodeCustom
func _init():
	set_input_port_default_value(0, Vector3(1, 1, 1))
func _get_name():
	return "Stripes"
func _get_input_port_count():
	return 1
func _get_input_port_type(_port):
	return VisualShaderNode.PORT_TYPE_VECTOR
func _get_output_port_count():
	return 1
func _get_global_code(_mode):
	return "float stripes(vec2 p) { return step(0.5, fract(p.x * 4.0)); }"
func _get_code(inputs, outputs, _mode, _type):
	return outputs[0] + " = stripes(" + inputs[0] + ".xy);"
"""

class Dots extends VisualShaderNodeCustom:
	var shader

	func _get_output_port_count():
		return 1
	func _get_global_code(_mode):
		return "float dots() { return 0.25; }"
	# Changes the shader while that writes its code, and reads it.
	func _get_code(_inputs, outputs, _mode, _type):
		if shader:
			var changed = shader.get_ref()
			shader = null
			changed.remove_node(VisualShader.TYPE_FRAGMENT, 5)
			print("within: ", changed.code.find("VectorOp:5") > 0)
		return outputs[0] + " = dots();"

func make_graph(mode):
	var shader = VisualShader.new()
	shader.set_mode(mode)
	var uv = VisualShaderNodeInput.new()
	uv.input_name = "uv"
	var tint = VisualShaderNodeColorUniform.new()
	tint.uniform_name = "tint"
	var product = VisualShaderNodeVectorOp.new()
	product.operator = VisualShaderNodeVectorOp.OP_MUL
	var id = 2
	for node in [uv, load(STRIPES_PATH).new(), tint, product, Dots.new()]:
		shader.add_node(VisualShader.TYPE_FRAGMENT, node, Vector2(id * 100, 0), id)
		id += 1
	for wire in [[2, 0, 3, 0], [3, 0, 5, 0], [4, 0, 5, 1], [5, 0, 0, 0], [6, 0, 0, 1]]:
		if shader.connect_nodes(VisualShader.TYPE_FRAGMENT, wire[0], wire[1], wire[2], wire[3]) != OK:
			print("not connected: ", wire)
	return shader

func _initialize():
	var file = File.new()
	file.open(STRIPES_PATH, File.WRITE)
	file.store_string(STRIPES)
	file.close()
	var shader = make_graph(Shader.MODE_CANVAS_ITEM)
	print(shader.code)
	var material = ShaderMaterial.new()
	material.shader = shader
	material.set_shader_param("tint", Color(1, 0.5, 0))
	for property in material.get_property_list():
		if property.name.begins_with("shader_param/"):
			print(property.name, " ", material.get(property.name))
	var sprite = Sprite.new()
	sprite.material = material
	root.add_child(sprite)
	var mesh = MeshInstance.new()
	mesh.mesh = SphereMesh.new()
	mesh.material_override = ShaderMaterial.new()
	mesh.material_override.shader = make_graph(Shader.MODE_SPATIAL)
	root.add_child(mesh)

	# A kind of node can only be stored when its script has a file.
	var stored = make_graph(Shader.MODE_SPATIAL)
	stored.remove_node(VisualShader.TYPE_FRAGMENT, 6)
	stored.get_node(VisualShader.TYPE_FRAGMENT, 3).set_input_port_default_value(0, Vector3(2, 0, 0))
	print(ResourceSaver.save(PATH, stored))
	var loaded = ResourceLoader.load(PATH, "", true)
	print(loaded.get_class(), " ", loaded.get_node_connections(VisualShader.TYPE_FRAGMENT).size(), " ", loaded.get_node(VisualShader.TYPE_FRAGMENT, 5).operator)
	print(loaded.code == stored.code, " ", loaded.get_node(VisualShader.TYPE_FRAGMENT, 3).get_input_port_default_value(0))
	for path in [PATH, STRIPES_PATH]:
		Directory.new().remove(path)

	# A change that shows in the next frame, while everybody listens.
	shader.connect("changed", self, "_on_changed", [shader])
	shader.get_node(VisualShader.TYPE_FRAGMENT, 5).operator = VisualShaderNodeVectorOp.OP_ADD
	yield(self, "idle_frame")
	yield(self, "idle_frame")
	print(shader.code.find("n_out4p0;") > 0, " ", shader.code.find(" + ") > 0)
	var dots = Dots.new()
	dots.shader = weakref(shader)
	shader.add_node(VisualShader.TYPE_FRAGMENT, dots, Vector2(), 7)
	print(shader.connect_nodes(VisualShader.TYPE_FRAGMENT, 7, 0, 0, 1), " ", shader.code.find("VectorOp:5") > 0)
	quit()

var was_told = false

func _on_changed(shader):
	if not was_told:
		was_told = true
		print("changed")
		shader.remove_node(VisualShader.TYPE_FRAGMENT, 6)
