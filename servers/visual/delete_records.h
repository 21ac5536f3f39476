// The end of an owner's records, for servers that end before those who made them.
#pragma once

#include "core/containers/rid.h"

// Deletes the records that are left. Whoever may still know of them must be gone, or bear it.
template <typename T>
void delete_records(RID_Owner<T> &p_owner) {
	List<RID> rids;
	p_owner.get_owned_list(&rids);
	for (const RID &rid : rids) {
		T *record = p_owner.getornull(rid);
		p_owner.free(rid);
		memdelete(record);
	}
}
