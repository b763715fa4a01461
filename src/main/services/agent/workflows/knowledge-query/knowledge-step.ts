import { z } from "zod";
import type { PipelineStep } from "../create-sequential-pipeline.ts";
import { RequestedScopeSchema } from "./query-scope.ts";

/** Who writes a workflow's queries and answers. */
export const ModelChoiceSchema = z.object({ provider: z.string(), modelId: z.string() });

/** What the steps take from the run in which they work. */
const RunContextSchema = z.object({
  vaultId: z.string().optional(),
  agentId: z.string().optional(),
  abortSignal: z.instanceof(AbortSignal).optional(),
  /** The datastores, datasources and times that no query of the run may leave. */
  scopeParams: RequestedScopeSchema.pick({ datastoreIds: true, datasourceIds: true, timeRange: true })
    .extend({
      projectId: RequestedScopeSchema.shape.projectId,
      /** What the user has chosen for the question. */
      scopeParams: RequestedScopeSchema.optional(),
      allowedVaults: z.array(z.string()).optional(),
      modelConfig: ModelChoiceSchema.optional(),
    })
    .default({}),
});
export type RunContext = z.output<typeof RunContextSchema>;

interface KnowledgeStep<Input extends z.ZodType, Output extends z.ZodType>
  extends Omit<PipelineStep, "execute"> {
  readonly inputSchema: Input;
  readonly outputSchema: Output;
  execute(input: z.output<Input>, context: RunContext): Promise<z.input<Output>>;
}

export function defineStep<Input extends z.ZodType, Output extends z.ZodType>(
  step: KnowledgeStep<Input, Output>,
): PipelineStep {
  return {
    ...step,
    execute: (input, context) => step.execute(input as z.output<Input>, RunContextSchema.parse(context)),
  };
}
