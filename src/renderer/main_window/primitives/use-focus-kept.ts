import { type RefObject, useEffect, useEffectEvent, useRef } from "react";

/**
 * What goes from a list takes its focus along. Whoever had it there goes on from the list's tab stop, or the list.
 * `shown` counts its items, or names what a place shows that changes as a whole. `goOn` leads elsewhere.
 */
export function useFocusKept(
  list: RefObject<HTMLElement | null>,
  shown: number | string,
  goOn?: () => void,
): void {
  const shownBefore = useRef(shown);
  const hadFocus = useRef(false);
  useEffect(() => {
    const noteFocus = ({ target }: FocusEvent) => {
      hadFocus.current = list.current?.contains(target as Node) ?? false;
    };
    document.addEventListener("focusin", noteFocus);
    return () => document.removeEventListener("focusin", noteFocus);
  }, [list]);
  const moveFocus = useEffectEvent(() => {
    if (goOn) return goOn();
    const tabStop = list.current?.querySelector<HTMLElement>('[data-roving][tabindex="0"]');
    (tabStop ?? list.current)?.focus({ preventScroll: true });
  });
  useEffect(() => {
    const before = shownBefore.current;
    const isCounted = typeof shown === "number" && typeof before === "number";
    const hasGone = isCounted ? shown < before : shown !== before;
    shownBefore.current = shown;
    if (hasGone && hadFocus.current && document.activeElement === document.body) moveFocus();
  }, [shown]);
}
