// The reflection data of the compiler service: what a function takes as arguments.
#pragma once

#include "platform/compiler_service/function_description_generated.h"

#include <nyxel/pipeline_reflection.h>

#include <optional>

namespace nyxel {

struct NYQFunctionReflectionInternal {
    using ArgumentType = description::ArgumentKind;

    struct Member {
        uint32_t id;
        ArgumentType type;
    };
    struct Argument {
        ArgumentType type;
        uint32_t index;
        bool written = false;
        /// Set only if the argument is an argument buffer.
        std::optional<std::vector<Member>> members{};
    };

    /// Null if `options` doesn't ask for reflection.
    static NYQData newData(const NYQFunction& function, NYQPipelineOptions options);
    /// Parses data from newData().
    explicit NYQFunctionReflectionInternal(const NYQData& data);

    NYQPipelineOptions options = 0;  ///< The reflection options that newData() was given.
    std::string name;
    std::vector<Argument> arguments;
};

/// Null unless `data`, which comes from newData(), describes the function that `descriptor` names.
Ref<NYQFunctionReflection> newFunctionReflectionWithFunctionDescriptor(const NYQFunctionDescriptor& descriptor,
                                                                       const NYQData& data);

}  // namespace nyxel
