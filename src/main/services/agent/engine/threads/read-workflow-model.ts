/*
 * Picks the model choice out of a job's metadata and renames its provider field to the one that
 * runs expect.
 */
import { z } from "zod";
import type { AgentJob } from "../../jobs/agent-job.ts";
import type { NamedModel } from "../../runs/prepare-run-model.ts";
import { ModelChoiceSchema } from "../../workflows/knowledge-query/knowledge-step.ts";

const WorkflowMetadataSchema = z.object({
  context: z.object({ scopeParams: z.object({ modelConfig: ModelChoiceSchema }) }),
});

/** The model with which a workflow was asked to work. */
export function readWorkflowModel({ metadata }: Pick<AgentJob, "metadata">): NamedModel | undefined {
  // Metadata of another shape isn't an error: safeParse then has no data, and the result is
  // undefined.
  const choice = WorkflowMetadataSchema.safeParse(metadata).data?.context.scopeParams.modelConfig;
  return choice && { modelId: choice.modelId, providerId: choice.provider };
}
