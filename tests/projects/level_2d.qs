# A level to play: a character runs, is hurt by spikes, jumps, rides a platform, and a falling rock ends the level. Everything is
# told by signals, in this order.
extends SceneTree

const UP = Vector2(0, -1)

class Hero extends KinematicBody2D:
	signal hurt(health)
	signal died
	var velocity = Vector2()
	var health = 2
	var was_on_floor = false

	func _physics_process(delta):
		velocity.x = 120
		velocity.y += 600 * delta
		var snap = Vector2(0, 4)
		if is_on_floor() and position.x > 118 and position.x < 122:
			velocity.y = -240
			snap = Vector2()
			print("jumps at ", position.round())
		if position.x > 170:
			velocity.x = 0
		velocity = move_and_slide_with_snap(velocity, snap, UP)
		if is_on_floor() != was_on_floor:
			was_on_floor = is_on_floor()
			print("lands on " + get_slide_collision(0).collider.name if was_on_floor else "is in the air")

	func take_damage():
		health -= 1
		emit_signal("hurt", health)
		if health == 0:
			emit_signal("died")

func add_shape(object, extents, at = Vector2()):
	var shape = RectangleShape2D.new()
	shape.extents = extents
	var node = CollisionShape2D.new()
	node.shape = shape
	node.position = at
	object.add_child(node)
	return node

func add(level, object, title, position, extents):
	object.name = title
	object.position = position
	add_shape(object, extents)
	level.add_child(object)
	return object

func _on_spikes_entered(body, player):
	print("spikes: ", body.name, " enters")
	player.take_damage()

func _on_shape_told(id, other, other_shape, own_shape, what):
	print(what, " ", other.name if other else "nobody", " ", other_shape, " ", own_shape)

# The level goes while the rock tells of its contact, inside the server's reports.
func _on_rock_hit(body, player, level):
	print("rock: hits ", body.name)
	if body == player:
		player.take_damage()

func _on_died(level):
	print("the level ends")
	level.queue_free()

func _init():
	var level = Node2D.new()
	root.add_child(level)
	var ground = add(level, StaticBody2D.new(), "Ground", Vector2(200, 110), Vector2(400, 10))
	ground.collision_layer = 2
	ground.collision_mask = 0
	# Goes up and down by itself and takes along what stands on it.
	var platform = add(level, KinematicBody2D.new(), "Platform", Vector2(170, 50), Vector2(20, 4))
	platform.collision_layer = 2
	platform.collision_mask = 0
	platform.set("motion/sync_to_physics", true)
	var player = add(level, Hero.new(), "Player", Vector2(0, 80), Vector2(5, 10))
	player.collision_mask = 3
	player.connect("hurt", self, "_on_hurt")
	player.connect("died", self, "_on_died", [level])

	var spikes = add(level, Area2D.new(), "Spikes", Vector2(80, 95), Vector2(10, 5))
	add_shape(spikes, Vector2(2, 5), Vector2(9, 0))
	spikes.connect("body_entered", self, "_on_spikes_entered", [player])
	spikes.connect("body_exited", self, "_on_left")
	spikes.connect("body_shape_entered", self, "_on_shape_told", ["spikes: shape in"])
	spikes.connect("body_shape_exited", self, "_on_shape_told", ["spikes: shape out"])

	var rock = add(level, RigidBody2D.new(), "Rock", Vector2(175, -900), Vector2(8, 8))
	rock.collision_mask = 3
	rock.contact_monitor = true
	rock.contacts_reported = 4
	rock.connect("body_entered", self, "_on_rock_hit", [player, level])
	rock.connect("body_exited", self, "_on_left")

	for i in 400:
		yield(self, "physics_frame")
		if not is_instance_valid(level):
			break
		platform.position.y += -0.5 if i / 60 % 2 else 0.5
		if i > 100 and i % 30 == 0:
			print("%3d: player %s, platform %s" % [i, player.position.round(), platform.position.round()])
	print("nothing left: ", not is_instance_valid(player), " ", not is_instance_valid(rock), " ", not is_instance_valid(spikes))
	quit()

func _on_hurt(health):
	print("health ", health)

func _on_left(body):
	print(body.name, " leaves")
