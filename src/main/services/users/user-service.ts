/*
 * Answers the window's requests about the profile and its photo, and makes sure at the start that
 * there is an active user with a vault. A handler resolves the user's id, lets the image processor
 * and the user storage do the work, and turns errors into refusals with a code. A photo takes two
 * requests: selecting puts a copy among the uploads, and processing makes that copy the stored
 * photo. Changes of the photo are also published as events. Initialize must run first, because it
 * finds the active user and registers the handlers.
 */
import { extname } from "node:path";
import { UserServiceEvent, UserServiceIpcChannel } from "../../../../shared/channels/users.ts";
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { createSystemDatabaseAPI } from "../../database/create-system-database-api.ts";
import type { DatabaseAPI } from "../../database/database-api.ts";
import { initializeVaultDatabase } from "../../database/vault/initialize-vault-database.ts";
import { createSystemFileSystemAPI } from "../../filesystem/api/create-system-file-system-api.ts";
import { directResponsesOf } from "../../interfaces/SubSystem/base/direct-responses.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import { messageOf } from "../../libs/message-of.ts";
import { ImageProcessor } from "./image-processor.ts";
import { readImageFile } from "./read-image-file.ts";
import { showOpenDialogWindow } from "./show-open-dialog-window.ts";
import type { NewUser, User, UserUpdate } from "./user.ts";
import {
  type ProcessProfileImageRequest,
  type SelectProfileImageRequest,
  type UpdateUserProfileRequest,
  type UserProfile,
  userServiceChannelConfig,
} from "./user-service-channel-config.ts";
import { DEFAULT_USER_SERVICE_CONFIG, type UserServiceConfig } from "./user-service-config.ts";
import { UserStorage } from "./user-storage.ts";

const SERVICE_NAME = "user-service";
const SERVICE_VERSION = "1.0.0";
const DEFAULT_VAULT_NAME = "My Vault";
/** Stands for the active user in the window's requests. */
const ACTIVE_USER_ALIAS = "default";

/**
 * The filter merely narrows what the dialog offers. The content of the chosen file is checked
 * afterwards by readImageFile.
 */
const PROFILE_PHOTO_DIALOG = {
  title: "Choose Profile Photo",
  filters: [{ name: "Images", extensions: ["jpg", "jpeg", "png", "webp"] }],
  files: true,
  multiple: false,
  showHidden: false,
};

const responses = directResponsesOf(SERVICE_NAME);

type UserRequest = { readonly userId: string };

/** Knows who uses the application, sees to it that this user has a vault, and keeps the profile with its photo. */
export class UserService extends SubSystemBaseClass<typeof userServiceChannelConfig> {
  readonly serviceName = SERVICE_NAME;
  readonly #logger: NamedLogger;
  readonly #dbApi: DatabaseAPI;
  readonly #imageProcessor: ImageProcessor;
  readonly #storage: UserStorage;
  /**
   * Null until initialize has found the active user. It is not updated afterwards, whereas
   * getActiveUser asks the storage anew.
   */
  #defaultUserId: string | null = null;
  /**
   * The check that is running now, or undefined. Callers who come in the meantime get the same
   * promise.
   */
  #vaultCheck: Promise<void> | undefined;

  /** An override replaces its whole section of the configuration. */
  constructor(logger: NamedLogger, eventBus: CentralEventBus, overrides: Partial<UserServiceConfig> = {}) {
    super(eventBus, { subsystemName: SERVICE_NAME, channelConfig: userServiceChannelConfig });
    // Merges the top level only: an override of storage leaves the default image section in place,
    // but has to contain both storage values itself.
    const userConfig = { ...DEFAULT_USER_SERVICE_CONFIG, ...overrides };
    this.#logger = logger;
    this.#dbApi = createSystemDatabaseAPI();
    this.#imageProcessor = new ImageProcessor(userConfig, logger);
    this.#storage = new UserStorage(this.#dbApi, createSystemFileSystemAPI(), userConfig, logger);
  }

