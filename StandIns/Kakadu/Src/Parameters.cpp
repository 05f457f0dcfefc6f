#include "Kakadu/Parameters.h"

#include "Reports.h"

#include <algorithm>
#include <charconv>
#include <cstdint>

namespace kdu_core {

namespace {

struct Word {
    std::string_view text;
    double value;
};

constexpr Word kNumbers[] = {{}};
constexpr Word kBooleans[] = {{"no", 0}, {"yes", 1}};
constexpr Word kKernels[] = {{"W9X7", 0}, {"W5X3", 1}};
constexpr Word kOrders[] = {{"LRCP", 0}, {"RLCP", 1}, {"RPCL", 2}, {"PCRL", 3}, {"CPRL", 4}};

struct Attribute {
    std::string_view name;
    size_t fields;
    const Word* words; // that stand for its values
    size_t wordCount;
};

template<size_t kCount>
constexpr Attribute Define(std::string_view name, size_t fields, const Word (&words)[kCount]) {
    return {name, fields, words, kCount};
}

constexpr Attribute kAttributes[] = {
    Define("Sprofile", 1, kNumbers),     Define("Sbroadcast", 3, kNumbers),
    Define("Scomponents", 1, kNumbers),  Define("Sdims", 2, kNumbers),
    Define("Sprecision", 1, kNumbers),   Define("Ssigned", 1, kBooleans),
    Define("Clayers", 1, kNumbers),      Define("Corder", 1, kOrders),
    Define("Cprecincts", 2, kNumbers),   Define("Ckernels", 1, kKernels),
    Define("Creversible", 1, kBooleans), Define("Creslengths", 1, kNumbers),
    Define("CRGoffset", 2, kNumbers),
};

const Attribute& FindAttribute(std::string_view name) {
    const auto found = std::ranges::find(kAttributes, name, &Attribute::name);
    if (found == std::end(kAttributes))
        ReportError("Unknown attribute " + std::string(name));
    return *found;
}

double ParseValue(const Attribute& attribute, std::string_view text) {
    const Word* const end = attribute.words + attribute.wordCount;
    if (const Word* const word = std::find_if(
            attribute.words, end, [&](const Word& known) { return known.text == text; });
        word != end && !text.empty())
        return word->value;
    double value = 0;
    const auto [rest, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc() || rest != text.data() + text.size())
        ReportError(std::string(text) + " is no value of " + std::string(attribute.name));
    return value;
}

} // namespace

void kdu_params::set(std::string_view name, int record, int field, double value) {
    const Attribute& attribute = FindAttribute(name);
    if (record < 0 || field < 0 || size_t(field) >= attribute.fields)
        ReportError("Attribute " + std::string(name) + " has no such field");
    auto& records = mValues[std::string(name)];
    if (records.size() <= size_t(record))
        records.resize(size_t(record) + 1, std::vector<double>(attribute.fields));
    records[size_t(record)][size_t(field)] = value;
}

void kdu_params::parse_string(std::string_view text) {
    const size_t equals = std::min(text.find('='), text.size());
    const Attribute& attribute = FindAttribute(text.substr(0, equals));
    std::string_view rest = text.substr(std::min(equals + 1, text.size()));
    int record = 0, field = 0;
    while (true) {
        const bool opens = rest.starts_with('{');
        rest.remove_prefix(opens);
        const size_t end = std::min(rest.find_first_of(",}"), rest.size());
        set(attribute.name, record, field, ParseValue(attribute, rest.substr(0, end)));
        rest.remove_prefix(end);
        const bool closes = rest.starts_with('}');
        rest.remove_prefix(closes);
        if (rest.empty())
            return;
        rest.remove_prefix(1); // the comma
        field = closes ? 0 : field + 1;
        record += closes;
    }
}

kdu_params* kdu_params::access_cluster(std::string_view name) {
    return name == "SIZ" || name == "COD" ? this : nullptr;
}

void kdu_params::finalize_all() {
    const auto width = int64_t(get("Sdims", 0, 1));
    for (int i = 0; i < int(get("Scomponents", 0, 0)); ++i) {
        const auto rows = int64_t(get("Sdims", i, 0)), columns = int64_t(get("Sdims", i, 1));
        if (rows < 1 || rows != int64_t(get("Sdims", 0, 0)))
            ReportError("Components need the same number of rows");
        const int64_t step = columns < 1 ? 0 : (width + columns - 1) / columns;
        if (step < 1 || step > 255 || (width + step - 1) / step != columns)
            ReportError("A component's columns don't fit the first one's");
    }
    if (get("Scomponents", 0, 0) < 1)
        ReportError("A codestream needs components");
    if (const double bits = get("Sprecision", 0, 0); bits < 1 || bits > 16)
        ReportError("Samples have 1 to 16 bits");
    if (mValues.contains("Ckernels") && get("Ckernels", 0, 0) != get("Creversible", 0, 0))
        ReportError("Only W5X3 is reversible");
}

double kdu_params::get(std::string_view name, int record, int field, double otherwise) const {
    const auto found = mValues.find(name);
    if (found == mValues.end() || found->second.empty())
        return otherwise;
    const auto& records = found->second;
    return records[std::min(size_t(record), records.size() - 1)][size_t(field)];
}

int kdu_params::get_num_records(std::string_view name) const {
    const auto found = mValues.find(name);
    return found == mValues.end() ? 0 : int(found->second.size());
}

} // namespace kdu_core
