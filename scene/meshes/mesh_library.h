// What a grid map can put into its cells: numbered items, each with a mesh, shapes to collide with and a place to walk on. Whoever uses a
// library registers as its owner and hears of changes.
#pragma once

#include "core/containers/map.h"
#include "scene/meshes/mesh.h"
#include "scene/meshes/navigation_mesh.h"
#include "scene/shapes/shape.h"
#include "scene/textures/texture.h"

class MeshLibrary : public Resource {
	OBJECT_CLASS(MeshLibrary, Resource);
	RESOURCE_EXTENSION("meshlib");

public:
	struct ShapeData {
		Ref<Shape> shape;
		Transform local_transform;
	};

private:
	struct Item {
		String name;
		Ref<Mesh> mesh;
		Vector<ShapeData> shapes;
		Ref<Texture> preview;
		Transform navmesh_transform;
		Ref<NavigationMesh> navmesh;
	};
	Map<int, Item> item_map;

	// A shape, its transform, the next shape …
	void _set_item_shapes(int p_item, const Array &p_shapes);
	Array _get_item_shapes(int p_item) const;
	void _notify_all();

protected:
	static void _bind_methods();
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

public:
	// The number is not negative, and not taken.
	void create_item(int p_item);
	void remove_item(int p_item);
	void clear();
	bool has_item(int p_item) const { return item_map.has(p_item); }
	// In ascending order.
	Vector<int> get_item_list() const;
	// -1 when there is none; of several, the lowest number.
	int find_item_by_name(const String &p_name) const;
	int get_last_unused_item_id() const;

	void set_item_name(int p_item, const String &p_name);
	String get_item_name(int p_item) const;
	void set_item_mesh(int p_item, const Ref<Mesh> &p_mesh);
	Ref<Mesh> get_item_mesh(int p_item) const;
	void set_item_shapes(int p_item, const Vector<ShapeData> &p_shapes);
	Vector<ShapeData> get_item_shapes(int p_item) const;
	void set_item_preview(int p_item, const Ref<Texture> &p_preview);
	Ref<Texture> get_item_preview(int p_item) const;
	void set_item_navmesh_transform(int p_item, const Transform &p_transform);
	Transform get_item_navmesh_transform(int p_item) const;
	void set_item_navmesh(int p_item, const Ref<NavigationMesh> &p_navmesh);
	Ref<NavigationMesh> get_item_navmesh(int p_item) const;
};
