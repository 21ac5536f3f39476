// The Windows types, constants and calls that the engine makes, under their real names, on POSIX. Where the system is Windows its
// own headers take this one's place. Some sources call POSIX or SDL themselves; docs/architecture.md names them.
//
// Only what is used is here, and only the flags that are used are obeyed. Texts are UTF-16. Paths may use either slash; names
// that are no valid UTF-8 on disk survive the way through these calls.
#pragma once

#include <cstdint>
#include <cstdio>

using BOOL = int;
using BYTE = uint8_t;
using DWORD = uint32_t;
using WCHAR = char16_t;
using LPCWSTR = const WCHAR *;
using LPWSTR = WCHAR *;
using HANDLE = void *;
using errno_t = int;

union ULARGE_INTEGER {
	uint64_t QuadPart;
};

constexpr BOOL FALSE = 0;
constexpr BOOL TRUE = 1;
constexpr int MAX_PATH = 260;
inline const HANDLE INVALID_HANDLE_VALUE = HANDLE(intptr_t(-1));

// Errors, by thread.
constexpr DWORD ERROR_SUCCESS = 0;
constexpr DWORD ERROR_FILE_NOT_FOUND = 2;
constexpr DWORD ERROR_ACCESS_DENIED = 5;
constexpr DWORD ERROR_INVALID_HANDLE = 6;
constexpr DWORD ERROR_INVALID_DATA = 13;
constexpr DWORD ERROR_GEN_FAILURE = 31;
constexpr DWORD ERROR_NOT_SUPPORTED = 50;
constexpr DWORD ERROR_OPEN_FAILED = 110;
constexpr DWORD ERROR_DISK_FULL = 112;
constexpr DWORD ERROR_MOD_NOT_FOUND = 126;
constexpr DWORD ERROR_ALREADY_EXISTS = 183;
constexpr DWORD ERROR_INVALID_WINDOW_HANDLE = 1400;
DWORD GetLastError();
void SetLastError(DWORD dwErrCode);
DWORD GetCurrentProcessId();
constexpr DWORD SYNCHRONIZE = 0x00100000;
// Tells whether the process is there, no more.
HANDLE OpenProcess(DWORD dwDesiredAccess, BOOL bInheritHandle, DWORD dwProcessId);
inline BOOL CloseHandle(HANDLE hObject) { return TRUE; }

// Files and directories.
constexpr DWORD FILE_ATTRIBUTE_HIDDEN = 0x2;
constexpr DWORD FILE_ATTRIBUTE_DIRECTORY = 0x10;
constexpr DWORD FILE_ATTRIBUTE_NORMAL = 0x80;
constexpr DWORD FILE_ATTRIBUTE_REPARSE_POINT = 0x400;
constexpr DWORD INVALID_FILE_ATTRIBUTES = DWORD(-1);
constexpr DWORD MOVEFILE_REPLACE_EXISTING = 1;
constexpr DWORD REPLACEFILE_IGNORE_MERGE_ERRORS = 2;
constexpr DWORD REPLACEFILE_IGNORE_ACL_ERRORS = 4;

struct WIN32_FIND_DATAW {
	DWORD dwFileAttributes;
	WCHAR cFileName[MAX_PATH];
};

// Lists what a path with an asterisk in its last name stands for, sorted by name.
HANDLE FindFirstFileW(LPCWSTR lpFileName, WIN32_FIND_DATAW *lpFindFileData);
BOOL FindNextFileW(HANDLE hFindFile, WIN32_FIND_DATAW *lpFindFileData);
BOOL FindClose(HANDLE hFindFile);
// A symbolic link to a directory is a directory and a reparse point.
DWORD GetFileAttributesW(LPCWSTR lpFileName);
BOOL CreateDirectoryW(LPCWSTR lpPathName, void *lpSecurityAttributes);
BOOL RemoveDirectoryW(LPCWSTR lpPathName);
BOOL DeleteFileW(LPCWSTR lpFileName);
BOOL MoveFileExW(LPCWSTR lpExistingFileName, LPCWSTR lpNewFileName, DWORD dwFlags);
// The new file takes over the permissions of the old one, and its place at the end of a symbolic link. ERROR_NOT_SUPPORTED means that
// no file can take that place: the old one is mounted by itself, lies on another disk, or only its owner may replace it.
BOOL ReplaceFileW(LPCWSTR lpReplacedFileName, LPCWSTR lpReplacementFileName, LPCWSTR lpBackupFileName, DWORD dwReplaceFlags,
		void *lpExclude, void *lpReserved);
DWORD GetCurrentDirectoryW(DWORD nBufferLength, LPWSTR lpBuffer);
// There are no drives: 0.
DWORD GetLogicalDrives();
BOOL GetDiskFreeSpaceExW(LPCWSTR lpDirectoryName, ULARGE_INTEGER *lpFreeBytesAvailableToCaller, ULARGE_INTEGER *lpTotalNumberOfBytes,
		ULARGE_INTEGER *lpTotalNumberOfFreeBytes);
