/*
 * Draws the sources in the sidebar as links, each with its number of entries or, if there is
 * something to tell, its state. The outer component loads the sources, refetches them as imports
 * move on, and chooses between placeholder, hint and list. The list narrows them by a filter,
 * finds the one whose page is open and hands its rows what they need for keyboard focus. One
 * context menu serves all rows and is filled for the row that was clicked last.
 */
import { ListFilter, TriangleAlert } from "lucide-react";
import { type MouseEvent, useEffect, useRef, useState } from "react";
import { ImportRunEventType } from "../../../../shared/channels/import.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import type { EntryCount } from "../../../../shared/datasources/entries-apart.ts";
import type { ImportProgress } from "../../../../shared/imports/import-events.ts";
import { type PushedEvent, usePushed } from "../bridge/use-pushed.ts";
import { menuOf } from "../deeds/menu-of.ts";
import { formatShortCount } from "../formats/numbers.ts";
import { cx } from "../primitives/cx.ts";
import { RightClickMenu } from "../primitives/menu.tsx";
import { Skeleton } from "../primitives/skeleton.tsx";
import { Spinner } from "../primitives/spinner.tsx";
import { useFocusKept } from "../primitives/use-focus-kept.ts";
import { useDatastores } from "../queries/datastores.ts";
import { usePlace } from "../routing/place-of.ts";
import { hrefTo } from "../routing/route.ts";
import { useClosedToAssistant } from "./ai-access.ts";
import { DatastoreIcon } from "./datastore-icon.tsx";
import { followDeletions } from "./deletions.ts";
import { describeEntries } from "./describe-entries.ts";
import type { SourceState } from "./describe-state.ts";
import { useEntryCounts } from "./entry-counts.ts";
import { useRovingFocus } from "./roving-focus.ts";
import { useSourceCommands } from "./use-source-commands.ts";
import { useSourceState } from "./use-source-state.ts";

/** With fewer, a glance finds what one looks for. */
const FILTERED_FROM = 12;

/** The sources of the vault, in the sidebar. It is always there. */
export function SourceList() {
  // Undefined until the sources have loaded, so neither the hint for an empty vault nor the list
  // shows before that.
  const { data: datastores, isPending, refetch } = useDatastores();
  // The last import and stage that were seen. It is a ref because a change of it must not draw
  // anything anew.
  const stage = useRef("");
  useSourceCommands(datastores ?? []);
  useEffect(followDeletions, []);
  // A new source appears in one of the stages of its import, and nothing else tells of it.
  usePushed<PushedEvent<ImportProgress>>(ImportRunEventType.IMPORT_PROGRESS, ({ data }) => {
    // Import and stage together make the mark, so the same stage of another import counts as new.
    // Progress within a stage leaves the mark as it is and causes no refetch, however often it is
    // reported.
    const reached = `${data.importId} ${data.stage}`;
    if (reached !== stage.current) void refetch();
    stage.current = reached;
  });
  return (
    <>
      {isPending && <PendingRows />}
      {datastores?.length === 0 && (
        <p className="px-2 py-1 text-text-tertiary collapsed:hidden">What you import is listed here.</p>
      )}
      {datastores && datastores.length > 0 && <Sources datastores={datastores} />}
    </>
  );
}

/**
 * Mounted only when there is at least one source, so an empty list below means that the filter has
 * excluded all of them.
 */
function Sources({ datastores }: { datastores: readonly UiDatastore[] }) {
  const [filter, setFilter] = useState("");
  // A string, because it is read from a data attribute. Ids are turned into strings before they
  // are compared with it.
  const [clickedId, setClickedId] = useState<string>();
  // Looked up anew at each render, so the menu works on the present data of the source. Once the
  // source is gone this is undefined and the menu has no groups.
  const clicked = datastores.find(({ _id }) => String(_id) === clickedId);
  const list = useRef<HTMLUListElement>(null);
  useFocusKept(list, datastores.length);
  const counts = useEntryCounts();
  // The menus tell whether the assistant may read a source.
  useClosedToAssistant();
  const place = usePlace();
  // Matches the whole place, so it stays undefined on screens that aren't the page of a listed
  // source, and then no row is marked as current.
  const hereId = datastores.find(({ _id }) => place === `browse/${_id}`)?._id;
  // Counts all sources rather than those shown. Otherwise the field would vanish as soon as typing
  // narrowed the list to fewer than 12.
  const hasFilter = datastores.length >= FILTERED_FROM;
  // Without the field its text must not count. If “mail” is typed among 12 sources and one of them
  // is deleted, the field goes away and all 11 others are shown, though the text is still in the
  // state.
  const wanted = hasFilter ? filter.trim().toLowerCase() : "";
  // An empty text is part of every name, so it lets all sources through.
  const shown = datastores.filter(({ name }) => name.toLowerCase().includes(wanted));
  // Gets the ids in the order of the rows shown, so sources that are filtered out have no part in
  // moving the focus.
  const { itemProps, onKeyDown } = useRovingFocus(
    shown.map(({ _id }) => _id),
    hereId,
  );

  // One handler on the list serves all rows. It climbs from the element that was hit to the
  // nearest row and notes its id. Outside a row the default is prevented, and the earlier choice
  // stays in the state.
  const chooseClicked = (event: MouseEvent) => {
    const id = (event.target as Element).closest<HTMLElement>("[data-source]")?.dataset.source;
    if (id) setClickedId(id);
    else event.preventDefault();
  };

  return (
    <>
      {hasFilter && (
        <div className="sticky -top-0.5 z-10 bg-sidebar pb-1 collapsed:hidden">
          <ListFilter
            aria-hidden
            className="pointer-events-none absolute top-1.5 left-2 size-4 text-text-tertiary"
          />
          <input
            type="search"
            aria-label="Filter sources"
            placeholder="Filter"
            value={filter}
            onChange={(event) => setFilter(event.target.value)}
            className="h-7 w-full rounded-md bg-transparent pr-2 pl-8.5 [&::-webkit-search-cancel-button]:hidden placeholder:text-text-tertiary hover:bg-sidebar-accent focus:bg-surface-0 dark:focus:bg-surface-1"
          />
        </div>
      )}
      <RightClickMenu groups={clicked ? menuOf("source", clicked) : []}>
        <ul ref={list} onContextMenu={chooseClicked} onKeyDown={onKeyDown}>
          {shown.map((datastore) => (
            <li
              key={datastore.guid}
              data-source={datastore._id}
              className="[contain-intrinsic-size:auto_1.75rem] [content-visibility:auto]"
            >
              <Source
                datastore={datastore}
                entryCount={counts?.get(datastore._id)}
                isHere={datastore._id === hereId}
                focus={itemProps(datastore._id)}
              />
            </li>
          ))}
        </ul>
      </RightClickMenu>
      {shown.length === 0 && (
        <p role="status" className="px-2 py-1 text-text-tertiary collapsed:hidden">
          No source is called that.
        </p>
      )}
    </>
  );
}

