import { Blend } from "lucide-react";
import type { MenuItem } from "../primitives/menu.tsx";
import { goTo } from "../routing/route.ts";

/** For the menu of any text of the vault. */
export const nearThis = (blockId: number): MenuItem => ({
  label: "Find what is near this",
  icon: Blend,
  onSelect: () => goTo("/search", { near: blockId }),
});