// Only the file system's name; the others may be null.
BOOL GetVolumeInformationW(LPCWSTR lpRootPathName, LPWSTR lpVolumeNameBuffer, DWORD nVolumeNameSize, DWORD *lpVolumeSerialNumber,
		DWORD *lpMaximumComponentLength, DWORD *lpFileSystemFlags, LPWSTR lpFileSystemNameBuffer, DWORD nFileSystemNameSize);

// The C runtime's streams.
struct __stat64 {
	unsigned short st_mode;
	int64_t st_size;
	int64_t st_mtime64;
};
constexpr unsigned short _S_IFREG = 0x8000;
constexpr unsigned short _S_IFDIR = 0x4000;
int _wstat64(const WCHAR *path, __stat64 *buffer);
// 2 asks whether the file may be written.
int _waccess(const WCHAR *path, int mode);
errno_t _wfopen_s(FILE **pFile, const WCHAR *filename, const WCHAR *mode);
constexpr int _O_WRONLY = 0x0001;
constexpr int _O_CREAT = 0x0100;
constexpr int _O_EXCL = 0x0400;
constexpr int _O_BINARY = 0x8000;
constexpr int _SH_DENYNO = 0x40;
constexpr int _S_IREAD = 0x0100;
constexpr int _S_IWRITE = 0x0080;
// `pmode` is about the user who runs the program. Others get no rights.
errno_t _wsopen_s(int *pfh, const WCHAR *filename, int oflag, int shflag, int pmode);
inline FILE *_fdopen(int fd, const char *mode) { return fdopen(fd, mode); }
int _fseeki64(FILE *stream, int64_t offset, int origin);
int64_t _ftelli64(FILE *stream);
int64_t _filelengthi64(int fd);
int _fileno(FILE *stream);
inline intptr_t _get_osfhandle(int fd) { return fd; }
// A path that leads to the open file as long as it is open, also when that has been deleted.
DWORD GetFinalPathNameByHandleW(HANDLE hFile, LPWSTR lpszFilePath, DWORD cchFilePath, DWORD dwFlags);
// Brings what was written to the disk.
int _commit(int fd);
// A file that grows has got the room for it.
errno_t _chsize_s(int fd, int64_t size);
inline int _fgetc_nolock(FILE *stream) { return getc_unlocked(stream); }
inline size_t _fread_nolock(void *buffer, size_t size, size_t count, FILE *stream) { return fread_unlocked(buffer, size, count, stream); }
inline int _fputc_nolock(int c, FILE *stream) { return putc_unlocked(c, stream); }

// Handles and numbers of the calls below.
struct HWND__;
struct HDC__;
struct HGLRC__;
struct HICON__;
struct HBITMAP__;
struct HMONITOR__;
struct HINSTANCE__;
struct HDROP__;
struct HTOUCHINPUT__;
struct HRAWINPUT__;
struct HIMC__;
struct HRGN__;
struct HKL__;
using HWND = HWND__ *;
using HDC = HDC__ *;
using HGLRC = HGLRC__ *;
using HICON = HICON__ *;
using HCURSOR = HICON;
using HBITMAP = HBITMAP__ *;
using HMONITOR = HMONITOR__ *;
using HINSTANCE = HINSTANCE__ *;
using HMODULE = HINSTANCE;
using HDROP = HDROP__ *;
using HTOUCHINPUT = HTOUCHINPUT__ *;
using HRAWINPUT = HRAWINPUT__ *;
using HIMC = HIMC__ *;
using HRGN = HRGN__ *;
using HKL = HKL__ *;
using HGLOBAL = void *;
using UINT = unsigned;
using LONG = int32_t;
using HRESULT = LONG;
using WORD = uint16_t;
using ATOM = WORD;
using COLORREF = DWORD;
using LANGID = WORD;
using UINT_PTR = uintptr_t;
using LONG_PTR = intptr_t;
using WPARAM = UINT_PTR;
using LPARAM = LONG_PTR;
using LRESULT = LONG_PTR;
using WNDPROC = LRESULT (*)(HWND, UINT, WPARAM, LPARAM);
using PROC = void (*)();

struct POINT {
	LONG x;
	LONG y;
};

struct RECT {
	LONG left;
	LONG top;
	LONG right;
	LONG bottom;
};

constexpr WORD LOWORD(uint64_t p_value) { return WORD(p_value); }
constexpr WORD HIWORD(uint64_t p_value) { return WORD(p_value >> 16); }
constexpr LPARAM MAKELPARAM(int p_low, int p_high) { return LPARAM(uint32_t(WORD(p_low)) | uint32_t(WORD(p_high)) << 16); }

