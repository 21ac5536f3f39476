// What viewports of one 2D world share: the canvas that its items are drawn on, the space in which its physics happens, and the index
// that tells which of them see what.
#pragma once

#include "core/object/resource.h"
#include "scene/worlds/spatial_indexer_2d.h"

class Physics2DDirectSpaceState;

class World2D : public Resource {
	OBJECT_CLASS(World2D, Resource);

	RID canvas;
	RID space;
	SpatialIndexer2D indexer;

protected:
	static void _bind_methods();

public:
	// Reads the project's defaults for the space.
	World2D();
	~World2D() override;

	RID get_canvas() const { return canvas; }
	RID get_space() const { return space; }
	// Null while the space is not accessible.
	Physics2DDirectSpaceState *get_direct_space_state() const;

	// Viewports that show this world register while they are in the tree.
	SpatialIndexer2D &get_indexer() { return indexer; }
	const SpatialIndexer2D &get_indexer() const { return indexer; }
};
