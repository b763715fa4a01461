import type { PipelineContext } from "../framework/pipeline-context.ts";

/** Whoever repairs a source has its copies read, or what is taken for the original. */
export const isRepair = ({ input: { metadata } }: Pick<PipelineContext, "input">): boolean =>
  metadata?.trigger?.startsWith("reprocess") === true;