// Messages. One queue for the program; any thread may post, only the one that makes the windows takes messages. What the window
// system reports joins the queue in `PeekMessageW`. Messages of windows that are gone are dropped.
enum WindowMessage : UINT {
	WM_MOVE = 0x0003,
	WM_SIZE = 0x0005,
	WM_ACTIVATE = 0x0006,
	WM_SETFOCUS = 0x0007,
	WM_KILLFOCUS = 0x0008,
	WM_PAINT = 0x000F,
	WM_CLOSE = 0x0010,
	WM_QUIT = 0x0012,
	// The display has gone. The window is there for a while, but nobody sees it.
	WM_ENDSESSION = 0x0016,
	WM_SETCURSOR = 0x0020,
	WM_GETMINMAXINFO = 0x0024,
	WM_INPUTLANGCHANGEREQUEST = 0x0050,
	// The window copies the icon.
	WM_SETICON = 0x0080,
	WM_INPUT = 0x00FF,
	WM_KEYDOWN = 0x0100,
	WM_KEYUP = 0x0101,
	WM_CHAR = 0x0102,
	WM_SYSKEYDOWN = 0x0104,
	WM_SYSKEYUP = 0x0105,
	WM_SYSCHAR = 0x0106,
	WM_COMMAND = 0x0111,
	WM_SYSCOMMAND = 0x0112,
	WM_TIMER = 0x0113,
	WM_MOUSEMOVE = 0x0200,
	WM_LBUTTONDOWN = 0x0201,
	WM_LBUTTONUP = 0x0202,
	WM_LBUTTONDBLCLK = 0x0203,
	WM_RBUTTONDOWN = 0x0204,
	WM_RBUTTONUP = 0x0205,
	WM_RBUTTONDBLCLK = 0x0206,
	WM_MBUTTONDOWN = 0x0207,
	WM_MBUTTONUP = 0x0208,
	WM_MBUTTONDBLCLK = 0x0209,
	WM_MOUSEWHEEL = 0x020A,
	WM_XBUTTONDOWN = 0x020B,
	WM_XBUTTONUP = 0x020C,
	WM_XBUTTONDBLCLK = 0x020D,
	WM_MOUSEHWHEEL = 0x020E,
	WM_DEVICECHANGE = 0x0219,
	WM_ENTERSIZEMOVE = 0x0231,
	WM_EXITSIZEMOVE = 0x0232,
	WM_DROPFILES = 0x0233,
	WM_TOUCH = 0x0240,
	WM_POINTERUPDATE = 0x0245,
	WM_POINTERENTER = 0x0249,
	WM_POINTERLEAVE = 0x024A,
	WM_MOUSELEAVE = 0x02A3,
};

struct MSG {
	HWND hwnd;
	UINT message;
	WPARAM wParam;
	LPARAM lParam;
	DWORD time;
	POINT pt;
};

constexpr UINT PM_REMOVE = 1;
// Takes the next message of any window; the filters are not obeyed.
BOOL PeekMessageW(MSG *lpMsg, HWND hWnd, UINT wMsgFilterMin, UINT wMsgFilterMax, UINT wRemoveMsg);
// Characters follow their key without it.
BOOL TranslateMessage(const MSG *lpMsg);
LRESULT DispatchMessageW(const MSG *lpMsg);
BOOL PostMessageA(HWND hWnd, UINT Msg, WPARAM wParam, LPARAM lParam);
LRESULT SendMessageW(HWND hWnd, UINT Msg, WPARAM wParam, LPARAM lParam);
void PostQuitMessage(int nExitCode);
// Of the message taken last: marks the mouse messages that the system makes from touches.
LPARAM GetMessageExtraInfo();
LRESULT DefWindowProcW(HWND hWnd, UINT Msg, WPARAM wParam, LPARAM lParam);
LRESULT CallWindowProcW(WNDPROC lpPrevWndFunc, HWND hWnd, UINT Msg, WPARAM wParam, LPARAM lParam);
// The timer's messages have its id in `wParam`.
UINT_PTR SetTimer(HWND hWnd, UINT_PTR nIDEvent, UINT uElapse, void *lpTimerFunc);
BOOL KillTimer(HWND hWnd, UINT_PTR uIDEvent);

