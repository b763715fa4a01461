/*
 * Shows blocks, or groups of them, as a grid of which only the rows near the visible part are
 * drawn. BlockTable gets the tree of rows for the current filters, sorting and grouping, and
 * answers a failed or empty reading itself; otherwise Grid takes over. There, keys and mouse go
 * through the same few functions for moving, opening and copying. The focus stays on the grid as a
 * whole while an active row and column mark the cell, so rows can be dropped from the page without
 * losing it.
 */
import { Copy, CornerDownRight, SearchX } from "lucide-react";
import { type KeyboardEvent, type MouseEvent, useCallback, useId, useMemo, useRef } from "react";
import type { UiBlock } from "../../../../../../shared/data-grid/ui-block.ts";
import { countOf } from "../../../formats/numbers.ts";
import { notify } from "../../../notifications/notify.ts";
import { useCommands } from "../../../palette/commands.ts";
import { Button } from "../../../primitives/button.tsx";
import { cx } from "../../../primitives/cx.ts";
import { EmptyState } from "../../../primitives/empty-state.tsx";
import { latinKey } from "../../../primitives/latin-key.ts";
import { RightClickMenu } from "../../../primitives/menu.tsx";
import { scaled } from "../../../primitives/scaled.ts";
import { SelectionBar } from "../../../primitives/selection-bar.tsx";
import { useSelection } from "../../../primitives/use-selection.ts";
import { explainProblem } from "../../../problems/explain-problem.ts";
import { Problem } from "../../../problems/problem.tsx";
import { useDatastores } from "../../../queries/datastores.ts";
import { useVault } from "../../../queries/vault-context.ts";
import { goTo } from "../../../routing/route.ts";
import { chooseSelected } from "../../choose-selected.ts";
import { entryMenu, gatheringMenu } from "../../entry-menu.ts";
import { placeOfBlock } from "../../place-of-block.ts";
import { KINDS_WITH_SENDERS } from "../../sender-of.ts";
import { flatRows, type GroupRow, groupedRows, isGroup, type TableRow } from "../block-rows.ts";
import { type BrowseRoute, changeView } from "../browse-route.ts";
import { DrawnRows } from "../drawn-rows.tsx";
import { NewRows } from "../new-rows.tsx";
import type { RowId } from "../paged-rows.ts";
import { ReadFailure } from "../read-failure.tsx";
import { RowLayout } from "../row-layout.ts";
import { RowTree } from "../row-tree.ts";
import { ScrollScale } from "../scroll-scale.ts";
import { useActiveRow } from "../use-active-row.ts";
import { useHandedOnFocus } from "../use-handed-on-focus.ts";
import { type ShownList, STALE, useRowTree } from "../use-row-tree.ts";
import { useRowWindow } from "../use-row-window.ts";
import { useSelectedNames } from "../use-selected-names.ts";
import { walkRows } from "../walk-rows.ts";
import { type BlockColumn, GROUP_FIELDS } from "./block-columns.ts";
import { blockColumn, type ColumnTable } from "./table-columns.ts";
import { TableHead } from "./table-head.tsx";
import { setSorts, type TableRoute } from "./table-route.ts";
import { BlockTableRow } from "./table-row.tsx";

/**
 * The layout that places the rows and the rows themselves both take this height, and would drift
 * apart with different ones.
 */
const ROW_HEIGHT = scaled(32);
const HEAD_HEIGHT = scaled(34);
/**
 * The head stands before the rows, so its height is taken off the room that is left for them.
 */
const EDGE = { above: HEAD_HEIGHT };
/** More than a clipboard is good for. */
const MOST_COPIED_ROWS = 20_000;

interface BlockTableProps {
  readonly route: BrowseRoute;
  readonly view: TableRoute;
  readonly table: ColumnTable;
  readonly onFilter: (field: string) => void;
}

