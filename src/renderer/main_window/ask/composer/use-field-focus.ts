import { type RefObject, useEffect, useRef } from "react";
import { onceFocusReturned } from "../../primitives/once-focus-returned.ts";

let begun: string | undefined;

/** Whoever has just begun this conversation writes on in it. */
export function keepWritingIn(threadId: string): void {
  begun = threadId;
}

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
  return field;
}
