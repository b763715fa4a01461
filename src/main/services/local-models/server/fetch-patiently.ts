import { request as requestByHttp } from "node:http";
import { request as requestByHttps } from "node:https";
import { Readable } from "node:stream";

/**
 * Sends a request as `fetch` does, and waits for its answer until the signal fires. `fetch` itself gives up after five
 * minutes without a word, and a model on a slow computer can need longer than that for its first.
 */
export async function fetchPatiently(
  url: string | URL | Request,
  { method = "GET", headers, body, signal }: RequestInit = {},
): Promise<Response> {
  signal?.throwIfAborted();
  const address = new URL(url instanceof Request ? url.url : url);
  const send = address.protocol === "https:" ? requestByHttps : requestByHttp;
  const { promise, resolve, reject } = Promise.withResolvers<Response>();
  const request = send(
    address,
    // A connection kept from an earlier request may be closed by the server at this very moment.
    { method, headers: Object.fromEntries(new Headers(headers)), agent: false, ...(signal && { signal }) },
    (answer) => {
      const { statusCode: status = 502, headers: given } = answer;
      const fields = Object.entries(given).map(([name, value]): [string, string] => [name, String(value)]);
      resolve(new Response(Readable.toWeb(answer) as ReadableStream, { status, headers: fields }));
    },
  );
  request.on("error", (cause) =>
    reject(signal?.aborted ? signal.reason : new TypeError("fetch failed", { cause })),
  );
  request.end(body);
  return promise;
}
