import { GripVertical } from "lucide-react";
import { memo } from "react";
import { cx } from "../primitives/cx.ts";
import { RowMenuButton } from "../primitives/row-menu-button.tsx";
import { HitLines } from "../search/hit-lines.tsx";
import type { Member } from "./members.ts";

interface MemberRowProps {
  readonly id: string;
  readonly index: number;
  readonly count: number;
  /** Missing until it has come. Null while its source is being deleted, which can take its time. */
  readonly member: Member | null | undefined;
  readonly isActive: boolean;
  /** Its text is open. */
  readonly isCurrent: boolean;
  /** Unknown as long as none is. */
  readonly isSelected: boolean | undefined;
  readonly isDragged: boolean;
}

/** An entry in its place. */
export const MemberRow = memo(function MemberRow({ member, isActive, isCurrent, ...row }: MemberRowProps) {
  const isMarked = row.isSelected ?? isCurrent;
  return (
    <div
      id={row.id}
      role="option"
      tabIndex={-1}
      aria-selected={isMarked}
      aria-posinset={row.index + 1}
      aria-setsize={row.count}
      className={cx(
        "group/row relative flex min-h-12 items-center gap-2.5 rounded-md py-1 pl-2",
        isMarked ? "bg-sidebar-accent text-sidebar-active" : "hover:bg-surface-2",
        isCurrent && !isMarked && "bg-surface-2",
        isActive &&
          "group-focus-visible/list:outline-2 group-focus-visible/list:-outline-offset-2 outline-focus",
        row.isDragged && "opacity-40",
      )}
    >
      {member && (
        <span className="relative -mr-1 flex min-w-0 flex-1 pr-1">
          <HitLines hit={member} />
          <RowMenuButton />
        </span>
      )}
      {member === null && (
        <span className="min-w-0 flex-1 truncate text-text-tertiary">Not in your vault any more</span>
      )}
      {member === undefined && (
        <span className="flex-1">
          <span className="block h-3 w-3/5 animate-pending rounded bg-surface-2" />
        </span>
      )}
      <span
        data-grip
        aria-hidden
        className="flex h-8 w-6 shrink-0 cursor-grab touch-none items-center justify-center text-text-tertiary opacity-0 group-hover/row:opacity-100 pointer-coarse:opacity-100"
      >
        <GripVertical className="size-4" />
      </span>
    </div>
  );
});
