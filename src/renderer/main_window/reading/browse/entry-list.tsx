/*
 * Turns a route into filters and sorts, reads the matching rows into a RowTree and shows them as
 * one ARIA tree. EntryList settles which rows are wanted and whether a failure, a notice about
 * emptiness or the list is shown; Entries draws the list and handles keys, clicks and menus. Rows
 * are spoken of by index, which tree.at turns into a row that may not have come yet. The focus
 * stays on the tree element, and the active index stands for the focused row, so that rows can be
 * removed while scrolling.
 */
import { Inbox, SearchX } from "lucide-react";
import {
  type KeyboardEvent,
  type MouseEvent,
  useEffect,
  useEffectEvent,
  useId,
  useMemo,
  useRef,
  useState,
} from "react";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import { titleOf } from "../../../../../shared/reading/title-of.ts";
import { toLocalDay } from "../../../../../shared/reading/to-local-day.ts";
import { Button } from "../../primitives/button.tsx";
import { cx } from "../../primitives/cx.ts";
import { EmptyState } from "../../primitives/empty-state.tsx";
import { type MenuGroups, RightClickMenu } from "../../primitives/menu.tsx";
import { scaled } from "../../primitives/scaled.ts";
import { SelectionBar } from "../../primitives/selection-bar.tsx";
import { useSelection } from "../../primitives/use-selection.ts";
import { Problem } from "../../problems/problem.tsx";
import { useVault } from "../../queries/vault-context.ts";
import { StateNotice } from "../../sources/state-notice.tsx";
import { useSourceState } from "../../sources/use-source-state.ts";
import { chooseSelected } from "../choose-selected.ts";
import { entryMenu, gatheringMenu } from "../entry-menu.ts";
import { writtenTime } from "../written-time.ts";
import { type Entry, flatRows, treeRows, WITHOUT_FOLDERS } from "./block-rows.ts";
import { type BrowseRoute, changeView, openEntry, toTimeFilters, toWordFilters } from "./browse-route.ts";
import { DrawnRows } from "./drawn-rows.tsx";
import { ENTRY_ORDERS, type EntryOrder } from "./entry-order.ts";
import { EntryRow } from "./entry-row.tsx";
import { MonthBar } from "./month-bar.tsx";
import { MonthMarks, nameMonth, type TimeField, timeFieldOf, timeIn } from "./month-marks.ts";
import { NewRows } from "./new-rows.tsx";
import { OpenedFolders } from "./opened-folders.ts";
import type { RowId } from "./paged-rows.ts";
import { ReadFailure } from "./read-failure.tsx";
import { RowLayout } from "./row-layout.ts";
import { RowTree } from "./row-tree.ts";
import type { RowWindow } from "./row-window.ts";
import { ScrollScale } from "./scroll-scale.ts";
import { useActiveRow } from "./use-active-row.ts";
import { useHandedOnFocus } from "./use-handed-on-focus.ts";
import { useRowChanges, versionOf } from "./use-row-changes.ts";
import { type ShownList, STALE, useRowTree } from "./use-row-tree.ts";
import { useRowWindow } from "./use-row-window.ts";
import { useSelectedNames } from "./use-selected-names.ts";
import { walkRows } from "./walk-rows.ts";

/**
 * The layout works out positions with this height and EntryRow draws with it, so both have to get
 * the same number.
 */
const ROW_HEIGHT = scaled(48);
/**
 * Serves for the headings among the rows and for the bar at the top, so that the bar covers a
 * heading exactly.
 */
const MONTH_HEIGHT = scaled(30);
/**
 * What the month bar hides at the top of the list. Both variants are made once, so that each
 * render hands on the same object.
 */
const UNDER_MONTH = { covered: MONTH_HEIGHT };
const BARE = {};
/**
 * After a longer pause than this, a letter begins a new word.
 */
const TYPE_AHEAD_MS = 700;
const NAVIGATION = { field: "navTreeOnly", operator: "eq", value: true };
/**
 * Added only to flat lists, where no folder is needed to lead to an entry.
 */
const ENTRIES = { field: "isEntry", operator: "eq", value: true };

interface EntryListProps {
  readonly route: BrowseRoute;
  /** None: all sources. */
  readonly datastore: UiDatastore | undefined;
  readonly order: EntryOrder;
  /** The way from the top to the entry that is open. */
  readonly openPath: readonly RowId[] | undefined;
  /** By which it goes. */
  readonly ownTime: TimeField;
}

