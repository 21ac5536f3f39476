// Pool arrays of the seven types, and what gives libraries the address of their elements.
#include "modules/native/interface.h"
#include "modules/native/value_adapters.h"

// An accessor of a library's. Unlike the arrays' own it can be copied and assigned, and knows no element type.
struct NativePoolAccess {
	// In front of the elements; null for an empty array.
	MemoryPool::Alloc *alloc;

	// Overwrites alloc without unlocking the old one, so an accessor in use has to be detached
	// first. The lock keeps the elements in place until detach.
	void attach(MemoryPool::Alloc *p_alloc) {
		alloc = p_alloc;
		if (alloc) {
			alloc->lock.lock();
		}
	}
	// Leaves alloc as it is. A second detach would unlock twice, so it must be followed by attach
	// or by freeing the accessor.
	void detach() {
		if (alloc) {
			alloc->lock.unlock();
		}
	}
};

// The types below come from the slots that these functions are put into.

template <typename Access>
static Access *open_access(MemoryPool::Alloc *p_alloc) {
	// Plain memory, on which no constructor runs: attach sets the only field. If the allocation
	// fails, nothing is locked and the library gets null.
	NativePoolAccess *const access = static_cast<NativePoolAccess *>(Memory::alloc_static(sizeof(NativePoolAccess)));
	if (access) {
		access->attach(p_alloc);
	}
	return reinterpret_cast<Access *>(access);
}

// The library's accessor type is only a name for a NativePoolAccess, and this undoes the cast in
// open_access.
template <typename Access>
static NativePoolAccess *get_access(const Access *p_access) {
	return reinterpret_cast<NativePoolAccess *>(const_cast<Access *>(p_access));
}

// The accessors of both arrays end at once: only the library's own keeps the elements in place.
template <typename Element>
static MemoryPool::Alloc *get_alloc(const Element *p_elements) {
	// The Alloc header lies right in front of the first element, so one step back reaches it. With
	// a header of 32 bytes, elements at 0x1020 belong to the header at 0x1000.
	return p_elements ? reinterpret_cast<MemoryPool::Alloc *>(const_cast<Element *>(p_elements)) - 1 : nullptr;
}

template <typename T, typename Access, typename Block>
static Access *read_array(const Block *p_array) {
	// The array's own accessor is a temporary and ends only with this statement, after open_access
	// has taken the library's lock. Storing the pointer first and locking in a second statement
	// would leave a gap in which the elements could move.
	return open_access<Access>(get_alloc(BlockAccess<const PoolVector<T>>(p_array)->read().ptr()));
}

template <typename T, typename Access, typename Block>
static Access *write_array(Block *p_array) {
	return open_access<Access>(get_alloc(BlockAccess<PoolVector<T>>(p_array)->write().ptr()));
}

// The copy locks the same elements once more, so the original and the copy each have to be
// destroyed.
template <typename Access>
static Access *copy_access(const Access *p_access) {
	return open_access<Access>(get_access(p_access)->alloc);
}

template <typename Element, typename Access>
static Element *get_elements(const Access *p_access) {
	MemoryPool::Alloc *const alloc = get_access(p_access)->alloc;
	// The reverse of get_alloc: the elements begin right behind the header. An empty array has no
	// header and gives null.
	return alloc ? reinterpret_cast<Element *>(alloc + 1) : nullptr;
}

template <typename Access>
static void assign_access(Access *p_access, const Access *p_other) {
	NativePoolAccess *const access = get_access(p_access);
	MemoryPool::Alloc *const alloc = get_access(p_other)->alloc;
	// Accessors of the same elements, or one assigned to itself, already hold the right lock.
	// Unlocking and locking again would leave the elements free to move in between.
	if (access->alloc != alloc) {
		access->detach();
		access->attach(alloc);
	}
}

