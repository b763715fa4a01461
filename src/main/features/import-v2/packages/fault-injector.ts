/*
 * Makes the write path throw at labels armed beforehand. `configure` replaces the armed set,
 * `maybeThrow` looks a label up in it, and `reset` empties it. The set lives as long as the
 * injector, so whoever arms it has to reset it, or later work on the same instance stops too.
 */
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { FAULT_LABELS, type FaultLabel } from "./fault-labels.ts";

const log = OTelLoggerFactory.getLogger("kestrune.import-v2.fault");
const ALL_LABELS: readonly string[] = Object.freeze(Object.values(FAULT_LABELS));

export class FaultInjectedError extends Error {
  override readonly name = "FaultInjectedError";
  readonly label: string;

  constructor(label: string) {
    super(`Fault injected at label: ${label}`);
    this.label = label;
  }
}

/** Ends the write path at the armed points, and leaves on disk what a crash there would leave. */
export class FaultInjector {
  #throwAt: ReadonlySet<string> = new Set();

  maybeThrow(label: FaultLabel): void {
    if (this.#throwAt.size > 0 && this.#throwAt.has(label)) throw new FaultInjectedError(label);
  }

  configure({ throwAt }: { readonly throwAt: readonly string[] }): void {
    // Unknown labels are logged but armed all the same; no label typed as `FaultLabel` can match
    // them.
    const unknownLabels = throwAt.filter((label) => !ALL_LABELS.includes(label));
    if (unknownLabels.length > 0) {
      log.warn("FaultInjector.configure received labels not in the canonical catalog", { unknownLabels });
    }
    this.#throwAt = new Set(throwAt);
  }

  reset(): void {
    this.#throwAt = new Set();
  }

  getAllLabels(): readonly string[] {
    return ALL_LABELS;
  }
}

/** Each thread has its own. */
export const faultInjector = new FaultInjector();
