// Many instances of one mesh, drawn at once, each with its own place and, if asked for, a colour and four values for the shader.
//
//	grass.set_transform_format(TRANSFORM_3D);      formats first: they are fixed while there are instances
//	grass.set_instance_count(1000);                resets all instances
//	grass.set_instance_transform(0, place);
//
// What belongs to single instances lives in the rendering server alone.
#pragma once

#include "core/object/resource.h"
#include "scene/meshes/mesh.h"

class MultiMesh : public Resource {
	OBJECT_CLASS(MultiMesh, Resource);
	RESOURCE_EXTENSION("multimesh");

public:
	enum TransformFormat : int {
		TRANSFORM_2D = VisualServer::MULTIMESH_TRANSFORM_2D,
		TRANSFORM_3D = VisualServer::MULTIMESH_TRANSFORM_3D,
	};

	enum ColorFormat : int {
		COLOR_NONE = VisualServer::MULTIMESH_COLOR_NONE,
		COLOR_8BIT = VisualServer::MULTIMESH_COLOR_8BIT,
		COLOR_FLOAT = VisualServer::MULTIMESH_COLOR_FLOAT,
	};

	enum CustomDataFormat : int {
		CUSTOM_DATA_NONE = VisualServer::MULTIMESH_CUSTOM_DATA_NONE,
		CUSTOM_DATA_8BIT = VisualServer::MULTIMESH_CUSTOM_DATA_8BIT,
		CUSTOM_DATA_FLOAT = VisualServer::MULTIMESH_CUSTOM_DATA_FLOAT,
	};

private:
	Ref<Mesh> mesh;
	// As long as this object lives; empty only without a rendering server.
	RID multimesh;
	TransformFormat transform_format = TRANSFORM_2D;
	ColorFormat color_format = COLOR_NONE;
	CustomDataFormat custom_data_format = CUSTOM_DATA_NONE;
	int instance_count = 0;
	int visible_instance_count = -1;

	// How files hold the instances: the rows of a basis or the axes, then the origin; one colour each.
	void _set_transform_array(const PoolVector<Vector3> &p_array);
	PoolVector<Vector3> _get_transform_array() const;
	void _set_transform_2d_array(const PoolVector<Vector2> &p_array);
	PoolVector<Vector2> _get_transform_2d_array() const;
	void _set_color_array(const PoolVector<Color> &p_array);
	PoolVector<Color> _get_color_array() const;
	void _set_custom_data_array(const PoolVector<Color> &p_array);
	PoolVector<Color> _get_custom_data_array() const;

protected:
	static void _bind_methods();

public:
	MultiMesh();
	~MultiMesh() override;

	RID get_rid() const override { return multimesh; }

	void set_mesh(const Ref<Mesh> &p_mesh);
	Ref<Mesh> get_mesh() const { return mesh; }

	void set_transform_format(TransformFormat p_format);
	TransformFormat get_transform_format() const { return transform_format; }
	void set_color_format(ColorFormat p_format);
	ColorFormat get_color_format() const { return color_format; }
	void set_custom_data_format(CustomDataFormat p_format);
	CustomDataFormat get_custom_data_format() const { return custom_data_format; }

	void set_instance_count(int p_count);
	int get_instance_count() const { return instance_count; }
	// Only the first ones are drawn; -1 for all.
	void set_visible_instance_count(int p_count);
	int get_visible_instance_count() const { return visible_instance_count; }

	void set_instance_transform(int p_instance, const Transform &p_transform);
	void set_instance_transform_2d(int p_instance, const Transform2D &p_transform);
	Transform get_instance_transform(int p_instance) const;
	Transform2D get_instance_transform_2d(int p_instance) const;
	// Eight bits for each channel are cut, not rounded.
	void set_instance_color(int p_instance, const Color &p_color);
	Color get_instance_color(int p_instance) const;
	void set_instance_custom_data(int p_instance, const Color &p_custom_data);
	Color get_instance_custom_data(int p_instance) const;
	// All of them at once, laid out as the rendering server keeps them: 8 or 12 numbers for the place, row by row, then the colour and
	// the custom values with 0, 1 (four bytes) or 4 numbers.
	void set_as_bulk_array(const PoolVector<float> &p_array);

	// Around all instances.
	virtual AABB get_aabb() const;
};
