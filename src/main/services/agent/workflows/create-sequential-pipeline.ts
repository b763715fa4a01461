/*
 * Runs steps one after another as an async generator that reports its progress in events. Nothing
 * runs until the events are read, and a reader who stops early keeps later steps from running. A
 * value passes through a step's input schema, the step and its output schema, and then on to the
 * next step.
 */
import type { z } from "zod";
import type { Workflow } from "./workflow-registry.ts";

export interface PipelineStep {
  readonly id: string;
  readonly description: string;
  readonly inputSchema: z.ZodType;
  readonly outputSchema: z.ZodType;
  execute(input: unknown, context: unknown): Promise<unknown>;
}

export type PipelineEvent =
  | { readonly type: "step:start"; readonly stepId: string; readonly input: unknown }
  /** The duration is in milliseconds. */
  | {
      readonly type: "step:complete";
      readonly stepId: string;
      readonly output: unknown;
      readonly duration: number;
    }
  | { readonly type: "step:error"; readonly stepId: string; readonly error: unknown }
  | { readonly type: "pipeline:complete"; readonly finalOutput: unknown };

export interface Pipeline extends Workflow {
  readonly steps: readonly PipelineStep[];
  execute(input: unknown, context: unknown): AsyncGenerator<PipelineEvent, void>;
}

/** Each step takes what the one before it gives. What a step's schema doesn't name is left out. */
export function createSequentialPipeline(id: string, steps: readonly PipelineStep[]): Pipeline {
  return {
    id,
    steps,
    async *execute(input, context) {
      let value = input;
      for (const step of steps) {
        // Stands outside the try: a value that doesn't parse ends the pipeline before `step:start`
        // and without a `step:error`.
        const stepInput = step.inputSchema.parse(value);
        yield { type: "step:start", stepId: step.id, input: stepInput };
        // Taken after the yield, so the time that the reader spends on `step:start` isn't counted.
        const startedAt = performance.now();
        try {
          // An output that its schema refuses counts as a failure of the step.
          value = step.outputSchema.parse(await step.execute(stepInput, context));
        } catch (error) {
          yield { type: "step:error", stepId: step.id, error };
          // The reader gets the event first and the throw on the next read, and
          // `pipeline:complete` doesn't follow.
          throw error;
        }
        const duration = performance.now() - startedAt;
        yield { type: "step:complete", stepId: step.id, output: value, duration };
      }
      // Without steps, this is the input as it came, not parsed.
      yield { type: "pipeline:complete", finalOutput: value };
    },
  };
}
