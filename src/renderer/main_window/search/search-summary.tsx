import { Ellipsis } from "lucide-react";
import type { ComponentProps } from "react";
import type { FoundEntries } from "../../../../shared/data-grid/data-grid-requests.ts";
import { formatCount } from "../formats/numbers.ts";
import { IconButton } from "../primitives/icon-button.tsx";
import { Menu } from "../primitives/menu.tsx";
import { useDatastores } from "../queries/datastores.ts";
import type { ChosenEntries } from "../reading/chosen-entries.ts";
import { gatheringMenu } from "../reading/entry-menu.ts";
import type { DatasourceKind } from "../sources/datasource-kinds.ts";
import { nameAllEntries } from "../sources/describe-entries.ts";
import { useEntryCounts } from "../sources/entry-counts.ts";
import { describeFinds } from "./describe-finds.ts";
import { MeaningLackNote } from "./meaning-lack-note.tsx";
import type { ResultRow } from "./result-rows.ts";
import type { MeaningLack } from "./search-by-meaning.ts";
import { isNarrowed, searchEverywhere, useSearchParams } from "./search-route.ts";
import type { HitPage } from "./search-vault.ts";

interface SearchSummaryProps {
  /** The first one of the search by word. */
  readonly page: HitPage | undefined;
  readonly rows: readonly ResultRow[];
  /** Missing until they are counted. */
  readonly count: FoundEntries | undefined;
  readonly lack: MeaningLack | undefined;
  /** All that was found, to go on with it. */
  readonly entries: ChosenEntries;
  /** So many have come that are close in meaning, while somebody was using the list already. */
  readonly offered: number;
  /** Puts them into the list. */
  readonly onTake: () => void;
  /** Given once the search takes long. */
  readonly onStop: (() => void) | undefined;
  /** Given once somebody has stopped it before all was found. */
  readonly onResume: (() => void) | undefined;
}

/** How much was found and how, and what was searched for where that isn't what was typed. */
export function SearchSummary({ page, rows, count, lack, ...more }: SearchSummaryProps) {
  const { offered, entries, onTake, onStop, onResume } = more;
  const entryName = useNameOfFound(count);
  const counts = page && rows.length > 0 ? describeCounts(page, rows, count, entryName) : [];
  return (
    <div className="px-5 pt-1 pb-1.5 text-xs text-text-tertiary">
      <div className="flex min-h-5 items-center gap-1.5">
        <p role="status" className="min-w-0 truncate">
          {onStop ? "Still searching…" : onResume ? "Search stopped" : counts.join(" · ")}
        </p>
        {onStop && <TextButton onClick={onStop}>Stop</TextButton>}
        {onResume && <TextButton onClick={onResume}>Go on</TextButton>}
        {!onStop && offered > 0 && (
          <TextButton onClick={onTake}>Show {formatCount(offered)} more, close in meaning</TextButton>
        )}
        {!onStop && lack && <MeaningLackNote lack={lack} />}
        {!onStop && rows.length > 0 && (
          <Menu groups={[gatheringMenu(entries)]}>
            <IconButton icon={Ellipsis} label="With all that was found" className="-my-1 ml-auto" />
          </Menu>
        )}
      </div>
      {page?.isAnyWord && <ComesClose />}
      {page && page.notes.length > 0 && <p>{page.notes.join(" · ")}</p>}
    </div>
  );
}

function ComesClose() {
  const params = useSearchParams();
  if (!isNarrowed(params)) return <p>No entry holds all of these words. Here is what comes close.</p>;
  return (
    <p>
      With these filters, no entry holds all of these words. Here is what comes close.{" "}
      <TextButton onClick={() => searchEverywhere(params)}>Search all sources and times</TextButton>
    </p>
  );
}

const TextButton = (button: ComponentProps<"button">) => (
  <button type="button" {...button} className="min-w-0 truncate rounded text-text-link hover:underline" />
);

/** "message", "messages", or "entry" where the sources hold other things as well. */
function useNameOfFound(found: FoundEntries | undefined): DatasourceKind["entry"] {
  const datastores = useDatastores().data ?? [];
  const searched = datastores.filter(({ datasourceName }) => found?.datasourceNames.includes(datasourceName));
  return nameAllEntries(searched, useEntryCounts());
}

function describeCounts(
  page: HitPage,
  rows: readonly ResultRow[],
  count: FoundEntries | undefined,
  entryName: DatasourceKind["entry"],
): string[] {
  const closeCount = rows.reduce(
    (sum, row) => sum + (row.kind === "more" ? row.closeCount : Number(row.hit.isClose ?? 0)),
    0,
  );
  const shownCount = rows.reduce((sum, row) => sum + (row.kind === "more" ? row.count : 1), 0);
  if (page.subject !== undefined && !page.lack) return [`${shownCount} close in meaning`];
  return [
    ...(count && count.count > 0 && !page.isAnyWord ? [describeFinds(count, entryName)] : []),
    ...(closeCount > 0 ? [`${closeCount} close in meaning`] : []),
  ];
}
