import { PowerEventType } from "../../../../../shared/channels/power.ts";
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { PowerManagementSubsystem } from "../../../services/power-management/power-management-subsystem.ts";
import type { ActiveImport } from "./active-import.ts";
import type { ImportAnnouncer } from "./import-announcer.ts";

type Power = Pick<PowerManagementSubsystem, "acquire" | "release">;

export interface ImportPowerParts {
  readonly logger: NamedLogger;
  readonly announcer: Pick<ImportAnnouncer, "suspended" | "resumed">;
  readonly listImports: () => Iterable<ActiveImport>;
}

/** Keeps the machine awake for the imports, and tells which of them it sends to sleep all the same. */
export class ImportPower {
  readonly #parts: ImportPowerParts;
  readonly #activeBlockerHandles = new Map<string, ReturnType<Power["acquire"]>>();
  readonly #suspended = new Map<string, ActiveImport>();
  #power: Power | undefined;

  constructor(parts: ImportPowerParts) {
    this.#parts = parts;
  }

  /** Without power management imports run as well. */
  use(power: Power | undefined): void {
    this.#power = power;
  }

  /** Returns how to stop listening. Everything happens within the notice: the machine won't wait. */
  subscribeToOsPowerEvents(eventBus: Pick<CentralEventBus, "subscribe">): readonly (() => void)[] {
    return [
      eventBus.subscribe(PowerEventType.SUSPEND, () => this.#suspend()),
      eventBus.subscribe(PowerEventType.RESUME, () => this.settleSuspended()),
    ];
  }

  keepAwake(importId: string): void {
    if (!this.#power) return;
    try {
      this.#activeBlockerHandles.set(importId, this.#power.acquire(`import:${importId}`));
    } catch (error) {
      const message = "powerManagementSubsystem.acquire threw — import will proceed without sleep protection";
      this.#parts.logger.warn(message, { importId, error });
    }
  }

  letSleep(importId: string): void {
    const handle = this.#activeBlockerHandles.get(importId);
    this.#activeBlockerHandles.delete(importId);
    this.#suspended.delete(importId);
    if (handle) this.#power?.release(handle);
  }

  letAllSleep(): void {
    for (const importId of this.#activeBlockerHandles.keys()) {
      try {
        this.letSleep(importId);
      } catch (error) {
        const message = "Error releasing power blocker handle during shutdown";
        this.#parts.logger.error(message, { importId, error });
      }
    }
  }

  /** Ends the suspension of all imports that the machine has sent to sleep. */
  settleSuspended(): void {
    for (const active of this.#suspended.values()) this.#parts.announcer.resumed(active);
    this.#suspended.clear();
  }

  #suspend(): void {
    const { logger, announcer, listImports } = this.#parts;
    for (const active of listImports()) {
      const { importId } = active;
      const details = { metric: "power.suspend.while_importing", platform: process.platform, importId };
      logger.warn("power:suspend_while_importing", details);
      this.#suspended.set(importId, active);
      announcer.suspended(active);
    }
  }
}
