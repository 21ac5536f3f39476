// What an environment shows behind everything, and what shiny surfaces reflect of it. Concrete skies say where the picture comes from.
#pragma once

#include "core/object/resource.h"

class Sky : public Resource {
	OBJECT_CLASS(Sky, Resource);

public:
	// How many pixels wide the reflections are.
	enum RadianceSize : int {
		RADIANCE_SIZE_32,
		RADIANCE_SIZE_64,
		RADIANCE_SIZE_128,
		RADIANCE_SIZE_256,
		RADIANCE_SIZE_512,
		RADIANCE_SIZE_1024,
		RADIANCE_SIZE_2048,
		RADIANCE_SIZE_MAX,
	};

private:
	RadianceSize radiance_size = RADIANCE_SIZE_128;

protected:
	static void _bind_methods();

	int _get_radiance_pixels() const { return 32 << radiance_size; }
	// Hands the picture and the size to the rendering server.
	virtual void _apply_radiance() = 0;

public:
	void set_radiance_size(RadianceSize p_size);
	RadianceSize get_radiance_size() const { return radiance_size; }
};
