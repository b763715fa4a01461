/*
 * Draws one row at a given place, with a month heading above it if it begins a month, and with a
 * pulsing bar in place of an entry that hasn't come. Apart from the menu button it leaves clicks
 * to the list, which finds the row by data-index and the sign for opening by data-toggle. The
 * outline of the active row shows only while the list around it has the visible focus.
 */
import { ChevronRight } from "lucide-react";
import { memo } from "react";
import type { CoverImage } from "../../../../../shared/data-grid/ui-tree-block.ts";
import { formatDay, formatDayOfYear } from "../../formats/times.ts";
import { cx } from "../../primitives/cx.ts";
import { RowMenuButton } from "../../primitives/row-menu-button.tsx";
import { EntrySummary } from "../entry-summary.tsx";
import { PreviewPicture } from "../link-previews/preview-picture.tsx";
import type { Entry } from "./block-rows.ts";

/**
 * Pixels for each level.
 */
const INDENT = 16;

interface EntryRowProps {
  readonly id: string;
  readonly index: number;
  /**
   * Measured from the shifted origin of the drawn window and not from the top of the whole list.
   */
  readonly top: number;
  readonly rowHeight: number;
  /** Above the row, if it begins a month. */
  readonly headingHeight: number;
  /**
   * Shown only with a headingHeight above zero.
   */
  readonly month: string | undefined;
  /** Missing until it has come. */
  readonly row: Entry | undefined;
  readonly time: number | undefined;
  readonly depth: number;
  /**
   * Counts from zero among its siblings, whereas aria-posinset counts from one.
   */
  readonly place: number;
  readonly siblings: number;
  readonly isOpen: boolean;
  readonly isActive: boolean;
  /** Its document is the one that is read. */
  readonly isCurrent: boolean;
  /** Unknown as long as none is. */
  readonly isSelected: boolean | undefined;
  /** Some rows of the list can be opened, so that all leave room for the sign of that. */
  readonly hasBranches: boolean;
  /** The rows come from several sources. */
  readonly hasSource: boolean;
  /** A heading tells the year. */
  readonly isInMonth: boolean;
}

/**
 * Redrawn only when a prop changes, so props should stay plain values or lasting objects. When the
 * active row goes from 3 to 4, only those two get another isActive. A function made on each render
 * would undo this.
 */
export const EntryRow = memo(function EntryRow({
  row,
  time,
  top,
  rowHeight,
  headingHeight,
  ...props
}: EntryRowProps) {
  const { hasBranches, hasSource, isInMonth, isActive, isCurrent, isOpen, depth } = props;
  // As long as nothing is selected, the open entry is marked. Once something is, a false counts as
  // an answer, so the open entry gets only the paler background unless it is selected too.
  const isMarked = props.isSelected ?? isCurrent;
  // A row at depth 2 begins at 8 + 2 * 16 = 40 pixels.
  const inner = { paddingLeft: 8 + depth * INDENT, height: rowHeight };
  // The top is that of the heading, so the height covers both: 30 for a heading and 48 for the row
  // make 78. The background has to be opaque, as DrawnRows paints stripes for missing rows behind
  // it.
  return (
    <div className="absolute inset-x-0 bg-surface-0" style={{ top, height: rowHeight + headingHeight }}>
      {headingHeight > 0 && (
        <div
          aria-hidden
          style={{ height: headingHeight }}
          className="flex items-end px-4 pb-1.5 text-xs font-medium text-text-tertiary"
        >
          {props.month}
        </div>
      )}
      <div className="px-2">
        <div
          id={props.id}
          role="treeitem"
          tabIndex={-1}
          data-index={props.index}
          aria-level={depth + 1}
          aria-posinset={props.place + 1}
          aria-setsize={props.siblings}
          aria-expanded={row?.treeHasChildren ? isOpen : undefined}
          aria-selected={isMarked}
          style={inner}
          className={cx(
            "group/row relative flex items-center gap-2 rounded-md pr-2",
            isMarked ? "bg-sidebar-accent text-sidebar-active" : "hover:bg-surface-2",
            isCurrent && !isMarked && "bg-surface-2",
            isActive &&
              "group-focus-visible/list:outline-2 group-focus-visible/list:-outline-offset-2 outline-focus",
          )}
        >
          {hasBranches && (
            <span data-toggle={row?.treeHasChildren ? "" : undefined} className="flex size-4 shrink-0">
              {row?.treeHasChildren && (
                <ChevronRight
                  aria-hidden
                  className={cx(
                    "size-4 text-text-tertiary transition-transform duration-100",
                    isOpen && "rotate-90",
                  )}
                />
              )}
            </span>
          )}
          {row ? (
            <>
              <EntrySummary
                entry={row}
                time={time}
                hasSource={hasSource}
                formatTime={isInMonth ? formatDayOfYear : formatDay}
              />
              {row.bookmarkFolderCoverImages && <FolderCovers covers={row.bookmarkFolderCoverImages} />}
              <RowMenuButton />
            </>
          ) : (
            <span className="h-3 w-3/5 animate-pending rounded bg-surface-2" />
          )}
        </div>
      </div>
    </div>
  );
});

/** A glimpse of the pages in a folder of bookmarks. */
const FolderCovers = ({ covers }: { readonly covers: readonly CoverImage[] }) => (
  <span className="flex shrink-0 gap-0.5">
    {[...new Set(covers.map(({ localUri }) => localUri))].map((uri) => (
      <PreviewPicture key={uri} uri={uri} alt="" className="size-5 rounded-xs object-cover" />
    ))}
  </span>
);
