/*
 * Draws the table of all sources, with sorting, selection, keyboard control and a context menu.
 * Just the rows near the visible part exist, and empty rows above and below stand for the height
 * of the rest. Order and selection belong to the parent: the headings report the wanted order, and
 * clicks and keys are turned into row indexes for the selection. Those indexes count in the
 * sources as they were passed in, so that array and the selection must have the same order.
 */
import { useVirtualizer } from "@tanstack/react-virtual";
import { ArrowDown, ArrowUp } from "lucide-react";
import { type KeyboardEvent, type MouseEvent, useRef, useState } from "react";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { menuOf } from "../deeds/menu-of.ts";
import { Checkbox } from "../primitives/checkbox.tsx";
import { cx } from "../primitives/cx.ts";
import { keepOffset, offsetOf } from "../primitives/kept-scroll.ts";
import { type MenuItem, RightClickMenu } from "../primitives/menu.tsx";
import type { Selection } from "../primitives/selection.ts";
import { useFocusKept } from "../primitives/use-focus-kept.ts";
import { selectLinks } from "../primitives/use-selection.ts";
import { useVault } from "../queries/vault-context.ts";
import type { Arrangement, SourceOrder } from "./arrange-sources.ts";
import { useEntryCounts } from "./entry-counts.ts";
import { useRovingFocus } from "./roving-focus.ts";
import type { SelectableSource } from "./selected-sources.ts";
import { askToDelete } from "./source-question.ts";
import { CELL, ROW_PX, SourceRow } from "./source-row.tsx";

/**
 * Orders that run from large to small, or from late to early, when they aren't reversed. The
 * others start ascending.
 */
const LARGEST_FIRST: readonly SourceOrder[] = ["size", "changed"];

interface SourcesTableProps {
  /**
   * Already in the order to be shown, as nothing is sorted here.
   */
  readonly datastores: readonly UiDatastore[];
  readonly arrangement: Arrangement;
  readonly onOrder: (order: SourceOrder) => void;
  readonly selection: Selection<SelectableSource>;
  /** For all that are selected. */
  readonly deeds: readonly MenuItem[];
}

