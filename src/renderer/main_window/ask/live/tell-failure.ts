import { titleFromPrompt } from "../../../../../shared/agent/title-from-prompt.ts";
import { notify } from "../../notifications/notify.ts";
import { goTo } from "../../routing/route.ts";
import type { LiveAnswer } from "./live-answers.ts";
import { isShown, noteAnswer } from "./unread.ts";

const told = new Set<string>();

/** Tells once that there will be no answer, unless its conversation is in sight and says so itself. */
export function tellFailure(answer: LiveAnswer): void {
  const { executionId, threadId, prompt, error } = answer;
  if (told.has(executionId)) return;
  told.add(executionId);
  noteAnswer(answer);
  if (isShown(threadId)) return;
  const question = titleFromPrompt(prompt);
  const what = question ? `“${question}” was not answered.` : "A question was not answered.";
  notify("error", [what, error?.userMessage].filter(Boolean).join(" "), {
    action: { label: "Open", run: () => goTo(`/ask/${threadId}`) },
  });
}
