// How the classic interface's render encoder binds resources: each of five stages has 35 buffer, 128 texture and 16
// sampler slots. Function tables and acceleration structures take buffer slots, and vertex attributes come from the
// first 31. Binding null clears a slot.
#pragma once

#include <nyxel/render_commands.h>

namespace nyxel {

// Gives each render stage its own named setters and passes nearly all of them on to a small set of
// protected virtual functions. The public setters keep no state and check nothing: they add the
// `Stage` value, fill in a stride of 0 where the caller gives none, and turn a single texture,
// sampler or function table into an array of one. An implementing class therefore writes the
// binding of each resource kind once for the five stages. The exception is the fragment setter
// that takes a texture and a sampler together, which is virtual itself.
class NYQIntersectionFunctionTable;
class NYQVisibleFunctionTable;

// To add a stage, give `Stage` a new value and add setters that pass it; the virtual functions can
// keep their signatures. The class stays abstract, and its implementer also has to supply the
// state and draw calls of NYQRenderCommands.
class NYQRenderBindingCommands : public NYQRenderCommands<NYQCommandEncoder> {
public:
    /// At most 32,752 bytes, which the encoder copies.
    using Bytes = std::span<const std::byte>;
    // The pointers are const, but the objects are not. The view owns nothing. It may hold null
    // pointers, one for each slot to clear, whereas an empty view names no slot at all.
    template <class Object>
    using Many = std::span<Object* const>;
    using Numbers = std::span<const uint64_t>;
    using Clamps = std::span<const float>;

    // The 0 is the attribute stride. An implementation can't tell this call from the
    // three-argument overload with a stride of 0.
    void setVertexBytes(Bytes bytes, uint64_t index) { setBytes(Stage::Vertex, bytes, 0, index); }
    // Offset and index are both uint64_t, so the compiler accepts them in the wrong order.
    // `setVertexBuffer(b, 256, 3)` binds `b` at offset 256 to slot 3; with the numbers swapped it
    // would ask for slot 256, far beyond the last one, 34.
    void setVertexBuffer(NYQBuffer* buffer, uint64_t offset, uint64_t index) {
        setBuffer(Stage::Vertex, buffer, offset, 0, index);
    }
    // Takes no buffer, so the offset is for the buffer that the slot already has. The stride goes
    // along as 0, even if the buffer was bound with another; to keep that one, pass it again
    // through the three-argument overload.
    void setVertexBufferOffset(uint64_t offset, uint64_t index) { setBufferOffset(Stage::Vertex, offset, 0, index); }
    // Buffer i and offset i belong to slot `first` + i, so both arrays need the same length. Three
    // buffers with a `first` of 2 take slots 2, 3 and 4.
    void setVertexBuffers(Many<NYQBuffer> buffers, Numbers offsets, uint64_t first) {
        setBuffers(Stage::Vertex, buffers, offsets, {}, first);
    }
    // The overloads differ in the number of arguments, and the index is last in both.
    // `setVertexBytes(data, 16, 2)` means slot 2 with a stride of 16, while `setVertexBytes(data,
    // 2)` means slot 2 with a stride of 0.
    void setVertexBytes(Bytes bytes, uint64_t attributeStride, uint64_t index) {
        setBytes(Stage::Vertex, bytes, attributeStride, index);
    }
    void setVertexBuffer(NYQBuffer* buffer, uint64_t offset, uint64_t attributeStride, uint64_t index) {
        setBuffer(Stage::Vertex, buffer, offset, attributeStride, index);
    }
    void setVertexBufferOffset(uint64_t offset, uint64_t attributeStride, uint64_t index) {
        setBufferOffset(Stage::Vertex, offset, attributeStride, index);
    }
    void setVertexBuffers(Many<NYQBuffer> buffers, Numbers offsets, Numbers attributeStrides, uint64_t first) {
        setBuffers(Stage::Vertex, buffers, offsets, attributeStrides, first);
    }
    // The array of one is the parameter itself, which is gone once the call returns, so
    // `setTextures` must read the pointer before then. A null texture still makes an array of one,
    // and that is how a request to clear the slot reaches the implementation.
    void setVertexTexture(NYQTexture* texture, uint64_t index) { setVertexTextures({&texture, 1}, index); }
    // The last texture must fit in slot 127: with a `first` of 126, two textures fit and a third
    // does not.
    void setVertexTextures(Many<NYQTexture> textures, uint64_t first) { setTextures(Stage::Vertex, textures, first); }
    void setVertexSamplerState(NYQSamplerState* sampler, uint64_t index) {
        setVertexSamplerStates({&sampler, 1}, index);
    }
    // Leaves the clamps out instead of passing default values, so it ends in a different virtual
    // function from the overload with clamps.
    void setVertexSamplerStates(Many<NYQSamplerState> samplers, uint64_t first) {
        setSamplerStates(Stage::Vertex, samplers, first);
    }
    void setVertexSamplerState(NYQSamplerState* sampler, float lodMinClamp, float lodMaxClamp, uint64_t index) {
        setSamplerStates(Stage::Vertex, {&sampler, 1}, {&lodMinClamp, 1}, {&lodMaxClamp, 1}, index);
    }
    // Entry i of each clamp array goes with sampler i, so the three arrays need the same length.
    // Minimums {0, 2} and maximums {4, 8} give the first sampler the range 0 to 4 and the second 2
    // to 8.
    void setVertexSamplerStates(Many<NYQSamplerState> samplers, Clamps lodMinClamps, Clamps lodMaxClamps,
                                uint64_t first) {
        setSamplerStates(Stage::Vertex, samplers, lodMinClamps, lodMaxClamps, first);
    }
    // The index counts buffer slots. If buffers fill slots 0 to 2, the first free index for a
    // table is 3.
    void setVertexVisibleFunctionTable(NYQVisibleFunctionTable* table, uint64_t index) {
        setVisibleFunctionTables(Stage::Vertex, {&table, 1}, index);
    }
    void setVertexVisibleFunctionTables(Many<NYQVisibleFunctionTable> tables, uint64_t first) {
        setVisibleFunctionTables(Stage::Vertex, tables, first);
    }
    void setVertexIntersectionFunctionTable(NYQIntersectionFunctionTable* table, uint64_t index) {
        setIntersectionFunctionTables(Stage::Vertex, {&table, 1}, index);
    }
    void setVertexIntersectionFunctionTables(Many<NYQIntersectionFunctionTable> tables, uint64_t first) {
        setIntersectionFunctionTables(Stage::Vertex, tables, first);
    }
    // Unlike the function tables, acceleration structures have no array form, so several of them
    // take several calls.
    void setVertexAccelerationStructure(NYQAccelerationStructure* structure, uint64_t index) {
        setAccelerationStructure(Stage::Vertex, structure, index);
    }

