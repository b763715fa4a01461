/*
 * Connects the settings channels to their work and turns failures into answers the window can
 * show. Requests about the account, the user, onboarding and settings go to services from the
 * container. Token requests go to one ServiceTokenRequests and the trying of a model key to
 * tryModelKey; both get a function that fetches the secret store on demand. Preparing the secure
 * storage records its outcome in a field, which the status channel reports without touching the
 * storage.
 */
import { z } from "zod";
import {
  type SecureStorageStatus,
  SettingsLegacyIpcChannel,
  SettingsLegacyRendererChannel,
  type SettingsUpdate,
} from "../../../../../shared/channels/settings-legacy.ts";
import { DIContainer } from "../../../core/container/di-container.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { BaseIpcHandler } from "../../../core/events/base-ipc-handler.ts";
import {
  type HandlerConfig,
  HandlerDomain,
  type HandlerMetadata,
} from "../../../core/events/handler-family.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { getPlatformShell } from "../../../core/platform/platform-shell.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { PlaintextFallbackRequiredError } from "../../../services/secrets/plaintext-fallback-required-error.ts";
import type { SecretStore } from "../../../services/secrets/secret-store.ts";
import { type User, UserUpdateSchema } from "../../../services/users/user.ts";
import type { UserService } from "../../../services/users/user-service.ts";
import type { Account, OlderResult, OnboardingAnswer, Refused, StatusAnswer } from "../older-channels.ts";
import { readRequest } from "../read-request.ts";
import { isUserInitiated, ServiceTokenRequests, USER_ACTION_REQUIRED } from "./service-token-requests.ts";
import { tellMainWindow } from "./tell-main-window.ts";
import { tryModelKey } from "./try-model-key.ts";

const OnboardingSchema = UserUpdateSchema.pick({
  onboarded: true,
  onboarding_step: true,
  onboarded_at: true,
});
/**
 * The picked fields are all that the window can change here. Others, such as active, are dropped
 * on reading and never reach updateUser.
 */
const SaveUserSchema = z.object({
  data: UserUpdateSchema.pick({
    first_name: true,
    last_name: true,
    email: true,
    display_name: true,
    onboarded: true,
    onboarding_step: true,
    onboarded_at: true,
  }),
});
/**
 * z.unknown() would also take undefined, so the refinement insists on a value. False, 0 and null
 * are values and pass.
 */
const SettingSchema: z.ZodType<SettingsUpdate> = z.object({
  key: z.string().min(1),
  value: z.unknown().refine((value) => value !== undefined, "No value given"),
});

/** Answers what the window asks about its user, the global settings and the tokens of outside services. */
export class SettingsHandlers extends BaseIpcHandler {
  static #instance: SettingsHandlers | undefined;

  readonly domain = HandlerDomain.SETTINGS;
  readonly logger = OTelLoggerFactory.getLogger("kestrune.handlers.settings");
  readonly #container = DIContainer.getInstance();
  /**
   * Filled by #getSecretStore at first use and kept from then on.
   */
  #secretStore: SecretStore | undefined;
  /**
   * Kept in memory only, so a new instance begins at "not-attempted", whatever an earlier one had
   * prepared.
   */
  #secureStorageStatus: SecureStorageStatus = { state: "not-attempted" };

  constructor(config: HandlerConfig) {
    super(config);
    this.logger.info("Settings handlers initialized");
  }

  static getMetadata(): HandlerMetadata {
    return { domain: HandlerDomain.SETTINGS, dependencies: [HandlerDomain.SYSTEM], requiredServices: [] };
  }

  /**
   * The config counts only in the first call; later calls get the existing instance and theirs is
   * ignored.
   */
  static getInstance(config: HandlerConfig): SettingsHandlers {
    SettingsHandlers.#instance ??= new SettingsHandlers(config);
    return SettingsHandlers.#instance;
  }

