#include "platform/gl/GLProgram.h"

#include "platform/gl/OpenGL.h"

namespace platform {

bool GLProgram::Build() {
    Release();
    program_ = glCreateProgram();
    for (const Shader& shader : shaders_) {
        const GLuint object = glCreateShader(shader.type);
        const char* source = shader.source.c_str();
        glShaderSource(object, 1, &source, nullptr);
        glCompileShader(object);
        glAttachShader(program_, object);
        glDeleteShader(object);  // goes with the program
    }
    glLinkProgram(program_);  // fails, too, when a shader didn't compile
    GLint isLinked = 0;
    glGetProgramiv(program_, GL_LINK_STATUS, &isLinked);
    if (!isLinked) Release();
    return IsBuilt();
}

void GLProgram::Release() {
    if (program_) glDeleteProgram(program_);
    program_ = 0;
}

GLProgramUse::GLProgramUse(const GLProgram* program) {
    glGetIntegerv(GL_CURRENT_PROGRAM, &previous_);
    glUseProgram(program ? program->GetProgramObject() : 0);
}

GLProgramUse::~GLProgramUse() {
    glUseProgram(GLuint(previous_));
}

}  // namespace platform
