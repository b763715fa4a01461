import { type MouseEvent, type ReactNode, use } from "react";
import { InLinkContext } from "./in-link-context.ts";
import { canOpenAddress } from "./open-address.ts";
import { OpenAddressContext } from "./open-address-context.ts";

interface AddressLinkProps {
  readonly url: string;
  readonly className?: string;
  readonly children: ReactNode;
}

/** Opens outside of the window. The tooltip tells where it leads, whatever its text pretends. */
export function AddressLink({ url, className, children }: AddressLinkProps) {
  const open = use(OpenAddressContext);
  if (use(InLinkContext) || !canOpenAddress(url)) return children;
  const openLink = (event: MouseEvent<HTMLAnchorElement>) => {
    event.preventDefault();
    if (event.button < 2) open(event.currentTarget.href);
  };
  return (
    <a href={url} title={url} className={className} onClick={openLink} onAuxClick={openLink}>
      {children}
    </a>
  );
}
