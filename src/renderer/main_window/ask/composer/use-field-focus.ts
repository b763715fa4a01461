import { type RefObject, useEffect, useRef } from "react";
import { Store } from "../../bridge/store.ts";
import { onceFocusReturned } from "../../primitives/once-focus-returned.ts";

let begun: string | undefined;
const returned = new Store<{ readonly threadId: string } | null>(null);

/** Whoever has just begun this conversation writes on in it. */
export function keepWritingIn(threadId: string): void {
  begun = threadId;
}

/** A message is back in the field of this conversation, for somebody to change it. */
export const returnToWriting = (threadId: string): void => returned.set({ threadId });

/** The field has the focus where one comes to write: not where one comes to read. */
export function useFieldFocus(threadId: string | undefined): RefObject<HTMLTextAreaElement | null> {
  const field = useRef<HTMLTextAreaElement>(null);
  useEffect(() => {
    if (threadId !== begun) begun = undefined;
    if (threadId !== begun) return;
    const focus = () => {
      const { current } = field;
      if (!current || current === document.activeElement) return;
      current.focus({ preventScroll: true });
      current.setSelectionRange(current.value.length, current.value.length);
    };
    focus();
    // A dialog may have led here.
    onceFocusReturned(focus);
  }, [threadId]);
  useEffect(
    () => returned.subscribe(() => returned.value?.threadId === threadId && field.current?.focus()),
    [threadId],
  );
  return field;
}
