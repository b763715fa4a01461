import type { DatastoreScope } from "../../../database/context/datastore-scope.ts";
import type { ScopeAuthority } from "../memory/scope/build-scope-authority.ts";
import type { ScopeParams } from "../memory/scope/scope-params.ts";

/** For which conversation a run works, and what it may read. */
export interface RunAuthority {
  readonly vaultId: string;
  readonly threadId: string;
  readonly effectiveScopeParams: ScopeParams;
  readonly scopeAuthority: ScopeAuthority;
  readonly datastoreScope?: DatastoreScope | undefined;
}

const authorities = new Map<string, RunAuthority>();

/** For actions that a run calls: the context of its agent doesn't always name a conversation. Gives what removes it. */
export function registerRunAuthority(runExecutionId: string, authority: RunAuthority): () => void {
  authorities.set(runExecutionId, authority);
  return () => {
    if (authorities.get(runExecutionId) === authority) authorities.delete(runExecutionId);
  };
}

/** Nothing for a run that has ended. */
export function getRunAuthority(runExecutionId: string | undefined): RunAuthority | undefined {
  return runExecutionId === undefined ? undefined : authorities.get(runExecutionId);
}
