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
        /// The members of an argument buffer.
        std::optional<std::vector<Member>> members{};
    };

    /// The data that the reflection options ask for. Null if they ask for none.
    static NYQData newData(const NYQFunction& function, NYQPipelineOptions options);
    /// Parses data from newData().
    explicit NYQFunctionReflectionInternal(const NYQData& data);

    NYQPipelineOptions options = 0;  ///< The reflection options for which there is data.
    std::string name;
    std::vector<Argument> arguments;
};

/// Empty unless the data describes the function that the descriptor names.
Ref<NYQFunctionReflection> newFunctionReflectionWithFunctionDescriptor(const NYQFunctionDescriptor& descriptor,
                                                                       const NYQData& data);

}  // namespace nyxel
