import { findService } from "../../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../../core/container/service-tokens.ts";
import type { ActionRegistry } from "../../../../services/action-registry/action-registry.ts";
import { BlockLocator } from "./block-locator.ts";
import type { ContextRateLimiter } from "./context-rate-limiter.ts";
import {
  buildResolveFileAction,
  buildResolveFilePathAction,
  buildResolveResourceBytesAction,
} from "./resolve-actions.ts";
import { ResourceLocator } from "./resource-locator.ts";
import { type ResourceDatastores, ResourceSchemeStrategy } from "./resource-scheme-strategy.ts";
import { ScopeComplianceGate } from "./scope-compliance-gate.ts";
import { SystemSchemeStrategy } from "./system-scheme-strategy.ts";

const RECEIPT_PERSIST_TIMEOUT_MS = 5_000;

/** These share their domains with actions of other subsystems. */
export const RESOLVE_ACTION_IDS = ["block.resolveFile", "block.resolveFilePath", "resource.resolveBytes"];

/** One budget of calls holds for all of them. */
export function registerResolveActions(registry: ActionRegistry, rateLimiter: ContextRateLimiter): void {
  const services = {
    rateLimiter,
    getRegistryReceiptStore: () => findService(ServiceTokens.ReceiptStore) ?? null,
    receiptPersistTimeoutMs: RECEIPT_PERSIST_TIMEOUT_MS,
    blockLocator: new BlockLocator(),
    resourceLocator: new ResourceLocator(),
    systemStrategy: new SystemSchemeStrategy({ scopeGate: new ScopeComplianceGate(findThreadScopeLock) }),
    resourceStrategy: new ResourceSchemeStrategy(LATE_DATASTORES),
  };
  registry.register(buildResolveFileAction(services));
  registry.register(buildResolveFilePathAction(services));
  registry.register(buildResolveResourceBytesAction(services));
}

const LATE_DATASTORES: ResourceDatastores = {
  async ensureResourceIndexForDatastore(datastoreDir, guid) {
    const datastores = findService(ServiceTokens.DatastoreSubsystem);
    if (!datastores) {
      throw new Error(
        "block.resolveFile: DatastoreSubsystem not available in DI for ensureResourceIndexForDatastore",
      );
    }
    await datastores.ensureResourceIndexForDatastore(datastoreDir, guid);
  },
  getResourceResolver: () => findService(ServiceTokens.DatastoreSubsystem)?.getResourceResolver() ?? null,
};

async function findThreadScopeLock(threadId: string) {
  const engine = findService(ServiceTokens.AgentService)?.engine;
  return (await engine?.getThreadMetadata(threadId))?.scopeLock;
}
