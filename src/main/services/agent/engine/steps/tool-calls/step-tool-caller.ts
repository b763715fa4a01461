/*
 * Carries out the tool calls of one step and turns what happens to them into results. Each call is
 * scheduled by its tool's concurrency policy, then executed in a race against its time limit and
 * the end of the run. Its output is split, its source numbers move on, and a throw becomes a
 * result with an error. Finished results are collected, kept as changes and published one by one;
 * calls that never began are filled in at the end.
 */
import type { ModelMessage, ToolSet } from "ai";
import type { ConcurrencyPolicy } from "../../../../../../../shared/actions/action-capabilities.ts";
import { isRecord } from "../../../../../../../shared/values.ts";
import { messageOf } from "../../../../../libs/message-of.ts";
import { wait } from "../../../../../libs/wait.ts";
import { escapeVaultTexts } from "../../../../vault-query/tool-results/escape-vault-texts.ts";
import type { StepToolCall, StepToolResult } from "../../../memory/journal/agent-step.ts";
import { HARD_WALL_CLOCK_REASON } from "../../../tools/bridge/publish-bridged-tool-result.ts";
import type { ToolCatalogIndex } from "../../../tools/catalog/tool-catalog-index.ts";
import { createToolCallTimeout } from "./create-tool-call-timeout.ts";
import { keepChange } from "./keep-change.ts";
import { publishToolResult } from "./publish-tool-result.ts";
import type { SourceNumbers } from "./source-numbers.ts";
import { splitToolResultMeta } from "./split-tool-result-meta.ts";
import { StepToolResults } from "./step-tool-results.ts";

export interface StepToolSetting {
  readonly stepNumber: number;
  readonly resolvedTools: Readonly<ToolSet>;
  readonly catalog: Pick<ToolCatalogIndex, "getByProviderName">;
  readonly messages: readonly ModelMessage[];
  readonly sourceNumbers: SourceNumbers;
  /** Of the run. */
  readonly signal: AbortSignal;
  readonly telemetry: Parameters<typeof publishToolResult>[0];
  readonly receiptStore?: Parameters<typeof keepChange>[2];
}

// Users have a day for their answers, and the run's own time ends everything else sooner.
const LONGEST_CALL_MS = 26 * 60 * 60_000;
// Tools that heed the end of the run still say what they have done.
const TIME_TO_STOP_MS = 2000;

/** Calls the tools that a model wants in one step: side by side, where the tools allow it. */
export class StepToolCaller {
  readonly #setting: StepToolSetting;

  constructor(setting: StepToolSetting) {
    this.#setting = setting;
  }

  /** Exactly one result for each call, whatever happens. */
  async callAll(calls: readonly StepToolCall[]): Promise<StepToolResult[]> {
    const results = new StepToolResults(calls);
    const answer = async (call: StepToolCall) => {
      // What hasn't begun when the run is stopped never begins.
      if (this.#setting.signal.aborted) return;
      const result = await this.#call(call);
      // Added before the change is saved, so the step holds the result however long the saving
      // takes.
      results.add(result);
      // Awaited as part of the call, so a sequential or exclusive call that comes next waits for
      // the saving too.
      await keepChange(result, this.#setting.catalog, this.#setting.receiptStore);
      this.#publish(result);
    };
    // What a later exclusive call has to wait for. The queue beside it is the tail of the
    // sequential calls.
    let running: Promise<void>[] = [];
    let queue = Promise.resolve();
    // Take A with a free policy, B and C sequential, D exclusive and E free: A and B run side by
    // side, C follows B, D waits for all three, and E begins only after D.
    for (const call of withoutRepeatedIds(calls)) {
      const policy = this.#policyOf(call);
      if (policy === "exclusive") {
        await Promise.all(running);
        running = [];
        await answer(call);
      } else if (policy === "sequential") {
        // Sequential calls wait for one another, but not for the free ones around them.
        queue = queue.then(() => answer(call));
        running.push(queue);
      } else {
        running.push(answer(call));
      }
    }
    await Promise.all(running);
    const notCalled = explainStop(this.#setting.signal);
    // With a duration of 0 and an error, mayHaveWritten doesn't count these calls as changes. They
    // are published here because their answers returned before doing so.
    for (const missing of results.fillMissingToolResults(0, 0, notCalled)) this.#publish(missing);
    return results.all;
  }

  /**
   * Tools that the catalog doesn't know run one after another, as nothing tells whether they may
   * overlap.
   */
  #policyOf({ toolName }: StepToolCall): ConcurrencyPolicy {
    return this.#setting.catalog.getByProviderName(toolName)?.concurrencyPolicy ?? "sequential";
  }

  #publish(result: StepToolResult): void {
    publishToolResult(this.#setting.telemetry, this.#setting.stepNumber, result);
  }

  async #call(call: StepToolCall): Promise<StepToolResult> {
    const { toolCallId, toolName } = call;
    const startedAt = Date.now();
    // A function, so that the time is taken when the call is over. A clock that was set back gives
    // 0, not a negative duration.
    const describe = () => ({ toolCallId, toolName, durationMs: Math.max(Date.now() - startedAt, 0) });
    try {
      const output = await this.#execute(call);
      // Numbers are given once an output is there, so searches that run side by side get theirs in
      // the order in which they finish.
      const { modelVisible, invocationReceipt, privateMeta } = this.#setting.sourceNumbers.continueIn(
        splitToolResultMeta(output),
      );
      // A tool can also fail without throwing, by an errorMessage in its private part. The model
      // then gets no result, but receipt and private part are kept.
      const error = typeof privateMeta?.errorMessage === "string" ? privateMeta.errorMessage : null;
      return {
        ...describe(),
        result: error === null ? (modelVisible ?? null) : null,
        error,
        ...(invocationReceipt && { invocationReceipt }),
        ...(privateMeta && { privateMeta }),
      };
    } catch (error) {
      // Caught here, so that one failed call doesn't make callAll reject and lose the results of
      // the others.
      return { ...describe(), result: null, error: escapeVaultTexts(messageOf(error)) };
    }
  }

