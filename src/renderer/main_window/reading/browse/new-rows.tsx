/*
 * Draws a floating button with the number of unseen rows, read from the window's store, and on a
 * click asks the window for row 0.
 */
import { ArrowUp } from "lucide-react";
import { useStore } from "../../bridge/store.ts";
import { formatCount } from "../../formats/numbers.ts";
import type { RowWindow } from "./row-window.ts";

/** Tells of rows that came above what one reads, instead of moving that away. */
export function NewRows({ window }: { window: RowWindow }) {
  const count = useStore(window.unseen);
  // The status element stays mounted when the count is 0, because screen readers announce a live
  // region reliably only when its content changes after it is there.
  return (
    <div role="status" className="absolute top-2 left-1/2 z-20 -translate-x-1/2">
      {count > 0 && (
        <button
          type="button"
          onClick={() => window.show(0, "start")}
          className="flex h-7 animate-appear items-center gap-1.5 rounded-full border border-border-default bg-surface-0 px-3 text-xs font-medium shadow-floating hover:bg-surface-2 dark:bg-surface-2"
        >
          <ArrowUp aria-hidden className="size-3.5" />
          {formatCount(count)} new
        </button>
      )}
    </div>
  );
}
