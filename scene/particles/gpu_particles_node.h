// What the two nodes have in common whose particles the rendering server simulates: each owns one particle system there and hands its
// settings on at once. What takes an enumeration of the class, and what reports, is in the class itself.
#pragma once

#include "scene/materials/particles_material.h"
#include "scene/tree/inherited_method_binder.h"
#include "servers/visual/visual_server.h"

// Keeps a particle system's settings in members and passes them to the rendering server. A setter
// writes the member first and then calls the server with particles_rid, so the getters need not
// ask the server; whether it still emits is the exception. The deriving class passes itself as
// Self and supplies what is bound here but not defined, such as set_amount and set_draw_order. In
// one-shot mode, internal processing asks the server frame by frame whether the shot has ended,
// and set_emitting, set_one_shot and _notify_common switch that processing on and off between
// them.
template <typename Self, typename Base>
class GPUParticlesNode : public Base {
protected:
	// As long as this object lives; empty only without a rendering server.
	RID particles_rid;
	bool one_shot = false;
	bool local_coords = true;
	bool fract_delta = true;
	// What the server has room for; `amount` is never more.
	int max_amount = 10000;
	// Zero until _send_defaults has run, so that the first _set_max_amount finds nothing to cut
	// down.
	int amount = 0;
	float lifetime = 1;
	float preprocess = 0;
	float explosiveness = 0;
	float randomness = 0;
	// The speed asked for. During a pause the server is given 0 while this keeps its value, which
	// is sent again afterwards.
	float speed_scale = 1;
	int fixed_fps = 0;
	// A plain int, because the enumeration belongs to the deriving class; _set_draw_order casts it
	// for the server.
	int draw_order = 0;
	// Holding the reference keeps the material alive while the server uses its RID.
	Ref<Material> process_material;

	// P is deduced apart from T, so a server method may take its argument in another type than the
	// member's, as long as the value converts implicitly. The member is written even without a
	// server.
	template <typename T, typename P>
	void _set_and_send(T &r_member, const T &p_value, void (VisualServer::*p_call)(const RID &, P)) {
		r_member = p_value;
		if (VisualServer *server = VisualServer::get_singleton()) {
			(server->*p_call)(particles_rid, p_value);
		}
	}

