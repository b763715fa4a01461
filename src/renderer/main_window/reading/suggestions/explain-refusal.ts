/*
 * Turns the error of a failed suggestion into words for a person: what went wrong, what to do, and
 * whether another model or another try may help. Codes are looked up in a table, in which several
 * can share one explanation.
 */
import { RequestError } from "../../bridge/request-error.ts";

interface Refusal {
  readonly what: string;
  readonly remedy: string;
  /** Whether another model, or any, would help. */
  readonly isUpToModel?: boolean;
  /**
   * Left out where the same request would meet the same refusal, as with too many entries.
   */
  readonly canRetry?: boolean;
}

const NO_MODEL: Refusal = {
  what: "No model is ready for this yet",
  remedy: "Switch on “Small tasks inside Kestrune”, and choose a small language model for them.",
  isUpToModel: true,
};
const UNFIT_MODEL: Refusal = {
  what: "The chosen model can’t do this",
  remedy: "Choose a small Qwen or Mistral that can chat.",
  isUpToModel: true,
};
/**
 * Not in the table below, since it is recognised by the message of the error rather than by its
 * code.
 */
const BROKEN_MODEL: Refusal = {
  what: "The chosen model can’t be started",
  remedy: "Its file may be incomplete, or too large for this computer’s memory. Choose another one.",
  isUpToModel: true,
  canRetry: true,
};
const ODD_ANSWER: Refusal = {
  what: "The model gave no usable answer",
  remedy: "Try again. If that doesn’t help, a larger model may.",
  isUpToModel: true,
  canRetry: true,
};
/**
 * Neither flag is set: the remedy lies in the choice of entries.
 */
const TOO_LONG: Refusal = { what: "These entries are too long together", remedy: "Choose fewer of them." };

const REFUSALS: Readonly<Record<string, Refusal>> = {
  "feature-disabled": NO_MODEL,
  "model-not-configured": NO_MODEL,
  "metadata-inspection-failed": {
    what: "The chosen model can’t be read",
    remedy: "Its file may have been moved or damaged. Choose it anew, or take another one.",
    isUpToModel: true,
  },
  "unsupported-capability": UNFIT_MODEL,
  "output-parser-failed": ODD_ANSWER,
  "invalid-output": ODD_ANSWER,
  "generation-timeout": {
    what: "The model took too long",
    remedy: "Choose fewer entries, or a smaller model.",
    isUpToModel: true,
    canRetry: true,
  },
  "queue-full": {
    what: "The model is still reading other entries",
    remedy: "Try again soon.",
    canRetry: true,
  },
  "input-too-large": TOO_LONG,
  "too-many-blocks": TOO_LONG,
  "no-blocks-found": { what: "These entries are not in the vault any more", remedy: "Choose others." },
};

/** Why there is no suggestion, for the refusals that a person can do something about. */
export function explainRefusal(error: unknown): Refusal | undefined {
  // Errors of any other class have no code to look up, so they stay unexplained.
  if (!(error instanceof RequestError)) return undefined;
  // The message is looked at first, so a model that failed to load is explained as such whatever
  // code came with it. A code that the table lacks gives undefined, and the caller has to be ready
  // for that.
  return error.message.includes("LOCAL_UTILITY_LOAD_ERROR") ? BROKEN_MODEL : REFUSALS[error.code];
}
