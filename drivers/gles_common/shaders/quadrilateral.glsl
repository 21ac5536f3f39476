// Whether a ray from `point` towards +x crosses the edge from `a` to `b`.
bool crosses_edge(vec2 point, vec2 a, vec2 b) {
	if (a.y == b.y || point.y <= min(a.y, b.y) || point.y > max(a.y, b.y) || point.x > max(a.x, b.x)) {
		return false;
	}
	return a.x == b.x || point.x <= (point.y - a.y) * (b.x - a.x) / (b.y - a.y) + a.x;
}

// The corners go round.
bool is_in_quadrilateral(vec2 point, vec2 a, vec2 b, vec2 c, vec2 d) {
	return (crosses_edge(point, a, b) != crosses_edge(point, b, c)) != (crosses_edge(point, c, d) != crosses_edge(point, d, a));
}
