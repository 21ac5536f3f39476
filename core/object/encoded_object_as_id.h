// Stands for an object of another process, of which only the instance id was sent.
#pragma once

#include "core/object/reference.h"

class EncodedObjectAsID : public Reference {
	OBJECT_CLASS(EncodedObjectAsID, Reference);

	ObjectID id = 0;

protected:
	static void _bind_methods();

public:
	void set_object_id(ObjectID p_id) { id = p_id; }
	ObjectID get_object_id() const { return id; }
};