    // Each stage has its own slots, so a buffer that vertex and fragment functions both read must
    // be bound once for each. The setters from here on take no stride, because attributes are
    // fetched for vertex functions; they pass 0 or an empty array instead.
    void setFragmentBytes(Bytes bytes, uint64_t index) { setBytes(Stage::Fragment, bytes, 0, index); }
    void setFragmentBuffer(NYQBuffer* buffer, uint64_t offset, uint64_t index) {
        setBuffer(Stage::Fragment, buffer, offset, 0, index);
    }
    void setFragmentBufferOffset(uint64_t offset, uint64_t index) {
        setBufferOffset(Stage::Fragment, offset, 0, index);
    }
    void setFragmentBuffers(Many<NYQBuffer> buffers, Numbers offsets, uint64_t first) {
        setBuffers(Stage::Fragment, buffers, offsets, {}, first);
    }
    // A class that overrides the virtual overload with a sampler hides this one from calls through
    // its own type, unless it brings the name back with a using-declaration.
    void setFragmentTexture(NYQTexture* texture, uint64_t index) { setFragmentTextures({&texture, 1}, index); }
    void setFragmentTextures(Many<NYQTexture> textures, uint64_t first) {
        setTextures(Stage::Fragment, textures, first);
    }
    void setFragmentSamplerState(NYQSamplerState* sampler, uint64_t index) {
        setFragmentSamplerStates({&sampler, 1}, index);
    }
    void setFragmentSamplerStates(Many<NYQSamplerState> samplers, uint64_t first) {
        setSamplerStates(Stage::Fragment, samplers, first);
    }
    void setFragmentSamplerState(NYQSamplerState* sampler, float lodMinClamp, float lodMaxClamp, uint64_t index) {
        setSamplerStates(Stage::Fragment, {&sampler, 1}, {&lodMinClamp, 1}, {&lodMaxClamp, 1}, index);
    }
    void setFragmentSamplerStates(Many<NYQSamplerState> samplers, Clamps lodMinClamps, Clamps lodMaxClamps,
                                  uint64_t first) {
        setSamplerStates(Stage::Fragment, samplers, lodMinClamps, lodMaxClamps, first);
    }
    void setFragmentVisibleFunctionTable(NYQVisibleFunctionTable* table, uint64_t index) {
        setVisibleFunctionTables(Stage::Fragment, {&table, 1}, index);
    }
    void setFragmentVisibleFunctionTables(Many<NYQVisibleFunctionTable> tables, uint64_t first) {
        setVisibleFunctionTables(Stage::Fragment, tables, first);
    }
    void setFragmentIntersectionFunctionTable(NYQIntersectionFunctionTable* table, uint64_t index) {
        setIntersectionFunctionTables(Stage::Fragment, {&table, 1}, index);
    }
    void setFragmentIntersectionFunctionTables(Many<NYQIntersectionFunctionTable> tables, uint64_t first) {
        setIntersectionFunctionTables(Stage::Fragment, tables, first);
    }
    void setFragmentAccelerationStructure(NYQAccelerationStructure* structure, uint64_t index) {
        setAccelerationStructure(Stage::Fragment, structure, index);
    }