// Windows. The frame belongs to the window manager: the outer rectangle is that of the client area. A window without a caption
// that covers a screen exactly is full screen.
constexpr UINT CS_VREDRAW = 0x1;
constexpr UINT CS_HREDRAW = 0x2;
constexpr UINT CS_DBLCLKS = 0x8;
constexpr UINT CS_OWNDC = 0x20;
constexpr DWORD WS_POPUP = 0x80000000;
constexpr DWORD WS_VISIBLE = 0x10000000;
constexpr DWORD WS_CLIPSIBLINGS = 0x04000000;
constexpr DWORD WS_CLIPCHILDREN = 0x02000000;
constexpr DWORD WS_MAXIMIZE = 0x01000000;
constexpr DWORD WS_BORDER = 0x00800000;
constexpr DWORD WS_CAPTION = 0x00C00000;
constexpr DWORD WS_SYSMENU = 0x00080000;
constexpr DWORD WS_THICKFRAME = 0x00040000;
constexpr DWORD WS_MINIMIZEBOX = 0x00020000;
constexpr DWORD WS_MAXIMIZEBOX = 0x00010000;
constexpr DWORD WS_OVERLAPPED = 0;
constexpr DWORD WS_OVERLAPPEDWINDOW = WS_CAPTION | WS_SYSMENU | WS_THICKFRAME | WS_MINIMIZEBOX | WS_MAXIMIZEBOX;
constexpr DWORD WS_POPUPWINDOW = WS_POPUP | WS_BORDER | WS_SYSMENU;
constexpr DWORD WS_EX_WINDOWEDGE = 0x100;
constexpr DWORD WS_EX_APPWINDOW = 0x40000;
constexpr int GWL_STYLE = -16;
constexpr int GWLP_WNDPROC = -4;
constexpr int SW_HIDE = 0;
constexpr int SW_SHOWNORMAL = 1;
constexpr int SW_SHOW = 5;
constexpr int SW_MAXIMIZE = 3;
constexpr int SW_MINIMIZE = 6;
constexpr int SW_RESTORE = 9;
constexpr UINT SWP_NOSIZE = 0x1;
constexpr UINT SWP_NOMOVE = 0x2;
constexpr UINT SWP_NOZORDER = 0x4;
// Asks the window for its size limits again.
constexpr UINT SWP_FRAMECHANGED = 0x20;
inline const HWND HWND_TOPMOST = HWND(intptr_t(-1));
inline const HWND HWND_NOTOPMOST = HWND(intptr_t(-2));
constexpr WPARAM SIZE_RESTORED = 0;
constexpr WPARAM SIZE_MINIMIZED = 1;
constexpr WPARAM SIZE_MAXIMIZED = 2;
constexpr WORD WA_INACTIVE = 0;
constexpr WORD WA_ACTIVE = 1;
constexpr WORD WA_CLICKACTIVE = 2;
constexpr WORD HTCLIENT = 1;
constexpr WPARAM SC_KEYMENU = 0xF100;
constexpr WPARAM SC_SCREENSAVE = 0xF140;
constexpr WPARAM SC_MONITORPOWER = 0xF170;
constexpr DWORD FLASHW_TRAY = 2;

struct WNDCLASSEXW {
	UINT cbSize;
	UINT style;
	WNDPROC lpfnWndProc;
	int cbClsExtra;
	int cbWndExtra;
	HINSTANCE hInstance;
	HICON hIcon;
	HCURSOR hCursor;
	void *hbrBackground;
	LPCWSTR lpszMenuName;
	LPCWSTR lpszClassName;
	HICON hIconSm;
};

struct MINMAXINFO {
	POINT ptReserved;
	POINT ptMaxSize;
	POINT ptMaxPosition;
	POINT ptMinTrackSize;
	POINT ptMaxTrackSize;
};

struct FLASHWINFO {
	UINT cbSize;
	HWND hwnd;
	DWORD dwFlags;
	UINT uCount;
	DWORD dwTimeout;
};

// Connects to the window system; 0 when there is none. Without a display everything happens off screen.
ATOM RegisterClassExW(const WNDCLASSEXW *lpwcx);
// Takes the windows that are left with it.
BOOL UnregisterClassW(LPCWSTR lpClassName, HINSTANCE hInstance);
HWND CreateWindowExW(DWORD dwExStyle, LPCWSTR lpClassName, LPCWSTR lpWindowName, DWORD dwStyle, int X, int Y, int nWidth, int nHeight,
		HWND hWndParent, void *hMenu, HINSTANCE hInstance, void *lpParam);
BOOL DestroyWindow(HWND hWnd);
BOOL IsWindow(HWND hWnd);
BOOL IsIconic(HWND hWnd);
BOOL AdjustWindowRectEx(RECT *lpRect, DWORD dwStyle, BOOL bMenu, DWORD dwExStyle);
BOOL GetWindowRect(HWND hWnd, RECT *lpRect);
BOOL GetClientRect(HWND hWnd, RECT *lpRect);
BOOL MoveWindow(HWND hWnd, int X, int Y, int nWidth, int nHeight, BOOL bRepaint);
// The order of the windows and what the flags say, never place and size.
BOOL SetWindowPos(HWND hWnd, HWND hWndInsertAfter, int X, int Y, int cx, int cy, UINT uFlags);
BOOL ShowWindow(HWND hWnd, int nCmdShow);
LONG GetWindowLongA(HWND hWnd, int nIndex);
LONG SetWindowLongA(HWND hWnd, int nIndex, LONG dwNewLong);
// A window of another program, by its number, becomes one of ours when its procedure is set: to draw into, since keys and mouse
// stay with that program.
LONG_PTR GetWindowLongPtrA(HWND hWnd, int nIndex);
LONG_PTR SetWindowLongPtrA(HWND hWnd, int nIndex, LONG_PTR dwNewLong);
BOOL SetWindowTextW(HWND hWnd, LPCWSTR lpString);
HWND GetForegroundWindow();
BOOL SetForegroundWindow(HWND hWnd);
// The window that loses the focus and the one that gets it are told at once.
HWND SetFocus(HWND hWnd);
BOOL FlashWindowEx(const FLASHWINFO *pfwi);

