import type { UpdateCheckResult, UpdateStatus } from "../../../../shared/channels/system.ts";
import type { ToastPublisher } from "../../core/event-bus/toast-publisher.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";

/** What others need of the subsystem that keeps the application up to date. */
export interface AutoUpdateSubsystem {
  readonly updateCheckService: UpdateCheckService;
}

export interface UpdateCheckService {
  /** Checks whatever the settings say, and tells the user by toasts. */
  checkManually(logger: NamedLogger, toasts?: ToastPublisher): Promise<UpdateCheckResult>;
  /** The downloaded release that waits to be installed. */
  getPendingUpdate(): { readonly version: string; readonly downloadedAt: Date } | null;
  getUpdateStatus(): UpdateStatus;
  /** Quits the application and installs the pending update. */
  applyUpdate(logger: NamedLogger): void;
}