/** Conversations, notes, files: what a source, or all of them, consist of. */
export function EntryList({ route, datastore, order, openPath, ownTime }: EntryListProps) {
  const { id: database } = useVault();
  // The orders say "editedTime" for whatever time the list goes by. With "edited" and an ownTime
  // of "createdTime" this gives createdTime, descending. The order "source" leaves the sorts
  // empty.
  const sorts = ENTRY_ORDERS[order].sorts.map(({ field, direction }) => ({
    field: field === "editedTime" ? ownTime : field,
    direction,
  }));
  const scope = route.isAll ? [] : [{ field: "datastoreId", operator: "eq", value: route.datastoreId }];
  const words = toWordFilters(route);
  const times = toTimeFilters(route, ownTime);
  const conditions = [...words, ...times];
  const isOfAppointments = ownTime === "startDate";
  // A period alone gives a flat list of entries. With words as well, the tree stays, except for
  // appointments: a filter "tax" with a start date is a tree among notes, but flat among
  // appointments.
  const isFlat = times.length > 0 && (words.length === 0 || isOfAppointments);
  const filters = [
    // In other lists, appointments are parts of their calendar.
    isOfAppointments ? WITHOUT_FOLDERS : NAVIGATION,
    ...(isFlat ? [ENTRIES] : []),
    ...scope,
    ...conditions,
  ];
  // The text holds all filters and sorts, so a change to any of them makes another key, and routes
  // that come to the same conditions share one.
  const list = useRowTree<Entry>(`entries ${JSON.stringify([filters, sorts])}`, () => {
    const blocks = { database, filters, sorts };
    return new RowTree<Entry>(isFlat ? flatRows(blocks, "browse-entries") : treeRows(blocks));
  });
  const { tree } = list;
  // An error takes the place of the list only when there are no rows to show. Otherwise the rows
  // stay, and ReadFailure tells of it below them.
  if (tree.error !== undefined && tree.count === 0) {
    return (
      <div className="p-4">
        <Problem what="The list could not be read." error={tree.error} onRetry={() => tree.retry()} />
      </div>
    );
  }
  // Only words and times count as conditions here. The scope and the navigation filter don't, so
  // an empty source without a filter is not reported as a search that found nothing.
  if (tree.total === 0) {
    const inTime = isOfAppointments ? "takes place in this time" : "was edited in this time";
    if (conditions.length > 0) return <NothingFound route={route} inTime={inTime} />;
    return datastore ? <NothingArrived datastore={datastore} /> : <NothingYet />;
  }
  // The key mounts Entries anew for another list, so that no selection or clicked row is carried
  // over. A flat list has no folders to go through, so a path of [a, b, c] is cut to [c].
  return (
    <Entries
      key={list.key}
      list={list}
      route={route}
      ownTime={ownTime}
      openPath={isFlat ? openPath?.slice(-1) : openPath}
      timeField={timeFieldOf(sorts)}
    />
  );
}

interface EntriesProps extends Pick<EntryListProps, "route" | "openPath" | "ownTime"> {
  readonly list: ShownList<Entry>;
  /** By which the list is ordered, if by any. */
  readonly timeField: TimeField | undefined;
}

