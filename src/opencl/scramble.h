#pragma once

#include <string>
#include <string_view>

namespace pixora {

// Turns the text of a kernel file into the form that ships, and that back into the text. It keeps casual
// readers out and is no protection.
inline void Scramble(std::string& text) {
    constexpr std::string_view kKey = "\x9d\xc3\xa7\xf1\x86\xdb\xb4\xe9\x92\xce\xab";
    for (size_t i = 0; i < text.size(); ++i) text[i] ^= kKey[i % kKey.size()];
}

}  // namespace pixora
