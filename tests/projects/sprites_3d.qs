# Pictures in space: which part is shown, where, and how animations go on.
extends SceneTree

func picture(width, height):
	var image = Image.new()
	image.create(width, height, false, Image.FORMAT_RGBA8)
	image.fill(Color(1, 0.5, 0))
	var texture = ImageTexture.new()
	texture.create_from_image(image)
	return texture

func tell(what):
	print("    ", what)

func _init():
	var sprite = Sprite3D.new()
	print(sprite.get_item_rect())
	sprite.texture = picture(64, 32)
	sprite.hframes = 4
	sprite.vframes = 2
	sprite.frame_coords = Vector2(1.9, 1.2)
	root.add_child(sprite)
	yield(self, "idle_frame")
	print(sprite.frame, " ", sprite.get_item_rect(), " ", sprite.get_transformed_aabb())
	sprite.offset = Vector2(0, 10)
	for axis in 3:
		sprite.axis = axis
		yield(self, "idle_frame")
		print("  ", sprite.get_transformed_aabb())
	var picked = sprite.generate_triangle_mesh()
	print(picked == sprite.generate_triangle_mesh())
	sprite.region_enabled = true
	sprite.region_rect = Rect2(0, 0, 40, 20)
	print(picked == sprite.generate_triangle_mesh(), " ", sprite.get_item_rect())
	sprite.frame = 8
	sprite.hframes = 0
	sprite.billboard = 3

	var trimmed = AtlasTexture.new()
	trimmed.atlas = picture(8, 8)
	trimmed.region = Rect2(0, 0, 8, 8)
	trimmed.margin = Rect2(3, 8, 4, 8)
	var mirrored = Sprite3D.new()
	mirrored.texture = trimmed
	mirrored.pixel_size = 1
	mirrored.centered = false
	root.add_child(mirrored)
	for flip in 4:
		mirrored.flip_h = flip % 2 == 1
		mirrored.flip_v = flip > 1
		yield(self, "idle_frame")
		print("  ", mirrored.get_aabb().position)
	mirrored.free()

	var frames = SpriteFrames.new()
	for i in 3:
		frames.add_frame("default", picture(15, 15))
	frames.set_animation_speed("default", 30)
	frames.set_animation_loop("default", false)
	var animated = AnimatedSprite3D.new()
	animated.frames = frames
	sprite.add_child(animated)
	animated.connect("frame_changed", self, "tell", ["frame"])
	animated.connect("animation_finished", self, "tell", ["end"])
	animated.play()
	for i in 8:
		yield(self, "idle_frame")
	print(animated.frame, " ", animated.is_playing(), " ", animated.get_item_rect(), " ", animated.get_transformed_aabb())
	animated.frame = -3
	animated.stop()
	sprite.free()
	quit()
