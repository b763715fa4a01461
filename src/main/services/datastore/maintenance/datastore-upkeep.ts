import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ActionDefinition } from "../../action-registry/action-definition.ts";
import { buildPruneActionDefinitions } from "../retention/prune-action.ts";
import type { Upkeep, UpkeepServices } from "./assemble-upkeep.ts";
import { buildMaintenanceActions } from "./maintenance-actions.ts";
import { MaintenanceState } from "./maintenance-state.ts";
import { registerMaintenanceTasks } from "./maintenance-tasks.ts";

export type DatastoreUpkeepServices = Omit<UpkeepServices, "state">;

/** Keeps what the vaults take on the disk in bounds: by itself while nothing else goes on, and when the user asks. */
export class DatastoreUpkeep {
  readonly #services: DatastoreUpkeepServices;
  readonly #state = new MaintenanceState();
  #upkeep: Promise<Upkeep> | undefined;
  #unregisterMaintenanceBusyCheck: (() => void) | undefined;

  constructor(services: DatastoreUpkeepServices) {
    this.#services = services;
  }

  /** Those who do the work. They are loaded when they are first needed, long after the start. */
  load(): Promise<Upkeep> {
    const services = { ...this.#services, state: this.#state };
    this.#upkeep ??= import("./assemble-upkeep.ts").then(({ assembleUpkeep }) => assembleUpkeep(services));
    return this.#upkeep;
  }

  buildActions(): ActionDefinition[] {
    const maintenance = async () => (await this.load()).maintenance;
    return [
      ...buildMaintenanceActions({
        reconcileStorage: async (...call) => (await maintenance()).reconcileStorage(...call),
        compactVectors: async (...call) => (await maintenance()).compactVectors(...call),
        reclaimSqliteSpace: async (...call) => (await maintenance()).reclaimSqliteSpace(...call),
        optimizeStorage: async (...call) => (await maintenance()).optimizeStorage(...call),
        verifyDatastoreChains: async (...call) => (await maintenance()).verifyDatastoreChains(...call),
      }),
      ...buildPruneActionDefinitions({
        prune: async (...call) => (await this.load()).snapshotPrunes.handlePruneAction(...call),
      }),
    ];
  }

  /** To be called once the actions are there. Without schedules, the upkeep is done only on request. */
  async schedule(): Promise<void> {
    const { deletions, logger } = this.#services;
    const scheduler = findService(ServiceTokens.SchedulerSubsystem);
    if (!scheduler) {
      const consequence = "storage reconciler will not run on a schedule";
      logger.warn(`[DatastoreSubsystem] SchedulerSubsystem not bound — ${consequence}`);
      return;
    }
    const isDeleting = () => deletions.isDeleting;
    this.#unregisterMaintenanceBusyCheck = await registerMaintenanceTasks(scheduler, isDeleting, logger);
  }

  /** Waits for what is at work, which ends as soon as it can. */
  async shutdown(): Promise<void> {
    this.#state.reconcilerStopped = true;
    try {
      this.#unregisterMaintenanceBusyCheck?.();
    } catch (error) {
      const details = { error: messageOf(error) };
      this.#services.logger.warn("[DatastoreSubsystem] Failed to remove maintenance busy-check", details);
    }
    this.#unregisterMaintenanceBusyCheck = undefined;
    await this.#state.whenSettled();
    await (await this.#upkeep)?.worker.shutdown();
  }
}
