/*
 * Runs update checks against the shell's event-based updater and turns its events into one
 * promised result per check. A request passes the policy first, then joins the running check or
 * starts one, whose handlers live until it ends. Persistent handlers cover the time between
 * checks, so a download that finishes after the time limit is still kept. Both paths store the
 * download in the same place, and every phase change goes through setStatus, which guards the
 * pending update and informs the publisher.
 */
import type { UpdateCheckResult, UpdateStatus } from "../../../../shared/channels/system.ts";
import type { ShellApplication } from "../../../shell/api/application.ts";
import type { ShellUpdater } from "../../../shell/api/updater.ts";
import type { ToastPublisher } from "../../core/event-bus/toast-publisher.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { ApplicationUpdates, PendingUpdate } from "./application-updates.ts";
import { showNativeAlert } from "./show-native-alert.ts";
import type { UpdateInstaller } from "./update-installer.ts";
import { policyBailout, type UpdateCheckContext, type UpdateSettings } from "./update-policy.ts";
import type { UpdateStatusPublisher } from "./update-status-publisher.ts";

/** A check waits for the download of what it finds. */
export const CHECK_TIMEOUT_MS = 10 * 60_000;
/**
 * An error phase falls back after this time unless another status comes first.
 */
const ERROR_AUTO_CLEAR_MS = 10_000;
/** The updater may fail to tidy up long after it has said that the release is there. */
const CLEANUP_ERROR = /ENOENT|ENOTEMPTY|EBUSY|EPERM|rmdir|unlink|remove|clean/i;

export interface UpdateCheckServiceParts {
  readonly application: Pick<ShellApplication, "isPackaged" | "version">;
  /** Absent where the application can't be replaced. */
  readonly updater: ShellUpdater | undefined;
  readonly installer: UpdateInstaller;
  /**
   * Called anew for each automatic check that gets as far as the setting, so a change takes effect
   * without a restart.
   */
  readonly findSettings: () => UpdateSettings;
}

/** Looks for newer releases, and keeps a downloaded one until the user installs it. */
export class UpdateCheckService implements ApplicationUpdates {
  readonly #parts: UpdateCheckServiceParts;
  /**
   * Written by setStatus alone, which keeps it from being idle or error while an update is
   * pending.
   */
  #status: UpdateStatus = { phase: "idle" };
  #statusPublisher: UpdateStatusPublisher | null = null;
  #errorClearTimeout: NodeJS.Timeout | undefined;
  #pendingUpdate: PendingUpdate | null = null;
  /**
   * Set and cleared along with #pendingUpdate; it decides how loudly a late clean-up error is
   * logged.
   */
  #hasDownloaded = false;
  /**
   * Present while a check runs. Later callers await it, and the persistent handlers leave events
   * to the check's own handlers.
   */
  #activeCheck: Promise<UpdateCheckResult> | undefined;
  #persistentHandlers: (() => void)[] = [];

  constructor(parts: UpdateCheckServiceParts) {
    this.#parts = parts;
  }

