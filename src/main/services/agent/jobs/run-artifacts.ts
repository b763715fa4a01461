import type { ErrorNotification } from "../../../../../shared/agent/error-notification.ts";

/** What a run leaves behind for its thread. */
interface RunArtifact {
  readonly id: string;
  readonly jobId?: string;
  readonly threadId: string;
  /** When it was recorded, in milliseconds since the epoch. */
  readonly timestamp: number;
}

export interface ToolCallRecord extends RunArtifact {
  readonly executionId: string;
  readonly toolName: string;
  readonly args: Readonly<Record<string, unknown>>;
  readonly result?: unknown;
  readonly status: string;
  readonly error?: string;
}

export interface UsageRecord extends RunArtifact {
  readonly provider: string;
  readonly model: string;
  readonly usage: {
    readonly promptTokens: number;
    readonly completionTokens: number;
    readonly totalTokens: number;
    readonly cachedTokens: number;
    readonly reasoningTokens: number;
  };
  /** In US dollars. */
  readonly estimatedCost: number;
  readonly finishReason: string;
}

export interface ReasoningTraceRecord extends RunArtifact {
  readonly executionId: string;
  readonly content: string;
  readonly signature?: string;
  readonly duration?: number;
}

export interface CitationRecord extends RunArtifact {
  readonly executionId: string;
  /** "url" for a page; anything else is a document. */
  readonly sourceType: string;
  readonly title: string;
  readonly url?: string;
  readonly filename?: string;
  readonly mimeType?: string;
}

/** What a thread shows of a job that failed. Its times are milliseconds since the epoch. */
export interface FailedJob {
  readonly id: string;
  readonly threadId: string;
  readonly executionId: string;
  /** What the user was told, if anything. */
  readonly notification: Partial<ErrorNotification> | undefined;
  readonly message: string | null;
  readonly updatedAt: number;
  readonly completedAt: number | null;
}

/** The store says itself when something was recorded. */
export type New<Artifact> = Omit<Artifact, "timestamp">;
