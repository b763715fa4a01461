import { withoutOverrides } from "../../content/content-tree.ts";
import { AddressLink } from "../../content/links/address-link.tsx";
import { formatDay } from "../../formats/times.ts";
import type { DocumentRow } from "./document-row.ts";

/** A book or an article from which something was marked, or that was saved to be read. */
export interface CitedWork {
  readonly author: string;
  /** Where it can be found on the web. */
  readonly address: string;
  /** What the reader says about all of it. */
  readonly notes: string;
}

export const CitedWorkTitle = ({ row: { source, time }, work }: { row: DocumentRow; work: CitedWork }) => (
  <header className="pt-3 pb-1">
    <h2 dir="auto" className="text-2xl font-semibold tracking-tight wrap-anywhere">
      {withoutOverrides(source.trim()) || "Untitled"}
    </h2>
    <p className="mt-1 text-sm text-text-tertiary">
      {[withoutOverrides(work.author), time !== null && formatDay(time)].filter(Boolean).join(" · ")}
    </p>
    {work.address && (
      <p className="mt-2 text-sm wrap-anywhere">
        <AddressLink url={work.address} className="text-accent-primary hover:underline">
          {withoutOverrides(work.address)}
        </AddressLink>
      </p>
    )}
    {work.notes && <p className="mt-4 whitespace-pre-line">{withoutOverrides(work.notes)}</p>}
  </header>
);
