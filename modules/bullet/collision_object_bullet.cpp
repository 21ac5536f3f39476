/*
 * Carries settings, transforms and shape lists over to Bullet's collision objects. A transform is
 * split: rotation and origin go to the Bullet object, while the scale is kept in `body_scale` and
 * built into the shapes. Changes to filters, exceptions, transform and shapes hold a `SpaceLock`.
 * A shape edit drops the Bullet shapes that no longer fit, then changes the compound in place or
 * calls `rebuild_shapes`; both ways end in `main_shape_changed`, where the subclass passes the
 * result on.
 */
#include "modules/bullet/collision_object_bullet.h"

#include "modules/bullet/area_bullet.h"
#include "modules/bullet/space_bullet.h"

#include <BulletCollision/BroadphaseCollision/btDbvt.h>
#include <BulletCollision/CollisionShapes/btBoxShape.h>
#include <BulletCollision/CollisionShapes/btCompoundShape.h>

// Keeps the order when a shape goes.
class OrderedCompoundShape : public btCompoundShape {
public:
	using btCompoundShape::btCompoundShape;

	// Bullet's own removal moves the last child into the gap, and child indices would no longer
	// match the entries in `shapes`. Here the later ones move down: of children 0 to 3, with 1
	// removed, the old 2 and 3 become 1 and 2.
	void remove_child(int p_index) {
		// The tree exists because `rebuild_shapes` creates the compound with `true`. The child's
		// shape may be deleted already, so it must not be touched here.
		m_dynamicAabbTree->remove(m_children[p_index].m_node);
		for (int i = p_index + 1; i < m_children.size(); ++i) {
			// The leaf of the tree carries the child's index, so it has to change along with the
			// place in the array.
			m_children[i].m_node->dataAsInt = i - 1;
			m_children[i - 1] = m_children[i];
		}
		m_children.pop_back();
		// Bullet's compound algorithms compare this number with the one they were made for, and
		// renew their child algorithms when it differs.
		++m_updateRevision;
		recalculateLocalAabb();
	}
};

// The object.

CollisionObjectBullet::~CollisionObjectBullet() {
	// Ends because every pass shortens the list. The derived parts are gone by now, so
	// `on_exit_area` is the version of this class.
	while (!overlapping_areas.empty()) {
		// The area takes itself off the list, through `on_exit_area`.
		overlapping_areas[overlapping_areas.size() - 1]->drop_overlap(this);
	}
	destroy_bullet_object();
}

void CollisionObjectBullet::setup_bullet_object(btCollisionObject *p_object) {
	bt_collision_object = p_object;
	p_object->setUserPointer(this);
	p_object->setUserIndex(type);
	p_object->setUserIndex2(0);
	// The setting may be older than the Bullet object, so the stored value is applied again.
	set_collisions_enabled(collisions_enabled);
	// Added to the flags there are, so that the contact response just set stays. It makes Bullet
	// call the contact-added callback for this object.
	p_object->setCollisionFlags(p_object->getCollisionFlags() | btCollisionObject::CF_CUSTOM_MATERIAL_CALLBACK);
}

void CollisionObjectBullet::destroy_bullet_object() {
	delete bt_collision_object;
	bt_collision_object = nullptr;
}

void CollisionObjectBullet::set_collision_layer(uint32_t p_layer) {
	const SpaceLock lock(space);
	if (collision_layer != p_layer) {
		collision_layer = p_layer;
		apply_collision_filters();
	}
}

void CollisionObjectBullet::set_collision_mask(uint32_t p_mask) {
	const SpaceLock lock(space);
	if (collision_mask != p_mask) {
		collision_mask = p_mask;
		apply_collision_filters();
	}
}

void CollisionObjectBullet::set_collisions_enabled(bool p_enabled) {
	collisions_enabled = p_enabled;
	if (bt_collision_object) {
		// The flag says the opposite of `p_enabled`, so it is cleared first and put back when
		// collisions are off. The other flags stay.
		const int flags = bt_collision_object->getCollisionFlags() & ~btCollisionObject::CF_NO_CONTACT_RESPONSE;
		bt_collision_object->setCollisionFlags(p_enabled ? flags : flags | btCollisionObject::CF_NO_CONTACT_RESPONSE);
	}
}

// Contacts that are there already must end, and what rested on them must notice.
void CollisionObjectBullet::_exceptions_changed() {
	if (bt_collision_object && space) {
		// Without its force argument this leaves static and kinematic objects as they are.
		bt_collision_object->activate();
		space->wake_neighbours(this);
		space->forget_contacts(this);
	}
}

