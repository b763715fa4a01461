/*
 * A small pill, shown while questions are open, says how many there are and links to their list.
 * The count comes from the shared questions query, so it follows the same data as the list itself,
 * and a palette command leads to the same place.
 */
import { MessageCircleQuestion } from "lucide-react";
import { countOf } from "../formats/numbers.ts";
import { type Command, useCommands } from "../palette/commands.ts";
import { goTo, hrefTo } from "../routing/route.ts";
import { useQuestions } from "./use-questions.ts";

const COMMANDS: readonly Command[] = [
  {
    id: "questions",
    title: "Show what waits for you",
    group: "Activity",
    icon: MessageCircleQuestion,
    keywords: "questions approvals allow refuse answer",
    run: () => goTo("/activity", { show: "questions" }),
  },
];

/** Says from everywhere that somebody waits for the user. */
export function QuestionIndicator() {
  useCommands(COMMANDS);
  // Counts as 0 until data has arrived, which hides the pill. The status element around it stays
  // mounted, so assistive technology can announce the pill when it appears.
  const { total = 0 } = useQuestions().data ?? {};
  return (
    <div role="status" className="shrink-0">
      {total > 0 && (
        <a
          href={hrefTo("/activity", { show: "questions" })}
          className="flex h-5 animate-appear items-center gap-1.5 rounded-full bg-accent-primary px-2 font-medium text-text-inverse hover:brightness-110"
        >
          <MessageCircleQuestion aria-hidden className="size-3.5 shrink-0" />
          {countOf(total, "question")}
        </a>
      )}
    </div>
  );
}
