/*
 * Turns the moments of one agent run into events on the event bus. Record events, typed by
 * AgentRunEventType, go out through publish; live events, typed by AgentEventType, go out through
 * #publishLive only while the run is watched. Both end in #send, which adds the ids and refs of
 * the run. One instance serves one run, since it keeps the numbers of stream parts, text offsets,
 * tool failures, warned caps and the way the run ended. Failures told to publishEnrichedToolResult
 * are summed up in the completion event, so they have to arrive before it.
 */
import { AgentEventType } from "../../../../../shared/agent/agent-event-type.ts";
import { AgentRunEventType } from "../../../../../shared/agent/agent-run-event-type.ts";
import { createBusEvent } from "../../../core/event-bus/bus-event.ts";
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { cutToBytes } from "../../../libs/cut-to-bytes.ts";
import type { EnrichedToolResult, RunPublisher } from "../../action-registry/run-publishers.ts";
import { redactToolCallContent } from "../../event-store/redact-tool-call-content.ts";
import { NOT_ALLOWED } from "../../receipts/classify-receipt-error-type.ts";
import type { CostWarning } from "../budgets/compute-cost-warnings.ts";
import { agentEventMetadata } from "./agent-event-metadata.ts";
import type { RunRefs } from "./agent-version-info.ts";
import { omitRawBytes } from "./omit-raw-bytes.ts";
import type {
  ElicitationEnd,
  ElicitationNews,
  ModelCall,
  RunAbort,
  RunCancellation,
  RunCompletion,
  RunEvaluation,
  RunFailure,
  RunStart,
  StepEnd,
  StepStart,
  ToolCall,
  ToolResult,
} from "./run-moments.ts";
import { type StreamPart, StreamPartNumbers } from "./stream-part-numbers.ts";
import {
  describeToolSearchDecision,
  describeToolSearchResult,
  type ToolSearchDecision,
  type ToolSearchResult,
} from "./tool-search-attributes.ts";

export interface RunPublisherOptions {
  readonly eventBus: Pick<CentralEventBus, "publish">;
  readonly executionId: string;
  readonly runId: string;
  readonly agentId: string;
  /**
   * Goes into the data of each event sent here, where rebuildRun later finds the versions of the
   * run.
   */
  readonly refs: RunRefs;
  /** Whether the window and chat bots follow the run while it goes on. */
  readonly publishLegacyStreamEvents?: boolean;
  /** Whether whoever invokes actions for the run tells what came back from them. */
  readonly toolResultsPublishedByBridge?: boolean;
}

type Fields = Readonly<Record<string, unknown>>;
type RunPublisherCall<Method extends keyof RunPublisher> = Parameters<RunPublisher[Method]>[0];

/**
 * The limit is 65,536 bytes, applied to the system prompt and to the user's prompt separately.
 */
const MAX_PROMPT_BYTES = 64 * 1024;

/**
 * These begin the sentence of a budget warning. As the record is keyed by scope, a new scope
 * doesn't compile until it has its words.
 */
const SPENDERS: Readonly<Record<CostWarning["scope"], string>> = {
  run: "This answer has cost",
  daily: "All answers of today have cost",
};

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.run-events");

/** Tells what happens in one agent run: for good, and to those who watch it. */
export class KestruneBusIntegration implements RunPublisher {
  readonly #options: RunPublisherOptions;
  /**
   * Settled once, at construction: a missing option counts as watched, and only an explicit false
   * turns the live events off.
   */
  readonly #isWatched: boolean;
  readonly #parts = new StreamPartNumbers();
  /**
   * Characters told so far of each text part, by part id, from which #publishChunk takes the
   * offset of the next chunk.
   */
  readonly #textLengths = new Map<string, number>();
  readonly #toolFailureTypes = new Set<string>();
  readonly #nearlySpent = new Set<CostWarning["scope"]>();
  #toolFailureCount = 0;
  /**
   * A subset of #toolFailureCount: a call that wasn't allowed raises both.
   */
  #notAllowedCount = 0;
  /**
   * The type of the event that ended the run, undefined while it goes on. #endWith sets it once
   * and never clears it.
   */
  #end: string | undefined;

  constructor(options: RunPublisherOptions) {
    this.#options = options;
    this.#isWatched = options.publishLegacyStreamEvents ?? true;
  }

  /** Whether it is told already how the run has ended. */
  get hasEnded(): boolean {
    return this.#end !== undefined;
  }

  /**
   * Sends a record event whether or not the run is watched. It doesn't look at #end, so late
   * events other than a second ending still go out.
   */
  publish(type: string, fields: Fields, { severity = "info" }: { readonly severity?: string } = {}): void {
    this.#send({ type, category: "SYSTEM", severity, metadata: { source: "agent" } }, fields);
  }