function Entries({ list, route, openPath, ownTime, timeField }: EntriesProps) {
  const { tree, isStale } = list;
  const id = useId();
  // The rows tell where months begin.
  useRowChanges(tree, versionOf);
  // Without a time in the sorts, rows still show the list's own time.
  const shownTime = timeField ?? ownTime;
  // At the top, months above the rows go by the order of the list.
  const timeOf = (row: Entry, depth: number) =>
    depth > 0 && shownTime === "editedTime" ? toLocalDay(writtenTime(row).getTime()) : timeIn(row, shownTime);
  // biome-ignore lint/correctness/useExhaustiveDependencies: they belong to one reading of the list
  const marks = useMemo(() => new MonthMarks(), [tree]);
  // Has to come before the headings are read. The marks last as long as the tree and are told of
  // its loaded roots on each render; without a timeField they are told nothing.
  if (timeField) marks.see(timesOf(tree, timeField));
  // Marks count by offset among the roots, the layout by index among all rows. With three children
  // open under root 0, root 1 has offset 1 but index 4.
  const headings = marks.headings.map((offset) => tree.indexOfRoot(offset));
  const hasMonths = headings.length > 0;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the text stands for the headings
  const layout = useMemo(
    () => new RowLayout(tree.count, ROW_HEIGHT, headings, MONTH_HEIGHT),
    [tree.count, headings.join(" ")],
  );
  const window = useRowWindow(layout, list, hasMonths ? UNDER_MONTH : BARE);
  const [active, setActive] = useActiveRow(tree, list.active);
  const openId = openPath?.at(-1);
  useShowOpen(list, openPath, window, setActive);
  const keepKeys = useHandedOnFocus("tree", isStale);
  const selection = useSelection<Entry>({ ...tree.selectable, openId });

  // The handlers below close folders through this and not by tree.close, or the selection would
  // outlive the rows it was made on.
  const close = (folderId: RowId) => {
    // Nobody should do anything with rows that are out of sight because of it.
    selection.clear();
    tree.close(folderId);
  };
  // What Enter, the space bar and a plain click do. An entry is opened even if it has children,
  // which are then reached by the toggle or the right arrow. A row with children that is no entry
  // opens or closes instead. A row that hasn't come is left alone.
  const act = (index: number) => {
    const placed = tree.at(index);
    if (!placed?.row) return;
    const { _id, datastoreId, isEntry, treeHasChildren } = placed.row;
    setActive(index);
    selection.begin(index);
    if (!treeHasChildren || isEntry) openEntry(route, datastoreId, _id);
    else if (placed.isOpen) close(_id);
    else void tree.open(_id);
  };

  const findTyped = useTypeAhead(tree, active);
  // Accepts undefined, since a parent or a typed title may not be found. Unlike a click, a key can
  // lead out of sight, so the window has to follow.
  const goTo = (index: number | undefined) => {
    if (index === undefined) return;
    setActive(index);
    window.show(index);
  };
  // Tries the selection first, then opening, the arrows, and at last walking and typing. The order
  // matters, as the same key can mean something to several of them.
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.altKey) return;
    const placed = tree.at(active);
    const row = placed?.row;
    const { key } = event;
    // Worked out early because the selection needs the target too. The 0 of Home has to count as
    // an answer, hence ?? and not ||.
    const walked =
      { Home: 0, End: tree.count - 1 }[key] ?? walkRows(event, active, tree.count, window.pageRows);
    if (selection.press(event, active, walked)) {
      event.preventDefault();
      return;
    }
    // While a title is being typed, the space bar adds a space to it instead of opening the row.
    if (key === "Enter" || (key === " " && !findTyped.isTyping())) act(active);
    else if (key === "ArrowRight" && row?.treeHasChildren) {
      // The first child stands directly below its open parent, so it is the next index.
      if (placed?.isOpen) goTo(active + 1);
      else void tree.open(row._id);
    } else if (key === "ArrowLeft" && placed) {
      // An open row closes; any other leads to its parent. At the top there is no parent, and
      // nothing moves.
      if (placed.isOpen) close(row!._id);
      else if (placed.parentId !== null) goTo(tree.indexOf(placed.parentId));
    } else {
      // Named keys such as "Tab" are longer than one character, and combinations with Ctrl or Meta
      // are commands, so neither is taken for typing.
      const isTyped = key.length === 1 && !event.ctrlKey && !event.metaKey;
      const next = walked ?? (isTyped ? findTyped(key) : undefined);
      // Leaves before preventDefault, so that keys without a meaning here keep what the browser
      // does with them.
      if (next === undefined) return;
      goTo(next);
    }
    event.preventDefault();
  };
  const onMouseDown = (event: MouseEvent) => {
    // The browser would give the row the focus, and lose it when that is scrolled away.
    event.preventDefault();
    // Without preventScroll, the browser might scroll the tree element into view during the click.
    event.currentTarget.closest<HTMLElement>("[role=tree]")!.focus({ preventScroll: true });
  };
  // One listener serves all rows, which carry their index in data-index. A click beside them does
  // nothing.
  const onClick = (event: MouseEvent) => {
    const target = event.target as Element;
    const element = target.closest<HTMLElement>("[data-index]");
    if (!element) return;
    const index = Number(element.dataset.index);
    const row = tree.at(index)?.row;
    // EntryRow sets data-toggle only where there are children. In other rows, a click on the empty
    // space kept for the sign counts as one on the row.
    const isToggle = row && target.closest("[data-toggle]");
    // If the selection takes the click, the row becomes active but isn't opened. The toggle is
    // never offered to the selection.
    if (!isToggle && selection.click(index, event)) return setActive(index);
    if (!isToggle) return act(index);
    setActive(index);
    if (tree.at(index)?.isOpen) close(row._id);
    else void tree.open(row._id);
  };

  // The row itself is kept and not its index, which may belong to another row once folders open or
  // close.
  const [clicked, setClicked] = useState<Entry>();
  // Runs in the capture phase, so that stopping the event for a row that hasn't come keeps it from
  // going any further down.
  const onContextMenu = (event: MouseEvent) => {
    const element = (event.target as Element).closest<HTMLElement>("[data-index]");
    // The menu key means the row where the keys have led.
    const index = element ? Number(element.dataset.index) : active;
    const row = tree.at(index)?.row;
    if (row) {
      setClicked(row);
      selection.aim(index);
    } else {
      event.preventDefault();
      event.stopPropagation();
    }
  };
  // Once true, it stays so for this list, or the rows would jump sideways as loaded roots change.
  // Looking at the roots is enough, since deeper rows only exist below a root with children.
  const hasBranches = useRef(false);
  hasBranches.current ||= [...tree.loadedRoots()].some(([, row]) => row.treeHasChildren);
  const names = useSelectedNames(selection, route, () => [...tree.loadedRoots()].map(([, row]) => row));
  // Made from the whole selection, for the bar and for a right click on a row that belongs to it.
  // A click on any other row gets that row's own menu.
  const menuOfSelected = (): MenuGroups => [
    gatheringMenu(chooseSelected(selection.count, names, selection.hold())),
  ];
  return (
    <div className={cx("relative h-full", isStale && STALE)} aria-busy={isStale} onKeyDownCapture={keepKeys}>
      <RightClickMenu groups={selection.covers(clicked?._id) ? menuOfSelected() : entryMenu(clicked)}>
        <div
          ref={window.attach}
          role="tree"
          tabIndex={0}
          aria-label="Entries"
          aria-multiselectable
          data-scrolls
          aria-activedescendant={active >= 0 ? `${id}-${active}` : undefined}
          onKeyDown={onKeyDown}
          onContextMenuCapture={onContextMenu}
          onFocus={() => active < 0 && setActive(list.place.value.index)}
          className="group/list h-full overflow-y-auto overscroll-contain outline-none"
        >
          {timeField && hasMonths && (
            <MonthBar tree={tree} place={list.place} height={MONTH_HEIGHT} timeField={timeField} />
          )}
          {/* biome-ignore lint/a11y/noStaticElementInteractions: the tree above has the keyboard */}
          {/* biome-ignore lint/a11y/useKeyWithClickEvents: the tree above has the keyboard */}
          <div
            onMouseDown={onMouseDown}
            onClick={onClick}
            className="relative"
            style={{ height: ScrollScale.elementHeight(layout.height) }}
          >
            <DrawnRows tree={tree} window={window}>
              {({ index, top, headingHeight, placed: { row, ...placed } }) => (
                <EntryRow
                  index={index}
                  top={top}
                  headingHeight={headingHeight}
                  row={row}
                  rowHeight={ROW_HEIGHT}
                  id={`${id}-${index}`}
                  month={headingHeight > 0 && row ? nameMonth(timeIn(row, shownTime)) : undefined}
                  time={row && timeOf(row, placed.depth)}
                  depth={placed.depth}
                  place={placed.offset}
                  siblings={placed.siblings}
                  isOpen={placed.isOpen}
                  isActive={index === active}
                  isCurrent={row !== undefined && row._id === openId}
                  isSelected={selection.count > 0 ? selection.has(row?._id, index) : undefined}
                  hasBranches={hasBranches.current}
                  hasSource={route.isAll}
                  isInMonth={hasMonths && placed.depth === 0}
                />
              )}
            </DrawnRows>
          </div>
        </div>
      </RightClickMenu>
      <SelectionBar
        count={selection.count}
        groups={selection.count > 0 ? menuOfSelected() : []}
        onClear={selection.clear}
      />
      <NewRows window={window} />
      <ReadFailure tree={tree} />
      <OpenedFolders tree={tree} window={window} isFiltered={route.filter !== ""} />
    </div>
  );
}

