// Calls of a storage that only keep or tell something, a row each. The record is found by its owner, which is named after it; what
// isn't there is reported, as everywhere.
#pragma once

// `m_then` follows when the value is kept.
#define STORAGE_SETTER(m_call, m_type, m_record, m_field, m_then)                                                                          \
	void RasterizerStorageMemory::m_call(const RID &p_rid, m_type p_value) {                                                               \
		auto *m_record = m_record##_owner.getornull(p_rid);                                                                                \
		FAIL_IF(!m_record);                                                                                                                \
		m_record->m_field = p_value;                                                                                                       \
		m_then;                                                                                                                            \
	}

// `m_const` is empty for calls that aren't.
#define STORAGE_GETTER(m_type, m_call, m_const, m_record, m_expression, m_default)                                                         \
	m_type RasterizerStorageMemory::m_call(const RID &p_rid) m_const {                                                                     \
		const auto *m_record = m_record##_owner.getornull(p_rid);                                                                          \
		FAIL_IF_V(!m_record, m_default);                                                                                                   \
		return m_record->m_expression;                                                                                                     \
	}
