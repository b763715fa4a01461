import { AgentEventType } from "../../../../../shared/agent/agent-event-type.ts";
import { AgentRunEventType } from "../../../../../shared/agent/agent-run-event-type.ts";
import type { LateAnswer } from "../../../../../shared/agent/late-answer.ts";
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { AgentTimeoutError } from "../bot/agent-timeout-error.ts";

export interface AnswerWaitParts {
  readonly eventBus: Pick<CentralEventBus, "subscribe">;
  readonly logger: NamedLogger;
  readonly executionId: string;
  readonly streamSafetyTimeoutMs: number;
  readonly queueNoticeDelayMs: number;
  readonly sendQueueNotice: (() => Promise<void>) | undefined;
  readonly cancelRun: () => Promise<unknown>;
  /** For a run that may have ended before anybody waited for it. */
  readonly findAnswer?: (() => Promise<string | undefined>) | undefined;
}

interface RunEvent {
  readonly executionId?: string;
  readonly job?: { readonly id: string };
  readonly lateAnswer?: LateAnswer;
  readonly delta?: unknown;
  readonly finalText?: unknown;
  readonly error?: unknown;
  readonly willRetry?: boolean;
}

/**
 * Waits for the answer of one run. A run that takes too long is cancelled; its time begins when it leaves the queue, and
 * begins anew when the user has decided about everything that it asked.
 */
export class AnswerWait {
  readonly #parts: AnswerWaitParts;
  readonly #outcome = Promise.withResolvers<{ readonly text: string }>();
  readonly #unsubscribers: (() => void)[];
  readonly #deltas: string[] = [];
  #noticeTimer: NodeJS.Timeout | undefined;
  #safetyTimer: NodeJS.Timeout | undefined;
  #openApprovals = 0;
  #isStandingBy = false;
  #hasStarted = false;
  #hasEnded = false;