constexpr UINT MB_OK = 0;
constexpr UINT MB_ICONEXCLAMATION = 0x30;
constexpr UINT MB_TASKMODAL = 0x2000;
// Waits for the answer; 0 when there is no display to ask on.
int MessageBoxW(HWND hWnd, LPCWSTR lpText, LPCWSTR lpCaption, UINT uType);

// Whether there is anybody to see the windows: only for `UOI_FLAGS` of the process's own station.
constexpr int UOI_FLAGS = 1;
constexpr DWORD WSF_VISIBLE = 1;
struct USEROBJECTFLAGS {
	BOOL fInherit;
	BOOL fReserved;
	DWORD dwFlags;
};
HANDLE GetProcessWindowStation();
BOOL GetUserObjectInformationW(HANDLE hObj, int nIndex, void *pvInfo, DWORD nLength, DWORD *lpnLengthNeeded);

// Mouse, touch and dropped files.
constexpr WPARAM MK_LBUTTON = 0x1;
constexpr WPARAM MK_RBUTTON = 0x2;
constexpr WPARAM MK_SHIFT = 0x4;
constexpr WPARAM MK_CONTROL = 0x8;
constexpr WPARAM MK_MBUTTON = 0x10;
constexpr WPARAM MK_XBUTTON1 = 0x20;
constexpr WPARAM MK_XBUTTON2 = 0x40;
constexpr WORD XBUTTON1 = 1;
constexpr WORD XBUTTON2 = 2;
constexpr int WHEEL_DELTA = 120;
constexpr DWORD TME_LEAVE = 2;
constexpr DWORD HOVER_DEFAULT = 0xFFFFFFFF;
constexpr UINT RID_INPUT = 0x10000003;
constexpr DWORD RIM_TYPEMOUSE = 0;
constexpr WORD MOUSE_MOVE_RELATIVE = 0;
constexpr WORD MOUSE_MOVE_ABSOLUTE = 1;
constexpr DWORD RI_MOUSE_LEFT_BUTTON_DOWN = 1;
constexpr DWORD TOUCHEVENTF_MOVE = 1;
constexpr DWORD TOUCHEVENTF_DOWN = 2;
constexpr DWORD TOUCHEVENTF_UP = 4;

struct TRACKMOUSEEVENT {
	DWORD cbSize;
	DWORD dwFlags;
	HWND hwndTrack;
	DWORD dwHoverTime;
};

struct RAWINPUTDEVICE {
	WORD usUsagePage;
	WORD usUsage;
	DWORD dwFlags;
	HWND hwndTarget;
};

struct RAWINPUTHEADER {
	DWORD dwType;
	DWORD dwSize;
	HANDLE hDevice;
	WPARAM wParam;
};

struct RAWMOUSE {
	WORD usFlags;
	DWORD ulButtons;
	DWORD ulRawButtons;
	LONG lLastX;
	LONG lLastY;
	DWORD ulExtraInformation;
};

struct RAWINPUT {
	RAWINPUTHEADER header;
	union {
		RAWMOUSE mouse;
	} data;
};

struct TOUCHINPUT {
	// In hundredths of a pixel of the screen.
	LONG x;
	LONG y;
	HANDLE hSource;
	DWORD dwID;
	DWORD dwFlags;
	DWORD dwMask;
	DWORD dwTime;
	uintptr_t dwExtraInfo;
	DWORD cxContact;
	DWORD cyContact;
};

// What the system's pointer calls tell of a pen. Nothing offers them yet.
using POINTER_INPUT_TYPE = DWORD;
constexpr POINTER_INPUT_TYPE PT_PEN = 3;
constexpr DWORD PEN_MASK_PRESSURE = 1;
constexpr DWORD PEN_MASK_TILT_X = 4;
constexpr DWORD PEN_MASK_TILT_Y = 8;
constexpr WPARAM POINTER_MESSAGE_FLAG_FIRSTBUTTON = 0x10;
struct POINTER_PEN_INFO {
	DWORD penMask;
	// To 1024.
	DWORD pressure;
	// In degrees.
	LONG tiltX;
	LONG tiltY;
};

