/*
 * Answers requests to store, show, delete, describe and verify the tokens of outside services.
 * Payloads arrive untyped; all but verify run through #answer, which checks the service name,
 * builds the scope the token is kept under and turns a thrown error into a fixed refusal. Storing,
 * showing and verifying first demand a user's action, deleting and describing do not. After a save
 * or a deletion the main window is sent metadata, and the caller gets a token back only in masked
 * form.
 */
import { z } from "zod";
import {
  SettingsLegacyIpcChannel,
  SettingsLegacyRendererChannel,
  type TokenMetadata,
} from "../../../../../shared/channels/settings-legacy.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { errorTypeOf } from "../../../libs/error-type-of.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { SecretStore } from "../../../services/secrets/secret-store.ts";
import type { Refused, StatusAnswer } from "../older-channels.ts";
import { readRequest } from "../read-request.ts";
import { maskToken } from "./mask-token.ts";
import { tellMainWindow } from "./tell-main-window.ts";
import { getTokenVerificationEntry, type TokenVerdict, verifyToken } from "./token-verification.ts";

export const MAX_TOKEN_LENGTH = 16_384;
/**
 * Serves both as the stored type and as the start of each scope, so changing it would leave tokens
 * already saved under the old scope unfound.
 */
const TOKEN_TYPE = "api-token";

export const USER_ACTION_REQUIRED = "Secure storage access requires a user-initiated action";

/** Whether the user has just asked for it. Only then may the system ask to unlock its keyring. */
export function isUserInitiated(payload: unknown): boolean {
  // Object() turns null and undefined into an empty object, so a missing payload gives false
  // instead of throwing. The strict comparison also turns down "true" and 1.
  return (Object(payload) as { userInitiated?: unknown }).userInitiated === true;
}

/**
 * Takes a date, a number of milliseconds or a date string. Text such as "soon" becomes an invalid
 * Date, which the pipe rejects; null and undefined pass as no expiry.
 */
const ExpirySchema = z
  .union([z.date(), z.number(), z.string()])
  .transform((time) => new Date(time))
  .pipe(z.date())
  .nullish();

export interface ShownToken {
  readonly service: string;
  readonly maskedToken: string;
}

export interface StoredToken {
  readonly metadata: TokenMetadata;
  readonly maskedToken: string;
}

/** Keeps the tokens of outside services. No token leaves the main part, and no log tells of one. */
export class ServiceTokenRequests {
  /**
   * A function and not the store itself, so that the store is fetched only once a request needs
   * it.
   */
  readonly #getSecretStore: () => SecretStore;
  readonly #logger: NamedLogger;

  constructor(getSecretStore: () => SecretStore, logger: NamedLogger) {
    this.#getSecretStore = getSecretStore;
    this.#logger = logger;
  }