template <typename Access>
static void destroy_access(Access *p_access) {
	// The lock has to go before the memory, since alloc is read from the accessor. The block came
	// from Memory::alloc_static in open_access and goes back there.
	get_access(p_access)->detach();
	Memory::free_static(p_access);
}

template <typename T>
static T get_element(const PoolVector<T> &p_array, int p_index) {
	const auto size = [&] { return p_array.size(); };
	// An index outside the array gives a default element instead of reaching get(). With three
	// elements, 0 to 2 are read, and 3 gives T().
	LEAVE_IF_OUTSIDE(p_index, size(), true, return T());
	return p_array.get(p_index);
}

// Used once for reading and once for writing. With byte_array_read_access, the first line fills
// quenra_pool_byte_array_read_access_copy. The last line has no semicolon, as the caller writes
// it.
#define FILL_ACCESS(m_access)                                                                                                              \
	core.quenra_pool_##m_access##_copy = copy_access;                                                                                      \
	core.quenra_pool_##m_access##_ptr = get_elements;                                                                                      \
	core.quenra_pool_##m_access##_operator_assign = assign_access;                                                                         \
	core.quenra_pool_##m_access##_destroy = destroy_access

// Needs core and r_interface in scope under these very names. append and push_back share one
// function. An Array is converted by way of a Variant, which has the conversion to a pool array.
#define FILL(m_array, m_element)                                                                                                           \
	core.quenra_pool_##m_array##_new = construct<PoolVector<m_element>>;                                                                   \
	core.quenra_pool_##m_array##_new_copy = construct<PoolVector<m_element>, const PoolVector<m_element> &>;                               \
	core.quenra_pool_##m_array##_new_with_array =                                                                                          \
			constructor([](const Array &p_array) -> PoolVector<m_element> { return Variant(p_array); });                                   \
	core.quenra_pool_##m_array##_append = core.quenra_pool_##m_array##_push_back = method<&PoolVector<m_element>::push_back>;              \
	core.quenra_pool_##m_array##_append_array = method<&PoolVector<m_element>::append_array>;                                              \
	core.quenra_pool_##m_array##_insert = method<&PoolVector<m_element>::insert>;                                                          \
	core.quenra_pool_##m_array##_invert = method<&PoolVector<m_element>::invert>;                                                          \
	core.quenra_pool_##m_array##_remove = method<&PoolVector<m_element>::remove>;                                                          \
	core.quenra_pool_##m_array##_resize = method<&PoolVector<m_element>::resize>;                                                          \
	core.quenra_pool_##m_array##_read = read_array<m_element>;                                                                             \
	core.quenra_pool_##m_array##_write = write_array<m_element>;                                                                           \
	core.quenra_pool_##m_array##_set = method<&PoolVector<m_element>::set>;                                                                \
	core.quenra_pool_##m_array##_get =                                                                                                     \
			from([](const PoolVector<m_element> &p_array, int p_index) { return get_element(p_array, p_index); });                         \
	core.quenra_pool_##m_array##_size = method<&PoolVector<m_element>::size>;                                                              \
	core.quenra_pool_##m_array##_destroy = destructor<PoolVector<m_element>>;                                                              \
	r_interface.core_1_2.quenra_pool_##m_array##_empty = method<&PoolVector<m_element>::empty>;                                            \
	FILL_ACCESS(m_array##_read_access);                                                                                                    \
	FILL_ACCESS(m_array##_write_access)

void fill_pool_arrays(NativeInterface &r_interface) {
	quenra_core_api_1_0 &core = r_interface.core;
	// The element type must match the one the slots are declared with: get_elements takes its type
	// from the slot and the array's comes from here, and the casts between them would hide a
	// difference.
	FILL(byte_array, uint8_t);
	FILL(int_array, int);
	FILL(real_array, real_t);
	FILL(string_array, String);
	FILL(vector2_array, Vector2);
	FILL(vector3_array, Vector3);
	FILL(color_array, Color);
}
