import type { DatastoreScope } from "../../../../database/context/datastore-scope.ts";
import { toScopeParams } from "../scope/scope-params.ts";

interface PrivateScopeRequest {
  readonly snapshotId: string;
  readonly vaultId: string;
  readonly datastoreScope?: DatastoreScope;
}

export type PrivateRuntimeScopeSnapshot = NonNullable<ReturnType<typeof buildPrivateRuntimeScopeSnapshot>>;

/** With it, the work of a job can keep to the scope of who asked for it. It is never published. */
export function buildPrivateRuntimeScopeSnapshot({
  snapshotId,
  vaultId,
  datastoreScope,
}: PrivateScopeRequest) {
  if (!datastoreScope) return undefined;
  return {
    version: 1,
    snapshotId,
    vaultId,
    effectiveScopeParams: toScopeParams(datastoreScope),
    visibility: "private-runtime",
    redaction: {
      rawInput: "omitted",
      selectedBlockIds: "omitted",
      rawScopeIds: "retained-private-runtime",
      promptText: "omitted",
    },
  } as const;
}