/** Any number of blocks, as rows and columns. */
export function BlockTable({ route, view, ...props }: BlockTableProps) {
  const { id: database } = useVault();
  const { filters, sorts, groupField } = view;
  // The key spells out what decides which rows are read, so another filter, sorting or grouping
  // asks for another list.
  const list = useRowTree<TableRow>(`blocks ${JSON.stringify([filters, sorts, groupField])}`, () => {
    const blocks = { database, filters, sorts };
    return new RowTree<TableRow>(groupField ? groupedRows(blocks, groupField) : flatRows(blocks));
  });
  const { tree } = list;
  // Only a failure that left no rows takes the whole place. With rows there, the grid stays and
  // ReadFailure gets the tree.
  if (tree.error !== undefined && tree.count === 0) {
    return (
      <div className="mx-auto max-w-xl p-8">
        <Problem what="The table could not be read." error={tree.error} onRetry={() => tree.retry()} />
      </div>
    );
  }
  if (tree.total === 0) {
    const clear = { filter: undefined, from: undefined, to: undefined, where: undefined, rows: undefined };
    return (
      <EmptyState
        icon={SearchX}
        title="No rows"
        actions={<Button onClick={() => changeView(route, clear)}>Clear all filters</Button>}
      >
        Nothing here fulfils all conditions.
      </EmptyState>
    );
  }
  // A new key makes React build the grid anew. The active row, the column and the place are handed
  // in with the list rather than kept only in here.
  return <Grid key={list.key} list={list} route={route} view={view} {...props} />;
}

