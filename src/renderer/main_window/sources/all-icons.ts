import * as lucide from "lucide-react";

// A chunk of its own: it holds every icon of the set.

const LETTERS_ONLY = /^([A-Z][a-z]+)+$/;

/** The icon of a stored name, such as "message-square". Names that icons had earlier are known, too. */
export function findIcon(name: string): lucide.LucideIcon | undefined {
  const exported = name.replaceAll(/(?:^|-)(\w)/g, (_, letter: string) => letter.toUpperCase());
  // Only icons have such a second name, not what else the package holds.
  return (lucide as unknown as Readonly<Record<string, lucide.LucideIcon | undefined>>)[`${exported}Icon`];
}

/** The names to choose from. Those with digits are left out: mostly variants of others. */
export const ICON_NAMES: readonly string[] = Object.keys(lucide.icons)
  .filter((exported) => LETTERS_ONLY.test(exported))
  .map((exported) => exported.replaceAll(/(?<!^)[A-Z]/g, "-$&").toLowerCase());
