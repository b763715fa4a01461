import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { ActionDefinition } from "../../../services/action-registry/action-definition.ts";
import type { ActionRegistry } from "../../../services/action-registry/action-registry.ts";
import type { ScheduledUpdateCallbacks } from "../orchestration/schedules/scheduled-update-callbacks.ts";
import type { ScheduledUpdates } from "../orchestration/schedules/scheduled-updates.ts";
import { buildImportActions, IMPORT_DOMAIN } from "./build-import-actions.ts";
import { buildScheduledUpdateAction, connectScheduledUpdates } from "./build-scheduled-update-action.ts";
import type { ImportHandlers } from "./import-handlers.ts";
import {
  buildPromoteReferenceAction,
  PROMOTE_REFERENCE_ACTION_ID,
} from "./promotion/promote-reference-action.ts";
import { ContextRateLimiter } from "./resolve/context-rate-limiter.ts";
import { RESOLVE_ACTION_IDS, registerResolveActions } from "./resolve/register-resolve-actions.ts";
import { buildDiscoverRoamGraphsAction } from "./roam/discover-roam-graphs-action.ts";

/** Offers the work of the import subsystem, and the files behind what it has imported, to agents and programs outside. */
export class ImportActions {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.features.import-v2");
  readonly #imports: ImportHandlers;
  #actionRegistry: ActionRegistry | undefined;
  #blockResolveFileRateLimiter: ContextRateLimiter | undefined;
  #scheduledUpdates: Promise<ScheduledUpdates> | undefined;

  constructor(imports: ImportHandlers) {
    this.#imports = imports;
  }

  async initialize(): Promise<void> {
    this.#actionRegistry = findService(ServiceTokens.ActionRegistry);
    this.registerActions();
    // Their tasks may be due at once.
    await this.#imports.sources.reregisterScheduledTaskHandlers();
  }

  async shutdown(): Promise<void> {
    (await this.#scheduledUpdates)?.shutdown();
    this.#scheduledUpdates = undefined;
    this.#actionRegistry?.deregisterDomain(IMPORT_DOMAIN);
    for (const actionId of [...RESOLVE_ACTION_IDS, PROMOTE_REFERENCE_ACTION_ID]) {
      this.#actionRegistry?.deregister(actionId);
    }
    this.#actionRegistry = undefined;
    this.#blockResolveFileRateLimiter?.clearAll();
    this.#blockResolveFileRateLimiter = undefined;
  }

  registerActions(): void {
    if (!this.#actionRegistry) return;
    const callbacks = connectScheduledUpdates(this.#imports);
    const actions = [
      ...buildImportActions(this.#imports, findService(ServiceTokens.CentralEventBus)),
      buildDiscoverRoamGraphsAction(this.#imports.sources) as ActionDefinition,
      buildScheduledUpdateAction(() => this.#loadScheduledUpdates(callbacks)) as ActionDefinition,
      buildPromoteReferenceAction(this.#imports) as ActionDefinition,
    ];
    for (const action of actions) this.#actionRegistry.register(action);
    this.registerBlockResolveFileAction();
    const count = actions.length + RESOLVE_ACTION_IDS.length;
    this.#logger.info(`Registered ${count} import domain actions`);
  }

  /** Tells whether there is a registry to offer them in. */
  registerBlockResolveFileAction(): boolean {
    if (!this.#actionRegistry) return false;
    this.#blockResolveFileRateLimiter = new ContextRateLimiter();
    registerResolveActions(this.#actionRegistry, this.#blockResolveFileRateLimiter);
    return true;
  }

  #loadScheduledUpdates(callbacks: ScheduledUpdateCallbacks): Promise<ScheduledUpdates> {
    this.#scheduledUpdates ??= import("../orchestration/schedules/scheduled-updates.ts").then(
      (module) => new module.ScheduledUpdates(callbacks, this.#logger),
    );
    return this.#scheduledUpdates;
  }
}
