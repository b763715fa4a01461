import { CircleCheck, ShieldAlert } from "lucide-react";
import type { ReactNode } from "react";
import type { Finding } from "./finding.ts";

interface FindingsProps {
  /** The first says the most important. */
  readonly findings: readonly Finding[];
  /** Quietly below the first. */
  readonly note?: ReactNode;
  /** What can be done about them. */
  readonly children?: ReactNode;
}

/** What came of an import, in whole sentences. */
export const Findings = ({ findings, note, children }: FindingsProps) => (
  <ul className="flex flex-col gap-2.5 text-base">
    {findings.map(({ text, isFlaw }, index) => (
      <li key={text} className="flex items-start gap-2.5">
        {isFlaw ? (
          <ShieldAlert aria-label="Attention" className="mt-1 size-4 shrink-0 text-accent-warning" />
        ) : (
          <CircleCheck aria-hidden className="mt-1 size-4 shrink-0 text-accent-success" />
        )}
        <div className={index === 0 ? "font-medium" : undefined}>
          {text}
          {index === 0 && note && <p className="text-sm font-normal text-text-secondary">{note}</p>}
        </div>
      </li>
    ))}
    <li className="pl-6.5 text-sm text-text-secondary empty:hidden">{children}</li>
  </ul>
);
