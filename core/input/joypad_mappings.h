// The joypads whose mapping comes with the player, in the form that `JoyDeviceMapping` reads. Of several with one GUID the last holds.
#pragma once

inline constexpr const char *JOYPAD_MAPPINGS[] = {
	"03000000fa2d00000100000000000000,3DRUDDER,leftx:a0,lefty:a1,rightx:a5,righty:a2,platform:Windows,",
	// Every pad that speaks XInput.
	"__XINPUT_DEVICE__,XInput Gamepad,a:b12,b:b13,x:b14,y:b15,start:b4,back:b5,leftstick:b6,rightstick:b7,leftshoulder:b8,"
	"rightshoulder:b9,dpup:b0,dpdown:b1,dpleft:b2,dpright:b3,leftx:a0,lefty:a1,rightx:a2,righty:a3,lefttrigger:a4,righttrigger:a5,"
	"platform:Windows,",
};
