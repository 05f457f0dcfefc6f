// Inputs are read from their end for the settings and from their start for the pixels, so that
// random bytes give whole pictures.
#include <fstream>
#include <random>
#include <string>

int main(int argc, char** argv) {
    if (argc != 2)
        return 1;
    std::mt19937 random(1);
    for (int i = 0; i < 100; ++i) {
        std::ofstream file(std::string(argv[1]) + "/" + std::to_string(i), std::ios::binary);
        for (uint32_t size = 30 + random() % (i % 2 ? 50 : 3000); size > 0; --size)
            file.put(char(random()));
        if (!file)
            return 1;
    }
}
