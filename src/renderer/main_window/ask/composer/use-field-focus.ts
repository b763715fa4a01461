import { type RefObject, useEffect, useRef } from "react";
import { Store } from "../../bridge/store.ts";
import { onceFocusReturned } from "../../primitives/once-focus-returned.ts";

const returned = new Store<{ readonly threadId: string } | null>(null);

/** Somebody has nothing more to do in this conversation but to write, or has a message back to change it. */
export const returnToWriting = (threadId: string): void => returned.set({ threadId });

/** Whoever opens a conversation, or begins one, can write at once. */
export function useFieldFocus(threadId: string | undefined): RefObject<HTMLTextAreaElement | null> {
  const field = useRef<HTMLTextAreaElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each conversation counts
  useEffect(() => {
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
