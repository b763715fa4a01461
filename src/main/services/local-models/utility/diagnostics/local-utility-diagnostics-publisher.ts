import { LocalUtilityEventType } from "../../../../../../shared/channels/local-utility.ts";
import { type BusEvent, createBusEvent } from "../../../../core/event-bus/bus-event.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import { sanitizeErrorText } from "../../../../libs/sanitize-error-text.ts";
import type { GgufMetadata } from "../../gguf/read-gguf-metadata.ts";
import type { UtilityCompatibility, UtilityDiagnostic } from "../evaluate-utility-compatibility.ts";
import type { LocalUtilityErrorCode, UtilityTimings } from "../local-utility-result.ts";
import type { UtilityReply } from "../utility-generator.ts";
import type { UtilityOutput, UtilityPriority, UtilityTrace } from "../utility-request.ts";
import { buildUtilityEventBase } from "./build-utility-event-base.ts";
import {
  sanitizeCompatibilityForEvent,
  sanitizeDiagnostic,
  sanitizeModelForEvent,
} from "./sanitize-for-event.ts";

export interface UtilityRun {
  readonly requestId: string;
  readonly taskKind: string;
  readonly priority: UtilityPriority;
  readonly output: UtilityOutput;
  readonly trace?: UtilityTrace | undefined;
}

export interface UtilityEnd {
  readonly ok: boolean;
  readonly terminalReason: "success" | LocalUtilityErrorCode;
  readonly errorCode?: LocalUtilityErrorCode | undefined;
  readonly message?: string | undefined;
  readonly model?: GgufMetadata | null;
  readonly compatibility?: UtilityCompatibility | null;
  readonly timings?: UtilityTimings;
  readonly warnings?: readonly string[];
}

type Severity = "info" | "warning" | "error";
type EventBus = { publish(event: BusEvent): unknown };

const logger = OTelLoggerFactory.getLogger("kestrune.services.local-utility");

/** Tells the event bus how one request to the embedded utility model fares. Never fails. */
export class LocalUtilityDiagnosticsPublisher {
  readonly #eventBus: EventBus | undefined;
  readonly #run: UtilityRun;
  #hasEnded = false;

  constructor({ eventBus }: { readonly eventBus?: EventBus | undefined }, run: UtilityRun) {
    this.#eventBus = eventBus;
    this.#run = run;
  }

  accepted(queue: { readonly queueDepth: number; readonly maxQueueDepth: number }): void {
    this.#publish(LocalUtilityEventType.REQUEST_ACCEPTED, queue);
  }

  queueRejected({ maxQueueDepth }: { readonly maxQueueDepth: number }): void {
    this.#publish(LocalUtilityEventType.QUEUE_REJECTED, { maxQueueDepth });
    this.terminal({
      ok: false,
      terminalReason: "queue-full",
      errorCode: "queue-full",
      message: describeFullQueue(maxQueueDepth),
    });
  }

  metadataInspected(metadata: GgufMetadata, durationMs: number): void {
    const data = { model: sanitizeModelForEvent(metadata), durationMs };
    this.#publish(LocalUtilityEventType.METADATA_INSPECTED, data);
  }

  metadataFailed({ durationMs, message }: { readonly durationMs: number; readonly message: string }): void {
    const data = { durationMs, message: sanitizeErrorText(message) };
    this.#publish(LocalUtilityEventType.METADATA_FAILED, data, "error");
  }

  compatibilityClassified(compatibility: UtilityCompatibility): void {
    const data = { compatibility: sanitizeCompatibilityForEvent(compatibility) };
    const severity = compatibility.state === "unsupported" ? "error" : "info";
    this.#publish(LocalUtilityEventType.COMPATIBILITY_CLASSIFIED, data, severity, compatibility);
    for (const finding of compatibility.diagnostics) this.diagnostic(finding, compatibility);
  }

  diagnostic(finding: UtilityDiagnostic, compatibility: UtilityCompatibility): void {
    const data = { diagnostic: sanitizeDiagnostic(finding) };
    this.#publish(LocalUtilityEventType.DIAGNOSTIC, data, finding.severity, compatibility);
  }

  generationStarted(compatibility: UtilityCompatibility): void {
    this.#publish(LocalUtilityEventType.GENERATION_STARTED, {}, "info", compatibility);
  }

  generationResult(reply: Omit<UtilityReply, "text">, compatibility: UtilityCompatibility): void {
    const { finishReason = null, durationMs = null, loadDurationMs = null, usage, warnings = [] } = reply;
    const { modelPathBasename = null, modelPathHash = null, rssBytes = null } = reply;
    const hasModel = modelPathBasename !== null || modelPathHash !== null || rssBytes !== null;
    const data = {
      finishReason,
      durationMs,
      loadDurationMs,
      usage: { inputTokens: usage?.inputTokens ?? null, outputTokens: usage?.outputTokens ?? null },
      warnings: warnings.map(sanitizeErrorText),
      model: hasModel ? { modelPathBasename, modelPathHash, rssBytes } : null,
    };
    const severity = finishReason === "length" ? "warning" : "info";
    this.#publish(LocalUtilityEventType.GENERATION_RESULT, data, severity, compatibility);
  }

  parsingResult(
    result: {
      readonly ok: boolean;
      readonly durationMs: number;
      readonly warningCount: number;
      readonly error?: string;
    },
    compatibility: UtilityCompatibility,
  ): void {
    const { error, ...data } = result;
    this.#publish(
      LocalUtilityEventType.PARSING_RESULT,
      { ...data, ...(error !== undefined && { error: sanitizeErrorText(error) }) },
      result.ok ? "info" : "error",
      compatibility,
    );
  }

  /** Only the first end counts. */
  terminal(end: UtilityEnd): void {
    if (this.#hasEnded) return;
    this.#hasEnded = true;
    const { ok, terminalReason, errorCode = null, message, model, compatibility } = end;
    const data = {
      ok,
      terminalReason,
      errorCode,
      message: message === undefined ? null : sanitizeErrorText(message),
      model: sanitizeModelForEvent(model),
      compatibility: sanitizeCompatibilityForEvent(compatibility),
      timings: end.timings ?? null,
      warnings: (end.warnings ?? []).map(sanitizeErrorText),
    };
    this.#publish(LocalUtilityEventType.TERMINAL, data, ok ? "info" : "error", compatibility);
  }

  #publish(
    type: string,
    data: Readonly<Record<string, unknown>>,
    severity: Severity = "info",
    compatibility?: UtilityCompatibility | null,
  ): void {
    if (!this.#eventBus) return;
    const { requestId, trace = {} } = this.#run;
    const executionId = trace.executionId ?? trace.runId;
    try {
      this.#eventBus.publish(
        createBusEvent({
          type,
          category: "SYSTEM",
          severity,
          correlationId: trace.runId ?? requestId,
          ...(executionId && { executionId }),
          metadata: {
            source: "local-gguf-utility",
            ...(trace.actorId && { actor: trace.actorId }),
            ...(trace.surface && { interface: trace.surface }),
            ...(trace.vaultId && { vaultId: trace.vaultId }),
          },
          data: { ...buildUtilityEventBase(this.#run, compatibility), ...data },
        }),
      );
    } catch (error) {
      logger.warn("Local utility observability publish failed", {
        channel: type,
        requestId,
        error: messageOf(error),
      });
    }
  }
}

export function describeFullQueue(maxQueueDepth: number): string {
  return `Embedded GGUF utility queue is full (${maxQueueDepth})`;
}
