import { type KeyboardEvent, useEffect, useLayoutEffect, useRef } from "react";

/** What leads through a list, or opens what one has come to. */
const LIST_KEYS = /^(Enter| |Arrow\w+|Page\w+|Home|End)$/;

/** Pressed in the list that has just gone while the focus was in it. */
let handedOn: { readonly role: string; readonly keys: string[] } | null = null;

/**
 * Whoever is in a list when another takes its place goes on there. The keys pressed while that is still awaited are
 * meant for it: the answer is for the `onKeyDownCapture` of an element around the list.
 */
export function useHandedOnFocus(role: "tree" | "grid", isStale: boolean) {
  const waiting = useRef<string[]>([]);
  useLayoutEffect(() => {
    const list = findList(role);
    const filter = list?.closest("section")?.querySelector<HTMLElement>("[data-filter] input");
    if (handedOn?.role === role) {
      waiting.current = handedOn.keys;
      handedOn = null;
      list?.focus({ preventScroll: true });
    }
    return () => {
      if (!list || document.activeElement !== list) return;
      handedOn = { role, keys: waiting.current.splice(0) };
      queueMicrotask(() => {
        // Nothing was found, and so no list has come.
        if (handedOn) filter?.focus();
        handedOn = null;
      });
    };
  }, [role]);
  useEffect(() => {
    if (isStale) return;
    // One at a time: each begins where the one before has led.
    const pressNext = () => {
      const [key] = waiting.current;
      if (key === undefined) return;
      findList(role)?.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
      waiting.current.shift();
      timer = setTimeout(pressNext);
    };
    let timer = setTimeout(pressNext);
    return () => clearTimeout(timer);
  }, [role, isStale]);
  return (event: KeyboardEvent) => {
    const isMeant = LIST_KEYS.test(event.key) && !event.ctrlKey && !event.metaKey && !event.altKey;
    const isEarly = isStale || waiting.current.length > 0;
    if (!isEarly || !isMeant || !event.isTrusted) return;
    event.preventDefault();
    event.stopPropagation();
    waiting.current.push(event.key);
  };
}

const findList = (role: string) => document.querySelector<HTMLElement>(`[role=${role}]`);
