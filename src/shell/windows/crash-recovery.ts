import type { NamedLogger } from "../../main/core/logging/named-logger.ts";

const SHORT_TIME_MS = 60_000;
const MOST_IN_SHORT_TIME = 3;

export interface CrashRecoveryOptions {
  readonly reload: () => Promise<void>;
  readonly logger: NamedLogger;
}

/** Opens a page of ours again that has crashed or hung: its window would stay as it is. Not without end, when it always does. */
export class CrashRecovery {
  readonly #options: CrashRecoveryOptions;
  #crashes: readonly number[] = [];

  constructor(options: CrashRecoveryOptions) {
    this.#options = options;
  }

  recover(): void {
    const { reload, logger } = this.#options;
    const now = performance.now();
    this.#crashes = [...this.#crashes.filter((at) => now - at < SHORT_TIME_MS), now];
    const isHopeless = this.#crashes.length > MOST_IN_SHORT_TIME;
    logger.error(
      isHopeless ? "A page keeps failing, and is left alone" : "A page has failed, and is opened again",
    );
    if (!isHopeless)
      reload().catch((error) => logger.warn("A page that has failed was not opened again", { error }));
  }
}