  async #execute({ toolCallId, toolName, args }: StepToolCall): Promise<unknown> {
    const { resolvedTools, catalog, messages, signal } = this.#setting;
    // Only own properties count: a model that asks for "constructor" must not get what every
    // object inherits.
    const tool = Object.hasOwn(resolvedTools, toolName) ? resolvedTools[toolName] : undefined;
    if (!tool?.execute) {
      throw new Error(
        `There is no tool "${toolName}". Use only tools that are listed, under their exact names.`,
      );
    }
    if (!isRecord(args)) {
      throw new Error(
        `The arguments of "${toolName}" are no valid JSON object. Correct them and call it again.`,
      );
    }
    // The limit of 26 hours is 93,600,000 ms, which a timer can still hold; above 2,147,483,647 ms
    // it would fire almost at once.
    const limit = createToolCallTimeout(signal, LONGEST_CALL_MS);
    const options = { toolCallId, messages: [...messages], abortSignal: limit.signal, context: {} };
    try {
      const answer = Promise.resolve(tool.execute(args, options));
      // Losing the race doesn't stop the tool, only the abort signal asks it to. At the time limit
      // the race ends at once, after the end of the run two seconds later.
      const output = await Promise.race([answer, limit.timeoutPromise, waitForStop(limit.signal)]);
      // Actions have done this already, and know which of their texts are whose.
      return catalog.getByProviderName(toolName) ? output : escapeVaultTexts(output);
    } finally {
      // Without this each finished call would leave a timer of 26 hours and a listener on the
      // run's signal.
      limit.cleanup();
    }
  }
}

/**
 * Results are kept by call id, so of the ids a, b, a only the first a and b are called.
 */
function withoutRepeatedIds(calls: readonly StepToolCall[]): StepToolCall[] {
  return calls.filter(
    ({ toolCallId }, index) => calls.findIndex((call) => call.toolCallId === toolCallId) === index,
  );
}

/** Fails some time after the end of a run, for tools that don't heed it. */
async function waitForStop(signal: AbortSignal): Promise<never> {
  if (!signal.aborted) {
    await new Promise((resolve) => signal.addEventListener("abort", resolve, { once: true }));
  }
  await wait(TIME_TO_STOP_MS);
  throw new Error(explainStop(signal));
}

/**
 * Works for the signal of the run and for that of a call, which takes over the run's reason.
 */
function explainStop({ reason }: AbortSignal): string {
  return reason === HARD_WALL_CLOCK_REASON
    ? "Tool invocation aborted because the run reached its hard wall-clock budget"
    : "Tool invocation aborted because the run was stopped";
}
