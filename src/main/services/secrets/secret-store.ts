/*
 * Encrypts secrets on their way into the repository, decrypts them on their way out and keeps the
 * plain text in a cache by scope. The synchronous methods do the work; `saveSecret` and
 * `fetchSecret` first await the encryption key and then call them. Storing reports failure by
 * throwing, while reading, listing and deleting log it and return null, false or an empty list.
 * The encryption service and the repository are looked up at first use, and the first use of
 * encryption also starts the protection of former secrets in the background.
 */
import { type SecretEventData, SecretEventType } from "../../../../shared/channels/secrets.ts";
import { DIContainer, Injectable } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { createBusEvent } from "../../core/event-bus/bus-event.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { errorTypeOf } from "../../libs/error-type-of.ts";
import type { EncryptionService, SecretAccessOptions } from "./encryption-service.ts";
import { protectFormerSecrets } from "./protect-former-secrets.ts";
import { type SecretMetadata, SecretRepository, type SecretWriteOptions } from "./secret-repository.ts";
import { getSecretTypeFromScope, getServiceFromScope, shownScope } from "./secret-scope.ts";

type EventPublisher = Pick<CentralEventBus, "publish">;

/**
 * The one way to API keys and tokens, each under its scope ("api-token:openai"). Only `saveSecret`, the first `fetchSecret`
 * of a scope and `prepareForUserInitiatedAccess` can make the system ask the user to unlock. Nothing waits for the answer
 * but they, and `storeSecret` and `retrieveSecret` fail before it.
 */
export class SecretStore {
  readonly serviceName = "SecretStore";
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.secret-store");
  readonly #eventBus: EventPublisher | undefined;
  /**
   * Plain text by scope. An entry is added only after the secret was saved or decrypted, and stays
   * until it is deleted or `cleanup` runs.
   */
  readonly #secretCache = new Map<string, string>();
  #encryptionService: EncryptionService | undefined;
  #secretRepository: SecretRepository | undefined;
  /**
   * Set once, so the protection of former secrets is started a single time for each store.
   */
  #protection: Promise<void> | undefined;

