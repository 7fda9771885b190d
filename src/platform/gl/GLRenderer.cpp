#include "platform/gl/GLRenderer.h"

#include "platform/gl/GLContext.h"

#include <array>
#include <cmath>
#include <span>
#include <utility>

namespace platform {
namespace {

/// Every frame becomes two textures, one for luma and one for both chroma components: to software GL, each
/// texture that a shader reads costs more than all its arithmetic.
struct FrameLayout {
    PixelFormat format;
    int planeCount;
    int columnShift, rowShift;  // of chroma
};

constexpr FrameLayout kLayouts[] = {
    {PixelFormat::YUV420P, 3, 1, 1}, {PixelFormat::YUV422P, 3, 1, 0}, {PixelFormat::YUV444P, 3, 0, 0},
    {PixelFormat::NV12, 2, 1, 1},    {PixelFormat::UYVY, 1, 1, 0},
};

const FrameLayout* FindLayout(PixelFormat format) {
    const auto* layout = std::ranges::find(kLayouts, format, &FrameLayout::format);
    return layout == std::end(kLayouts) ? nullptr : layout;
}

int Subsampled(int size, int shift) {
    return (size + shift) >> shift;
}

bool FitsTextures(const VideoFrame& frame) {
    const FrameLayout* layout = FindLayout(frame.format);
    return layout && std::all_of(frame.rowBytes, frame.rowBytes + layout->planeCount,
                                 [](int rowBytes) { return rowBytes > 0 && rowBytes % 4 == 0; });
}

void InterleaveChroma(const VideoFrame& frame, int width, int rows, std::vector<uint8_t>& pairs) {
    pairs.resize(2 * size_t(width) * size_t(rows));
    for (ptrdiff_t row = 0; row < rows; ++row) {
        const uint8_t* cb = frame.planes[1] + row * frame.rowBytes[1];
        const uint8_t* cr = frame.planes[2] + row * frame.rowBytes[2];
        uint8_t* out = pairs.data() + row * 2 * width;
        for (int x = 0; x < width; ++x) out[2 * x] = cb[x], out[2 * x + 1] = cr[x];
    }
}

/// The weights of red and blue in luma, ITU-T H.273 table 4.
std::pair<float, float> GetLumaWeights(const VideoFrame& frame) {
    switch (frame.GetMatrix()) {
        case 1:
            return {0.2126f, 0.0722f};
        case 4:
            return {0.30f, 0.11f};
        case 7:
            return {0.212f, 0.087f};
        case 9:
        case 10:
            return {0.2627f, 0.0593f};
        default:
            return {0.299f, 0.114f};
    }
}

void SetColorUniforms(GLuint program, const VideoFrame& frame) {
    const auto [kr, kb] = GetLumaWeights(frame);
    const float kg = 1 - kr - kb;
    const bool isFull = frame.color.fullRange;
    const float y = isFull ? 1 : 255.f / 219, c = isFull ? 2 : 2 * 255.f / 224;
    const float columns[3][3] = {
        {y, y, y}, {0, -c * kb * (1 - kb) / kg, c * (1 - kb)}, {c * (1 - kr), -c * kr * (1 - kr) / kg, 0}};
    glUniformMatrix3fv(glGetUniformLocation(program, "toRGB"), 1, GL_FALSE, columns[0]);
    glUniform3f(glGetUniformLocation(program, "black"), isFull ? 0 : 16.f / 255, 128.f / 255, 128.f / 255);

    // Chroma samples stand under every other luma sample of a row, and midway between two rows.
    const FrameLayout& chroma = *FindLayout(frame.format);
    const float width = float(Subsampled(frame.width, chroma.columnShift) << chroma.columnShift);
    const float height = float(Subsampled(frame.height, chroma.rowShift) << chroma.rowShift);
    glUniform4f(glGetUniformLocation(program, "siting"), float(frame.width) / width,
                float(frame.height) / height, 0.5f * float(chroma.columnShift) / width, 0);
}

constexpr const char* kVertexShader = R"(
    uniform vec4 siting;
    varying vec2 luma, chroma;
    void main() {
        luma = gl_MultiTexCoord0.st;
        chroma = luma * siting.xy + siting.zw;
        gl_FrontColor = gl_Color;
        gl_Position = ftransform();
    })";

std::string MakeFragmentShader(const std::string& sample) {
    return R"(
    uniform sampler2D t0, t1;
    uniform mat3 toRGB;
    uniform vec3 black;
    varying vec2 luma, chroma;
    void main() {
        vec3 rgb = clamp(toRGB * (vec3()" +
           sample + R"() - black), 0.0, 1.0);
        gl_FragColor = vec4(rgb, 1.0) * gl_Color;
    })";
}

class Texture {
public:
    /// Keeps the texels in their own format, unless it is told another.
    void Fill(GLenum format, int width, int height, const uint8_t* pixels, int rowLength,
              GLint internalFormat = 0) {
        if (!internalFormat) internalFormat = GLint(format);
        if (!name_) glGenTextures(1, &name_);
        glBindTexture(GL_TEXTURE_2D, name_);
        glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
        glPixelStorei(GL_UNPACK_ROW_LENGTH, rowLength);
        const std::array shape = {internalFormat, width, height};
        if (std::exchange(shape_, shape) == shape)
            return glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, width, height, format, GL_UNSIGNED_BYTE, pixels);
        for (GLenum filter : {GL_TEXTURE_MIN_FILTER, GL_TEXTURE_MAG_FILTER})
            glTexParameteri(GL_TEXTURE_2D, filter, GL_LINEAR);
        for (GLenum wrap : {GL_TEXTURE_WRAP_S, GL_TEXTURE_WRAP_T})
            glTexParameteri(GL_TEXTURE_2D, wrap, GL_CLAMP_TO_EDGE);
        glTexImage2D(GL_TEXTURE_2D, 0, internalFormat, width, height, 0, format, GL_UNSIGNED_BYTE, pixels);
    }
    void Bind(size_t unit) const {
        glActiveTexture(GLenum(GL_TEXTURE0 + unit));
        glBindTexture(GL_TEXTURE_2D, name_);
    }
    void Delete() { glDeleteTextures(1, &name_); }

private:
    GLuint name_ = 0;
    std::array<int, 3> shape_ = {};
};

/// `extent` is the texture coordinate of the picture's lower right corner.
void DrawStrip(const Layer& layer, Size extent) {
    struct Column {
        double position, opacity;
    };
    const EdgeFade& fade = layer.edgeFade;
    const Column plain[] = {{0, 1}, {1, 1}};
    const Column faded[] = {{fade.leftInset, 0},
                            {fade.leftInset + fade.leftRamp, 1},
                            {1 - fade.rightInset - fade.rightRamp, 1},
                            {1 - fade.rightInset, 0}};
    glBegin(GL_TRIANGLE_STRIP);
    for (const Column& column : fade.IsActive() ? std::span<const Column>(faded) : plain) {
        const double alpha = layer.opacity * column.opacity;
        glColor4d(alpha, alpha, alpha, alpha);
        for (double row : {0, 1}) {
            Point source = {column.position, row};
            for (int turn = 0; turn < (layer.quarterTurns & 3); ++turn) source = {source.y, 1 - source.x};
            glTexCoord2d(source.x * extent.width, source.y * extent.height);
            glVertex2d(layer.target.x + column.position * layer.target.width,
                       layer.target.y + row * layer.target.height);
        }
    }
    glEnd();
}

void DrawWithoutProgram(const Layer& layer, GLenum target, Size extent) {
    glEnable(target);
    DrawStrip(layer, extent);
    glDisable(target);
}

bool ShowsSamePixels(const Layer& a, const Layer& b) {
    const auto key = [](const VideoFrame& frame) {
        return std::tie(frame.planes[0], frame.rowBytes[0], frame.width, frame.height, frame.color);
    };
    return a.revision == b.revision && a.image == b.image && key(a.frame) == key(b.frame);
}

}  // namespace