function Grid({ list, route, view, table, onFilter }: BlockTableProps & { list: ShownList<TableRow> }) {
  const { tree, isStale } = list;
  const id = useId();
  const keepKeys = useHandedOnFocus("grid", isStale);
  // Undefined until the sources have loaded, which hides the sender column just as false does.
  const hasSenders = useDatastores().data?.some(
    ({ _id, datasourceName }) =>
      (route.isAll || _id === route.datastoreId) && KINDS_WITH_SENDERS.has(datasourceName),
  );
  const visible = table
    .getVisibleLeafColumns()
    // All rows of one source would say the same.
    .filter(({ id }) => (id !== "datastoreId" || route.isAll) && (id !== "from" || hasSenders));
  // Filtering makes a new array at each render. Joined into a string, the ids compare by value, so
  // the columns below keep their identity until the visible ones or their order change. This
  // relies on ids without spaces.
  const shown = visible.map((column) => column.id).join(" ");
  const columns = useMemo(() => shown.split(" ").map(blockColumn), [shown]);
  // RowWindow compares layouts by identity and refills its slots for a new one, so the same count
  // has to give the same object.
  const layout = useMemo(() => new RowLayout(tree.count, ROW_HEIGHT), [tree.count]);
  const window = useRowWindow(layout, list, EDGE);
  const grid = useRef<HTMLDivElement>(null);
  // Keeps the element for focusing and passes on the cleanup that attach returns, for React to run
  // when the element goes. A new function at each render would detach and attach the scroll
  // listener each time.
  const attach = useCallback(
    (element: HTMLDivElement | null) => {
      grid.current = element;
      return window.attach(element);
    },
    [window],
  );
  const [active, setActive] = useActiveRow(tree, list.active);
  const activeRow = tree.at(active)?.row;
  // Undefined while a group is active or the row hasn't been loaded, so what needs a block has to
  // check it.
  const entry = activeRow && !isGroup(activeRow) ? activeRow : undefined;
  const selection = useSelection<TableRow>({ ...tree.selectable, openId: entry?._id });
  // The remembered column can lie beyond the last one after columns were hidden: 7 with five
  // columns left gives 4.
  const activeColumn = Math.min(list.column.current, columns.length - 1);
  const nameOfGroup = useGroupNames(view.groupField);

  // Limits the column itself, so callers may pass one far outside. The row has to be a valid index
  // already.
  const moveTo = (index: number, column: number) => {
    list.column.current = Math.max(0, Math.min(column, columns.length - 1));
    setActive(index);
    window.show(index);
  };
  const close = (groupId: RowId) => {
    // Nobody should do anything with rows that are out of sight because of it.
    selection.clear();
    tree.close(groupId);
  };
  // A block leads to its place in its document, and a group opens or closes. A row that hasn't
  // been loaded yet does nothing.
  const open = (index: number) => {
    const placed = tree.at(index);
    if (!placed?.row) return;
    const { row, isOpen } = placed;
    if (!isGroup(row)) goTo(placeOfBlock(row, route.filter || undefined).slice(1));
    else if (isOpen) close(row._id);
    else void tree.open(row._id);
  };
  const selected = selection.hold();
  // Groups are dropped after the limit has been applied, so there may be fewer blocks than asked
  // for.
  const readSelected = async (most?: number) =>
    (await selected(most)).flatMap((row) => (isGroup(row) ? [] : row));
  // Without a selection this copies the active cell, otherwise the selected rows with a line of
  // labels. Failures end in a notification, so callers needn't wait for the promise or catch
  // anything.
  const copy = async () => {
    try {
      if (selection.count === 0) {
        // A group has no cell to copy, and nothing is announced.
        if (!entry) return;
        const column = columns[activeColumn]!;
        await navigator.clipboard.writeText((column.fullTextOf ?? column.textOf)(entry));
        notify("success", `Copied “${column.label}”`);
        return;
      }
      const rows = await readSelected(MOST_COPIED_ROWS);
      await navigator.clipboard.writeText(toLines(columns, rows));
      // With 25,000 selected, 20,000 are asked for and the message speaks of the first ones. The
      // number it names is that of the rows written.
      const isCut = selection.count > MOST_COPIED_ROWS;
      notify(
        isCut ? "warning" : "success",
        `Copied ${isCut ? "the first " : ""}${countOf(rows.length, "row")}`,
      );
    } catch (error) {
      notify("error", `The rows could not be copied. ${explainProblem(error).reason}`);
    }
  };

  // The order of the cases matters: the selection comes first, then the way up into the head,
  // moves between rows, opening and closing, and at last moves between columns.
  const onKeyDown = (event: KeyboardEvent) => {
    // The buttons in the head have keys of their own.
    if (event.target !== event.currentTarget) return;
    const { key, ctrlKey, metaKey } = event;
    const isFar = ctrlKey || metaKey;
    const placed = tree.at(active);
    const group = placed?.row && isGroup(placed.row) ? placed.row : undefined;
    // Home and End step by the number of columns, which moveTo limits to the first or last one.
    const step = { ArrowLeft: -1, ArrowRight: 1, Home: -columns.length, End: columns.length }[key];
    // Together with Ctrl or Meta, the same keys go to the first or last row instead. Of 500 rows,
    // End then gives 499.
    const end = step && isFar ? (step < 0 ? 0 : tree.count - 1) : undefined;
    // Row 0 is a valid target, so only undefined may hand over to walkRows.
    const next = end ?? walkRows(event, active, tree.count, window.pageRows);
    // The selection also learns where the key would lead. A key that it takes, or that was already
    // prevented, goes no further.
    if (selection.press(event, active, next)) event.preventDefault();
    if (event.defaultPrevented) return;
    // Has to come before the ordinary move, which would otherwise take the key. Further down, an
    // arrow opens or closes a group before it may change the column, so on an open group the right
    // arrow moves on to the next one.
    if (key === "ArrowUp" && active === 0 && !event.shiftKey) focusHead(event.currentTarget, activeColumn);
    else if (next !== undefined) moveTo(next, activeColumn);
    else if (key === "Enter" || key === " ") open(active);
    else if (group && key === "ArrowRight" && !placed?.isOpen) void tree.open(group._id);
    else if (group && key === "ArrowLeft" && placed?.isOpen) close(group._id);
    else if (step) moveTo(active, activeColumn + step);
    else if (isFar && latinKey(event).toLowerCase() === "c") void copy();
    else return;
    // Reached only by keys that did something here; the others returned above and keep what the
    // browser does with them.
    event.preventDefault();
  };
  // Finds the row and the cell from the attributes on their elements, so one handler serves
  // however many rows are drawn. Null outside the rows; within a row but beside its cells, the
  // column is 0.
  const placeOf = ({ target }: MouseEvent) => {
    const row = (target as Element).closest<HTMLElement>("[data-index]");
    const cell = (target as Element).closest<HTMLElement>("[data-column]");
    return row && { index: Number(row.dataset.index), column: Number(cell?.dataset.column ?? 0) };
  };
  const onMouseDown = (event: MouseEvent) => {
    const place = placeOf(event);
    if (!place) return;
    // The browser would give the cell the focus, and lose it when that is scrolled away.
    event.preventDefault();
    // Preventing the default also keeps the grid from getting the focus, so it's given here,
    // without the jump that focusing can cause.
    grid.current?.focus({ preventScroll: true });
    // The right button only aims at the row, since the menu that follows depends on what is
    // selected.
    if (event.button !== 2) selection.click(place.index, event);
    else selection.aim(place.index);
    moveTo(place.index, place.column);
  };

  const isGroupAt = (index: number) => {
    const row = tree.at(index)?.row;
    return row !== undefined && isGroup(row);
  };
  // Clicks with a modifier key belong to the selection and open nothing. A plain one opens a block
  // only from its text, but a group from any of its cells.
  const onClick = (event: MouseEvent) => {
    const place = placeOf(event);
    if (!place || event.ctrlKey || event.metaKey || event.shiftKey) return;
    const cell = (event.target as Element).closest("[data-column]");
    const isText = cell && columns[place.column]?.id === "content";
    if (isText || isGroupAt(place.index)) open(place.index);
  };
  const onDoubleClick = (event: MouseEvent) => {
    const place = placeOf(event);
    // The clicks have already opened or closed a group.
    if (place && !isGroupAt(place.index)) open(place.index);
  };

  // It stays the same while the rows scroll.
  const head = useMemo(
    () => (
      <TableHead
        table={table}
        shown={columns.map(({ id }) => id)}
        height={HEAD_HEIGHT}
        sorts={view.sorts}
        onSort={(sorts) => setSorts(route, sorts)}
        onFilter={onFilter}
        onLeave={() => grid.current?.focus()}
      />
    ),
    [table, table.state, columns, view, route, onFilter],
  );

  const copyLabel = selection.count > 0 ? `Copy ${countOf(selection.count, "row")}` : "Copy the cell";
  const opening = { id: "browse-open", label: "Open in its document", icon: CornerDownRight };
  // Opening needs a block. Copying is also offered for a group, since a selection may exist beside
  // it.
  const actions = [
    ...(entry ? [{ ...opening, run: () => open(active) }] : []),
    { id: "browse-copy", label: copyLabel, icon: Copy, run: () => void copy() },
  ];
  const names = useSelectedNames(selection, route, () => [...tree.loadedRoots()].map(([, row]) => row));
  const menuOfSelected = [gatheringMenu(chooseSelected(selection.count, names, readSelected))];
  // The menu speaks of the whole selection only when the active row belongs to it. Otherwise it's
  // about the active block alone, so a right click elsewhere doesn't act on the selected rows.
  const menu = selection.covers(activeRow?._id) ? menuOfSelected : entryMenu(entry);
  // The palette gets the same deeds as the menu, with the label serving as the id as well.
  const deeds = menu.flat().map(({ onSelect, ...item }) => ({ ...item, id: item.label, run: onSelect }));
  // Nothing is offered before a row is active. The grid's first focus makes the row at the upper
  // edge active.
  useCommands(
    active < 0
      ? []
      : [...actions, ...deeds].map(({ label, id, icon, run }) => ({
          id,
          icon,
          run,
          title: label,
          group: "Browse",
        })),
  );

  // Widths are set once on the grid as CSS variables and inherited by what is inside: a text
  // column of 230 gives --width-content the value 230px.
  const widths = Object.fromEntries(
    visible.map((column) => [`--width-${column.id}`, `${column.getSize()}px`]),
  );
  // The cast is needed because React's style type doesn't know custom properties.
  const style = {
    ...widths,
    "--table-width": `${visible.reduce((sum, column) => sum + column.getSize(), 0)}px`,
  } as object;
  // The row group is as high as the list, up to the limit of ScrollScale, so the scrollbar fits
  // although few rows exist. The row count includes the head, and the active descendant's id is
  // made of the grid's id, the row and the column.
  return (
    <div className={cx("relative h-full", isStale && STALE)} aria-busy={isStale} onKeyDownCapture={keepKeys}>
      <RightClickMenu
        groups={[actions.map(({ label, icon, run }) => ({ label, icon, onSelect: run })), ...menu]}
      >
        {/* biome-ignore lint/a11y/useSemanticElements: only some rows of the grid are there */}
        <div
          ref={attach}
          role="grid"
          tabIndex={0}
          aria-label="Entries"
          data-scrolls
          aria-rowcount={tree.count + 1}
          aria-colcount={columns.length}
          aria-multiselectable
          aria-activedescendant={active >= 0 ? `${id}-${active}-${activeColumn}` : undefined}
          onKeyDown={onKeyDown}
          onFocus={() => active < 0 && setActive(list.place.value.index)}
          data-fitted={table.state.columnSizing.content === undefined}
          style={style}
          className="group/grid h-full overflow-auto overscroll-contain outline-none"
        >
          {head}
          {/* biome-ignore lint/a11y/useSemanticElements: only some rows of the grid are there */}
          {/* biome-ignore lint/a11y/useKeyWithClickEvents: the grid above has the keyboard */}
          <div
            role="rowgroup"
            onMouseDown={onMouseDown}
            onClick={onClick}
            onDoubleClick={onDoubleClick}
            className="relative w-(--table-width) min-w-full"
            style={{ height: ScrollScale.elementHeight(layout.height) }}
          >
            <DrawnRows tree={tree} window={window}>
              {({ index, top, placed: { row, depth, isOpen } }) => (
                <BlockTableRow
                  id={`${id}-${index}`}
                  index={index}
                  top={top}
                  row={row}
                  columns={columns}
                  depth={depth}
                  isOpen={isOpen}
                  height={ROW_HEIGHT}
                  isSelected={selection.has(row?._id, index)}
                  activeColumn={index === active ? activeColumn : undefined}
                  groupName={row && isGroup(row) ? nameOfGroup(row) : undefined}
                />
              )}
            </DrawnRows>
          </div>
        </div>
      </RightClickMenu>
      <SelectionBar
        count={selection.count}
        groups={[[{ label: copyLabel, icon: Copy, onSelect: () => void copy() }], ...menuOfSelected]}
        onClear={selection.clear}
      />
      <NewRows window={window} />
      <ReadFailure tree={tree} />
    </div>
  );
}

