import type { PromptContribution } from "../../memory/context/prompt/prompt-contribution.ts";
import type { ScopeParams } from "../../memory/scope/scope-params.ts";
import { isFinerThanDatastores } from "./narrow-scope-of-tools.ts";

export interface QuestionConditions {
  /** What is to be said of what was attached to earlier ones. */
  readonly earlierAttachments: string;
  readonly scopeParams?: ScopeParams | undefined;
}

const CLOSED_VAULT =
  "In this conversation you may only read what has certain tags or is from a certain time. Your tools can’t tell that from the rest, so they refuse to read the vault. When the user asks for something in it, say that this limit keeps you from looking, and that you can look in a conversation without it. Don’t say that there is nothing.";

/** What a model has to know about a single question, and the user's settings don't say. */
export function noteConditions({
  earlierAttachments,
  scopeParams = {},
}: QuestionConditions): PromptContribution[] {
  return [
    toContribution("today", describeToday()),
    ...(earlierAttachments ? [toContribution("earlier-attachments", earlierAttachments)] : []),
    ...(isFinerThanDatastores(scopeParams) ? [toContribution("closed-vault", CLOSED_VAULT)] : []),
  ];
}

/** "Last week" means nothing to a model that doesn't know it. The time of day would change the prompt with each question. */
function describeToday(now = new Date()): string {
  const { timeZone } = new Intl.DateTimeFormat().resolvedOptions();
  const day = new Intl.DateTimeFormat("en-GB", { dateStyle: "full", timeZone }).format(now);
  return `Today is ${day}. The user's time zone is ${timeZone}.`;
}

function toContribution(name: string, content: string): PromptContribution {
  return {
    id: `question.${name}`,
    source: "question-conditions",
    content,
    // Behind what frames the whole conversation.
    tier: "system",
    priority: 300,
    mutableBy: "system",
  };
}
