import { X } from "lucide-react";
import { Dialog as Base } from "radix-ui";
import { type ReactNode, useState } from "react";
import { cx } from "./cx.ts";
import { IconButton } from "./icon-button.tsx";
import { returnFocus } from "./use-screen-focus.ts";

const WIDTHS = { small: "max-w-md", normal: "max-w-xl", large: "max-w-3xl" };

/** By the dialog that it has opened. */
const openers = new WeakMap<Element, Element | null>();

/** For dialogs that look different from those here: what takes the place of one leads back to where that was opened. */
export function rememberOpener(dialog: Element, opener: Element | null): void {
  openers.set(dialog, opener);
}

interface DialogProps {
  readonly title: string;
  readonly description?: ReactNode;
  readonly width?: keyof typeof WIDTHS;
  /** Without it, only an action leads on. */
  readonly onClose?: () => void;
  /** Buttons, the one that goes on last. */
  readonly actions?: ReactNode;
  readonly children?: ReactNode;
}

/** Shown as long as it is rendered. Escape and a click beside it close it. */
export function Dialog({ title, description, width = "normal", onClose, actions, children }: DialogProps) {
  const [opener] = useState(() => document.activeElement);
  return (
    <Base.Root open onOpenChange={(open) => open || onClose?.()}>
      <Base.Portal>
        <Base.Overlay className="fixed inset-0 z-40 animate-fade bg-[#0b1514]/35 dark:bg-black/55" />
        <Base.Content
          {...(description ? {} : { "aria-describedby": undefined })}
          onOpenAutoFocus={(event) => {
            event.preventDefault();
            openers.set(event.currentTarget as HTMLElement, opener);
            focusFirst(event.currentTarget as HTMLElement);
          }}
          onCloseAutoFocus={(event) => {
            // By itself it would look for a trigger, which a dialog that a command opens doesn't have.
            event.preventDefault();
            returnFocus(findOpener(opener));
          }}
          className={cx(
            "fixed top-1/2 left-1/2 z-40 flex max-h-[calc(100vh-2rem)] w-[calc(100vw-2rem)] -translate-1/2 animate-fade flex-col rounded-xl border border-border-subtle bg-surface-0 shadow-floating outline-none dark:bg-surface-1",
            // Where there is hardly any height, its middle would vanish between title and buttons.
            "[@media(max-height:30rem)]:overflow-y-auto",
            WIDTHS[width],
          )}
        >
          <header className="flex items-start justify-between gap-4 px-5 pt-4 pb-3">
            <div className="min-w-0">
              <Base.Title className="text-lg font-semibold">{title}</Base.Title>
              {description && (
                <Base.Description asChild>
                  <div className="mt-1 text-text-secondary">{description}</div>
                </Base.Description>
              )}
            </div>
            {onClose && <IconButton icon={X} label="Close" onClick={onClose} className="-mr-1.5" />}
          </header>
          {children && (
            <div className="min-h-0 flex-1 overflow-y-auto px-5 py-1 [@media(max-height:30rem)]:flex-none">
              {children}
            </div>
          )}
          {actions && <footer className="flex flex-wrap justify-end gap-2 px-5 pt-4 pb-5">{actions}</footer>}
        </Base.Content>
      </Base.Portal>
    </Base.Root>
  );
}

/** A dialog that took the place of another one leads back to where that was opened. */
function findOpener(opener: Element | null): Element | null {
  const replaced = opener?.isConnected ? null : opener?.closest("[role=dialog]");
  return replaced ? findOpener(openers.get(replaced) ?? null) : opener;
}

/** The first field, or else the first of the dialog's own buttons, which is the harmless one. */
function focusFirst(dialog: HTMLElement): void {
  if (dialog.contains(document.activeElement)) return;
  // Each checkbox has a hidden input beside it. What waits for its data can't take the focus yet.
  const fields =
    ":is(input:not([type=hidden], [aria-hidden]), textarea, [role=combobox], [role=checkbox]):enabled";
  const first =
    dialog.querySelector<HTMLElement>(fields) ?? dialog.querySelector<HTMLElement>("footer button");
  (first ?? dialog).focus({ preventScroll: true });
}
