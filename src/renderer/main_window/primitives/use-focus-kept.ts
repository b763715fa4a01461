import { type RefObject, useEffect, useRef } from "react";

/**
 * What goes from a list takes its focus along. Whoever had it there goes on from the list's tab stop, or the list.
 * `shown` counts its items, or names what a place shows that changes as a whole.
 */
export function useFocusKept(list: RefObject<HTMLElement | null>, shown: number | string): void {
  const shownBefore = useRef(shown);
  const hadFocus = useRef(false);
  useEffect(() => {
    const noteFocus = ({ target }: FocusEvent) => {
      hadFocus.current = list.current?.contains(target as Node) ?? false;
    };
    document.addEventListener("focusin", noteFocus);
    return () => document.removeEventListener("focusin", noteFocus);
  }, [list]);
  useEffect(() => {
    const before = shownBefore.current;
    const isCounted = typeof shown === "number" && typeof before === "number";
    const hasGone = isCounted ? shown < before : shown !== before;
    shownBefore.current = shown;
    if (!hasGone || !hadFocus.current || document.activeElement !== document.body) return;
    const tabStop = list.current?.querySelector<HTMLElement>('[data-roving][tabindex="0"]');
    (tabStop ?? list.current)?.focus({ preventScroll: true });
  }, [list, shown]);
}
