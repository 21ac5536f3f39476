// What the driver library of drawing tablets, "wintab32.dll", is called with. See winapi.h; the library itself is the tablet's.
#pragma once

#include "platform/winapi/winapi.h"

struct HCTX__;
using HCTX = HCTX__ *;

constexpr UINT WT_PACKET = 0x7FF0;
constexpr UINT WT_PROXIMITY = 0x7FF5;
constexpr UINT WT_CSRCHANGE = 0x7FF7;

constexpr UINT WTI_DEFSYSCTX = 4;
constexpr UINT WTI_DEVICES = 100;
constexpr UINT DVC_NPRESSURE = 15;
constexpr UINT DVC_ORIENTATION = 17;
constexpr UINT CXO_MESSAGES = 4;
constexpr DWORD PK_NORMAL_PRESSURE = 0x400;
constexpr DWORD PK_TANGENT_PRESSURE = 0x800;
constexpr DWORD PK_ORIENTATION = 0x1000;

struct LOGCONTEXTW {
	WCHAR lcName[40];
	UINT lcOptions;
	UINT lcStatus;
	UINT lcLocks;
	UINT lcMsgBase;
	UINT lcDevice;
	UINT lcPktRate;
	DWORD lcPktData;
	DWORD lcPktMode;
	DWORD lcMoveMask;
	DWORD lcBtnDnMask;
	DWORD lcBtnUpMask;
	LONG lcInOrgX;
	LONG lcInOrgY;
	LONG lcInOrgZ;
	LONG lcInExtX;
	LONG lcInExtY;
	LONG lcInExtZ;
	LONG lcOutOrgX;
	LONG lcOutOrgY;
	LONG lcOutOrgZ;
	LONG lcOutExtX;
	LONG lcOutExtY;
	LONG lcOutExtZ;
	DWORD lcSensX;
	DWORD lcSensY;
	DWORD lcSensZ;
	BOOL lcSysMode;
	int lcSysOrgX;
	int lcSysOrgY;
	int lcSysExtX;
	int lcSysExtY;
	DWORD lcSysSensX;
	DWORD lcSysSensY;
};

struct AXIS {
	LONG axMin;
	LONG axMax;
	UINT axUnits;
	DWORD axResolution;
};

// What a context sends that asks for pressure and orientation. Angles are tenths of a degree.
struct PACKET {
	UINT pkNormalPressure;
	UINT pkTangentPressure;
	struct {
		int orAzimuth;
		int orAltitude;
		int orTwist;
	} pkOrientation;
};
