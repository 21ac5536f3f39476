# A small map of a world with a sun, without room for shadows of its own.
extends "res://work.qs"

func prepare():
	var view = Viewport.new()
	view.size = Vector2(64, 64)
	view.render_target_update_mode = Viewport.UPDATE_ALWAYS
	world.add_child(view)
	var camera = Camera.new()
	camera.translation.z = 20
	view.add_child(camera)
	var sun = DirectionalLight.new()
	sun.shadow_enabled = true
	world.add_child(sun)
	for i in 100:
		var ball = MeshInstance.new()
		ball.mesh = SphereMesh.new()
		ball.translation = Vector3(i % 10 - 5, i / 10 - 5, 0) * 2
		world.add_child(ball)
