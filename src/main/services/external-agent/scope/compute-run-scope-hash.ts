import { canonicalJson } from "../../agent/memory/canonical-json.ts";
import { digestOf } from "../../agent/memory/digest.ts";
import type { ScopeParams } from "../../agent/memory/scope/scope-params.ts";
import type { ThreadScopeLock } from "../../agent/memory/scope/thread-scope-lock.ts";

export interface RunScopeIdentity {
  readonly vaultId: string;
  readonly threadId: string;
  readonly effectiveScopeParams: ScopeParams | undefined;
  readonly lockedScope: ThreadScopeLock | null;
}

/** Names what a run may read. Whoever sends it back makes sure that nothing else is read by now. */
export function computeRunScopeHash(identity: RunScopeIdentity): string {
  const { vaultId, threadId, effectiveScopeParams, lockedScope } = identity;
  return digestOf(
    canonicalJson({
      version: 2,
      kind: "external-agent-effective-scope",
      vaultId,
      threadId,
      effectiveScopeParams: withoutOpenDimensions(effectiveScopeParams),
      lockedScope,
    }),
  );
}

/** An empty list restricts as little as none. */
function withoutOpenDimensions(params: ScopeParams = {}): ScopeParams | null {
  const restricting = Object.entries(params).filter(
    ([, value]) => value !== undefined && !(Array.isArray(value) && value.length === 0),
  );
  return restricting.length > 0 ? Object.fromEntries(restricting) : null;
}
