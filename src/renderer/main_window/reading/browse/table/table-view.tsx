/*
 * Puts a toolbar above the table and connects both to the route. Each render reads the view from
 * the route, and the text filter, conditions, rows and grouping are changed by writing to the
 * route, so toolbar and table show the same state. Which columns are visible is kept apart from
 * this, in the column table that `BlockTable` and the chooser share. Only whether the conditions
 * are open is state of the component itself.
 */
import { Columns3, ListFilter, RotateCcw } from "lucide-react";
import { useRef, useState } from "react";
import { useCommands } from "../../../palette/commands.ts";
import { Button } from "../../../primitives/button.tsx";
import { CheckboxField } from "../../../primitives/checkbox.tsx";
import { Popover } from "../../../primitives/popover.tsx";
import { Select } from "../../../primitives/select.tsx";
import { type BrowseRoute, changeView } from "../browse-route.ts";
import { FilterField } from "../filter-field.tsx";
import type { TimeField } from "../month-marks.ts";
import { GROUP_FIELDS } from "./block-columns.ts";
import { BlockTable } from "./block-table.tsx";
import { ConditionEditor } from "./condition-editor.tsx";
import { newCondition } from "./conditions.ts";
import { blockColumn, type ColumnTable, resetColumns, useTableColumns } from "./table-columns.ts";
import { readTableRoute, setConditions } from "./table-route.ts";

/**
 * The values go into the route as they are, and `readTableRoute` compares them with "all", so a
 * value renamed here has to be renamed there too.
 */
const ROWS = [
  { value: "entries", label: "Entries only" },
  { value: "all", label: "Entries and parts" },
];

/**
 * Stands for no grouping within the select, which shows it when `groupField` is undefined. It is
 * turned back into undefined before it gets to the route, so no key of `GROUP_FIELDS` may be
 * called "none".
 */
const UNGROUPED = "none";

interface TableViewProps {
  readonly route: BrowseRoute;
  /** By which the list goes, whose time the table keeps. */
  readonly ownTime: TimeField;
}

/** The blocks of a source, or of all, as a table with what narrows and arranges it above. */
export default function TableView({ route, ownTime }: TableViewProps) {
  const table = useTableColumns();
  // The toolbar and `BlockTable` get this same object, so the number on the filter button fits the
  // conditions that the table applies.
  const view = readTableRoute(route, ownTime);
  const { conditions, isEntriesOnly, groupField } = view;
  // Held here rather than in the popover because it is opened from three places: its own button,
  // the "Filter by column" command and `onFilter` of the table.
  const [isFilterOpen, setFilterOpen] = useState(false);
  const input = useRef<HTMLInputElement>(null);
  // Within one source that shows entries only, both "datastoreId" and "isEntry" are left out. With
  // all sources and all rows, every field is offered. If no field remains, the select for groups
  // isn't drawn at all.
  const groups = Object.entries(GROUP_FIELDS)
    // All rows would share the one value.
    .filter(([field]) => (route.isAll || field !== "datastoreId") && (!isEntriesOnly || field !== "isEntry"))
    .map(([value, label]) => ({ value, label: `Grouped: ${label.toLowerCase()}` }));
  useCommands([
    {
      id: "browse-filter",
      title: "Filter the table",
      group: "Browse",
      shortcut: "Mod+L",
      run: () => input.current?.select(),
    },
    { id: "browse-conditions", title: "Filter by column", group: "Browse", run: () => setFilterOpen(true) },
    { id: "browse-columns", title: "Reset the columns", group: "Browse", run: resetColumns },
  ]);
  return (
    <section aria-label="Table" className="flex h-full flex-col">
      <div className="flex flex-wrap items-center gap-1.5 border-b border-border-subtle px-3 py-2">
        <div className="flex max-w-64 min-w-32 flex-1">
          <FilterField
            label="Filter by text"
            input={input}
            value={route.filter}
            onChange={(filter) => changeView(route, { filter })}
            onLeave={() => document.querySelector<HTMLElement>("[role=grid]")?.focus()}
          />
        </div>
        <Popover
          label="Conditions"
          align="start"
          className="w-[32rem] max-w-[calc(100vw-2rem)]"
          open={isFilterOpen}
          onOpenChange={setFilterOpen}
          trigger={
            <Button kind="quiet" icon={ListFilter}>
              {conditions.length > 0 ? `Filters: ${conditions.length}` : "Filters"}
            </Button>
          }
        >
          <ConditionEditor conditions={conditions} onChange={(next) => setConditions(route, next)} />
        </Popover>
        <Select
          label="Rows"
          value={isEntriesOnly ? "entries" : "all"}
          options={ROWS}
          onChange={(rows) => changeView(route, { rows })}
        />
        {groups.length > 0 && (
          <Select
            label="Groups"
            value={groupField ?? UNGROUPED}
            options={[{ value: UNGROUPED, label: "Not grouped" }, ...groups]}
            onChange={(group) => changeView(route, { group: group === UNGROUPED ? undefined : group })}
          />
        )}
        <div className="ml-auto">
          <ColumnChooser table={table} />
        </div>
      </div>
      <div className="min-h-0 flex-1">
        <BlockTable
          route={route}
          view={view}
          table={table}
          onFilter={(field) => {
            // The new condition goes to the end of a copy, so those already set keep their order:
            // with two conditions, it becomes the third. The editor is opened along with it, so
            // that the condition can be filled in at once.
            setConditions(route, [...conditions, newCondition(field)]);
            setFilterOpen(true);
          }}
        />
      </div>
    </section>
  );
}

/**
 * Lists hidden columns too, or they could not be brought back. The box of the last visible column
 * is disabled, so that unticking can't leave a table without columns: with two visible, either can
 * be hidden, and then the other is locked until another one is shown.
 */
const ColumnChooser = ({ table }: { table: ColumnTable }) => (
  <Popover
    label="Columns"
    className="w-56"
    trigger={
      <Button kind="quiet" icon={Columns3}>
        Columns
      </Button>
    }
  >
    <div className="flex flex-col gap-2">
      {table.getAllLeafColumns().map((column) => (
        <CheckboxField
          key={column.id}
          label={blockColumn(column.id).label}
          checked={column.getIsVisible()}
          disabled={column.getIsVisible() && table.getVisibleLeafColumns().length === 1}
          onChange={(isVisible) => column.toggleVisibility(isVisible)}
        />
      ))}
      <Button kind="quiet" size="small" icon={RotateCcw} className="mt-1 self-start" onClick={resetColumns}>
        Reset
      </Button>
    </div>
  </Popover>
);
