# Threads seek ways while rooms come and go.
extends SceneTree

var busy = 0
var mutex = Mutex.new()

func run_beside(method, argument):
	var thread = Thread.new()
	busy += 1
	thread.start(self, method, argument)
	return thread

func end():
	mutex.lock()
	busy -= 1
	mutex.unlock()

func seek(floors):
	var is_flat = floors is Navigation2D
	for i in 2000:
		if is_flat:
			floors.get_simple_path(Vector2(5, 5), Vector2(1195, 95))
		else:
			floors.get_simple_path(Vector3(5, 0, 5), Vector3(1195, 0, 95))
	end()

func add_room(floors, x):
	var corners = [[x, 0], [x + 100, 0], [x + 100, 100], [x, 100]]
	var vertices = []
	for corner in corners:
		vertices.append(Vector2(corner[0], corner[1]) if floors is Navigation2D else Vector3(corner[0], 0, corner[1]))
	var mesh = NavigationPolygon.new() if floors is Navigation2D else NavigationMesh.new()
	mesh.set_vertices(vertices)
	mesh.add_polygon([0, 1, 2, 3])
	return floors.navpoly_add(mesh, Transform2D()) if floors is Navigation2D else floors.navmesh_add(mesh, Transform())

func _initialize():
	var threads = []
	for floors in [Navigation2D.new(), Navigation.new()]:
		root.add_child(floors)
		var rooms = []
		for i in 12:
			rooms.append(add_room(floors, i * 100))
		for i in 2:
			threads.append(run_beside("seek", floors))
		while busy > 0:
			for i in 12:
				floors.call("navpoly_remove" if floors is Navigation2D else "navmesh_remove", rooms[i])
				rooms[i] = add_room(floors, i * 100)
			yield(self, "idle_frame")
		print(floors.get_class(), " ", floors.get_simple_path(Vector2(5, 5), Vector2(1195, 95)).size() if floors is Navigation2D else floors.get_simple_path(Vector3(5, 0, 5), Vector3(1195, 0, 95)).size())
	for thread in threads:
		thread.wait_to_finish()
	quit()
