import { type IncomingMessage, request as requestHttp } from "node:http";
import { request as requestHttps } from "node:https";
import { isIP } from "node:net";
import { Readable } from "node:stream";
import { arrayBuffer } from "node:stream/consumers";
import type { PreviewRequest, PreviewResponse } from "./preview-request.ts";

const FORMATS: ReadonlyMap<string, CompressionFormat> = new Map([
  ["gzip", "gzip"],
  ["x-gzip", "gzip"],
  ["deflate", "deflate"],
  ["br", "brotli"],
]);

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
  const headers = { get: (name: string) => readHeader(reply, name) };
  const body = unpack(Readable.toWeb(reply) as ReadableStream<Uint8Array>, headers.get("content-encoding"));
  return { status, ok: status >= 200 && status < 300, body, headers, arrayBuffer: () => arrayBuffer(body) };
}

/** Addresses in them can hold any script, which the platform takes for single bytes. */
function readHeader({ headers }: IncomingMessage, name: string): string | null {
  const value = [headers[name.toLowerCase()] ?? []].flat().join(", ");
  return value ? Buffer.from(value, "latin1").toString() : null;
}

/** Some servers pack what they send although they were asked not to. */
function unpack(body: ReadableStream<Uint8Array>, encoding: string | null): ReadableStream<Uint8Array> {
  const format = FORMATS.get(encoding?.trim().toLowerCase() ?? "");
  if (!format) return body;
  return body.pipeThrough(new DecompressionStream(format) as ReadableWritablePair<Uint8Array, Uint8Array>);
}
