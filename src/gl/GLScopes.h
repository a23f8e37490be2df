#pragma once

#include <glm/mat4x4.hpp>

namespace osmara {

// Each of these undoes at its end what it did at its beginning, on every way out.

class PushedMatrix {   // the current matrix: normally the model-view matrix
public:
    PushedMatrix();
    ~PushedMatrix();
    PushedMatrix(const PushedMatrix&) = delete;
    PushedMatrix& operator=(const PushedMatrix&) = delete;
};

// The stack holds 16 entries, and a push beyond them silently does nothing: use this where drawing does not nest.
class PushedAttributes {
public:
    explicit PushedAttributes(unsigned mask);
    ~PushedAttributes();
    PushedAttributes(const PushedAttributes&) = delete;
    PushedAttributes& operator=(const PushedAttributes&) = delete;
};

class PushedClientAttributes {
public:
    explicit PushedClientAttributes(unsigned mask);
    ~PushedClientAttributes();
    PushedClientAttributes(const PushedClientAttributes&) = delete;
    PushedClientAttributes& operator=(const PushedClientAttributes&) = delete;
};

// 2D texturing of the fixed pipeline: on from the first of these to the end of the last.
class Texturing2D {
public:
    Texturing2D();
    ~Texturing2D();
    Texturing2D(const Texturing2D&) = delete;
    Texturing2D& operator=(const Texturing2D&) = delete;
};

// Confines drawing to a rectangle, inside the ones that are in force already. A scope begins once; further calls do
// nothing. Scopes end in the reverse order of their beginning.
class GLAttribScope {
public:
    GLAttribScope() = default;
    ~GLAttribScope();
    GLAttribScope(const GLAttribScope&) = delete;
    GLAttribScope& operator=(const GLAttribScope&) = delete;

    // (0, 0) to (width, height) in the coordinates that the current matrices give; needs a stencil buffer, and the
    // fixed pipeline bound at both ends.
    void BeginStencilClip(double width, double height);
    // In window pixels, y from the bottom.
    void BeginScissorRect(int x, int y, int width, int height);

private:
    struct StencilState {
        int function, reference, valueMask, writeMask, onFail, onDepthFail, onPass;
        unsigned char enabled;
        void Read();
        void Restore() const;
    };
    void AddToArea(unsigned operation) const;
    void NarrowScissor(int x, int y, int width, int height);
    void ScissorToClip();

    enum { Nothing, Stencil, Scissor } begun = Nothing;

    // The stencil buffer holds for each pixel how many of the clips in force it lies in.
    GLAttribScope* previous = nullptr;   // the stencil clip that was in force before
    int framebuffer = 0, level = 0;
    double clipWidth = 0, clipHeight = 0;
    glm::dmat4 projection, modelView;   // at the beginning: what is drawn may leave others
    StencilState outerStencil;

    unsigned char wasScissoring = 0;
    int outerScissor[4] = {};
};

}
