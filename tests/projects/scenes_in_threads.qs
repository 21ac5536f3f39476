# Threads make instances of a scene while the main thread uses and frees others of it: all of them share their resources.
extends SceneTree

const COUNT = 60

var scene = PackedScene.new()
var mutex = Mutex.new()
var made = []

func add(node, parent):
	parent.add_child(node)
	node.owner = parent if parent.owner == null else parent.owner
	return node

func make_scene():
	var top = Node.new()
	for type in [RigidBody, RigidBody2D]:
		var is_flat = type == RigidBody2D
		var shape = add((CollisionShape2D if is_flat else CollisionShape).new(), add(type.new(), top))
		shape.shape = CircleShape2D.new() if is_flat else SphereShape.new()
		shape.disabled = true
	add(MeshInstance.new(), top).mesh = CubeMesh.new()
	add(AnimationTree.new(), top).tree_root = AnimationNodeBlendTree.new()
	var button = add(Button.new(), top)
	button.text = "Press"
	button.theme = Theme.new()
	var skeleton = add(Skeleton.new(), top)
	for i in 20:
		skeleton.add_bone("bone %d" % i)
	scene.pack(top)
	top.free()

func work(_unused):
	for i in COUNT:
		var node = scene.instance()
		mutex.lock()
		made.append(node)
		mutex.unlock()

# What is asked to go stays in its place while the thread is at work, whatever the main one does.
func tidy_up(_unused):
	for i in 200:
		var level = Node.new()
		for k in 50:
			level.add_child(Node.new())
		for spare in level.get_children():
			spare.queue_free()
		for k in 50:
			level.add_child(Node.new())
			if not level.get_child(k).is_queued_for_deletion():
				print("lost")
		if i == 199:
			return level
		level.free()

func _initialize():
	make_scene()
	var threads = []
	for i in 3:
		threads.append(Thread.new())
		threads[i].start(self, "work")
	threads.append(Thread.new())
	threads[3].start(self, "tidy_up")
	var count = 0
	while count < 3 * COUNT:
		mutex.lock()
		var nodes = made
		made = []
		mutex.unlock()
		count += nodes.size()
		nodes.append(scene.instance())
		for node in nodes:
			root.add_child(node)
		yield(self, "idle_frame")
		for node in nodes:
			if node.get_child_count() != 6 or node.get_child(5).get_bone_count() != 20:
				print("half a scene")
			node.free()
	for i in 3:
		threads[i].wait_to_finish()
	print(count, " scenes")
	# What it left goes with the next frames, or has gone already.
	var level = threads[3].wait_to_finish()
	yield(self, "idle_frame")
	yield(self, "idle_frame")
	print(level.get_child_count())
	level.free()
	quit()
