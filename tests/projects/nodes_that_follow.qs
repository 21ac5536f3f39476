# Nodes of 3D that hold, pull and call others, and geometry that scripts make.
extends SceneTree

class Member extends Spatial:
	var group = ProximityGroup.new()
	var heard = 0
	var greeted = 0
	func _init(new_name, x):
		name = new_name
		translation.x = x
		group.group_name = "near"
		group.connect("broadcast", self, "hear")
		add_child(group)
	func hear(method, from):
		heard += int(method == "greet" and from == "First")
	func greet(from):
		greeted += int(from == null or from == "First")

class Doomed extends Spatial:
	const LOCAL_TRANSFORM_CHANGED = 44
	var frees = []
	func _init():
		set_notify_local_transform(true)
	func _notification(what):
		if what == LOCAL_TRANSFORM_CHANGED:
			var doomed = frees
			frees = []
			for node in doomed:
				node.free()

class OnGrid extends Spatial:
	func _init():
		set_notify_transform(true)
	func _notification(what):
		if what == NOTIFICATION_TRANSFORM_CHANGED:
			translation = translation.snapped(Vector3(1, 1, 1))

func add(node, place = Vector3(), parent = root):
	node.translation = place
	parent.add_child(node)
	return node

func round_off(vector):
	return vector.snapped(Vector3(0.01, 0.01, 0.01))

func wait(event = "physics_frame"):
	for i in 2:
		yield(self, event)

