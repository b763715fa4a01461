/*
 * Lists what one event in a source's history did to its texts, grouped by the entry they belong
 * to. The chosen kind and the checkbox make up the query; its pages are flattened into one list,
 * then cut into groups. Pages can come back empty though more follow, so the list fetches on by
 * itself until it has something to show. Otherwise the user asks for the next page. A page that
 * was not found brings a reason, which is shown as a sentence.
 */
import { useEffect, useState } from "react";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import { titleOf } from "../../../../../shared/reading/title-of.ts";
import type { BlockChange, ChangesPage } from "../../../../main/services/datastore/review/review-records.ts";
import { Button } from "../../primitives/button.tsx";
import { CheckboxField } from "../../primitives/checkbox.tsx";
import { Progress } from "../../primitives/progress.tsx";
import { Section } from "../../primitives/section.tsx";
import { Segments } from "../../primitives/segments.tsx";
import { SkeletonLines } from "../../primitives/skeleton.tsx";
import { Problem } from "../../problems/problem.tsx";
import { placeOfBlock } from "../../reading/place-of-block.ts";
import { ChangedText } from "./changed-text.tsx";
import { useChanges } from "./changes.ts";

type Wanted = BlockChange["kind"] | "all";

interface ChangeListProps {
  readonly datastore: UiDatastore;
  readonly eventSequence: number;
}

const CHOICES = [
  { value: "all", label: "All" },
  { value: "added", label: "New" },
  { value: "changed", label: "Changed" },
  { value: "removed", label: "Removed" },
] as const;

/**
 * The type takes its keys from the reasons of a page that was not found, so a new reason won't
 * compile until it has a text here.
 */
const NOTHING_KEPT: Readonly<Record<Extract<ChangesPage, { found: false }>["reason"], string>> = {
  "nothing-kept":
    "What changed then was not kept. The files of this event are missing in the vault’s folder.",
  "cleaned-up":
    "Their full copy was cleared to save space. When you go back to this state, Kestrune puts it together again.",
  "changed-meanwhile": "The history has been tidied up meanwhile. Open this page again to see what it holds.",
};

/** What an event did to each text, one page after the other. */
export function ChangeList({ datastore, eventSequence }: ChangeListProps) {
  const [wanted, setWanted] = useState<Wanted>("all");
  const [withUnnoticed, setWithUnnoticed] = useState(false);
  // The checkbox is hidden for new and removed texts. Its tick is kept for later but not sent, so
  // it can't affect a list where the user doesn't see it.
  const query = useChanges(datastore, eventSequence, {
    kind: wanted === "all" ? undefined : wanted,
    withUnnoticed: withUnnoticed && wanted !== "added" && wanted !== "removed",
  });
  const { data, hasNextPage, isFetchingNextPage, fetchNextPage } = query;
  const pages = data?.pages ?? [];
  // The newest page decides whether to go on searching and whether a reason is shown. Changes from
  // earlier pages stay on the screen even if this one was not found.
  const last = pages.at(-1);
  const changes = pages.flatMap((page) => (page.found ? page.changes : []));
  // A few removed texts can lie behind a million new ones.
  const isSearching = hasNextPage && last?.found === true && last.changes.length === 0;
  // Fetches page after page while the last one is empty. When a further empty page arrives,
  // isSearching stays true, and only the change of isFetchingNextPage runs the effect again. The
  // check of it also keeps a second fetch from starting beside the first.
  useEffect(() => {
    if (isSearching && !isFetchingNextPage) void fetchNextPage();
  }, [isSearching, isFetchingNextPage, fetchNextPage]);
  // Read from the first page alone. Until that has arrived this is false, so the choices are shown
  // while loading and vanish if the page turns out to be of a first event.
  const isFirst = pages[0]?.found === true && pages[0].isFirst;
  return (
    <Section title="Changes">
      {!isFirst && (
        <div className="mb-4 flex flex-wrap items-center gap-x-5 gap-y-2.5">
          <Segments label="Which changes" value={wanted} options={CHOICES} onChange={setWanted} />
          {(wanted === "all" || wanted === "changed") && (
            <CheckboxField
              label="Also changes that a reader wouldn’t notice"
              checked={withUnnoticed}
              onChange={setWithUnnoticed}
            />
          )}
        </div>
      )}
      {query.isPending && <SkeletonLines />}
      {query.isError && (
        <Problem what="The changes could not be read." error={query.error} onRetry={query.refetch} />
      )}
      {last?.found === false && <p className="text-text-secondary">{NOTHING_KEPT[last.reason]}</p>}
      {last?.found && changes.length === 0 && !hasNextPage && (
        <p role="status" className="text-text-tertiary">
          {wanted === "all" ? "Nothing has changed." : "There are none."}
        </p>
      )}
      <div className="@container flex flex-col gap-6">
        {groupByEntry(changes).map((group) => (
          <Entry key={group[0]!.cursor} changes={group} datastore={datastore} eventSequence={eventSequence} />
        ))}
      </div>
      {isSearching && <Progress label="Looking through the changes" className="mt-4" />}
      {hasNextPage && !isSearching && (
        <Button className="mt-4" busy={isFetchingNextPage} onClick={() => fetchNextPage()}>
          Show more
        </Button>
      )}
    </Section>
  );
}

/** What changed in one conversation, note or the like. */
function Entry({ changes, ...event }: ChangeListProps & { changes: readonly BlockChange[] }) {
  // The first change speaks for the group, since all its members have the same entry and title.
  // Without a place, the title is empty and entryId null, which ends in "No longer there" instead
  // of a link.
  const { title = "", entryId = null, rootId = null } = changes[0]?.place ?? {};
  const datastoreId = event.datastore._id;
  return (
    <section className="[content-visibility:auto] [contain-intrinsic-size:auto_8rem]">
      <h3 className="mb-1 truncate font-medium" dir="auto">
        {entryId === null ? (
          <span className="text-text-secondary">
            {title ? titleOf({ content: title }) : "No longer there"}
          </span>
        ) : (
          <a
            href={placeOfBlock({ _id: entryId, rootId, datastoreId })}
            className="rounded text-text-link underline-offset-2 hover:underline"
          >
            {titleOf({ content: title })}
          </a>
        )}
      </h3>
      <ul className="divide-y divide-border-subtle rounded-lg border border-border-subtle">
        {changes.map((change) => (
          <ChangedText key={change.cursor} change={change} {...event} />
        ))}
      </ul>
    </section>
  );
}

/** The changes of an entry follow each other. */
function groupByEntry(changes: readonly BlockChange[]): BlockChange[][] {
  // Works on the list of all pages, so an entry whose changes are split between two pages still
  // gets one group. A group that grows this way keeps its first change, whose cursor is its key,
  // and so isn't built anew.
  const groups: BlockChange[][] = [];
  for (const change of changes) {
    // Only the latest group is compared. Changes in the order A, A, B give two groups, but A, B, A
    // would give three, so the order of the list must not be altered before.
    const group = groups.at(-1);
    if (group && isSameEntry(group[0]?.place, change.place)) group.push(change);
    else groups.push([change]);
  }
  return groups;
}

/**
 * The title counts too, because entries that are gone can share the entryId null and would
 * otherwise fall into one group. Two changes without any place are equal here and stay together.
 */
const isSameEntry = (one: BlockChange["place"] | undefined, other: BlockChange["place"]): boolean =>
  one?.entryId === other?.entryId && one?.title === other?.title;
