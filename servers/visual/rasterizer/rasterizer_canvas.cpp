/*
 * Keeps the memory of an item's commands and works out the item's bounds. Commands lie in blocks
 * linked from the newest to the oldest; clearing destroys the commands but usually keeps the
 * newest block for the next drawing. The bounds are gathered by walking the commands in order,
 * each placed by the last transform before it. Meshes, multimeshes, particles and bones are
 * measured through `VSG::storage`, and an item with any of them is measured anew at each request
 * unless it has a custom rectangle.
 */
#include "servers/visual/rasterizer/rasterizer_canvas.h"

#include "servers/visual/rasterizer/rasterizer_storage.h"
#include "servers/visual/visual_server_globals.h"

using Item = RasterizerCanvas::Item;

void *Item::Commands::_allocate(uint32_t p_size) {
	// Rounds up to a multiple of the block's alignment, so that the next command starts aligned
	// too: with 16, 40 bytes take 48.
	const uint32_t size = (p_size + alignof(Block) - 1) & ~uint32_t(alignof(Block) - 1);
	if (unlikely(!_block || _block->size - used < size)) {
		// Blocks double, as 240, 480, 960 bytes, unless a single command needs more. The old block
		// stays linked because its commands can't move, and its free rest is left unused.
		const uint32_t block_size = MAX(size, _block ? _block->size * 2 : FIRST_SIZE);
		Block *block = static_cast<Block *>(Memory::alloc_static(sizeof(Block) + block_size));
		CRASH_IF(!block, "Out of memory");
		*block = { _block, block_size };
		_block = block;
		used = 0;
	}
	void *memory = reinterpret_cast<char *>(_block + 1) + used;
	used += size;
	return memory;
}

void Item::Commands::_free_blocks(Block *p_newest) {
	while (p_newest) {
		Memory::free_static(std::exchange(p_newest, p_newest->previous));
	}
}

void Item::Commands::clear() {
	for (Command *command : _commands) {
		// Commands have no virtual destructor. Only these three own vectors; a new type with such
		// a member needs a case here, or its memory leaks.
		switch (command->type) {
			case Command::TYPE_POLYLINE: static_cast<CommandPolyLine *>(command)->~CommandPolyLine(); break;
			case Command::TYPE_PRIMITIVE: static_cast<CommandPrimitive *>(command)->~CommandPrimitive(); break;
			case Command::TYPE_POLYGON: static_cast<CommandPolygon *>(command)->~CommandPolygon(); break;
			default: break;
		}
	}
	_commands.clear();
	if (_block) {
		// The newest block is larger than all before it, so that a few rounds of the same drawing end with a single one.
		_free_blocks(std::exchange(_block->previous, nullptr));
		// Nobody needs so much any more.
		if (_block->size > 16 * FIRST_SIZE && used < _block->size / 8) {
			// That is a block above 3840 bytes with less than an eighth in use. `used` must still
			// hold the old amount for this test, so it is reset afterwards.
			_free_blocks(std::exchange(_block, nullptr));
		}
		used = 0;
	}
}

Item::Commands::~Commands() {
	clear();
	_free_blocks(_block);
}

void Item::clear() {
	commands.clear();
	clip = false;
	final_clip_owner = nullptr;
	material_owner = nullptr;
	light_masked = false;
	rect_dirty = true;
}

static Rect2 _get_bounds(const Vector<Vector2> &p_points) {
	// Starts at the first point, since starting at the origin would pull that into the bounds.
	// Without points the result is empty.
	Rect2 bounds(p_points.empty() ? Vector2() : p_points[0], Size2());
	for (const Vector2 &point : p_points) {
		bounds.expand_to(point);
	}
	return bounds;
}

static Rect2 _flatten(const AABB &p_aabb) { return Rect2(p_aabb.position.x, p_aabb.position.y, p_aabb.size.x, p_aabb.size.y); }

