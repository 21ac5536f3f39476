/*
 * Parses a catalogue line by line: a keyword chooses the part of the entry that is being read, and
 * quoted strings are appended to that part. An entry is complete only when the next one begins or
 * the file ends, and finish_entry then files it. Plain messages wait until the end, so that they
 * overwrite those with a context or plural. The header is kept aside and sets the locale last;
 * malformed input gives null.
 */
#include "core/translation/translation_loader_po.h"

#include "core/containers/pair.h"
#include "core/files/file_access.h"
#include "core/translation/translation.h"

// The text between the quotes that `p_line` starts with, unescaped; what follows them is ignored. False without a closing quote.
static bool read_quoted(const String &p_line, String &r_text) {
	for (int i = 1; i < p_line.length(); ++i) {
		// The character after a backslash is jumped over, so \" does not end the text.
		if (p_line[i] == '\\') {
			++i;
		} else if (p_line[i] == '"') {
			r_text = p_line.substr(1, i - 1).c_unescape();
			return true;
		}
	}
	return false;
}

Ref<Resource> TranslationLoaderPO::load_translation(FileAccess *p_file, Error *r_error) {
	// Closes the file on each way out, the failures included.
	const FileAccessRef file(p_file);
	// Set in advance for the early returns below; only the end of the function changes it to OK.
	if (r_error) {
		*r_error = ERR_FILE_CORRUPT;
	}

	// Of plural forms, the first is for one thing and the last for many.
	enum { NOTHING, CONTEXT, ID, PLURAL_ID, STRING, LAST_STRING, PART_COUNT } reading = NOTHING;
	String parts[PART_COUNT], header;
	bool skip_this = false, skip_next = false;
	int line_number = 1;
	Ref<Translation> translation;
	translation.instance();
	// Nobody can ask for a context or a number. What has one stands in where there is no plain message.
	Vector<Pair<String, String>> plain_messages;

	const auto place = [&]() { return file->get_path() + ":" + itos(line_number); };
	const auto finish_entry = [&]() {
		// The header is taken even when it is marked fuzzy, and the first one with text stays.
		if (parts[ID].empty()) {
			header = header.empty() ? parts[STRING] : header;
		} else if (!skip_this) {
			if (!parts[PLURAL_ID].empty()) {
				// With forms "file" and "files" the singular id gets the first and the plural id
				// the last. If the last is empty, the first serves for both.
				translation->add_message(parts[PLURAL_ID], parts[parts[LAST_STRING].empty() ? STRING : LAST_STRING]);
			}
			if (parts[CONTEXT].empty()) {
				plain_messages.push_back({ parts[ID], parts[STRING] });
			} else {
				translation->add_message(parts[ID], parts[STRING]);
			}
		}
		// Otherwise the next entry would inherit a context or plural id that it doesn't have.
		std::fill_n(parts, int(PART_COUNT), String());
	};

	for (bool at_end = false; !at_end; ++line_number) {
		String line = file->get_line().strip_edges();
		at_end = file->eof_reached();
		// A last line without a line break is still parsed, since only an empty one leaves here.
		if (at_end && line.empty()) {
			FAIL_IF_V(reading != NOTHING && reading < STRING, nullptr, "Unexpected EOF while reading 'msgid' at: " + place());
			break;
		}

		// Has to come before the test for "msgid", which this keyword also begins with.
		if (line.begins_with("msgid_plural") && reading == ID) {
			line = line.right(12).strip_edges();
			reading = PLURAL_ID;
		} else if (line.begins_with("msgid") || line.begins_with("msgctxt")) {
			const bool is_id = line.begins_with("msgid");
			FAIL_IF_V(
					reading == ID || reading == PLURAL_ID, nullptr, "Unexpected 'msgid', was expecting 'msgstr' while parsing: " + place());
			// After a context the entry goes on with its id, so only a string that was read closes
			// the previous entry.
			if (reading >= STRING) {
				finish_entry();
			}
			line = line.right(is_id ? 5 : 7).strip_edges();
			reading = is_id ? ID : CONTEXT;
			// Comes after finish_entry, which still needs the old value. A "msgctxt" leaves
			// skip_next alone, so the mark reaches the id that follows.
			skip_this = is_id && std::exchange(skip_next, false);
		} else if (line.begins_with("msgstr[") && (reading == PLURAL_ID || (reading >= STRING && !parts[PLURAL_ID].empty()))) {
			reading = line.begins_with("msgstr[0]") ? STRING : LAST_STRING;
			// Each later form replaces the one before: of forms 0, 1 and 2, the last string ends
			// up as form 2.
			parts[reading] = "";
			line = line.right(line.find("]") + 1).strip_edges();
		} else if (line.begins_with("msgstr")) {
			FAIL_IF_V(reading != ID, nullptr, "Unexpected 'msgstr', was expecting 'msgid' while parsing: " + place());
			line = line.right(6).strip_edges();
			reading = STRING;
		}
		if (line.empty() || line.begins_with("#")) {
			skip_next |= line.begins_with("#,") && line.find("fuzzy") >= 0;
			continue;
		}

		FAIL_IF_V(!line.begins_with("\"") || reading == NOTHING, nullptr, "Invalid line '" + line + "' while parsing: " + place());
		String text;
		FAIL_IF_V(!read_quoted(line, text), nullptr, "Expected '\"' at end of message while parsing: " + place());
		parts[reading] += text;
	}
	if (reading >= STRING) {
		finish_entry();
	}
	// Added last, because a later add_message with the same key replaces the earlier text.
	for (const auto &[id, string] : plain_messages) {
		translation->add_message(id, string);
	}

	FAIL_IF_V(header.empty(), nullptr, "No config found in file: " + file->get_path() + ".");
	for (const String &property : header.split("\n")) {
		const int colon = property.find(":");
		// Without a colon `find` gives -1, and the name is empty instead of cut at a negative
		// length.
		const String name = property.left(MAX(colon, 0)).strip_edges();
		if (name == "X-Language" || name == "Language") {
			translation->set_locale(property.right(colon + 1).strip_edges());
		}
	}

	if (r_error) {
		*r_error = OK;
	}
	return translation;
}

Ref<Resource> TranslationLoaderPO::load(const String &p_path, const String &p_original_path, Error *r_error) {
	if (r_error) {
		*r_error = ERR_CANT_OPEN;
	}
	FileAccess *file = FileAccess::open(p_path, FileAccess::READ);
	FAIL_NULL_V(file, nullptr, "Cannot open file '" + p_path + "'.");
	return load_translation(file, r_error);
}

String TranslationLoaderPO::get_resource_type(const String &p_path) const {
	return p_path.get_extension().to_lower() == "po" ? "Translation" : "";
}
