/*
 * Tests references that find an object's interfaces by name and share its ownership, and the count
 * of living objects per class. The clip offers two interfaces and answers null for any other name.
 */
#include "quoncore/classref.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

using namespace quoncore::classref;

struct IPicture : UnknownBase {
    static constexpr std::string_view kInterfaceName = "Test::IPicture";
    virtual int Width() const = 0;
};
struct ISound : UnknownBase {
    static constexpr std::string_view kInterfaceName = "Test::ISound";
    virtual int Rate() const = 0;
};
struct Clip : IPicture, ISound {
    void* QueryInterface(std::string_view name) override {
        // The cast has to come before the pointer turns into void*: the two bases lie at different
        // addresses, and the receiver can't adjust it any more.
        if (name == IPicture::kInterfaceName)
            return static_cast<IPicture*>(this);
        if (name == ISound::kInterfaceName)
            return static_cast<ISound*>(this);
        return nullptr;
    }
    int Width() const override { return 1920; }
    int Rate() const override { return 48000; }
};
struct IOther : UnknownBase {
    static constexpr std::string_view kInterfaceName = "Test::IOther";
};

TEST(InterfaceRef, IsFoundByNameAndSharesTheOwner) {
    InterfaceRef<IPicture> picture = std::make_shared<Clip>();
    const InterfaceRef<ISound> sound = Query<ISound>(picture);
    EXPECT_FALSE(Query<IOther>(picture));
    // The sound now holds the only share of the clip and must keep it alive.
    picture.Reset();
    EXPECT_EQ(sound->Rate(), 48000);
    // Querying an empty reference gives an empty one, while calling through it throws.
    EXPECT_FALSE(Query<ISound>(picture));
    EXPECT_THROW(picture->Width(), quoncore::config::NullPtrException);
}

struct Watched : Unknown {
    void* QueryInterface(std::string_view) override { return nullptr; }
};

TEST(ClassWatcher, CountsLivingObjects) {
    std::vector<std::shared_ptr<Watched>> objects;
    for (int i = 0; i < 100; ++i) {
        objects.push_back(std::make_shared<Watched>());
        ClassWatcher::AddObject(objects.back());
        // Every second object dies right after it was added, which leaves 50 of 100. A watcher
        // that kept its objects alive would count them all.
        if (i % 2)
            objects.pop_back();
    }
    EXPECT_EQ(ClassWatcher::CountObjects(typeid(Watched)), 50u);
    objects.clear();
    EXPECT_EQ(ClassWatcher::CountObjects(typeid(Watched)), 0u);
}

} // namespace
