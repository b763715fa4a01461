/*
 * Draws the icon that `findIcon` has for a name, or the fallback when it has none.
 */
import type { ReactNode } from "react";
import { findIcon } from "./all-icons.ts";

interface NamedIconProps {
  readonly name: string;
  readonly className: string;
  readonly fallback: ReactNode;
}

export default function NamedIcon({ name, className, fallback }: NamedIconProps) {
  const Icon = findIcon(name);
  return Icon ? <Icon aria-hidden className={className} /> : fallback;
}
