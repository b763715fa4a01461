import { Tooltip as Base } from "radix-ui";
import type { ReactNode } from "react";
import { Shortcut } from "./shortcut.tsx";

interface TooltipProps {
  readonly text: ReactNode;
  readonly shortcut?: string;
  readonly side?: "top" | "right" | "bottom" | "left";
  /** One element that takes a ref and handlers, such as a button. */
  readonly children: ReactNode;
}

/** Names what a control does. What users must know belongs on the screen itself. */
export function Tooltip({ text, shortcut, side = "bottom", children }: TooltipProps) {
  return (
    <Base.Root>
      <Base.Trigger asChild>{children}</Base.Trigger>
      <Base.Portal>
        <Base.Content
          side={side}
          sideOffset={6}
          collisionPadding={8}
          className="z-50 flex max-w-72 animate-fade items-center gap-2 rounded-md bg-text-primary px-2 py-1 text-xs text-surface-0 shadow-floating"
        >
          {text}
          {shortcut && <Shortcut keys={shortcut} inverse />}
        </Base.Content>
      </Base.Portal>
    </Base.Root>
  );
}
