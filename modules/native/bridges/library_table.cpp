#include "modules/native/bridges/library_table.h"

#include "core/containers/map.h"

// The tables that have a record of an opened library, by their numbers.
static BinaryMutex tables_lock;
static Map<uint64_t, LibraryTableBase *> tables;
static uint64_t last_number = 0;

// The record itself may lie anywhere, but behind its version and data it begins with functions.
static std::shared_ptr<OpenNativeLibrary> find_owner(const void *p_record, size_t p_size) {
	const void *const *const functions = reinterpret_cast<const void *const *>(static_cast<const uint8_t *>(p_record) + 16);
	return OpenNativeLibrary::find_owner(functions, int((MIN(p_size, size_t(32)) - 16) / sizeof(void *)));
}

void LibraryTableBase::_set(const void *p_record, size_t p_size) {
	// The former one may close when it goes, which takes other locks.
	std::shared_ptr<OpenNativeLibrary> library = p_record ? find_owner(p_record, p_size) : nullptr;
	record = p_record;
	if (library || _library) {
		const MutexLock lock(tables_lock);
		SWAP(_library, library);
		if (!_library) {
			tables.erase(std::exchange(_number, 0));
		} else if (_number == 0) {
			_number = ++last_number;
			tables.insert(_number, this);
		}
	}
}

void LibraryTableBase::take_back(const OpenNativeLibrary &p_library) {
	// The same file may have been opened more than once; it stays until all are closed.
	const std::shared_ptr<OpenNativeLibrary> other = OpenNativeLibrary::find(p_library.handle);
	const auto find_table = [&p_library]() -> LibraryTableBase * {
		for (const auto &[number, table] : tables) {
			if (table->_library->handle == p_library.handle) {
				return table;
			}
		}
		return nullptr;
	};
	if (other) {
		const MutexLock lock(tables_lock);
		for (const auto &[number, table] : tables) {
			if (table->_library->handle == p_library.handle) {
				table->_library = other;
			}
		}
		return;
	}
	while (true) {
		LibraryTableBase *table = nullptr;
		uint64_t number = 0;
		std::function<void()> before_end;
		{
			const MutexLock lock(tables_lock);
			table = find_table();
			if (!table) {
				return;
			}
			number = table->_number;
			before_end = table->_before_end;
		}
		if (before_end) {
			before_end();
		}
		bool is_there = false;
		{
			const MutexLock lock(tables_lock);
			is_there = tables.has(number);
		}
		if (is_there) {
			table->_set(nullptr, 0);
		}
	}
}

void report_no_library(const Object *p_object, const char *p_method, const char *p_condition, const char *p_result) {
	const String error = vformat("Condition \"%s\" is true.%s", p_condition, p_result);
	report_native(p_object->get_class() + "::" + p_method, error.utf8().get_data(), "");
}
