import type { ReactNode } from "react";
import { useAccount } from "../../queries/account.ts";
import { AddressLink } from "./address-link.tsx";

/** An address that the text itself shows, and that becomes a link when the user wants it so. */
export function PlainAddress({ url, children }: { url: string; children: ReactNode }) {
  const { settings } = useAccount();
  return settings.renderRawUri === false ? children : <AddressLink url={url}>{children}</AddressLink>;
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
