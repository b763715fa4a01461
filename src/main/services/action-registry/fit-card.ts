import type { ApprovalFact, ApprovalText } from "../../../../shared/actions/approval-payload.ts";
import { maskSecrets } from "../../libs/mask-secrets.ts";
import { type CutFact, fitFacts, shorten } from "./summarize-input.ts";

/** With more, a card would be refused as a whole. */
const MAX_BYTES = 3950;

/** Most of what somebody has written in one place can be read without another click. */
const MAX_GOING_CHARS = 2000;

/** Shortens what a card has no room for. All of it stays at hand, since nobody can allow what they can't read. */
export function fitCard(text: ApprovalText): ApprovalText {
  const { affects = "", inputSummary = [] } = text;
  const shown = shorten(affects);
  const facts = inputSummary.map((fact) => shortenFact(fact));
  if (shown !== affects && !facts.some(({ value }) => value === shown)) {
    facts.unshift(shortenFact({ label: "Concerns", value: affects }));
  }
  if (facts.length === 0) return text;
  const fitting = fitFacts(facts, MAX_BYTES, (fact) => fact, tellWhole);
  return { ...text, ...(affects && { affects: shown }), inputSummary: fitting };
}

/** What stands first on the card: the text that won't be there any more. */
export function fitGoingText(goes: string): ApprovalFact | CutFact {
  return shortenFact({ label: "What goes", value: maskSecrets(goes) }, MAX_GOING_CHARS);
}

function shortenFact(fact: ApprovalFact | CutFact, maxChars?: number): ApprovalFact | CutFact {
  const { value } = fact;
  const shown = shorten(value, { maxChars });
  return "readWhole" in fact || shown === value
    ? fact
    : { ...fact, value: shown, isCut: true, readWhole: () => value };
}

function tellWhole(fact: ApprovalFact | CutFact): string {
  return `${fact.label}: ${"readWhole" in fact ? fact.readWhole() : fact.value}`;
}
