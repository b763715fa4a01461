/*
 * Lays out pairs of name and value as a description list.
 */
import type { ReactNode } from "react";

/**
 * Any falsy value counts as missing, a bare 0 too, whereas the text "0" is shown. Names serve as
 * React keys, so they must differ within a list.
 */
export type Fact = readonly [name: string, value: ReactNode];

/** Facts without a value are left out. */
export const Facts = ({ facts }: { facts: readonly Fact[] }) => (
  <dl className="grid grid-cols-[minmax(0,max-content)_minmax(4.75rem,1fr)] gap-x-6 gap-y-2 tight:grid-cols-1">
    {facts
      .filter(([, value]) => value)
      .map(([name, value]) => (
        <div key={name} className="contents">
          <dt className="text-text-secondary">{name}</dt>
          <dd className="min-w-0 break-words tabular-nums">{value}</dd>
        </div>
      ))}
  </dl>
);
