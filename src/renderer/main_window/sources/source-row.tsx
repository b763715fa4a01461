/*
 * Draws one source as a table row, with its kind, size or state, last edit, access for the
 * assistant and menu. The link of the name is stretched over the whole row, so a click beside the
 * controls opens the source. The row holds no selection of its own: it is told whether it is
 * selected and reports clicks on the box and keys on the link to its parent.
 */
import { Ellipsis } from "lucide-react";
import type { KeyboardEvent } from "react";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import type { EntryCount } from "../../../../shared/datasources/entries-apart.ts";
import { menuOf } from "../deeds/menu-of.ts";
import { formatAgo, formatMoment } from "../formats/times.ts";
import { Badge } from "../primitives/badge.tsx";
import { Checkbox } from "../primitives/checkbox.tsx";
import { cx } from "../primitives/cx.ts";
import { IconButton } from "../primitives/icon-button.tsx";
import { Menu } from "../primitives/menu.tsx";
import { scaled } from "../primitives/scaled.ts";
import { hrefTo } from "../routing/route.ts";
import { AccessToggle } from "./access-toggle.tsx";
import { kindOf } from "./datasource-kinds.ts";
import { DatastoreIcon } from "./datastore-icon.tsx";
import { describeEntries } from "./describe-entries.ts";
import { useSourceState } from "./use-source-state.ts";

/**
 * The table also uses this as the height of rows that aren't drawn, and it doesn't measure the
 * drawn ones. Content that makes a row taller would put the scroll position out of step.
 */
export const ROW_PX = scaled(44);
/** What all cells of the table have in common. */
export const CELL = "border-b border-border-subtle px-3 text-left tight:px-1";

interface SourceRowProps {
  readonly datastore: UiDatastore;
  /**
   * Undefined leaves the cell for the size empty, unless there is a state to show.
   */
  readonly entryCount: EntryCount | undefined;
  readonly isSelected: boolean;
  /**
   * True if Shift was held, which asks for a range instead of a single row.
   */
  readonly onToggle: (isRange: boolean) => void;
  /**
   * Sits on the link, so keys pressed in the row's other controls don't reach it.
   */
  readonly onKeyDown: (event: KeyboardEvent) => void;
  /**
   * Spread on the link before its address and key handler, so those two win over properties of the
   * same name. The box and the menu button have a tab index of -1, which leaves them out of the
   * tab order.
   */
  readonly focus: object;
}

/** One source in the table of all. */
export function SourceRow({ datastore, entryCount, isSelected, onToggle, onKeyDown, focus }: SourceRowProps) {
  const { _id, guid, name, datasourceName, editedTime } = datastore;
  // If there is one, its badge replaces the size. Incomplete and half-deleted sources get the
  // warning tone, all others the neutral one.
  const state = useSourceState(datastore);
  return (
    <tr
      data-guid={guid}
      style={{ height: ROW_PX }}
      className={cx("relative", isSelected ? "bg-accent-primary/8" : "hover:bg-surface-1")}
    >
      <td className={CELL}>
        <Checkbox
          tabIndex={-1}
          // Above the link, which covers the row and comes later.
          className="relative z-1 align-middle"
          aria-label={`Select ${name}`}
          checked={isSelected}
          onClick={(event) => {
            // Keeps the browser from ticking the box by itself, since the tick has to follow the
            // selection that is passed in.
            event.preventDefault();
            // The click is used rather than the change because it tells whether Shift was held.
            // The empty change handler is there because React expects one beside a controlled
            // value.
            onToggle(event.shiftKey);
          }}
          onChange={() => {}}
        />
      </td>
      <td className={CELL}>
        <div className="flex items-center gap-2.5">
          <DatastoreIcon datastore={datastore} className="text-text-secondary tight:hidden" />
          <a
            {...focus}
            href={hrefTo(`/browse/${_id}`)}
            onKeyDown={onKeyDown}
            title={name}
            className="truncate rounded font-medium after:absolute after:inset-0 focus-visible:-outline-offset-1"
          >
            {name}
          </a>
        </div>
      </td>
      <td className={cx(CELL, "truncate text-text-secondary max-xl:hidden")}>
        {kindOf(datasourceName).name}
      </td>
      <td className={cx(CELL, "truncate text-text-secondary tabular-nums @max-lg:hidden")}>
        {state ? (
          <Badge tone={state.kind === "incomplete" || state.kind === "half-deleted" ? "warning" : "neutral"}>
            {state.label}
          </Badge>
        ) : (
          entryCount !== undefined && describeEntries(datastore, entryCount)
        )}
      </td>
      <td className={cx(CELL, "truncate text-text-secondary max-lg:hidden")} title={formatMoment(editedTime)}>
        {formatAgo(editedTime)}
      </td>
      <td className={cx(CELL, "@max-sm:hidden")}>
        <AccessToggle datastore={datastore} />
      </td>
      <td className={CELL}>
        <Menu groups={menuOf("source", datastore)}>
          <IconButton icon={Ellipsis} label={`More for ${name}`} tabIndex={-1} className="relative" />
        </Menu>
      </td>
    </tr>
  );
}
