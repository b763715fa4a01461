import { icons, type LucideIcon } from "lucide-react";

// A chunk of its own: it holds every icon of the set.

const LETTERS_ONLY = /^([A-Z][a-z]+)+$/;

/** The icon of a stored name, such as "message-square". */
export function findIcon(name: string): LucideIcon | undefined {
  const exported = name.replaceAll(/(?:^|-)(\w)/g, (_, letter: string) => letter.toUpperCase());
  return Object.hasOwn(icons, exported) ? icons[exported as keyof typeof icons] : undefined;
}

/** The names to choose from. Those with digits are left out: mostly variants of others. */
export const ICON_NAMES: readonly string[] = Object.keys(icons)
  .filter((exported) => LETTERS_ONLY.test(exported))
  .map((exported) => exported.replaceAll(/(?<!^)[A-Z]/g, "-$&").toLowerCase());
