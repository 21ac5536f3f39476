# What scripts add first and place afterwards, whenever that is, touches nothing at its parent's origin and stands and hangs where it is placed.
extends SceneTree

const FAR = Vector3(50, 0, 0)
const GUARD = 4

var room
var guard
var is_flat
var is_gate_open

func make(body, place, parent = root):
	var part = CollisionShape2D.new() if is_flat else CollisionShape.new()
	part.shape = CircleShape2D.new() if is_flat else SphereShape.new()
	body.add_child(part)
	if is_flat:
		body.position = Vector2(place.x, place.y) * 10
	else:
		body.translation = place
	parent.add_child(body)
	return body

func build():
	room = Node2D.new() if is_flat else Spatial.new()
	make(KinematicBody2D.new() if is_flat else KinematicBody.new(), Vector3(), room).collision_layer = 3
	if not is_flat:
		make(RigidBody.new(), Vector3(0, 5, 0), room).name = "Lamp"
		var joint = PinJoint.new()
		joint.translation.y = 6
		joint.set("nodes/node_a", NodePath("../Lamp"))
		room.add_child(joint)
		var skeleton = Skeleton.new()
		skeleton.add_bone("head")
		room.add_child(skeleton)
		guard = make(PhysicalBone.new(), Vector3(), skeleton)
		guard.bone_name = "head"
	root.add_child(room)
	if is_flat:
		room.position = Vector2(FAR.x, FAR.y) * 10
	else:
		guard.collision_layer = 1 | GUARD
		room.translation = FAR

func _on_gate_entered(_body):
	is_gate_open = true

func _on_trap_entered(_body, is_deferred):
	if is_deferred:
		call_deferred("build")
	elif not room:
		build()

func _init():
	for way in ["at once", "in a step", "when one goes", "in a trap", "after a trap"]:
		for flat in [true, false]:
			is_flat = flat
			is_gate_open = false
			var gate = make(Area2D.new() if flat else Area.new(), Vector3())
			gate.connect("body_entered", self, "_on_gate_entered")
			var crate = make(RigidBody2D.new() if flat else RigidBody.new(), Vector3(1.5, 0, 0))
			crate.gravity_scale = 0
			crate.collision_layer = 2
			crate.collision_mask = 2
			var things = [gate, crate]
			yield(self, "physics_frame")
			if way == "at once":
				yield(self, "idle_frame")
				build()
			elif way == "in a step":
				build()
			elif way == "when one goes":
				var last = Node.new()
				root.add_child(last)
				last.connect("tree_exited", self, "build")
				last.queue_free()
			else:
				var trap = make(Area2D.new() if flat else Area.new(), Vector3(0, 100, 0))
				trap.connect("body_entered", self, "_on_trap_entered", [way == "after a trap"])
				things.append(trap)
				things.append(make(KinematicBody2D.new() if flat else KinematicBody.new(), Vector3(0, 100, 0)))
			for step in 20:
				yield(self, "physics_frame")
			var text = "%s, %s: the gate is %s" % [way, "2D" if flat else "3D", "open" if is_gate_open else "closed"]
			text += ", the crate %s" % ("rests" if crate.linear_velocity.length() < 0.01 else "flies")
			if not flat:
				text += ", the lamp %s" % ("hangs" if room.get_node("Lamp").translation.distance_to(Vector3(0, 5, 0)) < 0.1 else "flies")
				var hit = root.world.direct_space_state.intersect_ray(FAR + Vector3(0, 0, 5), FAR, [], GUARD)
				text += ", the guard is %s" % ("hit" if hit else "missed")
			print(text)
			for thing in things + [room]:
				thing.free()
			room = null
	quit()