void CollisionObjectBullet::add_collision_exception(const CollisionObjectBullet *p_ignored) {
	const SpaceLock lock(space);
	// Kept by RID, so an ignored object that is freed leaves no dangling pointer behind.
	collision_exceptions.insert(p_ignored->get_self());
	_exceptions_changed();
}

void CollisionObjectBullet::remove_collision_exception(const CollisionObjectBullet *p_ignored) {
	const SpaceLock lock(space);
	collision_exceptions.erase(p_ignored->get_self());
	_exceptions_changed();
}

void CollisionObjectBullet::set_transform(const Transform &p_transform) {
	const SpaceLock lock(space);
	// Refused before anything is changed; the old transform and scale stay.
	FAIL_IF(!is_finite(p_transform));
	const Vector3 scale = get_bullet_scale(p_transform.basis);
	// This and the old basis have to be read now, before the lines below overwrite them.
	const bool was_mirrored = body_scale.x < 0;
	const btMatrix3x3 old_basis = bt_collision_object->getWorldTransform().getBasis();
	// New shapes are costly, so tiny differences are passed over: from 1 to 1.0005 nothing is
	// rebuilt, from 1 to 1.01 it is. The comparison is with the scale last applied, so slow growth
	// still counts once it adds up.
	const Vector3 change = (scale - body_scale).abs();
	if (MAX(change.x, MAX(change.y, change.z)) > 0.001f) {
		body_scale = scale;
		apply_body_scale();
	}
	set_bullet_transform(to_bullet_unscaled(p_transform));
	if ((body_scale.x < 0) != was_mirrored) {
		mirrored_anew(old_basis);
	}
}

Transform CollisionObjectBullet::get_transform() const {
	Transform transform = from_bullet(get_bullet_transform());
	transform.basis.scale_local(body_scale);
	return transform;
}

void CollisionObjectBullet::set_bullet_transform(const btTransform &p_transform) {
	bt_collision_object->setWorldTransform(p_transform);
	mark_transform_changed();
}

void CollisionObjectBullet::note_change() {
	if (space) {
		changed_in_step = space->get_step_number();
	}
}

// A change noted in step 7 counts while the space is at 7 and lapses at 8, so there is no flag to
// reset.
bool CollisionObjectBullet::is_transform_changed() const { return space && changed_in_step >= space->get_step_number(); }

void CollisionObjectBullet::on_exit_area(AreaBullet *p_area) {
	for (uint32_t i = 0; i < overlapping_areas.size(); ++i) {
		if (overlapping_areas[i] == p_area) {
			overlapping_areas.remove(i);
			return;
		}
	}
}

// The object's shapes.

void RigidCollisionObjectBullet::ShapeWrapper::set_transform(const Transform &p_transform) {
	scale = get_bullet_scale(p_transform.basis);
	transform = to_bullet_unscaled(p_transform);
}

RigidCollisionObjectBullet::~RigidCollisionObjectBullet() {
	for (int i = get_shape_count(); i-- > 0;) {
		destroy_shape_entry(i);
	}
	_delete_compound();
}

// A compound doesn't own its children, so the entries' shapes outlive it and can go into the next
// one. A single shape used directly belongs to its entry; then just the pointer is cleared.
void RigidCollisionObjectBullet::_delete_compound() {
	if (main_shape && main_shape->isCompound()) {
		delete main_shape;
	}
	main_shape = nullptr;
}

void RigidCollisionObjectBullet::_delete_bt_shape(ShapeWrapper &r_entry) {
	if (!r_entry.bt_shape) {
		return;
	}
	// A single unmoved shape is the main shape itself. Without this, `_delete_compound` would
	// later read freed memory.
	if (main_shape == r_entry.bt_shape) {
		main_shape = nullptr;
	}
	if (space) {
		space->forget_shape(r_entry.bt_shape);
	}
	delete r_entry.bt_shape;
	r_entry.bt_shape = nullptr;
}

btCompoundShape *RigidCollisionObjectBullet::_get_compound() const {
	return shapes.size() > 1 && main_shape->isCompound() ? static_cast<btCompoundShape *>(main_shape) : nullptr;
}

Transform RigidCollisionObjectBullet::get_shape_transform(int p_index) const {
	Transform transform = from_bullet(shapes[p_index].transform);
	// One sign stands for the whole mirroring, and flipping three axes turns the handedness just
	// as flipping one does.
	if (shapes[p_index].scale.x < 0) {
		transform.basis.scale(Vector3(-1, -1, -1));
	}
	return transform;
}

