// scramble IN OUT: writes a kernel file in the form that ships. The build calls it.
#include "opencl/scramble.h"

#include <fstream>
#include <iterator>

int main(int argc, char** argv) {
    if (argc != 3) return 2;
    std::ifstream in(argv[1], std::ios::binary);
    std::string text(std::istreambuf_iterator<char>(in), {});
    pixora::Scramble(text);
    return in && std::ofstream(argv[2], std::ios::binary) << text << std::flush ? 0 : 1;
}
