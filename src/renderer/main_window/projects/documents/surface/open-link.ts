import { canOpenAddress } from "../../../../../../shared/can-open-address.ts";
import { openAddress } from "../../../content/links/open-address.ts";

/** Opens the link around a piece of text. False where there is none. */
export function openLink(piece: Element | null | undefined): boolean {
  const address = piece?.closest<HTMLElement>("[data-url]")?.dataset.url;
  if (!address || !canOpenAddress(address)) return false;
  openAddress(address);
  return true;
}
