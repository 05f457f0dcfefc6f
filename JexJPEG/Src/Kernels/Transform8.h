// The one-dimensional 8-point transform in the Arai-Agui-Nakajima form, for every word type that
// adds, subtracts and shifts right arithmetically: one number or a vector of them.
//
// Products with its four constants are fixed sums of shifts, so all word types agree bit by bit.
#pragma once

namespace JexJPEG::Impl {

template<class Word>
inline Word Times1414(Word x) {
    const Word e = x + (x >> 2);
    return e + (x >> 3) + (e >> 5);
}

template<class Word>
inline Word Times1848(Word x) {
    const Word h = (x >> 5) - (x >> 8);
    return x + x - (x >> 3) - h + (h >> 8);
}

template<class Word>
inline Word Times1082(Word x) {
    const Word f = x + (x >> 4);
    return f + (f >> 8) + (x >> 6) + (x >> 13);
}

template<class Word>
inline Word Times2613(Word x) {
    const Word g = (x >> 1) + (x >> 8);
    return x + x + g + (x >> 3) - (g >> 5) - (x >> 15);
}

// From frequencies to samples, in place. Only the first "Inputs" frequencies (8, 4 or 2) are read,
// the others count as zero. The shifts round down, so taking the 1.082 product of the negated
// input can change the last unit; some kernels do it that way, and say how.
template<int Inputs, class Word, class Product>
inline void Transform8(Word (&w)[8], Product times1082) {
    static_assert(Inputs == 8 || Inputs == 4 || Inputs == 2);
    const Word zero{};

    Word e0, e1, e2, e3;
    if constexpr (Inputs == 8) {
        const Word t10 = w[0] + w[4], t11 = w[0] - w[4], t13 = w[2] + w[6];
        const Word t12 = Times1414(w[2] - w[6]) - t13;
        e0 = t10 + t13, e3 = t10 - t13, e1 = t11 + t12, e2 = t11 - t12;
    } else if constexpr (Inputs == 4) {
        const Word t12 = Times1414(w[2]) - w[2];
        e0 = w[0] + w[2], e3 = w[0] - w[2], e1 = w[0] + t12, e2 = w[0] - t12;
    } else {
        e0 = e1 = e2 = e3 = w[0];
    }

    Word t7, z5, t6, t5, z12;
    if constexpr (Inputs == 8) {
        const Word z13 = w[5] + w[3], z10 = w[5] - w[3], z11 = w[1] + w[7];
        z12 = w[1] - w[7];
        t7 = z11 + z13;
        z5 = Times1848(z10 + z12);
        t6 = z5 - Times2613(z10) - t7;
        t5 = Times1414(z11 - z13) - t6;
    } else if constexpr (Inputs == 4) {
        z12 = w[1];
        t7 = w[1] + w[3];
        z5 = Times1848(w[1] - w[3]);
        t6 = z5 - Times2613(zero - w[3]) - t7;
        t5 = Times1414(w[1] - w[3]) - t6;
    } else {
        z12 = t7 = w[1];
        z5 = Times1848(w[1]);
        t6 = z5 - t7;
        t5 = Times1414(w[1]) - t6;
    }
    const Word t4 = z5 - times1082(z12) - t5;

    w[0] = e0 + t7, w[7] = e0 - t7;
    w[1] = e1 + t6, w[6] = e1 - t6;
    w[2] = e2 + t5, w[5] = e2 - t5;
    w[3] = e3 + t4, w[4] = e3 - t4;
}

template<int Inputs, bool NegatedProduct = false, class Word>
inline void Transform8(Word (&w)[8]) {
    Transform8<Inputs>(w, [](Word x) {
        const Word zero{};
        return NegatedProduct ? zero - Times1082(zero - x) : Times1082(x);
    });
}

} // namespace JexJPEG::Impl
