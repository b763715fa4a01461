/*
 * Keeps the registered actions in a map keyed by id and tells the event bus when that map changes.
 * A declaration is prepared first, checked for approval builders that can't fire, then stored,
 * logged and published. Lookups and discovery read the same map, and discovery turns the prepared
 * definitions into metadata. A second map holds the actions that redact their receipts; removal
 * leaves it alone, so the two maps can differ after a deregistration.
 */
import { randomUUID } from "node:crypto";
import { ActionEventType } from "../../../../shared/channels/actions.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { SSEventType } from "../../core/event-bus/ss-event-type.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import type { RedactingAction } from "../receipts/redact-recorded-call.ts";
import type { ActionDefinition } from "./action-definition.ts";
import {
  type ActionDiscoveryFilter,
  type ActionMetadata,
  matchesFilter,
  toActionMetadata,
} from "./action-metadata.ts";
import { type PreparedActionDefinition, prepareActionDefinition } from "./prepare-action-definition.ts";
import { quietly } from "./quietly.ts";

export interface RegisteredAction {
  /**
   * The prepared form, which lookups hand out, not the object that the caller declared.
   */
  readonly definition: PreparedActionDefinition;
  /** The default is only reported: it would end work that nobody meant to limit. */
  readonly declaredTimeoutMs?: number;
  /**
   * True if the declaration left out sideEffectClass. It is recorded at registration from the
   * declaration itself, since the prepared definition is not what gets tested here.
   */
  readonly isImplicitlyRead: boolean;
}

/** The actions that exist just now, in the order of their registration. */
export class RegisteredActions {
  protected readonly logger = OTelLoggerFactory.getLogger("kestrune.services.action-registry");
  readonly #eventBus: CentralEventBus | undefined;
  readonly #actions = new Map<string, RegisteredAction>();
  /**
   * Filled only by register, and only for actions with at least one sanitizer. Neither way of
   * deregistering deletes from it.
   */
  readonly #redacting = new Map<string, RedactingAction>();

  constructor(eventBus?: CentralEventBus) {
    this.#eventBus = eventBus;
  }

  register<Input, Output>(declared: ActionDefinition<Input, Output>): void {
    // The callback lets the preparation ask whether an id is taken. This runs before either map
    // changes, so an exception here leaves both as they were.
    const definition = prepareActionDefinition(declared, (actionId) => this.#actions.has(actionId));
    this.#warnOfIdleBuilders(definition);
    const { id, domain, vaultScoped, tags, surfaces } = definition;
    const { agentExposable, sideEffectClass, isCompensation } = definition;
    this.#actions.set(id, {
      definition,
      declaredTimeoutMs: declared.timeoutMs,
      isImplicitlyRead: declared.sideEffectClass === undefined,
    });
    const { sanitizeInputForReceipt, sanitizeOutputForReceipt } = definition;
    if (sanitizeInputForReceipt || sanitizeOutputForReceipt) this.#redacting.set(id, definition);
    this.logger.info(`Action registered: ${id}`, {
      domain,
      vaultScoped,
      tags,
      surfaces,
      agentExposable,
      sideEffectClass,
      isCompensation,
    });
    this.publishEvent(ActionEventType.REGISTERED, { actionId: id, domain });
  }

  deregister(actionId: string): void {
    // Map.delete tells whether the id was there, so deregistering an unknown id, or the same one
    // twice, publishes nothing.
    if (this.#actions.delete(actionId)) this.publishEvent(ActionEventType.DEREGISTERED, { actionId });
  }

  /** Gives the number of actions removed. */
  deregisterDomain(domain: string): number {
    // Spreading the map collects the matching entries before the first deletion, and their number
    // is still at hand afterwards for the log and the event.
    const ids = [...this.#actions].filter(([, { definition }]) => definition.domain === domain);
    for (const [id] of ids) this.#actions.delete(id);
    const count = ids.length;
    if (count === 0) return 0;
    this.logger.info(`Deregistered ${count} actions for domain: ${domain}`);
    // One event stands for the whole domain: removing three actions publishes a single event with
    // count 3, and no DEREGISTERED event for each.
    this.publishEvent(ActionEventType.DOMAIN_DEREGISTERED, { domain, count });
    return count;
  }

  get(actionId: string): PreparedActionDefinition | undefined {
    return this.find(actionId)?.definition;
  }

  getDefinition(actionId: string): PreparedActionDefinition | undefined {
    return this.get(actionId);
  }

  /** Also one that is gone by now: its last calls may still be on their way into a record. */
  findRedactingAction(actionId: string): RedactingAction | undefined {
    return this.#redacting.get(actionId);
  }

  discover(filter: ActionDiscoveryFilter = {}): ActionMetadata[] {
    return [...this.#actions.values()]
      .filter(({ definition }) => matchesFilter(definition, filter))
      .map(({ definition }) => toActionMetadata(definition));
  }

  toMetadata(definition: PreparedActionDefinition): ActionMetadata {
    return toActionMetadata(definition);
  }

  /** Actions that count as reading only because nobody said what they do. */
  getImplicitlyReadIds(): string[] {
    return [...this.#actions].filter(([, { isImplicitlyRead }]) => isImplicitlyRead).map(([id]) => id);
  }

  /** Tells live trace views, and never fails. */
  publishEvent(eventType: ActionEventType, data: Readonly<Record<string, unknown>>): void {
    quietly(() => {
      const id = randomUUID();
      // Without a bus nothing is published. An event whose data has no executionId text correlates
      // with itself: register passes only actionId and domain, so correlationId equals id. Since
      // eventType comes after the spread, a field of that name in data can't replace it.
      this.#eventBus?.publish({
        id,
        type: SSEventType.SYSTEM_ACTION,
        timestamp: Date.now(),
        category: "SYSTEM",
        severity: "info",
        correlationId: typeof data.executionId === "string" ? data.executionId : id,
        data: { ...data, eventType },
      });
    });
  }

  protected find(actionId: string): RegisteredAction | undefined {
    return this.#actions.get(actionId);
  }

  /**
   * Only warns; register goes on to store the action either way.
   */
  #warnOfIdleBuilders(definition: PreparedActionDefinition): void {
    const { id: actionId, requiresApproval, hitl, buildPreviewPayload, buildApprovalPayload } = definition;
    if (buildPreviewPayload && !requiresApproval) {
      this.logger.warn(
        `Action '${actionId}' declares buildPreviewPayload but requiresApproval is not truthy — plan-preview will never fire`,
        { actionId, requiresApproval },
      );
    }
    // Either actor set to "required" is enough to keep this quiet. A missing hitl makes both
    // comparisons true, so it warns as well.
    if (buildApprovalPayload && hitl?.agent !== "required" && hitl?.plugin !== "required") {
      this.logger.warn(
        `Action '${actionId}' declares buildApprovalPayload but no HITL actor policy is set — inline approval will never fire`,
        { actionId, hitl },
      );
    }
  }
}