  /** Fails when there is no active user: the first launch has made one. */
  override async initialize(): Promise<void> {
    // The order matters. The base class comes first so that a later failure can be published, the
    // active user comes before the vault check, which needs the id, and the handlers come last, so
    // that no request is answered before the id is known.
    try {
      await super.initialize();
      await this.#storage.initialize();
      await this.#ensureActiveUserExists();
      await this.ensureUserHasVault();
      this.#setupIpcHandlers();
      this.publish(UserServiceEvent.SERVICE_INITIALIZED, { version: SERVICE_VERSION, timestamp: Date.now() });
    } catch (error) {
      this.#logger.error("[UserService] initialize - Failed", { error });
      // If the base class itself failed to start, the error is just logged and thrown on, without
      // an event.
      if (this.isInitialized) {
        this.publish(UserServiceEvent.SERVICE_ERROR, {
          error: messageOf(error),
          context: { action: "initialize" },
          timestamp: Date.now(),
        });
      }
      throw error;
    }
  }

  /**
   * Closes the storage before the base class cleans up, and leaves out the latter during a
   * shutdown. An error is written to the console and not passed on, so the caller can go on with
   * its own clean-up.
   */
  override async cleanup(): Promise<void> {
    try {
      await this.#storage.close();
      if (!this.isShuttingDown) await super.cleanup();
    } catch (error) {
      console.error("Error during user service shutdown:", error);
    }
  }

  getActiveUser(): Promise<User | null> {
    return this.#storage.getActiveUser();
  }

  /** From where the active user's mails come, as the profile has it. */
  getOwnAddress(): string | undefined {
    return this.#storage.getOwnAddress();
  }

  getUserById(userId: string): Promise<User | null> {
    return this.#storage.getUserById(userId);
  }

  getUserByEmail(email: string): Promise<User | null> {
    return this.#storage.getUserByEmail(email);
  }

  createUser(user: NewUser): Promise<User> {
    return this.#storage.createUser(user);
  }

  /**
   * Null means that there is no such user. Fields that are undefined in the update keep their
   * stored values.
   */
  updateUser(userId: string, update: UserUpdate): Promise<User | null> {
    return this.#storage.updateUser(userId, update);
  }

  deleteUser(userId: string): Promise<boolean> {
    return this.#storage.deleteUser(userId);
  }

  /** Who was active at the start. */
  getDefaultUserId(): string | null {
    return this.#defaultUserId;
  }

  async updateActiveUserOnboarding(
    onboarding: Pick<UserUpdate, "onboarding_step" | "onboarded" | "onboarded_at">,
  ): Promise<User> {
    // Picks the three fields by name, so that anything else in the object a caller passes can't
    // change the user.
    const { onboarding_step, onboarded, onboarded_at } = onboarding;
    try {
      const user = await this.getActiveUser();
      if (!user) throw new Error("No active user found");
      const updated = await this.updateUser(user.id, { onboarding_step, onboarded, onboarded_at });
      // Happens when the user disappears between being read and being updated.
      if (!updated) throw new Error("Failed to update user onboarding status");
      return updated;
    } catch (error) {
      this.#logger.error("[UserService] updateActiveUserOnboarding - Failed", { onboarding, error });
      throw error;
    }
  }

