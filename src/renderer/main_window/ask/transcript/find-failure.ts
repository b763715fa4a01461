/*
 * Finds out whether an answer failed and words it for people. A live answer is judged by its own
 * state; without one, the first kept artifact of kind "error" is used. Either way, failures of
 * outside assistants go through explainOutsideFailure, and the others keep their own title, tidied
 * by nameFailure.
 */
import { ExternalAgentEventType } from "../../../../../shared/agent/external-agent-event-type.ts";
import type { ThreadArtifact } from "../../../../../shared/agent/thread-artifact.ts";
import type { StreamError } from "../../../../../shared/channels/stream.ts";
import type { ProviderKind } from "../../../../../shared/external-agent/provider-instance.ts";
import { MAKERS } from "../../outside-assistants/makers.ts";
import type { LiveAnswer } from "../live/live-answers.ts";
import { explainOutsideFailure } from "./explain-outside-failure.ts";

export interface AnswerFailure {
  readonly title: string;
  readonly message: string;
  /** Which settings would help. */
  readonly settings?: "models" | "connections" | undefined;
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
  if (live?.state === "failed") {
    // A failure may come without an error. The empty message then leads to the general title on
    // both paths.
    const error = live.error ?? { message: "" };
    return live.outside
      ? explainOutsideFailure(error, MAKERS[live.outside.providerKind])
      : describeError(error);
  }
  // A live answer that hasn't failed settles it, even if an error was kept.
  if (live) return undefined;
  const kept = artifacts.find(({ kind }) => kind === "error");
  if (!kept) return undefined;
  const message = kept.summary ?? "";
  if (kept.details.eventType === ExternalAgentEventType.TURN_FAILED) {
    const { code, provider } = kept.details;
    // The provider is only cast, not checked. One that MAKERS doesn't have gives no maker, and the
    // sign-in advice stays general.
    return explainOutsideFailure({ message, code: String(code ?? "") }, MAKERS[provider as ProviderKind]);
  }
  const needsModel =
    kept.actions.some(({ kind }) => kind === "open_settings") || kept.details.category === "auth";
  return { title: nameFailure(kept.title), message, ...(needsModel && { settings: "models" }) };
}

function describeError({ title, userMessage, message, category, code = "" }: StreamError): AnswerFailure {
  // Either the category or a part of the code is enough. If neither fits, false is spread below,
  // which adds no `settings` at all.
  const needsModel = category === "auth" || /KEY|CREDENTIAL|MODEL_(?:UNKNOWN|ACCOUNT)|PROVIDER/i.test(code);
  return {
    title: nameFailure(title),
    message: userMessage ?? message,
    ...(needsModel && { settings: "models" }),
  };
}

/**
 * "Rate Limit Reached" becomes "Rate limit reached". The first word and capitals such as "API"
 * stay, since a letter is changed only after a space and before a small one. Empty titles and
 * those ending in " error" become UNNAMED.
 */
const nameFailure = (title = ""): string =>
  title && !NAMELESS.test(title) ? title.replace(TITLE_WORD, (letter) => letter.toLowerCase()) : UNNAMED;
