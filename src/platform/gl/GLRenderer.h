// Draws layers with OpenGL. YCbCr frames are uploaded as they are; a shader applies their matrix and range.
#pragma once

#include "platform/codecs/Scaler.h"
#include "platform/gl/GLProgram.h"
#include "platform/gl/Layer.h"

#include <list>
#include <string_view>

namespace platform {

class GLContext;

/// Dies with its context, which takes the textures along. Everything is called under the context's lock.
class GLRenderer {
public:
    explicit GLRenderer(GLContext& context);
    ~GLRenderer();

    /// Sets up the whole drawable, in points from the top left. False when there is none.
    bool BeginFrame();
    void Clear();  // to black
    /// False when the layer has no picture.
    bool Draw(const Layer& layer);
    /// Lets go of the pictures that the frame didn't show. The caller swaps.
    void EndFrame();

    /// Builds the program and keeps it.
    GLProgram& AddProgram(std::unique_ptr<GLProgram> program);
    GLProgram* FindProgram(std::string_view name) const;

private:
    struct Upload;
    Upload& FindUpload(const Layer& layer);
    void UploadFrame(Upload& upload, VideoFrame frame);
    void UploadImage(Upload& upload, const Image& image);
    const GLProgram& GetColorProgram(const VideoFrame& frame);
    void SetClip(const std::optional<Rect>& clip);

    GLContext& context_;
    std::list<Upload> uploads_;
    std::vector<std::unique_ptr<GLProgram>> programs_;
    std::vector<uint8_t> chromaPairs_;
    Scaler scaler_;  // for the formats and sizes that no texture takes
};

}  // namespace platform
