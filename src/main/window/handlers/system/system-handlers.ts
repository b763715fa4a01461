/*
 * Handles what the window asks of the whole application: alerts, deletion of data, quitting and
 * updates. Requests that delete data first ask whether the application may end, then delete, then
 * quit, and an error on the way leaves it running. Where the window needs an answer before the
 * application goes, the quit or the installation is put off by FAREWELL_MS. Services are looked up
 * in the container at the time of a request, except for the event bus, which has to be bound
 * before an instance is made.
 */
import { z } from "zod";
import {
  type AlertAnswer,
  type AlertRequest,
  type ClearUserDataResult,
  type PendingUpdateAnswer,
  SystemIpcChannel,
  type UpdateCheckResult,
  type UpdateStatus,
} from "../../../../../shared/channels/system.ts";
import { CLEAR_DATA_CATEGORIES } from "../../../../../shared/user-data/clear-data-categories.ts";
import { DIContainer } from "../../../core/container/di-container.ts";
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { ToastPublisher } from "../../../core/event-bus/toast-publisher.ts";
import { BaseIpcHandler } from "../../../core/events/base-ipc-handler.ts";
import {
  type HandlerConfig,
  HandlerDomain,
  type HandlerMetadata,
} from "../../../core/events/handler-family.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { getPlatformShell } from "../../../core/platform/platform-shell.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ApplicationUpdates } from "../../../services/auto-update/application-updates.ts";
import { readRequest } from "../read-request.ts";
import { type DeletionType, deleteData } from "./delete-data.ts";

/** The window gets its answer before the application goes. */
const FAREWELL_MS = 500;
const UPDATE_WARNING_MS = 5_000;
/** Of all categories of data, only this one goes without a new start. */
const CACHE_ONLY = "cacheAndTemp";

/**
 * These fields are spread into the options of the message box, so a field added here also reaches
 * the platform's dialog.
 */
const AlertSchema: z.ZodType<AlertRequest> = z.object({
  title: z.string(),
  message: z.string(),
  type: z.enum(["none", "info", "error", "question", "warning"]),
});

/** Answers what the window asks of the application as a whole. */
export class SystemHandlers extends BaseIpcHandler {
  /**
   * Shared by getInstance and createInstance. The config of the first call is kept, and that of
   * later calls is ignored.
   */
  static #instance: SystemHandlers | undefined;

  readonly domain = HandlerDomain.SYSTEM;
  readonly logger = OTelLoggerFactory.getLogger("kestrune.handlers.system");
  readonly toastPublisher = new ToastPublisher(
    DIContainer.getInstance().resolve(ServiceTokens.CentralEventBus),
    "system-handlers",
  );

  static getMetadata(): HandlerMetadata {
    return { domain: HandlerDomain.SYSTEM, dependencies: [], requiredServices: [] };
  }

  static getInstance(config: HandlerConfig): SystemHandlers {
    SystemHandlers.#instance ??= new SystemHandlers(config);
    return SystemHandlers.#instance;
  }

  createInstance(config: HandlerConfig): SystemHandlers {
    return SystemHandlers.getInstance(config);
  }

  override setup(): void {
    this.logger.info("System handlers setup complete");
    this.registerHandlers();
  }

  override cleanup(): void {
    this.logger.info("Cleaning up system handlers");
    this.removeAllHandlers();
  }