/**
 * Gives a function that names a group by the field in use. It's called for group rows only, which
 * exist only when there is such a field.
 */
function useGroupNames(field: string | undefined): (group: GroupRow) => string {
  const { data: datastores = [] } = useDatastores();
  return ({ value }) => {
    // Also the answer while the sources are still loading, as the list is empty until then.
    if (field === "datastoreId") return datastores.find(({ _id }) => _id === value)?.name ?? "Another source";
    if (field === "isEntry") return value ? "Entries" : "Parts of entries";
    // A group without a value takes the name of the field itself.
    return String(value || GROUP_FIELDS[field!]);
  };
}

/**
 * Relies on the heads standing in the order of the columns. A head without an enabled button
 * leaves the focus where it is.
 */
function focusHead(grid: EventTarget & Element, column: number): void {
  const heads = grid.querySelectorAll<HTMLElement>("[role=columnheader]");
  heads[column]?.querySelector<HTMLElement>("button:enabled")?.focus();
}

/** As spreadsheets take it: a line for each row, its cells divided by tabs. */
function toLines(columns: readonly BlockColumn[], rows: readonly UiBlock[]): string {
  // A column without a fuller text falls back to the one its cell shows.
  const lineOf = (row: UiBlock) =>
    columns.map(({ textOf, fullTextOf = textOf }) => quote(fullTextOf(row))).join("\t");
  // The labels form the first line, so three rows give four lines, and an empty selection of
  // blocks still gives the labels.
  return [columns.map(({ label }) => label).join("\t"), ...rows.map(lineOf)].join("\n");
}

/**
 * Tabs and line breaks within a text would otherwise start a new cell or row. Quotes inside are
 * doubled: a "b" becomes "a ""b""", while a text without any of these signs stays as it is.
 */
const quote = (text: string): string => (/[\t\n\r"]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text);
