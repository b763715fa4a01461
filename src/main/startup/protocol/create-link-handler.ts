import { PRODUCT_SCHEME } from "../../window/links/product-scheme.ts";
import type { ProtocolManager } from "../../window/links/protocol-manager.ts";
import type { UriHandler } from "./uri-handler.ts";

/** Follows links that a page requests. There is nothing to show in their place. */
export function createLinkHandler(protocolManager: ProtocolManager): UriHandler {
  return async (_request, { urlWithoutScheme }) => {
    await protocolManager.handleProtocolRequest(`${PRODUCT_SCHEME}://${urlWithoutScheme}`);
    return { status: 204 };
  };
}
