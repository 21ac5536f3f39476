extends SceneTree

# Stereo screens and tracking devices, from a project whose machine has none of them.
var frames = 0
var server = TCP_Server.new()
var wand = VrpnTrackerRemote.new()
var buttons = [VrpnButtonRemote.new(), VrpnButtonRemote.new()]
var calls = 0

func _init():
	for interface in ARVRServer.get_interfaces():
		print(interface.name)
	var screen = ARVRServer.find_interface("hvk_stereo")
	print(screen.initialize(), " ", ARVRServer.primary_interface == screen)
	screen.set_display_size(Vector2(2, 1))
	screen.set_head_position(Vector3(0, 0, 1.5))
	ARVRServer.find_interface("hvk_seewo_stereo").set_use_seewo_quad_buffer(true)
	var camera = ARVRCamera.new()
	root.add_child(camera)
	root.arvr = true

	var zspace = HVKZSpace.new()
	print(zspace.initialize() == FAILED, " ", zspace.get_head_pose() == Transform(), " ", zspace.get_display_size())
	print(zspace.get_mouse_emulation_button_mapping(0) == HVKZSpace.MOUSE_BUTTON_UNKNOWN)

	var port = 41000
	while server.listen(port, "127.0.0.1") != OK:
		port += 1
	wand.vrpn_connect("Wand@tcp://localhost:" + str(port))
	for button in buttons:
		button.vrpn_connect("Wand@tcp://127.0.0.1:" + str(port))
	print(VrpnTextSender.vrpn_TEXT_ERROR, " ", VrpnTextSender.new().get_class(), " ", VrpnAnalogRemote.new().get_class())

func _idle(_delta):
	frames += 1
	wand.mainloop()
	for button in buttons:
		button.mainloop()
	var connection = server.take_connection()
	if connection:
		calls += 1
	if calls == 3:
		print("all called after a while")
		ARVRServer.find_interface("hvk_seewo_stereo").initialize()
		print(ARVRServer.primary_interface.get_class())
		quit()
	OS.delay_msec(1)
