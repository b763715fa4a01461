/*
 * Loads the latest entries, the sources and the projects, and offers questions made from them as
 * buttons. Sources that are empty or closed to the assistant are removed before suggestQuestions
 * sees them, and with them go their entries, since an entry is suggested only if its source is in
 * the list. If no source remains, a link to importing takes the place of the questions.
 */
import { useLatestToRead } from "../../dashboard/entry-queries.ts";
import { useActiveProjects } from "../../projects/use-projects.ts";
import { useReadableDatastores } from "../../queries/datastores.ts";
import { hrefTo } from "../../routing/route.ts";
import { mayAssistantRead, useClosedToAssistant } from "../../sources/ai-access.ts";
import type { Scope } from "./scope.ts";
import { type Suggestion, suggestQuestions } from "./suggest-questions.ts";

interface SuggestionsProps {
  /** Nothing else may be read, where something is chosen. */
  readonly scope: Scope | undefined;
  readonly onChoose: (suggestion: Suggestion) => void;
}

/** A few things that one could ask, made of what is in the vault. Choosing one fills the field. */
export function Suggestions({ scope, onChoose }: SuggestionsProps) {
  const { data: latest } = useLatestToRead();
  const { data: all } = useReadableDatastores();
  // Projects default to an empty list and hold nothing up: their question joins the others once
  // they are there.
  const { data: projects = [] } = useActiveProjects();
  const closed = useClosedToAssistant();
  // Waits for the closed sources too, as otherwise a question about one of them could show for a
  // moment. The empty block holds some height meanwhile.
  if (!latest || !all || !closed) return <div className="h-8" />;
  const sources = all.filter((source) => source.blockCount > 0 && mayAssistantRead(source, closed));
  if (sources.length === 0) {
    return (
      <p className="text-text-secondary">
        There is nothing yet that the assistant could read.{" "}
        <a href={hrefTo("/imports/new")} className="text-text-link underline underline-offset-2">
          Import something
        </a>
      </p>
    );
  }
  return (
    <ul aria-label="You could ask" className="flex flex-wrap gap-2">
      {suggestQuestions({ latest: latest.data, sources, projects }, scope).map((suggestion) => (
        <li key={suggestion.text} className="max-w-full">
          <button
            type="button"
            onClick={() => onChoose(suggestion)}
            className="max-w-full truncate rounded-full border border-border-default px-3 py-1.5 text-text-secondary transition-colors hover:border-border-strong hover:bg-surface-1 hover:text-text-primary"
          >
            {suggestion.text}
          </button>
        </li>
      ))}
    </ul>
  );
}
