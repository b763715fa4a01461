import { type RefObject, useEffect, useRef } from "react";

/** What goes from a list takes its focus along. Whoever had it there goes on from the list's tab stop, or the list. */
export function useFocusKept(list: RefObject<HTMLElement | null>, count: number): void {
  const countBefore = useRef(count);
  const hadFocus = useRef(false);
  useEffect(() => {
    const noteFocus = ({ target }: FocusEvent) => {
      hadFocus.current = list.current?.contains(target as Node) ?? false;
    };
    document.addEventListener("focusin", noteFocus);
    return () => document.removeEventListener("focusin", noteFocus);
  }, [list]);
  useEffect(() => {
    const isShorter = count < countBefore.current;
    countBefore.current = count;
    if (!isShorter || !hadFocus.current || document.activeElement !== document.body) return;
    const tabStop = list.current?.querySelector<HTMLElement>('[data-roving][tabindex="0"]');
    (tabStop ?? list.current)?.focus({ preventScroll: true });
  }, [list, count]);
}