	// The constructors call it once the server's object exists.
	void _send_defaults(int p_amount, float p_lifetime) {
		// one_shot is still false here, so this starts no internal processing.
		set_emitting(true);
		set_one_shot(false);
		// The limit goes before the amount, as _set_amount cuts down to max_amount: 8 asked for
		// with room for 10000 stays 8.
		_set_max_amount(max_amount);
		_set_amount(p_amount);
		_set_and_send(lifetime, p_lifetime, &VisualServer::particles_set_lifetime);
		set_fixed_fps(fixed_fps);
		set_fractional_delta(fract_delta);
		set_pre_process_time(preprocess);
		set_explosiveness_ratio(explosiveness);
		set_randomness_ratio(randomness);
		_set_and_send(local_coords, true, &VisualServer::particles_set_use_local_coordinates);
		_set_draw_order(draw_order);
		set_speed_scale(speed_scale);
	}
	// A request beyond the limit is cut, not refused: 500 with room for 200 stores and sends 200.
	void _set_amount(int p_amount) { _set_and_send(amount, MIN(p_amount, max_amount), &VisualServer::particles_set_amount); }
	void _set_max_amount(int p_amount) {
		_set_and_send(max_amount, p_amount, &VisualServer::hvk_particles_set_max_amount);
		// Lowering the limit pulls the amount along: with amount 500, a new limit of 200 makes
		// both 200. Raising the limit later does not bring the 500 back.
		if (max_amount < amount) {
			_set_amount(max_amount);
		}
	}
	// Does not go through _set_and_send, since an int does not convert to the server's enumeration
	// without a cast.
	void _set_draw_order(int p_order) {
		draw_order = p_order;
		if (VisualServer *server = VisualServer::get_singleton()) {
			server->particles_set_draw_order(particles_rid, VisualServer::ParticlesDrawOrder(p_order));
		}
	}
	void _set_process_material(const Ref<Material> &p_material) {
		// An empty reference is allowed: the server then gets an empty RID, which takes the former
		// material away.
		process_material = p_material;
		VisualServer::get_singleton()->particles_set_process_material(
				particles_rid, process_material.is_valid() ? process_material->get_rid() : RID());
	}
	// Whether the process material moves the particles through frames of a picture.
	bool _is_animated() const {
		// The assignment casts, so a process material of another class, like none at all, leaves
		// this null and the answer is false. Otherwise a speed or an offset is enough, be it a
		// number or a texture.
		const Ref<ParticlesMaterial> material = process_material;
		return material.is_valid() &&
				(material->get_param(ParticlesMaterial::PARAM_ANIM_SPEED) != 0 ||
						material->get_param(ParticlesMaterial::PARAM_ANIM_OFFSET) != 0 ||
						material->get_param_texture(ParticlesMaterial::PARAM_ANIM_SPEED).is_valid() ||
						material->get_param_texture(ParticlesMaterial::PARAM_ANIM_OFFSET).is_valid());
	}
	void _notify_common(int p_what) {
		VisualServer *server = VisualServer::get_singleton();
		// Who comes back into the tree may have missed the end of a pause.
		const bool is_back = p_what == Base::NOTIFICATION_ENTER_TREE && this->can_process();
		if (is_back || p_what == Base::NOTIFICATION_PAUSED || p_what == Base::NOTIFICATION_UNPAUSED) {
			// With a speed_scale of 2, a pause sends 0 and its end sends 2. A node that may
			// process during the pause keeps its 2, as can_process decides and not the
			// notification.
			server->particles_set_speed_scale(particles_rid, this->can_process() ? speed_scale : 0);
		} else if (p_what == Base::NOTIFICATION_INTERNAL_PROCESS && one_shot) {
			if (!server->particles_get_emitting(particles_rid)) {
				// The shot is over, so the frame-by-frame question ends too; set_emitting(true)
				// takes it up again.
				this->set_process_internal(false);
			} else if (this->is_visible_in_tree()) {
				// A shot goes off and ends also where no camera looks: scripts wait for it.
				server->particles_request_process(particles_rid);
			}
		}
	}

