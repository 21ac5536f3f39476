# A chain of bones falls limp from its second bone on, hangs on the first, and goes back to its animation.
extends SceneTree

const NAMES = ["hip", "spine", "head"]
var skeleton
var pieces = []

func add_piece(index):
	var piece = PhysicalBone.new()
	var shape = CapsuleShape.new()
	shape.radius = 0.1
	shape.height = 0.4
	var node = CollisionShape.new()
	node.shape = shape
	piece.add_child(node)
	piece.bone_name = NAMES[index]
	piece.joint_type = PhysicalBone.JOINT_TYPE_PIN
	piece.collision_mask = 0
	piece.collision_layer = 2
	skeleton.add_child(piece)
	# Late, when the joints are there.
	piece.body_offset = Transform(Basis(), Vector3(0.5, 0, 0))
	pieces.append(piece)

func wait(frames):
	for i in frames:
		yield(self, "physics_frame")

func tell(what):
	var text = what + ":"
	for i in 3:
		var place = skeleton.get_bone_global_pose(i).origin
		text += " %s (%.1f, %.1f)%s" % [NAMES[i], place.x + 0.001, place.y + 0.001, " limp" if pieces[i].is_simulating_physics() else ""]
	print(text)

func add_skeleton(parent):
	skeleton = Skeleton.new()
	for i in 3:
		skeleton.add_bone(NAMES[i])
		skeleton.set_bone_parent(i, i - 1)
		skeleton.set_bone_rest(i, Transform(Basis(), Vector3(1 if i else 0, 0, 0)))
	parent.add_child(skeleton)
	pieces = []
	for i in 3:
		add_piece(i)

# How many can be hit, and how many the wearer passes through.
func tell_targets(what, wearer):
	var count = 0
	for piece in pieces:
		count += int(PhysicsServer.body_get_collision_layer(piece.get_rid()) != 0)
	print(what, ": ", count, " ", wearer.get_collision_exceptions().size())

func _init():
	var wearer = KinematicBody.new()
	root.add_child(wearer)
	add_skeleton(wearer)
	wearer.add_collision_exception_with(pieces[0])
	yield(wait(2), "completed")
	tell_targets("targets where they came", wearer)
	# Bones of who walks are passed through and can't be hit until he falls. Games count on it, and have other shapes for that.
	wearer.translation.x = 1
	yield(wait(2), "completed")
	tell_targets("once they are elsewhere", wearer)
	wearer.translation.x = 0
	print([pieces[2].get_bone_id(), pieces[2].mass, pieces[2].joint_offset.origin])
	tell("at rest")
	skeleton.physical_bones_start_simulation(["spine"])
	yield(wait(20), "completed")
	tell_targets("falling", wearer)
	var spine = skeleton.get_bone_global_pose(1).origin
	print("the spine stays at its joint: ", spine.distance_to(Vector3(1, 0, 0)) < 0.2)
	print("the head stays at its own: ", abs(skeleton.get_bone_global_pose(2).origin.distance_to(spine) - 1) < 0.05)
	print("the head has fallen: ", skeleton.get_bone_global_pose(2).origin.y < -0.3)
	print("held: ", pieces[0].is_static_body(), " ", pieces[0].is_simulating_physics())
	skeleton.physical_bones_stop_simulation()
	yield(wait(2), "completed")
	tell("animated again")

	print("-- joints")
	var piece = pieces[1]
	for type in 6:
		piece.joint_type = type
		var names = []
		for property in piece.get_property_list():
			if property.name.begins_with("joint_constraints/"):
				names.append(property.name.substr(18, 99) + "=" + str(piece.get(property.name)))
		print(type, " ", names.size(), " ", names.slice(0, 4) if names else "")
	piece.set("joint_constraints/y/angular_limit_upper", 30)
	print(piece.get("joint_constraints/y/angular_limit_upper"), " ", piece.get("joint_constraints/x/angular_limit_upper"), " ",
			piece.get("joint_constraints/w/erp"))
	# Out and in again under the same skeleton it has its bone as before.
	skeleton.remove_child(piece)
	print(piece.get_bone_id())
	skeleton.add_child(piece)
	print(piece.get_bone_id())

	print("-- mirrored")
	var heads = []
	for size in [Vector3(1, 1, 1), Vector3(1, 1, -1)]:
		add_skeleton(root)
		skeleton.scale = size
		for part in pieces:
			skeleton.remove_child(part)
			part.joint_type = PhysicalBone.JOINT_TYPE_HINGE
			part.set("joint_constraints/angular_limit_enabled", true)
			part.set("joint_constraints/angular_limit_upper", 10)
			skeleton.add_child(part)
		skeleton.physical_bones_start_simulation(["spine"])
		yield(wait(60), "completed")
		heads.append(skeleton.get_bone_global_pose(2).origin)
	print("falls alike: ", heads[0].distance_to(heads[1]) < 0.01)
	quit()