  /** Takes the bus alone, or the encryption service and the bus; what is missing is found at first use. */
  constructor(
    first?: EncryptionService | EventPublisher,
    eventBus?: EventPublisher,
    secretRepository?: SecretRepository,
  ) {
    // Both kinds of first argument are objects, so the bus is recognized by its `publish` method.
    const isBus = first !== undefined && "publish" in first;
    this.#encryptionService = isBus ? undefined : first;
    this.#eventBus = isBus ? first : eventBus;
    this.#secretRepository = secretRepository;
    this.#logger.info("SecretStore initialized without secret backends", {
      hasEventBus: this.#eventBus !== undefined,
    });
  }

  prepareForUserInitiatedAccess(options?: SecretAccessOptions): Promise<true> {
    return this.#getEncryptionService().prepareForUserInitiatedAccess(options);
  }

  /** Whether reading a secret would have the user asked for a password, as far as that is known. */
  isKnownToBeLocked(): Promise<boolean> {
    return this.#getEncryptionService().isKnownToBeLocked();
  }

  /** As `storeSecret`, once the user has unlocked what it needs. */
  async saveSecret(scope: string, secret: string, options?: SecretWriteOptions): Promise<void> {
    // Input that `storeSecret` is going to refuse must not make the user unlock anything first.
    if (scope && secret) await this.#getEncryptionService().fetchKey();
    this.storeSecret(scope, secret, options);
  }

  /** As `retrieveSecret`, once the user has unlocked what it needs. */
  async fetchSecret(scope: string): Promise<string | null> {
    // A cached secret needs no key, and a missing one has nothing to decrypt, so neither may cause
    // a prompt.
    if (!this.#secretCache.has(scope) && this.hasSecret(scope)) await this.#getEncryptionService().fetchKey();
    return this.retrieveSecret(scope);
  }

  /**
   * Everything that can refuse comes before the save: if encrypting fails, the former row and the
   * cached value stay as they were. The caller gets only the `failure` text, and the log gets the
   * type of the error.
   */
  storeSecret(scope: string, secret: string, options: SecretWriteOptions = {}): void {
    const failure = `Failed to store secret for scope: ${shownScope(scope)}`;
    try {
      if (!scope || !secret) throw new Error("Scope and secret must be provided");
      const repository = this.#getSecretRepository();
      // Asked before saving, since afterwards the scope exists in any case.
      const isUpdate = repository.exists(scope);
      const data = this.#getEncryptionService().encrypt(secret);
      const { expiresAt = null } = options;
      // Without options, "api-token:openai" gives the type "api-token" and the service "openai".
      const type = options.type ?? getSecretTypeFromScope(scope);
      const service = options.service ?? getServiceFromScope(scope);
      repository.save(scope, data, { expiresAt, type, service });
      this.#secretCache.set(scope, secret);
      this.#logger.info(`Secret stored successfully for scope: ${shownScope(scope)}`);
      this.#publish(SecretEventType.STORED, {
        scope: shownScope(scope),
        service,
        type,
        timestamp: Date.now(),
        isUpdate,
      });
    } catch (error) {
      this.#logFailure(failure, error);
      throw new Error(failure);
    }
  }

  /** Null when nothing is stored, and also when it can't be decrypted. */
  retrieveSecret(scope: string): string | null {
    return this.#orElse(null, `Failed to retrieve secret for scope: ${shownScope(scope)}`, () => {
      requireScope(scope);
      // A failed decryption leaves no entry here, so a later call tries again and can succeed once
      // the key is available.
      const cached = this.#secretCache.get(scope);
      if (cached !== undefined) return cached;
      const data = this.#getSecretRepository().fetch(scope);
      if (!data) return null;
      const secret = this.#getEncryptionService().decrypt(data);
      this.#secretCache.set(scope, secret);
      this.#logger.info(`Secret retrieved successfully for scope: ${shownScope(scope)}`);
      return secret;
    });
  }

  getSecretMetadata(scope: string): SecretMetadata | null {
    return this.#orElse(null, `Failed to retrieve metadata for scope: ${shownScope(scope)}`, () => {
      // Throws into `#orElse`, so an empty scope is logged as a failure and gives null.
      requireScope(scope);
      const metadata = this.#getSecretRepository().getMetadata(scope);
      if (metadata) this.#logger.info(`Metadata retrieved successfully for scope: ${shownScope(scope)}`);
      return metadata;
    });
  }

  listSecretMetadata(): SecretMetadata[] {
    return this.#orElse([], "Failed to list secret metadata", () => {
      const metadata = this.#getSecretRepository().listMetadata();
      this.#logger.info("Secret metadata list retrieved successfully");
      return metadata;
    });
  }

  /**
   * False can also mean that the database could not be read, as the error is only logged.
   */
  hasSecret(scope: string): boolean {
    if (!scope) return false;
    return this.#orElse(false, `Failed to check existence of secret for scope: ${shownScope(scope)}`, () =>
      this.#getSecretRepository().exists(scope),
    );
  }

  listSecretScopes(): string[] {
    return this.#orElse([], "Failed to list secret scopes", () => this.#getSecretRepository().listScopes());
  }

  deleteSecret(scope: string): boolean {
    if (!scope) return false;
    return this.#orElse(false, `Failed to delete secret for scope: ${shownScope(scope)}`, () => {
      const deleted = this.#getSecretRepository().delete(scope);
      // Done even if no row was found, so the cache can't go on answering for a scope that the
      // database doesn't have.
      this.#secretCache.delete(scope);
      if (!deleted) return false;
      this.#logger.info(`Secret deleted successfully for scope: ${shownScope(scope)}`);
      // The type and service are derived from the scope and not read from the row, so a secret
      // stored with the type "key" under "api-token:openai" is announced as "api-token".
      this.#publish(SecretEventType.DELETED, {
        scope: shownScope(scope),
        service: getServiceFromScope(scope),
        type: getSecretTypeFromScope(scope),
        timestamp: Date.now(),
      });
      return true;
    });
  }

  /** Forgets every decrypted secret and lets go of the database. The store stays usable. */
  cleanup(): void {
    this.#orElse(undefined, "Failed to clean up SecretStore", () => {
      this.#secretCache.clear();
      this.#secretRepository?.close();
      this.#logger.info("SecretStore cleaned up successfully");
    });
  }

  #getEncryptionService(): EncryptionService {
    const encryption =
      this.#encryptionService ?? DIContainer.getInstance().resolve(ServiceTokens.EncryptionService);
    this.#encryptionService = encryption;
    // Starts when encryption becomes available and is not awaited, so callers get the service at
    // once. The repository is passed as a function, so asking for encryption doesn't look it up
    // yet.
    this.#protection ??= encryption
      .whenEncryptionAvailable()
      .then(() => protectFormerSecrets(encryption, () => this.#getSecretRepository()));
    return encryption;
  }

  #getSecretRepository(): SecretRepository {
    const container = DIContainer.getInstance();
    // A bound repository is preferred, so that others who resolve the token share it. Without a
    // binding the store makes its own.
    this.#secretRepository ??= container.hasBinding(ServiceTokens.SecretRepository)
      ? container.resolve(ServiceTokens.SecretRepository)
      : new SecretRepository();
    return this.#secretRepository;
  }

  /**
   * Without a bus, storing and deleting work as usual and nothing is announced.
   */
  #publish(type: SecretEventType, data: SecretEventData): void {
    if (!this.#eventBus) return;
    this.#eventBus.publish(createBusEvent({ type, category: "secret", severity: "info", data }));
    this.#logger.debug(`Published ${type} event for scope: ${data.scope}`, { isUpdate: data.isUpdate });
  }

  /**
   * Only for synchronous work: a promise returned by `work` would reject after the `try` has been
   * left, past the log and the fallback.
   */
  #orElse<Result>(fallback: Result, failure: string, work: () => Result): Result {
    try {
      return work();
    } catch (error) {
      this.#logFailure(failure, error);
      return fallback;
    }
  }

  // Nothing else of an error is logged: its message could carry the secret.
  #logFailure(failure: string, error: unknown): void {
    this.#logger.error(failure, { errorType: errorTypeOf(error) });
  }
}

// Names the bus as the only dependency to inject, so it arrives as `first` and the other two
// parameters stay undefined.
Injectable(ServiceTokens.CentralEventBus)(SecretStore);

function requireScope(scope: string): void {
  if (!scope) throw new Error("Scope must be provided");
}