	// The methods are named through Self, so its own versions are bound where it hides those from
	// here. Self must have each name in the list, or this does not compile. The argument name of
	// set_one_shot is passed in because the classes may differ in it.
	static void _bind_common_methods(const char *p_one_shot_argument) {
		constexpr InheritedMethodBinder<Self> bind;
		bind({ "set_emitting", "emitting" }, &Self::set_emitting);
		bind({ "set_max_amount", "max_amount" }, &Self::hvk_set_max_amount);
		bind({ "set_amount", "amount" }, &Self::set_amount);
		bind({ "set_lifetime", "secs" }, &Self::set_lifetime);
		bind({ "set_one_shot", p_one_shot_argument }, &Self::set_one_shot);
		bind({ "set_pre_process_time", "secs" }, &Self::set_pre_process_time);
		bind({ "set_explosiveness_ratio", "ratio" }, &Self::set_explosiveness_ratio);
		bind({ "set_randomness_ratio", "ratio" }, &Self::set_randomness_ratio);
		bind({ "set_use_local_coordinates", "enable" }, &Self::set_use_local_coordinates);
		bind({ "set_fixed_fps", "fps" }, &Self::set_fixed_fps);
		bind({ "set_fractional_delta", "enable" }, &Self::set_fractional_delta);
		bind({ "set_process_material", "material" }, &Self::set_process_material);
		bind({ "set_speed_scale", "scale" }, &Self::set_speed_scale);
		bind({ "is_emitting" }, &Self::is_emitting);
		bind({ "get_max_amount" }, &Self::get_max_amount);
		bind({ "get_amount" }, &Self::get_amount);
		bind({ "get_lifetime" }, &Self::get_lifetime);
		bind({ "get_one_shot" }, &Self::get_one_shot);
		bind({ "get_pre_process_time" }, &Self::get_pre_process_time);
		bind({ "get_explosiveness_ratio" }, &Self::get_explosiveness_ratio);
		bind({ "get_randomness_ratio" }, &Self::get_randomness_ratio);
		bind({ "get_use_local_coordinates" }, &Self::get_use_local_coordinates);
		bind({ "get_fixed_fps" }, &Self::get_fixed_fps);
		bind({ "get_fractional_delta" }, &Self::get_fractional_delta);
		bind({ "get_process_material" }, &Self::get_process_material);
		bind({ "get_speed_scale" }, &Self::get_speed_scale);
		bind({ "set_draw_order", "order" }, &Self::set_draw_order);
		bind({ "get_draw_order" }, &Self::get_draw_order);
		bind({ "restart" }, &Self::restart);
	}

public:
	void set_emitting(bool p_emitting) {
		VisualServer::get_singleton()->particles_set_emitting(particles_rid, p_emitting);
		// Continuous emission needs no watching, so starting it leaves internal processing as it
		// is. Stopping switches it off in either mode.
		if (!p_emitting || one_shot) {
			this->set_process_internal(p_emitting);
		}
	}
	// What the server says: a one-shot system stops by itself.
	bool is_emitting() const {
		VisualServer *server = VisualServer::get_singleton();
		// Without a server the answer is true.
		return !server || server->particles_get_emitting(particles_rid);
	}
	// Switching it off begins anew.
	void set_one_shot(bool p_one_shot) {
		VisualServer *server = VisualServer::get_singleton();
		_set_and_send(one_shot, p_one_shot, &VisualServer::particles_set_one_shot);
		// Asked after the new mode was sent, so the answer already reflects it.
		const bool is_active = server->particles_get_emitting(particles_rid);
		if (is_active && !one_shot) {
			server->particles_restart(particles_rid);
		}
		// An idle system that becomes one-shot is left alone: there is no shot to watch until
		// set_emitting(true) starts one. In the other cases processing follows the mode.
		if (is_active || !one_shot) {
			this->set_process_internal(one_shot);
		}
	}
	bool get_one_shot() const { return one_shot; }
	void restart() {
		VisualServer::get_singleton()->particles_restart(particles_rid);
		// A shot that ran out has had its internal processing switched off, so the restart goes
		// through set_emitting, which turns on both the emission and the watching.
		set_emitting(true);
	}

	int get_max_amount() const { return max_amount; }
	int get_amount() const { return amount; }
	float get_lifetime() const { return lifetime; }
	// Seconds that have gone by when the first particles are seen.
	void set_pre_process_time(float p_secs) { _set_and_send(preprocess, p_secs, &VisualServer::particles_set_pre_process_time); }
	float get_pre_process_time() const { return preprocess; }
	void set_explosiveness_ratio(float p_ratio) { _set_and_send(explosiveness, p_ratio, &VisualServer::particles_set_explosiveness_ratio); }
	float get_explosiveness_ratio() const { return explosiveness; }
	void set_randomness_ratio(float p_ratio) { _set_and_send(randomness, p_ratio, &VisualServer::particles_set_randomness_ratio); }
	float get_randomness_ratio() const { return randomness; }
	bool get_use_local_coordinates() const { return local_coords; }
	void set_fixed_fps(int p_fps) { _set_and_send(fixed_fps, p_fps, &VisualServer::particles_set_fixed_fps); }
	int get_fixed_fps() const { return fixed_fps; }
	void set_fractional_delta(bool p_enable) { _set_and_send(fract_delta, p_enable, &VisualServer::particles_set_fractional_delta); }
	bool get_fractional_delta() const { return fract_delta; }
	void set_speed_scale(float p_scale) { _set_and_send(speed_scale, p_scale, &VisualServer::particles_set_speed_scale); }
	float get_speed_scale() const { return speed_scale; }
	Ref<Material> get_process_material() const { return process_material; }
};
