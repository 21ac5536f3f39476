# Scenes that run for long: nodes go, come back and take the place of others, and what works on them goes on.
extends SceneTree

var coins = 0

func wait(frames):
	for i in range(frames):
		yield(self, "idle_frame")

func add(node, parent = root):
	parent.add_child(node)
	return node

func hold(path, place):
	var animation = Animation.new()
	animation.loop = true
	animation.track_set_path(animation.add_track(Animation.TYPE_VALUE), path + ":position")
	animation.track_insert_key(0, 0, place)
	return animation

func take(coin):
	coins += 1
	coin.queue_free()

func _init():
	var long_timer = create_timer(86400)
	yield(wait(1), "completed")

	var skeleton = Skeleton.new()
	skeleton.add_bone("bone")
	add(skeleton)
	yield(wait(1), "completed")
	root.remove_child(skeleton)
	skeleton.set_bone_pose(0, Transform(Basis(), Vector3(5, 0, 0)))
	add(skeleton)
	yield(wait(1), "completed")
	print("posed outside: ", skeleton.get_bone_global_pose(0).origin)
	skeleton.free()

	var texture = ImageTexture.new()
	texture.create(4, 4, Image.FORMAT_RGBA8)
	var sprite = Sprite3D.new()
	var red = Sprite3D.new()
	red.modulate = Color(1, 0, 0)
	for picture in [sprite, red]:
		picture.texture = texture
		add(picture)
	yield(wait(1), "completed")
	root.remove_child(sprite)
	add(sprite, red)
	print("below red: ", VisualServer.mesh_surface_get_arrays(sprite.get_base(), 0)[VisualServer.ARRAY_COLOR][0])
	red.free()

	var hand = add(Node2D.new())
	var player = add(AnimationPlayer.new(), hand)
	player.add_animation("left", hold(".", Vector2()))
	player.add_animation("right", hold(".", Vector2(100, 0)))
	player.play("left")
	player.playback_speed = 0
	for i in range(10):
		player.play("right", 1)
		player.play("left", 1)
	player.play("right", 1)
	player.playback_speed = 1
	player.advance(0.5)
	player.advance(0)
	print("two fade by half: ", hand.position.x)
	player.stop()

	var first = add(Node2D.new(), hand)
	first.name = "Tool"
	player.add_animation("hold", hold("Tool", Vector2(7, 0)))
	var graph = add(AnimationTree.new(), hand)
	graph.tree_root = AnimationNodeAnimation.new()
	graph.tree_root.animation = "hold"
	graph.anim_player = graph.get_path_to(player)
	graph.active = true
	yield(wait(2), "completed")
	hand.remove_child(first)
	first.position = Vector2()
	var second = Node2D.new()
	second.name = "Tool"
	add(second, hand)
	yield(wait(2), "completed")
	print("tools: ", first.position, " ", second.position)
	first.free()
	graph.free()

	var tween = add(Tween.new())
	tween.interpolate_property(second, "rotation", 0, 1, 0.1)
	tween.interpolate_property(hand, "rotation", 0, 1, 0.1)
	tween.start()
	yield(wait(1), "completed")
	second.free()
	yield(tween, "tween_all_completed")
	print("tween: ", hand.rotation, " ", tween.get_runtime())
	hand.free()
	tween.queue_free()

	for node in [CPUParticles2D.new(), CPUParticles.new()]:
		node.one_shot = true
		node.lifetime = 0.5
		add(node)
		yield(wait(45), "completed")
		node.emitting = true
		var begin = get_frame()
		while node.emitting:
			yield(wait(1), "completed")
		print("second shot: ", get_frame() - begin)
		node.free()

	var purse = add(Area.new())
	add(CollisionShape.new(), purse).shape = SphereShape.new()
	purse.connect("area_entered", self, "take")
	var memory = Performance.get_monitor(Performance.MEMORY_STATIC)
	for i in range(2000):
		add(CollisionShape.new(), add(Area.new())).shape = purse.get_child(0).shape
		yield(self, "physics_frame")
	yield(wait(5), "completed")
	print("coins: ", coins, ", kept in mind: ", Performance.get_monitor(Performance.MEMORY_STATIC) - memory > 120000)
	purse.free()

	# Where up is the normal, rounding must not make a wall of the floor.
	var slopes = add(Node2D.new())
	for i in range(360):
		var slope = add(Node2D.new(), slopes)
		slope.transform = Transform2D(i * 0.0173, Vector2(i * 100, 0))
		for body in [StaticBody2D.new(), KinematicBody2D.new()]:
			add(CollisionShape2D.new(), body).shape = RectangleShape2D.new()
			add(body, slope)
		slope.get_child(1).position.y = -21
	yield(self, "physics_frame")
	yield(self, "physics_frame")
	var floors = 0
	var walls = 0
	for slope in slopes.get_children():
		var up = -slope.transform.y
		slope.get_child(1).move_and_slide(up * -300, up)
		floors += int(slope.get_child(1).is_on_floor())
		walls += int(slope.get_child(1).is_on_wall())
	print("floors: ", floors, ", walls: ", walls)

	print("a day's timer: ", abs(86400 - get_frame() / 60.0 - long_timer.time_left) < 0.1)
	quit()
