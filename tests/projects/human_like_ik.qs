# A body of twenty bones whose hands, feet, pelvis and head follow their targets.
extends SceneTree

# Name, bone above, place.
const BONES = [["floor", "", Vector3(0, 0, 0)], ["pelvis", "floor", Vector3(0, 1, 0)], ["spine", "pelvis", Vector3(0, 1.2, 0)],
	["chest", "spine", Vector3(0, 1.4, 0)], ["neck", "chest", Vector3(0, 1.6, 0)], ["head", "neck", Vector3(0, 1.7, 0)]]
const SIDED_BONES = [["clavicle", "chest", Vector3(0.05, 1.5, 0)], ["shoulder", "clavicle", Vector3(0.2, 1.5, 0)],
	["elbow", "shoulder", Vector3(0.5, 1.5, -0.02)], ["hand", "elbow", Vector3(0.75, 1.5, 0)], ["hip", "pelvis", Vector3(0.1, 0.95, 0)],
	["knees", "hip", Vector3(0.1, 0.5, 0.02)], ["ankle", "knees", Vector3(0.1, 0.08, 0)]]
const LIMBS = ["right_hand", "left_hand", "right_ankle", "left_ankle"]

func place(at):
	return Transform(Basis(), at)

func show(name, value):
	print("  ", name, " ", value.snapped(Vector3(0.01, 0.01, 0.01)) + Vector3() if value is Vector3 else value)

func add_bone(body, name, above, at, above_at):
	body.add_bone(name)
	var bone = body.find_bone(name)
	body.set_bone_parent(bone, body.find_bone(above) if above else -1)
	body.set_bone_rest(bone, place(at - above_at))

func add_bones(body):
	var places = {"": Vector3()}
	for row in BONES:
		places[row[0]] = row[2]
		add_bone(body, row[0], row[1], row[2], places[row[1]])
	for side in ["right_", "left_"]:
		for row in SIDED_BONES:
			var above = row[1] if row[1] in places else side + row[1]
			places[side + row[0]] = row[2] * Vector3(-1 if side == "right_" else 1, 1, 1)
			add_bone(body, side + row[0], above, places[side + row[0]], places[above])

func get_place(body, bone):
	return body.get_bone_global_pose(body.find_bone(bone)).origin

# Names the bones that got longer or shorter.
func show_stretched(body):
	var names = []
	for bone in body.get_bone_count():
		var above = body.get_bone_parent(bone)
		if above >= 0:
			var length = get_place(body, body.get_bone_name(bone)).distance_to(get_place(body, body.get_bone_name(above)))
			if abs(length - body.get_bone_rest(bone).origin.length()) > 0.01:
				names.append(body.get_bone_name(bone))
	show("stretched", names)

func wait():
	for i in 30:
		yield(self, "idle_frame")
	emit_signal("waited")

