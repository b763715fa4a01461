import type { ShellUpdater } from "../../../shell/api/updater.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { PendingUpdate } from "./application-updates.ts";

const APPLY_UPDATE_RETRY_GUARD_MS = 30_000;

export interface UpdateInstallerParts {
  readonly updater: ShellUpdater | undefined;
  /** What ends the application once everything has stopped, in place of the plain end. */
  readonly quitIntent: { set(intent: { readonly kind: string; resume(): void }): void; clear(): void };
  /** Begins the end: everything is stopped first. */
  readonly quit: () => void;
  /** For when everything has stopped already. */
  readonly endWithoutUpdate: () => void;
}

/** Ends the application in such a way that it starts again as the new release. */
export class UpdateInstaller {
  readonly #parts: UpdateInstallerParts;
  #isApplying = false;
  #guard: NodeJS.Timeout | undefined;

  constructor(parts: UpdateInstallerParts) {
    this.#parts = parts;
  }

  install(update: PendingUpdate | null, logger: NamedLogger): void {
    if (this.#isApplying) {
      logger.warn("[UpdateCheckService] applyUpdate already in progress — ignoring duplicate call");
      return;
    }
    if (!update) {
      logger.warn("[UpdateCheckService] applyUpdate called but no pending update");
      return;
    }
    this.#isApplying = true;
    logger.info("[UpdateCheckService] Applying update and restarting", {
      version: update.version,
      downloadedAt: update.downloadedAt.toISOString(),
    });
    const { quitIntent, quit } = this.#parts;
    quitIntent.set({ kind: "install-update", resume: () => this.#installNow(logger) });
    try {
      quit();
    } catch (error) {
      logger.error("[UpdateCheckService] Quitting failed; the update can be installed again", {
        error: messageOf(error),
      });
      quitIntent.clear();
      this.#isApplying = false;
    }
  }

  shutdown(): void {
    clearTimeout(this.#guard);
  }

  #installNow(logger: NamedLogger): void {
    const startedAt = Date.now();
    this.#guard = setTimeout(() => {
      const elapsedMs = Date.now() - startedAt;
      logger.warn("[UpdateCheckService] The install step did not end the process", { elapsedMs });
      this.#giveUp();
    }, APPLY_UPDATE_RETRY_GUARD_MS);
    this.#guard.unref();
    try {
      this.#parts.updater?.quitAndInstall();
    } catch (error) {
      logger.error("[UpdateCheckService] Installing failed; quitting without the update", {
        error: messageOf(error),
      });
      this.#giveUp();
    }
  }

  // Everything has stopped: a process that lived on could do nothing, and would keep the next start out.
  #giveUp(): void {
    clearTimeout(this.#guard);
    this.#parts.quitIntent.clear();
    this.#parts.endWithoutUpdate();
  }
}
