import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ActionDefinition } from "../../action-registry/action-definition.ts";
import { PackageWorker } from "../packages/package-worker.ts";
import { buildPruneActionDefinitions } from "../retention/prune-action.ts";
import { SnapshotPrunes, type SnapshotPrunesServices } from "../retention/snapshot-prunes.ts";
import { TailPrunes, type TailPrunesServices } from "../retention/tail-prunes.ts";
import { IdleMaintenance, type IdleMaintenanceParts } from "./idle-maintenance.ts";
import { buildMaintenanceActions } from "./maintenance-actions.ts";
import { MaintenanceState } from "./maintenance-state.ts";
import { registerMaintenanceTasks } from "./maintenance-tasks.ts";

export type DatastoreUpkeepServices = Omit<
  IdleMaintenanceParts & SnapshotPrunesServices & TailPrunesServices,
  "state" | "worker"
>;

/** Keeps what the vaults take on the disk in bounds: by itself while nothing else goes on, and when the user asks. */
export class DatastoreUpkeep {
  readonly maintenance: IdleMaintenance;
  readonly snapshotPrunes: SnapshotPrunes;
  readonly tailPrunes: TailPrunes;
  readonly #services: DatastoreUpkeepServices;
  readonly #state = new MaintenanceState();
  // Of its own, so that nobody who looks at an attachment waits for it.
  readonly #worker: PackageWorker;
  #unregisterMaintenanceBusyCheck: (() => void) | undefined;

  constructor(services: DatastoreUpkeepServices) {
    this.#services = services;
    this.#worker = new PackageWorker(services.logger);
    const parts = { ...services, state: this.#state, worker: this.#worker };
    this.maintenance = new IdleMaintenance(parts);
    this.snapshotPrunes = new SnapshotPrunes(parts);
    this.tailPrunes = new TailPrunes(parts);
  }

  buildActions(): ActionDefinition[] {
    return [
      ...buildMaintenanceActions(this.maintenance),
      ...buildPruneActionDefinitions({ prune: this.snapshotPrunes.handlePruneAction }),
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
    await this.#worker.shutdown();
  }
}
