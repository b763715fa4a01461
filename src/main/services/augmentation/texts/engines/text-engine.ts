import type { AugmentationDescriptor } from "../augment-actions.ts";

export type TextTask = NonNullable<AugmentationDescriptor["task"]>;

export interface TextRequest {
  readonly task: TextTask;
  /** Whole for summaries, which may cover its beginning only. Of long translations it is a piece. */
  readonly text: string;
  readonly signal: AbortSignal;
}

export interface EngineText {
  readonly ok: true;
  readonly text: string;
  /** Whether the model couldn't take the rest. */
  readonly coversBeginning?: boolean;
  /** How the text came about. It is stored with it. */
  readonly serviceMetadata: Readonly<Record<string, unknown>>;
}

export interface EngineRefusal {
  readonly ok: false;
  readonly reason: string;
  /** Whether a shorter text may fare better. */
  readonly isTooLong?: boolean;
}

export type TextOutcome = EngineText | EngineRefusal;

/** Writes a text about another one. It never throws: what goes wrong is told to whoever has chosen the block. */
export interface TextEngine {
  write(request: TextRequest): Promise<TextOutcome>;
  /** Where texts cost money: sets aside what all of them cost together, or refuses them all. */
  payFor?(texts: readonly string[]): Promise<PaidWork | EngineRefusal>;
}

/** Texts that are paid, whatever else is spent meanwhile. */
export interface PaidWork {
  /** Lets `write` have one of them written piece by piece. */
  write(write: (engine: TextEngine) => Promise<TextOutcome>): Promise<TextOutcome>;
  /** Gives back what is left. */
  release(): void;
}

export const refuse = (reason: string): EngineRefusal => ({ ok: false, reason });

export const EMPTY_INPUT: Readonly<Record<TextTask, string>> = {
  summarize: "Cannot summarize empty block content",
  translate: "Cannot translate empty block content",
};

export const CANCELLED = "Action work was cancelled";
