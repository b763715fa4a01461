import type { MenuGroups } from "../primitives/menu.tsx";
import type { Deed, Things } from "./deed.ts";
import { DEEDS } from "./deeds.ts";

/** The menu of a thing: all that can be done with it now. */
export const menuOf = <Kind extends keyof Things>(kind: Kind, thing: Things[Kind]): MenuGroups =>
  DEEDS.map((group) =>
    group
      .filter((deed) => canDo(deed, kind, thing))
      .map(({ label, icon, danger, does }) => ({ label, icon, danger, onSelect: () => does[kind]!(thing) })),
  );

function canDo<Kind extends keyof Things>({ does, unless }: Deed, kind: Kind, thing: Things[Kind]): boolean {
  return does[kind] !== undefined && unless?.[kind]?.(thing) !== true;
}
