import { useEffect, useRef, useState } from "react";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import type { FindingGroup } from "../../../../../shared/source-discovery/discovery-report.ts";
import { countOf, formatCount } from "../../formats/numbers.ts";
import { Button } from "../../primitives/button.tsx";
import { Checkbox } from "../../primitives/checkbox.tsx";
import { useFocusKept } from "../../primitives/use-focus-kept.ts";
import type { AppHome } from "../app-homes.ts";
import { useChosenSources } from "./chosen-sources.ts";
import { FindingRow, isImportable, isTakenUp } from "./finding-row.tsx";
import { HomeRow } from "./home-row.tsx";
import { useFindings } from "./use-scan.ts";

interface SourceGroupProps {
  readonly title: string;
  readonly group: FindingGroup;
  readonly scanId: number;
  /** Whether the found files are shown only when asked for. */
  readonly isFolded?: boolean;
  /** What programs keep, before the files. */
  readonly homes?: readonly AppHome[];
  /** The source that follows what a program keeps. */
  readonly holderOf?: (home: AppHome) => UiDatastore | undefined;
}

/** What was found and stands alike to the vault. Not shown when there is none. */
export function SourceGroup({
  title,
  group,
  scanId,
  isFolded = false,
  homes = [],
  holderOf = () => undefined,
}: SourceGroupProps) {
  const found = useFindings(scanId, group);
  const [isOpen, setOpen] = useState(!isFolded);
  const { chooseFindings, chooseHomes, ...chosen } = useChosenSources(scanId);
  const loaded = found.data?.pages.flatMap((page) => page.findings) ?? [];
  const findings = loaded.filter((finding) => !isTakenUp(finding));
  const total = (found.data?.pages[0]?.total ?? 0) - (loaded.length - findings.length);
  const list = useRef<HTMLUListElement>(null);
  useFocusKept(list, findings.length);
  const { hasNextPage, isFetchingNextPage, isFetchNextPageError, fetchNextPage } = found;
  // Of the first pages, all may be imported by now.
  const needsMore = isOpen && findings.length === 0 && hasNextPage && !isFetchNextPageError;
  useEffect(() => {
    if (needsMore && !isFetchingNextPage) void fetchNextPage();
  }, [needsMore, isFetchingNextPage, fetchNextPage]);
  if (total + homes.length === 0) return null;
  const newHomes = homes.filter((home) => !holderOf(home));
  const ids = findings.filter(isImportable).map(({ _id }) => _id);
  const chosenCount =
    ids.filter((id) => chosen.findingIds.includes(id)).length +
    newHomes.filter(({ path }) => chosen.homes.some((each) => each.path === path)).length;
  const choosableCount = ids.length + newHomes.length;
  return (
    <section aria-label={title} className="mt-4">
      <header className="flex items-center gap-3">
        {choosableCount > 1 && (
          <Checkbox
            aria-label={`Choose all that are shown under “${title}”`}
            checked={chosenCount === choosableCount || (chosenCount > 0 && "mixed")}
            onChange={(isChosen) => {
              chooseFindings(ids, isChosen);
              chooseHomes(newHomes, isChosen);
            }}
          />
        )}
        <h3 className="font-medium">
          {title} <span className="text-text-tertiary">{formatCount(total + homes.length)}</span>
        </h3>
      </header>
      <ul ref={list} tabIndex={-1} className="-mx-3 outline-none">
        {homes.map((home) => (
          <HomeRow key={home.path} scanId={scanId} home={home} datastore={holderOf(home)} />
        ))}
        {isOpen && findings.map((finding) => <FindingRow key={finding._id} finding={finding} />)}
      </ul>
      {isFolded && total > 0 && (
        <Button kind="quiet" size="small" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          {isOpen ? "Hide the files" : `Show ${countOf(total, "file")}`}
        </Button>
      )}
      {isOpen && hasNextPage && (
        <Button kind="quiet" size="small" busy={isFetchingNextPage} onClick={() => fetchNextPage()}>
          Show more
        </Button>
      )}
    </section>
  );
}
