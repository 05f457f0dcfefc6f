// The ARRI Image SDK: frames of ARRI's cameras into pictures, by a chain of transforms that a
// program puts together. A vendor's library with the same interfaces can take its place.
#pragma once

#include <quoncore/guid.h>

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#define ARRI_IMAGE_API __attribute__((visibility("default")))

namespace ArriImageSdk {

namespace Types {

using UUID = quoncore::utility::Guid;

// Always reduced; the denominator is positive, or 0 for what was divided by 0 or became too large.
class ARRI_IMAGE_API Rational {
public:
    Rational() = default;
    Rational(int64_t numerator, int64_t denominator);

    int64_t numerator() const { return mNumerator; }
    int64_t denominator() const { return mDenominator; }
    int64_t round() const; // to the nearest, halves away from 0; 0 without a denominator

    friend ARRI_IMAGE_API Rational operator*(const Rational& left, const Rational& right);
    friend ARRI_IMAGE_API Rational operator/(const Rational& left, const Rational& right);
    friend bool operator==(const Rational&, const Rational&) = default;

private:
    int64_t mNumerator = 0;
    int64_t mDenominator = 1;
};

} // namespace Types

enum class ErrorCode : int32_t {
    None = 0,
    Failed = 1,
    InvalidArgument = 5,
    InvalidImage = 6,
    InvalidSize = 7,
    InvalidState = 8,
    Unsupported = 10,
    NullPointer = 11,
};

// Also thrown, where metadata lack what they must have.
class Result {
public:
    explicit Result(std::string text) : Result(ErrorCode::Failed, std::move(text)) {}
    Result(ErrorCode code, std::string text) : mCode(code), mText(std::move(text)) {}
    static Result success() { return {ErrorCode::None, {}}; }

    explicit operator bool() const { return mCode == ErrorCode::None; }
    int32_t errorCode() const { return int32_t(mCode); }
    const std::string& msg() const { return mText; }

private:
    ErrorCode mCode;
    std::string mText;
};

// What program and SDK hand one another. Operations stand in the SDK's order. Those without a name
// have their place as one, and nobody needs another answer from them.
class IInterfaceObject {
public:
    virtual void release() const = 0; // destroys the object
    virtual Types::UUID interfaceId() const = 0;

protected:
    virtual ~IInterfaceObject() = default;
};

namespace detail {
ARRI_IMAGE_API void* alloc(size_t bytes); // throws std::bad_alloc
ARRI_IMAGE_API void free(void* memory);
ARRI_IMAGE_API int32_t atomic_add(int32_t* value, int32_t summand); // the new value
} // namespace detail

// A share in an object, which is released with the last one.
template<typename T>
class SharedPtr {
public:
    SharedPtr() = default;
    SharedPtr(std::nullptr_t) {}
    explicit SharedPtr(T* object) : mObject(object) {
        if (object)
            mCount = new (detail::alloc(sizeof(int32_t))) int32_t(1);
    }
    SharedPtr(const SharedPtr& other) : mObject(other.mObject), mCount(other.mCount) { share(); }
    SharedPtr(SharedPtr&& other) noexcept { swap(other); }
    template<typename U>
    requires std::is_convertible_v<U*, T*> SharedPtr(const SharedPtr<U>& other)
        : mObject(other.mObject), mCount(other.mCount) {
        share();
    }
    SharedPtr& operator=(SharedPtr other) noexcept {
        swap(other);
        return *this;
    }
    ~SharedPtr() {
        if (!mCount || detail::atomic_add(mCount, -1) > 0)
            return;
        detail::free(mCount);
        mObject->release();
    }

    void swap(SharedPtr& other) noexcept {
        std::swap(mObject, other.mObject);
        std::swap(mCount, other.mCount);
    }
    T* get() const { return mObject; }
    T* operator->() const { return mObject; }
    T& operator*() const { return *mObject; }
    explicit operator bool() const { return mObject != nullptr; }
    friend bool operator==(const SharedPtr& left, const SharedPtr& right) {
        return left.mObject == right.mObject;
    }

private:
    template<typename>
    friend class SharedPtr;

    void share() {
        if (mCount)
            detail::atomic_add(mCount, 1);
    }

    T* mObject = nullptr;
    int32_t* mCount = nullptr;
};

template<typename T, typename... Arguments>
SharedPtr<T> makeShared(Arguments&&... arguments) {
    return SharedPtr<T>(new T(std::forward<Arguments>(arguments)...));
}

} // namespace ArriImageSdk