    // `Stage::Tile` is 2, so the matching bit in NYQRenderStages is 1 << 2 = 4.
    void setTileBytes(Bytes bytes, uint64_t index) { setBytes(Stage::Tile, bytes, 0, index); }
    void setTileBuffer(NYQBuffer* buffer, uint64_t offset, uint64_t index) {
        setBuffer(Stage::Tile, buffer, offset, 0, index);
    }
    void setTileBufferOffset(uint64_t offset, uint64_t index) { setBufferOffset(Stage::Tile, offset, 0, index); }
    void setTileBuffers(Many<NYQBuffer> buffers, Numbers offsets, uint64_t first) {
        setBuffers(Stage::Tile, buffers, offsets, {}, first);
    }
    void setTileTexture(NYQTexture* texture, uint64_t index) { setTileTextures({&texture, 1}, index); }
    void setTileTextures(Many<NYQTexture> textures, uint64_t first) { setTextures(Stage::Tile, textures, first); }
    void setTileSamplerState(NYQSamplerState* sampler, uint64_t index) { setTileSamplerStates({&sampler, 1}, index); }
    void setTileSamplerStates(Many<NYQSamplerState> samplers, uint64_t first) {
        setSamplerStates(Stage::Tile, samplers, first);
    }
    void setTileSamplerState(NYQSamplerState* sampler, float lodMinClamp, float lodMaxClamp, uint64_t index) {
        setSamplerStates(Stage::Tile, {&sampler, 1}, {&lodMinClamp, 1}, {&lodMaxClamp, 1}, index);
    }
    void setTileSamplerStates(Many<NYQSamplerState> samplers, Clamps lodMinClamps, Clamps lodMaxClamps,
                              uint64_t first) {
        setSamplerStates(Stage::Tile, samplers, lodMinClamps, lodMaxClamps, first);
    }
    void setTileVisibleFunctionTable(NYQVisibleFunctionTable* table, uint64_t index) {
        setVisibleFunctionTables(Stage::Tile, {&table, 1}, index);
    }
    void setTileVisibleFunctionTables(Many<NYQVisibleFunctionTable> tables, uint64_t first) {
        setVisibleFunctionTables(Stage::Tile, tables, first);
    }
    void setTileIntersectionFunctionTable(NYQIntersectionFunctionTable* table, uint64_t index) {
        setIntersectionFunctionTables(Stage::Tile, {&table, 1}, index);
    }
    void setTileIntersectionFunctionTables(Many<NYQIntersectionFunctionTable> tables, uint64_t first) {
        setIntersectionFunctionTables(Stage::Tile, tables, first);
    }
    void setTileAccelerationStructure(NYQAccelerationStructure* structure, uint64_t index) {
        setAccelerationStructure(Stage::Tile, structure, index);
    }

