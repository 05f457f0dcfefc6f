/*
 * Wraps a SizeRange in the objects that a codec asks for size limits. MakeCaps puts a copy of the
 * range into Caps, and each question for input or output caps makes a new IOCaps with its own
 * copy, so none of them refers back to the component.
 */
#include "Caps.h"

namespace AMFRuntime {
namespace {

class IOCaps final : public Object<AMFIOCaps> {
public:
    explicit IOCaps(const SizeRange& range) : mRange(range) {}

    void GetWidthRange(int32_t* minimum, int32_t* maximum) override {
        *minimum = mRange.least.width;
        *maximum = mRange.largest.width;
    }
    void GetHeightRange(int32_t* minimum, int32_t* maximum) override {
        *minimum = mRange.least.height;
        *maximum = mRange.largest.height;
    }

private:
    SizeRange mRange;
};

class Caps final : public Object<AMFCaps> {
public:
    explicit Caps(const SizeRange& range) : mRange(range) {}

    AMFResult GetInputCaps(AMFIOCaps** caps) override {
        return HandOut(Make<IOCaps>(mRange), caps);
    }
    AMFResult GetOutputCaps(AMFIOCaps** caps) override {
        return HandOut(Make<IOCaps>(mRange), caps);
    }

private:
    SizeRange mRange;
};

} // namespace

AMFRef<AMFCaps> MakeCaps(const SizeRange& range) {
    return Make<Caps>(range);
}

} // namespace AMFRuntime