struct GLRenderer::Upload {
    std::optional<Layer> source;  // held, so that no other picture gets its address; none: spare textures
    VideoFrame frame;             // as the textures hold it
    std::array<Texture, 2> textures;
    bool isVideo = false;
    int idleFrames = 0;  // since it was drawn
};

GLRenderer::GLRenderer(GLContext& context) : context_(context) {}
GLRenderer::~GLRenderer() = default;

bool GLRenderer::BeginFrame() {
    const Size size = context_.GetDrawableSize();
    if (size.IsEmpty()) return false;
    const double density = context_.GetDensity();
    glViewport(0, 0, GLsizei(std::lround(size.width * density)), GLsizei(std::lround(size.height * density)));
    glMatrixMode(GL_PROJECTION);
    glLoadIdentity();
    glOrtho(0, size.width, size.height, 0, -1, 1);
    glMatrixMode(GL_MODELVIEW);
    glLoadIdentity();
    glBlendFunc(GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
    return true;
}

void GLRenderer::Clear() {
    SetClip(std::nullopt);
    glClearColor(0, 0, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
}

bool GLRenderer::Draw(const Layer& layer) {
    SetClip(layer.clip);
    const bool isOpaque = layer.frame || (layer.image && !layer.image.HasAlpha());
    (isOpaque && layer.opacity >= 1 && !layer.edgeFade.IsActive() ? glDisable : glEnable)(GL_BLEND);

    if (layer.frame) {
        const Upload& upload = FindUpload(layer);
        if (!upload.frame) return false;
        const GLProgram& program = GetColorProgram(upload.frame);
        const GLProgramUse use(&program);
        SetColorUniforms(program.GetProgramObject(), upload.frame);
        for (size_t unit : {1, 0}) upload.textures[unit].Bind(unit);
        DrawStrip(layer, {1, 1});
    } else if (layer.image) {
        FindUpload(layer).textures[0].Bind(0);
        DrawWithoutProgram(layer, GL_TEXTURE_2D, {1, 1});
    } else if (const ExternalTexture& texture = layer.texture; texture.name) {
        glBindTexture(texture.target, texture.name);
        const bool countsTexels = texture.target == GL_TEXTURE_RECTANGLE;
        DrawWithoutProgram(layer, texture.target,
                           countsTexels ? Size{double(texture.width), double(texture.height)} : Size{1, 1});
    } else {
        return false;
    }
    return true;
}

void GLRenderer::EndFrame() {
    uploads_.remove_if([](Upload& upload) {
        if (upload.idleFrames++ == 0) return false;
        // The next picture of a video fits the textures of the one before, and new ones cost the time of
        // several frames. So they stay spare while a changing overlay has the same picture drawn again.
        constexpr int kMaxSpareFrames = 8;
        upload.frame = {};
        upload.source.reset();
        if (upload.idleFrames <= kMaxSpareFrames) return false;
        for (Texture& texture : upload.textures) texture.Delete();
        return true;
    });
}

GLProgram& GLRenderer::AddProgram(std::unique_ptr<GLProgram> program) {
    program->Build();
    return *programs_.emplace_back(std::move(program));
}

GLProgram* GLRenderer::FindProgram(std::string_view name) const {
    const auto found = std::ranges::find(programs_, name, &GLProgram::GetName);
    return found == programs_.end() ? nullptr : found->get();
}

GLRenderer::Upload& GLRenderer::FindUpload(const Layer& layer) {
    auto upload = std::ranges::find_if(
        uploads_, [&](const Upload& old) { return old.source && ShowsSamePixels(*old.source, layer); });
    if (upload == uploads_.end()) {
        const bool isVideo = bool(layer.frame);
        upload = std::ranges::find_if(
            uploads_, [&](const Upload& old) { return !old.source && old.isVideo == isVideo; });
        if (upload == uploads_.end()) upload = uploads_.emplace(upload);
        upload->source = layer;
        upload->isVideo = isVideo;
        if (isVideo)
            UploadFrame(*upload, layer.frame);
        else
            UploadImage(*upload, layer.image);
    }
    upload->idleFrames = 0;
    return *upload;
}

void GLRenderer::UploadFrame(Upload& upload, VideoFrame frame) {
    const int limit = context_.GetMaxTextureSize();
    if (!FitsTextures(frame) || frame.width > limit || frame.height > limit) {
        // Unnamed formats are mostly deeper kinds of 4:2:0; RGB keeps its full chroma.
        const PixelFormat format =
            frame.format == PixelFormat::Other ? PixelFormat::YUV420P : PixelFormat::YUV444P;
        frame = scaler_.Convert(frame, format, std::min(frame.width, limit), std::min(frame.height, limit));
    }
    upload.frame = frame;
    if (!frame) return;
    const FrameLayout& layout = *FindLayout(frame.format);
    const int width = Subsampled(frame.width, layout.columnShift),
              rows = Subsampled(frame.height, layout.rowShift);
    auto& [luma, chroma] = upload.textures;
    if (layout.planeCount == 1) {
        // Read twice, so that luma and chroma are each filtered at their own resolution.
        luma.Fill(GL_LUMINANCE_ALPHA, frame.width, frame.height, frame.planes[0], frame.rowBytes[0] / 2);
        return chroma.Fill(GL_RGBA, width, rows, frame.planes[0], frame.rowBytes[0] / 4);
    }
    luma.Fill(GL_LUMINANCE, frame.width, frame.height, frame.planes[0], frame.rowBytes[0]);
    if (layout.planeCount == 2)
        return chroma.Fill(GL_LUMINANCE_ALPHA, width, rows, frame.planes[1], frame.rowBytes[1] / 2);
    InterleaveChroma(frame, width, rows, chromaPairs_);
    chroma.Fill(GL_LUMINANCE_ALPHA, width, rows, chromaPairs_.data(), width);
}

void GLRenderer::UploadImage(Upload& upload, const Image& image) {
    const int limit = context_.GetMaxTextureSize();
    const int width = std::min(image.GetWidth(), limit), height = std::min(image.GetHeight(), limit);
    const Image fitted =
        width == image.GetWidth() && height == image.GetHeight() ? image : image.Scaled(width, height);
    upload.textures[0].Fill(GL_BGRA, width, height, fitted.GetRow(0), fitted.GetRowBytes() / 4,
                            fitted.HasAlpha() ? GL_RGBA : GL_RGB);
}

const GLProgram& GLRenderer::GetColorProgram(const VideoFrame& frame) {
    const char* sample = frame.format == PixelFormat::UYVY
                             ? "texture2D(t0, luma).a, texture2D(t1, chroma).rb"
                             : "texture2D(t0, luma).r, texture2D(t1, chroma).ra";
    if (const GLProgram* known = FindProgram(sample)) return *known;
    auto made = std::make_unique<GLProgram>(sample);
    made->AddShader(GL_VERTEX_SHADER, kVertexShader);
    made->AddShader(GL_FRAGMENT_SHADER, MakeFragmentShader(sample));
    const GLProgram& program = AddProgram(std::move(made));
    const GLProgramUse use(&program);
    glUniform1i(glGetUniformLocation(program.GetProgramObject(), "t1"), 1);
    return program;
}

void GLRenderer::SetClip(const std::optional<Rect>& clip) {
    if (!clip) return glDisable(GL_SCISSOR_TEST);
    const auto pixels = [&](double points) { return GLint(std::lround(points * context_.GetDensity())); };
    glEnable(GL_SCISSOR_TEST);
    glScissor(pixels(clip->x), pixels(context_.GetDrawableSize().height - clip->GetBottom()),
              std::max(0, pixels(clip->width)), std::max(0, pixels(clip->height)));
}

}  // namespace platform
