import { useVirtualizer } from "@tanstack/react-virtual";
import { ArrowDown, ArrowDownToLine, ArrowUp, ArrowUpToLine, ListMinus, ListPlus } from "lucide-react";
import {
  type KeyboardEvent,
  type MouseEvent,
  useCallback,
  useEffect,
  useEffectEvent,
  useId,
  useMemo,
  useRef,
  useState,
} from "react";
import type { CollectionItem } from "../../../../shared/collections/collection-record.ts";
import { cx } from "../primitives/cx.ts";
import { keepOffset, offsetOf } from "../primitives/kept-scroll.ts";
import { type MenuGroups, RightClickMenu } from "../primitives/menu.tsx";
import { scaled } from "../primitives/scaled.ts";
import { SelectionBar } from "../primitives/selection-bar.tsx";
import { selectableRows, useSelection } from "../primitives/use-selection.ts";
import { walkRows } from "../reading/browse/walk-rows.ts";
import { chooseSelected } from "../reading/choose-selected.ts";
import { entryMenu, gatheringMenu } from "../reading/entry-menu.ts";
import { ANY_ENTRY, nameTogether } from "../sources/datasource-kinds.ts";
import type { MemberChanges } from "./member-changes.ts";
import { MemberRow } from "./member-row.tsx";
import { useMembers } from "./members.ts";
import type { FilledCollection } from "./use-collections.ts";
import { useDraggedRow } from "./use-dragged-row.ts";
import { VanishedRow } from "./vanished-row.tsx";

const ROW_HEIGHT = scaled(48);
/** Entries are fetched for so many rows at once. */
const STEP = 50;

interface MemberListProps {
  /** Names the place of the list, to find it as it was left. */
  readonly place: string;
  readonly items: Pick<FilledCollection, "liveItems" | "tombstonedItems">;
  readonly changes: MemberChanges;
  readonly openId: number | undefined;
  readonly onOpen: (blockId: number) => void;
}

const activeItems = new Map<string, number>();

