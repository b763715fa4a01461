/*
 * A link to the open questions that states how many wait and describes one of them by its asker
 * and title. The questions decide whether it appears at all; agents and tools only help with the
 * wording and may still be loading when it does.
 */
import { ArrowRight, MessageCircleQuestion } from "lucide-react";
import { showHidden } from "../../../../shared/show-hidden.ts";
import { useAgents } from "../agents/use-agents.ts";
import { useTools } from "../agents/use-tools.ts";
import { countOf } from "../formats/numbers.ts";
import { hrefTo } from "../routing/route.ts";
import { describeQuestion, nameAsker } from "./describe-question.ts";
import { useQuestions } from "./use-questions.ts";

/** Leads to what waits for the user, and names the first of it. Nothing while nothing does. */
export function WaitingNote() {
  const { data: open } = useQuestions();
  const { data: agents } = useAgents();
  const { data: tools } = useTools();
  // The query puts the longest waiting first, so this one keeps its place when newer ones arrive.
  const [first] = open?.questions ?? [];
  // Has to come after all the hooks, which React needs in the same order on every render. The
  // count shown below is the total, which can exceed the number of questions listed.
  if (!open || !first) return null;
  return (
    <a
      href={hrefTo("/activity", { show: "questions" })}
      className="mb-4 flex items-center gap-3.5 rounded-xl border border-border-default bg-surface-0 px-4 py-3 shadow-raised transition-colors hover:bg-surface-1 dark:bg-surface-1 dark:hover:bg-surface-2"
    >
      <MessageCircleQuestion aria-hidden className="size-5 shrink-0 text-accent-primary" />
      <span className="min-w-0 flex-1">
        <span className="block font-medium">
          {countOf(open.total, "question waits", "questions wait")} for your answer
        </span>
        <span className="block truncate text-text-secondary">
          {nameAsker(first.requestedBy, agents)}: {showHidden(describeQuestion(first, tools).title)}
        </span>
      </span>
      <ArrowRight aria-hidden className="size-4 shrink-0 text-text-tertiary" />
    </a>
  );
}
