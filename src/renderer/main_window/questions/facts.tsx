/*
 * Lists the facts of a question as label and value, putting a known name in place of an id and
 * leaving shortened values to WholeFact. Texts shown here directly pass through showHidden first.
 */
import { showHidden } from "../../../../shared/show-hidden.ts";
import type { ShownFact } from "./describe-question.ts";
import { useNames } from "./use-names.ts";
import { WholeFact } from "./whole-fact.tsx";

interface FactsProps {
  readonly questionId: string;
  readonly facts: readonly ShownFact[];
}

/** What exactly something concerns. Ids give way to names. */
export function Facts({ questionId, facts }: FactsProps) {
  const names = useNames();
  return (
    <dl className="mt-3 grid max-h-80 grid-cols-[fit-content(40%)_minmax(0,1fr)] gap-x-4 gap-y-1.5 overflow-y-auto rounded-lg bg-surface-1 px-3 py-2.5 dark:bg-surface-2">
      {facts.map(({ label, value, cutFrom }, index) => {
        // Looked up by the raw value. With a name found, "Datastore id" is shortened to
        // "Datastore", since the value is no longer an id; without one, label and value stay as
        // they are.
        const name = names.get(value);
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: they never change, and two may be alike
          <div key={index} className="contents">
            <dt className="text-text-tertiary">{showHidden(name ? label.replace(/ id$/i, "") : label)}</dt>
            <dd dir="auto" className="whitespace-pre-wrap">
              {cutFrom ? <WholeFact questionId={questionId} fact={cutFrom} /> : showHidden(name ?? value)}
            </dd>
          </div>
        );
      })}
    </dl>
  );
}
