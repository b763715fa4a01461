import type { ReactNode } from "react";
import { useAccount } from "../../queries/account.ts";
import { AddressLink } from "./address-link.tsx";
import { type InternalAddress, readInternalAddress, withoutAlias } from "./internal-address.ts";
import { InternalLink } from "./internal-link.tsx";
import { PageName } from "./page-name.tsx";

interface ContentLinkProps {
  readonly url: string;
  readonly text: string;
  readonly children: ReactNode;
}

/** Evernote tells what a note is called when it is linked, but exports never hold the id in its address. */
const LINKED_NOTE = /^(?:evernote:\/\/\/view\/|https:\/\/www\.evernote\.com\/shard\/\w+\/nl\/)/;

/** A link leads out of the window or to another block; whatever else an address says, it is text. */
export function ContentLink({ url, text, children }: ContentLinkProps) {
  if (LINKED_NOTE.test(url)) return <PageName name={text}>{children}</PageName>;
  const target = url.startsWith("kestrune:") ? readInternalAddress(url) : undefined;
  if (target) {
    return (
      <PageLink target={target} text={text}>
        {children}
      </PageLink>
    );
  }
  const isPlain = [text, `mailto:${text}`, `http://${text}`].includes(url);
  const Link = isPlain ? PlainAddress : AddressLink;
  return <Link url={url}>{children}</Link>;
}

/** An address that the text itself shows, and that becomes a link when the user wants it so. */
export function PlainAddress({ url, children }: { url: string; children: ReactNode }) {
  const { settings } = useAccount();
  return settings.renderRawUri === false ? children : <AddressLink url={url}>{children}</AddressLink>;
}

function PageLink({
  target,
  text,
  children,
}: {
  target: InternalAddress;
  text: string;
  children: ReactNode;
}) {
  const { settings } = useAccount();
  const name = withoutAlias(text, target);
  return (
    <InternalLink target={target} text={name}>
      {settings.renderAliases === false ? name : children}
    </InternalLink>
  );
}
