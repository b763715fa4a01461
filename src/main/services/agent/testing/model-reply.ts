import type { ModelFailureKind } from "../errors/model-call-error.ts";

/** What a model says, or how its provider fails. */
export interface ModelReply {
  readonly reasoning?: string;
  /** Several texts come one by one. */
  readonly text?: string | readonly string[];
  readonly calls?: readonly ModelReplyCall[];
  /** In tokens. */
  readonly usage?: { readonly input: number; readonly output: number };
  /** Refuses the request, in the provider's own words. */
  readonly refusal?: Exclude<ModelFailureKind, "no-connection" | "too-long" | "unclear">;
  readonly retryAfterSeconds?: number;
  /** Sent as it stands, as if it were a reply. */
  readonly junk?: string;
  /**
   * How a reply ends: by the book unless this says otherwise. "early" is a clean end in the middle, "cut" a lost
   * connection, "failed" a failure that the provider reports, and "never" an open stream without any more words.
   */
  readonly ending?: "early" | "cut" | "failed" | "never";
}

export interface ModelReplyCall {
  readonly name: string;
  readonly input: object;
}

/** A reply with everything that a provider adds. */
export interface SpokenReply {
  readonly modelId: string;
  readonly reasoning: string;
  readonly texts: readonly string[];
  readonly calls: readonly { readonly id: string; readonly name: string; readonly input: object }[];
  readonly usage: { readonly input: number; readonly output: number };
}

/** One event of a stream: its name, where the provider gives it one, and its data. */
export type StreamedEvent = readonly [name: string, data: object];

/** How a provider writes its answers. */
export interface WireFormat {
  stream(reply: SpokenReply): {
    readonly words: readonly StreamedEvent[];
    readonly end: readonly StreamedEvent[];
  };
  /** The same reply in one piece. */
  whole(reply: SpokenReply): object;
  /** What says in the middle of a stream that no more will come. */
  readonly failure: StreamedEvent;
}
