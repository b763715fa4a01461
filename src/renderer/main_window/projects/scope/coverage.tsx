/*
 * Tells what a project covers, first as a sentence made from its rules, then as counts and
 * examples. Coverage reads the rules, has describeScope word them and opens the dialog that
 * changes them. RightNow sets the rules against the summary for the project: the summary decides
 * which sources count as covered, and the rules show which ones were meant to be. SearchCoverage
 * then works out a fair count for one search among several.
 */
import { Pencil, Search } from "lucide-react";
import { useState } from "react";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import type { ProjectResponse } from "../../../../../shared/projects/project-record.ts";
import type { ScopeRuleResponse } from "../../../../../shared/projects/scope-rule.ts";
import { countOf } from "../../formats/numbers.ts";
import { Button } from "../../primitives/button.tsx";
import { Section } from "../../primitives/section.tsx";
import { Skeleton, SkeletonLines } from "../../primitives/skeleton.tsx";
import { Problem } from "../../problems/problem.tsx";
import { useReadableDatastores } from "../../queries/datastores.ts";
import { hrefTo } from "../../routing/route.ts";
import { useEntryCounts } from "../../sources/entry-counts.ts";
import { CoverageRow } from "./coverage-row.tsx";
import { beginSentence, describeScope, nameSearch } from "./describe-scope.ts";
import { listExamples } from "./list-examples.ts";
import { ScopeDialog } from "./scope-dialog.tsx";
import { coversSource } from "./scope-draft.ts";
import { SourceCoverage } from "./source-coverage.tsx";
import { useMatches } from "./use-matches.ts";
import { useScopeRules, useScopeSummary } from "./use-scope.ts";

const SHOWN_AT_FIRST = 10;

/** What the project covers: in plain words, and right now in numbers and examples. */
export function Coverage({ project }: { readonly project: ProjectResponse }) {
  const { data: sources = [] } = useReadableDatastores();
  const { data: rules, error, refetch } = useScopeRules(project._id);
  const [isChoosing, setChoosing] = useState(false);
  if (error) return <Problem what="What it covers could not be read." error={error} onRetry={refetch} />;
  if (!rules) return <SkeletonLines />;
  // An empty text means that nothing is covered. It switches the sentence, the hint and the
  // button, and leaves out RightNow, which would have nothing to count.
  const words = describeScope(rules, sources);
  return (
    <>
      <div className="flex flex-wrap items-start gap-x-6 gap-y-3">
        <div className="min-w-0 flex-[1_1_20rem]">
          <h2 className="text-text-tertiary">What this project covers</h2>
          <p className="mt-0.5 text-lg font-medium text-pretty break-words">
            {words ? `${beginSentence(words)}.` : "Nothing but its own documents yet."}
          </p>
          <p className="mt-1.5 max-w-xl text-text-secondary">
            The assistant of this project reads {words ? "this" : "what you choose here"} and the project’s
            own documents, and nothing else. New entries count at once.
          </p>
        </div>
        <Button icon={Pencil} kind={words ? "normal" : "primary"} onClick={() => setChoosing(true)}>
          {words ? "Change" : "Choose what it covers"}
        </Button>
      </div>
      {words && <RightNow project={project} rules={rules} />}
      {isChoosing && <ScopeDialog project={project} rules={rules} onClose={() => setChoosing(false)} />}
    </>
  );
}

interface RightNowProps {
  readonly project: ProjectResponse;
  readonly rules: readonly ScopeRuleResponse[];
}

