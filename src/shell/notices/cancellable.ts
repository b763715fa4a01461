import type { Cancellable } from "../api/notice.ts";

/** A notice that its listeners may cancel, with what else it tells them. */
export function cancellable<Details extends object>(details?: Details): Cancellable & Details {
  let cancelled = false;
  return {
    ...(details as Details),
    get cancelled() {
      return cancelled;
    },
    cancel() {
      cancelled = true;
    },
  };
}
