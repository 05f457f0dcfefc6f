// What a codestream is to be like, as named attributes. Each is a list of records, each record a
// list of fields; where a component has no record of its own, the last one counts.
//
//     Scomponents  number of components
//     Sdims        rows and columns of each
//     Sprecision   bits of a sample, Ssigned whether it has a sign
//     Sprofile     6: broadcast; Sbroadcast its level, a flag, whether it is reversible
//     Clayers      1
//     Corder       LRCP, RLCP, RPCL, PCRL or CPRL
//     Cprecincts   rows and columns, from the largest resolution on
//     Ckernels     W5X3 or W9X7; Creversible yes or no
//     Creslengths  bytes that the codestream may have
//     CRGoffset    where a component's samples lie: rows and columns, in parts of their distance
#pragma once

#include "Kakadu/Export.h"

#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace kdu_core {

class KAKADU_API kdu_params {
public:
    // Both fail for an attribute that isn't listed above, and for text that isn't its value.
    void set(std::string_view name, int record, int field, double value);
    void parse_string(std::string_view text); // "Cprecincts={256,256},{128,128}"

    // Null for a cluster that the codestream doesn't have.
    kdu_params* access_cluster(std::string_view name);
    // Fails when the attributes contradict each other or the sizes are missing.
    void finalize_all();

    double get(std::string_view name, int record, int field, double otherwise = 0) const;
    int get_num_records(std::string_view name) const;

private:
    std::map<std::string, std::vector<std::vector<double>>, std::less<>> mValues;
};

class KAKADU_API siz_params : public kdu_params {};

} // namespace kdu_core
