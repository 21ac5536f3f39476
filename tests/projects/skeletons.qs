# Bones that animations pose, what hangs on them, and how scenes keep them.
extends SceneTree

class Late extends Node:
	var arm
	var frames = 0
	func _process(_delta):
		frames += 1
		arm.set_bone_pose(2, Transform(Basis(), Vector3(0, 0, frames)))

func show(name, value):
	if value is Transform:
		value = value.origin
	print("  ", name, " ", value.snapped(Vector3(0.001, 0.001, 0.001)) if value is Vector3 else value)

func place(x, y, z):
	return Transform(Basis(), Vector3(x, y, z))

func make_arm():
	var arm = Skeleton.new()
	arm.name = "Arm"
	# A parent may come after its child.
	for name in ["hand", "shoulder", "elbow"]:
		arm.add_bone(name)
		arm.set_bone_rest(arm.find_bone(name), place(0, 1, 0))
	arm.set_bone_parent(0, 2)
	arm.set_bone_parent(2, 1)
	return arm

func _init():
	print("bones")
	var arm = make_arm()
	root.add_child(arm)
	var cup = BoneAttachment.new()
	cup.name = "Cup"
	cup.bone_name = "hand"
	arm.add_child(cup)
	show("hand", cup.transform)
	arm.set_bone_pose(2, Transform(Basis(Vector3(0, 0, PI / 2)), Vector3()))
	show("bent", arm.get_bone_global_pose(0))
	show("cup", cup.transform)
	arm.set_bone_global_pose_override(0, place(9, 9, 9), 0.5)
	show("half way", arm.get_bone_global_pose(0))
	arm.set_bone_disable_rest(2, true)
	arm.set_bone_custom_pose(1, place(0, 0, 5))
	show("custom", arm.get_bone_global_pose(0))
	arm.add_bone("hand")
	arm.add_bone("a/b")
	print("  ", arm.get_bone_name(-1), arm.get_bone_count())

	print("animation")
	var animation = Animation.new()
	var track = animation.add_track(Animation.TYPE_TRANSFORM)
	animation.track_set_path(track, "Arm:shoulder")
	animation.transform_track_insert_key(track, 0, Vector3(), Quat(), Vector3(1, 1, 1))
	animation.transform_track_insert_key(track, 1, Vector3(4, 0, 0), Quat(), Vector3(1, 1, 1))
	track = animation.add_track(Animation.TYPE_TRANSFORM)
	animation.track_set_path(track, "Arm")
	animation.transform_track_insert_key(track, 0, Vector3(0, 0, 7), Quat(), Vector3(1, 1, 1))
	var player = AnimationPlayer.new()
	root.add_child(player)
	player.add_animation("reach", animation)
	player.play("reach")
	player.advance(0.5)
	show("shoulder", arm.get_bone_pose(1))
	show("arm", arm.transform)

	print("skins")
	var skin = Skin.new()
	skin.add_bind(2, place(1, 0, 0))
	skin.add_bind(-1, place(0, 0, 0))
	skin.set_bind_name(1, "tail")
	var first = arm.register_skin(skin)
	print("  ", first == arm.register_skin(skin), " ", first == arm.register_skin(null))
	arm.get_bone_global_pose(0)
	show("elbow", VisualServer.skeleton_bone_get_transform(first.get_skeleton(), 0))
	var box = MeshInstance.new()
	box.mesh = CubeMesh.new()
	arm.add_child(box)
	print("  ", box.skin, " ", box.skeleton)

	print("scenes")
	var glove = Spatial.new()
	glove.name = "Glove"
	arm.add_child(glove)
	arm.bind_child_node_to_bone(2, glove)
	for child in arm.get_children():
		child.owner = arm
	var scene = PackedScene.new()
	scene.pack(arm)
	var copy = scene.instance()
	root.add_child(copy)
	copy.get_node("Cup").bone_name = "elbow"
	for name in ["name", "parent", "rest", "enabled"]:
		print("  ", copy.get("bones/2/" + name))
	show("elbow", copy.get_node("Cup").transform)
	show("glove", copy.get_node("Glove").transform)
	print("  ", copy.get("bones/0/bound_children"), copy.get("bones/2/bound_children"))

	print("reaching")
	var chain = Skeleton.new()
	root.add_child(chain)
	chain.translation = Vector3(10, 0, 0)
	for i in 5:
		chain.add_bone(str(i))
		chain.set_bone_rest(i, place(0, 1 if i > 0 else 0, 0))
		chain.set_bone_parent(i, i - 1)
	var ik = SkeletonIK.new()
	ik.root_bone = "0"
	ik.tip_bone = "4"
	chain.add_child(ik)
	ik.target = Transform(Basis(), Vector3(12, 2, 1))
	ik.use_magnet = true
	ik.magnet = Vector3(-1, 2, 3)
	ik.start(true)
	var tip = chain.get_bone_global_pose(4).origin
	print("  ", tip.distance_to(Vector3(2, 2, 1)) < 0.02)
	for i in 4:
		var length = chain.get_bone_global_pose(i).origin.distance_to(chain.get_bone_global_pose(i + 1).origin)
		print("  ", stepify(length, 0.001))
	# It follows a node until that is gone.
	ik.set_target_node(NodePath("../../Cup"))
	ik.target_node = ik.get_path_to(cup)
	cup.set_global_transform(place(20, 2, 0))
	ik.start(true)
	tip = chain.get_bone_global_pose(4).origin
	show("stretched", tip / tip.length() * 4 - tip)
	cup.free()
	ik.start(true)
	ik.stop()
	show("let go", chain.get_bone_global_pose(4))
	# Bones turn with the chain, in a plane of the axes, too.
	ik.use_magnet = false
	ik.target_node = NodePath()
	ik.target = Transform(Basis(), Vector3(12, 2, 0))
	ik.start(true)
	for i in range(1, 4):
		var pose = chain.get_bone_global_pose(i)
		var next = chain.get_bone_global_pose(i + 1).origin
		print("  ", pose.basis.y.dot(next - pose.origin) > 0.999)
	ik.stop()
	ik.tip_bone = "none"
	# Straight down, and then up.
	var legs = Skeleton.new()
	root.add_child(legs)
	for i in 3:
		legs.add_bone(str(i))
		legs.set_bone_rest(i, place(0, -0.5 if i > 0 else 1, 0))
		legs.set_bone_parent(i, i - 1)
	var leg = SkeletonIK.new()
	leg.root_bone = "0"
	leg.tip_bone = "2"
	legs.add_child(leg)
	for height in [0, 2]:
		leg.target = place(0, height, 0)
		leg.start(true)
		show("upright", legs.get_bone_global_pose(0).basis.y)
	# Its first bone points to the next one, however they lie.
	for way in [Vector3(0, 0, 1), Vector3(0.3, 1, 0.2)]:
		for i in [1, 2]:
			legs.set_bone_rest(i, Transform(Basis(), way))
		leg.target = place(1, 0.5, 0.7)
		leg.start(true)
		var pose = legs.get_bone_global_pose(0)
		print("  ", pose.basis.xform(way).angle_to(legs.get_bone_global_pose(1).origin - pose.origin) < 0.001)
	var more_legs = legs.duplicate()
	print("  a copy has ", more_legs.get_bone_count(), " bones")
	# It reaches for what enters the tree after it.
	var stone = Spatial.new()
	stone.name = "Stone"
	more_legs.add_child(stone)
	more_legs.get_child(0).target_node = "../Stone"
	root.add_child(more_legs)
	more_legs.free()

	print("handlers")
	player.stop()
	arm.connect("skeleton_updated", self, "nod", [arm])
	arm.set_bone_pose(1, place(0, 0, 0))
	for i in 3:
		yield(self, "idle_frame")
	show("nodded", arm.get_bone_pose(1))
	# What comes after the skeleton in a frame still shows in it.
	var late = Late.new()
	late.arm = arm
	root.add_child(late)
	arm.set_bone_parent(2, -1)
	yield(self, "idle_frame")
	yield(self, "idle_frame")
	show("sent", VisualServer.skeleton_bone_get_transform(first.get_skeleton(), 0).origin.z == late.frames)
	late.free()
	arm.disconnect("skeleton_updated", self, "nod")
	arm.connect("skeleton_updated", self, "nod", [arm], CONNECT_DEFERRED)
	arm.set_bone_pose(1, place(0, 0, 0))
	yield(self, "idle_frame")
	yield(self, "idle_frame")
	show("nods end", arm.get_bone_pose(1).origin.y < 1000)
	arm.disconnect("skeleton_updated", self, "nod")

	print("circles")
	copy.set_bone_parent(1, 0)
	copy.get_bone_global_pose(0)
	copy.unparent_bone_and_rest(1)
	copy.set_bone_parent(0, 7)
	copy.get_bone_global_pose(0)
	quit()

func nod(arm):
	arm.set_bone_pose(1, arm.get_bone_pose(1) * place(0, 1, 0))
	arm.get_bone_global_pose(0)
