// Choices at random: most of them make an image, and change something on the way.
#include <SeedFiles.h>

#include <random>

int main(int argc, char** argv) {
    if (argc != 2)
        return 2;
    SeedFiles seeds(argv[1]);
    std::minstd_rand random(1);
    for (int seed = 0; seed < 200; ++seed) {
        std::string choices(60 + 2 * size_t(seed), 0);
        for (char& choice : choices)
            choice = char(random() >> 8);
        seeds.Add(choices);
    }
}
