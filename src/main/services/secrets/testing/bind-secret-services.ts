/*
 * Puts a complete set of secret services into the shared container for tests. The database and the
 * event bus are bound as finished objects, and the three secret services as classes for the
 * container to build.
 */
import type { Shell, ShellSecureStorage } from "../../../../shell/api/shell.ts";
import { DIContainer } from "../../../core/container/di-container.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { providePlatformShell } from "../../../core/platform/platform-shell.ts";
import type { DatabaseInfrastructure } from "../../../database/database-infrastructure.ts";
import { EncryptionService } from "../encryption-service.ts";
import { SecretRepository } from "../secret-repository.ts";
import { SecretStore } from "../secret-store.ts";

/** Binds everything that secrets need as a start does, over a test's own database and secure storage. */
export function bindSecretServices(
  infrastructure: DatabaseInfrastructure,
  secureStorage: ShellSecureStorage,
): DIContainer {
  // The shell has nothing but its secure storage, so the cast holds only while no other part of it
  // is used.
  providePlatformShell({ secureStorage } as unknown as Shell);
  const container = DIContainer.getInstance();
  const singleton = { type: "singleton" };
  // Rebinding replaces what an earlier call left in the container. A store from that call would
  // find the new services too, if it hasn't looked up its own yet.
  container.rebind(ServiceTokens.DatabaseInfra, infrastructure, singleton);
  container.rebind(ServiceTokens.CentralEventBus, new CentralEventBus(), singleton);
  container.rebind(ServiceTokens.EncryptionService, EncryptionService, singleton);
  container.rebind(ServiceTokens.SecretStore, SecretStore, singleton);
  container.rebind(ServiceTokens.SecretRepository, SecretRepository, singleton);
  return container;
}
