/*
 * Draws the row of a collection's item whose entry was missing from the vault. With a member it
 * shows the title, the source that has it now and a button to add it again. Without one it shows
 * only that it is gone and the day it was added.
 */
import { FileX } from "lucide-react";
import type { CollectionItem } from "../../../../shared/collections/collection-record.ts";
import { formatDay } from "../formats/times.ts";
import { Button } from "../primitives/button.tsx";
import { cx } from "../primitives/cx.ts";
import { textOf } from "../search/hits.ts";
import type { Member } from "./members.ts";

interface VanishedRowProps {
  readonly id: string;
  readonly item: CollectionItem;
  /** Given when the vault has it again. */
  readonly member: Member | null | undefined;
  /**
   * The outline also needs visible keyboard focus on the surrounding list.
   */
  readonly isActive: boolean;
  /**
   * Can only be called while there is a member, as the button is absent otherwise.
   */
  readonly onAddAgain: () => void;
}

/** Stands for an entry that the vault had no longer. */
export function VanishedRow({ id, item, member, isActive, onAddAgain }: VanishedRowProps) {
  // An option that is never selected. Neither the row nor its button is a stop for the Tab key.
  return (
    <div
      id={id}
      role="option"
      aria-selected={false}
      tabIndex={-1}
      className={cx(
        "flex min-h-12 items-center gap-2.5 rounded-md px-2 py-1 text-text-tertiary",
        isActive &&
          "group-focus-visible/list:outline-2 group-focus-visible/list:-outline-offset-2 outline-focus",
      )}
    >
      <FileX aria-hidden className="size-4 shrink-0" />
      <span className="min-w-0 flex-1">
        <span className="block truncate">
          {member ? textOf(member.document.title) : "Not in your vault any more"}
        </span>
        <span className="block truncate text-xs">
          {/* Another source may have an entry of the same name. */}
          {member ? `Is in your vault again, in “${member.sourceName}”` : `Added ${formatDay(item.addedAt)}`}
        </span>
      </span>
      {member && (
        <Button size="small" tabIndex={-1} onClick={onAddAgain}>
          Add again
        </Button>
      )}
    </div>
  );
}
