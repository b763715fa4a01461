/*
 * Carries open answers of outside assistants over a reload of the page: they are begun again from
 * sessionStorage, and the list there is then renewed as the store changes.
 */
import { liveAnswers } from "./follow-answers.ts";
import { isOpen, type LiveAnswer, type NewAnswer } from "./live-answers.ts";

const NAME = "kestrune.outside-answers";

/** Nobody lists what assistants outside are answering: a page that is loaded anew has it from the one before. */
export function keepOutsideAnswers(): void {
  for (const answer of read()) {
    if (answer.outside) liveAnswers.begin({ ...answer, outside: { ...answer.outside, isCut: true } });
  }
  let written = "";
  liveAnswers.store.subscribe(() => {
    const open = [...liveAnswers.store.value.values()].filter((answer) => answer.outside && isOpen(answer));
    const text = JSON.stringify(open.map(withoutParts));
    if (text !== written) sessionStorage.setItem(NAME, text);
    written = text;
  });
}

/**
 * Parts grow with the frames drawn. Without them a growing answer gives the same JSON, and nothing
 * is stored again.
 */
const withoutParts = ({ executionId, threadId, prompt, attachments, outside }: LiveAnswer): NewAnswer => ({
  ...{ executionId, threadId, prompt, attachments, outside },
});

function read(): readonly NewAnswer[] {
  try {
    return JSON.parse(sessionStorage.getItem(NAME) ?? "[]");
  } catch {
    return [];
  }
}
