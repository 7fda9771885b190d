// A GLSL program that keeps its sources, so that it can be built again. Building, releasing and using it need
// a current context.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace platform {

class GLProgram {
public:
    explicit GLProgram(std::string name) : name_(std::move(name)) {}
    GLProgram(const GLProgram&) = delete;

    const std::string& GetName() const { return name_; }
    void AddShader(uint32_t type, std::string source) { shaders_.push_back({type, std::move(source)}); }
    /// False, with nothing left behind, when a shader doesn't compile or they don't link.
    bool Build();
    void Release();
    bool IsBuilt() const { return program_ != 0; }
    uint32_t GetProgramObject() const { return program_; }

private:
    struct Shader {
        uint32_t type;
        std::string source;
    };
    std::string name_;
    std::vector<Shader> shaders_;
    uint32_t program_ = 0;
};

/// Makes a program current for a scope; none means the fixed pipeline.
class GLProgramUse {
public:
    explicit GLProgramUse(const GLProgram* program);
    ~GLProgramUse();
    GLProgramUse(const GLProgramUse&) = delete;

private:
    int previous_ = 0;
};

}  // namespace platform
