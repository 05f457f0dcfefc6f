// The host's back end as libraries see it: preferences, and messages about them.
#pragma once

#include "quoncore/classref.h"

#include <cstdint>
#include <stdexcept>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace Morlund {

inline constexpr std::string_view kPrefsEnableAMDDecode = "Prefs.EnableAMDDecode";
inline constexpr std::string_view kPrefsEnableIntelDecode = "Prefs.EnableIntelDecode";
inline constexpr std::string_view kPrefsEnableNvidiaDecode = "Prefs.EnableNvidiaDecode";
inline constexpr std::string_view kPrefsEnableQualcommDecode = "Prefs.EnableQualcommDecode";
inline constexpr std::string_view kPrefsEnableHWAcceleratedEncode =
    "Prefs.EnableHWAcceleratedEncode";
inline constexpr std::string_view kPrefsEnableh264Acceleration = "Prefs.Enableh264Acceleration";

// A stored value of another type than the one asked for.
class QUON_API exSerializeableTypeMismatch : public std::runtime_error {
public:
    exSerializeableTypeMismatch(); // "SerializeableTypeMismatch"
    static constexpr uint32_t kCode = 0xF865001E;
    uint32_t Code() const { return kCode; }
};

using StoredValue = std::variant<bool, int64_t, std::string>;

// Carries a value into and out of the properties.
class QUON_API Serializeable {
public:
    virtual ~Serializeable();
    virtual StoredValue Store() const = 0;
    virtual void Load(const StoredValue& stored) = 0;
};

template<typename T>
class SerializeableValue : public Serializeable {
public:
    explicit SerializeableValue(T value = {}) : mValue(std::move(value)) {}

    const T& Get() const { return mValue; }
    void Set(T value) { mValue = std::move(value); }

    StoredValue Store() const override { return mValue; }
    void Load(const StoredValue& stored) override {
        const T* value = std::get_if<T>(&stored);
        if (!value)
            throw exSerializeableTypeMismatch();
        mValue = *value;
    }

private:
    T mValue;
};

// Named preferences.
class QUON_API IProperties : public quoncore::classref::UnknownBase {
public:
    static constexpr std::string_view kInterfaceName = "Morlund::IProperties";

    // Whether the key was found; an absent one leaves the value as it is.
    virtual bool ReadValue(std::string_view key, Serializeable& value) const = 0;
    virtual std::vector<std::string> ListKeys() const = 0;
    virtual void Refresh() = 0; // takes in what others have stored; call it before reads
    virtual void Remove(std::string_view key) = 0;
    // A read-only key keeps its value; an absent one is stored only with `create`.
    virtual void WriteValue(std::string_view key, const Serializeable& value, bool create) = 0;
    virtual void RemoveAll() = 0;                                      // read-only marks too
    virtual void SetReadOnly(std::string_view key, bool readOnly) = 0; // also of an absent key
    virtual bool IsEmpty() const = 0;
    virtual bool Exists(std::string_view key) const = 0;
    virtual bool IsReadOnly(std::string_view key) const = 0;
    // The channel on which messages about these properties are broadcast.
    virtual void SetChannelName(std::string name) = 0;
    virtual std::string GetChannelName() const = 0;
};

// Offers IProperties.
class QUON_API IBackend : public quoncore::classref::UnknownBase {
public:
    static constexpr std::string_view kInterfaceName = "Morlund::IBackend";
};

// The process's back end. A host or a test may replace it, also by none; its preferences live in
// memory.
QUON_API quoncore::classref::InterfaceRef<IBackend> GetBackend();
QUON_API void SetBackend(quoncore::classref::InterfaceRef<IBackend> backend);
QUON_API quoncore::classref::InterfaceRef<IBackend> CreateBackend();

} // namespace Morlund
