// The OpenSSL functions that the shared library offers to the programs that load it, under
// OpenSSL's own names. Our own code does not pass here.
#include <tuple>

#include "fs/common/security/ossl_dynlib.h"

namespace {

template <class Function>
struct Signature;
template <class R, class... Args>
struct Signature<R(Args...)> {
  using Result = R;
  template <size_t n>
  using Arg = std::tuple_element_t<n, std::tuple<Args...>>;
};

}  // namespace

// One function for each row of the table. The headers of OpenSSL give the types.
#define ARG(name, n) Signature<decltype(name)>::Arg<n> a##n
#define ARGS_0(name)
#define ARGS_1(name) ARG(name, 0)
#define ARGS_2(name) ARGS_1(name), ARG(name, 1)
#define ARGS_3(name) ARGS_2(name), ARG(name, 2)
#define ARGS_4(name) ARGS_3(name), ARG(name, 3)
#define ARGS_5(name) ARGS_4(name), ARG(name, 4)
#define ARGS_6(name) ARGS_5(name), ARG(name, 5)
#define ARGS_8(name) ARGS_6(name), ARG(name, 6), ARG(name, 7)
#define PASS_0
#define PASS_1 a0
#define PASS_2 PASS_1, a1
#define PASS_3 PASS_2, a2
#define PASS_4 PASS_3, a3
#define PASS_5 PASS_4, a4
#define PASS_6 PASS_5, a5
#define PASS_8 PASS_6, a6, a7
#define EXPORT(arity, name)                                                           \
  extern "C" KIVO_EXPORT Signature<decltype(name)>::Result name(ARGS_##arity(name)) { \
    return kivo::fs::name(PASS_##arity);                                              \
  }
OSSL_CRYPTO_FUNCTIONS(EXPORT)
OSSL_SSL_FUNCTIONS(EXPORT)
