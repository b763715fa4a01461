/*
 * Offers an action that writes picked sources into a folder, with checked input and a result told
 * apart by `success`. The handler checks vault access, notes the export as running, resolves the
 * selectors against what the caller may read and hands the resolved set to the runner. The record
 * of the running export is shared with the runner, which adds the sources to it later. Refused
 * access, refused sources and errors thrown while resolving or writing come back as failed results
 * instead of exceptions.
 */
import { z } from "zod";
import {
  type SourceAccounting,
  SourceAccountingSchema,
  SourceWarningSchema,
} from "../../../../../shared/context-packages/source-inventory.ts";
import { exportOptionsSchema } from "../../../../../shared/exports/export-options.ts";
import { exportSelectorSchema } from "../../../../../shared/exports/export-selector.ts";
import { toVaultId } from "../../../database/vault-names.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ActionDefinition, ActionInvocationContext } from "../../action-registry/action-definition.ts";
import { checkActionVaultAccess } from "../../action-registry/check-action-vault-access.ts";
import { noteRunningExport, type RunningExport } from "../../export/runs/running-exports.ts";
import type { SourceResolver } from "../../source-selection/source-resolver.ts";
import type { MaterializeRunner } from "./materialize-runner.ts";
import { identifySelection } from "./selection-identity.ts";

interface MaterializeParts {
  readonly materializeRunner: Pick<MaterializeRunner, "run">;
  /** For what the caller may read. */
  readonly createResolver: (vaultId: string, invocation: ActionInvocationContext) => SourceResolver;
  readonly tellProgress: (exportId: string, percent: number) => void;
}

/**
 * An empty selector list passes here. If it resolves to no sources, the runner fails for want of
 * anything to export, and the caller gets `materialize-failed`.
 */
const InputSchema = z.object({
  vaultId: z.string().min(1),
  selectors: z.array(exportSelectorSchema),
  outputPath: z.string().min(1),
  exportId: z.string().optional().describe("By which its progress is told, if somebody wants to know"),
  options: exportOptionsSchema
    .pick({ documentPer: true, markdownProjection: true })
    .extend({ label: z.string().optional() })
    .optional(),
});
type Input = z.infer<typeof InputSchema>;

/**
 * `accounting` is absent from a failure that came before the selectors were resolved, and
 * `message` comes only with `materialize-failed`.
 */
const OutputSchema = z.discriminatedUnion("success", [
  z.object({
    success: z.literal(true),
    rootPath: z.string(),
    partitions: z.int(),
    blockCount: z.int(),
    documentCount: z.int(),
    tombstoneCount: z.int(),
    missingDocuments: z.int(),
    missingFiles: z.int(),
    accounting: SourceAccountingSchema,
    warnings: z.array(SourceWarningSchema),
  }),
  z.object({
    success: z.literal(false),
    error: z.enum(["vault-access-denied", "all-sources-denied", "materialize-failed"]),
    /** In words. */
    message: z.string().optional(),
    accounting: SourceAccountingSchema.optional(),
  }),
]);
export type MaterializeOutput = z.infer<typeof OutputSchema>;

export function createMaterializeAction(parts: MaterializeParts): ActionDefinition {
  const action: ActionDefinition<Input, MaterializeOutput> = {
    id: "export.materialize",
    name: "Materialize",
    description: "Write what was picked into a folder, as Markdown with a manifest",
    domain: "export",
    inputSchema: InputSchema as z.ZodType<Input>,
    outputSchema: OutputSchema,
    surfaces: ["in-app"],
    sideEffectClass: "write",
    trustLevel: "sandboxed",
    agentExposable: false,
    vaultScoped: true,
    idempotent: false,
    longRunning: true,
    hitl: { agent: "required" },
    tags: ["export", "materialize", "write"],
    execute: (input, invocation) => materialize(input, invocation, parts),
  };
  // The literal above is checked against this action's own input and output types, and widened to
  // the general type only here.
  return action as ActionDefinition;
}

/**
 * `label` is split off because it serves to name the snapshot; the remaining options go on to the
 * exports. The default lets a caller leave out `options` altogether.
 */
async function materialize(
  { vaultId, selectors, outputPath, exportId, options: { label, ...options } = {} }: Input,
  invocation: ActionInvocationContext,
  { materializeRunner, createResolver, tellProgress }: MaterializeParts,
): Promise<MaterializeOutput> {
  const { logger, abortSignal: signal } = invocation;
  const { actorId } = invocation.ctx;
  // Comes before anything is noted or resolved, so a refused caller leaves no running export that
  // would have to be released.
  const access = checkActionVaultAccess(toVaultId(vaultId), invocation);
  if (!access.allowed) {
    const details = { vaultId, reason: access.reason, actorId };
    logger.warn("export.materialize: vault access denied", details);
    return { success: false, error: "vault-access-denied" };
  }
  const identity = identifySelection(selectors, label);
  // Passed on by reference: the runner sets `sources` on this same object, so a copy would keep
  // whoever watches running exports from learning them.
  const running: RunningExport = { vaultId, name: identity.name };
  const release = noteRunningExport(running);
  // An abort releases the note at once, without waiting for the runner to unwind. The `finally`
  // then calls `release` again, so it has to bear a second call.
  signal?.addEventListener("abort", release);
  // Declared outside the `try` so that the `catch` can still report it when the failure came after
  // resolving.
  let accounting: SourceAccounting | undefined;
  try {
    const resolvedSet = await createResolver(vaultId, invocation).resolve({ vaultId, selectors });
    const { warnings } = resolvedSet;
    accounting = resolvedSet.sourceAccounting;
    // With 0 included and 2 denied it stops here. With 1 included and 2 denied it goes on, and the
    // accounting tells of the 2. With 0 and 0 it goes on too, and the runner finds nothing to
    // export.
    if (accounting.included === 0 && accounting.denied > 0) {
      const details = { vaultId, denied: accounting.denied };
      logger.warn("export.materialize: all sources denied — failing closed", details);
      return { success: false, error: "all-sources-denied", accounting };
    }
    const onProgress = (percent: number) => void (exportId && tellProgress(exportId, percent));
    const request = { outputPath, options, actorId, resolvedSet, identity, running, onProgress, signal };
    const written = await materializeRunner.run(vaultId, request);
    const { folderPath: rootPath, datastoreCount: partitions } = written;
    const { blockCount, documentCount, tombstoneCount, missingDocuments, missingFiles } = written;
    const counts = { partitions, blockCount, documentCount, tombstoneCount, missingDocuments, missingFiles };
    return { success: true, rootPath, ...counts, accounting, warnings: [...warnings] };
  } catch (error) {
    logger.error("export.materialize: unexpected error", { error: messageOf(error) });
    return {
      success: false,
      error: "materialize-failed",
      message: messageOf(error),
      ...(accounting && { accounting }),
    };
  } finally {
    release();
  }
}
