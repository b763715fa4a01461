/*
 * Shows the same header and scrolling content either as an aside within the layout or as a dialog
 * over the screen. It keeps no open state: mounting it opens it, and closing only calls `onClose`.
 * The caller must then stop rendering it.
 */
import { X } from "lucide-react";
import { Dialog as Base } from "radix-ui";
import { type ReactNode, useState } from "react";
import { IconButton } from "./icon-button.tsx";
import { returnFocus } from "./use-screen-focus.ts";

interface SidePanelProps {
  readonly title: string;
  /** Lies over the screen, where there is no room beside it. */
  readonly isSheet: boolean;
  readonly onClose: () => void;
  readonly children: ReactNode;
}

/** What belongs to a screen, on its right. */
export function SidePanel({ title, isSheet, onClose, children }: SidePanelProps) {
  // Read once, in the first render, before the dialog takes the focus; later renders keep this
  // element.
  const [opener] = useState(() => document.activeElement);
  const content = (
    <>
      <header className="flex items-center justify-between gap-4 py-2.5 pr-2.5 pl-4">
        {isSheet ? (
          <Base.Title className="font-semibold">{title}</Base.Title>
        ) : (
          <h2 className="font-semibold">{title}</h2>
        )}
        <IconButton icon={X} label="Close" onClick={onClose} />
      </header>
      <div data-scrolls tabIndex={-1} className="min-h-0 flex-1 overflow-y-auto px-4 pb-6 outline-none">
        {children}
      </div>
    </>
  );
  if (!isSheet) {
    return (
      <aside aria-label={title} className="flex h-full w-80 shrink-0 flex-col border-l border-border-subtle">
        {content}
      </aside>
    );
  }
  // `open` stays true, so Escape or a click outside only reports the wish to close.
  return (
    <Base.Root open onOpenChange={(open) => open || onClose()}>
      <Base.Portal>
        <Base.Overlay className="fixed inset-0 z-40 animate-fade bg-[#0b1514]/35 dark:bg-black/55" />
        <Base.Content
          aria-describedby={undefined}
          onCloseAutoFocus={(event) => {
            // Without this, Radix would place the focus itself after closing, in competition with
            // `returnFocus`.
            event.preventDefault();
            returnFocus(opener);
          }}
          className="fixed inset-y-0 right-0 z-40 flex w-96 max-w-[calc(100vw-2.5rem)] animate-fade flex-col border-l border-border-subtle bg-surface-0 shadow-floating outline-none dark:bg-surface-1"
        >
          {content}
        </Base.Content>
      </Base.Portal>
    </Base.Root>
  );
}
