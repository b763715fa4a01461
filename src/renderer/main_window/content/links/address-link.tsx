import type { MouseEvent, ReactNode } from "react";
import { canOpenAddress, openAddress } from "./open-address.ts";

interface AddressLinkProps {
  readonly url: string;
  readonly className?: string;
  readonly children: ReactNode;
}

/** Opens outside of the window. The tooltip tells where it leads, whatever its text pretends. */
export const AddressLink = ({ url, className, children }: AddressLinkProps) =>
  canOpenAddress(url) ? (
    <a href={url} title={url} className={className} onClick={openLink} onAuxClick={openLink}>
      {children}
    </a>
  ) : (
    children
  );

function openLink(event: MouseEvent<HTMLAnchorElement>): void {
  event.preventDefault();
  if (event.button < 2) openAddress(event.currentTarget.href);
}
