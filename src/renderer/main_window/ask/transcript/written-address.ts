import { Store } from "../../bridge/store.ts";
import { openAddress } from "../../content/links/open-address.ts";

/** The address of a page that the assistant wrote and somebody wants to open. */
export const writtenAddress = new Store<string | null>(null);

/**
 * What the assistant reads may have it write addresses that carry private text to whoever runs the site. So people see an
 * address whole before it is opened. A letter is only begun, and seen anyway.
 */
export function askToOpen(url: string): void {
  if (url.startsWith("mailto:")) openAddress(url);
  else writtenAddress.set(url);
}