/** Brings the open entry into sight once, wherever one came from. */
function useShowOpen(
  { tree, key }: ShownList<Entry>,
  path: readonly RowId[] | undefined,
  window: RowWindow,
  setActive: (index: number) => void,
): void {
  // The list and path last shown. It survives a path that goes away, so coming back to the same
  // one doesn't move the list again.
  const shown = useRef<string>(undefined);
  // As an effect event it sees the latest tree and window without making the effect run again when
  // they change.
  const reveal = useEffectEvent(async (ids: readonly RowId[]) => {
    const known = tree.indexOf(ids.at(-1)!);
    // A row that the tree already knows needs no reading. Otherwise the whole path is handed over,
    // and undefined means that it led nowhere.
    const index = known ?? (await tree.reveal(ids));
    if (index === undefined) return;
    setActive(index);
    if (!window.isInSight(index)) window.show(index, "center");
  });
  // With the key "k" and the path [3, 7] this is "k 3/7". An equal path in a new array leaves the
  // text as it is, so the effect doesn't run.
  const wanted = path && `${key} ${path.join("/")}`;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the text stands for the path
  useEffect(() => {
    if (!path || path.length === 0 || shown.current === wanted) return;
    // Noted before the row is found, so that a path that leads nowhere isn't tried again.
    shown.current = wanted;
    void reveal(path);
  }, [wanted]);
}