  async store(payload: unknown): Promise<StatusAnswer<StoredToken>> {
    if (!isUserInitiated(payload)) return refuse(USER_ACTION_REQUIRED);
    return this.#answer(payload, "Failed to store token", async (service, scope) => {
      const { token, expiresAt } = Object(payload) as Record<string, unknown>;
      if (typeof token !== "string" || token === "") return refuse("Token value is required");
      if (token.length > MAX_TOKEN_LENGTH) return refuse("Token exceeds maximum length");
      // Read before anything is saved: an unreadable expiry throws, and #answer reports "Failed to
      // store token".
      const expiry = readRequest(ExpirySchema, expiresAt) ?? null;
      const secretStore = this.#getSecretStore();
      this.#logger.info(`Storing token for service: ${service}`, { scope });
      await secretStore.saveSecret(scope, token, { expiresAt: expiry, type: TOKEN_TYPE, service });
      const metadata = secretStore.getSecretMetadata(scope);
      if (!metadata) return refuse(`Failed to retrieve metadata for token: ${service}`);
      this.#announce(SettingsLegacyIpcChannel.SET_TOKEN, metadata);
      return succeed(`Token saved for service: ${service}`, { metadata, maskedToken: maskToken(token) });
    });
  }

  delete(payload: unknown): Promise<StatusAnswer<null>> {
    return this.#answer(payload, "Failed to delete token", (service, scope) => {
      this.#logger.info(`Deleting token for service: ${service}`, { scope });
      if (!this.#getSecretStore().deleteSecret(scope)) {
        return { status: "warning", message: `No token found for service: ${service}`, data: null };
      }
      // The stored entry is gone by now, so the notice is put together by hand. Both dates are the
      // time of deletion, and the deleted flag tells it from the notice of a save.
      const now = new Date();
      this.#announce(SettingsLegacyIpcChannel.DELETE_TOKEN, {
        scope,
        createdAt: now,
        updatedAt: now,
        expiresAt: null,
        type: TOKEN_TYPE,
        service,
        deleted: true,
      });
      return succeed(`Token deleted for service: ${service}`, null);
    });
  }

  async show(payload: unknown): Promise<StatusAnswer<ShownToken>> {
    if (!isUserInitiated(payload)) return refuse(USER_ACTION_REQUIRED);
    return this.#answer(payload, "Failed to retrieve secure token", async (service, scope) => {
      this.#logger.info(`Retrieving secure token for service: ${service}`, { scope });
      const secretStore = this.#getSecretStore();
      // Asked first, so that a token that was never stored gets another message than one that
      // can't be decrypted.
      if (!secretStore.hasSecret(scope)) return refuse(`No token found for service: ${service}`);
      const token = await secretStore.fetchSecret(scope);
      if (!token) return refuse(`Failed to decrypt token for service: ${service}`);
      return succeed(`Token retrieved for service: ${service}`, { service, maskedToken: maskToken(token) });
    });
  }

  describe(payload: unknown): Promise<StatusAnswer<TokenMetadata | null>> {
    return this.#answer<TokenMetadata | null>(
      payload,
      "Failed to retrieve token metadata",
      (service, scope) => {
        const metadata = this.#getSecretStore().getSecretMetadata(scope);
        return metadata
          ? succeed(`Token metadata found for service: ${service}`, metadata)
          : { status: "missing", message: "No token found", data: null };
      },
    );
  }

  /** Asks the service itself. */
  async verify(payload: unknown): Promise<StatusAnswer<TokenVerdict>> {
    const { service } = Object(payload) as { service?: unknown };
    // Only when both checks pass is there no fault, and that is what makes the cast to string
    // below hold.
    const fault = isUserInitiated(payload) ? validateServiceName(service) : USER_ACTION_REQUIRED;
    if (fault) return { status: "error", data: { valid: false, error: fault } };
    const name = service as string;
    try {
      const token = await this.#getSecretStore().fetchSecret(buildTokenScope(name));
      // A missing token still counts as an answered question: status is success, and valid carries
      // the result.
      if (!token) return { status: "success", data: { valid: false, error: "No token found" } };
      const entry = getTokenVerificationEntry(name);
      if (!entry) {
        const error = `No verification endpoint configured for service: ${name}`;
        return { status: "error", data: { valid: false, error } };
      }
      // Only the call to the service is wrapped. A failure there becomes a verdict, while a
      // failing secret store lands in the catch below and gives no data.
      return { status: "success", data: await this.#askService(name, () => verifyToken(token, entry)) };
    } catch (error) {
      this.#logFailure("Failed to verify remote token", error);
      return { status: "error", data: null };
    }
  }

  /**
   * verifyToken turns timeouts and HTTP errors into verdicts itself, so what is caught here is
   * some other failure, such as a refused connection.
   */
  async #askService(service: string, verify: () => Promise<TokenVerdict>): Promise<TokenVerdict> {
    try {
      return await verify();
    } catch (error) {
      this.#logger.warn("Token verification network error", { service, errorMessage: messageOf(error) });
      return { valid: false, error: "Network error during verification" };
    }
  }

  async #answer<Data>(
    payload: unknown,
    failure: string,
    work: (service: string, scope: string) => StatusAnswer<Data> | Promise<StatusAnswer<Data>>,
  ): Promise<StatusAnswer<Data>> {
    const { service } = Object(payload) as { service?: unknown };
    const fault = validateServiceName(service);
    if (fault) return refuse(fault);
    try {
      // The await matters: without it a rejected promise would slip past this catch and reach the
      // caller as an error.
      return await work(service as string, buildTokenScope(service as string));
    } catch (error) {
      this.#logFailure(failure, error);
      return refuse(failure);
    }
  }

  #announce(during: string, metadata: TokenMetadata): void {
    const message = SettingsLegacyRendererChannel.TOKEN_CACHE_UPDATED;
    tellMainWindow({ message, during }, [metadata], this.#logger);
  }

  #logFailure(message: string, error: unknown): void {
    this.#logger.error(message, { errorType: errorTypeOf(error), errorMessage: messageOf(error) });
  }
}

/**
 * "Readwise" gives "api-token:Readwise". Case is kept, so "readwise" names another scope, although
 * the lookup of verification entries ignores case.
 */
function buildTokenScope(service: string): string {
  return `${TOKEN_TYPE}:${service}`;
}

/** What is wrong with a name. In a scope, a colon would end it. */
function validateServiceName(service: unknown): string | undefined {
  if (typeof service !== "string" || service.trim() === "") return "Service name is required";
  // Allows 1 to 64 ASCII letters, digits, underscores, spaces, dots and hyphens, so "a:b" and
  // "café" both fail.
  return /^[\w .-]{1,64}$/.test(service) ? undefined : "Invalid service name";
}

function succeed<Data>(message: string, data: Data): StatusAnswer<Data> {
  return { status: "success", message, data };
}

function refuse(message: string): Refused {
  return { status: "error", message, data: null };
}