    // Object and mesh functions of the same draw don't share slots. Data that both read has to be
    // bound through both sets of setters, even if the index is the same.
    void setObjectBytes(Bytes bytes, uint64_t index) { setBytes(Stage::Object, bytes, 0, index); }
    void setObjectBuffer(NYQBuffer* buffer, uint64_t offset, uint64_t index) {
        setBuffer(Stage::Object, buffer, offset, 0, index);
    }
    void setObjectBufferOffset(uint64_t offset, uint64_t index) { setBufferOffset(Stage::Object, offset, 0, index); }
    void setObjectBuffers(Many<NYQBuffer> buffers, Numbers offsets, uint64_t first) {
        setBuffers(Stage::Object, buffers, offsets, {}, first);
    }
    void setObjectTexture(NYQTexture* texture, uint64_t index) { setObjectTextures({&texture, 1}, index); }
    void setObjectTextures(Many<NYQTexture> textures, uint64_t first) { setTextures(Stage::Object, textures, first); }
    void setObjectSamplerState(NYQSamplerState* sampler, uint64_t index) {
        setObjectSamplerStates({&sampler, 1}, index);
    }
    void setObjectSamplerStates(Many<NYQSamplerState> samplers, uint64_t first) {
        setSamplerStates(Stage::Object, samplers, first);
    }
    void setObjectSamplerState(NYQSamplerState* sampler, float lodMinClamp, float lodMaxClamp, uint64_t index) {
        setSamplerStates(Stage::Object, {&sampler, 1}, {&lodMinClamp, 1}, {&lodMaxClamp, 1}, index);
    }
    void setObjectSamplerStates(Many<NYQSamplerState> samplers, Clamps lodMinClamps, Clamps lodMaxClamps,
                                uint64_t first) {
        setSamplerStates(Stage::Object, samplers, lodMinClamps, lodMaxClamps, first);
    }
    void setObjectVisibleFunctionTable(NYQVisibleFunctionTable* table, uint64_t index) {
        setVisibleFunctionTables(Stage::Object, {&table, 1}, index);
    }
    void setObjectVisibleFunctionTables(Many<NYQVisibleFunctionTable> tables, uint64_t first) {
        setVisibleFunctionTables(Stage::Object, tables, first);
    }
    void setObjectIntersectionFunctionTable(NYQIntersectionFunctionTable* table, uint64_t index) {
        setIntersectionFunctionTables(Stage::Object, {&table, 1}, index);
    }
    void setObjectIntersectionFunctionTables(Many<NYQIntersectionFunctionTable> tables, uint64_t first) {
        setIntersectionFunctionTables(Stage::Object, tables, first);
    }
    void setObjectAccelerationStructure(NYQAccelerationStructure* structure, uint64_t index) {
        setAccelerationStructure(Stage::Object, structure, index);
    }

