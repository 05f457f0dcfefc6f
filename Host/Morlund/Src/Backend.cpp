/*
 * Keeps preferences in memory and hands out the process's back end. Values and read-only marks
 * live in two containers under one mutex, so a key can be marked before it has a value. A query to
 * the back end for anything but IBackend goes on to its properties. The current back end is made
 * on first use, and a second mutex guards its replacement, not the preferences.
 */
#include "Morlund/Backend.h"

#include "quoncore/neverdestroyed.h"

#include <map>
#include <memory>
#include <mutex>
#include <set>

namespace Morlund {

namespace {

class MemoryProperties final : public IProperties {
public:
    void* QueryInterface(std::string_view interfaceName) override {
        return interfaceName == IProperties::kInterfaceName ? static_cast<IProperties*>(this)
                                                            : nullptr;
    }

    bool ReadValue(std::string_view key, Serializeable& value) const override {
        const std::scoped_lock lock(mMutex);
        const auto found = mValues.find(key);
        if (found == mValues.end())
            return false;
        // Load runs under the lock, so it must not call back into these properties: the mutex
        // isn't recursive. On another type SerializeableValue throws before it assigns, and the
        // caller's value stays as it was.
        value.Load(found->second);
        return true;
    }

    std::vector<std::string> ListKeys() const override {
        const std::scoped_lock lock(mMutex);
        std::vector<std::string> keys;
        for (const auto& entry : mValues)
            keys.push_back(entry.first);
        return keys;
    }

    void Refresh() override {} // nobody else stores anything here

    void Remove(std::string_view key) override {
        const std::scoped_lock lock(mMutex);
        if (const auto found = mValues.find(key);
            found != mValues.end() && !mReadOnly.contains(key))
            mValues.erase(found);
    }

    void WriteValue(std::string_view key, const Serializeable& value, bool create) override {
        const std::scoped_lock lock(mMutex);
        // The mark comes first, so `create` can't override it, and the caller isn't told of a
        // dropped write. A stored value may change its type here, from bool to string for
        // instance.
        if (!mReadOnly.contains(key) && (create || mValues.contains(key)))
            mValues.insert_or_assign(std::string(key), value.Store());
    }

    void RemoveAll() override {
        const std::scoped_lock lock(mMutex);
        mValues.clear();
        mReadOnly.clear();
    }

    void SetReadOnly(std::string_view key, bool readOnly) override {
        const std::scoped_lock lock(mMutex);
        if (readOnly)
            mReadOnly.emplace(key);
        else
            mReadOnly.erase(std::string(key));
    }

    bool IsEmpty() const override {
        const std::scoped_lock lock(mMutex);
        // Marks don't count: with a read-only mark and no value this is still empty.
        return mValues.empty();
    }

    bool Exists(std::string_view key) const override {
        const std::scoped_lock lock(mMutex);
        return mValues.contains(key);
    }

    bool IsReadOnly(std::string_view key) const override {
        const std::scoped_lock lock(mMutex);
        return mReadOnly.contains(key);
    }

    void SetChannelName(std::string name) override {
        const std::scoped_lock lock(mMutex);
        mChannelName = std::move(name);
    }

    std::string GetChannelName() const override {
        const std::scoped_lock lock(mMutex);
        return mChannelName;
    }

private:
    mutable std::mutex mMutex;
    // std::less<> finds a string_view without making a string. The map's order is also that of
    // ListKeys.
    std::map<std::string, StoredValue, std::less<>> mValues;
    std::set<std::string, std::less<>> mReadOnly;
    std::string mChannelName = "Morlund.Properties";
};

class MemoryBackend final : public IBackend {
public:
    void* QueryInterface(std::string_view interfaceName) override {
        if (interfaceName == IBackend::kInterfaceName)
            return static_cast<IBackend*>(this);
        // The answer points into this back end and is valid only while it lives.
        return mProperties.QueryInterface(interfaceName);
    }

private:
    MemoryProperties mProperties;
};

struct Current {
    std::mutex mutex;
    quoncore::classref::InterfaceRef<IBackend> backend = CreateBackend();

    static Current& Instance() {
        static quoncore::NeverDestroyed<Current> current;
        return *current;
    }
};

} // namespace

exSerializeableTypeMismatch::exSerializeableTypeMismatch()
    : std::runtime_error("SerializeableTypeMismatch") {}

Serializeable::~Serializeable() = default;

quoncore::classref::InterfaceRef<IBackend> GetBackend() {
    Current& current = Current::Instance();
    const std::scoped_lock lock(current.mutex);
    return current.backend;
}

void SetBackend(quoncore::classref::InterfaceRef<IBackend> backend) {
    Current& current = Current::Instance();
    const std::scoped_lock lock(current.mutex);
    // After the swap the parameter holds the old back end. It is released after the lock, so a
    // destructor that calls GetBackend doesn't deadlock.
    std::swap(current.backend, backend);
}

quoncore::classref::InterfaceRef<IBackend> CreateBackend() {
    return std::make_shared<MemoryBackend>();
}

} // namespace Morlund
