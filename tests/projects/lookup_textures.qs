# Curves and gradients as textures: they follow their source, also when its points change.
extends SceneTree

func told(what):
	print(what)

func _init():
	var gradient = GradientTexture.new()
	gradient.width = 3
	gradient.connect("changed", self, "told", ["gradient"])
	gradient.gradient = Gradient.new()
	print(Array(gradient.get_data().get_data()))
	gradient.gradient.set_color(1, Color(0, 2, 0, 0.5))
	print(Array(gradient.get_data().get_data()))

	var curve = CurveTexture.new()
	curve.curve = Curve.new()
	curve.connect("changed", self, "told", ["curve"])
	curve.curve.add_point(Vector2(0, 5))
	curve.width = 31
	print(curve.get_size(), VisualServer.texture_get_data(curve.get_rid()).get_data().size())
	curve.curve = null
	quit()
