/*
 * Renders the search results as a virtual list and deals with scrolling, pointing, clicking and
 * right clicks, while keys are handled by the search field. Only rows near the visible part exist
 * in the page, and more results are asked for before the end is reached. On leaving, the scroll
 * position and the measured heights are kept under the search and used again on return. What was
 * written here stands below the list or scrolls within it, depending on the room.
 */
import { useVirtualizer } from "@tanstack/react-virtual";
import { type ComponentProps, type MouseEvent, useEffect, useEffectEvent, useRef, useState } from "react";
import { useSize } from "../dashboard/use-size.ts";
import { cx } from "../primitives/cx.ts";
import { type MenuGroups, RightClickMenu } from "../primitives/menu.tsx";
import { scaled } from "../primitives/scaled.ts";
import { SelectionBar } from "../primitives/selection-bar.tsx";
import { chooseSelected } from "../reading/choose-selected.ts";
import { entryMenu, gatheringMenu } from "../reading/entry-menu.ts";
import { nameTogether } from "../sources/datasource-kinds.ts";
import { ResultLine } from "./result-line.tsx";
import { type ResultRow, subjectOf } from "./result-rows.ts";
import type { SelectedHits } from "./selected-hits.ts";
import { findVisit, keepVisit, type Selection } from "./visits.ts";
import { WrittenHere } from "./written-here.tsx";

interface ResultListProps {
  readonly id: string;
  readonly rows: readonly ResultRow[];
  readonly selection: Selection;
  /** Together, for whatever is to be done with them. */
  readonly selected: SelectedHits;
  readonly previewedId: string | undefined;
  /** The rows belong to the search before, until the new ones are there. */
  readonly isEarlier: boolean;
  readonly hasMore: boolean;
  readonly onEnd: () => void;
  readonly onRun: (row: ResultRow) => void;
  /** The pointer rests on a row. */
  readonly onPoint: (row: ResultRow) => void;
  /** What was written here about the same. */
  readonly writtenHere?: Pick<ComponentProps<typeof WrittenHere>, "writings" | "onOpen">;
}

/**
 * Only an estimate until a row is rendered and measured.
 */
const ROW_HEIGHT = scaled(88);
const FETCHED_AHEAD = 12;
const REST_MS = 140;
const LEAST_FINDS_IN_SIGHT = 3;

/** The field hears the keys. */
const keepFocus = (event: MouseEvent) => event.preventDefault();

