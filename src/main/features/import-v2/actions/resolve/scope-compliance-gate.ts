/*
 * Decides whether an actor may reach a datastore. The scope of the context comes first and binds
 * everybody; users are then done, while for others the lock of the conversation is fetched and a
 * policy gives the verdict. The two scope functions stand outside the class, so the resource
 * strategy can apply the same rules without a gate.
 */
import type { ExecutionContext } from "../../../../database/context/execution-context.ts";
import { vaultDatabaseName } from "../../../../database/vault-names.ts";
import type { ThreadScopeLock } from "../../../../services/agent/memory/scope/thread-scope-lock.ts";
import { ScopeCompliancePolicy } from "../../../../services/agent/policy/scope-compliance-policy.ts";
import type { LocatedTarget } from "./located-target.ts";
import type { ResolveRequest } from "./resolve-result.ts";

export type FindScopeLock = (threadId: string) => Promise<ThreadScopeLock | null>;

interface ScopeQuestion extends ResolveRequest {
  readonly toolId: string;
  readonly datastore: Pick<LocatedTarget, "vaultId" | "datastoreKey">;
}

export interface ScopeVerdict {
  readonly allowed: boolean;
  readonly reason?: string;
}

/** Keeps everybody to the datastores of their context, and agents also to those of their conversation. */
export class ScopeComplianceGate {
  readonly #policy = new ScopeCompliancePolicy();
  readonly #findScopeLock: FindScopeLock;

  constructor(findScopeLock: FindScopeLock) {
    this.#findScopeLock = findScopeLock;
  }

  async check(
    { toolId, datastore, threadId, agentId, actor }: ScopeQuestion,
    ctx: ExecutionContext,
  ): Promise<ScopeVerdict> {
    if (restrictsDatastores(ctx) && !isInDatastoreScope(datastore, ctx)) {
      return { allowed: false, reason: "datastore out of scope" };
    }
    if (actor === "user") return { allowed: true };
    // A lock is looked up only for a call that belongs to a thread. If there is none, the policy
    // gets no scopeLock key at all.
    const scopeLock = threadId === undefined ? null : await this.#findScopeLock(threadId);
    return this.#policy.check(
      toolId,
      { datastoreId: datastore.datastoreKey },
      { executionId: ctx.id, agentId, actorType: actor, ...(scopeLock && { scopeLock }) },
    );
  }
}

/**
 * An empty list counts as no restriction, just like a missing scope. Ask this before
 * isInDatastoreScope, which answers false in both cases.
 */
export function restrictsDatastores({ capabilities }: ExecutionContext): boolean {
  return Boolean(capabilities.data.datastoreScope?.datastoreIds.length);
}

/** Datastores of different vaults have the same row keys. */
export function isInDatastoreScope(
  { vaultId, datastoreKey }: Pick<LocatedTarget, "vaultId" | "datastoreKey">,
  { capabilities }: ExecutionContext,
): boolean {
  const scope = capabilities.data.datastoreScope;
  // Both vault ids go through vaultDatabaseName, so they are compared in the same form.
  return (
    scope !== undefined &&
    vaultDatabaseName(scope.vaultId) === vaultDatabaseName(vaultId) &&
    scope.datastoreIds.includes(datastoreKey)
  );
}