    // `Stage::Mesh` is 4, the highest value, so an array indexed by `Stage` needs five entries.
    void setMeshBytes(Bytes bytes, uint64_t index) { setBytes(Stage::Mesh, bytes, 0, index); }
    void setMeshBuffer(NYQBuffer* buffer, uint64_t offset, uint64_t index) {
        setBuffer(Stage::Mesh, buffer, offset, 0, index);
    }
    void setMeshBufferOffset(uint64_t offset, uint64_t index) { setBufferOffset(Stage::Mesh, offset, 0, index); }
    void setMeshBuffers(Many<NYQBuffer> buffers, Numbers offsets, uint64_t first) {
        setBuffers(Stage::Mesh, buffers, offsets, {}, first);
    }
    void setMeshTexture(NYQTexture* texture, uint64_t index) { setMeshTextures({&texture, 1}, index); }
    void setMeshTextures(Many<NYQTexture> textures, uint64_t first) { setTextures(Stage::Mesh, textures, first); }
    void setMeshSamplerState(NYQSamplerState* sampler, uint64_t index) { setMeshSamplerStates({&sampler, 1}, index); }
    void setMeshSamplerStates(Many<NYQSamplerState> samplers, uint64_t first) {
        setSamplerStates(Stage::Mesh, samplers, first);
    }
    void setMeshSamplerState(NYQSamplerState* sampler, float lodMinClamp, float lodMaxClamp, uint64_t index) {
        setSamplerStates(Stage::Mesh, {&sampler, 1}, {&lodMinClamp, 1}, {&lodMaxClamp, 1}, index);
    }
    void setMeshSamplerStates(Many<NYQSamplerState> samplers, Clamps lodMinClamps, Clamps lodMaxClamps,
                              uint64_t first) {
        setSamplerStates(Stage::Mesh, samplers, lodMinClamps, lodMaxClamps, first);
    }
    void setMeshVisibleFunctionTable(NYQVisibleFunctionTable* table, uint64_t index) {
        setVisibleFunctionTables(Stage::Mesh, {&table, 1}, index);
    }
    void setMeshVisibleFunctionTables(Many<NYQVisibleFunctionTable> tables, uint64_t first) {
        setVisibleFunctionTables(Stage::Mesh, tables, first);
    }
    void setMeshIntersectionFunctionTable(NYQIntersectionFunctionTable* table, uint64_t index) {
        setIntersectionFunctionTables(Stage::Mesh, {&table, 1}, index);
    }
    void setMeshIntersectionFunctionTables(Many<NYQIntersectionFunctionTable> tables, uint64_t first) {
        setIntersectionFunctionTables(Stage::Mesh, tables, first);
    }
    void setMeshAccelerationStructure(NYQAccelerationStructure* structure, uint64_t index) {
        setAccelerationStructure(Stage::Mesh, structure, index);
    }

    /// Not for applications, but for the Nyxel framework.
    virtual void setFragmentTexture(NYQTexture* texture, uint64_t textureIndex, NYQSamplerState* sampler,
                                    uint64_t samplerIndex) = 0;

protected:
    /// Each value is the number of the stage's bit in NYQRenderStages.
    enum class Stage : uint32_t { Vertex, Fragment, Tile, Object, Mesh };

    // `bytes` is a view of the caller's memory, which the caller may reuse as soon as the setter
    // returns, so the copy must be made before that.
    virtual void setBytes(Stage stage, Bytes bytes, uint64_t attributeStride, uint64_t index) = 0;
    virtual void setBuffer(Stage stage, NYQBuffer* buffer, uint64_t offset, uint64_t attributeStride,
                           uint64_t index) = 0;
    // Without a buffer argument, the implementation has to know from earlier calls what the
    // stage's slot holds.
    virtual void setBufferOffset(Stage stage, uint64_t offset, uint64_t attributeStride, uint64_t index) = 0;
    /// An empty `attributeStrides` stands for strides of 0.
    virtual void setBuffers(Stage stage, Many<NYQBuffer> buffers, Numbers offsets, Numbers attributeStrides,
                            uint64_t first) = 0;
    virtual void setTextures(Stage stage, Many<NYQTexture> textures, uint64_t first) = 0;
    // Being separate from the overload with clamps, this one needs no special value for "no
    // clamps". Both are pure, so an implementation must supply the two.
    virtual void setSamplerStates(Stage stage, Many<NYQSamplerState> samplers, uint64_t first) = 0;
    // The single-sampler setters pass views of their own parameters, so copy the values and don't
    // keep the views.
    virtual void setSamplerStates(Stage stage, Many<NYQSamplerState> samplers, Clamps lodMinClamps, Clamps lodMaxClamps,
                                  uint64_t first) = 0;
    // Both kinds of table compete with buffers and acceleration structures for the same 35 indices
    // of a stage, although each kind arrives through its own function.
    virtual void setVisibleFunctionTables(Stage stage, Many<NYQVisibleFunctionTable> tables, uint64_t first) = 0;
    virtual void setIntersectionFunctionTables(Stage stage, Many<NYQIntersectionFunctionTable> tables,
                                               uint64_t first) = 0;
    // Null arrives here as the argument itself, not as an element of an array.
    virtual void setAccelerationStructure(Stage stage, NYQAccelerationStructure* structure, uint64_t index) = 0;
};

}  // namespace nyxel