  publishExecutionStarted(start: RunStart): void {
    const { model, toolCount, startedAt, systemPrompt, prompt, toolNames, vaultId } = start;
    // The full length is counted in bytes before the cut, so a reader can tell how much of the
    // system prompt is gone. An empty prompt is still told, since only undefined leaves it out,
    // while an empty vaultId is dropped.
    this.publish(AgentRunEventType.EXECUTION_STARTED, {
      model,
      toolCount,
      startedAt,
      systemPrompt: cutToBytes(systemPrompt, MAX_PROMPT_BYTES),
      systemPromptFullLength: Buffer.byteLength(systemPrompt),
      ...(prompt !== undefined && { prompt: cutToBytes(prompt, MAX_PROMPT_BYTES) }),
      toolNames: [...toolNames],
      ...(vaultId && { vaultId }),
      "gen_ai.request.model": model,
    });
  }

  /** The receipt tells what the run's prompt is made of, without its texts. */
  publishContextAssembly(receipt: Fields): void {
    this.publish(AgentRunEventType.CONTEXT_ASSEMBLY, receipt);
  }

  publishStepStarted(step: StepStart): void {
    const { stepNumber, toolsAvailable } = step;
    // The record gets the whole step with its own copy of the tool names, so later changes to the
    // caller's list don't reach the event. Watchers get just the number.
    this.publish(AgentRunEventType.STEP_STARTED, { ...step, toolsAvailable: [...toolsAvailable] });
    this.#publishLive(AgentEventType.STEP_STARTED, { stepNumber });
  }

  publishStepFinished(step: StepEnd): void {
    const { stepNumber, usage, finishReason, latencyMs, toolCallCount, costUsd } = step;
    // StepSchema in rebuild-run.ts reads stepNumber, latencyMs and the cost back under these
    // names; renaming one here makes each step look unfinished there.
    this.publish(AgentRunEventType.STEP_FINISHED, {
      stepNumber,
      usage,
      "gen_ai.usage.input_tokens": usage.promptTokens,
      "gen_ai.usage.output_tokens": usage.completionTokens,
      "gen_ai.response.finish_reasons": [finishReason],
      finishReason,
      latencyMs,
      toolCallCount,
      "kestrune.step.cost_usd": costUsd,
    });
    this.#publishLive(AgentEventType.STEP_FINISHED, { stepNumber, usage });
  }

