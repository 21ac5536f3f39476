/*
 * Reads, writes and unpacks decks that hold one PNG picture per page. The loader fills
 * `page_count`, `page_sizes` and `data` from the file without decoding a picture; `get_page` finds
 * a page by adding up the sizes before it and decodes just that one. The saver writes the same
 * three parts in the same order, so a change to one side needs the other changed too.
 */
#include "modules/ppt/ppt.h"

#include "core/files/file_access.h"
#include "core/object/class_db.h"
#include "drivers/png/png_driver_common.h"

void PPT::add_page_sizes(const Vector<uint32_t> &p_sizes, uint32_t p_count) {
	// Appends to the sizes already there; a `p_count` beyond the end of `p_sizes` takes them all.
	// `page_count` is set separately.
	for (int i = 0; i < p_sizes.size() && uint32_t(i) < p_count; ++i) {
		page_sizes.push_back(p_sizes[i]);
	}
}

Ref<ImageTexture> PPT::get_page(uint32_t p_page) const {
	const Ref<Image> image(memnew(Image));
	if (p_page > 0) {
		FAIL_INDEX_V(int64_t(p_page) - 1, page_sizes.size(), Ref<ImageTexture>());
		// With sizes of 100, 200 and 50, page 3 starts at 300 and needs 350 bytes of data. The sum
		// has 64 bits, so large sizes can't wrap around and slip past the check below.
		uint64_t start = 0;
		for (uint32_t i = 0; i < p_page - 1; ++i) {
			start += page_sizes[i];
		}
		const uint32_t size = page_sizes[p_page - 1];
		FAIL_IF_V(start + size > uint64_t(data.size()), Ref<ImageTexture>(), "The page lies behind the end of the deck.");
		const Error err = PNGDriverCommon::png_to_image(data.ptr() + start, size, true, image);
		FAIL_IF_V(err, Ref<ImageTexture>());
	}
	const Ref<ImageTexture> texture(memnew(ImageTexture));
	texture->create_from_image(image);
	return texture;
}

void PPT::_bind_methods() {
	ClassDB::bind_method({ "get_page_count" }, &PPT::get_page_count);
	ClassDB::bind_method({ "get_page" }, &PPT::get_page);
}

Ref<Resource> ResourceFormatLoaderPPT::load(const String &p_path, const String &p_original_path, Error *r_error) {
	Error err = OK;
	Error &result = r_error ? *r_error : err;
	result = OK;
	FileAccessRef file = FileAccess::open(p_path, FileAccess::READ, &result);
	if (!file) {
		return Ref<Resource>();
	}
	// From here on every early return reports a damaged file; OK is set once all has been read.
	result = ERR_FILE_CORRUPT;
	const uint64_t length = file->get_len();
	const uint64_t page_count = file->get_32();
	// Three pages give 16. The count is held in 64 bits so that this can't overflow, and it is
	// checked against the file's length before memory is reserved for the table.
	const uint64_t table_end = 4 + 4 * page_count;
	FAIL_IF_V(table_end > length || length - table_end > INT32_MAX, Ref<Resource>(), "Damaged slide deck: '" + p_path + "'.");

	const Ref<PPT> deck(memnew(PPT));
	deck->page_count = uint32_t(page_count);
	deck->page_sizes.resize(int(page_count));
	uint32_t *sizes = deck->page_sizes.ptrw();
	for (int i = 0; i < int(page_count); ++i) {
		sizes[i] = file->get_32();
	}
	deck->data.resize(int(length - table_end));
	const int read = file->get_buffer(deck->data.ptrw(), deck->data.size());
	FAIL_IF_V(read != deck->data.size(), Ref<Resource>(), "Can't read slide deck: '" + p_path + "'.");
	result = OK;
	return deck;
}

void ResourceFormatLoaderPPT::get_recognized_extensions(List<String> *p_extensions) const {
	if (!p_extensions->find("ippt")) {
		p_extensions->push_back("ippt");
	}
}

String ResourceFormatLoaderPPT::get_resource_type(const String &p_path) const {
	const String extension = p_path.get_extension().to_lower();
	return extension == "ppt" || extension == "pptx" ? "PPT" : "";
}

Error ResourceFormatSaverPPT::save(const String &p_path, const Ref<Resource> &p_resource, uint32_t p_flags) {
	const Ref<PPT> deck = p_resource;
	FAIL_IF_V(deck.is_null(), ERR_INVALID_PARAMETER);
	// The loop below would read past the end of the sizes. Surplus sizes are simply not written.
	FAIL_IF_V(deck->page_count > uint32_t(deck->page_sizes.size()), ERR_INVALID_DATA, "The deck has fewer page sizes than pages.");
	Error err = OK;
	FileAccessRef file = FileAccess::open_to_replace(p_path, &err);
	if (!file) {
		return err;
	}
	file->store_32(deck->page_count);
	for (uint32_t i = 0; i < deck->page_count; ++i) {
		file->store_32(deck->page_sizes[i]);
	}
	file->store_buffer(deck->data.ptr(), deck->data.size());
	file->close();
	return file->get_error();
}

void ResourceFormatSaverPPT::get_recognized_extensions(const Ref<Resource> &p_resource, List<String> *p_extensions) const {
	if (recognize(p_resource)) {
		p_extensions->push_back("ippt");
	}
}
