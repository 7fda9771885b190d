// OpenGL with the functions of version 2, which the dispatch library exports for every driver.
#pragma once

#define GL_GLEXT_PROTOTYPES
#include <GL/gl.h>
