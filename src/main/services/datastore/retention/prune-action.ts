/*
 * Wraps a prune handler in an action definition for the action registry. The schemas describe the
 * handler's request and response, and running the action passes the input on unchanged, so which
 * snapshots go is up to the handler.
 */
import type { ActionDefinition } from "../../action-registry/action-definition.ts";
import {
  type ExecutePruneRequest,
  ExecutePruneRequestSchema,
  type ExecutePruneResponse,
  ExecutePruneResponseSchema,
} from "./retention-records.ts";

export interface PruneHandler {
  prune(input: ExecutePruneRequest, signal?: AbortSignal): Promise<ExecutePruneResponse>;
}

/**
 * 30 times 60,000 ms, which is half an hour.
 */
const PRUNE_TIMEOUT_MS = 30 * 60_000;

export function buildPruneActionDefinitions(handler: PruneHandler): ActionDefinition[] {
  const prune: ActionDefinition<ExecutePruneRequest, ExecutePruneResponse> = {
    id: "maintenance.prune",
    name: "Prune Snapshots",
    description: "Remove the old snapshots of a vault's datastores that can be rebuilt from the later ones",
    domain: "maintenance",
    inputSchema: ExecutePruneRequestSchema,
    outputSchema: ExecutePruneResponseSchema,
    hitl: { agent: "required", plugin: "required" },
    requiresApproval: true,
    vaultScoped: false,
    idempotent: true,
    longRunning: true,
    agentExposable: false,
    tags: ["maintenance", "storage", "retention", "prune", "destructive"],
    surfaces: ["in-app"],
    sideEffectClass: "destructive",
    trustLevel: "trusted",
    concurrencyPolicy: "exclusive",
    timeoutMs: PRUNE_TIMEOUT_MS,
    // The signal has to be passed on, or an abort would never reach the handler.
    execute: (input, { abortSignal }) => handler.prune(input, abortSignal),
    // Takes nothing from the request, so the approval text is the same whatever the input covers.
    buildApprovalPayload: () => ({
      action: "Prune snapshots",
      summary: "Permanently remove verified full snapshots to reclaim disk.",
      description:
        "Removes each verified intermediate full snapshot whose reconstruction is re-proven against the live delta chain. The chain tip, unverified links, and rewind targets are kept.",
      impact:
        "Pruned full snapshots are permanently removed; reconstruction relies on the verified delta chain. This is irreversible.",
    }),
  };
  // The cast drops the specific request and response types to fit the general list.
  return [prune as ActionDefinition];
}
