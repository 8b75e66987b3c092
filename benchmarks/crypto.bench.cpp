/*
 * Measures primitives in two ways: hashes, HMAC and ciphers run over three input sizes and report
 * bytes per second, while key agreement, signatures and encapsulation report the time of one
 * operation. Keys, signatures to check and other inputs are made before the loop, so a pass holds
 * little but the operation itself. Inputs stay fixed to keep runs comparable, except that ML-DSA
 * signing varies its randomness by a counter.
 */
#include "base/Aead.h"
#include "base/Curve25519.h"
#include "base/Hash.h"
#include "base/P256.h"
#include "base/PostQuantum.h"
#include "base/Text.h"

#include <benchmark/benchmark.h>

// Hashes and ciphers over a short record, a chunk of the channel and a large file; keys and signatures one by one.
namespace korvo {
namespace {

void sizes(benchmark::internal::Benchmark* benchmark)
{
    benchmark->Arg(200)->Arg(16 << 10)->Arg(2 << 20);
}

void countBytes(benchmark::State& state)
{
    // The rate counts the input once per pass: 1000 passes over 200 bytes are 200'000 bytes, even
    // where a pass both seals and opens them.
    state.SetBytesProcessed(state.iterations() * state.range(0));
}

template <class Hash>
void hash(benchmark::State& state)
{
    const ByteVector text(static_cast<std::size_t>(state.range(0)), 'x');
    for (auto _ : state)
        benchmark::DoNotOptimize(digest<Hash>(text));
    countBytes(state);
}
BENCHMARK(hash<Sha256>)->Apply(sizes);
BENCHMARK(hash<Sha512>)->Apply(sizes);
BENCHMARK(hash<Sha3_256>)->Apply(sizes);

void hmacSha256(benchmark::State& state)
{
    const Secret<32> key;
    const ByteVector text(static_cast<std::size_t>(state.range(0)), 'x');
    for (auto _ : state)
        benchmark::DoNotOptimize(hmac<Sha256>(key, text));
    countBytes(state);
}
BENCHMARK(hmacSha256)->Apply(sizes);

template <class Cipher>
void sealAndOpen(benchmark::State& state)
{
    const Secret<32> key;
    const std::array<Byte, Cipher::nonceSize> nonce{};
    // Sealing and opening work in place. The plaintext is the front of the buffer, the extra
    // tagSize bytes make room for the tag, and opening puts the plaintext back, so the next pass
    // starts from the same bytes.
    ByteVector text(static_cast<std::size_t>(state.range(0)) + Cipher::tagSize);
    for (auto _ : state) {
        const Bytes plain = Bytes(text).first(static_cast<std::size_t>(state.range(0)));
        const Bytes sealed = Cipher::seal(key, nonce, {}, plain, text).value();
        benchmark::DoNotOptimize(Cipher::open(key, nonce, {}, sealed, text).value());
    }
    countBytes(state);
}
BENCHMARK(sealAndOpen<ChaCha20Poly1305>)->Apply(sizes);
BENCHMARK(sealAndOpen<XChaCha20Poly1305>)->Apply(sizes);

void agreeOnKey(benchmark::State& state)
{
    const std::array<Byte, 32> secret{1};
    // The other side's public key is derived outside the loop, which leaves one X25519 agreement
    // per pass.
    const PublicKey other = x25519PublicKey(std::array<Byte, 32>{2});
    for (auto _ : state)
        benchmark::DoNotOptimize(x25519(secret, other));
}
BENCHMARK(agreeOnKey);

void signEd25519(benchmark::State& state)
{
    const Ed25519Key key(std::array<Byte, 32>{1});
    for (auto _ : state)
        benchmark::DoNotOptimize(key.sign(asBytes("message")));
}
BENCHMARK(signEd25519);

void verifyEd25519(benchmark::State& state)
{
    const Ed25519Key key(std::array<Byte, 32>{1});
    const Ed25519Signature signature = key.sign(asBytes("message"));
    for (auto _ : state)
        benchmark::DoNotOptimize(checkEd25519(key.publicKey(), asBytes("message"), signature));
}
BENCHMARK(verifyEd25519);

void verifyP256(benchmark::State& state)
{
    std::array<Byte, 65> key;
    std::array<Byte, 64> signature;
    // Two hex digits make a byte, so the 65-byte key takes 130 digits and the 64-byte signature
    // 128, both split over two lines.
    readHex("0460fed4ba255a9d31c961eb74c6356d68c049b8923b61fa6ce669622e60f29fb6"
            "7903fe1008b8bc99a41ae9e95628bc64f2f1b20c2d7e9f5177a3c294d4462299", key).value();
    readHex("f1abb023518351cd71d881567b1ea663ed3efcf6c5132b354f28d3b0b7d38367"
            "019f4113742a2b14bd25926b49c649155f267e60d3814b4c0cc84250e46f0083", signature).value();
    for (auto _ : state)
        benchmark::DoNotOptimize(checkP256(key, asBytes("test"), signature));
}
BENCHMARK(verifyP256);

void signMlDsa65(benchmark::State& state)
{
    const mldsa65::Key key(std::array<Byte, 32>{1});
    // The counter fills the leading eight bytes and the rest stay zero: the first pass signs with
    // 1, the second with 2, so the series is the same whenever the function is called.
    std::array<Byte, 32> randomness{};
    std::uint64_t run = 0;
    for (auto _ : state) {
        // How often signing starts over depends on chance, so each run gets its own.
        storeLittleEndian(randomness.data(), ++run);
        benchmark::DoNotOptimize(key.sign(asBytes("message"), "", randomness));
    }
}
BENCHMARK(signMlDsa65);

void verifyMlDsa65(benchmark::State& state)
{
    const std::array<Byte, 32> seed{1};
    const mldsa65::Key key(seed);
    // The seed doubles as signing randomness, since one fixed signature is all the loop needs.
    const mldsa65::Signature signature = key.sign(asBytes("message"), "", seed);
    for (auto _ : state)
        benchmark::DoNotOptimize(mldsa65::check(key.publicKey(), asBytes("message"), "", signature));
}
BENCHMARK(verifyMlDsa65);

void encapsulateMlKem768(benchmark::State& state)
{
    const mlkem768::Key key(std::array<Byte, 64>{1});
    const std::array<Byte, 32> randomness{};
    for (auto _ : state)
        benchmark::DoNotOptimize(mlkem768::encapsulate(key.publicKey(), randomness));
}
BENCHMARK(encapsulateMlKem768);

} // namespace
} // namespace korvo
