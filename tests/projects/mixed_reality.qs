extends SceneTree

# A headset made of a phone, and cameras, from a project that has neither.
var frames = 0
var texture = CameraTexture.new()
var controller = ARVRController.new()

func _init():
	for interface in ARVRServer.get_interfaces():
		if interface.name == "Native mobile":
			print(interface.name, " ", ARVRServer.get_interface(interface.id).is_initialized())
	var phone = ARVRServer.find_interface("Native mobile")
	phone.interface_is_initialized = true
	print(ARVRServer.primary_interface == phone, " ", phone.get_capabilities() == ARVRInterface.ARVR_STEREO, " ", phone.eye_height)
	print(ClassDB.class_exists("WebXRInterface"), " ", ClassDB.can_instance("WebXRInterface"), " ", ClassDB.can_instance("ARVRInterface"))

	var origin = ARVROrigin.new()
	origin.translation = Vector3(0, 0, 2)
	origin.world_scale = 2
	var camera = ARVRCamera.new()
	origin.add_child(camera)
	origin.add_child(controller)
	origin.add_child(ARVRAnchor.new())
	root.add_child(origin)
	root.arvr = true

	CameraServer.connect("camera_feed_added", self, "on_feed_added")
	CameraServer.connect("camera_feed_removed", self, "on_feed_removed")
	for name in ["front", "back"]:
		var feed = CameraFeed.new()
		feed._set_name(name)
		CameraServer.add_feed(feed)
	texture.camera_feed_id = 2
	texture.camera_is_active = true
	var image = Image.new()
	image.create(4, 3, false, Image.FORMAT_RGB8)
	CameraServer.get_feed(1)._set_RGB_img(image)
	print(texture.get_size(), " ", texture.camera_is_active, " ", CameraServer.get_feed(0).feed_is_active)
	var picture = Sprite.new()
	picture.texture = texture
	root.add_child(picture)

func on_feed_added(id):
	print("added ", id)

func on_feed_removed(id):
	print("removed ", id)

func _idle(_delta):
	frames += 1
	if frames == 3:
		print(root.get_camera().global_transform.origin, " ", controller.get_is_active(), " ", controller.get_controller_name())
		print(ARVRServer.get_last_commit_usec() > 0)
		ARVRServer.center_on_hmd(ARVRServer.RESET_FULL_ROTATION, false)
		CameraServer.remove_feed(CameraServer.get_feed(1))
		print(texture.get_size(), " ", texture.camera_is_active)
	if frames == 5:
		print(root.get_camera().global_transform.origin)
		ARVRServer.primary_interface.uninitialize()
		print(ARVRServer.primary_interface)
		quit()