/** The entries in their order, which can be changed by hand, and below them those that have vanished. */
export function MemberList({ place, items, changes, openId, onOpen }: MemberListProps) {
  const { liveItems, tombstonedItems } = items;
  const all = useMemo(() => [...liveItems, ...tombstonedItems], [liveItems, tombstonedItems]);
  const id = useId();
  const scroller = useRef<HTMLDivElement>(null);
  const rows = useVirtualizer({
    count: all.length,
    getScrollElement: () => scroller.current,
    // A new function would have all rows measured again.
    getItemKey: useCallback((index: number) => all[index]!._id, [all]),
    estimateSize: () => ROW_HEIGHT,
    overscan: 8,
    paddingStart: 4,
    paddingEnd: 12,
    initialOffset: offsetOf(place),
  });
  const shown = rows.getVirtualItems();
  const first = Math.floor((shown[0]?.index ?? 0) / STEP) * STEP;
  const end = Math.ceil(((shown.at(-1)?.index ?? 0) + 1) / STEP) * STEP;
  const { members } = useMembers(all.slice(first, end).flatMap(({ blockId }) => blockId ?? []));
  const memberAt = (index: number) => members.get(all[index]?.blockId ?? -1);

  const openItem = liveItems.find(({ blockId }) => blockId === openId);
  const [activeId, setActiveId] = useState(activeItems.get(place) ?? openItem?._id);
  const active = all.findIndex(({ _id }) => _id === activeId);
  // What has vanished is good for nothing but being taken out.
  const selection = useSelection({ ...selectableRows(liveItems), openId: openItem?._id });
  const isSelected = (index: number) => selection.has(liveItems[index]?._id);
  const isForSelected = (index: number) => selection.covers(liveItems[index]?._id);
  const leave = useEffectEvent(() => {
    keepOffset(place, rows.scrollOffset ?? 0);
    if (activeId) activeItems.set(place, activeId);
  });
  useEffect(() => () => leave(), []);

  const goTo = (index: number) => {
    setActiveId(all[index]?._id);
    rows.scrollToIndex(index, { align: "auto" });
  };
  const isLive = (index: number) => index >= 0 && index < liveItems.length;
  const open = (index: number) => {
    const { _id, blockId = null } = all[index] ?? {};
    setActiveId(_id);
    selection.begin(index);
    if (blockId !== null) onOpen(blockId);
  };
  const move = (from: number, to: number) => {
    if (!isLive(from) || !isLive(to) || from === to) return;
    const item = liveItems[from]!;
    changes.move(item, liveItems.toSpliced(from, 1)[to - 1]);
    setActiveId(item._id);
    rows.scrollToIndex(to, { align: "auto" });
  };
  const remove = (index: number) => {
    if (index < 0) return;
    const gone = liveItems.filter((_, place) => (isForSelected(index) ? isSelected(place) : place === index));
    const ids = new Set([all[index]!, ...gone].map(({ _id }) => _id));
    const stays = ({ _id }: { readonly _id: number }) => !ids.has(_id);
    const next = all.slice(index).find(stays) ?? all.slice(0, index).findLast(stays);
    setActiveId(next?._id);
    if (isLive(index)) changes.remove(gone, liveItems);
    else changes.forget([all[index]!]);
  };
  const { drag, listeners } = useDraggedRow({ scroller, rows, count: liveItems.length, onMove: move });

  const onKeyDown = (event: KeyboardEvent) => {
    if (event.target !== event.currentTarget) return;
    const { key, altKey } = event;
    const last = liveItems.length - 1;
    const pageRows = Math.floor((scroller.current?.clientHeight ?? 0) / ROW_HEIGHT) - 1;
    const to = { ArrowUp: active - 1, ArrowDown: active + 1, Home: 0, End: last }[key];
    const next = { Home: 0, End: all.length - 1 }[key] ?? walkRows(event, active, all.length, pageRows);
    if (!altKey && selection.press(event, active, next)) event.preventDefault();
    if (event.defaultPrevented) return;
    if (altKey && to !== undefined) move(active, to);
    else if (altKey) return;
    else if (next !== undefined) goTo(next);
    else if (key === "Enter" || key === " ") open(active);
    else if (key === "Delete" || key === "Backspace") remove(active);
    else return;
    event.preventDefault();
  };
  const indexOf = ({ target }: MouseEvent) =>
    Number((target as Element).closest<HTMLElement>("[data-index]")?.dataset.index ?? -1);

  const [clicked, setClicked] = useState(-1);
  const takeOut = (index: number) => ({
    label: "Take out of the collection",
    icon: ListMinus,
    shortcut: "Del",
    onSelect: () => remove(index),
  });
  const menuOfSelected = (): MenuGroups => {
    const blocks = liveItems.filter((_, index) => isSelected(index)).flatMap(toBlock);
    const names = nameTogether(blocks.map(({ _id }) => members.get(_id)?.names ?? ANY_ENTRY));
    const entries = chooseSelected(blocks.length, names, async () => blocks);
    return [gatheringMenu(entries), [takeOut(liveItems.findIndex((_, index) => isSelected(index)))]];
  };
  const menuOf = (index: number): MenuGroups => {
    if (isForSelected(index)) return menuOfSelected();
    const last = liveItems.length - 1;
    const orders = [
      { label: "Move up", icon: ArrowUp, shortcut: "Alt+↑", to: index - 1 },
      { label: "Move down", icon: ArrowDown, shortcut: "Alt+↓", to: index + 1 },
      { label: "Move to the top", icon: ArrowUpToLine, shortcut: "Alt+Home", to: 0 },
      { label: "Move to the end", icon: ArrowDownToLine, shortcut: "Alt+End", to: last },
    ];
    const toItem = ({ to, ...item }: (typeof orders)[number]) => ({
      ...item,
      disabled: !isLive(to) || to === index,
      onSelect: () => move(index, to),
    });
    const member = memberAt(index) ?? undefined;
    const addAgain = () => changes.addAgain(all[index]!, liveItems);
    return [
      ...(isLive(index) ? [orders.map(toItem), ...entryMenu(member)] : []),
      [
        ...(member && !isLive(index) ? [{ label: "Add again", icon: ListPlus, onSelect: addAgain }] : []),
        takeOut(index),
      ],
    ];
  };

  return (
    <div className="relative h-full">
      <RightClickMenu groups={clicked < 0 ? [] : menuOf(clicked)}>
        <div
          ref={scroller}
          role="listbox"
          tabIndex={0}
          aria-label="Entries"
          aria-multiselectable
          data-scrolls
          aria-activedescendant={active >= 0 ? `${id}-${active}` : undefined}
          onKeyDown={onKeyDown}
          onFocus={() => active < 0 && setActiveId(all[shown[0]?.index ?? 0]?._id)}
          onMouseDown={(event) => {
            // The browser would give the row the focus, and lose it when that is scrolled away.
            event.preventDefault();
            scroller.current?.focus({ preventScroll: true });
          }}
          onClick={(event) => {
            const index = indexOf(event);
            if (index < 0 || (event.target as Element).closest("[data-grip], button")) return;
            if (isLive(index) && selection.click(index, event)) setActiveId(all[index]!._id);
            else open(index);
          }}
          onContextMenuCapture={(event) => {
            // The menu key means the row where the keys have led.
            const index = indexOf(event) >= 0 ? indexOf(event) : active;
            if (index >= 0 && !isSelected(index)) selection.clear();
            if (index >= 0) return setClicked(index);
            event.preventDefault();
            event.stopPropagation();
          }}
          {...listeners}
          className={cx(
            "group/list h-full overflow-y-auto overscroll-contain px-2 outline-none",
            drag && "cursor-grabbing select-none",
          )}
        >
          <div className="relative" style={{ height: rows.getTotalSize() }}>
            {shown.map(({ index, key, start }) => (
              <div
                key={key}
                ref={rows.measureElement}
                data-index={index}
                className="absolute inset-x-0 top-0"
                style={{ transform: `translateY(${start}px)` }}
              >
                {drag?.before === index && <DropMark />}
                {index < liveItems.length ? (
                  <MemberRow
                    id={`${id}-${index}`}
                    index={index}
                    count={all.length}
                    member={memberAt(index)}
                    isActive={index === active}
                    isCurrent={all[index] === openItem}
                    isSelected={selection.count > 0 ? isSelected(index) : undefined}
                    isDragged={drag?.from === index}
                  />
                ) : (
                  <VanishedRow
                    id={`${id}-${index}`}
                    item={all[index]!}
                    member={memberAt(index)}
                    isActive={index === active}
                    onAddAgain={() => changes.addAgain(all[index]!, liveItems)}
                  />
                )}
                {drag?.before === index + 1 && index === liveItems.length - 1 && <DropMark isBelow />}
              </div>
            ))}
          </div>
        </div>
      </RightClickMenu>
      <SelectionBar
        count={selection.count}
        groups={selection.count > 0 ? menuOfSelected() : []}
        onClear={selection.clear}
      />
    </div>
  );
}

/** None where it has just gone. */
const toBlock = ({ blockId, blockSourceUid: sourceUid, datastoreId }: CollectionItem) =>
  blockId === null ? [] : { _id: blockId, sourceUid, datastoreId: datastoreId! };

const DropMark = ({ isBelow = false }: { isBelow?: boolean }) => (
  <span
    aria-hidden
    className={cx(
      "pointer-events-none absolute inset-x-1 z-10 h-0.5 rounded-full bg-accent-primary",
      isBelow ? "-bottom-px" : "-top-px",
    )}
  />
);
