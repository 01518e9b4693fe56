/*
 * Hands out a set of key providers with one entry, the default provider under its full ID
 * "secretKey.v1".
 */
#pragma once

#include "pkg/services/kmsproviders/defaultprovider/provider.h"
#include "pkg/services/kmsproviders/kmsproviders.h"

namespace lumeris::osskmsproviders {

/// The built-in registry, which has the default provider only.
class Service final : public kmsproviders::Service {
 public:
  Service(const encryption::Internal& encryption, const setting::Provider& settings)
      : encryption(encryption), settings(settings) {}

  Result<secrets::Providers> Provide() const override {
    // Makes a new provider at each call. It refers to the encryption service and the settings
    // directly, not to this registry, so those two must outlive it.
    return secrets::Providers{{secrets::ProviderID(kmsproviders::Default), defaultprovider::New(settings, encryption)}};
  }

 private:
  const encryption::Internal& encryption;
  const setting::Provider& settings;
};

inline Service ProvideService(const encryption::Internal& encryption, const setting::Provider& settings) {
  return {encryption, settings};
}

}  // namespace lumeris::osskmsproviders
