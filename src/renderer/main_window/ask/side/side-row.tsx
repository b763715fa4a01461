import type { LucideIcon } from "lucide-react";
import type { ReactNode } from "react";

interface SideRowProps {
  readonly icon: LucideIcon;
  readonly name: string;
  /** Quietly at the end, such as a size. */
  readonly note?: ReactNode;
  readonly onOpen: () => void;
  /** Beside the row, such as a menu. */
  readonly children?: ReactNode;
}

/** Something that opens. */
export const SideRow = ({ icon: Icon, name, note, onOpen, children }: SideRowProps) => (
  <li className="group/row -mx-2 flex items-center rounded-md pr-1 hover:bg-surface-2">
    <button
      type="button"
      title={name}
      onClick={onOpen}
      className="flex h-8 min-w-0 flex-1 items-center gap-2 rounded-md px-2 text-left"
    >
      <Icon aria-hidden className="size-4 shrink-0 text-text-tertiary" />
      <span dir="auto" className="min-w-0 flex-1 truncate">
        {name}
      </span>
      {note && <span className="shrink-0 text-xs text-text-tertiary tabular-nums">{note}</span>}
    </button>
    {children}
  </li>
);
