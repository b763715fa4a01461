/*
 * Draws a link whose clicks go to the function from OpenAddressContext instead of the browser's
 * own navigation.
 */
import { type MouseEvent, type ReactNode, use } from "react";
import { canOpenAddress } from "../../../../../shared/can-open-address.ts";
import { findClicked, keepFromButtons } from "./find-clicked.ts";
import { InLinkContext } from "./in-link-context.ts";
import { OpenAddressContext } from "./open-address-context.ts";

interface AddressLinkProps {
  readonly url: string;
  readonly className?: string;
  readonly children: ReactNode;
}

/** Opens outside of the window. The tooltip tells where it leads, whatever its text pretends. */
export function AddressLink({ url, className, children }: AddressLinkProps) {
  const open = use(OpenAddressContext);
  // Inside another link, or for an address that canOpenAddress refuses, just the content remains.
  if (use(InLinkContext) || !canOpenAddress(url)) return children;
  const openLink = (event: MouseEvent<HTMLAnchorElement>) => {
    const { currentTarget: link, button } = event;
    // This must precede the early return, or a click on a button inside would still make the
    // browser follow the link.
    keepFromButtons(event);
    if (findClicked(event) !== link) return;
    event.preventDefault();
    // The right button (2) also raises auxclick.
    if (button < 2) open(link.href);
  };
  return (
    <a href={url} title={url} className={className} onClick={openLink} onAuxClick={openLink}>
      {children}
    </a>
  );
}
