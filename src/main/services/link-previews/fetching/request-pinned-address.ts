import { type IncomingMessage, request as requestHttp } from "node:http";
import { request as requestHttps } from "node:https";
import { isIP } from "node:net";
import { Readable } from "node:stream";
import { arrayBuffer } from "node:stream/consumers";
import type { PreviewRequest, PreviewResponse } from "./preview-request.ts";

/** Asks the computer at this address for the page, whatever the name of its host leads to by now. */
export async function requestPinnedAddress(
  { url, headers, signal }: PreviewRequest,
  address: string,
): Promise<PreviewResponse> {
  if (!isIP(address)) throw new Error(`Validated address is not an IP address: ${address}`);
  const isSecure = url.protocol === "https:";
  const isNamed = !isIP(url.hostname.replace(/^\[|\]$/g, ""));
  const { promise, resolve, reject } = Promise.withResolvers<PreviewResponse>();
  const request = (isSecure ? requestHttps : requestHttp)({
    host: address,
    port: url.port || (isSecure ? 443 : 80),
    path: `${url.pathname}${url.search}`,
    // Nobody unpacks what comes, so that a small answer can't become a huge one.
    headers: { ...headers, Host: url.host, "Accept-Encoding": "identity" },
    // The certificate has to be that of the host, not of the address.
    ...(isSecure && isNamed && { servername: url.hostname }),
    // A connection that is kept could be one that was made for another name.
    agent: false,
    signal,
  });
  request.on("response", (reply) => resolve(toResponse(reply)));
  request.on("error", reject);
  request.end();
  return promise;
}

function toResponse(reply: IncomingMessage): PreviewResponse {
  const status = reply.statusCode ?? 502;
  const body = Readable.toWeb(reply) as ReadableStream<Uint8Array>;
  return {
    ...{ status, ok: status >= 200 && status < 300, body },
    headers: { get: (name) => [reply.headers[name.toLowerCase()] ?? null].flat().join(", ") || null },
    arrayBuffer: () => arrayBuffer(body),
  };
}
