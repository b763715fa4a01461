import { useLayoutEffect } from "react";

/** Longer than between the two clicks of a double click. */
const SETTLING_MS = 600;

let movedAt = Number.NEGATIVE_INFINITY;

/** To be called by whatever moves the questions below it when it comes or goes. */
export function useMoves(): void {
  useLayoutEffect(() => {
    const note = () => {
      movedAt = performance.now();
    };
    note();
    return note;
  }, []);
}

/** Whether a press was meant for what stands there now, and not for what stood there a moment ago. */
export const isDeliberate = (): boolean => performance.now() - movedAt > SETTLING_MS;
