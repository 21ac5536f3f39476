# What each work here derives from: a scene tree that ends after as many frames as the environment says.
extends SceneTree

const SCREEN = Vector2(1000, 600)

var frames_left = int(OS.get_environment("FRAMES"))
var world = Node.new()

func _initialize():
	seed(1)
	root.add_child(world)
	prepare()

func prepare():
	pass

func step():
	pass

func _idle(_delta):
	step()
	frames_left -= 1
	if frames_left == 0:
		quit()

func make_texture():
	var image = Image.new()
	image.create(16, 16, false, Image.FORMAT_RGBA8)
	image.fill(Color.white)
	var texture = ImageTexture.new()
	texture.create_from_image(image)
	return texture

func get_random_place():
	return Vector2(randf(), randf()) * SCREEN
