// A record of functions that a native library lends to an object of the player's. The library keeps it where it is.
//
//	int PacketPeerNative::get_max_packet_size() const {
//		USE_FUNCTION(get_max_packet_size, 0);
//		return library->get_max_packet_size(library->data);
//	}
//
// When the library closes, its records are taken back first, those that were lent earlier before the others: an object then is as if
// it never had one. Code that runs just then stays in memory until it returns. Setting a record and closing libraries is for one
// thread at a time.
#pragma once

#include "modules/native/native_object.h"

#include <functional>

class LibraryTableBase {
	// Null when the record isn't an opened library's.
	std::shared_ptr<OpenNativeLibrary> _library;
	// Grows with every object that is lent a record; 0 for those without one.
	uint64_t _number = 0;
	const std::function<void()> _before_end;

protected:
	const void *record = nullptr;

	void _set(const void *p_record, size_t p_size);

public:
	// The function is called when the library is about to end, with the record still in its place. It may free the owner.
	explicit LibraryTableBase(const std::function<void()> &p_before_end = nullptr) : _before_end(p_before_end) {}
	~LibraryTableBase() { _set(nullptr, 0); }
	LibraryTableBase(const LibraryTableBase &) = delete;
	LibraryTableBase &operator=(const LibraryTableBase &) = delete;

	// All that are the library's.
	static void take_back(const OpenNativeLibrary &p_library);

	const std::shared_ptr<OpenNativeLibrary> &get_library() const { return _library; }
	bool operator==(std::nullptr_t) const { return !record; }
};

template <typename T>
class LibraryTable : public LibraryTableBase {
public:
	using LibraryTableBase::LibraryTableBase;

	// Null takes the present one back, and tells nobody.
	void set(const T *p_record) { _set(p_record, sizeof(T)); }

	const T *get_record() const { return static_cast<const T *>(record); }

	// On the stack around calls of its functions.
	class Use {
		const NativeLibraryCall call;
		const T *const record;

	public:
		explicit Use(const LibraryTable &p_table) : call(p_table.get_library()), record(p_table.get_record()) {}
		explicit operator bool() const { return record; }
		const T *operator->() const { return record; }
	};
	Use use() const { return Use(*this); }
};

// Under the class and the method that somebody called in vain.
void report_no_library(const Object *p_object, const char *p_method, const char *p_condition, const char *p_result);

#define USE_LIBRARY_UNLESS(m_failed, m_condition, m_method, ...)                                                                           \
	const auto library = interface.use();                                                                                                  \
	if (unlikely(m_failed)) {                                                                                                              \
		report_no_library(this, m_method, library ? m_condition : "interface == 0", "" __VA_OPT__(" Returned: " #__VA_ARGS__));            \
		return __VA_ARGS__;                                                                                                                \
	}                                                                                                                                      \
	((void)0)

// In a method of an object with the table `interface`, which is `library` from here on. Without one the method reports that, and
// returns the value that follows if it has any.
#define USE_LIBRARY(m_method, ...) USE_LIBRARY_UNLESS(!library, "", #m_method, __VA_ARGS__)
// For a method that is named like a function of the table, which a careless library may have left out.
#define USE_FUNCTION(m_function, ...)                                                                                                      \
	USE_LIBRARY_UNLESS(!library || !library->m_function, "interface->" #m_function " == 0", #m_function, __VA_ARGS__)

// The object as a T, from which the classes of both modules derive, or null. They are called `p_class` and then like their module.
template <typename T>
T *cast_to_bridge(Object *p_object, const char *p_class, NativeTwin p_twin) {
	return p_object && p_object->is_class(String(p_class) + get_native_names(p_twin).native_class) ? static_cast<T *>(p_object) : nullptr;
}
template <typename T>
T *cast_to_bridge(Object *p_object, const char *p_class) {
	T *const bridge = cast_to_bridge<T>(p_object, p_class, NativeTwin::ZBNATIVE);
	return bridge ? bridge : cast_to_bridge<T>(p_object, p_class, NativeTwin::QNRNATIVE);
}
