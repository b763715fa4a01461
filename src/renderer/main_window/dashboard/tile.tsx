import type { UseQueryResult } from "@tanstack/react-query";
import type { ReactNode } from "react";
import { cx } from "../primitives/cx.ts";
import { type MenuGroups, RightClickMenu } from "../primitives/menu.tsx";
import { Moment } from "../primitives/moment.tsx";
import { RowMenuButton } from "../primitives/row-menu-button.tsx";
import { Problem } from "../problems/problem.tsx";
import { hrefTo } from "../routing/route.ts";

interface TileProps {
  readonly title: string;
  /** On the right of its title. */
  readonly aside?: ReactNode;
  /** Where its content comes from. */
  readonly query: Pick<UseQueryResult, "isLoadingError" | "error" | "refetch">;
  readonly children: ReactNode;
}

/** A part of the home screen. */
export const Tile = ({ title, aside, query, children }: TileProps) => (
  <section
    aria-label={title}
    className="flex h-full min-h-0 flex-col overflow-hidden rounded-xl border border-border-subtle bg-surface-0 dark:bg-surface-1"
  >
    <header className="flex h-11 shrink-0 items-center justify-between gap-3 px-4">
      <h2 className="truncate font-semibold">{title}</h2>
      {aside}
    </header>
    <div className="flex min-h-0 flex-1 flex-col px-2 pb-2">
      {query.isLoadingError ? (
        <Problem what="This could not be read." error={query.error} onRetry={() => void query.refetch()} />
      ) : (
        children
      )}
    </div>
  </section>
);

/** A row of a tile that leads somewhere. */
const TILE_ROW =
  "flex items-center gap-2.5 rounded-md px-2 -outline-offset-2! transition-colors hover:bg-surface-2";

interface TileRowProps {
  readonly href: string;
  readonly icon: ReactNode;
  readonly title: string;
  /** On the right of the title. */
  readonly aside?: ReactNode;
  readonly note: ReactNode;
}

/** Such a row with two lines. */
export const TileRow = ({ href, icon, title, aside, note }: TileRowProps) => (
  <a href={href} className={TILE_ROW}>
    <span className="mb-4 text-text-tertiary">{icon}</span>
    <span className="min-w-0 flex-1">
      <span className="flex items-baseline justify-between gap-2">
        <span className="truncate">{title}</span>
        {aside}
      </span>
      <span className="block truncate text-xs text-text-tertiary">{note}</span>
    </span>
  </a>
);

interface TileLinkProps extends Pick<TileRowProps, "href"> {
  readonly menu?: () => MenuGroups;
  readonly children: ReactNode;
}

/** A row that opens an entry or the like, which says itself what it is. */
export const TileLink = ({ href, menu, children }: TileLinkProps) => (
  <RightClickMenu groups={menu ?? []} disabled={!menu}>
    <a href={href} className={cx(TILE_ROW, "group/row relative")}>
      {children}
      {menu && <RowMenuButton />}
    </a>
  </RightClickMenu>
);

/** How long ago something was; its tooltip is exact. What came without a time reads as the beginning of all time. */
export const TileTime = ({ of: time }: { of: number | Date }) =>
  Number(time) !== 0 && <Moment at={time} className="shrink-0 text-xs text-text-tertiary tabular-nums" />;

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