export function ResultList({
  id,
  rows,
  selection,
  selected,
  previewedId,
  isEarlier,
  hasMore,
  writtenHere,
  ...events
}: ResultListProps) {
  const [list, { height }] = useSize<HTMLDivElement>();
  const box = useRef<HTMLDivElement>(null);
  const visit = findVisit(selection.name);
  const virtualizer = useVirtualizer({
    count: rows.length,
    getScrollElement: () => box.current,
    // Measured heights belong to the row's id rather than its index, so they stay right when rows
    // move.
    getItemKey: (index) => rows[index]!.id,
    estimateSize: () => ROW_HEIGHT,
    overscan: 6,
    paddingEnd: 12,
    initialOffset: visit?.offset ?? 0,
    initialMeasurementsCache: visit?.measurements ?? [],
  });
  const items = virtualizer.getVirtualItems();
  const lastIndex = items.at(-1)?.index ?? 0;

  const [writtenHeight, setWrittenHeight] = useState(0);
  // Ends where the third row ends, or the last if there are fewer, and is 0 for an empty list.
  const firstFinds = virtualizer.measurementsCache.slice(0, LEAST_FINDS_IN_SIGHT).at(-1)?.end ?? 0;
  // The own writing stays below the list as long as the first finds still fit above it, counting
  // at most half the height for it. With finds ending at 264 and 400 of writing, a height of 600
  // is enough (264 + 300), but 500 is not (264 + 250), and the writing then scrolls with the
  // results.
  const isWrittenInList = firstFinds + Math.min(writtenHeight, height / 2) > height;
  const written = writtenHere && (
    <WrittenHere
      key={selection.name}
      {...writtenHere}
      isInList={isWrittenInList}
      onMeasure={setWrittenHeight}
    />
  );

  const reachEnd = useEffectEvent(events.onEnd);
  // With 60 rows, more are asked for once row index 48 is rendered, which includes the rows
  // rendered ahead of sight.
  const isNearEnd = hasMore && lastIndex >= rows.length - FETCHED_AHEAD;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a page may bring no new rows, and the next then waits for the reader
  useEffect(() => {
    // Runs again whenever the row count or the last rendered row changes, not just when the end
    // comes near. A page that adds no rows changes neither, so it doesn't set off request after
    // request.
    if (isNearEnd) reachEnd();
  }, [isNearEnd, rows.length, lastIndex]);

  const chosen = rows.findIndex((row) => row.id === selection.chosenId);
  // Holds the choice present at mounting, for which no scrolling happens, so the restored offset
  // stays. The first other choice sets it to null, and from then on even the original row is
  // scrolled to when chosen again.
  const chosenAtFirst = useRef(selection.chosenId);
  useEffect(() => {
    // Who comes back finds the list where it was.
    if (chosen < 0 || selection.chosenId === chosenAtFirst.current) return;
    chosenAtFirst.current = null;
    virtualizer.scrollToIndex(chosen, { align: "auto" });
  }, [virtualizer, chosen, selection.chosenId]);

  const shownSearch = useRef(selection.name);
  useEffect(() => {
    // A new search goes to the top only when its own rows have arrived. Jumping earlier would move
    // the old rows, which are still shown. The ref starts with the current name, so mounting
    // doesn't undo the restored offset.
    if (isEarlier || shownSearch.current === selection.name) return;
    shownSearch.current = selection.name;
    virtualizer.scrollToOffset(0);
  }, [virtualizer, isEarlier, selection.name]);

  const leave = useEffectEvent(() =>
    keepVisit({
      ...selection,
      offset: virtualizer.scrollOffset ?? 0,
      measurements: virtualizer.takeSnapshot(),
    }),
  );
  // The empty dependencies make the cleanup run at unmounting only, and the effect event then
  // reads the latest selection instead of the one from the first render.
  useEffect(() => () => leave(), []);

  const [clicked, setClicked] = useState<ResultRow>();
  const readSelected = selected.hold();
  // Used by both the right-click menu and the selection bar. The hits themselves are read only
  // when an action calls for them.
  const menuOfSelected = (): MenuGroups => {
    const names = nameTogether((selected.picked ?? []).map(({ hit }) => hit.names));
    const readHits = async () => (await readSelected()).map(({ hit }) => hit);
    return [gatheringMenu(chooseSelected(selected.count, names, readHits))];
  };
  // A right click inside the selection concerns all of it, otherwise just the clicked entry, or
  // the whole document where the row carries one.
  const menu = selected.covers(clicked?.id)
    ? menuOfSelected()
    : entryMenu(clicked?.kind === "hit" ? subjectOf(clicked) : undefined);
  const rest = useRef<ReturnType<typeof setTimeout>>(undefined);
  // Finds the row through `data-index` on its wrapper. Beside the rows the index is NaN, which
  // gives undefined.
  const rowAt = ({ target }: MouseEvent) =>
    rows[Number((target as Element).closest<HTMLElement>("[data-index]")?.dataset.index)];
  return (
    <div ref={list} className="flex min-h-0 flex-1 flex-col">
      <div className="relative flex min-h-0 flex-1 flex-col">
        <div
          ref={box}
          className={cx(
            "min-h-0 flex-1 overflow-y-auto px-3 transition-opacity",
            isEarlier && "opacity-60 delay-150",
          )}
        >
          <RightClickMenu groups={menu}>
            {/* biome-ignore lint/a11y/useKeyWithClickEvents: the field has the focus and hears the keys */}
            <div
              id={id}
              role="listbox"
              aria-label="Results"
              aria-multiselectable
              aria-busy={isEarlier}
              tabIndex={-1}
              onMouseDown={keepFocus}
              onClick={(event) => {
                const row = rowAt(event);
                // The selection gets the click first, and a row runs only if the selection didn't
                // take it.
                if (row && !selected.click(rows.indexOf(row), event)) events.onRun(row);
              }}
              onContextMenuCapture={(event) => {
                // Capturing lets the clicked row be stored before the event bubbles to the menu.
                // On a "more" row or between rows the event is stopped, so no menu opens.
                const row = rowAt(event);
                if (row?.kind === "hit") {
                  setClicked(row);
                  // Right-clicking a row outside the selection gives the selection up, so that the
                  // menu and the highlighted rows don't disagree.
                  if (!selected.has(row.id)) selected.clear();
                } else {
                  event.preventDefault();
                  event.stopPropagation();
                }
              }}
              onPointerMove={(event) => {
                // Each movement starts the wait anew, so a row is reported only after the pointer
                // has been still for 140 ms.
                clearTimeout(rest.current);
                const row = rowAt(event);
                if (row?.kind === "hit") rest.current = setTimeout(() => events.onPoint(row), REST_MS);
              }}
              onPointerLeave={() => clearTimeout(rest.current)}
              className={cx("relative outline-none", !isWrittenInList && "min-h-full")}
              style={{ height: virtualizer.getTotalSize() }}
            >
              {items.map(({ index, start }) => {
                const row = rows[index]!;
                return (
                  <div
                    key={row.id}
                    ref={virtualizer.measureElement}
                    data-index={index}
                    className="absolute inset-x-0 top-0"
                    style={{ transform: `translateY(${start}px)` }}
                  >
                    <ResultLine
                      row={row}
                      position={index + 1}
                      count={hasMore ? -1 : rows.length}
                      isChosen={row.id === selection.chosenId}
                      isSelected={selected.count > 0 ? selected.has(row.id) : undefined}
                      isPreviewed={row.id === previewedId}
                    />
                  </div>
                );
              })}
            </div>
          </RightClickMenu>
          {isWrittenInList && written}
        </div>
        <SelectionBar
          count={selected.count}
          groups={selected.count > 0 ? menuOfSelected() : []}
          onClear={selected.clear}
        />
      </div>
      {!isWrittenInList && written}
    </div>
  );
}
