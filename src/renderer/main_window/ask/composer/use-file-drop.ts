import { type RefObject, useEffect, useEffectEvent, useState } from "react";

/** Whoever drags something over the screen tells so several times a second. */
const SILENCE_MS = 1_000;

/** Takes files that are dropped anywhere on the element's screen. Says whether some hover over it. */
export function useFileDrop(element: RefObject<HTMLElement | null>, take: (files: File[]) => void): boolean {
  const [isOver, setOver] = useState(false);
  const takeFiles = useEffectEvent(take);
  useEffect(() => {
    const screen = element.current?.closest("main");
    const listening = new AbortController();
    let silence: ReturnType<typeof setTimeout> | undefined;
    const over = (event: DragEvent) => {
      if (!event.dataTransfer?.types.includes("Files") || isAsking()) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = "copy";
      setOver(true);
      // Not every system says when something is dragged away.
      clearTimeout(silence);
      silence = setTimeout(() => setOver(false), SILENCE_MS);
    };
    const drop = (event: DragEvent) => {
      setOver(false);
      const files = [...(event.dataTransfer?.files ?? [])];
      if (files.length === 0 || isAsking()) return;
      event.preventDefault();
      takeFiles(files);
    };
    screen?.addEventListener("dragover", over, { signal: listening.signal });
    screen?.addEventListener("drop", drop, { signal: listening.signal });
    return () => {
      clearTimeout(silence);
      listening.abort();
    };
  }, [element]);
  return isOver;
}

/** Whether a dialog waits for an answer. */
const isAsking = (): boolean => document.body.style.pointerEvents === "none";
