/*
 * Takes the journal of a run and undoes its committed destructive actions by invoking the
 * compensating action that each definition names. The steps are first flattened into undoable
 * calls in journal order, then walked backwards. Each invocation leaves an entry, and the entries
 * together decide the kind of the result.
 */
import { isRecord } from "../../../../../../shared/values.ts";
import type { ExecutionContext } from "../../../../database/context/execution-context.ts";
import type { ActionRegistry } from "../../../action-registry/action-registry.ts";
import type { RunReceiptResult } from "../../../receipts/build-run-receipt.ts";
import { toActionId } from "../../tools/provider-tool-name.ts";
import type { CompensationRunner } from "./run-config.ts";
import type { RunJournalStep } from "./run-result.ts";

type Compensation = NonNullable<RunReceiptResult["compensation"]>;

interface Undoable {
  readonly originalStepNumber: number;
  readonly originalToolCallId: string;
  readonly compensationId: string;
  /** What the action was called with. */
  readonly input: unknown;
}

/** Undoes through the actions that the undone ones name for it, the latest first. */
export class ActionCompensationRunner implements CompensationRunner {
  readonly #registry: Pick<ActionRegistry, "getDefinition" | "invoke">;
  readonly #appContext: ExecutionContext;

  /** The application undoes in its own name: nobody is asked again. */
  constructor(registry: Pick<ActionRegistry, "getDefinition" | "invoke">, appContext: ExecutionContext) {
    this.#registry = registry;
    this.#appContext = appContext;
  }

  async compensate(steps: readonly RunJournalStep[], context: ExecutionContext): Promise<Compensation> {
    const { vaults, activeVaultId } = context.environment;
    // The context is the application's, but the vaults are those of the run, so that an undo works
    // where the action did.
    const appContext = this.#appContext.withEnvironment({ vaults, activeVaultId });
    const entries: Compensation["entries"][number][] = [];
    for (const undoable of this.#findUndoable(steps, activeVaultId).toReversed()) {
      const { originalStepNumber, originalToolCallId, compensationId, input } = undoable;
      // Awaited one at a time, since a later action may build on an earlier one. A result without
      // success is noted and the loop goes on; a rejected invoke ends the loop.
      const { success: succeeded } = await this.#registry.invoke(compensationId, input, appContext, {
        surface: "internal",
        invocationContextHint: "compensation",
      });
      entries.push({ originalStepNumber, originalToolCallId, succeeded });
    }
    return { kind: summarize(entries), entries };
  }

  #findUndoable(steps: readonly RunJournalStep[], vaultId: string | undefined): Undoable[] {
    return steps
      .filter(({ commitStatus }) => commitStatus === "committed")
      .flatMap(({ stepNumber, toolResults, modelResponse }) =>
        toolResults.flatMap(({ toolCallId, toolName, error, invocationReceipt }) => {
          // The receipt's action id goes first; the tool name is translated only where there is
          // none.
          const action = this.#registry.getDefinition(invocationReceipt?.actionId ?? toActionId(toolName));
          if (error !== null || action?.sideEffectClass !== "destructive" || !action.compensation) return [];
          // The arguments stand in the model's answer of the same step, found by the id of the
          // call.
          const args = modelResponse.toolCalls.find((call) => call.toolCallId === toolCallId)?.args;
          // A vault-scoped action gets the run's active vault written over any vaultId in its
          // arguments.
          const input = action.vaultScoped && isRecord(args) ? { ...args, vaultId } : args;
          return {
            originalStepNumber: stepNumber,
            originalToolCallId: toolCallId,
            compensationId: action.compensation,
            input,
          };
        }),
      );
  }
}

/**
 * Two successes among three entries give partly-undone, none gives failed. The empty list is
 * tested first, because 0 of 0 would otherwise count as undone.
 */
function summarize(entries: Compensation["entries"]): string {
  const undoneCount = entries.filter(({ succeeded }) => succeeded).length;
  if (entries.length === 0) return "nothing-to-undo";
  if (undoneCount === entries.length) return "undone";
  return undoneCount > 0 ? "partly-undone" : "failed";
}