  /** Creates a first vault for a user without any. Never fails. */
  ensureUserHasVault(): Promise<void> {
    // Two checks at once would both find none.
    this.#vaultCheck ??= this.#createMissingVault().finally(() => {
      // Runs after the assignment above even when the check ends at once, because finally calls
      // back asynchronously. Once cleared, the next call checks again, for instance after the
      // vaults have been deleted.
      this.#vaultCheck = undefined;
    });
    return this.#vaultCheck;
  }

  /**
   * Catches its own errors, so a failed creation doesn't stop initialize; the service then runs
   * without a new vault.
   */
  async #createMissingVault(): Promise<void> {
    const userId = this.#defaultUserId;
    // The case when the check is asked for before initialize has found the active user.
    if (!userId) {
      this.#logger.warn("[UserService] ensureUserHasVault - No default user ID set, skipping");
      return;
    }
    try {
      // Resolved at the time of the check and inside the try, so a missing binding is logged like
      // other failures.
      const { vaultService } = DIContainer.getInstance().resolve(ServiceTokens.FileSystemInfra);
      if ((await vaultService.getUserVaults(userId)).length > 0) return;
      const { id: vaultId } = await vaultService.createVault(userId, DEFAULT_VAULT_NAME);
      // Needs the id that the vault service has just given, so it can't come earlier.
      await initializeVaultDatabase(this.#dbApi, vaultId);
      this.#logger.info("[UserService] ensureUserHasVault - Default vault created successfully", { vaultId });
    } catch (error) {
      this.#logger.error("[UserService] ensureUserHasVault - Failed to ensure user has vault", { error });
    }
  }

  async #ensureActiveUserExists(): Promise<void> {
    const user = await this.getActiveUser();
    if (!user) {
      this.#logger.error("[UserService] ensureActiveUserExists - CRITICAL ERROR", {
        advice: "Inspect the bootstrap: it should have created an active user during first launch.",
      });
      throw new Error(
        "No active user found in actors.db. This indicates a critical bootstrap failure. Bootstrap should have created an active user during first launch.",
      );
    }
    // From here on the alias in requests stands for this user.
    this.#defaultUserId = user.id;
    this.#logger.info("[UserService] ensureActiveUserExists - Active user found", { userId: user.id });
  }

  #setupIpcHandlers(): void {
    const channels = UserServiceIpcChannel;
    this.onIpcEvent(channels.SELECT_PROFILE_IMAGE, (request) => this.#handleSelectProfileImage(request));
    this.onIpcEvent(channels.PROCESS_PROFILE_IMAGE, (request) => this.#handleProcessProfileImage(request));
    this.onIpcEvent(channels.GET_PROFILE_IMAGE, (request) => this.#handleGetProfileImage(request));
    this.onIpcEvent(channels.DELETE_PROFILE_IMAGE, (request) => this.#handleDeleteProfileImage(request));
    this.onIpcEvent(channels.UPDATE_USER_PROFILE, (request) => this.#handleUpdateUserProfile(request));
    this.onIpcEvent(channels.GET_USER_PROFILE, (request) => this.#handleGetUserProfile(request));
  }

  /**
   * Shows the dialog, checks and reads the chosen file, puts a copy among the uploads and answers
   * with a preview. The user's stored photo stays as it is until the window sends tempPath back
   * for processing.
   */
  async #handleSelectProfileImage(request: SelectProfileImageRequest) {
    try {
      const userId = this.#resolveUserId(request.userId);
      const defaultPath = request.currentPhotoPath ?? undefined;
      const chosen = await showOpenDialogWindow({ ...PROFILE_PHOTO_DIALOG, defaultPath });
      // A failed dialog (null), a cancelled one and an empty list all give undefined here, and so
      // the same refusal.
      const path = chosen?.canceled ? undefined : chosen?.filePaths[0];
      if (!path) return responses.fail("USER_SELECT_CANCELLED", "No image selected");

      const image = await readImageFile(path, this.#imageProcessor);
      // The result is either the picture's bytes or a failed validation. Only the latter has an
      // error property, which tells the two apart.
      if ("error" in image) return responses.fail("IMAGE_VALIDATION_FAILED", image.error);
      // "Me.PNG" gives "png". A name without an extension gives an empty string, and saving then
      // fails with PROCESSING_ERROR.
      const tempPath = await this.#storage.saveToTemp(image, extname(path).slice(1).toLowerCase());
      const { dataUrl: previewDataUrl } = await this.#imageProcessor.generatePreview(image);
      // The MIME type in the answer is made from the format found in the bytes, not from the
      // file's name.
      const { format, size, dimensions } = await this.#imageProcessor.getImageInfo(image);
      this.publish(UserServiceEvent.PROFILE_IMAGE_SELECTED, {
        userId,
        tempPath,
        size,
        dimensions,
        timestamp: Date.now(),
      });
      return responses.succeed({ tempPath, previewDataUrl, mimeType: `image/${format}`, size, dimensions });
    } catch (error) {
      this.#logger.error("[UserService] Failed to select profile image", { error });
      return this.#failProcessing(error, "Failed to select image", request);
    }
  }

  async #handleProcessProfileImage(request: ProcessProfileImageRequest) {
    const { tempPath, cropData } = request;
    // Stands before the try because the catch block logs the id too.
    const userId = this.#resolveUserId(request.userId);
    try {
      // The path comes from the window, and the file behind it is read and finally deleted.
      // Without this check a path to some other file of the application would be treated the same
      // way.
      if (!(await this.#storage.isUpload(tempPath))) {
        return responses.fail("TEMP_FILE_NOT_FOUND", "Please select image again");
      }
      const image = await this.#storage.readFile(tempPath);
      const { format } = await this.#imageProcessor.getImageInfo(image);
      const { profile, thumbnail, metadata } = await this.#imageProcessor.processImage(image, cropData);
      const saved = await this.#storage.saveProfileImages(userId, profile, thumbnail, `image/${format}`);
      // Deleted only after the photo has been saved, so the upload is still there for another
      // attempt if an earlier step fails. Afterwards the same tempPath is refused with
      // TEMP_FILE_NOT_FOUND.
      await this.#storage.removeFile(tempPath);
      const { profilePath, thumbnailPath } = saved;
      this.publish(UserServiceEvent.PROFILE_IMAGE_PROCESSED, {
        userId,
        profilePath,
        thumbnailPath,
        metadata,
        timestamp: Date.now(),
      });
      // A processedAt in metadata would replace the one set here, since it is spread later.
      return responses.succeed({ ...saved, metadata: { processedAt: Date.now(), ...metadata } });
    } catch (error) {
      this.#logger.error("Failed to process profile image", { error, request, userId, tempPath });
      return this.#failProcessing(error, "Failed to process image", request);
    }
  }

  async #handleGetProfileImage({ userId }: UserRequest) {
    try {
      const { profilePath, thumbnailPath } = await this.#storage.getProfileImagePaths(
        this.#resolveUserId(userId),
      );
      return responses.succeed({
        profileUrl: profilePath && (await this.#storage.pathToWindowUrl(profilePath)),
        thumbnailUrl: thumbnailPath && (await this.#storage.pathToWindowUrl(thumbnailPath)),
      });
    } catch (error) {
      return this.#fail("FETCH_ERROR", error, "Failed to get profile image");
    }
  }

  async #handleDeleteProfileImage(request: UserRequest) {
    try {
      const userId = this.#resolveUserId(request.userId);
      // Two steps, because the storage keeps earlier photos besides the current one. Both must
      // succeed before the deletion is announced.
      await this.#storage.deleteProfileImages(userId);
      await this.#storage.deleteEarlierProfileImages(userId);
      this.publish(UserServiceEvent.PROFILE_IMAGE_DELETED, { userId, timestamp: Date.now() });
      return responses.succeed({ success: true });
    } catch (error) {
      return this.#fail("DELETE_ERROR", error, "Failed to delete profile image");
    }
  }

  async #handleUpdateUserProfile(request: UpdateUserProfileRequest) {
    try {
      // Translates the window's field names into those of the database. What the window left out
      // stays undefined and is not changed.
      const user = await this.updateUser(this.#resolveUserId(request.userId), {
        first_name: request.firstName,
        last_name: request.lastName,
        email: request.email,
        display_name: request.displayName,
      });
      return user
        ? responses.succeed({ user: toProfile(user) })
        : responses.fail("USER_NOT_FOUND", "User not found");
    } catch (error) {
      return this.#fail("UPDATE_ERROR", error, "Failed to update user profile");
    }
  }

  async #handleGetUserProfile({ userId }: UserRequest) {
    try {
      const user = await this.getUserById(this.#resolveUserId(userId));
      // An unknown user is no error here: the answer succeeds with null.
      return responses.succeed({ user: user && toProfile(user) });
    } catch (error) {
      return this.#fail("FETCH_ERROR", error, "Failed to get user profile");
    }
  }

  /**
   * Replaces the alias once the active user is known. Other ids pass unchanged, and so does
   * "default" as long as initialize has found nobody.
   */
  #resolveUserId(userId: string): string {
    return userId === ACTIVE_USER_ALIAS && this.#defaultUserId ? this.#defaultUserId : userId;
  }

  /**
   * For the two steps of choosing a photo: publishes the failure as an event besides refusing the
   * request. It doesn't log, so the callers do that first. The fallback is used when the error has
   * an empty message.
   */
  #failProcessing(error: unknown, fallback: string, context: UserRequest) {
    const message = messageOf(error) || fallback;
    this.publish(UserServiceEvent.PROFILE_IMAGE_ERROR, { error: message, context, timestamp: Date.now() });
    return responses.fail("PROCESSING_ERROR", message);
  }

  /**
   * For the other requests: logs the error and refuses with the given code, without an event.
   */
  #fail(code: string, error: unknown, fallback: string) {
    this.#logger.error(`[UserService] ${fallback}`, { error });
    return responses.fail(code, messageOf(error) || fallback);
  }
}

/**
 * Copies just the five fields of the profile, so other data of the user, such as the state of the
 * introduction, doesn't reach the window.
 */
function toProfile({ id, email, first_name, last_name, display_name }: User): UserProfile {
  return { id, email, firstName: first_name, lastName: last_name, displayName: display_name };
}
