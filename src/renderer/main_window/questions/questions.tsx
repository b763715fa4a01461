/*
 * Lists the open questions as cards, with states for loading, failure and nothing to answer. All
 * of it hangs on the shared questions query, which returns a limited number of questions along
 * with the full count.
 */
import { MessageCircleQuestion } from "lucide-react";
import { useRef } from "react";
import { countOf } from "../formats/numbers.ts";
import { EmptyState } from "../primitives/empty-state.tsx";
import { Skeleton } from "../primitives/skeleton.tsx";
import { useFocusKept } from "../primitives/use-focus-kept.ts";
import { Problem } from "../problems/problem.tsx";
import { QuestionCard } from "./question-card.tsx";
import { useQuestions } from "./use-questions.ts";

/** Everything that waits for the user's answer. */
export function Questions() {
  const { data: open, error, refetch } = useQuestions();
  const list = useRef<HTMLUListElement>(null);
  // The two can differ: with 50 listed and a total of 63, the note under the list speaks of 13
  // more.
  const { questions = [], total = 0 } = open ?? {};
  useFocusKept(list, questions.length);
  // Needs `open`, because an empty array alone could also mean that nothing was read yet. In that
  // case the skeleton or the problem below is shown instead.
  if (open && questions.length === 0) {
    return (
      <EmptyState icon={MessageCircleQuestion} title="Nothing waits for you">
        Before an agent changes, opens or deletes something, it asks here. So does whoever lacks a key.
      </EmptyState>
    );
  }
  // If a later read fails while earlier data is still held, the problem stands above the cards
  // rather than replacing them.
  return (
    <div data-scrolls tabIndex={-1} className="h-full overflow-y-auto outline-none">
      <div className="max-w-2xl px-5 pt-5 pb-16">
        {error && <Problem what="The questions could not be read." error={error} onRetry={refetch} />}
        {!open && !error && <Skeleton className="h-40 rounded-xl" />}
        <ul ref={list} tabIndex={-1} aria-label="Questions" className="flex flex-col gap-4 outline-none">
          {questions.map((question) => (
            <li key={question.id}>
              <QuestionCard question={question} />
            </li>
          ))}
        </ul>
        {total > questions.length && (
          <p className="mt-4 text-text-tertiary">
            {countOf(total - questions.length, "older question")} will follow.
          </p>
        )}
      </div>
    </div>
  );
}
