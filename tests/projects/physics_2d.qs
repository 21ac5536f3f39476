# A box falls through an area onto a floor; then the space is asked what lies where.
extends MainLoop

var server = Physics2DServer
var space
var floor_body
var box_body
var area
var shapes = []
var ticks = 0

func make_rectangle(extents):
	var shape = server.rectangle_shape_create()
	server.shape_set_data(shape, extents)
	shapes.append(shape)
	return shape

func make_body(mode, shape, position):
	var body = server.body_create()
	server.body_set_mode(body, mode)
	server.body_add_shape(body, shape)
	server.body_set_state(body, Physics2DServer.BODY_STATE_TRANSFORM, Transform2D(0, position))
	server.body_set_space(body, space)
	return body

func _initialize():
	space = server.space_create()
	server.space_set_active(space, true)
	server.area_set_param(space, Physics2DServer.AREA_PARAM_GRAVITY, 98)
	server.area_set_param(space, Physics2DServer.AREA_PARAM_GRAVITY_VECTOR, Vector2(0, 1))
	floor_body = make_body(Physics2DServer.BODY_MODE_STATIC, make_rectangle(Vector2(100, 10)), Vector2(0, 10))
	server.body_set_shape_metadata(floor_body, 0, "floor")
	box_body = make_body(Physics2DServer.BODY_MODE_RIGID, make_rectangle(Vector2(5, 5)), Vector2(0, -100))
	server.body_attach_object_instance_id(box_body, get_instance_id())
	server.body_set_max_contacts_reported(box_body, 4)
	server.body_set_force_integration_callback(box_body, self, "_on_moved", "landed")
	area = server.area_create()
	server.area_add_shape(area, make_rectangle(Vector2(20, 10)), Transform2D(0, Vector2(0, -50)))
	server.area_set_space(area, space)
	server.area_set_monitor_callback(area, self, "_on_passed")

func _on_passed(status, body, instance_id, body_shape, area_shape):
	print(["comes", "goes"][status], " ", body == box_body, " ", instance_id == get_instance_id(), " ", body_shape, " ", area_shape)

func _on_moved(state, word):
	if state.get_contact_count() > 0:
		print(word, " ", state.get_contact_local_normal(0).round(), " ", state.get_contact_collider_shape_metadata(0))
		server.body_set_force_integration_callback(box_body, null, "")

func ask():
	var state = server.space_get_direct_state(space)
	var hit = state.intersect_ray(Vector2(50, -50), Vector2(50, 50))
	print(hit.position, " ", hit.normal, " ", hit.metadata, " ", hit.collider, " ", hit.keys())
	print(state.intersect_ray(Vector2(200, -50), Vector2(200, 50)), " ", state.intersect_ray(Vector2(50, -50), Vector2(50, 50), [floor_body]))
	print(state.intersect_point(Vector2(0, 5)).size(), " ", state.intersect_point(Vector2(0, -50), 32, [], 1, true, true).size())
	var query = Physics2DShapeQueryParameters.new()
	query.set_shape_rid(shapes[1])
	query.transform = Transform2D(0, Vector2(50, -45))
	query.motion = Vector2(0, 80)
	print(state.cast_motion(query), " ", state.intersect_shape(query).size(), " ", state.collide_shape(query, 1).size())
	query.transform = Transform2D(0, Vector2(50, -4))
	query.motion = Vector2()
	var rest = state.get_rest_info(query)
	print(rest.normal, " ", rest.rid == floor_body, " ", rest.linear_velocity)
	var result = Physics2DTestMotionResult.new()
	print(server.body_test_motion(box_body, Transform2D(0, Vector2(50, -25)), Vector2(0, 40), true, 0.08, result))
	print(result.motion.round(), " ", result.motion_remainder.round(), " ", result.collision_normal, " ", result.collider_rid == floor_body)

func _iteration(_delta):
	ticks += 1
	if ticks < 200:
		return false
	var transform = server.body_get_state(box_body, Physics2DServer.BODY_STATE_TRANSFORM)
	print(transform.origin.round(), " ", server.body_get_state(box_body, Physics2DServer.BODY_STATE_SLEEPING))
	ask()
	for rid in shapes + [floor_body, box_body, area, space]:
		server.free_rid(rid)
	return true