func _init():
	print("remote transform")
	var parent = add(Spatial.new(), Vector3(10, 0, 0))
	parent.rotation_degrees = Vector3(0, 90, 0)
	var led = add(Position3D.new(), Vector3(), parent)
	var remote = add(RemoteTransform.new(), Vector3(1, 2, 3))
	remote.rotation_degrees = Vector3(0, 30, 0)
	remote.scale = Vector3(2, 2, 2)
	remote.remote_path = remote.get_path_to(led)
	print("  all ", led.global_transform.is_equal_approx(remote.global_transform))
	led.transform = Transform()
	remote.update_rotation = false
	remote.update_scale = false
	print("  position ", round_off(led.global_transform.origin), round_off(led.rotation_degrees), led.scale)
	remote.update_position = false
	remote.update_rotation = true
	print("  rotation ", round_off(led.rotation_degrees), round_off(led.scale))
	remote.update_rotation = false
	remote.update_position = true
	remote.use_global_coordinates = false
	print("  not yet local ", round_off(led.translation))
	remote.translation.x = 5
	yield(wait(), "completed")
	print("  local ", round_off(led.translation))
	for forbidden in ["..", ".", "nowhere"]:
		remote.remote_path = forbidden
	remote.remote_path = remote.get_path_to(led)
	led.free()
	remote.translation.x = 6
	yield(wait(), "completed")
	var doomed = add(Doomed.new())
	remote.remote_path = remote.get_path_to(doomed)
	doomed.frees = [remote]
	remote.update_rotation = true
	print("  freed ", is_instance_valid(remote))
	# Physics would put back a body that it doesn't know to have moved, and a node that moves itself is told so again.
	var held = add(RigidBody.new())
	held.gravity_scale = 0
	var hand = add(RemoteTransform.new())
	hand.remote_path = hand.get_path_to(held)
	var on_grid = add(OnGrid.new())
	for x in 4:
		yield(self, "physics_frame")
		hand.translation.x = x
	print("  held ", held.translation.x)
	hand.translation.x = 5
	on_grid.translation.x = 6.9
	yield(wait(), "completed")
	print("  on a grid ", on_grid.translation.x)
	for node in [held, hand, on_grid]:
		node.free()

	print("spring arm")
	var wall = add(StaticBody.new(), Vector3(0, 0, 5))
	var shape = CollisionShape.new()
	shape.shape = BoxShape.new()
	wall.add_child(shape)
	var arm = add(SpringArm.new())
	arm.add_child(Node.new())
	var children = [add(Spatial.new(), Vector3(1, 0, 0), arm), add(Spatial.new(), Vector3(0, 1, 0), arm)]
	children[0].rotation_degrees = Vector3(0, 45, 0)
	var sphere = SphereShape.new()
	sphere.radius = 0.5
	for step in ["free", "ray", "sphere", "excepted", "scaled", "too near", "no length"]:
		match step:
			"ray":
				arm.spring_length = 10
				arm.margin = 0.25
			"sphere":
				arm.shape = sphere
			"excepted":
				arm.add_excluded_object(wall.get_rid())
			"scaled":
				print("  ", arm.remove_excluded_object(wall.get_rid()), arm.remove_excluded_object(wall.get_rid()))
				arm.shape = null
				arm.scale = Vector3(2, 2, 2)
			"too near":
				arm.scale = Vector3(1, 1, 1)
				arm.translation.z = 4.4
			"no length":
				arm.spring_length = 0
		yield(wait(), "completed")
		yield(wait(), "completed")
		print("  ", step, " ", stepify(arm.get_hit_length(), 0.01), " ", round_off(children[0].global_transform.origin),
				round_off(children[1].global_transform.origin), round_off(children[0].rotation_degrees))
	var last = add(Doomed.new(), Vector3(), arm)
	last.frees = [children[0], children[1]]
	yield(wait(), "completed")
	print("  left ", arm.get_child_count())
	arm.free()
	wall.free()

	print("proximity")
	var members = [Member.new("First", 0), Member.new("Second", 2.4), Member.new("Third", 9)]
	for member in members:
		add(member, member.translation)
	yield(wait("idle_frame"), "completed")
	var count = 0
	for group in members[1].group.get_groups():
		count += int(members[0].group.is_in_group(group))
	print("  ", members[0].group.get_groups().size(), " groups, ", count, " shared, ", members[1].group.is_in_group("near|1|-1|0"))
	for member in members:
		member.group.free()
		member.group = ProximityGroup.new()
		member.group.group_name = "near"
		member.group.grid_radius = Vector3(1, 0, 0)
		member.group.connect("broadcast", member, "hear")
		member.add_child(member.group)
	yield(wait("idle_frame"), "completed")
	var names = members[0].group.get_groups()
	names.sort()
	print("  ", names)
	var copy = members[0].group.duplicate()
	print("  copied without ", copy.get_groups())
	copy.free()
	members[1].group.dispatch_mode = ProximityGroup.MODE_SIGNAL
	members[0].group.broadcast("greet", "First")
	yield(wait("idle_frame"), "completed")
	members[1].translation.x = 500
	yield(wait("idle_frame"), "completed")
	members[0].group.broadcast("greet", null)
	yield(wait("idle_frame"), "completed")
	print("  far away in ", members[1].group.get_groups().size(), " groups")
	for member in members:
		print("  ", member.name, " heard ", member.heard, ", was greeted ", member.greeted)
		member.free()

	print("interpolated camera")
	var camera = add(InterpolatedCamera.new())
	var target = add(Camera.new(), Vector3(0, 0, 10))
	target.name = "Target"
	target.fov = 90
	camera.set_target(target)
	camera.set_target(Node)
	camera.set_target(null)
	print("  ", camera.target, " ", camera.speed, " ", camera.enabled)
	yield(wait("idle_frame"), "completed")
	print("  waits ", camera.translation)
	camera.enabled = true
	yield(wait("idle_frame"), "completed")
	print("  moves ", camera.translation.z > 0 and camera.translation.z < 10, " ", camera.fov > 70 and camera.fov < 90)
	target.projection = Camera.PROJECTION_ORTHOGONAL
	var fov = camera.fov
	var z = camera.translation.z
	yield(wait("idle_frame"), "completed")
	print("  another projection ", camera.translation.z > z, " ", camera.fov == fov)
	target.free()
	yield(wait("idle_frame"), "completed")
	camera.free()

	print("immediate geometry")
	var drawn = add(ImmediateGeometry.new())
	print("  ", drawn.get_aabb())
	drawn.add_vertex(Vector3(1, 2, 3))
	drawn.clear()
	drawn.begin(Mesh.PRIMITIVE_TRIANGLES)
	drawn.add_vertex(Vector3(1, 2, 3))
	drawn.add_vertex(Vector3(-1, 0, 5))
	print("  ", drawn.get_aabb())
	drawn.clear()
	drawn.end()
	drawn.clear()
	print("  ", drawn.get_aabb())
	drawn.begin(Mesh.PRIMITIVE_TRIANGLES, ImageTexture.new())
	drawn.add_sphere(0, 4, 9)
	drawn.add_sphere(2, 4, 2)
	drawn.end()
	var box = drawn.get_aabb()
	print("  ", round_off(box.position), round_off(box.size))
	drawn.begin(7)

	print("multimesh")
	var copies = add(MultiMeshInstance.new())
	print("  ", copies.get_aabb())
	var multimesh = MultiMesh.new()
	multimesh.transform_format = MultiMesh.TRANSFORM_3D
	multimesh.mesh = CubeMesh.new()
	multimesh.instance_count = 2
	multimesh.set_instance_transform(1, Transform(Basis(), Vector3(5, 0, 0)))
	copies.multimesh = multimesh
	print("  ", round_off(copies.get_aabb().size), " ", copies.get_base() == multimesh.get_rid())
	copies.multimesh = null
	print("  ", copies.multimesh, copies.get_base().get_id())
	quit()
