import { Download } from "lucide-react";
import { useEffect, useState } from "react";
import { openDropped } from "./open-dropped.ts";

/** Whoever drags something over the window tells so several times a second. */
const SILENCE_MS = 1_000;

/** Takes in files and folders that are dropped anywhere onto the window. */
export function DropArea() {
  const [isOver, setOver] = useState(false);
  useEffect(() => {
    const listening = new AbortController();
    const listen = <Name extends "dragstart" | "dragend" | "dragover" | "dragleave" | "drop">(
      name: Name,
      listener: (event: DragEvent) => void,
    ) => window.addEventListener(name, listener, { signal: listening.signal });
    // A picture that is dragged about within the page poses as a file.
    let isOwn = false;
    listen("dragstart", () => {
      isOwn = true;
    });
    listen("dragend", () => {
      isOwn = false;
    });
    const bringsFiles = ({ dataTransfer }: DragEvent) =>
      !isOwn && dataTransfer?.types.includes("Files") && !isAsking();
    let silence: ReturnType<typeof setTimeout> | undefined;
    listen("dragover", (event) => {
      if (event.defaultPrevented || !bringsFiles(event)) return;
      event.preventDefault();
      event.dataTransfer!.dropEffect = "copy";
      setOver(true);
      // Not every system says when something is dragged away.
      clearTimeout(silence);
      silence = setTimeout(() => setOver(false), SILENCE_MS);
    });
    // Without a neighbour that is entered, it was the window that was left.
    listen("dragleave", ({ relatedTarget }) => relatedTarget ?? setOver(false));
    listen("drop", (event) => {
      setOver(false);
      if (event.defaultPrevented || !bringsFiles(event)) return;
      event.preventDefault();
      void openDropped([...event.dataTransfer!.files]);
    });
    return () => {
      clearTimeout(silence);
      listening.abort();
    };
  }, []);
  if (!isOver) return null;
  return (
    <div
      role="status"
      className="pointer-events-none fixed inset-2 z-50 flex animate-fade items-center justify-center rounded-xl border-2 border-accent-primary border-dashed bg-surface-0/85"
    >
      <p className="flex items-center gap-3 px-6 text-center text-lg font-semibold">
        <Download aria-hidden className="size-5 shrink-0 text-accent-primary" />
        Drop it to import it
      </p>
    </div>
  );
}

/** Whether a dialog waits for an answer, which the import would cover. */
const isAsking = (): boolean => document.body.style.pointerEvents === "none";
