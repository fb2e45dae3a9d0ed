// The entry point of the compiler back end.
#include "hardware/zqvs_reply_metadata.h"
#include "platform/compiler_service/backend.h"
#include "platform/compiler_service/core/driver_programs.h"
#include "platform/compiler_service/core/program_image.h"
#include "platform/compiler_service/image_builder.h"
#include "platform/system/digest.h"

namespace nyxel::core {
namespace {

using ZQV::metadata::cString;
using Members = std::vector<std::pair<std::string, Bytes>>;

NYQHash hashOf(std::span<const NYQData> parts) {
    sys::Sha256 digest;
    for (const NYQData& data : parts) {
        digest.update(bytesOf(data).data(), bytesOf(data).size());
    }
    return digest.finish();
}

NYQHash hashOf(const BackendRequest& request) {
    std::vector<NYQData> parts{request.key, request.function};
    parts.insert(parts.end(), request.otherFunctions.begin(), request.otherFunctions.end());
    parts.insert(parts.end(), {request.settings, request.inputs});
    return hashOf(parts);
}

std::optional<Stage> stageOf(Token program, FunctionType type) {
    if (program == Token::DynamicLibrary) {
        return Stage::Callable;
    }
    if (program == Token::Tile) {
        return Stage::Tile;
    }
    switch (type) {
        case FunctionType::Vertex: return Stage::Vertex;
        case FunctionType::Fragment: return Stage::Fragment;
        case FunctionType::Kernel: return Stage::Compute;
        case FunctionType::Visible: return Stage::Callable;
        case FunctionType::Intersection: return Stage::Intersection;
        case FunctionType::Mesh: return Stage::Mesh;
        case FunctionType::Object: return Stage::Object;
    }
    return std::nullopt;
}

class Compilation {
public:
    Compilation(const BackendRequest& request, const Key& key)
        : key_(key), hash_(hashOf(request)), settings_(request.settings) {
        if (request.function) {
            main_ = &description::functionIn(*request.function);
        } else if ((driverProgram_ = driverProgramDescription(key))) {
            main_ = &description::functionIn(*driverProgram_);
        }
        for (const NYQData& bytes : request.otherFunctions) {
            const Function& function = description::functionIn(*bytes);
            if (function.type() == FunctionType::Intersection && key.program() != Token::DynamicLibrary) {
                intersectionFunctions_.push_back(bytes);
            } else if (function.type() == FunctionType::Visible || function.type() == FunctionType::Intersection) {
                callable_.push_back(&function);
            }
        }
    }

    BackendReply run() {
        const Function* const first = main_ ? main_ : callable_.empty() ? nullptr : callable_.front();
        const std::optional<Stage> stage = first ? stageOf(key_.program(), first->type()) : std::nullopt;
        if (!stage) {
            return {NYQCompilerError::CompilationError, "There is no function to compile"};
        }
        if (const description::Failure* failure = firstFailure()) {
            return {NYQCompilerError{failure->code()}, cString(failure->message())};
        }
        const auto type = stage == Stage::Tile ? NYQFunctionType::Kernel : static_cast<NYQFunctionType>(first->type());
        return {.image = image(*first, *stage), .type = type};
    }

private:
    const description::Failure* firstFailure() const {
        std::vector<const Function*> functions{main_};
        functions.insert(functions.end(), callable_.begin(), callable_.end());
        for (const NYQData& bytes : intersectionFunctions_) {
            functions.push_back(&description::functionIn(*bytes));
        }
        const auto failing =
            std::ranges::find_if(functions, [](const Function* function) { return function && function->error(); });
        return failing == functions.end() ? nullptr : (*failing)->error();
    }

    Bytes image(const Function& first, Stage stage) {
        if (key_.program() == Token::UserIntersection) {
            return intersectionArray(first, hash_);
        }
        if (stage == Stage::Callable && main_) {
            callable_.insert(callable_.begin(), main_);
        }
        Bytes program = buildImage({first, stage, key_.settings(), hash_}, callable_);
        if (intersectionFunctions_.empty() || key_.record<ZQV::_ZQKMeshContextStateZQP>(Token::MeshState).runAnalysis) {
            return program;
        }
        Members members;
        addMember(members, first, std::move(program));
        for (const NYQData& bytes : intersectionFunctions_) {
            const Function& function = description::functionIn(*bytes);
            // The function's code is made from this hash. Hash only the function and the compiler settings, so that all
            // programs that call the function get the same code.
            addMember(members, function, intersectionArray(function, hashOf(std::array{bytes, settings_})));
        }
        return ImageBuilder::buildArray(members);
    }

    /// Does nothing if `members` already has the function, as an application can link a function twice.
    static void addMember(Members& members, const Function& function, Bytes image) {
        const std::string name = cString(function.name());
        if (!function.missing_from_reply() &&
            std::ranges::find(members, name, &Members::value_type::first) == members.end()) {
            members.emplace_back(name, std::move(image));
        }
    }

    static Bytes intersectionArray(const Function& function, NYQHash hash) {
        Members members;
        for (unsigned variant = 0; variant < function.intersection_variants(); ++variant) {
            const std::string name = cString(function.name()) + ("." + std::to_string(variant));
            sys::Sha256 digest;
            digest.update(hash.data(), hash.size());
            digest.update(name.data(), name.size());
            hash = digest.finish();
            members.emplace_back(name, buildImage({function, Stage::Intersection, {}, hash}, {}));
        }
        return ImageBuilder::buildArray(members);
    }

    const Key& key_;
    const NYQHash hash_;
    const NYQData settings_;
    std::optional<Bytes> driverProgram_;
    const Function* main_ = nullptr;
    std::vector<const Function*> callable_;
    std::vector<NYQData> intersectionFunctions_;
};

}  // namespace

extern "C" [[gnu::visibility("default")]] void NYQCompilerCoreCompile(const BackendRequest& request,
                                                                      BackendReply& reply) {
    const std::optional<Key> key = Key::read(bytesOf(request.key));
    reply =
        key ? Compilation(request, *key).run() : BackendReply{NYQCompilerError::FatalError, "Malformed program key"};
}

static_assert(std::is_same_v<decltype(NYQCompilerCoreCompile), BackendEntryPoint>);

}  // namespace nyxel::core
