import { z } from "zod";
import type { ActionWorkJob } from "../../../action-registry/work/action-work-job.ts";
import type { ScopeAuthority } from "../../../agent/memory/scope/build-scope-authority.ts";

const SnapshotSchema = z.object({
  snapshotId: z.string(),
  assemblyId: z.string(),
  vault: z.object({ vaultId: z.string() }),
  scopeAuthority: z.custom<ScopeAuthority>(
    (value) => z.looseObject({ effective: z.object(), decision: z.object() }).safeParse(value).success,
  ),
});

const Ids = z.array(z.string()).readonly().optional();

const RecoverySchema = z.object({
  snapshotId: z.string(),
  vaultId: z.string(),
  effectiveScopeParams: z.object({ projectId: z.string().optional(), datastoreIds: Ids }),
});

export type WorkContextRecovery = z.infer<typeof RecoverySchema>;

/** What its caller was allowed when a job was created. */
export function readWorkContextSnapshot(job: ActionWorkJob | undefined) {
  return SnapshotSchema.safeParse(job?.metadata?.workflowContextSnapshot).data;
}

/** The very ids of that. Undefined where there are none, null where they can't be read. */
export function readWorkContextRecovery(job: ActionWorkJob): WorkContextRecovery | null | undefined {
  const recovery = job.metadata?.workflowContextRecovery;
  return recovery === undefined ? undefined : (RecoverySchema.safeParse(recovery).data ?? null);
}
