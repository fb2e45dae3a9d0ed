// The two generations of the application interface, which encoders must tell apart.
#pragma once

namespace ZQV {

enum class CommandEncoding : bool {
    Classic,  ///< Objects are bound to slots. The encoder holds them and makes them resident.
    Newer,    ///< Argument tables hold addresses, and the application keeps what they name resident.
};

}  // namespace ZQV
