/*
 * Decodes GIF data with giflib into `ImageFrames`. The hook `_load_gif` opens a path or wraps
 * bytes in memory, and both end in `load_image_frames`, where a `GifLoader` walks through the
 * records. An extension may fill `control` for the image after it; the image is drawn onto
 * `canvas`, which is handed out as a frame and then disposed of as `control` says. Frames build on
 * what earlier ones left behind, so none can be skipped.
 */
#include "modules/gif/image_frames_loader_gif.h"

#include "core/files/file_access_memory.h"

#include <gif_lib.h>

static Error gif_error(int p_code) {
	// giflib returns null for a code that it doesn't know.
	const char *text = GifErrorString(p_code);
	PRINT_ERROR(text ? text : "The GIF file is damaged.");
	return ERR_FILE_CORRUPT;
}

// Decodes one file. Every image is drawn onto a canvas, and each frame is a copy of that.
class GifLoader {
	static constexpr int PIXEL_SIZE = 4;
	// No code of a GIF stands for more pixels.
	static constexpr int64_t MAX_PIXELS_PER_BYTE = 4096;
	// Whatever the size of the file: small changes to a large picture take few bytes.
	static constexpr int64_t FREE_PIXELS = 1 << 24;
	// At four bytes a pixel this is 2 GiB for all frames together.
	static constexpr int64_t MAX_PIXELS = 1 << 29;
	// For an image without a graphics control extension: it stays on the canvas, and no color is
	// transparent.
	static constexpr GraphicsControlBlock NO_CONTROL = { DISPOSAL_UNSPECIFIED, false, 0, NO_TRANSPARENT_COLOR };

	GifFileType *gif;
	// Of all frames together.
	int64_t pixels_left;
	// Both pictures are shared with the frames until they change.
	PoolVector<uint8_t> canvas;
	// The picture as it was after the last frame that stayed.
	PoolVector<uint8_t> kept_canvas;
	// For the next image only.
	GraphicsControlBlock control = NO_CONTROL;

	// The part of the current image that lies on the canvas.
	int left = 0, top = 0, right = 0, bottom = 0;

	bool _read_extension();
	Error _read_image();
	void _dispose_image();

public:
	// A file of 1000 bytes may use 1000 * 4096 + 16777216 = 20873216 pixels, enough for 2087
	// frames of 100 x 100.
	GifLoader(GifFileType *p_gif, int64_t p_file_size) :
			gif(p_gif), pixels_left(MIN(p_file_size * MAX_PIXELS_PER_BYTE + FREE_PIXELS, MAX_PIXELS)) {}
	Error _load_frames(const Ref<ImageFrames> &p_frames, int p_max_frames);
};

Error GifLoader::_load_frames(const Ref<ImageFrames> &p_frames, int p_max_frames) {
	const int width = gif->SWidth, height = gif->SHeight;
	FAIL_IF_V(width < 1 || height < 1 || width > Image::MAX_WIDTH || height > Image::MAX_HEIGHT, ERR_FILE_CORRUPT);

	int frame_count = 0;
	// The first condition lets the loop start when `p_max_frames` is 0. From then on the count is
	// above 0 and can't equal it, so the loop runs until the terminator.
	while (frame_count == 0 || frame_count != p_max_frames) {
		GifRecordType type;
		if (DGifGetRecordType(gif, &type) != GIF_OK) {
			return gif_error(gif->Error);
		}
		if (type == TERMINATE_RECORD_TYPE) {
			FAIL_IF_V(frame_count == 0, ERR_FILE_CORRUPT, "No frames found.");
			break;
		}
		if (type == EXTENSION_RECORD_TYPE) {
			if (!_read_extension()) {
				return gif_error(gif->Error);
			}
			continue;
		}

		const Error err = _read_image();
		if (err != OK) {
			return err;
		}
		// The file counts in hundredths of a second: 10 becomes 0.1. A delay of 0 is replaced by
		// 0.05 below.
		const float delay = float(control.DelayTime / 100.0);
		p_frames->add_frame(Ref<Image>(memnew(Image(width, height, false, Image::FORMAT_RGBA8, canvas))), delay == 0 ? 0.05f : delay);
		++frame_count;
		// Must come after the frame was added, which shows the image, and before `control` is
		// reset, which tells how to dispose of it.
		_dispose_image();
		control = NO_CONTROL;
	}
	return OK;
}

bool GifLoader::_read_extension() {
	int code;
	GifByteType *block;
	if (DGifGetExtension(gif, &code, &block) != GIF_OK) {
		return false;
	}
	// All blocks must be read, even those of extensions that are ignored, so that the file stands
	// at the next record afterwards.
	while (block) {
		// The first byte of a block is its length, and the data follows.
		if (code == GRAPHICS_EXT_FUNC_CODE && DGifExtensionToGCB(block[0], block + 1, &control) != GIF_OK) {
			return false;
		}
		if (DGifGetExtensionNext(gif, &block) != GIF_OK) {
			return false;
		}
	}
	return true;
}