export function SourcesTable({ datastores, arrangement, onOrder, selection, deeds }: SourcesTableProps) {
  const scroller = useRef<HTMLDivElement>(null);
  // The scroll offset is kept under this name and read again at mounting. The vault's id in it
  // gives each vault its own offset.
  const place = `${useVault().id}/sources`;
  useFocusKept(scroller, datastores.length);
  const [clickedGuid, setClickedGuid] = useState<string>();
  // Found anew at each render, so a source that has gone leaves no stale menu behind.
  const clicked = datastores.find(({ guid }) => guid === clickedGuid);
  const counts = useEntryCounts();
  // Position i is the guid of row i, on which the virtualizer, the focus and the selection all
  // rely. Its length also tells the box in the heading what to show: 0 of 5 selected is unticked,
  // 3 of 5 is mixed, 5 of 5 is ticked.
  const guids = datastores.map(({ guid }) => guid);
  const { itemProps, onKeyDown } = useRovingFocus(guids);
  // Rows are keyed by guid instead of index, so they keep their identity when the order changes.
  // Twelve more than are visible are drawn on either side.
  const rows = useVirtualizer({
    count: datastores.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => ROW_PX,
    getItemKey: (index) => guids[index]!,
    initialOffset: offsetOf(place),
    overscan: 12,
  });
  const visible = rows.getVirtualItems();
  // Height of the rows left out above. With rows of 44 pixels and index 20 as the first one drawn,
  // that is 20 × 44 = 880. Without rows it is 0.
  const before = visible[0]?.start ?? 0;
  // Height of the rows left out below. Of 100 such rows, 4400 pixels in all, with index 49 as the
  // last one drawn and ending at 2200, 2200 remain. Both spacers together keep the scrollbar true
  // to the whole list.
  const after = rows.getTotalSize() - (visible.at(-1)?.end ?? 0);
  // Finds the index of the row around an element. Outside a row the empty guid isn't found and the
  // index is -1.
  const links = selectLinks(selection, (element) =>
    guids.indexOf(element.closest<HTMLElement>("[data-guid]")?.dataset.guid ?? ""),
  );
  /** Also by the boxes, which need no key for it. */
  const toggle = (index: number, shiftKey: boolean) =>
    selection.click(index, { shiftKey, ctrlKey: true, metaKey: false });

  // Space and Delete are handled here, and every other key goes on to the selection of links,
  // which then decides about the default itself.
  const onRowKey = (event: KeyboardEvent, index: number) => {
    const datastore = datastores[index]!;
    const isForSelected = selection.has(datastore.guid);
    if (event.key === " ") toggle(index, event.shiftKey);
    else if (event.key === "Delete") {
      // With three sources selected, Delete on one of them asks about all three. On a fourth that
      // isn't selected it asks about that one alone and leaves the selection as it is.
      askToDelete(isForSelected ? datastores.filter(({ guid }) => selection.has(guid)) : [datastore]);
    } else return links.onKeyDown(event);
    // Otherwise Space would also scroll the table.
    event.preventDefault();
  };

  // Notes the row for the menu before it is filled. On a spacer there is no guid, so the default
  // is prevented.
  const chooseClicked = (event: MouseEvent) => {
    const guid = (event.target as Element).closest<HTMLElement>("[data-guid]")?.dataset.guid;
    if (guid) setClickedGuid(guid);
    else event.preventDefault();
  };

  const menuOfClicked = clicked ? menuOf("source", clicked) : [];
  // A click on a selected row brings the deeds for the whole selection, one on any other row the
  // menu of that single source.
  const menu = selection.covers(clickedGuid) ? [deeds] : menuOfClicked;
  const heading = { arrangement, onOrder };
  return (
    <div
      ref={scroller}
      onScroll={(event) => keepOffset(place, event.currentTarget.scrollTop)}
      className="@container min-h-0 flex-1 overflow-y-auto px-2"
    >
      <table className="w-full table-fixed border-separate border-spacing-0">
        <thead className="sticky top-0 z-10 bg-surface-0 text-xs text-text-tertiary">
          <tr className="h-9">
            <th className={cx(CELL, "w-10 tight:w-7")}>
              <Checkbox
                className="align-middle"
                aria-label="Select all sources"
                checked={selection.count === 0 ? false : selection.count === guids.length || "mixed"}
                onChange={(all) => (all ? selection.selectAll() : selection.clear())}
              />
            </th>
            <Heading {...heading} order="name" label="Name" />
            <Heading {...heading} order="kind" label="Kind" className="w-36 max-xl:hidden" />
            <Heading {...heading} order="size" label="Size" className="w-40 @max-lg:hidden" />
            <Heading {...heading} order="changed" label="Changed" className="w-34 max-lg:hidden" />
            <th className={cx(CELL, "w-30 font-medium @max-sm:hidden")}>Assistant</th>
            <th className={cx(CELL, "w-12 tight:w-9")}>
              <span className="sr-only">More</span>
            </th>
          </tr>
        </thead>
        <RightClickMenu groups={menu}>
          <tbody
            onClickCapture={(event) => {
              // Whoever opens one finds the others selected later.
              if (event.ctrlKey || event.metaKey || event.shiftKey) links.onClickCapture(event);
            }}
            onContextMenu={chooseClicked}
            onKeyDown={onKeyDown}
          >
            {before > 0 && <tr aria-hidden style={{ height: before }} />}
            {visible.map(({ index }) => {
              // The index is below the count given to the virtualizer, which is the length of this
              // array, so there is a source at it.
              const datastore = datastores[index]!;
              const { guid, _id } = datastore;
              return (
                <SourceRow
                  key={guid}
                  datastore={datastore}
                  entryCount={counts?.get(_id)}
                  isSelected={selection.has(guid)}
                  onToggle={(isRange) => toggle(index, isRange)}
                  onKeyDown={(event) => onRowKey(event, index)}
                  focus={itemProps(guid)}
                />
              );
            })}
            {after > 0 && <tr aria-hidden style={{ height: after }} />}
          </tbody>
        </RightClickMenu>
      </table>
    </div>
  );
}

/**
 * Takes the types of the shared properties from the table, so the headings follow if those change.
 */
interface HeadingProps extends Pick<SourcesTableProps, "arrangement" | "onOrder"> {
  readonly order: SourceOrder;
  readonly label: string;
  readonly className?: string;
}

function Heading({ order, label, className, arrangement, onOrder }: HeadingProps) {
  const isInForce = arrangement.order === order;
  // Being reversed flips the natural direction of the order. Size is descending when not reversed
  // (false !== true) and ascending when reversed (true !== true is false). Name is the other way
  // round, ascending at first.
  const isDescending = arrangement.isReversed !== LARGEST_FIRST.includes(order);
  const Arrow = isDescending ? ArrowDown : ArrowUp;
  // The direction is announced and drawn just for the order in force. The button reports its order
  // even then, and what a second press means is up to the parent.
  return (
    <th
      aria-sort={isInForce ? (isDescending ? "descending" : "ascending") : undefined}
      className={cx(CELL, "font-medium", className)}
    >
      <button
        type="button"
        onClick={() => onOrder(order)}
        className={cx(
          "-ml-1.5 inline-flex items-center gap-1 rounded px-1.5 py-0.5 hover:text-text-primary",
          isInForce && "text-text-primary",
        )}
      >
        {label}
        {isInForce && <Arrow aria-hidden className="size-3" />}
      </button>
    </th>
  );
}