/** Finds the next row in sight whose title begins with the letters typed in quick succession. */
function useTypeAhead(tree: RowTree<Entry>, active: number) {
  // A ref, because typed letters change nothing that is drawn.
  const typed = useRef({ text: "", time: 0 });
  // Counts from the last letter, so each one prolongs the word: after 600 ms the next letter is
  // added, after 800 ms it begins anew.
  const isTyping = () => Date.now() - typed.current.time < TYPE_AHEAD_MS;
  const find = (letter: string): number | undefined => {
    const text = (isTyping() ? typed.current.text : "") + letter.toLowerCase();
    typed.current = { text, time: Date.now() };
    // A first letter looks below the active row, so that typing it again after a pause leads to
    // the next match. Further letters begin at the active row, which may still fit: "t" leads to
    // row 8, and "ta" tries row 8 first.
    const from = text.length === 1 ? active + 1 : active;
    const { count } = tree;
    // At most 2000 rows are looked at for one letter, which bounds the work in long lists. An
    // empty tree never enters the loop, so nothing is divided by zero.
    for (let step = 0; step < Math.min(count, 2000); step += 1) {
      // Goes on at the top after the last row: with 10 rows and a start at 8, it visits 8, 9, 0,
      // 1. An active index of -1 starts at 0.
      const index = (Math.max(from, 0) + step) % count;
      const row = tree.at(index)?.row;
      // Rows that haven't come have no title to compare and are passed over.
      if (row && titleOf(row).toLowerCase().startsWith(text)) return index;
    }
    return undefined;
  };
  // The function carries isTyping along, since the key handler must know whether a space belongs
  // to a word.
  return Object.assign(find, { isTyping });
}

const NothingYet = () => (
  <EmptyState icon={Inbox} title="Nothing here yet">
    What is imported is listed here as soon as it has arrived.
  </EmptyState>
);

function NothingArrived({ datastore }: { readonly datastore: UiDatastore }) {
  // Only an incomplete source gets a notice of its own; any other state, or none, reads as nothing
  // being here yet.
  if (useSourceState(datastore)?.kind !== "incomplete") return <NothingYet />;
  return (
    <div className="p-4">
      <StateNotice datastore={datastore} />
    </div>
  );
}

interface NothingFoundProps {
  readonly route: BrowseRoute;
  /** What entries would do to be listed: "takes place in this time". */
  readonly inTime: string;
}

function NothingFound({ route, inTime }: NothingFoundProps) {
  // Either date is enough for the part about time. With the filter "tax" and a start date, the
  // text reads: Nothing here contains “tax” and was edited in this time.
  const conditions = [
    ...(route.filter ? [`contains “${route.filter}”`] : []),
    ...(route.from || route.to ? [inTime] : []),
  ];
  // The button drops the words and both dates at once, as any of them may be what leaves the list
  // empty.
  return (
    <EmptyState
      icon={SearchX}
      title="Nothing matches"
      actions={
        <Button onClick={() => changeView(route, { filter: undefined, from: undefined, to: undefined })}>
          Clear the filter
        </Button>
      }
    >
      Nothing here {conditions.join(" and ")}.
    </EmptyState>
  );
}

/**
 * Pairs each loaded root with its time. Children are left out, since months divide only the top
 * level.
 */
function* timesOf(tree: RowTree<Entry>, timeField: TimeField) {
  for (const [offset, row] of tree.loadedRoots()) yield [offset, timeIn(row, timeField)] as const;
}
