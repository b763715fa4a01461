import { Ellipsis } from "lucide-react";
import { useCommands } from "../palette/commands.ts";
import { IconButton } from "../primitives/icon-button.tsx";
import { Menu } from "../primitives/menu.tsx";
import type { Things } from "./deed.ts";
import { menuOf } from "./menu-of.ts";

interface ThingMenuProps<Kind extends keyof Things> {
  readonly kind: Kind;
  readonly thing: Things[Kind];
}

/** The menu on the page of a thing. As long as that is shown, each of its items is a command, too. */
export function ThingMenu<Kind extends keyof Things>({ kind, thing }: ThingMenuProps<Kind>) {
  const groups = menuOf(kind, thing);
  useCommands(
    groups
      .flat()
      .map(({ label, icon, onSelect }) => ({
        id: `${kind} ${label}`,
        title: nameCommand(label, kind),
        group: `This ${kind}`,
        icon,
        run: onSelect,
      })),
  );
  return (
    <Menu groups={groups}>
      <IconButton icon={Ellipsis} label={`More for this ${kind}`} />
    </Menu>
  );
}

/** Among all commands, it has to say what it is about: "Delete this source", "Copy text: this entry". */
function nameCommand(label: string, kind: keyof Things): string {
  if (label.endsWith(" this")) return `${label} ${kind}`;
  return label.includes(" ") ? `${label}: this ${kind}` : `${label} this ${kind}`;
}