BOOL GetCursorPos(POINT *lpPoint);
BOOL SetCursorPos(int X, int Y);
BOOL ClientToScreen(HWND hWnd, POINT *lpPoint);
BOOL ScreenToClient(HWND hWnd, POINT *lpPoint);
// A pointer that is hidden, captured and clipped at once stays where it is, and its motions come as `WM_INPUT`.
BOOL ClipCursor(const RECT *lpRect);
HWND SetCapture(HWND hWnd);
BOOL ReleaseCapture();
BOOL TrackMouseEvent(TRACKMOUSEEVENT *lpEventTrack);
BOOL RegisterRawInputDevices(const RAWINPUTDEVICE *pRawInputDevices, UINT uiNumDevices, UINT cbSize);
UINT GetRawInputData(HRAWINPUT hRawInput, UINT uiCommand, void *pData, UINT *pcbSize, UINT cbSizeHeader);
BOOL RegisterTouchWindow(HWND hwnd, DWORD ulFlags);
BOOL GetTouchInputInfo(HTOUCHINPUT hTouchInput, UINT cInputs, TOUCHINPUT *pInputs, int cbSize);
BOOL CloseTouchInputHandle(HTOUCHINPUT hTouchInput);
void DragAcceptFiles(HWND hWnd, BOOL fAccept);
UINT DragQueryFileW(HDROP hDrop, UINT iFile, LPWSTR lpszFile, UINT cch);
void DragFinish(HDROP hDrop);

// Keys.
enum VirtualKey : int {
	VK_BACK = 0x08,
	VK_TAB = 0x09,
	VK_RETURN = 0x0D,
	VK_SHIFT = 0x10,
	VK_CONTROL = 0x11,
	VK_MENU = 0x12,
	VK_PAUSE = 0x13,
	VK_CAPITAL = 0x14,
	VK_ESCAPE = 0x1B,
	VK_SPACE = 0x20,
	VK_PRIOR = 0x21,
	VK_NEXT = 0x22,
	VK_END = 0x23,
	VK_HOME = 0x24,
	VK_LEFT = 0x25,
	VK_UP = 0x26,
	VK_RIGHT = 0x27,
	VK_DOWN = 0x28,
	VK_SNAPSHOT = 0x2C,
	VK_INSERT = 0x2D,
	VK_DELETE = 0x2E,
	VK_HELP = 0x2F,
	VK_LWIN = 0x5B,
	VK_RWIN = 0x5C,
	VK_APPS = 0x5D,
	VK_SLEEP = 0x5F,
	VK_NUMPAD0 = 0x60,
	VK_MULTIPLY = 0x6A,
	VK_ADD = 0x6B,
	VK_SUBTRACT = 0x6D,
	VK_DECIMAL = 0x6E,
	VK_DIVIDE = 0x6F,
	VK_F1 = 0x70,
	VK_F4 = 0x73,
	VK_F10 = 0x79,
	VK_NUMLOCK = 0x90,
	VK_SCROLL = 0x91,
	VK_BROWSER_BACK = 0xA6,
	VK_BROWSER_FORWARD = 0xA7,
	VK_BROWSER_REFRESH = 0xA8,
	VK_BROWSER_STOP = 0xA9,
	VK_BROWSER_SEARCH = 0xAA,
	VK_BROWSER_FAVORITES = 0xAB,
	VK_BROWSER_HOME = 0xAC,
	VK_VOLUME_MUTE = 0xAD,
	VK_VOLUME_DOWN = 0xAE,
	VK_VOLUME_UP = 0xAF,
	VK_MEDIA_NEXT_TRACK = 0xB0,
	VK_MEDIA_PREV_TRACK = 0xB1,
	VK_MEDIA_STOP = 0xB2,
	VK_MEDIA_PLAY_PAUSE = 0xB3,
	VK_LAUNCH_MAIL = 0xB4,
	VK_LAUNCH_MEDIA_SELECT = 0xB5,
	VK_LAUNCH_APP1 = 0xB6,
	VK_LAUNCH_APP2 = 0xB7,
	VK_OEM_1 = 0xBA,
	VK_OEM_PLUS = 0xBB,
	VK_OEM_COMMA = 0xBC,
	VK_OEM_MINUS = 0xBD,
	VK_OEM_PERIOD = 0xBE,
	VK_OEM_2 = 0xBF,
	VK_OEM_3 = 0xC0,
	VK_OEM_4 = 0xDB,
	VK_OEM_5 = 0xDC,
	VK_OEM_6 = 0xDD,
	VK_OEM_7 = 0xDE,
	VK_OEM_102 = 0xE2,
};
// Negative while the key is down.
short GetKeyState(int nVirtKey);

