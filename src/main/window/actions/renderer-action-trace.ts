import { randomUUID } from "node:crypto";
import { isRecord } from "../../../../shared/values.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import type { ActionResult } from "../../services/action-registry/action-result.ts";
import { computeAgentVersionInfo } from "../../services/agent/events/agent-version-info.ts";
import { KestruneBusIntegration } from "../../services/agent/events/kestrune-bus-integration.ts";
import type { DomainError, RendererActionTraceConfig } from "./renderer-action-trace-config.ts";

const STEP_NUMBER = 1;
const NO_USAGE = { promptTokens: 0, completionTokens: 0, totalTokens: 0 };

/** The events of a run whose one step is an action that a page asked for. */
export class RendererActionTrace {
  readonly runId = randomUUID();
  readonly publisher: KestruneBusIntegration;
  readonly #toolCallId = randomUUID();
  readonly #actionId: string;
  readonly #config: RendererActionTraceConfig;

  constructor(
    eventBus: Pick<CentralEventBus, "publish">,
    actionId: string,
    config: RendererActionTraceConfig,
  ) {
    this.#actionId = actionId;
    this.#config = config;
    const version = computeAgentVersionInfo({
      agentVersion: "renderer-action-registry-v1",
      systemPrompt: "",
      tools: [{ id: actionId, schemaHash: "renderer-action-v1" }],
    });
    this.publisher = new KestruneBusIntegration({
      eventBus,
      executionId: this.runId,
      runId: this.runId,
      agentId: config.displayName,
      refs: { runMode: "live", ...version },
      publishLegacyStreamEvents: false,
      toolResultsPublishedByBridge: true,
    });
  }

  start(input: unknown, startedAt: number): void {
    const toolName = this.#actionId;
    this.publisher.publishExecutionStarted({
      model: this.#config.model,
      toolCount: 1,
      startedAt,
      systemPrompt: "",
      toolNames: [toolName],
    });
    const args = isRecord(input) ? input : { value: input };
    this.publisher.publishToolInvoke({
      stepNumber: STEP_NUMBER,
      toolName,
      toolCallId: this.#toolCallId,
      args,
    });
  }

  end(result: ActionResult, domainError: DomainError | undefined, durationMs: number): void {
    const failure = domainError ?? (result.success ? undefined : { message: result.error.message });
    const summary = result.success ? this.#config.summarizeToolResult(result.data) : undefined;
    this.publisher.publishEnrichedToolResult({
      stepNumber: STEP_NUMBER,
      toolName: this.#actionId,
      toolCallId: this.#toolCallId,
      result: summary ?? null,
      success: !failure,
      empty: isEmpty(summary),
      durationMs,
      resultSizeBytes: sizeOf(summary),
      externalRecordIds: null,
      errorType: errorTypeOf(result, domainError),
      errorMessage: failure?.message ?? null,
    });
    if (failure) {
      const stopCondition = "provider-error";
      this.publisher.publishExecutionFailed({ error: failure, stopCondition, stepCount: 1, durationMs });
      return;
    }
    this.publisher.publishExecutionCompleted({
      finalText: null,
      totalUsage: NO_USAGE,
      totalCostUsd: 0,
      stepCount: 1,
      durationMs,
      finishReason: "stop",
      stopCondition: "done-tool",
      stepFinishReasons: ["stop"],
      hadModelErrorSteps: false,
      errorStepCount: 0,
    });
  }
}

function errorTypeOf(result: ActionResult, domainError: DomainError | undefined): string | null {
  if (domainError) return "provider-error";
  if (result.success) return null;
  const { error, gate } = result;
  if (error.type === "hitl-rejected") return "hitl-denied";
  if (error.type === "hitl-timeout") return "hitl-timeout";
  return gate ? `policy-denied-${gate}` : "provider-error";
}

function isEmpty(summary: unknown): boolean {
  if (typeof summary !== "object") return summary === undefined;
  return summary === null || Object.keys(summary).length === 0;
}

function sizeOf(summary: unknown): number {
  try {
    return Buffer.byteLength(JSON.stringify(summary) ?? "");
  } catch {
    return 0;
  }
}
