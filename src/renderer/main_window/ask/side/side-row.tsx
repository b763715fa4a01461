/*
 * Draws one row of a list in the side panel. A click on it calls onOpen, and the same menu opens
 * from a right click or from the button at its end.
 */
import { Ellipsis, type LucideIcon } from "lucide-react";
import type { ReactNode } from "react";
import { IconButton } from "../../primitives/icon-button.tsx";
import { Menu, type MenuGroups, RightClickMenu } from "../../primitives/menu.tsx";

interface SideRowProps {
  readonly icon: LucideIcon;
  readonly name: string;
  /** Quietly at the end, such as a size. */
  readonly note?: ReactNode;
  readonly onOpen: () => void;
  /** Missing where nothing else can be done with it. */
  readonly menu?: MenuGroups | undefined;
}

/** Something that opens. */
export const SideRow = ({ icon: Icon, name, note, onOpen, menu }: SideRowProps) => (
  <RightClickMenu groups={menu ?? []} disabled={!menu}>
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
      {menu && (
        <Menu groups={menu}>
          <IconButton icon={Ellipsis} label={`More for ${name}`} />
        </Menu>
      )}
    </li>
  </RightClickMenu>
);
