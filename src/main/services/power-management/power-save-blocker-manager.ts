import type { ShellPower } from "../../../shell/api/shell.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";

export interface AcquisitionHandle {
  /** Unique to this acquisition; its description is the reason. */
  readonly token: symbol;
  /** Further calls do nothing. */
  release(): void;
}

/** Keeps the machine awake while anybody needs it: all who do share one blocker. */
export class PowerSaveBlockerManager {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.power");
  readonly #blocker: Pick<ShellPower, "startBlocker" | "stopBlocker">;
  readonly #tokens = new Set<symbol>();
  #id: number | undefined;

  constructor(blocker: Pick<ShellPower, "startBlocker" | "stopBlocker">) {
    this.#blocker = blocker;
  }

  acquire(reason?: string): AcquisitionHandle {
    if (this.#tokens.size === 0) this.#id = this.#start(reason);
    const token = Symbol(reason);
    this.#tokens.add(token);
    return { token, release: () => this.release(token) };
  }

  release(token: symbol): void {
    if (this.#tokens.delete(token) && this.#tokens.size === 0) this.#stop();
  }

  /** Lets the machine sleep, whoever still needs it. */
  forceRelease(): void {
    this.#tokens.clear();
    this.#stop();
  }

  isActive(): boolean {
    return this.#id !== undefined;
  }

  getAcquisitionCount(): number {
    return this.#tokens.size;
  }

  #start(reason: string | undefined): number {
    try {
      return this.#blocker.startBlocker("prevent-app-suspension");
    } catch (error) {
      this.#logger.error("The machine's sleep could not be held off", { reason, error });
      throw error;
    }
  }

  #stop(): void {
    const id = this.#id;
    if (id === undefined) return;
    this.#id = undefined;
    try {
      this.#blocker.stopBlocker(id);
    } catch (error) {
      this.#logger.error("The machine's sleep could not be allowed again", { id, error });
    }
  }
}
