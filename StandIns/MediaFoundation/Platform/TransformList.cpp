#include "MediaFoundation/Machine.h"
#include "Starts.h"

#include <Calls/Calls.h>
#include <COM/Object.h>
#include <quoncore/neverdestroyed.h>

#include <algorithm>
#include <cstdlib>
#include <mutex>
#include <optional>

namespace MediaFoundation {

namespace {

struct TransformList {
    std::mutex mutex;
    std::vector<TransformClass> classes;
};

TransformList& GetTransforms() {
    static quoncore::NeverDestroyed<TransformList> transforms;
    return *transforms;
}

std::optional<TransformClass> FindClass(const GUID& classId) {
    const std::scoped_lock lock(GetTransforms().mutex);
    const auto found =
        std::ranges::find(GetTransforms().classes, classId, &TransformClass::classId);
    return found == GetTransforms().classes.end() ? std::nullopt : std::optional(*found);
}

HRESULT MakeTransform(const TransformClass& transform, const GUID& interfaceId, void** object) {
    const COM::Ref<IMFTransform> made = transform.make();
    return made ? made->QueryInterface(interfaceId, object) : E_FAIL;
}

class Activation final : public COM::Object<IMFActivate> {
public:
    explicit Activation(TransformClass transform) : mTransform(std::move(transform)) {}

    HRESULT ActivateObject(const GUID& interfaceId, void** object) override {
        const HRESULT result = EnterStarted("IMFActivate.ActivateObject");
        return FAILED(result) ? result : MakeTransform(mTransform, interfaceId, object);
    }

private:
    const Calls::Alive mAlive{"IMFActivate"};
    const TransformClass mTransform;
};

std::vector<TransformClass> FindClasses(const GUID& category, const TypeInfo* input) {
    const std::scoped_lock lock(GetTransforms().mutex);
    std::vector<TransformClass> found;
    for (const TransformClass& transform : GetTransforms().classes) {
        const bool takesInput =
            !input || (input->majorType == MFMediaType_Video &&
                       std::ranges::count(transform.inputSubtypes, input->subtype) > 0);
        if (transform.category == category && takesInput)
            found.push_back(transform);
    }
    return found;
}

} // namespace

void InstallTransform(TransformClass transform) {
    const std::scoped_lock lock(GetTransforms().mutex);
    std::vector<TransformClass>& classes = GetTransforms().classes;
    const auto found = std::ranges::find(classes, transform.classId, &TransformClass::classId);
    if (found == classes.end())
        classes.push_back(std::move(transform));
    else
        *found = std::move(transform);
}

void RemoveTransforms() {
    const std::scoped_lock lock(GetTransforms().mutex);
    GetTransforms().classes.clear();
}

} // namespace MediaFoundation

using namespace MediaFoundation;

HRESULT CoCreateInstance(const GUID& classId, IUnknown* outer, uint32_t context,
                         const GUID& interfaceId, void** object) {
    HRESULT result = EnterStarted("CoCreateInstance");
    if (SUCCEEDED(result) && !IsCOMRunning())
        result = kNotStarted;
    if (FAILED(result))
        return result;
    if (outer || context != CLSCTX_INPROC_SERVER)
        return E_INVALIDARG;
    const std::optional<TransformClass> transform = FindClass(classId);
    return transform ? MakeTransform(*transform, interfaceId, object) : kUnknownClass;
}

void CoTaskMemFree(void* memory) {
    std::free(memory);
}

HRESULT MFTEnumEx(const GUID& category, uint32_t flags, const TypeInfo* input,
                  const TypeInfo* output, IMFActivate*** activates, uint32_t* count) {
    *activates = nullptr;
    *count = 0;
    const HRESULT result = EnterStarted("MFTEnumEx");
    if (FAILED(result))
        return result;
    if (flags != MFT_ENUM_FLAG_ALL || output)
        return E_INVALIDARG;
    const std::vector<TransformClass> found = FindClasses(category, input);
    if (found.empty())
        return S_OK;
    *activates = static_cast<IMFActivate**>(std::malloc(found.size() * sizeof(IMFActivate*)));
    if (!*activates)
        return E_OUTOFMEMORY;
    for (const TransformClass& transform : found)
        (*activates)[(*count)++] = COM::Make<Activation>(transform).Detach();
    return S_OK;
}