func _init():
	add_user_signal("waited")
	var body = Skeleton.new()
	body.translation = Vector3(10, 0, 0)
	root.add_child(body)
	var ik = HumanLikeIK.new()
	body.add_child(ik)
	print("settings")
	show("without bones", ik.get_parent_skeleton() == body)
	ik.start(true)
	add_bones(body)
	# One marker for each limb, then for the head, what it looks at and the pelvis.
	var markers = {}
	for name in LIMBS + ["head_position", "head_orientation", "pelvis"]:
		var marker = Position3D.new()
		marker.name = name
		root.add_child(marker)
		markers[name] = marker
		if name != "head_orientation":
			ik.set(name + "_target_node", ik.get_path_to(marker))
		marker.translation = Vector3(10, 0, 0) + (Vector3(0, 9, 0) if name.begins_with("head") else get_place(body, name))
	for name in ["right_elbow", "left_elbow", "right_knees", "left_knees"]:
		var marker = Position3D.new()
		root.add_child(marker)
		marker.translation = Vector3(9 if "right" in name else 11, 0.5, 2)
		ik.set(name + "_magnet", ik.get_path_to(marker))
	for property in ik.get_property_list():
		if property.name.ends_with("_bone") and property.name != "neck_bone":
			ik.set(property.name, property.name.trim_suffix("_bone"))
	ik.start(true)
	show("without a neck", get_place(body, "left_hand"))
	ik.neck_bone = "neck"
	show("numbers", [ik.is_turning_on_gizmo(), ik.is_using_knees_as_end_effector(), ik.is_using_magnet()])

	print("reaching")
	ik.start()
	yield(wait(), "completed")
	show("at rest", get_place(body, "left_hand"))
	show("crown", body.get_bone_global_pose(body.find_bone("head")).basis.y)
	ik.head_orientation_target_node = ik.get_path_to(markers.head_orientation)
	show_stretched(body)
	markers.left_hand.translation = Vector3(10.4, 1.7, 0.3)
	markers.right_hand.translation = Vector3(9.6, 1.2, 0.3)
	markers.left_ankle.translation = Vector3(10.3, 0.5, 0.3)
	markers.head_orientation.translation = Vector3(10, 11.7, 10)
	ik.start(true)
	show_stretched(body)
	ik.start()
	yield(wait(), "completed")
	for name in LIMBS:
		show(name, get_place(body, name))
	show("crown", body.get_bone_global_pose(body.find_bone("head")).basis.y)
	show_stretched(body)
	ik.use_magnet = true
	yield(wait(), "completed")
	show("magnet", get_place(body, "left_hand"))
	show("drawn", get_place(body, "left_elbow").z > 0.1 and get_place(body, "left_knees").z > 0.1)

	print("stretching")
	markers.left_hand.translation = Vector3(12, 1.5, 0)
	yield(wait(), "completed")
	show("left arm", stepify(get_place(body, "left_hand").distance_to(get_place(body, "left_shoulder")), 0.01))
	show("leans", get_place(body, "pelvis").x > 0.05)
	# A leg that is nearly straight, and then has to pull.
	var places = []
	for height in [0.0792, 0.079]:
		markers.right_ankle.translation.y = height
		yield(wait(), "completed")
		places.append(get_place(body, "pelvis"))
	show("steady", places[0].distance_to(places[1]) < 0.001)
	show_stretched(body)
	ik.pelvis_offset_weight = 1
	markers.pelvis.translation = Vector3(10, 0.7, 0)
	yield(wait(), "completed")
	show("pelvis", get_place(body, "pelvis"))
	show("standing", get_place(body, "right_ankle"))

	print("limits")
	ik.use_magnet = false
	ik.pelvis_offset_weight = 0
	markers.left_hand.translation = Vector3(10.4, 1.7, 0.3)
	for i in 4:
		ik.set("left_shoulder_constraint_angle%d" % (i + 1), 20)
	yield(wait(), "completed")
	var shoulder = get_place(body, "left_shoulder")
	var bent = (get_place(body, "left_elbow") - shoulder).angle_to(shoulder - get_place(body, "left_clavicle"))
	show("shoulder", stepify(rad2deg(bent), 0.1))
	show_stretched(body)
	for i in 4:
		ik.set("left_shoulder_constraint_angle%d" % (i + 1), 180)
	ik.use_knees_as_end_effector = true
	markers.right_ankle.translation = Vector3(9.9, 0.95, 0.45)
	yield(wait(), "completed")
	show("knee", get_place(body, "right_knees"))
	ik.use_knees_as_end_effector = false
	body.scale = Vector3(2, 2, 2)
	markers.left_hand.translation = Vector3(11, 3.4, 0.4)
	yield(wait(), "completed")
	show("twice as large", body.to_global(get_place(body, "left_hand")))
	body.scale = Vector3(1, 1, 1)

	print("animation")
	var animation = Animation.new()
	var track = animation.add_track(Animation.TYPE_TRANSFORM)
	animation.length = 100
	animation.track_set_path(track, str(root.get_path_to(body)) + ":right_shoulder")
	animation.transform_track_insert_key(track, 0, Vector3(), Quat(Vector3(0, 0, 1), PI / 2), Vector3(1, 1, 1))
	var player = AnimationPlayer.new()
	root.add_child(player)
	player.add_animation("wave", animation)
	player.play("wave")
	ik.use_right_arm_animation = true
	ik.animation_player_node = ik.get_path_to(player)
	markers.left_hand.translation = Vector3(10.4, 1.7, 0.3)
	yield(wait(), "completed")
	show("right arm", get_place(body, "right_hand") - get_place(body, "right_shoulder"))
	ik.animation_2_IK_weight = 0.5
	yield(wait(), "completed")
	show("half way", get_place(body, "left_hand"))
	ik.animation_2_IK_weight = 0
	yield(wait(), "completed")
	show("let go", get_place(body, "left_hand"))
	ik.animation_2_IK_weight = 1

	print("changes")
	player.free()
	markers.left_hand.free()
	ik.use_right_arm_animation = false
	markers.right_hand.translation = Vector3(9.6, 1.3, 0.3)
	yield(wait(), "completed")
	show("without its target", get_place(body, "left_hand"))
	show("the other one", get_place(body, "right_hand"))
	body.clear_bones()
	yield(wait(), "completed")
	add_bones(body)
	yield(wait(), "completed")
	show("new bones", get_place(body, "left_hand"))
	ik.left_hand_bone = "left_clavicle"
	ik.start(true)
	body.remove_child(ik)
	body.free()
	ik.start(true)
	show("alone", ik.get_parent_skeleton())
	ik.free()
	quit()
