import { useCommands } from "../palette/commands.ts";
import type { MenuGroups } from "../primitives/menu.tsx";
import type { Things } from "./deed.ts";
import { menuOf } from "./menu-of.ts";

/** The menu of what is open, whose items are commands, too, as long as it is shown. */
export function useDeeds<Kind extends keyof Things>(kind: Kind, thing: Things[Kind]): MenuGroups {
  const groups = menuOf(kind, thing);
  useCommands(
    groups.flat().map(({ label, icon, onSelect }) => ({
      ...{ id: `${kind} ${label}`, title: nameCommand(label, kind), group: `This ${kind}`, icon },
      run: onSelect,
    })),
  );
  return groups;
}

/** Among all commands, it has to say what it is about: "Delete this source", "Copy text: this entry". */
function nameCommand(label: string, kind: keyof Things): string {
  if (label.endsWith(" this")) return `${label} ${kind}`;
  return label.includes(" ") ? `${label}: this ${kind}` : `${label} this ${kind}`;
}
