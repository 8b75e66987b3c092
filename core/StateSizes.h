#pragma once

#include <cstddef>

// How much memory callers give to each family's state. The numbers are part of the interface: a family asserts that
// its state fits, and never changes them.
namespace korvo::core::stateSize {

inline constexpr std::size_t remoteClient = 936;
inline constexpr std::size_t relayEgress = 1'088;
inline constexpr std::size_t replica = 4'192;
inline constexpr std::size_t history = 1'072;
inline constexpr std::size_t fleet = 397'400;
inline constexpr std::size_t projection = 62'080;
inline constexpr std::size_t product = 568;
inline constexpr std::size_t voice = 155'072;
inline constexpr std::size_t voiceTurn = 155'984;
inline constexpr std::size_t voiceUpdates = 5'656;
inline constexpr std::size_t voiceTrace = 176'520;
inline constexpr std::size_t assetVerifier = 192;

} // namespace korvo::core::stateSize
