/*
 * Keeps a set of the deletions that have not settled yet, from which `count` and `whenSettled`
 * answer, and separately holds a power blocker while some work runs. The two are independent:
 * `track` takes no blocker, and `whileAwake` does not add to the set.
 */
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { AcquisitionHandle } from "../../power-management/power-save-blocker-manager.ts";

/** Knows what is being deleted at this moment, and keeps the machine awake for it. */
export class RunningDeletions {
  readonly #logger: NamedLogger;
  readonly #inFlight = new Set<Promise<unknown>>();

  constructor(logger: NamedLogger) {
    this.#logger = logger;
  }

  get count(): number {
    return this.#inFlight.size;
  }

  async track<Result>(deletion: Promise<Result>): Promise<Result> {
    this.#inFlight.add(deletion);
    try {
      // The `await` matters: without it, `finally` would take the deletion out of the set while it
      // still runs. A failed one leaves the set too, and its error reaches the caller.
      return await deletion;
    } finally {
      this.#inFlight.delete(deletion);
    }
  }

  async whenSettled(): Promise<void> {
    // Waits for those in the set at the time of the call, not for later ones. A failed deletion
    // does not make this fail.
    await Promise.allSettled(this.#inFlight);
  }

  async whileAwake<Result>(work: () => Promise<Result>): Promise<Result> {
    const handle = this.#acquirePowerBlocker();
    try {
      return await work();
    } finally {
      this.#releasePowerBlocker(handle);
    }
  }

  #acquirePowerBlocker(): AcquisitionHandle | undefined {
    try {
      // An error here is logged, and the work runs without a blocker. The handle is then
      // undefined, so there is nothing to release.
      return findService(ServiceTokens.PowerManagementSubsystem)?.acquire("datastore-delete");
    } catch (error) {
      const details = { error: messageOf(error) };
      this.#logger.warn("[DatastoreSubsystem] Failed to acquire delete power blocker", details);
      return undefined;
    }
  }

  #releasePowerBlocker(handle: AcquisitionHandle | undefined): void {
    try {
      if (handle) findService(ServiceTokens.PowerManagementSubsystem)?.release(handle);
    } catch (error) {
      const details = { error: messageOf(error) };
      this.#logger.warn("[DatastoreSubsystem] Failed to release delete power blocker", details);
    }
  }
}