function RightNow({ project, rules }: RightNowProps) {
  const { data: sources = [] } = useReadableDatastores();
  const { data: summary, error, refetch } = useScopeSummary(project._id);
  const counts = useEntryCounts();
  const [isShowingAll, setShowingAll] = useState(false);
  if (error) return <Problem what="This could not be counted." error={error} onRetry={refetch} />;
  if (!summary) return <Skeleton className="mt-8 h-40" />;
  // A source without a count, or counts that have not arrived, give 0. Order and total settle by
  // themselves once the counts are there.
  const sizeOf = ({ _id }: UiDatastore) => counts?.get(_id)?.all ?? 0;
  // The largest come first, so the sources that are folded away below are the smallest.
  const covered = sources
    .filter(({ _id }) => summary.datastoreIds.includes(_id))
    .toSorted((one, other) => sizeOf(other) - sizeOf(one));
  // Sources that the rules cover but the summary does not list. They get rows of their own instead
  // of vanishing without a word. includes compares by identity, which works because both lists are
  // filtered from the same array.
  const keptOut = sources.filter((source) => coversSource(rules, source) && !covered.includes(source));
  const searches = rules.filter(
    ({ ruleType, action }) => ruleType === "saved_search" && action === "include",
  );
  // A rule that the summary has no contribution for counts as 0, which SearchCoverage may still
  // raise.
  const foundBy = ({ _id }: ScopeRuleResponse) =>
    summary.ruleContributions.find(({ ruleId }) => ruleId === _id)?.blockCount ?? 0;
  // Sums up all covered sources, also those still folded away, so the note does not change when
  // the list is unfolded.
  const entryCount = covered.reduce((sum, source) => sum + sizeOf(source), 0);
  const note =
    covered.length > 0 &&
    `${countOf(entryCount, "entry", "entries")} in ${countOf(covered.length, "source")}`;
  // With 12 covered sources, 10 are drawn and the button offers the other 2. Searches and kept-out
  // sources are outside this limit and are drawn in full.
  const shown = isShowingAll ? covered : covered.slice(0, SHOWN_AT_FIRST);
  return (
    <div className="mt-9">
      <Section title="Right now" note={note}>
        <ul className="-mt-2 divide-y divide-border-subtle text-left">
          {shown.map((source) => (
            <SourceCoverage key={source.guid} source={source} />
          ))}
          {covered.length > shown.length && (
            <li className="py-2">
              <Button kind="quiet" size="small" className="-ml-2.5" onClick={() => setShowingAll(true)}>
                Show {countOf(covered.length - shown.length, "more source")}
              </Button>
            </li>
          )}
          {searches.map((rule) => (
            <SearchCoverage
              key={rule._id}
              rule={rule}
              count={foundBy(rule)}
              most={searches.length > 1 ? summary.searchBlockCount : 0}
            />
          ))}
          {keptOut.map((source) => (
            <SourceCoverage key={source.guid} source={source} isKeptOut />
          ))}
        </ul>
      </Section>
    </div>
  );
}

/**
 * Both numbers come from the summary; the row needs them together to correct the count of a search
 * that shares its finds with another.
 */
interface SearchCoverageProps {
  readonly rule: ScopeRuleResponse;
  /** What several searches find counts for the first of them alone. */
  readonly count: number;
  /** So much do all searches of the project find together, if there are others. */
  readonly most: number;
}

function SearchCoverage({ rule, count: ownCount, most }: SearchCoverageProps) {
  // The query as it was typed, if the rule has kept it, otherwise its target. The lookup and the
  // link to the search screen use the same text.
  const text = String(rule.metadata?.query ?? rule.targetId);
  // The second argument is false where neither this search nor the searches together have found
  // anything; there are no examples to show then.
  const { data: matches } = useMatches(text, ownCount > 0 || most > 0);
  // A later search can have 0 of its own although its passages are covered through an earlier one.
  // With 0 of its own, 7 matches and 5 for all searches together, it shows 5: no more than the
  // project covers. For a lone search most is 0, so its own count stands.
  const count = Math.max(ownCount, Math.min(matches?.count ?? 0, most));
  return (
    <CoverageRow
      icon={<Search aria-hidden className="size-4 shrink-0 text-text-tertiary" />}
      href={hrefTo("/search", { q: text })}
      name={`“${nameSearch(rule)}”`}
      count={count > 0 ? countOf(count, "passage") : "Nothing yet"}
      examples={matches && listExamples(matches.titles)}
    />
  );
}
