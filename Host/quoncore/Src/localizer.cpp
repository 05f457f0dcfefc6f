#include "quoncore/config.h"
#include "quoncore/neverdestroyed.h"
#include "quoncore/string.h"

#include <map>
#include <mutex>

namespace quoncore::config {

namespace {

constexpr std::string_view kKeyPrefix = "$$$/";

struct Texts {
    std::mutex mutex;
    std::map<std::string, std::u16string, std::less<>> byPath;

    static Texts& Instance() {
        static NeverDestroyed<Texts> texts;
        return *texts;
    }
};

} // namespace

Localizer& Localizer::Get() {
    static Localizer localizer;
    return localizer;
}

std::u16string Localizer::GetString(std::string_view key) const {
    if (!key.starts_with(kKeyPrefix))
        return string::UTF8ToUTF16(key);
    const size_t equals = key.find('=');
    Texts& texts = Texts::Instance();
    const std::scoped_lock lock(texts.mutex);
    if (const auto found = texts.byPath.find(key.substr(0, equals)); found != texts.byPath.end())
        return found->second;
    return string::UTF8ToUTF16(equals == key.npos ? key : key.substr(equals + 1));
}

void Localizer::SetString(std::string_view path, std::u16string text) {
    Texts& texts = Texts::Instance();
    const std::scoped_lock lock(texts.mutex);
    texts.byPath.insert_or_assign(std::string(path), std::move(text));
}

} // namespace quoncore::config
