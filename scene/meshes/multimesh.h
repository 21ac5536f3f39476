// Many instances of one mesh, drawn at once from one object of the rendering server.
#pragma once

#include "core/object/resource.h"

class MultiMesh : public Resource {
	OBJECT_CLASS(MultiMesh, Resource);
	RESOURCE_EXTENSION("multimesh");

	// As long as this object lives; empty only without a rendering server.
	RID multimesh;

public:
	MultiMesh();
	~MultiMesh() override;

	RID get_rid() const override { return multimesh; }
};
