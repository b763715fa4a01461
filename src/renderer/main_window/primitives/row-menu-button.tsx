import { Ellipsis } from "lucide-react";
import type { MouseEvent as ReactMouseEvent } from "react";

/**
 * Shows that a row has a menu, and opens it as the right button does. Whoever uses the keyboard has the menu key. It stands
 * over the end of a row that is `relative` and named `group/row`.
 */
export const RowMenuButton = () => (
  <span
    aria-hidden
    onClick={openMenu}
    className="absolute right-1 bottom-0.5 flex size-6 items-center justify-center rounded-md bg-surface-3 text-text-secondary opacity-0 hover:text-text-primary group-hover/row:opacity-100"
  >
    <Ellipsis className="size-4" />
  </span>
);

function openMenu(event: ReactMouseEvent): void {
  event.preventDefault();
  event.stopPropagation();
  const { left: clientX, bottom: clientY } = event.currentTarget.getBoundingClientRect();
  const rightClick = new MouseEvent("contextmenu", { bubbles: true, cancelable: true, clientX, clientY });
  event.currentTarget.dispatchEvent(rightClick);
}
