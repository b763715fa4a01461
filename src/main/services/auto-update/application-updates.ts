import type { UpdateCheckResult, UpdateStatus } from "../../../../shared/channels/system.ts";
import type { ToastPublisher } from "../../core/event-bus/toast-publisher.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";

/** The downloaded release that waits to be installed. */
export interface PendingUpdate {
  readonly version: string;
  readonly downloadedAt: Date;
}

/** What others need to keep the application up to date. */
export interface ApplicationUpdates {
  /** Checks whatever the settings say, and tells the user by toasts. */
  checkManually(logger: NamedLogger, toasts?: ToastPublisher): Promise<UpdateCheckResult>;
  getPendingUpdate(): PendingUpdate | null;
  getUpdateStatus(): UpdateStatus;
  /** Quits the application and installs the pending update. */
  applyUpdate(logger: NamedLogger): void;
}
