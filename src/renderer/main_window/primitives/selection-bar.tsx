/*
 * Floats a bar over the lower edge of a list while something is selected, with a menu of actions
 * and a button that clears the selection. The outer element lets the pointer through, so rows on
 * both sides of the bar can still be clicked.
 */
import { Ellipsis, X } from "lucide-react";
import type { MouseEvent } from "react";
import { formatCount } from "../formats/numbers.ts";
import { IconButton } from "./icon-button.tsx";
import { Menu, type MenuGroups } from "./menu.tsx";

interface SelectionBarProps {
  /**
   * At 0 the bar goes, but the status element stays: screen readers announce a change within a
   * live region more reliably than a region that has just appeared. The visible count is hidden
   * from them, so that it isn't read twice.
   */
  readonly count: number;
  readonly groups: MenuGroups;
  readonly onClear: () => void;
}

/** The list keeps the focus. */
const keepFocus = (event: MouseEvent) => event.preventDefault();

/** Says at the lower edge of a list how much of it is selected, and what can be done with that. */
export const SelectionBar = ({ count, groups, onClear }: SelectionBarProps) => (
  <div className="pointer-events-none absolute inset-x-3 bottom-3 z-10 flex justify-center">
    <div role="status" className="sr-only">
      {count > 0 && `${formatCount(count)} selected`}
    </div>
    {count > 0 && (
      <div className="pointer-events-auto flex animate-appear items-center gap-1 rounded-lg border border-border-default bg-surface-0 py-1 pr-1 pl-3 shadow-floating dark:bg-surface-2">
        <span aria-hidden className="mr-1 font-medium">
          {formatCount(count)} selected
        </span>
        <Menu groups={groups}>
          <IconButton icon={Ellipsis} label="What to do with them" />
        </Menu>
        <IconButton
          icon={X}
          label="Select nothing"
          shortcut="Esc"
          onMouseDown={keepFocus}
          onClick={onClear}
        />
      </div>
    )}
  </div>
);
