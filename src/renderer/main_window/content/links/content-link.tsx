import type { MouseEvent, ReactNode } from "react";
import { useAccount } from "../../queries/account.ts";
import { canOpenAddress, openAddress } from "./open-address.ts";

/** An address that the text itself shows, and that becomes a link when the user wants it so. */
export function PlainAddress({ url, children }: { url: string; children: ReactNode }) {
  const { settings } = useAccount();
  return settings.renderRawUri === false ? children : <AddressLink url={url}>{children}</AddressLink>;
}

/** Opens outside of the window. The tooltip tells where it leads, whatever its text pretends. */
export const AddressLink = ({ url, children }: { url: string; children: ReactNode }) =>
  canOpenAddress(url) ? (
    <a href={url} title={url} onClick={openLink} onAuxClick={openLink}>
      {children}
    </a>
  ) : (
    children
  );

function openLink(event: MouseEvent<HTMLAnchorElement>): void {
  event.preventDefault();
  if (event.button < 2) openAddress(event.currentTarget.href);
}

interface ContentLinkProps {
  readonly attributes: Readonly<Record<string, unknown>>;
  readonly text: string;
  readonly children: ReactNode;
}

export function ContentLink({ attributes, text, children }: ContentLinkProps) {
  const url = String(attributes.url ?? "");
  const Link = url === text ? PlainAddress : AddressLink;
  return <Link url={url}>{children}</Link>;
}
