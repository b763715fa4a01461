import type { ReactNode } from "react";
import { hrefTo } from "../routing/route.ts";

interface TileProps {
  readonly title: string;
  /** On the right of its title. */
  readonly aside?: ReactNode;
  readonly children: ReactNode;
}

/** A part of the home screen. */
export const Tile = ({ title, aside, children }: TileProps) => (
  <section
    aria-label={title}
    className="flex h-full min-h-0 flex-col overflow-hidden rounded-xl border border-border-subtle bg-surface-0 dark:bg-surface-1"
  >
    <header className="flex h-11 shrink-0 items-center justify-between gap-3 px-4">
      <h2 className="truncate font-semibold">{title}</h2>
      {aside}
    </header>
    <div className="flex min-h-0 flex-1 flex-col px-2 pb-2">{children}</div>
  </section>
);

/** A row of a tile that leads somewhere. */
export const TILE_ROW =
  "flex items-center gap-2.5 rounded-md px-2 -outline-offset-2! transition-colors hover:bg-surface-2";

/** Leads from a tile to all of what it shows a part of. */
export const MoreLink = ({ to, children }: { to: string; children: ReactNode }) => (
  <a
    href={hrefTo(to)}
    className="shrink-0 rounded text-xs text-text-tertiary transition-colors hover:text-text-primary"
  >
    {children}
  </a>
);

export const TileNote = ({ children }: { children: ReactNode }) => (
  <p className="m-auto max-w-64 px-2 pb-6 text-center text-text-tertiary">{children}</p>
);
