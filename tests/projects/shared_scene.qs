# A scene that two players share by a node of visual scripts, while others send rubbish or a wrong password.
#
# This process starts the other two: "server" and "client" in the environment variable ROLE.
extends SceneTree

var path = get_script().get_path()
var box
var panel

func start(role):
	var port = int(OS.get_environment("PORT"))
	var builder = load(path.get_base_dir() + "/scenes/flow_builder.qs").new()
	var entry = builder.begin("_process", 1)
	var node = QNRVisualScriptCustomNodeMultiPlayer.new()
	builder.lead(entry, 0, builder.add(node, [role == "server", "127.0.0.1", port, 8, 1234]))
	box = MeshInstance.new()
	box.name = "Box"
	box.mesh = CubeMesh.new()
	box.set_surface_material(0, SpatialMaterial.new())
	box.hvk_set_multiplayer_sync_enable(true)
	root.add_child(box)
	panel = Control.new()
	panel.name = "Panel"
	panel.rect_pivot_offset = Vector2(50, 25)
	panel.rect_rotation = 90
	box.add_child(panel)
	current_scene = box
	var player = Node.new()
	player.set_script(builder.graph)
	box.add_child(player)

# The server moves the box when somebody has shown it; both end when the other one has answered.
func serve():
	while box.visible:
		yield(self, "idle_frame")
	print("hidden by the client")
	panel.rect_position = Vector2(10, 20)
	box.translation.y = 5
	while box.translation.x != 3:
		yield(self, "idle_frame")
	print("moved by the client: ", box.translation, " ", box.get_surface_material(0).albedo_color)
	OS.delay_msec(100)
	for i in 3:
		box.translation.y += 1
		yield(self, "idle_frame")
	print("alone again")
	quit()

func visit():
	# Until the password is there nothing is passed on.
	for i in 3:
		yield(self, "idle_frame")
	box.hide()
	while box.translation.y != 5:
		yield(self, "idle_frame")
	print("moved by the server: ", box.translation, " ", panel.rect_position)
	box.get_surface_material(0).albedo_color = Color(1, 0, 0)
	box.translation.x = 3
	for i in 3:
		yield(self, "idle_frame")
	quit()

func run(role, port, blocking, end):
	var command = "ROLE=%s PORT=%d exec timeout 200 $EMULATOR '%s' --no-window --audio-driver Dummy -s '%s' %s" % [role, port, OS.get_executable_path(), path, end]
	var output = []
	OS.execute("sh", ["-c", command], blocking, output)
	return output

func connect_to(port):
	while true:
		var peer = StreamPeerTCP.new()
		if peer.connect_to_host("127.0.0.1", port) == OK:
			while peer.get_status() == StreamPeerTCP.STATUS_CONNECTING:
				OS.delay_msec(5)
			if peer.get_status() == StreamPeerTCP.STATUS_CONNECTED:
				return peer
		OS.delay_msec(20)

# The lines about the scene, without ids.
func show(name, text):
	print(name, ":")
	var ids = RegEx.new()
	ids.compile("\\[\\d+\\]")
	for line in text.split("\n"):
		if line.strip_edges() and not line.begins_with("QUENRA"):
			print("  ", ids.sub(line, "", true))

func _init():
	var role = OS.get_environment("ROLE")
	if role:
		start(role)
		if role == "server":
			serve()
		else:
			visit()
		return
	var port = 20000 + OS.get_process_id() % 10000
	var log_path = OS.get_user_data_dir() + "/shared_scene.log"
	run("server", port, false, "> '%s' 2>&1" % log_path)

	# A length without end, a sync without a password, a wrong password, and one that says what it can't hold.
	var rude = connect_to(port)
	print("greeted: ", rude.get_var()[0])
	rude.put_32(-1)
	var early = connect_to(port)
	early.get_var()
	early.put_var([1, 1, 5, "Box"])
	early.put_var([3, 99])
	print("refused: ", early.get_var())
	var liar = connect_to(port)
	liar.get_var()
	liar.put_var([3, 1234])
	liar.put_var([1, 1000000000, 5, "Box", 3, null, [], 1 << 60])
	liar.put_var([1, 2, 5, "Box", Transform(), Transform2D(), false, 1, Color(), 1, 0, "res://../secret.png", 6, "B"])
	liar.put_var("nothing")
	liar.put_32(100)
	show("client", PoolStringArray(run("client", port, true, "")).join("\n"))
	var text = ""
	for i in 3000:
		var file = File.new()
		file.open(log_path, File.READ)
		text = file.get_as_text()
		if "alone again" in text:
			break
		OS.delay_msec(20)
	show("server", text)
	Directory.new().remove(log_path)
	quit()
