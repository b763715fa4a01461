import { cx } from "../primitives/cx.ts";
import { isolateNames } from "./isolate-names.ts";
import { useWaitingNote } from "./waiting.ts";

/** Beside what is being saved: why that takes so long. */
export function WaitingNote({ className }: { className?: string }) {
  const message = useWaitingNote();
  return (
    <span role="status" className={cx("block text-text-secondary empty:hidden", className)}>
      {message && isolateNames(message)}
    </span>
  );
}
