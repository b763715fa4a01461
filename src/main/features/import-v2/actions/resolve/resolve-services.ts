/*
 * Wires up what the resolve actions work with, and asks the container for services at the moment
 * of use instead of while wiring. The locators and strategies are created at once, whereas the
 * receipt store, the datastore subsystem and the agent engine are looked up when a call needs
 * them. A service that is registered after the wiring is therefore still found.
 */
import { findService } from "../../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../../core/container/service-tokens.ts";
import { readScopeLock } from "../../../../services/agent/memory/scope/thread-scope-lock.ts";
import { BlockLocator } from "./block-locator.ts";
import type { ContextRateLimiter } from "./context-rate-limiter.ts";
import type { ResolveServices } from "./resolve-actions.ts";
import { ResourceLocator } from "./resource-locator.ts";
import { type ResourceDatastores, ResourceSchemeStrategy } from "./resource-scheme-strategy.ts";
import { ScopeComplianceGate } from "./scope-compliance-gate.ts";
import { SystemSchemeStrategy } from "./system-scheme-strategy.ts";

const RECEIPT_PERSIST_TIMEOUT_MS = 5_000;

/** What the actions work with. One budget of calls holds for all of them. */
export function createResolveServices(rateLimiter: ContextRateLimiter): ResolveServices {
  return {
    rateLimiter,
    getRegistryReceiptStore: () => findService(ServiceTokens.ReceiptStore) ?? null,
    receiptPersistTimeoutMs: RECEIPT_PERSIST_TIMEOUT_MS,
    blockLocator: new BlockLocator(),
    resourceLocator: new ResourceLocator(),
    systemStrategy: new SystemSchemeStrategy({ scopeGate: new ScopeComplianceGate(findThreadScopeLock) }),
    resourceStrategy: new ResourceSchemeStrategy(LATE_DATASTORES),
  };
}

/**
 * Passes calls on to the subsystem that the container holds at that time. Without one, indexing
 * throws, while asking for the resolver yields null, which the strategy turns into an error of its
 * own.
 */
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
  // Agents start after the window, and only they know how a conversation is limited.
  await findService(ServiceTokens.ActionRegistry)?.whenAllAreOffered();
  // Without an engine or metadata, the lock is read from an empty object.
  const engine = findService(ServiceTokens.AgentService)?.engine;
  return readScopeLock((await engine?.getThreadMetadata(threadId)) ?? {});
}