  /** Follows what the updater reports outside a check, such as a download that outlived it. */
  initializePersistentHandlers(logger: NamedLogger): void {
    const { updater } = this.#parts;
    // A second call would register the handlers twice and log each late error twice. After
    // shutdown the list is empty, so they can be registered again.
    if (!updater || this.#persistentHandlers.length > 0) return;
    this.#persistentHandlers = [
      updater.on("error", ({ message }) => this.#logLateError(message, logger)),
      updater.on("downloaded", ({ releaseName }) => {
        // During a check its own handler keeps the download. Between checks, an update that is
        // already pending is not replaced. Example: a check gives up after 10 minutes and the
        // download ends in minute 12; it is kept here, without an offer to restart.
        if (this.#activeCheck || this.#pendingUpdate) return;
        const { version } = this.#keepDownload(releaseName);
        logger.info("[UpdateCheckService] Late-arriving download captured (completed after check timeout)", {
          version,
        });
      }),
    ];
    logger.debug("[UpdateCheckService] Persistent handlers initialized");
  }

  setStatusPublisher(publisher: UpdateStatusPublisher | null): void {
    this.#statusPublisher = publisher;
  }

  /**
   * Stores, publishes and, for errors, schedules the return to idle. The stored status may differ
   * from the one passed in, and it is the stored one that is published.
   */
  setStatus(next: UpdateStatus): void {
    // However later checks end, the user can still install what is there.
    const isWeaker = next.phase === "idle" || next.phase === "error";
    // Example: 2.0.0 is pending and a new check finds nothing. "checking" is shown as it is, but
    // the idle that follows becomes ready with 2.0.0 again.
    this.#status = this.#pendingUpdate && isWeaker ? describeReady(this.#pendingUpdate) : next;
    this.#statusPublisher?.publish(this.#status);
    // The timer of an earlier error must go, or it would reset a newer phase, such as a check
    // started 5 seconds after the error, to idle.
    clearTimeout(this.#errorClearTimeout);
    if (this.#status.phase !== "error") return;
    this.#errorClearTimeout = setTimeout(() => this.setStatus({ phase: "idle" }), ERROR_AUTO_CLEAR_MS);
    // The timer alone must not keep the process alive.
    this.#errorClearTimeout.unref();
  }

  getUpdateStatus(): UpdateStatus {
    return this.#status;
  }

  getPendingUpdate(): PendingUpdate | null {
    return this.#pendingUpdate;
  }

  clearPendingUpdate(): void {
    // Must come before setStatus, which would otherwise turn idle back into ready.
    this.#pendingUpdate = null;
    this.#hasDownloaded = false;
    if (this.#status.phase === "ready") this.setStatus({ phase: "idle" });
  }

  applyUpdate(logger: NamedLogger): void {
    // May pass null, which the installer answers with a warning and nothing more.
    this.#parts.installer.install(this.#pendingUpdate, logger);
  }

  /**
   * Ignores the auto-update setting, since the user asked. The notification flag lets a refusal
   * raise a toast, if a publisher is given, and lets a finished download offer the restart.
   */
  checkManually(logger: NamedLogger, toasts?: ToastPublisher): Promise<UpdateCheckResult> {
    logger.info("[UpdateCheckService] Manual update check requested");
    const context = { respectAutoUpdateSetting: false, showToastNotifications: true };
    return this.checkForUpdates(context, logger, toasts);
  }

  checkAutomatically(logger: NamedLogger): Promise<UpdateCheckResult> {
    const { version } = this.#parts.application;
    logger.info("[UpdateCheckService] Automatic update check triggered", { time: Date.now(), version });
    const context = { respectAutoUpdateSetting: true, showToastNotifications: false };
    return this.checkForUpdates(context, logger);
  }

  /** Callers that come while a check runs get its result. */
  async checkForUpdates(
    context: UpdateCheckContext,
    logger: NamedLogger,
    toasts?: ToastPublisher,
  ): Promise<UpdateCheckResult> {
    logger.info("[UpdateCheckService] checkForUpdates ENTRY", {
      ...context,
      time: Date.now(),
      isCheckInFlight: this.#activeCheck !== undefined,
    });
    const { application, findSettings } = this.#parts;
    // Comes before joining a running check, so an automatic request is refused when the setting is
    // off even while a manual check runs.
    const refusal = policyBailout(context, application.isPackaged, findSettings, logger, toasts);
    if (refusal) return refusal;
    if (this.#activeCheck) {
      logger.info("[UpdateCheckService] Update check already in progress — returning existing promise");
      return this.#activeCheck;
    }
    // The context of the caller that starts the check governs it: a manual caller that joins an
    // automatic check gets its result, but no offer to restart.
    this.#activeCheck = this.#runCheck(context, logger);
    try {
      return await this.#activeCheck;
    } finally {
      // Cleared however the check ends, or later callers would keep getting the old result.
      this.#activeCheck = undefined;
    }
  }

  shutdown(): void {
    for (const remove of this.#persistentHandlers) remove();
    this.#persistentHandlers = [];
    clearTimeout(this.#errorClearTimeout);
    this.#parts.installer.shutdown();
    this.#statusPublisher = null;
  }

  /**
   * Bridges updater events to a promise. The first call of end decides the result; later ones
   * change nothing. Failures resolve with status "error" instead of rejecting.
   */
  async #runCheck(context: UpdateCheckContext, logger: NamedLogger): Promise<UpdateCheckResult> {
    const { updater } = this.#parts;
    const { promise: ended, resolve: end } = Promise.withResolvers<UpdateCheckResult>();
    const fail = (error: string) => {
      logger.error("[UpdateCheckService] Update check failed", { error });
      this.setStatus({ phase: "error", since: Date.now(), message: error });
      end({ status: "error", message: "Updates could not be checked.", error });
    };
    if (!updater) {
      fail("This installation can't update itself.");
      return ended;
    }
    // Registered before check() is called, so that an event raised during that call is not missed.
    const handlers = [
      updater.on("available", ({ releaseName: version }) =>
        this.setStatus({ phase: "downloading", since: Date.now(), ...(version && { version }) }),
      ),
      updater.on("not-available", () => {
        this.setStatus({ phase: "idle" });
        end({ status: "up-to-date" });
      }),
      updater.on("downloaded", ({ releaseName }) => {
        const { version } = this.#keepDownload(releaseName);
        // The result is settled before the dialog opens and the offer is not awaited, so the
        // caller does not wait for the user's answer.
        end({ status: "downloaded", version });
        if (context.showToastNotifications) void this.#offerRestart(version, logger);
      }),
      updater.on("error", ({ message }) => fail(message)),
    ];
    // Covers the download too, not just the first answer. It ends the waiting, but does not stop
    // the updater.
    const timer = setTimeout(() => fail("The update service took too long to answer."), CHECK_TIMEOUT_MS);
    try {
      this.setStatus({ phase: "checking", since: Date.now() });
      updater.check();
      return await ended;
    } catch (error) {
      // A throw from check() takes the same path as an error event, so the status and the result
      // agree.
      fail(messageOf(error));
      return await ended;
    } finally {
      clearTimeout(timer);
      // Without this, each further check would add handlers, and one event would be handled
      // several times.
      for (const remove of handlers) remove();
    }
  }

  /**
   * A release without a name is kept as "unknown". The update is stored before the status is set,
   * so that both tell of the same version.
   */
  #keepDownload(releaseName = "unknown"): PendingUpdate {
    const update = { version: releaseName, downloadedAt: new Date() };
    this.#hasDownloaded = true;
    this.#pendingUpdate = update;
    this.setStatus(describeReady(update));
    return update;
  }

  async #offerRestart(version: string, logger: NamedLogger): Promise<void> {
    const answer = await showNativeAlert({
      message: "An update is ready to install.",
      detail: `Version ${version} is installed when Kestrune restarts.`,
      buttons: ["Restart now", "Later"],
      cancelId: 1,
    });
    // 0 is "Restart now". "Later", at index 1, and a box that could not be shown, at -1, leave the
    // update pending.
    if (answer === 0) this.applyUpdate(logger);
  }

  #logLateError(message: string, logger: NamedLogger): void {
    if (this.#activeCheck) return;
    const details = { error: message, hasPendingUpdate: this.#pendingUpdate !== null };
    // Example: "EBUSY: resource busy" is a debug entry once a download is kept, but a warning when
    // there is none. Neither changes the status.
    if (this.#hasDownloaded && CLEANUP_ERROR.test(message)) {
      logger.debug("[UpdateCheckService] Clean-up error after a download ignored", details);
    } else {
      const hasDownloaded = this.#hasDownloaded;
      logger.warn("[UpdateCheckService] Updater error outside a check", { ...details, hasDownloaded });
    }
  }
}

function describeReady({ version, downloadedAt }: PendingUpdate): UpdateStatus {
  return { phase: "ready", version, downloadedAt: downloadedAt.getTime() };
}
