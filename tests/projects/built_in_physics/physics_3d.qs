# A box falls on a floor through an area, and scripts hear of it, look at it and ask the space about it.
extends SceneTree

var space = PhysicsServer.space_create()
var box = PhysicsServer.shape_create(PhysicsServer.SHAPE_BOX)
var body = PhysicsServer.body_create()
var ground = PhysicsServer.body_create(PhysicsServer.BODY_MODE_STATIC)
var area = PhysicsServer.area_create()
var owner_node = Node.new()
var steps = 0

func _on_area(status, rid, id, body_shape, area_shape):
	print("step ", steps, ": ", ["in", "out"][status], " ", rid == body, " ", instance_from_id(id) == owner_node, " ", body_shape, " ", area_shape)

func _integrate(state, limit):
	steps += 1
	state.linear_velocity.y = max(state.linear_velocity.y, -limit)
	if state.get_contact_count() > 0 and state.get_contact_collider(0) == ground:
		print("step ", steps, ": touches the floor, normal ", state.get_contact_local_normal(0).round(), ", step %.4f" % state.step)
		PhysicsServer.body_set_max_contacts_reported(body, 0)

func _init():
	PhysicsServer.shape_set_data(box, Vector3(1, 1, 1))
	PhysicsServer.space_set_active(space, true)
	var floor_shape = PhysicsServer.shape_create(PhysicsServer.SHAPE_BOX)
	PhysicsServer.shape_set_data(floor_shape, Vector3(10, 1, 10))
	PhysicsServer.body_add_shape(ground, floor_shape)
	PhysicsServer.body_set_space(ground, space)

	PhysicsServer.area_add_shape(area, box, Transform(Basis(), Vector3(0, 6, 0)))
	PhysicsServer.area_set_monitor_callback(area, self, "_on_area")
	PhysicsServer.area_set_space(area, space)

	PhysicsServer.body_add_shape(body, box)
	PhysicsServer.body_attach_object_instance_id(body, owner_node.get_instance_id())
	PhysicsServer.body_set_state(body, PhysicsServer.BODY_STATE_TRANSFORM, Transform(Basis(), Vector3(0, 10, 0)))
	PhysicsServer.body_set_max_contacts_reported(body, 4)
	PhysicsServer.body_set_force_integration_callback(body, self, "_integrate", 8)
	PhysicsServer.body_set_space(body, space)

	while not PhysicsServer.body_get_state(body, PhysicsServer.BODY_STATE_SLEEPING):
		yield(self, "physics_frame")
	print("sleeps ", steps < 150, " at %.2f" % PhysicsServer.body_get_state(body, PhysicsServer.BODY_STATE_TRANSFORM).origin.y)
	print(Performance.get_monitor(Performance.PHYSICS_3D_ACTIVE_OBJECTS), " ", Performance.get_monitor(Performance.PHYSICS_3D_COLLISION_PAIRS))

	var state = PhysicsServer.space_get_direct_state(space)
	var hit = state.intersect_ray(Vector3(0, 20, 0), Vector3(0, -20, 0))
	print(hit.keys(), " ", hit.collider == owner_node, " ", hit.normal.round() == Vector3.UP, " ", hit.rid == body)
	print(state.intersect_ray(Vector3(0, 20, 0), Vector3(0, 19, 0)))
	var query = PhysicsShapeQueryParameters.new()
	query.set_shape(BoxShape.new())
	print(state.intersect_shape(query).size())
	query.shape_rid = box
	query.transform.origin = Vector3(0, 5, 0)
	print(state.cast_motion(query, Vector3(0, -4, 0)), " ", state.intersect_shape(query))
	query.exclude = [body]
	query.transform.origin = Vector3(0, 1.5, 0)
	print(state.intersect_shape(query, 5).size(), " ", state.collide_shape(query).size(), " ", state.get_rest_info(query).normal)

	# What rests on the floor falls when the floor goes.
	PhysicsServer.free_rid(ground)
	for _i in range(10):
		yield(self, "physics_frame")
	print(PhysicsServer.body_get_state(body, PhysicsServer.BODY_STATE_LINEAR_VELOCITY).y < -1)

	PhysicsServer.free_rid(ground)
	print(state.cast_motion(null, Vector3()))
	owner_node.free()
	call_deferred("quit")
	PhysicsServer.free()
