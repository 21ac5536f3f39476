# 3,000 sprites of one texture, of which 50 come and 50 go in each frame.
extends "res://work.qs"

var texture = make_texture()

func add_bullet():
	var bullet = Sprite.new()
	bullet.texture = texture
	bullet.position = get_random_place()
	world.add_child(bullet)

func prepare():
	for _i in 3000:
		add_bullet()

func step():
	for i in 50:
		world.get_child(i).queue_free()
		add_bullet()
