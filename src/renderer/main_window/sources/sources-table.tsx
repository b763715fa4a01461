import { useVirtualizer } from "@tanstack/react-virtual";
import { ArrowDown, ArrowUp } from "lucide-react";
import { type KeyboardEvent, type MouseEvent, useRef, useState } from "react";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { menuOf } from "../deeds/menu-of.ts";
import { Checkbox } from "../primitives/checkbox.tsx";
import { cx } from "../primitives/cx.ts";
import { keepOffset, offsetOf } from "../primitives/kept-scroll.ts";
import { RightClickMenu } from "../primitives/menu.tsx";
import { useFocusKept } from "../primitives/use-focus-kept.ts";
import { useVault } from "../queries/vault-context.ts";
import type { Arrangement, SourceOrder } from "./arrange-sources.ts";
import { useEntryCounts } from "./entry-counts.ts";
import { useRovingFocus } from "./roving-focus.ts";
import { askToDelete } from "./source-question.ts";
import { CELL, ROW_PX, SourceRow } from "./source-row.tsx";

const LARGEST_FIRST: readonly SourceOrder[] = ["size", "changed"];

interface SourcesTableProps {
  readonly datastores: readonly UiDatastore[];
  readonly arrangement: Arrangement;
  readonly onOrder: (order: SourceOrder) => void;
  /** GUIDs. */
  readonly selected: ReadonlySet<string>;
  readonly onSelect: (selected: ReadonlySet<string>) => void;
}

export function SourcesTable({ datastores, arrangement, onOrder, selected, onSelect }: SourcesTableProps) {
  const scroller = useRef<HTMLDivElement>(null);
  const place = `${useVault().id}/sources`;
  useFocusKept(scroller, datastores.length);
  const anchor = useRef<string>(undefined);
  const [clickedGuid, setClickedGuid] = useState<string>();
  const clicked = datastores.find(({ guid }) => guid === clickedGuid);
  const counts = useEntryCounts();
  const guids = datastores.map(({ guid }) => guid);
  const { itemProps, onKeyDown } = useRovingFocus(guids);
  const rows = useVirtualizer({
    count: datastores.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => ROW_PX,
    getItemKey: (index) => guids[index]!,
    initialOffset: offsetOf(place),
    overscan: 12,
  });
  const visible = rows.getVirtualItems();
  const before = visible[0]?.start ?? 0;
  const after = rows.getTotalSize() - (visible.at(-1)?.end ?? 0);
  const chosen = guids.filter((guid) => selected.has(guid));

  const toggle = (guid: string, isRange: boolean) => {
    const next = new Set(selected);
    const isSelected = !selected.has(guid);
    const [from, to] = [guids.indexOf(anchor.current ?? guid), guids.indexOf(guid)].toSorted((a, b) => a - b);
    const touched = isRange && from! >= 0 ? guids.slice(from, to! + 1) : [guid];
    for (const one of touched) isSelected ? next.add(one) : next.delete(one);
    anchor.current = guid;
    onSelect(next);
  };

  const onRowKey = (event: KeyboardEvent, datastore: UiDatastore) => {
    if (event.key === " ") toggle(datastore.guid, event.shiftKey);
    else if (event.key === "Delete") {
      askToDelete(
        selected.has(datastore.guid) ? datastores.filter(({ guid }) => selected.has(guid)) : [datastore],
      );
    } else return;
    event.preventDefault();
  };

  const chooseClicked = (event: MouseEvent) => {
    const guid = (event.target as Element).closest<HTMLElement>("[data-guid]")?.dataset.guid;
    if (guid) setClickedGuid(guid);
    else event.preventDefault();
  };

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
                checked={chosen.length === 0 ? false : chosen.length === guids.length || "mixed"}
                onChange={(all) => onSelect(new Set(all ? guids : []))}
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
        <RightClickMenu groups={clicked ? menuOf("source", clicked) : []}>
          <tbody onContextMenu={chooseClicked} onKeyDown={onKeyDown}>
            {before > 0 && <tr aria-hidden style={{ height: before }} />}
            {visible.map(({ index }) => {
              const datastore = datastores[index]!;
              const { guid, _id } = datastore;
              return (
                <SourceRow
                  key={guid}
                  datastore={datastore}
                  entryCount={counts?.get(_id)}
                  isSelected={selected.has(guid)}
                  onToggle={(isRange) => toggle(guid, isRange)}
                  onKeyDown={(event) => onRowKey(event, datastore)}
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

interface HeadingProps extends Pick<SourcesTableProps, "arrangement" | "onOrder"> {
  readonly order: SourceOrder;
  readonly label: string;
  readonly className?: string;
}

function Heading({ order, label, className, arrangement, onOrder }: HeadingProps) {
  const isInForce = arrangement.order === order;
  const isDescending = arrangement.isReversed !== LARGEST_FIRST.includes(order);
  const Arrow = isDescending ? ArrowDown : ArrowUp;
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