  /** Once for each cap, although every step finds it nearly used up again. */
  publishBudgetWarning(warning: CostWarning): void {
    const { scope, spentUsd, capUsd } = warning;
    if (this.#nearlySpent.has(scope)) return;
    // Remembered per instance, so the cap of a day can be warned about again in the next run.
    this.#nearlySpent.add(scope);
    // With scope "run", 0.8 spent and a cap of 1 this reads "This answer has cost $0.80 of the
    // $1.00 allowed." The unrounded numbers go along in the event.
    const message = `${SPENDERS[scope]} $${spentUsd.toFixed(2)} of the $${capUsd.toFixed(2)} allowed.`;
    this.publish(AgentRunEventType.BUDGET_WARNING, { ...warning, message });
  }

  publishToolSearchDecision(decision: ToolSearchDecision): void {
    this.publish(AgentRunEventType.TOOL_SEARCH_DECISION, describeToolSearchDecision(decision));
  }

  publishToolSearchResult(search: ToolSearchResult): void {
    this.publish(AgentRunEventType.TOOL_SEARCH_RESULT, describeToolSearchResult(search));
  }

  publishModelCall({ stepNumber, model, durationMs, ...call }: ModelCall): void {
    // Without usage the empty object makes all three token counts undefined, and onlyDefined then
    // leaves them out instead of telling zeros. An empty provider or finish reason is left out
    // too, but a count of 0 stays.
    const { provider, finishReason, usage = {}, providerMetadata } = call;
    this.publish(AgentRunEventType.MODEL_CALL, {
      stepNumber,
      "gen_ai.request.model": model,
      durationMs,
      ...onlyDefined({
        "gen_ai.provider.name": provider || undefined,
        "gen_ai.response.finish_reasons": finishReason ? [finishReason] : undefined,
        "gen_ai.usage.input_tokens": usage.inputTokens,
        "gen_ai.usage.output_tokens": usage.outputTokens,
        "gen_ai.usage.total_tokens": usage.totalTokens,
        "gen_ai.response.provider_metadata": providerMetadata,
      }),
    });
  }

  publishToolInvoke(call: ToolCall): void {
    const { toolName, toolCallId, args } = call;
    this.publish(AgentRunEventType.TOOL_INVOKE, {
      ...toolAttributes(call),
      // The record would otherwise keep each file that an agent writes.
      "gen_ai.tool.call.arguments": redactToolCallContent({ toolName, args }).args,
    });
    // Only the record has the redacted arguments; the live event carries them as they came. The
    // part is asked for even when nobody watches.
    const part = this.#parts.toolCall(toolCallId);
    this.#publishLive(AgentEventType.STREAM_TOOL_CALL, { toolName, toolCallId, args, ...part });
  }

  publishToolResult(call: ToolResult): void {
    const { toolName, toolCallId, error, durationMs } = call;
    // Done before both events, so neither carries the bytes. Only direct members are looked at: a
    // 5-byte array there becomes { omitted: "raw bytes", bytes: 5 }, while one nested deeper
    // stays.
    const result = omitRawBytes(call.result);
    // When the bridge tells results, publishEnrichedToolResult writes the TOOL_RESULT of the
    // record, and a second one from here would double the call. The live event is sent either way.
    if (!this.#options.toolResultsPublishedByBridge) {
      this.publish(AgentRunEventType.TOOL_RESULT, {
        ...toolAttributes(call),
        "gen_ai.tool.call.result": result,
        "kestrune.tool.success": error === null,
        "kestrune.tool.duration_ms": durationMs,
        ...(error !== null && { "kestrune.tool.error_message": error }),
      });
    }
    const part = this.#parts.toolResult(toolCallId);
    const executed = { toolName, toolCallId, result, error, durationMs, ...part };
    this.#publishLive(AgentEventType.TOOL_EXECUTED, executed);
  }

  /**
   * Writes the fuller record of a tool result and keeps count of failures for
   * publishExecutionCompleted. It sends no live event; that is left to publishToolResult.
   */
  publishEnrichedToolResult(call: EnrichedToolResult): void {
    const { success, errorType, externalRecordIds } = call;
    if (!success) {
      this.#toolFailureCount += 1;
      // A failure without a type still counts, but names none. Three failures typed "a", "a" and
      // null give a count of 3 and the single type "a".
      if (errorType !== null) this.#toolFailureTypes.add(errorType);
      if (errorType !== null && NOT_ALLOWED.includes(errorType)) this.#notAllowedCount += 1;
    }
    this.publish(AgentRunEventType.TOOL_RESULT, {
      ...toolAttributes(call),
      "gen_ai.tool.call.result": omitRawBytes(call.result),
      "kestrune.tool.success": success,
      "kestrune.tool.empty": call.empty,
      "kestrune.tool.result_size_bytes": call.resultSizeBytes,
      "kestrune.tool.duration_ms": call.durationMs,
      "kestrune.tool.error_type": errorType,
      "kestrune.tool.error_message": call.errorMessage,
      "kestrune.tool.external_record_ids": externalRecordIds && [...externalRecordIds],
    });
  }

  publishTextDelta(chunk: string, partId?: string): void {
    // An empty chunk is dropped before a part is looked up. The lookup is handed over as a
    // function so that #publishChunk can skip it when nobody watches.
    if (chunk) this.#publishChunk(AgentEventType.STREAM_CHUNK, chunk, () => this.#parts.text("text", partId));
  }

  publishReasoning(chunk: string, partId?: string): void {
    if (!chunk) return;
    this.#publishChunk(AgentEventType.STREAM_REASONING, chunk, () => this.#parts.text("reasoning", partId));
  }

  publishExecutionCompleted(run: RunCompletion): void {
    // The end is claimed before anything is sent, so a run that has already failed or been
    // cancelled publishes no completion.
    if (!this.#endWith(AgentRunEventType.EXECUTION_COMPLETED)) return;
    const { finalText, totalUsage: usage, finishReason, stopCondition, hadModelErrorSteps = false } = run;
    // The failure types are sorted so that their order doesn't depend on which tool failed first.
    // The count of calls that weren't allowed appears only above zero, and one failed tool is
    // enough to set had_error_steps.
    this.publish(AgentRunEventType.EXECUTION_COMPLETED, {
      ...describeCompletion(run),
      "kestrune.run.tool_failure_count": this.#toolFailureCount,
      "kestrune.run.tool_failure_types": [...this.#toolFailureTypes].sort(),
      ...(this.#notAllowedCount > 0 && { "kestrune.run.tool_not_allowed_count": this.#notAllowedCount }),
      "kestrune.run.had_error_steps": hadModelErrorSteps || this.#toolFailureCount > 0,
    });
    // Watchers get the answer twice: content is always a string, "" for no text, while finalText
    // keeps the null.
    const answer = { content: finalText ?? "", finalText, usage, finishReason, stopCondition };
    this.#publishLive(AgentEventType.STREAM_COMPLETE, answer);
    this.#publishLive(AgentEventType.EXECUTION_COMPLETED, {});
  }

  publishStreamAborted({ stepCount, durationMs, stopCondition, partialText }: RunAbort): void {
    if (!this.#endWith(AgentRunEventType.STREAM_ABORTED)) return;
    // Partial text that is an empty string still counts as present, because only undefined means
    // there was none.
    this.publish(AgentRunEventType.STREAM_ABORTED, {
      stepCount,
      durationMs,
      "kestrune.run.stop_condition": stopCondition,
      "kestrune.aborted.has_partial_text": partialText !== undefined,
      ...(partialText !== undefined && { partialText, "kestrune.aborted.partial_text": partialText }),
    });
    this.#publishLive(AgentEventType.STREAM_ABORTED, {});
  }

  publishExecutionFailed({ error, stepCount, durationMs, stopCondition }: RunFailure): void {
    if (!this.#endWith(AgentRunEventType.EXECUTION_FAILED)) return;
    // Unknown counts are told as null, so their keys survive in JSON, where undefined would
    // vanish. The record event keeps the severity "info"; only the live one is an "error".
    this.publish(AgentRunEventType.EXECUTION_FAILED, {
      error,
      stepCount: stepCount ?? null,
      durationMs: durationMs ?? null,
      "kestrune.run.stop_condition": stopCondition,
    });
    this.#publishLive(AgentEventType.EXECUTION_FAILED, { error }, "error");
  }

  /**
   * Unlike a failure, a cancellation tells missing counts as 0, which can't be told apart from a
   * real zero.
   */
  publishExecutionCancelled({ stepCount = 0, durationMs = 0, stopCondition }: RunCancellation): void {
    if (!this.#endWith(AgentRunEventType.EXECUTION_CANCELLED)) return;
    const end = { stepCount, durationMs, "kestrune.run.stop_condition": stopCondition };
    this.publish(AgentRunEventType.EXECUTION_CANCELLED, end);
    this.#publishLive(AgentEventType.EXECUTION_CANCELLED, {});
  }

  publishPolicyDecision({ durationMs, ...decision }: RunPublisherCall<"publishPolicyDecision">): void {
    // The duration is taken out of the decision and told only under its prefixed name.
    const fields = { ...decision, "kestrune.policy.duration_ms": durationMs };
    this.publish(AgentRunEventType.POLICY_DECISION, fields);
  }

  publishHITLRequested(request: RunPublisherCall<"publishHITLRequested">): void {
    this.publish(AgentRunEventType.HITL_REQUESTED, { ...request });
  }

  publishHITLResolved({ elapsedMs, ...resolution }: RunPublisherCall<"publishHITLResolved">): void {
    const fields = { ...resolution, "kestrune.hitl.elapsed_ms": elapsedMs };
    this.publish(AgentRunEventType.HITL_RESOLVED, fields);
  }

  publishCostPreviewRequested(request: RunPublisherCall<"publishCostPreviewRequested">): void {
    this.publish(AgentRunEventType.COST_PREVIEW_REQUESTED, { ...request });
  }

  publishCostPreviewResolved(resolution: RunPublisherCall<"publishCostPreviewResolved">): void {
    this.publish(AgentRunEventType.COST_PREVIEW_RESOLVED, { ...resolution });
  }

  publishMCPElicitationResolved({ elapsedMs, response, metadata, ...elicitation }: ElicitationEnd): void {
    // A missing answer or missing metadata becomes null, so that both keys are there in either
    // case.
    this.publish(AgentRunEventType.MCP_ELICITATION_RESOLVED, {
      ...elicitation,
      "kestrune.mcp.elicitation.elapsed_ms": elapsedMs,
      response: { action: response.action, content: response.content ?? null },
      metadata: metadata ?? null,
    });
  }

  /** Puts a server's question before the user, or takes it back. */
  publishMCPElicitationRendererEvent(news: ElicitationNews): void {
    const { eventType: type, rendererChannel, severity = "info", data } = news;
    const metadata = { source: "agent", rendererChannel, priority: "high" };
    // Goes straight to #send, so the question reaches the bus even when live events are turned
    // off. Type and channel come from the caller.
    this.#send({ type, category: "HITL", severity, metadata }, data);
  }

  publishEvalCompleted({ specId, golden, ...evaluation }: RunEvaluation): void {
    // The grade is told both as judgeGrade and as grade. Only golden === true adds the flag and
    // the tags, such as ["golden", "s1"] for the spec "s1"; a false is left out altogether.
    this.publish(AgentRunEventType.EVAL_COMPLETED, {
      evalSpecId: specId,
      ...evaluation,
      grade: evaluation.judgeGrade,
      ...(golden === true && { golden, tags: ["golden", specId] }),
    });
  }

  /**
   * Sends a piece of text with its place in its part. The offset is the length before this chunk:
   * "Hel" and then "lo" in one part get 0 and 3, and the next chunk gets 5. Lengths are those of
   * JavaScript strings, so an emoji can count as two.
   */
  #publishChunk(type: AgentEventType, chunk: string, findPart: () => StreamPart): void {
    if (!this.#isWatched) return;
    const part = findPart();
    const offset = this.#textLengths.get(part.partId) ?? 0;
    this.#textLengths.set(part.partId, offset + chunk.length);
    this.#publishLive(type, { delta: chunk, content: chunk, ...part, offset }, "debug");
  }

  /**
   * The one gate for live events. Their metadata depends on the type, while record events have a
   * fixed source.
   */
  #publishLive(type: AgentEventType, fields: Fields, severity = "info"): void {
    if (!this.#isWatched) return;
    this.#send({ type, category: "SYSTEM", severity, metadata: agentEventMetadata(type) }, fields);
  }

  #send(event: Omit<Parameters<typeof createBusEvent>[0], "data">, fields: Fields): void {
    const { eventBus, executionId, runId, agentId, refs } = this.#options;
    // The ids come last so that they win over fields of the same name from a caller.
    const data = { ...fields, executionId, runId, agentId, refs };
    eventBus.publish(createBusEvent({ ...event, correlationId: executionId, executionId, data }));
  }

  // Readers of the record take the run's end for the only one.
  #endWith(type: string): boolean {
    // Has to be read before the assignment below, which would make every ending look like a
    // repeated one. If a completion is followed by a failure, #end stays with the completion, the
    // failure is logged and false is returned.
    const isFirst = this.#end === undefined;
    this.#end ??= type;
    if (!isFirst) logger.warn("A run that has ended can't end again", { ended: this.#end, ignored: type });
    return isFirst;
  }
}

/**
 * The attributes shared by calls and results. The call id is what findResult in rebuild-run.ts
 * joins them by.
 */
function toolAttributes(call: Pick<EnrichedToolResult, "stepNumber" | "toolName" | "toolCallId">): Fields {
  const { stepNumber, toolName, toolCallId } = call;
  return { stepNumber, "gen_ai.tool.name": toolName, "gen_ai.tool.call.id": toolCallId };
}

function describeCompletion(run: RunCompletion): Fields {
  const { finalText, stepCount, totalUsage, durationMs, stopCondition, wallClock, stepFinishReasons } = run;
  // The optional counts are left out when undefined. The clock fields come all together or not at
  // all, and a null soft limit is told as null.
  return {
    finalText,
    stepCount,
    totalUsage,
    durationMs,
    "gen_ai.response.finish_reasons": [run.finishReason],
    "kestrune.run.stop_condition": stopCondition,
    "kestrune.run.total_cost_usd": run.totalCostUsd,
    ...onlyDefined({
      "kestrune.run.step_finish_reasons": stepFinishReasons && [...stepFinishReasons],
      "kestrune.run.error_step_count": run.errorStepCount,
      "kestrune.run.had_model_error_steps": run.hadModelErrorSteps,
    }),
    ...(wallClock && {
      "kestrune.run.elapsed_ms": wallClock.elapsedMs,
      "kestrune.run.soft_wall_clock_ms": wallClock.softWallClockMs,
      "kestrune.run.max_wall_clock_ms": wallClock.maxWallClockMs,
      "kestrune.run.over_soft_wall_clock": wallClock.overSoftWallClock,
      "kestrune.run.outcome_detail": outcomeDetailOf(stopCondition, wallClock.overSoftWallClock),
    }),
  };
}

/**
 * Any stop condition but "budget-exceeded" counts as completed. A run that used up its budget and
 * passed the soft limit gives "budget_exhausted_slow".
 */
function outcomeDetailOf(stopCondition: string, isSlow: boolean): string {
  const outcome = stopCondition === "budget-exceeded" ? "budget_exhausted" : "completed";
  return isSlow ? `${outcome}_slow` : outcome;
}

/**
 * Drops undefined alone: null, 0, false and empty strings stay.
 */
function onlyDefined(fields: Fields): Fields {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined));
}
