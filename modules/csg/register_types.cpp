/*
 * Makes the CSG classes known to ClassDB by name. CSGShape and CSGPrimitive are registered as
 * virtual, so they serve as base types and can't be created themselves. Unregistering has nothing
 * to do.
 */
#include "modules/csg/register_types.h"

#include "modules/csg/csg_box.h"
#include "modules/csg/csg_combiner.h"
#include "modules/csg/csg_cylinder.h"
#include "modules/csg/csg_mesh.h"
#include "modules/csg/csg_polygon.h"
#include "modules/csg/csg_sphere.h"
#include "modules/csg/csg_torus.h"

void register_csg_types() {
	ClassDB::register_virtual_class<CSGShape>();
	ClassDB::register_virtual_class<CSGPrimitive>();
	ClassDB::register_class<CSGMesh>();
	ClassDB::register_class<CSGSphere>();
	ClassDB::register_class<CSGBox>();
	ClassDB::register_class<CSGCylinder>();
	ClassDB::register_class<CSGTorus>();
	ClassDB::register_class<CSGPolygon>();
	ClassDB::register_class<CSGCombiner>();
}

void unregister_csg_types() {}