// Which layout it is is told from where some letters are: the usual one of English, French or German, or Dvorak's.
constexpr int KL_NAMELENGTH = 9;
constexpr int LOCALE_NAME_MAX_LENGTH = 85;
BOOL GetKeyboardLayoutNameA(char *pwszKLID);
// Of the layouts above.
int LCIDToLocaleName(DWORD Locale, LPWSTR lpName, int cchName, DWORD dwFlags);

// Input methods are always at work; only the place of their window can be chosen.
constexpr DWORD CFS_FORCE_POSITION = 0x20;
struct COMPOSITIONFORM {
	DWORD dwStyle;
	POINT ptCurrentPos;
	RECT rcArea;
};
HIMC ImmGetContext(HWND hWnd);
BOOL ImmReleaseContext(HWND hWnd, HIMC hIMC);
HIMC ImmAssociateContext(HWND hWnd, HIMC hIMC);
BOOL ImmSetCompositionWindow(HIMC hIMC, COMPOSITIONFORM *lpCompForm);

// Screens.
constexpr DWORD MONITOR_DEFAULTTONEAREST = 2;
constexpr int SM_CXSCREEN = 0;
constexpr int SM_CYSCREEN = 1;
constexpr int SM_CYCAPTION = 4;
constexpr int SM_CXFRAME = 32;
constexpr int SM_CYFRAME = 33;
constexpr int SM_XVIRTUALSCREEN = 76;
constexpr int SM_YVIRTUALSCREEN = 77;
constexpr int SM_CXVIRTUALSCREEN = 78;
constexpr int SM_CYVIRTUALSCREEN = 79;
constexpr int MDT_EFFECTIVE_DPI = 0;
constexpr HRESULT E_INVALIDARG = HRESULT(0x80070057);
using MONITORENUMPROC = BOOL (*)(HMONITOR, HDC, RECT *, LPARAM);
BOOL EnumDisplayMonitors(HDC hdc, const RECT *lprcClip, MONITORENUMPROC lpfnEnum, LPARAM dwData);
HMONITOR MonitorFromWindow(HWND hwnd, DWORD dwFlags);
// Frames and captions measure 0.
int GetSystemMetrics(int nIndex);
HRESULT GetDpiForMonitor(HMONITOR hmonitor, int dpiType, UINT *dpiX, UINT *dpiY);

// OpenGL. The pixel format is settled when a window is made; asking for another changes nothing.
constexpr DWORD PFD_DOUBLEBUFFER = 0x1;
constexpr DWORD PFD_STEREO = 0x2;
constexpr DWORD PFD_DRAW_TO_WINDOW = 0x4;
constexpr DWORD PFD_SUPPORT_OPENGL = 0x20;
constexpr BYTE PFD_TYPE_RGBA = 0;
constexpr BYTE PFD_MAIN_PLANE = 0;
struct PIXELFORMATDESCRIPTOR {
	WORD nSize;
	WORD nVersion;
	DWORD dwFlags;
	BYTE iPixelType;
	BYTE cColorBits;
	BYTE cRedBits;
	BYTE cRedShift;
	BYTE cGreenBits;
	BYTE cGreenShift;
	BYTE cBlueBits;
	BYTE cBlueShift;
	BYTE cAlphaBits;
	BYTE cAlphaShift;
	BYTE cAccumBits;
	BYTE cAccumRedBits;
	BYTE cAccumGreenBits;
	BYTE cAccumBlueBits;
	BYTE cAccumAlphaBits;
	BYTE cDepthBits;
	BYTE cStencilBits;
	BYTE cAuxBuffers;
	BYTE iLayerType;
	BYTE bReserved;
	DWORD dwLayerMask;
	DWORD dwVisibleMask;
	DWORD dwDamageMask;
};
// Of the whole screen for a null window.
HDC GetDC(HWND hWnd);
int ReleaseDC(HWND hWnd, HDC hDC);
int ChoosePixelFormat(HDC hdc, const PIXELFORMATDESCRIPTOR *ppfd);
BOOL SetPixelFormat(HDC hdc, int format, const PIXELFORMATDESCRIPTOR *ppfd);
BOOL SwapBuffers(HDC hdc);
HGLRC wglCreateContext(HDC hdc);
BOOL wglDeleteContext(HGLRC hglrc);
BOOL wglMakeCurrent(HDC hdc, HGLRC hglrc);
HGLRC wglGetCurrentContext();
HDC wglGetCurrentDC();
PROC wglGetProcAddress(const char *lpszProc);