interface SourceProps {
  readonly datastore: UiDatastore;
  /**
   * Undefined as long as there is no count for the source. A count of 0 is a real value and is
   * shown.
   */
  readonly entryCount: EntryCount | undefined;
  readonly isHere: boolean;
  /**
   * What the roving focus gives for this row. It is spread first on the link, so the attributes
   * written after it win.
   */
  readonly focus: object;
}

/**
 * The rest holds just the count as it came in, which leaves its name free for the corrected one
 * below.
 */
function Source({ datastore, isHere, focus, ...counted }: SourceProps) {
  // The block count exposes an outdated zero: 0 entries with 40 blocks becomes undefined and shows
  // no number, while 0 entries with 0 blocks stays 0.
  const { _id, name, blockCount } = datastore;
  // A new source was counted before anything had come, and is being counted again.
  const entryCount = counted.entryCount?.all === 0 && blockCount > 0 ? undefined : counted.entryCount;
  // A state takes the place of the count in the row as well as in the tooltip.
  const state = useSourceState(datastore);
  // Fades the row but leaves the link working, so the page of the source can still be opened.
  const isGoing = state?.kind === "deleting" || state?.kind === "half-deleted";
  // The label of the state comes first, then the described entries. With neither, this is false
  // and the tooltip is the name alone.
  const note = state?.label ?? (entryCount !== undefined && describeEntries(datastore, entryCount));
  return (
    <a
      {...focus}
      href={hrefTo(`/browse/${_id}`)}
      aria-current={isHere ? "page" : undefined}
      title={note ? `${name}\n${note}` : name}
      className={cx(
        "relative flex h-7 items-center gap-2.5 rounded-md px-2 text-text-secondary transition-colors hover:bg-sidebar-accent hover:text-text-primary focus-visible:-outline-offset-2 collapsed:h-8 collapsed:justify-center",
        isHere && "bg-sidebar-accent font-medium text-sidebar-active!",
        isGoing && "opacity-60",
      )}
    >
      <DatastoreIcon datastore={datastore} />
      <span className="min-w-0 flex-1 truncate collapsed:sr-only">{name}</span>
      {state ? (
        <StateSign state={state} />
      ) : (
        entryCount !== undefined && (
          <span className="text-xs font-normal text-text-tertiary tabular-nums collapsed:hidden">
            <span aria-hidden>{formatShortCount(entryCount.all)}</span>
            <span className="sr-only">{note}</span>
          </span>
        )
      )}
    </a>
  );
}

/**
 * Kinds in which something is going on and a spinner turns. Any other kind gets the warning
 * triangle, so a new kind of ongoing work has to be added here.
 */
const AT_WORK: readonly SourceState["kind"][] = ["deleting", "importing", "going-back"];

/**
 * Shows just a sign and leaves the label to screen readers. In the collapsed sidebar it sits at
 * the corner of the icon, which needs the link to be positioned relatively.
 */
const StateSign = ({ state: { kind, label } }: { state: SourceState }) => (
  <span className="collapsed:absolute collapsed:right-0.5 collapsed:bottom-0 collapsed:rounded-full collapsed:bg-sidebar">
    {AT_WORK.includes(kind) ? (
      <Spinner className="size-3.5 text-text-tertiary" />
    ) : (
      <TriangleAlert aria-hidden className="size-3.5 text-accent-warning" />
    )}
    <span className="sr-only">{label}</span>
  </span>
);

/**
 * The widths are also the keys of the rows, so each may occur just once.
 */
const PENDING_WIDTHS = ["w-32", "w-24", "w-36"];

const PendingRows = () => (
  <div role="status" aria-label="Loading sources" className="flex flex-col gap-3 px-2 py-1.5">
    {PENDING_WIDTHS.map((width) => (
      <Skeleton key={width} className={cx("h-4 max-w-full", width)} />
    ))}
  </div>
);
