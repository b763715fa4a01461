import type { ActionWorkHandlerRequest } from "../../../action-registry/work/action-work-descriptor.ts";
import type { HydrationReceipt } from "./hydration-receipt.ts";
import { readWorkContextSnapshot } from "./work-context-snapshot.ts";

/** From what, and for whom, a text was derived. It is stored with the text. */
export function buildContextProvenance(
  { actionId, actionContext, job }: Pick<ActionWorkHandlerRequest, "actionId" | "actionContext" | "job">,
  receipt: HydrationReceipt,
) {
  const snapshot = readWorkContextSnapshot(job);
  const counts = {
    selected_count: receipt.selectedCount,
    skipped_count: receipt.skippedCount,
    omitted_count: receipt.omittedCount,
    trimmed_count: receipt.trimmedCount,
  };
  return {
    ...(snapshot && { context_snapshot_id: snapshot.snapshotId, context_assembly_id: snapshot.assemblyId }),
    action_id: actionId,
    invocation_id: actionContext.executionId,
    ...(job && { job_id: job.jobId }),
    selected_source_summary: {
      input_block_count: receipt.inputBlockCount,
      ...counts,
      token_estimate: receipt.tokenEstimate,
      selected_block_ids_hash: receipt.selectedBlockIdsHash,
    },
    hydration_policy: {
      policy_version: receipt.policyVersion,
      ...counts,
      decision_counts: receipt.decisionCounts,
      redaction: {
        raw_block_text: receipt.redaction.rawBlockText,
        raw_block_ids: receipt.redaction.rawBlockIds,
      },
    },
  };
}