// Measures how much the body's scale stretches each axis of the turned shape. With a quarter turn
// about z and a body scale of (2, 1, 1), the shape's x axis lies along the body's y and gets 1,
// its y axis gets 2; an own scale of 3 makes that (3, 6, 3).
Vector3 RigidCollisionObjectBullet::get_shape_scale(int p_index) const {
	const ShapeWrapper &entry = shapes[p_index];
	const btMatrix3x3 &basis = entry.transform.getBasis();
	Vector3 along_axes;
	for (int i = 0; i < 3; ++i) {
		// Divided, so that a body without scale leaves its shapes exactly as they are.
		const btVector3 axis = basis.getColumn(i);
		along_axes[i] = (axis * to_bullet(body_scale)).length() / axis.length();
	}
	// Lengths have no sign, so the body's mirroring is put back here. A mirrored shape in a
	// mirrored body comes out positive again.
	return entry.scale * (body_scale.x < 0 ? -along_axes : along_axes);
}

btCollisionShape *RigidCollisionObjectBullet::_claim_bt_shape(int p_index) {
	ShapeWrapper &r_entry = shapes[p_index];
	// Built once, then used again by later rebuilds until `_delete_bt_shape` drops it.
	if (!r_entry.bt_shape) {
		r_entry.bt_shape = r_entry.active ? r_entry.shape->build_bullet_shape(to_bullet(get_shape_scale(p_index)))
										  : ShapeBullet::create_empty_bullet_shape();
		// Lets a box lie on a mesh with its whole face. With one corner at a time it would rock for ever.
		if (r_entry.bt_shape->getShapeType() == BOX_SHAPE_PROXYTYPE) {
			static_cast<const BoxShapeBullet *>(r_entry.shape)->add_faces(*static_cast<btBoxShape *>(r_entry.bt_shape));
		}
	}
	return r_entry.bt_shape;
}

btTransform RigidCollisionObjectBullet::get_bt_shape_transform(int p_index) const {
	const ShapeWrapper &entry = shapes[p_index];
	const PhysicsServer::ShapeType type = entry.shape->get_type();
	btTransform transform = entry.transform;
	// Bullet centres a height map between its lowest and highest point, so it is moved up by the
	// middle. With a middle of 5, a shape scale of 2 and a body scale of 3, that is 10 here and 30
	// after the origin is scaled below.
	if (type == PhysicsServer::SHAPE_HEIGHTMAP) {
		const real_t middle = static_cast<const HeightMapShapeBullet *>(entry.shape)->get_middle_height();
		transform.getOrigin() += transform.getBasis() * btVector3(0, middle * entry.scale.y, 0);
	}
	transform.getOrigin() *= to_bullet(body_scale);
	// True when just one of shape and body is mirrored, as two mirrorings cancel out. Turning y
	// and z over together is half a turn about x, which is still a plain rotation.
	if ((type == PhysicsServer::SHAPE_HEIGHTMAP || type == PhysicsServer::SHAPE_RAY) && entry.scale.x * body_scale.x < 0) {
		// They have one upper side, or end. Mirrored along x, it stays where it was.
		transform.getBasis() = transform.getBasis().scaled(btVector3(1, -1, -1));
	}
	return transform;
}

void RigidCollisionObjectBullet::add_shape(ShapeBullet *p_shape, const Transform &p_transform, bool p_disabled) {
	const SpaceLock lock(space);
	FAIL_IF(!is_finite(p_transform));
	ShapeWrapper entry;
	entry.shape = p_shape;
	entry.set_transform(p_transform);
	entry.active = !p_disabled;
	shapes.push_back(entry);
	// Done once per entry, even if the same shape is there twice; `destroy_shape_entry` takes one
	// back.
	p_shape->attach_owner(this);
	// The new entry is in the list already. A first shape that is moved has a compound, which the
	// second joins; an unmoved one is the main shape itself, and a compound has to be built.
	if (btCompoundShape *compound = _get_compound()) {
		const int last = get_shape_count() - 1;
		compound->addChildShape(get_bt_shape_transform(last), _claim_bt_shape(last));
		main_shape_changed();
	} else {
		rebuild_shapes();
	}
}

void RigidCollisionObjectBullet::set_shape(int p_index, ShapeBullet *p_shape) {
	const SpaceLock lock(space);
	FAIL_INDEX(p_index, get_shape_count());
	ShapeWrapper &entry = shapes[p_index];
	entry.shape->detach_owner(this);
	p_shape->attach_owner(this);
	entry.shape = p_shape;
	shape_updated_at(p_index);
}

void RigidCollisionObjectBullet::set_shape_transform(int p_index, const Transform &p_transform) {
	const SpaceLock lock(space);
	FAIL_INDEX(p_index, get_shape_count());
	FAIL_IF(!is_finite(p_transform));
	ShapeWrapper &entry = shapes[p_index];
	const Vector3 old_scale = entry.scale;
	const btTransform old_transform = entry.transform;
	entry.set_transform(p_transform);
	// Nodes send theirs again when they enter the tree. All shapes of the object would be put together anew for each.
	if (entry.scale != old_scale || !(entry.transform == old_transform)) {
		shape_updated_at(p_index);
	}
}

