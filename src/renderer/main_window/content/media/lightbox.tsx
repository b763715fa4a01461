/*
 * Lays a dialog over the whole window, with a title bar, an optional menu and the given children.
 * It is open for as long as it is mounted: closing only calls onClose, and the parent then has to
 * stop rendering it. The element that had the focus is remembered at the start and gets it back at
 * the end.
 */
import { Ellipsis, X } from "lucide-react";
import { Dialog } from "radix-ui";
import { type ReactNode, useState } from "react";
import { IconButton } from "../../primitives/icon-button.tsx";
import { Menu, type MenuGroups, RightClickMenu } from "../../primitives/menu.tsx";

interface LightboxProps {
  readonly name: string;
  readonly actions?: MenuGroups;
  readonly onClose: () => void;
  readonly children: ReactNode;
}

/** Gives one thing of a document the whole window. Escape and a click beside it lead back. */
export function Lightbox({ name, actions = [], onClose, children }: LightboxProps) {
  // The initializer runs on the first render alone, before the dialog takes the focus. Read later,
  // the active element would lie inside the dialog.
  const [opener] = useState(() => document.activeElement);
  return (
    <Dialog.Root open onOpenChange={(open) => open || onClose()}>
      <Dialog.Portal>
        <Dialog.Content
          aria-describedby={undefined}
          onOpenAutoFocus={(event) => {
            // The first button would show its tooltip, which takes the first Escape.
            event.preventDefault();
            // The content itself takes the focus in place of a button, so that the keyboard is
            // inside the dialog from the start.
            (event.currentTarget as HTMLElement).focus();
          }}
          onCloseAutoFocus={(event) => {
            // The dialog has no trigger to which Radix could return the focus, so the remembered
            // element gets it. The page behind doesn't scroll to it.
            event.preventDefault();
            if (opener instanceof HTMLElement) opener.focus({ preventScroll: true });
          }}
          onEscapeKeyDown={(event) => {
            // A field that holds text is cleared first, by itself.
            if (event.target instanceof HTMLInputElement && event.target.value) event.preventDefault();
          }}
          className="fixed inset-0 z-40 flex animate-fade flex-col bg-surface-0 outline-none"
        >
          <header className="flex h-12 shrink-0 items-center gap-1 border-b border-border-subtle pr-3 pl-5 select-none">
            <Dialog.Title className="min-w-0 flex-1 truncate font-medium">{name}</Dialog.Title>
            {actions.length > 0 && (
              <Menu groups={actions}>
                <IconButton icon={Ellipsis} label="More actions" />
              </Menu>
            )}
            <IconButton icon={X} label="Close" shortcut="Esc" onClick={onClose} />
          </header>
          <RightClickMenu groups={actions} disabled={actions.length === 0}>
            <div className="lightbox">{children}</div>
          </RightClickMenu>
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog.Root>
  );
}
