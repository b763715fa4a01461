/*
 * Draws what the palette store holds: nothing for null, the list of shortcuts, or a dialog around
 * the finder, which begins with the stored text. Radix reports a wish to close, closePalette sets
 * the store to null, and the next render takes the dialog away. What had the focus at the first
 * render gets it back then, unless something else has claimed it.
 */
import { Dialog } from "radix-ui";
import { useState } from "react";
import { useStore } from "../bridge/store.ts";
import { rememberOpener } from "../primitives/dialog.tsx";
import { returnFocus } from "../primitives/use-screen-focus.ts";
import { Finder } from "./finder.tsx";
import { closePalette, paletteStore } from "./palette-state.ts";
import { ShortcutsOverview } from "./shortcuts-overview.tsx";

/** "search" of "#/search?q=harbour". */
const screenOf = ({ hash }: Location): string | undefined => hash.split(/[/?]/)[1];

/** Finds every command, screen, source and block from the keyboard. */
export default function Palette() {
  const state = useStore(paletteStore);
  // Read once, at the first render, while the focus is still outside the dialog. On a later render
  // the active element could be the palette's own field.
  const [opener] = useState(() => ({ element: document.activeElement, screen: screenOf(window.location) }));
  if (!state) return null;
  if (state.shows === "shortcuts") return <ShortcutsOverview />;
  return (
    <Dialog.Root open onOpenChange={(open) => open || closePalette()}>
      <Dialog.Portal>
        <Dialog.Overlay className="fixed inset-0 z-40 animate-fade bg-[#0b1514]/20 dark:bg-black/45" />
        <Dialog.Content
          ref={(content) => {
            if (content) rememberOpener(content, opener.element);
          }}
          aria-describedby={undefined}
          onCloseAutoFocus={(event) => {
            // Keeps Radix from moving the focus itself, so that the check below alone decides.
            event.preventDefault();
            // A new screen or dialog takes the focus itself.
            const isFree =
              document.activeElement === document.body && screenOf(window.location) === opener.screen;
            // From "#/search?q=a" to "#/search?q=b" the screen is still "search", and the focus
            // returns.
            if (isFree) returnFocus(opener.element);
          }}
          className="fixed top-[max(1rem,12vh)] left-1/2 z-40 flex h-120 max-h-[calc(88vh-1rem)] w-[min(42rem,calc(100vw-2rem))] -translate-x-1/2 animate-fade flex-col overflow-hidden rounded-xl border border-border-default bg-surface-0 shadow-floating outline-none dark:bg-surface-1"
        >
          <Dialog.Title className="sr-only">Search and commands</Dialog.Title>
          <Finder initialText={state.text} />
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog.Root>
  );
}
