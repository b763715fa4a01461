import type { ReactNode } from "react";

interface CoverageRowProps {
  readonly icon: ReactNode;
  readonly href: string;
  readonly name: string;
  readonly count: ReactNode;
  readonly examples?: ReactNode;
}

/** One thing that is covered, how much of it there is, and some of that. */
export const CoverageRow = ({ icon, href, name, count, examples }: CoverageRowProps) => (
  <li className="py-3">
    <div className="flex items-center gap-2.5">
      {icon}
      <a href={href} className="min-w-0 flex-1 truncate rounded font-medium hover:underline">
        {name}
      </a>
      <span className="shrink-0 text-text-secondary tabular-nums">{count}</span>
    </div>
    {examples && <p className="mt-0.5 line-clamp-2 pl-6.5 break-words text-text-tertiary">{examples}</p>}
  </li>
);
