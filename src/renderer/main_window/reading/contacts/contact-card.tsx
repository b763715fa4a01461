/*
 * Draws a contact: a header with photo, name and facts, and the single lines of numbers and
 * addresses. The name and the files come from the document's row, while the other names, the
 * position and the photo addresses come from the contact that was read from its properties. Photo
 * keeps its own state for the large view and for images that fail, and falls back to an initial.
 * ContactFacts and ContactLine hold no state and can be placed apart from the header.
 */
import { useState } from "react";
import type { ContactLine as Line } from "../../../../../shared/contacts/contact-line.ts";
import { withoutOverrides } from "../../content/content-tree.ts";
import { AddressLink } from "../../content/links/address-link.tsx";
import { fileAt } from "../../content/media/any-file.ts";
import { Attachments } from "../../content/media/attachments.tsx";
import { Lightbox } from "../../content/media/lightbox.tsx";
import { readMediaFile } from "../../content/media/media-file.ts";
import { useStoredFile } from "../../content/media/stored-file.ts";
import { menuOf } from "../../deeds/menu-of.ts";
import { cx } from "../../primitives/cx.ts";
import { RightClickMenu } from "../../primitives/menu.tsx";
import type { DocumentRow } from "../document/document-row.ts";
import type { Contact } from "./contact.ts";

/** The top of a contact's card. Its numbers and addresses stand below it. */
export function ContactHeader({ row, contact }: { readonly row: DocumentRow; readonly contact: Contact }) {
  const name = withoutOverrides(row.source.trim());
  // Files without a stored copy are left out here. The first of the rest is taken for the photo,
  // whatever its type: of a, b and c, a goes into the circle, and b and c are listed below as
  // attachments.
  const [photo, ...others] = row.attachments.filter((file) => readMediaFile(file).storedUri);
  return (
    <header className="pt-3 pb-4">
      <div className="flex items-center gap-5 tight:flex-col tight:items-start">
        <Photo name={name} uri={photo && readMediaFile(photo).storedUri} />
        <div className="min-w-0">
          <h2 dir="auto" className="text-2xl font-semibold tracking-tight wrap-anywhere">
            {name}
          </h2>
          <ContactFacts contact={contact} />
          {contact.photoAddresses.map((address) => (
            <p key={address} className="mt-1 text-sm">
              <AddressLink url={address} className="text-accent-primary hover:underline">
                Photo on the web
              </AddressLink>
            </p>
          ))}
        </div>
      </div>
      {others.length > 0 && (
        <div className="pt-4">
          <Attachments files={others} />
        </div>
      )}
    </header>
  );
}

/** What stands below a name wherever the contact is shown. */
export const ContactFacts = ({ contact: { otherNames, position } }: { readonly contact: Contact }) => (
  <>
    {otherNames.length > 0 && (
      <p dir="auto" className="mt-1 text-sm text-text-tertiary wrap-anywhere">
        {withoutOverrides(otherNames.join(", "))}
      </p>
    )}
    {position && (
      <p dir="auto" className="mt-1 text-text-secondary wrap-anywhere">
        {withoutOverrides(position)}
      </p>
    )}
  </>
);

/**
 * Placeholder and photo button share this size, so the text beside them doesn't move when the
 * photo takes the place of the initial.
 */
const ROUND = "flex size-20 shrink-0 items-center justify-center overflow-hidden rounded-full bg-surface-2";

function Photo({ name, uri }: { readonly name: string; readonly uri: string | undefined }) {
  const [isLarge, setLarge] = useState(false);
  // Set when the browser can't show the file as an image, which brings the initial back instead of
  // a broken picture.
  const [isUnreadable, setUnreadable] = useState(false);
  // Has to stand before the early return, also where there is no uri, since React needs the same
  // hooks in the same order at every rendering.
  const { data: stored } = useStoredFile(uri);
  // Stands in while there is no stored file to show, and after one has failed. It shows the first
  // letter or digit of the name, so "(ann)" gives "A" and "+49" gives "4"; a name without either
  // gives "?". Screen readers skip it, as the name stands in the heading.
  if (!stored || isUnreadable) {
    return (
      <span aria-hidden className={cx(ROUND, "text-2xl font-medium text-text-secondary select-none")}>
        {/\p{L}|\d/u.exec(name)?.[0].toUpperCase() ?? "?"}
      </span>
    );
  }
  const alt = `Photo of ${name}`;
  // The right-click menu and the large view offer the same actions.
  const actions = menuOf("file", fileAt(stored, alt));
  return (
    <>
      <RightClickMenu groups={actions}>
        <button
          type="button"
          aria-label={`Show ${alt} large`}
          className={ROUND}
          onClick={() => setLarge(true)}
        >
          <img
            src={stored.address}
            alt={alt}
            decoding="async"
            className="size-full object-cover"
            onError={() => setUnreadable(true)}
          />
        </button>
      </RightClickMenu>
      {isLarge && (
        <Lightbox name={alt} actions={actions} onClose={() => setLarge(false)}>
          <img src={stored.address} alt={alt} />
        </Lightbox>
      )}
    </>
  );
}

interface ContactLineProps {
  readonly detail: Line;
  /** A search has led here. */
  readonly isMarked: boolean;
}

/**
 * A value with an address becomes a link, any other stays plain text. Line breaks within a value
 * are kept by whitespace-pre-line.
 */
export const ContactLine = ({ detail: { label, value, address }, isMarked }: ContactLineProps) => (
  <div
    className={cx(
      "-mx-2 flex flex-wrap gap-x-4 rounded-md px-2 py-1.5 transition-colors duration-500",
      isMarked && "bg-highlight/45",
    )}
  >
    <span dir="auto" className="w-28 shrink-0 text-sm leading-6 text-text-tertiary wrap-anywhere">
      {label}
    </span>
    <span dir="auto" className="min-w-48 flex-1 whitespace-pre-line tight:min-w-full wrap-anywhere">
      {address ? (
        <AddressLink url={address} className="text-accent-primary hover:underline">
          {withoutOverrides(value)}
        </AddressLink>
      ) : (
        withoutOverrides(value)
      )}
    </span>
  </div>
);
