/**
 * Lays out a conversation as one flat list of steps, in which `depth` and `parentId`, not the list
 * itself, show what belongs under what.
 */
export interface ActivityEvent {
  readonly id: string;
  readonly type: "model_generation" | "tool_call" | "user_message" | "assistant_message";
  /** ISO-8601 text. */
  readonly timestamp: string;
  readonly durationMs?: number;
  readonly summary: string;
  readonly status: "success" | "error";
  readonly parentId?: string;
  readonly depth: 0 | 1;
  /**
   * Narrowed by its own `type`, not by that of the event: the compiler doesn't tie the two
   * together. User and assistant messages share the one shape "message".
   */
  readonly metadata:
    | {
        readonly type: "model_generation";
        readonly model: string;
        readonly provider: string;
        readonly tokens: {
          readonly input: number;
          readonly output: number;
          readonly reasoning?: number;
          readonly cached?: number;
        };
        readonly finishReason: string;
      }
    | { readonly type: "tool_call"; readonly toolId: string; readonly toolName: string }
    | { readonly type: "message"; readonly role: string; readonly contentPreview: string };
  /**
   * Its shape must be checked before use, as must that of `output`.
   */
  readonly input?: unknown;
  readonly output?: unknown;
  readonly error?: { readonly message: string };
  /** In US dollars. */
  readonly cost?: number;
}

/** All that was said and done in a conversation, the oldest first. */
export interface ThreadActivityFeed {
  readonly threadId: string;
  readonly threadTitle: string;
  readonly events: readonly ActivityEvent[];
  readonly totalCount: number;
  /** ISO-8601 text. */
  readonly lastUpdated: string;
}
