import type { ThreadArtifact } from "../../../../../shared/agent/thread-artifact.ts";
import type { StreamError } from "../../../../../shared/channels/stream.ts";
import type { LiveAnswer } from "../live/live-answers.ts";

export interface AnswerFailure {
  readonly title: string;
  readonly message: string;
  /** Whether another key or model would help. */
  readonly needsSettings: boolean;
}

const UNNAMED = "The assistant could not answer";
/** "LLM Provider Error" only says that there is one. */
const NAMELESS = / error$/i;
/** Titles of failures are written like those of books. */
const TITLE_WORD = /(?<=\s)\p{Lu}(?=\p{Ll})/gu;

/** Why an answer failed: as it was just told, or as it was kept. */
export function findFailure(
  live: LiveAnswer | undefined,
  artifacts: readonly ThreadArtifact[],
): AnswerFailure | undefined {
  if (live?.state === "failed") return describeError(live.error ?? { message: "" });
  if (live) return undefined;
  const kept = artifacts.find(({ kind }) => kind === "error");
  if (!kept) return undefined;
  return {
    title: nameFailure(kept.title),
    message: kept.summary ?? "",
    needsSettings:
      kept.actions.some(({ kind }) => kind === "open_settings") || kept.details.category === "auth",
  };
}

function describeError({ title, userMessage, message, category, code = "" }: StreamError): AnswerFailure {
  const needsSettings =
    category === "auth" || /KEY|CREDENTIAL|MODEL_(?:UNKNOWN|ACCOUNT)|PROVIDER/i.test(code);
  return { title: nameFailure(title), message: userMessage ?? message, needsSettings };
}

const nameFailure = (title = ""): string =>
  title && !NAMELESS.test(title) ? title.replace(TITLE_WORD, (letter) => letter.toLowerCase()) : UNNAMED;