  override registerHandlers(): void {
    const channels = SystemIpcChannel;
    this.registerHandler(channels.ALERT_DIALOGUE, (_event, payload) => this.#showAlert(payload));
    this.registerHandler(channels.DELETE_ALL_SOURCE_DATA, () =>
      this.#deleteAndQuit("kestrune.db", "Deleting source data", "Failed to delete source data"),
    );
    this.registerHandler(channels.DELETE_ALL_DATA, () =>
      this.#deleteAndQuit("all", "Deleting all data", "Failed to delete all data"),
    );
    this.registerHandler(channels.CLEAR_USER_DATA, (_event, payload) => this.#clearUserData(payload));
    // Goes through the lifecycle handler, whereas the deletions below quit through the platform
    // shell, since they have asked for consent beforehand.
    this.registerHandler(channels.QUIT, () =>
      DIContainer.getInstance().resolve(ServiceTokens.AppLifecycleHandler).quit(),
    );
    this.registerListener(channels.SYSTEM_EVENT, () => this.logger.info("System event received"));
    this.registerHandler(channels.GET_ALL_LOGS, () => this.logger.info("Getting all logs"));
    this.registerHandler(channels.CHECK_FOR_UPDATES, () => this.#checkForUpdates());
    this.registerHandler(channels.APPLY_UPDATE, () => this.#applyUpdate());
    this.registerHandler(channels.GET_PENDING_UPDATE, () => this.#describePendingUpdate());
    this.registerHandler(
      channels.GET_UPDATE_STATUS,
      (): UpdateStatus => findUpdateService()?.getUpdateStatus() ?? { phase: "idle" },
    );
  }

  /**
   * Reports a no as an answer with an error status, and a failure by throwing. Most other handlers
   * here turn a failure into an answer or just log it, so the caller of this one must expect a
   * rejection.
   */
  async #showAlert(payload: unknown): Promise<AlertAnswer> {
    this.logger.info("Alert dialog requested", { payload });
    try {
      const alert = readRequest(AlertSchema, payload);
      // The answer is a position in this list of buttons. OK has to stay first, because 0 is what
      // counts as a yes below; 1 or -1 is a denial.
      const answer = await getPlatformShell().dialogs.messageBox({ ...alert, buttons: ["OK", "Cancel"] });
      return answer === 0
        ? { status: "success", message: "User confirmed" }
        : { status: "error", message: "User denied" };
    } catch (error) {
      this.logger.error("Alert dialog failed", { error: messageOf(error) });
      throw error;
    }
  }

  /**
   * Resolves to nothing whether the user declined, the deletion failed or it all worked, so the
   * window cannot tell these apart. The quit comes after the deletion in the same try: if
   * deleteData throws, the application stays open.
   */
  async #deleteAndQuit(type: DeletionType, start: string, failure: string): Promise<void> {
    this.logger.info(start);
    try {
      if (!(await isQuitAgreed())) return;
      await deleteData(type);
      getPlatformShell().application.quit();
    } catch (error) {
      this.logger.error(failure, { error: messageOf(error) });
    }
  }

  /**
   * Looks at the categories just to decide whether to ask, and hands the payload on unchanged to
   * the cleaner. A declined request carries isDeclined, which sets it apart from a failure.
   */
  async #clearUserData(payload: unknown): Promise<ClearUserDataResult> {
    try {
      // Object() turns null or undefined into an empty object, which can be destructured without
      // an error.
      const { categories } = Object(payload) as { categories?: unknown };
      this.logger.info("Clearing user data", { categories });
      // An array becomes a string joined by commas, so ["cacheAndTemp"] equals the constant and
      // ["cacheAndTemp", "agents"] does not. Caches alone need no question, and the vaults are not
      // even looked at for them.
      const isAsked = String(categories) !== CACHE_ONLY && !(await wouldAllStay(categories));
      if (isAsked && !(await isQuitAgreed())) return { success: false, results: {}, isDeclined: true };
      const cleaner = DIContainer.getInstance().resolve(ServiceTokens.UserDataCleaner);
      const result = await cleaner.clearUserData(payload);
      const { success, results } = result;
      this.logger.info("Clear user data completed", { success, categories: Object.keys(results), results });
      // Starts a timer and returns at once, so the result below is still delivered before the
      // application quits.
      this.#restartIfDue(result);
      return result;
    } catch (error) {
      this.logger.error("Failed to clear user data", { error: messageOf(error) });
      return { success: false, results: {} };
    }
  }

  /**
   * Judges by the categories in the results, not by those that were requested.
   */
  #restartIfDue({ success, results, restartRequired }: ClearUserDataResult): void {
    const categories = Object.keys(results);
    const isCacheOnly = String(categories) === CACHE_ONLY;
    // The cleaner's restartRequired decides if it is given, even when false. Otherwise a success
    // quits unless caches were all it cleared: results with agents quit, results with just
    // cacheAndTemp do not. A failure never quits, whatever the flag says.
    if (success && (restartRequired ?? !isCacheOnly)) {
      this.logger.info("Data cleared - quitting app for fresh start", { success });
      setTimeout(() => getPlatformShell().application.quit(), FAREWELL_MS);
    } else if (!success) {
      // The user reads what has failed, and tries again or closes the application.
      this.logger.warn("Clear user data failed - skipping app restart", { categories });
    } else if (isCacheOnly) {
      this.logger.info("Cache-only clear — skipping app restart");
    }
  }

  /**
   * Answers in every case, also when the check throws. The toast for that shows a general
   * sentence, while the actual message goes into the error field of the answer and the log.
   */
  async #checkForUpdates(): Promise<UpdateCheckResult> {
    this.logger.info("Manual update check requested");
    try {
      const updates = findUpdateService();
      const result = updates
        ? await updates.checkManually(this.logger, this.toastPublisher)
        : this.#refuseUpdateCheck();
      this.logger.info("Manual update check completed", { status: result.status });
      return result;
    } catch (error) {
      this.logger.error("Failed to check for updates", { error: messageOf(error) });
      const message = "An unexpected error occurred while checking for updates.";
      this.toastPublisher.error(message);
      return { status: "error", message, error: messageOf(error) };
    }
  }

