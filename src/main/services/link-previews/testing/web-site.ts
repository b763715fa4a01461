import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { onTestFinished } from "vitest";
import { LinkPreviewFetcher } from "../fetching/link-preview-fetcher.ts";
import { requestPinnedAddress } from "../fetching/request-pinned-address.ts";

const PUBLIC_ADDRESS = "93.184.215.14";

/**
 * A site on this computer that looks as if it were far away: its host has a public address, and only the last step of a
 * request leads here. So the policy holds for the test as it does for users.
 */
export async function startWebSite(answer: RequestListener) {
  const server = createServer(answer);
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  const { port } = server.address() as AddressInfo;
  const lookups: string[] = [];
  const fetcher = new LinkPreviewFetcher({
    resolveAddresses: async (host) => {
      lookups.push(host);
      return host.startsWith("inside.") ? [PUBLIC_ADDRESS, "10.0.0.7"] : [PUBLIC_ADDRESS];
    },
    request: (request) => requestPinnedAddress(request, "127.0.0.1"),
  });
  return { fetcher, lookups, port, url: `http://site.example:${port}` };
}