void RigidCollisionObjectBullet::set_shape_disabled(int p_index, bool p_disabled) {
	const SpaceLock lock(space);
	FAIL_INDEX(p_index, get_shape_count());
	// The two say opposite things, so being equal means that there is something to change.
	if (shapes[p_index].active == p_disabled) {
		shapes[p_index].active = !p_disabled;
		shape_updated_at(p_index);
	}
}

// Leaves the entry in the list with a null `bt_shape`; taking it out is up to the caller.
void RigidCollisionObjectBullet::destroy_shape_entry(int p_index) {
	ShapeWrapper &entry = shapes[p_index];
	entry.shape->detach_owner(this);
	_delete_bt_shape(entry);
}

void RigidCollisionObjectBullet::remove_shape_full(int p_index) {
	const SpaceLock lock(space);
	FAIL_INDEX(p_index, get_shape_count());
	// Asked while the entry is still there. From three shapes on, two or more remain and the
	// compound is kept; of two, the last may do without one, so it is rebuilt.
	btCompoundShape *compound = shapes.size() > 2 ? _get_compound() : nullptr;
	destroy_shape_entry(p_index);
	shapes.remove(p_index);
	if (compound) {
		static_cast<OrderedCompoundShape *>(compound)->remove_child(p_index);
		main_shape_changed();
	} else {
		rebuild_shapes();
	}
}

void RigidCollisionObjectBullet::remove_shape_full(ShapeBullet *p_shape) {
	const SpaceLock lock(space);
	// Backwards, so that a removal doesn't shift entries still to be looked at.
	for (int i = get_shape_count(); i-- > 0;) {
		if (shapes[i].shape == p_shape) {
			destroy_shape_entry(i);
			shapes.remove(i);
		}
	}
	rebuild_shapes();
}

void RigidCollisionObjectBullet::clear_shapes() {
	const SpaceLock lock(space);
	for (int i = get_shape_count(); i-- > 0;) {
		destroy_shape_entry(i);
	}
	shapes.clear();
	rebuild_shapes();
}

int RigidCollisionObjectBullet::index_of_shape(const ShapeBullet *p_shape, int p_from) const {
	for (int i = p_from; i < get_shape_count(); ++i) {
		if (shapes[i].shape == p_shape) {
			return i;
		}
	}
	return -1;
}

void RigidCollisionObjectBullet::shape_updated_at(int p_index) {
	_delete_bt_shape(shapes[p_index]);
	rebuild_shapes();
}

void RigidCollisionObjectBullet::shape_updated(const ShapeBullet *p_shape) {
	const SpaceLock lock(space);
	for (int i = index_of_shape(p_shape); i >= 0; i = index_of_shape(p_shape, i + 1)) {
		_delete_bt_shape(shapes[i]);
	}
	rebuild_shapes();
}

// Outside a space the change is just marked, and `renew_shapes` makes up for any number of them at
// once. False means that the update has to happen now.
bool RigidCollisionObjectBullet::put_off_update() {
	if (space) {
		return false;
	}
	shapes_dirty = true;
	return true;
}

void RigidCollisionObjectBullet::apply_body_scale() {
	// Marks the shapes as old first. Otherwise the rebuild would use those with the former scale
	// again.
	CollisionObjectBullet::apply_body_scale();
	rebuild_shapes();
}

void RigidCollisionObjectBullet::rebuild_shapes() {
	_delete_compound();
	// Read and cleared in one step, so a mark set by another thread afterwards isn't lost but
	// waits for the next rebuild.
	if (shapes_dirty.exchange(false)) {
		for (ShapeWrapper &entry : shapes) {
			_delete_bt_shape(entry);
		}
	}
	if (shapes.size() == 1) {
		const btTransform transform = get_bt_shape_transform(0);
		// A lone shape needs no compound if it sits at the origin, unturned. A height map whose
		// middle isn't 0 counts as moved.
		const btVector3 distance = transform.getOrigin().absolute();
		if (distance[distance.maxAxis()] < 1e-6f && transform.getBasis() == btMatrix3x3::getIdentity()) {
			main_shape = _claim_bt_shape(0);
			main_shape_changed();
			return;
		}
	}
	// With no shapes this stays an empty compound, so `main_shape` isn't null after a rebuild.
	btCompoundShape *compound = new OrderedCompoundShape(true, int(shapes.size()));
	for (int i = 0; i < get_shape_count(); ++i) {
		compound->addChildShape(get_bt_shape_transform(i), _claim_bt_shape(i));
	}
	compound->recalculateLocalAabb();
	main_shape = compound;
	main_shape_changed();
}