// Draws it onto the canvas.
Error GifLoader::_read_image() {
	// The first entry is for images stored from top to bottom, the other four for interlaced ones.
	// With a height of 10 those give rows 0, 8, then 4, then 2, 6, then 1, 3, 5, 7, 9.
	static constexpr struct { int first, step; } PASSES[] = { { 0, 1 }, { 0, 8 }, { 4, 8 }, { 2, 4 }, { 1, 2 } };

	if (DGifGetImageDesc(gif) != GIF_OK) {
		return gif_error(gif->Error);
	}
	const GifImageDesc &image = gif->Image;
	FAIL_IF_V(image.Width < 1 || image.Height < 1 || image.Width > Image::MAX_WIDTH || image.Height > Image::MAX_HEIGHT, ERR_FILE_CORRUPT);
	// An image's own colors take precedence over those of the whole file.
	const ColorMapObject *colors = image.ColorMap ? image.ColorMap : gif->SColorMap;
	FAIL_IF_V(!colors, ERR_FILE_CORRUPT, "The GIF has no colors.");
	// What lies outside the canvas must be decoded, too.
	pixels_left -= MAX(int64_t(gif->SWidth) * gif->SHeight, int64_t(image.Width) * image.Height);
	FAIL_IF_V(pixels_left < 0, ERR_FILE_CORRUPT, "The GIF's frames are too large for its data.");
	// On a canvas 100 wide, an image 20 wide at 90 gets 90 to 100, so 10 pixels of a row are
	// drawn. One that lies wholly outside gets an empty range.
	left = MIN(image.Left, gif->SWidth);
	top = MIN(image.Top, gif->SHeight);
	right = MIN(image.Left + image.Width, gif->SWidth);
	bottom = MIN(image.Top + image.Height, gif->SHeight);

	// Made for the first image only and fully transparent; later images are drawn over what is
	// there.
	if (canvas.empty()) {
		const Error err = canvas.resize(gif->SWidth * gif->SHeight * PIXEL_SIZE);
		FAIL_IF_V(err, err);
		memset(canvas.write().ptr(), 0, canvas.size());
	}
	Vector<GifPixelType> row;
	row.resize(image.Width);
	const PoolVector<uint8_t>::Write w = canvas.write();
	for (int pass = image.Interlace ? 1 : 0; pass < (image.Interlace ? 5 : 1); ++pass) {
		for (int y = PASSES[pass].first; y < image.Height; y += PASSES[pass].step) {
			if (DGifGetLine(gif, row.ptrw(), image.Width) != GIF_OK) {
				return gif_error(gif->Error);
			}
			// Not a break: the decoder must get through all rows, and interlaced ones further on
			// may lie higher up.
			if (image.Top + y >= bottom) {
				continue;
			}
			uint8_t *pixel = w.ptr() + (size_t(image.Top + y) * gif->SWidth + left) * PIXEL_SIZE;
			for (int x = 0; x < right - left; ++x, pixel += PIXEL_SIZE) {
				const int index = row[x];
				// A transparent pixel, or one whose index has no color, keeps what earlier images
				// left there.
				if (index != control.TransparentColor && index < colors->ColorCount) {
					const GifColorType &color = colors->Colors[index];
					pixel[0] = color.Red;
					pixel[1] = color.Green;
					pixel[2] = color.Blue;
					pixel[3] = 255;
				}
			}
		}
	}
	return OK;
}

void GifLoader::_dispose_image() {
	const bool is_restored = control.DisposalMode == DISPOSE_PREVIOUS;
	if (!is_restored && control.DisposalMode != DISPOSE_BACKGROUND) {
		// Only a frame that stays is remembered, since this is the picture that DISPOSE_PREVIOUS
		// goes back to.
		kept_canvas = canvas;
		return;
	}
	const PoolVector<uint8_t>::Write w = canvas.write();
	const PoolVector<uint8_t>::Read kept = kept_canvas.read();
	// Nothing outside this rectangle was touched by the image, so the rest of the canvas needs no
	// change.
	for (int y = top; y < bottom; ++y) {
		const size_t offset = (size_t(y) * gif->SWidth + left) * PIXEL_SIZE, size = size_t(right - left) * PIXEL_SIZE;
		// If no frame has stayed yet, there is nothing to go back to, and the area becomes
		// transparent.
		if (is_restored && !kept_canvas.empty()) {
			memcpy(w.ptr() + offset, kept.ptr() + offset, size);
		} else {
			memset(w.ptr() + offset, 0, size);
		}
	}
}

static int _gif_read_from_file(GifFileType *p_gif, GifByteType *r_bytes, int p_count) {
	return static_cast<FileAccess *>(p_gif->UserData)->get_buffer(r_bytes, p_count);
}

Error ImageFramesLoaderGIF::load_image_frames(const Ref<ImageFrames> &p_frames, FileAccess *p_file, int p_max_frames) {
	// Counts only what lies ahead, as the GIF may follow a header. The inner MIN keeps the result
	// at 0 if the position is past the end.
	const int64_t size = int64_t(p_file->get_len() - MIN(p_file->get_position(), p_file->get_len()));
	int gif_code = 0;
	GifFileType *gif = DGifOpen(p_file, _gif_read_from_file, &gif_code);
	if (!gif) {
		return gif_error(gif_code);
	}
	const Error err = GifLoader(gif, size)._load_frames(p_frames, p_max_frames);
	// Reached whether or not the frames could be loaded, so `gif` is released in both cases. A
	// fault in closing replaces `err`.
	if (DGifCloseFile(gif, &gif_code) != GIF_OK) {
		return gif_error(gif_code);
	}
	return err;
}

Error ImageFramesLoaderGIF::_load_gif(const Ref<ImageFrames> &p_frames, const Variant &p_source, int p_max_frames) {
	if (p_source.get_type() == Variant::STRING) {
		Error err;
		const FileAccessRef file(FileAccess::open(p_source, FileAccess::READ, &err));
		FAIL_IF_V(!file, err, "Error opening file '" + String(p_source) + "'.");
		return ImageFramesLoaderGIF().load_image_frames(p_frames, file.ptr(), p_max_frames);
	}
	const PoolVector<uint8_t> data = p_source;
	// `open_custom` gets a bare pointer, so `data` and `r` are declared before `file` and outlive
	// it.
	const PoolVector<uint8_t>::Read r = data.read();
	FileAccessMemory file;
	file.open_custom(r.ptr(), r.size());
	return ImageFramesLoaderGIF().load_image_frames(p_frames, &file, p_max_frames);
}
