import { withoutOverrides } from "../../content/content-tree.ts";
import { AddressLink } from "../../content/links/address-link.tsx";
import { formatDay } from "../../formats/times.ts";
import { FolderLinks } from "../folder-links.tsx";
import { LinkPreviewCard } from "../link-previews/link-preview-card.tsx";
import type { DocumentRow } from "./document-row.ts";

/** A page that somebody wanted to find again, with the way to it. */
export const Bookmark = ({ row, address }: { row: DocumentRow; address: string }) => (
  <header className="pt-3 pb-1">
    <h2 dir="auto" className="text-2xl font-semibold tracking-tight wrap-anywhere">
      {withoutOverrides(row.source.trim()) || "Untitled"}
    </h2>
    {row.time !== null && <p className="mt-1 text-sm text-text-tertiary">Saved on {formatDay(row.time)}</p>}
    <FolderLinks row={row} />
    <p className="mt-4 wrap-anywhere">
      <AddressLink url={address} className="text-accent-primary hover:underline">
        {withoutOverrides(address)}
      </AddressLink>
    </p>
    {/^https?:/i.test(address) && (
      <div className="mt-4">
        <LinkPreviewCard url={address} />
      </div>
    )}
  </header>
);
