import type { ImportSource } from "../../../../../../shared/imports/import-input.ts";
import { CancellationToken } from "../../framework/cancellation-token.ts";
import { PipelineContext, type PipelineReferences } from "../../framework/pipeline-context.ts";
import { openTempDatabase } from "../../framework/testing/open-temp-database.ts";
import { createTestVault, type TestVault } from "./import-worker-run.ts";
import { contextOptions } from "./pipeline-context.ts";

export interface StageRun {
  readonly vault: TestVault;
  readonly context: PipelineContext;
  /** What the user was told, as "<percent> <message>". */
  readonly progress: readonly string[];
}

/** What a stage of its own works with: an empty vault and an import that has not begun. */
export async function stageRun(
  refs: PipelineReferences = {},
  source: ImportSource = { type: "data", data: {} },
): Promise<StageRun> {
  const vault = await createTestVault();
  const progress: string[] = [];
  const context = new PipelineContext({
    ...(await contextOptions(vault, { source })),
    tempDb: await openTempDatabase(),
    logger: { debug() {}, info() {}, warn() {}, error() {} },
    cancellationToken: new CancellationToken(),
    onProgress: (percent, message) => progress.push(`${percent} ${message}`),
  });
  for (const [name, value] of Object.entries(refs)) context.setRef(name, value);
  return { vault, context, progress };
}
