// Lets range-for walk containers whose elements are linked: E has `next()` and `_get_item()`, which is what the loop sees.
#pragma once

#include <cstddef>
#include <iterator>
#include <type_traits>
#include <utility>

template <typename E>
class ElementIterator {
	E *element;

public:
	using iterator_category = std::forward_iterator_tag;
	using reference = decltype(std::declval<E &>()._get_item());
	using value_type = std::remove_cvref_t<reference>;
	using difference_type = ptrdiff_t;
	using pointer = std::remove_reference_t<reference> *;

	explicit ElementIterator(E *p_element = nullptr) : element(p_element) {}
	reference operator*() const { return element->_get_item(); }
	pointer operator->() const { return &element->_get_item(); }
	ElementIterator &operator++() {
		element = element->next();
		return *this;
	}
	ElementIterator operator++(int) { return ElementIterator(std::exchange(element, element->next())); }
	bool operator==(const ElementIterator &p_other) const = default;
};
