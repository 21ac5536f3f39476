/*
 * Sets a CPUParticles2D of 10,000 particles, drawn for 60 headless frames, against a bare loop
 * that applies the same forces and fills a float buffer. Both sides take their strengths from the
 * constants below, so a change there reaches the two alike. The node is run for two seconds before
 * the clock starts.
 */
#include "benchmarks/benchmark.h"
#include "benchmarks/scene/headless_scene.h"
#include "scene/2d/particles/cpu_particles_2d.h"
#include "scene/viewport/viewport.h"

#include <cmath>

namespace {

constexpr int COUNT = 10000;
constexpr float DELTA = 1 / 60.0f;

constexpr float GRAVITY = 98, SPEED = 50, LINEAR = 5, RADIAL = 3, TANGENTIAL = 2, DAMPING = 1, SPIN = 90;

// The same forces and the same floats for the renderer, with nothing that one could set.
class PlainParticles {
	struct Particle {
		float x = 0, y = 0, speed_x = 0, speed_y = 0, age = 0, rotation = 0;
		uint32_t seed = 0;
	};

	// A Particle cannot be made from an int, so the braces mean COUNT particles and not a list of
	// one.
	std::vector<Particle> particles{ COUNT };
	std::vector<float> instances = std::vector<float>(size_t(COUNT) * 13);

	static float _draw(uint32_t &r_seed) {
		// Multiplied in 64 bits, as the product outgrows 32. A seed of 0 would stay 0 for ever,
		// hence the `i + 1` below. From 1 the next seed is 16807, and the result 16807 / 65535,
		// about 0.26; results run from 0 to 1, both included.
		r_seed = uint32_t(uint64_t(r_seed) * 16807 % 2147483647);
		return float(r_seed & 0xffff) / 65535;
	}

public:
	PlainParticles() {
		for (int i = 0; i < COUNT; ++i) {
			Particle &particle = particles[i];
			particle.seed = i + 1;
			// Ages are spread over the second of life, so particles start again a few at a time
			// and not all in one frame.
			particle.age = float(i) / COUNT;
			particle.speed_x = SPEED * std::cos(float(i));
			particle.speed_y = SPEED * std::sin(float(i));
		}
	}

	void step() {
		float *instance = instances.data();
		for (Particle &particle : particles) {
			particle.age += DELTA;
			if (particle.age > 1) {
				particle.age = 0;
				particle.x = particle.y = 0;
			}
			// A copy that is never written back: each step draws the same five numbers for a
			// particle, so its share of each force stays the same. The order of the draws is
			// therefore part of the result.
			uint32_t seed = particle.seed;
			const float speed = std::hypot(particle.speed_x, particle.speed_y) + 1e-9f;
			// The tiny addend keeps the divisions below finite, since a particle that has just
			// started is at distance 0.
			const float distance = std::hypot(particle.x, particle.y) + 1e-9f;
			// Divided by the length here, so that multiplying by the whole vector below gives its
			// direction times the force.
			const float linear = LINEAR * _draw(seed) / speed, radial = RADIAL * _draw(seed) / distance;
			const float tangential = TANGENTIAL * _draw(seed) / distance;
			particle.speed_x += (particle.speed_x * linear + particle.x * radial - particle.y * tangential) * DELTA;
			particle.speed_y += (GRAVITY + particle.speed_y * linear + particle.y * radial + particle.x * tangential) * DELTA;
			// Takes a fixed amount off the speed, not a share of it: at speed 50 and a draw of 1
			// the factor is 1 - 1 / 60 / 50, which removes 1/60.
			const float damped = 1 - DAMPING * _draw(seed) * DELTA / speed;
			particle.speed_x *= damped;
			particle.speed_y *= damped;
			// Worked out from the age, not summed up. The last factor turns degrees into radians:
			// age 0.5 and a draw of 1 give 45 degrees, about 0.785.
			particle.rotation = particle.age * SPIN * _draw(seed) * 0.01745f;
			particle.x += particle.speed_x * DELTA;
			particle.y += particle.speed_y * DELTA;
			const float c = std::cos(particle.rotation), s = std::sin(particle.rotation);
			const uint32_t white = 0xffffffff;
			const float written[] = { c, -s, 0, particle.x, s, c, 0, particle.y, 0, 0, particle.age, 0, 0 };
			memcpy(instance, written, sizeof(written));
			// The colour is four bytes in the ninth float. It is copied as bytes because this
			// pattern is no number when read as a float.
			memcpy(instance + 8, &white, sizeof(white));
			instance += 13;
		}
		keep(instances[5]);
	}
};

void measure_particles(SceneTree *p_tree) {
	CPUParticles2D *particles = memnew(CPUParticles2D);
	particles->set_amount(COUNT);
	particles->set_gravity(Vector2(0, GRAVITY));
	const std::pair<CPUParticles2D::Parameter, float> params[] = { { CPUParticles2D::PARAM_INITIAL_LINEAR_VELOCITY, SPEED },
		{ CPUParticles2D::PARAM_LINEAR_ACCEL, LINEAR }, { CPUParticles2D::PARAM_RADIAL_ACCEL, RADIAL },
		{ CPUParticles2D::PARAM_TANGENTIAL_ACCEL, TANGENTIAL }, { CPUParticles2D::PARAM_DAMPING, DAMPING },
		{ CPUParticles2D::PARAM_ANGULAR_VELOCITY, SPIN } };
	for (const auto &[param, value] : params) {
		particles->set_param(param, value);
		// Full randomness, to match `_draw`, which scales each force by something from 0 to 1.
		particles->set_param_randomness(param, 1);
	}
	p_tree->get_root()->add_child(particles);
	const auto draw_frames = [&] {
		for (int i = 0; i < 60; ++i) {
			p_tree->idle(DELTA);
			VisualServer::get_singleton()->draw();
		}
	};
	// All are alive by then.
	draw_frames();
	draw_frames();
	PlainParticles plain;
	compare("60 frames of 10,000 particles, to a plain loop", 0, draw_frames, [&] {
		for (int i = 0; i < 60; ++i) {
			plain.step();
		}
	});
}

} // namespace

BENCHMARK(particles) { in_headless_scene(measure_particles); }