// Cursors and icons.
constexpr int IDC_ARROW = 32512;
constexpr int IDC_IBEAM = 32513;
constexpr int IDC_WAIT = 32514;
constexpr int IDC_CROSS = 32515;
constexpr int IDC_SIZENWSE = 32642;
constexpr int IDC_SIZENESW = 32643;
constexpr int IDC_SIZEWE = 32644;
constexpr int IDC_SIZENS = 32645;
constexpr int IDC_SIZEALL = 32646;
constexpr int IDC_NO = 32648;
constexpr int IDC_HAND = 32649;
constexpr int IDC_APPSTARTING = 32650;
constexpr int IDC_HELP = 32651;
constexpr WPARAM ICON_SMALL = 0;
constexpr WPARAM ICON_BIG = 1;
struct ICONINFO {
	BOOL fIcon;
	DWORD xHotspot;
	DWORD yHotspot;
	HBITMAP hbmMask;
	HBITMAP hbmColor;
};
// Shared: never destroyed by the caller.
HCURSOR LoadCursorA(HINSTANCE hInstance, const char *lpCursorName);
// Null hides the pointer.
HCURSOR SetCursor(HCURSOR hCursor);
HBITMAP CreateBitmap(int nWidth, int nHeight, UINT nPlanes, UINT nBitCount, const void *lpBits);
BOOL DeleteObject(void *ho);
// The transparency is that of the colour bitmap, which has 32 bits a pixel.
HICON CreateIconIndirect(const ICONINFO *piconinfo);
// A bitmap without its file header but with a mask below, or a PNG file.
HICON CreateIconFromResource(const BYTE *presbits, DWORD dwResSize, BOOL fIcon, DWORD dwVer);
BOOL DestroyIcon(HICON hIcon);

// Clipboard. Its text has Windows' line ends here and the system's own for other programs.
constexpr UINT CF_TEXT = 1;
constexpr UINT CF_UNICODETEXT = 13;
constexpr UINT GMEM_MOVEABLE = 2;
HGLOBAL GlobalAlloc(UINT uFlags, size_t dwBytes);
HGLOBAL GlobalFree(HGLOBAL hMem);
void *GlobalLock(HGLOBAL hMem);
BOOL GlobalUnlock(HGLOBAL hMem);
BOOL OpenClipboard(HWND hWndNewOwner);
BOOL CloseClipboard();
BOOL EmptyClipboard();
BOOL IsClipboardFormatAvailable(UINT format);
HANDLE GetClipboardData(UINT uFormat);
HANDLE SetClipboardData(UINT uFormat, HANDLE hMem);

// Libraries. Without a path they are looked for where the system keeps its own.
HMODULE LoadLibraryW(LPCWSTR lpLibFileName);
BOOL FreeLibrary(HMODULE hLibModule);
PROC GetProcAddress(HMODULE hModule, const char *lpProcName);
constexpr DWORD GET_MODULE_HANDLE_EX_FLAG_UNCHANGED_REFCOUNT = 2;
constexpr DWORD GET_MODULE_HANDLE_EX_FLAG_FROM_ADDRESS = 4;
// Only with both flags: the library that this address lies in.
BOOL GetModuleHandleExW(DWORD dwFlags, LPCWSTR lpModuleName, HMODULE *phModule);

// The version that programs are told which don't name those they know: 6.2 at most.
struct OSVERSIONINFOA {
	DWORD dwOSVersionInfoSize;
	DWORD dwMajorVersion;
	DWORD dwMinorVersion;
	DWORD dwBuildNumber;
	DWORD dwPlatformId;
	char szCSDVersion[128];
};
BOOL GetVersionExA(OSVERSIONINFOA *lpVersionInformation);

// The battery. Unknown numbers have all bits set.
struct SYSTEM_POWER_STATUS {
	BYTE ACLineStatus;
	BYTE BatteryFlag;
	BYTE BatteryLifePercent;
	BYTE SystemStatusFlag;
	// In seconds.
	DWORD BatteryLifeTime;
	DWORD BatteryFullLifeTime;
};
constexpr BYTE BATTERY_FLAG_CHARGING = 0x8;
constexpr BYTE BATTERY_FLAG_NO_BATTERY = 0x80;
constexpr BYTE BATTERY_FLAG_UNKNOWN = 0xFF;
BOOL GetSystemPowerStatus(SYSTEM_POWER_STATUS *lpSystemPowerStatus);

// What there is no counterpart for: windows are rectangles without blur behind them, and no compositor paces frames.
constexpr int ALTERNATE = 1;
struct DWM_BLURBEHIND {
	DWORD dwFlags;
	BOOL fEnable;
	HRGN hRgnBlur;
	BOOL fTransitionOnMaximized;
};
inline HRGN CreateRectRgn(int x1, int y1, int x2, int y2) { return nullptr; }
inline HRGN CreatePolygonRgn(const POINT *pptl, int cPoint, int iMode) { return nullptr; }
inline int SetWindowRgn(HWND hWnd, HRGN hRgn, BOOL bRedraw) { return 0; }
inline LONG DwmEnableBlurBehindWindow(HWND hWnd, const DWM_BLURBEHIND *pBlurBehind) { return -1; }
inline LONG DwmIsCompositionEnabled(BOOL *pfEnabled) {
	*pfEnabled = FALSE;
	return 0;
}
inline LONG DwmFlush() { return 0; }
