# 5,000 sprites with scripts that move them and look in a grid for those that they hit.
extends "res://work.qs"

var texture = make_texture()
var cells = {}

func prepare():
	var script = load("res://mover.qs")
	for _i in 5000:
		var mover = Sprite.new()
		mover.texture = texture
		mover.position = get_random_place()
		mover.set_script(script)
		mover.speed = Vector2(randf() - 0.5, randf() - 0.5) * 4
		mover.tree = self
		world.add_child(mover)

func step():
	cells.clear()
	for mover in world.get_children():
		var cell = (mover.position / 16).floor()
		if cells.has(cell):
			cells[cell].append(mover)
		else:
			cells[cell] = [mover]
