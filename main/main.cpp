#include <cstdio>

int main(int p_argc, char **p_argv) {
	return 0;
}