  constructor(parts: AnswerWaitParts) {
    this.#parts = parts;
    if (parts.sendQueueNotice) {
      this.#noticeTimer = setTimeout(() => void this.#sendNotice(), parts.queueNoticeDelayMs);
    }
    this.#unsubscribers = [
      this.#follow(AgentRunEventType.EXECUTION_STARTED, () => this.#noteStart()),
      this.#follow(AgentEventType.STREAM_CHUNK, ({ delta }) => {
        if (typeof delta !== "string") return;
        this.#noteStart();
        this.#deltas.push(delta);
      }),
      this.#follow(AgentEventType.STREAM_COMPLETE, ({ finalText }) => this.#complete(finalText)),
      // In this way, a workflow says that it has found something out.
      this.#follow(AgentEventType.THREAD_UPDATED, ({ lateAnswer }) => {
        if (lateAnswer && parts.findAnswer) this.#completeWith(parts.findAnswer);
      }),
      this.#follow(AgentEventType.STREAM_ERROR, ({ error, willRetry }) => {
        if (willRetry) return this.#awaitNextAttempt();
        const failure = error instanceof Error ? error : new Error(describe(error), { cause: error });
        this.#fail("Stream error", failure);
      }),
      this.#follow(AgentEventType.STREAM_ABORTED, () => this.#abort()),
      // A run that is cancelled before its turn has no stream.
      this.#follow(AgentEventType.EXECUTION_CANCELLED, () => this.#abort()),
      this.#follow(AgentRunEventType.HITL_REQUESTED, () => this.#suspend()),
      this.#follow(AgentRunEventType.HITL_RESOLVED, () => this.#resume()),
      // After its questions, others may go first.
      this.#follow(AgentEventType.EXECUTION_PAUSED, () => this.#standBy()),
      this.#follow(AgentEventType.EXECUTION_RESUMED, () => this.#goOn()),
    ];
    if (parts.findAnswer) void this.#lookForAnswer(parts.findAnswer);
  }

  get answer(): Promise<{ readonly text: string }> {
    return this.#outcome.promise;
  }

  #follow(eventType: string, react: (event: RunEvent) => void): () => void {
    return this.#parts.eventBus.subscribe(eventType, ({ data }) => {
      const event = (data ?? {}) as RunEvent;
      const executionId = event.executionId ?? event.job?.id ?? event.lateAnswer?.executionId;
      if (executionId === this.#parts.executionId && !this.#hasEnded) react(event);
    });
  }

  #noteStart(): void {
    if (this.#hasStarted) return;
    this.#hasStarted = true;
    clearTimeout(this.#noticeTimer);
    this.#armSafetyTimer();
  }

  /** It writes the answer anew, and has a turn and a time of its own. */
  #awaitNextAttempt(): void {
    this.#deltas.splice(0);
    this.#hasStarted = false;
    this.#clearSafetyTimer();
  }

  #armSafetyTimer(): void {
    if (this.#safetyTimer || this.#openApprovals > 0 || this.#isStandingBy) return;
    this.#safetyTimer = setTimeout(() => void this.#giveUp(), this.#parts.streamSafetyTimeoutMs);
  }

  #clearSafetyTimer(): void {
    clearTimeout(this.#safetyTimer);
    this.#safetyTimer = undefined;
  }

  #standBy(): void {
    this.#isStandingBy = true;
    this.#clearSafetyTimer();
  }

  #goOn(): void {
    this.#isStandingBy = false;
    if (this.#hasStarted) this.#armSafetyTimer();
  }

  #suspend(): void {
    this.#openApprovals++;
    this.#clearSafetyTimer();
    this.#log("info", "HITL pending — safety timer suspended", { openApprovals: this.#openApprovals });
  }

  #resume(): void {
    this.#openApprovals = Math.max(0, this.#openApprovals - 1);
    if (this.#openApprovals > 0 || !this.#hasStarted) return;
    this.#armSafetyTimer();
    this.#log("info", "HITL resolved — safety timer restarted");
  }

  async #lookForAnswer(findAnswer: () => Promise<string | undefined>): Promise<void> {
    try {
      const text = await findAnswer();
      if (text !== undefined && !this.#hasEnded) this.#complete(text);
    } catch (error) {
      const failure = error instanceof Error ? error : new Error(messageOf(error), { cause: error });
      if (!this.#hasEnded) this.#fail("No answer", failure);
    }
  }

  /** Its end comes right after this, and has no words. */
  #completeWith(findAnswer: () => Promise<string | undefined>): void {
    this.#end();
    this.#outcome.resolve(findAnswer().then((text = "") => ({ text })));
  }

  #complete(finalText: unknown): void {
    const text = typeof finalText === "string" ? finalText : this.#deltas.join("");
    this.#log("info", "Stream completed", { length: text.length });
    this.#end();
    this.#outcome.resolve({ text });
  }

  #abort(): void {
    this.#fail("Stream aborted", new Error("Stream aborted"));
  }

  #fail(message: string, error: Error): void {
    this.#log("warn", message, { error: error.message });
    this.#end();
    this.#outcome.reject(error);
  }

  async #giveUp(): Promise<void> {
    this.#end();
    const { cancelRun, streamSafetyTimeoutMs } = this.#parts;
    this.#log("warn", "Stream collection execution timeout", { streamSafetyTimeoutMs });
    try {
      await cancelRun();
    } catch (error) {
      this.#log("warn", "Failed to cancel timed out terminal execution", { error: messageOf(error) });
    }
    this.#outcome.reject(new AgentTimeoutError(streamSafetyTimeoutMs));
  }

  async #sendNotice(): Promise<void> {
    try {
      await this.#parts.sendQueueNotice?.();
    } catch (error) {
      this.#log("warn", "Failed to send terminal queue wait notice", { error: messageOf(error) });
    }
  }

  #end(): void {
    this.#hasEnded = true;
    clearTimeout(this.#noticeTimer);
    clearTimeout(this.#safetyTimer);
    for (const unsubscribe of this.#unsubscribers) unsubscribe();
  }

  #log(level: "info" | "warn", message: string, attributes: Record<string, unknown> = {}): void {
    this.#parts.logger[level](message, { executionId: this.#parts.executionId, ...attributes });
  }
}

function describe(error: unknown): string {
  const { message } = (error ?? {}) as { readonly message?: unknown };
  return typeof message === "string" ? message : messageOf(error);
}
