/*
 * Makes the shader classes known to ClassDB: the shader resources, the node types a visual shader
 * graph is built from, and the shader material. Registration is what lets these classes be created
 * by name and have their properties looked up, which text resource files depend on. It has to be
 * done before a file that names one of them is loaded.
 */
#include "core/object/class_db.h"
#include "scene/materials/shader.h"
#include "scene/materials/shader_material.h"
#include "scene/register_types.h"
#include "scene/shader_graph/visual_shader.h"
#include "scene/shader_graph/visual_shader_node.h"
#include "scene/shader_graph/visual_shader_node_builtins.h"
#include "scene/shader_graph/visual_shader_node_conditions.h"
#include "scene/shader_graph/visual_shader_node_constants.h"
#include "scene/shader_graph/visual_shader_node_custom.h"
#include "scene/shader_graph/visual_shader_node_expression.h"
#include "scene/shader_graph/visual_shader_node_formulas.h"
#include "scene/shader_graph/visual_shader_node_group_base.h"
#include "scene/shader_graph/visual_shader_node_textures.h"
#include "scene/shader_graph/visual_shader_node_uniform.h"

// The text saver writes the class name of a resource into the file and asks ClassDB for its
// property defaults. Renaming a class in this list therefore affects files that were saved under
// the former name.
void register_shader_types() {
	ClassDB::register_class<Shader>();
	ClassDB::register_class<VisualShader>();
	// Registered as virtual: the name is known and can be used as a type, but ClassDB doesn't
	// create objects of it. It stands before the node classes that derive from it.
	ClassDB::register_virtual_class<VisualShaderNode>();
	ClassDB::register_class<VisualShaderNodeCustom>();
	ClassDB::register_class<VisualShaderNodeInput>();
	// Can't be created by name. VisualShader makes one for each shader type in its constructor,
	// with its type and mode already filled in.
	ClassDB::register_virtual_class<VisualShaderNodeOutput>();
	// In spite of its name this one is not virtual, so it can be created like an ordinary node.
	ClassDB::register_class<VisualShaderNodeGroupBase>();
	// From here on come mostly concrete nodes. A new node type needs a line of its own here, or
	// else a graph that contains it can't be restored by class name.
	ClassDB::register_class<VisualShaderNodeScalarConstant>();
	ClassDB::register_class<VisualShaderNodeBooleanConstant>();
	ClassDB::register_class<VisualShaderNodeColorConstant>();
	ClassDB::register_class<VisualShaderNodeVec3Constant>();
	ClassDB::register_class<VisualShaderNodeTransformConstant>();
	ClassDB::register_class<VisualShaderNodeScalarOp>();
	ClassDB::register_class<VisualShaderNodeVectorOp>();
	ClassDB::register_class<VisualShaderNodeColorOp>();
	ClassDB::register_class<VisualShaderNodeTransformMult>();
	ClassDB::register_class<VisualShaderNodeTransformVecMult>();
	ClassDB::register_class<VisualShaderNodeScalarFunc>();
	ClassDB::register_class<VisualShaderNodeVectorFunc>();
	ClassDB::register_class<VisualShaderNodeColorFunc>();
	ClassDB::register_class<VisualShaderNodeTransformFunc>();
	ClassDB::register_class<VisualShaderNodeDotProduct>();
	ClassDB::register_class<VisualShaderNodeVectorLen>();
	ClassDB::register_class<VisualShaderNodeDeterminant>();
	ClassDB::register_class<VisualShaderNodeScalarDerivativeFunc>();
	ClassDB::register_class<VisualShaderNodeVectorDerivativeFunc>();
	ClassDB::register_class<VisualShaderNodeScalarClamp>();
	ClassDB::register_class<VisualShaderNodeVectorClamp>();
	ClassDB::register_class<VisualShaderNodeFaceForward>();
	ClassDB::register_class<VisualShaderNodeOuterProduct>();
	ClassDB::register_class<VisualShaderNodeVectorScalarStep>();
	ClassDB::register_class<VisualShaderNodeScalarSmoothStep>();
	ClassDB::register_class<VisualShaderNodeVectorSmoothStep>();
	ClassDB::register_class<VisualShaderNodeVectorScalarSmoothStep>();
	ClassDB::register_class<VisualShaderNodeVectorDistance>();
	ClassDB::register_class<VisualShaderNodeVectorRefract>();
	ClassDB::register_class<VisualShaderNodeScalarInterp>();
	ClassDB::register_class<VisualShaderNodeVectorInterp>();
	ClassDB::register_class<VisualShaderNodeVectorScalarMix>();
	ClassDB::register_class<VisualShaderNodeVectorCompose>();
	ClassDB::register_class<VisualShaderNodeTransformCompose>();
	ClassDB::register_class<VisualShaderNodeVectorDecompose>();
	ClassDB::register_class<VisualShaderNodeTransformDecompose>();
	ClassDB::register_class<VisualShaderNodeTexture>();
	ClassDB::register_class<VisualShaderNodeCubeMap>();
	// Virtual again: VisualShader treats nodes of this type alike when it keeps uniform names
	// unique, but only concrete uniforms can be created.
	ClassDB::register_virtual_class<VisualShaderNodeUniform>();
	ClassDB::register_class<VisualShaderNodeUniformRef>();
	ClassDB::register_class<VisualShaderNodeScalarUniform>();
	ClassDB::register_class<VisualShaderNodeBooleanUniform>();
	ClassDB::register_class<VisualShaderNodeColorUniform>();
	ClassDB::register_class<VisualShaderNodeVec3Uniform>();
	ClassDB::register_class<VisualShaderNodeTransformUniform>();
	ClassDB::register_class<VisualShaderNodeTextureUniform>();
	ClassDB::register_class<VisualShaderNodeTextureUniformTriplanar>();
	ClassDB::register_class<VisualShaderNodeCubeMapUniform>();
	ClassDB::register_class<VisualShaderNodeIf>();
	ClassDB::register_class<VisualShaderNodeSwitch>();
	ClassDB::register_class<VisualShaderNodeScalarSwitch>();
	ClassDB::register_class<VisualShaderNodeFresnel>();
	ClassDB::register_class<VisualShaderNodeExpression>();
	ClassDB::register_class<VisualShaderNodeGlobalExpression>();
	ClassDB::register_class<VisualShaderNodeIs>();
	ClassDB::register_class<VisualShaderNodeCompare>();
	// A material, not a node of the graph; it is registered along with the shaders it works with.
	ClassDB::register_class<ShaderMaterial>();
}
