// How much of a light is left. Distances count from the light to the end of its range, as 0 to 1.
float get_range_attenuation(float distance, float curve) {
	return distance < 1.0 ? pow(1.0 - distance, curve) : 0.0;
}

// By the cosines of the angle to the middle of the cone and of its border.
float get_cone_attenuation(float angle, float border, float curve) {
	if (angle <= border) {
		return 0.0;
	}
	return 1.0 - pow(max(0.0001, (1.0 - angle) / (1.0 - border)), curve);
}
