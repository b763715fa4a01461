import { Copy, CornerDownRight, SearchX } from "lucide-react";
import { type KeyboardEvent, type MouseEvent, useCallback, useId, useMemo, useRef } from "react";
import type { UiBlock } from "../../../../../../shared/data-grid/ui-block.ts";
import { countOf } from "../../../formats/numbers.ts";
import { notify } from "../../../notifications/notify.ts";
import { useCommands } from "../../../palette/commands.ts";
import { Button } from "../../../primitives/button.tsx";
import { cx } from "../../../primitives/cx.ts";
import { EmptyState } from "../../../primitives/empty-state.tsx";
import { RightClickMenu } from "../../../primitives/menu.tsx";
import { scaled } from "../../../primitives/scaled.ts";
import { explainProblem } from "../../../problems/explain-problem.ts";
import { Problem } from "../../../problems/problem.tsx";
import { useDatastores } from "../../../queries/datastores.ts";
import { useVault } from "../../../queries/vault-context.ts";
import { goTo } from "../../../routing/route.ts";
import type { ChosenEntries } from "../../chosen-entries.ts";
import { entryMenu, gatheringMenu } from "../../entry-menu.ts";
import { placeOfBlock } from "../../place-of-block.ts";
import { flatRows, type GroupRow, groupedRows, isGroup, type TableRow } from "../block-rows.ts";
import { type BrowseRoute, changeView } from "../browse-route.ts";
import { DrawnRows } from "../drawn-rows.tsx";
import { NewRows } from "../new-rows.tsx";
import { ReadFailure } from "../read-failure.tsx";
import { RowLayout } from "../row-layout.ts";
import { RowTree } from "../row-tree.ts";
import { ScrollScale } from "../scroll-scale.ts";
import { useActiveRow } from "../use-active-row.ts";
import { useHandedOnFocus } from "../use-handed-on-focus.ts";
import { type ShownList, STALE, useRowTree } from "../use-row-tree.ts";
import { useRowWindow } from "../use-row-window.ts";
import { walkRows } from "../walk-rows.ts";
import { type BlockColumn, GROUP_FIELDS } from "./block-columns.ts";
import { blockColumn, type ColumnTable } from "./table-columns.ts";
import { TableHead } from "./table-head.tsx";
import { setSorts, type TableRoute } from "./table-route.ts";
import { BlockTableRow } from "./table-row.tsx";

const ROW_HEIGHT = scaled(32);
const HEAD_HEIGHT = scaled(34);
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
  const list = useRowTree<TableRow>(`blocks ${JSON.stringify([filters, sorts, groupField])}`, () => {
    const blocks = { database, filters, sorts };
    return new RowTree<TableRow>(groupField ? groupedRows(blocks, groupField) : flatRows(blocks));
  });
  const { tree } = list;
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
  return <Grid key={list.key} {...{ list, route, view, ...props }} />;
}

