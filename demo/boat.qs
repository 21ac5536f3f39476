# Sails along its path, with the camera on board.
extends PathFollow

export(float) var speed = 1.5

func _process(delta):
	offset += speed * delta
	$Camera.look_at(Vector3(0, 2.5, -6), Vector3.UP)