  /**
   * Gives a separate instance with its own storage status and leaves the shared one alone.
   */
  createInstance(config: HandlerConfig): SettingsHandlers {
    return new SettingsHandlers(config);
  }

  override registerHandlers(): void {
    const channels = SettingsLegacyIpcChannel;
    // Passing a function keeps registration from resolving the secret store, which happens only
    // when a request first needs it.
    const tokens = new ServiceTokenRequests(() => this.#getSecretStore(), this.logger);
    this.#answer(channels.ACCOUNT_FETCH, () => this.#fetchAccount());
    this.#answer(channels.SAVE_USER, (payload) => this.#saveUser(payload));
    this.#answer(channels.SET_ONBOARDING, (payload) => this.#setOnboarding(payload));
    this.#answer(channels.SAVE_SETTINGS, (payload) => this.#saveSettings(payload));
    this.#answer(channels.SET_TOKEN, (payload) => tokens.store(payload));
    this.#answer(channels.DELETE_TOKEN, (payload) => tokens.delete(payload));
    this.#answer(channels.GET_SECURE_TOKEN, (payload) => tokens.show(payload));
    this.#answer(channels.VERIFY_REMOTE_TOKEN, (payload) => tokens.verify(payload));
    this.#answer(channels.TRY_MODEL_KEY, (payload) => tryModelKey(payload, () => this.#getSecretStore()));
    this.#answer(channels.GET_TOKEN_METADATA, (payload) => tokens.describe(payload));
    // The field is read at each request, so the answer follows the latest attempt to prepare the
    // storage.
    this.#answer(channels.GET_SECURE_STORAGE_STATUS, () => ({
      status: "success",
      data: this.#secureStorageStatus,
    }));
    this.#answer(channels.PREPARE_SECURE_STORAGE, (payload) => this.#prepareSecureStorage(payload));
  }

  /**
   * The type parameter ties each handler to the result its channel promises, so a mismatch fails
   * at compile time. The event is dropped, as the handlers work from the payload alone.
   */
  #answer<Channel extends string>(
    channel: Channel,
    handler: (payload: unknown) => OlderResult<Channel>,
  ): void {
    this.registerHandler(channel, (_event, payload) => handler(payload));
  }

  async #fetchAccount(): Promise<Account | Refused> {
    this.logger.info("Fetching User Account");
    try {
      const user = await this.#getUsers().getActiveUser();
      // Having no active user is no failure here: the account is still answered, with the settings
      // and the version.
      this.logger.info("Active User fetched from UserService", { id: user?.id });
      const settings = this.#container.resolve(ServiceTokens.SettingsService).getAllSettings();
      this.logger.info("Settings from DB", { settings });
      const { version, isPackaged } = getPlatformShell().application;
      return { user, settings, version, isPackaged, osEnv: process.platform, isBeta: false };
    } catch (error) {
      return this.#fail("Failed to fetch account", error);
    }
  }

  async #saveUser(payload: unknown): Promise<StatusAnswer<User | null>> {
    try {
      // Read before the user is looked up, so an unfit payload ends in the catch without touching
      // the user service.
      const { data: fields } = readRequest(SaveUserSchema, payload);
      const user = await this.#getUsers().getActiveUser();
      if (!user) {
        this.logger.error("Failed to save user: No active user found");
        return refuse("No active user found");
      }
      const updated = await this.#getUsers().updateUser(user.id, fields);
      this.logger.info("User updated successfully via UserService", { userId: user.id });
      return { status: "success", message: "User updated successfully", data: updated };
    } catch (error) {
      return this.#fail("Failed to save user", error);
    }
  }

  /**
   * Answers with a success flag instead of the status that the other requests here use, so it
   * can't share #fail.
   */
  async #setOnboarding(payload: unknown): Promise<OnboardingAnswer> {
    this.logger.info("Updating onboarding status via UserService", { payload });
    try {
      // The payload is read while the argument is built, so one that does not fit throws before
      // the update is called.
      const user = await this.#getUsers().updateActiveUserOnboarding(readRequest(OnboardingSchema, payload));
      const { id: userId, onboarded, onboarding_step } = user;
      this.logger.info("Onboarding updated successfully in actors.db", {
        userId,
        onboarded,
        onboarding_step,
      });
      return { success: true, message: "Onboarding updated successfully", data: user };
    } catch (error) {
      const message = "Failed to update onboarding";
      console.error("[SettingsHandlers]", error);
      this.logger.error(message, { error });
      return { success: false, message };
    }
  }

  async #saveSettings(payload: unknown): Promise<StatusAnswer<null>> {
    const failure = "Failed to save settings";
    this.logger.info("Saving Settings");
    try {
      const update = readRequest(SettingSchema, payload);
      const settings = this.#container.resolve(ServiceTokens.SettingsService);
      // The service can turn a setting down by returning false. The window is then told nothing,
      // since it would show a value that was not stored.
      if (!settings.saveSettings(update.key, update.value)) return refuse(failure);
      const message = SettingsLegacyRendererChannel.SETTINGS_UPDATED;
      // The channel given as during serves only the warning that is logged when there is no window
      // to tell.
      tellMainWindow({ message, during: SettingsLegacyIpcChannel.SAVE_SETTINGS }, update, this.logger);
      return { status: "success", message: "settings saved successfully", data: null };
    } catch (error) {
      return this.#fail(failure, error);
    }
  }

  async #prepareSecureStorage(payload: unknown): Promise<StatusAnswer<SecureStorageStatus>> {
    if (!isUserInitiated(payload)) return refuse(USER_ACTION_REQUIRED);
    // The cast holds because the check above found userInitiated on the payload, which rules out
    // null and undefined.
    const { acceptPlaintextFallback } = payload as { acceptPlaintextFallback?: unknown };
    try {
      await this.#getSecretStore().prepareForUserInitiatedAccess({
        acceptPlaintextFallback: acceptPlaintextFallback === true,
      });
      // Set only after the preparation has succeeded. A later attempt that fails replaces it, so
      // "ready" can be lost again.
      this.#secureStorageStatus = { state: "ready", preparedAt: Date.now() };
      return { status: "success", message: "Secure storage is ready", data: this.#secureStorageStatus };
    } catch (error) {
      return this.#explainUnpreparedStorage(error);
    }
  }

  /**
   * Tells a missing consent from a real failure. Both replace the recorded status, but only the
   * first puts a question to the user, who can agree by asking again with acceptPlaintextFallback
   * set to true.
   */
  #explainUnpreparedStorage(error: unknown): StatusAnswer<SecureStorageStatus> {
    if (!(error instanceof PlaintextFallbackRequiredError)) {
      this.#secureStorageStatus = { state: "failed", error: messageOf(error) };
      const message = "Secure storage could not be prepared";
      return { status: "error", message, data: this.#secureStorageStatus };
    }
    const status = "plaintext-fallback-required";
    this.#secureStorageStatus = { state: status, backend: "basic_text", error: error.message };
    const message =
      "Linux secure storage is using plaintext fallback. Continue only if you accept that tokens will not be OS-encrypted on this system.";
    return { status, message, data: this.#secureStorageStatus };
  }

  /**
   * Resolved at each call, unlike the secret store, so a service bound later is picked up.
   */
  #getUsers(): UserService {
    return this.#container.resolve(ServiceTokens.UserService);
  }

  #getSecretStore(): SecretStore {
    // If resolving throws, nothing is kept and the next request tries again. Once it has
    // succeeded, a new binding goes unnoticed by this instance.
    this.#secretStore ??= this.#container.resolve(ServiceTokens.SecretStore);
    return this.#secretStore;
  }

  /**
   * The cause goes to the log, while the window gets only the fixed message.
   */
  #fail(message: string, error: unknown): Refused {
    this.logger.error(message, { error: messageOf(error) });
    return refuse(message);
  }
}

function refuse(message: string): Refused {
  return { status: "error", message, data: null };
}
