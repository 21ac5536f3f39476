// What the versions of GLSL call differently, for programs of both renderers. A block is one in name only where there are none.
#if __VERSION__ >= 130
#define ATTRIBUTE in
#define VARYING out
#define BEGIN_BLOCK(name) layout(std140) uniform name {
#define MEMBER
#define END_BLOCK };
#else
#define ATTRIBUTE attribute
#define VARYING varying
#define BEGIN_BLOCK(name)
#define MEMBER uniform
#define END_BLOCK
#endif