function Grid({ list, route, view, table, onFilter }: BlockTableProps & { list: ShownList<TableRow> }) {
  const { tree, isStale } = list;
  const id = useId();
  const keepKeys = useHandedOnFocus("grid", isStale);
  // All rows of one source would say the same.
  const visible = table.getVisibleLeafColumns().filter(({ id }) => route.isAll || id !== "datastoreId");
  const shown = visible.map((column) => column.id).join(" ");
  const columns = useMemo(() => shown.split(" ").map(blockColumn), [shown]);
  const layout = useMemo(() => new RowLayout(tree.count, ROW_HEIGHT), [tree.count]);
  const window = useRowWindow(layout, list, EDGE);
  const grid = useRef<HTMLDivElement>(null);
  const attach = useCallback(
    (element: HTMLDivElement | null) => {
      grid.current = element;
      return window.attach(element);
    },
    [window],
  );
  const [active, setActive] = useActiveRow(tree, list.active);
  const [anchor, setAnchor] = useActiveRow(tree, list.anchor);
  const [selectedFrom, selectedTo] =
    anchor < 0 ? [-1, -1] : [Math.min(anchor, active), Math.max(anchor, active)];
  const [chosenFrom, chosenTo] = anchor < 0 ? [active, active] : [selectedFrom, selectedTo];
  const activeColumn = Math.min(list.column.current, columns.length - 1);
  const nameOfGroup = useGroupNames(view.groupField);

  const moveTo = (index: number, column: number, isExtending: boolean) => {
    if (!isExtending) setAnchor(-1);
    else if (anchor < 0) setAnchor(active);
    list.column.current = Math.max(0, Math.min(column, columns.length - 1));
    setActive(index);
    window.show(index);
  };
  const open = (index: number) => {
    const placed = tree.at(index);
    if (!placed?.row) return;
    const { row, isOpen } = placed;
    if (!isGroup(row)) goTo(placeOfBlock(row, route.filter || undefined).slice(1));
    else if (isOpen) tree.close(row._id);
    else void tree.open(row._id);
  };
  const copy = async () => {
    const row = tree.at(active)?.row;
    try {
      if (selectedFrom < 0) {
        if (!row || isGroup(row)) return;
        const column = columns[activeColumn]!;
        await navigator.clipboard.writeText((column.fullTextOf ?? column.textOf)(row));
        notify("success", `Copied “${column.label}”`);
        return;
      }
      const end = Math.min(selectedTo, selectedFrom + MOST_COPIED_ROWS - 1);
      const rows = (await tree.readAll(selectedFrom, end)).flatMap((row) => (isGroup(row) ? [] : row));
      await navigator.clipboard.writeText(toLines(columns, rows));
      const isCut = end < selectedTo;
      notify(
        isCut ? "warning" : "success",
        `Copied ${isCut ? "the first " : ""}${countOf(rows.length, "row")}`,
      );
    } catch (error) {
      notify("error", `The rows could not be copied. ${explainProblem(error).reason}`);
    }
  };

  const readChosen = async () => {
    const rows = await tree.readAll(chosenFrom, chosenTo);
    return rows.flatMap((row) => (isGroup(row) ? [] : row));
  };
  const chosenRows: ChosenEntries = {
    what: countOf(chosenTo - chosenFrom + 1, "row"),
    readUids: async () => (await readChosen()).map(({ sourceUid }) => sourceUid),
    readBlockIds: async () => (await readChosen()).map(({ _id }) => _id),
  };

  const onKeyDown = (event: KeyboardEvent) => {
    // The buttons in the head have keys of their own.
    if (event.target !== event.currentTarget) return;
    const { key, shiftKey, ctrlKey, metaKey } = event;
    const isFar = ctrlKey || metaKey;
    const placed = tree.at(active);
    const group = placed?.row && isGroup(placed.row) ? placed.row : undefined;
    const step = { ArrowLeft: -1, ArrowRight: 1, Home: -columns.length, End: columns.length }[key];
    const next = walkRows(event, active, tree.count, window.pageRows);
    if (key === "ArrowUp" && active === 0 && !shiftKey) focusHead(event.currentTarget, activeColumn);
    else if (next !== undefined) moveTo(next, activeColumn, shiftKey);
    else if (key === "Enter" || key === " ") open(active);
    else if (group && key === "ArrowRight" && !placed?.isOpen) void tree.open(group._id);
    else if (group && key === "ArrowLeft" && placed?.isOpen) tree.close(group._id);
    else if (step && isFar) moveTo(step < 0 ? 0 : tree.count - 1, activeColumn, shiftKey);
    else if (step) moveTo(active, activeColumn + step, shiftKey && anchor >= 0);
    else if (isFar && key.toLowerCase() === "c") void copy();
    else if (isFar && key.toLowerCase() === "a") {
      setAnchor(0);
      setActive(tree.count - 1);
    } else if (key === "Escape" && anchor >= 0) setAnchor(-1);
    else return;
    event.preventDefault();
  };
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
    grid.current?.focus({ preventScroll: true });
    const isInSelection = place.index >= selectedFrom && place.index <= selectedTo;
    if (event.button !== 2 || !isInSelection) moveTo(place.index, place.column, event.shiftKey);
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

  const selectedCount = selectedFrom < 0 ? 0 : selectedTo - selectedFrom + 1;
  const copyLabel = selectedCount > 0 ? `Copy ${countOf(selectedCount, "row")}` : "Copy the cell";
  const activeRow = tree.at(active)?.row;
  const entry = activeRow && !isGroup(activeRow) ? activeRow : undefined;
  const actions = [
    { id: "browse-open", label: "Open in its document", icon: CornerDownRight, run: () => open(active) },
    { id: "browse-copy", label: copyLabel, icon: Copy, run: () => void copy() },
  ];
  const menu = selectedCount > 1 ? [gatheringMenu(chosenRows)] : entryMenu(entry);
  const deeds = menu.flat().map(({ onSelect, ...item }) => ({ ...item, id: item.label, run: onSelect }));
  useCommands(
    active < 0
      ? []
      : [...actions, ...deeds].map(({ label, id, icon, run }) => ({
          ...{ id, icon, run, title: label, group: "Browse" },
        })),
  );

  const widths = Object.fromEntries(
    visible.map((column) => [`--width-${column.id}`, `${column.getSize()}px`]),
  );
  const style = {
    ...widths,
    "--table-width": `${visible.reduce((sum, column) => sum + column.getSize(), 0)}px`,
  } as object;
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
          <div
            role="rowgroup"
            onMouseDown={onMouseDown}
            onDoubleClick={(event) => placeOf(event) && open(placeOf(event)!.index)}
            className="relative w-(--table-width) min-w-full"
            style={{ height: ScrollScale.elementHeight(layout.height) }}
          >
            <DrawnRows tree={tree} window={window}>
              {({ index, top, placed: { row, depth, isOpen } }) => (
                <BlockTableRow
                  id={`${id}-${index}`}
                  {...{ index, top, row, columns, depth, isOpen }}
                  height={ROW_HEIGHT}
                  isSelected={index >= selectedFrom && index <= selectedTo}
                  activeColumn={index === active ? activeColumn : undefined}
                  groupName={row && isGroup(row) ? nameOfGroup(row) : undefined}
                />
              )}
            </DrawnRows>
          </div>
        </div>
      </RightClickMenu>
      <NewRows window={window} />
      <ReadFailure tree={tree} />
    </div>
  );
}

function useGroupNames(field: string | undefined): (group: GroupRow) => string {
  const { data: datastores = [] } = useDatastores();
  return ({ value }) => {
    if (field === "datastoreId") return datastores.find(({ _id }) => _id === value)?.name ?? "Another source";
    if (field === "isEntry") return value ? "Entries" : "Parts of entries";
    return String(value || GROUP_FIELDS[field!]);
  };
}

function focusHead(grid: EventTarget & Element, column: number): void {
  const heads = grid.querySelectorAll<HTMLElement>("[role=columnheader]");
  heads[column]?.querySelector<HTMLElement>("button:enabled")?.focus();
}

/** As spreadsheets take it: a line for each row, its cells divided by tabs. */
function toLines(columns: readonly BlockColumn[], rows: readonly UiBlock[]): string {
  const lineOf = (row: UiBlock) =>
    columns.map(({ textOf, fullTextOf = textOf }) => quote(fullTextOf(row))).join("\t");
  return [columns.map(({ label }) => label).join("\t"), ...rows.map(lineOf)].join("\n");
}

const quote = (text: string): string => (/[\t\n\r"]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text);