  // Only an installed application can be replaced by a newer one.
  #refuseUpdateCheck(): UpdateCheckResult {
    // A packaged application ought to have the service, so its absence is an error here. The catch
    // in #checkForUpdates turns it into an answer and a toast.
    if (getPlatformShell().application.isPackaged) throw new Error("The update service is not running");
    const message =
      "Update checks are not available in development mode. Build and package the app to test updates.";
    this.toastPublisher.warning(message, { duration: UPDATE_WARNING_MS });
    return { status: "dev-mode", message };
  }

  #applyUpdate(): { status: "restarting" | "no-update" } {
    const updates = findUpdateService();
    // Covers two cases at once: no update service, and a service with nothing to install.
    if (!updates?.getPendingUpdate()) {
      this.logger.warn("Apply update called but no pending update available");
      return { status: "no-update" };
    }
    this.logger.info("Applying update and restarting");
    this.toastPublisher.info("Installing update and restarting...");
    // Uses the service found above rather than looking it up again when the timer fires. An error
    // thrown in this callback reaches no catch of this class, as the request has been answered by
    // then.
    setTimeout(() => updates.applyUpdate(this.logger), FAREWELL_MS);
    return { status: "restarting" };
  }

  #describePendingUpdate(): PendingUpdateAnswer {
    const update = findUpdateService()?.getPendingUpdate();
    if (!update) return { hasPendingUpdate: false };
    const { version, downloadedAt } = update;
    // The date crosses to the window as an ISO string, so the epoch arrives as
    // "1970-01-01T00:00:00.000Z".
    return { hasPendingUpdate: true, version, downloadedAt: downloadedAt.toISOString() };
  }
}

/** Whoever deletes data also ends what works, and is asked before. */
const isQuitAgreed = async () =>
  (await findService(ServiceTokens.AppLifecycleHandler)?.isQuitAgreed()) ?? true;

/** All that was chosen stays if the vaults do: then nothing has to end either. */
async function wouldAllStay(categories: unknown): Promise<boolean> {
  // Anything but a list counts as nothing chosen, which ends in false below, so the user is asked.
  const chosen = Array.isArray(categories) ? categories : [];
  // Two requests depend on the vaults: every category at once, in any order, or the vaults alone.
  // A mix such as vaults and agents returns false, since the agents would go even if the vaults
  // stayed.
  const isEverything = CLEAR_DATA_CATEGORIES.every((category) => chosen.includes(category));
  if (!isEverything && String(chosen) !== "vaults") return false;
  // Loaded on demand, so requests without this question do not pay for the module.
  const { wouldVaultsStay } = await import("../../user-data/clear-vaults-data.ts");
  // Their deletion says itself what is wrong.
  return wouldVaultsStay().catch(() => false);
}

/**
 * Checks the binding first, so that callers can treat a missing updater as an ordinary undefined,
 * as is the case in development.
 */
function findUpdateService(): ApplicationUpdates | undefined {
  const container = DIContainer.getInstance();
  return container.hasBinding(ServiceTokens.AutoUpdateSubsystem)
    ? container.resolve(ServiceTokens.AutoUpdateSubsystem).updateCheckService
    : undefined;
}
