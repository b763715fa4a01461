/*
 * Shows the full address of a link and, below it, the card of its page. `isWanted` is set, so
 * opening the dialog is enough to fetch a preview that the vault lacks, if previews are turned on.
 */
import { withoutOverrides } from "../../content/content-tree.ts";
import { AddressLink } from "../../content/links/address-link.tsx";
import { Dialog } from "../../primitives/dialog.tsx";
import { LinkPreviewCard } from "./link-preview-card.tsx";

/** Tells where a link leads before somebody goes there. */
export const LinkPreviewDialog = ({
  url,
  onClose,
}: {
  readonly url: string;
  readonly onClose: () => void;
}) => (
  <Dialog title="Where the link leads" onClose={onClose}>
    <p className="mb-4 wrap-anywhere">
      <AddressLink url={url} className="text-accent-primary hover:underline">
        {withoutOverrides(url)}
      </AddressLink>
    </p>
    <div className="pb-5">
      <LinkPreviewCard url={url} isWanted />
    </div>
  </Dialog>
);