// Where bones may draw the points: each point stays between the places that its bones would give it alone.
static Rect2 _get_skinned_bounds(const Item::CommandPolygon &p_polygon, const RID &p_skeleton, const Transform2D &p_to_skeleton) {
	Rect2 bounds = _get_bounds(p_polygon.points);
	const RasterizerStorage *storage = VSG::storage;
	const int bone_count = storage->skeleton_get_bone_count(p_skeleton);
	// There is nothing to skin, or the transform can't be inverted below: the resting points must
	// do.
	if (bone_count == 0 || p_polygon.bones.empty() || p_polygon.weights.empty() || p_to_skeleton.basis_determinant() == 0) {
		return bounds;
	}
	// A negative size marks bones that move nothing.
	LocalVector<Rect2> bone_bounds;
	bone_bounds.resize(bone_count);
	for (Rect2 &bone : bone_bounds) {
		bone.size = Size2(-1, -1);
	}
	const int *bones = p_polygon.bones.ptr();
	const float *weights = p_polygon.weights.ptr();
	for (const Vector2 &local_point : p_polygon.points) {
		const Vector2 point = p_to_skeleton.xform(local_point);
		// The pointers advance in the loop's header, so that skipping a bone still leaves four
		// entries for each point.
		for (int i = 0; i < 4; ++i, ++bones, ++weights) {
			if (*weights == 0 || *bones < 0 || *bones >= bone_count) {
				continue;
			}
			Rect2 &bone = bone_bounds[*bones];
			if (bone.size.x < 0) {
				bone = Rect2(point, Size2());
			} else {
				bone.expand_to(point);
			}
		}
	}
	const Transform2D from_skeleton = p_to_skeleton.affine_inverse();
	for (int i = 0; i < bone_count; ++i) {
		if (bone_bounds[i].size.x >= 0) {
			// The bone moves its box within the skeleton's space, and the result is led back into
			// the item's.
			const Transform2D transform = from_skeleton * storage->skeleton_bone_get_transform_2d(p_skeleton, i);
			bounds = bounds.merge(transform.xform(bone_bounds[i]));
		}
	}
	return bounds;
}

void Item::_update_rect(const Transform2D &p_to_skeleton) {
	const RasterizerStorage *storage = VSG::storage;
	Transform2D transform;
	bool is_empty = true;
	rect = Rect2();
	rect_dirty = false;
	rect_follows_storage = false;
	for (const Command *any_command : commands) {
		Rect2 bounds;
		switch (any_command->type) {
			case Command::TYPE_LINE: {
				const CommandLine *line = static_cast<const CommandLine *>(any_command);
				// From (0, 0) to (10, 0) with width 4, this gives (-2, -2) with size (14, 4).
				bounds = Rect2(line->from, Size2()).expand(line->to).grow(line->width / 2);
			} break;
			case Command::TYPE_POLYLINE: {
				const CommandPolyLine *polyline = static_cast<const CommandPolyLine *>(any_command);
				bounds = _get_bounds(polyline->triangles.empty() ? polyline->lines : polyline->triangles);
			} break;
			case Command::TYPE_RECT: bounds = static_cast<const CommandRect *>(any_command)->rect.abs(); break;
			case Command::TYPE_NINE_PATCH: bounds = static_cast<const CommandNinePatch *>(any_command)->rect.abs(); break;
			case Command::TYPE_PRIMITIVE: {
				const CommandPrimitive *primitive = static_cast<const CommandPrimitive *>(any_command);
				bounds = _get_bounds(primitive->points);
			} break;
			case Command::TYPE_POLYGON: {
				const CommandPolygon *polygon = static_cast<const CommandPolygon *>(any_command);
				if (skeleton.is_valid()) {
					rect_follows_storage = true;
					bounds = _get_skinned_bounds(*polygon, skeleton, p_to_skeleton);
				} else {
					bounds = _get_bounds(polygon->points);
				}
			} break;
			case Command::TYPE_MESH: {
				const CommandMesh *mesh = static_cast<const CommandMesh *>(any_command);
				rect_follows_storage = true;
				bounds = mesh->transform.xform(_flatten(storage->mesh_get_aabb(mesh->mesh, RID())));
			} break;
			case Command::TYPE_MULTIMESH:
				rect_follows_storage = true;
				bounds = _flatten(storage->multimesh_get_aabb(static_cast<const CommandMultiMesh *>(any_command)->multimesh));
				break;
			case Command::TYPE_PARTICLES: {
				const CommandParticles *particles = static_cast<const CommandParticles *>(any_command);
				if (particles->particles.is_null()) {
					continue;
				}
				rect_follows_storage = true;
				bounds = _flatten(storage->particles_get_aabb(particles->particles));
			} break;
			case Command::TYPE_CIRCLE: {
				const CommandCircle *circle = static_cast<const CommandCircle *>(any_command);
				bounds = Rect2(circle->pos, Size2()).grow(std::abs(circle->radius));
			} break;
			// Replaces the transform before it and isn't combined with it. `continue` goes on with
			// the next command, as this one has no bounds to merge.
			case Command::TYPE_TRANSFORM: transform = static_cast<const CommandTransform *>(any_command)->xform; continue;
			case Command::TYPE_CLIP_IGNORE: continue;
		}
		bounds = transform.xform(bounds);
		// The first bounds replace the empty rectangle, because merging would pull in the origin.
		rect = is_empty ? bounds : rect.merge(bounds);
		is_empty = false;
	}
}
