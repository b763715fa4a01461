/** Window channels that carry the answers of running models, each message a `StreamPayload`. */
export const StreamRendererChannel = {
  ORCHESTRATION_STARTED: "orchestration:stream-started",
  ORCHESTRATION_TOKEN: "orchestration:stream-token",
  ORCHESTRATION_COMPLETE: "orchestration:stream-complete",
  ORCHESTRATION_ERROR: "orchestration:stream-error",
  AGENT_CHUNK: "agent:stream-chunk",
  AGENT_REASONING: "agent:stream-reasoning",
  AGENT_TOOL_CALL: "agent:stream-tool-call",
  AGENT_TOOL_RESULT: "agent:tool-result",
  AGENT_COMPLETE: "agent:stream-complete",
  AGENT_ERROR: "agent:stream-error",
  AGENT_ABORTED: "agent:stream-aborted",
  EXTERNAL_AGENT_CHUNK: "agent:external-stream-chunk",
} as const;

export type StreamRendererChannel = (typeof StreamRendererChannel)[keyof typeof StreamRendererChannel];

export interface StreamError {
  message: string;
  code?: string;
  title?: string;
  userMessage?: string;
  retryable?: boolean;
  /** What the person can do about it, for example sign in. */
  nextAction?: string;
  [detail: string]: unknown;
}

/** One step of a stream. A field is there only when the step has it. */
export interface StreamPayload {
  /** Tells concurrent streams apart. */
  executionId?: string;
  /** The task behind the stream; the execution itself when no other is named. */
  taskId?: string;
  timestamp: number;
  /** The text that a chunk adds. */
  token?: string;
  /** Where in its part of the answer this text stands, for whoever has read that part elsewhere meanwhile. */
  offset?: number;
  /** Place of this text, reasoning, call or result among the parts of the answer. */
  seq?: number;
  partId?: string;
  toolName?: string;
  toolCallId?: string;
  args?: unknown;
  result?: unknown;
  success?: boolean;
  durationMs?: number;
  finalContent?: string;
  /** The final text's parsed markdown. */
  ir?: unknown;
  usage?: unknown;
  finishReason?: string;
  stopCondition?: string;
  terminalReason?: string;
  error?: StreamError;
  /** Whether another attempt follows the one that has failed. */
  willRetry?: boolean;
}
