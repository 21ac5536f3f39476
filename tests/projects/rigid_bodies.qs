# What scripts do with 2D bodies while the server tells their state, with surfaces, exceptions, one-way floors and rays.
extends SceneTree

# Looks at another body, and goes on with its own.
class Curious extends RigidBody2D:
	var other

	func _integrate_forces(state):
		Physics2DServer.body_get_direct_state(other.get_rid())
		if linear_velocity.x == 0:
			linear_velocity = Vector2(30, 0)

class Floating extends RigidBody2D:
	func _integrate_forces(state):
		state.linear_velocity = Vector2(0, -60)

var count = 0

func add(body, position, extents):
	var shape = RectangleShape2D.new()
	shape.extents = extents
	var node = CollisionShape2D.new()
	node.shape = shape
	body.add_child(node)
	body.position = position
	root.add_child(body)
	return body

func wait(frames):
	for i in frames:
		yield(self, "physics_frame")

func _on_entered(body, what):
	print(what, " meets ", body.name)

func _on_met(body, new_parent):
	call_deferred("move", body, new_parent)

func move(body, new_parent):
	var place = body.global_transform
	body.get_parent().remove_child(body)
	new_parent.add_child(body)
	body.global_transform = place

func _on_counted(_body, change):
	count += change

func _init():
	var other = add(RigidBody2D.new(), Vector2(0, -500), Vector2(5, 5))
	other.name = "Other"
	var ground = add(StaticBody2D.new(), Vector2(0, 10), Vector2(1000, 10))
	ground.name = "Ground"
	var curious = Curious.new()
	curious.other = other
	curious.gravity_scale = 0
	curious.contact_monitor = true
	curious.contacts_reported = 2
	curious.connect("body_entered", self, "_on_entered", ["curious"])
	add(curious, Vector2(0, -200), Vector2(5, 5))
	var wall = add(StaticBody2D.new(), Vector2(40, -200), Vector2(5, 50))
	wall.name = "Wall"
	var floating = Floating.new()
	floating.custom_integrator = true
	add(floating, Vector2(200, -50), Vector2(5, 5))
	yield(wait(90), "completed")
	print("stopped by the wall: ", curious.position.x > 20 and curious.position.x < 31, ", floats: ", (floating.position.y + 50) < -40)
	print("touches: ", curious.get_colliding_bodies().size())

	print("-- one way")
	var shelf = add(StaticBody2D.new(), Vector2(-300, -60), Vector2(40, 5))
	shelf.get_child(0).one_way_collision = true
	var box = add(RigidBody2D.new(), Vector2(-300, -30), Vector2(5, 5))
	box.linear_velocity = Vector2(0, -130)
	yield(wait(240), "completed")
	print("on the shelf: ", abs(box.position.y + 70) < 1)
	box.add_collision_exception_with(shelf)
	box.sleeping = false
	yield(wait(180), "completed")
	print("through it: ", box.position.y > -15, " ", box.get_collision_exceptions() == [shelf])

	print("-- rays")
	var ray = RayCast2D.new()
	ray.cast_to = Vector2(0, 100)
	box.add_child(ray)
	ray.force_raycast_update()
	print(ray.get_collider().name, " ", ray.get_collision_normal(), " ", ray.is_colliding())
	ray.clear_exceptions()
	ray.force_raycast_update()
	print(ray.get_collider() == box)
	ray.cast_to = Vector2(0, -1)
	ray.exclude_parent = false
	ray.exclude_parent = true
	ray.force_raycast_update()
	print(ray.get_collider())

	print("-- a ferry")
	var ferry = add(Area2D.new(), Vector2(600, -100), Vector2(20, 20))
	ferry.connect("body_entered", self, "_on_met", [ferry])
	ferry.connect("body_exited", self, "_on_met", [root])
	ferry.connect("body_entered", self, "_on_counted", [1])
	ferry.connect("body_exited", self, "_on_counted", [-1])
	var passenger = RigidBody2D.new()
	passenger.gravity_scale = 0
	add(passenger, ferry.position, Vector2(5, 5))
	yield(wait(10), "completed")
	print("on board: ", passenger.get_parent() == ferry, " ", count)
	passenger.position.x = 100
	yield(wait(10), "completed")
	print("ashore: ", passenger.get_parent() == root, " ", count)

	print("-- surfaces and weights")
	ground.friction = 1
	print(ground.physics_material_override)
	ground.friction = 0.5
	ground.physics_material_override.rough = true
	print(ground.friction, " ", Physics2DServer.body_get_param(ground.get_rid(), Physics2DServer.BODY_PARAM_FRICTION))
	box.weight = 98
	print(box.mass)
	ProjectSettings.set_setting("physics/2d/default_gravity", 0)
	box.weight = 98
	print(box.mass)
	box.mode = 7
	print(box.mode)
	print(box.test_motion(Vector2(0, 50)), " ", box.test_motion(Vector2(0, -5)))
	quit()
